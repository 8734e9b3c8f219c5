#include "animgraph/movement/carriedway.h"

#include "animgraph/updatecontext.h"
#include "mathlib/angles.h"

Vector CarriedWay_t::CarryDirection(const Vector& direction) const { return VectorYawRotate(direction, turn); }

// Where the character is without its own movement in this update.
static PositionAndYaw_t GetRootBeforeMovement(CAnimUpdateContext& context, const CAnimUpdateNodeBase* node) {
    const PerTickSettings_t& settings = context.GetSettings();
    const PositionAndYaw_t root = TransformToPositionYaw(settings.m_startingLocalToWorld);
    if (!node || !settings.m_bIsClient || settings.m_bIsPredicted) return root;
    const PositionAndYaw_t movement = node->GetCachedMovementInfo(context).m_deltaTransform; // the server was first
    return ConcatPositionYaw(root, PositionAndYaw_t(movement.Position() * context.GetScale(), movement.yaw).Inverse());
}

CarriedWay_t GetCarriedWay(CAnimUpdateContext& context, const CAnimUpdateNodeBase* node, const PositionAndYaw_t& root) {
    const PositionAndYaw_t now = GetRootBeforeMovement(context, node);
    const Vector from = root.Position(), to = now.Position();
    // Who turns on the spot turns over his feet, also when he is pushed a little meanwhile.
    constexpr float kOnSpot = 0.5f; // units a second
    const bool isOnSpot = (to - from).Length() <= kOnSpot * context.GetDeltaTime();
    return {from, to, isOnSpot ? 0 : WrapYaw(now.yaw - root.yaw)};
}
