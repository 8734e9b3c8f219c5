#pragma once
// Commands that a graph gives itself while it runs. States, single frames and the action component hold them.
//
// Holders name themselves when they compile, so that messages say where an action is.

#include "animgraph/actions.h"
#include "animgraphdoclib/documentobject.h"
#include "reflection/attributes.h"

class CAnimGraphDoc_CompileContext;
class CAnimParameterBase;

class CAnimGraphDoc_Action : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_Action)
    END_FIELDS
    // Null for an action that can't run at all.
    virtual CSmartPtr<CAnimActionUpdater> Compile(CAnimGraphDoc_CompileContext& context,
                                                  const Reflection::Object& holder) const = 0;
};

class CAnimGraphDoc_SetParameterAction final : public CAnimGraphDoc_Action {
public:
    FIELDS(CAnimGraphDoc_SetParameterAction)
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .published = "paramID")
    FIELD(CAnimVariant, m_value, {}, .label = "Value", .published = "value")
    END_FIELDS
    CSmartPtr<CAnimActionUpdater> Compile(CAnimGraphDoc_CompileContext& context,
                                          const Reflection::Object& holder) const override;
    const CAnimParameterBase* GetParameter() const; // null when there is none
};

class CAnimGraphDoc_EmitTagAction final : public CAnimGraphDoc_Action {
public:
    FIELDS(CAnimGraphDoc_EmitTagAction)
    FIELD(AnimTagID, m_tag, {}, .published = "Tag")
    END_FIELDS
    CSmartPtr<CAnimActionUpdater> Compile(CAnimGraphDoc_CompileContext& context,
                                          const Reflection::Object& holder) const override;
    CUtlVector<Attribute::UI::Choice_t> GetTagChoices() const;
};

class CAnimGraphDoc_ToggleComponentAction final : public CAnimGraphDoc_Action {
public:
    FIELDS(CAnimGraphDoc_ToggleComponentAction)
    FIELD(AnimComponentID, m_componentID, {}, .label = "Component", .published = "componentID")
    FIELD(bool, m_bSetEnabled, true, .label = "Enable", .published = "bSetEnabled")
    END_FIELDS
    CSmartPtr<CAnimActionUpdater> Compile(CAnimGraphDoc_CompileContext& context,
                                          const Reflection::Object& holder) const override;
    CUtlVector<Attribute::UI::Choice_t> GetComponentChoices() const;
};

// Sets a parameter to what an expression says.
class CAnimGraphDoc_ExpressionAction final : public CAnimGraphDoc_Action {
public:
    FIELDS(CAnimGraphDoc_ExpressionAction)
    FIELD(AnimParamID, m_param, {}, .label = "Parameter to Set", .published = "parameter")
    FIELD(CUtlString, m_expression, {}, .published = "Expression")
    END_FIELDS
    CSmartPtr<CAnimActionUpdater> Compile(CAnimGraphDoc_CompileContext& context,
                                          const Reflection::Object& holder) const override;
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override; // with what the expression mentions
};
