#pragma once
// A group whose elements are those of the terrain in another map.

#include "mapdoc/mapdoc.h"
#include "mapdoc/terrain/group.h"

class CMapTerrainPrefab : public CMapTerrainGroupBase, public IMapFileReference {
public:
    FIELDS(CMapTerrainPrefab)
    FIELD(CUtlString, m_TargetMapPath, {}, .key = "targetFilePath", .label = "Terrain Map File",
          .editor = EDIT_RESOURCE, .editorArgument = "kmap")
    END_FIELDS

    CMapRootElement* GetTargetRoot() const { return m_pTargetRoot; } // null while no map is loaded
    CMapNode* GetContentNode() const override;                       // its first terrain; null when it has none
    CUtlString GetScopeName() const;                                 // for the way that leads there

    void OnDestruction() override;
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void OnNodeChanged(MapNodeChange_t change) override;

private:
    void SetRootElement(CMapRootElement* root, MapDataReason reason) override;
    CMapDoc* GetHolderDocument() const override { return GetMapDoc(); }
    void LoadTarget();
    void ReleaseTarget();

    CMapRootElement* m_pTargetRoot = nullptr;
    DmElementHandle_t m_hTerrain;
    CUtlString m_LoadedPath;
};
