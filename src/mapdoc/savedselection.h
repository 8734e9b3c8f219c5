#pragma once
// Selections that the user has given a name. They are saved with the map, and form a tree below its root set.
//
//     CMapSelectionSet* lamps = root->GetSelectionSets().FindOrCreateSet("lamps");
//     lamps->SelectNodes(nodes, SELECT_ADD);

#include "mapdoc/events.h"
#include "mapdoc/mapnode.h"
#include "mapdoc/selectionset.h"

// What a set holds. Sets of vertices, edges and faces are in mapdoc/selection.
class CSelectionSetDataElement : public CDmElement {
public:
    FIELDS(CSelectionSetDataElement)
    END_FIELDS

    virtual void PreSaveToFile() { m_bSaving = true; } // as for nodes
    virtual void PostSaveToFile() { m_bSaving = false; }
    virtual void PostLoadFromFile() {}
    void FireContentsChanged() const; // for the sets that have it
    void OnAttributeChanged(CDmAttribute* attribute) override;

private:
    bool m_bSaving = false;
};

class CObjectSelectionSetDataElement : public CSelectionSetDataElement {
public:
    FIELDS(CObjectSelectionSetDataElement)
    FIELD(CDmMemberElementArray<CMapNode>, m_SelectedObjects, {}, .key = "selectedObjects",
          .elementFlags = DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOTIFY)
    END_FIELDS

    CUtlVector<CMapNode*> GetNodes() const; // without those that were deleted
    void PreSaveToFile() override;
    void PostSaveToFile() override;

private:
    std::vector<DmElementHandle_t> m_All; // while the file is written without some; else empty
};

class CMapSelectionSet : public CDmElement {
public:
    FIELDS(CMapSelectionSet)
    FIELD(CDmMemberElementArray<CMapSelectionSet>, m_Children, {}, .key = "children",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW | DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_SetName, {}, .key = "selectionSetName", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberElement<CSelectionSetDataElement>, m_Data, {}, .key = "selectionSetData",
          .elementFlags = DMATTRIBUTE_MUST_FOLLOW | DMATTRIBUTE_NOTIFY) // null: it is empty, and takes anything
    END_FIELDS

    const char* GetSetName() const { return m_SetName.Get().String(); }
    void RenameSet(const char* name) { m_SetName = name; }

    // --- What it holds ------------------------------------------------------------------------------------

    // Of a set of nodes; others have none and take none.
    CUtlVector<CMapNode*> GetNodes() const;
    bool ContainsNode(const CMapNode* node) const;
    // Whether that changed anything.
    bool SelectNodes(std::span<CMapNode* const> nodes, SelectionOp_t mode);

    // --- The tree -----------------------------------------------------------------------------------------

    CMapSelectionSet* GetParentSet() const;               // null for the root
    CUtlVector<CMapSelectionSet*> GetAllSets() const;     // itself, then all below it
    CMapSelectionSet* FindSet(const char* name) const;    // among these, in any letter case
    CMapSelectionSet* CreateSet(const char* name);        // below it
    CMapSelectionSet* FindOrCreateSet(const char* name);  // the same
    CUtlString MakeUniqueSetName(const char* base) const; // with the lowest number that no set below it has
    // Below another set. False when one of them would be in itself, or when they hold different things: only the root
    // holds sets of all kinds.
    bool MoveTo(CMapSelectionSet& parent);
    void Delete(); // with all below it
    // Copies the set with all below it. Names that are taken become unique.
    CMapSelectionSet* CopyTo(CMapSelectionSet& parent, const char* suffix = "") const;

    void OnAttributeChanged(CDmAttribute* attribute) override;
    void OnAttributeArrayElementAdded(CDmAttribute* attribute, int first, int last) override;

private:
    friend class CSelectionSetDataElement;
    void FireEvent(const ToolEventID& event, const void* data = nullptr) const; // null: the set
    void AddTo(CMapSelectionSet& parent, CMapSelectionSet* oldParent);
    void TellUndo() const;
    const ClassInfo* FindContentType() const; // of the first that holds something; null: all are empty
};
