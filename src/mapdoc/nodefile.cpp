// How nodes get into map files and out of them.
//
// While a map is edited, the members of its nodes are only in memory. Around the writing of a file they are attributes
// of the elements, and the table "nodeData", as well.

#include "datamodel/derivedids.h"
#include "datamodel/savedids.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/kv3elements.h"
#include "mapdoc/memberattributes.h"
#include "mapdoc/nodetypes.h"
#include "mapdoc/ownelements.h"
#include "morv0/logging.h"
#include "schemalib/values.h"

static constexpr const char* kNodeData = "nodeData";

// Labelled members are attributes, and those of the data model look after themselves.
static bool IsInNodeData(const FieldInfo& field) {
    return !field.property && !field.options.notStored && !(field.options.flags & TOOLATTR_NOT_SAVED) &&
           !GetDmMemberType(field) && !IsMemberAttribute(field);
}

// --- Writing --------------------------------------------------------------------------------------------

// On its own, since thousands of groups may stand in each other: their frames on the stack have to be small.
[[gnu::noinline]] void CMapNode::WriteNodeData() {
    WriteMemberAttributes(*this, *this);
    if (IsStandInForType(*this)) return; // what the file said is still there
    KeyValues3 data(KV3BasicType::Table);
    CKV3TransferSaveContext context;
    context.PushObject(&data);
    SaveKV3(context);
    context.PopObject();
    if (!context.m_bSuccess) Warning("Map node \"%s\": %s", GetName(), context.m_ErrorText.Get());
    if (m_pUnknownData) data.MergeMissing(*m_pUnknownData, false, false);
    if (data.GetMemberCount() > 0) StoreKV3ToAttribute(data, kNodeData, *this);
}

void CMapNode::PreSaveToFile() {
    WriteNodeData();
    std::vector<DmElementHandle_t> saved;
    for (const DmElementHandle_t handle : m_Children.Get()) {
        if (!g_pDataModel->GetElement(handle)) continue; // it is gone for good, but undo may still name it
        auto* child = g_pDataModel->GetElement<CMapNode>(handle);
        // Steps of undo may name one that has been dragged on into another map since.
        if (child && (child->m_pParent != this || !child->ShouldSaveToFile())) continue;
        saved.push_back(handle);
        if (!child) continue;
        const CDmDerivedIds ids(GetSavedId(*child)); // the same elements as in the last file
        child->PreSaveToFile();
    }
    if (int(saved.size()) == m_Children.Count()) return;
    m_AllChildren.assign(m_Children.begin(), m_Children.end());
    SetWrittenChildren(saved);
}

// Changes the attribute alone: the node has the same children as before.
void CMapNode::SetWrittenChildren(std::span<const DmElementHandle_t> children) {
    m_bLoading = true;
    m_Children.CopyArray(children);
    m_bLoading = false;
}

void CMapNode::SetUnknownData(const CKV3MemberName& name, const KeyValues3& value) {
    MarkModified();
    KeyValues3 data = m_pUnknownData ? *m_pUnknownData : KeyValues3(KV3BasicType::Table);
    data.RemoveMember(name);
    if (value.GetType() != KV3BasicType::Null) *data.AddMember(name) = value;
    m_pUnknownData = std::make_shared<KeyValues3>(std::move(data));
    TellUnknownData();
}

void CMapNode::TellUnknownData() {
    OnNodeItDependsOnChanged(this, MAPNODE_DATA_CHANGED);
    const auto* instance = ElementCast<CMapInstance>(this);
    const CMapNode* top = instance && instance->GetTarget() ? instance->GetTarget() : this;
    for (CMapNode* node : top->GetAllChildren()) node->OnNodeItDependsOnChanged(this, MAPNODE_DATA_CHANGED);
}

void CMapNode::PostSaveToFile() {
    ForEachChildNode([](CMapNode& child) { child.PostSaveToFile(); });
    if (!m_AllChildren.empty()) SetWrittenChildren(std::exchange(m_AllChildren, {}));
    RemoveMemberAttributes(*this, *this);
    if (!IsStandInForType(*this)) RemoveAttributeWithElements(*this, kNodeData);
}

void CMapNode::SaveKV3(CKV3TransferSaveContext& context) const {
    ForEachMember(*this, [&](const FieldInfo& field, char* part) {
        if (IsInNodeData(field))
            SaveValue(
                *field.type, part + field.offset, *context.CurrentObject()->FindOrCreateMember(field.Key()), context);
    });
}

// --- Reading --------------------------------------------------------------------------------------------

void CMapNode::PostLoadFromFile() {
    const std::vector<DmElementHandle_t> children = FindOwnChildren(*this);
    if (int(children.size()) != m_Children.Count()) SetWrittenChildren(children);

    m_bLoading = true;
    ReadMemberAttributes(*this, *this);
    KeyValues3 data(KV3BasicType::Table);
    if (!IsStandInForType(*this) && LoadAttributeToKV3(*this, kNodeData, data)) {
        std::vector<CKV3MemberName> taken;
        m_pTakenMembers = &taken;
        CKV3TransferLoadContext context;
        context.PushObject(&data);
        LoadKV3(context);
        context.PopObject();
        m_pTakenMembers = nullptr;
        if (!context.m_bSuccess) Warning("Map node \"%s\": %s", GetName(), context.m_ErrorText.Get());
        for (const CKV3MemberName& name : taken) data.RemoveMember(name);
        if (data.GetMemberCount() > 0) m_pUnknownData = std::make_shared<KeyValues3>(std::move(data));
        RemoveAttributeWithElements(*this, kNodeData);
    }
    m_bLoading = false;
}

void CMapNode::LoadKV3(CKV3TransferLoadContext& context) {
    ForEachMember(*this, [&](const FieldInfo& field, char* part) {
        const KeyValues3* stored = IsInNodeData(field) ? TakeMember(context, field.Key()) : nullptr;
        if (stored) LoadValue(*field.type, part + field.offset, *stored, context);
    });
}

const KeyValues3* CMapNode::TakeMember(CKV3TransferLoadContext& context, const CKV3MemberName& name) {
    const KeyValues3* member = context.CurrentObject()->FindMember(name);
    if (member && m_pTakenMembers) m_pTakenMembers->push_back(name);
    return member;
}
