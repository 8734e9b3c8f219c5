#pragma once
// Rays through everything that a map shows, with what its instances and prefabs repeat.
//
//     if (auto hit = world->GetRayTracing().TraceLine(eye, forward, 4096)) Select(hit->node);
//
// The first question takes the time that it takes to prepare the map. After that, only what has changed is prepared
// again.

#include "datamodel/element.h"
#include "mathlib/ray.h"
#include "morv0/containers.h"
#include "raytrace/raytrace.h"

#include <optional>
#include <unordered_set>

class CMapNode;
class CMapWorld;

struct MapTraceHit_t {
    float fraction = 0; // of the ray
    Vector position, normal;
    CMapNode* node = nullptr;
    const struct ResourceBinding_t* material = nullptr;
};

class CMapWorldRayTracing {
public:
    explicit CMapWorldRayTracing(CMapWorld& world);

    // The nearest hits. What has one of the flags is left out: CMapMeshBase::ComputeBuildFlags and material flags.
    std::vector<std::optional<MapTraceHit_t>> TraceRays(std::span<const Ray_t> rays, uint32_t excludeFlags = 0);
    std::optional<MapTraceHit_t> TraceLine(const Vector& start, const Vector& direction, float length,
                                           uint32_t excludeFlags = 0);
    // All of it, up to date.
    RayTracingEnvironment& Update();
    void MarkChanged(const CMapNode& node); // it has come, gone, moved, or looks different

private:
    std::unordered_set<DmElementHandle_t> TakeChanged();
    void RemoveInstances(DmElementHandle_t node);
    void PlaceNode(CMapNode& node);

    CMapWorld& m_World;
    RayTracingEnvironment m_Environment;
    std::unordered_map<DmElementHandle_t, std::vector<RayTracingInstance_t*>> m_Instances;
    // What nodes showed when they were placed: the targets of instances, and worlds of other maps.
    std::unordered_map<DmElementHandle_t, DmElementHandle_t> m_Shown;
    CUtlOrderedSet<DmElementHandle_t> m_ShownWorlds;
    std::unordered_set<DmElementHandle_t> m_Changed;
};

// Everything that lies in that direction from each point, the nearest first. Four rays beside each point are traced, so
// that none slips through where triangles meet.
std::vector<std::vector<RayHit>> TraceRaysAlongDirection(const RayTracingEnvironment& world, const Vector& direction,
                                                         std::span<const Vector> points, float radius,
                                                         uint32_t excludeFlags = 0);
