#pragma once
// Keeps the feet of a walking character on the ground where they step, while the child's animation moves the body.
//
// Each foot is on its way from one lock, a place on the ground, to the next, and stands there until the animation lifts
// it. When a lock has to change under the foot, what is seen of that fades in. The node finds the places after each
// update (footstep.h); its pose operation then bends the legs (poses/footlock.h).

#include "animgraph/footlock/footstep.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/poses/footlock.h"

struct TraceSettings_t {
    FIELDS(TraceSettings_t)
    FIELD(float, m_flTraceHeight, 40) // above and below the foot
    FIELD(float, m_flTraceRadius, 4)
    END_FIELDS
};

struct FootFixedSettings {
    FIELDS(FootFixedSettings)
    FIELD(TraceSettings_t, m_traceSettings)
    FIELD(Vector, m_vFootBaseBindPosePositionMS)
    FIELD(float, m_flFootBaseLength) // from heel to toe
    FIELD(float, m_flMaxRotationLeft, 90)
    FIELD(float, m_flMaxRotationRight, 90)
    FIELD(int32_t, m_footstepLandedTagIndex, -1) // active while the foot is on the ground
    FIELD(bool, m_bEnableTracing, true)
    FIELD(float, m_flTraceAngleBlend)      // 0 looks for the ground straight below, 1 along its normal
    FIELD(int32_t, m_nDisableTagIndex, -1) // releases the foot while it is active
    FIELD(int32_t, m_nFootIndex, -1)       // in the model
    END_FIELDS

    bool FindsGround(const CAnimUpdateContext& context) const { return context.m_pTraceQuery && m_bEnableTracing; }
};

// What the node's view for tools can show.
#define FOOT_LOCK_SUB_VISUALIZATIONS(ROW)                                                                              \
    ROW(FOOTLOCKSUBVISUALIZATION_ReachabilityAnalysis, 0, "Reachability Analysis")                                     \
    ROW(FOOTLOCKSUBVISUALIZATION_IKSolve, 1, "IK Solve")
ENUM(FootLockSubVisualization, int32_t, FOOT_LOCK_SUB_VISUALIZATIONS)

struct FootLockInstanceData {
    FIELDS(FootLockInstanceData)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    FIELD(bool, m_bResetPending, true) // all feet stand where the animation has them in the next update
    FIELD(DampedValue, m_tiltPitch)    // degrees
    FIELD(DampedValue, m_tiltRoll)
    FIELD(Vector, m_vHipShift)
    FIELD(float, m_flRootHeight) // damped
    END_FIELDS
};

class CFootLockUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CFootLockUpdateNode)
    FIELD(FootLockPoseOpFixedSettings, m_opFixedSettings)
    FIELD(CUtlVector<FootFixedSettings>, m_footSettings) // as many as there
    FIELD(CAnimInputDamping, m_hipShiftDamping)
    FIELD(CAnimInputDamping, m_rootHeightDamping)
    FIELD(float, m_flStrideCurveScale)      // how far feet swing out to the side
    FIELD(float, m_flStrideCurveLimitScale) // but not farther than that share of the step
    FIELD(float, m_flStepHeightIncreaseScale)
    FIELD(float, m_flStepHeightDecreaseScale)
    FIELD(float, m_flHipShiftScale)
    FIELD(float, m_flBlendTime) // of a change of place, in seconds
    FIELD(float, m_flMaxRootHeightOffset)
    FIELD(float, m_flMinRootHeightOffset)
    FIELD(float, m_flTiltPlanePitchSpringStrength)
    FIELD(float, m_flTiltPlaneRollSpringStrength)
    FIELD(bool, m_bApplyFootRotationLimits)
    FIELD(bool, m_bApplyHipShift) // towards the feet
    FIELD(bool, m_bModulateStepHeight)
    FIELD(bool, m_bResetChild)
    FIELD(bool, m_bEnableVerticalCurvedPaths) // over the edge between two slopes
    FIELD(bool, m_bEnableRootHeightDamping)
    END_FIELDS

    void PostUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    int GetFootCount() const { return m_footSettings.Count(); }
    FootLockInstanceData& GetData(CAnimUpdateContext& context) const { return context.Get(m_data); }
    FootLockPoseData_t& GetPoseData(CAnimUpdateContext& context) const { return context.Get(m_poseData); }
    FootStep_t& GetStep(CAnimUpdateContext& context, int foot) const { return context.Get(m_steps)[foot]; }
    FootLockFootState_t& GetShownFoot(CAnimUpdateContext& context, int foot) const { return context.Get(m_feet)[foot]; }
    Vector GetTiltUpDirection(CAnimUpdateContext& context) const; // in the world

private:
    void RequestReset(CAnimUpdateContext& context) const;
    bool IsLeftAbove(CAnimUpdateContext& context, int foot, float rootHeight) const;
    void UpdateTiltPlane(CAnimUpdateContext& context, const PositionAndYaw_t& root) const;
    void UpdateHipShift(CAnimUpdateContext& context, const PositionAndYaw_t& root, const CFootMotionArray& feet) const;
    void UpdateRootHeight(CAnimUpdateContext& context, float height) const;

    CAnimInstanceRecord<FootLockInstanceData> m_data;
    CAnimInstanceArray<FootStep_t> m_steps;
    CAnimInstanceRecord<FootLockPoseData_t> m_poseData;
    CAnimInstanceArray<FootLockFootState_t> m_feet;
};

// Feet count as in the node's settings.
class CFootLockAnimNodeInstance final : public CAnimNodeInstanceBase, public IFootLockAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CFootLockAnimNodeInstance)
    END_FIELDS

    int GetFootCount() const override { return Node().GetFootCount(); }
    Vector GetFootBaseToePosition(int foot) const override { return Base(foot).m_vToePosition; }
    Vector GetFootBaseHeelToToe(int foot) const override { return Base(foot).m_vHeelToToe; }
    Vector GetFootBaseGroundNormal(int foot) const override { return Base(foot).m_vGroundNormal; }
    Vector GetNextStepToePosition(int foot) const override { return Step(foot).m_lock.position; }
    Vector GetNextStepHeelToToe(int foot) const override { return GetHeelToToe(Step(foot).m_lock, foot); }
    Vector GetNextStepGroundNormal(int foot) const override { return Step(foot).m_lock.normal; }
    Vector GetPreviousStepToePosition(int foot) const override { return Step(foot).m_previous.position; }
    Vector GetPreviousStepHeelToToe(int foot) const override { return GetHeelToToe(Step(foot).m_previous, foot); }
    Vector GetPreviousStepGroundNormal(int foot) const override { return Step(foot).m_previous.normal; }
    Vector GetFootWorldPosition(int foot) const override;
    float GetFootCycle(int foot) const override { return Step(foot).m_step.m_flProgression; }
    FootPhase GetFootStepState(int foot) const override { return Step(foot).m_nPhase; }
    int GetFootLockStatus(int foot) const override { return Step(foot).m_bHold ? 2 : Step(foot).m_bPlanted; }
    Vector GetTiltUpDirection() const override { return Node().GetTiltUpDirection(*m_pContext); }

private:
    const CFootLockUpdateNode& Node() const { return static_cast<const CFootLockUpdateNode&>(m_Node); }
    const FootStep_t& Step(int foot) const { return Node().GetStep(*m_pContext, foot); }
    const FootBase_t& Base(int foot) const { return Node().GetShownFoot(*m_pContext, foot).m_footBase; }
    Vector GetHeelToToe(const FootPlacement& step, int foot) const {
        return step.GetHeelToToe(Node().m_footSettings[foot].m_flFootBaseLength * m_pContext->GetScale());
    }
};
