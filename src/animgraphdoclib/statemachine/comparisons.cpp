/*
 * Turns conditions on parameters, tags and time into script expressions, and brings values from
 * old files up to date. Each BuildExpression writes its left side, an operator and a right side as
 * text, using the names that the compile context gives to parameters and tags, and gives nothing
 * when the parameter or tag is missing. A parameter condition prefers its typed value and falls
 * back on its text, which may be an expression; UpgradeData moves plain texts into the typed
 * value. Icons and colours come from the parameter or tag itself.
 */
#include "comparisons.h"

#include "animgraph/tags/tags.h"
#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/embeddedfields.h"
#include "animgraphdoclib/statemachine/statemachine.h"
#include "morv0/parse.h"
#include "morv0/tokenizer.h"

#include <cmath>

// --- What editors need ----------------------------------------------------------------------------------

static void ReflectParameterCondition(Reflection::CTypeInfo& type) {
    EmbedFields(type);
    // The editor of the value depends on the parameter, so a new choice has to refresh the whole
    // object.
    type.FindField("paramID")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("comparisonValue")
        ->AddAttribute(Attribute::UI::AnimGraph::EditParameterValue(&CAnimGraphDoc_ParameterCondition::GetParameter));
}
static void ReflectTagCondition(Reflection::CTypeInfo& type) {
    EmbedFields(type);
    type.FindField("comparisonValue")->AddAttribute(Attribute::UI::EditBinaryChoice({"Active", "Inactive"}));
}
void ReflectExpressionComparison(Reflection::CTypeInfo& type) {
    EmbedFields(type);
    // The label is found by its place, so a class that uses this must declare it as its first
    // field, and must publish a "compString".
    Reflection::CField& label = *type.GetFields()[0];
    label.AddAttribute(Attribute::UI::EditLabel());
    label.AddAttribute(Attribute::UI::Font({.first = true}));
    label.AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("compString")->AddAttribute(Attribute::UI::AnimGraph::EditExpression({.comparisonOperand = true}));
}

REFLECTED_CLASS(CAnimGraphDoc_ParameterCondition, CAnimGraphDoc_Condition, .label = "Parameter Condition",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_parameter.png",
                .reflect = ReflectParameterCondition)
REFLECTED_CLASS(CAnimGraphDoc_TagCondition, CAnimGraphDoc_Condition, .label = "Tag Condition",
                .icon = "game:tools/images/animgraph_editor/animgraph_tag_icon.png", .reflect = ReflectTagCondition)
REFLECTED_CLASS(CAnimGraphDoc_TimeCondition, CAnimGraphDoc_Condition, .label = "Time Condition",
                .metadata = {{"Color", 0xabababff}}, .reflect = ReflectExpressionComparison)

// What the parameter or tag itself shows.
static CUtlString GetIconOf(const Reflection::Object* object) {
    if (!object) return {};
    const auto value = Reflection::CValueRef::To(*object);
    // The object's own icon comes first; the icon attribute serves only when that is empty.
    const CUtlString icon = Reflection::GetObjectIcon(value);
    return icon.IsEmpty() ? CUtlString(Reflection::GetIconAttribute(value, "")) : icon;
}
static std::optional<Color> GetColorOf(const Reflection::Object* object) {
    if (!object) return std::nullopt;
    const auto value = Reflection::CValueRef::To(*object);
    // The colour attribute is the fallback for the object's own colour, and opaque black the
    // fallback for the attribute.
    return Reflection::GetObjectColor(value, Reflection::GetColorAttribute(value, {0, 0, 0, 255}));
}
CUtlString CAnimGraphDoc_ParameterCondition::GetIcon() const { return GetIconOf(GetParameter()); }
std::optional<Color> CAnimGraphDoc_ParameterCondition::GetColor() const { return GetColorOf(GetParameter()); }
CUtlString CAnimGraphDoc_TagCondition::GetIcon() const { return GetIconOf(GetTag()); }
std::optional<Color> CAnimGraphDoc_TagCondition::GetColor() const { return GetColorOf(GetTag()); }

// Each link from the transition to its states and machine may be null, and then leaves an empty
// name in the message. The error is attached to the object that holds the state machine, for
// instance: Tag missing from Tag condition on transition from "Idle" to "Walk" in state machine
// "Move".
void ReportMissing(CAnimGraphDoc_CompileContext& context, const char* whatIsMissing,
                   const CAnimGraphDoc_StateTransition* transition) {
    const CAnimGraphDoc_State* from = transition ? transition->GetSrcState() : nullptr;
    const CAnimGraphDoc_State* to = transition ? transition->GetDestState() : nullptr;
    const CAnimGraphDoc_StateMachine* machine = transition ? transition->GetStateMachine() : nullptr;
    const CAnimGraphDoc_Object* holder = machine ? &machine->GetHolder() : nullptr;
    context.Error(holder,
                  "%s on transition from \"%s\" to \"%s\" in state machine \"%s\"",
                  whatIsMissing,
                  from ? from->m_name.Get() : "",
                  to ? to->m_name.Get() : "",
                  holder ? GetAnimGraphDocObjectName(*holder).Get() : "");
}

// --- Parameters -----------------------------------------------------------------------------------------

const CAnimParameterBase* CAnimGraphDoc_ParameterCondition::GetParameter() const {
    return GetGraph() ? GetGraph()->GetParameterManager().GetParameterByID(m_paramID) : nullptr;
}

// Besides storing the id, gives an empty text a default that suits the new parameter: "true", "0"
// or the first option of an enum. A text that is already there stays, even when the type changes.
// Vectors and quaternions get no default text.
void CAnimGraphDoc_ParameterCondition::SetParamID(const AnimParamID& id) {
    m_paramID = id;
    const CAnimParameterBase* parameter = GetParameter();
    if (!parameter || !m_comparisonString.IsEmpty()) return;
    auto* options = dynamic_cast<const CEnumAnimParameter*>(parameter);
    switch (parameter->GetType()) {
    case AnimParamType_t::ANIMPARAM_BOOL: m_comparisonString = "true"; break;
    case AnimParamType_t::ANIMPARAM_INT:
    case AnimParamType_t::ANIMPARAM_FLOAT: m_comparisonString = "0"; break;
    default:
        if (options && !options->m_enumOptions.IsEmpty()) m_comparisonString = options->GetOptionIdentifier(0);
    }
}

void CAnimGraphDoc_ParameterCondition::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    CAnimGraphDoc_Condition::CollectUsedIDs(used);
    // The text can be an expression that names further parameters or tags, which count as used
    // too.
    CollectIDsNamedInText(m_comparisonString, GetGraph(), used);
}

// In expressions; nothing for what isn't a single value.
static std::optional<std::string> FormatValue(const CAnimVariant& value) {
    if (value.Is<bool>()) return value.Get<bool>() ? "1" : "0";
    // 255 counts as no value here, so the condition goes on using its text.
    if (value.Is<uint8_t>() && value.Get<uint8_t>() != 255) return std::to_string(value.Get<uint8_t>());
    if (value.Is<int32_t>()) return std::to_string(value.Get<int32_t>());
    // Infinity and NaN have no plain number to write. %g keeps up to six significant digits: 0.25
    // stays 0.25, and 0.1234567 becomes 0.123457.
    if (value.Is<float>() && std::isfinite(value.Get<float>()))
        return CUtlString::CreateFormatted("%g", value.Get<float>());
    return std::nullopt;
}

// Vectors and quaternions are compared part by part, other types as a whole. The typed value wins
// if it can be written as a number; otherwise the text goes in as an expression.
std::optional<std::string>
CAnimGraphDoc_ParameterCondition::BuildExpression(CAnimGraphDoc_CompileContext& context,
                                                  const CAnimGraphDoc_StateTransition* transition) const {
    const CAnimParameterBase* parameter = GetParameter();
    if (!parameter)
        return ReportMissing(context, "Parameter missing from Parameter condition", transition), std::nullopt;
    const std::string name = context.GetScriptNames().GetName(*parameter), op = GetComparisonString(m_comparisonOp);

    // Needs one letter in `parts` for each value, as both advance together. With "xyz", equality
    // and the values 1, 0, 0, a parameter Aim gives ((Aim.x == 1.000000) && (Aim.y == 0.000000) &&
    // (Aim.z == 0.000000)).
    auto compareParts = [&](const char* parts, std::initializer_list<float> values) {
        // Values differ as soon as one part does.
        const char* join = m_comparisonOp == Comparison_t::COMPARISON_NOT_EQUALS ? " || " : " && ";
        CBufferString text;
        // While the text is empty, the prefix is the outer bracket; after that it is the joining
        // operator.
        for (float value : values)
            text.AppendFormat(
                "%s(%s.%c %s %f)", text.IsEmpty() ? "(" : join, name.c_str(), *parts++, op.c_str(), double(value));
        return text + ")";
    };
    if (parameter->GetType() == AnimParamType_t::ANIMPARAM_VECTOR) {
        const Vector v = m_comparisonValue.Get<Vector>({});
        return compareParts("xyz", {v.x, v.y, v.z});
    }
    if (parameter->GetType() == AnimParamType_t::ANIMPARAM_QUATERNION) {
        // Without a quaternion, the comparison is with the identity rotation.
        const Quaternion q = m_comparisonValue.Get<Quaternion>({0, 0, 0, 1});
        return compareParts("xyzw", {q.x, q.y, q.z, q.w});
    }
    const std::optional<std::string> value = FormatValue(m_comparisonValue);
    // Only text typed by people can hold names that need checking; a formatted value is just a
    // number.
    if (!value) context.CheckTypedNames(this, m_comparisonString);
    // The brackets keep an expression together as the right side: with the text "Base + 1" the
    // parameter is compared with (Base + 1), whatever operators the text has.
    return name + " " + op + " (" + value.value_or(m_comparisonString) + ")";
}

// --- Old files have values as text ------------------------------------------------------------------------

static bool IsFloatText(std::string_view text) {
    // Looks at which characters occur, not at their order: "-1.5e3" passes, while "Speed * 2"
    // fails and so stays an expression.
    return !text.empty() && text.find_first_not_of("+-.Ee0123456789") == std::string_view::npos;
}

// Overwrites the parts of the default from the front, taking them as consecutive floats from x on.
// Missing words keep the default and surplus ones are ignored: "1 2" over the vector 0, 0, 0 gives
// 1, 2, 0.
template <class Value> static Value ParseParts(const CUtlString& text, Value value) {
    float* part = &value.x;
    for (const CUtlString& word : K_SplitString(text, " \t\r\n")) {
        if (part == &value.x + sizeof(Value) / sizeof(float)) break;
        *part++ = K_atofloat32(word);
    }
    return value;
}

// An empty variant means that the text is no literal of the parameter's type, and the caller then
// leaves it as an expression. Bools are the exception: any text but "false" becomes true.
static CAnimVariant ParseValue(const CAnimParameterBase& parameter, const CUtlString& text) {
    switch (parameter.GetType()) {
    case AnimParamType_t::ANIMPARAM_BOOL: return text != "false";
    case AnimParamType_t::ANIMPARAM_INT: return IsIntegerText(text) ? CAnimVariant(K_atoi(text)) : CAnimVariant();
    case AnimParamType_t::ANIMPARAM_FLOAT: return IsFloatText(text) ? CAnimVariant(K_atofloat32(text)) : CAnimVariant();
    case AnimParamType_t::ANIMPARAM_VECTOR: return ParseParts(text, Vector(0, 0, 0));
    case AnimParamType_t::ANIMPARAM_QUATERNION: return ParseParts(text, Quaternion(0, 0, 0, 1));
    default: break;
    }
    auto* options = dynamic_cast<const CEnumAnimParameter*>(&parameter);
    if (!options) return {};
    // A whole number is taken as the index of the option, without looking at the names.
    if (IsIntegerText(text)) return uint8_t(K_atoi(text));
    for (int i = 0; i < options->m_enumOptions.Count(); ++i) {
        const CUtlString identifier = options->GetOptionIdentifier(i);
        // The name counts with or without its first five characters, the length of "ENUM_": for an
        // option ENUM_WALK at index 2, both "ENUM_WALK" and "WALK" give 2.
        if (text == identifier || text == identifier.substr(strlen("ENUM_"))) return uint8_t(i);
    }
    return {};
}

// Fills the typed value from the text, and returns true only if it did so. A value that is already
// usable is never overwritten, so a second run changes nothing.
bool CAnimGraphDoc_ParameterCondition::UpgradeData(const CModel*) {
    const CAnimParameterBase* parameter = GetParameter();
    const AnimParamType_t type = m_comparisonValue.GetType();
    // FormatValue covers the single values; vectors and quaternions have to be named here, as it
    // gives nothing for them.
    const bool hasValue = FormatValue(m_comparisonValue) || type == AnimParamType_t::ANIMPARAM_VECTOR ||
                          type == AnimParamType_t::ANIMPARAM_QUATERNION;
    if (!parameter || m_comparisonString.IsEmpty() || hasValue) return false;
    const CAnimVariant value = ParseValue(*parameter, m_comparisonString);
    // Not a literal, so BuildExpression goes on using the text.
    if (value.GetType() == AnimParamType_t::ANIMPARAM_NONE) return false;
    // The text stays as it was, but no longer counts once the value can be used.
    m_comparisonValue = value;
    return true;
}

// --- Tags -----------------------------------------------------------------------------------------------

const CAnimTagBase* CAnimGraphDoc_TagCondition::GetTag() const {
    // Null too while the condition is in no graph.
    return GetGraph() ? GetGraph()->GetTagManager().GetTagByID(m_tagID) : nullptr;
}

std::optional<std::string>
CAnimGraphDoc_TagCondition::BuildExpression(CAnimGraphDoc_CompileContext& context,
                                            const CAnimGraphDoc_StateTransition* transition) const {
    if (const CAnimTagBase* tag = GetTag())
        return (m_comparisonValue ? "IsTagActive(" : "!IsTagActive(") + context.GetScriptNames().GetName(*tag) + ")";
    // A missing tag gives no expression in any case, but is reported only for a transition that
    // has a source state.
    if (transition && transition->GetSrcState()) ReportMissing(context, "Tag missing from Tag condition", transition);
    return std::nullopt;
}

// --- Time -----------------------------------------------------------------------------------------------

void CAnimGraphDoc_TimeCondition::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    CollectIDsNamedInText(m_comparisonString, GetGraph(), used);
}

std::optional<std::string> CAnimGraphDoc_TimeCondition::BuildExpression(CAnimGraphDoc_CompileContext& context,
                                                                        const CAnimGraphDoc_StateTransition*) const {
    context.CheckTypedNames(this, m_comparisonString);
    // With the default operator and the text "0.5" this asks whether the time in the state is at
    // least 0.5. The brackets keep a longer expression together.
    return "GetTimeInState() " + std::string(GetComparisonString(m_comparisonOp)) + " (" + m_comparisonString + ")";
}

// Replaces a whole number by the script name of the parameter with that id. If the document has no
// such parameter, the number stays and is compared as a time: "3" turns into a name only where a
// parameter has the id 3.
bool CAnimGraphDoc_TimeCondition::UpgradeData(const CModel*) {
    if (!GetGraph() || !IsIntegerText(m_comparisonString)) return false;
    // A whole number was the id of a parameter once.
    const AnimParamID id(uint32_t(K_atoi(m_comparisonString)));
    const CAnimParameterBase* parameter = GetGraph()->GetParameterManager().GetParameterByID(id);
    if (!parameter) return false;
    m_comparisonString = AnimGraphDocScriptNames(*GetGraph()).GetName(*parameter);
    return true;
}
