#pragma once
// Bend a chain of bones until its end reaches a target.

#include "animgraph/ik/ikhelpers.h"

namespace IK {

// By the solver that the settings name. The target is in the world. False, and the pose stays, when that solver can't
// do it: the chain has too few joints, or the console variable ik_enable is off.
bool SolveChain(const IKChainData& chain, const IKSolverSettings_t& settings, const CTransform& target,
                IPoseAccessor& pose, IAnimationDebugRenderer* renderer);

// Bends a limb of three joints in the world, or all in the model, so that the end reaches the target. It is never
// stretched or folded completely. The second form bends it the way it is bent now. False, and the joints stay, when
// there is no such way: the limb is straight, or has a bone without length.
bool BendLimb(CTransform& root, CTransform& middle, CTransform& end, const Vector& target, const Vector& bendTowards,
              bool positiveX);
bool BendLimb(CTransform& root, CTransform& middle, CTransform& end, const Vector& target, bool positiveX);

// The solvers that need no search, for the last joints of a chain: three, or four of a leg that stands on its toes. The
// end gets the target's orientation. False, and the pose stays, when there is no solution.
bool SolvePerlin(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose);
bool SolveTwoBone(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose,
                  IAnimationDebugRenderer* renderer);
bool SolveDogLeg(const IKChainData& chain, const CTransform& target, IPoseAccessor& pose,
                 IAnimationDebugRenderer* renderer);

// Turns one joint after the other, from the end on. Target and tolerance are in the space of the model.
struct CCDOptions {
    int iterations = 6;
    float tolerance = 0.01f;
};
void SolveCCD(const IKChainData& chain, const Vector& target, IPoseAccessor& pose, const CCDOptions& options = {});
// What reaches for the target then.
Vector GetChainEnd(const IKChainData& chain, const IPoseAccessor& pose);

} // namespace IK
