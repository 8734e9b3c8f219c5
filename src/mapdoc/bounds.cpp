/*
 * Keeps the boxes of the map tree up to date lazily: invalidating only marks a node and its
 * parents, and UpdateBounds later goes down to the marked ones and sums up on the way back. The
 * marks rise from None over Child and Children to All, and a stronger one covers the weaker. A
 * node with many children keeps a table of their boxes, with one list of children to update and
 * one of those computed but not yet entered. Changes go to the view, and to the document's
 * listeners once for every path of instances.
 */
#include "mapdoc/childboxes.h"
#include "mapdoc/dirtyplaces.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapconvars.h"

// The result lies along the axes again, so a turned box grows: 2 by 2 turned by 45 degrees becomes
// about 2.83 by 2.83. Empty boxes are dropped, as their limits mean nothing to a transform.
static void GrowByTransformedBox(AABB_t& box, const AABB_t& other, const matrix3x4_t& transform) {
    if (!other.IsValid()) return;
    AABB_t transformed;
    TransformAABB(
        transform, other.m_vMinBounds, other.m_vMaxBounds, transformed.m_vMinBounds, transformed.m_vMaxBounds);
    box.AddBox(transformed);
}

void CMapNode::InvalidateBounds(bool childrenOnly) { InvalidateBounds(childrenOnly ? Dirty::Children : Dirty::All); }

// A node marked Child and then All enters itself in its parent's list twice. The second entry
// costs little, since UpdateBounds then finds the node clean.
void CMapNode::InvalidateBounds(Dirty what) {
    if (m_Bounds >= what) return; // its parents know
    m_Bounds = what;
    if (m_pParent) {
        // Done here and not in the parent's call, which returns early if the parent is marked
        // already and would miss this child.
        if (m_pParent->m_pChildBoxes) m_pParent->m_pChildBoxes->outOfDate.push_back(m_nChildBox);
        m_pParent->InvalidateBounds(Dirty::Child);
    }
    // Instances get at least Children, never Child: the change isn't among their own children, so
    // a table of those can't account for it.
    for (CMapInstance* instance : GetReferencingInstances())
        instance->InvalidateBounds(what == Dirty::All ? Dirty::All : Dirty::Children);
}

// Models can be drawn as their node's box or sphere, which children change, too.
static bool DrawsBounds(const CMapNode& node) {
    const bool isForModels = !GetEditorOptions().m_View2D.m_bDrawModels || tolmer_render_model_bounding_spheres.Get();
    return tolmer_draw_bounds.Get() || (isForModels && !node.GetHelpers().empty());
}

// What a child adds to its parent's boxes. What is hidden, or shown by instances, is nothing of it.
static MapBoxes_t GetCountedBoxes(const CMapNode& child, const matrix3x4_t& toParent) {
    if (!child.IsVisible() || child.IsInstanceTarget()) return {};
    MapBoxes_t boxes{
        child.GetSeenBounds(), child.GetWorldBounds(), {}, child.GetContentBounds(), child.ReachesWholeMap()};
    matrix3x4_t childToParent;
    ConcatTransforms(toParent, child.GetTransformMatrix(), childToParent);
    GrowByTransformedBox(boxes.local, child.GetLocalBounds(), childToParent);
    return boxes;
}

static void SetComputedBoxes(CMapChildBoxes& boxes, const matrix3x4_t& toParent) {
    // Taking the list empties it, so the next call doesn't enter the same results again. A handle
    // whose node is gone gives null and is skipped.
    for (const int index : std::exchange(boxes.computed, {}))
        if (const auto* child = g_pDataModel->GetElement<CMapNode>(boxes.GetNode(index)))
            boxes.Set(index, GetCountedBoxes(*child, toParent), child->GetSeenBounds());
}

void CMapNode::UpdateChildBoxes(bool notify) {
    // Emptied before the updates, so that a child marked during them stays listed for the next
    // time.
    std::vector<int> children = std::exchange(m_pChildBoxes->outOfDate, {});
    std::ranges::sort(children); // who hears of them hears it in their order
    for (const int index : children)
        if (auto* child = g_pDataModel->GetElement<CMapNode>(m_pChildBoxes->GetNode(index)))
            child->UpdateBounds(notify);
}

static bool ShowsWhatReachesWholeMap(const CMapNode& node) {
    const auto* instance = ElementCast<CMapInstance>(const_cast<CMapNode*>(&node));
    const CMapNode* content = instance && instance->ShowsContent() ? instance->GetTarget() : nullptr;
    return content && content->ReachesWholeMap();
}

AABB_t CMapNode::GetFullBounds() const {
    AABB_t box = m_SeenBounds;
    if (!m_bReachesWholeMap) return box;
    const CFGDGameData& game = GetEditorOptions().GetGameData();
    const auto min = float(game.m_nMapMin), max = float(game.m_nMapMax);
    box.AddBox({min, min, min}, {max, max, max});
    return box;
}

std::vector<CMapNode*> CMapNode::FindChildNodesInBox(const AABB_t& box) const {
    std::vector<CMapNode*> found;
    // Without a table, or when it may no longer match the children, every child is returned.
    // Callers must bear some that lie outside the box.
    if (!m_pChildBoxes || m_Bounds >= Dirty::Children) {
        ForEachChildNode([&](CMapNode& child) { found.push_back(&child); });
        return found;
    }
    // A child may have been updated without its parent, which leaves its new box waiting to be
    // entered.
    SetComputedBoxes(*m_pChildBoxes, GetInverseTransformMatrix());
    for (const int index : m_pChildBoxes->Find(box))
        if (auto* child = g_pDataModel->GetElement<CMapNode>(m_pChildBoxes->GetNode(index))) found.push_back(child);
    return found;
}

void CMapNode::UpdateBounds(bool notify) {
    if (m_Bounds == Dirty::None) return;
    // Instances tell that what they show has changed as a whole, but not what has changed in it.
    notify = notify || (m_Bounds != Dirty::All && IsInstanceTarget());
    // A node whose own place changed speaks for its subtree: marked All, it is heard and its
    // children are called with false. Marked Children, it stays silent and passes notify on to
    // them.
    const bool ownChanged = m_Bounds == Dirty::All && !IsWorld(); // which never moves: its nodes speak for themselves
    // Cleared before going down, so a mark set meanwhile is kept, and coming back to this node by
    // way of an instance ends at the first line.
    const bool sameChildren = std::exchange(m_Bounds, Dirty::None) == Dirty::Child && m_pChildBoxes;
    if (sameChildren)
        UpdateChildBoxes(notify);
    else
        ForEachChildNode([&](CMapNode& child) { child.UpdateBounds(notify && !ownChanged); });
    // The target goes first, because ComputeBounds takes in what the instance shows. The false is
    // overruled in the target's own call unless it was marked All.
    if (IsInstance())
        if (CMapNode* target = static_cast<CMapInstance*>(this)->GetTarget()) target->UpdateBounds(false);
    ComputeBounds(sameChildren, notify && ownChanged);
}

// On its own, since thousands of groups may stand in each other: their frames on the stack have to be small.
[[gnu::noinline]] void CMapNode::ComputeBounds(bool sameChildren, bool isHeard) {
    const AABB_t oldBounds = m_WorldBounds;
    const matrix3x4_t toLocal = GetInverseTransformMatrix();
    MapBoxes_t sum;
    if (sameChildren) {
        SetComputedBoxes(*m_pChildBoxes, toLocal);
        sum = m_pChildBoxes->GetSum();
    } else {
        // With 31 children there is no table and each update visits them all. From 32 on,
        // m_nChildBox holds each child's position in it.
        constexpr int kMany = 32;
        std::vector<CMapChildBoxes::Child_t> children;
        std::vector<int> outOfDate;
        ForEachChildNode([&](CMapNode& child) {
            const MapBoxes_t counted = GetCountedBoxes(child, toLocal);
            sum.Add(counted);
            if (m_Children.Count() < kMany) return;
            child.m_nChildBox = int(children.size());
            children.push_back({child.GetHandle(), counted, child.m_SeenBounds});
            // A new table has to take these over: marking such a child again with the same
            // strength returns early and would not enter it.
            if (child.m_Bounds != Dirty::None) outOfDate.push_back(child.m_nChildBox); // again, meanwhile
        });
        m_pChildBoxes = children.empty() ? nullptr : std::make_shared<CMapChildBoxes>(std::move(children));
        if (m_pChildBoxes) m_pChildBoxes->outOfDate = std::move(outOfDate);
    }
    m_SeenBounds = m_WorldBounds = m_LocalBounds = {};
    ComputeOwnBounds(m_WorldBounds, m_LocalBounds);
    AddInstanceContentBounds(m_SeenBounds);
    m_SeenBounds.AddBox(sum.seen);
    m_WorldBounds.AddBox(sum.world);
    m_LocalBounds.AddBox(sum.local);
    m_ContentBounds = sum.content;
    m_bReachesWholeMap = sum.reachWholeMap || ShowsWhatReachesWholeMap(*this);
    for (const auto& helper : m_Helpers) {
        helper->AddBounds(m_SeenBounds, m_WorldBounds, m_LocalBounds, m_ContentBounds);
        m_bReachesWholeMap |= helper->ReachesWholeMap();
    }

    // What has no size is a point.
    if (!m_WorldBounds.IsValid()) m_WorldBounds.AddPoint(m_vecOrigin);
    if (!m_LocalBounds.IsValid()) m_LocalBounds.AddPoint({});
    // Must follow the world box, which holds at least the origin by now.
    if (!m_ContentBounds.IsValid()) m_ContentBounds = m_WorldBounds;
    m_SeenBounds.AddBox(m_WorldBounds);
    if (m_pParent && m_pParent->m_pChildBoxes) m_pParent->m_pChildBoxes->computed.push_back(m_nChildBox);

    // The limit is 1/32 of a unit: a shift by 0.02 doesn't reach the view, one by 0.05 does if the
    // node draws its box. The listeners below don't depend on it.
    const bool isSame = oldBounds.IsEqualWithinTolerance(m_WorldBounds, 0.03125f);
    CMapDoc* owner = isSame || !DrawsBounds(*this) ? nullptr : GetMapDoc();
    if (owner && owner->GetView()) owner->GetView()->OnRenderablesChanged(this);

    // The outermost node that has changed speaks for those below it, at every place where it is seen.
    CMapDoc* document = isHeard && NotifiesBoundsListeners() && !IsInstanceTarget() ? GetMapDoc() : nullptr;
    if (!document || document->m_BoundsListeners.empty()) return;
    // Also when the box is the same: it may have turned, and those below it may have moved inside.
    for (const CMapInstancePath& path : GetInstancePaths()) {
        const matrix3x4_t transform = GetInstancePathTransform(path, this);
        MapBoundsChange_t seen;
        GrowByTransformedBox(seen.before, oldBounds, transform);
        GrowByTransformedBox(seen.after, m_WorldBounds, transform);
        document->AddBoundsChange(seen);
    }
}

void AddDirtyPlaces(const CMapNode& node) {
    if (node.NotifiesBoundsListeners()) AddDirtyPlaces(node, node.GetWorldBounds());
}

void AddDirtyPlaces(const CMapNode& node, const AABB_t& box) {
    CMapDoc* document = box.IsValid() ? node.GetMapDoc() : nullptr;
    if (!document) return;
    for (const CMapInstancePath& path : node.GetInstancePaths()) {
        AABB_t seen;
        GrowByTransformedBox(seen, box, GetInstancePathTransform(path, &node));
        document->AddDirtyBox(seen);
    }
}
