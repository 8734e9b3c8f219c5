#pragma once
// The feet of a character, for locomotion.

#include "mathlib/decl_types.h"
#include "modeldoc/gamedata/gamedata.h"
#include "modeldoc/placement.h"

// Holds a node for each foot, and how their cycles are found in animations. "FeetSettings" in the compiled model.
class CModelDocFeet final : public CModelDocGameData {
public:
    FIELDS(CModelDocFeet)
    FIELD(float, m_flMovementTolerance, 0.6f, .key = "locktolerance", .label = "Movement Tolerance")
    FIELD(float, m_flHeightTolerance, 2, .key = "heighttolerance", .label = "Height Tolerance")
    FIELD(bool, m_bSanitizeTrajectories, true, .key = "sanitizetrajectories", .label = "Sanitize Trajectories")
    END_FIELDS
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
};

// Ball and heel are in the space of the ankle.
class CModelDocFoot final : public CModelDocNode {
public:
    FIELDS(CModelDocFoot)
    FIELD(CUtlString, m_ankleBoneName, {}, .key = "anklebone", .label = "Ankle Bone", .editor = EDIT_BONE)
    FIELD(CUtlString, m_toeBoneName, {}, .key = "toebone", .label = "Toe Bone", .editor = EDIT_BONE)
    FIELD(Vector, m_vBallOffset, {}, .key = "balloffset", .label = "Ball Offset")
    FIELD(Vector, m_vHeelOffset, {}, .key = "heeloffset", .label = "Heel Offset")
    FIELD(bool, m_bAutoLevel, true, .key = "autolevel", .label = "Auto Level")
    FIELD(float, m_flTraceHeight, 40, .key = "traceheight", .label = "Trace Height")
    FIELD(float, m_flTraceRadius, 4, .key = "traceradius", .label = "Trace Radius")
    // GenerateData measures these in the bind pose.
    FIELD(float, m_flFootLength, -1, .notStored = true)
    FIELD(float, m_flBindPoseDirection, 0, .notStored = true) // from the ball to the heel, in degrees
    END_FIELDS

    ModelDocPlaces_t GetPlaces() override {
        return {ModelDocPlacement::OfBone(*this, m_ankleBoneName.Get()),
                {&m_vBallOffset, &m_vHeelOffset},
                nullptr,
                {&m_flTraceHeight, &m_flTraceRadius}};
    }
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};
