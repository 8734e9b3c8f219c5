/*
 * Overwrites or blends the position, turn and size of bones directly in the transform streams of
 * an animation. The functions that work on one bone get its values from FindBone, and a missing
 * bone yields an empty span that lets them end without a change. Where markup has a frame range,
 * FrameRange_t turns it into a weight from 0 to 1 for each frame. Places are given in the model
 * while the streams are relative to parents, so MoveBone converts them with the parent's path as
 * earlier markup has left it.
 */
#include "modeldoc/gamedata/scalesets.h"
#include "modeldoc/modeldoc.h"
#include "modelload/markup/animationwork.h"

#include <algorithm>
#include <functional>

namespace {

// The span points into the stream itself, so what callers write changes the animation.
std::span<CTransform> FindBone(const CModelDocNode& markup, const CUtlString& bone, AnimationWork_t& work) {
    const int stream = work.frames.FindStream(bone, MeshStreamType::Transform);
    if (stream >= 0) return work.frames.GetStream(stream).GetValues<CTransform>();
    work.errors.ReportError(markup.GetParent(), "There is no bone \"%s\" for %s", bone.Get(), markup.GetTypeName());
    return {};
}

struct FrameRange_t {
    int64_t start, peak, tail, end; // any numbers of a file can be subtracted

    template <class Markup>
    explicit FrameRange_t(const Markup& markup)
        : start(markup.m_nStartFrame), peak(markup.m_nPeakFrame), tail(markup.m_nTailFrame), end(markup.m_nEndFrame) {}

    bool Has(int frame) const { return frame >= start && frame <= end; }
    // With start 10, peak 20, tail 30 and end 40, frame 15 gives 5/10 = 0.5 and frame 35 gives
    // 5/10 = 0.5. With start equal to peak the weight is 1 at once, and with tail equal to end it
    // stays 1 up to the end.
    float GetWeight(int frame) const { // 1 from the peak to the tail
        if (!Has(frame)) return 0;
        // The frame is not before the start here, so being before the peak means that peak - start
        // is above zero.
        if (frame < peak) return float(frame - start) / float(peak - start);
        return frame > tail && end > tail ? float(end - frame) / float(end - tail) : 1;
    }
};

// Towards a place in the model.
void MoveBone(const CModelDocNode& markup, const CUtlString& bone, const CTransform& place,
              const std::function<float(int frame)>& getWeight, AnimationWork_t& work) {
    const std::span<CTransform> values = FindBone(markup, bone, work);
    if (values.empty()) return;
    const int parent = work.frames.GetStream(work.frames.FindStream(bone, MeshStreamType::Transform)).m_nParent;
    // Read once before the loop: writing this bone doesn't move its parent. A bone without a
    // parent gets default transforms instead.
    const std::vector<CTransform> parents =
        parent < 0 ? std::vector<CTransform>(values.size()) : GetPath(work.frames, work.frames.GetStreamName(parent));
    for (size_t frame = 0; frame < values.size(); ++frame) {
        const float weight = getWeight(int(frame));
        if (weight <= 0) continue;
        // The parent's transform times the bone's own gives the place, so the own one is the
        // inverse parent times the place. With an unturned parent at x = 10 and a place at x = 12,
        // it is x = 2.
        const CTransform wanted = ConcatCTransforms(InvertCTransform(parents[frame]), place);
        CTransformSlerpApprox(values[frame], values[frame], wanted, weight);
    }
}

} // namespace

// --- Places ---------------------------------------------------------------------------------------------

void ForcePosition(const CModelDocAnimForceBonePosition& markup, AnimationWork_t& work) {
    const CTransform place{markup.m_vTranslation, 1, AngleQuaternion(markup.m_angRotation)};
    MoveBone(
        markup, markup.m_sBoneName, place, [](int) { return 1.0f; }, work);
}

void ForcePositionInRange(const CModelDocAnimForceBonePositionRange& markup, AnimationWork_t& work) {
    const CTransform place{markup.m_vTranslation, 1, AngleQuaternion(markup.m_angRotation)};
    const FrameRange_t range(markup);
    MoveBone(
        markup, markup.m_sBoneName, place, [&](int frame) { return range.GetWeight(frame); }, work);
}

// The bone turns about its X axis, which may be turned itself. It is as fast as the range has weight, and has made the
// whole turn at the end. Without a range it turns evenly all the time.
void SpinBone(const CModelDocAnimForceBoneSpin& markup, AnimationWork_t& work) {
    const std::span<CTransform> values = FindBone(markup, markup.m_sBoneName, work);
    const Vector axis = QuaternionRotate(AngleQuaternion(markup.m_angLocalAxisOfRotationOffset), {1, 0, 0});
    const FrameRange_t range(markup);
    std::vector<float> turned(values.size()); // up to each frame
    // Averages the weights of neighbouring frames and sums them. Weights 0, 1, 0 give 0, 0.5, 1,
    // so a spin of 360 degrees stands at 0, 180 and 360.
    for (int frame = 1; frame < int(values.size()); ++frame)
        turned[frame] = turned[frame - 1] +
                        (range.start < range.end ? (range.GetWeight(frame - 1) + range.GetWeight(frame)) / 2 : 1);
    // A single frame, or a range that has no weight within the animation, leaves a sum of zero,
    // which the division below can't take.
    if (turned.empty() || turned.back() == 0) return;
    for (size_t frame = 0; frame < values.size(); ++frame) {
        const float degrees = markup.m_flSpinDegrees * turned[frame] / turned.back();
        // Multiplied on the right, so the axis is one of the bone's own space and follows its
        // animation.
        values[frame].orientation = QuaternionMultiply(values[frame].orientation, AxisAngleQuaternion(degrees, axis));
    }
}

// --- Sizes ----------------------------------------------------------------------------------------------

void ForceScale(const CModelDocAnimForceBoneScale& markup, AnimationWork_t& work) {
    const std::span<CTransform> values = FindBone(markup, markup.m_sBoneName, work);
    // The check also covers a missing bone, whose span is empty. A frame outside the animation is
    // ignored without an error.
    if (markup.m_nFrame >= 0 && markup.m_nFrame < int(values.size())) values[markup.m_nFrame].scale = markup.m_flScale;
}

void ForceScaleInRange(const CModelDocAnimForceBoneScaleLerp& markup, AnimationWork_t& work) {
    const std::span<CTransform> values = FindBone(markup, markup.m_sBoneName, work);
    const FrameRange_t range(markup);
    // Has() is needed besides the weight: the start frame has weight 0 and must get the start
    // scale, while frames outside the range keep theirs.
    for (int frame = 0; frame < int(values.size()); ++frame)
        if (range.Has(frame))
            values[frame].scale = std::lerp(markup.m_flStartScale, markup.m_flPeakScale, range.GetWeight(frame));
}

void ForceScaleSet(const CModelDocAnimForceBoneScaleSet& markup, AnimationWork_t& work) {
    const CModelDocNode* list = markup.GetDocument()->FindSingletonNode("ScaleSetList");
    const auto* set = dynamic_cast<const CModelDocScaleSet*>(
        list ? list->FindChildByName(markup.m_sScaleSetName.Get(), true) : nullptr);
    if (!set)
        return work.errors.ReportError(
            markup.GetParent(), "There is no scale set \"%s\"", markup.m_sScaleSetName.Get());
    const FrameRange_t range(markup);
    for (CAnimFrameStream* stream : work.frames.GetStreamsOfType(MeshStreamType::Transform)) {
        const auto scale = set->m_BoneScales.m_Scales.find(stream->GetName());
        const std::span<CTransform> values = stream->GetValues<CTransform>();
        for (int frame = 0; frame < int(values.size()); ++frame) {
            const float weight = range.GetWeight(frame);
            // Outside the range the weight is 0, which adds nothing here and multiplies the scale
            // by 1 below. A set scale of 2 at weight 0.5 multiplies by 1.5.
            if (stream->m_nParent < 0) values[frame].position += set->m_vRootOffset * weight;
            if (scale != set->m_BoneScales.m_Scales.end())
                values[frame].scale *= std::lerp(1.0f, scale->second, weight);
        }
    }
}
