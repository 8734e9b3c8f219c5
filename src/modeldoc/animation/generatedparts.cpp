#include "generatedparts.h"

#include "modeldoc/animation/animsettings.h"
#include "modeldoc/editorsupport.h"
#include "morv0/keyvalues.h"

CModelDocAnimFile& AddHiddenFile(CModelDocNode& folder, const char* name, const CUtlString& file, int start, int end) {
    auto& part = AddPart<CModelDocAnimFile>(folder, name);
    part.m_SourceFilename = file;
    part.m_nStartFrame = start;
    part.m_nEndFrame = end;
    part.m_bHidden = true;
    return part;
}

void AddSubtraction(CModelDocAnimFile& part, const CModelDocAnimFile& reference) {
    AddPart<CModelDocAnimSubtract>(part).m_sAnimName = reference.GetName();
}

void AddSplineDelta(CModelDocAnimFile& part) { AddPart<CModelDocAnimLinearDelta>(part).m_bSpline = true; }

void AddAutoCycle(CModelDocAnimFile& part) {
    AddPart<CModelDocAnimCycleOverride>(part).m_eCycleType = AnimCycleType_t::AutoCycle;
}

void AddSmoothLoop(CModelDocAnimFile& part) {
    auto& loop = AddPart<CModelDocAnimSmoothLoop>(part);
    loop.m_nFramesFromEnd = loop.m_nFramesFromStart = 2;
}

void AddBlendLayer(CModelDocEmptyAnim& animation, const CModelDocAnimFile& part, const BlendRange_t& range) {
    auto& layer = AddPart<CModelDocAnimBlendLayer>(animation);
    layer.m_sAnimName = part.GetName();
    layer.m_nStartFrame = range.start;
    layer.m_nPeakFrame = range.peak;
    layer.m_nTailFrame = range.tail;
    layer.m_nEndFrame = range.end;
    layer.m_bSpline = range.isSpline;
    layer.m_bXFade = range.isCrossfade;
}

void AddFootLock(CModelDocEmptyAnim& animation, const char* ikChain) {
    if (!FindModelDocNodeType("AnimIkLockLocal")) return; // not every game has it
    AddPart<CModelDocAnimIkLockLocal>(animation).m_sIkChainName = ikChain;
}

void AddGesturonKeys(CModelDocEmptyAnim& animation, const KeyValues& keys) {
    std::string text;
    keys.SaveToText(&text);
    AddPart<CModelDocRawGameKeys>(animation).m_sKeyValueText = text;
}

std::optional<int> CountFramesOfFile(IModelDocCompileContext& context, const CUtlString& file,
                                     CModelDocErrorList& errors) {
    const CModelDocCompileSource source(context, file.Get(), MODELDOC_LOAD_ANIMATIONS, &errors);
    const CModelDocAnim* take = source.GetDocument() ? GetOnlyAnimation(source.GetDocument(), errors) : nullptr;
    if (!take) return {};
    return take->m_Frames.GetFrameCount();
}

int ReferToAnimationFile(const CUtlString& name, CUtlString* out) {
    constexpr int kAnimationSource = 1;
    if (out) *out = name;
    return kAnimationSource;
}

void AskForAnimationFile(KeyValues3& prompts) {
    AskForFile(prompts, "Pick the source animation file", "source_filename", EDIT_ANIMATION_FILE, true);
}
