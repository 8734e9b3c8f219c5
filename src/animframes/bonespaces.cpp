/*
 * Changes the values of an animation in place. The conversions between spaces rest on the order of
 * BuildBoneHierarchy, walked forwards to model space and backwards to local space. Subtraction
 * pairs streams by name and type, then picks the arithmetic by the type of their values;
 * SubtractFrame reduces the reference to one frame and leaves the rest to SubtractFrames. The two
 * transforms depend on m_bModelSpace: relative bones follow their parents, while bones placed in
 * the model must each be changed.
 */
#include "animframes/bonespaces.h"

#include "animframes/frameranges.h"
#include "meshprocessing/scaleandmirror.h"

void ConvertToModelSpace(CAnimFrameData& animation) {
    if (animation.m_bModelSpace) return;
    animation.m_bModelSpace = true;
    // Parents come first, so they are in model space already.
    for (const AnimBone_t& bone : animation.BuildBoneHierarchy()) {
        // Tests the place in the list, not parentStream: where a circle is cut, a bone has a
        // parent stream but counts as a root. ConvertToLocalSpace leaves out the same bones, so
        // the two undo each other.
        if (bone.parent < 0) continue;
        const std::span<CTransform> parents = animation.GetStream(bone.parentStream).GetValues<CTransform>();
        const std::span<CTransform> values = animation.GetStream(bone.stream).GetValues<CTransform>();
        ConcatCTransformArrays(values.data(), parents.data(), values.data(), uint32_t(values.size()));
    }
}

void ConvertToLocalSpace(CAnimFrameData& animation) {
    if (!animation.m_bModelSpace) return;
    animation.m_bModelSpace = false;
    // Children first, while their parents are still in model space.
    const CUtlVector<AnimBone_t> bones = animation.BuildBoneHierarchy();
    for (auto bone = bones.rbegin(); bone != bones.rend(); ++bone) {
        if (bone->parent < 0) continue;
        const std::span<CTransform> parents = animation.GetStream(bone->parentStream).GetValues<CTransform>();
        const std::span<CTransform> values = animation.GetStream(bone->stream).GetValues<CTransform>();
        // Undoes the product of parent and child made by ConvertToModelSpace, frame by frame.
        for (size_t frame = 0; frame < values.size(); ++frame)
            values[frame] = ConcatCTransforms(InvertCTransform(parents[frame]), values[frame]);
    }
}

namespace {

// Goes through unsigned numbers because signed overflow is undefined. The smallest int minus 1
// wraps to the largest.
void Subtract(int32_t& value, int32_t reference) { value = int32_t(uint32_t(value) - uint32_t(reference)); }
void Subtract(float& value, float reference) { value -= reference; }
void Subtract(Vector2D& value, const Vector2D& reference) { value -= reference; }
void Subtract(Vector& value, const Vector& reference) { value -= reference; }
void Subtract(Vector4D& value, const Vector4D& reference) { value -= reference; }
void Subtract(Quaternion& value, const Quaternion& reference) {
    // The factor -1 turns the reference's rotation around, so equal rotations leave none.
    value = QuaternionMultiplyScaledLeft(-1, reference, value);
}
void Subtract(CTransform& value, const CTransform& reference) {
    value.position -= reference.position;
    // Scales are factors, so their difference is a quotient: 2 against 2 leaves 1. A reference of
    // 0 leaves the scale as it is instead of dividing by 0.
    if (reference.scale != 0) value.scale /= reference.scale;
    Subtract(value.orientation, reference.orientation);
}

template <class T> void SubtractFrom(CAnimFrameStream& stream, const CAnimFrameStream& reference) {
    const std::span<T> values = stream.GetValues<T>();
    const std::span<const T> references = reference.GetValues<T>();
    // The last reference value serves for all later frames, so a reference of one frame is
    // subtracted from every frame. The test for an empty reference also keeps size() - 1 from
    // wrapping around.
    for (size_t i = 0; i < values.size() && !references.empty(); ++i)
        Subtract(values[i], references[std::min(i, references.size() - 1)]);
}

void SubtractFrom(CAnimFrameStream& stream, const CAnimFrameStream& reference) {
    switch (stream.GetBaseDataType()) {
    case MeshValueType::Int: return SubtractFrom<int32_t>(stream, reference);
    case MeshValueType::Float: return SubtractFrom<float>(stream, reference);
    case MeshValueType::Vector2D: return SubtractFrom<Vector2D>(stream, reference);
    case MeshValueType::Vector: return SubtractFrom<Vector>(stream, reference);
    case MeshValueType::Vector4D: return SubtractFrom<Vector4D>(stream, reference);
    case MeshValueType::Quaternion: return SubtractFrom<Quaternion>(stream, reference);
    case MeshValueType::Transform: return SubtractFrom<CTransform>(stream, reference);
    default: return; // an index with a weight has no difference
    }
}

} // namespace

bool SubtractFrames(CAnimFrameData& animation, const CAnimFrameData& reference) {
    if (animation.m_bModelSpace || reference.m_bModelSpace) return false;
    for (CAnimFrameStream* stream : animation.GetStreams())
        if (const int match = reference.FindStream(stream->GetName(), stream->GetType()); match >= 0)
            SubtractFrom(*stream, reference.GetStream(match));
    return true;
}

bool SubtractFrame(CAnimFrameData& animation, const CAnimFrameData& reference, int frame) {
    // The reference must be tested here: the pose below gets its frames but not its settings, so
    // SubtractFrames would take it for local.
    if (animation.m_bModelSpace || reference.m_bModelSpace) return false;
    // With four frames, 9 becomes 3 and -1 becomes 0. A reference without frames gives a pose
    // without streams, and then nothing is subtracted.
    frame = std::clamp(frame, 0, std::max(reference.GetFrameCount() - 1, 0));
    CAnimFrameData pose;
    ExtractFrameRange(pose, reference, frame, frame);
    return SubtractFrames(animation, pose);
}

void TransformRootBones(CAnimFrameData& animation, const CTransform& transform) {
    for (CAnimFrameStream* stream : animation.GetStreamsOfType(MeshStreamType::Transform)) {
        const bool isSkipped = stream->m_nAnimFlags & CAnimFrameStream::SKIP_IN_WHOLE_TRANSFORMS;
        // In local space a child moves with its parent, so changing it too would apply the
        // transform twice.
        if (!animation.m_bModelSpace && (stream->m_nParent >= 0 || isSkipped)) continue;
        for (CTransform& value : stream->GetValues<CTransform>()) value = ConcatCTransforms(transform, value);
    }
}

void TransformBones(CAnimFrameData& animation, const CScaleAndMirrorSettings& settings) {
    // The parent's frame is converted too: what is left to a child are its own axes that turned around.
    const bool flips = settings.m_bFlipBoneForward;
    // Children get the whole scale, but not the mirroring as it was asked for. With scale 2 and a
    // mirror in X, a child at (3, 0, 1) goes to (6, 0, 2): its x keeps its sign because the
    // parent's frame has turned already.
    const CScaleAndMirrorSettings ofChildren{settings.m_flScale, flips, settings.FlipsWinding(), flips, flips};
    for (CAnimFrameStream* stream : animation.GetStreamsOfType(MeshStreamType::Transform)) {
        if (stream->m_nAnimFlags & CAnimFrameStream::SKIP_IN_WHOLE_TRANSFORMS) continue;
        // In model space no bone carries another, so each one takes the full settings, parent or
        // not.
        const bool isRelative = !animation.m_bModelSpace && stream->m_nParent >= 0;
        for (CTransform& value : stream->GetValues<CTransform>())
            value = (isRelative ? ofChildren : settings).TransformCTransform(value);
    }
}
