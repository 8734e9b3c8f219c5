#pragma once
// Puts the feet of a pose where they shall stand.

#include "animgraph/poserecipe.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

// A foot of the character, and the leg that it is on. -1 stands for no bone, chain or tag; angles are degrees.
struct FootFixedData_t {
    FIELDS(FootFixedData_t)
    FIELD(Vector, m_vToeOffset) // of the points that the foot stands on, as the ankle sees them
    FIELD(Vector, m_vHeelOffset)
    FIELD(int32_t, m_nTargetBoneIndex, -1)
    FIELD(int32_t, m_nAnkleBoneIndex, -1)
    FIELD(int32_t, m_nIKAnchorBoneIndex, -1) // at the top of the leg
    FIELD(int32_t, m_ikChainIndex, -1)
    FIELD(float, m_flMaxIKLength, -1) // how far the ankle gets from there
    FIELD(int32_t, m_nFootIndex, -1)  // in the model
    FIELD(int32_t, m_nTagIndex, -1)
    FIELD(float, m_flMaxRotationLeft, 90)
    FIELD(float, m_flMaxRotationRight, 90)
    END_FIELDS
};

// Where a foot stands in the world.
struct FootBase_t {
    FIELDS(FootBase_t)
    FIELD(Vector, m_vToePosition)
    FIELD(Vector, m_vHeelToToe, Vector(1, 0, 0))
    FIELD(Vector, m_vGroundNormal, Vector(0, 0, 1))
    FIELD(float, m_flPhase) // of the step, from 0 to 1: the foot moves freely in the middle
    END_FIELDS
};

// The transforms of ankles are in the model. `world` is where the model is.

CTransform GetAnkleOnFootBase(const CPoseEvaluationContext& context, const CAnimPose& pose, const FootFixedData_t& foot,
                              const FootBase_t& base, const CTransform& world);
CTransform LimitAnkleToReach(const CAnimPose& pose, const FootFixedData_t& foot, CTransform ankle);
// Not farther from where it rests than its settings allow.
FootBase_t LimitFootRotation(const CPoseEvaluationContext& context, const CAnimPose& pose, const FootFixedData_t& foot,
                             FootBase_t base, int hipBone);
float GetRestingYaw(const CModel* model, int foot); // from where the character faces; 0 for a foot that it doesn't have

struct LegIKOptions {
    bool useFallbackHinge = false;
    bool limitTwist = false;
    float maxTwist = 15;
};
// Bends the leg with its three joints so that the ankle gets there.
void BendLeg(const CPoseEvaluationContext& context, CAnimPose& pose, const FootFixedData_t& foot,
             const CTransform& ankle, const LegIKOptions& options);

struct IKChainData;
const IKChainData* FindLegChain(const CPoseEvaluationContext& context, const FootFixedData_t& foot); // may be null

inline bool HasBone(const CAnimPose& pose, int bone) { return bone >= 0 && bone < pose.GetBoneCount(); }
