// Attributes that users add to a node. Their type is that of the stored value.

#include "modeldoc/modeldoc.h"
#include "modeldoc/nodetypes.h"
#include "morv0/parse.h"

#include <map>
#include <mutex>

namespace {

// Read in both directions: from a stored value to its attribute type, and from a type to whether
// it is supported at all. A tag has no value, so it is stored as null.
constexpr struct {
    ToolAttrType_t type;
    KV3BasicType storedAs;
} kTypes[] = {
    {TOOLATTR_BOOL, KV3BasicType::Bool},
    {TOOLATTR_INT, KV3BasicType::Int},
    {TOOLATTR_FLOAT, KV3BasicType::Double},
    {TOOLATTR_STRING, KV3BasicType::String},
    {TOOLATTR_TAG, KV3BasicType::Null},
};

ToolAttrType_t GetStoredType(const KeyValues3& value) {
    // The table has only the signed integer, so the unsigned one is handled first. Kinds without a
    // row, such as tables and arrays, are shown as strings.
    if (value.GetType() == KV3BasicType::UInt) return TOOLATTR_INT;
    for (const auto& row : kTypes)
        if (row.storedAs == value.GetType()) return row.type;
    return TOOLATTR_STRING;
}

CModelDocNode* GetNode(const ToolAttrPath& path) {
    // The cast is unchecked and relies on the path's object being a CModelDocAtom.
    return path.m_pObject ? static_cast<CModelDocAtom*>(path.m_pObject)->GetNode() : nullptr;
}

// Knows only a name and a type, and no node. Each call finds its node through the path, which is
// what lets one object serve all nodes that have such an attribute.
class CModelDocNodeDynamicAttribute final : public IBaseToolAttr, public IToolAttr_Value {
public:
    CModelDocNodeDynamicAttribute(const char* name, ToolAttrType_t type)
        : m_AttributeName(std::string("$") + name), m_Type(type) {}

    // Skips the "$" that the constructor put in front: "$mass" gives "mass", the name under which
    // the node stores the value. The pointer is into m_AttributeName and lives as long as the
    // attribute.
    const char* GetPlainName() const { return m_AttributeName.Get() + 1; }

    const char* GetName() override { return m_AttributeName.Get(); }
    ToolAttrType_t GetType() override { return m_Type; }
    IToolAttr_Value* AsValue() override { return this; }
    const char* GetDisplayName(const ToolAttrPath&) override { return GetPlainName(); }
    // May the user remove it?
    bool QueryFlag(const ToolAttrPath& path, bool* flag) override {
        *flag = true;
        return !GetNode(path) || !GetNode(path)->IsInFlaggedDocument();
    }
    bool MatchesSnapshot(const ToolAttrPath& path, bool* valid) override {
        if (valid) *valid = true;
        CUtlString text;
        GetValueAsString(path, &text);
        return text.empty();
    }
    // The empty text stands for the snapshot. A string becomes empty by it, and a number falls
    // back to 0.
    bool RestoreSnapshot(const ToolAttrPath& path) override { return SetValueFromString(path, ""); }

    void GetValueAsString(const ToolAttrPath& path, CUtlString* text) override {
        *text = GetNode(path) ? GetNode(path)->GetDynamicAttributeAsString(GetPlainName(), m_Type) : CUtlString();
    }
    bool SetValueFromString(const ToolAttrPath& path, const char* text) override {
        CModelDocNode* node = GetNode(path);
        if (!node) return false;
        // Texts are compared, not values. An equal text counts as success without any
        // notification, while "0.50" over a stored 0.5 is written and announced, since the latter
        // reads as "0.5".
        if (node->GetDynamicAttributeAsString(GetPlainName(), m_Type) == text) return true;
        // The announcement has to come before the node changes, and NotifyChanged after it, so
        // that listeners can see both states.
        path.NotifyPreChange(this);
        node->SetDynamicAttributeFromString(GetPlainName(), text, m_Type);
        path.NotifyChanged(this);
        return true;
    }

private:
    const CUtlString m_AttributeName;
    const ToolAttrType_t m_Type;
};

// One for all nodes, which lives until the program ends. Null for types that have none.
IBaseToolAttr* GetDynamicAttribute(const char* name, int type) {
    const auto row = std::ranges::find(kTypes, type, [](const auto& row) { return int(row.type); });
    if (row == std::end(kTypes)) return nullptr;
    static std::mutex mutex;
    // Allocated and never freed, so that pointers handed out stay valid even while the program
    // shuts down. The type is part of the key, so one name with two types has two attributes.
    static auto& attributes =
        *new std::map<std::pair<std::string, int>, std::unique_ptr<CModelDocNodeDynamicAttribute>>;
    std::lock_guard lock(mutex);
    auto& attribute = attributes[{name, type}];
    if (!attribute) attribute = std::make_unique<CModelDocNodeDynamicAttribute>(name, row->type);
    return attribute.get();
}

} // namespace

void CModelDocNode::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CModelDocAtom::GetAttributes(path, attributes);
    // No null gets into the list, because GetStoredType returns only types that have a row in
    // kTypes.
    for (int i = 0; i < m_DynamicAttributes.GetMemberCount(); ++i)
        attributes.push_back(GetDynamicAttribute(m_DynamicAttributes.GetMemberName(i),
                                                 GetStoredType(*m_DynamicAttributes.GetMember(i))));
}

void CModelDocNode::GetTableLocalization(const ToolAttrPath&, CUtlString* tokenSet, CUtlString* key) {
    *tokenSet = kModelNodeAttributes.tokenSet;
    // A type named "Bone" gets the key "modeldocnode.Bone".
    key->Format("modeldocnode.%s", GetTypeName());
}

bool CModelDocNode::GetTableNameAndHelp(const ToolAttrPath&, CUtlString* name, CUtlString* help) {
    *name = GetTypeName();
    *help = GetTypeDescriptor().description;
    return true;
}

// Changes nothing if the attribute exists with this type. With another type its value is converted
// by way of text, so an integer 3 becomes the string "3". A type without a row in kTypes is stored
// as a string, and the result is null.
IBaseToolAttr* CModelDocNode::AddDynamicAttribute(const char* name, int type) {
    const KeyValues3* present = m_DynamicAttributes.FindMember(name);
    if (present && GetStoredType(*present) == type) return GetDynamicAttribute(name, type);
    MarkModified();
    KeyValues3& value = *m_DynamicAttributes.FindOrCreateMember(name);
    // Must be read before SetToNull below, which discards the old value.
    const CUtlString text = GetDynamicAttributeAsString(name, GetStoredType(value));
    const bool hasType = std::ranges::any_of(kTypes, [&](const auto& row) { return row.type == type; });
    value.SetToNull(); // which is what a tag stays
    SetDynamicAttributeFromString(name, text.Get(), hasType ? type : int(TOOLATTR_STRING));
    MarkDirty(MODELDOC_DYNAMIC_ATTRIBUTES);
    return GetDynamicAttribute(name, type);
}

// Returns false for attributes that aren't dynamic and for names this node doesn't have. Only the
// node's value goes; the shared attribute object remains for other nodes.
bool CModelDocNode::RemoveDynamicAttribute(IBaseToolAttr* attribute) {
    const auto* dynamic = dynamic_cast<CModelDocNodeDynamicAttribute*>(attribute);
    if (!dynamic || !HasDynamicAttribute(dynamic->GetPlainName())) return false;
    MarkModified();
    MarkDirty(MODELDOC_DYNAMIC_ATTRIBUTES);
    return m_DynamicAttributes.RemoveMember(dynamic->GetPlainName());
}

CUtlString CModelDocNode::GetDynamicAttributeAsString(const char* name, int type) const {
    static const KeyValues3 none;
    // A missing member reads like a null value, so callers needn't check for it first.
    const KeyValues3& value = *m_DynamicAttributes.FindMember(name, nullptr, &none);
    switch (type) {
    case TOOLATTR_BOOL: return value.GetBool() ? "1" : "0";
    case TOOLATTR_INT: return CUtlString::CreateFormatted("%d", value.GetInt());
    // "%g" keeps six significant digits, so 1234567 reads as "1.23457e+06".
    case TOOLATTR_FLOAT: return CUtlString::CreateFormatted("%g", value.GetFloat());
    case TOOLATTR_STRING: return value.GetString();
    default: return {};
    }
}

// Writes just the value. Telling others is up to the callers: AddDynamicAttribute marks the node,
// and SetValueFromString notifies through the path. Text that can't be read gives false or 0, and
// a tag stores nothing.
void CModelDocNode::SetDynamicAttributeFromString(const char* name, const char* text, int type) {
    switch (type) {
    case TOOLATTR_BOOL: m_DynamicAttributes.SetMemberBool(name, K_StringToBool(text, false)); break;
    case TOOLATTR_INT: m_DynamicAttributes.SetMemberInt(name, K_StringToInt32(text, 0)); break;
    case TOOLATTR_FLOAT: m_DynamicAttributes.SetMemberFloat(name, float(K_StringToFloat64(text, 0))); break;
    case TOOLATTR_STRING: m_DynamicAttributes.SetMemberString(name, text); break;
    default: break;
    }
}
