/*
 * Boxes are centred on their origin and take their size from the node's scales, so stretching one
 * changes its scales. Cordons are boxes that tell the document by an event when they are added,
 * removed, shown, hidden or changed. The functions at the end decide which nodes the cordons let
 * through: GetActiveCordons gives the list, which IsInsideCordons then takes for each node.
 */
#include "mapdoc/boxes/box.h"

#include "mapdoc/helperfactory.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/transformoperation.h"
#include "mathlib/boxes.h"

CLASS(CMapBox, CMapNode)
CLASS(CMapCordon, CMapBox, .label = "Cordon")

// --- Boxes ----------------------------------------------------------------------------------------------

AABB_t CMapBox::GetBox() const {
    // Scales are full edge lengths: (64, 32, 16) reaches from (-32, -16, -8) to (32, 16, 8).
    AABB_t box;
    box.Init(GetScales() * -0.5f, GetScales() * 0.5f);
    return box;
}

void CMapBox::DoTransform(const KMatrix& matrix, bool withChildren) {
    // Both are derived from the place before the move, so they must come before the base class
    // changes it. Setting the angles afterwards overrides what it made of them.
    const Vector factors = ComputeStretch(AffinePart(matrix), GetTransformMatrix());
    const QAngle angles = GetTransformedAngles(matrix);
    CMapNode::DoTransform(matrix, withChildren);
    SetAngles(angles);
    // Factors of (2, 1, 1) double the first scale. Small rounding errors of a mere move or turn
    // stay below the limit and leave the scales untouched.
    if ((factors - Vector(1, 1, 1)).Length() > 1e-4f) SetScales(GetScales() * factors);
}

void CMapBox::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    const AABB_t box = GetBox();
    AABB_t placed;
    TransformAABB(GetTransformMatrix(), box.m_vMinBounds, box.m_vMaxBounds, placed.m_vMinBounds, placed.m_vMaxBounds);
    local.AddBox(box);
    world.AddBox(placed);
}

// --- Cordons --------------------------------------------------------------------------------------------

void CMapCordon::CreateHelpers() { AttachEditorModel(*this, "models/editor/cordon_helper.kmdl"); }

void CMapCordon::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (!GetSceneWorlds()) return;
    matrix3x4_t toQuery;
    ConcatTransforms(transform, GetTransformMatrix(), toQuery);
    HitTestBoxEdges(query, GetBox(), this, toQuery);
}

void CMapCordon::Tell(EventCordonChange_t::Kind change) {
    const CMapDoc* document = IsLoading() ? nullptr : GetMapDoc();
    // Lives on the stack, so listeners may use the pointer only during the call.
    const EventCordonChange_t event{this, change};
    if (document) document->FireEvent(kCordonChange, &event);
}

void CMapCordon::OnAddedToMapDoc(CMapDoc* document) {
    CMapBox::OnAddedToMapDoc(document);
    Tell(EventCordonChange_t::ADDED);
}

void CMapCordon::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapBox::OnRemovedFromMapDoc(document);
    Tell(EventCordonChange_t::REMOVED);
}

void CMapCordon::OnParentChanged() {
    if (IsMovingInWorld()) Tell(EventCordonChange_t::ADDED);
}

void CMapCordon::SetVisible(bool visible) {
    // Asked before the base class sets it, so that setting the same state again fires nothing.
    const bool isOther = visible != IsVisible();
    CMapBox::SetVisible(visible);
    if (isOther) Tell(EventCordonChange_t::VISIBILITY);
}

void CMapCordon::OnNodeChanged(MapNodeChange_t change) {
    CMapBox::OnNodeChanged(change);
    if (change != MAPNODE_DATA_CHANGED) Tell(EventCordonChange_t::TRANSFORM);
}

bool CMapCordon::ContainsNode(CMapNode& node) const {
    node.UpdateBounds(); // it may be new
    const AABB_t box = GetBox(), other = node.GetWorldBounds();
    return std::ranges::any_of(node.GetInstancePaths(), [&](const CMapInstancePath& path) {
        matrix3x4_t cordon;
        // For an instance moved by (100, 0, 0) and an unturned cordon at (100, 0, 0), the cordon
        // lands at the origin. The node's box can then be tested as it is, with no position or
        // angles. Overlapping at one of its places is enough.
        MatrixInverseGeneral(GetInstancePathTransform(path, &node), cordon); // as seen from where the node really is
        ConcatTransforms(cordon, GetTransformMatrix(), cordon);
        return IsOBBIntersectingOBB(cordon.Position(),
                                    MatrixAngles(cordon),
                                    box.m_vMinBounds,
                                    box.m_vMaxBounds,
                                    {},
                                    {},
                                    other.m_vMinBounds,
                                    other.m_vMaxBounds);
    });
}

CUtlVector<CMapCordon*> GetActiveCordons(const CMapDoc& document) {
    const CMapRootElement* root = document.GetRootElement();
    if (!root || !root->m_bIsCordoning || !document.GetWorld()) return {};
    return document.GetWorld()->GetAllChildrenOfType<CMapCordon>(MAPWALK_SKIP_WORLDS);
}

// An empty list cuts nothing off. A list of hidden cordons isn't empty, though: with it, every
// node that isn't a cordon counts as outside.
bool IsInsideCordons(CMapNode& node, std::span<CMapCordon* const> cordons) {
    return cordons.empty() || ElementCast<CMapCordon>(&node) ||
           std::ranges::any_of(
               cordons, [&](const CMapCordon* cordon) { return cordon->IsVisible() && cordon->ContainsNode(node); });
}
