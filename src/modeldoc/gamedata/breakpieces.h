/*
 * Declares the pieces that a model breaks into: a base class with the settings for placement,
 * spawning and fading, and two final classes that differ in where the piece's model comes from. An
 * external piece names a model file and writes the record for the compiled model. An embedded
 * piece holds its content as child nodes; GenerateData turns these into a child document and
 * returns an external piece with the same shared settings, so both kinds end in the same writer.
 */
#pragma once
// What a model breaks into.

#include "mathlib/decl_types.h"
#include "modeldoc/modeldoc.h"

// The values of the three enums below match the numbers in the tables of breakpieces.cpp. For
// collision and naming the value is also the row index there, and 0 is the choice that isn't
// written. A new value therefore goes at the end of both the enum and its table.
enum class BreakPiecePlacement_t : int32_t { Default, Bone, Attachment };
ENUM_INFO(BreakPiecePlacement_t)
enum class BreakPieceCollision_t : int32_t { Default, Debris, Interactive };
ENUM_INFO(BreakPieceCollision_t)
enum class BreakPieceNaming_t : int32_t { None, InheritOwner, PrefixOwner };
ENUM_INFO(BreakPieceNaming_t)

class CModelDocBaseBreakPiece : public CModelDocNode {
public:
    using Placement = BreakPiecePlacement_t;

    // The three is_placement_mode_ properties are worked out from m_nPlacementMode and are neither
    // stored nor copied; they exist under these names so that the helpers' enabled_key can find
    // them. The bone and attachment names can be edited just in their own mode, but keep their
    // text in the others. As the mode decides what can be edited, its change is marked with
    // MODELDOC_SHOWN_ATTRIBUTES.
    FIELDS(CModelDocBaseBreakPiece)
    FIELD(Placement, m_nPlacementMode, {}, .key = "placement_mode", .label = "Placement Mode",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    // For helpers in the viewport.
    PROP(bool, "is_placement_mode_default", IsPlacedInModel, KeepDerived, .label = "", .notStored = true,
         .flags = TOOLATTR_NOT_COPIED | TOOLATTR_NOT_SAVED, .state = STATE(ReadOnly))
    PROP(bool, "is_placement_mode_attach", IsPlacedOnAttachment, KeepDerived, .label = "", .notStored = true,
         .flags = TOOLATTR_NOT_COPIED | TOOLATTR_NOT_SAVED, .state = STATE(ReadOnly))
    PROP(bool, "is_placement_mode_bone", IsPlacedOnBone, KeepDerived, .label = "", .notStored = true,
         .flags = TOOLATTR_NOT_COPIED | TOOLATTR_NOT_SAVED, .state = STATE(ReadOnly))
    FIELD(CUtlString, m_PlacementBone, {}, .key = "placement_bone", .label = "Placement Bone", .editor = EDIT_BONE,
          .state = STATE(self.IsPlacedOnBone() ? Editable : ReadOnly))
    FIELD(CUtlString, m_PlacementAttach, {}, .key = "placement_attach", .label = "Placement Attachment",
          .editor = EDIT_ATTACHMENT, .state = STATE(self.IsPlacedOnAttachment() ? Editable : ReadOnly))
    FIELD(bool, m_bRagdoll, false, .key = "is_ragdoll", .label = "Is Ragdoll")
    FIELD(BreakPieceCollision_t, m_nCollisionGroup, {}, .key = "collision_group", .label = "Collision Group")
    FIELD(Vector, m_vOffset, {}, .key = "offset", .label = "Offset")
    FIELD(QAngle, m_qOffsetRotation, {}, .key = "offset_rotation", .label = "Offset Rotation")
    FIELD(float, m_flFadeTime, 20, .key = "fadetime", .label = "Fade Time",
          .help = "Seconds before the piece fades out and is removed from the game.<br>-1 means 'default fade time' "
                  "which is currently 20 seconds.<br>0 means infinite <font color='red'>(which can cause performance "
                  "problems if over-used)</font>")
    FIELD(float, m_flFadeMinDist, 0, .key = "fade_min_dist", .label = "Fade Min Dist")
    FIELD(float, m_flFadeMaxDist, 0, .key = "fade_max_dist", .label = "Fade Max Dist")
    FIELD(BreakPieceNaming_t, m_nNameMode, {}, .key = "name_mode", .label = "Name Mode")
    FIELD(float, m_flRandomSpawnChance, 1, .key = "random_spawn_chance", .label = "Random Spawn Chance",
          .editor = EDIT_RANGE, .min = 0, .max = 1)
    FIELD(bool, m_bSuppressCreationOnDeath, false, .key = "suppress_creation_on_death",
          .label = "Suppress Creation On Death",
          .help = "If true, this break piece can only be spawned manually by explicit game code such as code using "
                  "animating_breakable_stage model GameData.")
    FIELD(bool, m_bIsEssentialPiece, false, .key = "is_essential_piece", .label = "Essential Piece",
          .help = "<font color='red'>(WARNING: Performance risk!)</font><br>Indicates this breakpiece is essential for "
                  "gameplay or other reasons.<br>Forces the piece to always spawn, potentially suppressing other "
                  "breakpieces to stay in-budget.")
    FIELD(bool, m_bCanPlayerPickupPiece, false, .key = "can_player_pickup_piece", .label = "Can Player Pickup Piece",
          .help = "Set true if this is a break piece the player should be able to pickup.")
    FIELD(bool, m_bInheritOwnerJoints, false, .key = "inherit_owner_joints", .label = "Inherit Owner Joints",
          .help = "If true, this piece will be attached to any joints that were previously attached to the model that "
                  "broke. Should only be set on (at most) one break piece.")
    END_FIELDS

    bool IsPlacedInModel() const { return m_nPlacementMode == Placement::Default; }
    // The mode alone counts here and in IsPlacedOnBone. A piece with an empty attachment or bone
    // name still counts as placed on one.
    bool IsPlacedOnAttachment() const { return m_nPlacementMode == Placement::Attachment; }
    bool IsPlacedOnBone() const { return m_nPlacementMode == Placement::Bone; }

    // Only pieces directly in the list can be referred to.
    const char* GetReferenceName(int kind) const override;
    // Not const, as the result gives out a pointer through which m_vOffset can be changed.
    ModelDocPlaces_t GetPlaces() override;

private:
    // The setter for the derived properties. It drops the value, because they follow from
    // m_nPlacementMode and can't be set apart from it.
    void KeepDerived(bool) {}
};

// A model of its own.
class CModelDocBreakPieceExternal final : public CModelDocBaseBreakPiece {
public:
    // For a piece made from an embedded one, m_Model is the path of the child document's model.
    // The two overrides reach the record just when they say something: motion when it is true,
    // health when it isn't -1.
    FIELDS(CModelDocBreakPieceExternal)
    FIELD(CUtlString, m_Model, {}, .key = "model", .label = "Model", .editor = EDIT_RESOURCE, .editorArgument = "kmdl")
    FIELD(bool, m_bForceMotionDisabled, false, .key = "force_motion_disabled", .label = "Force Motion Disabled",
          .help = "Force this external piece to spawn motion-disabled regardless of the KMDL propdata. (For embedded "
                  "pieces, just add propdata child node.)")
    FIELD(int32_t, m_nHealthOverride, -1, .key = "health_override", .label = "Health Override",
          .help = "Override the health this external piece will spawn with regardless of the KMDL propdata. (For "
                  "embedded pieces, just add propdata child node.)")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // Adds one record to break_list and leaves the records of other pieces there as they are.
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
};

// Meshes, shapes and game data in this model. For the compiled model they become a model of their own, with an external
// piece that names it.
class CModelDocBreakPieceEmbedded final : public CModelDocBaseBreakPiece {
public:
    // Manual mode leaves out what would be added unasked: the document's material groups, a hull
    // made from the render mesh, and prop data. The motion and health fields are hidden then
    // because they are read for that prop data alone. The surface override stays visible, since it
    // is also put on shapes that stand below the piece or come from its files, whatever the mode.
    FIELDS(CModelDocBreakPieceEmbedded)
    FIELD(bool, m_bManualMode, false, .key = "manual_mode", .label = "Manual Mode (Suppress smart-creation)",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bPieceMotionDisabled, false, .key = "piece_motion_disabled", .label = "Spawn Piece Motion-Disabled",
          .state = STATE(self.m_bManualMode ? Hidden : Editable))
    FIELD(int32_t, m_nPieceHealth, -1, .key = "piece_health", .label = "Piece Health Override",
          .state = STATE(self.m_bManualMode ? Hidden : Editable))
    FIELD(CUtlString, m_SurfacePropOverride, {}, .key = "surface_prop_override", .label = "Surface Property Override",
          .help = "Override surface property for auto-created physics. (Default behavior is to pick the first "
                  "surfaceprop in the parent document.)",
          .editor = EDIT_SURFACE_PROPERTY)
    END_FIELDS

    void Translate(const Vector&) override {} // what is below it moves
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ChildDocumentViewer"); }
    bool GetPreviewTitle(CUtlString* title) const override;
    // On success the new external piece stands first in out.m_Nodes and the result is
    // MODELDOC_COMPILE_PRODUCED. On failure no piece is added there.
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    int GetApplyPhase(CUtlString*) const override { return 3; }

private:
    // Relies on GenerateData for its preconditions: the document exists, renderNodes isn't empty,
    // and others holds neither folders nor render nodes. The child document and the returned piece
    // are both created in this piece's document; null means failure.
    CModelDocBreakPieceExternal* BuildModel(IModelDocMeshFileLoader& files, ModelDocCompileExpansion& out,
                                            const CUtlVector<CModelDocNode*>& renderNodes,
                                            const CModelDocNodeSet& others);
};
