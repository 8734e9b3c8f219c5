/*
 * Keeps the ground's blocks and their ray tracing geometry in step with the terrain's size and the
 * layers it reads. Update lays the blocks out anew when the size or quad size has changed, and
 * otherwise rebuilds just those touched by the regions its sources report. It then passes these
 * regions on and tells the document where the surface may have moved. GetBuilderMesh doesn't use
 * the blocks: it builds one mesh from the whole grid and the same sources.
 */
#include "mapdoc/terrain/ground.h"

#include "mapdoc/hittest.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/terrain/layer.h"
#include "morv0/logging.h"
#include "morv0/threads.h"

CLASS(CMapTerrainGround, CMapTerrainFeature, .label = "Ground",
      .metadata = {{"terrain_elemment_graph_category", "Features"}})

static constexpr int kQuadsPerBlock = 64; // along each side

void CMapTerrainGround::GetInputs(CUtlVector<CTerrainInput*>& inputs) {
    inputs.insert(inputs.end(), {&m_DisplacementInput, &m_BlendInputR, &m_BlendInputG, &m_BlendInputB});
}

// The pointers lead into the layers' own samples, so they are looked up for each use and not
// stored. An input without a layer gives null, which counts as 0 everywhere.
TerrainGroundSources_t CMapTerrainGround::FindSources() const {
    const auto find = [this](const CTerrainInput& input) {
        const CMapTerrainLayer* layer = input.FindLayer(*this);
        return layer ? &layer->GetSamples() : nullptr;
    };
    return {find(m_DisplacementInput), {find(m_BlendInputR), find(m_BlendInputG), find(m_BlendInputB)}};
}

// What is smaller than a quad stays open at the far edges. Where there would be too many, they are larger.
TerrainGroundGrid_t CMapTerrainGround::GetGrid() const {
    constexpr double kMostQuads = 1 << 22; // which take a few seconds and some 700 MB
    const Vector2D size = GetTerrainSize();
    float quadSize = m_flQuadSize;
    // The largest of three sizes wins: the one asked for, the one that keeps the total at
    // kMostQuads, and the one that keeps the longer side within kMostTerrainCells. For 65536 by
    // 65536 units, quads of 16 would be 4096 by 4096; the square root gives 65536 / 2048 = 32,
    // unless the limit for the side asks for more. Sizes of 0 or less skip this, as there is
    // nothing to divide.
    if (quadSize > 0 && size.x > 0 && size.y > 0)
        quadSize = std::max({quadSize,
                             float(std::sqrt(double(size.x) * double(size.y) / kMostQuads)),
                             std::max(size.x, size.y) / float(kMostTerrainCells)});
    return {CountTerrainCells(size.x, quadSize),
            CountTerrainCells(size.y, quadSize),
            quadSize,
            {size.x * -0.5f, size.y * -0.5f}};
}

void CMapTerrainGround::LayOutBlocks() {
    m_Drawn.clear();
    const TerrainGroundGrid_t all = GetGrid();
    // Rounds up, with at least one block: 64 quads give 1, 65 give 2, and 0 give 1 that is empty.
    const auto countBlocks = [](int quads) { return std::max(quads - 1, 0) / kQuadsPerBlock + 1; };
    if (all.quadSize > m_flQuadSize)
        Warning("Terrain: the ground has quads of %g instead of %g, which would be too many.\n",
                double(all.quadSize),
                double(m_flQuadSize));
    m_Layout = {countBlocks(all.quadsX), countBlocks(all.quadsY), all.origin, all.quadSize * kQuadsPerBlock};
    // Remembers the size asked for, not the enlarged one. Update compares it with m_flQuadSize and
    // would otherwise lay out a large terrain again each time.
    m_flLaidOutQuadSize = m_flQuadSize;
    while (!m_RayTracing.Instances().empty()) m_RayTracing.RemoveInstance(m_RayTracing.Instances().back().get());
    // The instances had to go first, since they were made from pointers to the environments that
    // the blocks own.
    m_Blocks.clear();
    m_Blocks.resize(m_Layout.Count());
    for (int i = 0; i < m_Layout.Count(); ++i) {
        const int column = m_Layout.Column(i), row = m_Layout.Row(i);
        Block& block = m_Blocks[i];
        // The last column and row take what is left: 150 quads are split into 64, 64 and 22.
        block.grid = {
            std::min(all.quadsX - column * kQuadsPerBlock, kQuadsPerBlock),
            std::min(all.quadsY - row * kQuadsPerBlock, kQuadsPerBlock),
            all.quadSize,
            {all.origin.x + float(column) * m_Layout.blockSize, all.origin.y + float(row) * m_Layout.blockSize}};
        block.rayTracing = std::make_unique<RayTracingEnvironment>();
        block.rayTracing->m_nFlags = RTENV_LARGE_LEAVES | RTENV_NO_COLORS | RTENV_NO_USER_VALUES;
        block.rayTracing->m_pUserData = static_cast<CMapNode*>(this);
    }
}

void CMapTerrainGround::Update(TerrainUpdateRecord_t& record) {
    CMapDoc* document = GetMapDoc();
    // Without a document there is nobody to tell about changed boxes, so the update waits.
    if (!document) return QueueUpdate();
    const Vector size = GetTerrainTransform().size;
    const bool isNewLayout =
        m_Blocks.empty() || m_flLaidOutQuadSize != m_flQuadSize || m_vBuiltSize.x != size.x || m_vBuiltSize.y != size.y;
    // A new height alone moves points but leaves the grid as it is: the blocks stay and all of
    // them are rebuilt.
    const bool isAllNew = isNewLayout || record.readsOtherLayers || m_vBuiltSize.z != size.z;
    if (isNewLayout) LayOutBlocks();
    m_vBuiltSize = size;

    AABB_t whole;
    whole.Init(size * -0.5f, size * 0.5f);
    const std::vector<AABB_t> regions = isAllNew ? std::vector{whole} : record.GetSourceRegions();
    const std::vector<int> touched = m_Layout.FindTouched(regions, 1);
    if (touched.empty()) return;

    const TerrainSamples_t* displacement = FindSources().displacement;
    ++m_nRevision;
    // May run on several threads. Each call writes to its own block alone; the displacement and
    // the revision are shared and don't change meanwhile.
    const auto update = [&](int i) {
        Block& block = m_Blocks[touched[i]];
        block.revision = m_nRevision;
        BuildGroundRayTracing(block.grid, displacement, *block.rayTracing);
    };
    if (tolmer_parallel_terrain_update.GetOrDefault())
        ParallelFor(int(touched.size()), update, "UpdateTerrainElements");
    else
        for (int i = 0; i < int(touched.size()); ++i) update(i);
    // Instances are added once, after their environments have been built. Later updates refill the
    // same environments, so the instances stay and only the structure above them needs renewing.
    if (isNewLayout)
        for (const Block& block : m_Blocks) m_RayTracing.AddInstance(block.rayTracing.get(), g_MatrixIdentity);
    m_RayTracing.UpdateAccelerationStructure();
    record.dirtyRegions = regions;

    // Paint alone moves nothing that others stand on.
    const CMapTerrainElement* layer = m_DisplacementInput.FindLayer(*this);
    const matrix3x4_t toWorld = GetTransformMatrix();
    // The regions are in the terrain's space, while the document gets boxes in the world.
    const auto tellDocument = [&](std::span<const AABB_t> boxes) {
        for (const AABB_t& box : boxes) {
            AABB_t moved;
            TransformAABB(toWorld, box.m_vMinBounds, box.m_vMaxBounds, moved.m_vMinBounds, moved.m_vMaxBounds);
            document->AddDirtyBox(moved);
        }
    };
    // When all is new, the whole box covers everything, and the sources needn't be told one by
    // one. Otherwise only regions of the displacement layer count.
    if (isAllNew) tellDocument({&whole, 1});
    for (const TerrainUpdateRecord_t* source : record.sources)
        if (!isAllNew && source->element == layer) tellDocument(source->dirtyRegions);
    CMapNode::OnNodeChanged(MAPNODE_DATA_CHANGED); // the element's own would ask for the next update
    InvalidateRenderables();
}

void CMapTerrainGround::OnTerrainTransformChanged(const TerrainTransform_t&) {
    QueueUpdate();
    if (GetTerrain()) return;
    // With the size forgotten, the next update inside a terrain sees a different one and lays out
    // the blocks again.
    m_vBuiltSize = {};
    LayOutBlocks(); // nothing: nobody would update it outside of terrains
    InvalidateRenderables();
}

MapBuildInfo_t CMapTerrainGround::GetBuildInfo() const {
    MapBuildInfo_t info = CMapTerrainElement::GetBuildInfo();
    info.meshMaterials = {m_MaterialName};
    return info;
}

std::optional<BuilderMeshRecord_t> CMapTerrainGround::GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const {
    const TerrainGroundGrid_t grid = GetGrid();
    if (part != MapMeshPart::Rendered || grid.quadsX <= 0 || grid.quadsY <= 0) return {};
    // One grid for all of it, so points between blocks aren't doubled.
    auto mesh = std::make_shared<CMesh>(
        BuildGroundMesh(grid, FindSources(), inNodeSpace ? g_MatrixIdentity : GetTransformMatrix()));
    mesh->m_MaterialName.Set(m_MaterialName.Get());
    BuilderMeshRecord_t record;
    record.triangles = std::move(mesh);
    record.collisionType = MapPhysicsType_t::Mesh;
    return record;
}

void CMapTerrainGround::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!IsVisible()) return;
    matrix3x4_t toWorld, toLocal;
    ConcatTransforms(transform, GetTransformMatrix(), toWorld);
    // Moves the query into the terrain's space, where the triangles are, and back afterwards,
    // because the caller goes on using it. This inverse holds for rotation and translation only.
    MatrixInvertRigid(toWorld, toLocal);
    query.Transform(toLocal);
    query.TraceRayTracer(m_RayTracing, static_cast<CMapNode*>(this));
    query.Transform(toWorld);
}
