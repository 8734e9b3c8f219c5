/*
 * Rays are gathered by the signs of their direction and traced four at a time; a box query
 * collects triangles near a region. A ray waits in its octant's bucket in the caller's batch until
 * the fourth one or a flush sends the bucket through the packet tracer, which fills the results
 * through the stored pointers. The box query walks the tree for candidates, then tests the
 * triangles themselves.
 */
#include "boxtree.h"

#include "mathlib/boxes.h"
#include "raytrace/raytrace.h"

#include <algorithm>
#include <iterator>

void RayTracingEnvironment::AddRayToBatch(RayTracingBatch& batch, const Vector& start, const Vector& end,
                                          RayHit* result) const {
    Vector way = end - start;
    // The values 1, 2 and 4 mark a negative x, y and z: (3, -2, 0) goes to bucket 2. Zero counts
    // as positive.
    int octant = (way.x >= 0 ? 0 : 1) + (way.y >= 0 ? 0 : 2) + (way.z >= 0 ? 0 : 4);
    RayTracingBatch::Bucket& bucket = batch.waiting[octant];
    bucket.rays.SetRay(bucket.count, start, way);
    bucket.results[bucket.count++] = result;
    if (bucket.count == 4) TraceBucket(batch, bucket);
}

void RayTracingEnvironment::FlushRayBatch(RayTracingBatch& batch) const {
    for (RayTracingBatch::Bucket& bucket : batch.waiting)
        if (bucket.count) TraceBucket(batch, bucket);
}

void RayTracingEnvironment::TraceBucket(const RayTracingBatch& batch, RayTracingBatch::Bucket& bucket) const {
    // The first ray fills the places of missing ones.
    RayPacket4& rays = bucket.rays;
    // Lane 0 is filled, since both callers pass a bucket with rays; the copies keep stale rays of
    // an earlier round out of the packet.
    for (int axis = 0; axis < 3; ++axis)
        for (int i = bucket.count; i < 4; ++i) {
            rays.origin[axis][i] = rays.origin[axis][0];
            rays.direction[axis][i] = rays.direction[axis][0];
        }

    // The directions reach to the ends, so these lie at the distance 1.
    RayPacketResult hits;
    TraceRayPacket(rays, hits, {.excludeFlags = batch.excludeFlags, .cull = batch.cull, .tmax = {1, 1, 1, 1}});
    for (int i = 0; i < bucket.count; ++i) {
        RayHit& hit = *bucket.results[i];
        // The packet query may report triangles slightly past the end, so the limit is checked
        // again.
        hit = hits.distance[i] <= 1 ? hits.Lane(i) : RayHit{};
        // Until here distances are fractions of the way: 0.4 of a ray 10 long becomes 4.
        if (hit.IsHit())
            hit.distance *= Vector(rays.direction[0][i], rays.direction[1][i], rays.direction[2][i]).Length();
    }
    bucket.count = 0;
}

static void AddTrianglesInBox(CUtlVector<int>& out, const RayTracingBoxTree& tree, const RayTracingBoxNode_t& node,
                              const Vector& boxMin, const Vector& boxMax) {
    for (int i = 0; i < RayTracingBoxNode_t::CHILDREN && node.count[i] != RayTracingBoxNode_t::NOTHING; ++i) {
        bool isApart = false;
        for (int axis = 0; axis < 3; ++axis)
            isApart |= boxMin[axis] > node.sides[1][axis][i] || boxMax[axis] < node.sides[0][axis][i];
        if (isApart) continue;
        if (node.count[i] == RayTracingBoxNode_t::NODE)
            AddTrianglesInBox(out, tree, tree.nodes[node.first[i]], boxMin, boxMax);
        // Meant for leaves; this relies on NODE not being a positive count.
        for (int k = 0; k < node.count[i]; ++k) out.push_back(tree.triangles[node.first[i] + k].id);
    }
}

void RayTracingEnvironment::GetTrianglesInBox(CUtlVector<int>& out, const Vector& boxMin, const Vector& boxMax,
                                              uint16_t excludeFlags) const {
    if (!m_pTree) return;
    CUtlVector<int> near;
    AddTrianglesInBox(near, *m_pTree, m_pTree->nodes[0], boxMin, boxMax);
    // The tree yields its own order, while callers are promised that of the indices.
    std::ranges::sort(near);
    Vector center = (boxMin + boxMax) * 0.5f;
    std::ranges::copy_if(near, std::back_inserter(out), [&](int index) {
        const RayTracingTriangle_t& triangle = m_Triangles[index];
        Vector p0, p1, p2;
        return !(triangle.flags & excludeFlags) && triangle.GetVertices(p0, p1, p2) &&
               TriangleIntersectsAABB(center, boxMax - center, p0, p1, p2, 0);
    });
}
