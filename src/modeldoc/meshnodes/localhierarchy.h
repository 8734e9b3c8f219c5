/*
 * Declares a markup node that names a bone, its temporary parent and four frames, which are saved
 * under the keys given here. The base class reaches the frames through GetFrameMembers.
 */
#pragma once
// Frames of an animation in which a bone is stored relative to another parent, as when something changes hands.

#include "modeldoc/animation/markup.h"

class CModelDocLocalHierarchy final : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocLocalHierarchy)
    FIELD(CUtlString, m_BoneName, {}, .key = "bone_name", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(CUtlString, m_NewParentBoneName, {}, .key = "new_parent_bone_name", .label = "New Parent Bone",
          .editor = EDIT_BONE)
    FIELD(int32_t, m_nStartFrame, 0, .key = "start_frame", .label = "Start Frame", .editor = EDIT_FRAME)
    FIELD(int32_t, m_nPeakFrame, 0, .key = "peak_frame", .label = "Peak Frame", .editor = EDIT_FRAME)
    FIELD(int32_t, m_nTailFrame, 0, .key = "tail_frame", .label = "Tail Frame", .editor = EDIT_FRAME)
    FIELD(int32_t, m_nEndFrame, 0, .key = "end_frame", .label = "End Frame", .editor = EDIT_FRAME)
    END_FIELDS

    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    // The pointers lead into this node, so writing through them changes its fields, and they're
    // valid only as long as it lives. They run in the order start, peak, tail, end.
    CUtlVector<int32_t*> GetFrameMembers() override {
        return {&m_nStartFrame, &m_nPeakFrame, &m_nTailFrame, &m_nEndFrame};
    }
};
