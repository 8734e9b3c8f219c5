// What a viewport shows of a decal: where it lies, a marker to click at, and how far it may reach.

#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/overlays/staticoverlay.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/textureframes.h"

namespace {

// Drawing and click testing share the same marker box, but this colour is only for what is drawn:
// the marker and the lines of the reach.
constexpr Color kOverlayColor{97, 255, 211, 255};

// Builds an unindexed triangle list: no vertex is shared, since tangents come from one triangle at
// a time. The normals must be as many as the projected positions, which ProjectOverlaySurfaces
// sees to.
CMesh MakeMesh(const OverlaySurface_t& surface) {
    const ProjectedOverlay& projection = surface.projection;
    // Rounds down to whole triangles, so 7 positions give 6 vertices.
    const int count = projection.positions.Count() / 3 * 3;
    // A stream that is absent or too short is replaced as a whole, so its values never run out in
    // the middle of a mesh.
    const auto getOr = [count](const CUtlVector<Vector4D>& values, int i, const Vector4D& missing) {
        return values.Count() >= count ? values[i] : missing;
    };
    CMesh mesh;
    // The 24 floats of a vertex are the sum of the attributes listed here: 3 + 3 + 4 + 2 + 4 + 4 +
    // 4. A change to one of them must change the sum too.
    mesh.AllocateMesh(count,
                      count,
                      24,
                      MakeVertexAttributes({{"position", 3},
                                            {"normal", 3},
                                            {"tangent", 4},
                                            {"texcoord", 2},
                                            {"VertexPaintTintColor", 4},
                                            {"VertexPaintBlendParams", 4},
                                            {"color", 4, 1}})); // the light
    for (int i = 0; i < count; ++i) {
        // The first corner of the triangle that this vertex belongs to: vertex 7 has 6.
        const int first = i - i % 3;
        // A triangle whose texture coordinates give no gradients gets zero ones, and its vertices
        // are still written.
        const auto gradients =
            ComputeTriangleTextureGradients(&projection.positions[first], &projection.texCoords[first])
                .value_or(TextureGradients{{}, {}});
        const Vector &position = projection.positions[i], &normal = surface.normals[i];
        const Vector2D& texcoord = projection.texCoords[i];
        // Missing tint becomes white, which leaves the material's colour as it is; missing blend
        // values and missing light become zero.
        const Vector4D tangent = ComputeTangentAndFlip(gradients.u, gradients.v, normal),
                       tint = getOr(projection.firstAttribute, i, {1, 1, 1, 1}),
                       blend = getOr(projection.secondAttribute, i, {}), light = getOr(surface.lighting, i, {});
        float* out = mesh.Vertex(i).data();
        // The parts are copied one after another without names, so their order must be that of the
        // attributes given to AllocateMesh.
        for (const std::span<const float> part : {std::span(&position.x, 3),
                                                  std::span(&normal.x, 3),
                                                  std::span(&tangent.x, 4),
                                                  std::span(&texcoord.x, 2),
                                                  std::span(&tint.x, 4),
                                                  std::span(&blend.x, 4),
                                                  std::span(&light.x, 4)})
            out = std::ranges::copy(part, out).out;
        mesh.m_Indices[i] = i;
    }
    return mesh;
}

// Takes three points for each triangle and ignores one or two left over at the end.
void DrawDebugTriangles(CToolRenderContext& context, std::span<const Vector> points) {
    // Moves the triangles against the view direction, towards the viewer, so that they don't
    // flicker within the surface they lie on. Without a view they stay in place.
    const Vector nearer = context.GetView() ? -context.GetView()->forward : Vector();
    for (size_t i = 0; i + 2 < points.size(); i += 3) {
        const Vector corners[] = {points[i] + nearer, points[i + 1] + nearer, points[i + 2] + nearer};
        {
            // The braces end the fill mode before the edges choose theirs.
            const ToolModeScope fill(context, TOOLMODE_SHADED);
            context.DrawTriangle(corners[0], corners[1], corners[2], {32, 128, 32, 255});
        }
        const ToolModeScope edges(context, TOOLMODE_WIRE_THICK);
        context.SetColor({64, 255, 64, 255});
        context.DrawPolyLine(corners, true);
    }
}

} // namespace

// The decal's own mesh is prepared and drawn only while its parts can be selected; otherwise one
// sees just the projection and the marker.
void CMapStaticOverlay::PreRender(CToolRenderContext& context) {
    if (CanSelectParts()) CMapMesh::PreRender(context);
}

void CMapStaticOverlay::Render(CToolRenderContext& context) {
    if (CanSelectParts()) CMapMesh::Render(context);
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    // A selection pass gets no view and so skips the projected surfaces. FindView also brings the
    // list of views up to date, so an instance that has just appeared has a view here, though one
    // without surfaces until its job has finished.
    if (View_t* view = instance && !context.IsSelectionPass() ? FindView(instance->path) : nullptr)
        DrawSurfaces(context, *view, instance->transform);

    // From here on, coordinates are the node's own. DrawSurfaces comes before, as its points are
    // already where they are seen.
    const ToolTransformScope place(context, GetTransformMatrix());
    if (HasMarker()) {
        // The box is centred on the node's origin: a size of 16 reaches from -8 to 8.
        // HitTestOwnContent must use the same box, or clicks would miss what is drawn.
        const float half = GetEditorGameConfig().m_flOverlayBoxSize / 2;
        AABB_t marker;
        marker.Init({-half, -half, -half}, {half, half, half});
        DrawNodeBox(context, *this, marker, kOverlayColor);
    }
    if (IsSelected() && !context.Is2DView()) DrawReach(context);
}

void CMapStaticOverlay::DrawSurfaces(CToolRenderContext& context, View_t& view, const matrix3x4_t& seenAt) {
    matrix3x4_t fromMap; // projections lie where they are seen
    // Undoes the instance's transform, which the context applies as well. With an instance moved
    // by 100, a point projected at 130 becomes 30 and is drawn at 130 again. A transform without
    // an inverse draws nothing.
    if (!MatrixInverseGeneral(seenAt, fromMap)) return;
    const UnclickableScope unclickable(context, *this); // one clicks at the marker
    const ToolTransformScope place(context, fromMap);
    const Color color = GetSurfaceColor(*this, context);
    const MeshInstanceData_t* look = FindInstanceData(GetInstanceIDs(view.path));
    for (OverlaySurface_t& surface : view.surfaces) {
        CMaterialHandle material = GetPolyMesh().GetMaterialResource(surface.material);
        if (look && GetPolyMesh().GetMaterialSlots().IsValidIndex(surface.material)) { // tile sets replace some
            const CUtlString& name = GetPolyMesh().GetMaterialSlots()[surface.material].name;
            // Only a name that the instance replaces needs another material; the rest keep the
            // mesh's own.
            if (const CUtlString& shown = look->GetMaterial(name); shown != name)
                material = LoadDrawnMaterial(shown, *this);
        }
        // Buffers are kept from frame to frame and made anew for another material. New light drops
        // them in LightOverlaySurfaces, and a finished projection replaces the surfaces together
        // with them.
        if (!surface.drawn || surface.drawn->draw.material != material)
            surface.drawn = MakeMeshBuffers(MakeMesh(surface), material);
        CMeshSceneObjectContainer* mesh = CMeshSceneObjectContainer::Draw(context, *surface.drawn);
        if (!mesh) continue;
        constexpr uint64_t kInCubemaps = 0x1000000;
        mesh->SetRenderOrder(m_nRenderOrder);
        mesh->SetLightingOrigin(FindLightingOrigin(*this, context));
        mesh->SetTintColor(color, 1, color.a);
        mesh->SetObjectFlags(kInCubemaps | GetStateFlags(*this, context), 0);
        if (tolmer_overlay_draw_projection_triangles.Get()) DrawDebugTriangles(context, surface.projection.positions);
    }
    if (tolmer_draw_overlay_triangles_in_box.Get()) DrawDebugTriangles(context, view.gatheredTriangles);
}

// Draws each face as a prism: the face itself, its copy at the far end, and a line between them
// from each corner.
void CMapStaticOverlay::DrawReach(CToolRenderContext& context) const {
    context.SetColor(kOverlayColor);
    // The second mode lets the lines show through whatever hides them.
    for (const int mode : {TOOLMODE_WIRE, TOOLMODE_WIRE_TRANSLUCENT_ON_TOP}) {
        const ToolModeScope lines(context, mode);
        for (const CMeshFacePolygon& polygon : GetFacePolygons(GetPolyMesh())) {
            std::vector<Vector> nearEnd(polygon.GetPositions().begin(), polygon.GetPositions().end()), farEnd;
            for (const Vector& position : nearEnd) {
                // The decal projects against its face normal, so the far end lies behind the face,
                // as it does in GetOverlayReach.
                farEnd.push_back(position - polygon.GetNormal() * m_flProjectionFar);
                context.DrawLine(position, farEnd.back());
            }
            context.DrawPolyLine(nearEnd, true);
            context.DrawPolyLine(farEnd, true);
        }
    }
}
