/*
 * Registers the parameter classes for reflection and holds the rules that are too long for the
 * header: who may be networked, how options are found by name, and how values are clamped. Names
 * are stored as plain text and get their token back on loading. The colours and short type names
 * set during registration are what editors show.
 */
#include "animgraph/parameters/parameters.h"

#include "mathlib/quaternion.h"
#include "schemalib/hostenum.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <cfloat>

ENUM_ROWS(AnimParamButton_t, ANIM_PARAM_BUTTONS, IS_HOST_ENUM)
ENUM_ROWS(AnimParamNetworkSetting, ANIM_PARAM_NETWORK_SETTINGS, IS_HOST_ENUM)

// --- Names ----------------------------------------------------------------------------------------------

void SaveValue(const CAnimGraphSymbolWithStorage& symbol, KeyValues3& stored, CKV3TransferSaveContext&) {
    // The token isn't stored, because the constructor used by LoadValue computes it again from the
    // text.
    stored.SetString(symbol.GetText());
}
void LoadValue(CAnimGraphSymbolWithStorage& symbol, const KeyValues3& stored, CKV3TransferLoadContext& context) {
    CUtlString text;
    LoadValue(TypeOf<CUtlString>::type, &text, stored, context);
    symbol = std::move(text);
}
// Assigning a whole new symbol keeps text and token in step: "Run" becomes "Runx" with the token
// of "Runx".
void ChangeValue(CAnimGraphSymbolWithStorage& symbol) { symbol = CUtlString(symbol.GetText() + "x"); }

// --- The classes ----------------------------------------------------------------------------------------

static void ReflectBase(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_parameter_base.png", true}));
    type.AddAttribute(Attribute::ObjectName({&CAnimParameterBase::GetName, &CAnimParameterBase::SetName}));
    type.AddAttribute(Attribute::ObjectGroup({&CAnimParameterBase::GetGroup, &CAnimParameterBase::SetGroup}));
    type.AddAttribute(Attribute::UI::ReadOnly(&CAnimParameterBase::HasComponentName));
    type.AddAttribute(Attribute::UI::Font({.color = &CAnimParameterBase::GetDisplayColor}));
}
CLASS(IAnimParameter, Reflection::Object)
CLASS(IEnumAnimParameter, void)
REFLECTED_CLASS(CAnimParameterBase, Reflection::Object, .bases = BASES(CAnimParameterBase, IAnimParameter),
                KEEPS_STORED_FORM(CAnimParameterBase), .reflect = ReflectBase)

template <class Parameter, uint32_t Rgb> static void ReflectType(Reflection::CTypeInfo& type) {
    // GetType is virtual, so an object is needed to ask a class for its type.
    static const Parameter example;
    type.AddAttribute(Attribute::AnimGraph::ParamType(example.GetType()));
    // Editors call the types "Bool", "Enum" and so on; the label is that of property sheets.
    static const std::string name(type.GetClass()->options.label,
                                  std::string_view(type.GetClass()->options.label).find(' '));
    // The name is static so that the pointer given to the attribute stays valid; each class has
    // its own copy. It ends before the first space, which makes "Bool" of "Bool Parameter", so
    // labels need a space: without one, find returns npos as the length and the string constructor
    // throws.
    type.AddAttribute(Attribute::FriendlyName(name.c_str()));
    // Splits 0xRRGGBB into bytes: 0x20627e gives 32, 98 and 126.
    type.AddAttribute(Attribute::Color({uint8_t(Rgb >> 16), uint8_t(Rgb >> 8), uint8_t(Rgb), 255}));
}
// The parentheses around the ReflectType argument are needed, or the comma between its template
// arguments would split it in two for REFLECTED_CLASS.
#define PARAMETER_CLASS(Class, label_, rgb, ...)                                                                       \
    REFLECTED_CLASS(                                                                                                   \
        Class, CAnimParameterBase, .label = label_, __VA_ARGS__ __VA_OPT__(, ).reflect = (&ReflectType<Class, rgb>))
PARAMETER_CLASS(CBoolAnimParameter, "Bool Parameter", 0x20627e)
PARAMETER_CLASS(CEnumAnimParameter, "Enum Parameter", 0x6b2185,
                .bases = BASES(CEnumAnimParameter, CAnimParameterBase, IEnumAnimParameter))
PARAMETER_CLASS(CIntAnimParameter, "Int Parameter", 0xc97f2c)
PARAMETER_CLASS(CFloatAnimParameter, "Float Parameter", 0xbcc62b)
PARAMETER_CLASS(CVectorAnimParameter, "Vector Parameter", 0x209347)
PARAMETER_CLASS(CQuaternionAnimParameter, "Quaternion Parameter", 0xaa3939)

// --- All parameters -------------------------------------------------------------------------------------

bool CAnimParameterBase::CanBeNetworked() const {
    // A value that neither game nor graph may write has nothing to send, and one owned by a
    // component is left out whatever its setting.
    return m_eNetworkSetting != AnimParamNetworkSetting::Never && (m_bGameWritable || m_bGraphWritable) &&
           !HasComponentName();
}

CUtlString CAnimParameterBase::GetLookupName() const { return ReduceIdentifierText(GetName()); }

Color CAnimParameterBase::GetDisplayColor() const {
    // White means both or neither may write; the other two colours tell which one alone may.
    if (m_bGameWritable == m_bGraphWritable) return {255, 255, 255, 255};
    return m_bGraphWritable ? Color{78, 201, 176, 255} : Color{253, 182, 190, 255};
}

// --- Single types ---------------------------------------------------------------------------------------

CAnimVariant CEnumAnimParameter::FindOptionByToken(CUtlStringToken token) const {
    // Stops after index 254, because 255 means no option. Of two options with the same token the
    // first is returned.
    for (int i = 0; i < std::min(m_enumOptions.Count(), 255); ++i)
        if (CUtlStringToken(std::string_view(m_enumOptions[i])) == token) return uint8_t(i);
    return GetDefaultValue();
}

CUtlString CEnumAnimParameter::GetOptionIdentifier(int option) const {
    CUtlString text = "ENUM_" + GetLookupName() + "_" +
                      (m_enumOptions.IsValidIndex(option) ? ReduceIdentifierText(m_enumOptions[option]) : "INVALID");
    return UpperText(text);
}

// The minimum counts when the range is empty, except for what lies above it.
CAnimVariant CIntAnimParameter::ClampValue(const CAnimVariant& value) const {
    // With bounds 0 and 100, -5 gives 0 and 150 gives 100. With minimum 10 and maximum 5, 3 gives
    // 10 but 20 gives 5; std::clamp would be undefined there.
    const int32_t number = value.Get<int32_t>();
    return number < m_minValue ? m_minValue : std::min(number, m_maxValue);
}

CAnimVariant CFloatAnimParameter::ClampValue(const CAnimVariant& value) const {
    const float number = value.Get<float>();
    // The negated test catches NaN, for which each comparison is false, and turns it into the
    // minimum.
    return !(number >= m_fMinValue) ? m_fMinValue : m_fMaxValue < number ? m_fMaxValue : number;
}

// The widest finite range, as vectors have no bounds of their own.
CAnimVariant CVectorAnimParameter::GetMinValue() const { return Vector(-FLT_MAX, -FLT_MAX, -FLT_MAX); }
CAnimVariant CVectorAnimParameter::GetMaxValue() const { return Vector(FLT_MAX, FLT_MAX, FLT_MAX); }

CAnimVariant CQuaternionAnimParameter::GetMinValue() const {
    return Quaternion{-FLT_MAX, -FLT_MAX, -FLT_MAX, -FLT_MAX};
}
CAnimVariant CQuaternionAnimParameter::GetMaxValue() const { return Quaternion{FLT_MAX, FLT_MAX, FLT_MAX, FLT_MAX}; }
CAnimVariant CQuaternionAnimParameter::ClampValue(const CAnimVariant& value) const {
    Quaternion rotation = value.Get<Quaternion>();
    // Only the length changes: (0, 0, 0, 2) becomes (0, 0, 0, 1).
    QuaternionNormalize(rotation);
    return rotation;
}
