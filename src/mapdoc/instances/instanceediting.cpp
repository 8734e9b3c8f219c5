// Instances follow the user: they are moved, opened, and taken apart.

#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/instances/editscopes.h"

CUtlString CMapInstance::GetDisplayName() const {
    const CMapNode* target = GetTarget();
    return target ? CUtlString::CreateFormatted("Instance (%i objects)", target->m_Children.Count()) : "Instance";
}
CUtlString CMapInstance::GetScopeName() const { return CUtlString::CreateFormatted("Instance %i", int(m_nNodeID)); }

// Two instances are equivalent when they show the same node, wherever they stand and whatever
// their tint. Without a target an instance is equivalent to nothing, not even to another empty
// one.
bool CMapInstance::IsEquivalentTo(const CMapNode& other) const {
    return other.IsInstance() && GetTarget() && static_cast<const CMapInstance&>(other).GetTarget() == GetTarget();
}

// One doesn't see it, as something else moves the other way.
static void MoveUnseen(CMapNode& node, const KMatrix& matrix) {
    node.BeginTransform(CMapNode::MOVED_BY_EDITOR);
    node.DoTransform(matrix);
    node.EndTransform();
}

// --- What it shows --------------------------------------------------------------------------------------

bool CMapInstance::ShowNode(CMapNode& node) {
    CMapWorld* world = GetParentWorld();
    CMapDoc* document = GetMapDoc();
    if (!world || !document || IsInside(&node)) return false;
    CMapNode* target = &node;
    const bool isOfOtherMap = node.GetMapDoc() != document;
    // Only references from other instances count: a node that this one alone shows has 1 - 1 = 0
    // and may be moved rather than copied.
    const int otherInstances = node.GetInstanceReferenceCount() - (GetTarget() == &node);
    // A node of this world is shown where it lies. One from elsewhere is moved into this world,
    // unless it belongs to another document or other instances still show it there; then a copy is
    // shown and the source stays.
    if (isOfOtherMap || (node.GetParentWorld() != world && otherInstances > 0)) {
        const CUtlVector<CMapNode*> copies = document->CloneObjects(std::span(&target, 1), world);
        if (copies.empty()) return false;
        target = copies[0];
    } else if (node.GetParentWorld() != world && !world->AddChild(&node)) {
        return false;
    }
    return SetTarget(target);
}

// What is added to an instance goes into its target, so other instances of that target show it as
// well.
bool CMapInstance::AddChild(CMapNode* child) {
    CMapNode* target = GetTarget();
    if (!target || !child || child->GetParent() == target || IsInside(child)) return false;
    // The content transform leads from the target's place to where it is seen, so its inverse puts
    // the child where it will be seen unmoved. If that transform is a shift by (100, 0, 0), a
    // child at x = 130 goes to 30 and shows at 130 again. Should the target refuse the child, the
    // forward matrix takes it back.
    const matrix3x4_t fromContent = GetContentTransform();
    matrix3x4_t toContent;
    MatrixInvertRigid(fromContent, toContent);
    MoveUnseen(*child, KMatrixFrom3x4(toContent));
    if (target->AddChild(child)) return true;
    MoveUnseen(*child, KMatrixFrom3x4(fromContent));
    return false;
}

static void TintNode(CMapNode& node, const Color& tint) {
    const Color old = node.GetRenderColor(), color = MultiplyColors(old, tint);
    const CUtlString text = CUtlString::CreateFormatted("%d %d %d", color.r, color.g, color.b);
    const std::string alpha = std::to_string(color.a);
    if (auto* entity = ElementCast<CMapGameDataNode>(&node)) {
        SetOwnKey(*entity, "rendercolor", text.c_str());
        if (color.a != old.a) SetOwnKey(*entity, "renderamt", alpha.c_str());
        return;
    }
    CUtlString apart; // some have their alpha there
    const bool hasAlphaApart = node.GetPropertyValue("alpha", apart);
    for (const char* property : {"rendercolor", "tintColor"})
        if (node.HasProperty(property)) {
            node.SetOwnProperty(property, (text + (hasAlphaApart ? "" : " " + alpha)).c_str());
            break;
        }
    // Multiplied before it is divided, as these are integers: an alpha of 200 under a tint alpha
    // of 128 gives 25600 / 255 = 100, while 128 / 255 taken first would give 0.
    if (hasAlphaApart && tint.a != 255)
        node.SetOwnProperty("alpha", std::to_string(K_atoi(apart) * tint.a / 255).c_str());
}

void TintNodesBelow(const CMapNode& top, const Color& tint) {
    if (tint == Color{255, 255, 255, 255}) return;
    // What instances show below it is tinted with these.
    for (CMapNode* node : top.GetAllChildren(MAPWALK_SKIP_WORLDS | MAPWALK_SKIP_INSTANCE_TARGETS))
        TintNode(*node, tint);
}

// Copies the target beside the instance, moves the copy to where the content was seen and lets
// ReplaceBy put it in the instance's stead. The result is null without a document or target, or
// when the copy or its wrapper can't be made.
CMapNode* CMapInstance::CollapseToGroup() {
    CMapDoc* document = GetMapDoc();
    CMapNode* target = GetTarget();
    if (!document || !target) return nullptr;
    const CUndoScope undo("Collapse Instance");
    document->GetEditScopes().CloseBelow(*this);
    CloneMap copies;
    if (document
            ->CloneObjects(
                std::span(&target, 1), GetParent(), CMapDoc::CLONE_SKIP_UNSEEN | CMapDoc::CLONE_SKIP_TARGETS, &copies)
            .empty())
        return nullptr;
    CMapNode* group = copies[target];
    MoveUnseen(*group, KMatrixFrom3x4(GetContentTransform()));
    // Kept by value, because ReplaceBy deletes this instance before the name is set.
    const CUtlString name = group->IsGroup() ? group->GetName() : GetName();
    if (!group->IsGroup()) {
        CMapNode* wrapper = document->CreateNodeOfType("CMapGroup", GetName(), GetParent());
        if (!wrapper) return nullptr;
        wrapper->SetOriginAndAngles(GetOrigin(), GetAngles());
        wrapper->AddChild(group);
        group = wrapper;
    }
    ReplaceBy(*group, copies);
    group->RenameNode(name.c_str()); // which was taken until now
    return group;
}

// What the collapsed instance has shown, as the copies show it. Nobody: it wasn't copied.
static SeenNode_t FindInCopies(const SeenNode_t& shown, const CMapNode::CloneMap& copies) {
    bool isShared = false; // copied instances show the same nodes, or their copies, or read their map anew
    const CMapWorld* world = nullptr;
    // The answer depends on the last instance that was followed. Shared content stands for itself,
    // a node in the map has its copy there, and another is sought by its ID in the world that the
    // copied instance shows. Before the first instance there is no such world, so what wasn't
    // copied gives null.
    const auto find = [&](CMapNode* node) {
        const auto copy = copies.find(node);
        if (isShared || copy != copies.end()) return isShared ? node : copy->second;
        return world ? world->FindNodeByID(node->m_nNodeID) : nullptr;
    };
    SeenNode_t seen;
    for (CMapInstance* instance : shown.path) {
        auto* copy = ElementCast<CMapInstance>(find(instance));
        if (!copy || !copy->GetTarget()) return {};
        seen.path.push_back(copy);
        // Set anew at each step. If A and its copy A' have the same target, a node N seen through
        // {A} is found as N itself, seen through {A'}; instances further along the path then stand
        // for themselves, too.
        isShared = copy->GetTarget() == instance->GetTarget();
        world = copy->GetTargetWorld();
    }
    seen.node = find(shown.node);
    return seen;
}

static CMapInstancePath JoinPaths(std::span<CMapInstance* const> outer, std::span<CMapInstance* const> inner) {
    CMapInstancePath path(outer.begin(), outer.end());
    path.insert(path.end(), inner.begin(), inner.end());
    return path;
}

// All that was seen through the instance looks the same, at each place where it was seen.
void CMapInstance::KeepLooks(const CloneMap& copies) {
    std::vector<CMapInstancePath> places = GetInstancePaths();
    if (places.empty()) places.push_back({this});
    VisitSeenNodes(*GetTarget(), [&](CMapNode& node, const CMapInstancePath& inner, const matrix3x4_t&) {
        if (node.IsWorld()) return true;
        const SeenNode_t seen = FindInCopies({&node, inner}, copies);
        if (!seen.node) return false;
        // Each place ends with this instance, and the new path leaves it out: what was seen
        // through {A, this, B} hands its look to the copy seen through {A, B'}.
        for (const CMapInstancePath& place : places)
            seen.node->TakeLookOfView(node,
                                      GetInstanceIDs(JoinPaths(place, inner)),
                                      GetInstanceIDs(JoinPaths(std::span(place).first(place.size() - 1), seen.path)));
        return true;
    });
}

// The same for what the file has for these places. The old data stay until it is saved, since undo may need them.
void CMapInstance::KeepStoredData(CMapRootElement& root, const CloneMap& copies) const {
    // Counted before copies are appended to the same array; otherwise the loop would go on to
    // visit those.
    const int count = root.m_NodeInstanceData.Count();
    if (count == 0) return;
    for (const CMapInstancePath& place : GetInstancePaths(MapPaths::All, root.m_World)) {
        const std::span<CMapInstance* const> outer = std::span(place).first(place.size() - 1);
        // The dot at the end keeps the data of instance 120 apart from those of 12: "12." starts
        // "12.7" but not "120.7".
        const std::string start = FormatFullIDPath({place.back(), {outer.begin(), outer.end()}}) + ".";
        for (int i = 0; i < count; ++i) {
            const CDmElement* data = root.m_NodeInstanceData.GetElement(i);
            if (!data || !std::string_view(data->GetName()).starts_with(start)) continue;
            const SeenNode_t shown = FindNodeByFullIDPath(*root.m_World, data->GetName());
            if (!shown.node || shown.path.size() < place.size()) continue;
            // Tiles aren't copied: the copy of the node that owns them has the same ones.
            const auto tile = std::find_if(
                shown.path.begin() + ptrdiff_t(place.size()), shown.path.end(), [](const CMapInstance* instance) {
                    return instance->GetSeenParent() != instance->GetParent();
                });
            CMapNode* copied = tile == shown.path.end() ? shown.node : (*tile)->GetSeenParent();
            const std::string copiedIDs = FormatFullIDPath({copied, {shown.path.begin(), tile}});
            // What follows the owner's part of the name is kept as text, with its dot. With
            // instance 12, node 7 copied as 31 and tile 3, "12.7.3" leaves ".3", and the copied
            // data are named "31.3".
            const char* tileIDs = tile == shown.path.end() ? "" : data->GetName() + copiedIDs.size();
            SeenNode_t seen = FindInCopies({copied, {shown.path.begin() + ptrdiff_t(place.size()), tile}}, copies);
            CDmElement* copy = seen.node ? data->Copy(DmTraversalDepth_t::NotNeverFollow) : nullptr;
            if (!copy) continue;
            seen.path = JoinPaths(outer, seen.path);
            copy->SetName((FormatFullIDPath(seen) + tileIDs).c_str());
            root.m_NodeInstanceData.AddToTail(copy->GetHandle());
        }
    }
}

// What only this instance has shown goes with it: who names it means the copy from now on.
void CMapInstance::LeadReferencesTo(const CloneMap& copies) const {
    const CMapNode* target = GetTarget();
    CMapWorld* world = GetParentWorld();
    // While another regular instance shows the target, references to it keep their meaning and
    // stay. A count of 1 is this instance.
    if (target->IsWorld() || target->GetInstanceReferenceCount(MAPINSTANCE_REGULAR) > 1) return;
    // Handles, not pointers: remapping one node may delete others in the list, whose handles then
    // give null and are skipped.
    std::vector<DmElementHandle_t> nodes; // previews go with the proxies that choose anew
    for (const CMapNode* node : world->GetAllChildren(MAPWALK_SKIP_WORLDS)) nodes.push_back(node->GetHandle());
    for (const DmElementHandle_t handle : nodes)
        if (auto* node = g_pDataModel->GetElement<CMapNode>(handle); node && node != this)
            node->RemapReferences(copies, false);
    if (const CMapRootElement* root = world->GetRootElement(); root && root->m_Variables)
        root->m_Variables->RemapReferences(copies);
}

// Whatever reads paths through this instance, its children or the instances that refer to it has
// to run before DeleteNode; after that only the group is used.
void CMapInstance::ReplaceBy(CMapNode& group, const CloneMap& copies) {
    TintNodesBelow(group, m_TintColor);
    KeepLooks(copies);
    // The instance's own map and the document's may both have data for it. If they are the same
    // map it is done once, as a second pass would append the copies again.
    CMapRootElement *own = GetRootElement(), *shown = GetMapDoc()->GetRootElement();
    if (own) KeepStoredData(*own, copies);
    if (shown && shown != own) KeepStoredData(*shown, copies);
    GetMapDoc()->QueueStoredLight();
    for (const auto& [source, copy] : copies) copy->SetNodeIDOverride(source->GetEffectiveNodeID());
    group.SetSourceInstanceID(GetEffectiveNodeID());
    LeadReferencesTo(copies);
    for (CMapNode* child : GetChildNodes()) group.AddChild(child);
    for (CMapInstance* instance : GetReferencingInstances(MAPINSTANCE_REGULAR)) instance->SetTarget(&group);
    if (CMapRootElement* root = GetRootElement()) root->MarkCopies(*root, {{this, &group}});
    GetMapDoc()->DeleteNode(this, false);
    for (CMapNode* node : group.GetAllChildren(MAPWALK_SKIP_WORLDS)) node->OnInstanceCollapsed();
}

// --- Where it stands ------------------------------------------------------------------------------------

void CMapInstance::SetOrigin(const Vector& origin) { SetOriginAndAngles(origin, GetAngles()); }
void CMapInstance::SetAngles(const QAngle& angles) { SetOriginAndAngles(GetOrigin(), angles); }
// Both values are set before the content is placed, so that it moves once. The base class's
// setters are called because the overrides lead back here and would never end.
void CMapInstance::SetOriginAndAngles(const Vector& origin, const QAngle& angles) {
    if (origin == GetOrigin() && angles == GetAngles()) return;
    CMapEntityIONode::SetOrigin(origin);
    CMapEntityIONode::SetAngles(angles);
    PlaceContent();
}

void CMapInstance::DoTransform(const KMatrix& matrix, bool withChildren) {
    CMapEntityIONode::SetAngles(GetTransformedAngles(matrix));
    // Below a preview are those of what it shows; nothing else that is below an instance belongs to its place.
    CMapEntityIONode::DoTransform(matrix, withChildren && GetInstanceKind() == MapInstanceKind::Proxy);
    PlaceContent();
}

// The instances move one way and what they show the other, so that nothing is seen to move.
void CMapInstance::SetPivotPosition(const Vector& position) {
    CMapNode* target = GetTarget();
    if (!target) return;
    const Vector offset = GetTransformMatrix().InverseRotateVector(position - GetOrigin());
    // The offset is in the instance's axes, so the target and each instance turn it by their own
    // angles. With an unturned target and an instance at x = 100, a pivot at 110 gives an offset
    // of 10: a child at 30 goes to 20, and 110 + 20 shows it at 130 as before. An instance turned
    // by 90 degrees about z moves along y instead.
    const Vector contentOffset = -target->GetTransformMatrix().RotateVector(offset);
    KMatrix move;
    move.BuildTranslation(contentOffset.x, contentOffset.y, contentOffset.z);
    target->ForEachChildNode([&](CMapNode& child) { MoveUnseen(child, move); });
    for (CMapInstance* instance : target->GetReferencingInstances()) {
        const Vector moved = instance->GetOrigin() + instance->GetTransformMatrix().RotateVector(offset);
        instance->CMapEntityIONode::SetOrigin(moved);
        instance->PlaceContent();
    }
}
