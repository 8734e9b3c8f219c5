#pragma once
// Rays against triangles: picking, visibility, light baking.
//
//   RayTracingEnvironment scene;
//   scene.AddTriangle(id, a, b, c, color, 0, material);
//   scene.SetupAccelerationStructure();
//
//   RayTracingBatch batch;
//   scene.AddRayToBatch(batch, start, end, &hit); // any number of rays
//   scene.FlushRayBatch(batch);                   // now every hit is filled in
//
// An environment can be placed in others any number of times, each time moved, turned and scaled, so that a model's
// triangles are kept once. After changes there, call UpdateAccelerationStructure on the outermost environment.
//
// Queries may run on any number of threads while nobody changes the environment or those placed in it.

#include "mathlib/matrix.h"
#include "mathlib/vector.h"
#include "morv0/vector.h"

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

class RayTracingEnvironment;
struct RayTracingInstance_t;
struct RayTracingInstanceNode_t;
struct RayTracingBoxTree;

// Options of an environment, set before its first triangle. Queries also compare all bits of m_nFlags with their
// excludeFlags; the others are free for the owner.
enum RayTracingFlags_t : uint32_t {
    RTENV_LARGE_LEAVES = 0x10000,   // a smaller, slower tree
    RTENV_NO_COLORS = 0x20000,      // AddTriangle keeps no colour
    RTENV_NO_USER_VALUES = 0x40000, // AddTriangle keeps no user value; hits report 0
    RTENV_VERTEX_UVS = 0x80000,     // SetTriangleUVs works
};

// Options of a triangle. Queries also compare all bits with their excludeFlags; the others are free for the owner.
enum RayTracingTriangleFlags_t : uint16_t {
    RTTRI_HIT_FILTER = 0x1, // the query's hit filter is asked
    RTTRI_TWO_SIDED = 0x2,  // hit from both sides by every query
};

// A triangle as rays meet it: a plane, and the corners' weights as they change across it. For a point p of the plane,
// q = (p[c1], p[c2]) - corner1, edge1·q is the weight of the first corner and edge0·q that of the third. So each
// is 0 along the edge that it is named after, also where rounding sets in.
struct RayTracingTriangle_t {
    Vector normal; // of (P1 - P0) x (P2 - P0), length 1
    float d;       // normal·P0
    int id;        // the owner's
    Vector2D corner1;
    Vector2D edge0, edge1; // P0 to P1, P1 to P2
    uint8_t c1, c2;        // the axes that the triangle is looked at in
    uint16_t flags;

    // False for a triangle without area.
    bool GetVertices(Vector& p0, Vector& p1, Vector& p2) const;
};

// What one ray hit. Only `triangle` tells whether it hit anything: the distance of a miss means nothing.
struct RayHit {
    Vector normal;
    int triangle = -1;      // its index in `environment`
    float distance = 1e23f; // from the start of the ray
    const RayTracingEnvironment* environment = nullptr;
    const RayTracingInstance_t* instance = nullptr; // the innermost one that leads to `environment`, if any
    uint64_t userValue = 0;
    float weight0 = 0, weight1 = 0; // of the triangle's first two corners; all three make 1

    bool IsHit() const { return triangle >= 0; }
};

// Four rays, and what they hit: entry i of each array belongs to ray i.
struct alignas(16) RayPacket4 {
    float origin[3][4];
    float direction[3][4]; // distances are in units of its length

    void SetRay(int i, const Vector& from, const Vector& along) {
        for (int axis = 0; axis < 3; ++axis) origin[axis][i] = from[axis], direction[axis][i] = along[axis];
    }
};
struct alignas(16) RayPacketResult {
    float normal[3][4] = {};
    int triangle[4] = {-1, -1, -1, -1};
    float distance[4] = {1e23f, 1e23f, 1e23f, 1e23f};
    float weight0[4] = {}, weight1[4] = {};
    const RayTracingEnvironment* environment[4] = {};
    const RayTracingInstance_t* instance[4] = {};
    uint64_t userValue[4] = {};

    RayHit Lane(int i) const;
};

// Everything that four rays hit. Call BuildLaneLists after the query, then read m_Lanes.
struct RayPacketHitList {
    CUtlVector<RayPacketResult> m_Records; // a triangle each, in the order of the search
    CUtlVector<RayHit> m_Lanes[4];         // the hits of each ray, the nearest first

    void Clear(); // keeps the memory
    void BuildLaneLists();
};

// The side of a one-sided triangle that rays pass through. Its front is where the normal points.
enum class RayCull : int { None = 0, Front = 1, Back = 2 };

// Decides about hits on triangles with RTTRI_HIT_FILTER, for instance by the texture's transparency.
class ITriangleHitFilter {
public:
    virtual ~ITriangleHitFilter() = default;
    // The rays are where the triangle is: inside its instance, if it is in one. `isHit` has all bits set for those that
    // hit the triangle; entries set to 0 take the hit back. `weights` are those of the triangle's corners for each ray.
    // Returns true to take back all hits.
    virtual bool FilterHits(const RayTracingTriangle_t& triangle, const RayPacket4& rays, int32_t isHit[4],
                            const float weights[3][4], int triangleIndex) = 0;
};

struct RayQuery {
    uint32_t excludeFlags = 0; // triangles and environments that have one of these flags are not there
    RayCull cull = RayCull::None;
    ITriangleHitFilter* hitFilter = nullptr;
    // From which distance to which one to look. Triangles a little outside may be reported as well.
    float tmin[4] = {0, 0, 0, 0};
    float tmax[4] = {1e23f, 1e23f, 1e23f, 1e23f};
};

// How to trace rays one by one, and those that wait until four of them point about the same way.
struct RayTracingBatch {
    RayCull cull = RayCull::None;
    uint32_t excludeFlags = 0;

    struct Bucket {
        int count = 0;
        RayPacket4 rays; // the directions reach to the rays' ends
        RayHit* results[4];
    };
    Bucket waiting[8] = {}; // for each combination of the directions' signs
};

// An environment placed in another one, which owns this record.
struct RayTracingInstance_t {
    RayTracingEnvironment* m_pEnvironment; // null once that environment is gone
    matrix3x4_t m_Transform;               // from there to here; see SetInstanceTransform
    matrix3x4_t m_InverseTransform;
    Vector m_vecWorldMins, m_vecWorldMaxs; // here; the minimum lies above the maximum while it is empty
    uint64_t m_nUserValue = 0;
    Vector m_vecColor{1, 1, 1}; // a linear tint for the owner
    // Hits through this instance report m_RemapTo[i] where the triangle's user value is m_RemapFrom[i].
    CUtlVector<uint64_t> m_RemapFrom, m_RemapTo;
    int m_nIndex = 0; // among its owner's instances
    int m_nBuild = 0; // of the environment when the box was made
    // Others of the same environment with the same owner.
    RayTracingInstance_t *m_pPrevious = nullptr, *m_pNext = nullptr;
};

class RayTracingEnvironment {
public:
    RayTracingEnvironment();
    ~RayTracingEnvironment(); // those that it is placed in lose it
    RayTracingEnvironment(const RayTracingEnvironment&) = delete;
    RayTracingEnvironment& operator=(const RayTracingEnvironment&) = delete;

    uint32_t m_nFlags = 0;       // RayTracingFlags_t and the owner's
    void* m_pUserData = nullptr; // the owner's
    bool m_bNoSplit = false;     // put all triangles into one leaf

    // The box around everything, after the build. The minimum lies above the maximum while it is empty.
    Vector m_vecMinBound, m_vecMaxBound;

    // Of each triangle, by its index.
    CUtlVector<RayTracingTriangle_t> m_Triangles;
    CUtlVector<Vector> m_TriangleColors;
    CUtlVector<uint64_t> m_TriangleUserValues;
    CUtlVector<Vector2D> m_VertexUVs; // three for each triangle

    // Returns the triangle's index. The next build drops triangles without area or with coordinates that are no
    // numbers; the last triangle then takes the index of the dropped one.
    int AddTriangle(int id, const Vector& p0, const Vector& p1, const Vector& p2, const Vector& color,
                    uint16_t flags = 0, uint64_t userValue = 0);
    // Two triangles, with the ids `id` and `id + 1`; returns the index of the first one.
    int AddQuad(int id, const Vector& p0, const Vector& p1, const Vector& p2, const Vector& p3, const Vector& color);
    void SetTriangleUVs(int triangle, const Vector2D& uv0, const Vector2D& uv1, const Vector2D& uv2);
    void ReserveTriangleColors(int count);
    void ClearTriangles(); // keeps the instances

    // Places `child` here, as often as you like. Returns null, with a warning, when the child is this environment or
    // contains it.
    RayTracingInstance_t* AddInstance(RayTracingEnvironment* child, const matrix3x4_t& transform,
                                      uint64_t userValue = 0);
    void SetInstanceTransform(RayTracingInstance_t* instance, const matrix3x4_t& transform);
    void RemoveInstance(RayTracingInstance_t* instance); // deletes it
    const CUtlVector<std::unique_ptr<RayTracingInstance_t>>& Instances() const { return m_Instances; }
    // Whether instances have lost their environment since this was last called.
    bool TakeLostEnvironments() { return std::exchange(m_bHasLostEnvironments, false); }

    // Makes everything that was added or moved visible to queries: the first one in this environment alone, the second
    // one also in those placed here, and only where an instance was added, moved, removed or rebuilt since it was
    // last called. It returns whether that was so.
    void SetupAccelerationStructure();
    bool UpdateAccelerationStructure();
    void MarkOutOfDate(); // here and wherever this is placed

    // Traces from start to end and fills in the result, at the latest in FlushRayBatch.
    void AddRayToBatch(RayTracingBatch& batch, const Vector& start, const Vector& end, RayHit* result) const;
    void FlushRayBatch(RayTracingBatch& batch) const;

    // The nearest hits of four rays, or all hits.
    void TraceRayPacket(const RayPacket4& rays, RayPacketResult& result, const RayQuery& query = {}) const;
    void TraceRayPacketAllHits(const RayPacket4& rays, RayPacketHitList& result, const RayQuery& query = {}) const;

    // Appends the triangles that touch the box and have none of the flags, in the order of their indices.
    void GetTrianglesInBox(CUtlVector<int>& out, const Vector& boxMin, const Vector& boxMax,
                           uint16_t excludeFlags = 0) const;

private:
    template <class Hits> friend class RayTracer;
    bool Contains(const RayTracingEnvironment* other) const;
    void BuildTriangleTree();
    void TraceBucket(const RayTracingBatch& batch, RayTracingBatch::Bucket& bucket) const;

    std::unique_ptr<RayTracingBoxTree> m_pTree; // null without triangles
    std::vector<Vector> m_NewCorners;           // three for each triangle that the tree does not have yet

    CUtlVector<std::unique_ptr<RayTracingInstance_t>> m_Instances;
    std::vector<RayTracingInstanceNode_t> m_InstanceTree;
    // Where it is placed, with the first of its instances there; the others follow it. A model may be in each prop.
    std::unordered_map<RayTracingEnvironment*, RayTracingInstance_t*> m_Parents;
    int m_nBuilds = 0; // so far
    bool m_bUpToDate = true, m_bHasLostEnvironments = false;
};
