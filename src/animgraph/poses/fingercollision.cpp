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

// Turns the moving finger as a whole, until none of its bones is in one of the other's.
static void SeparateFinger(const FingerChain_t& staying, const FingerChain_t& moving, CAnimPose& pose) {
    const auto hasCapsule = [&](const FingerBone_t& bone) {
        return bone.m_flRadius != 0 && bone.m_boneIndex >= 0 && bone.m_boneIndex < pose.GetBoneCount();
    };
    if (moving.m_bones.IsEmpty()) return;
    const int root = moving.m_bones.back().m_boneIndex;
    if (root < 0 || root >= pose.GetBoneCount()) return;
    for (int i = staying.m_bones.Count() - 1; i >= 0; --i) {
        const FingerBone_t& a = staying.m_bones[i];
        if (!hasCapsule(a)) continue;
        const CTransform atA = pose.GetModelSpaceTransform(a.m_boneIndex);
        for (int j = moving.m_bones.Count() - 1; j >= 0; --j) {
            const FingerBone_t& b = moving.m_bones[j];
            if (!hasCapsule(b)) continue;
            const CTransform atB = pose.GetModelSpaceTransform(b.m_boneIndex);
            const SegmentClosestPoints_t closest = ClosestPointsBetweenSegments(atA.TransformPoint(a.m_vCapsulePos1),
                                                                                atA.TransformPoint(a.m_vCapsulePos2),
                                                                                atB.TransformPoint(b.m_vCapsulePos1),
                                                                                atB.TransformPoint(b.m_vCapsulePos2));
            Vector away = closest.pointB - closest.pointA;
            const float overlap = a.m_flRadius + b.m_flRadius - VectorNormalize(away);
            if (!(overlap > 0)) continue;
            CTransform transform = pose.GetModelSpaceTransform(root);
            const Vector contact = closest.pointB - transform.position;
            transform.orientation = QuaternionMultiply(
                RotationBetweenVectors(VectorNormalized(contact), VectorNormalized(contact + away * overlap)),
                transform.orientation);
            pose.SetModelSpaceTransform(root, transform);
        }
    }
}

void SeparateFingers(const SkeletalInputOpFixedSettings_t& settings, CAnimPose& pose) {
    const auto& fingers = settings.m_fingers;
    const auto isThumb = [](const FingerChain_t& finger) {
        return GetDominantFinger(finger) == AnimVRFinger_t::AnimVrFinger_Thumb;
    };
    for (int i = 0; i + 1 < fingers.Count(); ++i) {
        const FingerChain_t &first = fingers[i], &second = fingers[i + 1];
        if (isThumb(first) || isThumb(second)) continue;
        const bool firstStays = GetRank(GetDominantFinger(first)) >= GetRank(GetDominantFinger(second));
        SeparateFinger(firstStays ? first : second, firstStays ? second : first, pose);
    }
    for (const FingerChain_t& thumb : fingers)
        for (const FingerChain_t& finger : fingers)
            if (isThumb(thumb) && !isThumb(finger)) SeparateFinger(finger, thumb, pose);
}
