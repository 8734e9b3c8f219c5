#pragma once
// What has to be true for a state machine to take a transition, and for motion matching to use a group of animations.
//
// Running graphs know no conditions: each becomes a part of an expression, and lists and groups join them.

#include "animgraphdoclib/documentobject.h"
#include "animgraphdoclib/secondbase.h"
#include "mathlib/color.h"

#include <optional>

class CAnimGraphDoc_CompileContext;
class CAnimGraphDoc_StateTransition;

class CAnimGraphDoc_Condition : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_Condition)
    END_FIELDS
    // Nothing when what the condition asks for doesn't exist, which it reports. The transition that it stands in, at
    // any depth, is null for conditions elsewhere.
    virtual std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                                       const CAnimGraphDoc_StateTransition* transition) const = 0;

    // How editors show what the condition is about. Both may have no answer.
    virtual CUtlString GetIcon() const { return {}; }
    virtual std::optional<Color> GetColor() const;
};

// All of them have to be true.
class CAnimGraphDoc_ConditionContainer : public Reflection::Object, public AnimGraphDocList {
public:
    FIELDS(CAnimGraphDoc_ConditionContainer)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_Condition>>, m_conditions, {}, .label = "Conditions",
          .published = "conditions",
          .metadata = {{"MPropertySuppressField"}, {"MPropertyAutoExpandSelf"}}) // may hold null
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_ConditionContainer)

    CAnimGraphDoc_Condition* AddCondition(const char* className); // null for a class that isn't there
    void RemoveCondition(CAnimGraphDoc_Condition* condition);
    std::vector<const Reflection::CTypeInfo*> GetConditionTypes(bool includeDeprecated) const; // never those

    CAnimGraphDoc_DocumentContext* GetOwner() const { return m_pOwner.Get(); }
    void SetOwner(CAnimGraphDoc_DocumentContext* owner) { m_pOwner.Set(owner), SetOwnerOfParts(*this, owner); }
    void LinkParts() {}

    // "true" for an empty list. Conditions without an expression, as those on something deleted, are left out; "false"
    // when that leaves none.
    std::string BuildExpression(CAnimGraphDoc_CompileContext& context,
                                const CAnimGraphDoc_StateTransition* transition) const;
    // Nothing when only one of them has no expression: then nobody can say whether all hold, or any.
    std::optional<std::string> JoinExpressions(const char* op, CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const;
};

// --- Groups. One without an expression has none as soon as one of its conditions has none -------------------

class AnimGraphDocConditionGroup : public CAnimGraphDoc_Condition, public CAnimGraphDoc_ConditionContainer {
public:
    using CAnimGraphDoc_Condition::GetOwner, CAnimGraphDoc_Condition::SetOwner;
    void LinkParts() override { AnimGraphDocList::m_pOwner.Set(GetOwner()); }
};

class CAnimGraphDoc_AndCondition final : public AnimGraphDocConditionGroup {
public:
    FIELDS(CAnimGraphDoc_AndCondition)
    FIELD_OF_SECOND_BASE(m_conditions)
    END_FIELDS
    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override {
        return JoinExpressions(" && ", context, transition);
    }
};

class CAnimGraphDoc_OrCondition final : public AnimGraphDocConditionGroup {
public:
    FIELDS(CAnimGraphDoc_OrCondition)
    FIELD_OF_SECOND_BASE(m_conditions)
    END_FIELDS
    std::optional<std::string> BuildExpression(CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const override {
        return JoinExpressions(" || ", context, transition);
    }
};
