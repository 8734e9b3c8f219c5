/*
 * Declares the settings of each cloth effect and the animation markup that triggers one. Wind,
 * stiffen, gravity, drag, speedup and the skinned collider share a base with a transform and a
 * vertex map, while the baggy node stands apart on the plain node class. Effects that act from a
 * place draw helpers through AddEffectHelpers; those that act everywhere lock their transform in
 * the constructor instead. The markup keeps an effect's name and frames, and its GenerateData
 * turns them into an event when the model is compiled.
 */
#pragma once
// What changes a model's cloth for a while: wind, stiffness, weight. Games and animations start an effect by its name.

#include "modeldoc/animation/markup.h"
#include "modeldoc/bone.h"
#include "modeldoc/nodefields.h"

// Base of the effects. A derived class either calls LockPlace in its constructor or overrides
// CreateHelpers to show where it is; the skinned collider does not lock, and draws its cloth nodes
// rather than a transform.
class CModelDocClothEffect : public CModelDocTransform {
public:
    // The vertex map's visibility asks a virtual method, so a derived effect can hide the
    // inherited field without declaring the list again. CModelDocClothEffectSpeedup does so.
    FIELDS(CModelDocClothEffect)
    FIELD(CUtlString, m_sVertexMapName, {}, .key = "vertex_map", .label = "Vertex Map", .editor = EDIT_VERTEX_MAP,
          .state = SHOWN_IF(!self.IsVertexMapHidden()))
    FIELD(int32_t, m_nVersion, 0, .key = "cloth_effect_version", .label = "Effect Version", .hidden = true)
    END_FIELDS

    virtual bool IsVertexMapHidden() const { return false; }

protected:
    // The comma operator runs both calls in turn. Meant for constructors, so that the transform is
    // locked from the moment the node exists.
    void LockPlace() { LockOrigin(), LockAngles(); } // for effects that are everywhere
    void AddEffectHelpers(IModelDocHelperFactory& factory);
};

// Has a place and a direction, so its transform stays editable and is drawn by the shared helpers.
class CModelDocClothEffectWind final : public CModelDocClothEffect {
public:
    // The three vortex settings are shown only when m_nVortexCount is above 0, which is why a
    // change of the count marks the shown attributes dirty. The .min and .max range can be
    // narrower than what .accept lets in: top vortex speed has a range of 0 to 15, yet 40 is
    // within its accepted limits. For the count, both are 0 to 4.
    FIELDS(CModelDocClothEffectWind)
    FIELD(bool, m_bIsGlobal, false, .key = "is_global", .label = "Global: Affects All Cloth", .hidden = true)
    FIELD(float, m_flWindSpeedMph, 1, .key = "wind_speed_mph", .label = "Wind Speed, mph", .min = 0, .max = 25)
    FIELD(float, m_flClothAirDensity, 1, .key = "cloth_air_density", .label = "Cloth/Air Heaviness (1=silk, 10=tarp)",
          .min = 0.1, .max = 10)
    FIELD(int32_t, m_nVortexCount, 0, .key = "vortex_count", .label = "Vortices", .min = 0, .max = 4,
          .dirty = MODELDOC_SHOWN_ATTRIBUTES, .accept = LIMITED(0, 4))
    FIELD(float, m_flVortexMaxSpeedMph, 5, .key = "vortex_max_speed_mph", .label = "Top Vortex Wind Speed, mph",
          .min = 0, .max = 15, .accept = LIMITED(0, FLT_MAX), .state = SHOWN_IF(self.m_nVortexCount > 0))
    FIELD(float, m_flVortexCellSizeInches, 32, .key = "vortex_cell_size", .label = "Max Vortex Size, Inches", .min = 1,
          .max = 256, .accept = LIMITED(0, FLT_MAX), .state = SHOWN_IF(self.m_nVortexCount > 0))
    FIELD(float, m_flVortexChoppiness, 1, .key = "vortex_choppiness", .label = "Variety, Hz", .min = 0, .max = 2,
          .state = SHOWN_IF(self.m_nVortexCount > 0))
    FIELD(float, m_flTimeMultiplier, 1, .key = "time_multiplier", .label = "Time Multiplier", .min = 0, .max = 1)
    FIELD(bool, m_bUnderwater, false, .key = "underwater", .label = "Underwater")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override { AddEffectHelpers(factory); }
    // Gives a label of its own only to global wind; otherwise it returns false and writes nothing.
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// GetDisplayText uses the comma operator: it assigns the text first, then returns true. The other
// one-line versions in this header work the same way.
class CModelDocClothEffectStiffen final : public CModelDocClothEffect {
public:
    // Stiffness has no origin or direction, so neither can be edited.
    CModelDocClothEffectStiffen() { LockPlace(); }
    FIELDS(CModelDocClothEffectStiffen)
    FIELD(float, m_flStiffness, 1, .key = "Stiffness", .label = "Stiffness", .min = -1, .max = 1)
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int) const override { return *text = "ClothEffect Stiffen", true; }
};

// Unlike stiffen, drag and speedup, this effect leaves its transform unlocked and draws it with
// the same helpers as wind.
class CModelDocClothEffectAddGravity final : public CModelDocClothEffect {
public:
    FIELDS(CModelDocClothEffectAddGravity)
    FIELD(float, m_flStrength, 1, .key = "strength", .label = "Strength")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddEffectHelpers(factory); }
    bool GetDisplayText(CUtlString* text, int) const override { return *text = "ClothEffect Stiffen", true; }
};

// Acts without a place, hence the locked transform; the inherited vertex map stays available to
// choose the cloth.
class CModelDocClothEffectDampenVelocity final : public CModelDocClothEffect {
public:
    CModelDocClothEffectDampenVelocity() { LockPlace(); }
    FIELDS(CModelDocClothEffectDampenVelocity)
    FIELD(float, m_flDrag, 1, .key = "drag", .label = "Drag", .min = 0, .max = 1)
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int) const override { return *text = "ClothEffect Slow Drag", true; }
};

// Offers neither a place nor a vertex map. Baking the effect into the model hides m_bAcceleration,
// so m_bBakedIn marks the shown attributes dirty when it changes.
class CModelDocClothEffectSpeedup final : public CModelDocClothEffect {
public:
    CModelDocClothEffectSpeedup() { LockPlace(); }
    FIELDS(CModelDocClothEffectSpeedup)
    FIELD(float, m_flSpeedup, 1, .key = "Speedup", .label = "Time Dilation Factor", .min = 0, .max = 2)
    FIELD(bool, m_bBakedIn, false, .key = "bakedin", .label = "Baked Into Model", .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bAcceleration, false, .key = "acceleration", .label = "Adjust Acceleration",
          .state = SHOWN_IF(!self.m_bBakedIn))
    END_FIELDS
    bool IsVertexMapHidden() const override { return true; }
    bool GetDisplayText(CUtlString* text, int) const override { return *text = "ClothEffect Slowdown", true; }
};

// Names six cloth nodes by the keys cloth_node_0 to cloth_node_5, right before left at each joint.
// CreateHelpers passes on only the number six, so the keys have to stay consecutive and start at
// 0.
class CModelDocClothEffectSkinnedCollider final : public CModelDocClothEffect {
public:
    // Declared ahead of the fields because m_nCollisionAlgorithm takes its address.
    static const ToolAttrHooks kAlgorithms;

    FIELDS(CModelDocClothEffectSkinnedCollider)
    FIELD(int32_t, m_nCollisionAlgorithm, 1, .key = "collision_algorithm", .label = "Type", .editor = EDIT_CHOICES,
          .dirty = MODELDOC_SHOWN_ATTRIBUTES, .hooks = &kAlgorithms)
    FIELD(CUtlString, m_Node0, {}, .key = "cloth_node_0", .label = "R Hip", .editor = EDIT_MEMBER_NODE)
    FIELD(CUtlString, m_Node1, {}, .key = "cloth_node_1", .label = "L Hip", .editor = EDIT_MEMBER_NODE)
    FIELD(CUtlString, m_Node2, {}, .key = "cloth_node_2", .label = "R Knee", .editor = EDIT_MEMBER_NODE)
    FIELD(CUtlString, m_Node3, {}, .key = "cloth_node_3", .label = "L Knee", .editor = EDIT_MEMBER_NODE)
    FIELD(CUtlString, m_Node4, {}, .key = "cloth_node_4", .label = "R Ankle", .editor = EDIT_MEMBER_NODE)
    FIELD(CUtlString, m_Node5, {}, .key = "cloth_node_5", .label = "L Ankle", .editor = EDIT_MEMBER_NODE)
    FIELD(int32_t, m_nColliderVersion, 0, .key = "version", .label = "Version", .hidden = true)
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;
};

// Not one of the above, though it is among their names.
class CModelDocClothEffectBaggy final : public CModelDocNode {
public:
    // The vertex map is declared again here because this class derives from CModelDocNode and does
    // not inherit the one in CModelDocClothEffect. It is therefore shown without a condition.
    FIELDS(CModelDocClothEffectBaggy)
    FIELD(float, m_flPushOutStrength, 1, .key = "pushout_strength", .label = "Push Out", .min = 0, .max = 1)
    FIELD(CUtlString, m_sVertexMapName, {}, .key = "vertex_map", .label = "Vertex Map", .editor = EDIT_VERTEX_MAP)
    FIELD(bool, m_bKeepColliders, false, .key = "keep_colliders", .label = "Keep Colliders")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// Applies an effect during some frames of an animation. When the model is compiled, it makes an event for the game.
class CModelDocClothEffectAnimEvent final : public CModelDocAnimMarkupBase {
public:
    // Choices for m_nOperation; the .cpp file lists their texts in the order of the enum below.
    static const ToolAttrHooks kOperations;
    // GenerateData writes these numbers into the event as they are: 0, 1 and 2. Changing their
    // order would change the meaning of stored markups and compiled events, so add new values at
    // the end.
    enum Operation_t : int32_t { EASE_IN_OUT, PERSISTENT, STOP };

    // The frames are whole animation frames; they become seconds only in GenerateData. Changing
    // the operation marks the shown attributes dirty, because the visibility of the frame fields
    // depends on it.
    FIELDS(CModelDocClothEffectAnimEvent)
    FIELD(CUtlString, m_sEffectName, {}, .key = "effect_name", .label = "Effect Name", .editor = EDIT_EFFECT)
    FIELD(int32_t, m_nOperation, EASE_IN_OUT, .key = "operation", .label = "Operation", .editor = EDIT_CHOICES,
          .dirty = MODELDOC_SHOWN_ATTRIBUTES, .hooks = &kOperations)
    FIELD(int32_t, m_nStartFrame, 0, .key = "start_frame", .label = "Start Frame", .group = "Effect Duration",
          .state = SHOWN_IF(self.m_nOperation == EASE_IN_OUT))
    FIELD(int32_t, m_nPeakFrame, 0, .key = "peak_frame", .label = "Peak Frame", .group = "Effect Duration",
          .state = SHOWN_IF(self.m_nOperation == EASE_IN_OUT))
    FIELD(int32_t, m_nTailFrame, 0, .key = "tail_frame", .label = "Tail Frame", .group = "Effect Duration",
          .state = SHOWN_IF(self.m_nOperation == EASE_IN_OUT))
    FIELD(int32_t, m_nEndFrame, 0, .key = "end_frame", .label = "End Frame", .group = "Effect Duration",
          .state = SHOWN_IF(self.m_nOperation == EASE_IN_OUT))
    FIELD(bool, m_bExecuteOnHierarchy, false, .key = "execute_on_hierarchy", .label = "Execute on Hierarchy",
          .group = "Sequence")
    FIELD(bool, m_bStopOnSequenceChange, false, .key = "stop_on_seq_change", .label = "Stop On Sequence Change",
          .group = "Sequence")
    FIELD(bool, m_bUseLayerSequence, false, .key = "use_layer_sequence", .label = "Use Layer Sequence",
          .group = "Sequence")
    FIELD(CUtlString, m_sTags, {}, .key = "tags", .label = "Tags", .group = "Sequence")
    END_FIELDS

    bool GetMarkupFlag() const override { return false; }
    // Needs a document and a non-empty effect name, or it fails. Its result is a new event node,
    // not data in the expansion.
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

private:
    // Private here, but a virtual call through the base class still reaches it. The list depends
    // on the current operation, so fetch it again after that changes.
    CUtlVector<int32_t*> GetFrameMembers() override;
};
