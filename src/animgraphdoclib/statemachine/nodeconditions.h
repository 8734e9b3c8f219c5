/*
 * Declares the comparisons that a transition can make with the time left, with a translation or
 * blend weight, and with the cycle. Their fields hold what the user chose, and BuildExpression
 * turns them into text when the graph is compiled. The ROW lists define the enums, whose numbers
 * the tables of published names in the source file repeat. The methods that hide fields don't
 * affect the result; they only follow the same choice of operand that BuildExpression makes.
 */
#pragma once
// Conditions about the animation of a state, which only the state machine node has.

#include "comparisons.h"

// A new value needs a row in the published table as well, with the same number.
#define FINISHED_CONDITION_OPTIONS(ROW)                                                                                \
    ROW(FinishedConditionOption_OnFinished, 0, "On Finished")                                                          \
    ROW(FinishedConditionOption_OnAlmostFinished, 1, "On Almost Finished") /* when the blend has to begin */
ENUM(FinishedConditionOption, int32_t, FINISHED_CONDITION_OPTIONS)

class CAnimGraphDoc_FinishedCondition final : public CAnimGraphDoc_Condition {
public:
    // A new condition asks whether the animation has finished, as {} is 0, the first option.
    // Clearing m_bIsFinished turns the comparison round instead of switching it off.
    FIELDS(CAnimGraphDoc_FinishedCondition)
    FIELD(FinishedConditionOption, m_option, {}, .published = "option")
    FIELD(bool, m_bIsFinished, true, .published = "bIsFinished")
    END_FIELDS
    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override;
};

// Count has to stay last, with the number of values before it. It has no expression of its own.
#define STATE_VALUES(ROW)                                                                                              \
    ROW(TotalTranslation_SourceState, 0, "Total Translation (Source State)")                                           \
    ROW(TotalTranslation_TargetState, 1, "Total Translation (Target State)")                                           \
    ROW(SourceStateBlendWeight, 2, "Source State Blend Weight")                                                        \
    ROW(TargetStateBlendWeight, 3, "Target State Blend Weight")                                                        \
    ROW(Count, 4, nullptr, nullptr, true)
ENUM(StateValue, int32_t, STATE_VALUES)

#define STATE_COMPARISON_VALUE_TYPES(ROW)                                                                              \
    ROW(StateComparisonValue_FixedValue, 0)                                                                            \
    ROW(StateComparisonValue_StateValue, 1)                                                                            \
    ROW(StateComparisonValue_Parameter, 2)
ENUM(StateComparisonValueType, int32_t, STATE_COMPARISON_VALUE_TYPES)

class CAnimGraphDoc_StateStatusCondition final : public CAnimGraphDoc_Condition {
public:
    using ValueType = StateComparisonValueType;

    // The fixed value, the state value and the parameter are stored side by side, and
    // m_comparisonValueType picks the one that is compared. The others keep what they hold, so
    // switching back brings it up again. By default the source state's blend weight is compared
    // with the fixed value 0.
    FIELDS(CAnimGraphDoc_StateStatusCondition)
    FIELD(StateValue, m_sourceValue, StateValue::SourceStateBlendWeight, .published = "sourceValue")
    FIELD(StateComparisonValueType, m_comparisonValueType, {}, .published = "compValueType")
    FIELD(float, m_comparisonFixedValue, 0, .published = "fixedValue")
    FIELD(StateValue, m_comparisonStateValue, StateValue::SourceStateBlendWeight, .published = "stateValue")
    FIELD(AnimParamID, m_comparisonParamID, {}, .published = "paramValue")
    FIELD(Comparison_t, m_comparisonOp, {}, .published = "compOp")
    END_FIELDS
    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override;

    // For each of the three types, exactly one of these methods returns false. The reflection code
    // takes their addresses, so they have to remain members without parameters.
    bool IsFixedValueHidden() const { return m_comparisonValueType != ValueType::StateComparisonValue_FixedValue; }
    bool IsStateValueHidden() const { return m_comparisonValueType != ValueType::StateComparisonValue_StateValue; }
    bool IsParameterHidden() const { return m_comparisonValueType != ValueType::StateComparisonValue_Parameter; }
};

// UpgradeData tells older data apart by these numbers, so they can't be reassigned.
#define COMPARISON_VALUE_TYPES(ROW) ROW(COMPARISONVALUETYPE_FIXEDVALUE, 0) ROW(COMPARISONVALUETYPE_PARAMETER, 1)
ENUM(ComparisonValueType, uint8_t, COMPARISON_VALUE_TYPES)

class CAnimGraphDoc_CycleCondition final : public CAnimGraphDoc_Condition {
public:
    // BuildExpression reads only the operator and the text. The value, its type and the parameter
    // ID count only while the text is empty, when UpgradeData makes the text from them.
    FIELDS(CAnimGraphDoc_CycleCondition)
    READ_ONLY_PROP(CUtlString, "cycle", GetLabel, .published = "cycle")
    FIELD(Comparison_t, m_comparisonOp, {}, .published = "op")
    FIELD(CUtlString, m_comparisonString, {}, .published = "compString") // an expression
    FIELD(float, m_comparisonValue)                                      // this and the next two: in old files
    FIELD(ComparisonValueType, m_comparisonValueType)
    FIELD(AnimParamID, m_comparisonParamID)
    END_FIELDS

    CUtlString GetLabel() const { return "Cycle"; }
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;

    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override;
    // True only if the text was filled in. The model plays no part.
    bool UpgradeData(const CModel* model) override;
};
