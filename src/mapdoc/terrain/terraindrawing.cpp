// Terrain in viewports: its ground, the objects and the grass on it, and the lines of a selected one.

#include "mapdoc/grass/grassdrawing.h"
#include "mapdoc/mesh/materials.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/terrain/detail.h"
#include "mapdoc/terrain/grass.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/terrain.h"

void CMapTerrainGround::Render(CToolRenderContext& context) {
    const ToolTransformScope place(context, GetTransformMatrix());
    const CMaterialHandle material = LoadMaterial(m_MaterialName);
    m_Drawn.resize(m_Blocks.size());
    for (size_t i = 0; i < m_Blocks.size(); ++i) {
        DrawnBlock& drawn = m_Drawn[i];
        if (drawn.revision != m_Blocks[i].revision || drawn.mesh.draw.material != material)
            drawn = {m_Blocks[i].revision, MakeMeshBuffers(BuildBlockMesh(m_Blocks[i]), material)};
        MeshSceneObjectDesc_t mesh = drawn.mesh;
        mesh.flags = GetStateFlags(*this, context);
        CMeshSceneObjectContainer* shown = CMeshSceneObjectContainer::Draw(context, mesh);
        if (!shown) continue;
        shown->SetTintColor({255, 255, 255, 255}, 0);
        shown->SetHitTest([handle = GetHandle(), i](CHitTestQuery& query) {
            auto* ground = g_pDataModel->GetElement<CMapTerrainGround>(handle);
            if (ground && i < ground->m_Blocks.size())
                query.TraceRayTracer(*ground->m_Blocks[i].rayTracing, static_cast<CMapNode*>(ground));
        });
    }
}

void CMapTerrainGround::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainFeature::OnRemovedFromMapDoc(document);
    m_Drawn.clear();
}

void CMapTerrainDetail::Render(CToolRenderContext& context) {
    for (const Object& object : m_Objects)
        for (const auto& model : object.models)
            if (model) model->Render(context);
    const CMapTerrain* terrain = m_bDrawPoints ? GetTerrain() : nullptr;
    if (!terrain) return;
    const ToolTransformScope place(context, terrain->GetTransformMatrix());
    for (const Vector& point : GetPointsOnSurface()) context.DrawSimplePoint(point, {255, 255, 0, 255});
}

static bool IsAnySelected(const CMapNode& node) {
    return node.IsSelected() ||
           std::ranges::any_of(node.GetChildNodes(), [](const CMapNode* child) { return IsAnySelected(*child); });
}

void CMapTerrain::Render(CToolRenderContext& context) {
    DrawGrass(context, *this, BuildTerrainGrassTiles(*this));
    if (!IsAnySelected(*this)) return;
    const ToolTransformScope place(context, GetTransformMatrix());
    const ToolModeScope lines(context, TOOLMODE_WIRE_TRANSLUCENT_THICK);
    const auto draw = [&](const TerrainLines_t& drawn, const Color& color) {
        for (size_t i = 0; i + 1 < drawn.indices.size(); i += 2)
            context.DrawLine(drawn.points[size_t(drawn.indices[i])], drawn.points[size_t(drawn.indices[i + 1])], color);
    };
    for (const TerrainGridBlock_t& block : GetGridLines()) {
        context.SetDepthBias(2); // the outline lies over the other lines
        draw(block.outline, {255, 255, 255, 192});
        context.SetDepthBias(0);
        draw(block.inner, {192, 224, 255, 192});
    }
}
