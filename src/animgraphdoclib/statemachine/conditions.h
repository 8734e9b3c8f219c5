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
    // Brings members of old files into their present form; true when something changed.
    virtual bool FixupData(void* /*data*/) { return false; }

    // How editors show what the condition is about. Both may have no answer.
    virtual CUtlString GetIcon() const { return {}; }
    virtual std::optional<Color> GetColor() const;
};

// All of them have to be true. Copies have conditions of their own.
class CAnimGraphDoc_ConditionContainer : public Reflection::Object {
public:
    CAnimGraphDoc_ConditionContainer() = default;
    CAnimGraphDoc_ConditionContainer(const CAnimGraphDoc_ConditionContainer& other);
    CAnimGraphDoc_ConditionContainer& operator=(const CAnimGraphDoc_ConditionContainer& other);

    FIELDS(CAnimGraphDoc_ConditionContainer)
    FIELD(CUtlVector<CSmartPtr<CAnimGraphDoc_Condition>>, m_conditions, {}, .label = "Conditions",
          .published = "conditions",
          .metadata = {{"MPropertySuppressField"}, {"MPropertyAutoExpandSelf"}}) // may hold null
    END_FIELDS

    CAnimGraphDoc_Condition* AddCondition(const char* className); // null for a class that isn't there
    void RemoveCondition(CAnimGraphDoc_Condition* condition);
    std::vector<const Reflection::CTypeInfo*> GetConditionTypes(bool includeDeprecated) const; // never those

    void SetOwner(CAnimGraphDoc_DocumentContext* owner);
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const;
    // "true" for an empty list. Conditions without an expression are left out; empty when that leaves none.
    std::string BuildExpression(CAnimGraphDoc_CompileContext& context,
                                const CAnimGraphDoc_StateTransition* transition) const;
    bool FixupData(void* data);

private:
    CAnimGraphDoc_DocumentContext* m_pListOwner = nullptr; // of conditions that are added
};

// --- Groups. One without an expression has none as soon as one of its conditions has none -------------------

class AnimGraphDocConditionGroup : public CAnimGraphDoc_Condition, public CAnimGraphDoc_ConditionContainer {
public:
    void SetOwner(CAnimGraphDoc_DocumentContext* owner) override;
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override;
    bool FixupData(void* data) override { return CAnimGraphDoc_ConditionContainer::FixupData(data); }

protected:
    std::optional<std::string> JoinExpressions(const char* op, CAnimGraphDoc_CompileContext& context,
                                               const CAnimGraphDoc_StateTransition* transition) const;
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
