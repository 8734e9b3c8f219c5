#pragma once
// Nodes that change the frames of animations when these are made from files.

#include "animframes/animframes.h"
#include "modeldoc/animation/markup.h"
#include "modeldoc/errorlist.h"

class CModelDocBaseAnimModifier : public CModelDocAnimMarkupBase {
public:
    FIELDS(CModelDocBaseAnimModifier)
    END_FIELDS
    virtual void ApplyAnimModifier(CAnimFrameData& frames, CModelDocErrorList& errors) const = 0;
};

class CModelDocAnimModifier_RenameBone final : public CModelDocBaseAnimModifier {
public:
    FIELDS(CModelDocAnimModifier_RenameBone)
    FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(CUtlString, m_sNewBoneName, {}, .key = "new_name", .label = "New Bone Name")
    END_FIELDS
    void ApplyAnimModifier(CAnimFrameData& frames, CModelDocErrorList& errors) const override;
};

// Runs the modifiers below the animation, and then those of the nodes above it, the nearest first. So one below the
// list of animations, or in a folder there, runs for all of them.
void ApplyAnimModifiers(const CModelDocNode& animation, CAnimFrameData& frames, CModelDocErrorList& errors,
                        bool ownOnly = false);
