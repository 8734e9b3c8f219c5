#include "mapdoc/hittest.h"

#include "mapdoc/mapnode.h"

void HitTestTree(CMapNode& node, CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!node.IsVisible() || node.ExcludedFromHitTest()) return;
    node.HitTestOwnContent(query, transform);
    for (const auto& helper : node.GetHelpers()) helper->HitTest(query, transform);
    node.ForEachChildNode([&](CMapNode& child) {
        if (child.GetInstanceReferenceCount() == 0) HitTestTree(child, query, transform); // else instances show it
    });
}
