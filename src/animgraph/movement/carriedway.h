#pragma once
// What carries a character along beside its own movement: a cart, a boat, a lift.

#include "mathlib/positionandyaw.h"

class CAnimUpdateContext;
class CAnimUpdateNodeBase;

struct CarriedWay_t {
    Vector from, to; // of the character
    float turn = 0;  // degrees

    Vector CarryPoint(const Vector& point) const { return to + CarryDirection(point - from); }
    Vector CarryDirection(const Vector& direction) const;
};

// Since the last update, which ended with the character at `root` (GetRootAfterMovement). The node's movement is its
// own.
CarriedWay_t GetCarriedWay(CAnimUpdateContext& context, const CAnimUpdateNodeBase* node, const PositionAndYaw_t& root);
