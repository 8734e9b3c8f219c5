/*
 * Carries changes of a map node to whoever depends on them, and makes them undoable. A change
 * comes through SetMember, through a tool attribute (OnChanged) or through the data model
 * (OnAttributeChanged). MarkModified has to run before a member is written, as it records the old
 * values; the telling follows the write and reaches helpers, world, document and parent. Undo
 * exchanges whole states and then tells only the members that differ. While m_bLoading is set,
 * none of the three ways records or tells anything.
 */
#include "mapdoc/mapnode.h"

#include "mapdoc/afterundo.h"
#include "mapdoc/dirtyplaces.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/memberattributes.h"
#include "mapdoc/nodestate.h"
#include "schemalib/serialize.h"
#include "toolattr/writemember.h"

#include <map>

CLASS(CMapNode, CDmElement, .name = "MapNode")

// A node outside the data model: it has members, but no attributes.
static std::unique_ptr<CMapNode> MakeStateOf(const ClassInfo& info) {
    // Allocate returns the start of the derived object. CastToBase finds the CMapNode in it, which
    // need not lie at the same address.
    void* object = info.operate(ClassOperation::Allocate, nullptr);
    return std::unique_ptr<CMapNode>(static_cast<CMapNode*>(CastToBase(object, info, CMapNode::s_classInfo)));
}

constexpr ToolAttrFamily g_MapNodeAttributes{
    .root = &CMapNode::s_classInfo,
    .tokenSet = "tolmer_embedded_properties",
    .keyPrefix = "EmbeddedProperty",
    .usesCppNames = true,
    .enumsAreNumbers = true,
    .changing = [](void* node, const FieldInfo&) { static_cast<CMapNode*>(node)->MarkModified(); },
    .findDefaults = [](const void* node) -> void* {
        static auto& defaults = *new std::map<const ClassInfo*, std::unique_ptr<CMapNode>>; // nodes may outlive it
        const ClassInfo& info = static_cast<const CMapNode*>(node)->GetClassInfo();
        // One node per class, made when its defaults are first asked for and shared by all nodes
        // of that class.
        std::unique_ptr<CMapNode>& found = defaults[&info];
        if (!found) found = MakeStateOf(info);
        return found.get();
    }};

CMapNode::CMapNode() : CToolAttrTable(g_MapNodeAttributes) {}
CMapNode::~CMapNode() = default;

// With this flag a new name is reported to OnAttributeChanged, which passes it on to the world and
// the document.
void CMapNode::OnConstruction() { m_Name.GetAttribute()->AddFlag(DMATTRIBUTE_NOTIFY); }

void CMapNode::OnDestruction() {
    // Helpers go while the node still has its parent, since DestroyHelpers tells the document
    // about them. The children lose their parent pointer last; it would otherwise point to a
    // destroyed node.
    DestroyHelpers();
    if (m_pParent) m_pParent->Detach(this);
    ForEachChildNode([](CMapNode& child) { child.SetParent(nullptr); });
}

// --- Changes --------------------------------------------------------------------------------------------

static std::unique_ptr<CMapNode> CaptureState(const CMapNode& node) {
    std::unique_ptr<CMapNode> state = MakeStateOf(node.GetClassInfo());
    state->CopyFrom(node, MAPCOPY_STATE);
    return state;
}

static void RestoreState(CMapNode& node, const CMapNode& state) {
    // The copy itself tells nobody, so helpers and parent are told here, as after a move.
    node.CopyFrom(state, MAPCOPY_STATE);
    for (const auto& helper : node.GetHelpers()) helper->OnTransformChanged();
    node.OnNodeChanged(MAPNODE_TRANSFORMED);
}

// Puts the old state back and finds out what that has changed. The caller must capture "present"
// before the call, from this same node: its class has to match for the comparison of members by
// offset.
void CMapNode::ReturnToState(const CMapNode& state, const CMapNode& present) {
    RestoreState(*this, state);
    const auto* const self = static_cast<const char*>(ObjectRef(*this).object);
    const auto* const before = static_cast<const char*>(ObjectRef(present).object);
    ForEachMember(*this, [&](const FieldInfo& field, char* part) {
        // Properties and members that are element attributes are passed over; the data model looks
        // after the latter itself.
        if (field.property || GetDmMemberType(field)) return;
        const char* member = part + field.offset;
        // Both objects have the same layout, so the distance from the start finds the counterpart:
        // a member 200 bytes into this node is compared with what lies 200 bytes into "present".
        if (!ValuesAreEqual(*field.type, member, before + (member - self))) TellMember(field, member);
    });
    if (m_pUnknownData != present.m_pUnknownData) TellUnknownData();
    RefreshAfterUndo();
}

CMapNodeState::CMapNodeState(std::span<CMapNode* const> nodes) {
    for (CMapNode* node : nodes) {
        Add(*node);
        for (CMapNode* child : node->GetAllChildren()) Add(*child);
    }
}

void CMapNodeState::Add(CMapNode& node) {
    m_States.emplace_back(node.GetHandle(), CaptureState(node));
    // Entities have their position keys saved as text too, apart from the members, and Restore
    // writes them with SetOwnKey.
    if (const auto* entity = ElementCast<CMapGameDataNode>(&node))
        for (auto& [key, value] : entity->GetPositionKeys()) m_PositionKeys.push_back({node.GetHandle(), key, value});
}

void CMapNodeState::Restore() const {
    for (const auto& [handle, state] : m_States)
        if (auto* node = g_pDataModel->GetElement<CMapNode>(handle)) {
            // Has to precede RestoreState, so that undo leads back to the values from before the
            // restore. Nodes whose handle no longer finds an element are skipped.
            node->MarkModified();
            RestoreState(*node, *state);
        }
    for (const auto& [handle, key, value] : m_PositionKeys)
        if (auto* entity = g_pDataModel->GetElement<CMapGameDataNode>(handle))
            SetOwnKey(*entity, key.c_str(), value.c_str());
}

// What isn't an element attribute. The data model records the rest by itself.
class CUndoMapNode final : public IUndoElement {
public:
    explicit CUndoMapNode(CMapNode& node) : m_hNode(node.GetHandle()), m_pState(CaptureState(node)) {}
    void Undo() override { Exchange(); }
    void Redo() override { Exchange(); }
    const char* GetDesc() const override { return "CUndoMapNode"; }

private:
    // Undo and redo are the same exchange. If a member went from 5 to 8, the element holds 5; undo
    // captures 8 and puts 5 back, and redo captures 5 and puts 8 back. When the handle finds no
    // node, the state is kept and nothing happens.
    void Exchange() {
        auto* node = g_pDataModel->GetElement<CMapNode>(m_hNode);
        if (!node) return;
        // CaptureState runs before the exchange, so m_pState has the present values when
        // ReturnToState compares with them.
        const std::unique_ptr<CMapNode> state = std::exchange(m_pState, CaptureState(*node));
        node->ReturnToState(*state, *m_pState);
        g_pDataModel->NotifyFileEdited(node->GetFileId());
    }
    const CDmUndoRef m_hNode;
    std::unique_ptr<CMapNode> m_pState;
};

// Call it before each write. Nodes without a handle, such as those from MakeStateOf, record
// nothing.
void CMapNode::MarkModified() {
    if (m_bLoading || !GetHandle() || !g_pDataModel->UndoEnabledForElement(this)) return;
    g_pDataModel->NotifyFileEdited(GetFileId());
    const uint64_t step = g_pDataModel->GetOpenStep();
    // One capture per step is enough, because it has the values from before the first change. In
    // step 12 the first call adds an element and further ones return here; step 13 adds a new one.
    // Without an open step the number is 0, and each call adds one.
    if (step && step == m_nModifiedInStep) return;
    m_nModifiedInStep = step;
    g_pDataModel->AddUndoElement(std::make_unique<CUndoMapNode>(*this));
}

void CMapNode::SetMember(const void* member, void* value) {
    // The member is found by its address in this node. An address that belongs to no field changes
    // nothing, and when WriteMember returns false nobody is told.
    ForEachMember(*this, [&](const FieldInfo& field, char* part) {
        if (field.property || part + field.offset != member) return;
        if (!WriteMember(field, part, value, MemberChange::Plain, [this] { MarkModified(); })) return;
        TellMember(field, member);
        OnNodeChanged(field.options.flags & MAPMEMBER_NOT_DRAWN ? MAPNODE_DATA_CHANGED : MAPNODE_CHANGED);
    });
}

void CMapNode::TellEdit(const MapNodeEdit_t& edit) {
    // Loading, undo and unserializing also come through here, but they bring back values instead
    // of making an edit. Nodes outside a document have no edits to report either.
    const bool isEdit =
        !m_bLoading && !CNoMapEdits::Exist() && !g_pDataModel->IsUndoing() && !g_pDataModel->IsUnserializing();
    if (isEdit && GetMapDoc()) OnEdited(edit);
}

void CMapNode::TellMember(const FieldInfo& field, const void* member) {
    if (m_bLoading) return;
    OnMemberChanged(member);
    TellEdit({.member = member});
    IBaseToolAttr* attribute = field.options.label ? FindAttribute(field.Key()) : nullptr;
    // The value is turned into text only if a helper or a document is there to hear it.
    if (!attribute || (m_Helpers.empty() && !GetMapDoc())) return;
    CUtlString value;
    if (IToolAttr_Value* facet = attribute->AsValue()) facet->GetValueAsString(GetPath(), &value);
    TellProperty(attribute->GetName(), value.c_str(), attribute->RebuildEditorOnChange());
}

void CMapNode::TellProperty(const char* name, const char* value, bool othersDependOnIt) {
    for (const auto& helper : m_Helpers) helper->OnKeyValueChanged(name, value);
    if (CMapWorld* world = GetParentWorld()) world->OnNodeChangedInWorld(*this); // rays may meet another model
    const EventMapNodeAttributeValueChanged_t event{this, name, othersDependOnIt || IsControllingProperty(name)};
    if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kMapNodeAttributeValueChanged, &event);
}

void CMapNode::OnMemberChanged(const void* member) {
    const CMapDoc* document = GetMapDoc();
    if (!document) return;
    // A lock decides both which attributes can be changed and how the node can be moved, so two
    // events go out.
    if (member == &m_bTransformLocked) {
        document->FireEvent(kMapNodeAttributeListChanged, this);
        document->FireEvent(kMapNodeTransformCapabilitiesChanged, this);
    }
    if (member == &m_bForceHidden) GetMapDoc()->RefreshNodeVisibilityTree(this);
    if (member == &m_bEditorOnly) GetMapDoc()->QueueVisibilityRefresh(this);
}

// The world finds nodes by their names.
void CMapNode::OnAttributeChanged(CDmAttribute* attribute) {
    if (m_bLoading) return;
    // Runs before the rename is told. The call is made for every attribute, not only the name.
    RefreshAfterUndo();
    if (IsNameAttribute(attribute)) {
        if (CMapWorld* world = GetParentWorld()) world->OnNodeRenamed(*this);
        if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kMapNodeRenamed, this);
    }
    TellEdit({.attribute = attribute});
}

bool CMapNode::RefreshAfterUndo() {
    if (m_nModifiedInStep && !m_bSetsOwnProperty) MarkChangedByOthers(); // else its map may only have other values
    return CallAfterUndo(*this, [](CDmElement& node) { static_cast<CMapNode&>(node).RefreshAfterLoadOrUndo(); });
}

void CMapNode::OnNodeChanged(MapNodeChange_t change) {
    if (m_bLoading) return;
    // Data that isn't drawn leaves pictures and bounds valid, but the parent and the dependent
    // nodes still hear of it.
    if (change != MAPNODE_DATA_CHANGED) {
        InvalidateRenderables();
        InvalidateBounds(change == MAPNODE_CHILDREN_CHANGED);
        CMapDoc* document = GetEditorOptions().m_bShowVisBlockersOnly ? GetMapDoc() : nullptr;
        if (document) document->QueueVisibilityRefresh(this); // it may be one now
    }
    // A node without a parent tells neither a parent nor the world.
    if (CMapNode* parent = m_pParent) {
        parent->OnChildChanged(this, change);
        parent->TellEdit({.changedChild = this});
        if (CMapWorld* world = GetOwningWorld()) world->OnNodeChangedInWorld(*this);
    }
    if (!m_DependentNodes.empty())
        if (CMapDoc* document = GetMapDoc()) document->AddToNotifyList(this, change);
}

// The counterpart of SetMember for changes made through a tool attribute. The value is written
// already, and the "changing" callback of g_MapNodeAttributes has called MarkModified, so only the
// telling is left.
void CMapNode::OnChanged(const ToolAttrPath& path, IBaseToolAttr* attribute) {
    if (m_bLoading || !attribute) return;
    MapNodeChange_t change = MAPNODE_CHANGED;
    ForEachMember(*this, [&](const FieldInfo& field, char* part) {
        // A member is matched by its key here, as the attribute brings no address.
        if (field.property || TextView(field.Key()) != attribute->GetName()) return;
        if (field.options.flags & MAPMEMBER_NOT_DRAWN) change = MAPNODE_DATA_CHANGED;
        OnMemberChanged(part + field.offset);
        TellEdit({.member = part + field.offset});
    });
    CUtlString value;
    if (IToolAttr_Value* facet = attribute->AsValue()) facet->GetValueAsString(path, &value);
    TellProperty(attribute->GetName(), value.c_str(), attribute->RebuildEditorOnChange());
    OnNodeChanged(change);
    // Goes on only for a property that variables of a prefab set. m_bSetsOwnProperty keeps out the
    // changes that are made while such a property is being set.
    if (m_bSetsOwnProperty || !attribute->AsValue() || !FindVariablesOf(attribute->GetName())) return;
    if (!SetPropertyValue(attribute->GetName(), value.c_str()))
        const CMapOwnValues isOver(GetRootElement()); // then the prefab's value is back
}

void CMapNode::InvalidateRenderables() {
    for (const auto& helper : m_Helpers) helper->InvalidateRenderables();
    const CMapDoc* document = GetMapDoc();
    if (document && document->GetView()) document->GetView()->OnRenderablesChanged(this);
}

void CMapNode::OnDisplayOptionsChanged() {
    InvalidateRenderables();
    for (const auto& helper : m_Helpers) helper->OnVisibilityChanged();
}

// --- Dependent nodes ------------------------------------------------------------------------------------

void CMapNode::AddDependentNode(CMapNode* node) {
    // Refuses null, duplicates and ancestors. Handles are stored instead of pointers, so a
    // dependent node that is deleted leaves no dangling pointer.
    if (!node || HasAncestor(node) || std::ranges::count(m_DependentNodes, node->GetHandle())) return;
    m_DependentNodes.push_back(node->GetHandle());
}

void CMapNode::OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t) {
    for (const auto& helper : m_Helpers) helper->OnNodeItDependsOnChanged(node);
}

void CMapNode::OnInstancePathsChanged() {
    for (const auto& helper : m_Helpers) helper->OnInstancePathsChanged();
    // Fences follow their path to where it is seen.
    if (CMapDoc* document = m_DependentNodes.empty() ? nullptr : GetMapDoc())
        document->AddToNotifyList(this, MAPNODE_TRANSFORMED);
}

void CMapNode::RemoveDependentNode(const CMapNode* node) {
    if (node) std::erase(m_DependentNodes, node->GetHandle());
}

// --- State of the editor --------------------------------------------------------------------------------

void CMapNode::SetVisible(bool visible) {
    // The exchange returns the old value, so setting the same one again ends here without
    // redrawing anything.
    if (std::exchange(m_bVisible, visible) == visible) return;
    InvalidateRenderables();
    // It is the parent's bounds that become invalid, not the node's own: its shape is the same,
    // but whether it is seen has changed.
    if (m_pParent) m_pParent->InvalidateBounds(true);
    if (CMapWorld* world = GetOwningWorld()) world->OnNodeChangedInWorld(*this);
    for (const auto& helper : m_Helpers) helper->OnVisibilityChanged();
    // What lies on it falls through, or finds it again.
    CMapDoc* document = GetMapDoc();
    if (!document) return;
    if (!m_DependentNodes.empty()) document->AddToNotifyList(this, MAPNODE_CHANGED);
    if (!document->m_BoundsListeners.empty()) AddDirtyPlaces(*this);
}

void CMapNode::SetInActiveEditScope(bool active) {
    if (std::exchange(m_bInActiveEditScope, active) == active) return;
    const CMapDoc* document = GetMapDoc();
    if (document && document->GetView()) document->GetView()->OnEditScopeChanged(this);
}

void CMapNode::SetSelectionState(int state) {
    // Children are visited only when this node's own state changes. One that already has the state
    // returns without looking at them.
    if (m_nSelectionState == state) return;
    ForEachChildNode([state](CMapNode& child) { child.SetSelectionState(state); });
    m_nSelectionState = state;
    for (const auto& helper : m_Helpers) helper->OnSelectionChanged(state);
    InvalidateRenderables();
}

CMapNode* CMapNode::GetSelectionTarget(int mode) {
    // Null means that nothing can be selected here. For a mesh in group A in group B, both
    // selected as units, the loop ends with B. A node without such an ancestor is its own target,
    // unless it is a group.
    if (!m_bInActiveEditScope) return nullptr;
    if (GetInstanceKind() == MapInstanceKind::Proxy && m_pParent && !m_pParent->IsWorld())
        return m_pParent->GetSelectionTarget(mode); // the preview is the proxy's
    CMapNode* target = nullptr;                     // the outermost wins
    for (CMapNode* node = m_pParent; node; node = node->m_pParent)
        if (node->SelectsAsUnit(mode)) target = node;
    if (target) return target;
    return IsGroup() ? nullptr : this;
}

void CMapNode::RequestProceduralUpdate() {
    CMapDoc* document = m_bProceduralUpdateQueued ? nullptr : GetMapDoc();
    // The flag keeps a node from being queued twice. It takes the document's answer, and without a
    // document it stays false, so a later request can still succeed.
    if (document) m_bProceduralUpdateQueued = document->AddProceduralNode(this);
}

int CMapNode::GetTransformCapabilities() const {
    // Each helper can only take abilities away: masks of 011 and 110 leave 010. Without helpers
    // everything is allowed.
    int allowed = MAPTRANSFORM_ALL;
    for (const auto& helper : m_Helpers) allowed &= helper->GetTransformCapabilities();
    return allowed;
}

CUtlString CMapNode::GetDisplayName() const {
    const ClassInfo& info = GetClassInfo();
    // A class without a label is shown by its type string.
    return info.options.label ? info.options.label : GetTypeString();
}

// --- Attributes -----------------------------------------------------------------------------------------

IBaseToolAttr* CMapNode::FindAttribute(const char* name) {
    return FindToolAttribute(GetToolAttributes(GetClassInfo(), g_MapNodeAttributes), name, true);
}

void CMapNode::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CToolAttrTable::GetAttributes(path, attributes);
}

void CMapNode::GetTableLocalization(const ToolAttrPath&, CUtlString* tokenSet, CUtlString* key) {
    *tokenSet = g_MapNodeAttributes.tokenSet;
    key->Format("EmbeddedNode.%s", GetClassInfo().cppName);
}

// --- Helpers --------------------------------------------------------------------------------------------

void CMapNode::AttachHelper(std::unique_ptr<CBaseHelper> helper) {
    if (!helper) return;
    // The owner is set before the first callback, because helpers may ask for it there.
    helper->m_pOwner = this;
    helper->OnTransformChanged();
    CUtlVector<CUtlString> names;
    // The helper has missed all earlier changes, so it is given each property that has a value, as
    // if it had just been set.
    GetPropertyNames(names);
    for (const CUtlString& name : names)
        if (CUtlString value; GetPropertyValue(name.c_str(), value))
            helper->OnKeyValueChanged(name.c_str(), value.c_str());
    // From here the parameter is empty; the helper is reached through m_Helpers.back().
    m_Helpers.push_back(std::move(helper));
    if (CMapWorld* world = GetParentWorld()) m_Helpers.back()->OnAddedToWorld(world); // the node came before
    InvalidateBounds();
}

void CMapNode::DestroyHelpers(bool keepPersistent) {
    // The list is emptied first, so that callbacks that go through m_Helpers don't meet a helper
    // that is about to go. Removed ones live until the end of the function, and listeners to the
    // event still get a valid pointer.
    std::vector<std::unique_ptr<CBaseHelper>> helpers = std::move(m_Helpers);
    m_Helpers.clear();
    CMapDoc* document = GetMapDoc();
    for (auto& helper : helpers)
        if (keepPersistent && helper->IsPersistent())
            m_Helpers.push_back(std::move(helper));
        else {
            if (document) document->FireEvent(kHelperRemoved, helper.get());
            helper->OnRemovedFromMapDoc(document);
        }
    // The moved entries stay in the vector as null, so this holds whenever there were helpers,
    // even if all of them were kept.
    if (!helpers.empty()) InvalidateBounds();
}

void CMapNode::RebuildHelpers(bool keepPersistent) {
    if (!GetMapDoc()) return;
    DestroyHelpers(keepPersistent);
    // Only the persistent helpers are left at this point; the new ones come from CreateHelpers
    // below.
    for (const auto& helper : m_Helpers) helper->OnTransformChanged();
    CreateHelpers();
    InvalidateRenderables(); // there may be none now that draws itself
}
