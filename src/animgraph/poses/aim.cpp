/*
 * Aims a character by blending four neighbours out of nine poses, three pitches by three yaws.
 * Execute fetches a pose to measure from, UpdateAngles finds how far its attachment has to turn
 * and damps that, and FindNeighbours makes a pair of poses and a share of each angle. The blend
 * then replaces the input, is added to it or is applied through a bone mask. The aim is remembered
 * in the instance data of the graph, so without an update context the pose comes back before any
 * aiming.
 */
#include "animgraph/poses/aim.h"

#include "animgraph/poses/additive.h"
#include "animgraph/poses/blend.h"
#include "animgraph/poses/bonemask.h"

ENUM_ROWS(AimMatrixBlendMode, AIM_MATRIX_BLEND_MODES)
CLASS(AimAngles, void)
CLASS(AimState_t, void)
CLASS(AimMatrixOpFixedSettings_t, void)
CLASS(CAimMatrixPoseOperation, CPoseOperation)

AimAngles GetAimAngles(const Vector& direction) {
    if (direction == Vector()) return {};
    const QAngle angles = VectorAngles(direction);
    // The pitch of a QAngle counts downwards, hence the sign: a direction 45 degrees up has a
    // wrapped x of -45 and gets pitch 45.
    return {-WrapYaw(angles.x), WrapYaw(angles.y)};
}

Vector GetAimDirection(const AimAngles& angles) {
    return QuaternionForward(AngleQuaternion({-angles.pitch, angles.yaw, 0}));
}

CAimMatrixPoseOperation::CAimMatrixPoseOperation(CPoseRecipe& recipe, CPoseHandle input,
                                                 CAnimInstanceRecord<AimState_t> state,
                                                 const AimMatrixOpFixedSettings_t& settings, float timeScale)
    : m_hInput(input), m_State(state), m_Settings(settings), m_flTimeScale(timeScale) {
    recipe.Use(input);
}

// Where the attachment aims now. Only the pose that is shown moves it on.
AimAngles CAimMatrixPoseOperation::UpdateAngles(CPoseEvaluationContext& context, const CAnimPose& pose) const {
    // A copy, which only goes back at the end, so a read-only run can work on it freely.
    AimState_t state = context.GetUpdateContext()->Get(m_State);
    // The poses reach one increment to each side, so with 45 a target at 120 degrees counts as 45.
    // The absolute value keeps the lower limit of the clamp below the upper one.
    const auto limited = [limit = std::abs(m_Settings.m_fAngleIncrement)](AimAngles angles) {
        return AimAngles{std::clamp(angles.pitch, -limit, limit), std::clamp(angles.yaw, -limit, limit)};
    };
    const CTransform attachment = m_Settings.m_attachment.GetModelSpaceTransform(pose);
    const CTransform inverse = InvertCTransform(attachment);
    const Quaternion world = ConcatCTransforms(context.GetWorldTransform(), attachment).orientation;
    // Angles are relative to where the attachment points in this pose. A position needs the whole
    // inverse transform, a direction only its rotation.
    const AimAngles target =
        limited(GetAimAngles(m_Settings.m_bTargetIsPosition ? inverse.TransformPoint(state.m_vTarget)
                                                            : QuaternionRotate(inverse.orientation, state.m_vTarget)));
    if (state.m_bReset) {
        state.m_angles = target;
        state.m_bReset = false;
    } else { // from where it aimed before the character turned
        // The last aim is kept as a direction in the world and is seen here from the attachment as
        // it is now. If the character has turned 30 degrees left since aiming straight ahead,
        // damping starts at yaw -30, so the aim doesn't swing along with the body.
        const Quaternion toAttachment = InvertCTransform({{}, 1, world}).orientation;
        const AimAngles before = limited(GetAimAngles(QuaternionRotate(toAttachment, state.m_vWorldDirection)));
        const auto damp = [&](float from, float to) {
            return m_Settings.m_damping.GetDampedValue(from, to, context.GetTimeSincePose(), m_flTimeScale);
        };
        state.m_angles = {damp(before.pitch, target.pitch), damp(before.yaw, target.yaw)};
    }
    state.m_vWorldDirection = QuaternionRotate(world, GetAimDirection(state.m_angles));
    if (!context.IsReadOnly()) context.GetUpdateContext()->Get(m_State) = state;
    return state.m_angles;
}

namespace {

// The two of three neighbouring poses that an angle lies between, and the share of the second.
struct Neighbours {
    int first;
    float share;
};
Neighbours FindNeighbours(float angle, float increment) {
    const float steps = increment != 0 ? angle / increment : 0;
    // The middle pose is at 1. A NaN would pass through the clamp, and converting it to int is
    // undefined, so it counts as the middle too.
    const float place = std::isnan(steps) ? 1 : std::clamp(1 + steps, 0.0f, 2.0f);
    // At most 1, so that a second pose follows: 45 degrees with an increment of 45 gives place 2,
    // thus first 1 and share 1. At -15 degrees the place is 0.67, thus first 0 and share 0.67.
    const int first = std::min(int(place), 1);
    return {first, place - float(first)};
}

} // namespace

CSmartPtr<CAnimPose> CAimMatrixPoseOperation::Execute(CPoseEvaluationContext& context) const {
    using enum AimMatrixBlendMode;
    const auto staticPose = [&](int pitch, int yaw) { // both from 0 to 2
        // Yaw grows to the left, but each row of handles begins with the left pose, so the column
        // is reversed: pitch 2 and yaw 0, up and right, is handle 8.
        const CPoseHandle pose = m_Settings.m_poseCacheHandles[3 * pitch + 2 - yaw];
        return CPoseHandle{pose.m_nIndex, pose.IsValid() ? PoseType_t::POSETYPE_STATIC : PoseType_t::POSETYPE_INVALID};
    };
    const bool replacesInput = m_Settings.m_eBlendMode == AimMatrixBlendMode_None;
    // When the blend replaces the input, the angles are measured from the middle pose, level and
    // ahead.
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(replacesInput ? staticPose(1, 1) : m_hInput);
    if (!context.GetUpdateContext()) return pose;

    const AimAngles angles = UpdateAngles(context, *pose);
    const Neighbours pitch = FindNeighbours(angles.pitch, m_Settings.m_fAngleIncrement);
    const Neighbours yaw = FindNeighbours(angles.yaw, m_Settings.m_fAngleIncrement);
    CPoseHandle poses[4];
    float weights[4];
    for (int i = 0; i < 4; ++i) {
        const int up = i / 2, left = i % 2;
        poses[i] = staticPose(pitch.first + up, yaw.first + left);
        // The four weights add up to 1: shares of 0.25 for pitch and 0.5 for yaw give 0.375,
        // 0.375, 0.125 and 0.125.
        weights[i] = (up ? pitch.share : 1 - pitch.share) * (left ? yaw.share : 1 - yaw.share);
        // A missing pose ends the aiming even if its weight is 0. The angles have moved on by
        // then.
        if (!poses[i].IsValid() || !context.GetCachedPose(poses[i])) return pose;
    }
    CSmartPtr<CAnimPose> aim = BlendPoses(context, poses, weights);
    switch (m_Settings.m_eBlendMode) {
    case AimMatrixBlendMode_None: break;
    case AimMatrixBlendMode_Additive:
        AddPose(*pose, *aim, AdditiveMode::SeparateChannels, context.AreMorphsWanted());
        return pose;
    case AimMatrixBlendMode_ModelSpaceAdditive:
        AddPose(*pose, *aim, AdditiveMode::ModelSpace, context.AreMorphsWanted());
        return pose;
    case AimMatrixBlendMode_BoneMask:
        ApplyBoneMask(context, *pose, *aim, {.mask = m_Settings.m_nBoneMaskIndex});
        return pose;
    }
    // Only the mode that replaces the input gets here; the pose fetched above served just to
    // measure the angles.
    return aim;
}
