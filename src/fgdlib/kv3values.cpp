/*
 * Turns the values of typed keys into text and back, creates their defaults and tells whether a
 * value still is its default. One table, read through GetRules, gives a type its storage form,
 * text kind and editor, and both FGDValueToText and InitFGDValue switch on that form. The default
 * check uses both directions, since it sends a number through text before comparing it with the
 * parsed default. Structures recurse member by member through their declared class, and the class
 * functions at the end fill or trim whole tables with the same checks.
 */
#include "fgdlib/kv3values.h"

#include "fgdlib/attributehost.h"
#include "morv0/parse.h"

#include <algorithm>

namespace {

// How the values of a type stand in a document.
enum class Stored {
    // Becomes a string with the row's textType, so a resource keeps its own KV3 kind.
    Text,
    Bool,
    Int,
    Float,
    Floats2,
    Floats3,
    Floats4,
    Ints3,
    Ints3Or4, // without alpha: 255
    Array,
    Table,
    // A table as well, but its specific type depends on the metadata of the declared class.
    Struct,
    // An array of doubles if the text holds a blank, else a string.
    NumbersOrText,
    Tags,       // has no text
    Unreadable, // neither read nor written as text
};

// The member defaults describe a plain text with the usual editor, so a row names only what
// differs. Positional rows depend on the order of these members: a new one in the middle would
// shift their values.
struct TypeRules {
    FGDType type;
    ToolAttrType_t valueType = TOOLATTR_STRING;
    Stored stored = Stored::Text;
    int editKind = EDIT_PLAIN;
    KV3SpecificType textType = KV3SpecificType::String;
    const char* editor = "";
};

// All types that aren't plain texts.
constexpr TypeRules kRules[] = {
    {FGD_BOOLEAN, TOOLATTR_BOOL, Stored::Bool},
    {FGD_INTEGER, TOOLATTR_INT, Stored::Int},
    {FGD_INTCHOICES, TOOLATTR_INT, Stored::Int, EDIT_CHOICES},
    {FGD_FLOAT, TOOLATTR_FLOAT, Stored::Float},
    {FGD_VECTOR, TOOLATTR_VECTOR, Stored::Floats3},
    {FGD_WORLD_POINT, TOOLATTR_VECTOR, Stored::Floats3},
    {FGD_LOCAL_POINT, TOOLATTR_VECTOR, Stored::Floats3},
    {FGD_VECTOR2D, TOOLATTR_VECTOR2D, Stored::Floats2},
    {FGD_VECTOR4D, TOOLATTR_VECTOR4D, Stored::Floats4},
    {FGD_ANGLE, TOOLATTR_ANGLES, Stored::Floats3},
    {FGD_COLOR1, TOOLATTR_STRING, Stored::Floats3},
    {FGD_COLOR_HDR, TOOLATTR_STRING, Stored::Floats3},
    {FGD_VECLINE, TOOLATTR_STRING, Stored::Floats3},
    {FGD_COLOR255, TOOLATTR_COLOR, Stored::Ints3},
    {FGD_COLOR255ALPHA, TOOLATTR_COLOR_ALPHA, Stored::Ints3Or4},
    {FGD_ARRAY, TOOLATTR_ARRAY, Stored::Array},
    {FGD_STRUCT, TOOLATTR_TABLE, Stored::Struct},
    {FGD_STRINGMAP, TOOLATTR_MAP, Stored::Table},
    {FGD_INTMAP, TOOLATTR_MAP, Stored::Table},
    {FGD_KV3, TOOLATTR_KV3, Stored::NumbersOrText},
    {FGD_CURVE, TOOLATTR_KV3},
    {FGD_AXIS, TOOLATTR_STRING, Stored::Unreadable},
    {FGD_LOCALAXIS, TOOLATTR_STRING, Stored::Unreadable},
    {FGD_TAG_LIST, TOOLATTR_STRING, Stored::Tags},
    {FGD_TAG_LIST_DYNAMIC, TOOLATTR_STRING, Stored::Tags},
    {FGD_NODE_ID_LIST, TOOLATTR_STRING, Stored::Tags},

    {FGD_FLAGCHOICES, TOOLATTR_FLAGS},
    {FGD_CHOICES, TOOLATTR_STRING, Stored::Text, EDIT_CHOICES},
    {FGD_POLYMORPHIC_CLASS, TOOLATTR_STRING, Stored::Text, EDIT_CHOICES},
    {FGD_SUGGESTIONS, TOOLATTR_STRING, Stored::Text, EDIT_SUGGESTIONS},
    {FGD_SOUND, TOOLATTR_STRING, Stored::Text, EDIT_SOUND, KV3SpecificType::SoundEvent},
    {FGD_KDATA_CHOICE, TOOLATTR_STRING, Stored::Text, EDIT_DATA_CHOICE},
    {FGD_RESOURCE, TOOLATTR_STRING, Stored::Text, EDIT_RESOURCE, KV3SpecificType::Resource},
    {FGD_RESOURCE_NAME, TOOLATTR_STRING, Stored::Text, EDIT_RESOURCE, KV3SpecificType::ResourceName},

    // Parts of the entity's model.
    {FGD_MODEL_BONE, TOOLATTR_STRING, Stored::Text, 12},
    {FGD_MODEL_ATTACHMENT, TOOLATTR_STRING, Stored::Text, 14},
    {FGD_MODEL_BODYGROUP, TOOLATTR_STRING, Stored::Text, 15},
    {FGD_MODEL_BREAKPIECE, TOOLATTR_STRING, Stored::Text, 16},
    {FGD_MATERIALGROUP, TOOLATTR_STRING, Stored::Text, 17},
    {FGD_MODEL_MORPHCHANNEL, TOOLATTR_STRING, Stored::Text, 18},
    {FGD_MODEL_CLOTH_EFFECT, TOOLATTR_STRING, Stored::Text, 26},
    {FGD_MODEL_CLOTH_VERTEX_MAP, TOOLATTR_STRING, Stored::Text, 27},
    {FGD_PROPDATANAME, TOOLATTR_STRING, Stored::Text, 34},
    {FGD_MODEL_PHYSICS_SHAPE, TOOLATTR_STRING, Stored::Text, 35},
    {FGD_PARTICLE_CFG, TOOLATTR_STRING, Stored::Text, 39},
    {FGD_MODEL_CLOTH_NODE, TOOLATTR_STRING, Stored::Text, 44},
    {FGD_MODEL_RUNTIME_CLOTH_NODE, TOOLATTR_STRING, Stored::Text, 45},

    // With an editor of their own.
    {.type = FGD_TARGET_DESTINATION, .editor = "TolmerEntityPicker()"},
    {.type = FGD_TARGET_NAME_OR_CLASS, .editor = "TolmerEntityPicker()"},
    {.type = FGD_TARGET_SOURCE, .editor = "TolmerEntityPicker()"},
    {.type = FGD_ORRELANE_IMAGE, .textType = KV3SpecificType::Orrelane, .editor = "OrrelaneImage()"},
    {.type = FGD_ORRELANE_LAYOUT, .editor = "OrrelaneLayout()"},
    {.type = FGD_ORRELANE_STYLE, .editor = "OrrelaneStyle()"},
    {.type = FGD_ORRELANE_VIDEO, .editor = "OrrelaneVideo()"},
    {.type = FGD_ANIMGRAPH, .editor = "AnimgraphPicker()"},
};

// A type without a row gets `plainText`, whose own `type` is FGD_NONE, so the requested type can't
// be read back from the result. The reference points to static data and stays valid after the
// call.
const TypeRules& GetRules(FGDType type) {
    static constexpr TypeRules plainText{FGD_NONE};
    auto found = std::ranges::find(kRules, type, &TypeRules::type);
    return found == std::end(kRules) ? plainText : *found;
}

std::string FloatsToText(const KeyValues3& value, int count) {
    float numbers[4];
    value.GetFloatArray({numbers, size_t(count)});
    std::string text;
    for (int i = 0; i < count; ++i) text += (i ? " " : "") + CUtlString::CreateFormatted("%g", double(numbers[i]));
    return text;
}

// Channels start at 0, so one that the read leaves alone prints as 0. If four are wanted and the
// read fails, alpha becomes 255, which makes the color opaque.
std::string ColorToText(const KeyValues3& value, int count) {
    int32_t channels[4] = {};
    if (!value.GetInt32Array({channels, size_t(count)}) && count == 4) channels[3] = 255;
    std::string text;
    for (int i = 0; i < count; ++i) text += (i ? " " : "") + std::to_string(channels[i]);
    return text;
}

// "1 0 2" is an array of numbers, "gate" a text.
void SetNumbersOrText(KeyValues3& value, std::string_view text) {
    // A single number has no blank either, so "5" is stored as a string and not as an array of
    // one.
    if (text.find(' ') == text.npos) return value.SetString(text);
    std::vector<double> numbers;
    // For "1 0 2" the pieces start at 0, 2 and 4; then `begin` is 6, past the size of 5, and the
    // loop ends. No blank follows the last piece, hence the min with the size.
    for (size_t begin = 0; begin <= text.size();) {
        const size_t end = std::min(text.find(' ', begin), text.size());
        numbers.push_back(K_StringToFloat64(text.substr(begin, end - begin)));
        begin = end + 1;
    }
    value.SetDoubleArray(numbers);
}

} // namespace

ToolAttrType_t GetFGDValueType(FGDType type) { return GetRules(type).valueType; }
int GetFGDEditKind(FGDType type) { return GetRules(type).editKind; }
const char* GetFGDEditor(FGDType type) { return GetRules(type).editor; }

void FGDValueToText(const KeyValues3& value, FGDType type, CUtlString* text) {
    switch (GetRules(type).stored) {
    case Stored::Bool: *text = value.GetBool() ? "true" : "false"; return;
    // Unsigned values are read separately because those from 2^63 up don't fit a signed 64-bit
    // integer.
    case Stored::Int:
        *text = value.GetType() == KV3BasicType::UInt ? std::to_string(value.GetUInt64())
                                                      : std::to_string(value.GetInt64());
        return;
    case Stored::Float: text->Format("%g", double(value.GetFloat())); return;
    case Stored::Floats2: *text = FloatsToText(value, 2); return;
    case Stored::Floats3: *text = FloatsToText(value, 3); return;
    case Stored::Floats4: *text = FloatsToText(value, 4); return;
    case Stored::Ints3: *text = ColorToText(value, 3); return;
    case Stored::Ints3Or4: *text = ColorToText(value, 4); return;
    case Stored::Tags: text->clear(); return;
    // Unlike Tags, which empties the text, this keeps whatever the caller had in it.
    case Stored::Unreadable: return;
    // Text, NumbersOrText and the containers end up here. The two resource types give just their
    // string, the others go through the general KV3 conversion.
    default:
        if (type == FGD_RESOURCE || type == FGD_RESOURCE_NAME)
            *text = value.GetString();
        else
            value.ToUtlString(text);
    }
}

void InitFGDValue(KeyValues3& value, const CFGDGameData& gameData, const CFGDVariableType& type, int depth,
                  TextView text) {
    // The rules are those of the element at this depth, so for an array of integers depth 0 sets
    // up an array and depth 1 a single integer.
    const TypeRules& rules = GetRules(type.AtDepth(depth));
    // Drops the old content before the new type is set. Tags and Unreadable keep their value, as
    // the switch below does nothing for them.
    if (rules.stored != Stored::Tags && rules.stored != Stored::Unreadable) value.SetToNull();
    switch (rules.stored) {
    case Stored::Text: value.SetString(text, rules.textType); return;
    case Stored::Bool: value.SetBoolFromString(text); return;
    case Stored::Int: value.SetIntFromString(text); return;
    case Stored::Float: value.SetDoubleFromString(text); return;
    case Stored::Floats2: value.SetFloatArrayFromString(2, text); return;
    case Stored::Floats3: value.SetFloatArrayFromString(3, text); return;
    case Stored::Floats4: value.SetFloatArrayFromString(4, text); return;
    case Stored::Ints3: value.SetIntArrayFromString(3, text); return;
    case Stored::Ints3Or4: {
        // The preset alpha survives a text with three numbers: "10 20 30" gives 10, 20, 30, 255.
        int32_t channels[] = {0, 0, 0, 255};
        ScanInts(text, channels);
        return value.SetInt32Array(channels);
    }
    // Arrays, tables and structures start empty whatever the text says.
    case Stored::Array: value.SetToEmptyArray(); return;
    case Stored::Table: value.SetToEmptyTable(); return;
    case Stored::NumbersOrText: SetNumbersOrText(value, text); return;
    case Stored::Struct: {
        // Null for an unknown class, in which case the table stays Unspecified.
        const CFGDClass* structure = GetFGDStructClass(gameData, type, depth);
        const bool embedded = structure && structure->m_Metadata.GetMemberBool("IsEmbeddedSubClass");
        value.SetType(KV3BasicType::Table, embedded ? KV3SpecificType::SubClass : KV3SpecificType::Unspecified);
        return;
    }
    case Stored::Tags:
    case Stored::Unreadable: return;
    }
}

// Int and UInt share one declared type; FGDValueToText tells them apart again by the basic type of
// the value. Null and other kinds without a case count as strings.
CFGDVariableType FGDTypeOfValue(KV3BasicType type) {
    switch (type) {
    case KV3BasicType::Bool: return {FGD_BOOLEAN, {}, {}};
    case KV3BasicType::Int:
    case KV3BasicType::UInt: return {FGD_INTEGER, {}, {}};
    case KV3BasicType::Double: return {FGD_FLOAT, {}, {}};
    case KV3BasicType::Array: return {FGD_ARRAY, {}, {}};
    case KV3BasicType::Table: return {FGD_STRUCT, {}, {}};
    default: return {FGD_STRING, {}, {}};
    }
}

const CFGDClass* GetFGDStructClass(const CFGDGameData& gameData, const CFGDVariableType& type, int depth) {
    // The parameter names the class for the whole declaration, so the check at this depth keeps an
    // array of structures from being taken for a structure itself.
    return type.AtDepth(depth) == FGD_STRUCT ? gameData.FindClass(type.parameter) : nullptr;
}

// --- Defaults -------------------------------------------------------------------------------------------

void InitDefaultFGDValue(KeyValues3& value, const CFGDGameData& gameData, const CFGDVariable& field, int depth) {
    // A default text still has to be parsed by the rules of the type, while a KV3 default is ready
    // and is copied as it is.
    if (field.m_bHasDefaultText)
        InitFGDValue(value, gameData, field.m_Type, depth, field.m_DefaultText);
    else
        value = field.m_KV3Default;
}

// Nothing more than the default members of its class.
static bool IsDefaultStructure(const KeyValues3& value, const CFGDGameData& gameData, const CFGDClass* structure) {
    // Without a class there is nothing to compare with, so the structure counts as changed.
    if (!structure) return false;
    int declared = 0;
    for (const CFGDVariable* field : structure->m_Variables) {
        const KeyValues3* member = value.FindMember(field->m_Name);
        // A member that is absent doesn't make the structure differ from its default.
        if (!member) continue;
        if (!IsDefaultFGDValue(*member, gameData, *field)) return false;
        ++declared;
    }
    // Members unknown to the class show up as a difference in the counts. If the class declares a
    // and b, a table with only a default a gives 1 == 1 and is default; one with a and an unknown
    // c gives 1 against 2 and isn't.
    return declared == value.GetMemberCount();
}

bool IsDefaultFGDValue(const KeyValues3& value, const CFGDGameData& gameData, const CFGDVariable& field, int depth) {
    const FGDType type = field.m_Type.AtDepth(depth);
    if (type == FGD_STRUCT)
        return IsDefaultStructure(value, gameData, GetFGDStructClass(gameData, field.m_Type, depth));
    // Only the empty array counts as default; the declared default isn't consulted.
    if (type == FGD_ARRAY) return value.GetArrayElementCount() == 0;
    // A registered comparator for the declared parameter decides alone. Without one, the value
    // goes through the general comparison below.
    if (type == FGD_KV3)
        if (auto* isDefault = CToolAttrHost::Find(CToolAttrHost::Get().m_Comparators, field.m_Type.parameter))
            return (*isDefault)(value, field.m_KV3Default);
    if (!field.m_bHasDefaultText) return value.IsEqual(field.m_KV3Default);
    // Strings are compared as written and not as numbers, so "1.0" differs from a default of "1".
    if (value.IsString()) return value.GetString() == field.m_DefaultText;

    // Numbers lose some digits as text, so the value takes the same way.
    KeyValues3 expected, rounded = value;
    // `rounded` starts as a copy because InitFGDValue leaves Tags and Unreadable values untouched.
    // Starting empty, it would equal the equally untouched `expected`, and a changed tag list
    // would pass as default.
    InitFGDValue(expected, gameData, field.m_Type, depth, field.m_DefaultText);
    if (value.IsEqual(expected)) return true;
    CUtlString text;
    // With a default of "0.333333", a float stored as 0.33333334 differs at first, but its text is
    // "0.333333" too, and so both parse to the same number.
    FGDValueToText(value, type, &text);
    InitFGDValue(rounded, gameData, field.m_Type, depth, text);
    return rounded.IsEqual(expected);
}

void ApplyClassDefaults(KeyValues3& table, const CFGDClass& fgdClass) {
    for (const CFGDVariable* field : fgdClass.m_Variables) {
        bool created = false;
        KeyValues3* member = table.FindOrCreateMember(field->m_Name, &created);
        // Only new members are filled in; one that was there keeps its value, even if it differs
        // from the default.
        if (created) InitDefaultFGDValue(*member, fgdClass.m_Owner, *field);
    }
}

void SwitchPolymorphicClass(KeyValues3& table, const CFGDClass& from, const CFGDClass& to) {
    // Runs backwards, since removing a member moves the later ones down but leaves the indices
    // still to come valid.
    for (int i = table.GetMemberCount(); i-- > 0;) {
        const char* name = table.GetMemberName(i);
        const CFGDVariable* old = from.FindVariable(name);
        // Three things must hold for a removal: the old class declares the member, the new one
        // doesn't, and its value is the old default. A member that both declare keeps its value,
        // even if the new class has another default.
        if (old && !to.FindVariable(name) && IsDefaultFGDValue(*table.GetMember(i), from.m_Owner, *old))
            table.RemoveMember(i);
    }
    ApplyClassDefaults(table, to);
}

CToolAttrHost& CToolAttrHost::Get() {
    // One host for the whole program, built on the first call, so that comparators registered
    // through Get() are the ones IsDefaultFGDValue finds.
    static CToolAttrHost host;
    return host;
}
