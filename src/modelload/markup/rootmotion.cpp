/*
 * Splits the movement of a character from the frames of its bones. ExtractMotion follows one bone
 * through the model, turns its path into a position and yaw per frame, and has TakeOut apply the
 * inverse to the frames, so that both together give the old places again. DiscardMotion instead
 * drops movement for good by holding chosen axes at their first value. GetPath supplies places in
 * the model here and to the other markup functions.
 */
#include "animframes/bonespaces.h"
#include "modeldoc/lists.h"
#include "modeldoc/modeldoc.h"
#include "modelload/markup/animationwork.h"

#include <algorithm>
#include <map>

// Converts a full copy, so the caller's frames stay relative to their parents. Names are compared
// without regard to case, and the first match wins.
std::vector<CTransform> GetPath(const CAnimFrameData& frames, const CUtlString& bone) {
    CAnimFrameData inModel;
    inModel.CopyFrom(frames);
    ConvertToModelSpace(inModel);
    const CUtlVector<CAnimFrameStream*> streams = inModel.GetStreamsOfType(MeshStreamType::Transform);
    const auto found = std::ranges::find_if(streams, [&](const CAnimFrameStream* stream) {
        return bone.empty() ? stream->m_nParent < 0 : K_stricmp_fast(stream->GetName().c_str(), bone.c_str()) == 0;
    });
    if (found == streams.end()) return {};
    const std::span<const CTransform> values = (*found)->GetValues<CTransform>();
    return {values.begin(), values.end()};
}

// Between these frames the motion is even.
static std::set<int> GetSamples(const CModelDocExtractMotion& markup, int last) {
    // The set keeps samples ascending and without duplicates, which the filling between them
    // needs. With last = 30, listed frames 10, 10 and 40 give 0, 10 and 30.
    std::set<int> samples{0, last};
    if (markup.m_bLinear || markup.m_eMotionType == AnimMotionType_t::Single) return samples;
    if (markup.m_eMotionType == AnimMotionType_t::Uniform)
        for (int frame = 1; frame < last; ++frame) samples.insert(frame);
    else
        for (const int frame : markup.m_MotionSamples.m_Frames)
            if (frame > 0 && frame < last) samples.insert(frame);
    return samples;
}

// Without a bone of its own, the markup takes that of all animations, if the model has it.
static std::vector<CTransform> GetRootPath(const CModelDocExtractMotion& markup, const CAnimFrameData& frames) {
    const auto* list =
        dynamic_cast<const CModelDocAnimationList*>(markup.GetDocument()->FindSingletonNode("AnimationList"));
    // If the default bone is missing too, the empty name below selects the first bone without a
    // parent.
    if (markup.m_sRootBoneName.empty() && list)
        if (std::vector<CTransform> path = GetPath(frames, list->m_sDefaultRootBoneName); !path.empty()) return path;
    return GetPath(frames, markup.m_sRootBoneName);
}

// Compares with the first frame rather than the one before, so a slow drift counts as movement. An
// empty span passes without reading values[0].
static bool StandsStill(std::span<const CTransform> values) {
    return std::ranges::all_of(
        values, [&](const CTransform& value) { return CTransformsAlmostEqual(value, values[0], 1e-3f, 1e-5f); });
}

// From the bones without a parent. One that stands still with others below it is an object that the skeleton hangs on:
// it goes along with the character, as it does in other animations, and those below it lose the motion instead.
static void TakeOut(std::span<const PositionAndYaw_t> motion, CAnimFrameData& frames) {
    if (std::ranges::all_of(motion, [](const PositionAndYaw_t& place) { return place == PositionAndYaw_t(); })) return;
    std::map<int, std::vector<CTransform>> objects; // by stream, with their places in the model
    // Parents must come before their children, because a child looks up the entry that its parent
    // has left in objects.
    for (const AnimBone_t& bone : frames.BuildBoneHierarchy()) {
        const auto parent = objects.find(bone.parentStream);
        CAnimFrameStream& stream = frames.GetStream(bone.stream);
        // Under a parent that isn't such an object, a bone already loses the motion through that
        // parent; changing it as well would take the motion out twice.
        if ((bone.parentStream >= 0 && parent == objects.end()) ||
            stream.m_nAnimFlags & CAnimFrameStream::SKIP_IN_WHOLE_TRANSFORMS)
            continue;
        const std::span<CTransform> values = stream.GetValues<CTransform>();
        // A bone without children is never an object, so even one that stands still loses the
        // motion.
        const bool isObject = !bone.isLeaf && StandsStill(values);
        for (size_t i = 0; i < values.size(); ++i) {
            const CTransform* above = parent == objects.end() ? nullptr : &parent->second[i];
            if (isObject) {
                objects[bone.stream].push_back(above ? ConcatCTransforms(*above, values[i]) : values[i]);
                continue;
            }
            CTransform back = motion[i].Inverse().ToTransform();
            // The inverse motion applies in the model but the values are relative to the object.
            // Going up through the object, back by the motion and down again gives the same change
            // in the object's space.
            if (above) back = ConcatCTransforms(InvertCTransform(*above), ConcatCTransforms(back, *above));
            values[i] = ConcatCTransforms(back, values[i]);
        }
    }
}

void ExtractMotion(const CModelDocExtractMotion& markup, AnimationWork_t& work) {
    // Must come first: without frames the path would be empty and be reported as a missing bone.
    if (!work.frames.GetFrameCount()) return;
    const std::vector<CTransform> path = GetRootPath(markup, work.frames);
    if (path.empty())
        return work.errors.ReportError(
            markup.GetParent(), "There is no bone \"%s\" to extract motion from", markup.m_sRootBoneName.Get());
    const CTransform& start = path[0];
    CUtlVector<PositionAndYaw_t> motion(int(path.size()));
    int previous = 0;
    for (const int sample : GetSamples(markup, int(path.size()) - 1)) {
        PositionAndYaw_t& place = motion[sample];
        if (markup.m_bExtractRZ)
            place.yaw = QuaternionAngleAboutAxis(
                QuaternionMultiply(path[sample].orientation, InvertCTransform(start).orientation), {0, 0, 1});
        // Keeps the yaw from jumping by a whole turn. After 170 degrees, -170 becomes 190, so the
        // frames between pass through 180 and not through 0.
        place = place.WithYawNearReference(motion[previous]);
        // The bone stays where it was, as seen by the character.
        const Vector moved = path[sample].position - place.RotateVector(start.position);
        place.x = markup.m_bExtractTX ? moved.x : 0;
        place.y = markup.m_bExtractTY ? moved.y : 0;
        place.z = markup.m_bExtractTZ ? moved.z : 0;
        for (int frame = previous + 1; frame < sample; ++frame)
            motion[frame] =
                motion[previous] + (place - motion[previous]) * (float(frame - previous) / float(sample - previous));
        previous = sample;
    }
    // Gets just the new motion, since the frames have already lost any earlier one. The two are
    // joined afterwards, the earlier one first: 100 and then 5 along X make 105.
    TakeOut(motion, work.frames);
    for (int i = 0; i < work.motion.Count(); ++i) motion[i] = ConcatPositionYaw(work.motion[i], motion[i]);
    work.motion = motion;
}

void DiscardMotion(const CModelDocAnimDiscardMotion& markup, AnimationWork_t& work) {
    // Without names, the bones that have no parent are meant.
    const auto isMeant = [&](const CAnimFrameStream* stream) {
        if (markup.m_sBoneNames.empty()) return stream->m_nParent < 0;
        return std::ranges::any_of(markup.m_sBoneNames, [&](const CUtlString& name) {
            return K_stricmp_fast(name.c_str(), stream->GetName().c_str()) == 0;
        });
    };
    for (CAnimFrameStream* stream : work.frames.GetStreamsOfType(MeshStreamType::Transform)) {
        const std::span<CTransform> values = stream->GetValues<CTransform>();
        if (!isMeant(stream) || values.empty()) continue;
        const CTransform first = values[0];
        for (CTransform& value : values) {
            if (markup.m_bDiscardTX) value.position.x = first.position.x;
            if (markup.m_bDiscardTY) value.position.y = first.position.y;
            if (markup.m_bDiscardTZ) value.position.z = first.position.z;
            // The turn since the first frame, in the parent's axes. If the yaw goes from 30 to 50
            // degrees, y is 20; discarding RZ makes it 0, and the bone is back at 30.
            QAngle turned =
                QuaternionAngles(QuaternionMultiply(value.orientation, InvertCTransform(first).orientation));
            if (markup.m_bDiscardRX) turned.z = 0;
            if (markup.m_bDiscardRY) turned.x = 0;
            if (markup.m_bDiscardRZ) turned.y = 0;
            // Skipped if no turn is discarded, so the orientation doesn't go through angles and
            // back for nothing.
            if (markup.m_bDiscardRX || markup.m_bDiscardRY || markup.m_bDiscardRZ)
                value.orientation = QuaternionMultiply(AngleQuaternion(turned), first.orientation);
        }
    }
}
