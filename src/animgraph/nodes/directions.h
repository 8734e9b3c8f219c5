#pragma once
// Directions, velocities and places, between the world and the space of the character.

#include "animgraph/updatecontext.h"

inline Vector DirectionToWorld(const CAnimUpdateContext& context, const Vector& direction) {
    return QuaternionRotate(context.GetSettings().m_startingLocalToWorld.orientation, direction);
}
inline Vector DirectionToModel(const CAnimUpdateContext& context, const Vector& direction) {
    const Quaternion& world = context.GetSettings().m_startingLocalToWorld.orientation;
    Quaternion back(-world.x, -world.y, -world.z, world.w);
    QuaternionNormalize(back);
    return QuaternionRotate(back, direction);
}
// Where a place in the world is for the model, which may be smaller or larger than the character.
inline Vector PointToModel(const CAnimUpdateContext& context, const Vector& point) {
    return DirectionToModel(context, point - context.GetSettings().m_startingLocalToWorld.position) *
           context.GetInverseScale();
}

inline Vector HeadingToDirection(float heading) { return PositionAndYaw_t(0, 0, 0, heading).GetHeading(); }
