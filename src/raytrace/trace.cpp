#include "boxtree.h"
#include "instancetree.h"

#include "mathlib/lanes.h"
#include "raytrace/raytrace.h"

#include <algorithm>
#include <bit>
#include <cfloat>

namespace {

using Mask4 = decltype(Float4{} < Float4{}); // all bits of a lane are set where something holds

Float4 Load(const float lanes[4]) { return _mm_load_ps(lanes); }
int Lanes(Mask4 mask) { return _mm_movemask_ps(Float4(mask)); } // one bit for each

// These give b where a is not a number.
Float4 Min(Float4 a, Float4 b) { return _mm_min_ps(a, b); }
Float4 Max(Float4 a, Float4 b) { return _mm_max_ps(a, b); }

// Four rays as they run within one environment.
struct Rays {
    Float4 origin[3], direction[3];
    // 1 / direction. A direction of 0 gives infinity here, and 0 times infinity, which is no number, for a ray that
    // runs within a plane. Such a ray belongs to both sides.
    Float4 inverse[3];

    Rays(const RayPacket4& packet, const matrix3x4_t* transform) {
        for (int i = 0; i < 3; ++i) {
            origin[i] = Load(packet.origin[i]), direction[i] = Load(packet.direction[i]);
        }
        if (transform) {
            Rays in = *this;
            for (int i = 0; i < 3; ++i) {
                const float* m = transform->m[i];
                origin[i] = in.origin[0] * m[0] + in.origin[1] * m[1] + in.origin[2] * m[2] + m[3];
                direction[i] = in.direction[0] * m[0] + in.direction[1] * m[1] + in.direction[2] * m[2];
            }
        }
        for (int i = 0; i < 3; ++i) inverse[i] = 1 / direction[i];
    }

    RayPacket4 ToPacket() const {
        RayPacket4 packet;
        for (int i = 0; i < 3; ++i) {
            _mm_store_ps(packet.origin[i], origin[i]), _mm_store_ps(packet.direction[i], direction[i]);
        }
        return packet;
    }

    // Those that run close to one of them, itself included: they meet the same boxes.
    int FindCompanions(int lane, float reach) const {
        Float4 along = Splat<Float4>(0), length = along, distance = along;
        for (int i = 0; i < 3; ++i) {
            along += direction[i] * direction[i][lane];
            length += direction[i] * direction[i];
            const Float4 offset = origin[i] - origin[i][lane];
            distance += offset * offset;
        }
        constexpr float SAME = 0.98f; // the square of the angle's cosine
        const Mask4 isClose =
            (along > 0) & (along * along >= SAME * length * length[lane]) & (distance <= reach * reach);
        return Lanes(isClose) | 1 << lane;
    }

    // Cuts the rays' intervals down to the box.
    void Clip(const Vector& mins, const Vector& maxs, Float4& tmin, Float4& tmax) const {
        for (int i = 0; i < 3; ++i) {
            Float4 toMin = mins[i] - origin[i], toMax = maxs[i] - origin[i];
            Mask4 isPositive = inverse[i] > 0;
            tmin = Max((isPositive ? toMin : toMax) * inverse[i], tmin);
            tmax = Min((isPositive ? toMax : toMin) * inverse[i], tmax);
        }
    }
};

// An environment as a query reaches it.
struct Place {
    const RayTracingEnvironment& environment;
    const RayTracingInstance_t* instance = nullptr; // the innermost one that leads there
    const RayTracingInstance_t* remap = nullptr;    // the innermost one that replaces user values
    const matrix3x4_t* fromWorld = nullptr;         // null where nothing is transformed
};

// Where the rays meet a triangle.
struct Hit4 {
    Mask4 isHit;
    Float4 distance, weight0, weight1;
    int triangle;
};

uint64_t UserValue(const Place& place, int triangle) {
    const auto& values = place.environment.m_TriangleUserValues;
    if (values.IsEmpty()) return 0;
    int found = place.remap ? place.remap->m_RemapFrom.Find(values[triangle]) : -1;
    return found < 0 ? values[triangle] : place.remap->m_RemapTo[found];
}

// Normals stay at right angles to their triangles under any transform.
Vector WorldNormal(const Place& place, const Vector& n) {
    if (!place.fromWorld) return n;
    const auto& m = place.fromWorld->m;
    return VectorNormalized({m[0][0] * n.x + m[1][0] * n.y + m[2][0] * n.z,
                             m[0][1] * n.x + m[1][1] * n.y + m[2][1] * n.z,
                             m[0][2] * n.x + m[1][2] * n.y + m[2][2] * n.z});
}

void Store(RayPacketResult& result, const Place& place, const Hit4& hit) {
    Vector normal = WorldNormal(place, place.environment.m_Triangles[hit.triangle].normal);
    uint64_t userValue = UserValue(place, hit.triangle);
    for (int i = 0; i < 4; ++i) {
        if (!hit.isHit[i]) continue;
        for (int axis = 0; axis < 3; ++axis) result.normal[axis][i] = normal[axis];
        result.triangle[i] = hit.triangle;
        result.distance[i] = hit.distance[i];
        result.weight0[i] = hit.weight0[i], result.weight1[i] = hit.weight1[i];
        result.environment[i] = &place.environment;
        result.instance[i] = place.instance;
        result.userValue[i] = userValue;
    }
}

// The two kinds of query: what they keep, and up to where a hit is still of use.
struct NearestHits {
    RayPacketResult& result;
    Float4 Limit() const { return Load(result.distance); }
    void Add(const Place& place, const Hit4& hit) { Store(result, place, hit); }
};
struct AllHits {
    RayPacketHitList& result;
    Float4 Limit() const { return Splat<Float4>(INFINITY); }
    void Add(const Place& place, const Hit4& hit) { Store(result.m_Records.emplace_back(), place, hit); }
};

} // namespace

// One query. Rays keep the length of their direction when they enter an instance, so distances are the same everywhere.
template <class Hits> class RayTracer {
public:
    RayTracer(const RayPacket4& rays, const RayQuery& query, Hits hits)
        : m_Packet(rays), m_Query(query), m_Hits(hits) {}
    void Trace(const Place& place);

private:
    template <class Meet> void WalkTree(const Place& place, const Rays& rays, int lanes, Meet meet);
    void TraceOne(const Place& place, const Rays& rays, int lane);
    void TraceTogether(const Place& place, const Rays& rays, int lanes, int octant);
    void TraceTriangle(const Place& place, const Rays& rays, int index);
    void TraceInstances(const Place& place, const Rays& rays, int node);

    const RayPacket4& m_Packet;
    const RayQuery& m_Query;
    Hits m_Hits;
};

template <class Hits> void RayTracer<Hits>::Trace(const Place& place) {
    const RayTracingEnvironment& environment = place.environment;
    if (environment.m_nFlags & m_Query.excludeFlags) return;
    Rays rays(m_Packet, place.fromWorld);

    // Rays side by side go through the tree together. Others would each have to pass what only one of them meets.
    int signs[3];
    for (int i = 0; i < 3; ++i) signs[i] = _mm_movemask_ps(rays.direction[i]);
    for (int open = environment.m_pTree ? 15 : 0; open;) {
        const RayTracingBoxTree& tree = *environment.m_pTree;
        const int first = std::countr_zero(unsigned(open));
        int group = open & rays.FindCompanions(first, (tree.maxs - tree.mins).Length() / 32), octant = 0;
        for (int i = 0; i < 3; ++i) {
            const bool isNegative = signs[i] >> first & 1;
            octant |= isNegative << i;
            group &= isNegative ? signs[i] : ~signs[i];
        }
        if (group == 1 << first)
            TraceOne(place, rays, first);
        else
            TraceTogether(place, rays, group, octant);
        open &= ~group;
    }
    if (!environment.m_InstanceTree.empty()) TraceInstances(place, rays, 0);
}

// Visits the nearest boxes first. `meet` tells which boxes of a node the rays go through, and from which distance on.
template <class Hits>
template <class Meet>
void RayTracer<Hits>::WalkTree(const Place& place, const Rays& rays, int lanes, Meet meet) {
    using Node = RayTracingBoxNode_t;
    struct Waiting {
        int first, count;
        float distance;
    } stack[RayTracingBoxTree::MAX_DEPTH * Node::CHILDREN];
    int waiting = 0;

    const RayTracingBoxTree& tree = *place.environment.m_pTree;
    for (const Node* node = &tree.nodes[0]; node;) {
        alignas(16) float distances[Node::CHILDREN];
        const int begin = waiting;
        for (unsigned met = meet(*node, distances); met; met &= met - 1) {
            const int i = std::countr_zero(met);
            int at = waiting++;
            for (; at > begin && stack[at - 1].distance < distances[i]; --at) stack[at] = stack[at - 1];
            stack[at] = {node->first[i], node->count[i], distances[i]};
            if (node->count[i] == Node::NODE)
                __builtin_prefetch(&tree.nodes[node->first[i]]);
            else
                __builtin_prefetch(&tree.triangles[node->first[i]]);
        }
        node = nullptr;
        while (waiting > 0 && !node) {
            const Waiting next = stack[--waiting];
            if (!(Lanes(next.distance <= m_Hits.Limit()) & lanes)) continue;
            if (next.count == Node::NODE) node = &tree.nodes[next.first];
            for (int i = 0; i < next.count; ++i) TraceTriangle(place, rays, tree.triangles[next.first + i]);
        }
    }
}

// So that no ray slips through between two boxes by a rounding error.
static constexpr float BEYOND = 1 + 4 * FLT_EPSILON;

// One ray and four boxes at a time.
template <class Hits> void RayTracer<Hits>::TraceOne(const Place& place, const Rays& rays, int lane) {
    Float4 origin[3], inverse[3];
    size_t near[3]; // the side of boxes that the ray comes to first
    for (int i = 0; i < 3; ++i) {
        origin[i] = Splat<Float4>(rays.origin[i][lane]), inverse[i] = Splat<Float4>(rays.inverse[i][lane]);
        near[i] = rays.inverse[i][lane] > 0 ? 0 : 1;
    }
    WalkTree(place, rays, 1 << lane, [&](const RayTracingBoxNode_t& node, float* distances) {
        unsigned met = 0;
        const float end = std::min(m_Query.tmax[lane], m_Hits.Limit()[lane]);
        for (int i = 0; i < RayTracingBoxNode_t::CHILDREN; i += 4) {
            Float4 tmin = Splat<Float4>(m_Query.tmin[lane]), tmax = Splat<Float4>(end);
#pragma GCC unroll 3
            for (int axis = 0; axis < 3; ++axis) {
                const float *from = node.sides[near[axis]][axis] + i, *to = node.sides[1 - near[axis]][axis] + i;
                tmin = Max((Load(from) - origin[axis]) * inverse[axis], tmin);
                tmax = Min((Load(to) - origin[axis]) * inverse[axis], tmax);
            }
            _mm_store_ps(distances + i, tmin);
            met |= unsigned(Lanes(tmin <= tmax * BEYOND)) << i;
        }
        return met;
    });
}

// Several rays, whose directions have the same signs, and one box at a time.
template <class Hits> void RayTracer<Hits>::TraceTogether(const Place& place, const Rays& rays, int lanes, int octant) {
    const Float4 start = _mm_loadu_ps(m_Query.tmin), end = _mm_loadu_ps(m_Query.tmax);
    const size_t near[] = {size_t(octant & 1), size_t(octant >> 1 & 1), size_t(octant >> 2)};
    WalkTree(place, rays, lanes, [&](const RayTracingBoxNode_t& node, float* distances) {
        unsigned met = 0;
        const Float4 limit = Min(end, m_Hits.Limit());
        for (int i = 0; i < RayTracingBoxNode_t::CHILDREN && node.count[i] != RayTracingBoxNode_t::NOTHING; ++i) {
            Float4 tmin = start, tmax = limit;
#pragma GCC unroll 3
            for (int axis = 0; axis < 3; ++axis) {
                const float from = node.sides[near[axis]][axis][i], to = node.sides[1 - near[axis]][axis][i];
                tmin = Max((from - rays.origin[axis]) * rays.inverse[axis], tmin);
                tmax = Min((to - rays.origin[axis]) * rays.inverse[axis], tmax);
            }
            const Mask4 isMet = tmin <= tmax * BEYOND;
            if (!(Lanes(isMet) & lanes)) continue;
            const Float4 from = isMet ? tmin : Splat<Float4>(INFINITY);
            distances[i] = std::min({from[0], from[1], from[2], from[3]});
            met |= 1u << i;
        }
        return met;
    });
}

template <class Hits> void RayTracer<Hits>::TraceTriangle(const Place& place, const Rays& rays, int index) {
    const RayTracingTriangle_t& triangle = place.environment.m_Triangles[index];
    if (triangle.flags & m_Query.excludeFlags) return;

    const Float4 *o = rays.origin, *d = rays.direction;
    const Vector& n = triangle.normal;
    Float4 approach = d[0] * n.x + d[1] * n.y + d[2] * n.z;
    Float4 distance = (triangle.d - (o[0] * n.x + o[1] * n.y + o[2] * n.z)) / approach;
    Float4 x = o[triangle.c1] + distance * d[triangle.c1] - triangle.corner1.x;
    Float4 y = o[triangle.c2] + distance * d[triangle.c2] - triangle.corner1.y;
    Float4 weight2 = triangle.edge0.x * x + triangle.edge0.y * y;
    Float4 weight0 = triangle.edge1.x * x + triangle.edge1.y * y;
    Float4 weight1 = 1 - weight0 - weight2;

    // Edges belong to the triangle, and no ray may slip through between two triangles by a rounding error. The smaller
    // a triangle is, the faster its weights change.
    auto change = [](const Vector2D& edge) { return std::abs(edge.x) + std::abs(edge.y); };
    float lowest =
        -1e-6f - place.environment.m_pTree->rounding * std::max(change(triangle.edge0), change(triangle.edge1));
    Mask4 isHit =
        (distance > 0) & (distance < m_Hits.Limit()) & (weight0 >= lowest) & (weight1 >= lowest) & (weight2 >= lowest);
    if (m_Query.cull != RayCull::None && !(triangle.flags & RTTRI_TWO_SIDED))
        isHit &= m_Query.cull == RayCull::Front ? approach > 0 : approach < 0;
    if (!Lanes(isHit)) return;

    if (m_Query.hitFilter && triangle.flags & RTTRI_HIT_FILTER) {
        alignas(16) Float4 weights[3] = {weight0, weight1, weight2};
        if (m_Query.hitFilter->FilterHits(triangle,
                                          place.fromWorld ? rays.ToPacket() : m_Packet,
                                          reinterpret_cast<int32_t*>(&isHit),
                                          reinterpret_cast<const float(*)[4]>(weights),
                                          index) ||
            !Lanes(isHit))
            return;
    }
    m_Hits.Add(place, {isHit, distance, weight0, weight1, index});
}

template <class Hits> void RayTracer<Hits>::TraceInstances(const Place& place, const Rays& rays, int index) {
    const RayTracingInstanceNode_t& node = place.environment.m_InstanceTree[index];
    Float4 tmin = _mm_loadu_ps(m_Query.tmin), tmax = _mm_loadu_ps(m_Query.tmax);
    rays.Clip(node.mins, node.maxs, tmin, tmax);
    if (!Lanes(tmin <= Min(tmax, m_Hits.Limit()))) return;
    if (!node.instance) {
        TraceInstances(place, rays, index + 1);
        TraceInstances(place, rays, node.second);
        return;
    }
    const RayTracingInstance_t& instance = *node.instance;
    if (!instance.m_pEnvironment) return;
    matrix3x4_t fromWorld = instance.m_InverseTransform;
    if (place.fromWorld) ConcatTransforms(fromWorld, *place.fromWorld, fromWorld);
    Trace({*instance.m_pEnvironment, &instance, instance.m_RemapFrom.IsEmpty() ? place.remap : &instance, &fromWorld});
}

void RayTracingEnvironment::TraceRayPacket(const RayPacket4& rays, RayPacketResult& result,
                                           const RayQuery& query) const {
    result = {};
    RayTracer(rays, query, NearestHits{result}).Trace({*this});
}

void RayTracingEnvironment::TraceRayPacketAllHits(const RayPacket4& rays, RayPacketHitList& result,
                                                  const RayQuery& query) const {
    result.Clear();
    RayTracer(rays, query, AllHits{result}).Trace({*this});
}
