// Cables in viewports: the tube as it is built into the map.

#include "mapdoc/cables/cable.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/nodedrawing.h"

// Draws a cable as a tube mesh that is kept in m_Tube until something that may shape it changes.
// The change handlers only drop the cached buffers, and the next Render builds them again. Each
// draw works on a copy of the cached description, which gets the material and flags of the current
// pass. Clicks are answered by a callback that finds the cable again by its handle.
static CMesh MakeMesh(const TubeMesh_t& tube) {
    CMesh mesh;
    // The 16 floats of a vertex are 3 + 3 + 4 + 2 + 4, and the array below has to list them in the
    // order of these attributes.
    mesh.AllocateMesh(
        tube.positions.Count(),
        tube.indices.Count(),
        16,
        MakeVertexAttributes({{"position", 3}, {"normal", 3}, {"tangent", 4}, {"texcoord", 2}, {"color", 4}}));
    for (int i = 0; i < tube.positions.Count(); ++i) {
        const Vector &position = tube.positions[i], &normal = tube.normals[i], &color = tube.colors[i];
        const Vector4D& tangent = tube.tangents[i];
        const Vector2D& texcoord = tube.texcoords[i];
        const float vertex[] = {position.x,
                                position.y,
                                position.z,
                                normal.x,
                                normal.y,
                                normal.z,
                                tangent.x,
                                tangent.y,
                                tangent.z,
                                tangent.w,
                                texcoord.x,
                                texcoord.y,
                                color.x,
                                color.y,
                                color.z,
                                1};
        std::ranges::copy(vertex, mesh.Vertex(i).begin());
    }
    mesh.m_Indices = tube.indices;
    return mesh;
}

void CMapCable::OnPathChanged() {
    CMapPath::OnPathChanged();
    m_Tube.reset();
}

void CMapCable::OnMemberChanged(const void* member) {
    CMapPath::OnMemberChanged(member);
    // Render sets the color on the scene object at each draw, so a new tint needs no new mesh.
    if (member != &m_TintColor) m_Tube.reset();
}

void CMapCable::OnNodeChanged(MapNodeChange_t change) {
    CMapPath::OnNodeChanged(change);
    if (change == MAPNODE_CHILDREN_CHANGED) m_Tube.reset();
}

void CMapCable::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapPath::OnRemovedFromMapDoc(document);
    m_Tube.reset();
}

void CMapCable::Render(CToolRenderContext& context) {
    if (GetEditorOptions().m_General.m_bShowCollisionModels) {
        if (m_bCollisionEnabled) DrawCollision(context);
        if (context.IsSelectionPass()) return; // it is clicked by what one sees
    }
    const CMaterialHandle material = LoadDrawnMaterial(m_MaterialName, *this);
    if (!m_Tube || m_Tube->draw.material != material) m_Tube = MakeMeshBuffers(MakeMesh(BuildRenderMesh()), material);
    {
        const ToolTransformScope place(context, GetTransformMatrix());
        const bool isSelectionPass = context.IsSelectionPass();
        const ToolModeScope mode(context, isSelectionPass ? TOOLMODE_WIRE : TOOLMODE_KEEP);
        // A copy, because clearing the material in m_Tube itself would make the comparison above
        // fail and rebuild the mesh at the next draw.
        MeshSceneObjectDesc_t tube = *m_Tube;
        if (isSelectionPass) tube.draw.material = {};
        tube.flags = GetStateFlags(*this, context);
        if (CMeshSceneObjectContainer* mesh = CMeshSceneObjectContainer::Draw(context, tube)) {
            const Color color = isSelectionPass ? GetLineColor(*this, context) : GetSurfaceColor(*this, context);
            mesh->SetTintColor(color, 1, color.a);
            mesh->SetLightingOrigin(FindLightingOrigin(*this, context));
            // The handle is looked up when the query runs, so a cable that is gone by then is
            // skipped. A transform that can't be inverted, such as one with a scale of 0, gives no
            // hits either.
            mesh->SetHitTest([handle = GetHandle()](CHitTestQuery& query) {
                auto* cable = g_pDataModel->GetElement<CMapCable>(handle);
                matrix3x4_t toPath;
                if (!cable || !MatrixInverseGeneral(cable->GetTransformMatrix(), toPath)) return;
                cable->HitTestOwnContent(query, toPath);
            });
        }
    }
    DrawCurve(context, IsSelected(), false);
}
