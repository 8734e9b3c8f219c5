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
Mask4 MaskOf(int lanes) { return (Mask4{1, 2, 4, 8} & lanes) != 0; }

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
    Float4 distance, approach;            // the latter is above 0 behind the triangle
    Float4 weights[3];                    // of the triangle's corners
    const RayTracingTriangle_t* triangle; // the tree's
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
    const Vector normal = WorldNormal(place, hit.triangle->normal);
    const uint64_t userValue = UserValue(place, hit.triangle->id);
    for (int i = 0; i < 4; ++i) {
        if (!hit.isHit[i]) continue;
        for (int axis = 0; axis < 3; ++axis) result.normal[axis][i] = normal[axis];
        result.triangle[i] = hit.triangle->id;
        result.distance[i] = hit.distance[i];
        result.weight0[i] = hit.weights[0][i], result.weight1[i] = hit.weights[1][i];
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

// What a search has still to look at, the nearest last.
class Waiting {
public:
    struct Entry {
        int first, count; // as a node has them
        float distance;
    };

    Waiting() { m_Entries[0] = {0, RayTracingBoxNode_t::NODE, 0}; } // the root; all others would take time
    bool IsEmpty() const { return m_nCount == 0; }
    Entry Take() { return m_Entries[--m_nCount]; }
    // `met` has a bit for each of the node's boxes that is on the way, from its distance on.
    void Add(const RayTracingBoxTree& tree, const RayTracingBoxNode_t& node, unsigned met, const float* distances) {
        for (const int begin = m_nCount; met; met &= met - 1) {
            const int i = std::countr_zero(met);
            int at = m_nCount++;
            for (; at > begin && m_Entries[at - 1].distance < distances[i]; --at) m_Entries[at] = m_Entries[at - 1];
            m_Entries[at] = {node.first[i], node.count[i], distances[i]};
            if (node.count[i] == RayTracingBoxNode_t::NODE)
                __builtin_prefetch(&tree.nodes[node.first[i]]);
            else
                __builtin_prefetch(&tree.triangles[node.first[i]]);
        }
    }

private:
    int m_nCount = 1;
    Entry m_Entries[RayTracingBoxTree::MAX_DEPTH * RayTracingBoxNode_t::CHILDREN];
};

// So that no ray slips through between two boxes by a rounding error.
constexpr float BEYOND = 1 + 4 * FLT_EPSILON;

} // namespace

// One query. Rays keep the length of their direction when they enter an instance, so distances are the same everywhere.
template <class Hits> class RayTracer {
public:
    RayTracer(const RayPacket4& rays, const RayQuery& query, Hits hits)
        : m_Packet(rays), m_Query(query), m_Hits(hits) {}
    void Trace(const Place& place);

private:
    void TraceOne(const Place& place, const Rays& rays, int lane);
    void TraceTogether(const Place& place, const Rays& rays, int lanes, int octant);
    void TraceTriangles(const Place& place, const Rays& rays, int lane, int first, int count);
    void TraceTriangle(const Place& place, const Rays& rays, Mask4 lanes, int number);
    void AddHit(const Place& place, const Rays& rays, Hit4 hit);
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

// One ray and four boxes at a time.
template <class Hits> void RayTracer<Hits>::TraceOne(const Place& place, const Rays& rays, int lane) {
    const RayTracingBoxTree& tree = *place.environment.m_pTree;
    Float4 origin[3], inverse[3];
    size_t near[3]; // the side of boxes that the ray comes to first
    for (int i = 0; i < 3; ++i) {
        origin[i] = Splat<Float4>(rays.origin[i][lane]), inverse[i] = Splat<Float4>(rays.inverse[i][lane]);
        near[i] = rays.inverse[i][lane] > 0 ? 0 : 1;
    }
    for (Waiting waiting; !waiting.IsEmpty();) {
        const Waiting::Entry next = waiting.Take();
        const float limit = m_Hits.Limit()[lane];
        if (!(next.distance <= limit)) continue;
        if (next.count != RayTracingBoxNode_t::NODE) {
            for (int i = 0; i < next.count; i += 4)
                TraceTriangles(place, rays, lane, next.first + i, std::min(next.count - i, 4));
            continue;
        }
        const RayTracingBoxNode_t& node = tree.nodes[next.first];
        alignas(16) float distances[RayTracingBoxNode_t::CHILDREN];
        unsigned met = 0;
        for (int i = 0; i < RayTracingBoxNode_t::CHILDREN; i += 4) {
            Float4 tmin = Splat<Float4>(m_Query.tmin[lane]), tmax = Splat<Float4>(std::min(m_Query.tmax[lane], limit));
#pragma GCC unroll 3
            for (int axis = 0; axis < 3; ++axis) {
                const float *from = node.sides[near[axis]][axis] + i, *to = node.sides[1 - near[axis]][axis] + i;
                tmin = Max((Load(from) - origin[axis]) * inverse[axis], tmin);
                tmax = Min((Load(to) - origin[axis]) * inverse[axis], tmax);
            }
            _mm_store_ps(distances + i, tmin);
            met |= unsigned(Lanes(tmin <= tmax * BEYOND)) << i;
        }
        waiting.Add(tree, node, met, distances);
    }
}

// Several rays, whose directions have the same signs, and one box at a time.
template <class Hits> void RayTracer<Hits>::TraceTogether(const Place& place, const Rays& rays, int lanes, int octant) {
    const RayTracingBoxTree& tree = *place.environment.m_pTree;
    const Float4 start = _mm_loadu_ps(m_Query.tmin), end = _mm_loadu_ps(m_Query.tmax);
    const size_t near[] = {size_t(octant & 1), size_t(octant >> 1 & 1), size_t(octant >> 2)};
    const Mask4 mask = MaskOf(lanes);
    for (Waiting waiting; !waiting.IsEmpty();) {
        const Waiting::Entry next = waiting.Take();
        if (!(Lanes(next.distance <= m_Hits.Limit()) & lanes)) continue;
        if (next.count != RayTracingBoxNode_t::NODE) {
            for (int i = 0; i < next.count; ++i) TraceTriangle(place, rays, mask, next.first + i);
            continue;
        }
        const RayTracingBoxNode_t& node = tree.nodes[next.first];
        alignas(16) float distances[RayTracingBoxNode_t::CHILDREN];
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
        waiting.Add(tree, node, met, distances);
    }
}

// Edges belong to the triangle, and no ray may slip through between two triangles by a rounding error. The smaller a
// triangle is, the faster its weights change.
template <class T> static T LowestWeight(float rounding, T edge0x, T edge0y, T edge1x, T edge1y) {
    const auto size = [](T x) { return x < 0 ? -x : x; };
    const T change0 = size(edge0x) + size(edge0y), change1 = size(edge1x) + size(edge1y);
    return -1e-6f - rounding * (change0 < change1 ? change1 : change0);
}

// Four rays and one triangle.
template <class Hits>
void RayTracer<Hits>::TraceTriangle(const Place& place, const Rays& rays, Mask4 lanes, int number) {
    const RayTracingBoxTree& tree = *place.environment.m_pTree;
    const RayTracingTriangle_t& triangle = tree.triangles[number];
    const Float4 *o = rays.origin, *d = rays.direction;
    const Vector& n = triangle.normal;
    const Float4 approach = d[0] * n.x + d[1] * n.y + d[2] * n.z;
    const Float4 distance = (triangle.d - (o[0] * n.x + o[1] * n.y + o[2] * n.z)) / approach;
    const Float4 x = o[triangle.c1] + distance * d[triangle.c1] - triangle.corner1.x;
    const Float4 y = o[triangle.c2] + distance * d[triangle.c2] - triangle.corner1.y;
    const Float4 weight2 = triangle.edge0.x * x + triangle.edge0.y * y;
    const Float4 weight0 = triangle.edge1.x * x + triangle.edge1.y * y;
    const Float4 weight1 = 1 - weight0 - weight2;
    const float lowest =
        LowestWeight(tree.rounding, triangle.edge0.x, triangle.edge0.y, triangle.edge1.x, triangle.edge1.y);
    const Mask4 isHit = lanes & (distance > 0) & (distance < m_Hits.Limit()) & (weight0 >= lowest) &
                        (weight1 >= lowest) & (weight2 >= lowest);
    if (Lanes(isHit)) AddHit(place, rays, {isHit, distance, approach, {weight0, weight1, weight2}, &triangle});
}

// One ray and up to four triangles. The same formulas, so that a ray hits the same alone and with others.
template <class Hits>
void RayTracer<Hits>::TraceTriangles(const Place& place, const Rays& rays, int lane, int first, int count) {
    const RayTracingBoxTree& tree = *place.environment.m_pTree;
    const RayTracingTriangle_t* const triangles = &tree.triangles[first];
    // Twelve members of the records, four at a time.
    static_assert(sizeof(RayTracingTriangle_t) == 48);
    const auto load = [&](int member, Float4& a, Float4& b, Float4& c, Float4& d) {
        const auto members = [&](int i) {
            return _mm_loadu_ps(reinterpret_cast<const float*>(triangles + std::min(i, count - 1)) + member);
        };
        a = members(0), b = members(1), c = members(2), d = members(3);
        Transpose(a, b, c, d);
    };
    Float4 normal[3], plane, id, cornerX, cornerY, edge0x, edge0y, edge1x, edge1y, rest;
    load(0, normal[0], normal[1], normal[2], plane);
    load(4, id, cornerX, cornerY, edge0x);
    load(8, edge0y, edge1x, edge1y, rest);

    float o[3], d[3];
    for (int i = 0; i < 3; ++i) o[i] = rays.origin[i][lane], d[i] = rays.direction[i][lane];
    const Float4 approach = d[0] * normal[0] + d[1] * normal[1] + d[2] * normal[2];
    const Float4 distance = (plane - (o[0] * normal[0] + o[1] * normal[1] + o[2] * normal[2])) / approach;
    const Float4 point[3] = {o[0] + distance * d[0], o[1] + distance * d[1], o[2] + distance * d[2]};
    const Mask4 c1 = Mask4(rest) & 0xFF; // c2 is the axis after it
    const Float4 x = (c1 == 0 ? point[0] : c1 == 1 ? point[1] : point[2]) - cornerX;
    const Float4 y = (c1 == 0 ? point[1] : c1 == 1 ? point[2] : point[0]) - cornerY;
    const Float4 weight2 = edge0x * x + edge0y * y;
    const Float4 weight0 = edge1x * x + edge1y * y;
    const Float4 weight1 = 1 - weight0 - weight2;
    const Float4 lowest = LowestWeight(tree.rounding, edge0x, edge0y, edge1x, edge1y);
    const Mask4 isHit = (distance > 0) & (distance < m_Hits.Limit()[lane]) & (weight0 >= lowest) & (weight1 >= lowest) &
                        (weight2 >= lowest);
    for (int i = 0; i < count; ++i)
        if (isHit[i] && distance[i] < m_Hits.Limit()[lane])
            AddHit(place,
                   rays,
                   {MaskOf(1 << lane),
                    Splat<Float4>(distance[i]),
                    Splat<Float4>(approach[i]),
                    {Splat<Float4>(weight0[i]), Splat<Float4>(weight1[i]), Splat<Float4>(weight2[i])},
                    &triangles[i]});
}

// Unless the query doesn't want it.
template <class Hits> void RayTracer<Hits>::AddHit(const Place& place, const Rays& rays, Hit4 hit) {
    const RayTracingTriangle_t& triangle = *hit.triangle;
    if (triangle.flags & m_Query.excludeFlags) return;
    if (m_Query.cull != RayCull::None && !(triangle.flags & RTTRI_TWO_SIDED))
        hit.isHit &= m_Query.cull == RayCull::Front ? hit.approach > 0 : hit.approach < 0;
    if (!Lanes(hit.isHit)) return;
    if (m_Query.hitFilter && triangle.flags & RTTRI_HIT_FILTER) {
        if (m_Query.hitFilter->FilterHits(place.environment.m_Triangles[triangle.id],
                                          place.fromWorld ? rays.ToPacket() : m_Packet,
                                          reinterpret_cast<int32_t*>(&hit.isHit),
                                          reinterpret_cast<const float(*)[4]>(hit.weights),
                                          triangle.id) ||
            !Lanes(hit.isHit))
            return;
    }
    m_Hits.Add(place, hit);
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
