#pragma once
// Rays and boxes against the faces of a map's mesh, displaced surfaces included.

#include "mapdoc/mesh/tolmerpolymesh.h"
#include "mathlib/matrix.h"
#include "meshutils/meshraytracing.h"

class CHitTestQuery;

// Keeps the triangles of a mesh for as long as it doesn't change. Their ids are those of the faces' handles, their user
// values the materials (ResourceBinding_t*). Hidden faces have none.
class CMeshRayTraceCache {
public:
    // True when the mesh had changed.
    bool Update(const CTolmerPolyMesh& mesh);
    void SetColor(const Color& color) { m_Rays.SetColor(color); } // of the triangles
    void SetFlags(uint32_t flags);                                // that queries may exclude

    RayTracingEnvironment& GetEnvironment() { return m_Rays.GetEnvironment(); }

    // Adds what the rays hit to the query; of several rays, each face once. The faces' handles are the parts. Triangles
    // with any of these flags aren't hit.
    bool TraceRays(const CTolmerPolyMesh& mesh, CHitTestQuery& query, void* owner, uint32_t excludeFlags = 0);

private:
    CMeshRayTracingCache m_Rays;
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
