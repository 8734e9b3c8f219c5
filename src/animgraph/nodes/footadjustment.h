#pragma once
// Turns a standing character towards a target, with a step of each foot or with an animation that turns about as far.

#include "animgraph/parameters/variant.h"
#include "animgraph/progress.h"
#include "animgraph/updatenode.h"
#include "modeldata/sequence.h"

struct FootAdjustmentInstanceData {
    FIELDS(FootAdjustmentInstanceData)
    FIELD(float, m_flStartHeadingWS) // headings are in the world
    FIELD(CAnimProgress, m_turn)
    FIELD(CAnimNetVar<float>, m_flDuration)
    FIELD(CAnimNetVar<float>, m_flTargetHeadingWS)
    FIELD(CAnimNetVar<int32_t>, m_nClipIndex, -1)
    FIELD(CAnimNetVar<bool>, m_bReverseOrder) // the last foot steps first
    FIELD(float, m_flTrackingEndCycle)        // until then, the target may still change
    END_FIELDS
};

class CFootAdjustmentUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CFootAdjustmentUpdateNode)
    FIELD(CUtlVector<int32_t>, m_clips)        // animations that turn
    FIELD(CPoseHandle, m_hBasePoseCacheHandle) // that they are compared with, to be added to the child
    FIELD(CAnimParamHandle, m_facingTarget)    // degrees from where the character faces
    FIELD(float, m_flTurnTimeMin)              // seconds for a small turn,
    FIELD(float, m_flTurnTimeMax)              // and for half a turn
    FIELD(float, m_flStepHeightMax)
    FIELD(float, m_flStepHeightMaxAngle) // from here on, steps are that high
    FIELD(bool, m_bResetChild)
    FIELD(bool, m_bAnimationDriven)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float) const override; // always from now
    bool IsFinished(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;

private:
    void Start(CAnimUpdateContext& context) const;
    void ChooseClip(CAnimUpdateContext& context, float turn) const;
    float GetTargetHeading(CAnimUpdateContext& context) const;
    float GetPreviousCycle(CAnimUpdateContext& context) const;
    float GetTurn(CAnimUpdateContext& context) const;            // of this update
    const ISequence* GetClip(CAnimUpdateContext& context) const; // null: none was chosen
    void MakeSteps(CAnimUpdateContext& context, CFootMotionArray& feet) const;

    CAnimInstanceRecord<FootAdjustmentInstanceData> m_data;
};
