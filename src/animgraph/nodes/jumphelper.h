#pragma once
// Plays a jump so that the character lands on a target: during a part of the animation, its motion is corrected.

#include "animgraph/nodes/sequence.h"
#include "animgraph/parameters/variant.h"

#define JUMP_CORRECTION_METHODS(ROW)                                                                                   \
    ROW(ScaleMotion, 0, "Scale Animation Motion", "Scale the motion of the animation to reach the target.")            \
    ROW(AddCorrectionDelta, 1, "Add Correction Delta", "Spread what is missing to the target over the jump.")
ENUM(JumpCorrectionMethod, int32_t, JUMP_CORRECTION_METHODS)

class CJumpHelperUpdateNode final : public CSequenceUpdateNode {
public:
    FIELDS(CJumpHelperUpdateNode)
    FIELD(CAnimParamHandle, m_hTargetParam) // a place in the world
    FIELD(Vector, m_flOriginalJumpMovement) // of the animation in that part,
    FIELD(float, m_flOriginalJumpDuration)  // and how many seconds it takes
    FIELD(float, m_flJumpStartCycle)
    FIELD(float, m_flJumpEndCycle)
    FIELD(JumpCorrectionMethod, m_eCorrectionMethod)
    FIELD(bool[3], m_bTranslationAxis) // that are corrected
    FIELD(bool, m_bScaleSpeed)         // a farther jump takes longer
    END_FIELDS

    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    float GetPlaybackSpeed(CAnimUpdateContext& context) const override;

private:
    struct Range {
        float start, end;
    };
    Range GetJump() const; // cycles in the direction of play, like those below
    float GetPreviousCycleOfPlay(CAnimUpdateContext& context) const;
    Vector GetRemainingMotion(CAnimUpdateContext& context) const; // of the animation, to the end of the jump
    Vector GetTarget(CAnimUpdateContext& context) const;          // seen from the character
    bool GoesBack(CAnimUpdateContext& context, int axis) const;
};
