#pragma once
// A stretch of the time line with soft edges, on which an edit has its effect.

#include "curvelog/timemath.h"

// The effect grows from the falloff time to the hold time on the left, is full between the hold times, and fades to the
// falloff time on the right. On a side without an edge both times are the smallest or the largest one.
struct DmeTimeSelectionWindow_t {
    DmeTime_t m_falloffLeft = kSmallestTime;
    DmeTime_t m_holdLeft = kSmallestTime;
    DmeTime_t m_holdRight = kLargestTime;
    DmeTime_t m_falloffRight = kLargestTime;
    int m_interpolatorLeft = 6; // the shapes of the edges: see curvetypes.h
    int m_interpolatorRight = 6;

    bool IsOpenLeft() const { return m_falloffLeft == kSmallestTime; }
    bool IsOpenRight() const { return m_falloffRight == kLargestTime; }
    bool Contains(DmeTime_t time) const { return m_falloffLeft <= time && time <= m_falloffRight; }
};

// The effect at a time, from 0 to 1. The ramp is straight whatever the shapes of the edges are, and 0 at its right end,
// also where nothing fades.
float GetTimeSelectionWeight(const DmeTimeSelectionWindow_t& window, DmeTime_t time);
float GetTimeSelectionRamp(const DmeTimeSelectionWindow_t& window, DmeTime_t time);
