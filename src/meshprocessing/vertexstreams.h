#pragma once
// Data of corners and data of vertices: one from the other.
//
// A vertex's value for those of its corners is their mean. Normals get length 1 again. Integers come from the vertex's
// first corner, and of bones the one with the largest weight is taken.

#include "mathlib/vector.h"
#include "polygonmesh/polygonmeshdata.h"

// The first stream of the type, or a new one with that name. -1 when the name is taken by another type.
int FindOrAddStream(CMeshStreamSet& streams, TextView name, MeshStreamType type);

// Gives all corners of each vertex the same value in this stream.
void AverageFaceVertexStreamAtVertices(CPolygonMeshData& mesh, int faceVertexStream);
// Makes all streams of corners streams of vertices. False when the vertices had one of that name already; they keep
// theirs, and the corners' is gone.
bool ConvertFaceVertexStreamsToVertexStreams(CPolygonMeshData& mesh);

// From the first stream of positions, in space or else in the plane. Empty without one.
CUtlVector<Vector> ReadVertexPositions(const CPolygonMeshData& mesh, std::span<const VertexHandle_t> vertices);
