#pragma once
// The plain triangle mesh that tools exchange: hulls, physics shapes, terrain, cables and render data.
//
//   CMesh mesh;
//   mesh.AllocateMesh(positions.Count(), indices.Count(), 3);
//   for (int i = 0; i < positions.Count(); ++i) mesh.SetPosition(i, positions[i]);
//   mesh.m_Indices = indices;
//   mesh.WeldVertices(0.001f);
//   CMesh coarse = SimplifyMesh(mesh, maxError);
//
// A vertex is a fixed number of floats, of which the first three are its position; the attributes say what the others
// are. Copies are independent.

#include "mathlib/vector.h"
#include "morv0/keyvalues.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

#include <cstdint>
#include <span>
#include <utility>

// How the floats of an attribute are meant. Other codes may occur; nothing here reads them.
enum MeshValueType_t : int {
    MESH_VALUE_EXACT = 34, // welding compares the bits
    MESH_VALUE_FLOAT2 = 41,
    MESH_VALUE_FLOAT3 = 42,
    MESH_VALUE_FLOAT4 = 43,
};

struct MeshVertexAttribute_t {
    CUtlString m_Name = "position"; // "normal", "tangent", "texcoord", "color", "VertexPaintBlendParams" ...
    CUtlString m_SecondName = "";   // the owner's
    int m_nSemanticIndex = 0;       // which of several with one name; a digit behind the name says the same
    int m_nOffset = 0;              // of the first float in a vertex
    int m_nFloatCount = 3;
    bool m_bIgnoreInWeld = false; // vertices that differ only here are merged
    bool m_bKeepFloats = false;   // vertex buffers hold it as floats, never packed
    int m_nValueType = MESH_VALUE_FLOAT3;
};

class CMesh {
public:
    CUtlVector<float> m_Vertices; // m_nFloatsPerVertex for each
    CUtlVector<int> m_Indices;    // three for each triangle
    CUtlVector<MeshVertexAttribute_t> m_Attributes;
    int m_nFloatsPerVertex = 0;

    CBufferString m_MaterialName;
    KeyValues m_KeyValues{"meshUtilsKeyValues"}; // the owner's notes
    float m_flScale = 1;

    // The owner's values: nothing here reads them.
    CUtlVector<int> m_UserList;
    uint8_t m_nUserFlags = 0;
    uint8_t m_nUserByte = 0xff;
    uint64_t m_UserValues[5] = {};

    int VertexCount() const { return m_nFloatsPerVertex > 0 ? m_Vertices.Count() / m_nFloatsPerVertex : 0; }
    int TriangleCount() const { return m_Indices.Count() / 3; }
    std::span<float> Vertex(int i) { return {&m_Vertices[size_t(i) * m_nFloatsPerVertex], size_t(m_nFloatsPerVertex)}; }
    std::span<const float> Vertex(int i) const {
        return {&m_Vertices[size_t(i) * m_nFloatsPerVertex], size_t(m_nFloatsPerVertex)};
    }
    Vector Position(int i) const {
        const float* vertex = &m_Vertices[size_t(i) * m_nFloatsPerVertex];
        return {vertex[0], vertex[1], vertex[2]};
    }
    void SetPosition(int i, const Vector& position) {
        float* vertex = &m_Vertices[size_t(i) * m_nFloatsPerVertex];
        vertex[0] = position.x, vertex[1] = position.y, vertex[2] = position.z;
    }

    // Makes new vertices and indices, all zero. Without attributes the mesh gets one, the position.
    void AllocateMesh(int vertexCount, int indexCount, int floatsPerVertex,
                      std::span<const MeshVertexAttribute_t> attributes = {});
    // Takes the first floats of each vertex from an array where vertices lie `sourceStride` floats apart. Does nothing
    // when those have fewer than `floatsPerVertex`.
    void SetVertexData(int vertexCount, const float* vertices, int sourceStride, std::span<const int> indices,
                       int floatsPerVertex, std::span<const MeshVertexAttribute_t> attributes = {});

    // The offset of the first attribute whose name contains the text, in any letter case, and that has `floatCount`
    // floats (0: any number); -1 when there is none.
    int FindAttributeOffset(std::string_view text, int floatCount = 0) const;

    // The least and the greatest position·direction; FLT_MAX and -FLT_MAX without vertices.
    std::pair<float, float> GetProjectedExtent(const Vector& direction) const;

    // Merges vertices whose floats all differ by at most `tolerance`, then drops triangles without three different
    // corners and vertices without a triangle. Texture coordinates must agree to 1/2048 and tangents to 1/1000 whatever
    // the tolerance, lightmap coordinates exactly. The first of the merged vertices keeps its values.
    void WeldVertices(float tolerance);
};

// Joins vertices until only changes worse than `maxError` are left, which is the square of a distance: see
// meshprocessing/quadricsimplifier.h. The result has positions only. Meshes that are too small for it are copied, and
// so is any mesh when `maxError` isn't above 0.
CMesh SimplifyMesh(const CMesh& mesh, float maxError);

// Which vertices hang together through triangles: islands are numbered from 0 in the order of their first vertices. A
// vertex without a triangle is an island.
struct TriangleIslands {
    CUtlVector<int> islandOfVertex;
    int count = 0;
};
TriangleIslands ComputeTriangleIslands(int vertexCount, std::span<const int> indices);

// out[i] = a[i] + (b[i] - a[i]) * t. The arrays may be the same.
inline void LerpFloatArray(float* out, const float* a, const float* b, float t, int count) {
    for (int i = 0; i < count; ++i) out[i] = a[i] + (b[i] - a[i]) * t;
}
