#pragma once
// Keeps what subdivided faces carry in agreement: textures that flow over the displaced surface, and patches that meet
// without cracks.

#include "polygonmesh/subdivision.h"

// The texture coordinates of a patch: at its vertex, at the middles of the edges to the next and to the previous
// corner, and at the centre of the face.
struct PatchCornerUVs {
    Vector2D vertex, nextMiddle, previousMiddle, center;
};
PatchCornerUVs ComputePatchCornerUVs(const CPolygonMesh& mesh, HalfEdgeHandle_t corner);
// From those of the corners. Nothing happens to flat faces.
void UpdatePatchTexcoordsOfFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);

// Where patches meet, the displaced surface takes the mean; at flat neighbours it lies on the face. For faces that have
// come or moved.
void StitchSubdivisionPatches(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);
void StitchFacePatches(CPolygonMesh& mesh, FaceHandle_t face);
void StitchVertexPatches(CPolygonMesh& mesh, VertexHandle_t vertex);
// Row 0 of a's patch and column 0 of b's, which lie along the same half of an edge.
void StitchPatchBorders(CPolygonMesh& mesh, HalfEdgeHandle_t a, HalfEdgeHandle_t b);

// Turns the displaced surface of the faces into ordinary faces, and returns these.
CUtlVector<FaceHandle_t> BakeSubdivisionForFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                                 bool triangulate);
