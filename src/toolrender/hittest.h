#pragma once
// What lies under the mouse: one or more rays that go from object to object and collect what they hit.
//
// An object with a space of its own moves the query there and back again:
//
//     query.Transform(toLocal);
//     TestTriangles(query);
//     query.Transform(toWorld);

#include "mathlib/aabb.h"
#include "mathlib/matrix.h"
#include "mathlib/ray.h"

#include <span>
#include <vector>

class RayTracingEnvironment;

enum HitTestFlags_t : uint32_t {
    HITTEST_BOTH_SIDES = 0x1,
    HITTEST_BACK_SIDES = 0x2,       // instead of the front sides
    HITTEST_ENTER_INSTANCES = 0x10, // finds what they show instead of them
    HITTEST_SINGLE = 0x20,          // the first ray that hits anything decides
    HITTEST_NO_TOOL_MATERIALS = 0x200,
    HITTEST_HIDDEN_MATERIALS = 0x2000, // hits these, too
    HITTEST_THROUGH = 0x4000,          // all that lies behind one another
};                                     // the other bits are those of the objects

struct HitTestResult_t {
    void* owner = nullptr; // the object that was hit
    uint64_t part = 0;     // of it: a face, a material
    uint32_t id = 0;
    float fraction = 0; // along the ray
    Vector position{}, normal{};
    std::vector<void*> path{}; // the objects through which it is seen, the outermost first
};

class CHitTestQuery {
public:
    explicit CHitTestQuery(const Ray_t& ray, uint32_t flags = 0) : m_nFlags(flags), m_Rays{ray} {}
    explicit CHitTestQuery(std::vector<Ray_t> rays, uint32_t flags = 0) : m_nFlags(flags), m_Rays(std::move(rays)) {}

    bool HasFlag(HitTestFlags_t flag) const { return m_nFlags & flag; }
    uint32_t GetFlags() const { return m_nFlags; }
    const std::vector<Ray_t>& GetRays() const { return m_Rays; }
    const std::vector<HitTestResult_t>& GetResults() const { return m_Results; }

    bool RaysIntersectBox(const AABB_t& box) const; // within their length
    void Transform(const matrix3x4_t& matrix);      // what was hit already moves, too
    void AddHit(HitTestResult_t hit);               // its normal gets length 1
    void RemoveHit(int index);
    void HitTestBox(const AABB_t& box, void* owner);                     // the first ray that hits it counts
    void HitTestTriangles(std::span<const Vector> corners, void* owner); // from both sides
    // Triangles with the same user value are one part, and give the nearest hit.
    void TraceRayTracer(const RayTracingEnvironment& environment, void* owner, uint32_t id = 0);

private:
    uint32_t m_nFlags;
    std::vector<Ray_t> m_Rays;
    std::vector<HitTestResult_t> m_Results;
};
