#pragma once
// A prefab shows the nodes of another model file in this document, as links that follow every change there.

#include "modeldoc/childdocuments.h"

class CModelDocPrefab final : public CModelDocNode, private IModelDocumentReference {
public:
    ~CModelDocPrefab() override;

    FIELDS(CModelDocPrefab)
    FIELD(CUtlString, m_TargetFile, {}, .key = "target_file", .label = "Target Name", .editor = EDIT_TARGET_FILE,
          .dirty = MODELDOC_BONE_NAME, .accept = ACCEPT(value = MakeTargetFile(value)))
    END_FIELDS

    static CUtlString MakeTargetFile(const CUtlString& path); // below the content folders, also of a full one

    bool IsPrefab() const override { return true; }
    bool LacksRoom() const { return m_bLacksRoom; }    // for what its file has: the document has too many nodes
    CModelDoc* GetLinkSourceDocument() const override; // of the file
    bool CanAddChild(const CModelDocNode* child, CUtlString* reason = nullptr) const override;
    void OnAddedToDocument(uint32_t flags) override;
    void OnCreatedByUser() override;
    void OnMembersChanged(bool byUndo) override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

    // Makes ordinary nodes of the links, behind this one.
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    int GetSourceReference(CUtlString*) const override { return 10; }

private:
    void OnDocumentLoaded(CModelDoc* document) override;
    void OnDocumentReleased(CModelDoc* document) override;
    void OnSourceNodeAdded(CModelDocNode* node) override;
    void OnSourceNodeRemoved(CModelDocNode* node) override;
    void OnSourceNodeMoved(CModelDocNode* node) override;
    void OnSourceChildrenReordered(CModelDocNode* node) override;

    enum class Links { Renew, Keep };
    void ShowTarget(Links links);
    bool ShowsNodesOf(const CModelDoc* document) const;
    bool HasRoom();
    CModelDocNode* FindLinkOf(const CModelDocNode* source); // the prefab itself where there is none
    CModelDocNode* FindPlacementParent() const;

    CModelDocChildDocumentRegistry* m_pRegistry = nullptr; // that knows this prefab
    CUtlString m_ShownFile;
    bool m_bKeepsLinks = false; // while it changes from one document to another
    bool m_bLacksRoom = false;  // and doesn't show all of its file
};
