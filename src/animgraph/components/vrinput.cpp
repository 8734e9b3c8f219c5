/*
 * Feeds finger curls and splays from a VR input source into animation parameters and reads them
 * back as float values. The source belongs to the context, and PreUpdate copies its numbers into
 * the parameters, which GetFloatValue then answers from. Both walk the one handle table, so its
 * order ties together the source's indices, the parameters and the AnimValueSource values.
 */
#include "animgraph/vrinput.h"

#include "animgraph/components/editorinstance.h"

REFLECTED_CLASS(CVRInputComponentUpdater, CAnimComponentUpdater)
CLASS(IVRInputComponentInstance, void)
REFLECTED_CLASS(CVRInputComponentInstance, CAnimComponentInstance, .label = "VR Input Component",
                .icon = COMPONENT_ICON("vrinputcomponent"),
                .bases = BASES(CVRInputComponentInstance, CAnimComponentInstance, IVRInputComponentInstance),
                .reflect = UseReflectionEditor)

using Updater = CVRInputComponentUpdater;
// The curls, then the splays.
static constexpr CAnimParamHandle Updater::*kHandles[] = {&Updater::m_FingerCurl_Thumb,
                                                          &Updater::m_FingerCurl_Index,
                                                          &Updater::m_FingerCurl_Middle,
                                                          &Updater::m_FingerCurl_Ring,
                                                          &Updater::m_FingerCurl_Pinky,
                                                          &Updater::m_FingerSplay_Thumb_Index,
                                                          &Updater::m_FingerSplay_Index_Middle,
                                                          &Updater::m_FingerSplay_Middle_Ring,
                                                          &Updater::m_FingerSplay_Ring_Pinky};

CSmartPtr<CAnimComponentInstance> CVRInputComponentUpdater::CreateInstance(CAnimUpdateContext& context) const {
    return new CVRInputComponentInstance(*this, context);
}
// Sources are kept per context under this updater's address, so one updater can serve several
// contexts. The reference lets a caller set the entry, which may be null.
IVRInputSource*& CVRInputComponentUpdater::GetSource(CAnimUpdateContext& context) const {
    return context.m_VRInputSources[this];
}

// Without a source the loop never runs and the parameters keep their values. With five fingers,
// entry 6 asks for GetFingerSplay(1), the gap between index and middle.
void CVRInputComponentUpdater::PreUpdate(CAnimUpdateContext& context) const {
    IVRInputSource* source = GetSource(context);
    for (int i = 0; source && i < kFingers + kGaps; ++i)
        context.SetParameterValue(this->*kHandles[i],
                                  i < kFingers ? source->GetFingerCurl(i) : source->GetFingerSplay(i - kFingers));
}

// The enumerators from FingerCurl_Thumb on must follow the order of kHandles. The range is tested
// first because the index is used on the table in the same condition.
bool CVRInputComponentUpdater::GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const {
    const int index = int(source) - int(AnimValueSource::FingerCurl_Thumb);
    if (index < 0 || index >= kFingers + kGaps || !(this->*kHandles[index]).IsValid()) return false;
    return AnswerFloat(context, &(this->*kHandles[index]), value);
}
