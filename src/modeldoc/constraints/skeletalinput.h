/*
 * Declares the node tree that an author builds for one hand: a settings node, wrist bones and
 * finger chains below it, and below a chain its sources and bones. The FIELD entries give members
 * their default, their key in the saved text and their editor. Nodes that hold points in a bone's
 * frame hand out pointers to them through GetPlaces, so that a change to the whole model can
 * adjust them in place. The tree reaches the compiled model through m_Settings, which GenerateData
 * has to fill before WriteModelKeyValues saves it.
 */
#pragma once
// How the tracked hand of a player moves the hand of a model.

#include "mathlib/decl_types.h"
#include "modeldata/skeletalinput.h"
#include "modeldoc/gamedata/gamedata.h"
#include "modeldoc/placement.h"

// At least one of these is required below the settings node, and the bone it names has to exist,
// or generating the data fails.
class CModelDocWristBone final : public CModelDocNode {
public:
    FIELDS(CModelDocWristBone)
    FIELD(CUtlString, m_boneName, {}, .key = "bone", .label = "Bone", .editor = EDIT_BONE)
    END_FIELDS
};

// A finger. Its sources and bones stand below it; the last bone is its knuckle.
class CModelDocFingerChain final : public CModelDocNode {
public:
    // The tip is a point relative to a bone and not a bone itself, so a finger can end beyond its
    // last joint. The default splay limits, -180 and 180, cover a full turn.
    FIELDS(CModelDocFingerChain)
    FIELD(CUtlString, m_tipParentBoneName, {}, .key = "tipparentbone", .label = "Tip Parent Bone", .editor = EDIT_BONE)
    FIELD(Vector, m_vTipOffset, {}, .key = "tipoffset", .label = "Tip Relative Offset")
    FIELD(CUtlString, m_metacarpalBoneName, {}, .key = "metacarpalbone", .label = "Metacarpal Bone",
          .editor = EDIT_BONE)
    FIELD(Vector, m_vSplayHingeAxis, Vector(0, 1, 0), .key = "splayaxis", .label = "Splay Hinge Axis")
    FIELD(float, m_flSplayMinAngle, -180, .key = "splaymin", .label = "Splay Min angle")
    FIELD(float, m_flSplayMaxAngle, 180, .key = "splaymax", .label = "Splay Max angle")
    END_FIELDS
    ModelDocPlaces_t GetPlaces() override {
        // The splay axis is left out because it is a direction and not a place.
        return {ModelDocPlacement::OfBone(*this, m_tipParentBoneName.Get()), {&m_vTipOffset}};
    }
    void CreateHelpers(IModelDocHelperFactory& factory) override;
};

// A finger of the player that moves it.
class CModelDFingerSource final : public CModelDocNode {
public:
    static const ToolAttrHooks kFingers;

    // A chain can have several sources. CollectSettings copies their weights as they stand and
    // doesn't bring the sum to 1.
    FIELDS(CModelDFingerSource)
    FIELD(int32_t, m_nFingerIndex, 0, .key = "index", .label = "Finger", .editor = EDIT_CHOICES, .hooks = &kFingers)
    FIELD(float, m_flFingerWeight, 1, .key = "weight", .label = "Weight")
    END_FIELDS
};

// One joint of a finger with its hinge, its limits and a collision capsule. The settings take over
// the name of the bone, not the name of this node.
class CModelDocFingerBone final : public CModelDocNode {
public:
    FIELDS(CModelDocFingerBone)
    FIELD(CUtlString, m_boneName, {}, .key = "bone", .label = "Bone", .editor = EDIT_BONE)
    FIELD(Vector, m_hingeAxis, Vector(0, 0, 1), .key = "axis", .label = "Hinge Axis")
    FIELD(float, m_flMinAngle, -180, .key = "minangle", .label = "Min angle")
    FIELD(float, m_flMaxAngle, 180, .key = "maxangle", .label = "Max angle")
    FIELD(float, m_flRadius, 0.5f, .key = "radius", .label = "Collision Radius")
    FIELD(Vector, m_vCapsulePos1, {}, .key = "capsulepos1", .label = "Collision Capsule P1")
    FIELD(Vector, m_vCapsulePos2, Vector(1, 0, 0), .key = "capsulepos2", .label = "Collision Capsule P2")
    END_FIELDS
    ModelDocPlaces_t GetPlaces() override {
        // Points and radius go into separate lists because a radius has a size but no direction.
        // At a scale of 2 the default end point (1, 0, 0) becomes (2, 0, 0) and the radius 0.5
        // becomes 1.
        return {ModelDocPlacement::OfBone(*this, m_boneName.Get()),
                {&m_vCapsulePos1, &m_vCapsulePos2},
                nullptr,
                {&m_flRadius}};
    }
    void CreateHelpers(IModelDocHelperFactory& factory) override;
};

// Holds all of these for one hand. "SkeletalInputSettings" in the compiled model.
class CModelDocSkeletalInputSettings final : public CModelDocGameData {
public:
    static const ToolAttrHooks kHands;

    FIELDS(CModelDocSkeletalInputSettings)
    FIELD(int32_t, m_eHandType, 0, .key = "handtype", .label = "Hand Type", .editor = EDIT_CHOICES, .hooks = &kHands)
    END_FIELDS
    CVrSkeletalInputSettings m_Settings; // what GenerateData has measured in the bind pose

    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    void WriteModelKeyValues(KeyValues3& keyValues) const override;

private:
    // Fills the authored part of m_Settings; the measured part is left as it was.
    void CollectSettings();
};
