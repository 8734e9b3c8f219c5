/*
 * Declares the component that stores one parameter id for each finger output and can create,
 * remove and compile those outputs.
 */
#pragma once
// Brings the fingers of a tracked hand into the graph, as parameters.

#include "animgraphdoclib/component.h"

class CVRInputComponent final : public CAnimGraphDoc_Component {
public:
    // The ids are hidden fields that start out as default values and are filled by
    // CreateOutputParameters. The table in vrinput.cpp points to these members, so both must
    // change together.
    FIELDS(CVRInputComponent)
    FIELD(AnimParamID, m_FingerCurl_Thumb, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerCurl_Index, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerCurl_Middle, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerCurl_Ring, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerCurl_Pinky, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerSplay_Thumb_Index, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerSplay_Index_Middle, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerSplay_Middle_Ring, {}, .hidden = true)
    FIELD(AnimParamID, m_FingerSplay_Ring_Pinky, {}, .hidden = true)
    END_FIELDS

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    void CreateOutputParameters() override;
    void RemoveOutputParameters() override;
};
