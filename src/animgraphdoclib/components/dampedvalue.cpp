/*
 * Turns pairs of input and output parameters into the updater that damps them. The value type of
 * an item decides which of its two pairs counts, and both the ID collection and the compile ask
 * GetInput and GetOutput for it. Compile reports what it finds wrong through the context but still
 * returns an updater.
 */
#include "dampedvalue.h"

#include "animgraph/component.h"
#include "animgraph/components/dampedvalue.h"
#include "animgraphdoclib/compilecontext.h"

ENUM_ROWS(DampedValueType, DAMPED_VALUE_TYPES)
CLASS(CDampedValueItem, void, .label = "Damped Value")
REFLECTED_CLASS(CDampedValueComponent, CAnimGraphDoc_Component, .label = "Damped Value Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_spring.png")

void CDampedValueComponent::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    // An item can hold IDs in the fields of the type that isn't chosen. These are ignored, unless
    // the ID is also the chosen input or output: a vector item with a leftover float ID drops that
    // one and keeps its vector pair.
    for (const CDampedValueItem& item : m_items)
        for (const AnimParamID* id :
             {&item.m_floatParamIn, &item.m_floatParamOut, &item.m_vectorParamIn, &item.m_vectorParamOut})
            if (*id != item.GetInput() && *id != item.GetOutput()) used.Ignore(*id);
    CAnimGraphDoc_Component::CollectUsedIDs(used);
}

CSmartPtr<CAnimComponentUpdater> CDampedValueComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CDampedValueComponentUpdater> updater(new CDampedValueComponentUpdater);
    CopySettings(*this, *updater);
    for (const CDampedValueItem& item : m_items) {
        CDampedValueUpdateItem& compiled = updater->m_items.emplace_back();
        compiled.m_damping = item.m_damping;
        compiled.m_hParamIn = context.GetParamHandle(item.GetInput());
        compiled.m_hParamOut = context.GetParamHandle(item.GetOutput());
        // An error doesn't end the loop. The item stays in the updater with its invalid handle,
        // and the items after it are still checked.
        if (!compiled.m_hParamIn.IsValid()) context.Error(this, "Invalid Input Parameter");
        if (!compiled.m_hParamOut.IsValid()) context.Error(this, "Invalid Output Parameter");
        CAnimParameterBase* output = context.FindParameter(item.GetOutput());
        if (output && !output->m_bGraphWritable)
            context.Error(this, "DampedValue Component cannot write to parameter %s", output->GetName().Get());
        if (m_networkMode != AnimNodeNetworkMode::ClientSimulate) continue;
        context.CheckParameterNetworked(item.GetInput()); // clients work the output out themselves
        // This changes the parameter itself, not the updater, so compiling has an effect beyond
        // its result.
        if (output) output->m_eNetworkSetting = AnimParamNetworkSetting::Never;
    }
    return updater;
}
