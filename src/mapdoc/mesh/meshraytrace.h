#pragma once
// Rays and boxes against the faces of a map's mesh, displaced surfaces included.

#include "mapdoc/mesh/tolmerpolymesh.h"
#include "mathlib/color.h"
#include "mathlib/matrix.h"
#include "mathlib/ray.h"
#include "raytrace/raytrace.h"

class CHitTestQuery;

// The triangles of all faces that aren't hidden. Their ids are those of the faces' handles, their user values the
// materials (ResourceBinding_t*).
void BuildMeshRayTracingEnvironment(const CTolmerPolyMesh& mesh, const Color& color,
                                    RayTracingEnvironment& environment);

// Keeps the triangles of a mesh for as long as it doesn't change.
class CMeshRayTraceCache {
public:
    // True when the mesh had changed.
    bool Update(const CTolmerPolyMesh& mesh);
    void SetColor(const Color& color); // of the triangles
    void SetFlags(uint32_t flags);     // that queries may exclude

    RayTracingEnvironment& GetEnvironment() { return m_Environment; }

    // Adds what the rays hit to the query; of several rays, each face once. The faces' handles are the parts.
    bool TraceRays(const CTolmerPolyMesh& mesh, CHitTestQuery& query, void* owner);

private:
    RayTracingEnvironment m_Environment;
    uint64_t m_nStamp = ~uint64_t(0);
    Color m_Color{255, 255, 255, 255};
};

// Those whose box, after moving it by the matrix, overlaps the box or that have a point in it.
CUtlVector<FaceHandle_t> CollectFacesTouchingBox(const CPolygonMesh& mesh, const AABB_t& box,
                                                 const matrix3x4_t& transform, std::span<const FaceHandle_t> faces);

// The points at which a mesh is shaded: its corners, and all grid points of subdivided ones.
struct MeshSample_t {
    Vector position, normal;
    Vector4D tangent;
    HalfEdgeHandle_t corner;
};
CUtlVector<MeshSample_t> CollectFaceVertexSamples(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> corners,
                                                  const matrix3x4_t& transform);
