/*
 * Moves a mesh's points and measures where they lie. Moves of chosen vertices go through
 * MoveVertices, which writes the positions under a change guard and marks the faces around them;
 * Reshape moves the whole mesh, displaced patches included. The measuring half gives bounds,
 * centers and planes, optionally through a transform. The frames are built from these: an origin,
 * a Z axis along a normal, and X and Y across it, for edges, faces or vertices.
 */
#include "mapdoc/mesh/meshpositions.h"

#include "mapdoc/mesh/meshtexturing.h"
#include "polygonmesh/edgechains.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/subdivision.h"

using PositionWriter = MeshStreamWriter<Vector>;

// --- Moving ---------------------------------------------------------------------------------------------

void Reshape(CPolygonMesh& mesh, const std::function<void(std::span<Vector> points)>& move) {
    const CPolygonMeshChangeGuard change(mesh, "Reshape");
    // Read before the vertices move, so that `move` gets the patches' points in their old places
    // too.
    const CUtlVector<CUtlVector<Vector>> displaced =
        mesh.HasSubdivisionLevels() ? GetAllDisplacedPositions(mesh) : CUtlVector<CUtlVector<Vector>>();
    // `move` is called several times: for the vertices, for each displaced patch and for the probe
    // below. It has to treat a point alike in every call, and not count on seeing the whole mesh
    // at once.
    if (const PositionWriter positions{mesh.m_VertexData, MeshSemantic::Position}) move(positions.values);
    // The list runs parallel to the face corner data, so i also finds the corner that owns the
    // patch. Corners without displaced points have an empty entry.
    for (int i = 0; i < displaced.Count(); ++i) {
        CUtlVector<Vector> points = displaced[i];
        if (points.empty()) continue;
        move(points);
        SetDisplacedPatchPositions(mesh, mesh.m_FaceVertexData.GetOwner<HalfEdgeHandle_t>(i), points);
    }
    // A probe for mirroring: three unit axes that are right-handed before the move. With X
    // negated, the cross product of the first two becomes (0, 0, -1), its product with the third
    // is -1, and the faces are flipped. Only the surroundings of the origin are tested, which is
    // enough for a matrix.
    Vector tripod[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    move(tripod);
    const Vector across = CrossProduct(tripod[1] - tripod[0], tripod[2] - tripod[0]);
    if (DotProduct(across, tripod[3] - tripod[0]) < 0) FlipAllFaces(mesh); // a mirror image still looks outwards
    mesh.MarkAllFacesChanged(MESH_FACE_MOVED);
}

void ApplyTransform(CPolygonMesh& mesh, const matrix3x4_t& transform) {
    Reshape(mesh, [&](std::span<Vector> points) {
        for (Vector& point : points) point = transform.TransformVector(point);
    });
}

// Calls `move` with the position of each vertex that exists, and its number in the list.
template <class Move>
static void MoveVertices(CPolygonMesh& mesh, const char* name, std::span<const VertexHandle_t> vertices,
                         const Move& move) {
    const CPolygonMeshChangeGuard change(mesh, name);
    // Vertices without data are skipped, but i goes on counting, so lists that run parallel to the
    // vertices still match.
    if (const PositionWriter positions{mesh.m_VertexData, MeshSemantic::Position})
        for (size_t i = 0; i < vertices.size(); ++i)
            if (const int index = mesh.GetVertexDataIndex(vertices[i]); index >= 0)
                move(positions.values[size_t(index)], i);
    mesh.MarkFacesOfVerticesChanged(vertices, MESH_FACE_MOVED);
}

void TransformPositions(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices, const matrix3x4_t& transform) {
    // Reads and writes the same position, so a vertex that is listed twice is moved twice.
    MoveVertices(mesh, "TransformPositions", vertices, [&](Vector& p, size_t) { p = transform.TransformVector(p); });
}

void ApplyTransformsToVertices(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                               std::span<const matrix3x4_t> transforms) {
    MoveVertices(mesh, "ApplyTransformsToVertices", vertices, [&](Vector& p, size_t i) {
        // Vertices beyond the end of the transforms stay where they are.
        if (i < transforms.size()) p = transforms[i].TransformVector(p);
    });
}

void SetVertexPositions(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices, const matrix3x4_t& transform,
                        std::span<const Vector> positions) {
    MoveVertices(mesh, "SetVertexPositions", vertices, [&](Vector& p, size_t i) {
        // The old position plays no part: the new one is given in the matrix's source space.
        // Vertices beyond the end of the list stay.
        if (i < positions.size()) p = transform.TransformVector(positions[i]);
    });
}

void OffsetFacesAlongNormal(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, float distance) {
    std::vector<Plane_t> planes; // where the faces are to lie
    for (const FaceHandle_t face : faces) {
        planes.push_back(ComputeFacePlane(mesh, face));
        // Shifts the plane along its own normal, to where the offset face belongs.
        planes.back().distance += distance;
    }
    const CUtlVector<VertexHandle_t> vertices = FindVerticesOfFaces(mesh, faces);
    std::unordered_map<VertexHandle_t, Vector> moved;
    // The new places are worked out in this copy. The mesh keeps the old positions until the end,
    // so the second pass can still measure from them.
    for (const VertexHandle_t vertex : vertices) moved[vertex] = mesh.GetPosition(vertex);
    const auto forEachCorner = [&](const auto& call) {
        for (size_t i = 0; i < faces.size(); ++i)
            for (const HalfEdgeHandle_t corner : mesh.Loop(faces[i])) call(planes[i], mesh.GetHalfEdgeVertex(corner));
    };
    // A vertex first gets the offsets of all its faces added up. At the corner of a box this is
    // right at once, as each of the three normals moves it along another axis. Where faces lie in
    // one plane it goes too far, and the next pass pulls it back.
    forEachCorner([&](const Plane_t& plane, VertexHandle_t v) { moved[v] += plane.normal * distance; });
    // Each vertex stops at the first of the planes that it would cross.
    forEachCorner([&](const Plane_t& plane, VertexHandle_t v) {
        const Vector start = mesh.GetPosition(v);
        // Two faces in one plane, offset by 8, push their shared vertex 16 out. Against the target
        // plane before is -8 and after is 8, so t is 8 / 16 = 0.5, and the vertex stops at 8.
        const float before = plane.DistanceTo(start), after = plane.DistanceTo(moved[v]);
        // The path runs along the plane, so there is no crossing to divide for. A vertex that
        // already lies in the target plane stays at its start.
        if (std::abs(before - after) < 0.001f) {
            if (std::abs(before) < 0.001f) moved[v] = start;
        } else if (const float t = -before / (after - before); t >= 0 && t <= 1) {
            // The path is cut here, and later planes measure the shortened one. A t outside 0 to 1
            // means that the plane isn't reached.
            moved[v] = start + (moved[v] - start) * t;
        }
    });
    MoveVertices(mesh, "OffsetFacesAlongNormal", vertices, [&](Vector& p, size_t i) { p = moved[vertices[int(i)]]; });
}

void TransformGeometry(CPolygonMesh& mesh, const matrix3x4_t& transform) {
    if (const PositionWriter positions{mesh.m_VertexData, MeshSemantic::Position})
        for (Vector& position : positions.values) position = transform.TransformVector(position);
    // Stored normals and tangents are turned along with the points instead of being computed anew.
    // They are directions, so the matrix's translation must not be added.
    if (const MeshStreamWriter<Vector> normals{mesh.m_FaceVertexData, MeshSemantic::Normal})
        for (Vector& normal : normals.values) normal = transform.RotateVector(normal);
    if (const MeshStreamWriter<Vector4D> tangents{mesh.m_FaceVertexData, MeshSemantic::Tangent})
        for (Vector4D& tangent : tangents.values) {
            const Vector turned = transform.RotateVector({tangent.x, tangent.y, tangent.z});
            // The fourth component is no part of the direction and is carried over.
            tangent = {turned.x, turned.y, turned.z, tangent.w};
        }
}

// --- Measuring ------------------------------------------------------------------------------------------

PlacedMeshBounds_t GetMeshBounds(const CTolmerPolyMesh& mesh, const matrix3x4_t& transform) {
    const std::span<const Vector> positions = mesh.GetPositions();
    PlacedMeshBounds_t bounds;
    // Without points both boxes shrink to the origin, so the caller still gets boxes it can use.
    if (positions.empty()) {
        bounds.local.Init({}, {});
        return {bounds.local, bounds.local};
    }
    // From a real point, however far out the mesh lies.
    const Vector first = transform.TransformVector(positions[0]);
    bounds.local.Init(positions[0], positions[0]);
    bounds.transformed.Init(first, first);
    for (const Vector& position : positions) {
        bounds.local.AddPoint(position);
        // Transforming the points gives a tighter box than transforming the local box. A diamond
        // with its tips at 1 on the axes, turned by 45 degrees, reaches only about 0.71, while its
        // turned box would reach 1.41.
        bounds.transformed.AddPoint(transform.TransformVector(position));
    }
    // Of the displaced patches only the box is used, so it is transformed as a whole, and the
    // result may be larger than the patches need.
    if (const AABB_t& patches = mesh.GetDisplacedPatchBounds(); patches.IsValid()) {
        AABB_t box;
        TransformAABB(transform, patches.m_vMinBounds, patches.m_vMaxBounds, box.m_vMinBounds, box.m_vMaxBounds);
        bounds.local.AddBox(patches);
        bounds.transformed.AddBox(box);
    }
    return bounds;
}

static Vector GetMean(std::span<const Vector> points) {
    Vector sum;
    for (const Vector& point : points) sum += point;
    // No points give the zero sum without a division by 0.
    return points.empty() ? sum : sum / float(points.size());
}

std::optional<Vector> ComputeFaceCenter(const CPolygonMesh& mesh, FaceHandle_t face, const matrix3x4_t& transform) {
    const CUtlVector<Vector> positions = GetFaceVertexPositions(mesh, face, transform);
    return positions.empty() ? std::nullopt : std::optional(GetMean(positions));
}

static Plane_t GetPolygonPlane(std::span<const Vector> points) {
    Plane_t plane;
    // Fewer than three points span no plane, and the default one is returned.
    if (points.size() < 3) return plane;
    ComputePolygonPlane(points.data(), int(points.size()), plane.normal, plane.distance);
    // The sign is turned so that the distance grows along the normal, which OffsetFacesAlongNormal
    // relies on: a polygon at height 5 that faces up has distance 5.
    plane.distance = -plane.distance;
    return plane;
}

Plane_t ComputeFacePlane(const CPolygonMesh& mesh, FaceHandle_t face, const matrix3x4_t& transform) {
    return GetPolygonPlane(GetFaceVertexPositions(mesh, face, transform));
}

EdgeEndPositions_t GetEdgeEndPositions(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, const matrix3x4_t& transform) {
    if (!mesh.IsValid(edge) || mesh.GetPositions().empty()) return {};
    return {transform.TransformVector(mesh.GetPosition(mesh.GetHalfEdgeStart(edge))),
            transform.TransformVector(mesh.GetPosition(mesh.GetHalfEdgeVertex(edge)))};
}

// --- Frames ---------------------------------------------------------------------------------------------

// X lies across both.
static matrix3x4_t MakeFrame(const Vector& origin, const Vector& normal, const Vector& direction) {
    // Y comes out against the direction, as far as that lies across the normal. Normal (0, 0, 1)
    // and direction (0, -1, 0) give X (1, 0, 0) and Y (0, 1, 0). The normal is used as Z
    // unchanged, so it should have length 1, and the direction must not be parallel to it.
    const Vector x = VectorNormalized(CrossProduct(normal, direction));
    matrix3x4_t frame;
    MatrixInitialize(frame, origin, x, VectorNormalized(CrossProduct(normal, x)), normal);
    return frame;
}

// The rim of a hole; nothing when the edges are no such.
static CUtlVector<Vector> GetBoundaryLoopPositions(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                                                   const matrix3x4_t& transform) {
    const bool isRim = edges.size() >= 2 &&
                       std::ranges::all_of(edges, [&](HalfEdgeHandle_t edge) { return IsOpenEdge(mesh, edge); }) &&
                       OrderEdgesIntoChain(mesh, edges) == MeshEdgeChain::Loop;
    if (!isRim) return {};
    HalfEdgeHandle_t start = edges[0];
    // The walk has to start on the side without a face. On the other side it would go around the
    // neighboring face and not around the hole.
    if (mesh.GetHalfEdgeFace(start)) start = mesh.GetOppositeHalfEdge(start);
    CUtlVector<Vector> positions = GetHalfEdgeLoopPositions(mesh, start);
    for (Vector& position : positions) position = transform.TransformVector(position);
    return positions;
}

// The face on whose side the user looks at the edges: that of the first one which the others touch.
static FaceHandle_t FindReferenceFace(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges) {
    // Reads the first edge, so the list must not be empty; ComputeEdgesFrame checks that.
    const auto [a, b] = mesh.GetFacesOfEdge(edges[0]);
    // An open edge leaves no choice. Past this line both faces exist, so a missing face of another
    // edge can't match either of them.
    if (!a || !b) return a ? a : b;
    for (const HalfEdgeHandle_t edge : edges.subspan(1)) {
        const auto [c, d] = mesh.GetFacesOfEdge(edge);
        if (c == a || d == a) return a;
        if (c == b || d == b) return b;
    }
    // No other edge touches either face, or there is only one edge.
    return a;
}

matrix3x4_t ComputeEdgesFrame(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges,
                              const matrix3x4_t& transform) {
    const FaceHandle_t face = edges.empty() ? FaceHandle_t() : FindReferenceFace(mesh, edges);
    if (!face) return {};
    const auto [start, end] = GetEdgeEndPositions(mesh, edges[0], transform);
    // Runs from end to start because MakeFrame turns it around: the frame's Y then points from
    // start to end.
    const Vector direction = VectorNormalized(start - end);
    // The edges of a hole get a frame at the middle of its rim, facing as the rim does. Other
    // edges use the middle of the first edge and the normal of the reference face.
    if (const CUtlVector<Vector> rim = GetBoundaryLoopPositions(mesh, edges, transform); !rim.empty())
        return MakeFrame(GetMean(rim), GetPolygonPlane(rim).normal, direction);
    return MakeFrame((start + end) * 0.5f, ComputeFacePlane(mesh, face, transform).normal, direction);
}

matrix3x4_t ComputeFacesFrame(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                              const matrix3x4_t& transform) {
    if (faces.empty()) return {};
    const auto normalOf = [&](FaceHandle_t face) { return ComputeFacePlane(mesh, face, transform).normal; };
    const auto axisOf = [&](FaceHandle_t face) {
        const std::optional<FaceTextureAxes> axes = GetFaceTextureAxes(mesh, face, 0);
        return axes ? Vector(axes->v.x, axes->v.y, axes->v.z) : Vector();
    };
    Vector normal, axis, center;
    bool hasAxes = false; // not where each face shows a single place of its texture
    for (const FaceHandle_t face : faces) {
        const Vector own = axisOf(face);
        hasAxes |= own != Vector();
        normal += normalOf(face);
        axis += own;
        center += ComputeFaceCenter(mesh, face, transform).value_or(Vector());
    }
    // The sums aren't averaged, so faces that agree give a length near their number. Two opposite
    // faces cancel to 0, and the first face then decides; two at right angles have a squared
    // length of 2 and keep their sum. Axes are tested only where there are some, or faces without
    // them would lose a good normal.
    if (normal.LengthSqr() < 1 || (hasAxes && axis.LengthSqr() < 1))
        normal = normalOf(faces[0]), axis = axisOf(faces[0]);
    // Without a texture axis Y serves, or Z when the normal is within about 8 degrees of Y, since
    // the cross product of parallel vectors has no direction.
    if (axis == Vector()) axis = std::abs(normal.y) < 0.99f * normal.Length() ? Vector(0, 1, 0) : Vector(0, 0, 1);
    return MakeFrame(center / float(faces.size()), VectorNormalized(normal), VectorNormalized(axis));
}

matrix3x4_t ComputeVerticesFrame(const CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices,
                                 const matrix3x4_t& transform) {
    if (vertices.empty()) return {};
    const CUtlVector<HalfEdgeHandle_t> edges = FindEdgesBetweenVertices(mesh, vertices);
    // Edges between the chosen vertices say more about direction than a single vertex, so their
    // frame is preferred.
    if (!edges.empty()) return ComputeEdgesFrame(mesh, edges, transform);
    const HalfEdgeHandle_t edge = mesh.GetEdgeOfVertex(vertices[0]);
    matrix3x4_t frame = ComputeEdgesFrame(mesh, {&edge, 1}, transform);
    // The frame sits at the middle of a neighboring edge. Only its origin moves to the vertex, and
    // the axes stay.
    frame.SetColumn(3, transform.TransformVector(mesh.GetPosition(vertices[0])));
    return frame;
}
