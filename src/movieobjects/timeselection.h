/*
 * Declares an element that only stores data: four times, an interpolator for each side and some
 * settings, each an attribute with its own key and default.
 */
#pragma once
// A stretch of time that an animator edits: fully where it holds, less and less where it falls off.

#include "curvelog/timeselection.h"
#include "datamodel/element.h"

// By default both left times are the smallest time and both right times the largest, so a new
// selection holds over all of time and has no stretch left to fall off in.
class CDmeTimeSelection : public CDmElement {
    FIELDS(CDmeTimeSelection)
    FIELD(CDmMemberVar<bool>, m_bEnabled, false, .key = "enabled")
    FIELD(CDmMemberVar<bool>, m_bRelative, false, .key = "relative")
    FIELD(CDmMemberVar<DmeTime_t>, m_FalloffLeft, kSmallestTime, .key = "falloff_left")
    FIELD(CDmMemberVar<DmeTime_t>, m_FalloffRight, kLargestTime, .key = "falloff_right")
    FIELD(CDmMemberVar<DmeTime_t>, m_HoldLeft, kSmallestTime, .key = "hold_left")
    FIELD(CDmMemberVar<DmeTime_t>, m_HoldRight, kLargestTime, .key = "hold_right")
    FIELD(CDmMemberVar<int32_t>, m_nInterpolatorLeft, 6, .key = "interpolator_left") // CurveInterpolation_t
    FIELD(CDmMemberVar<int32_t>, m_nInterpolatorRight, 6, .key = "interpolator_right")
    FIELD(CDmMemberVar<float>, m_flThreshold, 0.0005f, .key = "threshold")
    FIELD(CDmMemberVar<DmeTime_t>, m_ResampleInterval, DmeTime_t{100}, .key = "resampleinterval")
    FIELD(CDmMemberVar<int32_t>, m_nRecordingState, 3, .key = "recordingstate")
    END_FIELDS
};
