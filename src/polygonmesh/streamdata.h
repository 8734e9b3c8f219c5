#pragma once
// Reads, writes and blends the data of a polygon mesh by element, and fills whole streams from arrays.

#include "polygonmesh/polygonmesh.h"

// The data between a (t = 0) and b (t = 1): written to an element, or kept for one that doesn't exist yet.
void InterpolateVertexData(CPolygonMesh& mesh, VertexHandle_t to, VertexHandle_t a, VertexHandle_t b, float t);
void InterpolateFaceVertexData(CPolygonMesh& mesh, HalfEdgeHandle_t to, HalfEdgeHandle_t a, HalfEdgeHandle_t b,
                               float t);
void InterpolateVertexDataToRecord(CPolygonMeshRecordBuffer& record, const CPolygonMesh& mesh, VertexHandle_t a,
                                   VertexHandle_t b, float t);
void InterpolateFaceVertexDataToRecord(CPolygonMeshRecordBuffer& record, const CPolygonMesh& mesh, HalfEdgeHandle_t a,
                                       HalfEdgeHandle_t b, float t);
// False when one of them has no data.
bool ComputeAverageVertexData(CPolygonMeshRecordBuffer& record, const CPolygonMesh& mesh,
                              std::span<const VertexHandle_t> vertices);

// Each is a change of its own. Values are words of 32 bits, one after the other, and belong to the face-vertex data in
// its order, or to the corners given. A subdivided corner takes one value for each point of its patch, and the first of
// them for itself. False when the stream can't be written or values are missing.
bool SetFaceVertexStreamData(CPolygonMesh& mesh, PolygonMeshStreamId_t id, int valueCount, const void* values);
bool SetFaceVertexStreamData(CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> corners, PolygonMeshStreamId_t id,
                             int valueCount, const void* values);
// Vertices take the value of one of their corners. Not for meshes with subdivided corners.
bool SetVertexStreamDataFromPerFacePerVertexData(CPolygonMesh& mesh, PolygonMeshStreamId_t id, int valueCount,
                                                 const void* values);

// Extra streams that an instance of a mesh carries on top of the mesh's own. Up to eight, told apart by stream id and
// a key of the caller's.
class CMeshInstanceStreamData {
public:
    static constexpr int kMaxStreams = 8;

    int GetElementCount() const { return m_nElementCount; }
    void SetElementCount(int count);
    uint64_t GetChangeCounter() const { return m_nChangeCounter; }

    struct Stream {
        PolygonMeshStreamId_t id;
        int key = -1;
        CUtlVector<uint32_t> values; // the words of all elements
    };
    const Stream* FindStream(PolygonMeshStreamId_t id, int key) const; // null when absent
    CUtlVector<const Stream*> GetStreamsOfKey(int key) const;
    // False when there is no room for another stream or not exactly one value for each element.
    bool SetValues(PolygonMeshStreamId_t id, int key, std::span<const uint32_t> words);
    void RemoveStream(PolygonMeshStreamId_t id, int key);

private:
    int m_nElementCount = 0;
    uint64_t m_nChangeCounter = 0;
    CUtlVector<Stream> m_Streams;
};
