#pragma once
// What a decal becomes on the surfaces behind it.

#include "mapdoc/maptriangles.h"
#include "mapdoc/mesh/materials.h"
#include "polygonmesh/overlayprojection.h"
#include "toolrender/meshes/plainmesh.h"

class CMapNode;
class CPolygonMesh;

// All with one material.
struct OverlaySurface_t {
    int material = 0;                        // of the mesh
    CUtlVector<CMeshFacePolygon> polygons{}; // the decal's own, where they are seen
    ProjectedOverlay projection{};
    CUtlVector<Vector> normals{};                 // of each projected point
    CUtlVector<Vector4D> lighting{};              // of each projected point, as LinearToRgbm has it; or none
    std::optional<MeshSceneObjectDesc_t> drawn{}; // its buffers, since it was first drawn like that
};

// With their polygons, not projected yet. Materials without faces have none.
std::vector<OverlaySurface_t> MakeOverlaySurfaces(const CPolygonMesh& mesh, const matrix3x4_t& toWorld);
AABB_t GetOverlayReach(std::span<const OverlaySurface_t> surfaces, float distance);
void ProjectOverlaySurfaces(std::span<OverlaySurface_t> surfaces, const MapTriangles_t& world,
                            const OverlayProjection& projection);

// Each projected point takes the mean of the light that was baked next to it, up to 16 units away; black where there
// is none. Without positions, the surfaces have no light of their own.
void LightOverlaySurfaces(std::span<OverlaySurface_t> surfaces, std::span<const Vector4D> lighting,
                          std::span<const Vector> positions);
// Three positions for each projected triangle, and the triangles' normals as many times.
MapTriangles_t GetOverlayTriangles(std::span<const OverlaySurface_t> surfaces);

// --- The surfaces of a map ------------------------------------------------------------------------------

enum class GatheredNodes { All, Meshes, OthersThanMeshes };
// The triangles of a node and all that is visible below it, also through instances. `toSpace` leads from the world of
// the node to that of the box and the result.
void GatherTriangles(const CMapNode& node, const MapTriangleQuery_t& query, GatheredNodes which, MapTriangles_t& out);
