/*
 * Compiles the capture settings for the updater and, where the whole skeleton is to be captured,
 * writes out its bones by name.
 */
#include "demosettings.h"

#include "animgraph/component.h"
#include "animgraph/components/demosettings.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "modeldata/animskeleton.h"

REFLECTED_CLASS(CDemoSettingsComponent, CAnimGraphDoc_Component, .label = "Demo Settings Component",
                .reflect = ReflectLimitOne)

CSmartPtr<CAnimComponentUpdater> CDemoSettingsComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CDemoSettingsComponentUpdater> updater(new CDemoSettingsComponentUpdater);
    updater->m_name = "Demo Component";
    CopySettings(*this, *updater);
    // In the other modes the bone list stays as CopySettings left it.
    if (m_settings.m_boneSelectionMode != EDemoBoneSelectionMode::CaptureAllBones) return updater;
    // The list is emptied first, so that bones picked earlier don't appear twice. Without a
    // skeleton it stays empty.
    updater->m_settings.m_bones.RemoveAll();
    if (const CAnimSkeleton* skeleton = context.GetSharedData().m_pSkeleton.Get())
        for (const CUtlString& bone : skeleton->m_boneNames) updater->m_settings.m_bones.push_back({bone});
    return updater;
}
