#pragma once
// What the solvers of bone chains and the foot operations share. All of it works in the world.

#include "animgraph/debug/debugrenderer.h"
#include "animgraph/ik/ikchain.h"

namespace IK {

// Where the joint's constraints let it be. `write` puts the joint there and turns its parent towards it; the first
// joint is only written when the joint above the chain may be turned. Who keeps to the hinges himself leaves them out.
CTransform ApplyJointConstraints(const IKChainData& chain, int joint, const CTransform& proposed, IPoseAccessor& pose,
                                 bool write, IAnimationDebugRenderer* renderer, bool withHinges = true);

// Turns the first joint so that the last one is in the direction of the target.
void AimChainRootAtTarget(const IKChainData& chain, IPoseAccessor& pose, const CTransform& target,
                          IAnimationDebugRenderer* renderer);

// Turns the bone about its parent from standing on level ground to standing on a surface. Returns that turn; for a bone
// that doesn't exist, the identity.
Quaternion ComputePlaneTilt(IPoseAccessor& pose, const Vector& surfaceNormal, int bone,
                            IAnimationDebugRenderer* renderer);

// Turn the bone so that its X axis, or the opposite one, has that direction. Nothing happens for shorter ones than
// 0.001.
void AimBoneAlongDirection(CTransform& bone, const Vector& direction, bool positiveX);
inline void AimBoneAtPoint(CTransform& bone, const Vector& target, bool positiveX) {
    AimBoneAlongDirection(bone, target - bone.position, positiveX);
}

void DrawChainDebug(IAnimationDebugRenderer* renderer, const IKChainData& chain, const IPoseAccessor& pose,
                    Color color);

} // namespace IK
