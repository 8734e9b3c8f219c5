#pragma once
// Markup of animations that changes their frames.

#include "animframes/animframes.h"
#include "mathlib/positionandyaw.h"

class CModelDoc;
class CModelDocAnim;
class CModelDocAnimBaseParams;
class CModelDocErrorList;
class CModelDocNode;

// Changes the frames, which are relative to the parent bones, by the markup below the animation. The result is the
// motion that it takes out of them: where the character is at each frame. `others` has the animations that it may be
// compared with.
CUtlVector<PositionAndYaw_t> ApplyFrameMarkup(const CModelDocAnim& animation, const CModelDoc& others,
                                              CAnimFrameData& frames, CModelDocErrorList& errors);

// Those that the markup below the animation compares it with. They need theirs first.
CUtlVector<CUtlString> GetComparedAnimations(const CModelDocAnim& animation);

// The frame with which the loop begins now, by its markup; `last` is its last one. Other markup counts from where it
// began before.
int GetLoopStart(const CModelDocAnimBaseParams& animation, int last);

bool ChangesFrames(const CModelDocNode& markup);
