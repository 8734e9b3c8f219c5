#pragma once
// Places in the data that motions are chosen from.

#include "schemalib/decl.h"

struct MotionIndex {
    FIELDS(MotionIndex)
    FIELD(uint16_t, m_nGroup, 0xffff)
    FIELD(uint16_t, m_nMotion, 0xffff)
    END_FIELDS
    constexpr bool operator==(const MotionIndex&) const = default;
};

struct ConfigIndex {
    FIELDS(ConfigIndex)
    FIELD(uint16_t, m_nGroup, 0xffff)
    FIELD(uint16_t, m_nConfig, 0xffff)
    END_FIELDS
    constexpr bool operator==(const ConfigIndex&) const = default;
};

// The parameter values that a motion graph was sampled at, and its samples.
struct CMotionGraphConfig {
    FIELDS(CMotionGraphConfig)
    FIELD(float[4], m_paramValues)
    FIELD(float, m_flDuration)
    FIELD(MotionIndex, m_nMotionIndex)
    FIELD(int32_t, m_nSampleStart, -1)
    FIELD(int32_t, m_nSampleCount)
    END_FIELDS
};
