#pragma once
// For members of node types:
//
//     LIMITED_FIELD(Drag, "drag", 1, 0, 1, .label = "Drag") // m_flDrag is 1 at first, and from 0 to 1 always
//     FIELD(float, m_flMass, 1, .key = "mass", .label = "Mass", .state = SHOWN_IF(!self.m_bIsStatic))

#include "modeldoc/node.h"

#include <algorithm>
#include <cfloat>

// Whoever sets the number, also a file, gets the nearest within the limits. Change it with SetDrag.
#define LIMITED_FIELD(Name, key, value, lowest, highest, ...)                                                          \
    float m_fl##Name = value;                                                                                          \
    float Get##Name() const { return m_fl##Name; }                                                                     \
    void Set##Name(float number) { MarkModified(), m_fl##Name = LimitNumber(number, lowest, highest); }                \
    PROP(float, key, Get##Name, Set##Name, __VA_ARGS__)

// What isn't a number becomes the lowest.
constexpr float LimitNumber(float number, float lowest, float highest) {
    return number > lowest ? std::min(number, highest) : lowest;
}

#define SHOWN_IF(condition) STATE((condition) ? Editable : Hidden)
