#pragma once
// The feet of a model and how they move. Vectors are in model space where their name ends in MS.

#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

// Models hold them by name, as members of "FeetSettings" of their data.
struct CFootDefinition {
    FIELDS(CFootDefinition)
    FIELD(CUtlString, m_name)
    FIELD(CUtlString, m_ankleBoneName)
    FIELD(CUtlString, m_toeBoneName)
    FIELD(Vector, m_vBallOffset)
    FIELD(Vector, m_vHeelOffset)
    FIELD(float, m_flFootLength, -1)
    FIELD(float, m_flBindPoseDirectionMS) // degrees, from the ball to the heel
    FIELD(float, m_flTraceHeight, -1)     // of the search for the ground below the foot
    FIELD(float, m_flTraceRadius, -1)
    END_FIELDS

    // Where the foot points in the bind pose, in degrees. One that was never measured points ahead.
    float GetRestingYaw() const {
        return m_flFootLength > 0 ? m_flBindPoseDirectionMS + (m_flBindPoseDirectionMS > 0 ? -180.0f : 180.0f) : 0;
    }
};

// --- Points in the cycle of an animation, from 0 to 1 ---------------------------------------------------

struct CCycleBase {
    FIELDS(CCycleBase)
    FIELD(float, m_flCycle)
    END_FIELDS
};

struct CAnimCycle : CCycleBase {
    FIELDS(CAnimCycle)
    END_FIELDS
};

struct CFootCycle : CCycleBase {
    FIELDS(CFootCycle)
    END_FIELDS
};

// --- Strides --------------------------------------------------------------------------------------------
//
// A stride goes from one stance of a foot to the next. Places are those of its ball.
//
// In a loop, each step has a stride, and the last one leads round its end. In other animations the first stride begins
// at 0, and a mark ends the list: its stance is at 1, and it says where the foot has come to. A foot that is in the air
// in the first frame comes from below, where it will stand.
//
// A foot that stands all the time has one stride without times, which says where. When the character leaves it behind,
// that stride has a stance at 0, and the mark follows. A foot that is never near the ground has no strides: nobody
// holds it.

struct CFootCycleDefinition {
    FIELDS(CFootCycleDefinition)
    FIELD(Vector, m_vStancePositionMS)   // where the stride begins, seen from the root at that moment
    FIELD(Vector, m_vMidpointPositionMS) // half-way in time to the next stance, seen from the root there
    FIELD(float, m_flStanceDirectionMS)  // degrees from the root's direction, from heel to toe
    FIELD(Vector, m_vToStrideStartPos)   // from the next stance back to this one; its length counts
    FIELD(CAnimCycle, m_stanceCycle) // of the animation, in the middle of the time that the foot stands; -1: no times
    // Shares of the stride, from 0 to 1; -1: the foot doesn't lift.
    FIELD(CFootCycle, m_footLiftCycle)   // the heel leaves the ground,
    FIELD(CFootCycle, m_footOffCycle)    // the ball does,
    FIELD(CFootCycle, m_footStrikeCycle) // the heel is back,
    FIELD(CFootCycle, m_footLandCycle)   // the ball is
    END_FIELDS
};

// A point of the way that a foot takes, at even times from stance to stance.
struct CFootTrajectory {
    FIELDS(CFootTrajectory)
    FIELD(Vector, m_vOffset)         // off the straight line between both: along it, to its left, up
    FIELD(float, m_flRotationOffset) // degrees beyond the foot's share of the turn between both
    FIELD(float, m_flProgression)    // how much of the way is done, from 0 to 1
    END_FIELDS
};

struct CFootTrajectories {
    FIELDS(CFootTrajectories)
    FIELD(CUtlVector<CFootTrajectory>, m_trajectories)
    END_FIELDS
};

struct CFootStride {
    FIELDS(CFootStride)
    FIELD(CFootCycleDefinition, m_definition)
    FIELD(CFootTrajectories, m_trajectories)
    END_FIELDS
};

struct CFootMotion {
    FIELDS(CFootMotion)
    FIELD(CUtlVector<CFootStride>, m_strides)
    FIELD(CUtlString, m_name)
    FIELD(bool, m_bAdditive)
    END_FIELDS
};
