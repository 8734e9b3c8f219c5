#pragma once
// The compressed frames of a loaded model's animations.

#include "animframes/animframes.h"
#include "modeldata/model.h"

// What animations can change in the model: all of its bones, morphs and animation parameters. There are no clips yet.
CModelAnimationData MakeAnimationData(const CModel& model);

// A share for each bone and each morph of the model. Animation parameters follow in full.
void AddWeightList(const CUtlString& name, const CUtlVector<float>& boneWeights, const CUtlVector<float>& morphWeights,
                   CModelAnimationData& data);

// The frames have a stream for each bone of the model, relative to the parent bones. Unless they have to stay exact,
// places may differ by a thousandth of a unit, and rotations by a hundredth of a degree.
AnimationClip_t CompressClip(const CUtlString& name, const CAnimFrameData& frames, const CModel& model, bool isExact);
