// Instances follow the user: they are moved, opened, and taken apart.

#include "mapdoc/instance.h"
#include "mapdoc/transformoperation.h"

// Keeps an instance and its target in step while the user edits. An open instance has its target
// moved to its own place, so that the content is edited where it is seen, and each later move of
// the instance takes the target along; closing puts the target back to the zero position. Of the
// instances of one target, opening one closes the others first. Collapsing goes the other way: the
// content is copied to where it is seen, and the copy takes over the children, the referring
// instances and the IDs before the instance is deleted.
CUtlString CMapInstance::GetDisplayName() const {
    const CMapNode* target = GetTarget();
    return target ? CUtlString::CreateFormatted("Instance (%i objects)", target->m_Children.Count()) : "Instance";
}
CUtlString CMapInstance::GetScopeName() const { return CUtlString::CreateFormatted("Instance %i", int(m_nNodeID)); }

bool CMapInstance::IsEquivalentTo(const CMapNode& other) const {
    // Two instances without a target are not equivalent.
    return other.IsInstance() && GetTarget() && static_cast<const CMapInstance&>(other).GetTarget() == GetTarget();
}

// --- What it shows --------------------------------------------------------------------------------------

bool CMapInstance::ShowNode(CMapNode& node) {
    CMapWorld* world = GetParentWorld();
    CMapDoc* document = GetMapDoc();
    if (!world || !document || IsInside(&node)) return false;
    CMapNode* target = &node;
    const bool isOfOtherMap = node.GetMapDoc() != document;
    // This instance may show the node already and must not count as another.
    const int otherInstances = node.GetInstanceReferenceCount() - (GetTarget() == &node);
    // A node of another map is copied, and so is one in another world that other instances still
    // show. One that nobody else shows is moved into this world, and one that is already here is
    // used as it is.
    if (isOfOtherMap || (node.GetParentWorld() != world && otherInstances > 0)) {
        const CUtlVector<CMapNode*> copies = document->CloneObjects(std::span(&target, 1), world);
        if (copies.empty()) return false;
        target = copies[0];
    } else if (node.GetParentWorld() != world && !world->AddChild(&node)) {
        return false;
    }
    return SetTarget(target);
}

// The child goes below the target, not below the instance. It is moved first, so that it is still
// seen where it was: with the target at zero and the instance at x = 500, a child at x = 510 goes
// to x = 10. If the target refuses it, the move is taken back.
bool CMapInstance::AddChild(CMapNode* child) {
    CMapNode* target = GetTarget();
    if (!target || !child || child->GetParent() == target || IsInside(child)) return false;
    const matrix3x4_t fromContent = GetContentTransform();
    matrix3x4_t toContent;
    MatrixInvertRigid(fromContent, toContent);
    child->DoTransform(KMatrixFrom3x4(toContent));
    if (target->AddChild(child)) return true;
    child->DoTransform(KMatrixFrom3x4(fromContent));
    return false;
}

static void TintNode(CMapNode& node, const Color& tint) {
    const Color color = MultiplyColors(node.GetRenderColor(), tint);
    const CUtlString text = CUtlString::CreateFormatted("%d %d %d", color.r, color.g, color.b);
    if (auto* entity = ElementCast<CMapGameDataNode>(&node)) return entity->SetKeyValue("rendercolor", text.c_str());
    // The first property that the node has gets the colour; a node with neither keeps its look.
    for (const char* property : {"rendercolor", "tintColor"})
        if (node.HasProperty(property)) {
            node.SetPropertyValue(property, text.c_str());
            return;
        }
}

CMapNode* CMapInstance::CollapseToGroup() {
    CMapDoc* document = GetMapDoc();
    CMapNode* target = GetTarget();
    if (!document || !target) return nullptr;
    const CUndoScope undo("Collapse Instance");
    CloneMap copies;
    if (document->CloneObjects(std::span(&target, 1), GetParent(), CMapDoc::CLONE_SKIP_UNSEEN, &copies).empty())
        return nullptr;
    CMapNode* group = copies[target];
    // The copy still stands where the target does, and has to go where the instance showed it.
    group->DoTransform(KMatrixFrom3x4(GetContentTransform()));
    if (const Color tint = m_TintColor; tint != Color{255, 255, 255, 255})
        for (CMapNode* node : group->GetAllChildren(MAPWALK_SKIP_WORLDS)) TintNode(*node, tint);
    // ReplaceBy moves the instance's children into this node, so a target of another kind gets a
    // group around it.
    if (!group->IsGroup()) {
        CMapNode* wrapper = document->CreateNodeOfType("CMapGroup", GetName(), GetParent());
        if (!wrapper) return nullptr;
        wrapper->SetOriginAndAngles(GetOrigin(), GetAngles());
        wrapper->AddChild(group);
        group = wrapper;
    }
    ReplaceBy(*group, copies);
    return group;
}

void CMapInstance::ReplaceBy(CMapNode& group, const CloneMap& copies) {
    // Read while the instance still stands in the map, since the paths are found through its
    // parents and through the instances that show it.
    const std::vector<CMapInstancePath> paths = GetInstancePaths();
    const std::vector<int> view = GetInstanceIDs(paths.empty() ? CMapInstancePath{this} : paths[0]);
    for (const auto& [source, copy] : copies) {
        copy->TakeLookOfView(*source, view);
        // Together with the source instance ID set below, this keeps the ID path: the copy of node
        // 7 from instance 42 still gives 42, 7 in GetNodeIDPath.
        copy->SetNodeIDOverride(source->GetEffectiveNodeID());
    }
    group.SetSourceInstanceID(GetEffectiveNodeID());
    for (CMapNode* child : GetChildNodes()) group.AddChild(child);
    // Instances that showed this one show the group from now on. They are found by their reference
    // to it, so this comes before the deletion.
    for (CMapInstance* instance : GetReferencingInstances(MAPINSTANCE_REGULAR)) instance->SetTarget(&group);
    if (CMapRootElement* root = GetRootElement()) root->MarkCopies(*root, {{this, &group}});
    GetMapDoc()->DeleteNode(this, false);
    for (CMapNode* node : group.GetAllChildren(MAPWALK_SKIP_WORLDS)) node->OnInstanceCollapsed();
}

// --- Where it stands ------------------------------------------------------------------------------------

void CMapInstance::PlaceTarget(const Vector& origin, const QAngle& angles) {
    CMapNode* target = GetTarget();
    if (!target) return;
    m_bPlacing = true;
    target->BeginTransform(1);
    target->SetOriginAndAngles(origin, angles);
    // The transform ends before m_bPlacing is cleared, so its end still counts as part of the
    // placing.
    target->EndTransform();
    m_bPlacing = false;
}

void CMapInstance::SetOpen(bool open) {
    if (m_bOpen == open || !GetTarget() || (open && !CanOpen())) return;
    // Closing another puts the shared target back to zero, so it has to happen before the target
    // is placed for this one. This instance is in the list too, but isn't open yet and returns at
    // once.
    if (open)
        for (CMapInstance* other : GetTarget()->GetReferencingInstances()) other->SetOpen(false);
    MarkModified();
    m_bOpen = open;
    // At the place of the instance the content transform becomes the identity, so what is edited
    // stands just where it is seen.
    open ? PlaceTarget(GetOrigin(), GetAngles()) : PlaceTarget({}, {});
    InvalidateBounds();
    InvalidateRenderables();
}

void CMapInstance::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapEntityIONode::CopyFrom(source, flags);
    // Undo opens and closes it again; a copy of an open one is closed.
    if (flags & MAPCOPY_STATE && source.IsInstance()) m_bOpen = static_cast<const CMapInstance&>(source).m_bOpen;
}

void CMapInstance::SetOrigin(const Vector& origin) { SetOriginAndAngles(origin, GetAngles()); }
void CMapInstance::SetAngles(const QAngle& angles) { SetOriginAndAngles(GetOrigin(), angles); }
void CMapInstance::SetOriginAndAngles(const Vector& origin, const QAngle& angles) {
    if (origin == GetOrigin() && angles == GetAngles()) return;
    // The calls name the base class, as the setters here would come back to this method and place
    // the target with only half of the change.
    CMapEntityIONode::SetOrigin(origin);
    CMapEntityIONode::SetAngles(angles);
    if (m_bOpen) PlaceTarget(GetOrigin(), GetAngles());
}

void CMapInstance::DoTransform(const KMatrix& matrix, bool withChildren) {
    // Set through the base class too, so that an open target is placed once, at the end, with both
    // the new angles and the new origin.
    CMapEntityIONode::SetAngles(GetTransformedAngles(matrix));
    // Below a preview are those of what it shows; nothing else that is below an instance belongs to its place.
    CMapEntityIONode::DoTransform(matrix, withChildren && GetInstanceKind() == MapInstanceKind::Proxy);
    if (m_bOpen) PlaceTarget(GetOrigin(), GetAngles());
}

// The instances move one way and what they show the other, so that nothing is seen to move.
void CMapInstance::SetPivotPosition(const Vector& position) {
    CMapNode* target = GetTarget();
    if (!target) return;
    // The offset is kept in the instance's own space, so that each instance can turn it its own
    // way. Moving the pivot from x = 500 to x = 510 shifts the content by -10 and the instance by
    // 10, while another one turned by 90 degrees about z goes 10 along y.
    const Vector offset = GetTransformMatrix().InverseRotateVector(position - GetOrigin());
    const Vector contentOffset = -target->GetTransformMatrix().RotateVector(offset);
    KMatrix move;
    move.BuildTranslation(contentOffset.x, contentOffset.y, contentOffset.z);
    // The children move and not the target: its own place is taken out by the content transform,
    // so moving it would change nothing that closed instances show.
    target->ForEachChildNode([&](CMapNode& child) {
        child.DoTransform(move);
        child.OnNodeChanged(MAPNODE_TRANSFORMED);
    });
    for (CMapInstance* instance : target->GetReferencingInstances()) {
        const Vector moved = instance->GetOrigin() + instance->GetTransformMatrix().RotateVector(offset);
        // Not through SetOriginAndAngles, which would also place the target; that is done below,
        // for an open one.
        instance->CMapEntityIONode::SetOrigin(moved);
        if (instance->m_bOpen) instance->PlaceTarget(moved, instance->GetAngles());
    }
}
