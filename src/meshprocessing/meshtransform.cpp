/*
 * Runs a matrix over the typed data streams of a polygon mesh and of its morphs. A rule pairs a
 * stream type with the way its values turn, and Matrices_t keeps the two matrices this takes, so
 * one more stream type needs one more rule. Scaling goes the same way once its matrix is built,
 * while the bounds are just read from the vertex positions.
 */
#include "meshprocessing/meshtransform.h"

#include "mathlib/kmatrix.h"

namespace {

enum class Kind {
    Point,     // moves too
    Direction, // lies in the surface
    Normal,    // stands on the surface, which scaling turns another way
};
struct Rule_t {
    MeshStreamType type;
    Kind kind;
    bool normalize;
};
// Streams of a type without a rule stay untouched. LocalVector takes the normals' matrix but isn't
// brought back to length one, so a stretch changes its length.
constexpr Rule_t kStreamRules[] = {
    {MeshStreamType::Position3D, Kind::Point, false},
    {MeshStreamType::Normal3D, Kind::Normal, true},
    {MeshStreamType::BentNormal, Kind::Normal, true},
    {MeshStreamType::Tangent3D, Kind::Direction, true},
    {MeshStreamType::TangentAndFlip, Kind::Direction, true},
    {MeshStreamType::LocalVector, Kind::Normal, false},
};
// Morphs hold differences.
constexpr Rule_t kMorphRules[] = {
    {MeshStreamType::Position3D, Kind::Direction, false},
    {MeshStreamType::Normal3D, Kind::Normal, false},
    {MeshStreamType::BentNormal, Kind::Normal, false},
};

// Scaling by (2, 1, 1) makes `normals` scale by (0.5, 1, 1): the normal (0.71, 0.71, 0) becomes
// (0.45, 0.89, 0) once normalized and still stands on the tangent (1, -1, 0), which becomes (2,
// -1, 0).
struct Matrices_t {
    matrix3x4_t points, normals;

    explicit Matrices_t(const matrix3x4_t& matrix) : points(matrix) {
        // Without an inverse, normals stay as they are.
        if (!MatrixInverseTranspose(matrix, normals)) normals = g_MatrixIdentity;
    }

    Vector Apply(const Rule_t& rule, const Vector& v) const {
        // RotateVector leaves out the translation, which would bend directions and add itself to
        // differences.
        const Vector result = rule.kind == Kind::Point       ? points.TransformVector(v)
                              : rule.kind == Kind::Direction ? points.RotateVector(v)
                                                             : normals.RotateVector(v);
        return rule.normalize ? VectorNormalized(result) : result;
    }
};

// The first three floats of each value.
void TransformStreams(CMeshStreamSet& streams, std::span<const Rule_t> rules, const Matrices_t& matrices) {
    for (const Rule_t& rule : rules)
        for (CMeshDataStream* stream : streams.GetStreamsOfType(rule.type)) {
            for (Vector& value : stream->GetValues<Vector>()) value = matrices.Apply(rule, value);
            for (Vector4D& value : stream->GetValues<Vector4D>()) {
                const Vector v = matrices.Apply(rule, value.XYZ());
                value = {v.x, v.y, v.z, value.w};
            }
        }
}

} // namespace

void TransformPolygonMeshData(CPolygonMeshData& mesh, const matrix3x4_t& matrix) {
    const Matrices_t matrices(matrix);
    auto transform = [&](auto& table) {
        TransformStreams(table.m_Streams, kStreamRules, matrices);
        for (int i = 0; i < table.m_Morphs.GetCount(); ++i)
            TransformStreams(table.m_Morphs[i].m_Values, kMorphRules, matrices);
    };
    transform(mesh.m_Vertices);
    transform(mesh.m_FaceVertices);
    transform(mesh.m_Faces);
}

// Leaves the positions themselves to the caller. A vertex listed twice is transformed twice.
void TransformMorphsOfVertices(CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices,
                               const matrix3x4_t& matrix) {
    const Matrices_t matrices(matrix);
    for (int i = 0; i < mesh.m_Vertices.m_Morphs.GetCount(); ++i) {
        CMeshMorph& morph = mesh.m_Vertices.m_Morphs[i];
        for (const Rule_t& rule : kMorphRules)
            for (CMeshDataStream* stream : morph.m_Values.GetStreamsOfType(rule.type)) {
                const std::span<Vector> values = stream->GetValues<Vector>();
                // A negative index means that the morph has no entry for this vertex, which is
                // then passed over.
                for (const VertexHandle_t vertex : vertices)
                    if (const int entry = morph.FindEntry(vertex.id); entry >= 0 && !values.empty())
                        values[entry] = matrices.Apply(rule, values[entry]);
            }
    }
}

void ScalePolygonMeshData(CPolygonMeshData& mesh, const Vector& scale) {
    matrix3x4_t matrix;
    SetScaleMatrix(scale.x, scale.y, scale.z, matrix);
    // An odd number of negative factors mirrors: (-1, 1, 1) flips the faces, while (-1, -1, 1) is
    // a half turn and leaves them.
    if ((scale.x < 0) ^ (scale.y < 0) ^ (scale.z < 0)) mesh.FlipAllFaces();
    TransformPolygonMeshData(mesh, matrix);
}

MeshBounds_t ComputePositionBounds(const CPolygonMeshData& mesh) {
    const CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    // The box starts out inverted, so the first point sets both ends. Without positions it stays
    // that way.
    MeshBounds_t bounds;
    for (const Vector& p :
         streams.GetStream(streams.FindStreamByType(MeshStreamType::Position3D)).GetValues<Vector>()) {
        bounds.mins = VectorMin(bounds.mins, p);
        bounds.maxs = VectorMax(bounds.maxs, p);
    }
    return bounds;
}
