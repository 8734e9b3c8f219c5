#pragma once
// What the markup of an animation works on, and the functions that do it. Frames are relative to the parent bones.

#include "modeldoc/animation/forcedbones.h"
#include "modeldoc/animation/motion.h"
#include "modelload/markup/framemarkup.h"

struct AnimationWork_t {
    const CModelDocAnim& animation;
    const CModelDoc& others;
    CAnimFrameData& frames;
    CUtlVector<PositionAndYaw_t>& motion; // taken out of the frames so far; empty: none
    CModelDocErrorList& errors;

    // Null, and an error, when there is none.
    const CAnimFrameData* FindOther(const CModelDocNode& markup, const CUtlString& name) const;
};

// Where the bone is in the model, in each frame. Without a name it is the first one that has no parent; empty when
// there is no such bone.
std::vector<CTransform> GetPath(const CAnimFrameData& frames, const CUtlString& bone);

void ExtractMotion(const CModelDocExtractMotion& markup, AnimationWork_t& work);
void DiscardMotion(const CModelDocAnimDiscardMotion& markup, AnimationWork_t& work);

void ForcePosition(const CModelDocAnimForceBonePosition& markup, AnimationWork_t& work);
void ForcePositionInRange(const CModelDocAnimForceBonePositionRange& markup, AnimationWork_t& work);
void SpinBone(const CModelDocAnimForceBoneSpin& markup, AnimationWork_t& work);
void ForceScale(const CModelDocAnimForceBoneScale& markup, AnimationWork_t& work);
void ForceScaleInRange(const CModelDocAnimForceBoneScaleLerp& markup, AnimationWork_t& work);
void ForceScaleSet(const CModelDocAnimForceBoneScaleSet& markup, AnimationWork_t& work);
