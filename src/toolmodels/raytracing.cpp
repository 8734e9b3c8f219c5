/*
 * Answers rays against a model's triangles in two ways. CModelRayTracing keeps the bind pose: it
 * fetches the shown meshes when first asked, places them in one environment for each view, and can
 * also trace them itself. HitTestPosedModel keeps nothing and skins the vertices for the given
 * pose on each call. Both hit tests add at most one hit, the nearest, and name its part by the
 * material's pointer.
 */
#include "toolmodels/raytracing.h"

#include "iface/globals.h"
#include "mathlib/ray.h"
#include "modeldata/resourcedata.h"
#include "toolmodels/modelinstance.h"
#include "toolmodels/skinning.h"

#include <set>

static uint64_t GetPart(const MeshGeometry_t& part) { return reinterpret_cast<uint64_t>(part.material.Get()); }

void CModelRayTracing::SetMeshes(const CStrongHandle<InfoForResourceTypeCModel>& model, uint64_t groups) {
    std::scoped_lock lock(m_Mutex);
    // Views go before meshes, because their environments point into those of the meshes. The new
    // meshes are fetched only when somebody asks.
    m_Views.clear();
    m_Meshes.clear();
    m_hModel = model;
    m_nGroups = groups;
    m_bFetched = false;
}

void CModelRayTracing::Fetch() {
    if (m_bFetched) return;
    // Set before the checks, so a model without data isn't tried again until the next SetMeshes.
    // Callers hold the lock.
    m_bFetched = true;
    const CModel* model = GetResourceData(m_hModel);
    if (!model || !g_pMeshSystem) return;
    for (int i = 0; i < model->m_Meshes.Count(); ++i)
        if (IsMeshShown(*model, i, m_nGroups))
            if (auto mesh = g_pMeshSystem->GetRayTracing(m_hModel, i)) m_Meshes.emplace_back(i, std::move(mesh));
}

static std::unique_ptr<RayTracingEnvironment>
PlaceMeshes(std::span<const std::pair<int, std::shared_ptr<IMeshRayTracing>>> meshes) {
    auto environment = std::make_unique<RayTracingEnvironment>();
    for (const auto& [number, mesh] : meshes) {
        RayTracingEnvironment& triangles = mesh->GetEnvironment();
        // Many triangles share a value; the set leaves each once and in order: 2, 0, 2 becomes 0,
        // 2.
        const std::set<uint64_t> values(triangles.m_TriangleUserValues.begin(), triangles.m_TriangleUserValues.end());
        // One instance for each mesh and in the same order, since GetEnvironment finds them by
        // index.
        environment->AddInstance(&triangles, g_MatrixIdentity)->m_RemapFrom.assign(values.begin(), values.end());
    }
    environment->UpdateAccelerationStructure();
    return environment;
}

RayTracingEnvironment*
CModelRayTracing::GetEnvironment(const void* owner,
                                 const std::function<CResourceHandle(const CResourceHandle& material)>& getSeen,
                                 const std::string& view) {
    std::scoped_lock lock(m_Mutex);
    Fetch();
    if (m_Meshes.empty()) return nullptr;
    // Each view has an environment of its own, because the materials seen are written into its
    // instances. It stays owned here, so the returned pointer ends with SetMeshes or
    // ForgetEnvironments.
    std::unique_ptr<RayTracingEnvironment>& environment = m_Views[view];
    if (!environment) environment = PlaceMeshes(m_Meshes);
    for (size_t i = 0; i < m_Meshes.size(); ++i) {
        const auto& [number, mesh] = m_Meshes[i];
        const std::span<const MeshGeometry_t> parts = g_pMeshSystem->GetGeometry(m_hModel, number);
        RayTracingInstance_t& placed = *environment->Instances()[int(i)];
        placed.m_nUserValue = reinterpret_cast<uint64_t>(owner);
        // Filled again on each call, also for a known view, as the owner and the seen materials
        // may differ. Entry n of m_RemapTo belongs to entry n of m_RemapFrom, so each value must
        // push exactly one.
        placed.m_RemapTo.clear();
        for (const uint64_t value : placed.m_RemapFrom) {
            // A negative number becomes a huge one here and fails the comparison below, which
            // gives an empty handle.
            const auto drawCall = size_t(mesh->GetDrawCall(uint32_t(value)));
            const CResourceHandle seen =
                drawCall < parts.size() ? getSeen(parts[drawCall].material) : CResourceHandle();
            placed.m_RemapTo.push_back(reinterpret_cast<uint64_t>(seen.Get()));
        }
    }
    return environment.get();
}

void CModelRayTracing::ForgetEnvironments() {
    std::scoped_lock lock(m_Mutex);
    // The fetched meshes stay, so the next GetEnvironment only has to place them again.
    m_Views.clear();
}

void CModelRayTracing::HitTest(CHitTestQuery& query, void* owner) {
    std::scoped_lock lock(m_Mutex);
    Fetch();
    std::optional<HitTestResult_t> nearest;
    for (const auto& [number, mesh] : m_Meshes) {
        // A query of its own for each mesh, so that farther hits don't reach the caller's. With
        // hits at 0.6 and 0.4 only the latter is added; at equal fractions the earlier mesh stays.
        CHitTestQuery ofMesh(query.GetRays(), query.GetFlags());
        ofMesh.TraceRayTracer(mesh->GetEnvironment(), owner);
        for (HitTestResult_t hit : ofMesh.GetResults()) {
            if (nearest && nearest->fraction <= hit.fraction) continue;
            const std::span<const MeshGeometry_t> parts = g_pMeshSystem->GetGeometry(m_hModel, number);
            const int drawCall = mesh->GetDrawCall(uint32_t(hit.part));
            // Until here the part is the triangle's value, which means something only within this
            // mesh.
            hit.part = drawCall >= 0 && size_t(drawCall) < parts.size() ? GetPart(parts[size_t(drawCall)]) : 0;
            nearest = std::move(hit);
        }
    }
    if (nearest) query.AddHit(std::move(*nearest));
}

void HitTestPosedModel(const CStrongHandle<InfoForResourceTypeCModel>& model, uint64_t groups, int lod,
                       std::span<const CTransform> pose, CHitTestQuery& query, void* owner) {
    const CModel* data = GetResourceData(model);
    if (!data || !g_pMeshSystem || query.GetRays().empty()) return;
    // Only the first ray of the query is traced.
    const Ray_t& ray = query.GetRays().front();
    const bool isOneSided = !query.HasFlag(HITTEST_BOTH_SIDES), isFromBehind = query.HasFlag(HITTEST_BACK_SIDES);
    const std::vector<matrix3x4_t> bones = GetBoneMatrices(pose);
    // A fraction runs from 0 to 1 along the ray, so 2 stands for no hit yet.
    HitTestResult_t nearest{.owner = owner, .fraction = 2};
    for (int mesh = 0; mesh < data->m_Meshes.Count(); ++mesh) {
        if (!IsMeshShown(*data, mesh, groups, lod)) continue;
        const std::vector<matrix3x4_t> skin = GetSkinMatrices(*data, mesh, bones);
        for (const MeshGeometry_t& part : g_pMeshSystem->GetGeometry(model, mesh)) {
            // Skinned once for each vertex, since triangles share them.
            std::vector<Vector> positions;
            for (const MeshGeometryVertex_t& vertex : part.vertices)
                positions.push_back(GetVertexMatrix(vertex, skin).TransformVector(vertex.position));
            ForEachTriangle(part, [&](size_t first, size_t second, size_t third) {
                const Vector &a = positions[first], &b = positions[second], &c = positions[third];
                // Swapping two corners turns the triangle's facing round, so a one-sided test
                // meets the other side.
                const float fraction = isFromBehind ? IntersectRayWithTriangle(ray, a, b, c, isOneSided)
                                                    : IntersectRayWithTriangle(ray, a, c, b, isOneSided);
                // Below 0 is a miss. At equal fractions the first triangle found stays.
                if (fraction < 0 || fraction >= nearest.fraction) return;
                nearest.fraction = fraction;
                nearest.part = GetPart(part);
                // Not of unit length, and the same whichever side was hit: edges (2, 0, 0) and (0,
                // 2, 0) give (0, 0, 4).
                nearest.normal = CrossProduct(b - a, c - a);
            });
        }
    }
    // Drops the starting value as well as hits beyond the ray's end, such as 1.5.
    if (nearest.fraction > 1) return;
    nearest.position = ray.start + ray.startOffset + ray.delta * nearest.fraction;
    query.AddHit(std::move(nearest));
}
