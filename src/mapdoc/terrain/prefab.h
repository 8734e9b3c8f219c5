#pragma once
// A group whose elements are those of the terrain in another map.

#include "mapdoc/instances/instance.h"
#include "mapdoc/terrain/group.h"

class CMapTerrainPrefab : public CMapTerrainGroupBase, public IMapFileReference, public IMapEditScope {
public:
    FIELDS(CMapTerrainPrefab)
    FIELD(CUtlString, m_TargetMapPath, {}, .key = "targetFilePath", .label = "Terrain Map File",
          .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    END_FIELDS

    CMapRootElement* GetTargetRoot() const { return m_pTargetRoot; } // null while no map is loaded
    CMapNode* GetContentNode() const override;                       // its first terrain; null when it has none

    // While it is open, the elements of that terrain are edited where they are shown.
    IMapEditScope* GetEditScope() override { return this; }
    CMapNode& GetScopeNode() override { return *this; }
    CMapNode* GetScopeContent() const override { return GetContentNode(); }
    CMapRootElement* GetScopeRootElement() const override { return m_pTargetRoot; }
    CUtlString GetScopeName() const override;
    const char* GetScopeIcon() const override { return "game:tools/images/tolmer/instance_path_prefab.png"; }
    bool CanOpen() const override { return GetContentNode(); }
    bool IsOpen() const override { return m_bOpen; }
    void SetOpen(bool open) override;

    void OnDestruction() override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void RefreshAfterLoadOrUndo() override;
    void OnNodeChanged(MapNodeChange_t change) override;
    void SetVisible(bool visible) override;

private:
    void SetRootElement(CMapRootElement* root, MapDataReason reason) override;
    CMapDoc* GetHolderDocument() const override { return GetMapDoc(); }
    bool AcceptsReferenceUpdates() const override { return !IsOpen() && IMapFileReference::AcceptsReferenceUpdates(); }
    bool IsEditOpen() const override { return IsOpen(); }
    void LoadTarget();

    CMapRootElement* m_pTargetRoot = nullptr;
    DmElementHandle_t m_hTerrain;
    bool m_bOpen = false;
    bool m_bMayBeOutdated = false; // since it was out of the document
    CUtlString m_LoadedPath;
};
