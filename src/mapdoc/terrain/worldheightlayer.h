#pragma once
// The height of whatever the map has under the terrain's top, so that terrain can follow what was built by hand.
// Heights are never stored: where the map changes, they are traced again.

#include "mapdoc/mapdoc.h"
#include "mapdoc/terrain/blocks.h"
#include "mapdoc/terrain/layer.h"

#include <set>

class CMapTerrainLayerWorldHeight : public CMapTerrainLayer, private IBoundingBoxChangeListener {
public:
    static constexpr float kNothing = 3.402823466e38f; // the value where there is nothing below

    FIELDS(CMapTerrainLayerWorldHeight)
    FIELD(float, m_flSampleSpacing, 16, .key = "sampleSpacing", .label = "Sample Spacing")
    FIELD(bool, m_bOnlyMeshes, false, .key = "onlyMeshes", .label = "Meshes Only")
    FIELD(bool, m_bDebugDrawPoints, false, .key = "drawPoints", .label = "Draw Points", .group = "Debug",
          .notStored = true)
    FIELD(bool, m_bDebugDrawUpdateBoxes, false, .key = "drawBoxes", .label = "Draw Boxes", .group = "Debug",
          .notStored = true)
    END_FIELDS

    void Update(TerrainUpdateRecord_t& record) override;
    void Render(CToolRenderContext& context) override;
    void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) override;
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnTerrainTransformChanged(const TerrainTransform_t& before) override;
    void OnInstancePathsChanged() override { QueueAllTiles(); }
    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;

    std::vector<AABB_t> GetTileBoxes() const; // in the terrain's space; heights are traced tile by tile
    std::span<const AABB_t> GetUpdateBoxes() const { return m_UpdateBoxes; } // where heights have changed last

private:
    friend class CTerrainHeightJob;
    void GetRegionsOfInterest(std::vector<AABB_t>& regions) override;
    void OnRegionTouched(size_t index) override;
    void QueueAllTiles();

    float m_flTracedSpacing = 0;
    bool m_bTracedMeshesOnly = false;
    std::set<int> m_PendingTiles;
    std::vector<AABB_t> m_NewHeights; // where heights have changed since the last update
    std::vector<AABB_t> m_UpdateBoxes;
};
