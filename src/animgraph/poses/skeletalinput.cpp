#include "animgraph/poses/skeletalinput.h"

#include "animgraph/graph.h"
#include "animgraph/ik/iksolvers.h"
#include "animgraph/poses/rotations.h"
#include "animgraph/updatecontext.h"
#include "animgraph/vrinput.h"
#include "modeldata/handskeleton.h"
#include "modeldata/model.h"

CLASS(CSkeletalInputPoseOperation, CPoseOperation)

// --- The tracked hand -----------------------------------------------------------------------------------

namespace {

constexpr int kWrist = 1, kIndexKnuckle = 7, kPinkyKnuckle = 22, kBonesBeforeTip = 3;

int GetFingerBase(AnimVRFinger_t finger) {
    constexpr int bases[] = {2, 6, 11, 16, 21};
    return bases[std::clamp(int(finger), 0, 4)];
}
int GetFingerKnuckle(AnimVRFinger_t finger) {
    return GetFingerBase(finger) + (finger == AnimVRFinger_t::AnimVrFinger_Thumb ? 0 : 1);
}
int GetFingerTip(AnimVRFinger_t finger) { return GetFingerKnuckle(finger) + kBonesBeforeTip; }

using Hand = std::span<const CTransform>;

// That share of the way from the knuckle to the tip.
Vector GetPointAlongFinger(Hand hand, AnimVRFinger_t finger, float share) {
    const int knuckle = GetFingerKnuckle(finger);
    float length = 0;
    for (int bone = knuckle; bone < GetFingerTip(finger); ++bone)
        length += (hand[bone + 1].position - hand[bone].position).Length();
    float left = length * share;
    for (int bone = knuckle; bone < GetFingerTip(finger); ++bone) {
        const Vector way = hand[bone + 1].position - hand[bone].position;
        const float step = way.Length();
        if (left <= step) return hand[bone].position + (step > 0 ? way * (left / step) : Vector());
        left -= step;
    }
    return hand[GetFingerTip(finger)].position;
}

// A finger of the model follows one or more of the hand's.
template <class GetPoint> Vector Mix(const FingerChain_t& finger, GetPoint getPoint) {
    Vector sum;
    for (const FingerSource_t& source : finger.m_targets)
        sum += getPoint(source.m_nFingerIndex) * source.m_flFingerWeight;
    return sum;
}

} // namespace

// --- Settings -------------------------------------------------------------------------------------------

static WristBone_t ResolveWristBone(const CModel& model, const CWristBone& wrist, AnimVRHand_t handSide) {
    const Hand hand = GetHandReferencePose(int(handSide));
    const Vector place = hand[kWrist].position;
    const Vector toIndex = hand[kIndexKnuckle].position - place, toPinky = hand[kPinkyKnuckle].position - place;
    const Vector forward = VectorNormalized((toIndex + toPinky) * 0.5f), up = CrossProduct(toIndex, toPinky);

    // As it is bound, but turned so that it points as the reference hand does.
    WristBone_t result;
    result.m_boneIndex = model.FindBoneIndex(wrist.m_name);
    const CAnimSkeleton skeleton(model);
    const CTransform bound = skeleton.m_modelSpaceTransforms.IsValidIndex(result.m_boneIndex)
                                 ? skeleton.m_modelSpaceTransforms[result.m_boneIndex]
                                 : CTransform();
    const Quaternion pointed = QuaternionMultiply(
        RotationBetweenVectors(QuaternionRotate(bound.orientation, wrist.m_vForwardLS), forward), bound.orientation);
    const float roll = SignedAngleAroundAxis(QuaternionRotate(pointed, wrist.m_vUpLS), up, forward);
    const Quaternion turned = QuaternionMultiply(AxisAngleQuaternion(roll * kRadiansToDegrees, forward), pointed);
    // The offset leads from the bone to the middle of all wrist bones, in the bind pose.
    const Vector toMiddle =
        QuaternionRotate(QuaternionMultiply(turned, InverseRotation(bound.orientation)), wrist.m_vOffset);
    const CTransform resting{place - toMiddle, bound.scale, turned};
    result.m_xOffsetTransformMS = ConcatCTransforms(InvertCTransform(hand[kWrist]), resting);
    return result;
}

static FingerChain_t ResolveFinger(const CModel& model, const CFingerChain& finger) {
    FingerChain_t result;
    for (const CFingerSource& source : finger.m_targets)
        result.m_targets.push_back({source.m_nFingerIndex, source.m_flFingerWeight});
    for (const CFingerBone& bone : finger.m_bones)
        result.m_bones.push_back({model.FindBoneIndex(bone.m_boneName),
                                  bone.m_hingeAxis,
                                  bone.m_vCapsulePos1,
                                  bone.m_vCapsulePos2,
                                  bone.m_flMinAngle,
                                  bone.m_flMaxAngle,
                                  bone.m_flRadius});
    result.m_vTipOffset = finger.m_vTipOffset;
    result.m_vSplayHingeAxis = finger.m_vSplayHingeAxis;
    result.m_tipParentBoneIndex = model.FindBoneIndex(finger.m_tipParentBoneName);
    result.m_metacarpalBoneIndex = model.FindBoneIndex(finger.m_metacarpalBoneName);
    result.m_flSplayMinAngle = finger.m_flSplayMinAngle;
    result.m_flSplayMaxAngle = finger.m_flSplayMaxAngle;
    result.m_flFingerScaleRatio = finger.m_flFingerScaleRatio;
    return result;
}

SkeletalInputOpFixedSettings_t ResolveHandSettings(const CModel& model, const CVrSkeletalInputSettings& settings) {
    SkeletalInputOpFixedSettings_t result;
    for (const CWristBone& wrist : settings.m_wristBones)
        result.m_wristBones.push_back(ResolveWristBone(model, wrist, settings.m_eHand));
    for (const CFingerChain& finger : settings.m_fingers) result.m_fingers.push_back(ResolveFinger(model, finger));
    result.m_outerKnuckle1 = model.FindBoneIndex(settings.m_outerKnuckle1);
    result.m_outerKnuckle2 = model.FindBoneIndex(settings.m_outerKnuckle2);
    result.m_eHand = settings.m_eHand;
    return result;
}

// --- Fingers --------------------------------------------------------------------------------------------

namespace {

bool HasBone(const CAnimPose& pose, int bone) { return bone >= 0 && bone < pose.GetBoneCount(); }
bool HasAllBones(const CAnimPose& pose, const FingerChain_t& finger) {
    return !finger.m_bones.IsEmpty() && std::ranges::all_of(finger.m_bones, [&](const FingerBone_t& bone) {
        return HasBone(pose, bone.m_boneIndex);
    });
}

// Bends one finger of the model as the hand's are. Its bones are listed from the tip on.
struct FingerPoser {
    const CPoseEvaluationContext& context;
    const SkeletalInputOpFixedSettings_t& settings;
    const FingerChain_t& finger;
    Hand hand;
    CSmartPtr<CAnimPose> pose;

    int Root() const { return finger.m_bones.back().m_boneIndex; }
    Vector At(int bone) const { return pose->GetModelSpaceTransform(bone).position; }
    Vector Tip() const {
        return pose->GetModelSpaceTransform(finger.m_tipParentBoneIndex).TransformPoint(finger.m_vTipOffset);
    }
    void Turn(int bone, const Quaternion& turn) const {
        CTransform transform = pose->GetModelSpaceTransform(bone);
        transform.orientation = QuaternionMultiply(turn, transform.orientation);
        pose->SetModelSpaceTransform(bone, transform);
    }

    void PlaceMetacarpal() const;
    void Align() const;
    void Twist(const Vector& target, const Vector& knuckle) const;
    void ReachFor(const Vector& target) const;
};

void FingerPoser::PlaceMetacarpal() const {
    const int bone = finger.m_metacarpalBoneIndex;
    if (!HasBone(*pose, bone)) return;
    const auto local = [&](int handBone) { return GetHandBoneLocalTransform(int(settings.m_eHand), handBone); };
    const float length = Mix(finger, [&](AnimVRFinger_t source) {
                             return Vector(local(GetFingerBase(source)).position.Length() +
                                               local(GetFingerKnuckle(source)).position.Length(),
                                           0,
                                           0);
                         }).x;
    const Vector moved = Mix(finger, [&](AnimVRFinger_t source) { // from where it is in a relaxed hand
        const int base = GetFingerBase(source);
        return hand[base].position - ConcatCTransforms(hand[GetHandBoneParent(base)], local(base)).position;
    });
    const auto& bound = pose->GetSkeleton()->m_localSpaceTransforms;
    const float scale = length > 0 ? (bound[bone].position.Length() + bound[Root()].position.Length()) / length : 0;
    CTransform transform = pose->GetModelSpaceTransform(bone);
    transform.position += moved * scale;
    pose->SetModelSpaceTransform(bone, transform);
    if (bone == Root()) return;
    const Vector wanted = Mix(finger, [&](AnimVRFinger_t source) {
        return hand[GetFingerKnuckle(source)].position - hand[GetFingerBase(source)].position;
    });
    Turn(bone, RotationBetweenVectors(VectorNormalized(At(Root()) - transform.position), VectorNormalized(wanted)));
}

// Each bone points as the hand's fingers do over the same part of their length.
void FingerPoser::Align() const {
    const int count = finger.m_bones.Count();
    const auto endOf = [&](int i) { return i > 0 ? At(finger.m_bones[i - 1].m_boneIndex) : Tip(); };
    float length = 0;
    for (int i = 0; i < count; ++i) length += (endOf(i) - At(finger.m_bones[i].m_boneIndex)).Length();
    if (!(length > 0)) return;
    float start = 0;
    for (int i = count - 1; i >= 0; --i) {
        const FingerBone_t& bone = finger.m_bones[i];
        const CTransform transform = pose->GetModelSpaceTransform(bone.m_boneIndex);
        const Vector way = endOf(i) - transform.position, now = VectorNormalized(way);
        const float end = start + way.Length() / length;
        const Vector wanted = VectorNormalized(Mix(finger, [&](AnimVRFinger_t source) {
            return GetPointAlongFinger(hand, source, end) - GetPointAlongFinger(hand, source, start);
        }));
        if (i == count - 1) {
            Turn(bone.m_boneIndex, RotationBetweenVectors(now, wanted));
        } else { // the others only bend
            const Vector axis = QuaternionRotate(transform.orientation, bone.m_hingeAxis);
            const float angle = SignedAngleAroundAxis(now, wanted, axis);
            Turn(bone.m_boneIndex, AxisAngleQuaternion(angle * kRadiansToDegrees, axis));
        }
        start = end;
    }
}

// Turns the bent finger about its first bone until the tip is on the side where the hand has it.
void FingerPoser::Twist(const Vector& target, const Vector& knuckle) const {
    const Vector root = At(Root());
    const Vector axis = VectorNormalized(At(pose->GetSkeleton()->m_children[Root()][0]) - root);
    const Vector now = VectorNormalized(Tip() - root), wanted = VectorNormalized(target - knuckle);
    const float angle = SignedAngleAroundAxis(now, wanted, axis);
    const float weight = 1 - std::abs(DotProduct(now, axis)); // a straight finger has no side
    Turn(Root(), BlendRotations({}, AxisAngleQuaternion(angle * kRadiansToDegrees, axis), weight));
}

void FingerPoser::ReachFor(const Vector& target) const {
    if (!context.GetModel()) return;
    IKChainData chain;
    chain.m_EndEffectorFixedOffsetAttachment.m_Attachment =
        CAnimAttachment(finger.m_tipParentBoneIndex, finger.m_vTipOffset);
    for (int i = finger.m_bones.Count() - 1; i >= 0; --i) {
        const FingerBone_t& bone = finger.m_bones[i];
        CSmartPtr<CIKJointConstraintData_Hinge> hinge(new CIKJointConstraintData_Hinge);
        hinge->SetHingeAxisFromVector(bone.m_hingeAxis);
        hinge->m_flMinRadians = bone.m_flMinAngle * kDegreesToRadians;
        hinge->m_flMaxRadians = bone.m_flMaxAngle * kDegreesToRadians;
        IKChainJointData& joint = chain.m_Joints.emplace_back();
        joint.m_Bone.m_nIndex = bone.m_boneIndex;
        joint.m_JointConstraintData.push_back(hinge);
    }
    chain.m_ParentJoint.m_Bone.m_nIndex = pose->GetSkeleton()->m_parents[Root()];
    IK::CAnimPoseWrapper accessor(*context.GetModel(), pose, context.GetWorldTransform());
    IK::SolveCCD(chain, target, accessor, {.iterations = 5});
}

} // namespace

CSmartPtr<CAnimPose> CSkeletalInputPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.AllocateBindPose();
    CAnimUpdateContext* graph = context.GetUpdateContext();
    const auto* input = graph ? graph->GetGraph().FindComponentOfClass<CVRInputComponentUpdater>() : nullptr;
    IVRInputSource* source = input ? input->GetSource(*graph) : nullptr;
    if (!source || !pose->GetSkeleton() || pose->GetBoneCount() == 0) return pose;
    std::optional<AnimVRHandMotionRange_t> range;
    if (m_Settings.m_eTransformSource == AnimVrBoneTransformSource_t::AnimVrBoneTransformSource_MotionRange)
        range = m_Settings.m_eMotionRange;
    CTransform hand[kHandBones];
    if (!source->GetHandPose(range, hand)) return pose;

    pose->SetModelSpaceTransform(0, {});
    for (const WristBone_t& wrist : m_Settings.m_wristBones)
        if (HasBone(*pose, wrist.m_boneIndex))
            pose->SetModelSpaceTransform(wrist.m_boneIndex,
                                         ConcatCTransforms(hand[kWrist], wrist.m_xOffsetTransformMS));
    for (const FingerChain_t& finger : m_Settings.m_fingers)
        if (HasAllBones(*pose, finger)) FingerPoser{context, m_Settings, finger, hand, pose}.PlaceMetacarpal();
    for (const FingerChain_t& finger : m_Settings.m_fingers) {
        if (!HasAllBones(*pose, finger) || !HasBone(*pose, finger.m_tipParentBoneIndex)) continue;
        const FingerPoser poser{context, m_Settings, finger, hand, pose};
        const Vector tip = Mix(finger, [&](AnimVRFinger_t f) { return hand[GetFingerTip(f)].position; });
        const Vector knuckle = Mix(finger, [&](AnimVRFinger_t f) { return hand[GetFingerKnuckle(f)].position; });
        if (!pose->GetSkeleton()->m_children[poser.Root()].IsEmpty()) poser.Align();
        const Vector target = (tip - knuckle) * finger.m_flFingerScaleRatio + poser.At(poser.Root());
        if (!pose->GetSkeleton()->m_children[poser.Root()].IsEmpty()) poser.Twist(target, knuckle);
        if (m_Settings.m_bEnableIK) poser.ReachFor(target);
    }
    if (m_Settings.m_bEnableCollision) SeparateFingers(m_Settings, *pose);
    return pose;
}
