#pragma once
// What a child's animation does with the feet of the model, for nodes that place or watch them.

#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "modeldata/model.h"

// All feet of the model, as they are after this update. Without a child they are invalid.
inline CFootMotionArray PredictFeet(CAnimUpdateContext& context, const CAnimUpdateNodeRef& child) {
    const int count = context.GetModel() ? context.GetModel()->GetFootCount() : 0;
    return GetFeetOf(child, context, GetRootAfterMovement(context, child.Get()), count);
}
