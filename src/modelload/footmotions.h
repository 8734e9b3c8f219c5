#pragma once
// How the feet of a model step in an animation: where they stand, and on which way they come to the next place.

#include "animframes/animframes.h"
#include "mathlib/positionandyaw.h"
#include "modeldata/feet.h"

class CModelDocAnimBaseParams;
class CModelDocFeet;

// One for each foot, in their order, by the document's settings if it has any. The frames are relative to the parent
// bones, and the motion is what was taken out of them. A foot stands while it is low and doesn't move, as far as the
// settings of the document say, or where the animation's author has marked its steps. modeldata/feet.h tells which
// strides become of that.
CUtlVector<CFootMotion> MakeFootMotions(std::span<const CFootDefinition> feet, const CModelDocAnimBaseParams& animation,
                                        const CModelDocFeet* settings, const CAnimFrameData& frames,
                                        std::span<const PositionAndYaw_t> motion);
