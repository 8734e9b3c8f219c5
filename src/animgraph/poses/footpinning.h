#pragma once
// Keeps feet where they stood when somebody asked for it, while the rest of the character moves on.

#include "animgraph/poses/footplacement.h"
#include "animgraph/progress.h"

struct FootPinningPoseOpFixedData_t {
    FIELDS(FootPinningPoseOpFixedData_t)
    FIELD(CUtlVector<FootFixedData_t>, m_footInfo)
    FIELD(float, m_flBlendTime)         // seconds from the animation to the pinned place, and back
    FIELD(float, m_flLockBreakDistance) // beyond the reach of the leg: there the foot comes off
    FIELD(float, m_flMaxLegTwist, 25)   // degrees
    FIELD(int32_t, m_nHipBoneIndex, -1)
    FIELD(bool, m_bApplyLegTwistLimits)
    FIELD(bool, m_bApplyFootRotationLimits)
    END_FIELDS
};

struct FootPinningFootState_t {
    FIELDS(FootPinningFootState_t)
    FIELD(CAnimNetVar<bool>, m_bLockRequested) // of the node; all else is the pose operation's
    FIELD(FootBase_t, m_pinnedFootBase)
    FIELD(FootBase_t, m_blendSourceFootBase) // where the blend began
    FIELD(CAnimProgress, m_blend)            // since the foot was pinned, or released
    FIELD(bool, m_bWasPinned)                // else there is nothing to blend out of
    FIELD(bool, m_bPinned)
    FIELD(bool, m_bLockBroken) // it stays free until it isn't wanted any more
    // Of the foot above the character: where its animation has it, as the node says, and in the last pose.
    FIELD(float, m_flStanceHeight)
    FIELD(float, m_flHeight)
    END_FIELDS
};

class CFootPinningPoseOperation final : public CPoseOperation {
public:
    FIELDS(CFootPinningPoseOperation)
    END_FIELDS
    // With `waitForGround`, a foot is pinned when it has come down: a blend may still have it in the air.
    CFootPinningPoseOperation(CPoseRecipe& recipe, CPoseHandle input, const FootPinningPoseOpFixedData_t& settings,
                              CAnimInstanceArray<FootPinningFootState_t> feet, bool waitForGround);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    void UpdateFoot(const CPoseEvaluationContext& context, CAnimPose& pose, const FootFixedData_t& foot,
                    FootPinningFootState_t& state) const;
    void PlaceFoot(const CPoseEvaluationContext& context, CAnimPose& pose, const FootFixedData_t& foot, FootBase_t base,
                   float weight) const;
    void LimitLegTwist(const CPoseEvaluationContext& context, CAnimPose& pose, const FootFixedData_t& foot,
                       float weight) const;

    CPoseHandle m_hInput;
    const FootPinningPoseOpFixedData_t& m_Settings;
    CAnimInstanceArray<FootPinningFootState_t> m_Feet;
    bool m_bWaitForGround;
};
