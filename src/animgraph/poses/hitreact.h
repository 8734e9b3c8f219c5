#pragma once
// Lets a character flinch where it was hit: the bones above bend away and swing back, and what hangs on them whips.
//
// Nothing is simulated: the pose depends only on the hits and the time since.

#include "animgraph/poserecipe.h"
#include "animgraph/savedgames/instancedata.h"

struct HitReactFixedSettings_t {
    FIELDS(HitReactFixedSettings_t)
    FIELD(int32_t, m_nWeightListIndex, -1) // how much each bone reacts; all fully without one
    FIELD(int32_t, m_nEffectedBoneCount)   // from the hit bone up
    FIELD(float, m_flMaxImpactForce)       // at strength 1,
    FIELD(float, m_flMinImpactForce)       // and at 0
    FIELD(float, m_flWhipImpactScale)
    FIELD(float, m_flCounterRotationScale) // carried only
    FIELD(float, m_flDistanceFadeScale)
    FIELD(float, m_flPropagationScale) // from each bone to the one above
    FIELD(float, m_flWhipDelay)        // seconds
    FIELD(float, m_flSpringStrength)
    FIELD(float, m_flWhipSpringStrength)
    FIELD(float, m_flMaxAngleRadians) // carried only
    FIELD(int32_t, m_nHipBoneIndex, -1)
    FIELD(float, m_flHipBoneTranslationScale)
    FIELD(float, m_flHipDipSpringStrength)
    FIELD(float, m_flHipDipImpactScale)
    FIELD(float, m_flHipDipDelay)
    END_FIELDS
};

struct HitReactHit_t {
    FIELDS(HitReactHit_t)
    FIELD(Vector, m_vOffset)                     // seen from the bone
    FIELD(Vector, m_vDirection, Vector(1, 0, 0)) // in the world
    FIELD(int32_t, m_nHitBoneIndex, -1)          // -1: there was no hit
    FIELD(float, m_flStrength)                   // from 0 to 1
    FIELD(AnimMoment_t, m_flHitTime, -1)
    END_FIELDS
};

class CHitReactPoseOperation final : public CPoseOperation {
public:
    FIELDS(CHitReactPoseOperation)
    END_FIELDS
    CHitReactPoseOperation(CPoseRecipe& recipe, CPoseHandle input, const HitReactFixedSettings_t& settings,
                           CAnimInstanceArray<HitReactHit_t> hits);
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override;

private:
    float GetBoneWeight(const CPoseEvaluationContext& context, int bone) const;
    void ApplyHit(const CPoseEvaluationContext& context, CAnimPose& pose, const HitReactHit_t& hit) const;

    CPoseHandle m_hInput;
    const HitReactFixedSettings_t& m_Settings;
    CAnimInstanceArray<HitReactHit_t> m_Hits;
};
