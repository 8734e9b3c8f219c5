#include "mapdoc/mesh/meshcorners.h"

#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "polygonmesh/subdivision.h"

std::vector<Vector> GetMeshCornerPositions(const CPolygonMesh& mesh) {
    std::vector<Vector> positions;
    SubdivisionPatchCache cache;
    ResetSubdivisionPatchCache(cache, mesh);
    for (int i = 0; i < mesh.m_FaceVertexData.GetElementCount(); ++i) {
        const auto corner = mesh.m_FaceVertexData.GetOwner<HalfEdgeHandle_t>(i);
        const SubdivisionGrid<Vector> patch = GetDisplacedPatchPositions(mesh, corner, &cache);
        if (patch.IsEmpty())
            positions.push_back(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)));
        else
            positions.insert(positions.end(), patch.begin(), patch.end());
    }
    return positions;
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
        if (next + std::max<size_t>(points, 1) > positions.size()) return false;
        if (points == 0) {
            vertices.push_back(mesh.GetHalfEdgeVertex(corner));
            places.push_back(positions[next]);
        } else {
            patches.emplace_back(corner, positions.subspan(next, points));
        }
        next += std::max<size_t>(points, 1);
    }
    if (next != positions.size()) return false;
    SetVertexPositions(mesh, vertices, g_MatrixIdentity, places);
    for (const auto& [corner, patch] : patches) SetDisplacedPatchPositions(mesh, corner, patch);
    RecomputeNormals(mesh, mesh.GetAllVertices());
    RecomputeTangents(mesh, mesh.GetAllVertices());
    return true;
}

std::vector<Vector4D> GetMeshCornerValues(const CPolygonMesh& mesh, PolygonMeshStreamId_t stream) {
    const CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    if (!data.GetLayout().HasStream(stream)) return {};
    const std::span<const Vector4D> own = data.GetValues<Vector4D>(stream);
    const PolygonMeshStreamId_t patches = data.GetLayout()[stream].subdivisionStream;
    std::vector<Vector4D> values;
    for (int i = 0; i < int(own.size()); ++i) {
        const int points = SubdivisionPointCount(data.GetSubdivisionLevel(i));
        const std::span<const Vector4D> patch = data.GetPatch<Vector4D>(patches, i);
        if (points == 0)
            values.push_back(own[size_t(i)]);
        else if (patch.empty())
            values.insert(values.end(), size_t(points), Vector4D(0, 0, 0, 0));
        else
            values.insert(values.end(), patch.begin(), patch.end());
    }
    return values;
}
