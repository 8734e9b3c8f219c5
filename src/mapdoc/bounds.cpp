#include "mapdoc/editoroptions.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapconvars.h"

static void GrowByTransformedBox(AABB_t& box, const AABB_t& other, const matrix3x4_t& transform) {
    if (!other.IsValid()) return;
    AABB_t transformed;
    TransformAABB(
        transform, other.m_vMinBounds, other.m_vMaxBounds, transformed.m_vMinBounds, transformed.m_vMaxBounds);
    box.AddBox(transformed);
}

void CMapNode::InvalidateBounds(bool childrenOnly) {
    if (m_Bounds == Dirty::All || (m_Bounds == Dirty::Children && childrenOnly)) return; // so are its parents
    m_Bounds = childrenOnly ? Dirty::Children : Dirty::All;
    if (m_pParent) m_pParent->InvalidateBounds(true);
    for (CMapInstance* instance : GetReferencingInstances()) instance->InvalidateBounds(childrenOnly);
}

// Models can be drawn as their node's box or sphere, which children change, too.
static bool DrawsBounds(const CMapNode& node) {
    const bool isForModels = !GetEditorOptions().m_View2D.m_bDrawModels || tolmer_render_model_bounding_spheres.Get();
    return tolmer_draw_bounds.Get() || (isForModels && !node.GetHelpers().empty());
}

void CMapNode::UpdateBounds(bool notify) {
    if (m_Bounds == Dirty::None) return;
    const bool ownChanged = m_Bounds == Dirty::All;
    m_Bounds = Dirty::None;
    ForEachChildNode([&](CMapNode& child) { child.UpdateBounds(notify && !ownChanged); });
    if (IsInstance())
        if (CMapNode* target = static_cast<CMapInstance*>(this)->GetTarget()) target->UpdateBounds(false);

    const AABB_t oldBounds = m_WorldBounds;
    m_FullBounds = m_WorldBounds = m_LocalBounds = m_ContentBounds = {};
    ComputeOwnBounds(m_WorldBounds, m_LocalBounds);
    AddInstanceContentBounds(m_FullBounds);
    const matrix3x4_t toLocal = GetInverseTransformMatrix();
    ForEachChildNode([&](CMapNode& child) {
        if (!child.m_bVisible || child.IsInstanceTarget()) return;
        m_FullBounds.AddBox(child.m_FullBounds);
        m_WorldBounds.AddBox(child.m_WorldBounds);
        m_ContentBounds.AddBox(child.m_ContentBounds);
        matrix3x4_t childToLocal;
        ConcatTransforms(toLocal, child.GetTransformMatrix(), childToLocal);
        GrowByTransformedBox(m_LocalBounds, child.m_LocalBounds, childToLocal);
    });
    for (const auto& helper : m_Helpers) helper->AddBounds(m_FullBounds, m_WorldBounds, m_LocalBounds, m_ContentBounds);

    // What has no size is a point.
    if (!m_WorldBounds.IsValid()) m_WorldBounds.AddPoint(m_vecOrigin);
    if (!m_LocalBounds.IsValid()) m_LocalBounds.AddPoint({});
    if (!m_ContentBounds.IsValid()) m_ContentBounds = m_WorldBounds;
    m_FullBounds.AddBox(m_WorldBounds);

    const bool isSame = oldBounds.IsEqualWithinTolerance(m_WorldBounds, 0.03125f);
    CMapDoc* owner = isSame || !DrawsBounds(*this) ? nullptr : GetMapDoc();
    if (owner && owner->GetView()) owner->GetView()->OnRenderablesChanged(this);

    // The outermost node that has changed speaks for those below it, at every place where it is seen.
    const bool isHeard = notify && ownChanged && NotifiesBoundsListeners();
    CMapDoc* document = isHeard && !IsInstanceTarget() ? GetMapDoc() : nullptr;
    if (!document || isSame) return;
    for (const CMapInstancePath& path : GetInstancePaths()) {
        const matrix3x4_t transform = GetInstancePathTransform(path, this);
        MapBoundsChange_t seen;
        GrowByTransformedBox(seen.before, oldBounds, transform);
        GrowByTransformedBox(seen.after, m_WorldBounds, transform);
        document->AddBoundsChange(seen);
    }
}
