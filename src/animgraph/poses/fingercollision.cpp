#include "animgraph/poses/skeletalinput.h"
#include "mathlib/geometry.h"

// The finger of the hand that a model's finger follows most; of equals the last.
static AnimVRFinger_t GetDominantFinger(const FingerChain_t& finger) {
    AnimVRFinger_t dominant = AnimVRFinger_t::AnimVrFinger_Thumb;
    float weight = 0;
    for (const FingerSource_t& source : finger.m_targets) {
        if (source.m_flFingerWeight < weight) continue;
        dominant = source.m_nFingerIndex;
        weight = source.m_flFingerWeight;
    }
    return dominant;
}
static int GetRank(AnimVRFinger_t finger) {
    constexpr int ranks[] = {0, 2, 3, 2, 1};
    return ranks[std::clamp(int(finger), 0, 4)];
}

// Turns a finger about its knuckle, away from others that it overlaps.
//
// A hand that moves slowly has to have fingers that do. So a finger is pushed at some points along its bones, not where
// bones are nearest to each other, which leaps from one end to the other. It goes by the mean of the pushes, and its
// tip no farther than a bone is pushed.
class FingerPush {
public:
    FingerPush(const FingerChain_t& finger, CAnimPose& pose) : m_Finger(finger), m_Pose(pose) {}
    void Add(const FingerChain_t& staying);
    void Apply() const;

private:
    bool HasBone(int bone) const { return bone >= 0 && bone < m_Pose.GetBoneCount(); }
    bool HasCapsule(const FingerBone_t& bone) const { return bone.m_flRadius != 0 && HasBone(bone.m_boneIndex); }
    static int GetRoot(const FingerChain_t& finger) {
        return finger.m_bones.IsEmpty() ? -1 : finger.m_bones.back().m_boneIndex;
    }
    Vector At(int bone) const { return m_Pose.GetModelSpaceTransform(bone).position; }
    float GetLength() const;
    void AddPoint(const Vector& point, const FingerBone_t& staying, float room);

    const FingerChain_t& m_Finger;
    CAnimPose& m_Pose;
    Vector m_vTurn; // the axes of all turns, each as long as its push squared
    float m_flPushes = 0;
};

void FingerPush::Add(const FingerChain_t& staying) {
    const int root = GetRoot(m_Finger), otherRoot = GetRoot(staying);
    if (!HasBone(root) || !HasBone(otherRoot)) return;
    const float gap = (At(root) - At(otherRoot)).Length(); // thicker fingers overlap in any hand
    for (const FingerBone_t& bone : m_Finger.m_bones) {
        if (!HasCapsule(bone)) continue;
        const CTransform& place = m_Pose.GetModelSpaceTransform(bone.m_boneIndex);
        const Vector start = place.TransformPoint(bone.m_vCapsulePos1), end = place.TransformPoint(bone.m_vCapsulePos2);
        for (const FingerBone_t& other : staying.m_bones)
            for (const float share : {1 / 6.0f, 0.5f, 5 / 6.0f})
                if (HasCapsule(other))
                    AddPoint(start + (end - start) * share, other, std::min(bone.m_flRadius + other.m_flRadius, gap));
    }
}

// The point should be so far from the middle of the other finger's bone.
void FingerPush::AddPoint(const Vector& point, const FingerBone_t& staying, float room) {
    const CTransform& place = m_Pose.GetModelSpaceTransform(staying.m_boneIndex);
    Vector away = point - NearestPointOnSegment(place.TransformPoint(staying.m_vCapsulePos1),
                                                place.TransformPoint(staying.m_vCapsulePos2),
                                                point);
    const float distance = VectorNormalize(away);
    // Near the middle less: a finger that goes through it would leap from one side to the other.
    const float push = std::min(room - distance, distance * 0.5f);
    if (!(push > 0)) return;
    m_vTurn += CrossProduct(VectorNormalized(point - At(GetRoot(m_Finger))), away) * (push * push);
    m_flPushes += push;
}

// From the knuckle to the far end of the last bone.
float FingerPush::GetLength() const {
    const FingerBone_t& last = m_Finger.m_bones[0];
    float length = std::max(last.m_vCapsulePos1.Length(), last.m_vCapsulePos2.Length());
    Vector joint = At(GetRoot(m_Finger));
    for (int i = m_Finger.m_bones.Count() - 2; i >= 0; --i) {
        if (!HasBone(m_Finger.m_bones[i].m_boneIndex)) continue;
        const Vector next = At(m_Finger.m_bones[i].m_boneIndex);
        length += (next - joint).Length();
        joint = next;
    }
    return length;
}

void FingerPush::Apply() const {
    const float length = m_flPushes > 0 ? GetLength() : 0;
    if (!(length > 0)) return;
    Vector axis = m_vTurn;
    const float radians = VectorNormalize(axis) / (m_flPushes * length);
    CTransform knuckle = m_Pose.GetModelSpaceTransform(GetRoot(m_Finger));
    knuckle.orientation =
        QuaternionMultiply(AxisAngleQuaternion(radians * kRadiansToDegrees, axis), knuckle.orientation);
    m_Pose.SetModelSpaceTransform(GetRoot(m_Finger), knuckle);
}

void SeparateFingers(const SkeletalInputOpFixedSettings_t& settings, CAnimPose& pose) {
    const auto& fingers = settings.m_fingers;
    const auto isThumb = [](const FingerChain_t& finger) {
        return GetDominantFinger(finger) == AnimVRFinger_t::AnimVrFinger_Thumb;
    };
    constexpr int kPasses = 2; // each leaves a part of the overlap
    for (int pass = 0; pass < kPasses; ++pass)
        for (int i = 0; i + 1 < fingers.Count(); ++i) {
            const FingerChain_t &first = fingers[i], &second = fingers[i + 1];
            if (isThumb(first) || isThumb(second)) continue;
            const bool firstStays = GetRank(GetDominantFinger(first)) >= GetRank(GetDominantFinger(second));
            FingerPush push(firstStays ? second : first, pose);
            push.Add(firstStays ? first : second);
            push.Apply();
        }
    for (const FingerChain_t& thumb : fingers) {
        if (!isThumb(thumb)) continue;
        FingerPush push(thumb, pose); // once: it crosses the others, and more would make it leap over them
        for (const FingerChain_t& finger : fingers)
            if (!isThumb(finger)) push.Add(finger);
        push.Apply();
    }
}
