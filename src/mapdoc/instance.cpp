// Instances, and how nodes are seen through them.

#include "mapdoc/instance.h"
#include "mapdoc/hittest.h"
#include "morv0/parse.h"

// Shows a target node, and what is below it, at the place of the instance without copying it.
// Bounds, hits and colours pass from the target through the content transform and the tint to what
// is seen. In the other direction, a node finds its instances through the attributes that refer to
// it, and from these the paths on which it is seen. A path is a list of instances from the
// outermost to the innermost. When an instance changes its place or target, the nodes it shows are
// told that their paths changed.
CLASS(CMapInstance, CMapEntityIONode, .label = "Instance")

static constexpr Vector kEmptyExtent(16, 16, 16); // of one that shows nothing

bool CMapInstance::SetTarget(CMapNode* target) {
    // An instance below its own target would show itself without end. Null is allowed and leaves
    // it empty.
    if (target && IsInside(target)) return false;
    m_Target = target;
    return true;
}

// Takes away the target's own place, then applies that of the instance. With the target at x = 100
// and the instance at x = 500, neither turned, a node at x = 110 is seen at x = 510.
matrix3x4_t CMapInstance::GetContentTransform() const {
    matrix3x4_t transform = GetTransformMatrix();
    if (const CMapNode* target = GetTarget())
        ConcatTransforms(transform, target->GetInverseTransformMatrix(), transform);
    return transform;
}

void CMapInstance::AddInstanceContentBounds(AABB_t& full) const {
    const CMapNode* target = GetTarget();
    if (!target || !target->GetFullBounds().IsValid()) return;
    AABB_t box;
    const AABB_t& content = target->GetFullBounds();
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
        // Made from the world box, not from the content, so the local box of a turned instance can
        // be larger than what it shows.
        TransformAABB(toLocal, content.m_vMinBounds, content.m_vMaxBounds, content.m_vMinBounds, content.m_vMaxBounds);
        local.AddBox(content);
    } else {
        AABB_t box;
        TransformAABB(toWorld, -kEmptyExtent, kEmptyExtent, box.m_vMinBounds, box.m_vMaxBounds);
        world.AddBox(box);
        local.AddBox(-kEmptyExtent, kEmptyExtent);
    }
}

// Only an open instance lets one through to what it shows.
void CMapInstance::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    CMapNode* target = GetTarget();
    matrix3x4_t toQuery;
    // The same box as in ComputeOwnBounds, so that an instance without a target can still be
    // picked where its bounds are.
    if (!target) {
        ConcatTransforms(transform, GetTransformMatrix(), toQuery);
        AABB_t box;
        box.Init(-kEmptyExtent, kEmptyExtent);
        HitTestBox(query, box, this, toQuery);
        return;
    }
    constexpr int kMaxDepth = 16; // instances that show one another would never end
    // Shared by the instances, since the nested calls come from different ones. At the limit, what
    // lies deeper is just not hit.
    static int s_nDepth = 0;
    if (s_nDepth >= kMaxDepth) return;
    ConcatTransforms(transform, GetContentTransform(), toQuery);
    // Same rays and flags but no results yet, so that the loop below handles the hits of this
    // instance alone and not those the caller already has.
    CHitTestQuery inner(query.GetRays(), query.GetFlags());
    ++s_nDepth;
    HitTestTree(*target, inner, toQuery);
    --s_nDepth;
    for (HitTestResult_t hit : inner.GetResults()) {
        if (IsOpen() || query.HasFlag(HITTEST_ENTER_INSTANCES)) {
            query.AddHitWithPath(std::move(hit), this);
        } else {
            // A closed instance stands for its content: the hit keeps the rest of its data but
            // names the instance, and the path within is dropped.
            hit.owner = this;
            hit.path.clear();
            query.AddHit(std::move(hit));
        }
    }
}

void CMapInstance::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapEntityIONode::RemapReferences(clones, dropOthers);
    // When the target was copied along, the copied instance shows the copy; otherwise the target
    // is left as it is here.
    if (const auto found = clones.find(GetTarget()); found != clones.end()) SetTarget(found->second);
}

void CMapInstance::OnAttributeChanged(CDmAttribute* attribute) {
    CMapNode::OnAttributeChanged(attribute);
    if (attribute != m_Target.GetAttribute()) return;
    // Comes before the test for loading, as OnNodeChanged makes its own before it tells the
    // content.
    OnNodeChanged(MAPNODE_CHANGED);
    CMapDoc* document = IsLoading() ? nullptr : GetMapDoc();
    if (!document || document->IsLoading()) return;
    document->QueueStoredLight();
    document->FireEvent(kInstanceTargetChanged, this);
}

// Follows instances within the content to their targets too, as those are seen at other places as
// well. A target is handled once, so instances that show one another don't keep this going, and
// the null put in at the start skips instances without a target.
void CMapInstance::TellContent() {
    std::vector<CMapNode*> open{GetTarget()};
    std::unordered_set<CMapNode*> seen{nullptr};
    while (!open.empty()) {
        CMapNode* target = open.back();
        open.pop_back();
        if (!seen.insert(target).second) continue;
        CUtlVector<CMapNode*> content = target->GetAllChildren();
        content.push_back(target);
        for (CMapNode* node : content) {
            node->OnInstancePathsChanged();
            if (node->IsInstance()) open.push_back(static_cast<CMapInstance*>(node)->GetTarget());
        }
    }
}

void CMapInstance::OnNodeChanged(MapNodeChange_t change) {
    CMapEntityIONode::OnNodeChanged(change);
    // A change of mere data moves nothing that is seen, so the content needn't hear of it.
    if (change != MAPNODE_DATA_CHANGED && !IsLoading() && GetMapDoc()) TellContent();
}

void CMapInstance::OnAddedToMapDoc(CMapDoc* document) {
    CMapEntityIONode::OnAddedToMapDoc(document);
    TellContent();
    document->QueueStoredLight();
}

void CMapInstance::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapEntityIONode::OnRemovedFromMapDoc(document);
    TellContent();
}

CUtlVector<CMapInstance*> CMapNode::GetReferencingInstances(MapNodeReferrers_t kind) const {
    CUtlVector<CMapInstance*> instances;
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle())) {
        auto* instance = ElementCast<CMapInstance>(attribute.GetOwner());
        // Other attributes can refer to a node as well; only the one that holds an instance's
        // target counts.
        if (!instance || instance->m_Target.GetAttribute() != &attribute) continue;
        if (kind == MAPINSTANCE_ANY ||
            (instance->GetInstanceKind() == MapInstanceKind::Proxy) == (kind == MAPINSTANCE_PROXY))
            instances.push_back(instance);
    }
    return instances;
}

int CMapNode::GetInstanceReferenceCount(MapNodeReferrers_t kind) const { return GetReferencingInstances(kind).Count(); }

bool CMapNode::IsInsideInstanceTarget(MapNodeReferrers_t kind) const {
    // Begins with the node itself, so a target counts as inside.
    for (const CMapNode* node = this; node; node = node->m_pParent)
        if (node->GetInstanceReferenceCount(kind) > 0) return true;
    return false;
}

CUtlVector<int> CMapNode::GetNodeIDPath() const {
    CUtlVector<int> path{GetEffectiveNodeID()};
    // Going up and inserting in front puts the outermost first. Node 7 in a group made from
    // instance 42, itself in one made from instance 5, gives 5, 42, 7. A negative ID means that
    // the node wasn't made from an instance.
    for (const CMapNode* node = this; node; node = node->m_pParent)
        if (node->m_nSourceInstanceID >= 0) path.insert(path.begin(), node->m_nSourceInstanceID);
    return path;
}

// Goes up to the first level that counts as the target of instances, then asks for the paths of
// the instances found. A node in a group shown by A and B gets the paths A and B; if A stands in
// the target of C, the first becomes C, A. The empty path means its own place in the map, and is
// given only when no level counted as a target. The paths of an instance end with itself.
std::vector<CMapInstancePath> GetInstancePaths(CMapNode& node) {
    std::vector<CMapInstancePath> paths;
    CUtlVector<CMapInstance*> instances;
    bool isShownByInstancesOnly = false;
    for (const CMapNode* level = &node; level && !isShownByInstancesOnly; level = level->GetParent()) {
        const CUtlVector<CMapInstance*> ofLevel = level->GetReferencingInstances();
        instances.insert(instances.end(), ofLevel.begin(), ofLevel.end());
        isShownByInstancesOnly = level->GetInstanceReferenceCount() > 0;
    }
    if (!isShownByInstancesOnly) paths.emplace_back();
    for (CMapInstance* instance : instances)
        for (CMapInstancePath& path : GetInstancePaths(*instance)) paths.push_back(std::move(path));
    if (auto* self = ElementCast<CMapInstance>(&node))
        for (CMapInstancePath& path : paths) path.push_back(self);
    return paths;
}

matrix3x4_t GetInstancePathTransform(const CMapInstancePath& path, const CMapNode* node) {
    matrix3x4_t transform;
    // The given node is skipped since the path of an instance ends with itself, and its content
    // transform moves what it shows, not the instance.
    for (const CMapInstance* instance : path)
        if (instance != node) ConcatTransforms(transform, instance->GetContentTransform(), transform);
    return transform;
}

Color MultiplyColors(const Color& a, const Color& b) {
    Color product;
    // White leaves a colour as it is, and 128 times 128 gives 64.
    for (int i = 0; i < 4; ++i) product[i] = uint8_t(a[i] * b[i] * (1 / 255.0f) + 0.5f);
    return product;
}

Color GetInstancePathTint(const CMapInstancePath& path) {
    Color tint{255, 255, 255, 255};
    for (const CMapInstance* instance : path) tint = MultiplyColors(tint, instance->GetRenderColor());
    return tint;
}

CUtlString FormatNodeIDPath(const CMapInstancePath& path, const CMapNode& node) {
    std::string text;
    for (const CMapInstance* instance : path) text += std::to_string(int(instance->m_nNodeID)) + ".";
    return text + std::to_string(int(node.m_nNodeID));
}

SeenNode_t FindNodeByFullIDPath(const CMapWorld& world, TextView ids) {
    SeenNode_t seen{const_cast<CMapWorld*>(&world)};
    for (const CUtlString& text : K_SplitString(ids, ".")) {
        const int id = K_atoi(text);
        auto* instance = ElementCast<CMapInstance>(seen.node);
        CMapNode* target = instance ? instance->GetTarget() : nullptr;
        CMapNode* child = target ? nullptr : seen.node->GetOwningWorld()->FindNodeByID(id);
        if (target && target->m_nNodeID == id) {
            seen.path.push_back(instance);
            seen.node = target;
        } else if (child && child->GetParent() == seen.node) {
            seen.node = child;
        } else {
            // A node counts as gone only when the failed step began in the world's own file and
            // not at an instance. In other cases nothing is found, without saying that it is gone.
            return {.isGone = !instance && seen.node->GetFileId() == world.GetFileId()};
        }
    }
    // No step was taken, so no node was named.
    if (seen.node == &world) return {.isGone = true};
    return seen;
}
