/*
 * Computes texture coordinates from positions and stores them at the corners of faces. Both
 * projections turn the positions into a frame of their own by an inverted transform and read u and
 * v off its axes. The cylinder goes face by face, as a vertex at the seam needs different values
 * in different faces; the plane needs the bounds of the whole mesh first and then goes vertex by
 * vertex.
 */
#include "meshprocessing/texcoordprojection.h"

#include "mathlib/transform.h"
#include "meshprocessing/vertexstreams.h"
#include "morv0/mathfn.h"

// What the calls write to; -1 when there is no such stream and none could be added.
static int ResolveTexcoordStream(CPolygonMeshData& mesh, int stream) {
    return stream >= 0 ? stream
                       : FindOrAddStream(mesh.m_FaceVertices.m_Streams, "texcoord", MeshStreamType::Texcoord2D);
}

bool ProjectCylindricalTexcoords(CPolygonMeshData& mesh, const Vector& center, const QAngle& angles, const Vector& size,
                                 int texcoordStream) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    // Comes before the stream is resolved, so that a refused call adds none.
    if (positions < 0 || mesh.m_Faces.Count() == 0) return false;
    const int texcoords = ResolveTexcoordStream(mesh, texcoordStream);

    // Half the length back from the center, so that x runs from 0 to size.x inside the cylinder.
    const Vector base = center - AngleVectors(angles) * (size.x / 2);
    const CTransform toCylinder = InvertCTransform({base, 1, AngleQuaternion(angles)});
    const float scaleY = size.y != 0 ? 0.5f / size.y : 1, scaleZ = size.z != 0 ? 0.5f / size.z : 1;
    // In turns, from -0.5 to 0.5. The scales make an oval cross section round: with a width of 4
    // and a depth of 2, the point y = 2, z = 1 becomes 0.25 and 0.25, an eighth of a turn.
    auto getTurn = [&](const Vector& p) { return K_atan2f(p.y * scaleY, p.z * scaleZ) * 0.15915494f; };

    for (FaceHandle_t face : mesh.m_Faces.GetAllHandles()) {
        const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetFaceVertices(face);
        CUtlVector<Vector> points;
        Vector middle;
        for (HalfEdgeHandle_t corner : corners) {
            const Vector position = mesh.m_Vertices.GetValue<Vector>(positions, mesh.GetHalfEdgeVertex(corner));
            points.push_back(toCylinder.TransformPoint(position));
            middle += points.back() / float(corners.Count());
        }
        const float faceTurn = getTurn(middle);
        for (int i = 0; i < corners.Count(); ++i) {
            float turn = getTurn(points[i]);
            const float difference = turn - faceTurn;
            // Picks the turn closest to the middle of the face, or a face across the seam would
            // run backwards through the whole texture. With the middle at 0.45 and a corner at
            // -0.48, the difference is -0.93; adding 1 gives 0.52, which is 0.07 away.
            if (std::abs(difference) > std::abs(difference - 1)) {
                turn -= 1;
            } else if (std::abs(difference + 1) < std::abs(difference)) {
                turn += 1;
            }
            const float along = size.x != 0 ? points[i].x / size.x : points[i].x;
            mesh.m_FaceVertices.SetValue(texcoords, corners[i], Vector2D(1 - along, turn));
        }
    }
    return true;
}

bool ProjectPlanarTexcoords(CPolygonMeshData& mesh, const Vector& direction, const Vector& up, int texcoordStream) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const CUtlVector<VertexHandle_t> vertices = mesh.m_Vertices.GetAllHandles();
    if (positions < 0 || vertices.IsEmpty()) return false;
    const int texcoords = ResolveTexcoordStream(mesh, texcoordStream);

    // The direction becomes the x axis, which is left out below; y gives u and z gives v.
    const QAngle angles = VectorAnglesWithUp(VectorNormalized(direction), VectorNormalized(up));
    const CTransform toPlane = InvertCTransform({{}, 1, AngleQuaternion(angles)});
    CUtlVector<Vector> points;
    for (VertexHandle_t vertex : vertices)
        points.push_back(toPlane.TransformPoint(mesh.m_Vertices.GetValue<Vector>(positions, vertex)));
    // There is a first point because an empty mesh has returned above.
    Vector mins = points[0], maxs = points[0];
    for (const Vector& point : points) {
        mins = VectorMin(mins, point);
        maxs = VectorMax(maxs, point);
    }
    auto getFraction = [&](const Vector& p, int axis) {
        // A mesh that is flat along this axis would divide 0 by 0. Otherwise 3 between 2 and 6
        // gives 0.25.
        return maxs[axis] == mins[axis] ? 1 : (p[axis] - mins[axis]) / (maxs[axis] - mins[axis]);
    };
    for (int i = 0; i < vertices.Count(); ++i)
        for (HalfEdgeHandle_t corner : mesh.GetOutgoingHalfEdges(vertices[i]))
            mesh.m_FaceVertices.SetValue(
                texcoords, corner, Vector2D(getFraction(points[i], 1), 1 - getFraction(points[i], 2)));
    return true;
}
