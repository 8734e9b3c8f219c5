#pragma once
// Bends the legs of a pose so that the feet stand where the foot lock node wants them, and moves the hips to match.

#include "animgraph/ik/iksettings.h"
#include "animgraph/movement/damping.h"
#include "animgraph/poses/footplacement.h"
#include "animgraph/savedgames/instancedata.h"

struct FootLockPoseOpFixedSettings {
    FIELDS(FootLockPoseOpFixedSettings)
    FIELD(CUtlVector<FootFixedData_t>, m_footInfo)
    FIELD(CAnimInputDamping, m_hipDampingSettings) // of the hips' height
    FIELD(int32_t, m_nHipBoneIndex, -1)
    FIELD(IKSolverType, m_ikSolverType, IKSolverType::IKSOLVER_TwoBone)
    FIELD(bool, m_bApplyTilt)    // with the ground
    FIELD(bool, m_bApplyHipDrop) // until all feet reach the ground
    FIELD(bool, m_bAlwaysUseFallbackHinge)
    FIELD(bool, m_bApplyFootRotationLimits)
    FIELD(bool, m_bApplyLegTwistLimits)
    FIELD(float, m_flMaxFootHeight, -12)   // seen from the hips
    FIELD(float, m_flExtensionScale, 0.7f) // how far a leg is stretched out before the hips go down
    FIELD(float, m_flMaxLegTwist, 180)
    FIELD(bool, m_bEnableLockBreaking)
    FIELD(float, m_flLockBreakTolerance, 0.2f) // beyond the leg's reach
    FIELD(float, m_flLockBlendTime, 0.2f)
    FIELD(bool, m_bEnableStretching) // legs may come off the hips a little
    FIELD(float, m_flMaxStretchAmount, 2)
    FIELD(float, m_flStretchExtensionScale, 0.998f)
    END_FIELDS
};

// What the node says, except for what is marked as the pose operation's.
struct FootLockPoseData_t {
    FIELDS(FootLockPoseData_t)
    FIELD(Vector, m_vHipShift) // in the world
    FIELD(Vector, m_vTiltPlaneNormal, Vector(0, 0, 1))
    FIELD(float, m_flTiltPlaneDistance)
    FIELD(float, m_flRootHeightOffset) // there, too
    FIELD(bool, m_bFirstUpdate, true)  // both
    FIELD(float, m_flHipOffset)        // the operation's
    END_FIELDS
};
struct FootLockFootState_t {
    FIELDS(FootLockFootState_t)
    FIELD(FootBase_t, m_footBase)
    FIELD(float, m_flLockWeight)
    FIELD(bool, m_bCanLock)              // again, when the lock is broken; until a pose has seen it
    FIELD(float, m_flLockBreakWeight, 1) // these two are the operation's
    FIELD(bool, m_bLocked, true)
    END_FIELDS
};

class CFootLockPoseOperation final : public CPoseOperation {
public:
    FIELDS(CFootLockPoseOperation)
    END_FIELDS
    static constexpr int kMaxFeet = 10;

    CFootLockPoseOperation(CPoseRecipe& recipe, CPoseHandle input, const FootLockPoseOpFixedSettings& settings,
                           CAnimInstanceRecord<FootLockPoseData_t> data, CAnimInstanceArray<FootLockFootState_t> feet,
                           float timeScale);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    struct Work;

    CPoseHandle m_hInput;
    const FootLockPoseOpFixedSettings& m_Settings;
    CAnimInstanceRecord<FootLockPoseData_t> m_Data;
    CAnimInstanceArray<FootLockFootState_t> m_Feet;
    float m_flTimeScale;
};
