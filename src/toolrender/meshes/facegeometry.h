#pragma once
// Faces as the vertices and triangles of buffers. Subdivided faces become grids, one for each corner, which fit their
// neighbours without cracks: whichever side of an edge is coarser takes the points of the finer one.
//
//   CMeshFaceBuilder builder(mesh);
//   for (FaceHandle_t face : mesh.GetAllFaces()) Append(builder.Build(face));

#include "polygonmesh/subdivisionbake.h"

#include <unordered_map>

struct MeshFaceGeometry {
    CUtlVector<uint32_t> records; // a record for each vertex: all data of the mesh, see GetRecordWord
    // Between which samples (see samples.h) a vertex lies.
    CUtlVector<SubdivisionStitchVertex_t> sources;
    // Numbers of the face's vertices: three for each triangle, two for each line on its border and inside of it.
    CUtlVector<int> triangles, wire, grid;
    bool hasTriangles = true; // false: all indices of triangles are 0, since the face crosses itself
};

// Reads the mesh, which must not change before the builder goes.
class CMeshFaceBuilder {
public:
    explicit CMeshFaceBuilder(const CPolygonMesh& mesh, bool useSubdivision = true);

    int GetRecordWords() const { return m_nVertexWords + m_nCornerWords; }
    // The first word of a stream in a record.
    int GetRecordWord(SubdivisionPatchData data, PolygonMeshStreamId_t stream) const;

    // Until the next call. Nothing for a face that has gone.
    const MeshFaceGeometry& Build(FaceHandle_t face);

private:
    int GetLevel(FaceHandle_t face) const { return m_Levels.empty() ? 0 : m_Mesh.GetFaceSubdivisionLevel(face); }
    uint32_t* AddVertex(const SubdivisionStitchVertex_t& source);
    void Blend(const uint32_t* a, const uint32_t* b, float t, uint32_t* out) const;
    void BuildFlat(FaceHandle_t face);
    void BuildSubdivided(FaceHandle_t face, int level);
    const CUtlVector<SubdivisionStitchVertex_t>& GetStitch(int level, int segmentsAtRow, int segmentsAtColumn);

    const CPolygonMesh& m_Mesh;
    std::span<const uint8_t> m_Levels; // none: all faces count as flat
    CUtlVector<int> m_SampleOffsets;
    int m_nVertexWords, m_nCornerWords;
    CUtlVector<bool> m_IsFloat; // for each word of a record
    struct Column {
        const std::byte* values;
        bool isOfVertices;
        int words, to; // their place in a record
    };
    CUtlVector<Column> m_Columns; // all streams
    int m_nPositionWord = -1;
    SubdivisionPatchCache m_PatchCache;
    std::unordered_map<int, CUtlVector<SubdivisionStitchVertex_t>> m_Stitches;

    MeshFaceGeometry m_Face;
    // Of a flat face, before neighbours add points: records, samples, and how many segments lie at the edge behind
    // each.
    CUtlVector<uint32_t> m_Corners;
    CUtlVector<int> m_CornerSamples, m_CornerSegments;
    CUtlVector<Vector> m_Polygon;
};
