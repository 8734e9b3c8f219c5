/*
 * Keeps a group and its children together when the group is moved or turned, and tells the
 * document when its description changes. The setters for origin and angles meet in
 * SetOriginAndAngles, which passes the difference on to the children. Calls to CMapNode's own
 * setters change the group alone, and the pivot and baking depend on that.
 */
#include "mapdoc/groups/group.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/nodedrawing.h"

CLASS(CMapGroup, CMapNode, .label = "Group")

CMapGroup::CMapGroup() : m_GroupColor(PickRandomGroupColor()) {}

CUtlString CMapGroup::GetDisplayName() const {
    return CUtlString::CreateFormatted("Group (%d objects)", m_Children.Count());
}

std::optional<Color> CMapGroup::GetGroupColor() const {
    return GetEditorOptions().m_View2D.m_bUsegroupcolors ? std::optional(m_GroupColor) : std::nullopt;
}

bool CMapGroup::SelectsAsUnit(int mode) const { return mode == 0 && !IsInstanceTarget(); }

bool CMapGroup::IsEquivalentTo(const CMapNode& other) const {
    const CUtlVector<CMapNode*> children = GetChildNodes(), others = other.GetChildNodes();
    // Children are compared in order, so the same ones in another order don't count as equivalent.
    return other.IsGroup() && std::ranges::equal(children, others, [](const CMapNode* a, const CMapNode* b) {
               return a->IsEquivalentTo(*b);
           });
}

// --- Transform ------------------------------------------------------------------------------------------

int CMapGroup::GetTransformCapabilities() const {
    const int allowed = CMapNode::GetTransformCapabilities();
    // An instance at any depth counts, but nested worlds aren't searched.
    const bool hasInstances = std::ranges::any_of(GetAllChildren(MAPWALK_SKIP_WORLDS), &CMapNode::IsInstance);
    return hasInstances ? allowed & (MAPTRANSFORM_MOVE | MAPTRANSFORM_ROTATE) : allowed;
}

void CMapGroup::SetOrigin(const Vector& origin) { SetOriginAndAngles(origin, GetAngles()); }
void CMapGroup::SetAngles(const QAngle& angles) { SetOriginAndAngles(GetOrigin(), angles); }

void CMapGroup::SetOriginAndAngles(const Vector& origin, const QAngle& angles) {
    // Both must be read before the setters run, as the children's movement is worked out from
    // them.
    const Vector oldOrigin = GetOrigin();
    const QAngle oldAngles = GetAngles();
    CMapNode::SetOrigin(origin);
    CMapNode::SetAngles(angles);
    TransformChildrenByDelta(oldOrigin, oldAngles);
}

void CMapGroup::DoTransform(const KMatrix& matrix, bool withChildren) {
    // The override would turn the children here, before the base class transforms them with the
    // matrix.
    CMapNode::SetAngles(GetTransformedAngles(matrix));
    CMapNode::DoTransform(matrix, withChildren);
}

void CMapGroup::BakeTransform() {
    CMapNode::SetOrigin({});
    CMapNode::SetAngles({});
    CMapNode::SetScales({1, 1, 1});
}

// --- Children -------------------------------------------------------------------------------------------

void CMapGroup::TellDescription() {
    const CMapDoc* document = GetMapDoc();
    // While loading, children are added one after another, and an event for each would be of no
    // use.
    if (document && !document->IsLoading()) document->FireEvent(kMapNodeDescriptionChanged, this);
}
void CMapGroup::OnChildAdded(CMapNode*) { TellDescription(); }
void CMapGroup::OnChildRemoved(CMapNode*) { TellDescription(); }
