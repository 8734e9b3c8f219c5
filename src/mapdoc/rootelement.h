#pragma once
// The root of every map file, and the elements that it owns.

#include "mapdoc/mapvariables.h"
#include "mapdoc/mapworld.h"
#include "mapdoc/savedselection.h"
#include "mapdoc/visibility/visibilitymgr.h"

class CStoredCamera : public CDmElement {
    FIELDS(CStoredCamera)
    FIELD(CDmMemberVar<Vector>, m_vecPosition, Vector(0, -1000, 1000), .key = "position")
    FIELD(CDmMemberVar<Vector>, m_vecLookAt, {}, .key = "lookat")
    END_FIELDS
};

class CStoredCameras : public CDmElement {
    FIELDS(CStoredCameras)
    FIELD(CDmMemberVar<int>, m_nActiveCamera, -1, .key = "activecamera") // -1: none
    FIELD(CDmMemberElementArray<CStoredCamera>, m_Cameras, {}, .key = "cameras")
    END_FIELDS
};

#define MAP_OWNED .flags = DMMEMBER_NEW_ELEMENT, .elementFlags = DMATTRIBUTE_MUST_FOLLOW

class CMapRootElement : public CDmElement, public IDmFileListener {
public:
    FIELDS(CMapRootElement)
    FIELD(CDmMemberVar<bool>, m_bIsPrefab, false, .key = "isprefab")
    FIELD(CDmMemberVar<int>, m_nEditorBuild, 0, .key = "editorbuild") // of the program that saved it
    FIELD(CDmMemberVar<int>, m_nEditorVersion, 0, .key = "editorversion")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_ItemFile, {}, .key = "itemFile")
    FIELD(CDmMemberElement<CStoredCamera>, m_DefaultCamera, {}, .key = "defaultcamera", MAP_OWNED)
    FIELD(CDmMemberElement<CStoredCameras>, m_Cameras, {}, .key = "3dcameras", MAP_OWNED)
    FIELD(CDmMemberElement<CMapWorld>, m_World, {}, .key = "world", MAP_OWNED)
    FIELD(CDmMemberElement<CVisibilityMgr>, m_VisibilityMgr, {}, .key = "visbility", MAP_OWNED) // spelled so in files
    FIELD(CDmMemberElement<CMapVariableSet>, m_Variables, {}, .key = "mapVariables", MAP_OWNED)
    FIELD(CDmMemberElement<CMapSelectionSet>, m_RootSelectionSet, {}, .key = "rootSelectionSet", MAP_OWNED)
    // The classes of both lists are in snapshots/meshsnapshot.h.
    FIELD(CDmMemberElementArray<CDmElement>, m_ReferencedMeshSnapshots, {}, .key = "m_ReferencedMeshSnapshots")
    FIELD(CDmMemberVar<bool>, m_bIsCordoning, false, .key = "m_bIsCordoning", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<bool>, m_bCordonsVisible, false, .key = "m_bCordonsVisible")
    FIELD(CDmMemberElementArray<CDmElement>, m_NodeInstanceData, {},
          .key = "nodeInstanceData") // named by FindNodeByFullIDPath
    END_FIELDS

    IMapFileReference* GetHolder() const; // whose tree it is; null while nobody has it
    CMapDoc* GetMapDoc() const;           // where that is shown
    // After an edit. Others who hold the file can take it now.
    void MarkDocumentModified();
    void OnFileEdited() override;
    void OnOpenContentMoved(); // also when it was opened or closed: an open step has to know

    // Around a file operation: fills what older files lack, and brings members into the elements and out of them. The
    // file has the map's own values of its variables.
    void FinishLoad();
    void PrepareForSave();
    void CleanUpAfterSave();

    // The steps of who edits this map, as many as the user wants to undo: CMapDoc::Activate.
    CHistory m_History;
    CMapRootElement();
    void OnDestruction() override;
    void OnAttributeChanged(CDmAttribute* attribute) override;

    // What is hidden and in no saved selection would never be found again: it gets a selection.
    void SelectLostHiddenNodes();

    // Copies, or nodes that have come from there, are hidden and in saved selections as in the other map, or this one.
    void MarkCopies(const CMapRootElement& from, const CMapNode::CloneMap& copies);

    // All resources of the nodes and variables, for tools that don't know what nodes are.
    void WriteAssetReferences();

private:
    std::vector<DmElementHandle_t> m_InstanceDataBeforeSave;
    uint64_t m_nEditedInStep = 0; // of undo
};

#undef MAP_OWNED
