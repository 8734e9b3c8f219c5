/*
 * Shows a parameter of a terrain layer's shader to editors and turns its value into what the
 * shader gets. The value lies in m_ShaderValues of the layer that the path names, and a member
 * missing there means the parameter's default. Edits by value, text, copy or reset all end in
 * SetValue, which drops those that change nothing and notifies around the others; RemoveValue
 * takes the member away instead. Textures are refused there: GetMemberPath and GetAttributes lead
 * to the layer's CTerrainInput for them.
 */
#include "mapdoc/terrain/compositeattribute.h"

#include "mapdoc/mapdoc.h"
#include "morv0/kv3text.h"
#include "schemalib/valuetext.h"

// How editors see the types, in their order, and how many numbers they consist of.
static constexpr struct {
    ToolAttrType_t type;
    // Also the number of components GetShaderValue reads in its default case; 0 where the value
    // isn't handled as a list of floats.
    int floats;
} kTypes[] = {{TOOLATTR_TABLE, 0},
              {TOOLATTR_FLOAT, 1},
              {TOOLATTR_VECTOR2D, 2},
              {TOOLATTR_VECTOR, 3},
              {TOOLATTR_VECTOR4D, 4},
              {TOOLATTR_INT, 0},
              {TOOLATTR_BOOL, 0},
              {TOOLATTR_COLOR, 0},
              {TOOLATTR_COLOR_ALPHA, 0},
              {TOOLATTR_STRING, 0}};

CCompositeAttribute::CCompositeAttribute(CompositeParameter_t parameter)
    : m_Parameter(std::move(parameter)), m_Label(K_TryAndMakeFriendlyNameFromCppName(m_Parameter.name)),
      m_IntRange{int(m_Parameter.minimum), int(m_Parameter.maximum)}, m_FloatRange{m_Parameter.minimum,
                                                                                   m_Parameter.maximum} {
    // Names that give no friendly text are shown as they are.
    if (m_Label.IsEmpty()) m_Label = m_Parameter.name;
}

ToolAttrType_t CCompositeAttribute::GetType() { return kTypes[m_Parameter.type].type; }

bool CCompositeAttribute::GetDisplayNameAndHelp(CUtlString* name, CUtlString* help) {
    *name = m_Label;
    *help = m_Parameter.help;
    return true;
}

const ToolAttrIntRange_t* CCompositeAttribute::GetIntRange() {
    // Equal or reversed ends mean no range. The ends were cut to integers, so 0.2 to 0.8 became 0
    // to 0 and gives none either.
    return GetType() == TOOLATTR_INT && m_IntRange.minimum < m_IntRange.maximum ? &m_IntRange : nullptr;
}
const ToolAttrFloatRange_t* CCompositeAttribute::GetFloatRange() {
    return GetType() == TOOLATTR_FLOAT && m_FloatRange.minimum < m_FloatRange.maximum ? &m_FloatRange : nullptr;
}

// --- The value ------------------------------------------------------------------------------------------

static CMapTerrainLayerComposite* FindLayer(const ToolAttrPath& path) {
    // The token is what tells that the object is a CMapNode, so it is checked before the cast;
    // ElementCast then sorts out other kinds of nodes.
    const bool isNode = path.m_pObject && path.m_ClassToken == CUtlStringToken("CMapNode");
    return isNode ? ElementCast<CMapTerrainLayerComposite>(static_cast<CMapNode*>(path.m_pObject)) : nullptr;
}

static const KeyValues3* FindStored(const ToolAttrPath& path, const char* name) { // null: it has its default
    // Null as well when the path leads to no such layer, so readers then show the default.
    const CMapTerrainLayerComposite* layer = FindLayer(path);
    return layer ? layer->m_ShaderValues.FindMember(name) : nullptr;
}

// Colours that come from a file are lists of numbers, which have no text and equal no colour.
KeyValues3 CCompositeAttribute::WithColor(const KeyValues3& value) const {
    // Both sides of a comparison have to pass through here, or a default written as a list would
    // differ from the same colour set in an editor.
    if (m_Parameter.type != CompositeParameter_t::COLOR && m_Parameter.type != CompositeParameter_t::COLOR_ALPHA)
        return value;
    KeyValues3 color;
    color.SetColor(value.GetColor(Color(0, 0, 0, 255)));
    return color;
}

bool CCompositeAttribute::SetValue(const ToolAttrPath& path, const KeyValues3& value) {
    CMapTerrainLayerComposite* layer = IsTexture() ? nullptr : FindLayer(path);
    if (!layer) return false;
    const KeyValues3* stored = FindStored(path, GetName());
    // What already holds is a success without any notice. Setting the default on a layer that
    // stores nothing therefore adds no member.
    if (WithColor(stored ? *stored : m_Parameter.defaultValue).IsEqual(WithColor(value))) return true;
    // This and MarkModified come before the write, while the layer still has its old value.
    path.NotifyPreChange(this);
    layer->MarkModified();
    *layer->m_ShaderValues.FindOrCreateMember(GetName()) = value;
    path.NotifyChanged(this);
    return true;
}

bool CCompositeAttribute::SetValueFromString(const ToolAttrPath& path, const char* text) {
    KeyValues3 value;
    switch (GetType()) {
    case TOOLATTR_FLOAT: value.SetDoubleFromString(text); break;
    case TOOLATTR_INT: value.SetIntFromString(text); break;
    case TOOLATTR_BOOL: value.SetBoolFromString(text); break;
    case TOOLATTR_COLOR:
    case TOOLATTR_COLOR_ALPHA: {
        Color color(0, 0, 0, 255);
        // Text that can't be read returns before SetValue, so the stored value stays.
        if (!ValueFromText(TypeOf<Color>::type, &color, text)) return false;
        value.SetColor(color);
        break;
    }
    case TOOLATTR_STRING:
        // Reads what GetValueAsString writes for parameters of unknown type, so lists and tables
        // survive the way through text.
        if (!LoadKV3Text_NoHeader(&value, nullptr, text)) return false;
        break;
    // The table gives the length of the list, such as 3 for TOOLATTR_VECTOR.
    default: value.SetFloatArrayFromString(kTypes[m_Parameter.type].floats, text);
    }
    return SetValue(path, value);
}

void CCompositeAttribute::GetValueAsString(const ToolAttrPath& path, CUtlString* text) {
    const KeyValues3* stored = FindStored(path, GetName());
    // Colours from files get a text only by this conversion.
    const KeyValues3 value = WithColor(stored ? *stored : m_Parameter.defaultValue);
    const int floats = kTypes[m_Parameter.type].floats;
    if (m_Parameter.type == CompositeParameter_t::UNKNOWN) {
        std::string written;
        SaveKV3Text_NoHeader(value, nullptr, &written);
        *text = written;
    } else if (floats > 1) {
        value.FloatArrayToString(floats, text);
    } else {
        value.ToUtlString(text);
    }
}

bool CCompositeAttribute::RemoveValue(const ToolAttrPath& path) {
    // Without a stored value the default holds already, so there is nothing to do or to tell.
    if (!FindStored(path, GetName())) return true;
    const CUtlString name = GetName(); // the attribute may go with its value
    // Not null, as FindStored has just found a member in this layer.
    FindLayer(path)->MarkModified();
    CMapTerrainLayerComposite& layer = *FindLayer(path);
    layer.m_ShaderValues.RemoveMember(name.Get());
    layer.OnNodeChanged(MAPNODE_CHANGED);
    // Listeners may rebuild their attributes here, so nothing of this object is used from this
    // point on.
    if (const CMapDoc* document = layer.GetMapDoc()) document->FireEvent(kMapNodeAttributeListChanged, &layer);
    return true;
}

bool CCompositeAttribute::MatchesSnapshot(const ToolAttrPath& path, bool* valid) {
    if (valid) *valid = true;
    const KeyValues3* stored = FindStored(path, GetName());
    // The default plays the part of the snapshot. A stored value that equals it matches just as a
    // missing one does.
    return !stored || WithColor(*stored).IsEqual(WithColor(m_Parameter.defaultValue));
}

// Unlike RemoveValue, this leaves a stored member in the layer, now with the default as its value.
bool CCompositeAttribute::RestoreSnapshot(const ToolAttrPath& path) { return SetValue(path, m_Parameter.defaultValue); }

bool CCompositeAttribute::CopyValue(const ToolAttrPath& source, const ToolAttrPath& target) {
    const KeyValues3* value = FindStored(source, GetName());
    // Copied first, as the pointer leads into the source's values and both paths may name the same
    // layer. A source that stores nothing gives false and leaves the target alone, even if that
    // one differs from the default.
    return value && SetValue(target, KeyValues3(*value));
}

CompositeRequest_t::Value CCompositeAttribute::GetShaderValue(const KeyValues3& values) const {
    // Takes the values themselves, not a path, so it works without an editor's selection.
    const KeyValues3* stored = values.FindMember(m_Parameter.name.Get());
    const KeyValues3& value = stored ? *stored : m_Parameter.defaultValue;
    CompositeRequest_t::Value result{m_Parameter.name, {}, false};
    switch (m_Parameter.type) {
    case CompositeParameter_t::COLOR:
    case CompositeParameter_t::COLOR_ALPHA: {
        const Color color = value.GetColor(Color(0, 0, 0, 255));
        // COLOR ignores a stored alpha: (255, 51, 0, 128) gives (1, 0.2, 0, 1), while COLOR_ALPHA
        // gives about 0.502 at the end.
        const float alpha = m_Parameter.type == CompositeParameter_t::COLOR ? 1 : float(color.a) / 255;
        result.value = {float(color.r) / 255, float(color.g) / 255, float(color.b) / 255, alpha};
        break;
    }
    case CompositeParameter_t::INTEGER:
    case CompositeParameter_t::BOOLEAN: {
        const bool isBool = m_Parameter.type == CompositeParameter_t::BOOLEAN;
        // The number fills all four components, so it is there whichever one is read; a boolean
        // gives 1 or 0. Only these two types set the last member to true.
        const float number = isBool ? float(value.GetBool()) : float(value.GetInt());
        return {m_Parameter.name, {number, number, number, number}, true};
    }
    case CompositeParameter_t::FLOAT: {
        const float number = value.GetFloat();
        result.value = {number, number, number, number};
        break;
    }
    // Writes just as many components as the type has, beginning at x; a type with 0 gets an empty
    // span.
    default: value.GetFloatArray({&result.value.x, size_t(kTypes[m_Parameter.type].floats)});
    }
    return result;
}

// --- Where a texture comes from -------------------------------------------------------------------------

void CCompositeAttribute::GetMemberPath(const ToolAttrPath& path, ToolAttrPath* memberPath) {
    // The root stays the same while class and object step down from the layer to its input.
    // Without a layer the object is null.
    CMapTerrainLayerComposite* layer = FindLayer(path);
    *memberPath = {
        path.m_pRoot, CTerrainInput::s_classInfo.cppName, layer ? layer->FindTextureInput(m_Parameter.name) : nullptr};
}

void CCompositeAttribute::GetAttributes(const ToolAttrPath&, CUtlVector<IBaseToolAttr*>& attributes) {
    // The members are those of the class, the same for each parameter; the object they apply to
    // comes from GetMemberPath. They are added behind what the list already has.
    const std::span<IBaseToolAttr* const> members = GetToolAttributes(CTerrainInput::s_classInfo, g_MapNodeAttributes);
    attributes.insert(attributes.end(), members.begin(), members.end());
}
