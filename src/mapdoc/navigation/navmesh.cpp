/*
 * Edits, shows and saves the navigation mesh of a map. Changes of m_Mesh are reported here: areas
 * are joined to their neighbours, and the preview and the ray tracing data are marked outdated
 * until GetPreview or HitTestOwnContent needs them. A mesh is hidden while one in a surrounding
 * map takes its place, and OnInstanceCollapsed merges it into that map's mesh when its instance is
 * dissolved. In files the mesh is a CDmeNavEditMesh element, which outlasts loading and saving
 * only if it couldn't be read.
 */
#include "mapdoc/editoroptions.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/navigation/navnodes.h"
#include "mapdoc/usermessages.h"
#include "morv0/logging.h"

CLASS(CMapNavMesh, CMapNode, .label = "Nav mesh")

// --- Changes --------------------------------------------------------------------------------------------

void CMapNavMesh::OnBeginChange(const CNavEditMeshChangeScope&) { MarkModified(); }

void CMapNavMesh::OnChangeComplete(const CNavEditMeshChangeScope& change) {
    // Only new or reshaped areas are joined and checked, and only while the transform state is 0;
    // the others keep their connections.
    if (GetTransformState() == 0)
        for (const NavEditAreaHandle_t area :
             change.GetChangedAreas(NAV_EDIT_CHANGE_CREATED | NAV_EDIT_CHANGE_GEOMETRY)) {
            m_Mesh.ConnectAreaToGeometricNeighbors(area, 1);
            m_Mesh.ValidateAreaConnections(area);
        }
    OnMeshChanged();
}

void CMapNavMesh::OnMeshChanged() {
    m_bPreviewOutdated = m_bRayTracingOutdated = true;
    if (std::exchange(m_bWasEmpty, m_Mesh.GetAreaCount() == 0) != m_bWasEmpty) RefreshOthers();
    OnNodeChanged(MAPNODE_CHANGED);
}

// Whether there are areas here decides about those of prefabs.
void CMapNavMesh::RefreshOthers() {
    if (CMapDoc* document = GetMapDoc()) document->QueueVisibilityRefresh(nullptr);
}

void CMapNavMesh::OnAddedToWorld(CMapWorld* world) {
    CMapNode::OnAddedToWorld(world);
    RefreshOthers();
}

void CMapNavMesh::OnRemovedFromWorld(CMapWorld* world) {
    CMapNode::OnRemovedFromWorld(world);
    // The node is out of the world by now, so the document is asked of the world and not of the
    // node.
    if (CMapDoc* document = world->GetMapDoc()) document->QueueVisibilityRefresh(nullptr);
}

void CMapNavMesh::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapNode::CopyFrom(source, flags); // which marks it
    const auto* node = ElementCast<CMapNavMesh>(const_cast<CMapNode*>(&source));
    if (!node || node == this) return;
    m_Mesh = node->m_Mesh;
    m_bPreviewOutdated = m_bRayTracingOutdated = true;
    m_bWasEmpty = m_Mesh.GetAreaCount() == 0;
}

void CMapNavMesh::DoTransform(const KMatrix& matrix, bool withChildren) {
    // Worked out before the base class transforms the node, and set again afterwards over the
    // angles that it left.
    const QAngle angles = GetTransformedAngles(matrix);
    CMapNode::DoTransform(matrix, withChildren);
    CMapNode::SetAngles(angles);
}

// --- One for each map -----------------------------------------------------------------------------------

static CUtlVector<CMapNavMesh*> FindNavMeshes(const CMapWorld& world, const CMapNavMesh* except) {
    // Worlds below and targets of instances are skipped, so meshes of maps shown within this one
    // don't count.
    CUtlVector<CMapNavMesh*> found =
        world.GetAllChildrenOfType<CMapNavMesh>(MAPWALK_SKIP_WORLDS | MAPWALK_SKIP_INSTANCE_TARGETS);
    found.FindAndRemove(except);
    return found;
}

CMapNavMesh* FindNavMesh(const CMapWorld& world, const CMapNavMesh* except) {
    const CUtlVector<CMapNavMesh*> found = FindNavMeshes(world, except);
    if (found.Count() > 1)
        Warning("WARNING: Map %s has more than one nav mesh. Maps can have at most one nav mesh. Look for nodes "
                "starting with \"nav\" and delete them\n",
                g_pDataModel->GetFileName(world.GetFileId()));
    return found.empty() ? nullptr : found[0];
}

// The one that a map around this has, through all maps.
static bool IsOverridden(const CMapNavMesh& node, int depth = 0) {
    const CMapWorld* world = node.GetParentWorld();
    if (!world || depth > 16) return false; // maps that show one another
    for (const CMapInstance* instance : world->GetReferencingInstances()) {
        const CMapWorld* outer = instance->GetParentWorld();
        // FindNavMesh would warn about a second mesh each time visibility is asked for, so the
        // plain list is used.
        const CUtlVector<CMapNavMesh*> others = outer ? FindNavMeshes(*outer, &node) : CUtlVector<CMapNavMesh*>();
        const CMapNavMesh* other = others.empty() ? nullptr : others[0];
        // A mesh without areas hides nothing itself but passes on what hides it. If map A shows B
        // and B shows C, with areas in A's mesh and none in B's, C's is hidden: B's is empty, but
        // the next call finds A's.
        if (other && (other->GetMesh().GetAreaCount() > 0 || IsOverridden(*other, depth + 1))) return true;
    }
    return false;
}

bool CMapNavMesh::IsShownByDocument(const CMapDoc&) const { return !IsOverridden(*this); }

void CMapNavMesh::OnInstanceCollapsed() {
    CMapDoc* document = GetMapDoc();
    CMapWorld* world = GetParentWorld();
    if (!document || !world) return;
    // Tools take the mesh of the map alone.
    if (document->HasFlag(MAPDOC_NOT_INTERACTIVE)) return document->DeleteNode(this, false);
    CMapNavMesh* target = FindNavMesh(*world, this);
    matrix3x4_t toTarget = GetTransformMatrix();
    // Brings points of this mesh by way of world space into the space of the target. Without a
    // target they end in world space, for the node created below.
    if (target) ConcatTransforms(target->GetInverseTransformMatrix(), toTarget, toTarget);
    const int quadrant = GetYawQuadrant(toTarget);
    if (quadrant < 0) {
        static constexpr const char* kProblem =
            "Bad nav mesh:  only 90-degree vertical rotations are allowed. The source nav mesh has been discarded.";
        Warning("%s\n", kProblem);
        ShowMapMessage(kProblem, MAPMESSAGE_LOST);
    } else {
        CNavEditMesh placed = m_Mesh;
        for (const NavEditAreaHandle_t area : placed.GetAllAreaHandles()) {
            CNavEditMesh::Corners corners = placed.GetAreaCorners(area);
            for (Vector& corner : corners) corner = toTarget.TransformVector(corner);
            placed.SetAreaVertices(area, corners, quadrant);
        }
        // Created only once the rotation is known to fit, so a discarded mesh leaves no empty node
        // behind.
        if (!target) target = document->CreateNode<CMapNavMesh>("", world);
        if (target) target->GetMesh().AppendComponents(placed);
    }
    // Comes last, since this very node goes. It goes also when its mesh was discarded.
    document->DeleteNode(this, false);
}

// --- Views ----------------------------------------------------------------------------------------------

const NavPreview_t& CMapNavMesh::GetPreview() {
    // Each channel goes from linear to gamma: 64 of 255 is 0.251 and comes out near 137. The
    // colour is built into the preview, so it counts when that is next built.
    Color color = GetEditorOptions().m_Colors.NavMeshSolid; // which is linear
    for (uint8_t* channel : {&color.r, &color.g, &color.b})
        *channel = uint8_t(255 * SrgbLinearToGamma(float(*channel) / 255));
    color.a = 184;
    if (std::exchange(m_bPreviewOutdated, false)) m_Preview = BuildNavPreview(m_Mesh, color);
    return m_Preview;
}

void CMapNavMesh::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const CNavEditMesh::Bounds bounds = m_Mesh.ComputeBounds(GetTransformMatrix());
    // A flat mesh would give a box without thickness. Each axis reaches at least 0.0005 to both
    // sides of the centre: one flat at z 64 gets 63.9995 to 64.0005, while larger boxes stay as
    // they are.
    const Vector thin(0.0005f, 0.0005f, 0.0005f);
    const auto add = [&](AABB_t& box, const Vector& mins, const Vector& maxs) {
        const Vector center = (mins + maxs) * 0.5f;
        box.AddBox(VectorMin(mins, center - thin), VectorMax(maxs, center + thin));
    };
    add(world, bounds.worldMins, bounds.worldMaxs);
    add(local, bounds.mins, bounds.maxs);
}

void CMapNavMesh::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!m_bActive || m_Mesh.GetAreaCount() == 0) return;
    if (std::exchange(m_bRayTracingOutdated, false)) m_Mesh.BuildRayTracingEnvironment(m_RayTracing);
    matrix3x4_t toQuery, toLocal;
    // The node's own transform applies first, then the one passed in. The trace runs in the space
    // of the mesh, and toQuery afterwards undoes toLocal for the caller.
    ConcatTransforms(transform, GetTransformMatrix(), toQuery);
    MatrixInverseGeneral(toQuery, toLocal);
    query.Transform(toLocal);
    query.TraceRayTracer(m_RayTracing, this);
    query.Transform(toQuery);
}

void CMapNavMesh::GetVertexSnapPoints(CUtlVector<Vector>& points) const {
    const matrix3x4_t toWorld = GetTransformMatrix();
    for (const NavEditAreaHandle_t area : m_Mesh.GetAllAreaHandles()) {
        const CNavEditMesh::Corners& corners = m_Mesh.GetAreaCorners(area);
        // The middle of each side; the modulo joins the last corner to the first.
        for (size_t i = 0; i < corners.size(); ++i)
            points.push_back(toWorld.TransformVector((corners[i] + corners[(i + 1) % corners.size()]) * 0.5f));
        for (const Vector& corner : corners) points.push_back(toWorld.TransformVector(corner));
    }
}

// --- Files ----------------------------------------------------------------------------------------------

// What can't be read stays in the file until the node gets another mesh.
bool CMapNavMesh::HasUnreadableMesh() const {
    const CDmAttribute* attribute = m_NavMeshData.GetAttribute();
    // True if the file has an element that gave no areas: either it isn't of the expected type,
    // which leaves m_NavMeshData null, or it lists area ids that didn't reach m_Mesh. A saved
    // empty mesh lists none and counts as readable.
    return m_Mesh.GetAreaCount() == 0 && attribute && attribute->GetValueElement() &&
           (!m_NavMeshData || m_NavMeshData->m_AreasUniqueId.Count() > 0);
}

void CMapNavMesh::PreSaveToFile() {
    CMapNode::PreSaveToFile();
    // Otherwise the data that is kept would be overwritten with an empty mesh.
    if (HasUnreadableMesh()) return;
    if (!m_NavMeshData) m_NavMeshData = g_pDataModel->CreateElement<CDmeNavEditMesh>("navMeshData", GetFileId());
    if (m_NavMeshData)
        m_NavMeshData->SetFromNavMesh(m_Mesh);
    else
        Warning("Nav mesh \"%s\" can't be saved: its type of data isn't known.\n", GetName());
}

void CMapNavMesh::PostSaveToFile() {
    CMapNode::PostSaveToFile();
    if (HasUnreadableMesh()) return;
    if (m_NavMeshData) g_pDataModel->DestroyElement(m_NavMeshData->GetHandle());
    m_NavMeshData = nullptr;
}

void CMapNavMesh::PostLoadFromFile() {
    CMapNode::PostLoadFromFile();
    // With the listener in place, reading would mark the node modified and join the areas anew.
    m_Mesh.SetChangeListener(nullptr); // it is connected already
    // A mesh read only in part is emptied; if the element lists area ids, HasUnreadableMesh then
    // keeps the data.
    if (m_NavMeshData && !m_NavMeshData->ApplyToNavMesh(m_Mesh)) m_Mesh.RemoveAll();
    m_Mesh.SetChangeListener(this);
    m_bWasEmpty = m_Mesh.GetAreaCount() == 0;
    m_bPreviewOutdated = m_bRayTracingOutdated = true;
    if (HasUnreadableMesh()) {
        Warning("Nav mesh \"%s\" can't be read; its data is kept.\n", GetName());
    } else if (m_NavMeshData) {
        g_pDataModel->DestroyElement(m_NavMeshData->GetHandle());
        m_NavMeshData = nullptr;
    }
}
