/*
 * Expands a gesture node into a hidden set of clips from one source file and a composed animation
 * that blends them back together. The author's marked frames become an array, and constant tables
 * say between which marks each clip is cut, what kind of clip it is and where it blends in and
 * out. PrepareCompile settles the marks, makes a reference clip of the first frame, then the clips
 * of the chosen table, and stacks them as layers in the order of their layer numbers. Foot locks
 * and keys for the facial-animation tool follow. Left and right variants are added as further
 * gesture nodes.
 */
#include "generatedparts.h"
#include "modeldoc/animation/generators.h"
#include "morv0/keyvalues.h"

#include <numeric>

ENUM_ROWS(AnimGestureType_t, GESTURE_TYPES, .anyCase = true)
MODEL_NODE(AnimGesture, CModelDocAnimGesture, CModelDocAnimBase, .parents = {"AnimationList"}, .icon = "animgesture",
           .description = "Node that resolves into an auto-generated collection of gesture animations and composed "
                          "final sequence for use in gesturon etc.",
           .expands = MODELDOC_WITH_GESTURES)

int CModelDocAnimGesture::GetSourceReference(CUtlString* file) const {
    return ReferToAnimationFile(m_SourceFilename, file);
}

void CModelDocAnimGesture::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAnimationFileWizardStep(steps);
}

// --- The parts of a gesture -----------------------------------------------------------------------------

namespace {

// The frames that its author has marked.
enum Mark : uint8_t { FIRST, IN, ACCENT, LOOP, END, OUT, LAST, MARK_COUNT };
// Which bones a part moves.
enum Bones : uint8_t { SPINE, ARMS, ALL, HEAD };
// The row is the gesture type and the column the Bones value, so the order of both enums matters.
// A Left gesture's part for ALL, for instance, takes row 1, column 2: "gesture_fullbodyleftarm".
constexpr const char* kWeightLists[][4] = {
    {"gesture_spine_only", "gesture_arms_only", "gesture_fullbody", ""},
    {"gesture_spine_only", "gesture_leftarmonly", "gesture_fullbodyleftarm", ""},
    {"gesture_spine_only", "gesture_rightarmonly", "gesture_fullbodyrightarm", ""},
    {"", "", "", "gesture_head"},
};
// Also the index into kSuffixes in AddGesturePart, so a new kind needs a suffix at the same place.
// Everything but POSES is marked as a delta.
enum Kind : uint8_t {
    POSES,
    OFFSETS, // from the first frame
    CHANGES, // beside the way from the part's first frame to its last
};

// One row describes one clip twice over: `start` and `end` say which frames of the source file it
// is cut from, and `from`, `peak`, `tail` and `to` say when it plays in the composed animation.
// All are marks, not frame numbers, so the same tables serve any gesture.
struct GesturePart_t {
    const char* name;
    Kind kind;
    Bones bones;
    // The defaults let a short row such as that of "_zero" stand for frame 0 alone.
    Mark start = FIRST, end = FIRST;
    bool loops = false;
    // When it plays, above the layers with a smaller number.
    int layer = 0;
    // Fades in between `from` and `peak`, is fully on until `tail` and has faded out at `to`.
    // Where two of them are equal, that fade has no length.
    Mark from = FIRST, peak = FIRST, tail = FIRST, to = FIRST;
    bool isSpline = false, isCrossfade = false;
};

// Rows stand in the order in which clips are made; the layer number alone decides the stacking.
// The numbers 0 to 11 must each occur once. With marks IN 10, LOOP 20, END 40 and OUT 50,
// "_loopFrameArms" is frame 20 alone, fading in from 10 to 20, held until 40 and gone by 50, while
// "_loopDelta" adds the movement of frames 20 to 40 over the same time.
constexpr GesturePart_t kArmParts[] = {
    {"_inDelta", CHANGES, ALL, FIRST, IN, false, 6, FIRST, FIRST, IN, IN, false, false},
    {"_inFrameArms", POSES, ARMS, IN, IN, false, 0, FIRST, IN, IN, LOOP, true, true},
    {"_InFrameSpine", OFFSETS, SPINE, IN, IN, false, 1, FIRST, IN, IN, LOOP, true, false},
    {"_inLoopDelta", CHANGES, ALL, IN, LOOP, false, 7, IN, IN, LOOP, LOOP, false, false},
    {"_loopFrameArms", POSES, ARMS, LOOP, LOOP, false, 2, IN, LOOP, END, OUT, true, true},
    {"_loopFrameSpine", OFFSETS, SPINE, LOOP, LOOP, false, 3, IN, LOOP, END, OUT, true, false},
    {"_loopDelta", CHANGES, ALL, LOOP, END, true, 8, IN, LOOP, END, OUT, true, false},
    {"_outLoopDelta", CHANGES, ALL, END, OUT, false, 9, END, END, OUT, OUT, false, false},
    {"_outFrameArms", POSES, ARMS, OUT, OUT, false, 4, END, OUT, OUT, LAST, true, false},
    {"_outFrameSpine", OFFSETS, SPINE, OUT, OUT, false, 5, END, OUT, OUT, LAST, true, false},
    {"_outDelta", CHANGES, ALL, OUT, LAST, false, 10, OUT, OUT, LAST, LAST, false, false},
    {"_accent", CHANGES, ALL, ACCENT, LOOP, false, 11, IN, IN, LOOP, LOOP, false, false},
};
// No row uses OUT: the loop fades from END to LAST instead. Arms and spine play the loop's frames
// themselves here, rather than one held frame with a looping delta on top.
constexpr GesturePart_t kArmPartsWithoutOutro[] = {
    {"_inFrameArms", POSES, ARMS, IN, IN, false, 0, FIRST, IN, IN, LOOP, true, true},
    {"_InFrameSpine", OFFSETS, SPINE, IN, IN, false, 1, FIRST, IN, IN, LOOP, true, false},
    {"_inDelta", CHANGES, ALL, FIRST, IN, false, 4, FIRST, FIRST, IN, IN, false, false},
    {"_loopArms", POSES, ARMS, LOOP, END, true, 2, IN, LOOP, END, LAST, true, false},
    {"_loopSpine", OFFSETS, SPINE, LOOP, END, true, 3, IN, LOOP, END, LAST, true, false},
    {"_accent", CHANGES, ALL, ACCENT, LOOP, false, 5, IN, IN, LOOP, LOOP, false, false},
};
// The head has no held pose at IN: a single delta leads from the first frame to the loop.
constexpr GesturePart_t kHeadParts[] = {
    {"_inDelta", CHANGES, HEAD, FIRST, LOOP, false, 0, FIRST, FIRST, LOOP, LOOP, false, false},
    {"_loopDelta", OFFSETS, HEAD, LOOP, END, true, 1, FIRST, LOOP, END, OUT, true, false},
    {"_outDelta", CHANGES, HEAD, OUT, LAST, false, 2, OUT, OUT, END, LAST, false, false},
    {"_accent", CHANGES, ALL, ACCENT, LOOP, false, 3, IN, IN, LOOP, LOOP, false, false},
};
// As with the arms, the loop itself fades out from END to LAST when there is no outro.
constexpr GesturePart_t kHeadPartsWithoutOutro[] = {
    {"_inDelta", CHANGES, HEAD, FIRST, LOOP, false, 0, FIRST, FIRST, LOOP, LOOP, false, false},
    {"_loopDelta", OFFSETS, HEAD, LOOP, END, true, 1, FIRST, LOOP, END, LAST, true, false},
    {"_accent", CHANGES, ALL, ACCENT, LOOP, false, 2, IN, IN, LOOP, LOOP, false, false},
};

std::span<const GesturePart_t> GetParts(const CModelDocAnimGesture& gesture) {
    // The tables are arrays of different lengths, so one branch is made a span explicitly and the
    // other converts to it. They are constants of the whole program, so the span stays valid after
    // the return.
    if (gesture.m_nGestureType != AnimGestureType_t::Head)
        return gesture.m_bIgnoreOutro ? std::span<const GesturePart_t>(kArmPartsWithoutOutro) : kArmParts;
    return gesture.m_bIgnoreOutro ? std::span<const GesturePart_t>(kHeadPartsWithoutOutro) : kHeadParts;
}

// `zero`: the part that the others are compared with; null for itself. An end of -1 is the last frame of the file.
CModelDocAnimFile* AddGesturePart(ModelDocCompileExpansion& out, const CModelDocAnimGesture& gesture,
                                  CModelDocNode& folder, const GesturePart_t& row, std::span<const int> marks,
                                  int lastFrame, const CModelDocAnimFile* zero) {
    // Indexed by Kind. A gesture "wave" gets "wave_inFrameArms" for a pose,
    // "wave_InFrameSpine_delta" for an offset and "wave_loopDelta_spline_delta" for a change.
    constexpr const char* kSuffixes[] = {"", "_delta", "_spline_delta"};
    const auto name = CUtlString::CreateFormatted("%s%s%s", gesture.GetName(), row.name, kSuffixes[row.kind]);
    CModelDocAnimFile* part =
        AddHiddenFile(out, folder, name.Get(), gesture.m_SourceFilename, marks[row.start], marks[row.end]);
    if (!part) return nullptr;
    part->m_sWeightListName = kWeightLists[int(gesture.m_nGestureType)][row.bones];
    part->m_bDelta = row.kind != POSES;
    part->m_bLooping = row.loops;
    // Only looping parts take the gesture's frame rate; the others keep the default of the node.
    if (row.loops) part->m_flFrameRate = float(gesture.m_nLoopFPS);
    if (row.loops && gesture.m_bAutoCycle && !AddAutoCycle(out, *part)) return nullptr;
    // `zero` is dereferenced here, so it may be null only for a row that isn't OFFSETS, as is the
    // case for the reference part itself.
    if (row.kind == OFFSETS && !AddSubtraction(out, *part, *zero)) return nullptr;
    // The comparisons below need a real frame number; -1 would fail them both. In a file of 41
    // frames, an end of -1 counts as 40.
    const int end = part->m_nEndFrame < 0 ? lastFrame : part->m_nEndFrame;
    if (row.kind == CHANGES && end > 2 && !AddSplineDelta(out, *part)) return nullptr;
    if (row.kind == CHANGES && row.loops && end >= 5 && !AddSmoothLoop(out, *part)) return nullptr;
    return part;
}

} // namespace

// On success the gesture is replaced by the composed animation. Any part that can't be made ends
// the whole expansion as failed, since a layer without its clip would have nothing to play.
ModelDocCompileStatus_t CModelDocAnimGesture::PrepareCompile(IModelDocMeshFileLoader& context,
                                                             ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);
    // The source file is read here only if the author hasn't set the last frame.
    const std::optional<int> frameCount =
        m_nLastFrame != -1 ? m_nLastFrame : CountFramesOfFile(context, m_SourceFilename, out.GetErrors());
    if (!frameCount) return MODELDOC_COMPILE_FAILED;
    const int lastFrame = m_nLastFrame != -1 ? m_nLastFrame : *frameCount - 1;
    // Stored in the node itself, because the marks and the keys below both read it. In frame 10
    // and loop start 21 give 15: std::midpoint rounds towards its first argument.
    if (m_nAccentFrame == -1) Set(&CModelDocAnimGesture::m_nAccentFrame, std::midpoint(m_nInFrame, m_nLoopStartFrame));

    auto* folder =
        AddPart<CModelDocFolder>(out, *GetParent(), CUtlString::CreateFormatted("%s_folder", GetName()).Get());
    if (!folder) return MODELDOC_COMPILE_FAILED;
    // Indexed by Mark, so the order has to be that of the enum. The accent frame must be settled
    // before this, as its value is copied.
    const int marks[MARK_COUNT] = {
        0, m_nInFrame, m_nAccentFrame, m_nLoopStartFrame, m_nLoopEndFrame, m_nOutFrame, m_nLastFrame};
    // Made before all others because the OFFSETS parts subtract it by name. It gets no layer and
    // is never played by the composed animation.
    const CModelDocAnimFile* zero =
        AddGesturePart(out, *this, *folder, {"_zero", POSES, SPINE}, marks, lastFrame, nullptr);
    if (!zero) return MODELDOC_COMPILE_FAILED;
    const std::span<const GesturePart_t> parts = GetParts(*this);
    // Sized beforehand because the rows don't come in layer order: the first arm row, "_inDelta",
    // goes to slot 6 and the second to slot 0. A number used twice would leave another slot with
    // null pointers, which the loop over the layers dereferences, and one beyond the table's size
    // would write outside the vector.
    std::vector<std::pair<const GesturePart_t*, const CModelDocAnimFile*>> layers(parts.size());
    for (const GesturePart_t& row : parts) {
        const CModelDocAnimFile* part = AddGesturePart(out, *this, *folder, row, marks, lastFrame, zero);
        if (!part) return MODELDOC_COMPILE_FAILED;
        layers[row.layer] = {&row, part};
    }

    // Members of this gesture are still read further down, so it has to stay alive after being
    // replaced.
    auto* composed = out.Replace<CModelDocEmptyAnim>(*this, GetParent());
    if (!composed) return MODELDOC_COMPILE_FAILED;
    composed->Set(&CModelDocEmptyAnim::m_nFrameCount, *frameCount);
    // Goes by layer number, not by table order, so the deltas land above the poses that they
    // change.
    for (const auto& [row, part] : layers) {
        const BlendRange_t range{
            marks[row->from], marks[row->peak], marks[row->tail], marks[row->to], row->isSpline, row->isCrossfade};
        if (!AddBlendLayer(out, *composed, *part, range)) return MODELDOC_COMPILE_FAILED;
    }
    // These chain names are fixed, so the model has to use the same ones for its legs.
    for (const char* leg : {"left_leg_IKChain", "right_leg_IKChain"})
        if (!AddFootLock(out, *composed, leg)) return MODELDOC_COMPILE_FAILED;

    KeyValues keys("gesturon");
    keys.SetString("type", "gesture");
    // The values "loop", "end", "in" and "out" are names of the tags set below; rename them
    // together.
    keys.SetString("startloop", "loop");
    keys.SetString("endloop", "end");
    keys.SetString("entrytag", "in");
    keys.SetString("exittags", "out");
    keys.SetInt("thumbnail_frame", m_nAccentFrame);
    keys.SetInt("tags/in", m_nInFrame);
    keys.SetInt("tags/accent", m_nAccentFrame);
    keys.SetInt("tags/loop", m_nLoopStartFrame);
    keys.SetInt("tags/end", m_nLoopEndFrame);
    // Left out just for a head gesture that ignores its outro; arm gestures keep the tag either
    // way.
    if (!m_bIgnoreOutro || m_nGestureType != AnimGestureType_t::Head) keys.SetInt("tags/out", m_nOutFrame);
    if (!AddGesturonKeys(out, *composed, keys)) return MODELDOC_COMPILE_FAILED;

    // Handed over only now, when the layers, locks and keys are complete, so a failure above
    // doesn't produce a half-built animation.
    out.Produce(composed);
    out.Produce(folder);
    if (m_bCreateLeft && !AddCopy(out, composed->GetName(), "_left", AnimGestureType_t::Left))
        return MODELDOC_COMPILE_FAILED;
    if (m_bCreateRight && !AddCopy(out, composed->GetName(), "_right", AnimGestureType_t::Right))
        return MODELDOC_COMPILE_FAILED;
    return MODELDOC_COMPILE_PRODUCED;
}

// The host finds and expands it like any other gesture.
CModelDocNode* CModelDocAnimGesture::AddCopy(ModelDocCompileExpansion& out, const char* name, const char* suffix,
                                             AnimGestureType_t type) const {
    auto* copy = AddPart<CModelDocAnimGesture>(out, *GetParent(), (CUtlString(name) + suffix).c_str());
    if (!copy) return nullptr;
    // Copies the type and the flags too, so the lines below must come after it. With its flags
    // still set, the copy would create copies of its own when expanded, and so on without end.
    copy->CopyFrom(*this, 0);
    copy->m_nGestureType = type;
    copy->m_bCreateLeft = copy->m_bCreateRight = false;
    return copy;
}
