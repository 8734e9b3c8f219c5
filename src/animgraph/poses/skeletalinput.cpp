/*
 * Poses the hand of a model after the tracked hand of a VR player. ResolveHandSettings runs
 * beforehand: it turns bone names into indices and works out how each wrist bone sits relative to
 * the tracked wrist. Execute then fetches the hand's bones and works from the wrist outwards:
 * wrist bones, metacarpals, then each finger through a FingerPoser, which aligns it, twists it
 * and, with IK on, reaches for the fingertip. The order matters, as each step measures the pose
 * that the steps before it have left.
 */
#include "animgraph/poses/skeletalinput.h"

#include "animgraph/convars.h"
#include "animgraph/graph.h"
#include "animgraph/poses/rotations.h"
#include "animgraph/updatecontext.h"
#include "animgraph/vrinput.h"
#include "modeldata/handskeleton.h"
#include "modeldata/model.h"

CLASS(CSkeletalInputPoseOperation, CPoseOperation)

// --- The tracked hand -----------------------------------------------------------------------------------

namespace {

// These agree with the functions below: the index finger's knuckle is 6 + 1 and the pinky's 21 +
// 1.
constexpr int kWrist = 1, kIndexKnuckle = 7, kPinkyKnuckle = 22, kBonesBeforeTip = 3;

int GetFingerBase(AnimVRFinger_t finger) {
    constexpr int bases[] = {2, 6, 11, 16, 21};
    return bases[std::clamp(int(finger), 0, 4)];
}
// The thumb has no separate bone before its knuckle. So the thumb has base 2, knuckle 2 and tip 5,
// and the index finger base 6, knuckle 7 and tip 10.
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
    // With bones of 4, 3 and 2 and a share of 2/3, 6 is left to go: the first bone takes 4 of it,
    // and the point lies 2/3 along the second. If rounding leaves a bit over after the last bone,
    // the result is the tip itself.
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
    // The weights are used as they are, not normalised: two of 0.5 give the point midway, but two
    // of 1 would give twice that.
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
    // Forward lies in the plane of the two knuckle directions and up stands at right angles to it,
    // so a roll about forward can bring the wrist's up axis onto up without changing where it
    // points.
    const Vector forward = VectorNormalized((toIndex + toPinky) * 0.5f), up = CrossProduct(toIndex, toPinky);

    // As it is bound, but turned so that it points as the reference hand does.
    WristBone_t result;
    result.m_boneIndex = model.FindBoneIndex(wrist.m_name);
    const CAnimSkeleton skeleton(model);
    // A bone that the model doesn't have gets a default transform here; Execute skips it later by
    // its index.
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
    // Stored relative to the reference wrist. Execute puts the tracked wrist in front of it, so a
    // tracked hand in the reference pose gives back exactly the resting transform.
    result.m_xOffsetTransformMS = ConcatCTransforms(InvertCTransform(hand[kWrist]), resting);
    return result;
}

static FingerChain_t ResolveFinger(const CModel& model, const CFingerChain& finger) {
    FingerChain_t result;
    for (const CFingerSource& source : finger.m_targets)
        result.m_targets.push_back({source.m_nFingerIndex, source.m_flFingerWeight});
    // The order of the bones is kept, and FingerPoser depends on it: the tip's end comes first and
    // the knuckle last. Indices aren't checked here, but with HasBone before the pose is touched.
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
    // Only the fields set below come from the model and the node's settings. The others, such as
    // m_bEnableIK, m_bEnableCollision and m_eTransformSource, keep their defaults until the caller
    // sets them.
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
    // An empty list would pass all_of, but Root() takes the last bone, so it has to be turned down
    // here.
    return !finger.m_bones.IsEmpty() && std::ranges::all_of(finger.m_bones, [&](const FingerBone_t& bone) {
        return HasBone(pose, bone.m_boneIndex);
    });
}

// Whether the fingers can close about the hinges that the model names. Many artists leave those of new finger bones as
// they are, whatever axis the joints bend about: then no joint of the outer fingers has its hinge across the hand.
bool HasHinges(const SkeletalInputOpFixedSettings_t& settings, const CAnimPose& pose) {
    const int first = settings.m_outerKnuckle1, last = settings.m_outerKnuckle2;
    // Without both outer knuckles there is no line across the hand to compare with, so the model's
    // hinges are taken at their word.
    if (!HasBone(pose, first) || !HasBone(pose, last)) return true;
    const auto& bound = pose.GetSkeleton()->m_modelSpaceTransforms;
    const Vector across = VectorNormalized(bound[last].position - bound[first].position);
    const auto isAcross = [&](const FingerBone_t& bone) {
        const Vector hinge = QuaternionRotate(bound[bone.m_boneIndex].orientation, VectorNormalized(bone.m_hingeAxis));
        // Over 0.5 means less than 60 degrees from the line across the hand. The sign is dropped,
        // since a hinge may point to either side.
        return std::abs(DotProduct(hinge, across)) > 0.5f;
    };
    return std::ranges::any_of(settings.m_fingers, [&](const FingerChain_t& finger) {
        if (!HasAllBones(pose, finger)) return false;
        const int knuckle = finger.m_bones.back().m_boneIndex;
        // Only the fingers that start at an outer knuckle are asked, and one fitting joint among
        // them is enough for the whole hand.
        return (knuckle == first || knuckle == last) && std::ranges::any_of(finger.m_bones, isAcross);
    });
}

// Bends one finger of the model as the hand's are. Its bones are listed from the tip on.
struct FingerPoser {
    const SkeletalInputOpFixedSettings_t& settings;
    const FingerChain_t& finger;
    Hand hand;
    // Shared with Execute: the methods are const, yet they change this pose, and each of them
    // reads back what the last one did.
    CSmartPtr<CAnimPose> pose;
    bool hasHinges = true; // else the joints turn as the player's do, without limits

    int Root() const { return finger.m_bones.back().m_boneIndex; }
    Vector At(int bone) const { return pose->GetModelSpaceTransform(bone).position; }
    // No bone marks the end of the finger, so the tip is an offset in the space of its parent
    // bone. Execute checks that parent before it calls what needs the tip.
    Vector Tip() const {
        return pose->GetModelSpaceTransform(finger.m_tipParentBoneIndex).TransformPoint(finger.m_vTipOffset);
    }
    // Where the next bone begins, or the tip.
    Vector EndOf(int i) const { return i > 0 ? At(finger.m_bones[i - 1].m_boneIndex) : Tip(); }
    Vector GetHinge(int i) const {
        const FingerBone_t& bone = finger.m_bones[i];
        if (!hasHinges) { // the one about which it is bent
            // The knuckle has no bone before it in the list to form an angle with. It gets a zero
            // hinge, which Bend takes as nothing to do.
            if (i + 1 == finger.m_bones.Count()) return {};
            const Vector joint = At(bone.m_boneIndex);
            return VectorNormalized(CrossProduct(joint - At(finger.m_bones[i + 1].m_boneIndex), EndOf(i) - joint));
        }
        return QuaternionRotate(pose->GetModelSpaceTransform(bone.m_boneIndex).orientation,
                                VectorNormalized(bone.m_hingeAxis));
    }
    // The turn is in model space and about the bone's own origin, so its position stays. The
    // callers count on the bones below to come along, as they measure the tip again afterwards.
    void Turn(int bone, const Quaternion& turn) const {
        CTransform transform = pose->GetModelSpaceTransform(bone);
        transform.orientation = QuaternionMultiply(turn, transform.orientation);
        pose->SetModelSpaceTransform(bone, transform);
    }
    void Bend(int i, float radians) const {
        const Vector hinge = GetHinge(i);
        if (hinge == Vector()) return;
        Turn(finger.m_bones[i].m_boneIndex, AxisAngleQuaternion(radians * kRadiansToDegrees, hinge));
    }

    void PlaceMetacarpal() const;
    void Align() const;
    void Twist(const Vector& target) const;
    void ReachFor(const Vector& target) const;
    void BendTowards(int i, float distance) const;
    void KeepLimits(int i) const;
};

void FingerPoser::PlaceMetacarpal() const {
    const int bone = finger.m_metacarpalBoneIndex;
    if (!HasBone(*pose, bone)) return;
    const auto local = [&](int handBone) { return GetHandBoneLocalTransform(int(settings.m_eHand), handBone); };
    // The way from the wrist over the base to the knuckle, in the relaxed hand. Mix adds up
    // vectors, so the length travels in x. For the thumb the same bone counts twice, as it does in
    // the scale below when the metacarpal is also the root.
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
    // Fits the movement to the size of the model: if its bones measure 12 where the hand's measure
    // 8, a shift of 2 becomes one of 3. A hand without length gives 0, so the bone stays in place.
    const float scale = length > 0 ? (bound[bone].position.Length() + bound[Root()].position.Length()) / length : 0;
    CTransform transform = pose->GetModelSpaceTransform(bone);
    transform.position += moved * scale;
    pose->SetModelSpaceTransform(bone, transform);
    // A metacarpal that is itself the root has no knuckle beyond it to point at; its direction is
    // left to the later steps.
    if (bone == Root()) return;
    const Vector wanted = Mix(finger, [&](AnimVRFinger_t source) {
        return hand[GetFingerKnuckle(source)].position - hand[GetFingerBase(source)].position;
    });
    Turn(bone, RotationBetweenVectors(VectorNormalized(At(Root()) - transform.position), VectorNormalized(wanted)));
}

// Each bone points as the hand's fingers do over the same part of their length.
void FingerPoser::Align() const {
    const int count = finger.m_bones.Count();
    float length = 0;
    for (int i = 0; i < count; ++i) length += (EndOf(i) - At(finger.m_bones[i].m_boneIndex)).Length();
    if (!(length > 0)) return;
    float start = 0;
    // From the knuckle outwards, because turning a bone moves those after it. Bones of 4, 3 and 2
    // cover the parts 0 to 4/9, 4/9 to 7/9 and 7/9 to 1 of the hand's finger, however long that
    // is.
    for (int i = count - 1; i >= 0; --i) {
        const FingerBone_t& bone = finger.m_bones[i];
        const Vector way = EndOf(i) - At(bone.m_boneIndex), now = VectorNormalized(way);
        const float end = start + way.Length() / length;
        const Vector wanted = VectorNormalized(Mix(finger, [&](AnimVRFinger_t source) {
            return GetPointAlongFinger(hand, source, end) - GetPointAlongFinger(hand, source, start);
        }));
        if (i == count - 1 || !hasHinges) {
            Turn(bone.m_boneIndex, RotationBetweenVectors(now, wanted));
        } else { // the others only bend, by the part of the turn that is about their hinge
            Vector axis = CrossProduct(now, wanted);
            // Both directions have length 1, so the length of their cross product is the sine. The
            // angle then shrinks with the slant of the axis: 0.5 radians about an axis 60 degrees
            // off the hinge bend the joint by 0.25.
            const float sine = VectorNormalize(axis);
            Bend(i, std::atan2(sine, DotProduct(now, wanted)) * DotProduct(axis, GetHinge(i)));
        }
        start = end;
    }
}

// Turns the bent finger about its first bone until the tip is on the side of the target.
void FingerPoser::Twist(const Vector& target) const {
    const Vector root = At(Root());
    // The axis runs along the first bone, so the twist leaves that bone's direction alone and only
    // swings the ones after it around it.
    const Vector axis = VectorNormalized(EndOf(finger.m_bones.Count() - 1) - root);
    const Vector now = VectorNormalized(Tip() - root), wanted = VectorNormalized(target - root);
    const float angle = SignedAngleAroundAxis(now, wanted, axis);
    // Fades the twist out as the finger straightens: 1 with the tip at right angles to the first
    // bone, 0.5 at 60 degrees, 0 in line with it. Otherwise a nearly straight finger would spin on
    // tiny changes of the target.
    const float weight = 1 - std::abs(DotProduct(now, axis)); // a straight finger has no side
    Turn(Root(), BlendRotations({}, AxisAngleQuaternion(angle * kRadiansToDegrees, axis), weight));
}

// Bends the finger until its tip is as far from the knuckle as the target, and then points it there.
void FingerPoser::ReachFor(const Vector& target) const {
    // Bending the other joints doesn't move the knuckle, so this stays right through all the
    // passes.
    const Vector wanted = target - At(Root());
    const int knuckle = finger.m_bones.Count() - 1;
    constexpr int kPasses = 5;
    // The joints share the work, and each changes what the others have to do, so several small
    // rounds are made. The knuckle is left out, since turning it can't change how far away the tip
    // is.
    for (int pass = 0; pass < kPasses; ++pass)
        for (int i = 0; i < knuckle; ++i) BendTowards(i, wanted.Length());
    Turn(Root(), RotationBetweenVectors(VectorNormalized(Tip() - At(Root())), VectorNormalized(wanted)));
    // Comes last, so the limits win over the target: the tip may end up short of it or beside it.
    KeepLimits(knuckle);
}

// Bends a joint so that the tip gets nearer to that distance from the knuckle. A joint that hardly changes it, as in a
// straight finger, turns little: a hand that moves slowly has to have fingers that do.
void FingerPoser::BendTowards(int i, float distance) const {
    const Vector fromKnuckle = Tip() - At(Root()), fromJoint = Tip() - At(finger.m_bones[i].m_boneIndex);
    const float length = fromJoint.Length();
    if (!(length > 0)) return;
    // How fast the distance grows as the joint bends, as a part of the bone-to-tip length: from -1
    // to 1, and 0 if the tip would only move sideways.
    const float gain = DotProduct(CrossProduct(GetHinge(i), fromJoint), VectorNormalized(fromKnuckle)) / length;
    const float missing = std::clamp((distance - fromKnuckle.Length()) / length, -0.2f, 0.2f);
    // The 0.3 keeps the step small where the gain is near 0, instead of dividing by almost
    // nothing. With 0.2 missing, a gain of 1 gives about 0.15 radians and a gain of 0.1 about
    // 0.06; no gain gives more than about 0.18.
    Bend(i, missing * gain / (gain * gain + 0.3f));
    KeepLimits(i);
}

// A joint's angle is 0 where its bone continues the line of the one above.
void FingerPoser::KeepLimits(int i) const {
    const FingerBone_t& bone = finger.m_bones[i];
    // Taken from the skeleton and not from the finger's list, so the knuckle too has a bone above
    // it to be measured against.
    const int parent = pose->GetSkeleton()->m_parents[bone.m_boneIndex];
    if (parent < 0 || !hasHinges || !ik_constraints_enabled.GetOrDefault()) return;
    const Vector joint = At(bone.m_boneIndex), above = joint - At(parent), way = EndOf(i) - joint;
    if (above == Vector() || way == Vector()) return;
    const float angle = SignedAngleAroundAxis(above, way, GetHinge(i));
    const float low = bone.m_flMinAngle * kDegreesToRadians, high = bone.m_flMaxAngle * kDegreesToRadians;
    // Bends back by just the excess: with a limit of 90 degrees, a joint at 100 is bent by -10.
    // Only ReachFor and BendTowards come here, so without IK the limits aren't applied.
    if (angle < low)
        Bend(i, low - angle);
    else if (angle > high)
        Bend(i, high - angle);
}

} // namespace

CSmartPtr<CAnimPose> CSkeletalInputPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.AllocateBindPose();
    CAnimUpdateContext* graph = context.GetUpdateContext();
    const auto* input = graph ? graph->GetGraph().FindComponentOfClass<CVRInputComponentUpdater>() : nullptr;
    IVRInputSource* source = input ? input->GetSource(*graph) : nullptr;
    // Without an input source, a skeleton or bones the model keeps its bind pose, and the same
    // goes for a failed GetHandPose below.
    if (!source || !pose->GetSkeleton() || pose->GetBoneCount() == 0) return pose;
    // Stays empty unless the settings ask for a motion range, so GetHandPose can tell the two
    // cases apart.
    std::optional<AnimVRHandMotionRange_t> range;
    if (m_Settings.m_eTransformSource == AnimVrBoneTransformSource_t::AnimVrBoneTransformSource_MotionRange)
        range = m_Settings.m_eMotionRange;
    CTransform hand[kHandBones];
    if (!source->GetHandPose(range, hand)) return pose;

    // Puts the root at the origin, so the tracked bones can be used as model-space transforms from
    // here on.
    pose->SetModelSpaceTransform(0, {});
    for (const WristBone_t& wrist : m_Settings.m_wristBones)
        if (HasBone(*pose, wrist.m_boneIndex))
            pose->SetModelSpaceTransform(wrist.m_boneIndex,
                                         ConcatCTransforms(hand[kWrist], wrist.m_xOffsetTransformMS));
    for (const FingerChain_t& finger : m_Settings.m_fingers)
        if (HasAllBones(*pose, finger)) FingerPoser{m_Settings, finger, hand, pose}.PlaceMetacarpal();
    const bool hasHinges = HasHinges(m_Settings, *pose);
    for (const FingerChain_t& finger : m_Settings.m_fingers) {
        if (!HasAllBones(*pose, finger) || !HasBone(*pose, finger.m_tipParentBoneIndex)) continue;
        const FingerPoser poser{m_Settings, finger, hand, pose, hasHinges};
        const Vector tip = Mix(finger, [&](AnimVRFinger_t f) { return hand[GetFingerTip(f)].position; });
        const Vector knuckle = Mix(finger, [&](AnimVRFinger_t f) { return hand[GetFingerKnuckle(f)].position; });
        // If the root has no children, nothing below it could be aligned or twisted, and only
        // ReachFor can still turn it.
        if (!pose->GetSkeleton()->m_children[poser.Root()].IsEmpty()) poser.Align();
        // Only the way from knuckle to tip is taken from the player and set on the model's own
        // knuckle. With a ratio of 1.2, a way of 5 becomes 6, which allows for longer fingers.
        const Vector target = (tip - knuckle) * finger.m_flFingerScaleRatio + poser.At(poser.Root());
        if (!pose->GetSkeleton()->m_children[poser.Root()].IsEmpty()) poser.Twist(target);
        if (m_Settings.m_bEnableIK) poser.ReachFor(target);
    }
    // Has to wait until all fingers are posed, since it works on the pose as a whole.
    if (m_Settings.m_bEnableCollision) SeparateFingers(m_Settings, *pose);
    return pose;
}
