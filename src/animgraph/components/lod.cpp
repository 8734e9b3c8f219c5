/*
 * Keeps the character's level of detail in the per-tick settings. The updater writes its
 * configured level there when a graph instance is created, and the component instance later reads
 * and changes that same field, so neither holds a copy that could go stale.
 */
#include "animgraph/components/lod.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/graph.h"

REFLECTED_CLASS(CLODComponentUpdater, CAnimComponentUpdater)
static void ReflectInstance(Reflection::CTypeInfo& type) {
    UseReflectionEditor(type);
    type.FindField("Current LOD")->AddAttribute(Attribute::UI::EditComboBox(&CLODComponentInstance::GetLODChoices));
}
REFLECTED_CLASS(CLODComponentInstance, CAnimComponentInstance, .label = "LOD Component", .reflect = ReflectInstance)

CSmartPtr<CAnimComponentInstance> CLODComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CLODComponentInstance(*this, context);
}
void CLODComponentUpdater::OnGraphInstanceCreated(CAnimUpdateContext& context) const {
    PerTickSettings_t& settings = context.GetSettings();
    // Clients, and anything with overridden authority, keep the level already in the settings.
    if (!settings.m_bIsClient && !settings.m_bOverrideAuthority) settings.m_nLOD = m_nServerLOD;
}

int32_t CLODComponentInstance::GetCurrentLOD() const { return m_pContext->GetSettings().m_nLOD; }
void CLODComponentInstance::SetCurrentLOD(int32_t level) { m_pContext->GetSettings().m_nLOD = level; }

CUtlVector<Attribute::UI::Choice_t> CLODComponentInstance::GetLODChoices() const {
    CUtlVector<Attribute::UI::Choice_t> choices = {{"-1", "LOD Off"}};
    const CSmartPtr<CAnimSkeleton>& skeleton = m_pContext->GetGraph().GetSkeleton();
    // Without a skeleton only "LOD Off" is offered; three bone counts give -1, 0, 1 and 2.
    for (int i = 0; skeleton && i < skeleton->m_lodBoneCounts.Count(); ++i)
        choices.push_back({std::to_string(i).c_str(), ("LOD " + std::to_string(i)).c_str()});
    return choices;
}
