#pragma once
// Makes one mesh of several, and cleans up.

#include "mapdoc/mesh/tolmerpolymesh.h"
#include "mathlib/matrix.h"
#include "polygonmesh/edits.h"

// Adds the other mesh, moved by the matrix, with its materials. False, and nothing changes, when its data doesn't fit.
bool MergeMesh(CTolmerPolyMesh& mesh, const CPolygonMesh& other, const matrix3x4_t& transform);
inline constexpr float kMergedVertexDistance = 0.001f;                  // of meshes that become one
int MergeAllVerticesWithinDistance(CPolygonMesh& mesh, float distance); // how many were merged
void RemoveBadFaces(CPolygonMesh& mesh);                                // that can't be cut into triangles
