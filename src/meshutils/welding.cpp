#include "meshutils/mesh.h"

#include "morv0/kdtree.h"
#include "morv0/text.h"

#include <bit>
#include <cmath>
#include <string_view>
#include <unordered_map>

namespace {

// How far each float of a vertex may be off; 0 compares the bits.
std::vector<float> GetTolerances(const CMesh& mesh, float tolerance) {
    std::vector<float> tolerances(mesh.m_nFloatsPerVertex, tolerance);
    auto Set = [&](const MeshVertexAttribute_t& attribute, int first, int count, float value) {
        int begin = std::clamp(attribute.m_nOffset + first, 0, mesh.m_nFloatsPerVertex);
        int end = std::clamp(attribute.m_nOffset + first + count, begin, mesh.m_nFloatsPerVertex);
        std::fill(tolerances.begin() + begin, tolerances.begin() + end, value);
    };
    // Attributes may share floats, and then the last rule counts.
    for (const MeshVertexAttribute_t& a : mesh.m_Attributes)
        if (StartsWithNoCase(a.m_Name, "texcoord")) Set(a, 0, a.m_nFloatCount, 1 / 2048.0f);
    for (const MeshVertexAttribute_t& a : mesh.m_Attributes)
        if (StartsWithNoCase(a.m_Name, "lightmap")) Set(a, 0, a.m_nFloatCount, 0);
    for (const MeshVertexAttribute_t& a : mesh.m_Attributes) {
        if (!StartsWithNoCase(a.m_Name, "tangent")) continue;
        Set(a, 0, 3, 0.001f);
        if (a.m_nFloatCount == 4) Set(a, 3, 1, 0); // the side that the texture is seen from
    }
    for (const MeshVertexAttribute_t& a : mesh.m_Attributes)
        if (a.m_bIgnoreInWeld) Set(a, 0, a.m_nFloatCount, 1e9f);
    for (const MeshVertexAttribute_t& a : mesh.m_Attributes)
        if (a.m_nValueType == MESH_VALUE_EXACT) Set(a, 0, a.m_nFloatCount, 0);
    return tolerances;
}

class VertexWelder {
public:
    VertexWelder(const CMesh& mesh, float tolerance) : m_Mesh(mesh), m_Tolerances(GetTolerances(mesh, tolerance)) {}

    // For each vertex the one that takes its place.
    std::vector<int> FindKeptVertices() {
        m_Kept.assign(m_Mesh.VertexCount(), -1);
        std::vector<int> distinct = MergeCopies();
        // Many vertices at the origin are those that nobody has placed. They would all be compared with one another, so
        // they are told apart by their next three floats first.
        std::vector<int> unplaced;
        for (int vertex : distinct)
            if (m_Mesh.Position(vertex) == Vector()) unplaced.push_back(vertex);
        if (unplaced.size() > 100 && m_Mesh.m_nFloatsPerVertex >= 6) MergeClose(unplaced, 3);
        MergeClose(distinct, 0);
        for (int& kept : m_Kept) kept = m_Kept[kept];
        return std::move(m_Kept);
    }

private:
    // Vertices that are the same to the last bit, as most are, need no search for neighbours.
    std::vector<int> MergeCopies() {
        std::vector<int> distinct;
        std::unordered_map<std::string_view, int> firsts(m_Kept.size());
        for (int i = 0; i < int(m_Kept.size()); ++i) {
            std::span<const std::byte> bytes = std::as_bytes(m_Mesh.Vertex(i));
            auto [first, isNew] = firsts.try_emplace({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, i);
            if (isNew)
                distinct.push_back(i);
            else
                m_Kept[i] = first->second;
        }
        return distinct;
    }

    // Merges each vertex that has no place yet into the first kept one that is close enough. The search looks at three
    // floats from `key` on.
    void MergeClose(std::span<const int> vertices, int key) {
        CVertexKDTree tree;
        tree.BuildMidpointFromVertexSubSet(m_Mesh.m_Vertices.data() + key, m_Mesh.m_nFloatsPerVertex, vertices);
        for (int vertex : vertices) {
            if (m_Kept[vertex] >= 0) continue;
            m_Kept[vertex] = vertex;
            float mins[3], maxs[3];
            for (int axis = 0; axis < 3; ++axis) {
                float value = m_Mesh.Vertex(vertex)[key + axis], tolerance = m_Tolerances[key + axis];
                mins[axis] = value - tolerance, maxs[axis] = value + tolerance;
            }
            for (int other : tree.FindVertsInBox(mins, maxs)) {
                if (other >= vertex) break;
                if (m_Kept[other] != other || !AreClose(vertex, other)) continue;
                m_Kept[vertex] = other;
                break;
            }
        }
    }

    bool AreClose(int a, int b) const {
        std::span<const float> floatsA = m_Mesh.Vertex(a), floatsB = m_Mesh.Vertex(b);
        for (size_t i = 0; i < floatsA.size(); ++i) {
            bool isClose = m_Tolerances[i] > 0
                               ? std::abs(floatsA[i] - floatsB[i]) <= m_Tolerances[i]
                               : std::bit_cast<uint32_t>(floatsA[i]) == std::bit_cast<uint32_t>(floatsB[i]);
            if (!isClose) return false;
        }
        return true;
    }

    const CMesh& m_Mesh;
    std::vector<float> m_Tolerances;
    std::vector<int> m_Kept;
};

} // namespace

void CMesh::WeldVertices(float tolerance) {
    if (m_nFloatsPerVertex < 3) return; // no positions
    std::vector<int> kept = VertexWelder(*this, tolerance).FindKeptVertices();

    CUtlVector<float> vertices;
    CUtlVector<int> indices;
    std::vector<int> newIndices(kept.size(), -1);
    for (size_t i = 0; i + 3 <= m_Indices.size(); i += 3) {
        int corners[] = {kept[m_Indices[i]], kept[m_Indices[i + 1]], kept[m_Indices[i + 2]]};
        if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
        for (int corner : corners) {
            if (newIndices[corner] < 0) {
                newIndices[corner] = vertices.Count() / m_nFloatsPerVertex;
                std::span<const float> vertex = Vertex(corner);
                vertices.insert(vertices.end(), vertex.begin(), vertex.end());
            }
            indices.push_back(newIndices[corner]);
        }
    }
    m_Vertices = std::move(vertices);
    m_Indices = std::move(indices);
}
