/*
 * Moves a stored value for each item towards its input parameter and writes the result to the
 * output parameter. AllocateInstanceData makes the slots and starts them at the inputs' defaults;
 * PreUpdate goes on from what a slot held after the last update. Items and slots are matched by
 * index.
 */
#include "animgraph/components/dampedvalue.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/graph.h"

CLASS(CDampedValueUpdateItem, void)
CLASS(DampedValue_t, void)
REFLECTED_CLASS(CDampedValueComponentUpdater, CAnimComponentUpdater)
EDITOR_INSTANCE(CDampedValueComponentInstance, "Damped Value Component", COMPONENT_ICON("spring"))

CSmartPtr<CAnimComponentInstance> CDampedValueComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CDampedValueComponentInstance(*this, context);
}

void CDampedValueComponentUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimComponentUpdater::AllocateInstanceData(builder);
    m_values = builder.AddSavedArray<DampedValue_t>("m_values", m_items.Count());
    for (int i = 0; i < m_items.Count(); ++i) {
        const CAnimParameterManagerUpdater* parameters = builder.m_Graph.m_pParamListUpdater.Get();
        const CAnimParameterBase* input = parameters ? parameters->FindParameter(m_items[i].m_hParamIn) : nullptr;
        // The slot stays, though without a default, so that later items keep their index.
        if (!input) continue;
        const CAnimVariant initial = input->GetDefaultValue();
        // A float default of 3 is stored as (3, 0, 0).
        builder.Get(m_values)[i].m_value =
            initial.Is<float>() ? Vector(initial.Get<float>(), 0, 0) : initial.Get<Vector>();
    }
}

void CDampedValueComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    if (!ShouldEvaluateLogic(context)) return;
    for (int i = 0; i < m_items.Count(); ++i) {
        const CDampedValueUpdateItem& item = m_items[i];
        const CAnimVariant input = context.GetParameterValue(item.m_hParamIn);
        Vector& value = context.Get(m_values)[i].m_value;
        // Here current refers into the instance data, so the damped result is also where the next
        // update starts.
        const auto follow = [&](auto& current, const auto& target) {
            current = item.m_damping.GetDampedValue(current, target, context.GetDeltaTime(), context.GetTimeScale());
            context.SetParameterValue(item.m_hParamOut, current);
        };
        // An input of another type changes neither the slot nor the output.
        if (input.Is<float>())
            follow(value.x, input.Get<float>());
        else if (input.Is<Vector>())
            follow(value, input.Get<Vector>());
    }
}
