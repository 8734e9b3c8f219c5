#pragma once
// The motion that a character plays by motion matching, since when, and how it is bent towards what is wanted.

#include "animgraph/instancedata.h"
#include "animgraph/motionmatching/dataset.h"

// Turns a character more or less than its motion does, over a distance or over a time. Degrees.
struct RotationCorrection_t {
    FIELDS(RotationCorrection_t)
    FIELD(float, m_flOffset)       // still to turn beside the motion
    FIELD(float, m_flScale, 1)     // of the motion's own turn, until then
    FIELD(float, m_flDistance, -1) // above 0: over that way
    FIELD(float, m_flTime, -1)     // else, above 0: over that time
    END_FIELDS

    bool IsInForce() const { return m_flDistance > 0 || m_flTime >= 0; }
    // What the motion's turn over that way and time becomes.
    float Apply(float yaw, float distance, float time) const;
    void Consume(float distance, float time); // they have passed
};

struct NetVarConfigIndex {
    FIELDS(NetVarConfigIndex)
    FIELD(CAnimNetVar<uint32_t>, m_index, 0xffffffff) // the group in the high half
    END_FIELDS

    ConfigIndex Get() const { return {uint16_t(m_index.Get() >> 16), uint16_t(m_index.Get())}; }
    static uint32_t Pack(ConfigIndex index) { return uint32_t(index.m_nGroup) << 16 | index.m_nConfig; }
};

struct MotionSelection {
    FIELDS(MotionSelection)
    FIELD(NetVarConfigIndex, m_nConfigIndex)
    FIELD(CAnimNetVar<float>, m_flCycleZeroTime) // when the cycle was 0
    FIELD(CAnimNetVar<float>, m_flPlaybackSpeed,
          1.0f)                              // 0: frozen, and the times are the cycle and the blend's progress
    FIELD(CAnimNetVar<float>, m_flStartTime) // of the blend from the motion before
    FIELD(int32_t, m_nSample, -1)            // that was found, in its configuration
    FIELD(float, m_flDistanceScale, 1)
    FIELD(float, m_flDistanceScaleWeight)
    FIELD(RotationCorrection_t, m_correction)
    FIELD(Vector, m_vecVelocityCorrection) // in the world, fades out during the blend
    END_FIELDS

    // Networked values are marked when they change.
    void Assign(CAnimUpdateContext& context, const MotionSelection& from);
    void Resume(CAnimUpdateContext& context); // goes on from where it is, in a loaded game

    // The clip is the selection's own.
    float GetCycle(const MotionClip& clip, float time) const;
    float GetUnwrappedCycle(const MotionClip& clip, float time) const; // goes on after 1 when the motion loops
    float GetBlendProgress(const MotionClip& clip, float blendTime, float time) const; // from 0 to 1
    float GetTimeRemaining(const MotionClip& clip, float time) const; // until cycle 1; FLT_MAX when frozen
    Vector ScaleDistance(const Vector& way) const;
};

struct MotionMatchingInstanceData {
    FIELDS(MotionMatchingInstanceData)
    FIELD(MotionSelection, m_currentSelection)
    FIELD(MotionSelection, m_previousSelection) // shown in the update of the switch only
    FIELD(CTransform, m_transform)              // of the character after this update
    FIELD(Vector, m_vecVelocity)                // in the world, at normal speed
    FIELD(uint32_t, m_nSelectionUpdateId)       // of the last switch
    CAnimNetVar<uint8_t> m_nSelectionChangeCount;
    struct CachedFeatures { // of a sample that was used lately
        ConfigIndex m_config;
        int m_nSample = -1;
        int64_t m_nLastUse = -1;
        MotionFeatures m_Features{};
    } m_featureCache[2];
    END_FIELDS
};
