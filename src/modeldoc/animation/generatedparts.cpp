/*
 * Small builders with which the generator nodes put together their compiled animations. Each adds
 * one node below a given parent through AddPart, fills in its members and passes a null on when
 * the node couldn't be made, so a caller need only test the result and stop. Subtractions and
 * blend layers refer to other animations by name, so the part they mention has to be made and
 * named first. The remaining helpers count the frames of a source file and give the generators a
 * common answer about which file they use.
 */
#include "generatedparts.h"

#include "modeldoc/animation/animsettings.h"
#include "modeldoc/editorsupport.h"
#include "morv0/keyvalues.h"

// Frame numbers are stored as given, without a check; an end of -1 is passed on as it is.
CModelDocAnimFile* AddHiddenFile(ModelDocCompileExpansion& out, CModelDocNode& folder, const char* name,
                                 const CUtlString& file, int start, int end) {
    auto* part = AddPart<CModelDocAnimFile>(out, folder, name);
    if (!part) return nullptr;
    part->m_SourceFilename = file;
    part->m_nStartFrame = start;
    part->m_nEndFrame = end;
    part->m_bHidden = true;
    return part;
}

CModelDocNode* AddSubtraction(ModelDocCompileExpansion& out, CModelDocAnimFile& part,
                              const CModelDocAnimFile& reference) {
    auto* subtraction = AddPart<CModelDocAnimSubtract>(out, part);
    // Copies the name at this moment, so the reference must not be renamed afterwards.
    if (subtraction) subtraction->m_sAnimName = reference.GetName();
    return subtraction;
}

CModelDocNode* AddSplineDelta(ModelDocCompileExpansion& out, CModelDocAnimFile& part) {
    auto* delta = AddPart<CModelDocAnimLinearDelta>(out, part);
    // There is no separate node type for this: a linear delta with its spline flag set does it.
    if (delta) delta->m_bSpline = true;
    return delta;
}

CModelDocNode* AddAutoCycle(ModelDocCompileExpansion& out, CModelDocAnimFile& part) {
    auto* cycle = AddPart<CModelDocAnimCycleOverride>(out, part);
    if (cycle) cycle->m_eCycleType = AnimCycleType_t::AutoCycle;
    return cycle;
}

CModelDocNode* AddSmoothLoop(ModelDocCompileExpansion& out, CModelDocAnimFile& part) {
    auto* loop = AddPart<CModelDocAnimSmoothLoop>(out, part);
    // Takes two frames from either end of the loop, so callers should ask for this only when the
    // animation is long enough.
    if (loop) loop->m_nFramesFromEnd = loop->m_nFramesFromStart = 2;
    return loop;
}

CModelDocNode* AddBlendLayer(ModelDocCompileExpansion& out, CModelDocEmptyAnim& animation,
                             const CModelDocAnimFile& part, const BlendRange_t& range) {
    auto* layer = AddPart<CModelDocAnimBlendLayer>(out, animation);
    if (!layer) return nullptr;
    // The layer knows its part by name, while the frames of `range` count in the composed
    // animation, not in the part.
    layer->m_sAnimName = part.GetName();
    layer->m_nStartFrame = range.start;
    layer->m_nPeakFrame = range.peak;
    layer->m_nTailFrame = range.tail;
    layer->m_nEndFrame = range.end;
    layer->m_bSpline = range.isSpline;
    layer->m_bXFade = range.isCrossfade;
    return layer;
}

bool AddFootLock(ModelDocCompileExpansion& out, CModelDocEmptyAnim& animation, const char* ikChain) {
    // True here means "carry on": a game without the node type gets no lock, but its compile
    // doesn't fail for that. False is left for a node that couldn't be made.
    if (!FindModelDocNodeType("AnimIkLockLocal")) return true; // not every game has it
    auto* lock = AddPart<CModelDocAnimIkLockLocal>(out, animation);
    if (lock) lock->m_sIkChainName = ikChain;
    return lock;
}

CModelDocNode* AddGesturonKeys(ModelDocCompileExpansion& out, CModelDocEmptyAnim& animation, const KeyValues& keys) {
    auto* node = AddPart<CModelDocRawGameKeys>(out, animation);
    std::string text;
    // Stored as text, so the caller's keys may be a local that ends after the call.
    keys.SaveToText(&text);
    if (node) node->m_sKeyValueText = text;
    return node;
}

std::optional<int> CountFramesOfFile(IModelDocMeshFileLoader& context, const CUtlString& file,
                                     CModelDocErrorList& errors) {
    const CModelDocCompileSource source(context, file.Get(), MODELDOC_LOAD_ANIMATIONS, &errors);
    const CModelDocAnim* take = source.GetDocument() ? GetOnlyAnimation(source.GetDocument(), errors) : nullptr;
    if (!take) return {};
    // A count, not a frame number: 41 frames are numbered 0 to 40. It is returned by value because
    // `source`, which gave access to the animation, ends with this function.
    return take->m_Frames.GetFrameCount();
}

int ReferToAnimationFile(const CUtlString& name, CUtlString* out) {
    constexpr int kAnimationSource = 1;
    // A caller that wants just the kind of reference may pass null.
    if (out) *out = name;
    return kAnimationSource;
}

void AddAnimationFileWizardStep(CUtlVector<ModelDocWizardStep_t>& steps) {
    // "source_filename" is the key that each generator gives its source file field; the step fills
    // in the field by it.
    AddFileBrowseWizardStep(steps, "Pick the source animation file", "source_filename", EDIT_ANIMATION_FILE, true);
}
