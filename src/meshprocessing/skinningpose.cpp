/*
 * Deforms a mesh by its bones. First the matrices of each vertex's bones are blended into one,
 * then PoseTable applies that blend to the streams and morphs of the vertices and of the face
 * corners, where a corner uses the blend of its vertex. The rule tables say which streams take
 * part and how; other types stay as they are.
 */
#include "meshprocessing/skinning.h"

namespace {

// A position is also moved by the translation. A direction is turned and brought back to unit
// length, and a local vector is turned but keeps the length that the matrix gives it.
enum class Kind { Position, Direction, LocalVector };
struct Rule_t {
    MeshStreamType type;
    Kind kind;
};
constexpr Rule_t kStreamRules[] = {
    {MeshStreamType::Position3D, Kind::Position},
    {MeshStreamType::Normal3D, Kind::Direction},
    {MeshStreamType::BentNormal, Kind::Direction},
    {MeshStreamType::Tangent3D, Kind::Direction},
    {MeshStreamType::TangentAndFlip, Kind::Direction},
    {MeshStreamType::LocalVector, Kind::LocalVector},
};
// Morphs hold differences.
constexpr Rule_t kMorphRules[] = {
    {MeshStreamType::Position3D, Kind::LocalVector},
    {MeshStreamType::Normal3D, Kind::LocalVector},
    {MeshStreamType::BentNormal, Kind::LocalVector},
};

// The sum of the bones' matrices, each times its weight: what it does to a value is what the bones do to it together.
struct Blend_t {
    matrix3x4_t matrix;
    bool isSkinned = false;
};

// Two bones at 0.5 that move by (2, 0, 0) and (4, 0, 0) together move by (3, 0, 0). The weights
// should add up to 1: with unmoved bones and a sum of 0.5, a position would end halfway to the
// origin. Weights of skipped bones aren't shared out among the rest.
Blend_t BlendBones(std::span<const std::span<BoneWeight_t>> slots, int vertex, std::span<const matrix3x4_t> bones) {
    Blend_t blend{{{}}, false};
    for (std::span<BoneWeight_t> slot : slots) {
        const auto [bone, weight] = slot[vertex];
        if (!(weight > 0) || bone < 0 || bone >= int(bones.size())) continue;
        blend.isSkinned = true;
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 4; ++column) blend.matrix[row][column] += weight * bones[bone][row][column];
    }
    return blend;
}

Vector Pose(const Blend_t& blend, Kind kind, const Vector& value) {
    // The blend is all zeros here and would put a position at the origin.
    if (!blend.isSkinned) return value;
    if (kind == Kind::Position) return blend.matrix.TransformVector(value);
    const Vector turned = blend.matrix.RotateVector(value);
    return kind == Kind::Direction ? VectorNormalized(turned) : turned;
}

// `vertexOf` gives the vertex that a value belongs to, -1 for none.
template <class VertexOf>
void PoseStreams(CMeshStreamSet& streams, std::span<const Rule_t> rules, std::span<const Blend_t> blends,
                 VertexOf vertexOf) {
    for (const auto& [type, kind] : rules)
        for (CMeshDataStream* stream : streams.GetStreamsOfType(type))
            for (int i = 0; i < stream->GetValueCount(); ++i) {
                const int vertex = vertexOf(i);
                if (vertex < 0) continue;
                // No values as Vector means that the stream holds four components. The fourth
                // isn't part of the direction and is carried over.
                if (const auto values = stream->GetValues<Vector>(); !values.empty()) {
                    values[i] = Pose(blends[vertex], kind, values[i]);
                } else {
                    Vector4D& value = stream->GetValues<Vector4D>()[i];
                    const Vector posed = Pose(blends[vertex], kind, value.XYZ());
                    value = {posed.x, posed.y, posed.z, value.w};
                }
            }
}

template <class Record, class VertexOf>
void PoseTable(CMeshDataTable<Record>& table, std::span<const Blend_t> blends, VertexOf vertexOf) {
    PoseStreams(table.m_Streams, kStreamRules, blends, vertexOf);
    for (int i = 0; i < table.m_Morphs.GetCount(); ++i) {
        CMeshMorph& morph = table.m_Morphs[i];
        PoseStreams(morph.m_Values, kMorphRules, blends, [&](int entry) {
            // A morph's entries have their own order, so the element is looked up by its id. The
            // check for a missing one must precede vertexOf, which for corners uses the number as
            // an index.
            const int element = table.GetElementDataIndex({morph.GetElementIds()[entry]});
            return element < 0 ? -1 : vertexOf(element);
        });
    }
}

} // namespace

void PoseSkinnedMeshData(CPolygonMeshData& mesh, std::span<const matrix3x4_t> boneMatrices) {
    const auto slots = GetBoneWeights(mesh);
    if (slots.IsEmpty()) return;
    // Indexed by record index, like the slots, and finished before the first value is posed. The
    // corners are posed after the vertices and use the same blends.
    CUtlVector<Blend_t> blends;
    for (int vertex = 0; vertex < mesh.m_Vertices.Count(); ++vertex)
        blends.push_back(BlendBones(slots, vertex, boneMatrices));
    PoseTable(mesh.m_Vertices, blends, [](int vertex) { return vertex; });
    PoseTable(mesh.m_FaceVertices, blends, [&](int corner) {
        return mesh.m_Vertices.GetElementDataIndex(mesh.m_FaceVertices.Records()[corner].vertex);
    });
}
