/*
 * Lets scripts take part in a graph's update. One component has the script runner evaluate a
 * script by its handle; the other asks the host for script objects when instance data is
 * allocated, and runs them in PreUpdate. Two small adapters stand between those objects and the
 * graph: one finds parameters while a script is created, the other gives access to time, position,
 * tags and parameters while it runs.
 */
#include "animgraph/components/scripts.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/graph.h"
#include "mathlib/angles.h"

#include <cmath>

REFLECTED_CLASS(CAnimScriptComponentUpdater, CAnimComponentUpdater)
REFLECTED_CLASS(CCPPScriptComponentUpdater, CAnimComponentUpdater)
EDITOR_INSTANCE(CAnimScriptComponentInstance, "Script Component", COMPONENT_ICON("script"))
EDITOR_INSTANCE(CCPPScriptComponentInstance, "CPPScript Component", nullptr)

CSmartPtr<CAnimComponentInstance> CAnimScriptComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CAnimScriptComponentInstance(*this, context);
}
void CAnimScriptComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    if (m_hScript.IsValid() && ShouldEvaluateLogic(context)) context.GetScriptRunner().Evaluate(m_hScript);
}

// --- The game's -----------------------------------------------------------------------------------------

namespace {

// Lives only while the scripts are created, so they may keep the handles but not the context.
// Without a parameter list it finds nothing.
class CPPScriptPostLoadContext final : public ICPPScriptPostLoadContext {
public:
    explicit CPPScriptPostLoadContext(const CAnimParameterManagerUpdater* parameters) : m_pParameters(parameters) {}
    CAnimParamHandle GetParameterHandle(CGlobalSymbol name) override {
        for (int i = m_pParameters ? m_pParameters->GetCount() : 0; i-- > 0;) // of equal names, the last counts
            if (const CAnimParameterBase* parameter = m_pParameters->GetParameter(i))
                if (MakeGlobalSymbol(parameter->GetName()) == name) return m_pParameters->GetHandle(i);
        return {};
    }
    const IEnumAnimParameter* GetEnumParameter(CAnimParamHandle handle) override {
        // Null too for a parameter that isn't an enum.
        return m_pParameters ? dynamic_cast<const CEnumAnimParameter*>(m_pParameters->FindParameter(handle)) : nullptr;
    }

private:
    const CAnimParameterManagerUpdater* m_pParameters;
};

// Holds references and is built for one PreUpdate, so a script must not keep it.
class CPPScriptContext final : public ICPPScriptContext {
public:
    CPPScriptContext(const CAnimComponentUpdater& component, CAnimUpdateContext& context)
        : m_Component(component), m_Context(context) {}
    float GetDeltaTime() override { return m_Context.GetDeltaTime(); }
    Vector GetWorldPosition() override { return m_Context.GetSettings().m_startingLocalToWorld.position; }
    float GetWorldYaw() override { // where it faces, however it is tilted
        // Pitch only shortens the x and y of the forward vector and leaves their ratio. Forward
        // along y gives 90 degrees.
        const Vector forward = QuaternionForward(m_Context.GetSettings().m_startingLocalToWorld.orientation);
        return std::atan2(forward.y, forward.x) * kRadiansToDegrees;
    }
    float RandomFloat(float min, float max) override { return m_Context.RandomFloat(min, max); }
    bool IsTagActive(const CUtlString& name) override {
        const CAnimTagManagerUpdater* tags = m_Context.GetGraph().m_pTagManagerUpdater.Get();
        // The first tag of that name decides. The previous status counts as well, so a tag that
        // has just gone off still reads as active.
        for (int i = 0; tags && i < tags->GetCount(); ++i)
            if (tags->GetTag(i) && tags->GetTag(i)->GetName() == name)
                return tags->GetStatus(m_Context, i).m_eState != TagState::Off ||
                       tags->GetPreviousStatus(m_Context, i).m_eState != TagState::Off;
        return false;
    }
    CAnimVariant GetParameterValue(CAnimParamHandle handle) override { return m_Context.GetParameterValue(handle); }
    void SetParameterValue(CAnimParamHandle handle, const CAnimVariant& value) override {
        m_Component.SetParameterValue(m_Context, handle, value);
    }

private:
    const CAnimComponentUpdater& m_Component;
    CAnimUpdateContext& m_Context;
};

} // namespace

CSmartPtr<CAnimComponentInstance> CCPPScriptComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CCPPScriptComponentInstance(*this, context);
}

void CCPPScriptComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimComponentUpdater::AllocateInstanceData(builder);
    // Allocating again must not leave the scripts in twice. Without a host there are none.
    m_Scripts.clear();
    if (!g_pZephra2Host) return;
    CPPScriptPostLoadContext context(builder.m_Graph.m_pParamListUpdater.Get());
    // A name for which the host returns no script is skipped. Scripts are given back through
    // Release, not delete. They belong to the component and not to the instance data, so its
    // instances run the same objects.
    for (CGlobalSymbol name : m_scriptsToRun)
        if (ICPPScript* script = g_pZephra2Host->CreateCPPScript(name, context))
            m_Scripts.emplace_back(script, [](ICPPScript* released) { released->Release(); });
}

void CCPPScriptComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    if (!ShouldEvaluateLogic(context)) return;
    CPPScriptContext scriptContext(*this, context);
    // They run in the order of m_scriptsToRun.
    for (const std::shared_ptr<ICPPScript>& script : m_Scripts) script->Run(scriptContext);
}
