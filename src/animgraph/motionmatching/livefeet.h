#pragma once
// Where the character's feet really are, as far as a foot lock node places them.

#include "mathlib/vector.h"

class CAnimUpdateContext;

// Places are in the world. All is 0 for a foot that the node doesn't place; without a node the step is done.
struct LiveFoot_t {
    Vector m_vPosition{};
    Vector m_vPositionIgnoringSlope{}; // if the ground were as flat and as high as where the character stands
    float m_flCycle = 0;               // of the step, from 0 to 1
};
LiveFoot_t GetLiveFoot(CAnimUpdateContext& context, int foot); // counted as in the model
