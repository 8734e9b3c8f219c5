/*
 * Turns the faces of a mesh node into hulls or meshes that the physics library can collide with,
 * and tells which of these belong to what stands still. The triangles of the wanted view are
 * sorted into pieces by how their materials collide, each with vertices numbered on its own. A
 * piece may then be simplified before the node's effective physics type decides between one hull,
 * several hulls and a mesh. Its surface goes along into the finished shape, where
 * IsStaticCollision later puts it to the library's filter.
 */
#include "mapdoc/mesh/collisionshapes.h"

#include "iface/globals.h"
#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/mesh/meshcorners.h"
#include "meshutils/mesh.h"
#include "polygonmesh/materialfaces.h"
#include "polygonmesh/meshtriangles.h"

namespace {

// Triangles that share one surface. `indices` has three entries for each triangle and counts in
// `positions`, not in the whole mesh. `known` serves while the piece is filled; once Simplify has
// renumbered the vertices, it no longer fits them.
struct Piece {
    SurfaceCollision_t surface;
    CUtlVector<Vector> positions{};
    CUtlVector<int> indices{};
    std::unordered_map<int, int> known{}; // positions by those of the whole mesh
};

// Null when the mesh is part of the world.
const CMapGameDataNode* FindEntity(const CMapMesh& node) {
    const auto* entity = const_cast<CMapMesh&>(node).FindAncestorOfType<CMapGameDataNode>();
    return entity && !entity->IsWorld() ? entity : nullptr;
}

// Where the view has corner positions of its own, they go into a copy, since the node's mesh has
// to stay as it is. The faces are chosen from the original and used with the copy, which relies on
// both having the same handles.
MeshTriangles TriangulateView(const CMapMesh& node, const CMapMeshBase::InstanceIDs& view) {
    const CPolygonMesh& mesh = node.GetPolyMesh();
    const MeshInstanceData_t* data = node.FindInstanceData(view);
    const std::span<const Vector> positions =
        data ? FindCornerPositions(mesh, data->cornerStreams) : std::span<const Vector>();
    const CUtlVector<FaceHandle_t> faces = GetFilteredFaces(mesh, MeshFaceFilter::NotHidden); // as in the built map
    if (positions.empty()) return TriangulateFaces(mesh, faces);
    CPolygonMesh seen = mesh;
    SetMeshCornerPositions(seen, positions);
    return TriangulateFaces(seen, faces);
}

// One for each way to collide.
std::vector<Piece> SplitIntoPieces(const CMapMesh& node, const MeshTriangles& triangles, bool isSimulated) {
    const CTolmerPolyMesh& mesh = node.GetPolyMesh();
    const CMapGameDataNode* entity = FindEntity(node);
    std::vector<Piece> pieces;
    std::vector<size_t> pieceOfMaterial;
    for (const CTolmerPolyMesh::MaterialSlot& slot : mesh.GetMaterialSlots()) {
        const SurfaceCollision_t surface =
            GetSurfaceCollision(slot.material, entity ? entity->GetGameClass() : nullptr, isSimulated);
        // Materials with equal surfaces share a piece: surfaces A, B, A give two pieces and the
        // places 0, 1, 0. For a new surface the distance to the end is the number that its piece
        // is about to get, so it's taken before push_back, which makes `found` invalid.
        const auto found = std::ranges::find(pieces, surface, &Piece::surface);
        pieceOfMaterial.push_back(size_t(found - pieces.begin()));
        if (found == pieces.end()) pieces.push_back({surface});
    }
    for (int i = 0; i < std::min(triangles.Count(), triangles.materials.Count()); ++i) {
        const auto material = size_t(triangles.materials[i]);
        // A triangle whose material has no slot is left out.
        if (material >= pieceOfMaterial.size()) continue;
        Piece& piece = pieces[pieceOfMaterial[material]];
        for (int corner = 3 * i; corner < 3 * i + 3; ++corner) {
            const int position = triangles.indices[corner];
            // A new position gets the next free number, a known one keeps its own. Triangles 7 9 4
            // and 4 9 2 become 0 1 2 and 2 1 3, with the positions of 7, 9, 4 and 2.
            const auto [known, isNew] = piece.known.try_emplace(position, piece.positions.Count());
            if (isNew) piece.positions.push_back(triangles.positions[position]);
            piece.indices.push_back(known->second);
        }
    }
    return pieces;
}

// True when the piece has become another one.
bool Simplify(Piece& piece, float maxError) {
    constexpr float kWeldDistance = 1.0f / 32;
    CMesh mesh;
    mesh.AllocateMesh(piece.positions.Count(), 0, 3);
    for (int i = 0; i < piece.positions.Count(); ++i) mesh.SetPosition(i, piece.positions[i]);
    mesh.m_Indices = piece.indices;
    // Joins vertices closer than this first, so that the simplification works on connected
    // triangles.
    mesh.WeldVertices(kWeldDistance);
    mesh = SimplifyMesh(mesh, maxError);
    // Has to be found out before the piece's arrays are overwritten below.
    const bool isOther = mesh.VertexCount() != piece.positions.Count() || mesh.m_Indices.size() != piece.indices.size();
    piece.positions.resize(size_t(mesh.VertexCount()));
    for (int i = 0; i < mesh.VertexCount(); ++i) piece.positions[i] = mesh.Position(i);
    piece.indices = std::move(mesh.m_Indices);
    return isOther;
}

} // namespace

CollisionShapes_t BuildCollisionShapes(const CMapMesh& node, bool isSimulated, const CMapMeshBase::InstanceIDs& view) {
    using enum MapPhysicsType_t;
    CollisionShapes_t result;
    const MapPhysicsType_t type = node.GetEffectivePhysicsType();
    if (!g_pPhysics || type == None) return result;
    const float maxError = node.GetEffectivePhysicsSimplificationErrorSq();
    for (Piece& piece : SplitIntoPieces(node, TriangulateView(node, view), isSimulated)) {
        // A material that no visible triangle uses still has its piece, but an empty one.
        if (piece.surface.attributes.group == CollisionAttributes_t::GROUP_NONE || piece.indices.empty()) continue;
        if (maxError > 0) result.areSimplified = Simplify(piece, maxError);
        // Where the library made neither a hull nor a mesh, no shape is added.
        const auto add = [&](PhysicsHull hull, PhysicsMesh mesh = {}) {
            if (hull || mesh) result.shapes.push_back({piece.surface, std::move(hull), std::move(mesh)});
        };
        const CUtlVector<Vector>& positions = piece.positions;
        if (type == ConvexSingle) add(PhysicsHull(g_pPhysics->CreateHull(positions.Count(), positions.data())));
        if (type == Mesh) add({}, PhysicsMesh(g_pPhysics->CreateMesh(piece.indices, positions)));
        if (type == ConvexMulti) {
            // Parts that don't hang together get hulls of their own, so that the space between
            // them stays open. Islands are sought within one piece: a body with two surfaces is
            // not hulled as a whole.
            const TriangleIslands islands = ComputeTriangleIslands(positions.Count(), piece.indices);
            for (PhysicsHull& hull : BuildClusterHulls(positions, islands.islandOfVertex, islands.count))
                add(std::move(hull));
        }
    }
    return result;
}

bool IsStaticCollision(const CMapMesh& node, const CollisionShape_t& shape) {
    constexpr CollisionAttributes_t kQuery{.interactWith = 0x400, .entity = 0xFFFFFFFF, .hierarchy = 1, .group = 3};
    const CMapGameDataNode* entity = FindEntity(node);
    // A mesh of the world has no entity here and goes straight on to the filter.
    if (entity && !entity->GameClassMatches("prop_static", true)) return false;
    const ICollisionFilter* filter = g_pPhysics ? g_pPhysics->GetCollisionFilter() : nullptr;
    return filter && filter->Accepts(kQuery, shape.surface.attributes);
}
