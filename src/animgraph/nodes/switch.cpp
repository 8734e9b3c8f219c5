/*
 * Forwards questions about time and motion to the child that GetCurrentChild names, which is asked
 * anew in each call. So the answers can jump from one child's to another's as soon as a derived
 * class changes its choice.
 */
#include "animgraph/nodes/switch.h"

float CSwitchUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    return child ? child->GetCycle(context) : 0;
}
float CSwitchUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    return child ? child->GetDuration(context) : 0;
}
PositionAndYaw_t CSwitchUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    return child ? child->GetFullCycleMotion(context) : PositionAndYaw_t();
}
PositionAndYaw_t CSwitchUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    return child ? child->GetMotionToCycleEnd(context, fromCycle) : PositionAndYaw_t();
}
bool CSwitchUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    // No child counts as not finished, which agrees with GetTimeRemaining: its FLT_MAX keeps a
    // test such as "at most 0.5 seconds left" from coming true.
    return child && child->IsFinished(context);
}
float CSwitchUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    return child ? child->GetTimeRemaining(context) : FLT_MAX;
}
