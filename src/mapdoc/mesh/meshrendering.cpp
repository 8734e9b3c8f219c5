/*
 * Turns a mesh node into what the renderer draws and what clicks can hit. PreRender creates the
 * node's buffers and brings them up to date; it has to come before Render, which uses them
 * unchecked. Render then chooses between collision shapes, surface, wires, box and overlays by the
 * options and the pass. A view through an instance lays its own materials and corner data over the
 * shared buffers, and a deforming instance also bends what is drawn. Hit tests are left with the
 * drawn scene objects and find the node again by its handle.
 */
#include "mapdoc/mesh/meshrendering.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/maptriangles.h"
#include "mapdoc/mesh/collisionshapes.h"
#include "mapdoc/mesh/meshoverlays.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/nodedrawing.h"
#include "mathlib/tiledeform.h"
#include "modeldata/shapetriangles.h"
#include "toolrender/meshes/drawmesh.h"

bool CMapMeshRenderData::Update(const CMapMeshBase& node, bool showsSubdivision) {
    const CTolmerPolyMesh& mesh = node.GetPolyMesh();
    std::vector<MeshRenderMaterial_t> materials;
    for (const CTolmerPolyMesh::MaterialSlot& slot : mesh.GetMaterialSlots()) {
        constexpr uint32_t kHidden = 1; // by the user's choice
        // The list's size is the index of the current slot, because each slot adds exactly one
        // entry. Skipping a slot would shift the flags and materials of all that follow.
        const uint32_t flags = mesh.GetMaterialFlags(int(materials.size()));
        CResourceHandle material = slot.material;
        // Only a slot with a name gets the error material. One without a name or a material keeps
        // its empty handle.
        if (!material && !slot.name.IsEmpty()) material = LoadMaterial("materials/error.kmat"); // not a hole
        // A hidden slot loses its material but keeps its place and flags.
        materials.push_back({flags & kHidden ? CResourceHandle() : material, flags});
    }
    MeshRenderOptions_t options{.useSubdivision = showsSubdivision};
    if (node.AreCoveredFacesHidden() && !materials.empty()) { // they still cast shadows
        // The index is taken before the entry is added, so it points at the new one: with 3 slots
        // the override is entry 3. It borrows the first slot's material, which is why an empty
        // list is ruled out above.
        options.overrideMaterial = int(materials.size());
        materials.push_back({materials[0].material, MESHMATERIAL_MARKED});
    }
    return m_RenderData.Update(mesh, materials, options) > 0;
}

const CPolygonMeshInstanceRenderData* CMapMeshRenderData::UpdateInstance(const CMapMeshBase& node,
                                                                         const CMapMeshBase::InstanceIDs& instances) {
    const MeshInstanceData_t* data = node.FindInstanceData(instances);
    if (!data) {
        // This also ends the life of the pointer that earlier calls returned for this view.
        m_Instances.erase(instances);
        return nullptr;
    }
    // Created on first use, with an empty material list. Entries of a std::map stay where they are
    // when others are added, so pointers given out for other views remain valid.
    Instance& instance = m_Instances[instances];
    CUtlVector<CUtlString> materials;
    for (const CTolmerPolyMesh::MaterialSlot& slot : node.GetPolyMesh().GetMaterialSlots()) {
        // Overrides are found by the slot's name but stored by its index. "" means that the view
        // has none for this slot.
        const auto own = data->materials.find(slot.name);
        materials.push_back(own == data->materials.end() ? CUtlString() : own->second);
    }
    if (instance.materials != materials) {
        // All overrides are dropped and set again, or one that the view no longer has would stay.
        instance.renderData.ClearMaterialOverrides();
        for (int i = 0; i < materials.Count(); ++i) {
            if (materials[i].IsEmpty()) continue;
            const CMaterialHandle material = LoadDrawnMaterial(materials[i], node);
            instance.renderData.SetMaterialOverride(i, material);
            // The blank makes the stored list differ from the next one, so loading is tried again.
            // If "a" loads and "b" is missing, {"a", ""} is kept; the next call compares {"a",
            // "b"} with it and sets both anew.
            if (IsMaterialMissing(material)) materials[i] = ""; // it may be there the next time
        }
        instance.materials = std::move(materials);
    }
    // Runs on each call, even with the same materials, since the shared buffers or the corner
    // streams may have changed. It reads m_RenderData, so Update has to come first.
    instance.renderData.UpdateRenderData(node.GetPolyMesh(), m_RenderData, data->cornerStreams);
    return &instance.renderData;
}

// --- How the node draws itself --------------------------------------------------------------------------

CMapMeshBase::CMapMeshBase() = default;
// Defined here and not in a header, as deleting a CMapMeshRenderData needs the complete type.
CMapMeshBase::~CMapMeshBase() = default;

void CMapMeshBase::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapNode::OnRemovedFromMapDoc(document);
    // The buffers go with the node's place in the document. If it returns, PreRender makes new
    // ones.
    m_pRenderData = nullptr;
}

void CMapMeshBase::PreRender(CToolRenderContext&) {
    if (!m_pRenderData) m_pRenderData = std::make_unique<CMapMeshRenderData>();
    m_pRenderData->Update(*this, GetEditorOptions().m_View3D.m_bShowDisplacementMapping);
}

// What the renderer is told of the mesh: bits of its scene objects, which only the game's renderer knows.
static void ApplyRenderKeys(const CMapMeshBase& node, const CToolRenderContext& context,
                            CMeshSceneObjectContainer& mesh) {
    // kShadows is both of the shadow bits after it: 0x8000000 | 0x4000000 = 0xC000000.
    constexpr uint64_t kHasLightingOrigin = 0x4000000000, kInCubemaps = 0x1000000, kShadows = 0xC000000,
                       kNoBakedShadows = 0x8000000, kNoRealtimeShadows = 0x4000000, kCastsShadows = 0x40000000000,
                       kStatic = 0x2000000000, kEmissive = 0x200000000000;
    uint64_t set = 0, clear = 0;
    const std::optional<Vector> lightingOrigin = FindLightingOrigin(node, context);
    // Handed over even when it is empty; the flag is set only when there is an origin.
    mesh.SetLightingOrigin(lightingOrigin);
    if (lightingOrigin) set |= kHasLightingOrigin;
    if (node.m_bRenderToCubemaps) set |= kInCubemaps;
    if (node.m_bRenderWithDynamic) clear |= kStatic;
    if (node.m_bEmissiveLighting) set |= kEmissive;
    // A value that matches no case puts no shadow bit in either mask.
    switch (uint8_t(node.m_nDisableShadows)) {
    case DISABLE_NO_SHADOWS: clear |= kShadows; break;
    case DISABLE_ALL_SHADOWS: clear |= kCastsShadows; break;
    // The bit that is set is also among those cleared, here and in the next case. This counts on
    // SetObjectFlags letting the set bits win; otherwise both cases would come out the same as
    // DISABLE_NO_SHADOWS.
    case DISABLE_BAKED_SHADOWS: clear |= kShadows, set |= kNoBakedShadows; break;
    case DISABLE_REALTIME_SHADOWS: clear |= kShadows, set |= kNoRealtimeShadows; break;
    }
    mesh.SetObjectFlags(set, clear);
    mesh.SetLightGroup(node.GetLightGroupToken());
    mesh.SetFadeDistances(node.m_flFadeMinDist, node.m_flFadeMaxDist);
    const float boost = node.m_flEmissiveLightingBoost;
    if (node.m_bEmissiveLighting && boost != 1)
        mesh.SetAttribute(CUtlStringToken(0x473326FDu), Vector4D(boost, boost, boost, boost));
}

// There one sees the surface that is made of it.
static bool IsPartOfIsosurface(const CMapNode& node) {
    // Only the direct parent counts. A mesh in a group below an isosurface is still drawn.
    const CMapNode* parent = node.GetParent();
    return parent && parent->GetClassInfo().Name() == TextView("CMapIsoSurface");
}

// How the instance bends the node that is drawn, from the node's own space on.
static std::optional<TileDeformation_t> GetDeformation(const CMapMeshBase& node, const CToolRenderContext& context) {
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    if (!instance || !instance->state.m_pDeformation) return {};
    // A copy, because the instance's deformation is reached by pointer and the next step changes
    // it for this node alone.
    TileDeformation_t bend = *instance->state.m_pDeformation;
    // Puts the node's matrix in front, so one matrix leads from the node's own space into the
    // tile. Whoever uses the result must not apply the node's transform to the points as well.
    ConcatTransforms(bend.intoTile, node.GetTransformMatrix(), bend.intoTile);
    return bend;
}

void CMapMeshBase::Render(CToolRenderContext& context) {
    if (IsPartOfIsosurface(*this)) return;
    const CEditorOptions& options = GetEditorOptions();
    // 2D views ignore this option and go on with the normal drawing.
    if (options.m_bShowCollisionOnly && !context.Is2DView()) return DrawCollision(context, true);
    if (options.m_General.m_bShowCollisionModels) {
        DrawCollision(context, false);
        if (context.IsSelectionPass()) return; // it is clicked by what one sees
    }
    // The selection pass gets wires but no surface. Clicks on the surface go through the hit test
    // that DrawSurface leaves with the scene object.
    if (!context.IsSelectionPass()) DrawSurface(context);
    if (context.IsSelectionPass() || m_nDisplayFlags & MESHDISPLAY_WIREFRAME ||
        GetSelectionState() & MAPSELECTION_SHOWS_WIRES) {
        Color color = GetLineColor(*this, context);
        DrawWires(context, color, TOOLMODE_WIRE);
        // Lowered only after the solid wires are drawn. The second drawing shows the covered wires
        // through the surface, at 64 of 255.
        color.a = 64;
        if (m_nDisplayFlags & MESHDISPLAY_HIDDEN_WIRES) DrawWires(context, color, TOOLMODE_WIRE_TRANSLUCENT_ON_TOP);
    }
    if (GetSelectionState() & MAPSELECTION_SHOWS_BOX) {
        // The bounds are local, so the box turns with the node instead of following the world's
        // axes.
        const ToolTransformScope place(context, GetTransformMatrix());
        const ToolModeScope wires(context, context.Is2DView() ? TOOLMODE_WIRE_ON_TOP : TOOLMODE_WIRE_THICK);
        context.SetColor(options.m_Colors.BoxColor);
        context.DrawWireBox(GetLocalBounds().m_vMinBounds, GetLocalBounds().m_vMaxBounds);
    }
    // The scope with the node's matrix has ended, so lines and points are drawn just where
    // BuildMeshOverlays puts them.
    const MeshOverlays_t overlays = BuildMeshOverlays(*this);
    const ToolModeScope lines(context, TOOLMODE_WIRE);
    for (const MeshOverlays_t::Line& line : overlays.lines)
        context.DrawLine(line.from, line.to, line.fromColor, line.toColor);
    for (const MeshOverlays_t::Point& point : overlays.points)
        context.DrawHandle({.size = 3, .color = point.color, .position = point.position});
}

void CMapMeshBase::DrawWires(CToolRenderContext& context, const Color& color, int mode) {
    const ToolTransformScope place(context, GetTransformMatrix());
    const ToolModeScope wires(context, mode);
    context.SetColor(color);
    CMeshSceneObjectContainer* drawn = DrawMeshOverlay(context, m_pRenderData->GetRenderData(), MeshOverlayKind::Wires);
    // DrawMeshOverlay may return null, and then there is nothing to bend.
    if (const auto bend = GetDeformation(*this, context); drawn && bend) drawn->SetControlFrames(*bend);
}

void CMapMeshBase::DrawCollision(CToolRenderContext& context, bool isAlone) {
    constexpr Color kSurface{128, 192, 255, 128}, kEdges{64, 255, 255, 255};
    const auto* node = ElementCast<CMapMesh>(this);
    // Other kinds of mesh nodes show no collision, so they draw nothing at all when only collision
    // is shown.
    if (!node) return;
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    // An empty path stands for the node seen directly, not through an instance.
    const CollisionShapes_t collision =
        BuildCollisionShapes(*node, false, GetInstanceIDs(instance ? instance->path : CMapInstancePath()));
    // The pass gets the mesh's wires here in place of filled triangles, and no shape is converted.
    if (context.IsSelectionPass() && !isAlone && !collision.areSimplified &&
        node->GetEffectivePhysicsType() == MapPhysicsType_t::Mesh)
        return DrawWires(context, kSurface, TOOLMODE_WIRE);

    ShapeTriangles_t triangles;
    std::vector<Vector> edges; // of hulls, one sees them without lines
    for (const CollisionShape_t& shape : collision.shapes) {
        // When collision is shown alone, shapes that aren't static are left out. Beside the normal
        // drawing all of them appear.
        if (isAlone && !IsStaticCollision(*node, shape)) continue;
        if (shape.hull) AppendTriangles(triangles, *shape.hull);
        if (shape.mesh) AppendTriangles(triangles, *shape.mesh), AppendEdges(edges, *shape.mesh);
    }
    const auto bend = GetDeformation(*this, context);
    // Triangles and edges are bent alike, or the lines would leave their surfaces.
    if (bend)
        for (std::vector<Vector>* points : {&triangles.positions, &edges})
            DeformPoints(bend->frame, bend->intoTile, bend->back, *points);

    std::vector<ToolVertex_t> vertices;
    for (size_t i = 0; i < triangles.positions.size(); ++i)
        vertices.push_back({.position = triangles.positions[i], .normal = triangles.normals[i], .color = kSurface});
    // Bent points have already passed through the node's matrix, which is part of intoTile.
    // Applying it again would move them twice.
    const ToolTransformScope place(context, bend ? g_MatrixIdentity : GetTransformMatrix());
    // The same batch is drawn once in each mode that the context asks for.
    for (const ToolRenderMode_t mode : context.GetCollisionModes(isAlone)) {
        const ToolModeScope scope(context, mode);
        context.DrawVertexBatch(vertices);
    }
    if (isAlone || context.IsSelectionPass()) return;
    const ToolModeScope lines(context, TOOLMODE_WIRE_THICK);
    // Keeps the lines from flickering against the triangles they lie on. No scope restores the
    // bias, so it is set back to 0 after the loop.
    context.SetDepthBias(2);
    // Two points make a line: 6 points give 3 lines, and a single one left at the end is ignored.
    for (size_t i = 0; i + 1 < edges.size(); i += 2) context.DrawLine(edges[i], edges[i + 1], kEdges);
    context.SetDepthBias(0);
}

// On a tile whose face isn't flat or rectangular. There, rays hit its triangles as they are bent.
void CMapMeshBase::Bend(CMeshSceneObjectContainer& mesh, const TileDeformation_t& bend) const {
    mesh.SetControlFrames(bend);
    // The hit test may run long after this drawing, so it holds a copy of the bend and a handle.
    // If the node has gone by then, nothing is hit.
    mesh.SetHitTest([handle = GetHandle(), bend](CHitTestQuery& query) {
        auto* node = g_pDataModel->GetElement<CMapMeshBase>(handle);
        if (!node) return;
        MapTriangles_t triangles;
        MapTriangleQuery_t everything;
        everything.ignoreBox = true;
        node->GetTrianglesInBox(everything, triangles);
        // The identity stands where DrawCollision passes bend->back, so these points aren't led
        // back as the drawn ones are.
        DeformPoints(bend.frame, bend.intoTile, g_MatrixIdentity, triangles.positions);
        query.HitTestTriangles(triangles.positions, node);
    });
}

void CMapMeshBase::DrawSurface(CToolRenderContext& context) {
    const MapRenderInstance_t* instance = GetMapRenderInstance(context);
    // Null for a view without data of its own; the shared buffers are then drawn as they are.
    const CPolygonMeshInstanceRenderData* own =
        m_pRenderData->UpdateInstance(*this, GetInstanceIDs(instance ? instance->path : CMapInstancePath()));
    const ToolTransformScope place(context, GetTransformMatrix());
    CMeshSceneObjectContainer* mesh =
        DrawMesh(context, m_pRenderData->GetRenderData(), own, GetStateFlags(*this, context));
    if (!mesh) return;
    const Color color = GetSurfaceColor(*this, context);
    mesh->SetTintColor(color, 1, color.a);
    ApplyRenderKeys(*this, context, *mesh);
    // Bend sets its own hit test. Going on would replace it with the one below, which knows
    // nothing of the bend.
    if (const auto bend = GetDeformation(*this, context)) return Bend(*mesh, *bend);
    mesh->SetHitTest([handle = GetHandle()](CHitTestQuery& query) {
        if (auto* node = g_pDataModel->GetElement<CMapMeshBase>(handle)) node->HitTestFaces(query);
    });
}
