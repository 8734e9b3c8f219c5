/*
 * Blends, averages, extends and masks rotations. All but the masking rests on one approximate
 * slerp: the Euler version converts to quaternions and back around it, the mean folds its list
 * through it, and the extrapolation uses it for the part of a step. Nothing is kept between calls,
 * and an empty list, a zero step or a zero rotation to start from is answered before anything is
 * divided.
 */
#include "curvelog/rotations.h"

#include "mathlib/transform.h"

#include <cmath>

static float Dot(const Quaternion& p, const Quaternion& q) { return p.x * q.x + p.y * q.y + p.z * q.z + p.w * q.w; }

Quaternion QuaternionFastSlerp(const Quaternion& p, const Quaternion& q, float t) {
    CTransform blend;
    CTransformSlerpApprox(blend, {{}, 1, p}, {{}, 1, q}, t);
    return blend.orientation;
}

QAngle QAngleFastSlerp(const QAngle& a, const QAngle& b, float t) {
    return QuaternionAngles(QuaternionFastSlerp(AngleQuaternion(a), AngleQuaternion(b), t));
}

Quaternion QuaternionAverage(std::span<const Quaternion> rotations) {
    if (rotations.empty()) return g_SimdQuaternionIdentity;
    Quaternion mean = rotations[0];
    // The weights 1/2, 1/3, 1/4 and so on make a running mean, in which each rotation counts about
    // the same.
    for (size_t i = 1; i < rotations.size(); ++i) mean = QuaternionFastSlerp(mean, rotations[i], 1.0f / float(i + 1));
    return mean;
}

Quaternion ExtrapolateQuaternion(const Quaternion& base, const Quaternion& from, const Quaternion& to, DmeTime_t step,
                                 DmeTime_t time) {
    if (step.m_nTicks == 0 || time.m_nTicks == 0) return base;
    const float squaredLength = Dot(from, from);
    if (squaredLength == 0) return base;
    // The inverse is the conjugate over the squared length, so `from` needn't have length 1.
    const float inverse = 1 / squaredLength;
    const Quaternion turn =
        QuaternionMultiply(to, {-from.x * inverse, -from.y * inverse, -from.z * inverse, from.w * inverse});
    // Whole steps until the time has passed, then the way back to it. They are combined two by two, however many.
    const double steps = std::abs(double(time.m_nTicks) / step.m_nTicks);
    const double whole = std::max(std::ceil(steps), 1.0);
    Quaternion passed = base, power = turn;
    for (auto left = int64_t(whole); left > 0; left /= 2) {
        if (left % 2) passed = QuaternionMultiply(power, passed);
        power = QuaternionMultiply(power, power);
        // Without this, an error in the length would be squared with every round.
        QuaternionNormalize(power);
    }
    // A time of 25 over a step of 10 is 2.5 steps: three whole turns, then 2.5 / 3 of the way from
    // the base to there.
    return QuaternionFastSlerp(base, passed, float(steps / whole));
}

Quaternion MaskQuaternionAxes(const Quaternion& base, const Quaternion& target, int axisMask) {
    QAngle angles = QuaternionAngles(base);
    const QAngle targetAngles = QuaternionAngles(target);
    for (int axis = 0; axis < 3; ++axis)
        if (axisMask >> axis & 1) angles[axis] = targetAngles[axis];
    return AngleQuaternion(angles);
}
