/*
 * Holds the grass of one square, finds the ground under it and packs both for drawing and for the
 * map's builder. SetGrass stores materials, densities, tints and skews, while UpdateHeights traces
 * rays to fill in the heights. CollectGrass needs both to have run and returns nothing before
 * that. Render draws from the same packed data, so the editor shows what the builder gets.
 */
#include "mapdoc/tilegrid/grasstile.h"

#include "mapdoc/buildrecords.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/grass/grassdrawing.h"
#include "mapdoc/helperfactory.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/resources.h"
#include "mapdoc/tilegrid/cellpaint.h"
#include "mapdoc/worldraytrace.h"
#include "mathlib/float16.h"

CLASS(CMapGrassTile, CMapNode)
CLASS(CMapGrassTileCollection, CMapNode)

static constexpr int kWidth = 16;
static constexpr int kSamples = TerrainGrassTileData_t::kSamples;

void CMapGrassTile::SetGrass(std::span<const CUtlString> materials, const GrassRaster_t& raster) {
    std::vector<CUtlSymbolLarge> names;
    // The order matters: material i belongs to component i of each density.
    for (const CUtlString& material : materials) names.push_back(g_pDataModel->GetSymbol(material));
    m_MaterialNames.CopyArray(names);
    m_Densities.CopyArray(raster.densities);
    // The stored arrays have four components, so a 0 is added. CollectGrass reads back only the
    // first three.
    const auto widen = [](const auto& values) {
        std::vector<Vector4D> wide;
        for (const Vector& value : values) wide.emplace_back(value.x, value.y, value.z, 0.0f);
        return wide;
    };
    m_Tints.CopyArray(widen(raster.tints));
    m_SkewBrightness.CopyArray(widen(raster.skews));
    InvalidateRenderables();
}

void CMapGrassTile::ProcessResources(IMapResourceReplacementTable& table) {
    CMapNode::ProcessResources(table);
    for (int i = 0; i < m_MaterialNames.Count(); ++i) {
        CUtlString name = m_MaterialNames[i].String();
        // The name is handled in a copy and becomes a new symbol only if the call reports true.
        if (!name.IsEmpty() && ProcessResourceText(table, MAPRESOURCE_USED, name))
            m_MaterialNames.Set(i, g_pDataModel->GetSymbol(name));
    }
}

void CMapGrassTile::DoTransform(const KMatrix& matrix, bool withChildren) {
    SetAngles(GetTransformedAngles(matrix));
    CMapNode::DoTransform(matrix, withChildren);
}

// --- The ground -----------------------------------------------------------------------------------------

static bool IsGround(const RayHit& hit) {
    // Relies on the user data of each environment in the traced world being a map node. Entities
    // don't count as ground, and neither do grass tiles, so grass can't stand on grass.
    auto* node = static_cast<CMapNode*>(hit.environment->m_pUserData);
    return !ElementCast<CMapEntity>(node) && !ElementCast<CMapGrassTile>(node);
}

void CMapGrassTile::UpdateHeights(const RayTracingEnvironment& world, bool fit) {
    constexpr float kStep = SIZE / kWidth;
    const matrix3x4_t toWorld = GetTransformMatrix();
    const Vector up = toWorld.Column(2);
    float reach = m_vecScales.z; // from the top of the box to its bottom
    std::vector<Vector> starts;
    // One ray for the centre of each square of 16 by 16 units. The first starts at -120, -120 on
    // the top face of the box.
    for (int i = 0; i < kSamples; ++i) {
        const float x = (float(i % kWidth) + 0.5f) * kStep - SIZE / 2,
                    y = (float(i / kWidth) + 0.5f) * kStep - SIZE / 2;
        starts.push_back(toWorld.TransformVector({x, y, reach / 2}));
    }
    std::vector<float> depths(kSamples, NO_GROUND);
    float nearest = NO_GROUND, farthest = 0;
    const auto hits = TraceRaysAlongDirection(world, -up, starts, 0.014f);
    for (size_t i = 0; i < hits.size(); ++i) {
        const auto ground = std::ranges::find_if(hits[i], IsGround); // the nearest come first
        if (ground == hits[i].end()) continue;
        depths[i] = ground->distance;
        nearest = std::min(nearest, depths[i]);
        farthest = std::max(farthest, depths[i]);
    }
    // NO_GROUND is the largest float, so any hit lowers `nearest`. If it is unchanged, no ray
    // found ground, and the box is left alone even with `fit`.
    m_bHasGround = nearest != NO_GROUND;
    if (fit && m_bHasGround) {
        constexpr float kMargin = 8; // above and below
        // Depths are still measured from the old top. With a height of 2048 and ground between 100
        // and 300 below the top, the centre rises by 1024 - 200 = 824 and the height becomes 216.
        // The new bottom is then 308 below the old top, which is the new `reach`, and the heights
        // run from 8 to 208.
        SetOrigin(GetOrigin() + up * (reach / 2 - (nearest + farthest) / 2));
        SetScales({SIZE, SIZE, farthest - nearest + 2 * kMargin});
        reach = farthest + kMargin;
    }
    for (float& depth : depths)
        if (depth != NO_GROUND) depth = reach - depth;
    m_Heights.CopyArray(depths);
    InvalidateRenderables();
}

// Holes in the ground take the mean of what is around them.
static float GetFilledHeight(std::span<const float> heights, int sample) {
    if (heights[size_t(sample)] != CMapGrassTile::NO_GROUND) return heights[size_t(sample)];
    float sum = 0;
    int count = 0;
    const int x = sample % kWidth, y = sample / kWidth;
    // Reads only traced heights, never filled ones, so the result doesn't depend on the order of
    // samples. A hole without ground next to it stays NO_GROUND.
    for (int j = std::max(y - 1, 0); j <= std::min(y + 1, kWidth - 1); ++j)
        for (int i = std::max(x - 1, 0); i <= std::min(x + 1, kWidth - 1); ++i)
            if (const float height = heights[size_t(j * kWidth + i)]; height != CMapGrassTile::NO_GROUND)
                sum += height, ++count;
    return count > 0 ? sum / float(count) : CMapGrassTile::NO_GROUND;
}

// --- Drawing --------------------------------------------------------------------------------------------

void CMapGrassTile::CreateHelpers() {
    if (m_bShowsFrame) AttachEditorModel(*this, "models/editor/cordon_helper.kmdl");
}

void CMapGrassTile::Render(CToolRenderContext& context) {
    std::vector<TerrainGrassTileData_t> tiles;
    CollectGrass(tiles);
    // Drawn outside the scope below, since the packed tiles carry their own transform.
    DrawGrass(context, *this, tiles);
    if (!m_bShowsFrame) return;
    const ToolTransformScope place(context, GetTransformMatrix());
    {
        const ToolModeScope wires(context, TOOLMODE_WIRE);
        context.SetColor(IsSelected() ? Color(255, 0, 0, 255) : Color(0, 255, 0, 255));
        context.DrawWireBox(m_vecScales * -0.5f, m_vecScales * 0.5f);
    }
    constexpr float kReach = 16; // of the middle, by which one picks it
    const ToolModeScope pick(context, TOOLMODE_PICK_ONLY);
    context.DrawSolidBox({-kReach, -kReach, -kReach}, {kReach, kReach, kReach});
}

// --- For the map's builder ------------------------------------------------------------------------------

template <int N> static void StoreBytes(uint8_t* bytes, const Vector4D& value) {
    // Clamped first, because a float outside the range of a byte has no defined conversion. 0.5
    // becomes 127.
    for (int i = 0; i < N; ++i) bytes[i] = uint8_t(std::clamp(value[i], 0.0f, 1.0f) * 255);
}

void CMapGrassTile::CollectGrass(std::vector<TerrainGrassTileData_t>& tiles) const {
    if (m_MaterialNames.IsEmpty() || m_Heights.Count() < kSamples) return;
    TerrainGrassTileData_t data;
    data.transform = GetTransformMatrix();
    // Heights count from the bottom of the box, but the node's origin is its centre, so the
    // transform moves down by half the height: 108 for a box of 216.
    data.transform.SetColumn(3, data.transform.Position() - data.transform.Column(2) * (m_vecScales.z / 2));
    for (int i = 0; i < std::min(m_MaterialNames.Count(), 4); ++i)
        data.materials[size_t(i)] = m_MaterialNames[i].String();
    bool hasGround = false;
    for (int i = 0; i < kSamples; ++i) {
        const bool isGround = m_Heights[i] != NO_GROUND;
        hasGround |= isGround;
        data.heights[size_t(i)] = float16::ConvertFloatTo16bits(GetFilledHeight(m_Heights, i));
        // A hole gets a filled height, which keeps the surface from breaking off beside it, but no
        // density.
        if (isGround && i < m_Densities.Count()) {
            StoreBytes<4>(&data.densities[size_t(i) * 4], m_Densities[i]);
        }
        if (i < m_SkewBrightness.Count()) StoreBytes<3>(&data.skewBrightness[size_t(i) * 3], m_SkewBrightness[i]);
        if (i < m_Tints.Count()) StoreBytes<3>(&data.tints[size_t(i) * 3], m_Tints[i]);
    }
    // Densities under 1/255 have become 0 by now, so a tile with nothing but such traces is left
    // out too.
    const bool hasGrass = std::ranges::any_of(data.densities, [](uint8_t density) { return density > 0; });
    if (hasGround && hasGrass) tiles.push_back(std::move(data));
}
