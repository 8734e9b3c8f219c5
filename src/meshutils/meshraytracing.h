#pragma once
// Rays against polygon meshes, with the displaced surface of subdivided faces.
//
//   CMeshRayTracingCache rays;                    // beside the mesh, for as long as it is edited
//   rays.Update(&mesh, materials);                // builds only after a change
//   CUtlVector<CUtlVector<MeshRayHit_t>> hits = rays.TraceRays(clicks);
//
// Also finds the boundary of a list of triangles.

#include "mathlib/color.h"
#include "mathlib/ray.h"
#include "polygonmesh/polygonmesh.h"
#include "raytrace/raytrace.h"

// What the triangles of a material get; the ray tracer's flags and the owner's.
struct MeshRayTracingMaterial_t {
    uint64_t userValue = 0;
    uint16_t triangleFlags = 0;
    bool operator==(const MeshRayTracingMaterial_t&) const = default;
};
inline constexpr uint16_t RTTRI_MESH_FACE_FLAG4 = 32; // also on faces whose "flags" have this bit

// Replaces the environment's triangles by those of the mesh. Their ids are those of the face handles. Faces that are
// hidden or have a negative material give none.
void BuildMeshRayTracingEnvironment(const CPolygonMesh& mesh, std::span<const MeshRayTracingMaterial_t> materials,
                                    RayTracingEnvironment& environment);

struct MeshRayHit_t {
    float fraction = 0; // of the ray's delta
    Vector position;
    Vector normal;
    FaceHandle_t face;
};

struct MeshRayOptions {
    RayCull cull = RayCull::None;
    uint32_t excludeFlags = 0;
    bool includeHiddenMaterials = false;
    bool allHits = false; // not only the nearest
};

class CMeshRayTracingCache {
public:
    CMeshRayTracingCache() { m_Environment.m_nFlags = RTENV_LARGE_LEAVES; }

    // Returns whether it was built anew: after a change of the mesh or of the materials, or when `force` says so. A
    // null mesh empties it.
    bool Update(const CPolygonMesh* mesh, std::span<const MeshRayTracingMaterial_t> materials = {}, bool force = false);
    void SetColor(Color color); // of all triangles
    // For placing it in others, and for the flags and the user data that belong to the owner.
    RayTracingEnvironment& GetEnvironment() { return m_Environment; }

    // For each ray what it hits, the nearest first. The mesh must be the one of the last update.
    CUtlVector<CUtlVector<MeshRayHit_t>> TraceRays(std::span<const Ray_t> rays,
                                                   const MeshRayOptions& options = {}) const;

private:
    void ColorTriangles();

    RayTracingEnvironment m_Environment;
    const CPolygonMesh* m_pMesh = nullptr;
    uint64_t m_nChangeStamp = 0;
    std::vector<MeshRayTracingMaterial_t> m_Materials; // of the last build
    Color m_Color{255, 255, 255, 255};
};

// The edges that only one triangle uses, as pairs of vertex indices with the lower one first.
CUtlVector<uint32_t> FindBoundaryEdgesOfTriangles(std::span<const uint32_t> indices);
