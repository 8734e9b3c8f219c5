/*
 * Reads one stream of a mesh as raw 32-bit words, corner after corner, with as many samples for
 * each as its subdivision level has points. The first overload lists the corners of the whole mesh
 * in the order of their data and hands them to the second, which does the sampling.
 */
#include "toolrender/meshes/samples.h"

#include "polygonmesh/patchvalues.h"

#include <cstring>

std::optional<CUtlVector<uint32_t>> GetStreamSamples(const CPolygonMesh& mesh, SubdivisionPatchData data,
                                                     PolygonMeshStreamId_t stream) {
    CUtlVector<HalfEdgeHandle_t> corners;
    corners.reserve(size_t(mesh.m_FaceVertexData.GetElementCount()));
    for (int i = 0; i < mesh.m_FaceVertexData.GetElementCount(); ++i)
        corners.push_back(mesh.m_FaceVertexData.GetOwner<HalfEdgeHandle_t>(i));
    return GetStreamSamples(mesh, data, stream, corners);
}

std::optional<CUtlVector<uint32_t>> GetStreamSamples(const CPolygonMesh& mesh, SubdivisionPatchData data,
                                                     PolygonMeshStreamId_t stream,
                                                     std::span<const HalfEdgeHandle_t> corners) {
    const bool isOfVertices = data == SubdivisionPatchData::OfVertices;
    const CPolygonMeshStreamTable& table = isOfVertices ? mesh.m_VertexData : mesh.m_FaceVertexData;
    // A stream that the mesh lacks gives no value at all, whereas an empty list of corners gives
    // an empty vector.
    if (!table.GetLayout().HasStream(stream)) return {};

    const size_t words = size_t(StreamDataTypeComponentCount(stream.kind));
    CUtlVector<uint32_t> samples;
    samples.reserve(corners.size() * words);
    // Bits are copied unchanged, so integers and floats fit in the same vector.
    auto append = [&](const void* values, size_t count) {
        const size_t first = samples.size();
        samples.resize(first + count * words);
        std::memcpy(samples.data() + first, values, count * words * 4);
    };
    SubdivisionPatchCache cache;
    if (mesh.HasSubdivisionLevels()) ResetSubdivisionPatchCache(cache, mesh);
    VisitMeshValueKind(stream.kind, [&]<class T>() {
        const std::span<const T> values = table.GetValues<T>(stream);
        for (HalfEdgeHandle_t corner : corners) {
            // Skipped corners leave no gap: the samples of later ones move up.
            if (!mesh.IsValid(corner)) continue;
            // Corners beyond an open edge have no patch, even where they have a level.
            const int points = SubdivisionPointCount(GetSubdivisionLevel(mesh, corner));
            if (points > 0 && mesh.GetHalfEdgeFace(corner)) {
                append(SampleSubdivisionPatch(mesh, corner, data, stream, &cache).data(), size_t(points));
                continue;
            }
            const int index = isOfVertices ? mesh.GetVertexDataIndex(mesh.GetHalfEdgeVertex(corner))
                                           : mesh.GetFaceVertexDataIndex(corner);
            // A corner without a level gives one sample. One beyond an open edge repeats its value
            // for each point, so with 9 points and three components it still fills 27 words.
            for (int i = 0; i < std::max(points, 1); ++i) append(&values[index], 1);
        }
    });
    return samples;
}
