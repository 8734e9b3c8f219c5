/*
 * Implements what the animation nodes of a model document share, and the one kind that carries its
 * own frames. The nodes are registered as a chain from an abstract base down to Anim, with the
 * settings, their help texts and their validation in between. Operations on Anim change the bone
 * streams in m_Frames and leave the rest to CModelDocNode. FindAnimation is the way in from a
 * name.
 */
#include "modeldoc/animation/animation.h"

#include "animframes/bonespaces.h"
#include "modeldoc/animation/animgraph.h"
#include "modeldoc/animgraphcompatibility.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/nameremap.h"
#include "toolattr/walk.h"

// The base registers under NAMES_ANIM, the same set of names FindAnimation searches. Other kinds
// of animation can be found there too, which is why it checks the type.
MODEL_NODE(AnimBase, CModelDocAnimBase, CModelDocNode, .kind = MODELDOC_ABSTRACT, .names = NAMES_ANIM,
           .parents = {"AnimationList"},
           .description = "Base class for animations which are nodes that map to a compiled animation")
MODEL_NODE(AnimMarkupTarget, CModelDocAnimMarkupTarget, CModelDocAnimBase, .kind = MODELDOC_ABSTRACT)
MODEL_NODE(AnimBaseParams, CModelDocAnimBaseParams, CModelDocAnimMarkupTarget, .kind = MODELDOC_ABSTRACT)
MODEL_NODE(Anim, CModelDocAnim, CModelDocAnimBaseParams, .icon = "animation", .description = "Keyframe animation data",
           .traits = MODELDOC_TRAIT_2, .replacements = {"AnimReplacements"})

ENUM_ROWS(ModelDocFrameReference_t, MODELDOC_FRAME_REFERENCES, .anyCase = true)

// --- All animations -------------------------------------------------------------------------------------

void CModelDocAnimBase::GetReferencedAnimationNames(CUtlVector<CUtlString>& names) const {
    // The list is replaced, not extended.
    names.clear();
    auto& self = const_cast<CModelDocAnimBase&>(*this); // only read
    // Finds the names through the attributes instead of by member: any string attribute edited as
    // an animation counts. A derived kind thus needs no override as long as its fields are
    // declared with EDIT_ANIMATION.
    CToolAttrIterator it;
    it.SetFilter(TOOLATTR_STRING, EDIT_ANIMATION);
    // Adds one entry for each attribute visited, so an animation named by two members is listed
    // twice.
    for (it.Start(self, self.GetPath()); it.IsValid(); it.Advance()) it.GetValueAsText(&names.emplace_back());
}

// These texts contain markup for display. constinit has the compiler insist on constant
// initialization, so field descriptions set up during start-up can point to them whatever the
// order between source files.
constinit const char CModelDocAnimBaseParams::kActivityHelp[] =
    "Primary activity for this animation.  To add an activity modifier, add an ActivityModifier child node.<p><span "
    "style=\"color:#ffff00\"><b>NOTE</b></span>: Animgraph animations should not use activities or activity weights.";
constinit const char CModelDocAnimBaseParams::kWeightListHelp[] =
    "Weight list to apply to this animation at runtime.<p><span style=\"color:#ffff00\"><b>NOTE</b></span>: Animgraph "
    "animations should not apply a weightlist here.  When using animgraph, a weightlist should be applied via a <span "
    "style=\"color:#7b364f\"><b>Bone Mask</b></span> node in the graph.";
constinit const char CModelDocAnimBaseParams::kDeltaHelp[] =
    "Specifies the animation's inherent blend mode.<p>If <b>TRUE</b> the animation will <b>ADD</b> itself onto the "
    "current animation stack.<p>If <b>FALSE</b> the animation will <b>BLEND</b> itself onto the current animation "
    "stack.<p><span style=\"color:#ffff00\"><b>NOTE</b></span>: Animgraph animations should normally leave this at the "
    "default value of <b>FALSE</b>. The blend mode is set on the Animgraph node explicitly.";
constinit const char CModelDocAnimBaseParams::kWorldSpaceHelp[] =
    "Specifies the animation's inherent blend mode to worldspace, mutally exclusive with delta.<p>If <b>TRUE</b> the "
    "animation will <b>WORLDSPACE</b> blend itself onto the current animation stack.<p>If <b>FALSE</b> the animation "
    "will <b>BLEND</b> itself onto the current animation stack.<p><span style=\"color:#ffff00\"><b>NOTE</b></span>: "
    "Animgraph animations should normally leave this at the default value of <b>FALSE</b>. The blend mode is set on "
    "the Animgraph node explicitly.";
constinit const char CModelDocAnimBaseParams::kCompressionHelp[] =
    "Turn off animation compression for this animation.<p><span style=\"color:#aa0000\"><b>NOTE</b></span>: This "
    "significantly increases the size of the animation data.<p>Normally it should be false but if there are obvious "
    "compression artifacts, typically in tiny rotations, disabling compression may fix those.";

void CModelDocAnimBaseParams::Validate(CModelDocErrorList& errors, int) const {
    // This conflict is an error with or without an animation graph, so it is tested before the
    // early return below.
    if (m_bDelta && m_bWorldSpace)
        errors.ReportError(this, "Delta & WorldSpace are mutually exclusive, only check one of them");
    if (!RequiresAnimGraphCompatibility(this) || !IsCheckedForAnimGraph(GetDocument())) return;
    const ToolAttrPath path = const_cast<CModelDocAnimBaseParams*>(this)->GetPath(); // only read
    // Which settings don't suit a graph is decided by the animgraph_incompatible metadata on the
    // fields, so a new field needs only that mark to be checked here. Each one gets its own
    // warning.
    for (IBaseToolAttr* attribute : GetStaticAttributes())
        if (attribute->GetMetadata()->GetMemberBool("animgraph_incompatible") &&
            !attribute->MatchesSnapshot(path, nullptr))
            errors.ReportWarning(
                this,
                "\"%s\" attribute should not be used when using AnimGraph, reset value to default if possible.",
                attribute->GetDisplayName(path));
}

bool CModelDocAnimBaseParams::GetDisplayText(CUtlString* text, int) const {
    *text = GetTypeName();
    // Without an activity the type name stands alone, with no trailing space.
    if (!m_sActivityName.empty()) *text += " " + m_sActivityName;
    return true;
}

void CModelDocAnimBaseParams::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New animation name:", "name_prompt");
}

// --- Frames ---------------------------------------------------------------------------------------------

void CModelDocAnim::CopyFromAnim(const CModelDocAnim& source, uint32_t flags, uint32_t frameFlags) {
    // Calls the node's copy directly. Going through CModelDocAnim::CopyFrom would copy the frames
    // as well, without regard to frameFlags.
    CModelDocNode::CopyFrom(source, flags);
    m_Frames.CopyFrom(source.m_Frames, frameFlags);
}

void CModelDocAnim::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    CModelDocNode::CopyFrom(source, flags);
    // A source of another type still passes on its node settings, but the frames here stay as they
    // are.
    if (const auto* animation = dynamic_cast<const CModelDocAnim*>(&source)) m_Frames.CopyFrom(animation->m_Frames);
}

bool CModelDocAnim::GetPreviewTitle(CUtlString* title) const {
    *title = "Viewing Animation Data";
    return true;
}

void CModelDocAnim::CreateHelpers(IModelDocHelperFactory& factory) { AddHelper(factory, "anim"); }

void CModelDocAnim::Translate(const Vector& delta) {
    MarkModified();
    // Only the root bones are moved, with scale 1 and no rotation. The others are relative to
    // their parents and follow; moving them too would add the shift again at each level.
    TransformRootBones(m_Frames, {delta, 1, {}});
}

void CModelDocAnim::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    MarkModified();
    // Scaling and mirroring, unlike a shift, have to reach every bone, since each offset from a
    // parent changes.
    TransformBones(m_Frames, settings);
}

bool CModelDocAnim::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = false;
    // Bone names are stored as the names of transform streams and not in attributes, so they are
    // remapped here in addition to what the base class does.
    for (CAnimFrameStream* bone : m_Frames.GetStreamsOfType(MeshStreamType::Transform)) {
        // A copy that RemapString changes in place; it is written back only when the table had
        // something for it.
        CUtlString name = bone->GetName();
        if (!table.RemapString(name, this)) continue;
        bone->SetName(name);
        any = true;
    }
    // The base call stands on the left so that it runs in any case. With `any` first, a renamed
    // bone would skip the remapping of the node itself.
    return CModelDocNode::RemapReferences(table) || any;
}

CModelDocAnim* FindAnimation(const CModelDoc* document, const char* name) {
    // A missing document is allowed and gives null, since dynamic_cast passes a null pointer
    // through.
    return dynamic_cast<CModelDocAnim*>(document ? document->FindNodeByName(NAMES_ANIM, name) : nullptr);
}
