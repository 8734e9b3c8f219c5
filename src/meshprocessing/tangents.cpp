/*
 * Works out a tangent and a flip sign for each corner from positions, normals and texture
 * coordinates, one vertex at a time. A corner first gets a frame of its own from a single triangle
 * of its face. Its tangent then comes from the sum of that frame and the matching ones at the same
 * vertex, so all frames of a vertex must exist before its first tangent. Missing positions or
 * normals are noticed before the mesh is changed.
 */
#include "meshprocessing/tangents.h"

#include "mathlib/angles.h"
#include "mathlib/geometry.h"
#include "meshprocessing/vertexstreams.h"
#include "polygonmesh/textureframes.h"

namespace {

struct CornerFrame_t {
    Vector normal;
    Vector2D texcoord;
    Vector s, t; // the directions in which texture coordinates grow
    // Negative where s, t and the normal are left-handed: with the normal along Z and t along Y, s
    // along X gives 1 and s along -X gives -1.
    bool IsMirrored() const { return DotProduct(normal, CrossProduct(s, t)) < 0; }
};

// Texture coordinates that are whole tiles apart show the same.
bool AreSameInTile(const Vector2D& a, const Vector2D& b) {
    // Only the fractions are compared: 1.25 and 3.25 both leave 0.25. The limit below is for a
    // squared length, so a distance of about 0.00024 is tolerated.
    const Vector2D d{a.x - std::trunc(a.x) - (b.x - std::trunc(b.x)), a.y - std::trunc(a.y) - (b.y - std::trunc(b.y))};
    return d.LengthSqr() < 5.9604645e-8f;
}

class TangentBuilder {
public:
    explicit TangentBuilder(const CPolygonMeshData& mesh)
        : m_Mesh(mesh), m_nPositions(mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D)),
          m_nNormals(mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Normal3D)),
          m_nTexcoords(mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Texcoord2D)) {}

    bool HasPositionsAndNormals() const { return m_nPositions >= 0 && m_nNormals >= 0; }

    CornerFrame_t GetFrame(HalfEdgeHandle_t corner) const {
        CornerFrame_t frame{m_Mesh.m_FaceVertices.GetValue<Vector>(m_nNormals, corner), Texcoord(corner), {}, {}};
        if (!m_Mesh.GetHalfEdgeFace(corner)) return frame;
        if (m_nTexcoords < 0) {
            ForwardToLeftUp(frame.normal, frame.s, frame.t);
            frame.s = -frame.s;
            return frame;
        }
        const HalfEdgeHandle_t previous = m_Mesh.GetPrevHalfEdge(corner);
        const HalfEdgeHandle_t next = FindCornerOffLine(previous, corner);
        TriangleTangentSpace(Position(corner),
                             Position(previous),
                             Position(next),
                             frame.texcoord,
                             Texcoord(previous),
                             Texcoord(next),
                             frame.s,
                             frame.t);
        return frame;
    }

    Vector4D GetTangent(std::span<const CornerFrame_t> cornersOfVertex, int corner) const {
        const CornerFrame_t& own = cornersOfVertex[corner];
        Vector s = own.s, t = own.t;
        for (const CornerFrame_t& other : cornersOfVertex) {
            // To be added, a frame needs the same place in the texture, a normal within about a
            // quarter of a degree and the same handedness. Mirrored frames would cancel out: s
            // along X and s along -X add up to nothing. The negated comparison also turns away
            // NaN.
            if (&other == &own || (m_nTexcoords >= 0 && !AreSameInTile(own.texcoord, other.texcoord)) ||
                !(DotProduct(other.normal, own.normal) >= 0.99999f) || other.IsMirrored() != own.IsMirrored())
                continue;
            s += other.s;
            t += other.t;
        }
        return ComputeTangentAndFlip(s, t, own.normal);
    }

private:
    Vector Position(HalfEdgeHandle_t corner) const {
        return m_Mesh.m_Vertices.GetValue<Vector>(m_nPositions, m_Mesh.GetHalfEdgeVertex(corner));
    }
    Vector2D Texcoord(HalfEdgeHandle_t corner) const {
        return m_Mesh.m_FaceVertices.GetValue<Vector2D>(m_nTexcoords, corner);
    }
    // The next corner that makes a triangle with the other two, more than a degree off their line.
    HalfEdgeHandle_t FindCornerOffLine(HalfEdgeHandle_t previous, HalfEdgeHandle_t corner) const {
        constexpr float kCosineOfOneDegree = 0.9998477f;
        const Vector along = VectorNormalized(Position(corner) - Position(previous));
        HalfEdgeHandle_t next = m_Mesh.GetNextHalfEdge(corner);
        // Corners on one line make a triangle without area, which gives no directions. The walk
        // ends before it comes round to the first corner again.
        while (!(DotProduct(VectorNormalized(Position(next) - Position(corner)), along) < kCosineOfOneDegree)) {
            const HalfEdgeHandle_t following = m_Mesh.GetNextHalfEdge(next);
            if (following == corner || !following) break;
            next = following;
        }
        return next;
    }

    const CPolygonMeshData& m_Mesh;
    const int m_nPositions, m_nNormals, m_nTexcoords;
};

} // namespace

bool ComputeTangents(CPolygonMeshData& mesh) {
    const TangentBuilder builder(mesh);
    if (!builder.HasPositionsAndNormals()) return false;
    const int tangents = FindOrAddStream(mesh.m_FaceVertices.m_Streams, "tangent", MeshStreamType::TangentAndFlip);
    if (tangents < 0) return false;
    for (VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles()) {
        const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetOutgoingHalfEdges(vertex);
        CUtlVector<CornerFrame_t> frames;
        // Entry i belongs to corners[i]; GetTangent relies on that to find the corner's own frame.
        for (HalfEdgeHandle_t corner : corners) frames.push_back(builder.GetFrame(corner));
        for (int i = 0; i < corners.Count(); ++i)
            mesh.m_FaceVertices.SetValue(tangents, corners[i], builder.GetTangent(frames, i));
    }
    return true;
}
