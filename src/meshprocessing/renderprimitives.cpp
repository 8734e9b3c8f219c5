/*
 * Builds boxes and spheres as polygon meshes with positions, normals, tangents and texture
 * coordinates, all bound to one bone. Both builders set up the streams first, then the vertices,
 * then the material that the faces need, and the faces last. The sides of a box share their
 * vertices, so normals, tangents and texture coordinates belong to the face corners and edges stay
 * sharp. A sphere keeps them on its vertices for smooth shading, and repeats vertices where the
 * texture needs it. Segment counts that are too small give an empty mesh.
 */
#include "meshprocessing/renderprimitives.h"

#include "meshprocessing/skinning.h"
#include "morv0/mathfn.h"

namespace {

// Static, so a pointer to it stays valid after the builders return. No vertex gets a bone value of
// its own here; the streams receive only this one.
constexpr BoneWeight_t kOnlyBone{0, 1};

// Must run before the first face is added, since AddFace takes the index returned here. The string
// list gets exactly one name, that of the bone.
int AddMaterialAndBone(CPolygonMeshData& mesh, const RenderPrimitiveLook_t& look) {
    const int material = mesh.AddMaterial();
    mesh.SetMaterialName(material, look.material);
    mesh.SetStringList({&look.bone, 1});
    return material;
}

// The corners of a box are numbered by bits: 1 lies at the far end of X, 2 of Y, 4 of Z.
struct BoxSide_t {
    int origin, u, v; // corners: the texture runs from the origin towards the other two, seen from outside
};
// In each row u cross v points out of the box, and AddSide takes its normals from that. For
// example {1, 0, 3} has u along -X and v along +Y, which gives -Z. Swapping u and v would turn the
// side inside out.
constexpr BoxSide_t kBoxSides[] = {{4, 5, 6}, {0, 1, 4}, {1, 3, 5}, {1, 0, 3}, {3, 2, 7}, {2, 0, 6}};

// Treats the surface as a grid of places, so that sides find the vertices on their common edges by
// place instead of adding them twice. It keeps a reference to the mesh, which must outlive it.
class BoxBuilder {
public:
    BoxBuilder(CPolygonMeshData& mesh, const Vector& center, const Vector& dimensions, const int segments[3])
        : m_Mesh(mesh), m_vMins(center - dimensions * 0.5f),
          m_vDimensions(dimensions), m_nSegments{segments[0], segments[1], segments[2]} {
        CMeshStreamSet &vertices = mesh.m_Vertices.m_Streams, &corners = mesh.m_FaceVertices.m_Streams;
        m_nPositions = vertices.AddStream("position", MeshStreamType::Position3D);
        vertices.AddStream("boneIndicesAndWeights", MeshStreamType::BoneIndexAndWeight, 0, &kOnlyBone);
        m_nNormals = corners.AddStream("normal", MeshStreamType::Normal3D);
        m_nTangents = corners.AddStream("tangent", MeshStreamType::TangentAndFlip);
        m_nTexcoords = corners.AddStream("texcoord", MeshStreamType::Texcoord2D);
        // Needs m_nPositions, so the streams come first.
        AddVertices();
    }

    void AddSide(const BoxSide_t& side, int material, float maxU, float maxV) {
        const int countU = m_nSegments[AxisBetween(side.origin, side.u)];
        const int countV = m_nSegments[AxisBetween(side.origin, side.v)];
        const Vector u = Direction(side.origin, side.u), v = Direction(side.origin, side.v);
        const Vector normal = CrossProduct(u, v);
        for (int q = 0; q < countV; ++q)
            for (int p = 0; p < countU; ++p) {
                // Runs from u towards v, the same turn as the cross product above, so winding and
                // normal agree.
                const int steps[4][2] = {{p, q}, {p + 1, q}, {p + 1, q + 1}, {p, q + 1}};
                VertexHandle_t vertices[4];
                for (int i = 0; i < 4; ++i) vertices[i] = VertexAt(side, steps[i][0], steps[i][1]);
                CUtlVector<HalfEdgeHandle_t> corners;
                m_Mesh.AddFace(vertices, material, &corners);
                // Relies on corner i belonging to vertices[i]. A face that yields no corners gets
                // no values.
                for (int i = 0; i < corners.Count(); ++i) {
                    // The second coordinate runs against v: with countV 2 and maxV 1, the rows get
                    // 1, 0.5 and 0.
                    const Vector2D texcoord{float(steps[i][0]) / countU * maxU,
                                            (1 - float(steps[i][1]) / countV) * maxV};
                    m_Mesh.m_FaceVertices.SetValue(m_nNormals, corners[i], normal);
                    m_Mesh.m_FaceVertices.SetValue(m_nTangents, corners[i], Vector4D(u.x, u.y, u.z, 1));
                    m_Mesh.m_FaceVertices.SetValue(m_nTexcoords, corners[i], texcoord);
                }
            }
    }

private:
    // The two corners must differ in a single bit: 1, 2 or 4 becomes axis 0, 1 or 2.
    static int AxisBetween(int cornerA, int cornerB) { return (cornerA ^ cornerB) >> 1; } // of one edge
    // Of length 1 also where the box has no size.
    Vector Direction(int from, int to) const {
        const int axis = AxisBetween(from, to);
        Vector direction;
        // A negative dimension reverses the direction, as it does the positions, so normals still
        // match the winding. Zero counts as positive.
        direction[axis] = (to > from) == (m_vDimensions[axis] >= 0) ? 1.0f : -1.0f;
        return direction;
    }

    // First the corners, then the points on the edges, then those within the sides.
    void AddVertices() {
        // This pass alone decides the order of the vertices; AddSide later finds all of them
        // present. With steps of 0 only the origin matters.
        for (int corner = 0; corner < 8; ++corner) VertexAt({corner, corner ^ 1, corner ^ 2}, 0, 0);
        for (int axis = 0; axis < 3; ++axis)
            for (int corner = 0; corner < 8; ++corner)
                if (!(corner >> axis & 1))
                    for (int i = 1; i < m_nSegments[axis]; ++i)
                        VertexAt({corner, corner ^ 1 << axis, corner ^ 1 << (axis + 1) % 3}, i, 0);
        // Only places matter here, not winding, so each side may start at its lowest corner,
        // unlike in kBoxSides.
        constexpr BoxSide_t kOrder[] = {{4, 5, 6}, {0, 1, 4}, {1, 3, 5}, {0, 1, 2}, {2, 3, 6}, {0, 2, 4}};
        for (const BoxSide_t& side : kOrder)
            for (int q = 1; q < m_nSegments[AxisBetween(side.origin, side.v)]; ++q)
                for (int p = 1; p < m_nSegments[AxisBetween(side.origin, side.u)]; ++p) VertexAt(side, p, q);
    }

    // The vertex some steps from the side's origin; it is added when it is new.
    VertexHandle_t VertexAt(const BoxSide_t& side, int stepsU, int stepsV) {
        int place[3];
        // Starts at the origin's end of each axis and steps away from it. With 4 segments along X,
        // one step from corner 1 towards corner 0 leads from 4 to 3.
        for (int axis = 0; axis < 3; ++axis) place[axis] = side.origin >> axis & 1 ? m_nSegments[axis] : 0;
        place[AxisBetween(side.origin, side.u)] += side.u > side.origin ? stepsU : -stepsU;
        place[AxisBetween(side.origin, side.v)] += side.v > side.origin ? stepsV : -stepsV;

        // Each place gets 21 bits, so keys are unique while every segment count stays below
        // 2097152. A new key starts with an empty handle, which the next line tells from a vertex
        // already added.
        VertexHandle_t& vertex = m_Vertices[(uint64_t(place[0]) << 42) + (uint64_t(place[1]) << 21) + place[2]];
        if (vertex) return vertex;
        vertex = m_Mesh.AddVertex();
        Vector position = m_vMins;
        for (int axis = 0; axis < 3; ++axis)
            position[axis] += m_vDimensions[axis] * (float(place[axis]) / m_nSegments[axis]);
        m_Mesh.m_Vertices.SetValue(m_nPositions, vertex, position);
        return vertex;
    }

    CPolygonMeshData& m_Mesh;
    const Vector m_vMins, m_vDimensions;
    const int m_nSegments[3];
    int m_nPositions, m_nNormals, m_nTangents, m_nTexcoords;
    std::unordered_map<uint64_t, VertexHandle_t> m_Vertices; // by their place in the grid
};

} // namespace

CPolygonMeshData BuildBoxRenderPrimitive(const Vector& center, const Vector& dimensions, int segmentsX, int segmentsY,
                                         int segmentsZ, const RenderPrimitiveLook_t& look) {
    CPolygonMeshData mesh;
    // Positions and texture coordinates are divided by these counts.
    if (std::min({segmentsX, segmentsY, segmentsZ}) < 1) return mesh;
    const int segments[] = {segmentsX, segmentsY, segmentsZ};
    BoxBuilder builder(mesh, center, dimensions, segments);
    const int material = AddMaterialAndBone(mesh, look);
    for (const BoxSide_t& side : kBoxSides) builder.AddSide(side, material, look.maxU, look.maxV);
    return mesh;
}

CPolygonMeshData BuildSphereRenderPrimitive(const Vector& center, float radius, int segmentsU, int segmentsV,
                                            const RenderPrimitiveLook_t& look) {
    constexpr float kPi = 3.1415927f;
    CPolygonMeshData mesh;
    // With a single step from pole to pole all vertices would lie on the axis, and segmentsV is a
    // divisor below.
    if (segmentsU < 2 || segmentsV < 1) return mesh;
    CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    const int positions = streams.AddStream("position", MeshStreamType::Position3D);
    const int normals = streams.AddStream("normal", MeshStreamType::Normal3D);
    const int tangents = streams.AddStream("tangent", MeshStreamType::TangentAndFlip);
    const int texcoords = streams.AddStream("texcoord", MeshStreamType::Texcoord2D);
    streams.AddStream("boneIndicesAndWeights", MeshStreamType::BoneIndexAndWeight, 0, &kOnlyBone);

    // One more than the segments each way: the first and last columns coincide in space but differ
    // in texture coordinate, and each column has its own vertices at the poles.
    const CUtlVector<VertexHandle_t> vertices = mesh.AddVertices((segmentsU + 1) * (segmentsV + 1));
    if (vertices.IsEmpty()) return mesh;
    auto vertexAt = [&](int j, int i) { return vertices[j * (segmentsU + 1) + i]; };
    for (int j = 0; j <= segmentsV; ++j)
        for (int i = 0; i <= segmentsU; ++i) {
            float sinTheta, cosTheta, sinPhi, cosPhi;
            // Here i runs from the +Z pole to the -Z pole, and j once around the Z axis.
            K_sincosf(kPi * float(i) / segmentsU, &sinTheta, &cosTheta);
            K_sincosf(2 * kPi * float(j) / segmentsV, &sinPhi, &cosPhi);
            const Vector normal{cosPhi * sinTheta, sinPhi * sinTheta, cosTheta};
            // The first coordinate follows j and is centred on 0: with maxV 1 it runs from -0.5 to
            // 0.5.
            const Vector2D texcoord{(float(j) / segmentsV - 0.5f) * look.maxV, float(i) / segmentsU * look.maxU};
            const VertexHandle_t vertex = vertexAt(j, i);
            mesh.m_Vertices.SetValue(positions, vertex, center + normal * radius);
            mesh.m_Vertices.SetValue(normals, vertex, normal);
            // The direction in which j grows. It does not depend on theta, so it keeps length 1
            // even at the poles.
            mesh.m_Vertices.SetValue(tangents, vertex, Vector4D(-sinPhi, cosPhi, 0, -1));
            mesh.m_Vertices.SetValue(texcoords, vertex, texcoord);
        }

    const int material = AddMaterialAndBone(mesh, look), last = segmentsU;
    for (int j = 0; j < segmentsV; ++j) {
        // At a pole the quad's upper or lower edge shrinks to a point, so the slice begins and
        // ends with a triangle. Between them lie segmentsU - 2 quads, none when segmentsU is 2.
        mesh.AddFace(std::array{vertexAt(j, 0), vertexAt(j, 1), vertexAt(j + 1, 1)}, material);
        for (int i = 1; i < last - 1; ++i)
            mesh.AddFace(std::array{vertexAt(j, i + 1), vertexAt(j + 1, i + 1), vertexAt(j + 1, i), vertexAt(j, i)},
                         material);
        mesh.AddFace(std::array{vertexAt(j, last), vertexAt(j + 1, last - 1), vertexAt(j, last - 1)}, material);
    }
    return mesh;
}
