/*
 * Connects the editor's switches for recording and playback to the demo manager of the character's
 * context. The instance keeps no state of its own: getters ask the manager and setters start or
 * stop it, so a switch shows what the manager is doing even if something else started it.
 */
#include "animgraph/components/demosettings.h"

#include "animgraph/components/editorinstance.h"
#include "animgraph/demo/demomanager.h"

REFLECTED_CLASS(CDemoSettingsComponentUpdater, CAnimComponentUpdater, .label = "Demo Settings Component")
static void ReflectInstance(Reflection::CTypeInfo& type) {
    UseReflectionEditor(type);
    type.FindField("dataSize")->AddAttribute(Attribute::UI::EditLabel());
    Reflection::CField& record = *type.FindField("bRecord");
    // Each switch is locked while the other's activity runs: during playback bRecord can't be
    // changed, and while recording bPlay can't. Changing one therefore refreshes the whole object,
    // so that the other's lock is shown anew.
    record.AddAttribute(Attribute::UI::ReadOnly(&CDemoSettingsComponentInstance::IsPlaying));
    record.AddAttribute(Attribute::UI::RefreshObjectOnChange());
    Reflection::CField& play = *type.FindField("bPlay");
    play.AddAttribute(Attribute::UI::ReadOnly(&CDemoSettingsComponentInstance::IsRecording));
    play.AddAttribute(Attribute::UI::RefreshObjectOnChange());
}
REFLECTED_CLASS(CDemoSettingsComponentInstance, CAnimComponentInstance, .label = "Demo Settings Component",
                .reflect = ReflectInstance)

CSmartPtr<CAnimComponentInstance> CDemoSettingsComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CDemoSettingsComponentInstance(*this, context);
}

int32_t CDemoSettingsComponentInstance::GetDataSize() const {
    // Asked of the manager at each call, so the size follows the recording.
    return int32_t(m_pContext->m_pDemoManager->GetRecordedData().size());
}
bool CDemoSettingsComponentInstance::IsRecording() const { return m_pContext->m_pDemoManager->IsRecording(); }
bool CDemoSettingsComponentInstance::IsPlaying() const { return m_pContext->m_pDemoManager->IsPlayingBack(); }

void CDemoSettingsComponentInstance::SetRecording(bool record) {
    if (record)
        m_pContext->m_pDemoManager->StartRecording();
    else
        m_pContext->m_pDemoManager->StopRecording();
}
void CDemoSettingsComponentInstance::SetPlaying(bool play) {
    if (play)
        m_pContext->m_pDemoManager->StartPlayback();
    else
        m_pContext->m_pDemoManager->StopPlayback();
}
