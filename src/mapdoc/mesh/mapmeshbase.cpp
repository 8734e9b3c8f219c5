/*
 * Keeps a mesh node's polygon mesh in step with what depends on it: material hide flags, ray
 * tracing geometry, bounds, undo states and the looks that single places of the node have. Those
 * looks are in m_InstanceData, keyed by instance IDs, and replace corner data and materials
 * without touching m_Mesh. Rays and hit tests read m_RayTrace, which is updated from m_Mesh, and
 * views that look different get an environment of their own on top. Undo states share one holder
 * with the node, so ForgetMeshState has to run before the mesh changes, or a state would have lost
 * what it stands for.
 */
#include "datamodel/undoexchange.h"
#include "mapdoc/afterundo.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/maptriangles.h"
#include "mapdoc/mesh/mapmesh.h"

#include "mapdoc/mesh/meshcorners.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshoverlays.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/missingmaterials.h"
#include "mapdoc/rayflags.h"
#include "mapdoc/resources.h"
#include "mapdoc/worldraytrace.h"
#include "mathlib/tiledeform.h"
#include "polygonmesh/materialfaces.h"
#include "polygonmesh/meshtriangles.h"
#include "toolrender/meshes/samples.h"

CLASS(CMapMeshBase, CMapNode)

// --- Shadows --------------------------------------------------------------------------------------------

static constexpr struct {
    const char *name, *label;
} kDisableShadows[] = {
    // in the order of DisableShadows_t
    {"kDisableShadows_None", "Enabled"},
    {"kDisableShadows_All", "No Shadows"},
    {"kDisableShadows_Baked", "Only Realtime Shadows"},
    {"kDisableShadows_Realtime", "Only Baked Shadows"},
};

// Each choice carries the name that SetCastShadows looks for, beside the label.
const ToolAttrHooks g_CastShadowsHooks{
    .textChoices = [](void*, const ToolAttrPath&, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        for (const auto& [name, label] : kDisableShadows) choices.push_back({name, label, {}});
        return true;
    }};

// The cast to uint8_t turns a negative value into a large one, so that one comparison covers both
// ends: -1 becomes 255, which is past the table, and the result is an empty string.
CUtlString CMapMeshBase::GetCastShadows() const {
    const auto shadows = size_t(uint8_t(m_nDisableShadows));
    return shadows < std::size(kDisableShadows) ? kDisableShadows[shadows].name : "";
}

// The row's index is what gets stored, which is why the rows have to keep the order of the enum. A
// name that is in no row leaves the setting as it was.
void CMapMeshBase::SetCastShadows(const CUtlString& name) {
    for (size_t i = 0; i < std::size(kDisableShadows); ++i)
        if (name == kDisableShadows[i].name) m_nDisableShadows = int(i);
}

void CMapMeshBase::OnAttributeChanged(CDmAttribute* attribute) {
    CMapNode::OnAttributeChanged(attribute);
    // ComputeBuildFlags reads the shadow mode, so whoever built something from the node has to
    // hear of a new one.
    if (attribute == m_nDisableShadows.GetAttribute()) OnNodeChanged(MAPNODE_CHANGED);
}

// --- Light ----------------------------------------------------------------------------------------------

void CMapMeshBase::SetBakeLighting(const bool& bake) {
    // The flag is set while the mesh still has its light stream. OnMemberChanged finds the light
    // of single places by the id of that stream, and would find nothing to remove once the stream
    // is gone.
    Set(&CMapMeshBase::m_bBakeLighting, bake);
    if (!bake && GetExtraAttributeStreamId(m_Mesh, ExtraMeshStream::PerVertexLighting).IsValid())
        RemoveExtraAttributeStream(m_Mesh, ExtraMeshStream::PerVertexLighting);
}

// Single places have light of their own, which nobody records for undo. It is shown again from what the file has.
void CMapMeshBase::OnMemberChanged(const void* member) {
    CMapNode::OnMemberChanged(member);
    if (member != &m_bBakeLighting) return;
    // With baking switched on, the document is asked to bring the stored light back; with baking
    // switched off, the pointer stays null and the places lose their light below.
    if (CMapDoc* document = m_bBakeLighting ? GetMapDoc() : nullptr) document->QueueStoredLight();
    const PolygonMeshStreamId_t light = GetExtraAttributeStreamId(m_Mesh, ExtraMeshStream::PerVertexLighting);
    if (m_bBakeLighting || !light.IsValid()) return;
    for (auto& [place, data] : m_InstanceData) data.cornerStreams.RemoveStream(light, 0);
}

MapBuildInfo_t CMapMeshBase::GetBuildInfo() const {
    MapBuildInfo_t info = CMapNode::GetBuildInfo();
    // Names that the base class or an earlier slot has already given are not listed twice.
    for (const CTolmerPolyMesh::MaterialSlot& slot : m_Mesh.GetMaterialSlots())
        if (!std::ranges::count(info.meshMaterials, slot.name)) info.meshMaterials.push_back(slot.name);
    return info;
}

ParticleSnapshot_t CMapMeshBase::GetParticleSnapshot() const { return CollectSnapshotPoints(m_Mesh); }

// Collects what rays need to know about the node from four sources: its world, its transform
// state, the entity it directly belongs to and its own settings. The flags are only ever added, so
// a mesh with shadows enabled still has MAPRAY_NO_SHADOWS if its entity casts none.
uint32_t CMapMeshBase::ComputeBuildFlags() const {
    uint32_t flags = 0;
    if (const CMapWorld* world = GetParentWorld(); world && world->HasTileObjects()) flags |= MAPRAY_IN_TILE_SET;
    // State 1 adds MAPRAY_DRAGGED itself and state 2 adds twice its value, so that the two states
    // can be told apart. Other states add nothing.
    if (const int state = GetTransformState(); state == 1 || state == 2) flags |= MAPRAY_DRAGGED * state;
    if (const auto* entity = ElementCast<CMapGameDataNode>(GetParent()); entity && !entity->IsWorld()) {
        flags |= MAPRAY_OF_ENTITY;
        // An entity without the key counts as casting shadows, because the default is 1. One that
        // has the key at 0 is not marked as an occluder, whatever its class.
        if (entity->GetKeyValueInt("krad_brush_cast_shadows", 1) == 0)
            flags |= MAPRAY_NO_SHADOWS;
        else if (entity->GameClassMatches("func_distance_occluder") || entity->GameClassMatches("func_occluder"))
            flags |= MAPRAY_OCCLUDER;
    }
    if (!IsVisible()) flags |= MAPRAY_HIDDEN;
    if (m_nDisableShadows == DISABLE_ALL_SHADOWS) flags |= MAPRAY_NO_SHADOWS;
    if (m_nDisableShadows == DISABLE_BAKED_SHADOWS) flags |= MAPRAY_NO_BAKED_SHADOWS;
    return flags;
}

// --- Materials ------------------------------------------------------------------------------------------

// The mesh gets the data that its materials read, as when the map is opened with them. That is no edit.
static void FitToWrittenMaterials(CTolmerPolyMesh& mesh) {
    const CNoMapEdits noEdits;
    // The end of a mesh change can clear this mark, as CMapMesh::OnMeshChangeComplete does after
    // edits. Fitting the materials is no edit, so the mark is put back.
    const bool hasLostFaces = mesh.HasLostFaces();
    mesh.UpdateMaterialTable();
    mesh.SetHasLostFaces(hasLostFaces);
}

// Called back for a node that RefreshMaterialHideFlags registered, which is always a CMapMeshBase;
// the cast relies on that. The mesh is fitted first, so that the hide flags are then computed from
// the material as written.
static void ShowWrittenMaterial(CMapNode& node) {
    const CDisableUndo disableUndo;
    const CNoMapEdits noEdits;
    auto& owner = static_cast<CMapMeshBase&>(node);
    FitToWrittenMaterials(owner.GetPolyMesh());
    owner.RefreshMaterialHideFlags();
    owner.OnNodeChanged(MAPNODE_CHANGED);
}

// Decides for each material whether its faces are hidden, from the editor's options and the kind
// of world. It has to run again whenever one of these or the list of materials changes.
void CMapMeshBase::RefreshMaterialHideFlags() {
    const CMapDoc* document = GetMapDoc();
    const bool isLookedAt =
        !document || !document->HasFlag(MAPDOC_NOT_INTERACTIVE); // else options for views don't count
    const bool showsBlockers = isLookedAt && GetEditorOptions().m_bShowVisBlockersOnly;
    const CMapWorld* world = GetParentWorld();
    // The option for tool brushes hides them in both kinds of view. In a world with tile objects
    // they are hidden as well, unless just the vis blockers are shown, since some of those could
    // be tool materials.
    const bool hidesTools = (isLookedAt && !GetEditorOptions().m_General.m_bShowNoDrawBrushes) ||
                            (!showsBlockers && world && world->HasTileObjects()); // which are seen as they are built
    for (int i = 0; i < m_Mesh.GetMaterialCount(); ++i) {
        const CMaterialHandle material = m_Mesh.GetMaterialResource(i);
        // A missing material can't tell yet whether it is to be hidden, so the decision is made
        // again by ShowWrittenMaterial once it has been written.
        if (document && m_Mesh.GetMaterialSlots().IsValidIndex(i) && IsMaterialMissing(material))
            ShowWhenMaterialWritten(m_Mesh.GetMaterialSlots()[i].name, *this, &ShowWrittenMaterial);
        // The material chooses which of two bits stands for hiding it, and the other bit is left
        // alone.
        const uint32_t bit = GetMaterialInt(material, kMaterialHidesForBuild) != 0 ? 4 : 1;
        const bool hide = (hidesTools && GetMaterialInt(material, kMaterialIsForTools) != 0) ||
                          (showsBlockers && !IsVisBlockingMaterial(material));
        // Skips materials that are already as wanted, so that a refresh without news doesn't touch
        // the mesh.
        if (hide == ((m_Mesh.GetMaterialFlags(i) & bit) != 0)) continue;
        hide ? m_Mesh.SetMaterialFlags(i, bit) : m_Mesh.ClearMaterialFlags(i, bit);
    }
}

void CMapMeshBase::ProcessResources(IMapResourceReplacementTable& table) {
    CMapNode::ProcessResources(table);
    // By name, so that materials count that can't be loaded. First all, since new materials change the list.
    std::vector<std::pair<CUtlString, CUtlVector<FaceHandle_t>>> changes;
    // Old names of the mesh's materials with their new ones. The materials of a view are keyed by
    // the name in the mesh, so their keys have to follow: if the mesh's "a" becomes "b", a view's
    // entry from "a" to "c" has to become one from "b" to "c".
    std::map<CUtlString, CUtlString> renamed;
    for (int i = 0; i < m_Mesh.GetMaterialCount(); ++i) {
        CUtlString name = m_Mesh.GetMaterialName(i);
        if (!ProcessResourceText(table, MAPRESOURCE_USED, name)) continue;
        changes.emplace_back(name, GetFacesWithMaterial(m_Mesh, i));
        renamed[m_Mesh.GetMaterialName(i)] = name;
    }
    for (const auto& [name, faces] : changes) AssignMaterialToFaces(m_Mesh, faces, name.Get());
    for (auto& [view, data] : m_InstanceData) {
        std::map<CUtlString, CUtlString> materials;
        // The pair is a copy, so the name can be replaced while the view's own map stays as it is
        // for the comparison below. If two materials now have the same name in the mesh, the later
        // entry wins.
        for (auto [ofMesh, name] : data.materials) {
            ProcessResourceText(table, MAPRESOURCE_USED, name);
            const auto now = renamed.find(ofMesh);
            materials[now == renamed.end() ? ofMesh : now->second] = name;
        }
        if (materials == data.materials) continue;
        // After the swap the local map has the old materials, which is what undo needs.
        materials.swap(data.materials);
        if (!g_pDataModel->UndoEnabledForElement(this)) continue;
        // Undo and redo are the same swap, with the lambda keeping whichever materials are not in
        // use. The node is looked up by handle each time, as it may be gone by then, and a view
        // without data is left without.
        const auto exchange = [node = GetHandle(), seen = view, kept = std::move(materials)]() mutable {
            auto* mesh = g_pDataModel->GetElement<CMapMeshBase>(node);
            if (mesh && mesh->FindInstanceData(seen)) kept.swap(mesh->GetOrCreateInstanceData(seen).materials);
        };
        g_pDataModel->AddUndoElement(std::make_unique<CUndoExchange>("CUndoViewMaterials", exchange));
    }
}

// --- Views ----------------------------------------------------------------------------------------------

void CMapMeshBase::SetDisplayFlags(uint32_t flags) {
    // Stores the flags first and rebuilds only if they differ from the old ones.
    if (std::exchange(m_nDisplayFlags, flags) != flags) InvalidateRenderables();
}

void CMapMeshBase::SetHighlightedFaces(std::span<const FaceHandle_t> faces) {
    m_HighlightedFaces.assign(faces.begin(), faces.end());
    InvalidateRenderables();
}

// Null if the place looks like the mesh itself. The pointer leads into m_InstanceData, so don't
// keep it while entries are added or removed.
const MeshInstanceData_t* CMapMeshBase::FindInstanceData(const InstanceIDs& instances) const {
    const auto found = m_InstanceData.find(instances);
    return found == m_InstanceData.end() ? nullptr : &found->second;
}

// Makes the look of one place the look of the mesh itself: first positions, then the other corner
// streams, then materials. The guard makes one change of it all.
void CMapMeshBase::ApplyInstanceData(const MeshInstanceData_t& data) {
    const CPolygonMeshChangeGuard change(m_Mesh, "ApplyInstanceData");
    SetMeshCornerPositions(m_Mesh, FindCornerPositions(m_Mesh, data.cornerStreams));
    for (const CMeshInstanceStreamData::Stream* stream : data.cornerStreams.GetStreamsOfKey(MESH_INSTANCE_CORNER_DATA))
        SetFaceVertexStreamData(m_Mesh, stream->id, data.cornerStreams.GetElementCount(), stream->values.data());
    // Goes by slot, so each one is renamed at most once and names can trade places: with "a" to
    // "b" and "b" to "a", the slot of "a" ends as "b" and the other as "a". The table is updated
    // once, after the last name.
    for (int i = 0; i < m_Mesh.GetMaterialCount(); ++i)
        if (const auto own = data.materials.find(m_Mesh.GetMaterialName(i)); own != data.materials.end())
            m_Mesh.SetMaterialName(i, own->second.Get());
    m_Mesh.UpdateMaterialTable();
}

// Copies how the source looks in one view. With an empty "now" the look is worked into this mesh
// for good; else it is stored as the look of that place. A source that is no mesh or has no data
// for the view changes nothing.
void CMapMeshBase::TakeLookOfView(const CMapNode& source, const InstanceIDs& view, const InstanceIDs& now) {
    const auto* mesh = ElementCast<CMapMeshBase>(const_cast<CMapNode*>(&source));
    const MeshInstanceData_t* data = mesh ? mesh->FindInstanceData(view) : nullptr;
    if (!data) return;
    std::optional<CDisableUndo> disableUndo;
    if (!now.empty()) disableUndo.emplace(); // only how it is seen there: no edit of its map
    MeshInstanceData_t look = *data;
    // Stream ids belong to a mesh, and the light has the id of the source's mesh. It is taken out
    // of the copied look and put back under the id that this mesh gives its own light stream.
    const PolygonMeshStreamId_t light = GetExtraAttributeStreamId(mesh->m_Mesh, ExtraMeshStream::PerVertexLighting);
    if (const auto* stream = data->cornerStreams.FindStream(light, MESH_INSTANCE_CORNER_DATA)) {
        look.cornerStreams.RemoveStream(light, MESH_INSTANCE_CORNER_DATA);
        look.cornerStreams.SetValues(
            AddExtraAttributeStream(m_Mesh, ExtraMeshStream::PerVertexLighting), // copies lack it
            MESH_INSTANCE_CORNER_DATA,
            stream->values);
    }
    now.empty() ? ApplyInstanceData(look) : void(m_InstanceData[now] = std::move(look));
}

// --- Copies and undo ------------------------------------------------------------------------------------

void CMapMeshBase::ForgetMeshState() {
    // The holder stays empty as long as the mesh is what it was when a state was taken, so taking
    // a state copies nothing. Just before a change the mesh is copied into it, and only if someone
    // besides this node still holds it. Then the node lets go, and the next state starts a new
    // holder.
    if (m_pMeshState.use_count() > 1 && !*m_pMeshState) {
        *m_pMeshState = std::make_unique<CTolmerPolyMesh>();
        (*m_pMeshState)->SetLoadMaterialResources(false);
        **m_pMeshState = m_Mesh;
    }
    m_pMeshState = nullptr;
}

// Does three jobs. Without MAPCOPY_STATE it copies the mesh. With it, an element without a handle
// is the state being recorded and merely shares the source's holder, while a node with a handle is
// being restored from such a state.
void CMapMeshBase::CopyFrom(const CMapNode& source, uint32_t flags) {
    if (const auto* mesh = ElementCast<CMapMeshBase>(const_cast<CMapNode*>(&source)); mesh && mesh != this) {
        if (!(flags & MAPCOPY_STATE)) {
            MarkModified();
            ForgetMeshState();
            m_Mesh = mesh->m_Mesh;
        } else if (!GetHandle()) { // this is the state
            if (!mesh->m_pMeshState) mesh->m_pMeshState = std::make_shared<MeshState_t>();
            m_pMeshState = mesh->m_pMeshState;
        } else if (mesh->m_pMeshState != m_pMeshState && mesh->m_pMeshState && *mesh->m_pMeshState) {
            ForgetMeshState();
            m_Mesh = **mesh->m_pMeshState;
            // The mesh now equals the state, so they share the holder again. It is filled already,
            // which spares ForgetMeshState another copy at the next change.
            m_pMeshState = mesh->m_pMeshState;
            CallAfterUndo(*this, [](CDmElement& node) { // materials may have been written since
                FitToWrittenMaterials(static_cast<CMapMeshBase&>(node).GetPolyMesh());
            });
        }
    }
    CMapNode::CopyFrom(source, flags);
}

// --- The world ------------------------------------------------------------------------------------------

void CMapMeshBase::OnAddedToMapDoc(CMapDoc* document) {
    CMapNode::OnAddedToMapDoc(document);
    // Needs the document and its world, which decide what is hidden, so it comes after the base
    // class.
    RefreshMaterialHideFlags();
}

void CMapMeshBase::OnDisplayOptionsChanged() {
    RefreshMaterialHideFlags();
    CMapNode::OnDisplayOptionsChanged();
    if (CMapWorld* world = GetParentWorld()) world->GetRayTracing().MarkChanged(*this); // rays meet what is seen
}

// The triangles that have none of the flags, bent to where a tile is.
static void CopyTriangles(const RayTracingEnvironment& from, uint16_t excludeFlags, const TileDeformation_t* bend,
                          RayTracingEnvironment& to) {
    // The target is emptied first, so the environment of an earlier call can be filled again.
    to.ClearTriangles();
    to.m_nFlags = from.m_nFlags;
    for (int i = 0; i < from.m_Triangles.Count(); ++i) {
        const RayTracingTriangle_t& triangle = from.m_Triangles[i];
        Vector corners[3];
        if (triangle.flags & excludeFlags || !triangle.GetVertices(corners[0], corners[1], corners[2])) continue;
        if (bend) DeformPoints(bend->frame, bend->intoTile, bend->back, corners);
        const bool isMirrored = bend && bend->frame.isMirrored; // else its front would look inwards
        // Mirroring reverses the winding, so the second and third corners trade places: 0, 1, 2 is
        // added as 0, 2, 1. The UVs below have to follow the same order.
        const int second = isMirrored ? 2 : 1, third = isMirrored ? 1 : 2;
        const int copy = to.AddTriangle(triangle.id,
                                        corners[0],
                                        corners[second],
                                        corners[third],
                                        from.m_TriangleColors[i],
                                        triangle.flags,
                                        from.m_TriangleUserValues[i]);
        // Read by the index in the source, three per triangle, so triangle 4 has 12 to 14. They
        // are written by the index of the copy, which falls behind once a triangle has been
        // skipped.
        const Vector2D* uvs = from.m_nFlags & RTENV_VERTEX_UVS ? &from.m_VertexUVs[3 * i] : nullptr;
        if (uvs) to.SetTriangleUVs(copy, uvs[0], uvs[second], uvs[third]);
    }
    to.SetupAccelerationStructure();
}

// Most views can use the node's own environment. A view with other materials gets an instance of
// it that swaps them, and one that is bent or hides covered faces gets its own copy of the
// triangles. The result belongs to the node and is filled anew by the next call for the same
// instances.
RayTracingEnvironment* CMapMeshBase::UpdateRayTraceGeometry(const CMapInstancePath& view) {
    m_RayTrace.SetFlags(ComputeBuildFlags());
    m_RayTrace.SetColor(GetRenderColor());
    m_RayTrace.Update(m_Mesh);
    RayTracingEnvironment& own = m_RayTrace.GetEnvironment();
    const InstanceIDs instances = GetInstanceIDs(view);
    const MeshInstanceData_t* data = FindInstanceData(instances);
    const bool hasMaterials = data && !data->materials.empty();
    const bool isBent = std::ranges::any_of(view, &CMapInstance::GetDeformation);
    const bool hasOwnShape = isBent || AreCoveredFacesHidden();
    if (!hasMaterials && !hasOwnShape) return &own;

    RayTracedView_t& seen = m_RayTracedViews[instances];
    if (hasOwnShape) {
        std::shared_ptr<const TileDeformation_t> path =
            isBent ? ComputeInstancePathState(view, *this, {}).m_pDeformation : nullptr;
        std::optional<TileDeformation_t> bend;
        if (path) {
            // The deformation expects points that the node's transform has been applied to, but
            // the triangles are in the node's space. So the transform is put in front of the way
            // into the tile, and its inverse behind the way back.
            bend = *path;
            ConcatTransforms(bend->intoTile, GetTransformMatrix(), bend->intoTile);
            ConcatTransforms(GetInverseTransformMatrix(), bend->back, bend->back);
        }
        CopyTriangles(own, AreCoveredFacesHidden() ? RTTRI_MESH_FACE_FLAG4 : 0, bend ? &*bend : nullptr, seen.shape);
    }
    RayTracingEnvironment& shape = hasOwnShape ? seen.shape : own;
    shape.m_pUserData = static_cast<CMapNode*>(this); // whom hits belong to
    while (!seen.mesh.Instances().empty()) seen.mesh.RemoveInstance(seen.mesh.Instances()[0].get());
    RayTracingInstance_t& placed = *seen.mesh.AddInstance(&shape, g_MatrixIdentity);
    seen.materials.clear();
    // Both lists grow in step, as entry i of one is replaced by entry i of the other. They have
    // bare pointers, so seen.materials keeps the handles for them. Without materials of its own
    // the view may have no data at all, hence the test before it is used.
    for (int i = 0; hasMaterials && i < m_Mesh.GetMaterialCount(); ++i) {
        seen.materials.push_back(LoadMaterial(data->GetMaterial(m_Mesh.GetMaterialName(i))));
        placed.m_RemapFrom.push_back(reinterpret_cast<uint64_t>(m_Mesh.GetMaterialResource(i).Get()));
        placed.m_RemapTo.push_back(reinterpret_cast<uint64_t>(seen.materials.back().Get()));
    }
    seen.mesh.UpdateAccelerationStructure();
    return &seen.mesh;
}

void CMapMeshBase::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const auto add = [](AABB_t& box, const AABB_t& mesh) {
        const Vector center = (mesh.m_vMinBounds + mesh.m_vMaxBounds) * 0.5f;
        const Vector thin(0.0005f, 0.0005f, 0.0005f); // a flat mesh has some thickness, too
        box.AddBox(mesh);
        // Lies around the centre, so it only matters for boxes thinner than 0.001: a mesh flat at
        // z = 8 gets 7.9995 to 8.0005, while one from 0 to 64 stays as it is.
        box.AddBox(center - thin, center + thin);
    };
    const PlacedMeshBounds_t bounds = GetMeshBounds(m_Mesh, GetTransformMatrix());
    add(world, bounds.transformed);
    add(local, bounds.local);
}

void CMapMeshBase::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!IsVisible()) return;
    matrix3x4_t toWorld, toLocal;
    // The query is taken into the node's space for the test, which is cheaper than moving the
    // mesh. The inverse for rigid matrices will do if the given transform has no scale, since the
    // node itself has just a position and angles.
    ConcatTransforms(transform, GetTransformMatrix(), toWorld);
    MatrixInvertRigid(toWorld, toLocal);
    query.Transform(toLocal);
    AABB_t box = GetMeshBounds(m_Mesh).local;
    // One unit of room on each side, so 0 to 64 is tested as -1 to 65 and rays that barely pass a
    // face still get to HitTestFaces.
    box.AddBox(box.m_vMinBounds - Vector(1, 1, 1), box.m_vMaxBounds + Vector(1, 1, 1));
    if (query.RaysIntersectBox(box)) HitTestFaces(query);
    // The caller goes on with the same query, so it has to be taken back on a miss, too. Don't
    // return between the two transforms.
    query.Transform(toWorld);
}

void CMapMeshBase::HitTestFaces(CHitTestQuery& query) {
    // Leaves out covered faces by the same flag as CopyTriangles, so that picking and ray tracing
    // agree.
    m_RayTrace.TraceRays(m_Mesh, query, this, AreCoveredFacesHidden() ? RTTRI_MESH_FACE_FLAG4 : 0);
}

void CMapMeshBase::GetVertexSnapPoints(CUtlVector<Vector>& points) const {
    const matrix3x4_t toWorld = GetTransformMatrix();
    // Appends in world space; what the list already has is kept.
    for (const Vector& position : m_Mesh.GetPositions()) points.push_back(toWorld.TransformVector(position));
}

void CMapMeshBase::GetTrianglesInBox(const MapTriangleQuery_t& query, MapTriangles_t& out) const {
    // One entry per material slot, in the order of the slots, for the filter below to go by.
    CUtlVector<uint8_t> isMaterialIn;
    for (const CTolmerPolyMesh::MaterialSlot& slot : m_Mesh.GetMaterialSlots())
        isMaterialIn.push_back(
            !(query.skipToolMaterials && GetMaterialInt(slot.material, kMaterialIsForTools) != 0) &&
            !(query.skipUntracedMaterials && GetMaterialInt(slot.material, kMaterialIsNotTraced) != 0));
    CUtlVector<FaceHandle_t> faces = GetFilteredFaces(m_Mesh, MeshFaceFilter::Visible, isMaterialIn);
    // Picks whole faces, so some triangles of a large face may still be outside the box.
    // AddTriangle gets the query for that reason, too.
    if (!query.ignoreBox) faces = CollectFacesTouchingBox(m_Mesh, query.box, query.toSpace, faces);

    const BakingTriangles triangles = TriangulateFacesForBaking(m_Mesh, faces);
    // Three corners in a row make a triangle. Normals run parallel to the positions, and a
    // triangle without all three of them is handed on with none.
    for (int i = 0; i + 2 < triangles.positions.Count(); i += 3) {
        const bool hasNormals = triangles.normals.IsValidIndex(i + 2);
        AddTriangle(query,
                    {triangles.positions[i], triangles.positions[i + 1], triangles.positions[i + 2]},
                    hasNormals ? &triangles.normals[i] : nullptr,
                    out);
    }
}
