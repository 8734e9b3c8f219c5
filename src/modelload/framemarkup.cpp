/*
 * Changes the frames of one animation as the markup nodes in its document ask: they are moved and
 * turned, lose a frame of another animation, or give up the motion of their root. ApplyFrameMarkup
 * collects the enabled nodes, puts them in order and hands each to the function for its type.
 * These functions write to the same frames in place, so each works on what the ones before it
 * left. The motion that was taken out goes back to the caller as one place per frame. A missing
 * animation or bone is reported, and the remaining nodes still run.
 */
#include "modelload/framemarkup.h"

#include "animframes/bonespaces.h"
#include "modeldoc/animation/motion.h"

#include <algorithm>

namespace {

void Offset(const CModelDocAnimOffset& markup, CAnimFrameData& frames) {
    // One quaternion for each axis. In the product below, the turn about axis 0 is innermost, then
    // comes axis 1, then axis 2; another order gives another rotation as soon as two of the angles
    // aren't zero.
    const auto turn = [&](int axis) {
        Vector direction;
        direction[axis] = 1;
        return AxisAngleQuaternion(markup.m_eRotation[axis], direction);
    };
    const Quaternion rotation = QuaternionMultiply(turn(2), QuaternionMultiply(turn(1), turn(0)));
    TransformRootBones(frames, {markup.m_vTranslation, 1, rotation});
}

void Subtract(const CModelDocAnimSubtract& markup, const CModelDoc& originals, CAnimFrameData& frames,
              CModelDocErrorList& errors) {
    // The reference is looked up in the originals, so the frame that is subtracted is the one
    // stored there. Without a reference the frames stay as they are.
    if (const CModelDocAnim* reference = FindAnimation(&originals, markup.m_sAnimName.Get()))
        SubtractFrame(frames, reference->m_Frames, markup.m_nFrame);
    else
        errors.ReportError(markup.GetParent(), "There is no animation \"%s\" to subtract", markup.m_sAnimName.Get());
}

// --- The motion of the root -----------------------------------------------------------------------------

// Where the bone is in the model, in each frame; without a name, the first one that has no parent.
std::vector<CTransform> GetPath(const CAnimFrameData& frames, const CUtlString& bone) {
    // Work on a copy: the caller's frames must stay relative to their parents, and only the path
    // is wanted in model space.
    CAnimFrameData inModel;
    inModel.CopyFrom(frames);
    ConvertToModelSpace(inModel);
    const CUtlVector<CAnimFrameStream*> streams = inModel.GetStreamsOfType(MeshStreamType::Transform);
    const auto found = std::ranges::find_if(streams, [&](const CAnimFrameStream* stream) {
        return bone.empty() ? stream->m_nParent < 0 : K_stricmp_fast(stream->GetName().c_str(), bone.c_str()) == 0;
    });
    // An empty path tells ExtractMotion that the bone is missing.
    if (found == streams.end()) return {};
    const std::span<const CTransform> values = (*found)->GetValues<CTransform>();
    return {values.begin(), values.end()};
}

// Between these frames the motion is even.
std::set<int> GetSamples(const CModelDocExtractMotion& markup, int last) {
    // A set gives the samples in ascending order and without duplicates, which the loop in
    // ExtractMotion needs. With last = 10 and the marked frames 5, 0 and 12, the result is 0, 5,
    // 10. An animation of one frame gives just 0.
    std::set<int> samples{0, last};
    // The linear flag wins over the motion type: the marked frames are then ignored, and the
    // motion runs evenly from the first frame to the last.
    if (markup.m_bLinear || markup.m_eMotionType == AnimMotionType_t::Single) return samples;
    if (markup.m_eMotionType == AnimMotionType_t::Uniform)
        for (int frame = 1; frame < last; ++frame) samples.insert(frame);
    else
        for (const int frame : markup.m_MotionSamples.m_Frames)
            if (frame > 0 && frame < last) samples.insert(frame);
    return samples;
}

CUtlVector<PositionAndYaw_t> ExtractMotion(const CModelDocExtractMotion& markup, CAnimFrameData& frames,
                                           CModelDocErrorList& errors) {
    // Without frames there is nothing to take out, and the message about a missing bone would
    // mislead.
    if (!frames.GetFrameCount()) return {};
    const std::vector<CTransform> path = GetPath(frames, markup.m_sRootBoneName);
    if (path.empty()) {
        errors.ReportError(
            markup.GetParent(), "There is no bone \"%s\" to extract motion from", markup.m_sRootBoneName.Get());
        return {};
    }
    const CTransform& start = path[0];
    CUtlVector<PositionAndYaw_t> motion(int(path.size()));
    // For the first sample, 0, the place is its own reference and the loop that fills gaps has
    // nothing to do.
    int previous = 0;
    for (const int sample : GetSamples(markup, int(path.size()) - 1)) {
        PositionAndYaw_t& place = motion[sample];
        // Only the part of the turn since the first frame that goes about the vertical axis
        // counts; leaning stays in the frames.
        if (markup.m_bExtractRZ)
            place.yaw = QuaternionAngleAboutAxis(
                QuaternionMultiply(path[sample].orientation, InvertCTransform(start).orientation), {0, 0, 1});
        // Keeps the yaw continuous, so that the steps between take the short way. In degrees,
        // after 170 a yaw of -170 becomes 190: the turn is 20 forward and not 340 back.
        place = place.WithYawNearReference(motion[previous]);
        // The bone stays where it was, as seen by the character.
        const Vector moved = path[sample].position - place.RotateVector(start.position);
        // An axis that isn't extracted gets 0, and its movement stays in the frames. If the bone
        // starts at (10, 0, 0) and swings a quarter turn about the origin to (0, 10, 0), the
        // rotated start is there too: moved is zero and only the yaw remains.
        place.x = markup.m_bExtractTX ? moved.x : 0;
        place.y = markup.m_bExtractTY ? moved.y : 0;
        place.z = markup.m_bExtractTZ ? moved.z : 0;
        // Fills the frames since the last sample by straight interpolation: between samples 0 and
        // 4, frame 1 gets a quarter of the way.
        for (int frame = previous + 1; frame < sample; ++frame)
            motion[frame] =
                motion[previous] + (place - motion[previous]) * (float(frame - previous) / float(sample - previous));
        previous = sample;
    }
    // Each root stream loses the motion, not just the bone it was measured on. The inverse stands
    // in front, so placing a frame at its motion gives the old transform again. Bones with a
    // parent follow by themselves.
    for (CAnimFrameStream* stream : frames.GetStreamsOfType(MeshStreamType::Transform)) {
        if (stream->m_nParent >= 0 || stream->m_nAnimFlags & CAnimFrameStream::SKIP_IN_WHOLE_TRANSFORMS) continue;
        const std::span<CTransform> values = stream->GetValues<CTransform>();
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = ConcatCTransforms(motion[int(i)].Inverse().ToTransform(), values[i]);
    }
    return motion;
}

// The order, unless the animation asks for that of its nodes: a walk is turned before its motion is taken out, and what
// is subtracted from others has none.
constexpr const char* kOrder[] = {"AnimOffset", "ExtractMotion", "AnimSubtract"};
// These don't change frames, or have done so when the animation was made of its file.
constexpr const char* kDoneElsewhere[] = {"ActivityModifier", "AnimEvent", "BaseAnimModifier"};

} // namespace

CUtlVector<PositionAndYaw_t> ApplyFrameMarkup(const CModelDocAnim& animation, const CModelDoc& originals,
                                              CAnimFrameData& frames, CModelDocErrorList& errors) {
    auto nodes = animation.GetChildrenOfType<CModelDocAnimMarkupBase>(ModelDocDepth::Folders, FIND_ENABLED);
    if (!animation.m_bAnimMarkupOrdered)
        std::ranges::stable_sort(nodes, {}, [](const CModelDocNode* node) {
            // The index in kOrder is the sort key. Types that aren't in it get 3, the end of the
            // array, and come last; the stable sort leaves nodes of equal type as the document has
            // them.
            return std::ranges::find_if(kOrder, [&](const char* type) { return node->IsExactClass(type); }) - kOrder;
        });
    // Stays empty when no node takes motion out.
    CUtlVector<PositionAndYaw_t> motion;
    for (const CModelDocAnimMarkupBase* node : nodes) {
        if (const auto* offset = dynamic_cast<const CModelDocAnimOffset*>(node))
            Offset(*offset, frames);
        else if (const auto* subtract = dynamic_cast<const CModelDocAnimSubtract*>(node))
            Subtract(*subtract, originals, frames, errors);
        else if (const auto* extract = dynamic_cast<const CModelDocExtractMotion*>(node)) {
            // The frames have already lost the motion of earlier nodes, so this one is relative to
            // it and has to be put after it to give the whole way.
            CUtlVector<PositionAndYaw_t> more = ExtractMotion(*extract, frames, errors);
            for (int i = 0; i < std::min(motion.Count(), more.Count()); ++i)
                more[i] = ConcatPositionYaw(motion[i], more[i]);
            motion = more;
        } else if (std::ranges::none_of(kDoneElsewhere, [&](const char* type) { return node->IsA(type); }))
            errors.ReportWarning(&animation, "%s doesn't change loaded animations yet", node->GetTypeName());
    }
    return motion;
}
