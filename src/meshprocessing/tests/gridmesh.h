/*
 * Builds flat grids with known numbering and checks that a mesh's connections agree with each
 * other. The constructor places the vertices first and then joins them into faces, so tests can
 * work out an element's position and neighbours from its index. Texture coordinates are added only
 * on request, because some tests need a mesh without them.
 */
#pragma once
// Small meshes for tests of mesh operations.

#include "mathlib/vector.h"
#include "polygonmesh/polygonmeshdata.h"

#include <array>
#include <string>

// Squares of size 1 in the XY plane that look up. Vertices and faces are numbered along X, then along Y.
struct GridMesh : CPolygonMeshData {
    int columns;
    // Declared before v, so the stream exists by the time the vertices are added.
    int positions = m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
    CUtlVector<VertexHandle_t> v;
    CUtlVector<FaceHandle_t> f;

    GridMesh(int columns, int rows) : columns(columns), v(AddVertices((columns + 1) * (rows + 1))) {
        for (int i = 0; i < v.Count(); ++i)
            m_Vertices.SetValue(positions, v[i], Vector(float(i % (columns + 1)), float(i / (columns + 1)), 0));
        const int material = AddMaterial();
        SetMaterialName(material, "grid");
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) {
                // With 2 columns, the second square has i = 1 and above = 4, which gives vertices
                // 1, 2, 5, 4. That order is counter-clockwise from above, so the face looks up.
                const int i = y * (columns + 1) + x, above = i + columns + 1;
                f.push_back(AddFace(std::array{v[i], v[i + 1], v[above + 1], v[above]}, material));
            }
    }
    Vector At(VertexHandle_t vertex) const { return m_Vertices.GetValue<Vector>(positions, vertex); }
    // Each corner gets the x and y of its vertex.
    int AddTexcoords() {
        const int stream = m_FaceVertices.m_Streams.AddStream("texcoord", MeshStreamType::Texcoord2D);
        for (HalfEdgeHandle_t corner : m_FaceVertices.GetAllHandles()) {
            const Vector p = At(GetHalfEdgeVertex(corner));
            m_FaceVertices.SetValue(stream, corner, Vector2D(p.x, p.y));
        }
        return stream;
    }
};

// Returns the first fault found as text, or an empty string, so that a failed comparison in a test
// tells what broke.
inline std::string FindFault(const CPolygonMeshData& mesh) {
    int corners = 0;
    for (FaceHandle_t face : mesh.m_Faces.GetAllHandles())
        for (HalfEdgeHandle_t h : mesh.GetFaceVertices(face)) {
            ++corners;
            const MeshFaceVertexRecord_t& corner = mesh.m_FaceVertices[h];
            if (corner.face != face || mesh.GetPrevHalfEdge(corner.next) != h) return "a face's loop is broken";
            if (mesh.FindEdge(corner.vertex, mesh.GetHalfEdgeVertex(corner.next)) != corner.edge)
                return "a corner's edge leads elsewhere";
            if (!mesh.GetOutgoingHalfEdges(corner.vertex).HasElement(h)) return "a vertex doesn't know its corner";
        }
    // The loops above reach corners through their faces, so a higher total means that some belong
    // to none.
    if (corners != mesh.m_FaceVertices.Count()) return "there are corners without a face";
    if (mesh.m_FaceVertices.m_Streams.GetValueCount() != corners) return "the data doesn't match the corners";
    return {};
}
