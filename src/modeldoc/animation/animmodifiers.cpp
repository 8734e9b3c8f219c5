/*
 * Collects the modifiers that apply to an animation and runs them in turn on the same frames, so
 * each sees what the ones before it did. Problems are reported and the rest still run.
 */
#include "modeldoc/animation/animmodifiers.h"

MODEL_NODE(BaseAnimModifier, CModelDocBaseAnimModifier, CModelDocAnimMarkupBase, .kind = MODELDOC_ABSTRACT,
           .parents = {"AnimationList"})
MODEL_NODE(AnimRenameBone, CModelDocAnimModifier_RenameBone, CModelDocBaseAnimModifier, .icon = "animrenamebone",
           .description = "Rename a bone in an animation")

void ApplyAnimModifiers(const CModelDocNode& animation, CAnimFrameData& frames, CModelDocErrorList& errors,
                        bool ownOnly) {
    // The animation's own modifiers go first. If one renames a to b, a modifier further up has to
    // ask for b.
    auto modifiers = animation.GetChildrenOfType<CModelDocBaseAnimModifier>(ModelDocDepth::Folders);
    for (const CModelDocNode* above = ownOnly ? nullptr : animation.GetParent(); above; above = above->GetParent())
        if (!above->IsFolder() && !above->IsPrefab()) // what these hold belongs to the node that they are in
            for (auto* modifier : above->GetChildrenOfType<CModelDocBaseAnimModifier>(ModelDocDepth::Folders))
                modifiers.push_back(modifier);
    // Disabled ones are dropped here, including those disabled through a node above.
    for (const CModelDocBaseAnimModifier* modifier : modifiers)
        if (!modifier->IsDisabledInHierarchy()) modifier->ApplyAnimModifier(frames, errors);
}

void CModelDocAnimModifier_RenameBone::ApplyAnimModifier(CAnimFrameData& frames, CModelDocErrorList& errors) const {
    // A change of case alone counts as no change.
    if (K_stricmp_fast(m_sBoneName, m_sNewBoneName) == 0) return;
    if (frames.FindStream(m_sNewBoneName, MeshStreamType::Transform) >= 0)
        return errors.ReportError(
            this,
            "Cannot rename bone from '%s' to '%s', because animation for the new bone name already exists",
            m_sBoneName.Get(),
            m_sNewBoneName.Get());
    // A missing bone isn't tested for here: RenameStream fails on it, which gives the warning.
    const int bone = frames.FindStream(m_sBoneName, MeshStreamType::Transform);
    if (!frames.RenameStream(bone, m_sNewBoneName))
        errors.ReportWarning(this, "Could not find animation bone named '%s' for rename.", m_sBoneName.Get());
}
