/*
 * Bends a limb of three joints towards a target in a single step, by the law of cosines. The
 * second BendLimb reads which way the limb is bent now and passes that to the first, which does
 * the solving and the drawing. The transforms must share one space and are changed in place, with
 * the lengths of both bones kept; when the result is false they are untouched.
 */
#include "animgraph/convars.h"
#include "animgraph/debug/labelleddebughelper.h"
#include "animgraph/ik/iksolvers.h"

#include <algorithm>

namespace IK {

constexpr float kLongestReach = 0.9998f; // of the limb's length: a straight one couldn't tell how it was bent

static void DrawLimb(IAnimationDebugRenderer* renderer, const char* state, const Vector& root, const Vector& middle,
                     const Vector& end, int brightness) {
    const uint8_t full = uint8_t(brightness);
    const auto label = [state](const char* joint) { return CUtlString::CreateFormatted("%s %s", state, joint); };
    renderer->DrawSphere(root, 1, {0, full, 0, 255}, label("Thigh"));
    renderer->DrawSphere(middle, 1, {full, full, 0, 255}, label("Knee"));
    renderer->DrawSphere(end, 1, {0, 0, full, 255}, label("Foot "));
    renderer->DrawLine(root, middle, {full, full, full, 255}, "");
    renderer->DrawLine(middle, end, {full, full, full, 255}, "");
}

static void DrawPole(IAnimationDebugRenderer* renderer, const Vector& root, const Vector& middle,
                     const Vector& direction, float distance) {
    const Vector pole = root + VectorNormalized(direction) * distance;
    const auto label =
        CUtlString::CreateFormatted("Pole vector (raw dir: {%.2f, %.2f, %.2f})", direction.x, direction.y, direction.z);
    renderer->DrawSphere(pole, 1, {127, 0, 0, 255}, label);
    for (const Vector& joint : {root, middle}) renderer->DrawLine(joint, pole, {127, 127, 127, 255}, "");
}

bool BendLimb(CTransform& root, CTransform& middle, CTransform& end, const Vector& target, const Vector& bendTowards,
              bool positiveX) {
    IAnimationDebugRenderer* const renderer =
        ik_debug_perlin_solver.GetOrDefault() ? GetSharedDebugRenderer() : nullptr;
    const Vector start = root.position;
    const float upper = (middle.position - start).Length(), lower = (end.position - middle.position).Length();
    const float farthest = (upper + lower) * kLongestReach;
    // For bones of 10 and 8 the reach is kept between 2.3 and 17.9964. The second term is for
    // bones of about equal length, where the first goes to zero: 10 and 10 give 1.5.
    const float nearest = std::max(1.15f * std::abs(upper - lower), 0.15f * std::min(upper, lower));

    Vector direction = target - start;
    float reach = VectorNormalize(direction);
    if (reach > farthest) reach = farthest;
    // A NaN reach lands here too. The limb then keeps its present direction and folds to
    // `nearest`.
    if (!(reach >= nearest)) { // too near to tell a direction
        direction = VectorNormalized(end.position - start);
        reach = nearest;
    }
    if (renderer) {
        DrawLimb(renderer, "Original", start, middle.position, end.position, 127);
        DrawPole(renderer, start, middle.position, bendTowards, std::max(upper, lower));
    }
    const Vector side = VectorNormalized(bendTowards - direction * DotProduct(bendTowards, direction));
    // How far along the way to the target the middle joint is. Bones of 5 and 5 with a reach of 8
    // give 4, and the joint stands sqrt(25 - 16) = 3 to the side.
    const float along = (reach * reach + upper * upper - lower * lower) / (2 * reach);
    // Within these bounds the three lengths make a triangle, and the square root below is of a
    // positive number. The test has to come before the first change to the transforms.
    if (direction == Vector() || side == Vector() || !(along > reach - lower && along < upper)) return false;

    const Vector knee = direction * along + side * std::sqrt(upper * upper - along * along);
    AimBoneAlongDirection(root, knee, positiveX);
    AimBoneAlongDirection(middle, direction * reach - knee, positiveX);
    middle.position = start + knee;
    end.position = start + direction * reach;
    if (renderer) DrawLimb(renderer, "Solved", start, middle.position, end.position, 255);
    return true;
}

bool BendLimb(CTransform& root, CTransform& middle, CTransform& end, const Vector& target, bool positiveX) {
    const Vector upper = middle.position - root.position;
    const float upperLength = upper.Length(), lowerLength = (end.position - middle.position).Length();
    Vector direction = end.position - root.position;
    const float length = VectorNormalize(direction);
    if (!(upperLength > 0 && lowerLength > 0 && length > 0) || length > (upperLength + lowerLength) * kLongestReach)
        return false;
    // This direction isn't square to the limb's, but the other BendLimb takes out the part along
    // its own. Seen from the root, a middle at (4, 3) and an end at (8, 0) give (-1, 3), which
    // points to the side of the bend.
    return BendLimb(root, middle, end, target, VectorNormalized(upper - direction * upperLength), positiveX);
}

} // namespace IK
