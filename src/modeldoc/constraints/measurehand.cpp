// Finds out how the hand of a model lies in its bind pose, and how long its fingers are.

#include "modeldoc/bone.h"
#include "modeldoc/compile.h"
#include "modeldoc/constraints/skeletalinput.h"
#include "modeldoc/errorlist.h"

#include <algorithm>
#include <map>

namespace {

// Bones by their exact names.
using Skeleton = std::map<std::string_view, CTransform>;

// Gathers the bones at any depth below the list, with their transforms in the space of the model.
// The keys are views of the bones' names, so the map must not be used after a bone is renamed or
// deleted.
Skeleton ReadSkeleton(const CModelDocNode& list) {
    Skeleton skeleton;
    // try_emplace keeps the first bone of a name and ignores later ones with the same name.
    for (const CModelDocBone* bone : list.GetChildrenOfType<CModelDocBone>(ModelDocDepth::All))
        skeleton.try_emplace(bone->GetName(), bone->GetWorldTransform());
    return skeleton;
}

// Returns null for a name that isn't in the map. The pointer leads into the map and holds as long
// as the map does.
const CTransform* FindBone(const Skeleton& skeleton, const CUtlString& name) {
    const auto found = skeleton.find(std::string_view(name));
    return found == skeleton.end() ? nullptr : &found->second;
}

// --- Checks ---------------------------------------------------------------------------------------------

bool CheckSettings(const CModelDocNode& node, const CVrSkeletalInputSettings& settings, const Skeleton& skeleton,
                   CModelDocErrorList& errors) {
    // Checks go on after a failure, so that one compile reports all the mistakes. The code after
    // this relies on the result: it divides by the number of wrist bones, takes the last bone of
    // each finger and uses what FindBone returns for wrists and knuckles without a test.
    bool ok = true;
    const auto check = [&](bool isRight, const char* format, const CUtlString& name = {}) {
        // The name is put in first and the finished text is then passed as an argument of "%s". A
        // percent sign in a bone's name is therefore printed as it is and not read as a format.
        const CUtlString text = ReplaceText(format, "%s", name);
        if (!isRight) errors.ReportError(&node, "%s", text.Get());
        // Once false, this stays false, however many later checks succeed.
        ok &= isRight;
    };
    check(!settings.m_wristBones.empty(), "Skeletal Input Settings requires at least one wrist bone");
    for (const CWristBone& wrist : settings.m_wristBones)
        check(FindBone(skeleton, wrist.m_name), "Invalid wrist bone \"%s\"", wrist.m_name);
    check(settings.m_fingers.size() >= 2, "Skeletal Input Settings requires at least two fingers");
    for (const CFingerChain& finger : settings.m_fingers) {
        check(!finger.m_targets.empty(), "Finger \"%s\" has no targets", finger.m_name);
        // Only -1 counts as unset here. Other numbers without a row in the reference table pass,
        // and GetReferenceLength gives 0 for them.
        for (const CFingerSource& target : finger.m_targets)
            check(int(target.m_nFingerIndex) != -1, "Invalid target specified for finger \"%s\"", finger.m_name);
        // The metacarpal bone is optional: an empty name is fine, but a name that is given must
        // exist.
        check(finger.m_metacarpalBoneName.empty() || FindBone(skeleton, finger.m_metacarpalBoneName),
              "Invalid metacarpal bone \"%s\"",
              finger.m_metacarpalBoneName);
        // The next check needs its own test for an empty list, because a failed check doesn't
        // leave the function. Only the last bone, the knuckle, has to exist; MeasureFinger skips
        // others that aren't found.
        check(!finger.m_bones.empty(), "No bones defined for finger \"%s\"", finger.m_name);
        if (!finger.m_bones.empty())
            check(FindBone(skeleton, finger.m_bones.back().m_boneName),
                  "Invalid knuckle bone \"%s\"",
                  finger.m_bones.back().m_boneName);
        check(!finger.m_tipParentBoneName.empty(), "Tip attachment not specified for finger \"%s\"", finger.m_name);
    }
    return ok;
}

// --- The hand -------------------------------------------------------------------------------------------

int GetDominantFinger(const CFingerChain& finger) {
    // The greatest weight wins, and among equal ones the last: 0.5 for finger 1 followed by 0.5
    // for finger 2 gives 2. If all weights are negative the result is 0, the thumb.
    float best = 0;
    int index = 0;
    for (const CFingerSource& target : finger.m_targets)
        if (target.m_flFingerWeight >= best) best = target.m_flFingerWeight, index = int(target.m_nFingerIndex);
    return index;
}

// A weight above zero is enough, even if another finger dominates. A finger with 0.1 from the
// thumb and 0.9 from finger 1 is kept out of the knuckle search, yet GenerateData doesn't measure
// it as a thumb.
bool IsMovedByThumb(const CFingerChain& finger) {
    return std::ranges::any_of(finger.m_targets, [](const CFingerSource& target) {
        return target.m_nFingerIndex == AnimVRFinger_t::AnimVrFinger_Thumb && target.m_flFingerWeight > 0;
    });
}

// Names and positions go in pairs by index. Their order matters, since GenerateData takes a cross
// product of the two and swapping them would reverse the palm.
struct Knuckles {
    CUtlString names[2];
    Vector positions[2];
};

// The two that lie farthest apart, that of the finger next to the thumb first.
std::optional<Knuckles> FindOuterKnuckles(const CVrSkeletalInputSettings& settings, const Skeleton& skeleton) {
    std::optional<Knuckles> outer;
    // As a pair must beat 0, knuckles at the same place don't count. The result is empty for
    // those, and when fewer than two fingers are free of the thumb.
    float largest = 0;
    const auto& fingers = settings.m_fingers;
    for (size_t i = 0; i < fingers.size(); ++i)
        for (size_t k = i + 1; k < fingers.size(); ++k) {
            if (IsMovedByThumb(fingers[i]) || IsMovedByThumb(fingers[k])) continue;
            // The order comes from the finger numbers, not from the list. If the list has finger 4
            // before finger 1, inOrder is false and the knuckle of finger 1 becomes the first.
            const bool inOrder = GetDominantFinger(fingers[i]) <= GetDominantFinger(fingers[k]);
            const CUtlString& first = fingers[inOrder ? i : k].m_bones.back().m_boneName;
            const CUtlString& second = fingers[inOrder ? k : i].m_bones.back().m_boneName;
            // CheckSettings has already made sure that each finger has a last bone and that it is
            // in the skeleton.
            const Vector a = FindBone(skeleton, first)->position, b = FindBone(skeleton, second)->position;
            const float distance = (a - b).LengthSqr();
            // Squared lengths are enough to compare. Of pairs that are equally far apart, the
            // first one found stays.
            if (distance <= largest) continue;
            largest = distance;
            outer = Knuckles{{first, second}, {a, b}};
        }
    return outer;
}

// --- Fingers --------------------------------------------------------------------------------------------

// An average hand, from the knuckle to the tip of each finger. The other hand is its mirror image.
constexpr Vector kReferenceFingers[5][4] = {
    {{0.971363f, -0.698977f, 1.14748f},
     {2.14235f, -1.11487f, 2.14068f},
     {3.32645f, -1.54649f, 2.3654f},
     {4.44005f, -1.96328f, 2.20834f}},
    {{3.34731f, 0.440936f, 1.47074f},
     {4.981f, -0.042127f, 1.51517f},
     {5.86439f, -0.717827f, 1.46765f},
     {6.48688f, -1.36211f, 1.39923f}},
    {{3.35055f, 0.650741f, 0.371220f},
     {4.99102f, 0.215765f, 0.361298f},
     {6.09017f, -0.494516f, 0.309886f},
     {6.7564f, -1.26428f, 0.257565f}},
    {{3.17769f, 0.388217f, -0.521295f},
     {4.6697f, -0.092775f, -0.773896f},
     {5.59982f, -0.703513f, -0.914874f},
     {6.17811f, -1.36548f, -0.999743f}},
    {{2.93729f, -0.083741f, -1.48352f},
     {4.06902f, -0.315193f, -1.70476f},
     {4.69606f, -0.630238f, -1.79732f},
     {5.25461f, -1.06681f, -1.82245f}},
};

// A finger without a row adds nothing to the reference. For finger 2 the distance runs from the
// middle of knuckles 1 and 4, about (3.14, 0.18, -0.01), to the tip at (6.76, -1.26, 0.26), which
// is about 3.90. The thumb's three segments add up to about 1.59 + 1.28 + 1.20 = 4.07.
float GetReferenceLength(int finger, bool isThumb) {
    if (finger < 0 || finger >= int(std::size(kReferenceFingers))) return 0;
    const auto& joints = kReferenceFingers[finger];
    // Fingers are measured from the middle of the knuckles, thumbs along their bones.
    if (!isThumb) return ((kReferenceFingers[1][0] + kReferenceFingers[4][0]) * 0.5f - joints[3]).Length();
    float length = 0;
    for (int i = 0; i < 3; ++i) length += (joints[i + 1] - joints[i]).Length();
    return length;
}

// Must measure in the same way as GetReferenceLength, or the ratio of the two would mean nothing:
// a straight line from the middle of the knuckles for fingers, a sum of segments for thumbs.
float MeasureFinger(const CFingerChain& finger, const Skeleton& skeleton, const Vector& knuckles, bool isThumb) {
    const CTransform* tipParent = FindBone(skeleton, finger.m_tipParentBoneName);
    Vector point = tipParent ? tipParent->TransformPoint(finger.m_vTipOffset) : Vector();
    if (!isThumb) return (point - knuckles).Length();
    float length = 0;
    // Walks from the tip back to the knuckle, as m_bones ends with the knuckle. When a bone isn't
    // found, the next segment spans the gap, because point stays where it was.
    for (const CFingerBone& bone : finger.m_bones) {
        const CTransform* transform = FindBone(skeleton, bone.m_boneName);
        if (!transform) continue;
        length += (transform->position - point).Length();
        point = transform->position;
    }
    return length;
}

} // namespace

// Checks the settings first, then builds a frame of the hand from wrists and knuckles, and last
// compares the fingers with the average hand. The results go into m_Settings, so CollectSettings
// has to run before anything reads them.
ModelDocCompileStatus_t CModelDocSkeletalInputSettings::GenerateData(IModelDocMeshFileLoader&,
                                                                     ModelDocCompileExpansion& out) {
    CModelDocErrorList& errors = out.GetErrors();
    CollectSettings();
    const CModelDocNode* list = GetDocument() ? GetDocument()->FindSingletonNode("Skeleton") : nullptr;
    // Without a document or a skeleton there is nothing to measure. That counts as done, not as an
    // error.
    if (!list) return MODELDOC_COMPILE_DONE;
    const Skeleton skeleton = ReadSkeleton(*list);
    if (!CheckSettings(*this, m_Settings, skeleton, errors)) return MODELDOC_COMPILE_FAILED;

    Vector center;
    for (const CWristBone& wrist : m_Settings.m_wristBones) center += FindBone(skeleton, wrist.m_name)->position;
    center = center * (1.0f / float(m_Settings.m_wristBones.size()));
    const std::optional<Knuckles> outer = FindOuterKnuckles(m_Settings, skeleton);
    if (!outer) {
        errors.ReportError(this, "Could not match knuckle bones");
        return MODELDOC_COMPILE_FAILED;
    }
    m_Settings.m_outerKnuckle1 = outer->names[0];
    m_Settings.m_outerKnuckle2 = outer->names[1];

    const auto [first, second] = outer->positions;
    const Vector knuckles = (first + second) * 0.5f;
    // Stands at right angles to the plane through the wrist and both outer knuckles. Which side it
    // points to depends on the order that FindOuterKnuckles gives.
    const Vector palm =
        VectorNormalized(CrossProduct(VectorNormalized(first - center), VectorNormalized(second - center)));
    const Vector forward = VectorNormalized(knuckles - center);
    // The double cross product keeps the part of palm that is at right angles to forward. With
    // forward along X and palm along Z, the inner product is -Y and the outer one is Z again.
    const Vector up = VectorNormalized(CrossProduct(CrossProduct(forward, palm), forward));
    for (CWristBone& wrist : m_Settings.m_wristBones) {
        const CTransform& bone = *FindBone(skeleton, wrist.m_name);
        // Only the rotation is needed, since forward and up are directions and don't depend on
        // where the bone is.
        const Quaternion toBone = InvertCTransform(bone).orientation;
        wrist.m_vForwardLS = QuaternionRotate(toBone, forward);
        wrist.m_vUpLS = QuaternionRotate(toBone, up);
        // With a single wrist bone the centre is that bone, and the offset is zero.
        wrist.m_vOffset = center - bone.position;
    }
    for (CFingerChain& finger : m_Settings.m_fingers) {
        // Finger number 0 is the thumb, and the dominant source decides. The flag selects the kind
        // of measurement for both lengths.
        const bool isThumb = GetDominantFinger(finger) == 0;
        // The reference mixes the average fingers by weight. Half of finger 2 and half of finger 3
        // give 0.5 * 3.90 + 0.5 * 3.55, about 3.72, so a finger that measures 4.47 gets a ratio of
        // about 1.2. The weights aren't normalized: doubling them all halves the ratio.
        float reference = 0;
        for (const CFingerSource& target : finger.m_targets)
            reference += target.m_flFingerWeight * GetReferenceLength(int(target.m_nFingerIndex), isThumb);
        // Nothing moves a finger whose sources have no weight.
        finger.m_flFingerScaleRatio =
            reference != 0 ? MeasureFinger(finger, skeleton, knuckles, isThumb) / reference : 1;
    }
    return MODELDOC_COMPILE_DONE;
}
