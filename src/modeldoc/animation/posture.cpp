/*
 * Turns one posture node into a set of partial animations cut from its source file, and an empty
 * animation that layers them. PrepareCompile settles the frame marks, puts the in, loop and out
 * parts in a folder, then replaces the node by the composed animation and gives it blend layers,
 * foot locks and gesturon keys. The parts have to exist before the layers, which refer to them. A
 * helper that fails ends the whole compile.
 */
#include "generatedparts.h"
#include "modeldoc/animation/generators.h"
#include "morv0/keyvalues.h"

MODEL_NODE(AnimPosture, CModelDocAnimPosture, CModelDocAnimBase, .parents = {"AnimationList"}, .icon = "animposture",
           .description = "Node that resolves into an auto-generated collection of posture animations and composed "
                          "final sequence for use in gesturon etc.",
           .expands = MODELDOC_WITH_POSTURES)

int CModelDocAnimPosture::GetSourceReference(CUtlString* file) const {
    return ReferToAnimationFile(m_SourceFilename, file);
}

void CModelDocAnimPosture::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAnimationFileWizardStep(steps);
}

ModelDocCompileStatus_t CModelDocAnimPosture::PrepareCompile(IModelDocMeshFileLoader& context,
                                                             ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);
    // A given last frame also serves as the frame count, so the file isn't counted then. With -1
    // it is, and a failed count ends the compile.
    const std::optional<int> frameCount =
        m_nLastFrame != -1 ? m_nLastFrame : CountFramesOfFile(context, m_SourceFilename, out.GetErrors());
    if (!frameCount) return MODELDOC_COMPILE_FAILED;
    // Without marks, the loop is the whole animation.
    const int loopStart = std::max(m_nLoopStartFrame, 0);
    // A file of 36 frames without a last frame gives 35 here, and a negative loop end falls back
    // to that.
    const int lastFrame = m_nLastFrame != -1 ? m_nLastFrame : *frameCount - 1;
    const int loopEnd = m_nLoopEndFrame < 0 ? lastFrame : m_nLoopEndFrame;

    const CUtlString name = GetName(); // which the composed animation gets
    const auto addFile = [&](CModelDocNode& folder, const char* suffix, int start, int end) {
        const auto fileName = CUtlString::CreateFormatted("@%s%s", name.Get(), suffix);
        return AddHiddenFile(out, folder, fileName.Get(), m_SourceFilename, start, end);
    };
    const auto addTransition =
        [&](CModelDocNode& folder, const char* suffix, int start, int end) -> const CModelDocAnimFile* {
        CModelDocAnimFile* part = addFile(folder, suffix, start, end);
        if (!part || !AddSplineDelta(out, *part)) return nullptr;
        if (!m_bWithHands) part->m_sWeightListName = "posture_nohands";
        part->m_bDelta = true;
        return part;
    };

    auto* folder = AddPart<CModelDocFolder>(out, *GetParent(), (name + "_folder").c_str());
    if (!folder) return MODELDOC_COMPILE_FAILED;
    // Neighbouring parts share their boundary frame: a loop of 21 to 30 and a last frame of 40
    // give 0-21, 21-30 and 30-40.
    const CModelDocAnimFile* in = addTransition(*folder, "_in_spline_delta", 0, loopStart);
    CModelDocAnimFile* loop = in ? addFile(*folder, "_loop", loopStart, loopEnd) : nullptr;
    if (!loop) return MODELDOC_COMPILE_FAILED;
    if (m_bAdditive) {
        loop->m_bDelta = true;
        // The name of the loop has its @ already, so "@sit_loop" leads to "@@sit_loop_zero". That
        // part is frame 0 alone, which is then subtracted from the loop.
        const CUtlString zeroName = CUtlString::CreateFormatted("@%s_zero", loop->GetName());
        const CModelDocAnimFile* zero = AddHiddenFile(out, *folder, zeroName.Get(), m_SourceFilename, 0, 0);
        if (!zero || !AddSubtraction(out, *loop, *zero)) return MODELDOC_COMPILE_FAILED;
    }
    loop->m_bLooping = true;
    loop->m_flFrameRate = float(m_nLoopFPS);
    if (m_bAutoCycle && !AddAutoCycle(out, *loop)) return MODELDOC_COMPILE_FAILED;
    if (loop->m_nEndFrame > 4 && !AddSmoothLoop(out, *loop)) return MODELDOC_COMPILE_FAILED;
    // The last frame goes in as it is: -1 stands for the end of the file in the part as well.
    const CModelDocAnimFile* outro = addTransition(*folder, "_out_spline_delta", loopEnd, m_nLastFrame);
    auto* composed = outro ? out.Replace<CModelDocEmptyAnim>(*this, GetParent()) : nullptr;
    if (!composed) return MODELDOC_COMPILE_FAILED;

    composed->Set(&CModelDocEmptyAnim::m_nFrameCount, *frameCount);
    // The numbers are start, peak, tail and end. With the marks above, the loop gets 0, 21, 30, 40
    // and so ramps up and down, while in (0, 0, 21, 21) and out (30, 30, 40, 40) have no ramps.
    if (!AddBlendLayer(out, *composed, *loop, {0, loopStart, loopEnd, m_nLastFrame, true}) ||
        !AddBlendLayer(out, *composed, *in, {0, 0, loopStart, loopStart}) ||
        !AddBlendLayer(out, *composed, *outro, {loopEnd, loopEnd, m_nLastFrame, m_nLastFrame}) ||
        (m_bLockLeftFoot && !AddFootLock(out, *composed, "left_leg_IKChain")) ||
        (m_bLockRightFoot && !AddFootLock(out, *composed, "right_leg_IKChain")))
        return MODELDOC_COMPILE_FAILED;

    KeyValues keys("gesturon");
    keys.SetString("type", "posture");
    keys.SetString("endmatch", "loop");
    keys.SetInt("thumbnail_frame", m_nLoopStartFrame);
    keys.SetInt("tags/apex", m_nApexFrame);
    keys.SetInt("tags/loop", m_nLoopStartFrame);
    keys.SetInt("tags/end", m_nLoopEndFrame);
    if (!AddGesturonKeys(out, *composed, keys)) return MODELDOC_COMPILE_FAILED;

    // The composed animation comes first and the folder second; the tests pick them by these
    // places.
    out.Produce(composed);
    return out.Produce(folder);
}
