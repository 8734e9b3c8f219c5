// The surface in viewports, and how it came about.

#include "mapdoc/isosurface/isosurface.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/nodedrawing.h"

// Hands the surface over as interleaved floats. The attributes take 3 + 3 + 4 + 2 = 12 of them,
// while the stride comes from the size of the whole vertex, so any further members are stepped
// over. Without vertices there is no first one to point at, hence the null pointer.
static CMesh MakeMesh(const IsosurfaceGeometry_t& surface) {
    CMesh mesh;
    // The members of a vertex lie in this order.
    mesh.SetVertexData(surface.vertices.Count(),
                       surface.vertices.empty() ? nullptr : &surface.vertices[0].position.x,
                       int(sizeof(IsosurfaceVertex_t) / sizeof(float)),
                       surface.triangles,
                       12,
                       MakeVertexAttributes({{"position", 3}, {"normal", 3}, {"tangent", 4}, {"texcoord", 2}}));
    return mesh;
}

void CMapIsoSurface::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapNode::OnRemovedFromMapDoc(document);
    // The next Render makes the buffers again; the result itself stays.
    m_Drawn.reset();
}

// In the node's own space.
void CMapIsoSurface::HitTestSurface(CHitTestQuery& query) {
    CUtlVector<Vector> corners;
    // Resolves the indices, so that each three corners in a row make a triangle.
    for (const int i : m_Result.surface.triangles) corners.push_back(m_Result.surface.vertices[i].position);
    query.HitTestTriangles(corners, static_cast<CMapNode*>(this));
}

void CMapIsoSurface::Render(CToolRenderContext& context) {
    const ToolTransformScope place(context, GetTransformMatrix());
    // In a selection pass the surface is left out, and the wireframe is drawn even if it is
    // switched off.
    if (!m_bHideSurface && !context.IsSelectionPass()) {
        const CMaterialHandle material = LoadDrawnMaterial(GetMaterialName(), *this);
        // Buffers are kept between frames. They are made anew when Finish has dropped them or the
        // material is another one.
        if (!m_Drawn || m_Drawn->draw.material != material)
            m_Drawn = MakeMeshBuffers(MakeMesh(m_Result.surface), material);
        const ToolModeScope shaded(context, TOOLMODE_SHADED);
        // A copy, since the flags depend on the context and mustn't stay in m_Drawn.
        MeshSceneObjectDesc_t surface = *m_Drawn;
        surface.flags = GetStateFlags(*this, context);
        if (auto* mesh = CMeshSceneObjectContainer::Draw(context, surface)) {
            mesh->SetTintColor({255, 255, 255, 255}, 0);
            // Holds the handle instead of the node, which may be gone when the test is run.
            mesh->SetHitTest([handle = GetHandle()](CHitTestQuery& query) {
                if (auto* node = g_pDataModel->GetElement<CMapIsoSurface>(handle)) node->HitTestSurface(query);
            });
        }
    }
    if (m_bDrawWireframe || context.IsSelectionPass()) {
        const ToolModeScope wires(context, TOOLMODE_WIRE_THICK);
        const CUtlVector<int>& lines = m_Result.surface.lines;
        // Each pair of indices is one side of a quad, as MakeIsosurfaceGeometry lays them out.
        for (int i = 0; i + 1 < lines.Count(); i += 2)
            context.DrawLine(m_Result.surface.vertices[lines[i]].position,
                             m_Result.surface.vertices[lines[i + 1]].position,
                             {255, 255, 255, 255});
    }

    const ToolModeScope lines(context, TOOLMODE_WIRE);
    const auto drawPoint = [&](const Vector& position, ToolHandleShape shape, float size, const Color& color) {
        context.DrawHandle({.size = size, .shape = shape, .color = color, .position = position});
    };
    constexpr Color kAxes[] = {{255, 32, 32, 255}, {32, 255, 32, 255}, {32, 32, 255, 255}};
    const bool drawsRays[] = {m_bDrawRaysX, m_bDrawRaysY, m_bDrawRaysZ};
    for (int axis = 0; axis < 3; ++axis) {
        if (!drawsRays[axis]) continue;
        // A square marks where a segment starts and a circle where it ends, so neighbours on one
        // ray can be told apart.
        for (const auto& [start, end] : m_Result.rays[axis]) {
            drawPoint(start, ToolHandleShape::Square, 3, kAxes[axis]);
            context.DrawLine(start, end, kAxes[axis]);
            drawPoint(end, ToolHandleShape::Circle, 3, kAxes[axis]);
        }
    }
    if (m_bDrawPoints) {
        constexpr Color kWhite{255, 255, 255, 255};
        for (const Vector& point : m_Result.pointsInside) drawPoint(point, ToolHandleShape::Square, 4, kWhite);
        for (const Vector& point : m_Result.pointsOutside) drawPoint(point, ToolHandleShape::Ring, 4, kWhite);
    }
    if (!m_bDrawCells) return;
    context.SetColor({192, 192, 144, 255});
    // Here a Line holds two opposite corners of a box.
    for (const auto& [mins, maxs] : m_Result.cells) context.DrawWireBox(mins, maxs);
}
