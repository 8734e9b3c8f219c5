// Terrain in viewports: its ground, the objects and the grass on it, and the lines of a selected one.

#include "mapdoc/grass/grassdrawing.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/terrain/detail.h"
#include "mapdoc/terrain/grass.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/paintablelayer.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/terrain/worldheightlayer.h"

// Keeps one mesh for each block in m_Drawn, at the same index as in m_Blocks, and builds it again
// only when the block's revision or the material has changed.
void CMapTerrainGround::Render(CToolRenderContext& context) {
    const ToolTransformScope place(context, GetTransformMatrix());
    const CMaterialHandle material = LoadDrawnMaterial(m_MaterialName, *this);
    m_Drawn.resize(m_Blocks.size());
    for (size_t i = 0; i < m_Blocks.size(); ++i) {
        DrawnBlock& drawn = m_Drawn[i];
        if (drawn.revision != m_Blocks[i].revision || drawn.mesh.draw.material != material)
            drawn = {m_Blocks[i].revision, MakeMeshBuffers(BuildBlockMesh(m_Blocks[i]), material)};
        // A copy, so that the flags for this view don't end up in the cached mesh.
        MeshSceneObjectDesc_t mesh = drawn.mesh;
        mesh.flags = GetStateFlags(*this, context);
        CMeshSceneObjectContainer* shown = CMeshSceneObjectContainer::Draw(context, mesh);
        if (!shown) continue;
        shown->SetTintColor({255, 255, 255, 255}, 0);
        // The test holds a handle and an index instead of pointers, since it may run after the
        // ground is gone or has fewer blocks; both are checked again then.
        shown->SetHitTest([handle = GetHandle(), i](CHitTestQuery& query) {
            auto* ground = g_pDataModel->GetElement<CMapTerrainGround>(handle);
            if (ground && i < ground->m_Blocks.size())
                query.TraceRayTracer(*ground->m_Blocks[i].rayTracing, static_cast<CMapNode*>(ground));
        });
    }
}

void CMapTerrainGround::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainFeature::OnRemovedFromMapDoc(document);
    // m_Blocks isn't touched here; it is what Render builds the meshes from when the ground is
    // drawn again.
    m_Drawn.clear();
}

void CMapTerrainDetail::Render(CToolRenderContext& context) {
    // The models are drawn before any transform is set here; the one below applies only to the
    // points, which are given in the terrain's space.
    for (const Object& object : m_Objects)
        for (const auto& model : object.models)
            if (model) model->Render(context);
    const CMapTerrain* terrain = m_bDrawPoints ? GetTerrain() : nullptr;
    if (!terrain) return;
    const ToolTransformScope place(context, terrain->GetTransformMatrix());
    for (const Vector& point : GetPointsOnSurface()) context.DrawSimplePoint(point, {255, 255, 0, 255});
}

void CMapTerrain::Render(CToolRenderContext& context) {
    if (GetPrefab()) return; // the terrain around it draws what is on both
    // Grass is drawn outside the transform scope below, and whether or not the grid is shown.
    DrawGrass(context, *this, BuildTerrainGrassTiles(*this));
    if (!m_bShowsGrid) return;
    const ToolTransformScope place(context, GetTransformMatrix());
    const ToolModeScope lines(context, TOOLMODE_WIRE_TRANSLUCENT_THICK);
    const auto draw = [&](const TerrainLines_t& drawn, const Color& color) {
        // Each pair of indices is one line: 0, 1, 1, 2 draws two lines that meet in point 1. A
        // single index left over is ignored.
        for (size_t i = 0; i + 1 < drawn.indices.size(); i += 2)
            context.DrawLine(drawn.points[size_t(drawn.indices[i])], drawn.points[size_t(drawn.indices[i + 1])], color);
    };
    for (const TerrainGridBlock_t& block : GetGridLines()) {
        context.SetDepthBias(2); // the outline lies over the other lines
        draw(block.outline, {255, 255, 255, 192});
        // Set back for the inner lines, which also leaves no bias behind after the last block.
        context.SetDepthBias(0);
        draw(block.inner, {192, 224, 255, 192});
    }
}

// --- What layers show of their work, on request ---------------------------------------------------------

static void DrawBoxes(CToolRenderContext& context, std::span<const AABB_t> boxes, const Color& color) {
    const ToolModeScope edges(context, TOOLMODE_WIRE_TRANSLUCENT);
    context.SetColor(color);
    for (const AABB_t& box : boxes) context.DrawWireBox(box.m_vMinBounds, box.m_vMaxBounds);
}

void CMapTerrainLayerPaintable::Render(CToolRenderContext& context) {
    if (!m_bDebugDrawValues && !m_bDebugDrawUpdateBoxes) return;
    const ToolTransformScope place(context, GetTransformMatrix());
    if (m_bDebugDrawUpdateBoxes) DrawBoxes(context, m_UpdateBoxes, {255, 64, 64, 64});
    const ToolModeScope solid(context, TOOLMODE_FILL);
    // The marks are gathered only when they are to be shown; otherwise the loop runs over an empty
    // list.
    for (const TerrainPaintMark_t& mark : m_bDebugDrawValues ? GetPaintMarks() : std::vector<TerrainPaintMark_t>()) {
        const float size = mark.halfSize;
        // The size is a half: 8 gives a box 16 wide around the mark, or a flat square of that
        // width.
        const Vector reach(size, size, size), &middle = mark.position;
        if (mark.isBox) {
            context.SetColor(mark.color);
            context.DrawSolidBox(middle - reach, middle + reach);
        } else {
            const Vector corners[] = {middle + Vector(-size, -size, 0),
                                      middle + Vector(size, -size, 0),
                                      middle + Vector(size, size, 0),
                                      middle + Vector(-size, size, 0)};
            context.DrawQuad(corners, mark.color);
        }
    }
}

void CMapTerrainLayerWorldHeight::Render(CToolRenderContext& context) {
    if (!m_bDebugDrawPoints && !m_bDebugDrawUpdateBoxes) return;
    const ToolTransformScope place(context, GetTransformMatrix());
    for (int i = 0; m_bDebugDrawPoints && i < m_Samples.Count(); ++i) {
        // GetHeight looks the sample up again from this position, which is the middle of its cell,
        // and limits the height to the terrain's box.
        const Vector2D at = m_Samples.GetPosition(i);
        // Reads one value per sample, so this relies on a single channel. Samples that hold
        // kNothing have no height to show.
        if (m_Samples.values[size_t(i)] != kNothing)
            context.DrawSimplePoint({at.x, at.y, m_Samples.GetHeight(at.x, at.y)}, {255, 255, 255, 255});
    }
    if (!m_bDebugDrawUpdateBoxes) return;
    DrawBoxes(context, GetTileBoxes(), {255, 255, 255, 255});
    DrawBoxes(context, m_UpdateBoxes, {64, 255, 64, 64});
}
