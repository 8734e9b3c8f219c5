#pragma once
// The data of a mesh where vertex buffers need it: at each corner, and at each grid point of subdivided ones.
//
//   CUtlVector<uint32_t> words = GetStreamSamples(mesh, SubdivisionPatchData::OfCorners, colors).value_or({});
//
// Samples are numbered as in SetFaceVertexStreamData: corner by corner in the order of their data.

#include "polygonmesh/subdivisionbake.h"

// The keys of an instance's streams in CMeshInstanceStreamData: whether they stand for data of corners or of vertices.
// Either way there is a value for each sample.
inline constexpr int MESH_INSTANCE_CORNER_DATA = 0, MESH_INSTANCE_VERTEX_DATA = 1;

// The words of all values, one after the other, whatever their kind. Nothing when the mesh has no such stream. Data of
// vertices stand at each corner that ends there.
std::optional<CUtlVector<uint32_t>> GetStreamSamples(const CPolygonMesh& mesh, SubdivisionPatchData data,
                                                     PolygonMeshStreamId_t stream);
// Only for these corners, in their order. Those that have gone are left out.
std::optional<CUtlVector<uint32_t>> GetStreamSamples(const CPolygonMesh& mesh, SubdivisionPatchData data,
                                                     PolygonMeshStreamId_t stream,
                                                     std::span<const HalfEdgeHandle_t> corners);
