#pragma once
// What bone setups do with poses. Both poses are of the same model; the level of detail is that of the one that
// changes.

#include "animgraph/bonesetup/bonesetuppose.h"

namespace PoseOperations {

using WeightList = CModelAnimationData::WeightList_t;

// Towards the other pose; what the pose doesn't have yet is copied.
void Slerp(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other, float weight);
void Add(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other, float weight);
void Subtract(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other);
// Towards the other pose, only in what both have.
void Blend(CBoneSetupPose& pose, const CBoneSetupPose& other, float weight);
void Copy(CBoneSetupPose& pose, const CBoneSetupPose& other);
void Scale(CBoneSetupPose& pose, float weight);

// The other pose, with the whole skeleton moved.
void Transform(CBoneSetupPose& pose, const CBoneSetupPose& other, const Vector& position, const Quaternion& rotation);
// Turns bones towards how they are turned in the model in the other pose. They stay where they are on their parents.
void Worldspace(CBoneSetupPose& pose, const WeightList* weights, const CBoneSetupPose& other, float weight);

// Remembers where a bone is, such as a foot, and brings all such bones back by bending their limbs.
void IKLockInPlace(CBoneSetupPose& pose, int bone, float weight, float rotationWeight, bool positiveAxis);
void IKRestoreAll(CBoneSetupPose& pose);

// Frames that don't exist are the first or the last one.
void FetchFrame(CBoneSetupPose& pose, int clip, int frame, float fraction);
void FetchCycle(CBoneSetupPose& pose, int clip, float cycle);

} // namespace PoseOperations
