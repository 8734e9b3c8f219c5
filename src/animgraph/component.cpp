/*
 * Implements what components share: the enabled flag, the question of who decides, and writing
 * parameters. AllocateInstanceData must have run before IsEnabled or SetEnabled, which find the
 * flag through m_baseData in the context they are given.
 */
#include "animgraph/component.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"
#include "reflection/attributes.h"

ENUM_ROWS(AnimValueSource, ANIM_VALUE_SOURCES)
ENUM_ROWS(AnimVectorSource, ANIM_VECTOR_SOURCES)
CLASS(AnimComponentInstanceData_t, void)
REFLECTED_CLASS(CAnimComponentUpdater, Reflection::Object)

static void ReflectInstance(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_icon_component.png"}));
    type.AddAttribute(Attribute::IsEnabled({&CAnimComponentInstance::IsEnabled, &CAnimComponentInstance::SetEnabled}));
    type.AddAttribute(Attribute::ObjectName(&CAnimComponentInstance::GetName));
}
CLASS(IAnimComponentInstance, Reflection::Object)
REFLECTED_CLASS(CAnimComponentInstance, IAnimComponentInstance, .reflect = ReflectInstance)

void CAnimComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    m_baseData = builder.Add<AnimComponentInstanceData_t>({m_bStartEnabled});
}

bool CAnimComponentUpdater::IsEnabled(CAnimUpdateContext& context) const { return context.Get(m_baseData).m_bEnabled; }

void CAnimComponentUpdater::SetEnabled(CAnimUpdateContext& context, bool enabled) const {
    bool& current = context.Get(m_baseData).m_bEnabled;
    if (current == enabled) return;
    // Written before the callback, so an override that asks IsEnabled gets the new state. Setting
    // the same state again calls nothing.
    current = enabled;
    OnEnabledChanged(context, enabled);
}

bool CAnimComponentUpdater::ShouldEvaluateLogic(CAnimUpdateContext& context) const {
    const PerTickSettings_t& settings = context.GetSettings();
    // One of the three is enough: a component in ClientSimulate mode decides whatever the settings
    // say.
    return m_networkMode == AnimNodeNetworkMode::ClientSimulate || settings.EvaluatesLocally() ||
           settings.m_bOverrideAuthority;
}

void CAnimComponentUpdater::SetParameterValue(CAnimUpdateContext& context, CAnimParamHandle handle,
                                              const CAnimVariant& value) const {
    // Goes straight to the parameter manager. In a graph without one the value is dropped.
    if (const CAnimParameterManagerUpdater* parameters = context.GetGraph().m_pParamListUpdater.Get())
        parameters->SetValue(context, handle, value);
}

// The context is held by a smart pointer but the updater by a plain reference, so the updater must
// outlive the instance.
CAnimComponentInstance::CAnimComponentInstance(const CAnimComponentUpdater& updater, CAnimUpdateContext& context)
    : m_Updater(updater), m_pContext(&context) {}
CAnimComponentInstance::~CAnimComponentInstance() = default;
