#pragma once
// Bend a chain of bones until its end reaches a target.

#include "animgraph/ikhelpers.h"

namespace IK {

// By the solver that the settings name. The target is in the world. False, and the pose stays, when that solver can't
// do it: the chain has too few joints, or the console variable ik_enable is off.
bool SolveChain(const IKChainData& chain, const IKSolverSettings_t& settings, const CTransform& target,
                IPoseAccessor& pose, IAnimationDebugRenderer* renderer);

// Turns one joint after the other, from the end on. Target and tolerance are in the space of the model.
struct CCDOptions {
    int iterations = 6;
    float tolerance = 0.01f;
};
void SolveCCD(const IKChainData& chain, const Vector& target, IPoseAccessor& pose, const CCDOptions& options = {});

} // namespace IK
