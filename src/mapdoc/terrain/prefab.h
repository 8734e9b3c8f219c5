#pragma once
// A group whose elements are those of the terrain in another map.

#include "mapdoc/instances/instance.h"
#include "mapdoc/instances/shownmap.h"
#include "mapdoc/terrain/group.h"

class CMapTerrainPrefab : public CMapTerrainGroupBase, public IShowsMap, public IMapEditScope {
public:
    FIELDS(CMapTerrainPrefab)
    FIELD(CUtlString, m_TargetMapPath, {}, .key = "targetFilePath", .label = "Terrain Map File",
          .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    END_FIELDS

    CMapRootElement* GetTargetRoot() const { return m_Map.GetRoot(); } // null while no map is loaded
    CMapNode* GetContentNode() const override;                         // its first terrain; null when it has none

    // While it is open, the elements of that terrain are edited where they are shown.
    IMapEditScope* GetEditScope() override { return this; }
    CMapNode& GetScopeNode() override { return *this; }
    CMapNode* GetScopeContent() const override { return GetContentNode(); }
    CMapRootElement* GetScopeRootElement() const override { return GetTargetRoot(); }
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
    std::string GetWantedMap() const override { return std::string(m_TargetMapPath); }
    void OnMapChanging(CMapRootElement* root) override;
    void OnMapChanged(CMapRootElement* root) override;
    bool IsMapOpen() const override { return IsOpen(); }
    void OnMapWritten() override {
        if (!GetTargetRoot()) m_Map.Reload();
    }

    CShownMap m_Map{*this, *this};
    DmElementHandle_t m_hTerrain;
    bool m_bOpen = false;
};
