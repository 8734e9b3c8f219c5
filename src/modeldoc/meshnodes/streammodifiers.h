#pragma once
// Mesh modifiers that work on the data of a mesh: its streams by name, and streams that are computed.

#include "mathlib/decl_types.h"
#include "modeldoc/meshmodifier.h"

#define STREAM_MODIFIER_APPLY                                                                                          \
    void Apply(CPolygonMeshData& mesh, CBoneList& bindPose, CModelDocErrorList& errors) override;

// --- By name: those of faces, vertices and corners, in any letter case ----------------------------------

// Nothing happens when the new name is taken.
class CModelDocMeshModifier_RenameStream final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_RenameStream)
    FIELD(CUtlString, m_FromName, {}, .key = "from_name", .label = "From Name")
    FIELD(CUtlString, m_ToName, {}, .key = "to_name", .label = "To Name")
    END_FIELDS
    STREAM_MODIFIER_APPLY
};

class CModelDocMeshModifier_RemoveStream final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_RemoveStream)
    FIELD(CUtlString, m_StreamName, {}, .key = "stream_name", .label = "Stream Name")
    END_FIELDS
    STREAM_MODIFIER_APPLY
};

class CModelDocMeshModifier_OverrideVectorStream final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_OverrideVectorStream)
    FIELD(CUtlString, m_StreamName, {}, .key = "stream_name", .label = "Stream Name")
    FIELD(Vector, m_vOverrideValue, {}, .key = "override_value", .label = "Override Value")
    END_FIELDS
    STREAM_MODIFIER_APPLY
};

// --- Computed -------------------------------------------------------------------------------------------

// Every vertex gets the position of the bone that moves it most, and the bones go.
class CModelDocMeshModifier_ConvertSkinBindToPivotPaint final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_ConvertSkinBindToPivotPaint)
    END_FIELDS
    STREAM_MODIFIER_APPLY
};

class CModelDocMeshModifier_ComputeBentNormals final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_ComputeBentNormals)
    // Both are for the host.
    FIELD(bool, m_bTwoSided, false, .key = "two_sided", .label = "Two Sided (Foliage)")
    FIELD(bool, m_bAmbientOcclusion, false, .key = "ambient_occlusion", .label = "Compute AO")
    END_FIELDS
    STREAM_MODIFIER_APPLY
};

// How much each morph stretches (above 0) or compresses the surface, for the blending of wrinkles.
class CModelDocMeshModifier_ComputeWrinkleMap final : public CModelDocBaseMeshModifier {
public:
    FIELDS(CModelDocMeshModifier_ComputeWrinkleMap)
    FIELD(bool, m_bSpewStats, false, .key = "spew_stats", .label = "Spew Wrinkle Stats")
    FIELD(float, m_flNegScale, -1, .key = "neg_scale", .label = "Compress Scale") // the signs don't matter
    FIELD(float, m_flPosScale, 1, .key = "pos_scale", .label = "Stretch Scale")
    END_FIELDS
    STREAM_MODIFIER_APPLY
};

#undef STREAM_MODIFIER_APPLY
