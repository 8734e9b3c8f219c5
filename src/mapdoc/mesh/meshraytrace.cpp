/*
 * Answers hit tests against a mesh's faces, and gathers faces and shading samples from it. Tracing
 * first brings the cached triangles up to date, turns the query's flags into ray options, and with
 * several rays reduces the hits to one per face before the query gets them. The two collecting
 * functions keep nothing between calls. They walk the faces or corners they are given and ask the
 * mesh for displaced grid points, so that subdivided surfaces count with their real shape.
 */
#include "mapdoc/mesh/meshraytrace.h"

#include "mapdoc/hittest.h"
#include "mapdoc/mesh/meshfaces.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/subdivisionnormals.h"

// --- Rays -----------------------------------------------------------------------------------------------

bool CMeshRayTraceCache::Update(const CTolmerPolyMesh& mesh) {
    std::vector<MeshRayTracingMaterial_t> materials;
    // One entry per slot, in the slots' order, so an entry's index is that of its slot.
    for (int i = 0; i < mesh.GetMaterialSlots().Count(); ++i)
        materials.push_back(
            {reinterpret_cast<uint64_t>(mesh.GetMaterialResource(i).Get()), mesh.GetMaterialSlots()[i].flags});
    // An unchanged mesh leaves here, and the environment isn't marked for another build.
    if (!m_Rays.Update(&mesh, materials)) return false;
    GetEnvironment().MarkOutOfDate();
    return true;
}

void CMeshRayTraceCache::SetFlags(uint32_t flags) {
    uint32_t& own = GetEnvironment().m_nFlags;
    // Replaces what an earlier call set, except for RTENV_VERTEX_UVS, which survives. SetFlags(0)
    // thus leaves RTENV_LARGE_LEAVES, and the UV bit if it was there.
    own = flags | RTENV_LARGE_LEAVES | (own & RTENV_VERTEX_UVS);
}

bool CMeshRayTraceCache::TraceRays(const CTolmerPolyMesh& mesh, CHitTestQuery& query, void* owner,
                                   uint32_t excludeFlags) {
    Update(mesh);
    if (query.HasFlag(HITTEST_NO_TOOL_MATERIALS)) excludeFlags |= 0x100; // as MapMaterialFlags_t
    // HITTEST_BOTH_SIDES wins when both side flags are set. With neither, only front sides are
    // hit.
    const MeshRayOptions options{.cull = query.HasFlag(HITTEST_BOTH_SIDES)   ? RayCull::None
                                         : query.HasFlag(HITTEST_BACK_SIDES) ? RayCull::Front
                                                                             : RayCull::Back,
                                 .excludeFlags = excludeFlags,
                                 .includeHiddenMaterials = query.HasFlag(HITTEST_HIDDEN_MATERIALS),
                                 .allHits = query.HasFlag(HITTEST_THROUGH)};
    std::vector<HitTestResult_t> faces;
    for (const CUtlVector<MeshRayHit_t>& hits : m_Rays.TraceRays(query.GetRays(), options)) {
        // All hits of the first ray that hits anything are kept, and later rays are ignored. If
        // the first ray misses, the second decides.
        if (query.HasFlag(HITTEST_SINGLE) && !faces.empty()) break; // the ray before has decided
        for (const MeshRayHit_t& hit : hits) {
            HitTestResult_t result{.owner = owner, .part = hit.face.id, .fraction = hit.fraction};
            result.position = hit.position;
            result.normal = hit.normal;
            // With one ray nothing is merged, so a ray that goes through a displaced face twice
            // reports it twice.
            const auto known = query.GetRays().size() > 1
                                   ? std::ranges::find(faces, result.part, &HitTestResult_t::part)
                                   : faces.end();
            // The nearest hit of a face wins: 0.6 followed by 0.4 leaves 0.4, in the place of the
            // first. On a tie the earlier ray's hit stays.
            if (known == faces.end())
                faces.push_back(std::move(result));
            else if (result.fraction < known->fraction)
                *known = std::move(result);
        }
    }
    // Moving the elements out doesn't shrink the vector, so the test below still tells whether
    // anything was hit.
    for (HitTestResult_t& face : faces) query.AddHit(std::move(face));
    return !faces.empty();
}

// --- Boxes and samples ----------------------------------------------------------------------------------

CUtlVector<FaceHandle_t> CollectFacesTouchingBox(const CPolygonMesh& mesh, const AABB_t& box,
                                                 const matrix3x4_t& transform, std::span<const FaceHandle_t> faces) {
    CUtlVector<FaceHandle_t> touching;
    for (const FaceHandle_t face : faces) {
        AABB_t faceBox;
        bool hasPointInside = false;
        // Points are moved before they are boxed, as turning a finished box would give a looser
        // one.
        const auto addPoint = [&](const Vector& point) {
            const Vector moved = transform.TransformVector(point);
            faceBox.AddPoint(moved);
            hasPointInside = hasPointInside || box.ContainsPoint(moved);
        };
        for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
            addPoint(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)));
            // Displaced points can lie far outside the corners' bounds, so the corners alone
            // wouldn't do.
            if (mesh.GetFaceSubdivisionLevel(face) > 0)
                for (const Vector& point : GetDisplacedPatchPositions(mesh, corner)) addPoint(point);
        }
        // Compares boxes, not polygons. A flat triangle (0,0), (10,0), (0,10) counts for a box
        // from (8,8) to (9,9), which it doesn't reach itself.
        if (hasPointInside || faceBox.IntersectsBox(box.m_vMinBounds, box.m_vMaxBounds)) touching.push_back(face);
    }
    return touching;
}

CUtlVector<MeshSample_t> CollectFaceVertexSamples(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> corners,
                                                  const matrix3x4_t& transform) {
    const std::span<const Vector> normals = mesh.m_FaceVertexData.GetValues<Vector>(MeshSemantic::Normal);
    const std::span<const Vector4D> tangents = mesh.m_FaceVertexData.GetValues<Vector4D>(MeshSemantic::Tangent);
    CUtlVector<MeshSample_t> samples;
    const auto add =
        [&](HalfEdgeHandle_t corner, const Vector& position, const Vector& normal, const Vector4D& tangent) {
            // Only the direction turns with the matrix; w is carried over as it is.
            const Vector along = VectorNormalized(transform.RotateVector({tangent.x, tangent.y, tangent.z}));
            samples.push_back({transform.TransformVector(position),
                               VectorNormalized(transform.RotateVector(normal)),
                               {along.x, along.y, along.z, tangent.w},
                               corner});
        };
    for (const HalfEdgeHandle_t corner : corners) {
        // A negative index becomes a huge one here, so the range checks below catch it too.
        const auto index = size_t(mesh.GetFaceVertexDataIndex(corner));
        // A displaced corner gives one sample per grid point, all with the same corner handle: 25
        // points make 25 samples.
        if (const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner); !points.IsEmpty()) {
            const SubdivisionGrid<Vector> gridNormals = ComputeDisplacedPatchNormals(mesh, corner);
            // The tangents are computed from the grid's normals, which therefore come first.
            const SubdivisionGrid<Vector4D> gridTangents = ComputeSubdivisionGridTangents(mesh, corner, gridNormals);
            for (int i = 0; i < points.Count(); ++i)
                add(corner, points[i], gridNormals[i], gridTangents.IsEmpty() ? Vector4D() : gridTangents[i]);
        } else {
            add(corner,
                mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)),
                index < normals.size() ? normals[index] : Vector(),
                index < tangents.size() ? tangents[index] : Vector4D());
        }
    }
    return samples;
}
