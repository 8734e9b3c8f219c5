/*
 * Fills, searches, measures and simplifies the flat arrays of a mesh, and finds its connected
 * parts. The float count of a vertex is the stride for access to the vertices, so AllocateMesh
 * sets it along with the array, and the functions that fill a mesh call it first.
 */
#include "meshutils/mesh.h"

#include "meshprocessing/quadricsimplifier.h"
#include "morv0/text.h"

#include <cfloat>
#include <numeric>

void CMesh::AllocateMesh(int vertexCount, int indexCount, int floatsPerVertex,
                         std::span<const MeshVertexAttribute_t> attributes) {
    m_nFloatsPerVertex = floatsPerVertex;
    m_Vertices.assign(size_t(vertexCount) * floatsPerVertex, 0.0f);
    m_Indices.assign(indexCount, 0);
    // The attributes may be this mesh's own.
    m_Attributes = CUtlVector<MeshVertexAttribute_t>(attributes.begin(), attributes.end());
    if (m_Attributes.empty()) m_Attributes.AddToTail();
}

void CMesh::SetVertexData(int vertexCount, const float* vertices, int sourceStride, std::span<const int> indices,
                          int floatsPerVertex, std::span<const MeshVertexAttribute_t> attributes) {
    if (sourceStride < floatsPerVertex) return;
    // This clears the old arrays, so neither the vertices nor the indices passed in may be this
    // mesh's own. With a stride of 8 and 3 floats per vertex, vertex 2 comes from floats 16 to 18.
    AllocateMesh(vertexCount, 0, floatsPerVertex, attributes);
    for (int i = 0; i < vertexCount; ++i)
        std::copy_n(vertices + size_t(i) * sourceStride, floatsPerVertex, Vertex(i).begin());
    m_Indices.assign(indices.begin(), indices.end());
}

int CMesh::FindAttributeOffset(std::string_view text, int floatCount) const {
    for (const MeshVertexAttribute_t& attribute : m_Attributes)
        if ((floatCount == 0 || attribute.m_nFloatCount == floatCount) &&
            K_stristr_fast(attribute.m_Name, text) != std::string::npos)
            return attribute.m_nOffset;
    return -1;
}

std::pair<float, float> CMesh::GetProjectedExtent(const Vector& direction) const {
    std::pair extent(FLT_MAX, -FLT_MAX);
    for (int i = 0; i < VertexCount(); ++i) {
        // The direction isn't normalized: with (0, 0, 2), heights from 1 to 3 give 2 and 6.
        float distance = DotProduct(Position(i), direction);
        extent = {std::min(extent.first, distance), std::max(extent.second, distance)};
    }
    return extent;
}

TriangleIslands ComputeTriangleIslands(int vertexCount, std::span<const int> indices) {
    // Each vertex leads to another one of its island, and the last of them to itself.
    std::vector<int> parents(vertexCount);
    std::iota(parents.begin(), parents.end(), 0);
    auto FindLast = [&](int vertex) {
        while (parents[vertex] != vertex) vertex = parents[vertex] = parents[parents[vertex]];
        return vertex;
    };
    // Triangles 0 1 2 and 2 3 4 share vertex 2, so 3 and 4 are led to the end that 2 already has,
    // vertex 0. Indices must lie below vertexCount; an incomplete last triangle is ignored.
    for (size_t i = 0; i + 3 <= indices.size(); i += 3)
        for (size_t corner : {i + 1, i + 2}) parents[FindLast(indices[corner])] = FindLast(indices[i]);

    TriangleIslands islands;
    islands.islandOfVertex.assign(vertexCount, -1);
    for (int vertex = 0; vertex < vertexCount; ++vertex) {
        // The last vertex of an island holds its number, even before the loop gets there. After
        // triangle 3 1 0, vertex 0 writes island 0 at vertex 3, and 1 and 3 read it from there.
        int& island = islands.islandOfVertex[FindLast(vertex)];
        if (island < 0) island = islands.count++;
        islands.islandOfVertex[vertex] = island;
    }
    return islands;
}

CMesh SimplifyMesh(const CMesh& mesh, float maxError) {
    // Written with a negation so that a NaN also returns the copy.
    if (mesh.VertexCount() < 4 || mesh.m_Indices.Count() < 6 || !(maxError > 0)) return mesh;
    std::vector<Vector> positions(mesh.VertexCount());
    for (int i = 0; i < mesh.VertexCount(); ++i) positions[i] = mesh.Position(i);
    QuadricMesh_t simplified = SimplifyTriangles(positions, mesh.m_Indices, maxError);

    CMesh result;
    // New vertices don't correspond to the old ones, so no other attributes can be carried over.
    result.AllocateMesh(int(simplified.positions.size()), 0, 3);
    for (int i = 0; i < result.VertexCount(); ++i) result.SetPosition(i, simplified.positions[i]);
    result.m_Indices.assign(simplified.indices.begin(), simplified.indices.end());
    result.m_MaterialName = mesh.m_MaterialName;
    result.m_KeyValues = mesh.m_KeyValues;
    result.m_nUserByte = mesh.m_nUserByte;
    result.m_UserValues[0] = mesh.m_UserValues[0];
    return result;
}
