/*
 * Makes a Bezier curve of a path's child nodes, whose order among the children is the order along
 * the path. The nodes become control points, and SamplePath turns these into points with colours,
 * radii and parameters, from which come the tubes for clicks and collision and the snapshot for
 * particles. Edits of the nodes keep the path's origin on its first node, and changes of the curve
 * pass through OnPathChanged, which tells the helpers and drops the pick mesh. The nodes are also
 * written as text into the keys of the game's entity.
 */
#include "mapdoc/paths/path.h"

#include "mapdoc/hittest.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/paths/tubemesh.h"
#include "morv0/kv3text.h"
#include "movieobjects/mesh.h"
#include "raytrace/raytrace.h"

ENUM_ROWS(PathInterpolationType_t, PATH_INTERPOLATIONS)
CLASS(CMapPath, CMapEntity, .label = "Path")

// --- Its nodes ------------------------------------------------------------------------------------------

CUtlVector<CMapPathNode*> CMapPath::GetPathNodes() const {
    CUtlVector<CMapPathNode*> nodes;
    ForEachChildNode([&](CMapNode& child) {
        if (auto* node = ElementCast<CMapPathNode>(&child)) nodes.push_back(node);
    });
    return nodes;
}

// Counts path nodes only, unlike GetChildIndex, which counts the other children too.
int CMapPath::GetPathNodeIndex(const CMapPathNode* node) const { return GetPathNodes().Find(node); }

// Walks the children from the node in one direction and skips those that aren't path nodes. With
// the children node, mesh, node, the next of the first is the third. Null at the ends, and for a
// node that isn't a child of the path.
static CMapPathNode* FindNeighbor(const CMapPath& path, const CMapPathNode* node, int step) {
    int index = path.GetChildIndex(node);
    if (index < 0) return nullptr;
    while ((index += step) >= 0 && index < path.m_Children.Count())
        if (auto* neighbor = ElementCast<CMapPathNode>(path.m_Children.GetElement(index))) return neighbor;
    return nullptr;
}
CMapPathNode* CMapPath::GetNextPathNode(const CMapPathNode* node) const { return FindNeighbor(*this, node, 1); }
CMapPathNode* CMapPath::GetPreviousPathNode(const CMapPathNode* node) const { return FindNeighbor(*this, node, -1); }

const char* CMapPath::GetNodeClass() const {
    const char* name = GetGameClass() ? GetGameClass()->m_Metadata.GetMemberString("path_node_class") : "";
    // A class without the metadata, or no class at all, gives the generic node.
    return *name ? name : "path_node_generic";
}

CMapPathNode* CMapPath::AddPathNode(const CMapPathNode* source) {
    CMapDoc* document = GetMapDoc();
    // Null when the path is in no document or the element can't be created; callers have to check.
    if (!document) return nullptr;
    const CUndoScope undo("Add Path Node");
    auto* node = g_pDataModel->CreateElement<CMapPathNode>("", GetFileId());
    if (!node) return nullptr;
    if (source) node->CopyFrom(*source, 0);
    document->AddNode(node, this);
    // Another metadata key than the one that GetNodeClass reads. When it is set, copies get this
    // class as well.
    const char* nodeClass = GetGameClass() ? GetGameClass()->m_Metadata.GetMemberString("node_entity_class") : "";
    if (*nodeClass) node->ChangeGameClass(nodeClass);
    return node;
}

int CMapPath::GetChildInsertIndex(const CMapNode* child) const {
    const auto* node = ElementCast<CMapPathNode>(const_cast<CMapNode*>(child));
    const CMapNode* source = node ? g_pDataModel->GetElement<CMapNode>(node->m_hSource) : nullptr;
    const int index = GetChildIndex(source);
    // Right behind the source, or in its place when the node is to come before it: for a source at
    // 2 this is 3 or 2. It is -1 when there is no source among the children.
    return index < 0 ? -1 : index + !node->m_bBeforeSource;
}

void CMapPath::OnEdited(const MapNodeEdit_t& edit) {
    CMapEntity::OnEdited(edit);
    if (auto* node = ElementCast<CMapPathNode>(edit.addedChild)) {
        // A copy of one of these nodes has the class of its source.
        const bool isCopy = GetChildIndex(g_pDataModel->GetElement<CMapNode>(node->m_hSource)) >= 0;
        node->m_hSource = {};
        if (!isCopy) node->ChangeGameClass(GetNodeClass());
        FollowFirstNode();
    }
    // A changed node matters only when no path node precedes it, because the origin follows the
    // first. After a removal the first may be another one, so the origin is set again whichever
    // node went.
    const auto* changed = ElementCast<CMapPathNode>(edit.changedChild);
    if (ElementCast<CMapPathNode>(edit.removedChild) || (changed && !GetPreviousPathNode(changed))) FollowFirstNode();
}

void CMapPath::OnChildChanged(CMapNode* child, MapNodeChange_t change) {
    CMapEntity::OnChildChanged(child, change);
    if (ElementCast<CMapPathNode>(child)) OnPathChanged();
}

void CMapPath::FollowFirstNode() {
    // Takes the first path node whose parent is this path and puts the path's origin there.
    // Without one the origin stays as it is. The call names CMapNode, so that no override of
    // SetOrigin runs.
    for (int i = 0; i < m_Children.Count(); ++i)
        if (const auto* first = ElementCast<CMapPathNode>(m_Children.GetElement(i));
            first && first->GetParent() == this)
            return CMapNode::SetOrigin(first->GetOrigin());
}

void CMapPath::Mirror(const Vector& normal, float distance) {
    CMapEntity::Mirror(normal, distance);
    FollowFirstNode(); // which is mirrored in its turn
}

void CMapPath::OnPathChanged() {
    // Helpers hear of it first; OnNodeChanged then drops the pick mesh, which is built again at
    // the next click.
    for (const auto& helper : GetHelpers()) helper->OnChildrenChanged();
    OnNodeChanged(MAPNODE_CHANGED);
}

// --- Its class and type ---------------------------------------------------------------------------------

void CMapPath::SetInterpolationType(const PathInterpolationType_t& type) { Set(&CMapPath::m_InterpolationType, type); }

void CMapPath::OnMemberChanged(const void* member) {
    CMapEntity::OnMemberChanged(member);
    // Other members don't shape the curve, and the base class has dealt with them.
    if (member != &m_InterpolationType) return;
    for (CMapPathNode* node : GetPathNodes()) node->RebuildHelpers(); // some only have handles
    OnPathChanged();
}

void CMapPath::SetGameClassName(const char* name, bool fixKeys) {
    // Compared before the base class stores the new name, after which the two would be equal.
    const bool isNew = K_stricmp_fast(name, GetGameClassName()) != 0;
    CMapEntity::SetGameClassName(name, fixKeys);
    if (!isNew || fixKeys) return; // a file says what its nodes are
    static constexpr const char* kTypes[] = {"linear", "spline", "bezier"};
    const char* type = GetGameClass() ? GetGameClass()->m_Metadata.GetMemberString("default_interpolation") : "";
    // The position in kTypes becomes the enum's value, so both must keep the same order. A name
    // that isn't in the list leaves the type as it was.
    for (int i = 0; i < 3; ++i)
        if (K_stricmp_fast(type, kTypes[i]) == 0) SetInterpolationType(PathInterpolationType_t(i));
    for (CMapPathNode* node : GetPathNodes()) node->ChangeGameClass(GetNodeClass());
}

CUtlString CMapPath::GetDisplayName() const {
    const std::string gameClass = GetGameClassName(), name = GetTargetName();
    float length = 0;
    // For a class "cable", segments of 5 and 7.5 and the name "a", the result is "Path: cable
    // Length: 12.50 <a>".
    for (const CMapPathNode* node : GetPathNodes()) length += node->GetSegmentLength();
    const std::string text = gameClass.empty() ? "Generic Path" : "Path: " + gameClass;
    return text + CUtlString::CreateFormatted(" Length: %.2f", length).Get() + (name.empty() ? "" : " <" + name + ">");
}

// --- The curve ------------------------------------------------------------------------------------------

CUtlVector<BezierPathNode_t> CMapPath::GetControlPoints(Space space) const {
    // The nodes hold world coordinates, so for the world the matrix changes nothing, and for the
    // path it is the inverse of the path's transform. Handles are offsets from their node: they
    // are rotated but not moved.
    const matrix3x4_t matrix = space == Space::Path ? GetInverseTransformMatrix() : matrix3x4_t();
    CUtlVector<BezierPathNode_t> points;
    for (const CMapPathNode* node : GetPathNodes())
        points.push_back({matrix.TransformVector(node->GetOrigin()),
                          matrix.RotateVector(node->GetTangentHandle(CMapPathNode::INCOMING)),
                          matrix.RotateVector(node->GetTangentHandle(CMapPathNode::OUTGOING))});
    return points;
}

bool CMapPath::GetCurve(Space space, CBezierPath& curve) const {
    const CUtlVector<BezierPathNode_t> points = GetControlPoints(space);
    // Cleared even when it fails, so that the caller doesn't go on with an older curve. A curve
    // takes at least two nodes.
    curve.Clear();
    if (points.Count() >= 2) curve.SetNodes(points);
    return points.Count() >= 2;
}

PathSamples_t CMapPath::SamplePath(bool adaptive, float spacing) const {
    PathSamples_t samples;
    const CUtlVector<BezierPathNode_t> points = GetControlPoints(Space::Path);
    if (points.Count() < 2) return samples;
    // Besides the positions this gives, for each node, the index of the sample that lies on it;
    // the loop below fills the segments between those indices.
    TessellateBezierPath(points, adaptive, spacing, samples.positions, &samples.nodes);
    samples.colors.SetCount(samples.positions.Count());
    samples.radii.SetCount(samples.positions.Count());
    samples.parameters.SetCount(samples.positions.Count());
    const CUtlVector<CMapPathNode*> nodes = GetPathNodes();
    for (int i = 0; i + 1 < nodes.Count(); ++i) {
        const int first = samples.nodes[i], count = samples.nodes[i + 1] - first;
        const Vector color = nodes[i]->GetColorVector(), nextColor = nodes[i + 1]->GetColorVector();
        const float radius = nodes[i]->GetRadiusScale(), nextRadius = nodes[i + 1]->GetRadiusScale();
        // Includes the sample on the next node. Neighbouring segments both write the one they
        // share, with the same values, and the last node gets its own this way.
        for (int k = 0; k <= count; ++k) {
            const float part = float(k) / float(count);
            samples.colors[first + k] = VectorLerp(color, nextColor, part);
            samples.radii[first + k] = radius + (nextRadius - radius) * part;
            // Runs from 0 to 1 over the whole path by node and not by length: with three nodes,
            // the middle of the second segment is (1 + 0.5) / 2 = 0.75.
            samples.parameters[first + k] = (float(i) + part) / float(nodes.Count() - 1);
        }
    }
    return samples;
}

// With the handles, so that these can be seen.
void CMapPath::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    // Handles are offsets, so each is added to its node's position. Both boxes come from the same
    // nodes, one in the world's space and one in the path's.
    for (const auto& [space, box] : {std::pair(Space::World, &world), std::pair(Space::Path, &local)})
        for (const auto& [position, in, out] : GetControlPoints(space))
            for (const Vector& point : {position, position + in, position + out}) box->AddPoint(point);
}

// --- Clicks ---------------------------------------------------------------------------------------------

TubeMesh_t CMapPath::BuildPickMesh() const {
    const PathSamples_t samples = SamplePath(true, 5);
    // One unit at each sample, whatever the nodes' radius scales are: clicks aim at the curve and
    // not at the thickness of what is built along it.
    const CUtlVector<float> radii(size_t(samples.positions.Count()), 1.0f);
    return BuildTubeMesh(samples.positions, radii, {.sides = 4});
}

void CMapPath::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    // Built at the first hit test and kept, in the path's own space, until OnNodeChanged drops it.
    if (!m_pPickMesh) {
        m_pPickMesh = std::make_unique<RayTracingEnvironment>();
        const TubeMesh_t tube = BuildPickMesh();
        const auto corner = [&](int i) { return tube.positions[tube.indices[i]]; };
        for (int i = 0; i + 2 < tube.indices.Count(); i += 3)
            m_pPickMesh->AddTriangle(0, corner(i), corner(i + 1), corner(i + 2), {1, 1, 1});
        m_pPickMesh->SetupAccelerationStructure();
    }
    matrix3x4_t toQuery, toPath;
    ConcatTransforms(transform, GetTransformMatrix(), toQuery);
    // This inverse holds for rotation and translation only, so neither transform may scale.
    MatrixInvertRigid(toQuery, toPath);
    // The ray goes to the mesh, which spares turning the triangles for each instance. The second
    // call must undo the first, or whatever is tested next would get a query in this path's space.
    query.Transform(toPath);
    query.TraceRayTracer(*m_pPickMesh, this);
    query.Transform(toQuery);
}

void CMapPath::OnNodeChanged(MapNodeChange_t change) {
    CMapEntity::OnNodeChanged(change);
    // Dropped at each change, whatever its kind, since the mesh costs nothing until somebody
    // clicks.
    m_pPickMesh = nullptr;
}

// --- Collision ------------------------------------------------------------------------------------------

bool CMapPath::HasStaticCollision() const {
    // Both keys have to be above zero: a tube without thickness can't be hit.
    return GetKeyValueInt("static_collision") > 0 && GetKeyValueFloat("radius") > 0;
}

TubeMesh_t CMapPath::BuildCollisionMesh() const {
    PathSamples_t samples = SamplePath(true, 5);
    // The samples carry the nodes' scales, which multiply the key: a radius of 4 and a scale of
    // 0.5 make 2.
    for (float& radius : samples.radii) radius *= GetKeyValueFloat("radius", 1);
    return BuildTubeMesh(samples.positions, samples.radii);
}

bool CMapPath::StoreBuilderMesh(TubeMesh_t tube, TextView material, bool inNodeSpace,
                                BuilderMeshRecord_t& record) const {
    // The tube is a copy and can be turned in place. Positions take the whole transform, while
    // normals and tangents are directions and only rotate; the tangent's w isn't part of the
    // direction and stays.
    if (const matrix3x4_t toWorld = GetTransformMatrix(); !inNodeSpace) {
        for (Vector& position : tube.positions) position = toWorld.TransformVector(position);
        for (Vector& normal : tube.normals) normal = toWorld.RotateVector(normal);
        for (Vector4D& tangent : tube.tangents) {
            const Vector turned = toWorld.RotateVector({tangent.x, tangent.y, tangent.z});
            tangent = {turned.x, turned.y, turned.z, tangent.w};
        }
    }
    // The element exists only to be serialized into the record, so neither its creation nor its
    // end may become a step that the user can undo.
    const CDisableUndo disableUndo;
    auto* mesh = g_pDataModel->CreateElement<CDmeMesh>("");
    if (!mesh) return false;
    StoreTubeMesh(tube, material, *mesh);
    mesh->SetValue("CollisionType", int(record.collisionType));
    mesh->SetValue("physicsSimplificationError", record.simplificationError);
    if (!record.surfaceProperty.IsEmpty())
        mesh->SetValue("PhysicsSurfaceProperties", g_pDataModel->GetSymbol(record.surfaceProperty));
    const bool written = g_pDataModel->Serialize(record.mesh, "binary", "dmx", mesh->GetHandle());
    // Reached whether or not writing worked, so the element doesn't stay in the data model.
    DestroyElementRecursive(mesh);
    return written;
}

std::optional<BuilderMeshRecord_t> CMapPath::GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const {
    if (part != MapMeshPart::Collision || !HasStaticCollision()) return {};
    const TubeMesh_t tube = BuildCollisionMesh();
    // Fewer than two nodes give no samples and so no triangles; there is no record then, nor when
    // the mesh can't be written.
    if (tube.indices.empty()) return {};
    BuilderMeshRecord_t record;
    record.collisionType = MapPhysicsType_t::Mesh;
    if (const char* surface = GetKeyValue("surface_properties")) record.surfaceProperty = surface;
    // Only indices and positions are handed on; collision needs no normals or tangents, and the
    // loops that turn them find empty lists.
    if (!StoreBuilderMesh({.indices = tube.indices, .positions = tube.positions}, "", inNodeSpace, record)) return {};
    return record;
}

ParticleSnapshot_t CMapPath::GetParticleSnapshot() const {
    // Even spacing instead of adaptive, so that straight stretches get as many points as bends.
    // The points are in the path's space, and the radii are the bare scales of the nodes, without
    // the "radius" key.
    PathSamples_t samples = SamplePath(false, m_flParticleSnapshotSpacing);
    return {.positions = std::move(samples.positions),
            .normals = {},
            .colors = std::move(samples.colors),
            .radii = std::move(samples.radii)};
}

// --- The game's keys ------------------------------------------------------------------------------------

// A list with an entry for each node, unless all of them say the same as `usual`.
template <class Get, class Value, class Store>
static void WriteNodeList(KeyValues& keys, const char* key, const CUtlVector<CMapPathNode*>& nodes, Get get,
                          const Value& usual, const Store& store) {
    // Also true for a path without nodes, which therefore writes nothing. A single node that
    // differs brings an entry for all: scales of 1, 2 and 1 give a list of three, so that an
    // entry's place tells its node.
    if (std::ranges::all_of(nodes, [&](const CMapPathNode* node) { return (node->*get)() == usual; })) return;
    KeyValues3 list;
    list.SetArrayElementCount(nodes.Count());
    for (int i = 0; i < nodes.Count(); ++i) store(*list.GetArrayElement(i), (nodes[i]->*get)());
    if (std::string text; SaveKV3Text_NoHeader(list, nullptr, &text)) keys.SetString(key, text);
}

bool CMapPath::WriteEntityKeyValues(KeyValues& keys) const {
    // When the base class declines, nothing about the nodes is written either.
    if (!CMapEntity::WriteEntityKeyValues(keys)) return false;
    const CUtlVector<CMapPathNode*> nodes = GetPathNodes();
    keys.SetString("pathNodes", SaveBezierPathNodesText(GetControlPoints(Space::Path)));
    // Names carry their index because nodes without one are left out: with only the first and
    // third named, this is "0: start;2: end;".
    std::string names;
    for (int i = 0; i < nodes.Count(); ++i)
        if (const CUtlString& name = nodes[i]->m_PathNodeName; !name.IsEmpty())
            names += std::to_string(i) + ": " + name.Get() + ";";
    if (!names.empty()) keys.SetString("pathNodeNames", names);

    // White, a scale of 1 and an enabled pin are the usual values, and the three lists are left
    // out when all nodes have them.
    WriteNodeList(keys,
                  "pathNodeColors",
                  nodes,
                  &CMapPathNode::GetColorVector,
                  Vector(1, 1, 1),
                  [](KeyValues3& value, const Vector& color) {
                      value.SetFloatArray(std::span(&color.x, 3), KV3SpecificType::Vector);
                  });
    WriteNodeList(
        keys, "pathNodeRadiusScales", nodes, &CMapPathNode::GetRadiusScale, 1.0f, [](KeyValues3& value, float scale) {
            value.SetFloat(scale);
        });
    WriteNodeList(
        keys, "pathNodePinsEnabled", nodes, &CMapPathNode::IsPinEnabled, true, [](KeyValues3& value, bool enabled) {
            value.SetBool(enabled);
        });
    return true;
}
