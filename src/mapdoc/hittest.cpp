/*
 * Walks the seen nodes below a top node and collects in one query what its rays hit. Hits on nodes
 * seen through instances are gathered apart, get the instances they were seen through as the front
 * of their path, and are then cut back at the first closed one. The box functions serve nodes and
 * helpers whose shape is a box in a space of their own.
 */
#include "mapdoc/hittest.h"

#include "mapdoc/instances/instance.h"
#include "mapdoc/maptriangles.h"
#include "raytrace/raytrace.h"

void HitTestBox(CHitTestQuery& query, const AABB_t& box, void* owner, const matrix3x4_t& space) {
    matrix3x4_t inverse;
    // A space flattened to nothing has no inverse, and its box is not hit.
    if (!MatrixInverseGeneral(space, inverse)) return;
    query.Transform(inverse);
    query.HitTestBox(box, owner);
    // The rays went into the space of the box, where it is aligned to the axes; the caller needs
    // them back in the query's.
    query.Transform(space);
}

void HitTestBoxEdges(CHitTestQuery& query, const AABB_t& box, void* owner, const matrix3x4_t& space) {
    const Vector size = box.m_vMaxBounds - box.m_vMinBounds;
    // A box of 1280 x 64 x 64 gets edges that reach 10 units to each side; below a size of 64 it
    // stays at 0.5.
    const float width = std::max({size.x / 128, size.y / 128, size.z / 128, 0.5f}); // far boxes are large
    const Vector thickness(width, width, width);
    for (int axis = 0; axis < 3; ++axis)
        for (int corner = 0; corner < 4; ++corner) {
            Vector start = box.m_vMinBounds, end = box.m_vMaxBounds;
            const int second = (axis + 1) % 3, third = (axis + 2) % 3;
            // The two bits of the corner choose the sides on the other two axes. With axis 0 and
            // corner 2 the edge runs along x, at the lowest y and the highest z.
            start[second] = end[second] = (corner & 1 ? box.m_vMaxBounds : box.m_vMinBounds)[second];
            start[third] = end[third] = (corner & 2 ? box.m_vMaxBounds : box.m_vMinBounds)[third];
            AABB_t edge;
            edge.Init(start - thickness, end + thickness);
            HitTestBox(query, edge, owner, space);
        }
}

void StopAtClosedInstance(HitTestResult_t& hit) {
    // The path leads from the outside in, so the outermost closed instance takes the hit, and it
    // goes from the path together with what follows it.
    const auto closed = std::ranges::find_if(
        hit.path, [](void* instance) { return !static_cast<const CMapInstance*>(instance)->IsOpen(); });
    if (closed == hit.path.end()) return;
    static_cast<CMapInstance*>(*closed)->TakeHit(hit);
    hit.path.erase(closed, hit.path.end());
}

// The moved box encloses the turned one, so it can let rays through that miss, and serves only to
// save work.
static bool MayHit(const CHitTestQuery& query, const AABB_t& box, const matrix3x4_t& toQuery) {
    AABB_t moved;
    TransformAABB(toQuery, box.m_vMinBounds, box.m_vMaxBounds, moved.m_vMinBounds, moved.m_vMaxBounds);
    return query.RaysIntersectBox(moved);
}

// False: nothing bends the node, or it is no mesh.
static bool HitTestBentMesh(CHitTestQuery& query, CMapNode& node, const CMapInstancePath& path,
                            const matrix3x4_t& toQuery) {
    MapTriangles_t triangles;
    if (!AddBentTriangles({.toSpace = toQuery, .ignoreBox = true}, node, path, triangles)) return false;
    RayTracingEnvironment shape;
    for (int i = 0; i + 2 < triangles.positions.Count(); i += 3)
        shape.AddTriangle(0, triangles.positions[i], triangles.positions[i + 1], triangles.positions[i + 2], {});
    shape.SetupAccelerationStructure();
    query.TraceRayTracer(shape, &node);
    return true;
}

void HitTestTree(CMapNode& top, CHitTestQuery& query, const matrix3x4_t& transform) {
    const CHitTestQuery empty(query.GetRays(), query.GetFlags());
    CHitTestQuery inside = empty; // of instances
    const auto test = [&](CMapNode& node, const CMapInstancePath& path, const matrix3x4_t& toQuery) {
        if (!node.IsVisible() || node.ExcludedFromHitTest()) return false;
        // Also true for an empty path: a node seen at its own place is judged by its edit scope.
        const bool isOpen = std::ranges::all_of(path, &CMapInstance::IsOpen);
        if (isOpen && !node.IsInActiveEditScope() && !(query.GetFlags() & HITTEST_ANY_SCOPE)) {
            const auto* instance = ElementCast<CMapInstance>(&node);
            return !instance || instance->IsOpen(); // what is edited may be below it
        }
        // Hits seen at the node's own place need no path and go straight to the caller's query.
        CHitTestQuery& own = path.empty() ? query : inside;
        const auto* instance = ElementCast<CMapInstance>(&node);
        if (instance && instance->GetDeformation() && !MayHit(query, node.GetSeenBounds(), toQuery)) return false;
        if (!HitTestBentMesh(own, node, path, toQuery)) node.HitTestOwnContent(own, toQuery);
        for (const auto& helper : node.GetHelpers()) helper->HitTest(own, toQuery);
        if (inside.GetResults().empty()) return true;
        for (HitTestResult_t hit : inside.GetResults()) {
            // A node seen through A and B that reports a hit with path C ends up with A, B, C.
            hit.path.insert(hit.path.begin(), path.begin(), path.end());
            if (!query.HasFlag(HITTEST_ENTER_INSTANCES)) StopAtClosedInstance(hit);
            query.AddHit(std::move(hit));
        }
        // Else the next node would add these hits again, under its own path.
        inside = empty;
        return true;
    };
    VisitSeenNodes(top, test, transform);
}
