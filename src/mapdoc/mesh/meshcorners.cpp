/*
 * Reads and writes mesh data as one flat list in the order of the face corner data, where a flat
 * corner takes one entry and a subdivided one as many as its patch has points. Reading goes
 * through GetSamples, which turns the mesh's 32-bit words into vectors. SetMeshCornerPositions
 * walks the same order, sorts the list into vertices and patches, and writes only after the count
 * has proved right.
 */
#include "mapdoc/mesh/meshcorners.h"

#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "polygonmesh/subdivision.h"
#include "toolrender/meshes/samples.h"

#include <cstring>

template <class T>
static std::vector<T> GetSamples(const CPolygonMesh& mesh, SubdivisionPatchData data, PolygonMeshStreamId_t stream) {
    const CUtlVector<uint32_t> words = GetStreamSamples(mesh, data, stream).value_or(CUtlVector<uint32_t>());
    // Counts whole values: 12 words are 48 bytes, which makes 4 of Vector or 3 of Vector4D.
    std::vector<T> values(words.size() * sizeof(words[0]) / sizeof(T));
    // An empty vector's pointer may be null, which memcpy mustn't be given.
    if (!values.empty()) std::memcpy(static_cast<void*>(values.data()), words.data(), values.size() * sizeof(T));
    return values;
}

std::vector<Vector> GetMeshCornerPositions(const CPolygonMesh& mesh) {
    const PolygonMeshStreamId_t positions = mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position);
    return GetSamples<Vector>(mesh, SubdivisionPatchData::OfVertices, positions);
}

bool SetMeshCornerPositions(CPolygonMesh& mesh, std::span<const Vector> positions) {
    const CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    std::vector<VertexHandle_t> vertices; // of flat corners
    std::vector<Vector> places;
    std::vector<std::pair<HalfEdgeHandle_t, std::span<const Vector>>> patches;
    size_t next = 0;
    for (int i = 0; i < data.GetElementCount(); ++i) {
        const auto corner = data.GetOwner<HalfEdgeHandle_t>(i);
        const size_t points = size_t(SubdivisionPointCount(data.GetSubdivisionLevel(i)));
        // A flat corner has 0 points but still takes one position. One flat corner and a patch of
        // 9 points need 1 + 9 = 10.
        if (next + std::max<size_t>(points, 1) > positions.size()) return false;
        if (points == 0) {
            vertices.push_back(mesh.GetHalfEdgeVertex(corner));
            places.push_back(positions[next]);
        } else {
            // Only a view of the caller's positions, so they have to stay in place until the
            // patches are written below.
            patches.emplace_back(corner, positions.subspan(next, points));
        }
        next += std::max<size_t>(points, 1);
    }
    // Positions left over are refused like missing ones. Nothing has been written up to here, so
    // the mesh is unchanged.
    if (next != positions.size()) return false;
    // Flat corners that share a vertex each bring a position for it, and the last one in the list
    // stays.
    SetVertexPositions(mesh, vertices, g_MatrixIdentity, places);
    for (const auto& [corner, patch] : patches) SetDisplacedPatchPositions(mesh, corner, patch);
    RecomputeNormals(mesh, mesh.GetAllVertices());
    RecomputeTangents(mesh, mesh.GetAllVertices());
    return true;
}

std::span<const Vector> FindCornerPositions(const CPolygonMesh& mesh, const CMeshInstanceStreamData& instance) {
    const PolygonMeshStreamId_t id = mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position);
    const CMeshInstanceStreamData::Stream* stream = instance.FindStream(id, MESH_INSTANCE_VERTEX_DATA);
    if (!stream) return {};
    // A view into the instance's own words, valid only as long as that stream isn't changed or
    // freed.
    return {reinterpret_cast<const Vector*>(stream->values.data()),
            stream->values.size() * sizeof(uint32_t) / sizeof(Vector)};
}

std::vector<Vector4D> GetMeshCornerValues(const CPolygonMesh& mesh, PolygonMeshStreamId_t stream) {
    return GetSamples<Vector4D>(mesh, SubdivisionPatchData::OfCorners, stream);
}
