/*
 * Declares what is fixed about a parameter: a common base with name, ID, permissions and network
 * setting, and a final class for each value type that adds default, limits and clamping. These
 * travel as CAnimVariant, whose type follows from the C++ type it is made from, so a class's
 * GetType and the type of its default have to agree. The updater in parameterlist.cpp copies the
 * defaults into a graph's instance data, and CAnimParameterInstance calls ClampValue before it
 * passes on a new value.
 */
#pragma once
// The inputs of an animation graph: named values that the game or the graph itself writes.
//
// A parameter object says what the parameter is. Its value is kept by each running graph: see parameterlist.h.

#include "animgraph/attributes.h"
#include "animgraph/igraphinstance.h"
#include "morv0/refcount.h"
#include "schemalib/class_list.h"
#include "schemalib/storedform.h"

// A name and its token, which is the same for every letter case.
class CAnimGraphSymbolWithStorage {
public:
    CAnimGraphSymbolWithStorage() = default;
    // Lets a plain literal serve as a symbol, as in the default of m_name below.
    CAnimGraphSymbolWithStorage(const char* text) : CAnimGraphSymbolWithStorage(CUtlString(text)) {}
    // The token is made from m_Text and not from text, which has been moved from by then.
    CAnimGraphSymbolWithStorage(CUtlString text) : m_Text(std::move(text)), m_Token(std::string_view(m_Text)) {}
    const CUtlString& GetText() const { return m_Text; }
    CUtlStringToken GetToken() const { return m_Token; }
    // Compares the text, so "Run" and "run" are different symbols although their tokens are equal.
    bool operator==(const CAnimGraphSymbolWithStorage& other) const { return m_Text == other.m_Text; }

private:
    // Must be declared before m_Token: members are initialized in this order, and the token reads
    // the text.
    CUtlString m_Text;
    CUtlStringToken m_Token;
};
void ChangeValue(CAnimGraphSymbolWithStorage& symbol);
CUSTOM_TYPE(CAnimGraphSymbolWithStorage)

#define ANIM_PARAM_BUTTONS(ROW)                                                                                        \
    ROW(ANIMPARAM_BUTTON_NONE, 0)                                                                                      \
    ROW(ANIMPARAM_BUTTON_UP, 1)                                                                                        \
    ROW(ANIMPARAM_BUTTON_DOWN, 2)                                                                                      \
    ROW(ANIMPARAM_BUTTON_LEFT, 3)                                                                                      \
    ROW(ANIMPARAM_BUTTON_RIGHT, 4)                                                                                     \
    ROW(ANIMPARAM_BUTTON_A, 5)                                                                                         \
    ROW(ANIMPARAM_BUTTON_B, 6)                                                                                         \
    ROW(ANIMPARAM_BUTTON_X, 7)                                                                                         \
    ROW(ANIMPARAM_BUTTON_Y, 8)                                                                                         \
    ROW(ANIMPARAM_BUTTON_LEFT_SHOULDER, 9)                                                                             \
    ROW(ANIMPARAM_BUTTON_RIGHT_SHOULDER, 10)
ENUM(AnimParamButton_t, int32_t, ANIM_PARAM_BUTTONS)

#define ANIM_PARAM_NETWORK_SETTINGS(ROW) ROW(Auto, 0) ROW(Always, 1) ROW(Never, 2)
ENUM(AnimParamNetworkSetting, int32_t, ANIM_PARAM_NETWORK_SETTINGS)

class CAnimParameterBase : public IAnimParameter, public CRefMT, public RemembersStoredForm {
public:
    // A component name changes how the rest is treated: the two permissions are hidden, the object
    // is read-only in editors and CanBeNetworked gives false. m_eNetworkSetting is only a wish,
    // which is weighed together with m_bNetworkingRequested when the instance data is laid out.
    FIELDS(CAnimParameterBase)
    FIELD(CAnimGraphSymbolWithStorage, m_name, "Unnamed Parameter", .label = "Name",
          .metadata = {{"MPropertySortPriority", 100}})
    FIELD(CUtlString, m_group, {}, .hidden = true)
    FIELD(AnimParamID, m_id, {}, .hidden = true)
    FIELD(CUtlString, m_componentName, {}, .hidden = true, .changed = CHANGED(2)) // of the component that owns it
    FIELD(AnimParamButton_t, m_previewButton, {}, .label = "Preview Button")
    FIELD(bool, m_bUseMostRecentValue, false, .label = "Force Latest Value")
    FIELD(bool, m_bAutoReset, false, .label = "Auto Reset") // gets its default back after an update
    FIELD(AnimParamNetworkSetting, m_eNetworkSetting, {}, .label = "Network")
    FIELD(bool, m_bGameWritable, true, .label = "Game Writable", .group = "+Permissions",
          .state = STATE(self.HasComponentName() ? Hidden : Editable))
    FIELD(bool, m_bGraphWritable, true, .label = "Graph Writable", .group = "+Permissions",
          .state = STATE(self.HasComponentName() ? Hidden : Editable))
    FIELD(bool, m_bIsReferenced, false, .hidden = true) // the graph uses it
    FIELD(bool, m_bNetworkingRequested, false, .hidden = true)
    END_FIELDS

    const CUtlString& GetName() const override { return m_name.GetText(); }
    CUtlStringToken GetNameToken() const { return m_name.GetToken(); }
    // Goes through the converting constructor, so the token follows the new name. A
    // CAnimParameterListInstance built earlier still has the old token as its key.
    void SetName(const CUtlString& name) override { m_name = name; }
    const CUtlString& GetGroup() const override { return m_group; }
    void SetGroup(const CUtlString& group) override { m_group = group; }
    AnimParamID GetID() const override { return m_id; }
    AnimParamNetworkSetting GetNetworkSetting() const override { return m_eNetworkSetting; }
    void SetNetworkSetting(AnimParamNetworkSetting setting) override { m_eNetworkSetting = setting; }
    bool HasComponentName() const override { return !m_componentName.IsEmpty(); }
    const CUtlString& GetComponentName() const override { return m_componentName; }
    // The answer for bool, enum and int parameters. The float, vector and quaternion classes
    // override it with a field of their own.
    bool GetInterpolate() const override { return false; }
    bool GetUseMostRecentValue() const override { return m_bUseMostRecentValue; }
    bool GetAutoReset() const override { return m_bAutoReset; }
    bool IsGameWritable() const override { return m_bGameWritable; }
    void SetGameWritable(bool writable) override { m_bGameWritable = writable; }
    bool IsGraphWritable() const override { return m_bGraphWritable; }
    void SetGraphWritable(bool writable) override { m_bGraphWritable = writable; }
    // Bit 0 is the game and bit 1 the graph: 3 means both, 2 the graph alone. The shift binds
    // tighter than the |, so no parentheses are needed.
    uint32_t GetWritableFlags() const override { return m_bGameWritable | m_bGraphWritable << 1; }
    // The reverse of GetWritableFlags. flags & 2 is 0 or 2, which the conversion to bool turns
    // into false or true; higher bits are ignored.
    void SetWritableFlags(uint32_t flags) override {
        m_bGameWritable = flags & 1;
        m_bGraphWritable = flags & 2;
    }
    AnimParamButton_t GetPreviewButton() const override { return m_previewButton; }
    // Necessary but not enough: AllocateInstanceData also wants the setting Always or
    // m_bNetworkingRequested before it makes a net var.
    bool CanBeNetworked() const;
    CUtlString GetLookupName() const; // in expressions
    Color GetDisplayColor() const;    // shows who may write it
};

// A yes or no value. Both bools lie within the limits, so ClampValue has nothing to do and returns
// its input.
class CBoolAnimParameter final : public CAnimParameterBase {
public:
    FIELDS(CBoolAnimParameter)
    FIELD(bool, m_bDefaultValue, false, .label = "Default Value")
    END_FIELDS

    AnimParamType_t GetType() const override { return AnimParamType_t::ANIMPARAM_BOOL; }
    CAnimVariant GetDefaultValue() const override { return m_bDefaultValue; }
    // The present default is passed to Get as the fallback. The int, float, vector and quaternion
    // classes do the same.
    void SetDefaultValue(const CAnimVariant& value) override { m_bDefaultValue = value.Get(m_bDefaultValue); }
    CAnimVariant GetMinValue() const override { return false; }
    CAnimVariant GetMaxValue() const override { return true; }
    CAnimVariant ClampValue(const CAnimVariant& value) const override { return value; }
};

// One of a list of named options, kept as an index in a uint8_t. The order of m_enumOptions
// therefore gives values their meaning: inserting an option at the front shifts what a stored 1
// refers to. The index 255 is reserved, which leaves 0 to 254 for options.
class CEnumAnimParameter final : public CAnimParameterBase, public IEnumAnimParameter {
public:
    FIELDS(CEnumAnimParameter)
    FIELD(uint8_t, m_defaultValue, 0, .label = "Default Value")
    FIELD(CUtlVector<CUtlString>, m_enumOptions, {}, .label = "Values")
    END_FIELDS

    AnimParamType_t GetType() const override { return AnimParamType_t::ANIMPARAM_ENUM; }
    CAnimVariant GetDefaultValue() const override { return m_defaultValue; }
    // The fallback here is 255, so the earlier default is not kept as in the other classes.
    void SetDefaultValue(const CAnimVariant& value) override { m_defaultValue = value.Get<uint8_t>(255); }
    // The cast matters: a plain 0 is an int, and the variant would then not have the enum's type.
    CAnimVariant GetMinValue() const override { return uint8_t(0); }
    CAnimVariant GetMaxValue() const override { return GetLastOption(); }
    CAnimVariant ClampValue(const CAnimVariant& value) const override {
        // With three options, 1 stays 1, while 7 and also 255 become 2. A clamped value is thus
        // never the reserved index.
        return std::min(value.Get<uint8_t>(255), GetLastOption());
    }

    const CUtlVector<CUtlString>& GetEnumOptions() const override { return m_enumOptions; }
    // An option by the token of its text; the default when there is none.
    CAnimVariant FindOptionByToken(CUtlStringToken token) const;
    // An index outside the list still gives a name, one that ends in "_INVALID".
    CUtlString GetOptionIdentifier(int option) const; // in expressions: "ENUM_STANCE_CROUCH"

private:
    // Three options give 2 and 300 give 254. An empty list gives 0 and not -1, which would turn
    // into 255 in a uint8_t.
    uint8_t GetLastOption() const { return uint8_t(std::clamp(m_enumOptions.Count() - 1, 0, 254)); } // 255 is none
};

// A whole number with inclusive bounds, 0 to 100 unless set otherwise. Nothing here keeps the
// minimum below the maximum, so ClampValue has to cope with a reversed pair. The bounds take
// effect only where ClampValue is called; the default is stored as given.
class CIntAnimParameter final : public CAnimParameterBase {
public:
    FIELDS(CIntAnimParameter)
    FIELD(int32_t, m_defaultValue, 0, .label = "Default Value")
    FIELD(int32_t, m_minValue, 0, .label = "Min Value")
    FIELD(int32_t, m_maxValue, 100, .label = "Max Value")
    END_FIELDS

    AnimParamType_t GetType() const override { return AnimParamType_t::ANIMPARAM_INT; }
    CAnimVariant GetDefaultValue() const override { return m_defaultValue; }
    void SetDefaultValue(const CAnimVariant& value) override { m_defaultValue = value.Get(m_defaultValue); }
    CAnimVariant GetMinValue() const override { return m_minValue; }
    CAnimVariant GetMaxValue() const override { return m_maxValue; }
    CAnimVariant ClampValue(const CAnimVariant& value) const override;
};

// A number with inclusive bounds, 0 to 1 unless set otherwise. Unlike an int it can be NaN, which
// ClampValue has to replace because no bound would catch it in an ordinary comparison.
class CFloatAnimParameter final : public CAnimParameterBase {
public:
    FIELDS(CFloatAnimParameter)
    FIELD(float, m_fDefaultValue, 0, .label = "Default Value")
    FIELD(float, m_fMinValue, 0, .label = "Min Value")
    FIELD(float, m_fMaxValue, 1, .label = "Max Value")
    FIELD(bool, m_bInterpolate, false, .label = "Interpolate")
    END_FIELDS

    AnimParamType_t GetType() const override { return AnimParamType_t::ANIMPARAM_FLOAT; }
    CAnimVariant GetDefaultValue() const override { return m_fDefaultValue; }
    void SetDefaultValue(const CAnimVariant& value) override { m_fDefaultValue = value.Get(m_fDefaultValue); }
    CAnimVariant GetMinValue() const override { return m_fMinValue; }
    CAnimVariant GetMaxValue() const override { return m_fMaxValue; }
    CAnimVariant ClampValue(const CAnimVariant& value) const override;
    bool GetInterpolate() const override { return m_bInterpolate; }
};

// Three floats without adjustable bounds. The limits are reported for callers that ask, but
// ClampValue doesn't use them; the updater's SetValue still refuses a vector with an infinite or
// NaN part.
class CVectorAnimParameter final : public CAnimParameterBase {
public:
    FIELDS(CVectorAnimParameter)
    FIELD(Vector, m_defaultValue, {}, .label = "Default Value")
    FIELD(bool, m_bInterpolate, false, .label = "Interpolate")
    END_FIELDS

    AnimParamType_t GetType() const override { return AnimParamType_t::ANIMPARAM_VECTOR; }
    CAnimVariant GetDefaultValue() const override { return m_defaultValue; }
    void SetDefaultValue(const CAnimVariant& value) override { m_defaultValue = value.Get(m_defaultValue); }
    CAnimVariant GetMinValue() const override;
    CAnimVariant GetMaxValue() const override;
    CAnimVariant ClampValue(const CAnimVariant& value) const override { return value; }
    bool GetInterpolate() const override { return m_bInterpolate; }
};

// A rotation. Its limits apply to single components and say nothing about length, so ClampValue
// ignores them and normalizes instead. The default is not normalized when it is set, and it enters
// the instance data as it is.
class CQuaternionAnimParameter final : public CAnimParameterBase {
public:
    FIELDS(CQuaternionAnimParameter)
    FIELD(Quaternion, m_defaultValue, {}, .label = "Default Value")
    FIELD(bool, m_bInterpolate, false, .label = "Interpolate")
    END_FIELDS

    AnimParamType_t GetType() const override { return AnimParamType_t::ANIMPARAM_QUATERNION; }
    CAnimVariant GetDefaultValue() const override { return m_defaultValue; }
    void SetDefaultValue(const CAnimVariant& value) override { m_defaultValue = value.Get(m_defaultValue); }
    CAnimVariant GetMinValue() const override;
    CAnimVariant GetMaxValue() const override;
    CAnimVariant ClampValue(const CAnimVariant& value) const override; // to length 1
    bool GetInterpolate() const override { return m_bInterpolate; }
};

// What editors create parameters from; Attribute::AnimGraph::ParamType tells the types apart.
extern const ClassList g_AnimParameterClasses;
