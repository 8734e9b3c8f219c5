#pragma once
// How the displaced surface of subdivided faces is lit: normals that follow its shape and don't show where one patch
// ends and the next begins.
//
// Across the edges of the mesh, surfaces are smooth as far as the mesh's smoothing angle and the flags of the edge say.

#include "polygonmesh/subdivision.h"

// For the grid of a patch and nothing beyond it.
SubdivisionGrid<Vector> ComputeSubdivisionGridNormals(const SubdivisionGrid<Vector>& points);

// For the displaced patch of a corner, with everything that lies around it.
SubdivisionGrid<Vector> ComputeDisplacedPatchNormals(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                     SubdivisionPatchCache* cache = nullptr);
// The one at the corner's vertex.
Vector ComputeSubdivisionVertexNormal(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                      SubdivisionPatchCache* cache = nullptr);

// The directions in which the texture runs, at right angles to the normals; w tells where it is mirrored. Empty when
// the corners have no tangents.
SubdivisionGrid<Vector4D> ComputeSubdivisionGridTangents(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                         const SubdivisionGrid<Vector>& normals);
