/*
 * Solves a limb of two segments in model space: the middle joint bends until the end is as far
 * from the fixed joint as the target is, then the whole limb swings about the fixed joint to point
 * there. Execute takes a writable pose from the context, lets GetTarget bring the target into
 * model space, draws the limb if asked to, and hands both to SolveTwoBoneIK, which changes the
 * pose in place. The end bone's orientation and the twist come last, as they build on the
 * transforms that bend and swing have set.
 */
#include "animgraph/poses/twoboneik.h"

#include "animgraph/convars.h"
#include "animgraph/debug/debugrenderer.h"
#include "animgraph/poses/rotations.h"
#include "animgraph/updatecontext.h"

ENUM_ROWS(IkEndEffectorType, IK_END_EFFECTOR_TYPES)
ENUM_ROWS(IkTargetType, IK_TARGET_TYPES)
CLASS(TwoBoneIKSettings_t, void)
CLASS(CTwoBoneIKPoseOperation, CPoseOperation)

// How far the second direction is turned from the first; both have length 1.
static float AngleBetween(const Vector& a, const Vector& b) {
    // Rounding can push the product of two unit vectors slightly past 1, where acos would give
    // NaN.
    return std::acos(std::clamp(DotProduct(a, b), -1.0f, 1.0f)) * kRadiansToDegrees;
}

void SolveTwoBoneIK(CAnimPose& pose, const TwoBoneIKSettings_t& settings, const CTransform& target) {
    const int fixedBone = settings.m_nFixedBoneIndex, middleBone = settings.m_nMiddleBoneIndex,
              endBone = settings.m_nEndBoneIndex;
    // An index of -1, which is the default, or one past the pose's bones leaves the pose
    // untouched, so this has to come before the first read.
    for (int bone : {fixedBone, middleBone, endBone})
        if (bone < 0 || bone >= pose.GetBoneCount()) return;
    const CTransform fixed = pose.GetModelSpaceTransform(fixedBone), middle = pose.GetModelSpaceTransform(middleBone);
    // With an attachment, the lower segment runs to that point instead of the end bone, and its
    // length is measured accordingly.
    const Vector end = settings.m_endEffectorType == IkEndEffectorType::IkEndEffector_Attachment
                           ? settings.m_endEffectorAttachment.GetModelSpaceTransform(pose).position
                           : pose.GetModelSpaceTransform(endBone).position;

    const Vector upper = middle.position - fixed.position, lower = end - middle.position;
    const Vector wanted = target.position - fixed.position;
    const float upperLength = upper.Length(), lowerLength = lower.Length();
    // Both lengths are divisors below. Written this way round, the test also turns away NaN.
    if (!(upperLength > 0.001f && lowerLength > 0.001f)) return;

    // What the limb bends about. A straight one doesn't tell, nor does one that is folded onto itself.
    const Vector upperDirection = upper / upperLength, lowerDirection = lower / lowerLength;
    Vector hinge = VectorNormalized(CrossProduct(lower, upper)), localHinge = settings.m_vLsFallbackHingeAxis;
    // A product within 0.005 of 1 means a bend of less than about 5.7 degrees, where the cross
    // product is too short to give a steady axis.
    const bool isStraight = std::abs(DotProduct(upperDirection, lowerDirection) - 1) <= 0.005f;
    // Either way, hinge ends up in model space and localHinge in the space of the middle bone,
    // which the twist step needs.
    if (isStraight || settings.m_bAlwaysUseFallbackHinge || hinge == Vector())
        hinge = VectorNormalized(QuaternionRotate(middle.orientation, localHinge));
    else
        localHinge = QuaternionRotate(InverseRotation(middle.orientation), hinge);

    // Bend until the end is as far away as the target, then swing it there.
    const float cosine = (wanted.LengthSqr() - upper.LengthSqr() - lower.LengthSqr()) / (2 * upperLength * lowerLength);
    // By the law of cosines, with 0 degrees for a straight limb: segments of 1 and 1 and a target
    // at distance 1 give (1 - 1 - 1) / 2 = -0.5, a bend of 120 degrees. At distance 3 the 3.5 is
    // clamped to 1, so the limb stretches out straight and falls short.
    const float wantedBend = std::acos(std::clamp(cosine, -1.0f, 1.0f)) * kRadiansToDegrees;
    // The hinge is lower x upper, so a positive angle turns the lower segment towards the upper
    // one's direction and straightens the limb: from a bend of 90 to a wanted 60 it turns by 30.
    const Quaternion bend = AxisAngleQuaternion(AngleBetween(upperDirection, lowerDirection) - wantedBend, hinge);
    const Vector bent = upper + QuaternionRotate(bend, lower);
    Quaternion swing;
    Vector swingAxis = CrossProduct(bent, wanted);
    // Without a length there is no axis to swing about: the limb is already in line with the
    // target, or the target lies on the fixed joint. The swing then keeps its default value.
    if (VectorNormalize(swingAxis) > 0)
        swing = AxisAngleQuaternion(AngleBetween(VectorNormalized(bent), VectorNormalized(wanted)), swingAxis);

    // The middle first: it then follows the fixed bone.
    const Quaternion bentMiddle = QuaternionMultiply(bend, middle.orientation);
    const Quaternion swungFixed = QuaternionMultiply(swing, fixed.orientation);
    pose.SetModelSpaceTransform(middleBone, {middle.position, middle.scale, bentMiddle});
    pose.SetModelSpaceTransform(fixedBone, {fixed.position, fixed.scale, swungFixed});
    if (!settings.m_bMatchTargetOrientation) return;
    // Read again because the end bone has moved along with the two others; only its orientation is
    // replaced, not the position it has reached.
    CTransform reached = pose.GetModelSpaceTransform(endBone);
    reached.orientation = target.orientation;
    pose.SetModelSpaceTransform(endBone, reached);
    // The twist is measured against the bind pose, which only a skeleton can give.
    if (!settings.m_bConstrainTwist || !pose.GetSkeleton()) return;

    // The limb may be twisted only so far from where the hinge would be if it followed the end bone.
    const auto& bindPose = pose.GetSkeleton()->m_modelSpaceTransforms;
    // Takes the hinge from the middle bone's space through the bind pose into the end bone's, so
    // that the target's orientation can be applied to it below.
    const Vector restingHinge = QuaternionRotate(InverseRotation(bindPose[endBone].orientation),
                                                 QuaternionRotate(bindPose[middleBone].orientation, localHinge));
    const Vector now = VectorNormalized(QuaternionRotate(bentMiddle, localHinge));
    const Vector following = VectorNormalized(QuaternionRotate(target.orientation, restingHinge));
    const Vector axis = VectorNormalized(fixed.position - reached.position);
    const float twist = SignedAngleAroundAxis(following, now, axis) * kRadiansToDegrees;
    if (std::abs(twist) <= settings.m_flMaxTwist) return;
    // Keeps the sign: with a limit of 15, a twist of 40 gives 25 and one of -40 gives -25.
    const float excess = twist - std::copysign(settings.m_flMaxTwist, twist);
    // The axis runs through both the fixed joint and the end, so this turn moves the middle joint
    // around that line and leaves the end where it is.
    pose.SetModelSpaceTransform(
        fixedBone, {fixed.position, fixed.scale, QuaternionMultiply(AxisAngleQuaternion(-excess, axis), swungFixed)});
    // The turn above took the end bone's orientation along, so the matched one is set once more.
    pose.SetModelSpaceTransform(endBone, reached);
}

// --- In poses -------------------------------------------------------------------------------------------

CTwoBoneIKPoseOperation::CTwoBoneIKPoseOperation(CPoseRecipe& recipe, CPoseHandle input,
                                                 const TwoBoneIKSettings_t& settings, const Vector& position,
                                                 const Quaternion& rotation)
    : m_hInput(input), m_Settings(settings), m_vPosition(position), m_qRotation(rotation) {
    recipe.Use(input);
}

// Yields the target in model space, whatever space the settings name it in.
CTransform CTwoBoneIKPoseOperation::GetTarget(const CPoseEvaluationContext& context, const CAnimPose& pose) const {
    const int bone = m_Settings.m_targetBoneIndex;
    switch (m_Settings.m_targetType) {
    case IkTargetType::IkTarget_Attachment: return m_Settings.m_targetAttachment.GetModelSpaceTransform(pose);
    case IkTargetType::IkTarget_Bone:
        return bone >= 0 && bone < pose.GetBoneCount() ? pose.GetModelSpaceTransform(bone) : CTransform();
    case IkTargetType::IkTarget_Parameter_ModelSpace: return {m_vPosition, 1, m_qRotation};
    case IkTargetType::IkTarget_Parameter_WorldSpace: {
        // For an unrotated character at (100, 0, 0), a parameter of (110, 0, 0) becomes (10, 0,
        // 0).
        const CTransform toModel = InvertCTransform(context.GetWorldTransform());
        return {toModel.TransformPoint(m_vPosition), 1, QuaternionMultiply(toModel.orientation, m_qRotation)};
    }
    }
    return {};
}

static void DrawLimb(IAnimationDebugRenderer& renderer, const CTransform& world, const CAnimPose& pose,
                     const TwoBoneIKSettings_t& settings, const CTransform& target) {
    // This runs ahead of the solver's own check of the bones, so it needs one too; the end bone
    // isn't drawn.
    for (int bone : {settings.m_nFixedBoneIndex, settings.m_nMiddleBoneIndex})
        if (bone < 0 || bone >= pose.GetBoneCount()) return;
    const Vector fixed = world.TransformPoint(pose.GetModelSpaceTransform(settings.m_nFixedBoneIndex).position);
    const CTransform middle = ConcatCTransforms(world, pose.GetModelSpaceTransform(settings.m_nMiddleBoneIndex));
    const Color white(255, 255, 255, 255), cyan(0, 255, 255, 255);
    renderer.DrawLine(fixed, middle.position, white, "");
    renderer.DrawLine(middle.position, world.TransformPoint(target.position), white, "");
    renderer.DrawLine(
        middle.position, middle.TransformPoint(settings.m_vLsFallbackHingeAxis * 10.0f), cyan, "Hinge Axis");
}

// The settings are held by reference and must outlive the operation.
CSmartPtr<CAnimPose> CTwoBoneIKPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
    // Found before the solver moves anything, so a target bone that belongs to the limb itself
    // counts where the input pose had it.
    const CTransform target = GetTarget(context, *pose);
    const CAnimUpdateContext* graph = context.GetUpdateContext();
    // Drawn before solving: the lines show the incoming limb, with the second one going to the
    // target and not to the present end.
    if (graph && animgraph_ik_debug.GetOrDefault())
        DrawLimb(*graph->m_pVisualization, context.GetWorldTransform(), *pose, m_Settings, target);
    SolveTwoBoneIK(*pose, m_Settings, target);
    return pose;
}
