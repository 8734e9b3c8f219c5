/*
 * Writes and blends the values that a mesh stores for its vertices and face corners, and keeps
 * separate streams for an instance. The mesh functions turn handles into data indexes and leave
 * the arithmetic to the stream tables. Whole-stream writes check the size of the input, acquire
 * the stream, copy, and return what the release reports. The instance streams are plain arrays of
 * 32-bit words, and a change to them draws a new number from one counter shared by all instances.
 */
#include "polygonmesh/streamdata.h"

#include <atomic>
#include <cstring>

// --- Blending ---

void InterpolateVertexData(CPolygonMesh& mesh, VertexHandle_t to, VertexHandle_t a, VertexHandle_t b, float t) {
    mesh.m_VertexData.InterpolateElement(
        mesh.GetVertexDataIndex(to), mesh.GetVertexDataIndex(a), mesh.GetVertexDataIndex(b), t);
}

void InterpolateFaceVertexData(CPolygonMesh& mesh, HalfEdgeHandle_t to, HalfEdgeHandle_t a, HalfEdgeHandle_t b,
                               float t) {
    mesh.m_FaceVertexData.InterpolateElement(
        mesh.GetFaceVertexDataIndex(to), mesh.GetFaceVertexDataIndex(a), mesh.GetFaceVertexDataIndex(b), t);
}

void InterpolateVertexDataToRecord(CPolygonMeshRecordBuffer& record, const CPolygonMesh& mesh, VertexHandle_t a,
                                   VertexHandle_t b, float t) {
    mesh.m_VertexData.InterpolateToRecord(record, mesh.GetVertexDataIndex(a), mesh.GetVertexDataIndex(b), t);
}

void InterpolateFaceVertexDataToRecord(CPolygonMeshRecordBuffer& record, const CPolygonMesh& mesh, HalfEdgeHandle_t a,
                                       HalfEdgeHandle_t b, float t) {
    mesh.m_FaceVertexData.InterpolateToRecord(
        record, mesh.GetFaceVertexDataIndex(a), mesh.GetFaceVertexDataIndex(b), t);
}

bool ComputeAverageVertexData(CPolygonMeshRecordBuffer& record, const CPolygonMesh& mesh,
                              std::span<const VertexHandle_t> vertices) {
    CUtlVector<int> indices;
    for (VertexHandle_t vertex : vertices) indices.push_back(mesh.GetVertexDataIndex(vertex));
    // An empty list has no average: the result is false and the record is left alone.
    return !indices.IsEmpty() && mesh.m_VertexData.AverageElementData(record, indices);
}

// --- Whole streams ---

bool SetFaceVertexStreamData(CPolygonMesh& mesh, PolygonMeshStreamId_t id, int valueCount, const void* values) {
    CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    if (mesh.HasSubdivisionLevels()) {
        // With subdivision a corner can take more than one value, so the corners are listed in
        // data order and the overload below works out how many each takes.
        CUtlVector<HalfEdgeHandle_t> corners;
        for (int i = 0; i < data.GetElementCount(); ++i) corners.push_back(data.GetOwner<HalfEdgeHandle_t>(i));
        return SetFaceVertexStreamData(mesh, corners, id, valueCount, values);
    }
    CPolygonMeshChangeGuard change(mesh, "SetFaceVertexStreamData");
    if (valueCount < data.GetElementCount()) return false;
    CPolygonMeshValueStore* stream = data.AcquireStream(id);
    if (!stream) return false;
    stream->SetFirstValues(stream->GetValueCount(), values);
    return data.ReleaseStream(id);
}

bool SetFaceVertexStreamData(CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> corners, PolygonMeshStreamId_t id,
                             int valueCount, const void* values) {
    CPolygonMeshChangeGuard change(mesh, "SetFaceVertexStreamData");
    CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    const auto countValues = [&](HalfEdgeHandle_t corner) {
        return std::max(SubdivisionPointCount(data.GetSubdivisionLevel(mesh.GetFaceVertexDataIndex(corner))), 1);
    };
    // The size is checked before the stream is acquired, so no value is written from input that is
    // too short. The sum is 64 bits wide because many subdivided corners could overflow an int.
    int64_t needed = 0;
    for (HalfEdgeHandle_t corner : corners) needed += countValues(corner);
    if (valueCount < needed) return false;
    CPolygonMeshValueStore* stream = data.AcquireStream(id);
    if (!stream) return false;
    const PolygonMeshStreamDesc_t& desc = data.GetLayout()[id];
    const PolygonMeshStreamId_t patches = desc.subdivisionStream; // of a damaged file, it may have other values
    const bool hasPatches = desc.linkKind == 0 && patches.kind == id.kind && data.AcquireSubdivisionStream(patches);

    const auto* value = static_cast<const std::byte*>(values);
    const int valueSize = stream->GetWordCount() * 4;
    for (HalfEdgeHandle_t corner : corners) {
        const int index = mesh.GetFaceVertexDataIndex(corner);
        // The first value of a subdivided corner can serve twice: as the corner's own and as the
        // start of its patch.
        if (data.IsElement(index)) stream->SetValue(index, value);
        if (hasPatches && data.GetSubdivisionLevel(index) > 0) data.SetPatch(patches, index, value);
        // The pointer moves on by the full count even where nothing was stored, or later corners
        // would read the wrong values. If three corners take 1, 25 and 1 values, 27 are needed and
        // the third reads the one at offset 26.
        value += countValues(corner) * valueSize;
    }
    if (hasPatches) data.ReleaseSubdivisionStream(patches);
    return data.ReleaseStream(id);
}

bool SetVertexStreamDataFromPerFacePerVertexData(CPolygonMesh& mesh, PolygonMeshStreamId_t id, int valueCount,
                                                 const void* values) {
    // The values are indexed by corner below, which needs exactly one value for each corner.
    if (mesh.HasSubdivisionLevels()) return false;
    CPolygonMeshChangeGuard change(mesh, "SetVertexStreamDataFromPerFacePerVertexData");
    if (valueCount < mesh.m_FaceVertexData.GetElementCount()) return false;
    CPolygonMeshValueStore* stream = mesh.m_VertexData.AcquireStream(id);
    if (!stream) return false;
    for (int i = 0; i < stream->GetValueCount(); ++i) {
        const auto vertex = mesh.m_VertexData.GetOwner<VertexHandle_t>(i);
        // One corner stands for the whole vertex, the one at its incoming half-edge; differing
        // values at the other corners are not averaged.
        const int corner = mesh.GetFaceVertexDataIndex(mesh.GetIncomingHalfEdgeOfVertex(vertex));
        if (corner < 0) continue; // isolated
        // Words are four bytes, so with three words to a value, corner 5 starts at byte 60. The
        // cast comes first so that the product is not computed as an int.
        stream->SetValue(i, static_cast<const std::byte*>(values) + size_t(corner) * stream->GetWordCount() * 4);
    }
    return mesh.m_VertexData.ReleaseStream(id);
}

// --- Streams of an instance ---

// For all of them, so that data which take the place of others never have the same number.
static std::atomic<uint64_t> s_nLastChange = 0;

void CMeshInstanceStreamData::SetElementCount(int count) {
    if (count == m_nElementCount) return;
    m_nElementCount = count;
    // A stream holds count times components words: ten elements with three components take 30.
    // SetValues accepts just that size, so the count has to be set before the values.
    for (Stream& stream : m_Streams) stream.values.resize(size_t(count) * StreamDataTypeComponentCount(stream.id.kind));
    m_nChangeCounter = ++s_nLastChange;
}

// The pointer leads into m_Streams and must not be kept while streams are added or removed.
const CMeshInstanceStreamData::Stream* CMeshInstanceStreamData::FindStream(PolygonMeshStreamId_t id, int key) const {
    for (const Stream& stream : m_Streams)
        if (stream.id == id && stream.key == key) return &stream;
    return nullptr;
}

CUtlVector<const CMeshInstanceStreamData::Stream*> CMeshInstanceStreamData::GetStreamsOfKey(int key) const {
    CUtlVector<const Stream*> streams;
    for (const Stream& stream : m_Streams)
        if (stream.key == key) streams.push_back(&stream);
    return streams;
}

bool CMeshInstanceStreamData::SetValues(PolygonMeshStreamId_t id, int key, std::span<const uint32_t> words) {
    if (!id.IsValid() || words.size() != size_t(m_nElementCount) * StreamDataTypeComponentCount(id.kind)) return false;
    auto* stream = const_cast<Stream*>(FindStream(id, key));
    if (!stream) {
        // The limit applies to new streams; one that is already there can still be overwritten.
        if (m_Streams.Count() == kMaxStreams) return false;
        m_Streams.push_back({id, key, {}});
        stream = &m_Streams.back();
    }
    stream->values.assign(words.begin(), words.end());
    m_nChangeCounter = ++s_nLastChange;
    return true;
}

void CMeshInstanceStreamData::RemoveStream(PolygonMeshStreamId_t id, int key) {
    // Without a match the counter stays as it is, since the data are unchanged.
    if (std::erase_if(m_Streams, [&](const Stream& stream) { return stream.id == id && stream.key == key; }) > 0)
        m_nChangeCounter = ++s_nLastChange;
}
