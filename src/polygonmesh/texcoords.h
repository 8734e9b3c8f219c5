#pragma once
// Texture coordinates: the sets that a mesh has, the islands that they form on a texture, and their values.

#include "polygonmesh/polygonmesh.h"

#include <array>

// --- Sets ---

// What belongs to set 0 or 1: texcoord, textureAxisU, textureAxisV, textureScale.
const std::array<MeshSemantic, 4>& GetTextureCoordinateSetSemantics(int set);
// The corners' stream of the set; no stream for a missing set.
PolygonMeshStreamId_t GetTexcoordStreamId(const CPolygonMesh& mesh, int set);
CUtlVector<int> GetTextureCoordinateSets(const CPolygonMesh& mesh); // those that the mesh has

// The bits with which a change marks faces whose coordinates it moved: for set 0, set 1, or both (3).
uint32_t GetTextureCoordinateSetChangeFlags(int selection);

// --- Islands ---

struct TexcoordIslandOptions {
    bool splitMirrored = false;    // where the texture is mirrored on one side of an edge, by the corners' tangents
    bool ignoreWholeUnits = false; // coordinates that lie whole units apart show the same place of the texture
};
// Whether the texture runs on across the edge without a seam.
bool IsTexcoordContinuousAcrossEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, PolygonMeshStreamId_t texcoords,
                                    const TexcoordIslandOptions& options = {});
// The faces in groups without seams. Nothing when the corners have no such stream of Vector2D.
CUtlVector<CUtlVector<FaceHandle_t>> FindTexcoordIslandsOfFaces(const CPolygonMesh& mesh,
                                                                std::span<const FaceHandle_t> faces,
                                                                PolygonMeshStreamId_t texcoords,
                                                                const TexcoordIslandOptions& options = {});
CUtlVector<CUtlVector<FaceHandle_t>> FindTexcoordIslands(const CPolygonMesh& mesh, PolygonMeshStreamId_t texcoords,
                                                         const TexcoordIslandOptions& options = {});

// --- Values of corners ---

// Zeros without the stream.
CUtlVector<Vector2D> GetFaceVertexVector2DValues(const CPolygonMesh& mesh, PolygonMeshStreamId_t id,
                                                 std::span<const HalfEdgeHandle_t> corners);
// One value for each corner. False, and nothing is written, without the stream or while it is open.
bool SetFaceVertexVector2DValues(CPolygonMesh& mesh, PolygonMeshStreamId_t id,
                                 std::span<const HalfEdgeHandle_t> corners, std::span<const Vector2D> values);

struct Bounds2D {
    Vector2D mins, maxs; // without any points, mins lies above maxs
};
Bounds2D ComputeBounds2D(std::span<const Vector2D> points);
// Moves the points by whole units, so that their middle comes to lie near the unit square. Those inside it stay.
void RecentreTexcoords(std::span<Vector2D> points);
