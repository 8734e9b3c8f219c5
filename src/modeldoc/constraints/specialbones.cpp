/*
 * Implements bones whose parent is given by name instead of by their place in the tree, and the
 * display text of bone markup. FindNamedParent looks the name up anew at each call, IsAbove walks
 * upwards to detect circles, and GetParentBone joins the two, so that callers get a usable parent
 * or null. Validate takes the same steps separately to tell the causes apart. PrepareCompile
 * finally swaps the node for an ordinary bone below the parent.
 */
#include "modeldoc/constraints/specialbones.h"

#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"

#include <set>

MODEL_NODE(DefineBone, CModelDocDefineBone, CModelDocBone, .excludedParents = {"Bone"}, .icon = "bone",
           .description = "Skeleton component.", .traits = MODELDOC_TRAIT_1, .replacements = {"BoneReplacements"},
           .expands = MODELDOC_WITH_BONES)
// Nobody refers to these by name.
PLAIN_MODEL_NODE(DriverBone, "Bone", .reference = REFERENCE_NONE, .parents = {"Skeleton", "Bone"}, .icon = "bone",
                 .description = "Skeleton component.", .traits = MODELDOC_TRAIT_1 | MODELDOC_TRAIT_2)
MODEL_NODE(BoneMarkup, CModelDocBoneMarkup, CModelDocNode, .parents = {"BoneMarkupList"}, .icon = "bone_markup",
           .description = "Bone flags markup data", .traits = MODELDOC_TRAIT_6)

// --- Defined bones --------------------------------------------------------------------------------------

CModelDocBone* CModelDocDefineBone::FindNamedParent() const {
    // Gives null without a document, for an unknown name and for a node that isn't a bone. A bone
    // that names itself gets itself back, which IsAbove then detects.
    const CModelDoc* document = GetDocument();
    return document ? dynamic_cast<CModelDocBone*>(document->FindNodeByName(NAMES_BONE, m_ParentBoneName.Get()))
                    : nullptr;
}

// Defined bones may name each other in a circle.
bool CModelDocDefineBone::IsAbove(const CModelDocBone* bone) const {
    // Ends the walk when it enters a circle that doesn't contain this bone. With a under b, b
    // under c, c under a and d under a, the walk for d goes a, b, c and stops at a again: that
    // isn't d, so d may keep its parent. The walk for a goes b, c, a and finds itself.
    std::set<const CModelDocBone*> visited;
    while (bone && bone != this && visited.insert(bone).second) {
        // Defined bones are followed by their raw name because GetParentBone calls IsAbove itself,
        // and in a circle the two would call each other without end.
        const auto* defined = dynamic_cast<const CModelDocDefineBone*>(bone);
        bone = defined ? defined->FindNamedParent() : bone->GetParentBone();
    }
    return bone == this;
}

CModelDocBone* CModelDocDefineBone::GetParentBone() const {
    CModelDocBone* parent = FindNamedParent();
    // A null parent passes through, since IsAbove is false for null.
    return IsAbove(parent) ? nullptr : parent;
}

void CModelDocDefineBone::Validate(CModelDocErrorList& errors, int pass) const {
    if (m_ParentBoneName.empty()) return errors.ReportWarning(this, "No parent bone specified");
    // Uses the raw lookup because GetParentBone returns null for a circle and for an unknown name
    // alike, and these get different messages.
    const CModelDocBone* parent = FindNamedParent();
    if (parent && IsAbove(parent)) errors.ReportError(this, "Cannot specify self or any child as parent");
    // Reported in pass 1 alone, so a name that can't be found yet stays silent in pass 0.
    if (!parent && pass == 1)
        errors.ReportError(
            this, "Parent bone '%s' specified by define bone could not be found.", m_ParentBoneName.Get());
}

void CModelDocDefineBone::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory, "bone", HelperParameters(R"({ is_bone_node = true bone_key = "parent_bone" })"));
}

void CModelDocDefineBone::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New bone name:", "name_prompt");
    AddAttributePickerWizardStep(steps, "Pick the parent bone for the bone:", "parent_bone", REFERENCE_BONE, true);
}

ModelDocCompileStatus_t CModelDocDefineBone::PrepareCompile(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    CModelDocBone* parent = GetParentBone();
    // A missing name, an unknown one and a circle all arrive here as null. Nothing has been
    // changed at this point.
    if (!parent || parent->IsLinked()) return MODELDOC_COMPILE_NOT_POSSIBLE;
    const CModelDocSourceScope scope(*GetDocument(), this);
    auto* bone = out.Replace<CModelDocBone>(*this, parent);
    if (!bone) return MODELDOC_COMPILE_FAILED;
    // This node is still read after Replace, so it has to outlive that call.
    bone->CopyFrom(*this, 0);
    out.m_bTreeChanged = true;
    return out.Produce(bone);
}

// --- Markup ---------------------------------------------------------------------------------------------

void CModelDocBoneMarkup::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the target bone:", "target_bone", REFERENCE_BONE, true);
}

bool CModelDocBoneMarkup::GetDisplayText(CUtlString* text, int) const {
    // Without a target the flags are left out. With one, each flag has a fixed place: ignored
    // rotation and "do not discard" on "pelvis" give "BoneMarkup :: _R_D :: pelvis".
    if (m_TargetBone.empty())
        text->Format("%s:: <NO TARGET BONE>", GetTypeName());
    else
        text->Format("%s :: %c%c%c%c :: %s",
                     GetTypeName(),
                     m_bIgnoreTranslation ? 'T' : '_',
                     m_bIgnoreRotation ? 'R' : '_',
                     m_bIgnoreScale ? 'S' : '_',
                     m_bDoNotDiscard ? 'D' : '_',
                     m_TargetBone.Get());
    return true;
}
