#pragma once
// Markup of animations that changes their frames.

#include "animframes/animframes.h"
#include "mathlib/positionandyaw.h"

class CModelDoc;
class CModelDocAnim;
class CModelDocErrorList;

// Changes the frames, which are relative to the parent bones, by the markup below the animation. The result is the
// motion that it takes out of them: where the character is at each frame. `originals` has the frames of all animations
// as they were before.
CUtlVector<PositionAndYaw_t> ApplyFrameMarkup(const CModelDocAnim& animation, const CModelDoc& originals,
                                              CAnimFrameData& frames, CModelDocErrorList& errors);
