/*
 * Reduces the values at a vertex's corners to one per vertex. ForEachVertexMean walks the linked
 * corners of a vertex, copies their stream values into Value_t buffers, lets Mean combine them by
 * data type and hands the result to a callback. One caller writes it back to the corners, the
 * other into a new vertex stream. Two smaller helpers find or create a stream and read positions
 * for a list of vertices.
 */
#include "meshprocessing/vertexstreams.h"

#include "mathlib/transform.h"

#include <cstring>

int FindOrAddStream(CMeshStreamSet& streams, TextView name, MeshStreamType type) {
    // The lookup goes by type alone, so a stream found here may bear another name.
    const int found = streams.FindStreamByType(type);
    return found >= 0 ? found : streams.AddStream(name, type);
}

namespace {

// Room for one stream value as raw 32-bit words. A transform fills all eight: four averaged as
// plain numbers, then a rotation in words 4 to 7. They start at zero because MeanOfWords sums
// straight into them.
struct alignas(16) Value_t {
    float words[8] = {};
};

Quaternion MeanRotation(std::span<const Value_t> values, int firstWord) {
    CUtlVector<Quaternion> rotations;
    for (const Value_t& value : values) {
        const float* q = value.words + firstWord;
        rotations.push_back({q[0], q[1], q[2], q[3]});
    }
    return QuaternionLogAverage(rotations);
}

Value_t MeanOfWords(std::span<const Value_t> values, int wordCount) {
    Value_t mean;
    // The division sits inside the loop, so an empty list never divides by zero and leaves zeros.
    for (const Value_t& value : values)
        for (int i = 0; i < wordCount; ++i) mean.words[i] += value.words[i] * (1.0f / float(values.size()));
    return mean;
}

// Without values: 0, no rotation or no transform, and for normals +X.
Value_t Mean(const CMeshDataStream& stream, std::span<const Value_t> values) {
    auto store = [](Value_t& mean, int firstWord, const auto& part) {
        std::memcpy(mean.words + firstWord, &part, sizeof(part));
    };
    switch (stream.GetBaseDataType()) {
    case MeshValueType::Int: return values.empty() ? Value_t{} : values[0];
    case MeshValueType::IntFloat:
        if (values.empty()) return {};
        if (stream.GetType() != MeshStreamType::BoneIndexAndWeight) return values[0];
        // Word 1 is the weight. Averaging bone indices would name an unrelated bone. On a tie the
        // earlier corner wins: weights 0.2, 0.7, 0.7 pick the second.
        return *std::ranges::max_element(values, {}, [](const Value_t& value) { return value.words[1]; });
    case MeshValueType::Vector: {
        Value_t mean = MeanOfWords(values, 3);
        if (stream.GetType() != MeshStreamType::Normal3D) return mean;
        Vector normal{mean.words[0], mean.words[1], mean.words[2]};
        // Opposite normals cancel out: +Z and -Z add up to length 0, which leaves no direction to
        // normalize.
        if (VectorNormalize(normal) == 0) normal = {1, 0, 0};
        store(mean, 0, normal);
        return mean;
    }
    case MeshValueType::Quaternion: {
        Value_t mean;
        store(mean, 0, MeanRotation(values, 0));
        return mean;
    }
    case MeshValueType::Transform: {
        Value_t mean = MeanOfWords(values, 4);
        if (values.empty()) store(mean, 0, CTransform());
        store(mean, 4, MeanRotation(values, 4));
        return mean;
    }
    default: return MeanOfWords(values, stream.GetWordCount());
    }
}

// Calls function(vertex's record index, its corners' record indices, their mean) for each vertex.
template <class Function>
void ForEachVertexMean(const CPolygonMeshData& mesh, const CMeshDataStream& stream, Function function) {
    CUtlVector<int> corners;
    CUtlVector<Value_t> values;
    const size_t size = size_t(stream.GetWordCount()) * 4;
    for (int vertex = 0; vertex < mesh.m_Vertices.Count(); ++vertex) {
        corners.RemoveAll();
        values.RemoveAll();
        HalfEdgeHandle_t corner = mesh.m_Vertices.Records()[vertex].firstFaceVertex;
        for (; corner; corner = mesh.m_FaceVertices[corner].nextAtVertex) {
            const int index = mesh.m_FaceVertices.GetElementDataIndex(corner);
            corners.push_back(index);
            std::memcpy(&values.emplace_back(), stream.GetValue(index), size);
        }
        // The mean is finished before the callback runs, so the callback may overwrite the same
        // corners. A vertex without corners gets a call too, with an empty list.
        function(vertex, std::span<const int>(corners), Mean(stream, values));
    }
}

} // namespace

void AverageFaceVertexStreamAtVertices(CPolygonMeshData& mesh, int faceVertexStream) {
    CMeshDataStream& stream = mesh.m_FaceVertices.m_Streams.GetStream(faceVertexStream);
    if (stream.GetType() == MeshStreamType::Invalid) return;
    ForEachVertexMean(mesh, stream, [&](int, std::span<const int> corners, const Value_t& mean) {
        for (int corner : corners) stream.SetValue(corner, &mean);
    });
}

bool ConvertFaceVertexStreamsToVertexStreams(CPolygonMeshData& mesh) {
    bool areAllConverted = true;
    CMeshStreamSet &from = mesh.m_FaceVertices.m_Streams, &to = mesh.m_Vertices.m_Streams;
    // Goes from last to first, so removing stream i leaves the indices still to come unchanged.
    for (int i = from.GetStreamCount() - 1; i >= 0; --i) {
        const int added = to.AddStream(from.GetStreamName(i), from.GetStreamType(i));
        if (added >= 0)
            ForEachVertexMean(mesh, from.GetStream(i), [&](int vertex, std::span<const int>, const Value_t& mean) {
                to.GetStream(added).SetValue(vertex, &mean);
            });
        areAllConverted &= added >= 0;
        // Has to follow the averaging, which reads this stream. It runs even when no vertex stream
        // could be added.
        from.RemoveStream(i);
    }
    return areAllConverted;
}

// The result runs parallel to `vertices`; WeldVertices relies on that to turn an index back into a
// handle.
CUtlVector<Vector> ReadVertexPositions(const CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices) {
    const auto& table = mesh.m_Vertices;
    CUtlVector<Vector> positions;
    if (const int inSpace = table.m_Streams.FindStreamByType(MeshStreamType::Position3D); inSpace >= 0) {
        for (VertexHandle_t vertex : vertices) positions.push_back(table.GetValue<Vector>(inSpace, vertex));
    } else if (const int inPlane = table.m_Streams.FindStreamByType(MeshStreamType::Position2D); inPlane >= 0) {
        for (VertexHandle_t vertex : vertices) {
            const Vector2D position = table.GetValue<Vector2D>(inPlane, vertex);
            positions.push_back({position.x, position.y, 0});
        }
    }
    return positions;
}
