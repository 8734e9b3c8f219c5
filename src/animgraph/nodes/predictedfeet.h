#pragma once
// What a child's animation does with the feet of the model, for nodes that place or watch them.

#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "modeldata/model.h"

// All feet of the model, as they are in the world after this update. Without a child they are invalid.
inline CFootMotionArray PredictFeet(CAnimUpdateContext& context, const CAnimUpdateNodeRef& child) {
    const int count = context.GetModel() ? context.GetModel()->GetFootCount() : 0;
    const PositionAndYaw_t root = GetRootAfterMovement(context, child.Get());
    CFootMotionArray feet = GetFeetOf(child, context, root, count);
    if (const float scale = context.GetScale(); scale != 1)
        for (CFootMotionState& foot : feet.Feet()) foot = ResizeFootMotion(foot, scale, root.Position());
    return feet;
}
