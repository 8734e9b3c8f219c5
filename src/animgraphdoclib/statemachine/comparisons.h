#pragma once
// Conditions about parameters, tags and time, which all state machines know.

#include "animgraph/parameters/parameters.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/statemachine/conditions.h"

class CAnimTagBase;

class CAnimGraphDoc_ParameterCondition final : public CAnimGraphDoc_Condition {
public:
    FIELDS(CAnimGraphDoc_ParameterCondition)
    FIELD(AnimParamID, m_paramID, {}, .set = SETTER(SetParamID), .published = "paramID")
    FIELD(Comparison_t, m_comparisonOp, {}, .published = "op")
    FIELD(CAnimVariant, m_comparisonValue, {}, .label = "Value", .published = "comparisonValue")
    FIELD(CUtlString, m_comparisonString) // counts while there is no value
    END_FIELDS

    void SetParamID(const AnimParamID& id);
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;
    const CAnimParameterBase* GetParameter() const; // null when there is none

    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override;
    bool UpgradeData(const CModel* model) override;
    CUtlString GetIcon() const override;
    std::optional<Color> GetColor() const override;
};

class CAnimGraphDoc_TagCondition final : public CAnimGraphDoc_Condition {
public:
    FIELDS(CAnimGraphDoc_TagCondition)
    FIELD(AnimTagID, m_tagID, {}, .label = "Tag", .published = "tagID",
          .metadata = {{"MPropertyAttributeChoiceName", "Tag"}})
    FIELD(bool, m_comparisonValue, true, .label = "Value", .published = "comparisonValue") // whether it is active
    END_FIELDS

    const CAnimTagBase* GetTag() const; // null when there is none

    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override;
    CUtlString GetIcon() const override;
    std::optional<Color> GetColor() const override;
};

// Compares how long the machine has been in the state.
class CAnimGraphDoc_TimeCondition final : public CAnimGraphDoc_Condition {
public:
    FIELDS(CAnimGraphDoc_TimeCondition)
    READ_ONLY_PROP(CUtlString, "label", GetLabel, .published = "label")
    FIELD(Comparison_t, m_comparisonOp, Comparison_t::COMPARISON_GREATER_OR_EQUAL, .published = "op")
    FIELD(CUtlString, m_comparisonString, {}, .published = "compString") // an expression
    END_FIELDS

    CUtlString GetLabel() const { return "Time In State"; }
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;

    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override;
    bool UpgradeData(const CModel* model) override;
};

// A label, an operator and an expression in one line, for conditions that compare with an expression.
void ReflectExpressionComparison(Reflection::CTypeInfo& type);

// An error about a condition, which names the states and the state machine. The transition may be null.
void ReportMissing(CAnimGraphDoc_CompileContext& context, const char* whatIsMissing,
                   const CAnimGraphDoc_StateTransition* transition);
