/*
 * Bends three joints so that the end reaches a target, or a point within the limb's range, with
 * one BendLimb taking the side to bend to from its caller and the other finding it in the present
 * bend before it calls the first.
 */
#include "animgraph/iksolvers.h"

#include <algorithm>

namespace IK {

constexpr float kLongestReach = 0.9998f; // of the limb's length: a straight one couldn't tell how it was bent

bool BendLimb(CTransform& root, CTransform& middle, CTransform& end, const Vector& target, const Vector& bendTowards,
              bool positiveX) {
    const Vector start = root.position;
    const float upper = (middle.position - start).Length(), lower = (end.position - middle.position).Length();
    const float farthest = (upper + lower) * kLongestReach;
    // Bones of 20 and 18 give max(2.3, 2.7) = 2.7, so a limb of nearly equal bones stays a little
    // open too.
    const float nearest = std::max(1.15f * std::abs(upper - lower), 0.15f * std::min(upper, lower));

    Vector direction = target - start;
    float reach = VectorNormalize(direction);
    if (reach > farthest) reach = farthest;
    if (!(reach >= nearest)) { // too near to tell a direction
        direction = VectorNormalized(end.position - start);
        reach = nearest;
    }
    const Vector side = VectorNormalized(bendTowards - direction * DotProduct(bendTowards, direction));
    // How far along the line the knee lies: bones of 5 and a reach of 8 give 4, and the square
    // root below then gives 3 to the side.
    const float along = (reach * reach + upper * upper - lower * lower) / (2 * reach);
    // Written so that a NaN fails as well, and tested before any joint is changed.
    if (direction == Vector() || side == Vector() || !(along > reach - lower && along < upper)) return false;

    const Vector knee = direction * along + side * std::sqrt(upper * upper - along * along);
    AimBoneAlongDirection(root, knee, positiveX);
    AimBoneAlongDirection(middle, direction * reach - knee, positiveX);
    middle.position = start + knee;
    end.position = start + direction * reach;
    return true;
}

bool BendLimb(CTransform& root, CTransform& middle, CTransform& end, const Vector& target, bool positiveX) {
    const Vector upper = middle.position - root.position;
    const float upperLength = upper.Length(), lowerLength = (end.position - middle.position).Length();
    Vector direction = end.position - root.position;
    const float length = VectorNormalize(direction);
    if (!(upperLength > 0 && lowerLength > 0 && length > 0) || length > (upperLength + lowerLength) * kLongestReach)
        return false;
    return BendLimb(root, middle, end, target, VectorNormalized(upper - direction * upperLength), positiveX);
}

} // namespace IK
