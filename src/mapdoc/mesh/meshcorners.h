#pragma once
// The data of a mesh's face corners one after the other, as instances of the mesh replace it. A subdivided corner has
// one value for each point of its patch.

#include "polygonmesh/polygonmesh.h"
#include "polygonmesh/streamdata.h"

std::vector<Vector> GetMeshCornerPositions(const CPolygonMesh& mesh);
// Moves the mesh there, with its normals and tangents. False, and nothing changes, when that isn't one for each.
bool SetMeshCornerPositions(CPolygonMesh& mesh, std::span<const Vector> positions);
// Where an instance shows the mesh. None: where it is itself.
std::span<const Vector> FindCornerPositions(const CPolygonMesh& mesh, const CMeshInstanceStreamData& instance);
std::vector<Vector4D> GetMeshCornerValues(const CPolygonMesh& mesh, PolygonMeshStreamId_t stream); // empty without it
