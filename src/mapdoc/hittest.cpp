#include "mapdoc/hittest.h"

#include "mapdoc/mapnode.h"

void HitTestBox(CHitTestQuery& query, const AABB_t& box, void* owner, const matrix3x4_t& space) {
    matrix3x4_t inverse;
    if (!MatrixInverseGeneral(space, inverse)) return;
    query.Transform(inverse);
    query.HitTestBox(box, owner);
    query.Transform(space);
}

void HitTestBoxEdges(CHitTestQuery& query, const AABB_t& box, void* owner, const matrix3x4_t& space) {
    const Vector size = box.m_vMaxBounds - box.m_vMinBounds;
    const float width = std::max({size.x / 128, size.y / 128, size.z / 128, 0.5f}); // far boxes are large
    const Vector thickness(width, width, width);
    for (int axis = 0; axis < 3; ++axis)
        for (int corner = 0; corner < 4; ++corner) {
            Vector start = box.m_vMinBounds, end = box.m_vMaxBounds;
            const int second = (axis + 1) % 3, third = (axis + 2) % 3;
            start[second] = end[second] = (corner & 1 ? box.m_vMaxBounds : box.m_vMinBounds)[second];
            start[third] = end[third] = (corner & 2 ? box.m_vMaxBounds : box.m_vMinBounds)[third];
            AABB_t edge;
            edge.Init(start - thickness, end + thickness);
            HitTestBox(query, edge, owner, space);
        }
}

void HitTestTree(CMapNode& node, CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!node.IsVisible() || node.ExcludedFromHitTest()) return;
    node.HitTestOwnContent(query, transform);
    for (const auto& helper : node.GetHelpers()) helper->HitTest(query, transform);
    node.ForEachChildNode([&](CMapNode& child) {
        if (child.GetInstanceReferenceCount() == 0) HitTestTree(child, query, transform); // else instances show it
    });
}
