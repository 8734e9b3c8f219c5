#pragma once
// Subdivided faces as ordinary ones: what their surface carries at every grid point, and baking, which turns it into
// real vertices and faces.

#include "polygonmesh/subdivision.h"

enum class SubdivisionPatchData { OfVertices, OfCorners };
// A record for each grid point of the corner's patch, packed as the layout of the vertices' or the corners' data says.
// Positions, normals and tangents are those of the displaced surface. Of the other streams, some have values at the
// grid points, and the rest is interpolated.
CUtlVector<std::byte> SampleSubdivisionPatch(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                             SubdivisionPatchData data, SubdivisionPatchCache* cache = nullptr);
// The values of a single stream, one after the other.
CUtlVector<std::byte> SampleSubdivisionPatch(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                             SubdivisionPatchData data, PolygonMeshStreamId_t stream,
                                             SubdivisionPatchCache* cache = nullptr);

struct BakedSubdivision {
    CUtlVector<FaceHandle_t> faces;     // the new ones, by handle index
    CUtlVector<HalfEdgeHandle_t> edges; // those inside the faces of before
};
// Every square of the grids becomes a quad, or two triangles. Flat faces stay as they are; next to baked ones they get
// new vertices on their edges.
BakedSubdivision BakeSubdivisionFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, bool triangulate);
