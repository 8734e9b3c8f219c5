#include "mapdoc/worldraytrace.h"

#include "mapconvars.h"
#include "mapdoc/instance.h"

CMapWorldRayTracing::CMapWorldRayTracing(CMapWorld& world) : m_World(world) {
    for (const CMapNode* node : world.GetAllChildren(MAPWALK_SKIP_WORLDS)) MarkChanged(*node);
}

void CMapWorldRayTracing::MarkChanged(const CMapNode& node) { m_Changed.insert(node.GetHandle()); }

// --- Placing --------------------------------------------------------------------------------------------

// Where something that belongs to the node stands: once for each way in which the world shows it.
static void CollectPlacements(const CMapNode& node, const matrix3x4_t& matrix, std::vector<matrix3x4_t>& placements,
                              int depth = 0) {
    if (depth > 32) return; // instances that show one another
    const CMapWorld* world = node.GetParentWorld();
    bool isSeenItself = true;
    for (const CMapNode* level = &node; level && level != world && isSeenItself; level = level->GetParent()) {
        for (const CMapInstance* instance : level->GetReferencingInstances()) {
            if (instance->GetParentWorld() != world) continue;
            matrix3x4_t moved;
            ConcatTransforms(level->GetInverseTransformMatrix(), matrix, moved);
            ConcatTransforms(instance->GetTransformMatrix(), moved, moved);
            CollectPlacements(*instance, moved, placements, depth + 1);
        }
        isSeenItself = level->GetInstanceReferenceCount() == 0;
    }
    if (isSeenItself) placements.push_back(matrix);
}

void CMapWorldRayTracing::RemoveInstances(DmElementHandle_t node) {
    const auto found = m_Instances.find(node);
    if (found == m_Instances.end()) return;
    for (RayTracingInstance_t* instance : found->second) m_Environment.RemoveInstance(instance);
    m_Instances.erase(found);
}

// Calls `place` with what the instance shows of another world's nodes, and where.
template <class Place>
static void ForEachForeignNode(const CMapInstance& instance, const matrix3x4_t& toWorld, const Place& place,
                               int depth = 0) {
    CMapNode* target = instance.GetTarget();
    if (!target || depth > 32) return;
    matrix3x4_t content;
    ConcatTransforms(toWorld, instance.GetContentTransform(), content);
    CUtlVector<CMapNode*> nodes = target->GetAllChildren(MAPWALK_SKIP_WORLDS);
    nodes.push_back(target);
    for (CMapNode* node : nodes) {
        matrix3x4_t matrix;
        ConcatTransforms(content, node->GetTransformMatrix(), matrix);
        place(*node, matrix);
        if (const auto* inner = ElementCast<CMapInstance>(node)) ForEachForeignNode(*inner, content, place, depth + 1);
    }
}

void CMapWorldRayTracing::PlaceNode(CMapNode& node) {
    const auto* shown = ElementCast<CMapInstance>(&node);
    const CMapNode* target = shown ? shown->GetTarget() : nullptr;
    if (target && !target->IsWorld() && target->GetParentWorld() != &m_World)
        return ForEachForeignNode(*shown, g_MatrixIdentity, [&](CMapNode& part, const matrix3x4_t& matrix) {
            RayTracingEnvironment* environment = part.UpdateRayTraceGeometry();
            if (!environment) return;
            environment->m_pUserData = &part;
            if (RayTracingInstance_t* instance = m_Environment.AddInstance(environment, matrix))
                m_Instances[node.GetHandle()].push_back(instance);
        });
    RayTracingEnvironment* environment = node.UpdateRayTraceGeometry();
    matrix3x4_t matrix = node.GetTransformMatrix();
    if (environment) {
        environment->m_pUserData = &node;
    } else if (const auto* instance = ElementCast<CMapInstance>(&node); instance && instance->GetTargetWorld()) {
        CMapWorld& target = *instance->GetTargetWorld(); // the map of a prefab
        if (target.HasTileObjects()) return;             // of which only single tiles are placed
        environment = &target.GetRayTracing().Update();
        ConcatTransforms(matrix, target.GetInverseTransformMatrix(), matrix);
    }
    if (!environment) return;
    std::vector<matrix3x4_t> placements;
    CollectPlacements(node, matrix, placements);
    for (const matrix3x4_t& placement : placements)
        if (RayTracingInstance_t* instance = m_Environment.AddInstance(environment, placement))
            m_Instances[node.GetHandle()].push_back(instance);
}

RayTracingEnvironment& CMapWorldRayTracing::Update() {
    std::unordered_set<DmElementHandle_t> changed = std::exchange(m_Changed, {});
    // What instances repeat moves with them and with what they show.
    const bool movesOthers = std::ranges::any_of(changed, [](DmElementHandle_t handle) {
        const auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        return node && (node->IsInstance() || node->GetInstanceReferenceCount(MAPINSTANCE_ANY) > 0);
    });
    if (movesOthers)
        for (const CMapNode* node : m_World.GetAllChildren(MAPWALK_SKIP_WORLDS)) changed.insert(node->GetHandle());
    for (const DmElementHandle_t handle : changed) {
        RemoveInstances(handle);
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        if (node && node->GetParentWorld() == &m_World) PlaceNode(*node);
    }
    for (const CMapWorld* world : m_World.GetSubWorlds()) const_cast<CMapWorld*>(world)->GetRayTracing().Update();
    m_Environment.UpdateAccelerationStructure();
    return m_Environment;
}

// --- Tracing --------------------------------------------------------------------------------------------

std::vector<std::optional<MapTraceHit_t>> CMapWorldRayTracing::TraceRays(std::span<const Ray_t> rays,
                                                                         uint32_t excludeFlags) {
    Update();
    std::vector<RayHit> hits(rays.size());
    RayTracingBatch batch{.cull = RayCull::Back, .excludeFlags = excludeFlags};
    for (size_t i = 0; i < rays.size(); ++i) {
        const Vector start = rays[i].start + rays[i].startOffset;
        m_Environment.AddRayToBatch(batch, start, start + rays[i].delta, &hits[i]);
    }
    m_Environment.FlushRayBatch(batch);

    std::vector<std::optional<MapTraceHit_t>> results(rays.size());
    for (size_t i = 0; i < rays.size(); ++i) {
        if (!hits[i].IsHit()) continue;
        const Vector delta = rays[i].delta;
        const float fraction = hits[i].distance / delta.Length();
        results[i] = {fraction,
                      rays[i].start + rays[i].startOffset + delta * fraction,
                      hits[i].normal,
                      static_cast<CMapNode*>(hits[i].environment->m_pUserData),
                      reinterpret_cast<const ResourceBinding_t*>(hits[i].userValue)};
    }
    return results;
}

std::optional<MapTraceHit_t> CMapWorldRayTracing::TraceLine(const Vector& start, const Vector& direction, float length,
                                                            uint32_t excludeFlags) {
    Ray_t ray;
    ray.start = VectorAligned{start};
    ray.delta = VectorAligned{VectorNormalized(direction) * length};
    return TraceRays({&ray, 1}, excludeFlags)[0];
}

std::vector<std::vector<RayHit>> TraceRaysAlongDirection(const RayTracingEnvironment& world, const Vector& direction,
                                                         std::span<const Vector> points, float radius,
                                                         uint32_t excludeFlags) {
    constexpr float kReach = 32768;
    const Vector along = VectorNormalized(direction);
    Vector offsets[4];
    if (tolmer_world_trace_multisample.GetOrDefault()) {
        const Vector size(std::abs(along.x), std::abs(along.y), std::abs(along.z));
        const Vector axis = size.z <= std::min(size.x, size.y) ? Vector(0, 0, 1)
                            : size.x >= size.y                 ? Vector(0, 1, 0)
                                                               : Vector(1, 0, 0);
        const Vector u = VectorNormalized(CrossProduct(along, axis)), v = VectorNormalized(CrossProduct(along, u));
        const Vector across = VectorNormalized(u + v) * radius, other = VectorNormalized(v - u) * radius;
        offsets[0] = across, offsets[1] = -across, offsets[2] = other, offsets[3] = -other;
    }
    const RayQuery query{.excludeFlags = excludeFlags, .tmax = {kReach, kReach, kReach, kReach}};
    std::vector<std::vector<RayHit>> results(points.size());
    RayPacketHitList hits;
    for (size_t i = 0; i < points.size(); ++i) {
        RayPacket4 rays;
        for (int lane = 0; lane < 4; ++lane) rays.SetRay(lane, points[i] + offsets[lane], along);
        hits.Clear();
        world.TraceRayPacketAllHits(rays, hits, query);
        hits.BuildLaneLists();
        const int lanes = tolmer_world_trace_multisample.GetOrDefault() ? 4 : 1; // else all are the same
        for (int lane = 0; lane < lanes; ++lane)
            results[i].insert(results[i].end(), hits.m_Lanes[lane].begin(), hits.m_Lanes[lane].end());
        std::ranges::stable_sort(results[i], {}, &RayHit::distance);
    }
    return results;
}
