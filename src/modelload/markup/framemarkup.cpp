/*
 * Runs the markup nodes below an animation over its frames and returns the motion taken out of
 * them. ApplyFrameMarkup collects the enabled nodes, sorts them by their row in kMarkup unless the
 * animation keeps its own order, and calls the row's function for each. The functions share one
 * AnimationWork_t and edit the frames in place, so each works on what the earlier ones left.
 * ExtractMotion fills the shared motion, and StartLoop later has to shift it together with the
 * frames.
 */
#include "modelload/markup/framemarkup.h"

#include "animframes/bonespaces.h"
#include "animframes/frameranges.h"
#include "modelload/markup/animationwork.h"

#include <algorithm>

// The result points at the frames of the other animation, not at a copy, so they are read in
// whatever state they are in now.
const CAnimFrameData* AnimationWork_t::FindOther(const CModelDocNode& markup, const CUtlString& name) const {
    if (const CModelDocAnim* found = FindAnimation(&others, name.Get())) return &found->m_Frames;
    errors.ReportError(markup.GetParent(), "There is no animation \"%s\" for %s", name.Get(), markup.GetTypeName());
    return nullptr;
}

namespace {

// --- Places ---------------------------------------------------------------------------------------------

void Offset(const CModelDocAnimOffset& markup, AnimationWork_t& work) {
    const auto turn = [&](int axis) {
        Vector direction;
        direction[axis] = 1;
        return AxisAngleQuaternion(markup.m_eRotation[axis], direction);
    };
    // The rightmost factor acts first: the turn about X, then Y, then Z.
    const Quaternion rotation = QuaternionMultiply(turn(2), QuaternionMultiply(turn(1), turn(0)));
    TransformRootBones(work.frames, {markup.m_vTranslation, 1, rotation});
}

// Moves and turns the whole animation so that one bone is, in one frame, where it is in a frame of another animation.
void Align(const CModelDocAnimAlign& markup, AnimationWork_t& work) {
    const CAnimFrameData* other = work.FindOther(markup, markup.m_sAlignToAnimName);
    if (!other) return;
    // Frame numbers are clamped, so 50 in an animation of 30 frames means frame 29. The result is
    // empty when the path is.
    const auto getPlace = [&](const CAnimFrameData& frames, ModelDocFrameReference_t type, int frame) {
        const std::vector<CTransform> path = GetPath(frames, markup.m_sBoneName);
        if (path.empty()) return std::optional<CTransform>();
        const int last = int(path.size()) - 1;
        if (type != ModelDocFrameReference_t::Number) frame = type == ModelDocFrameReference_t::LastFrame ? last : 0;
        return std::optional(path[std::clamp(frame, 0, last)]);
    };
    const auto here = getPlace(work.frames, markup.m_eAlignFrameType, markup.m_nFrame);
    const auto there = getPlace(*other, markup.m_eAlignToFrameType, markup.m_nAlignToFrame);
    if (!here || !there)
        return work.errors.ReportError(
            markup.GetParent(), "There is no bone \"%s\" to align the animation with", markup.m_sBoneName.Get());

    // The turn that leads from the orientation here to the one there, applied from the left and so
    // about the axes of the model.
    QAngle turn = QuaternionAngles(QuaternionMultiply(there->orientation, InvertCTransform(*here).orientation));
    // The angles are stored as pitch, yaw and roll: x turns about the Y axis, y about Z and z
    // about X.
    if (!markup.m_bAlignRX) turn.z = 0;
    if (!markup.m_bAlignRY) turn.x = 0;
    if (!markup.m_bAlignRZ) turn.y = 0;
    const Vector wanted(markup.m_bAlignTX ? there->position.x : here->position.x,
                        markup.m_bAlignTY ? there->position.y : here->position.y,
                        markup.m_bAlignTZ ? there->position.z : here->position.z);
    const Quaternion rotation = AngleQuaternion(turn);
    // The rotation is about the origin and carries the bone along, so its rotated position is
    // taken off. A bone at (10, 0, 0) turned by 90 degrees about Z lands at (0, 10, 0); to reach
    // (5, 5, 0) the translation must be (5, -5, 0).
    TransformRootBones(work.frames, {wanted - QuaternionRotate(rotation, here->position), 1, rotation});
}

// --- Differences ----------------------------------------------------------------------------------------

void Subtract(const CModelDocAnimSubtract& markup, AnimationWork_t& work) {
    if (const CAnimFrameData* reference = work.FindOther(markup, markup.m_sAnimName))
        SubtractFrame(work.frames, *reference, markup.m_nFrame);
}

Quaternion Inverse(const Quaternion& q) { return InvertCTransform({{}, 1, q}).orientation; }

// What graphs add again in the axes of the model: how each bone has moved and turned on its parent, in these axes.
void SubtractInModel(const CModelDocAnimSubtractModelSpace& markup, AnimationWork_t& work) {
    const CAnimFrameData* other = work.FindOther(markup, markup.m_sAnimName);
    // Without frames there is nothing to subtract, and the clamp below would get an upper bound of
    // -1.
    if (!other || !other->GetFrameCount()) return;
    CAnimFrameData reference, before, inModel;
    const int frame = std::clamp(markup.m_nFrame, 0, other->GetFrameCount() - 1);
    ExtractFrameRange(reference, *other, frame, frame);
    // Both copies must be made before the subtraction, since the loop needs the original values of
    // the bone and of its parent after work.frames has been overwritten.
    before.CopyFrom(work.frames);
    inModel.CopyFrom(work.frames);
    ConvertToModelSpace(inModel);
    // Bones that the reference also has are overwritten below; the other streams keep this result.
    SubtractFrames(work.frames, reference); // which is right for morphs
    for (int i = 0; i < work.frames.GetStreamCount(); ++i) {
        CAnimFrameStream& stream = work.frames.GetStream(i);
        const int match = reference.FindStream(stream.GetName(), MeshStreamType::Transform);
        if (match < 0 || stream.GetType() != MeshStreamType::Transform) continue;
        const CTransform taken = reference.GetStream(match).GetValues<CTransform>()[0];
        for (int j = 0; j < work.frames.GetFrameCount(); ++j) {
            const CTransform bone = before.GetStream(i).GetValues<CTransform>()[j];
            const Quaternion parent = stream.m_nParent < 0
                                          ? Quaternion()
                                          : inModel.GetStream(stream.m_nParent).GetValues<CTransform>()[j].orientation;
            // How the bone has turned from the reference, still in the axes of its parent.
            const Quaternion turn = QuaternionMultiply(bone.orientation, Inverse(taken.orientation));
            // Putting the turn between the parent's orientation and its inverse expresses the same
            // turn in the axes of the model. If the parent is turned by 90 degrees about Z, a bone
            // that moved by (1, 0, 0) on it gets (0, 1, 0). The scale is set to 1, so differences
            // in size are not kept.
            stream.GetValues<CTransform>()[j] = {QuaternionRotate(parent, bone.position - taken.position),
                                                 1,
                                                 QuaternionMultiply(QuaternionMultiply(parent, turn), Inverse(parent))};
        }
    }
}

// Calls function(values) for what can be blended: bones and morphs.
template <class Function> void ForEachStream(CAnimFrameData& frames, Function function) {
    // The function is called with spans of two types, so it must be generic; the overloads of
    // Blend and Move serve both. Streams of other types are left alone.
    for (CAnimFrameStream* stream : frames.GetStreams()) {
        if (stream->GetBaseDataType() == MeshValueType::Transform) function(stream->GetValues<CTransform>());
        if (stream->GetBaseDataType() == MeshValueType::Float) function(stream->GetValues<float>());
    }
}

float Blend(float a, float b, float t) { return std::lerp(a, b, t); }
CTransform Blend(const CTransform& a, const CTransform& b, float t) {
    CTransform result;
    CTransformSlerpApprox(result, a, b, t);
    return result;
}

// Subtracts a blend from the first to the last frame, which leaves how the frames between them
// depart from it. Both ends match the blend, so they come out without a difference.
void SubtractLine(const CModelDocAnimLinearDelta& markup, AnimationWork_t& work) {
    CAnimFrameData line;
    line.CopyFrom(work.frames);
    ForEachStream(line, [&](auto values) {
        if (values.empty()) return;
        // Copies, because the loop overwrites the values they come from.
        const auto first = values.front(), last = values.back();
        for (size_t frame = 0; frame < values.size(); ++frame) {
            // Of five frames, frame 1 has t = 0.25, which the spline turns into 0.0625 * 2.5 =
            // 0.15625. A single frame takes 0 to avoid dividing by zero.
            const float t = values.size() > 1 ? float(frame) / float(values.size() - 1) : 0;
            values[frame] = Blend(first, last, markup.m_bSpline ? t * t * (3 - 2 * t) : t);
        }
    });
    SubtractFrames(work.frames, line);
}

// --- Loops ----------------------------------------------------------------------------------------------

// Adds a share of what leads from one value to another.
void Move(float& value, float from, float to, float share) { value += (to - from) * share; }
// Scale changes by a ratio rather than a sum, and is skipped unless both scales are positive, as
// the division and the power need. The turn is applied from the left, the side on which it was
// measured.
void Move(CTransform& value, const CTransform& from, const CTransform& to, float share) {
    value.position += (to.position - from.position) * share;
    if (from.scale > 0 && to.scale > 0) value.scale *= std::pow(to.scale / from.scale, share);
    const Quaternion turn = QuaternionMultiply(to.orientation, InvertCTransform(from).orientation);
    value.orientation = QuaternionMultiplyScaledLeft(share, turn, value.orientation);
}

// What the last frame differs from the first one in is spread over the frames around the seam.
void SmoothLoop(const CModelDocAnimSmoothLoop& markup, AnimationWork_t& work) {
    const int last = work.frames.GetFrameCount() - 1;
    // Documents count the frames before the end in either way.
    const int after = std::clamp(markup.m_nFramesFromStart, 0, std::max(last, 0));
    // Limited to what the start leaves over, so the two stretches can't overlap. The wider type
    // keeps abs() valid for the lowest int.
    const int before = int(std::min(std::abs(int64_t(markup.m_nFramesFromEnd)), int64_t(last - after)));
    if (last < 1 || before + after <= 0) return;
    ForEachStream(work.frames, [&](auto values) {
        const auto start = values.front(), end = values.back();
        const float length = float(before + after);
        // Both ends meet: from 0 at the start and 10 at the end, with before = 3 and after = 2,
        // the last frame becomes 10 - 10 * 3/5 = 4 and the first 0 + 10 * 2/5 = 4. The share falls
        // to 0 at the inner edge of each stretch.
        for (int i = 0; i <= before; ++i) Move(values[last - i], end, start, float(before - i) / length);
        for (int i = 0; i <= after; ++i) Move(values[i], start, end, float(after - i) / length);
    });
}

// Wraps any number into 0 to last - 1, since the last frame repeats the first. With last = 30, -3
// gives 27 and 30 gives 0.
int GetLoopStart(const CModelDocAnimStartLoop& markup, int last) {
    return last > 0 ? (markup.m_nStartLoopFrame % last + last) % last : 0;
}

// The last frame of a loop is its first one again.
void StartLoop(const CModelDocAnimStartLoop& markup, AnimationWork_t& work) {
    const int last = work.frames.GetFrameCount() - 1, start = GetLoopStart(markup, last);
    if (!start) return;
    ForEachStream(work.frames, [&](auto values) {
        // The repeated last frame stays out of the rotation and is then copied anew: with start 1,
        // A B C D A becomes B C D A B.
        std::ranges::rotate(values.first(last), values.begin() + start);
        values[last] = values[0];
    });
    if (work.motion.empty()) return;
    const CUtlVector<PositionAndYaw_t> before = work.motion;
    // Frames past the old end continue from the motion of a whole loop, and everything is then
    // made relative to the new start. At 10 units a frame with last = 4 and start = 1, the last
    // frame gets 40 + 10 - 10 = 40, and the first gets zero.
    for (int frame = 0; frame <= last; ++frame) {
        const int from = start + frame;
        const PositionAndYaw_t place =
            from <= last ? before[from] : ConcatPositionYaw(before[last], before[from - last]);
        work.motion[frame] = ConcatPositionYaw(before[start].Inverse(), place);
    }
}

// --- All of them ----------------------------------------------------------------------------------------

template <auto Function> struct Call;
// Takes the node type from the function's first parameter, so functions for different nodes fit
// one pointer type. The cast is unchecked and relies on FindRow having matched the class.
template <class Node, void (*Function)(const Node&, AnimationWork_t&)> struct Call<Function> {
    static void Run(const CModelDocNode& node, AnimationWork_t& work) {
        Function(static_cast<const Node&>(node), work);
    }
};

// In their order, unless the animation asks for that of its nodes: a walk is turned before its motion is taken out,
// loops are smooth without it, and what is subtracted has none. Other markup says how the animation is played.
constexpr struct {
    // Must be the exact class that the function in the same row takes, because Call casts to it
    // without a check.
    const char* type;
    void (*apply)(const CModelDocNode& node, AnimationWork_t& work);
} kMarkup[] = {
    {"AnimForceBonePosition", Call<ForcePosition>::Run},
    {"AnimForceBonePositionRange", Call<ForcePositionInRange>::Run},
    {"AnimForceBoneSpin", Call<SpinBone>::Run},
    {"AnimForceBoneScale", Call<ForceScale>::Run},
    {"AnimForceBoneScaleLerp", Call<ForceScaleInRange>::Run},
    {"AnimForceBoneScaleSet", Call<ForceScaleSet>::Run},
    {"DiscardMotion", Call<DiscardMotion>::Run},
    {"AnimAlign", Call<Align>::Run},
    {"AnimOffset", Call<Offset>::Run},
    {"ExtractMotion", Call<ExtractMotion>::Run},
    {"AnimSubtract", Call<Subtract>::Run},
    {"AnimSubtractModelSpace", Call<SubtractInModel>::Run},
    {"AnimLinearDelta", Call<SubtractLine>::Run},
    {"AnimSmoothLoop", Call<SmoothLoop>::Run},
    {"AnimStartLoop", Call<StartLoop>::Run},
};

auto FindRow(const CModelDocNode* node) {
    return std::ranges::find_if(kMarkup, [&](const auto& row) { return node->IsExactClass(row.type); });
}

CUtlVector<CModelDocAnimMarkupBase*> GetMarkup(const CModelDocAnim& animation) {
    return animation.GetChildrenOfType<CModelDocAnimMarkupBase>(ModelDocDepth::Folders, FIND_ENABLED);
}

} // namespace

// Several such nodes rotate the frames one after another, so their starts add up: 20 and 25 with
// last = 30 give 15.
int GetLoopStart(const CModelDocAnimBaseParams& animation, int last) {
    int start = 0;
    for (const auto* moved : animation.GetChildrenOfType<CModelDocAnimStartLoop>(ModelDocDepth::Folders, FIND_ENABLED))
        start += GetLoopStart(*moved, last);
    return last > 0 ? start % last : 0;
}

bool ChangesFrames(const CModelDocNode& markup) { return FindRow(&markup) != std::end(kMarkup); }

// Covers the nodes whose functions call FindOther. A new one that reads another animation must be
// added here too. Names can occur more than once.
CUtlVector<CUtlString> GetComparedAnimations(const CModelDocAnim& animation) {
    CUtlVector<CUtlString> names;
    for (const CModelDocNode* node : GetMarkup(animation)) {
        if (const auto* align = dynamic_cast<const CModelDocAnimAlign*>(node))
            names.push_back(align->m_sAlignToAnimName);
        if (const auto* subtract = dynamic_cast<const CModelDocAnimSubtract*>(node))
            names.push_back(subtract->m_sAnimName);
        if (const auto* inModel = dynamic_cast<const CModelDocAnimSubtractModelSpace*>(node))
            names.push_back(inModel->m_sAnimName);
    }
    return names;
}

CUtlVector<PositionAndYaw_t> ApplyFrameMarkup(const CModelDocAnim& animation, const CModelDoc& others,
                                              CAnimFrameData& frames, CModelDocErrorList& errors) {
    CUtlVector<CModelDocAnimMarkupBase*> nodes = GetMarkup(animation);
    // Forced bones share the first stage, and the stable sort keeps their order, so a later node
    // overwrites an earlier one. Nodes without a row sort to the end and are passed over in the
    // loop.
    const auto getStage = [&](const CModelDocNode* node) { // of several forced bones, the last one counts
        return std::string_view(node->GetTypeName()).starts_with("AnimForceBone") ? std::begin(kMarkup) : FindRow(node);
    };
    if (!animation.m_bAnimMarkupOrdered) std::ranges::stable_sort(nodes, {}, getStage);
    CUtlVector<PositionAndYaw_t> motion;
    // Holds a reference to motion, so what the functions write there is what gets returned. It
    // stays empty if no motion is extracted.
    AnimationWork_t work{animation, others, frames, motion, errors};
    for (const CModelDocNode* node : nodes)
        if (const auto* row = FindRow(node); row != std::end(kMarkup)) row->apply(*node, work);
    return motion;
}
