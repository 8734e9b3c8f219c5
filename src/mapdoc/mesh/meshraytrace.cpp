#include "mapdoc/mesh/meshraytrace.h"

#include "mapdoc/hittest.h"
#include "mapdoc/mesh/meshfaces.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/materialfaces.h"
#include "polygonmesh/subdivisionnormals.h"
#include "polygonmesh/triangulation.h"

// --- Building -------------------------------------------------------------------------------------------

void BuildMeshRayTracingEnvironment(const CTolmerPolyMesh& mesh, const Color& color,
                                    RayTracingEnvironment& environment) {
    environment.ClearTriangles();
    if (mesh.GetPositions().empty()) return;
    const std::span<const Vector2D> uvs = mesh.m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
    const PolygonMeshStreamId_t patchUVs =
        mesh.m_FaceVertexData.GetSubdivisionLayout().GetStreamBySemantic(SubdivisionSemantic::Texcoord);
    environment.m_nFlags =
        uvs.empty() ? environment.m_nFlags & ~uint32_t(RTENV_VERTEX_UVS) : environment.m_nFlags | RTENV_VERTEX_UVS;
    const Vector linear = SrgbColorToLinear(color);
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    environment.ReserveTriangleColors(CountTriangles(mesh, faces).triangles);

    CUtlVector<Vector2D> cornerUVs;
    CUtlVector<int> corners;
    for (const FaceHandle_t face : faces) {
        const int material = GetFaceMaterialIndex(mesh, face);
        const uint32_t faceFlags = GetFaceFlags(mesh, face);
        if (material < 0 || faceFlags & (MAPFACE_HIDDEN | MAPFACE_HIDDEN_TOO)) continue;
        const CUtlVector<CTolmerPolyMesh::MaterialSlot>& slots = mesh.GetMaterialSlots();
        uint16_t flags = slots.IsValidIndex(material) ? slots[material].flags : 0;
        if (faceFlags & MAPFACE_HIDDEN_FOR_BUILD) flags |= 32;
        const auto resource = reinterpret_cast<uint64_t>(mesh.GetMaterialResource(material).Get());
        const auto add = [&](std::span<const Vector> points,
                             std::span<const Vector2D>
                                 texcoords,
                             std::span<const int>
                                 indices) {
            for (size_t i = 0; i + 2 < indices.size(); i += 3) {
                const auto [a, b, c] = std::array{size_t(indices[i]), size_t(indices[i + 1]), size_t(indices[i + 2])};
                const int triangle =
                    environment.AddTriangle(int(face.id), points[a], points[b], points[c], linear, flags, resource);
                if (texcoords.size() == points.size())
                    environment.SetTriangleUVs(triangle, texcoords[a], texcoords[b], texcoords[c]);
            }
        };
        if (const int level = mesh.GetFaceSubdivisionLevel(face); level > 0) {
            for (const HalfEdgeHandle_t corner : mesh.Loop(face))
                add(GetDisplacedPatchPositions(mesh, corner),
                    mesh.m_FaceVertexData.GetPatch<Vector2D>(patchUVs, mesh.GetFaceVertexDataIndex(corner)),
                    GetSubdivisionGridIndices(level));
            continue;
        }
        const CUtlVector<Vector> points = GetFaceVertexPositions(mesh, face);
        cornerUVs.clear();
        if (!uvs.empty())
            for (const HalfEdgeHandle_t corner : mesh.Loop(face))
                cornerUVs.push_back(uvs[size_t(mesh.GetFaceVertexDataIndex(corner))]);
        corners.resize(size_t(MaxTriangulationSize(points.size())));
        corners.resize(size_t(TriangulatePolygonWithOwnNormal(points, corners)));
        add(points, cornerUVs, corners);
    }
    environment.SetupAccelerationStructure();
}

bool CMeshRayTraceCache::Update(const CTolmerPolyMesh& mesh) {
    // Positions, flags and topology, and which materials the faces have.
    const uint64_t stamp = mesh.GetChangeStamps()[1] + mesh.GetChangeStamps()[3];
    if (stamp == m_nStamp) return false;
    m_nStamp = stamp;
    m_Environment.m_nFlags |= RTENV_LARGE_LEAVES;
    BuildMeshRayTracingEnvironment(mesh, m_Color, m_Environment);
    m_Environment.MarkOutOfDate();
    return true;
}

void CMeshRayTraceCache::SetColor(const Color& color) {
    m_Color = color;
    std::ranges::fill(m_Environment.m_TriangleColors, SrgbColorToLinear(color));
}

void CMeshRayTraceCache::SetFlags(uint32_t flags) {
    m_Environment.m_nFlags = flags | RTENV_LARGE_LEAVES | (m_Environment.m_nFlags & RTENV_VERTEX_UVS);
}

// --- Hits -----------------------------------------------------------------------------------------------

bool CMeshRayTraceCache::TraceRays(const CTolmerPolyMesh& mesh, CHitTestQuery& query, void* owner) {
    Update(mesh);
    RayQuery options{.excludeFlags = query.HasFlag(HITTEST_NO_TOOL_MATERIALS) ? 0x100u : 0, // as MapMaterialFlags_t
                     .cull = query.HasFlag(HITTEST_BOTH_SIDES)   ? RayCull::None
                             : query.HasFlag(HITTEST_BACK_SIDES) ? RayCull::Front
                                                                 : RayCull::Back};
    const std::vector<Ray_t>& rays = query.GetRays();
    std::vector<HitTestResult_t> faces;
    RayPacketHitList hits;
    for (size_t first = 0; first < rays.size(); first += 4) {
        RayPacket4 packet;
        for (size_t lane = 0; lane < 4; ++lane) {
            const Ray_t& ray = rays[std::min(first + lane, rays.size() - 1)];
            packet.SetRay(int(lane), ray.start + ray.startOffset, VectorNormalized(ray.delta));
            options.tmax[lane] = Vector(ray.delta).Length();
        }
        hits.Clear();
        m_Environment.TraceRayPacketAllHits(packet, hits, options);
        hits.BuildLaneLists();
        for (size_t lane = 0; lane < 4 && first + lane < rays.size(); ++lane) {
            const Ray_t& ray = rays[first + lane];
            const float length = Vector(ray.delta).Length();
            for (const RayHit& hit : hits.m_Lanes[lane]) {
                if (!hit.IsHit() || !(hit.distance <= length)) continue;
                const auto face = uint32_t(m_Environment.m_Triangles[hit.triangle].id);
                const bool isHidden = !IsMaterialVisible(mesh, GetFaceMaterialIndex(mesh, FaceHandle_t{face}));
                if (isHidden && !query.HasFlag(HITTEST_HIDDEN_MATERIALS)) continue;
                HitTestResult_t result{.owner = owner, .part = face, .fraction = hit.distance / length};
                result.position = ray.start + ray.startOffset + VectorNormalized(ray.delta) * hit.distance;
                result.normal = hit.normal;
                const auto known =
                    rays.size() > 1 ? std::ranges::find(faces, result.part, &HitTestResult_t::part) : faces.end();
                if (known == faces.end())
                    faces.push_back(std::move(result));
                else if (result.fraction < known->fraction)
                    *known = std::move(result);
                if (!query.HasFlag(HITTEST_THROUGH)) break;
            }
            if (query.HasFlag(HITTEST_SINGLE) && !faces.empty()) first = rays.size(), lane = 4;
        }
    }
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
        const auto addPoint = [&](const Vector& point) {
            const Vector moved = transform.TransformVector(point);
            faceBox.AddPoint(moved);
            hasPointInside = hasPointInside || box.ContainsPoint(moved);
        };
        for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
            addPoint(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)));
            if (mesh.GetFaceSubdivisionLevel(face) > 0)
                for (const Vector& point : GetDisplacedPatchPositions(mesh, corner)) addPoint(point);
        }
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
            const Vector along = VectorNormalized(transform.RotateVector({tangent.x, tangent.y, tangent.z}));
            samples.push_back({transform.TransformVector(position),
                               VectorNormalized(transform.RotateVector(normal)),
                               {along.x, along.y, along.z, tangent.w},
                               corner});
        };
    for (const HalfEdgeHandle_t corner : corners) {
        const auto index = size_t(mesh.GetFaceVertexDataIndex(corner));
        if (const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner); !points.IsEmpty()) {
            const SubdivisionGrid<Vector> gridNormals = ComputeDisplacedPatchNormals(mesh, corner);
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
