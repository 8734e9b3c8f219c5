#pragma once
// The components of a compiled animation graph: what runs once an update beside the nodes, answers their questions for
// speeds and directions, and may change how the character moves.
//
// Like a node, a component serves every character and keeps what it remembers in their instance data. The game talks to
// a component's CAnimComponentInstance, one for each running graph.

#include "animgraph/icomponents.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

class CAnimComponentInstance;

struct AnimComponentInstanceData_t {
    FIELDS(AnimComponentInstanceData_t)
    FIELD(bool, m_bEnabled)
    END_FIELDS
};

class CAnimComponentUpdater : public Reflection::Object, public CRefMT {
public:
    FIELDS(CAnimComponentUpdater)
    FIELD(CUtlString, m_name)
    FIELD(AnimComponentID, m_id)
    FIELD(AnimNodeNetworkMode, m_networkMode)
    FIELD(bool, m_bStartEnabled)
    END_FIELDS

    virtual CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const = 0;
    virtual void OnGraphInstanceCreated(CAnimUpdateContext&) const {}

    // Around the nodes of an update, while the component is enabled.
    virtual void PreUpdate(CAnimUpdateContext&) const {}
    virtual void PostUpdate(CAnimUpdateContext&) const {}
    // These two also while it isn't. False when the component doesn't know the answer.
    virtual bool GetFloatValue(CAnimUpdateContext&, AnimValueSource, float&) const { return false; }
    virtual bool GetVectorValue(CAnimUpdateContext&, AnimVectorSource, Vector&) const { return false; }
    virtual void ModifyRootMotion(CAnimUpdateContext&, CRootMotion&) const {}

    // Overrides call their base first.
    virtual void AllocateInstanceData(CAnimInstanceDataBuilder& builder);
    // The data has come from a saved game or a replay: it may say anything, and the time is another one. Makes anew
    // what follows from other members, and corrects indices.
    virtual void RestoreInstanceState(CAnimUpdateContext&) const {}

    bool IsEnabled(CAnimUpdateContext& context) const;
    void SetEnabled(CAnimUpdateContext& context, bool enabled) const;
    virtual void OnEnabledChanged(CAnimUpdateContext&, bool) const {}

    // False where the component follows its network variables instead of deciding.
    bool ShouldEvaluateLogic(CAnimUpdateContext& context) const;
    // Also of parameters that the graph may not write.
    void SetParameterValue(CAnimUpdateContext& context, CAnimParamHandle handle, const CAnimVariant& value) const;

private:
    CAnimInstanceRecord<AnimComponentInstanceData_t> m_baseData;
};

class CAnimComponentInstance : public IAnimComponentInstance, public CRefMT {
public:
    CAnimComponentInstance(const CAnimComponentUpdater& updater, CAnimUpdateContext& context);
    ~CAnimComponentInstance() override;
    FIELDS(CAnimComponentInstance)
    END_FIELDS

    AnimComponentID GetComponentID() const override { return m_Updater.m_id; }
    const CUtlString& GetName() const { return m_Updater.m_name; }
    bool IsEnabled() const override { return m_Updater.IsEnabled(*m_pContext); }
    void SetEnabled(const bool& enabled) override { m_Updater.SetEnabled(*m_pContext, enabled); }

    const CAnimComponentUpdater& m_Updater;
    const CSmartPtr<CAnimUpdateContext> m_pContext;
};
