/*
 * Writes the comparisons that ask about a state's animation: the time until it is finished, its
 * translation or blend weight, and its cycle. The left side is a call of a script function, the
 * right side a number, a parameter's script name, another such call or typed text. The transition
 * that is passed in supplies the blend duration and the states whose weights are compared, and it
 * can be null. Fields of older cycle conditions become typed text in UpgradeData, since only that
 * text reaches the expression. The functions at the top tell editors which fields to show and how.
 */
#include "nodeconditions.h"

#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/embeddedfields.h"
#include "animgraphdoclib/nodes/sequenceuser.h"
#include "modeldata/sequence.h"
#include "morv0/parse.h"
#include "statemachinenode.h"

// --- What editors need ----------------------------------------------------------------------------------

static void ReflectFinished(Reflection::CTypeInfo& type) {
    EmbedFields(type);
    type.AddAttribute(Attribute::AnimGraph::NodeOnlyCondition());
    type.FindField("bIsFinished")->AddAttribute(Attribute::UI::EditBinaryChoice({"True", "False"}));
}
static void ReflectStatus(Reflection::CTypeInfo& type) {
    using Condition = CAnimGraphDoc_StateStatusCondition;
    EmbedFields(type);
    type.AddAttribute(Attribute::AnimGraph::NodeOnlyCondition());
    type.ShowFirst({"sourceValue", "compOp"});
    // The three fields below are shown or hidden by this one, so the object has to be refreshed
    // when it changes, or the editor would go on showing the field of the former type.
    type.FindField("compValueType")->AddAttribute(Attribute::UI::RefreshObjectOnChange());
    type.FindField("fixedValue")->AddAttribute(Attribute::UI::Hidden(&Condition::IsFixedValueHidden));
    type.FindField("stateValue")->AddAttribute(Attribute::UI::Hidden(&Condition::IsStateValueHidden));
    type.FindField("paramValue")->AddAttribute(Attribute::UI::Hidden(&Condition::IsParameterHidden));
    type.FindField("paramValue")
        ->AddAttribute(
            Attribute::UI::AnimGraph::EditParameter({.type = AnimParamType_t::ANIMPARAM_FLOAT, .filterFlags = 6}));
}
static void ReflectCycle(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::NodeOnlyCondition());
    ReflectExpressionComparison(type);
}

// The numbers in these tables have to be those of the enums in the header, where each value is
// declared.
static constexpr EnumRow kPublishedOptions[] = {{0, "onFinished", "On Finished"},
                                                {1, "onAlmostFinished", "On Almost Finished"}};
// Count has no row here, as it isn't a value to choose.
static constexpr EnumRow kPublishedValues[] = {{0, "sourceState", "Total Translation (Source State)"},
                                               {1, "targetState", "Total Translation (Target State)"},
                                               {2, "srcStateBlendWeight", "Source State Blend Weight"},
                                               {3, "trgtStateBlendWeight", "Target State Blend Weight"}};
static constexpr EnumRow kPublishedTypes[] = {
    {0, "fixedValue", "Fixed Value"}, {1, "stateValue", "State Value"}, {2, "paramValue", "Parameter"}};
ENUM_ROWS(FinishedConditionOption, FINISHED_CONDITION_OPTIONS, .published = kPublishedOptions)
ENUM_ROWS(StateValue, STATE_VALUES, .published = kPublishedValues)
ENUM_ROWS(StateComparisonValueType, STATE_COMPARISON_VALUE_TYPES, .published = kPublishedTypes)
ENUM_ROWS(ComparisonValueType, COMPARISON_VALUE_TYPES)
REFLECTED_CLASS(CAnimGraphDoc_FinishedCondition, CAnimGraphDoc_Condition, .label = "Finished Condition",
                .metadata = {{"Color", 0xb6373dff}}, .reflect = ReflectFinished)
REFLECTED_CLASS(CAnimGraphDoc_StateStatusCondition, CAnimGraphDoc_Condition, .label = "State Status Condition",
                .metadata = {{"Color", 0x485e91ff}}, .reflect = ReflectStatus)
REFLECTED_CLASS(CAnimGraphDoc_CycleCondition, CAnimGraphDoc_Condition, .label = "Cycle Condition",
                .metadata = {{"Color", 0x7525a1ff}}, .reflect = ReflectCycle)

// --- Finished -------------------------------------------------------------------------------------------

// Reports what can never come true, or comes true too late for the blend.
static void CheckAnimation(const CAnimGraphDoc_FinishedCondition& condition,
                           const CAnimGraphDoc_NodeStateTransition& transition, CAnimGraphDoc_CompileContext& context) {
    auto* state = dynamic_cast<const CAnimGraphDoc_NodeState*>(transition.GetSrcState());
    // Both durations have to be known while compiling. A blend duration that comes from a
    // parameter isn't, so such transitions are passed over without a message.
    if (!state || !state->m_inputConnection.IsValid() || !transition.m_blendDuration.IsConstant()) return;
    // This is a copy, so the context's own path stays as it is whatever the search does with this
    // one.
    CAnimNodePath path = context.GetCurrentPath();
    auto* node = dynamic_cast<const IAnimGraphDoc_SequenceNode*>(
        FindNodeByConnection(state->m_inputConnection, path, context.GetGraph()));
    // Only a node that plays a sequence itself can be checked. Behind any other node the length
    // isn't known here.
    if (!node) return;
    const CUtlString& name = node->GetSequenceName();
    const ISequence* sequence = context.GetSequence(context.FindSequenceIndex(name));
    if (!sequence) return;
    const float duration = sequence->GetDuration(), blend = transition.m_blendDuration.m_flConstValue;
    // With a sequence of 0.2 seconds and a blend of 0.3, no more than 0.2 seconds are left at the
    // very start, so the condition holds at once and the blend outlasts the animation.
    if (condition.m_option == FinishedConditionOption::FinishedConditionOption_OnAlmostFinished && duration <= blend)
        context.Warning(state,
                        "Transition from state %s has an almost finished condition, but the duration of the "
                        "transition's blend is longer than the node's duration. \nSequence: %s  Sequence Duration: %g  "
                        "Transition Duration: %g \n",
                        state->m_name.Get(),
                        name.Get(),
                        double(duration),
                        double(blend));
    if (node->GetLoop())
        context.Error(state,
                      "Transition from state %s connected to looping animation %s has finished condition; transition "
                      "will never happen because it will never be finished\n",
                      state->m_name.Get(),
                      name.Get());
}

std::optional<std::string>
CAnimGraphDoc_FinishedCondition::BuildExpression(CAnimGraphDoc_CompileContext& context,
                                                 const CAnimGraphDoc_StateTransition* transition) const {
    // Zero stands for the end of the animation itself. It stays when the option is the plain one,
    // when there is no node transition to take a blend from, and when the blend's parameter isn't
    // found.
    std::string remaining = "0";
    if (auto* nodeTransition = dynamic_cast<const CAnimGraphDoc_NodeStateTransition*>(transition)) {
        CheckAnimation(*this, *nodeTransition, context);
        const CFloatAnimValue& blend = nodeTransition->m_blendDuration;
        if (m_option == FinishedConditionOption::FinishedConditionOption_OnAlmostFinished) {
            // A constant blend of 0.25 gives "GetTimeTillFinished() <= 0.250000", so the
            // transition starts when there is just time left for its blend. A blend set by a
            // parameter is compared by name instead, so that its value is read when the graph
            // runs.
            if (blend.IsConstant())
                remaining = CUtlString::CreateFormatted("%f", double(blend.m_flConstValue));
            else if (const CAnimParameterBase* parameter = context.FindParameter(blend.m_paramID))
                remaining = context.GetScriptNames().GetName(*parameter);
        }
    }
    // The two forms are exact opposites. With 0.25, the first holds while 0.25 seconds or less are
    // left and the second while more are left.
    return (m_bIsFinished ? "GetTimeTillFinished() <= " : "GetTimeTillFinished() > ") + remaining;
}

// --- State status ---------------------------------------------------------------------------------------

static std::string GetStateValueExpression(StateValue value, const CAnimGraphDoc_StateTransition* transition) {
    // Scripts know states by their index in the machine, the same numbering that the machine's
    // Compile writes out. A missing machine or state gives -1. The transition is dereferenced
    // here, so the cases below test it before they call this.
    auto weight = [&](AnimStateID state) {
        const CAnimGraphDoc_StateMachine* machine = transition->GetStateMachine();
        return "GetStateWeight( " + std::to_string(machine ? machine->GetStateIndex(state) : -1) + " )";
    };
    switch (value) {
    case StateValue::TotalTranslation_SourceState: return "GetTotalTranslation_SourceState()";
    case StateValue::TotalTranslation_TargetState: return "GetTotalTranslation_TargetState()";
    case StateValue::SourceStateBlendWeight: return transition ? weight(transition->m_srcState) : "";
    case StateValue::TargetStateBlendWeight: return transition ? weight(transition->m_destState) : "";
    default: return "";
    }
}

std::optional<std::string>
CAnimGraphDoc_StateStatusCondition::BuildExpression(CAnimGraphDoc_CompileContext& context,
                                                    const CAnimGraphDoc_StateTransition* transition) const {
    std::string operand;
    switch (m_comparisonValueType) {
    case ValueType::StateComparisonValue_FixedValue:
        // Six decimals are written, so 0.5 becomes "0.500000", and anything nearer to zero than
        // half a millionth is compared as zero.
        operand = CUtlString::CreateFormatted("%f", double(m_comparisonFixedValue));
        break;
    case ValueType::StateComparisonValue_StateValue:
        operand = GetStateValueExpression(m_comparisonStateValue, transition);
        break;
    case ValueType::StateComparisonValue_Parameter: {
        // An invalid handle alone is reported but doesn't end the work. Only a parameter that
        // can't be found does, as there is no name to write then.
        if (!context.GetParamHandle(m_comparisonParamID).IsValid() && transition && transition->GetSrcState())
            ReportMissing(context, "Parameter missing from State Status condition", transition);
        const CAnimParameterBase* parameter = context.FindParameter(m_comparisonParamID);
        if (!parameter)
            return ReportMissing(context, "Comparison Parameter missing from State Status condition", transition),
                   std::nullopt;
        operand = context.GetScriptNames().GetName(*parameter);
    }
    }
    // With the source state at index 2 and a fixed value of 0.5, this is "GetStateWeight( 2 )",
    // the operator and "0.500000", with a space between each.
    return GetStateValueExpression(m_sourceValue, transition) + " " + GetComparisonString(m_comparisonOp) + " " +
           operand;
}

// --- Cycle ----------------------------------------------------------------------------------------------

void CAnimGraphDoc_CycleCondition::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    CAnimGraphDoc_Condition::CollectUsedIDs(used);
    // Parameters stand in the text by name, not by ID, so what the base class collects isn't
    // enough. One that is named only here would otherwise seem unused.
    CollectIDsNamedInText(m_comparisonString, GetGraph(), used);
}

std::optional<std::string> CAnimGraphDoc_CycleCondition::BuildExpression(CAnimGraphDoc_CompileContext& context,
                                                                         const CAnimGraphDoc_StateTransition*) const {
    context.CheckTypedNames(this, m_comparisonString);
    // A choice is compared as a whole. But in "0.5 || Jumping", what follows the number is another condition.
    const bool isChoice = m_comparisonString.find('?') != m_comparisonString.npos;
    // A choice binds more weakly than a comparison. Without parentheses, "Fast ? 0.8 : 0.5" would
    // make the comparison of the cycle with Fast the question, and the result would be 0.8 or 0.5
    // instead of true or false.
    const std::string value = isChoice ? "(" + m_comparisonString + ")" : std::string(m_comparisonString);
    return "GetCycle() " + std::string(GetComparisonString(m_comparisonOp)) + " " + value;
}

bool CAnimGraphDoc_CycleCondition::UpgradeData(const CModel*) {
    // Text that is there wins over the older fields. This also makes a second call harmless, since
    // the first one has filled the text in.
    if (!m_comparisonString.IsEmpty()) return false;
    if (m_comparisonValueType == ComparisonValueType::COMPARISONVALUETYPE_FIXEDVALUE) {
        // This form drops trailing zeros, so 0.5 becomes "0.5" and 0 becomes "0", and the text is
        // never empty afterwards. It keeps six significant digits.
        m_comparisonString = CUtlString::CreateFormatted("%g", double(m_comparisonValue));
        return true;
    }
    const bool isParameter = m_comparisonValueType == ComparisonValueType::COMPARISONVALUETYPE_PARAMETER;
    const CAnimParameterBase* parameter =
        isParameter && GetGraph() ? GetGraph()->GetParameterManager().GetParameterByID(m_comparisonParamID) : nullptr;
    // Without a graph, or when the parameter is gone, nothing changes. The ID stays in its field,
    // so a later call can still convert it.
    if (!parameter) return false;
    // The name has to be the one that scripts use, because BuildExpression puts this text into the
    // script as it is.
    m_comparisonString = AnimGraphDocScriptNames(*GetGraph()).GetName(*parameter);
    return true;
}
