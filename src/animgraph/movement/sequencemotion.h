#pragma once
// How an animation moves a character and its feet from one update to the next.
//
// `root` is where the character is, `duration` that of the animation in seconds.

#include "animgraph/cycles.h"
#include "animgraph/movement/footmotion.h"
#include "modeldata/sequence.h"

class CAnimUpdateContext;
class CAnimUpdateNodeBase;

// `speed` is that at which the animation plays; below 0 it does so backwards.
CRootMotion GetSequenceRootMotion(const ISequence& sequence, const CycleStep& step, float speed = 1);

// From now until the foot that makes these strides stands again.
PositionAndYaw_t GetRootMotionToNextStride(const ISequence& sequence, std::span<const CFootStride> strides,
                                           const CycleStep& step, bool looping);
// Invalid for a foot that the animation doesn't have.
CFootMotionState SampleFootMotion(const ISequence& sequence, int foot, const PositionAndYaw_t& root,
                                  const CycleStep& step, float duration, bool looping);
// All feet, unless the animation has another number of them. Those that it only adds to are invalid.
void SampleFeet(const ISequence& sequence, CFootMotionArray& feet, const PositionAndYaw_t& root, const CycleStep& step,
                float duration, bool looping);

// Where a foot is on its way from one stance to the next. Its offset counts along the way, or along the facing of a
// character that goes nowhere.
PositionAndYaw_t GetPointOfStride(const PositionAndYaw_t& facing, const CFootTrajectory& trajectory,
                                  const PositionAndYaw_t& start, const PositionAndYaw_t& end);
// The offset of a foot that is at that point.
Vector GetOffsetFromStride(const PositionAndYaw_t& facing, float progress, const Vector& start, const Vector& end,
                           const Vector& point);

// Where the character will be after this update, as far as this machine knows. Zero without a node.
PositionAndYaw_t GetRootAfterMovement(CAnimUpdateContext& context, const CAnimUpdateNodeBase* node);
