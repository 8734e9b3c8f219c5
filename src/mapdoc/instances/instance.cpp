// Instances, and how nodes are seen through them.

#include "mapdoc/instances/instance.h"
#include "mapdoc/dirtyplaces.h"
#include "mapdoc/hittest.h"
#include "mapdoc/nodedrawing.h"
#include "mathlib/tiledeform.h"
#include "morv0/parse.h"

CLASS(CMapInstance, CMapEntityIONode, .label = "Instance")

static constexpr Vector kEmptyExtent(16, 16, 16); // of one that shows nothing

bool CMapInstance::SetTarget(CMapNode* target) {
    if (target && IsInside(target)) return false;
    m_Target = target;
    return true;
}

// Takes back the target's own placement, then applies the instance's. With the target at (100, 0,
// 0) and the instance at (500, 0, 0), neither of them turned, a node at (110, 0, 0) is seen at
// (510, 0, 0).
matrix3x4_t CMapInstance::GetContentTransform() const {
    matrix3x4_t transform = GetTransformMatrix();
    if (const CMapNode* target = GetTarget())
        ConcatTransforms(transform, target->GetInverseTransformMatrix(), transform);
    return transform;
}

void CMapInstance::AddInstanceContentBounds(AABB_t& full) const {
    const CMapNode* target = ShowsContent() ? GetTarget() : nullptr;
    if (!target || !target->GetSeenBounds().IsValid()) return;
    AABB_t box;
    const AABB_t& content = target->GetSeenBounds();
    TransformAABB(
        GetContentTransform(), content.m_vMinBounds, content.m_vMaxBounds, box.m_vMinBounds, box.m_vMaxBounds);
    full.AddBox(box);
}

void CMapInstance::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    AABB_t content;
    AddInstanceContentBounds(content);
    const matrix3x4_t toWorld = GetTransformMatrix();
    if (content.IsValid()) {
        world.AddBox(content);
        const matrix3x4_t toLocal = GetInverseTransformMatrix();
        // The local box is made from the world's, not from the content, and so can be larger than
        // needed: content 10 wide and deep, seen turned by 45 degrees, has a box of about 14.1 in
        // the world and of 20 here.
        TransformAABB(toLocal, content.m_vMinBounds, content.m_vMaxBounds, content.m_vMinBounds, content.m_vMaxBounds);
        local.AddBox(content);
    } else if (!GetTarget()) {
        // Only without a target does it get this box; one whose target is hidden or has no bounds
        // adds none.
        AABB_t box;
        TransformAABB(toWorld, -kEmptyExtent, kEmptyExtent, box.m_vMinBounds, box.m_vMaxBounds);
        world.AddBox(box);
        local.AddBox(-kEmptyExtent, kEmptyExtent);
    }
}

// What it shows is hit by itself, through it.
void CMapInstance::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    if (GetTarget()) return;
    matrix3x4_t toQuery;
    ConcatTransforms(transform, GetTransformMatrix(), toQuery);
    AABB_t box;
    box.Init(-kEmptyExtent, kEmptyExtent);
    HitTestBox(query, box, this, toQuery);
}

void CMapInstance::TakeHit(HitTestResult_t& hit) {
    hit.owner = this;
    hit.part = 0;
}

// What it shows draws itself.
void CMapInstance::Render(CToolRenderContext& context) {
    if (GetTarget()) return;
    const ToolTransformScope place(context, GetTransformMatrix());
    AABB_t box;
    box.Init(-kEmptyExtent, kEmptyExtent);
    DrawNodeBox(context, *this, box, GetRenderColor());
}

void CMapInstance::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapEntityIONode::RemapReferences(clones, dropOthers);
    const auto found = clones.find(GetTarget());
    if (found == clones.end()) return;
    // Has to come before `SetTarget`, while `m_Target` is still the old one to compare with.
    // Without it, the instance would show the copied target although the original was left out.
    if (m_hNotShown && m_hNotShown == m_Target.GetHandle()) m_hNotShown = found->second->GetHandle();
    SetTarget(found->second);
}

// --- Who has to know ------------------------------------------------------------------------------------

void CMapInstance::SetShowsContent(bool shows) {
    if (ShowsContent() == shows) return;
    m_hNotShown = shows ? DmElementHandle_t() : m_Target.GetHandle();
    OnNodeChanged(MAPNODE_CHANGED);
}

void CMapInstance::SetHighlighted(bool highlighted) {
    if (std::exchange(m_bHighlighted, highlighted) != highlighted) InvalidateRenderables();
}

// Tells each node once, at however many places it is seen: of ten instances that show the same
// target, the first leads through it, and the walk turns back at the others. Without the set,
// nested instances would multiply the work.
void TellOtherPlaces(CMapNode& top) {
    std::unordered_set<const CMapNode*> told;
    const SeenNodeVisitor tell = [&](CMapNode& node, const CMapInstancePath&, const matrix3x4_t&) {
        if (!told.insert(&node).second) return false;
        node.OnInstancePathsChanged();
        if (const CMapWorld* tiles = node.GetTileWorld())
            tiles->ForEachChildNode([&](CMapNode& tile) { // thousands show the same few nodes
                CMapNode* shown = tile.IsInstance() ? static_cast<CMapInstance&>(tile).GetTarget() : &tile;
                if (shown && !told.contains(shown)) VisitSeenNodes(*shown, tell);
            });
        return true;
    };
    VisitSeenNodes(top, tell);
}

void CMapInstance::TellContent() {
    if (GetTarget() && ShowsContent()) TellOtherPlaces(*GetTarget());
}

// What instances show is no part of its parent's box, and isn't seen beside it.
static void TellOwnPlace(const CMapNode* target) {
    CMapNode* parent = target ? target->GetParent() : nullptr;
    if (!parent) return;
    parent->InvalidateBounds(true);
    const CMapDoc* document = parent->GetMapDoc();
    if (document && !document->IsLoading()) AddDirtyPlaces(*parent, target->GetWorldBounds());
}

void CMapInstance::OnAttributeChanged(CDmAttribute* attribute) {
    CMapNode::OnAttributeChanged(attribute);
    if (attribute != m_Target.GetAttribute()) return;
    // The attribute holds the new target already. The old one is known only from `m_hShown`, which
    // is brought up to date in the same step.
    CMapNode* old = g_pDataModel->GetElement<CMapNode>(std::exchange(m_hShown, m_Target.GetHandle()));
    OnNodeChanged(MAPNODE_CHANGED);
    TellOwnPlace(old);
    TellOwnPlace(GetTarget());
    CMapDoc* document = IsLoading() ? nullptr : GetMapDoc();
    if (!document || document->IsLoading()) return;
    // `OnNodeChanged` above has told the new target's nodes. Those of the old one have lost a
    // place as well, and are told if they are still in this map.
    if (old && old != GetTarget() && old->GetMapDoc() == document) TellOtherPlaces(*old);
    document->QueueStoredLight();
    TellScope();
    document->FireEvent(kInstanceTargetChanged, this);
}

// Only through instances can their content be edited, and what they have shown is free again.
void CMapInstance::TellScope() {
    if (GetTarget()) GetMapDoc()->RefreshNodeVisibilityTree(GetTarget());
    GetMapDoc()->QueueVisibilityRefresh(nullptr);
}

void CMapInstance::OnNodeChanged(MapNodeChange_t change) {
    CMapEntityIONode::OnNodeChanged(change);
    if (change != MAPNODE_DATA_CHANGED && !IsLoading() && GetMapDoc()) TellContent();
}

void CMapInstance::OnAddedToMapDoc(CMapDoc* document) {
    CMapEntityIONode::OnAddedToMapDoc(document);
    m_hShown = m_Target.GetHandle();
    TellOwnPlace(GetTarget());
    TellContent();
    document->QueueStoredLight();
    if (GetTarget() && !document->IsLoading()) TellScope();
}

void CMapInstance::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapEntityIONode::OnRemovedFromMapDoc(document);
    TellOwnPlace(GetTarget());
    TellContent();
    if (GetTarget()) document->QueueVisibilityRefresh(nullptr);
}

// --- Who shows a node -----------------------------------------------------------------------------------

// Until the call says that this is enough: thousands may show the same node.
template <class Call>
static void ForEachReferencingInstance(const CMapNode& node, MapNodeReferrers_t kind, Call&& call) {
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(node.GetHandle())) {
        auto* instance = ElementCast<CMapInstance>(attribute.GetOwner());
        if (!instance || instance->m_Target.GetAttribute() != &attribute) continue;
        const bool isProxy = instance->GetInstanceKind() == MapInstanceKind::Proxy;
        if ((kind == MAPINSTANCE_ANY || isProxy == (kind == MAPINSTANCE_PROXY)) && !call(*instance)) return;
    }
}

CUtlVector<CMapInstance*> CMapNode::GetReferencingInstances(MapNodeReferrers_t kind) const {
    CUtlVector<CMapInstance*> instances;
    ForEachReferencingInstance(
        *this, kind, [&](CMapInstance& instance) { return instances.push_back(&instance), true; });
    return instances;
}

int CMapNode::GetInstanceReferenceCount(MapNodeReferrers_t kind) const {
    int count = 0;
    ForEachReferencingInstance(*this, kind, [&](CMapInstance&) { return ++count; });
    return count;
}

bool CMapNode::IsInstanceTarget(MapNodeReferrers_t kind) const {
    bool isTarget = false;
    // The assignment yields true and the answer is its opposite, so the walk ends at the first
    // instance. The count above answers with a number over zero, and goes on to the last.
    ForEachReferencingInstance(*this, kind, [&](CMapInstance&) { return !(isTarget = true); });
    return isTarget;
}

bool CMapNode::IsInsideInstanceTarget(MapNodeReferrers_t kind) const {
    for (const CMapNode* node = this; node; node = node->m_pParent)
        if (node->IsInstanceTarget(kind)) return true;
    return false;
}

CUtlVector<int> CMapNode::GetNodeIDPath() const {
    CUtlVector<int> path{GetEffectiveNodeID()};
    // Each number goes to the front, so the outermost comes first: a node 57 with the source 12,
    // below a parent with the source 4, gives {4, 12, 57}. A source below zero is none.
    for (const CMapNode* node = this; node; node = node->m_pParent)
        if (node->m_nSourceInstanceID >= 0) path.insert(path.begin(), node->m_nSourceInstanceID);
    return path;
}

CMapWorld* GetMapShownBy(CMapNode& node) {
    if (const auto* instance = ElementCast<CMapInstance>(&node)) return instance->GetTargetWorld();
    const IMapEditScope* scope = node.GetEditScope();
    const CMapRootElement* root = scope ? scope->GetScopeRootElement() : nullptr;
    return root ? root->m_World.Get() : nullptr;
}

bool MovesOthers(const CMapNode& node) { return node.IsInstance() || node.IsInstanceTarget(MAPINSTANCE_ANY); }

// --- From a node up to where it is seen, and from there down ----------------------------------------------

// Up to the world, or to what instances show: then the node is seen through these alone.
std::vector<CMapInstancePath> CMapNode::GetInstancePaths(MapPaths which, const CMapNode* top) const {
    if (which == MapPaths::Visible && !m_bVisible) return {};
    const auto above = [top](const CMapNode& node) {
        // An instance directly below `top` takes its real parent, so that the climb meets `top`
        // even where the seen parent is another node.
        const bool isPart = node.IsInstance() && node.m_pParent != top;
        return isPart ? static_cast<const CMapInstance&>(node).GetSeenParent() : node.m_pParent;
    };
    std::vector<CMapInstancePath> paths;
    bool isShownByOthers = false;
    const CMapNode* level = this;
    for (; level && level != top && !isShownByOthers; level = above(*level)) {
        for (const CMapInstance* instance : level->GetReferencingInstances()) {
            if (m_pWorld && !instance->GetParentWorld()) continue; // it is in the clipboard
            // A regular instance takes the node away from its own place even while it leaves its
            // content out. A proxy doesn't, and the climb goes on.
            if (instance->GetInstanceKind() == MapInstanceKind::Regular) isShownByOthers = true;
            if (!instance->ShowsContent()) continue;
            for (CMapInstancePath& path : instance->GetInstancePaths(which, top)) paths.push_back(std::move(path));
        }
    }
    // The climb has reached `top`, so the node is also seen at its own place. The empty path
    // stands for that, and comes first.
    if (!isShownByOthers && level == top) paths.emplace(paths.begin());
    // An instance ends its own paths. So the recursive call above gets paths that lead right into
    // what the instance shows, and `GetInstancePathTransform` has to pass over the node itself.
    if (IsInstance())
        for (CMapInstancePath& path : paths) path.push_back(static_cast<CMapInstance*>(const_cast<CMapNode*>(this)));
    return paths;
}

namespace {
struct SeenWalk {
    const SeenNodeVisitor& visit;
    // One path serves the whole walk, extended and cut back around each target. A visitor that
    // wants to keep it has to copy it.
    CMapInstancePath path{};

    void Visit(CMapNode& node, const matrix3x4_t& toSpace) {
        if (!visit(node, path, toSpace)) return;
        node.ForEachChildNode([&](CMapNode& child) {
            if (!child.IsInstanceTarget()) Visit(child, toSpace); // else instances show it
        });
        auto* instance = node.IsInstance() ? static_cast<CMapInstance*>(&node) : nullptr;
        if (!instance || !instance->GetTarget() || !instance->ShowsContent()) return;
        matrix3x4_t inner;
        ConcatTransforms(toSpace, instance->GetContentTransform(), inner);
        path.push_back(instance);
        Visit(*instance->GetTarget(), inner);
        path.pop_back();
    }
};
} // namespace

void VisitSeenNodes(CMapNode& top, const SeenNodeVisitor& visit, const matrix3x4_t& space) {
    SeenWalk{visit}.Visit(top, space);
}

std::vector<SeenNode_t> CMapNode::GatherDescendantsWithInstancePaths(bool withProxyInstances) const {
    std::vector<SeenNode_t> seen;
    // Paths from here would lack the instances that lead to this node itself, so there is no
    // answer for nodes that instances show.
    if (IsInsideInstanceTarget()) return seen;
    auto& top = const_cast<CMapNode&>(*this);
    VisitSeenNodes(top, [&](CMapNode& node, const CMapInstancePath& path, const matrix3x4_t&) {
        if (&node == this) return true;
        if (!withProxyInstances && node.GetInstanceKind() == MapInstanceKind::Proxy) return false;
        seen.push_back({&node, path});
        return true;
    });
    return seen;
}

CMapInstancePathState ComputeInstancePathState(const CMapInstancePath& path, const CMapNode& node,
                                               const CMapInstancePath& activePath) {
    CMapInstancePathState state;
    state.m_PathTransform = GetInstancePathTransform(path, &node);
    state.m_TintColor = GetInstancePathTint(path);
    // With {A, B} active, {A, B} and {A, B, C} are inside, while {A} and {A, C} aren't. With no
    // instance open, no path is.
    state.m_bInsideActivePath = !activePath.empty() && path.size() >= activePath.size() &&
                                std::equal(activePath.begin(), activePath.end(), path.begin());
    const CMapNode* active = activePath.empty() ? nullptr : activePath.back()->GetTarget();
    for (const CMapInstance* instance : path) {
        const CMapNode* target = instance->GetTarget();
        // The first colour found is the outermost one. While an instance is open, only those
        // within its content count, so groups around it give no colour.
        if (target && !state.m_DisplayColor && (activePath.empty() || instance->HasAncestor(active)))
            state.m_DisplayColor = target->IsWorld() ? instance->GetGroupColor() : target->GetGroupColor();
        state.m_bAnyInstanceSelected |= instance->IsSelected();
        state.m_bAnyInstanceHighlighted |= instance->IsHighlighted();
    }
    const auto bending =
        std::ranges::find_if(path, [](const CMapInstance* instance) { return instance->GetDeformation(); });
    if (bending != path.end() && *bending != &node) {
        // The deformation is given in the world of the bending instance's target, but the node may
        // lie deeper, behind further instances. `inner` leads from the node's world to that one,
        // so it is applied before `intoTile`, and its inverse after `back`. If it has no inverse,
        // nothing is bent.
        const matrix3x4_t inner = GetInstancePathTransform({bending + 1, path.end()}, &node);
        matrix3x4_t outwards;
        auto bent = std::make_shared<TileDeformation_t>(*(*bending)->GetDeformation());
        if (MatrixInverseGeneral(inner, outwards)) {
            ConcatTransforms(bent->intoTile, inner, bent->intoTile);
            ConcatTransforms(outwards, bent->back, bent->back);
            state.m_pDeformation = std::move(bent);
        }
    }
    return state;
}

matrix3x4_t GetInstancePathTransform(const CMapInstancePath& path, const CMapNode* node) {
    matrix3x4_t transform;
    // The innermost transform is applied first, since the path starts with the outermost. A node
    // that is an instance may end its own path, but its content transform is for what it shows,
    // not for itself.
    for (const CMapInstance* instance : path)
        if (instance != node) ConcatTransforms(transform, instance->GetContentTransform(), transform);
    return transform;
}

Color MultiplyColors(const Color& a, const Color& b) {
    Color product;
    // 255 counts as one, so white changes nothing. 128 times 128 gives 64.25, and the added half
    // rounds that to 64.
    for (int i = 0; i < 4; ++i) product[i] = uint8_t(a[i] * b[i] * (1 / 255.0f) + 0.5f);
    return product;
}

Color GetInstancePathTint(const CMapInstancePath& path) {
    Color tint{255, 255, 255, 255};
    for (const CMapInstance* instance : path) tint = MultiplyColors(tint, instance->GetRenderColor());
    return tint;
}

std::vector<int> GetInstanceIDs(const CMapInstancePath& path) {
    std::vector<int> ids;
    for (const CMapInstance* instance : path) instance->AppendIDs(ids);
    return ids;
}

CUtlString FormatNodeIDPath(const CMapInstancePath& path, const CMapNode& node) {
    std::string text;
    for (const int id : GetInstanceIDs(path)) text += std::to_string(id) + ".";
    return text + std::to_string(int(node.m_nNodeID));
}

// Follows the numbers down from the world; each has to lead on from the node reached so far. In
// "4.7.-1.3.57", 4 is a child of the world, 7 leads to a part of its tiles, 3 is what that part
// shows, and 57 is a child of this.
SeenNode_t FindNodeByFullIDPath(const CMapWorld& world, TextView text) {
    std::vector<int> ids;
    for (const CUtlString& id : K_SplitString(text, ".")) ids.push_back(K_atoi(id));
    SeenNode_t seen{const_cast<CMapWorld*>(&world)};
    for (auto id = ids.begin(); id != ids.end(); ++id) {
        auto* instance = ElementCast<CMapInstance>(seen.node);
        CMapNode* target = instance ? instance->GetTarget() : nullptr;
        // Found anywhere in the world, so its parent is checked below. An instance with a target
        // leads on to that alone, or to its tiles.
        CMapNode* child = target ? nullptr : seen.node->GetOwningWorld()->FindNodeByID(*id);
        const auto tileEnd = std::find(id, ids.end(), -1);
        const auto* tiles = ids.end() - tileEnd > 1 ? dynamic_cast<const IMapTileOwner*>(seen.node) : nullptr;
        const auto part = tiles ? tiles->FindTilePart({id, tileEnd}, tileEnd[1]) : std::optional<CMapInstance*>();
        if (part) {
            if (!*part) return {};
            seen.node = *part;
            // The loop's own step then passes the -1, and the next number is compared with the
            // part's target.
            id = tileEnd;
        } else if (target && target->m_nNodeID == *id) {
            seen.path.push_back(instance);
            seen.node = target;
        } else if (child && child->GetParent() == seen.node) {
            seen.node = child;
        } else {
            // It is gone for certain where tiles lack the part, or where a node of this same file
            // that is no instance lacks the child. Behind an instance or in another file, the
            // content may only be absent for now.
            return {.isGone = tiles || (!instance && seen.node->GetFileId() == world.GetFileId())};
        }
    }
    if (seen.node == &world) return {.isGone = true};
    return seen;
}

std::string FormatFullIDPath(SeenNode_t seen) {
    std::string text;
    // The document's world ends the climb without a number of its own. The world of a prefab may
    // have no parent either, but the path isn't empty there, so its number is written.
    for (CMapNode* node = seen.node; node && (node->GetParent() || !seen.path.empty());) {
        const auto* instance = ElementCast<CMapInstance>(node);
        std::string ids;
        for (const int id : instance ? instance->GetFullIDs() : std::vector<int>{node->m_nNodeID})
            ids += std::to_string(id) + ".";
        text = ids + text;
        const bool isShown = !seen.path.empty() && seen.path.back()->GetTarget() == node;
        node = isShown ? seen.path.back() : instance ? instance->GetSeenParent() : node->GetParent();
        if (isShown) seen.path.pop_back();
    }
    if (!text.empty()) text.pop_back();
    return text;
}
