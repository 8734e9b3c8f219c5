/*
 * Flattens the corners of a mesh into plain lists, with one entry for a corner that isn't
 * subdivided and a run of entries for one that is. One function gives the positions and the other
 * the values of a chosen stream. Both walk the face-vertex data by rising index, so their runs
 * come in the same order of corners.
 */
#include "mapdoc/tilegrid/meshcorners.h"

#include "polygonmesh/subdivision.h"

std::vector<Vector> GetMeshCornerPositions(const CPolygonMesh& mesh) {
    std::vector<Vector> positions;
    SubdivisionPatchCache cache;
    // The cache is set up for this mesh once and then handed to each patch lookup below.
    ResetSubdivisionPatchCache(cache, mesh);
    for (int i = 0; i < mesh.m_FaceVertexData.GetElementCount(); ++i) {
        const auto corner = mesh.m_FaceVertexData.GetOwner<HalfEdgeHandle_t>(i);
        const SubdivisionGrid<Vector> patch = GetDisplacedPatchPositions(mesh, corner, &cache);
        // An empty patch means that the corner isn't subdivided, so the vertex its half-edge
        // points to stands for it.
        if (patch.IsEmpty())
            positions.push_back(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)));
        else
            positions.insert(positions.end(), patch.begin(), patch.end());
    }
    return positions;
}

std::vector<Vector4D> GetMeshCornerValues(const CPolygonMesh& mesh, PolygonMeshStreamId_t stream) {
    const CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    // Must come before the layout is indexed by the stream; a mesh without the stream gives an
    // empty list.
    if (!data.GetLayout().HasStream(stream)) return {};
    const std::span<const Vector4D> own = data.GetValues<Vector4D>(stream);
    const PolygonMeshStreamId_t patches = data.GetLayout()[stream].subdivisionStream;
    std::vector<Vector4D> values;
    for (int i = 0; i < int(own.size()); ++i) {
        const int points = SubdivisionPointCount(data.GetSubdivisionLevel(i));
        const std::span<const Vector4D> patch = data.GetPatch<Vector4D>(patches, i);
        // A corner that has points but no patch values gets that many zeros, so that the runs
        // after it keep their places.
        if (points == 0)
            values.push_back(own[size_t(i)]);
        else if (patch.empty())
            values.insert(values.end(), size_t(points), Vector4D(0, 0, 0, 0));
        else
            values.insert(values.end(), patch.begin(), patch.end());
    }
    return values;
}
