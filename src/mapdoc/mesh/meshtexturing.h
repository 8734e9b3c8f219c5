#pragma once
// Normals, tangents and textures of a map's mesh.
//
// Every face keeps how its texture is projected from the world: two axes with a scale, for each set of texture
// coordinates. Coordinates follow from the axes when a texture stays in its place, and axes from the coordinates when
// it stays on the face.

#include "polygonmesh/polygonmesh.h"

#include "mathlib/matrix.h"

#include <optional>

class CTolmerPolyMesh;

void RecomputeNormals(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices); // of all corners there
void RecomputeNormalsOfFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);
// Where the texture runs on across an edge, so do the tangents.
void RecomputeTangents(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices);
void RecomputeTangentsOfFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);

// The directions of length 1 in which the texture's coordinates grow at a corner.
struct CornerTangentFrame {
    Vector tangent, bitangent;
};
std::optional<CornerTangentFrame> ComputeCornerTangentFrame(const CPolygonMesh& mesh, HalfEdgeHandle_t corner);

struct MeshTexturePlacement {
    matrix3x4_t toWorld;
    std::span<const Vector2D> materialSizes; // how much of the world each material's texture covers at scale 1
    float defaultScale = 1;                  // of faces that have none
    bool keepsColours = false;               // coordinates without a direction stay, whatever the shift says
};
inline constexpr int kAllTexcoordSets = 3;
void ProjectTextureCoordinates(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, int set,
                               const MeshTexturePlacement& placement);
void RefitTextureAxes(CTolmerPolyMesh& mesh, std::span<const FaceHandle_t> faces,
                      const MeshTexturePlacement& placement);

struct FaceTextureAxes {
    Vector4D u, v; // directions, and the shift in texels. No direction: the coordinate is the same all over the face
    Vector2D scale;
};
std::optional<FaceTextureAxes> GetFaceTextureAxes(const CPolygonMesh& mesh, FaceHandle_t face, int set);

// For data that needs small numbers: moves each piece of the texture by whole repeats towards the origin.
void RecenterUVIslands(CPolygonMesh& mesh);
bool HasTexcoordsOutsideRange(const CPolygonMesh& mesh, float minimum, float maximum);
