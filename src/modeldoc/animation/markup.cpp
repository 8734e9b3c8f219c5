/*
 * Implements what animation markup has in common: reading and writing its frames, finding the
 * frame rate and warning about animation graphs. The frame methods work on the pointers from
 * GetFrameMembers, so a derived kind only has to list its members in the order start, peak, tail,
 * end.
 */
#include "modeldoc/animation/markup.h"

#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/animgraph.h"
#include "modeldoc/editorsupport.h"

#include <array>

MODEL_NODE(AnimMarkupBase, CModelDocAnimMarkupBase, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"AnimMarkupTarget"},
           .description = "Base class for nodes which can be children of AnimMarkupTarget derived nodes")

int CModelDocAnimMarkupBase::GetMarkupFrames(int* start, int* peak, int* tail, int* end) {
    const CUtlVector<int32_t*> members = GetFrameMembers();
    int* const out[] = {start, peak, tail, end};
    // Bounded by the members, so a kind with one frame fills only start. A list of more than four
    // would run past the array.
    for (int i = 0; i < members.Count(); ++i)
        if (out[i]) *out[i] = *members[i];
    return members.Count();
}

bool CModelDocAnimMarkupBase::HasMarkupFrames(int start, int peak, int tail, int end) {
    // Copied first, because the call below overwrites the parameters. Frames that the node lacks
    // keep the wanted value and so compare equal: with a single member of 5, asking for 5, 9, 9, 9
    // gives true.
    const std::array wanted{start, peak, tail, end};
    GetMarkupFrames(&start, &peak, &tail, &end);
    return wanted == std::array{start, peak, tail, end};
}

void CModelDocAnimMarkupBase::SetMarkupFrames(int start, int peak, int tail, int end) {
    // Setting the same frames again must not mark the document as modified.
    if (HasMarkupFrames(start, peak, tail, end)) return;
    const CUtlVector<int32_t*> members = GetFrameMembers();
    MarkModified();
    const int frames[] = {start, peak, tail, end};
    for (int i = 0; i < members.Count(); ++i) *members[i] = frames[i];
}

float CModelDocAnimMarkupBase::GetFrameRate(float fallback) const {
    // A rate of 0 or less counts as not set, and the search goes on to the Anim ancestor and then
    // to the fallback.
    if (const auto* file = dynamic_cast<CModelDocAnimFile*>(FindAncestorOfClass("AnimFile")))
        if (file->m_flFrameRate > 0) return file->m_flFrameRate;
    if (const auto* animation = dynamic_cast<CModelDocAnim*>(FindAncestorOfClass("Anim")))
        if (animation->m_Frames.GetFrameRate() > 0) return animation->m_Frames.GetFrameRate();
    return fallback;
}

void CModelDocAnimMarkupBase::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFrameRangeWizardStep(steps, "Pick the markup frame range:");
}

static void WarnAboutAnimGraph(const CModelDocNode& node, const char* reason, CModelDocErrorList& errors) {
    CUtlString name;
    // The space belongs to the name, so an unnamed node leaves no gap in the message.
    if (*node.GetName()) name.Format(" \"%s\"", node.GetName());
    errors.ReportWarning(
        &node, "ModelDoc \"%s\" node%s incompatible with AnimGraph%s", node.GetTypeName(), name.Get(), reason);
}

void CModelDocAnimMarkupBase::Validate(CModelDocErrorList& errors, int) const {
    if (!(GetTypeDescriptor().forcedTraits & REPLACED_BY_ANIMGRAPH) || !IsCheckedForAnimGraph(GetDocument())) return;
    // The animation is reported as well as the markup, once for each such node below it.
    if (const CModelDocNode* animation = FindAncestorOfClass("AnimBase"))
        WarnAboutAnimGraph(*animation, " due to child markup nodes", errors);
    WarnAboutAnimGraph(*this, "", errors);
}
