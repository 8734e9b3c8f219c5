/*
 * Offers the server's level of detail as a list of choices and checks the chosen level against the
 * model before an updater is made.
 */
#include "lod.h"

#include "animgraph/component.h"
#include "animgraph/components/lod.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "modeldata/model.h"

static void Reflect(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::LimitOne());
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    // FindField takes the published name, not the member's name. The result is used unchecked, so
    // the two spellings must stay the same.
    type.FindField("nServerLOD")->AddAttribute(Attribute::UI::EditComboBox(&CLODComponent::GetServerLODChoices));
}
REFLECTED_CLASS(CLODComponent, CAnimGraphDoc_Component, .label = "LOD Component", .reflect = Reflect)

CUtlVector<Attribute::UI::Choice_t> CLODComponent::GetServerLODChoices() const {
    CUtlVector<Attribute::UI::Choice_t> choices{{"-1", "LOD Off"}};
    // Gives "LOD 0" to "LOD 7", each with its number as the stored text.
    for (int i = 0; i < 8; ++i)
        choices.push_back({CUtlString::CreateFormatted("%i", i), CUtlString::CreateFormatted("LOD %i", i)});
    return choices;
}

CSmartPtr<CAnimComponentUpdater> CLODComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    if (m_nServerLOD < 0 || m_nServerLOD > 8)
        return context.CriticalError(this, "Invalid LOD index %i", m_nServerLOD), nullptr;
    // A missing model ends in the same error as a level without bones. The range check stands
    // before this, so that the model isn't asked about a negative level.
    if (!context.GetModel() || context.GetModel()->GetNumBonesForLOD(m_nServerLOD) == 0)
        return context.CriticalError(this, "Server LOD %i does not have any bones", m_nServerLOD), nullptr;
    CSmartPtr<CLODComponentUpdater> updater(new CLODComponentUpdater);
    updater->m_name = "LOD Component";
    updater->m_nServerLOD = m_nServerLOD;
    return updater;
}
