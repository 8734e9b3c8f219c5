/*
 * Keeps the ray tracing scene of one world in step with its nodes and traces rays through it.
 * Changed nodes are collected by MarkChanged; Update widens this set by what is seen through them,
 * takes their old instances out and places them anew, once for each path by which they are seen.
 * Maps shown inside this one have scenes of their own, which are nested as single instances.
 * TraceRays updates before tracing, while TraceRaysAlongDirection takes a finished scene and
 * relies on its caller for that.
 */
#include "mapdoc/worldraytrace.h"

#include "mapconvars.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapdoc.h"

// Marks the nodes without placing them. The first Update does the work.
CMapWorldRayTracing::CMapWorldRayTracing(CMapWorld& world) : m_World(world) {
    for (const CMapNode* node : world.GetAllChildren(MAPWALK_SKIP_WORLDS)) MarkChanged(*node);
}

void CMapWorldRayTracing::MarkChanged(const CMapNode& node) {
    m_Changed.insert(node.GetHandle());
    if (ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&node))) // whose class and keys decide what its meshes are
        node.ForEachChildNode([this](CMapNode& child) {
            if (child.GetMeshNode()) m_Changed.insert(child.GetHandle());
        });
}

// With all that is seen through the changed nodes, or was when they were placed: it may be seen at other places now.
std::unordered_set<DmElementHandle_t> CMapWorldRayTracing::TakeChanged() {
    std::unordered_set<DmElementHandle_t> changed = std::exchange(m_Changed, {}), seen;
    // Walks through what is seen from top and adds it. The separate set seen stops second visits;
    // changed can't serve for this, as a node that was marked before would end the walk although
    // its content hasn't been added.
    const auto addSeen = [&](CMapNode* top) {
        if (!top) return;
        VisitSeenNodes(*top, [&](CMapNode& node, const CMapInstancePath&, const matrix3x4_t&) {
            if (node.GetParentWorld() != &m_World) return false; // it is placed with the instance
            changed.insert(node.GetHandle());
            return seen.insert(node.GetHandle()).second;
        });
    };
    // Goes over a copy, because addSeen inserts into changed and that may invalidate its
    // iterators.
    for (const DmElementHandle_t handle : std::vector(changed.begin(), changed.end())) {
        // An instance may have another target by now or be deleted. Its former content is found
        // through what was noted when it was placed.
        if (const auto shown = m_Shown.find(handle); shown != m_Shown.end())
            addSeen(g_pDataModel->GetElement<CMapNode>(shown->second));
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        if (const auto* instance = ElementCast<CMapInstance>(node)) addSeen(instance->GetTarget());
        if (node && node->IsInstanceTarget(MAPINSTANCE_ANY)) addSeen(node);
    }
    return changed;
}

// --- Placing --------------------------------------------------------------------------------------------

void CMapWorldRayTracing::RemoveInstances(DmElementHandle_t node) {
    // Erased even if no instance is found, since PlaceNode notes what a node shows before it knows
    // whether anything can be placed.
    m_Shown.erase(node);
    const auto found = m_Instances.find(node);
    if (found == m_Instances.end()) return;
    for (RayTracingInstance_t* instance : found->second) m_Environment.RemoveInstance(instance);
    m_Instances.erase(found);
}

// Adds to the instances of the node, so the old ones have to be removed first or the geometry
// would be there twice.
void CMapWorldRayTracing::PlaceNode(CMapNode& node) {
    const auto place = [&](RayTracingEnvironment* environment, const matrix3x4_t& matrix) {
        // Nothing is recorded when no instance was made, so the lists hold no null pointers.
        if (RayTracingInstance_t* instance = m_Environment.AddInstance(environment, matrix))
            m_Instances[node.GetHandle()].push_back(instance);
    };
    const auto placeGeometry = [&](CMapNode& seen, const CMapInstancePath& view, const matrix3x4_t& toWorld) {
        RayTracingEnvironment* environment = seen.UpdateRayTraceGeometry(view);
        if (!environment) return;
        // GetHitNode reads this back to find the node that a ray has hit.
        environment->m_pUserData = &seen;
        matrix3x4_t matrix;
        ConcatTransforms(toWorld, seen.GetScaledTransformMatrix(), matrix);
        place(environment, matrix);
    };
    const auto* instance = ElementCast<CMapInstance>(&node);
    const CMapNode* target = instance ? instance->GetTarget() : nullptr;
    CMapWorld* map = GetMapShownBy(node);
    // Noted even for hidden nodes, so that TakeChanged can follow the link later.
    if (const CMapNode* shown = instance ? target : map) m_Shown[node.GetHandle()] = shown->GetHandle();
    for (const CMapInstancePath& path : node.GetInstancePaths(MapPaths::All, &m_World)) {
        if (!std::ranges::all_of(path, &CMapNode::IsVisible)) continue; // a hidden mesh itself is one with a flag
        const matrix3x4_t toWorld = GetInstancePathTransform(path, &node);
        placeGeometry(node, path, toWorld);
        if (map && !instance) place(&map->GetRayTracing().Update(), toWorld); // it stands there as it is
        // A target in this world is placed by its own call, with the paths that lead through this
        // instance. Content from elsewhere isn't among this world's nodes and has to be placed
        // here.
        const bool placesOthers = target && instance->ShowsContent() && target->GetParentWorld() != &m_World;
        if (!placesOthers) continue;
        matrix3x4_t content;
        ConcatTransforms(toWorld, instance->GetContentTransform(), content);
        if (map) {
            // The other map's scene is brought up to date and then placed as a whole, instead of
            // node by node.
            place(&map->GetRayTracing().Update(), content);
            continue;
        }
        VisitSeenNodes(
            *const_cast<CMapNode*>(target),
            [&](CMapNode& seen, const CMapInstancePath& inner, const matrix3x4_t& toPlace) {
                // Leaves out what a hidden instance would show. Other hidden nodes still go on to
                // placeGeometry.
                if (seen.IsInstance() && !seen.IsVisible()) return false;
                // The full view is the path to this instance followed by the path inside its
                // target.
                CMapInstancePath view = path;
                view.insert(view.end(), inner.begin(), inner.end());
                placeGeometry(seen, view, toPlace);
                return true;
            },
            content);
    }
}

RayTracingEnvironment& CMapWorldRayTracing::Update() {
    std::unordered_set<DmElementHandle_t> changed = TakeChanged();
    for (const DmElementHandle_t handle : changed) {
        // Comes before the lookup, because nodes that were deleted or moved to another world have
        // to lose their instances too.
        RemoveInstances(handle);
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        if (node && node->GetParentWorld() == &m_World) PlaceNode(*node);
    }
    if (!changed.empty()) {
        m_ShownWorlds.RemoveAll();
        for (const auto& [node, shown] : m_Shown)
            if (g_pDataModel->GetElement<CMapWorld>(shown)) m_ShownWorlds.Add(shown);
    }
    // Done even if nothing changed here, since the shown maps change on their own. It has to
    // precede the building of this scene, which contains theirs.
    for (const DmElementHandle_t handle : m_ShownWorlds)
        if (auto* world = g_pDataModel->GetElement<CMapWorld>(handle)) world->GetRayTracing().Update();
    m_Environment.UpdateAccelerationStructure();
    if (m_Environment.TakeLostEnvironments()) {
        // A model that shows other meshes now, or was loaded anew, has other triangles.
        std::vector<CMapNode*> outdated;
        // Collected first, because placing the nodes again changes m_Instances. An instance whose
        // environment is gone has a null pointer there.
        for (const auto& [handle, instances] : m_Instances)
            if (!std::ranges::all_of(instances, &RayTracingInstance_t::m_pEnvironment))
                outdated.push_back(g_pDataModel->GetElement<CMapNode>(handle));
        for (CMapNode* node : outdated) {
            if (!node || node->GetParentWorld() != &m_World) continue;
            RemoveInstances(node->GetHandle());
            PlaceNode(*node);
            changed.insert(node->GetHandle());
        }
        // The nodes placed just now aren't in the structure that was built above.
        m_Environment.UpdateAccelerationStructure();
    }
    // Nodes that were placed again for lost environments count as changes too. While the document
    // loads, no event is sent.
    if (const CMapDoc* document = changed.empty() ? nullptr : m_World.GetMapDoc())
        if (!document->IsLoading()) document->FireEvent(kRayTracingUpdated);
    return m_Environment;
}

// --- Tracing --------------------------------------------------------------------------------------------

// Models share the triangles of their meshes, and say at each of these to whom they belong.
static CMapNode* GetHitNode(const RayHit& hit) {
    // A value at the instance takes precedence. Without one, the geometry belongs to the node
    // noted at its environment.
    const uint64_t owner = hit.instance ? hit.instance->m_nUserValue : 0;
    return owner ? reinterpret_cast<CMapNode*>(owner) : static_cast<CMapNode*>(hit.environment->m_pUserData);
}

std::vector<std::optional<MapTraceHit_t>> CMapWorldRayTracing::TraceRays(std::span<const Ray_t> rays,
                                                                         uint32_t excludeFlags) {
    Update();
    // Sized before the loop, as the batch keeps pointers to the elements until it is flushed.
    std::vector<RayHit> hits(rays.size());
    RayTracingBatch batch{.cull = RayCull::Back, .excludeFlags = excludeFlags};
    for (size_t i = 0; i < rays.size(); ++i) {
        const Vector start = rays[i].start + rays[i].startOffset;
        m_Environment.AddRayToBatch(batch, start, start + rays[i].delta, &hits[i]);
    }
    m_Environment.FlushRayBatch(batch);

    std::vector<std::optional<MapTraceHit_t>> results(rays.size());
    for (size_t i = 0; i < rays.size(); ++i) {
        // Rays that hit nothing leave an empty result, so results keep the indexes of the rays.
        if (!hits[i].IsHit()) continue;
        const Vector delta = rays[i].delta;
        // Turns the distance into a part of the ray: a hit at 50 on a ray of length 200 gives
        // 0.25, and the position is the start plus a quarter of delta.
        const float fraction = hits[i].distance / delta.Length();
        results[i] = {fraction,
                      rays[i].start + rays[i].startOffset + delta * fraction,
                      hits[i].normal,
                      GetHitNode(hits[i]),
                      reinterpret_cast<const ResourceBinding_t*>(hits[i].userValue)};
    }
    return results;
}

std::optional<MapTraceHit_t> CMapWorldRayTracing::TraceLine(const Vector& start, const Vector& direction, float length,
                                                            uint32_t excludeFlags) {
    Ray_t ray;
    ray.start = VectorAligned{start};
    // The direction may have any length but zero, as it is normalized before it is scaled.
    ray.delta = VectorAligned{VectorNormalized(direction) * length};
    return TraceRays({&ray, 1}, excludeFlags)[0];
}

// Collects the hits along the whole ray instead of the nearest one, up to kReach, and returns a
// list for each point in the order of the points.
std::vector<std::vector<RayHit>> TraceRaysAlongDirection(const RayTracingEnvironment& world, const Vector& direction,
                                                         std::span<const Vector> points, float radius,
                                                         uint32_t excludeFlags) {
    constexpr float kReach = 32768;
    const Vector along = VectorNormalized(direction);
    Vector offsets[4];
    if (tolmer_world_trace_multisample.GetOrDefault()) {
        // Takes the axis along which the direction has its smallest part, so the cross product
        // can't vanish. For (0, 0, -1) this is y, which gives u = (1, 0, 0) and v = (0, -1, 0);
        // the four offsets then lie on the diagonals between these, at the given radius.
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
    // Four rays are traced at once: those beside one point, or those of four points.
    const bool isMultisample = tolmer_world_trace_multisample.GetOrDefault();
    const bool isPacked = !isMultisample && tolmer_world_trace_pack_rays.GetOrDefault();
    for (size_t first = 0; first < points.size(); first += isPacked ? 4 : 1) {
        const auto pointOf = [&](int lane) { return isPacked ? first + size_t(lane) : first; };
        RayPacket4 rays;
        // Spare lanes wrap around to the first points. With 6 points the second packet holds
        // points 4, 5, 0 and 1, and the hits of the last two are dropped below, as their numbers 6
        // and 7 are past the end.
        for (int lane = 0; lane < 4; ++lane)
            rays.SetRay(lane, points[pointOf(lane) % points.size()] + offsets[lane], along);
        hits.Clear();
        world.TraceRayPacketAllHits(rays, hits, query);
        hits.BuildLaneLists();
        // When neither option is on, the lanes belong to the same point and one of them is enough.
        for (int lane = 0; lane < (isMultisample || isPacked ? 4 : 1); ++lane)
            if (const size_t point = pointOf(lane); point < points.size())
                results[point].insert(results[point].end(), hits.m_Lanes[lane].begin(), hits.m_Lanes[lane].end());
    }
    // The hits of a point may come from four lanes one after another, so they are merged by
    // distance here. Equal distances keep the order of the lanes.
    for (std::vector<RayHit>& hitsOfPoint : results) std::ranges::stable_sort(hitsOfPoint, {}, &RayHit::distance);
    return results;
}
