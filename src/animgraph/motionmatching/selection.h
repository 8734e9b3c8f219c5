#pragma once
// The motion that a character plays by motion matching, since when, and how it is bent towards what is wanted.

#include "animgraph/motionmatching/dataset.h"
#include "animgraph/progress.h"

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
    FIELD(CAnimProgress, m_playing) // since the motion's cycle was 0
    FIELD(CAnimProgress, m_blend)   // from the motion before
    FIELD(int32_t, m_nSample, -1)   // that was found, in its configuration
    FIELD(float, m_flDistanceScale, 1)
    FIELD(float, m_flDistanceScaleWeight)
    FIELD(RotationCorrection_t, m_correction)
    FIELD(Vector, m_vecVelocityCorrection) // in the world, fades out during the blend
    END_FIELDS

    void Update(CAnimUpdateContext& context, bool decides);
    void Resume(CAnimUpdateContext& context); // goes on from where it is, in a loaded game

    // The clip is the selection's own.
    float GetCycle(const MotionClip& clip) const;
    CycleStep GetStep(const MotionClip& clip) const;      // of this update, not before the motion played
    float GetTimeRemaining(const MotionClip& clip) const; // until cycle 1, at this speed; FLT_MAX when it stands still
    Vector ScaleDistance(const Vector& way) const;
};

// The features of a sample that was used lately.
struct CachedMotionFeatures {
    FIELDS(CachedMotionFeatures)
    FIELD(ConfigIndex, m_config)
    FIELD(int32_t, m_nSample, -1)
    FIELD(int64_t, m_nLastUse, -1)
    FIELD(MotionFeatures, m_Features)
    END_FIELDS
};

struct MotionMatchingInstanceData {
    FIELDS(MotionMatchingInstanceData)
    FIELD(MotionSelection, m_currentSelection)
    FIELD(MotionSelection, m_previousSelection) // that was shown before the last switch
    FIELD(bool, m_bIsSwitchUnseen)              // no pose has been shown since
    FIELD(CTransform, m_transform)              // of the character after this update
    FIELD(Vector, m_vecVelocity)                // in the world, at normal speed
    FIELD(uint32_t, m_nSelectionUpdateId)       // of the last switch
    FIELD(CAnimNetVar<uint8_t>, m_nSelectionChangeCount)
    FIELD(CachedMotionFeatures[2], m_featureCache, {}, .notStored = true)
    END_FIELDS
};
