/*
 * Makes animations out of other animations or the skeleton, at different stages of compiling. The
 * empty animation and the bind pose only write a description into the source table. The single
 * frame and the proxy act in GenerateData, where the one is replaced by a real animation and the
 * other hands its children to an existing one. A crossfade is made in two steps:
 * CreateFilteredAnim puts a copy without blended frames into the target, and FinishFilteredAnim
 * fills it in pass 1. Sources are found by name, so they have to exist before the step that uses
 * them.
 */
#include "modeldoc/animation/derivedanimations.h"

#include "animframes/frameranges.h"
#include "modeldoc/animation/animgraph.h"

#include <algorithm>

// Proxies have a set of names of their own, NAMES_ANIM_PROXY, since a proxy bears the same name as
// the animation it stands for.
MODEL_NODE(EmptyAnim, CModelDocEmptyAnim, CModelDocAnimBaseParams, .parents = {"AnimationList"}, .icon = "emptyanim",
           .description = "An empty animation, typically used as a container for a number of add/blend layers.\nShould "
                          "not be used with AnimGraph, use the \"Zero Pose\" node in AnimGraph instead.",
           .traits = MODELDOC_TRAIT_1, .forcedTraits = REPLACED_BY_ANIMGRAPH, .replacements = {"AnimReplacements"})
MODEL_NODE(AnimBindPose, CModelDocAnimBindPose, CModelDocAnimBaseParams, .parents = {"AnimationList"},
           .icon = "animbindpose", .description = "Creates an animation from the model's bind pose",
           .replacements = {"AnimReplacements"}, .expands = MODELDOC_WITH_ANIMATION_FILES)
MODEL_NODE(AnimFrame, CModelDocAnimFrame, CModelDocAnimBaseParams, .parents = {"AnimationList"}, .icon = "animframe",
           .description = "A single frame from a referenced animation", .traits = MODELDOC_TRAIT_1,
           .replacements = {"AnimReplacements"}, .expands = MODELDOC_WITH_ANIMATION_FRAMES)
MODEL_NODE(AnimCrossfade, CModelDocAnimCrossfade, CModelDocAnim, .icon = "animcrossfade",
           .description = "Generates a new animation which is a smooth blend from A to B")
MODEL_NODE(AnimProxy, CModelDocAnimProxy, CModelDocAnimMarkupTarget, .names = NAMES_ANIM_PROXY,
           .parents = {"AnimationList"}, .icon = "animproxy")
MODEL_NODE(AnimIncludeModel, CModelDocAnimIncludeModel, CModelDocNode, .parents = {"AnimationList"},
           .icon = "animincludemodel",
           .description = "Animations from the specified model will be loaded and merged into this model at runtime.  "
                          "Akin to QC's $includemodel")

// --- Without frames -------------------------------------------------------------------------------------

void CModelDocEmptyAnim::WriteSourceKeyValues(KeyValues3& table) const {
    KeyValues3& keyValues = *table.FindOrCreateMember("keyvalues");
    // Both numbers are at least 1 by the limits of their fields. The rate is an integer in the
    // node but goes out as a float, so 30 becomes 30.0.
    keyValues.SetMemberInt("numframes", m_nFrameCount);
    keyValues.SetMemberFloat("fps", float(m_nFrameRate));
}

void CModelDocEmptyAnim::Validate(CModelDocErrorList& errors, int pass) const {
    CModelDocAnimBaseParams::Validate(errors, pass);
    CheckAnimGraphReplacement(*this, "\"Zero Pose\" node", errors);
}

// Only a flag is written. The pose itself isn't computed here.
void CModelDocAnimBindPose::WriteSourceKeyValues(KeyValues3& table) const { table.SetMemberBool("bind_pose", true); }

bool CModelDocAnimIncludeModel::GetDisplayText(CUtlString* text, int) const {
    *text = K_UnqualifiedFileName(m_Model);
    return true;
}

// --- A frame --------------------------------------------------------------------------------------------

void CModelDocAnimFrame::Validate(CModelDocErrorList& errors, int pass) const {
    CModelDocAnimBaseParams::Validate(errors, pass);
    // A node without a name is left out, as it would otherwise match an empty source name and be
    // reported as its own source.
    if (*GetName() && K_stricmp_fast(GetName(), m_sSrcAnimName) == 0)
        errors.ReportError(this, "Animation references itself as the source animation");
    // A negative number matters only when the frame is chosen by number, since the field keeps its
    // value under the other types. The upper end depends on the frames of the source, so
    // GenerateData checks it.
    if (m_eFrameType == ModelDocFrameReference_t::Number && m_nFrame < 0)
        errors.ReportError(this,
                           "Invalid negative frame number :: %d, frames must be in [0, ...] range and refer to post "
                           "load/resolve frames",
                           m_nFrame);
}

ModelDocCompileStatus_t CModelDocAnimFrame::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    CModelDocErrorList& errors = out.GetErrors();
    // Looked up before Replace, so that a missing source fails while this node is still in place.
    const CModelDocAnim* source = FindAnimation(GetDocument(), m_sSrcAnimName.Get());
    if (!source) {
        errors.ReportError(this, "Cannot find source animation :: %s", m_sSrcAnimName.Get());
        return MODELDOC_COMPILE_FAILED;
    }
    // Lives until the function returns, so replacing, copying and producing all happen within it.
    const CModelDocSourceScope scope(*GetDocument(), this);
    auto* animation = out.Replace<CModelDocAnim>(*this);
    if (!animation) return MODELDOC_COMPILE_FAILED;

    animation->CopyFromAnim(*source, 0, CAnimFrameData::COPY_SETTINGS);
    // Comes after the copy from the source, so that this node's own data wins over the source's.
    // The qualified call copies just the part that belongs to CModelDocNode and leaves the
    // animation settings of the source alone.
    animation->CModelDocNode::CopyFrom(*this, 0);
    const int count = source->m_Frames.GetFrameCount();
    // With 10 frames in the source the last one is 9. With none it is -1, which the range test
    // below catches.
    const int frame = m_eFrameType == ModelDocFrameReference_t::FirstFrame  ? 0
                      : m_eFrameType == ModelDocFrameReference_t::LastFrame ? count - 1
                                                                            : m_nFrame;
    // A frame out of range isn't a failure: the animation is still produced, but empty and with a
    // warning. Of 10 frames, 0 to 9 are accepted, and the range from frame to frame holds exactly
    // one.
    if (frame >= 0 && frame < count)
        ExtractFrameRange(animation->m_Frames, source->m_Frames, frame, frame);
    else if (count)
        errors.ReportWarning(
            animation, "\"%s\" is empty: \"%s\" has no frame %d", animation->GetName(), source->GetName(), frame);
    else
        errors.ReportWarning(
            animation, "\"%s\" is empty: \"%s\" has no frames", animation->GetName(), source->GetName());
    return out.Produce(animation);
}

// --- Crossfades -----------------------------------------------------------------------------------------

CModelDocAnim* CModelDocAnimCrossfade::CreateFilteredAnim(const char* name, const CBoneList*, CModelDoc& target,
                                                          CModelDocErrorList& errors, AnimStreamCounts_t* counts) {
    // Both animations are looked up in the target and not in this node's document, so they have to
    // be created there before the crossfade. B only has to exist at this point, while A also
    // supplies the counts.
    CModelDocAnim* a = FindAnimation(&target, m_sAnimA.Get());
    if (!a || !FindAnimation(&target, m_sAnimB.Get()))
        return errors.ReportError(this, "Couldn't find referenced animations"), nullptr;
    // Creates a crossfade and not a plain animation, so that the copy has its own
    // FinishFilteredAnim. The CopyFrom below gives it the two names and the frame counts which
    // that method reads.
    auto* animation = target.Create<CModelDocAnimCrossfade>(name);
    if (!animation) return errors.ReportError(this, "Couldn't create filtered anim"), nullptr;
    animation->CopyFrom(*this, 0);
    if (counts)
        *counts = {.bones = a->m_Frames.GetStreamsOfType(MeshStreamType::Transform).Count(),
                   .morphs = a->m_Frames.GetStreamsOfType(MeshStreamType::Morph).Count()};
    return animation;
}

void CModelDocAnimCrossfade::FinishFilteredAnim(int pass) {
    // This runs on the copy in the target, so GetDocument() is the target and the filtered
    // versions of A and B are found.
    const CModelDocAnim *a = FindAnimation(GetDocument(), m_sAnimA.Get()),
                        *b = FindAnimation(GetDocument(), m_sAnimB.Get());
    // Returns without a message when an animation is missing, as CreateFilteredAnim reports that
    // case.
    if (pass != 1 || !a || !b) return;
    MarkModified();
    // With m_bFull the result is to hold A, the crossfade and B, as the field's label says.
    Crossfade(m_Frames, a->m_Frames, m_nFramesFromEndOfA, b->m_Frames, m_nFramesFromStartOfB, m_bFull);
}

// --- Proxies --------------------------------------------------------------------------------------------

ModelDocCompileStatus_t CModelDocAnimProxy::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    // The animation must be in the document by now, so the node that makes it has to be done
    // before the proxy. It keeps its own frames and gains the proxy's children.
    if (CModelDocAnim* animation = FindAnimation(GetDocument(), GetName()))
        return animation->TakeChildrenFrom(*this), MODELDOC_COMPILE_PRODUCED;
    out.GetErrors().ReportError(this, "AnimProxy never found sequence matching '%s'", GetName());
    return MODELDOC_COMPILE_FAILED;
}
