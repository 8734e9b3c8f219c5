#pragma once
// Finds the ground below a character's feet. The host implements it for its world.

#include "mathlib/vector.h"

struct AnimGraphTraceResult_t {
    Vector m_vNormal;
    Vector m_vPosition;
    bool m_bHit = false;
    bool m_bStartedInside = false;
    bool m_bIsStep = false; // feet stand on the higher of two such hits, not on the slope between them
};

class IAnimGraphTraceQuery {
public:
    // Moves a box from start to end. Its corners are seen from the point that moves.
    virtual AnimGraphTraceResult_t TraceBox(const Vector& mins, const Vector& maxs, const Vector& start,
                                            const Vector& end) = 0;

protected:
    ~IAnimGraphTraceQuery() = default;
};
