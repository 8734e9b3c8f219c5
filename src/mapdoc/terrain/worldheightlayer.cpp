/*
 * Samples the map's height under a terrain by tracing rays down from its top, one tile of samples
 * at a time. Touched regions, moves and changed settings put tile indexes into m_PendingTiles and
 * request a procedural update, which turns each index into a job. A job copies its inputs in
 * Prepare, traces in Execute and writes heights back in Finish. Tiles whose heights really changed
 * collect in m_NewHeights until Update passes them on to the terrain.
 */
#include "mapdoc/terrain/worldheightlayer.h"

#include "mapdoc/instances/instance.h"
#include "mapdoc/mesh/materials.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/worldraytrace.h"

CLASS(CMapTerrainLayerWorldHeight, CMapTerrainLayer, .label = "World Height",
      .metadata = {{"terrain_elemment_graph_category", "Source Data Layers"}})

// --- Tiles ----------------------------------------------------------------------------------------------

static constexpr int kSamplesPerTile = 16; // along each side

// A tile's position in this list is its identity: pending tiles and regions of interest use the
// same index. If LimitSpacing leaves a spacing of 16 alone, a side is 256 units. Tiles keep their
// full side, so the last ones may reach past the terrain's edge.
std::vector<AABB_t> CMapTerrainLayerWorldHeight::GetTileBoxes() const {
    const AABB_t whole = GetWholeRegion();
    const float side = LimitSpacing(m_flSampleSpacing) * kSamplesPerTile;
    if (!(side > 0)) return {whole};
    const TerrainBlocks_t tiles = CoverTerrainWithBlocks(GetTerrainSize(), side);
    std::vector<AABB_t> boxes;
    for (int i = 0; i < tiles.Count(); ++i) {
        AABB_t box = whole;
        box.m_vMinBounds.x += float(tiles.Column(i)) * side;
        box.m_vMinBounds.y += float(tiles.Row(i)) * side;
        box.m_vMaxBounds.x = box.m_vMinBounds.x + side;
        box.m_vMaxBounds.y = box.m_vMinBounds.y + side;
        boxes.push_back(box);
    }
    return boxes;
}

// Where the terrain is seen; the first place counts when instances show it at several.
static matrix3x4_t GetTransformInWorld(CMapTerrain& terrain) {
    const std::vector<CMapInstancePath> paths = terrain.GetInstancePaths();
    matrix3x4_t matrix = terrain.GetTransformMatrix();
    // The terrain's own transform applies first, then that of the instance path around it.
    if (!paths.empty()) ConcatTransforms(GetInstancePathTransform(paths[0], &terrain), matrix, matrix);
    return matrix;
}

void CMapTerrainLayerWorldHeight::GetRegionsOfInterest(std::vector<AABB_t>& regions) {
    CMapTerrain* terrain = GetTerrain();
    if (!terrain) return;
    const matrix3x4_t toWorld = GetTransformInWorld(*terrain);
    // One region per tile in tile order, since OnRegionTouched takes the region's index as a tile
    // index.
    for (const AABB_t& tile : GetTileBoxes()) {
        AABB_t& region = regions.emplace_back();
        TransformAABB(toWorld, tile.m_vMinBounds, tile.m_vMaxBounds, region.m_vMinBounds, region.m_vMaxBounds);
    }
}

void CMapTerrainLayerWorldHeight::OnRegionTouched(size_t index) {
    m_PendingTiles.insert(int(index));
    RequestProceduralUpdate();
}

void CMapTerrainLayerWorldHeight::QueueAllTiles() {
    if (!GetMapDoc()) return;
    const int count = int(GetTileBoxes().size());
    // Indexes rise, so the end is a good hint for the insertion; tiles already pending stay in the
    // set once.
    for (int tile = 0; tile < count; ++tile) m_PendingTiles.insert(m_PendingTiles.end(), tile);
    RequestProceduralUpdate();
}

// --- When heights are traced ----------------------------------------------------------------------------

void CMapTerrainLayerWorldHeight::OnAddedToMapDoc(CMapDoc* document) {
    CMapTerrainLayer::OnAddedToMapDoc(document);
    document->AddBoundsListener(this);
    QueueAllTiles();
}

void CMapTerrainLayerWorldHeight::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainLayer::OnRemovedFromMapDoc(document);
    document->RemoveBoundsListener(this);
}

void CMapTerrainLayerWorldHeight::OnTerrainTransformChanged(const TerrainTransform_t& before) {
    CMapTerrainLayer::OnTerrainTransformChanged(before);
    QueueAllTiles();
}

void CMapTerrainLayerWorldHeight::OnNodeChanged(MapNodeChange_t change) {
    CMapTerrainLayer::OnNodeChanged(change);
    // Compares with the settings of the last trace, so other edits, such as the debug switches,
    // trace nothing again.
    const bool isSame = m_flTracedSpacing == m_flSampleSpacing && m_bTracedMeshesOnly == m_bOnlyMeshes;
    if (!IsLoading() && !isSame) QueueAllTiles();
}

// The heights of one tile.
class CTerrainHeightJob final : public IMapProceduralJob {
public:
    CTerrainHeightJob(CMapTerrainLayerWorldHeight& layer, const AABB_t& tile)
        : m_hLayer(layer.GetHandle()), m_Tile(tile) {}

    void Prepare() override {
        auto* layer = g_pDataModel->GetElement<CMapTerrainLayerWorldHeight>(m_hLayer);
        CMapTerrain* terrain = layer->GetTerrain();
        m_pTerrain = terrain;
        m_Samples = layer->m_Samples.FindInBox(m_Tile);
        m_Heights.assign(m_Samples.size(), CMapTerrainLayerWorldHeight::kNothing);
        // Without a terrain m_pWorld stays null, Execute does nothing and Finish stores kNothing
        // for the tile.
        if (!terrain) return;
        m_pWorld = &layer->GetMapDoc()->GetWorld()->GetRayTracing().Update();
        m_ToWorld = GetTransformInWorld(*terrain);
        m_flHalfHeight = terrain->GetHalfHeight();
        m_bOnlyMeshes = layer->m_bOnlyMeshes;
        for (const int sample : m_Samples) m_Positions.push_back(layer->m_Samples.GetPosition(sample));
    }

    void Execute() override {
        // A half height of zero would also be a divisor below.
        if (!m_pWorld || !(m_flHalfHeight > 0)) return;
        RayPacketHitList hits;
        for (size_t first = 0; first < m_Samples.size(); first += 4) {
            RayPacket4 rays;
            for (int lane = 0; lane < 4; ++lane) {
                // A packet needs four rays, so the last sample is repeated to fill it. With 6
                // samples the second packet traces 4, 5, 5, 5, and just its first two lanes are
                // read.
                const Vector2D at = m_Positions[std::min(first + lane, m_Positions.size() - 1)];
                // Starts one unit above the top, so that a surface lying exactly at the top is
                // still hit, and runs down the terrain's own z axis.
                rays.SetRay(lane, m_ToWorld.TransformVector({at.x, at.y, m_flHalfHeight + 1}), -m_ToWorld.Column(2));
            }
            hits.Clear();
            m_pWorld->TraceRayPacketAllHits(rays, hits, {.excludeFlags = MAPMATERIAL_NO_DRAW});
            hits.BuildLaneLists();
            for (size_t lane = 0; lane < 4 && first + lane < m_Samples.size(); ++lane)
                for (const RayHit& hit : hits.m_Lanes[lane]) {
                    // Hits that don't count are skipped and the search goes on below them, which
                    // is why all hits are gathered and not just the first.
                    if (!IsSolid(static_cast<CMapNode*>(hit.environment->m_pUserData))) continue;
                    // Scales to -1 at the bottom and 1 at the top. With a half height of 100, a
                    // hit at distance 51 gives (101 - 51) / 100 = 0.5; one at 301 gives -2 and is
                    // clamped to -1.
                    m_Heights[first + lane] =
                        std::clamp((m_flHalfHeight + 1 - hit.distance) / m_flHalfHeight, -1.0f, 1.0f);
                    break;
                }
        }
    }

    void Finish() override {
        auto* layer = g_pDataModel->GetElement<CMapTerrainLayerWorldHeight>(m_hLayer);
        bool isSame = true;
        // Each sample is stored while it is compared: exchange returns the old height, and &=
        // doesn't stop at the first difference.
        for (size_t i = 0; i < m_Samples.size(); ++i)
            isSame &= std::exchange(layer->m_Samples.values[m_Samples[i]], m_Heights[i]) == m_Heights[i];
        if (isSame) return;
        layer->m_NewHeights.push_back(m_Tile);
        layer->QueueUpdate();
    }

private:
    // The terrain itself isn't: it follows these heights.
    bool IsSolid(CMapNode* node) const {
        // Compares terrains, so the layers and other elements of this one are passed over too,
        // while another terrain can be hit.
        const auto* element = ElementCast<CMapTerrainElement>(node);
        return !(element && element->GetTerrain() == m_pTerrain) &&
               !(m_bOnlyMeshes && (!node || ElementCast<CMapGameDataNode>(node)));
    }

    const DmElementHandle_t m_hLayer;
    const AABB_t m_Tile;
    std::vector<int> m_Samples;
    std::vector<Vector2D> m_Positions;
    std::vector<float> m_Heights;
    const CMapTerrain* m_pTerrain = nullptr;
    const RayTracingEnvironment* m_pWorld = nullptr;
    matrix3x4_t m_ToWorld;
    float m_flHalfHeight = 0;
    bool m_bOnlyMeshes = false;
};

void CMapTerrainLayerWorldHeight::CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) {
    if (!GetMapDoc()) return;
    m_flTracedSpacing = m_flSampleSpacing;
    m_bTracedMeshesOnly = m_bOnlyMeshes;
    // When the spacing changes the sample grid, the whole region counts as changed, whatever the
    // jobs find later.
    if (SetSampleSpacing(m_flSampleSpacing, 1)) {
        m_NewHeights = {GetWholeRegion()};
        QueueUpdate();
    }
    const std::vector<AABB_t> tiles = GetTileBoxes();
    // Indexes may date from a finer spacing. If 8 tiles were pending and doubling the spacing
    // leaves 2, indexes 2 to 7 are dropped here.
    for (const int tile : std::exchange(m_PendingTiles, {}))
        if (size_t(tile) < tiles.size()) jobs.push_back(std::make_unique<CTerrainHeightJob>(*this, tiles[tile]));
}

void CMapTerrainLayerWorldHeight::Update(TerrainUpdateRecord_t& record) {
    // Replaced even when nothing is new, so GetUpdateBoxes describes the latest update alone.
    m_UpdateBoxes = std::exchange(m_NewHeights, {});
    MarkChanged(record, m_UpdateBoxes);
    if (!m_UpdateBoxes.empty() && (m_bDebugDrawPoints || m_bDebugDrawUpdateBoxes)) InvalidateRenderables();
}
