/*
 * Finds the points of a map node that want baked light, and previews, stores or clears that light.
 * A target picks its entry of kKinds when it is made; its methods then hand node, path and world
 * transform to that entry's functions, or return an empty result where the entry has none. For
 * meshes and models, light is matched to points by order alone, so the functions that list points
 * and those that take light must walk the same corners or draw calls. A preview belongs to one
 * view of the node. PreviewStoredLighting sends a document's stored light through the same
 * previews.
 */
#include "mapdoc/bakedlighting/target.h"

#include "mapdoc/entities/entity.h"
#include "mapdoc/entitymodels/extravertexdata.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/overlays/staticoverlay.h"
#include "mapdoc/snapshots/meshsnapshot.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "polygonmesh/meshtriangles.h"
#include "polygonmesh/streamdata.h"

namespace {

// One name for two things: the material value that decides whether a draw call is lit, and the
// vertex field that its light is written to.
constexpr const char* kLighting = "PerVertexLighting";

// Node and path are references, so a Seen_t is good only for the length of a call and must not be
// kept.
struct Seen_t {
    CMapNode& node;
    const CMapInstancePath& path;
    matrix3x4_t toWorld;
};

BakedLightingType ByGame() {
    return GetEditorGameConfig().m_bUsesBakedLightingPerVertex ? BakedLightingType::PerVertex : BakedLightingType::None;
}

// Takes the points by value and changes them in place. Normals go through the inverse transpose:
// with z scaled by 4, (0.6, 0, 0.8) becomes (0.6, 0, 0.2) before it is made a unit vector again. A
// matrix without an inverse, as with a scale of zero, is used as it is. The list of normals may be
// empty.
MapTriangles_t PlaceInWorld(MapTriangles_t lit, const matrix3x4_t& toWorld) {
    matrix3x4_t forNormals; // scaling turns them the other way
    if (!MatrixInverseTranspose(toWorld, forNormals)) forNormals = toWorld;
    for (Vector& position : lit.positions) position = toWorld.TransformVector(position);
    for (Vector& normal : lit.normals) normal = VectorNormalized(forNormals.RotateVector(normal));
    return lit;
}

// --- Meshes: one value for each corner of a face, and for each point of subdivided ones -----------------------

CMapMesh& MeshOf(const Seen_t& seen) { return static_cast<CMapMesh&>(seen.node); }

// The corners' data also have values for open borders, which nobody sees.
struct LitCorners_t {
    CUtlVector<HalfEdgeHandle_t> corners; // face by face
    std::vector<int> values;              // of each lit point: its number among all values
    int valueCount = 0;
};
// Numbers the values of all elements in a row, then lists the numbers that the corners of faces
// use. With elements of 1 and 9 points, the first values are 0 and 1 and there are 10 values; a
// corner of the second element lists 1 to 9. Reading, storing and previewing each call this anew,
// so their orders agree as long as the mesh isn't edited in between.
LitCorners_t GetLitCorners(const CPolygonMesh& mesh) {
    LitCorners_t lit;
    const auto countPoints = [&](int index) {
        // An element without subdivision still has one value, its corner.
        return std::max(SubdivisionPointCount(mesh.m_FaceVertexData.GetSubdivisionLevel(index)), 1);
    };
    std::vector<int> first; // value of each element
    for (int i = 0; i < mesh.m_FaceVertexData.GetElementCount(); ++i) {
        first.push_back(lit.valueCount);
        lit.valueCount += countPoints(i);
    }
    // Only the loops of faces are walked, so valueCount can be larger than the number of listed
    // values. Sizes of light are compared with the list, sizes of streams with valueCount.
    for (const FaceHandle_t face : mesh.GetAllFaces())
        for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
            const int index = mesh.GetFaceVertexDataIndex(corner);
            lit.corners.push_back(corner);
            for (int k = 0; k < countPoints(index); ++k) lit.values.push_back(first[size_t(index)] + k);
        }
    return lit;
}

// Fills positions and normals by value number from the triangles, then copies them out in the
// order of the lit corners. That order is what StoreMeshLighting and PreviewMeshLighting expect.
MapTriangles_t GetMeshVertices(const Seen_t& seen) {
    const CPolygonMesh& mesh = MeshOf(seen).GetPolyMesh();
    const LitCorners_t corners = GetLitCorners(mesh);
    std::vector<Vector> positions(size_t(corners.valueCount)), normals(positions.size());
    const MeshTriangles triangles = TriangulateFaces(mesh, mesh.GetAllFaces());
    for (int i = 0; i < triangles.indices.Count(); ++i) {
        // The first index of the triangle that i belongs to: 6 for i = 7.
        const int first = i - i % 3;
        const auto corner = [&](int k) { return triangles.positions[triangles.indices[first + k]]; };
        const SubdivisionStitchVertex_t& sample = triangles.samples[i];
        // A sample lies between the values a and b, at t. Only at the ends is it a lit point
        // itself; at any other t it has no value of its own and is passed over.
        const int value = sample.t == 0 ? sample.a : sample.t == 1 ? sample.b : -1;
        if (value < 0 || value >= corners.valueCount) continue;
        positions[size_t(value)] = triangles.positions[triangles.indices[i]];
        // Each triangle adds a vector of length one, whatever its size. The sum is brought back to
        // unit length in PlaceInWorld.
        normals[size_t(value)] += VectorNormalized(CrossProduct(corner(1) - corner(0), corner(2) - corner(0)));
    }
    // The mesh's own normals replace the summed ones, but only without subdivision: they are taken
    // over one for one, so there must be as many of them as there are values.
    if (const auto smooth = mesh.m_FaceVertexData.GetValues<Vector>(MeshSemantic::Normal);
        !mesh.HasSubdivisionLevels() && smooth.size() == normals.size())
        normals.assign(smooth.begin(), smooth.end());
    MapTriangles_t lit;
    for (const int value : corners.values) {
        lit.positions.push_back(positions[size_t(value)]);
        lit.normals.push_back(normals[size_t(value)]);
    }
    return PlaceInWorld(std::move(lit), seen.toWorld);
}

CUtlVector<Vector> GetMeshGeometry(const Seen_t& seen) {
    const CPolygonMesh& mesh = MeshOf(seen).GetPolyMesh();
    return PlaceInWorld({TriangulateFacesForBaking(mesh, mesh.GetAllFaces()).positions, {}}, seen.toWorld).positions;
}

// The count is checked before the stream is added, so that a refusal leaves the mesh as it was.
// The light stays in the order of the corners here; it is handed on together with their handles.
bool StoreMeshLighting(const Seen_t& seen, std::span<const Vector4D> lighting, std::span<const Vector>) {
    CTolmerPolyMesh& mesh = MeshOf(seen).GetPolyMesh();
    const LitCorners_t corners = GetLitCorners(mesh);
    if (lighting.size() != corners.values.size()) return false;
    const PolygonMeshStreamId_t stream = AddExtraAttributeStream(mesh, ExtraMeshStream::PerVertexLighting);
    return SetFaceVertexStreamData(mesh, corners.corners, stream, int(lighting.size()), lighting.data());
}

// Unlike storing, this writes a whole stream in element order into the data of one view. Light
// from the list is therefore put at its value number first, and values that no face uses stay
// zero.
bool PreviewMeshLighting(const Seen_t& seen, std::span<const Vector4D> lighting, std::span<const Vector>,
                         std::span<const Vector>) {
    CMapMesh& node = MeshOf(seen);
    const LitCorners_t corners = GetLitCorners(node.GetPolyMesh());
    // No light at all is refused even for a mesh without faces, where the two sizes would agree.
    if (lighting.empty() || lighting.size() != corners.values.size()) return false;
    std::vector<Vector4D> values(size_t(corners.valueCount));
    for (size_t i = 0; i < lighting.size(); ++i) values[size_t(corners.values[i])] = lighting[i];
    const CDisableUndo disableUndo; // the mesh only gets room for it: no edit of its map
    const PolygonMeshStreamId_t stream =
        AddExtraAttributeStream(node.GetPolyMesh(), ExtraMeshStream::PerVertexLighting);
    CMeshInstanceStreamData& data = node.GetOrCreateInstanceData(GetInstanceIDs(seen.path)).cornerStreams;
    data.SetElementCount(corners.valueCount);
    // The stream takes plain 32-bit words, four for each Vector4D, hence the cast and the factor.
    const bool isSet = data.SetValues(stream, 0, {reinterpret_cast<const uint32_t*>(values.data()), values.size() * 4});
    node.InvalidateRenderables();
    return isSet;
}

void HideMeshLighting(CMapMesh& node, const CMapMeshBase::InstanceIDs& ids) {
    const PolygonMeshStreamId_t stream =
        GetExtraAttributeStreamId(node.GetPolyMesh(), ExtraMeshStream::PerVertexLighting);
    // GetOrCreateInstanceData would make an entry for a view that has none; looking first avoids
    // that.
    if (!stream.IsValid() || !node.FindInstanceData(ids)) return;
    node.GetOrCreateInstanceData(ids).cornerStreams.RemoveStream(stream, 0);
    node.InvalidateRenderables();
}

// Takes the light from this view first, and then from the mesh itself, where all values become
// zero. The second step is left out when the mesh holds nothing but default or zero light, so
// clearing a mere preview doesn't change the stored stream.
void ClearMeshLighting(const Seen_t& seen) {
    CMapMesh& node = MeshOf(seen);
    const PolygonMeshStreamId_t stream =
        GetExtraAttributeStreamId(node.GetPolyMesh(), ExtraMeshStream::PerVertexLighting);
    if (!stream.IsValid()) return;
    HideMeshLighting(node, GetInstanceIDs(seen.path));
    const Vector4D unlit = GetExtraMeshStreamInfo(ExtraMeshStream::PerVertexLighting).defaultValue;
    const auto stored = node.GetPolyMesh().m_FaceVertexData.GetValues<Vector4D>(stream);
    if (std::ranges::all_of(stored, [&](const Vector4D& light) { return light == unlit || light == Vector4D(); }))
        return; // nobody has stored any: no edit of its map
    const std::vector<Vector4D> dark(size_t(GetLitCorners(node.GetPolyMesh()).valueCount));
    SetFaceVertexStreamData(node.GetPolyMesh(), stream, int(dark.size()), dark.data());
    node.InvalidateRenderables();
}

// --- Models: the vertices of those draw calls whose material reads such light ---------------------------------

IMapModelInstance* GetModel(const CMapNode& node) {
    const CModelHelper* helper = node.FindHelper<CModelHelper>();
    return helper ? helper->GetInstance() : nullptr;
}

// Both the vertices that are listed and the light that is taken go through this filter, which
// keeps the order of the model's draw calls. A node without a model gives an empty list, so
// callers may use GetModel without a check for each call they get.
std::vector<MapModelDrawCall_t> GetLitDrawCalls(const CMapNode& node) {
    const IMapModelInstance* model = GetModel(node);
    std::vector<MapModelDrawCall_t> calls = model ? model->GetDrawCalls() : std::vector<MapModelDrawCall_t>();
    if (std::ranges::any_of(calls, &MapModelDrawCall_t::hasOwnLighting))
        Warning("Warning - model has pre-authored lighting data - %s.\n", model->GetModelName());
    std::erase_if(calls, [](const MapModelDrawCall_t& call) {
        return call.hasOwnLighting || GetMaterialInt(call.material, CUtlStringToken(kLighting)) == 0;
    });
    return calls;
}

// Gives each draw call its part of the values. False, without a call, when they don't fit.
template <class Call> bool ForEachDrawCall(const CMapNode& node, size_t valueCount, const Call& call) {
    const std::vector<MapModelDrawCall_t> calls = GetLitDrawCalls(node);
    size_t count = 0, first = 0;
    for (const MapModelDrawCall_t& drawCall : calls) count += size_t(std::max(drawCall.vertexCount, 0));
    if (calls.empty() || count != valueCount) return false;
    for (const MapModelDrawCall_t& drawCall : calls) {
        call(drawCall, first);
        first += size_t(std::max(drawCall.vertexCount, 0));
    }
    return true;
}

MapTriangles_t GetModelVertices(const Seen_t& seen) {
    MapTriangles_t lit;
    for (const MapModelDrawCall_t& call : GetLitDrawCalls(seen.node)) {
        const MapModelVertices_t vertices = GetModel(seen.node)->GetVertices(call.mesh, call.drawCall);
        // One draw call whose vertices don't match its count empties the whole result, since a gap
        // would shift the light of all calls after it.
        if (vertices.positions.Count() != call.vertexCount || vertices.normals.Count() != call.vertexCount) return {};
        lit.positions.insert(lit.positions.end(), vertices.positions.begin(), vertices.positions.end());
        lit.normals.insert(lit.normals.end(), vertices.normals.begin(), vertices.normals.end());
    }
    return PlaceInWorld(std::move(lit), seen.toWorld);
}

// Three positions for each triangle, taken through the index list, whereas GetModelVertices has
// each vertex once. Indices beyond the vertices are left out.
CUtlVector<Vector> GetModelGeometry(const Seen_t& seen) {
    CUtlVector<Vector> positions;
    for (const MapModelDrawCall_t& call : GetLitDrawCalls(seen.node)) {
        if (!call.isSeenNear) continue; // the others lie in the same place
        const MapModelVertices_t vertices = GetModel(seen.node)->GetVertices(call.mesh, call.drawCall);
        for (const int index : vertices.indices)
            if (vertices.positions.IsValidIndex(index))
                positions.push_back(seen.toWorld.TransformVector(vertices.positions[index]));
    }
    return positions;
}

bool StoreModelLighting(const Seen_t& seen, std::span<const Vector4D> lighting, std::span<const Vector>) {
    return ForEachDrawCall(seen.node, lighting.size(), [&](const MapModelDrawCall_t& call, size_t first) {
        SetExtraVertexField(
            seen.node, call.mesh, call.drawCall, kLighting, lighting.subspan(first, size_t(call.vertexCount)));
    });
}

void ClearModel(const Seen_t& seen, std::span<const char* const> names) {
    const CUtlString view = FormatNodeIDPath(seen.path, seen.node);
    for (const MapModelDrawCall_t& call : GetLitDrawCalls(seen.node))
        for (const char* name : names) {
            // An empty span takes the field from this view, and the next call takes it from what
            // is kept with the node.
            GetModel(seen.node)->SetVertexField(view.c_str(), call.mesh, call.drawCall, name, {});
            RemoveExtraVertexField(seen.node, call.mesh, call.drawCall, name);
        }
}
constexpr const char* kModelFields[] = {"position", "normal", kLighting};
void ClearModelLighting(const Seen_t& seen) { ClearModel(seen, kModelFields); }

// Both keys must be set. The node has to be a CMapEntity, which holds for the Model kind because
// IsEntity has checked it.
bool TakesTerrainShape(const CMapNode& node) {
    const auto& entity = static_cast<const CMapEntity&>(node);
    return entity.GetKeyValueInt("baketoworld") != 0 && entity.GetKeyValueInt("terrainlighting") != 0;
}

bool PreviewModelLighting(const Seen_t& seen, std::span<const Vector4D> lighting, std::span<const Vector> positions,
                          std::span<const Vector> normals) {
    const CUtlString view = FormatNodeIDPath(seen.path, seen.node);
    const auto show = [&](const char* name, std::span<const Vector4D> values) {
        return ForEachDrawCall(seen.node, values.size(), [&](const MapModelDrawCall_t& call, size_t first) {
            GetModel(seen.node)->SetVertexField(
                view.c_str(), call.mesh, call.drawCall, name, values.subspan(first, size_t(call.vertexCount)));
        });
    };
    // Light comes first because its count decides everything: if it doesn't fit, the shape that is
    // shown now must stay as well.
    if (!show(kLighting, lighting)) return false;
    // The first two fields are position and normal. They are removed before new ones are set, so
    // that a preview without terrain shape doesn't keep the shape of an earlier one.
    ClearModel(seen, std::span(kModelFields, 2));
    if (!TakesTerrainShape(seen.node)) return true;
    matrix3x4_t toModel;
    std::vector<Vector4D> values;
    // The baker gives positions in the world, but the vertex field is in the model's space.
    // Without an inverse, or with another number of positions than lights, the model keeps its own
    // positions.
    if (MatrixInverseGeneral(seen.toWorld, toModel) && positions.size() == lighting.size()) {
        for (const Vector& position : positions) {
            const Vector local = toModel.TransformVector(position);
            values.push_back({local.x, local.y, local.z, 0});
        }
        show("position", values);
    }
    if (normals.size() == lighting.size()) {
        values.clear();
        for (const Vector& normal : normals) values.push_back(PackNormalAndTangent(normal));
        show("normal", values);
    }
    return true;
}

// The key has three cases: 0 is no light, -1 leaves it to the model, and other numbers ask for
// light whatever the game does; without the key it counts as 1. At -1, a model that declines gets
// none, and one that accepts, or a missing model, follows the game.
BakedLightingType GetModelType(const Seen_t& seen) {
    constexpr int kByModel = -1;
    const int wanted = static_cast<const CMapGameDataNode&>(seen.node).GetKeyValueInt("bakelighting", 1);
    if (wanted != kByModel) return wanted != 0 ? BakedLightingType::PerVertex : BakedLightingType::None;
    const IMapModelInstance* model = GetModel(seen.node);
    return model && !model->WantsBakedLighting() ? BakedLightingType::None : ByGame();
}

// --- Overlays: by position, since they are projected anew again and again --------------------------------------

CMapStaticOverlay& OverlayOf(const Seen_t& seen) { return static_cast<CMapStaticOverlay&>(seen.node); }

MapTriangles_t GetOverlayVertices(const Seen_t& seen) {
    const CMapStaticOverlay::View_t* view = OverlayOf(seen).FindView(seen.path);
    return view ? GetOverlayTriangles(view->surfaces) : MapTriangles_t();
}
// Two empty spans have equal size and pass the check, so calling this without light replaces what
// the view had by nothing. The clear function of the overlay entry relies on that.
bool PreviewOverlayLighting(const Seen_t& seen, std::span<const Vector4D> lighting, std::span<const Vector> positions,
                            std::span<const Vector>) {
    CMapStaticOverlay::View_t* view = OverlayOf(seen).FindView(seen.path);
    if (!view || lighting.size() != positions.size()) return false;
    OverlayOf(seen).SetBakedLighting(*view, lighting, positions);
    return true;
}

// --- The kinds ------------------------------------------------------------------------------------------

struct Kind_t {
    const char* description; // with the numbers of the instances and of the node
    bool (*isOfKind)(const CMapNode& node);
    BakedLightingType (*getType)(const Seen_t& seen);
    CUtlVector<Vector> (*getGeometry)(const Seen_t& seen) = nullptr; // without these, there is nothing to light
    MapTriangles_t (*getVertices)(const Seen_t& seen) = nullptr;
    bool (*store)(const Seen_t& seen, std::span<const Vector4D>, std::span<const Vector>) = nullptr;
    bool (*preview)(const Seen_t& seen, std::span<const Vector4D>, std::span<const Vector>,
                    std::span<const Vector>) = nullptr;
    void (*clear)(const Seen_t& seen) = nullptr;
};

// ElementCast is given a pointer that isn't const, but the node is only asked for its type here.
template <class Node> bool IsNode(const CMapNode& node) { return ElementCast<Node>(const_cast<CMapNode*>(&node)); }
bool IsEntity(const CMapNode& node, std::initializer_list<const char*> classes) {
    return IsNode<CMapEntity>(node) && std::ranges::any_of(classes, [&](const char* name) {
               return static_cast<const CMapEntity&>(node).GameClassMatches(name);
           });
}

// BakedLightingKind is used as an index into this table, so a new kind needs its entry at the same
// place in both. Mesh must exclude overlays, which would otherwise answer to two entries.
const Kind_t kKinds[] = {
    // in the order of BakedLightingKind
    {"Invalid", [](const CMapNode&) { return false; }, [](const Seen_t&) { return BakedLightingType::None; }},
    {"Mesh %s",
     [](const CMapNode& node) { return IsNode<CMapMesh>(node) && !IsNode<CMapStaticOverlay>(node); },
     [](const Seen_t& seen) { return MeshOf(seen).m_bBakeLighting ? ByGame() : BakedLightingType::None; },
     GetMeshGeometry,
     GetMeshVertices,
     StoreMeshLighting,
     PreviewMeshLighting,
     ClearMeshLighting},
    {"Model %s",
     [](const CMapNode& node) { return IsEntity(node, {"prop_static"}); },
     GetModelType,
     GetModelGeometry,
     GetModelVertices,
     StoreModelLighting,
     PreviewModelLighting,
     ClearModelLighting},
    {"Static Overlay %s",
     IsNode<CMapStaticOverlay>,
     [](const Seen_t&) { return ByGame(); },
     [](const Seen_t& seen) { return GetOverlayVertices(seen).positions; },
     GetOverlayVertices,
     [](const Seen_t& seen, std::span<const Vector4D> lighting, std::span<const Vector> positions) {
         const auto& views = OverlayOf(seen).GetViews(); // of several, none is the one that it is stored for
         // The view's transform is left empty, since the overlay preview finds its view by path
         // and doesn't read it.
         return views.size() == 1 && PreviewOverlayLighting({seen.node, views[0]->path, {}}, lighting, positions, {});
     },
     PreviewOverlayLighting,
     [](const Seen_t& seen) { PreviewOverlayLighting(seen, {}, {}, {}); }},
    {"Light Probe %s",
     [](const CMapNode& node) {
         return IsEntity(node, {"env_light_probe_volume", "env_combined_light_probe_volume"}) &&
                static_cast<const CMapEntity&>(node).GetKeyValueInt("light_probe_volume_from_cubemap") == 0;
     },
     [](const Seen_t&) { return BakedLightingType::LightProbeVolume; }},
};

} // namespace

// The kind is settled once. When the node's class or keys change later, an existing target keeps
// its old kind, and a new one has to be made. If several entries matched, the last would win.
// Without a node the loop doesn't run and the kind stays None.
CBakedLightingTarget::CBakedLightingTarget(CMapNode* node, CMapInstancePath path)
    : m_pNode(node), m_Path(std::move(path)) {
    for (int i = 0; node && i < int(std::size(kKinds)); ++i)
        if (kKinds[i].isOfKind(*node)) m_Kind = BakedLightingKind(i);
}

// The node's own transform, with its scale, is applied first, then that of the instances on the
// path. Without a node the matrix is left as it was made.
matrix3x4_t CBakedLightingTarget::GetWorldTransform() const {
    matrix3x4_t transform;
    if (m_pNode)
        ConcatTransforms(GetInstancePathTransform(m_Path, m_pNode), m_pNode->GetScaledTransformMatrix(), transform);
    return transform;
}

static const Kind_t& KindOf(BakedLightingKind kind) { return kKinds[int(kind)]; }

CUtlString CBakedLightingTarget::GetDescription() const {
    // The description of None has no place for numbers, and there may be no node to take them
    // from.
    if (m_Kind == BakedLightingKind::None) return KindOf(m_Kind).description;
    std::string ids = FormatNodeIDPath(m_Path, *m_pNode);
    if (m_Kind == BakedLightingKind::Model) {
        const IMapModelInstance* model = GetModel(*m_pNode);
        ids = "(" + (model ? StripExtension(K_UnqualifiedFileName(model->GetModelName())) : "") + ") " + ids;
    }
    return CUtlString::CreateFormatted(KindOf(m_Kind).description, ids.c_str());
}

BakedLightingType CBakedLightingTarget::GetBakedLightingType() const {
    // This one needs the check for a node, because the entry of None has a getType too. The
    // methods below do without it: that entry lacks their functions, so they never reach the node.
    return m_pNode ? KindOf(m_Kind).getType({*m_pNode, m_Path, GetWorldTransform()}) : BakedLightingType::None;
}
CUtlVector<Vector> CBakedLightingTarget::GetGeometryPositions() const {
    return KindOf(m_Kind).getGeometry ? KindOf(m_Kind).getGeometry({*m_pNode, m_Path, GetWorldTransform()})
                                      : CUtlVector<Vector>();
}
MapTriangles_t CBakedLightingTarget::GetVertexPositionsAndNormals() const {
    return KindOf(m_Kind).getVertices ? KindOf(m_Kind).getVertices({*m_pNode, m_Path, GetWorldTransform()})
                                      : MapTriangles_t();
}
bool CBakedLightingTarget::PreviewVertexLighting(std::span<const Vector4D> lighting, std::span<const Vector> positions,
                                                 std::span<const Vector> normals) const {
    return KindOf(m_Kind).preview &&
           KindOf(m_Kind).preview({*m_pNode, m_Path, GetWorldTransform()}, lighting, positions, normals);
}
bool CBakedLightingTarget::StoreVertexLighting(std::span<const Vector4D> lighting,
                                               std::span<const Vector> positions) const {
    return KindOf(m_Kind).store && KindOf(m_Kind).store({*m_pNode, m_Path, GetWorldTransform()}, lighting, positions);
}
void CBakedLightingTarget::ClearVertexLighting() const {
    if (KindOf(m_Kind).clear) KindOf(m_Kind).clear({*m_pNode, m_Path, GetWorldTransform()});
}

// Finds the view that each stored element is named after and previews its light there. A name that
// leads to no node gives a target of kind None, whose preview does nothing. Nodes that have baking
// switched off are passed over.
void PreviewStoredLighting(const CMapDoc& document) {
    const CMapRootElement* root = document.GetRootElement();
    for (int i = 0; root && i < root->m_NodeInstanceData.Count(); ++i) {
        const auto* stored = ElementCast<CDmeNodeInstanceData>(root->m_NodeInstanceData.GetElement(i));
        if (!stored) continue;
        SeenNode_t seen = FindNodeByFullIDPath(*document.GetWorld(), stored->GetName());
        const auto* entity = ElementCast<CMapGameDataNode>(seen.node);
        auto* mesh = ElementCast<CMapMesh>(seen.node);
        if (stored->m_Colors.Count() == 0) { // an edit has left nothing of it
            if (mesh) HideMeshLighting(*mesh, GetInstanceIDs(seen.path));
            continue;
        }
        if ((entity && entity->GetKeyValueInt("bakelighting", 1) == 0) || (mesh && !mesh->m_bBakeLighting)) continue;
        const VertexLighting_t lighting = stored->GetLighting();
        CBakedLightingTarget(seen.node, std::move(seen.path))
            .PreviewVertexLighting(lighting.colors, lighting.positions, lighting.normals);
    }
}

// --- Packed normals -------------------------------------------------------------------------------------

// Eight bits each: the direction is projected onto an octahedron, one half of the values for each sign of x, y and z.
static Vector2D PackUnitVector(const Vector& v) {
    const float sum = std::abs(v.x) + std::abs(v.y) + std::abs(v.z);
    // Tiny parts count as zero. This also keeps a vector of length zero from being divided by its
    // sum.
    const auto part = [sum](float x) { return std::abs(x) >= FLT_EPSILON ? std::abs(x) / sum : 0; };
    const auto fold = [](float value, float sign) { return value * sign - (1 - sign) * 0.5f; };
    const auto sign = [](float x) { return x >= 0 ? 1.0f : -1.0f; };
    const float first = fold(fold(part(v.x) * 63, sign(v.x)) + 64, sign(v.z)) + 128;
    const float second = fold(part(v.y) * 63, sign(v.y)) + 192;
    return Vector2D(float(uint8_t(std::lrint(first))), float(uint8_t(std::lrint(second)))) * (1 / 255.0f);
}

Vector4D PackNormalAndTangent(const Vector& normal) {
    // Both choices are perpendicular to the normal. The second is used for steep z, where the
    // first would shrink to nothing: for (0, 0, 1) it would be zero, while the second gives (-1,
    // 0, 0).
    const Vector tangent = std::abs(normal.z) <= 0.5f ? Vector(-normal.y, normal.x, 0) : Vector(-normal.z, 0, normal.x);
    const Vector2D n = PackUnitVector(normal), t = PackUnitVector(VectorNormalized(tangent));
    return {n.x, n.y, t.x, t.y};
}
