#pragma once
// Lets bones lag behind their animation and spring back: tails, pouches, antennas.

#include "animgraph/poserecipe.h"
#include "animgraph/savedgames/instancedata.h"

// What moves a bone: its own animation, that of the bones above it too, or also the way of the character.
#define JIGGLE_BONE_SIM_SPACES(ROW)                                                                                    \
    ROW(SimSpace_Local, 0, "Local Space") ROW(SimSpace_Model, 1, "Model Space") ROW(SimSpace_World, 2, "World Space")
ENUM(JiggleBoneSimSpace, int32_t, JIGGLE_BONE_SIM_SPACES)

struct JiggleBoneSettings_t {
    FIELDS(JiggleBoneSettings_t)
    FIELD(int32_t, m_nBoneIndex, -1)
    FIELD(float, m_flSpringStrength)
    FIELD(float, m_flMaxTimeStep) // seconds; 0 or less switches the bone off
    FIELD(float, m_flDamping)     // how much of the speed is lost in each step
    FIELD(Vector, m_vBoundsMaxLS) // how far from its animated place the bone gets
    FIELD(Vector, m_vBoundsMinLS)
    FIELD(JiggleBoneSimSpace, m_eSimSpace)
    END_FIELDS
};

struct JiggleBoneSettingsList_t {
    FIELDS(JiggleBoneSettingsList_t)
    FIELD(CUtlVector<JiggleBoneSettings_t>, m_boneSettings)
    END_FIELDS
};

struct JiggleBoneState_t { // in the bone's space
    FIELDS(JiggleBoneState_t)
    FIELD(Vector, m_vPosition)
    FIELD(Vector, m_vVelocity)
    FIELD(Vector, m_vPrevGoal) // these two of the animation, in the pose before
    FIELD(Vector, m_vPrevGoalVelocity)
    END_FIELDS
};

class CJiggleBonePoseOperation final : public CPoseOperation {
public:
    FIELDS(CJiggleBonePoseOperation)
    END_FIELDS
    // `reset`: the next pose has all bones at rest.
    CJiggleBonePoseOperation(CPoseRecipe& recipe, CPoseHandle input, const JiggleBoneSettingsList_t& settings,
                             CAnimInstanceArray<JiggleBoneState_t> bones, CAnimInstanceRecord<bool> reset);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    CPoseHandle m_hInput;
    const JiggleBoneSettingsList_t& m_Settings;
    CAnimInstanceArray<JiggleBoneState_t> m_Bones;
    CAnimInstanceRecord<bool> m_Reset;
};
