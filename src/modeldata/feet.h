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
    FIELD(float, m_flBindPoseDirectionMS)
    FIELD(float, m_flTraceHeight, -1) // of the search for the ground below the foot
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

struct CFootCycleDefinition {
    FIELDS(CFootCycleDefinition)
    FIELD(Vector, m_vStancePositionMS)
    FIELD(Vector, m_vMidpointPositionMS)
    FIELD(float, m_flStanceDirectionMS)
    FIELD(Vector, m_vToStrideStartPos)
    FIELD(CAnimCycle, m_stanceCycle)
    FIELD(CFootCycle, m_footLiftCycle)
    FIELD(CFootCycle, m_footOffCycle)
    FIELD(CFootCycle, m_footStrikeCycle)
    FIELD(CFootCycle, m_footLandCycle)
    END_FIELDS
};

// A point of the way that a foot takes.
struct CFootTrajectory {
    FIELDS(CFootTrajectory)
    FIELD(Vector, m_vOffset)
    FIELD(float, m_flRotationOffset)
    FIELD(float, m_flProgression)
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
