/*
 * Keeps a decal's projection in step with the map. Each instance path through which the node is
 * seen has a view with its own surfaces, light and dirty flag. Changes to settings, mesh, targets
 * or nearby nodes mark views dirty and request an update; CreateProceduralUpdateJobs then gathers
 * the triangles behind each such view, a job projects and lights them, and its Finish hands the
 * result to the view. Drawing and the records for the build read those views, so they show the
 * last finished projection.
 */
#include "mapdoc/overlays/staticoverlay.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/hittest.h"
#include "mapdoc/mapconvars.h"
#include "mapdoc/mesh/buildermesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/nodedrawing.h"
#include "morv0/parse.h"
#include "polygonmesh/facepolygons.h"

#include <set>

ENUM_ROWS(StaticOverlayProjectionMode_t, OVERLAY_PROJECTION_MODES)
CLASS(CMapStaticOverlay, CMapMesh, .label = "Static Overlay", .metadata = {{"attribute_base", "CMapNode"}})

// --- Settings -------------------------------------------------------------------------------------------

CUtlVector<CMapNode*> CMapStaticOverlay::GetTargetNodes() const {
    CUtlVector<CMapNode*> nodes;
    const CMapWorld* world = GetParentWorld();
    // An id that no node of this world has is skipped but stays in the list, so there may be fewer
    // nodes than ids. Without a world there are none.
    for (const int id : m_ProjectionTargets.Get())
        if (CMapNode* node = world ? world->FindNodeByID(id) : nullptr) nodes.push_back(node);
    return nodes;
}

// Those that stay keep their order.
void CMapStaticOverlay::SetProjectionTargets(std::span<const int> nodeIDs) {
    // With 5, 7, 9 stored and 9, 3, 5 asked for, the result is 5, 9, 3: first the stored ones that
    // stay, then the new ones in the order given, each once.
    CUtlVector<int> targets;
    for (const int id : m_ProjectionTargets.Get())
        if (std::ranges::count(nodeIDs, id)) targets.push_back(id);
    for (const int id : nodeIDs)
        if (targets.Find(id) < 0) targets.push_back(id);
    ReplaceTargets(targets);
}

void CMapStaticOverlay::ReplaceTargets(const CUtlVector<int>& targets) {
    // The same list in the same order changes nothing and costs no new projection.
    if (targets == m_ProjectionTargets.Get()) return;
    // The old targets are looked up through the stored list, so they must let go of this node
    // before the list is replaced.
    for (CMapNode* node : GetTargetNodes()) node->RemoveDependentNode(this);
    m_ProjectionTargets.CopyArray(targets);
    FollowTargets();
}

// Targets tell their dependent nodes of changes, which ends in OnNodeItDependsOnChanged. Whatever
// may change which nodes the ids lead to has to come through here.
void CMapStaticOverlay::FollowTargets() {
    for (CMapNode* node : GetTargetNodes()) node->AddDependentNode(this);
    RequestProjection();
}

void CMapStaticOverlay::RefreshAfterLoadOrUndo() {
    CMapMesh::RefreshAfterLoadOrUndo();
    // The ids may have changed without ReplaceTargets, so the nodes they lead to now have to be
    // told.
    FollowTargets();
}

CUtlString CMapStaticOverlay::GetTargetsText() const {
    std::string text;
    for (const int id : m_ProjectionTargets.Get()) text += (text.empty() ? "" : " ") + std::to_string(id);
    return text;
}

void CMapStaticOverlay::SetTargetsText(const CUtlString& nodeIDs) {
    CUtlVector<int> ids;
    // Two separators in a row give an empty piece, which would otherwise be read as a number.
    for (const CUtlString& id : K_SplitString(nodeIDs, " \t\r\n"))
        if (!id.IsEmpty()) ids.push_back(K_atoi(id));
    // Target ids only matter in this mode, so giving a list also chooses it, even if the list
    // stays the same.
    Set(&CMapStaticOverlay::m_nProjectionMode, StaticOverlayProjectionMode_t::Targets);
    SetProjectionTargets(ids);
}

CUtlVector<CUtlString> CMapStaticOverlay::GetMaterialNames() const {
    CUtlVector<CUtlString> names;
    for (int i = 0; i < GetPolyMesh().GetMaterialCount(); ++i) names.push_back(GetPolyMesh().GetMaterialName(i));
    return names;
}

void CMapStaticOverlay::SetMaterialNames(const CUtlVector<CUtlString>& names) {
    if (names == GetMaterialNames()) return;
    const CPolygonMeshChangeGuard change(m_Mesh, "AssignMaterialToOverlay");
    // Surplus names are ignored, and materials beyond the last name keep theirs.
    for (int i = 0; i < std::min(names.Count(), m_Mesh.GetMaterialCount()); ++i)
        m_Mesh.SetMaterialName(i, names[i].Get());
    m_Mesh.UpdateMaterialTable();
}

// Two overlays are equivalent if they use the same set of materials, whatever their case, order or
// repetition: "A, b, a" equals "B, a". Shape and settings don't count.
bool CMapStaticOverlay::IsEquivalentTo(const CMapNode& other) const {
    const auto* overlay = ElementCast<CMapStaticOverlay>(const_cast<CMapNode*>(&other));
    const auto getNames = [](const CMapStaticOverlay& node) {
        std::set<std::string> names;
        for (const CUtlString& name : node.GetMaterialNames()) names.insert(LowerText(name));
        return names;
    };
    return overlay && getNames(*overlay) == getNames(*this);
}

// --- When it is projected -------------------------------------------------------------------------------

void CMapStaticOverlay::RequestProjection() {
    // Every view depends on the settings and the mesh, so all are marked. OnRegionTouched marks
    // just one.
    for (const auto& view : m_Views) view->isDirty = true;
    RequestProceduralUpdate();
}

// Its colour and order say only how it is drawn.
void CMapStaticOverlay::OnMemberChanged(const void* member) {
    CMapMesh::OnMemberChanged(member);
    // Members are told apart by address. The target list isn't among them, because ReplaceTargets
    // requests a projection itself. A new setting that the projection reads belongs here.
    const std::initializer_list<const void*> projected{
        &m_flProjectionFar, &m_bProjectOnBackfaces, &m_flBackfacingAngle, &m_nProjectionMode};
    if (std::ranges::count(projected, member)) RequestProjection();
}

// Also when the node moves.
void CMapStaticOverlay::OnMeshChangeComplete(CPolygonMeshChangeScope& change) {
    CMapMesh::OnMeshChangeComplete(change);
    // While loading, a request would come too early; RefreshAfterLoadOrUndo makes it through
    // FollowTargets.
    if (!IsLoading()) RequestProjection();
}

void CMapStaticOverlay::OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) {
    CMapMesh::OnNodeItDependsOnChanged(node, change);
    RequestProjection();
}

void CMapStaticOverlay::OnAddedToMapDoc(CMapDoc* document) {
    CMapMesh::OnAddedToMapDoc(document);
    // As a listener, the node is asked for its regions and told which of them was touched, so that
    // changes to nodes that aren't targets reach it too.
    document->AddBoundsListener(this);
    FollowTargets();
}

void CMapStaticOverlay::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapMesh::OnRemovedFromMapDoc(document);
    document->RemoveBoundsListener(this);
    m_Views.clear(); // the instances of their paths may go
}

void CMapStaticOverlay::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapMesh::CopyFrom(source, flags);
    RequestProjection();
}

// With targets 5 and 8 and a clone 21 of node 5, the list becomes 21 and 8, or 21 and -1 if others
// are dropped. Ids keep their places.
void CMapStaticOverlay::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapMesh::RemapReferences(clones, dropOthers);
    CUtlVector<int> targets(m_ProjectionTargets.Get());
    for (int& id : targets) {
        const auto found =
            std::ranges::find_if(clones, [&](const auto& entry) { return entry.first->m_nNodeID == id; });
        if (found != clones.end())
            id = found->second->m_nNodeID;
        else if (dropOthers)
            id = -1;
    }
    ReplaceTargets(targets);
}

// The node's bounds include the projection's reach, so moved to where the view is seen they cover
// what the decal could land on.
AABB_t CMapStaticOverlay::GetRegion(const View_t& view) const {
    const AABB_t& bounds = GetWorldBounds();
    AABB_t region;
    TransformAABB(GetInstancePathTransform(view.path, this),
                  bounds.m_vMinBounds,
                  bounds.m_vMaxBounds,
                  region.m_vMinBounds,
                  region.m_vMaxBounds);
    return region;
}

void CMapStaticOverlay::GetRegionsOfInterest(std::vector<AABB_t>& regions) {
    SyncViews(); // instances may have gone
    // One region for each view, in the order of the views: OnRegionTouched gets an index into this
    // list, which only fits while the views stay as they are.
    for (const auto& view : m_Views) regions.push_back(GetRegion(*view));
}

void CMapStaticOverlay::OnRegionTouched(size_t index) {
    m_Views[index]->isDirty = true;
    RequestProceduralUpdate();
}

void CMapStaticOverlay::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const matrix3x4_t toWorld = GetTransformMatrix();
    // The origin is always a point, so the bounds hold the marker's centre and are valid even for
    // a mesh without faces.
    CUtlVector<Vector> points{Vector()};
    for (const CMeshFacePolygon& polygon : GetFacePolygons(GetPolyMesh()))
        for (const Vector& position : polygon.GetPositions()) {
            points.push_back(position);
            points.push_back(position - polygon.GetNormal() * m_flProjectionFar);
        }
    // The world box is made from the moved points, not from the local box, which would grow when
    // the node is turned.
    for (const Vector& point : points) {
        local.AddPoint(point);
        world.AddPoint(toWorld.TransformVector(point));
    }
}

// Drawing and click testing both ask this, so that a hidden marker can't be clicked.
bool CMapStaticOverlay::HasMarker() const {
    const CMapWorld* world = GetParentWorld();
    return !(world && world->HasTileObjects()) && !GetEditorOptions().m_General.m_bShowGameObjectsOnly;
}

bool CMapStaticOverlay::CanSelectParts() const { return GetEditorOptions().m_bShowOverlayMeshes; }

void CMapStaticOverlay::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (CanSelectParts()) CMapMesh::HitTestOwnContent(query, transform);
    if (!HasMarker()) return;
    const float half = GetEditorGameConfig().m_flOverlayBoxSize / 2;
    AABB_t marker;
    marker.Init({-half, -half, -half}, {half, half, half});
    // Leads from the node's own space, where the marker lies around the origin, to that of the
    // query.
    matrix3x4_t toQuery;
    ConcatTransforms(transform, GetTransformMatrix(), toQuery);
    HitTestBox(query, marker, this, toQuery);
}

// --- The projection -------------------------------------------------------------------------------------

CMapStaticOverlay::View_t* CMapStaticOverlay::FindView(const CMapInstancePath& path) {
    // Paths may have changed since the last call. The view stays in place through later calls for
    // as long as its path exists.
    SyncViews();
    const auto found = std::ranges::find(m_Views, path, &View_t::path);
    return found == m_Views.end() ? nullptr : found->get();
}

void CMapStaticOverlay::SyncViews() {
    std::vector<std::unique_ptr<View_t>> views;
    for (CMapInstancePath& path : GetInstancePaths()) {
        // Known views move to the new list with their surfaces and light, and leave an empty
        // pointer behind, hence the test for null. Views whose path is gone are dropped with the
        // old list.
        const auto known = std::ranges::find_if(m_Views, [&](const auto& view) { return view && view->path == path; });
        views.push_back(known == m_Views.end() ? std::make_unique<View_t>() : std::move(*known));
        views.back()->path = std::move(path);
    }
    m_Views = std::move(views);
}

namespace {

// What it lies on is looked up on the document's thread, since meshes prepare things when they are asked.
struct ProjectionJob final : IMapProceduralJob {
    CMapStaticOverlay& overlay;
    // A reference stays valid while views are reordered, since each is allocated on its own.
    CMapStaticOverlay::View_t& view;
    std::vector<OverlaySurface_t> surfaces;
    MapTriangles_t world;

    ProjectionJob(CMapStaticOverlay& overlay, CMapStaticOverlay::View_t& view) : overlay(overlay), view(view) {}

    // Works on the surfaces and triangles that the job owns, so the view can go on showing its old
    // projection. Light comes second, as it is looked up for the new points.
    void Execute() override {
        ProjectOverlaySurfaces(surfaces,
                               world,
                               {.depth = overlay.m_flProjectionFar,
                                .projectOnBackfaces = overlay.m_bProjectOnBackfaces,
                                .maxAngleDegrees = overlay.m_flBackfacingAngle});
        LightOverlaySurfaces(surfaces, view.bakedLighting, view.bakedPositions);
    }
    void Finish() override {
        // The new surfaces have no buffers yet, so the next drawing makes them.
        view.surfaces = std::move(surfaces);
        // The gathered triangles are only kept for the debug drawing, as they may be many.
        view.gatheredTriangles =
            tolmer_draw_overlay_triangles_in_box.Get() ? std::move(world.positions) : CUtlVector<Vector>();
        view.isDirty = false;
        overlay.InvalidateRenderables();
    }
};

} // namespace

void CMapStaticOverlay::CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) {
    const CMapDoc* document = GetMapDoc();
    if (!document || !document->GetWorld()) return;
    SyncViews();
    for (const auto& view : m_Views) {
        const matrix3x4_t fromMap = GetInstancePathTransform(view->path, this);
        // The transform is stored in any case. A view is projected again if it was marked dirty or
        // if an instance on its path has moved, which marks nothing.
        if (std::exchange(view->fromMap, fromMap) == fromMap && !view->isDirty) continue;
        auto job = std::make_unique<ProjectionJob>(*this, *view);
        matrix3x4_t toWorld;
        ConcatTransforms(fromMap, GetTransformMatrix(), toWorld);
        // The polygons are placed where this view sees them, so each view needs its own, even
        // though the mesh is the same.
        job->surfaces = MakeOverlaySurfaces(GetPolyMesh(), toWorld);

        MapTriangleQuery_t query;
        query.box = GetOverlayReach(job->surfaces, m_flProjectionFar);
        query.skipToolMaterials = query.skipUntracedMaterials = query.wantsNormals = true;
        if (m_nProjectionMode == StaticOverlayProjectionMode_t::Targets) {
            // With a distance of zero or less, targets count wherever they are. The other modes
            // stay bound to the box.
            query.ignoreBox = m_flProjectionFar <= 0;
            // Targets are nodes of the decal's own map, so they need this view's transform. The
            // document's world, used in the other modes, is already in the space of the result.
            query.toSpace = fromMap;
            for (const CMapNode* target : GetTargetNodes())
                GatherTriangles(*target, query, GatheredNodes::All, job->world);
        } else {
            const GatheredNodes which =
                m_nProjectionMode == StaticOverlayProjectionMode_t::WorldGeometry ? GatheredNodes::Meshes
                : m_nProjectionMode == StaticOverlayProjectionMode_t::Models      ? GatheredNodes::OthersThanMeshes
                                                                                  : GatheredNodes::All;
            GatherTriangles(*document->GetWorld(), query, which, job->world);
        }
        jobs.push_back(std::move(job));
    }
}

void CMapStaticOverlay::SetBakedLighting(View_t& view, std::span<const Vector4D> lighting,
                                         std::span<const Vector> positions) {
    // Kept apart from the surfaces, because the next projection has new points and looks up their
    // light again. The present ones are lit at once, without a new projection.
    view.bakedLighting.assign(lighting.begin(), lighting.end());
    view.bakedPositions.assign(positions.begin(), positions.end());
    LightOverlaySurfaces(view.surfaces, lighting, positions);
    InvalidateRenderables();
}

// --- For the map's build --------------------------------------------------------------------------------

std::optional<BuilderMeshRecord_t> CMapStaticOverlay::GetBuilderMesh(MapMeshPart, bool) const { return {}; }

std::vector<StaticOverlayInstance_t> CMapStaticOverlay::GetStaticOverlays() {
    SyncViews();
    std::vector<StaticOverlayInstance_t> records;
    // Records are only made for a decal that is seen exactly once; with several views or none, the
    // list is empty.
    if (m_Views.size() != 1) return records;
    const View_t& view = *m_Views[0];
    Color color = MultiplyColors(GetRenderColor(), GetInstancePathTint(view.path));
    // Replaces the alpha that came out of the multiplied colours, so the instances' tint has no
    // say in it.
    color.a = uint8_t(m_nRenderAmt);
    // One record for each material in use. A view that hasn't been projected yet has no surfaces
    // and gives none.
    for (const OverlaySurface_t& surface : view.surfaces) {
        StaticOverlayInstance_t& record = records.emplace_back();
        record.m_nProjectionMode = int(m_nProjectionMode);
        record.m_flProjectionFar = m_flProjectionFar;
        record.m_nRenderOrder = m_nRenderOrder;
        record.m_bProjectOnBackfaces = m_bProjectOnBackfaces;
        record.m_flBackfacingAngleInDegrees = m_flBackfacingAngle;
        record.m_bDisabledInLowQuality = m_bDisabledInLowQuality;
        record.m_Color = color;
        record.m_MaterialName = GetPolyMesh().GetMaterialName(surface.material);
        record.m_Targets = m_ProjectionTargets.Get();
        // Without a lighting origin the record keeps its default.
        if (const std::optional<Vector> origin = FindLightingOrigin(*this)) record.m_vLightingOrigin = *origin;
        record.m_LightingOriginName = m_CubeMapName;
        // The build gets the decal's own polygons, placed and snapped but not projected, together
        // with the settings for projecting them.
        for (const CMeshFacePolygon& polygon : surface.polygons)
            record.m_Pieces.push_back({polygon.GetPositions(),
                                       polygon.GetTexCoords(),
                                       polygon.GetFirstAttribute(),
                                       polygon.GetSecondAttribute()});
    }
    return records;
}
