#include "generatedparts.h"
#include "modeldoc/animation/generators.h"
#include "morv0/keyvalues.h"

MODEL_NODE(AnimPosture, CModelDocAnimPosture, CModelDocAnimBase, .parents = {"AnimationList"}, .icon = "animposture",
           .description = "Node that resolves into an auto-generated collection of posture animations and composed "
                          "final sequence for use in gesturon etc.")

int CModelDocAnimPosture::GetSourceReference(CUtlString* file) const {
    return ReferToAnimationFile(m_SourceFilename, file);
}

void CModelDocAnimPosture::PickInitialValues(KeyValues3& prompts) const { AskForAnimationFile(prompts); }

ModelDocCompileStatus_t CModelDocAnimPosture::PrepareCompile(IModelDocCompileContext& context,
                                                             ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);
    const std::optional<int> frameCount =
        m_nLastFrame != -1 ? m_nLastFrame : CountFramesOfFile(context, m_SourceFilename, out.GetErrors());
    if (!frameCount) return MODELDOC_COMPILE_FAILED;

    const auto makeName = [](const char* name, const char* suffix) {
        return CUtlString::CreateFormatted("@%s%s", name, suffix);
    };
    auto& folder = AddPart<CModelDocFolder>(*GetParent(), CUtlString::CreateFormatted("%s_folder", GetName()).Get());
    const auto addTransition = [&](const char* suffix, int start, int end) -> const CModelDocAnimFile& {
        auto& part = AddHiddenFile(folder, makeName(GetName(), suffix).Get(), m_SourceFilename, start, end);
        if (!m_bWithHands) part.m_sWeightListName = "posture_nohands";
        part.m_bDelta = true;
        AddSplineDelta(part);
        return part;
    };

    const CModelDocAnimFile& in = addTransition("_in_spline_delta", 0, m_nLoopStartFrame);
    auto& loop =
        AddHiddenFile(folder, makeName(GetName(), "_loop").Get(), m_SourceFilename, m_nLoopStartFrame, m_nLoopEndFrame);
    if (m_bAdditive) {
        loop.m_bDelta = true;
        AddSubtraction(loop, AddHiddenFile(folder, makeName(loop.GetName(), "_zero").Get(), m_SourceFilename, 0, 0));
    }
    loop.m_bLooping = true;
    loop.m_flFrameRate = float(m_nLoopFPS);
    if (m_bAutoCycle) AddAutoCycle(loop);
    if (loop.m_nEndFrame > 4) AddSmoothLoop(loop);
    const CModelDocAnimFile& outro = addTransition("_out_spline_delta", m_nLoopEndFrame, m_nLastFrame);

    auto& composed = AddPart<CModelDocEmptyAnim>(*GetParent());
    composed.Set(&CModelDocEmptyAnim::m_nFrameCount, *frameCount);
    AddBlendLayer(composed, loop, {0, m_nLoopStartFrame, m_nLoopEndFrame, m_nLastFrame, true});
    AddBlendLayer(composed, in, {0, 0, m_nLoopStartFrame, m_nLoopStartFrame});
    AddBlendLayer(composed, outro, {m_nLoopEndFrame, m_nLoopEndFrame, m_nLastFrame, m_nLastFrame});
    if (m_bLockLeftFoot) AddFootLock(composed, "left_leg_IKChain");
    if (m_bLockRightFoot) AddFootLock(composed, "right_leg_IKChain");

    KeyValues keys("gesturon");
    keys.SetString("type", "posture");
    keys.SetString("endmatch", "loop");
    keys.SetInt("thumbnail_frame", m_nLoopStartFrame);
    keys.SetInt("tags/apex", m_nApexFrame);
    keys.SetInt("tags/loop", m_nLoopStartFrame);
    keys.SetInt("tags/end", m_nLoopEndFrame);
    AddGesturonKeys(composed, keys);

    composed.TakeChildrenFrom(*this);
    out.Produce(&composed);
    return out.Produce(&folder);
}
