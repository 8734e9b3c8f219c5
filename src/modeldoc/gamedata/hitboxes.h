/*
 * Declares nodes for three hitbox shapes and for the set that groups them. The fields common to
 * the shapes sit in one base class, while each shape adds its own geometry and passes it on in two
 * ways: CreateHelpers, and GetPlaces, which hands out the addresses of the fields themselves.
 * OnConvertedFrom takes another node as the source of a shape's values. Only the set declares
 * GenerateData, so the shapes add no compile step of their own here.
 */
#pragma once
// Hitboxes: simple shapes that move with a model's bones. A game treats all of one set alike.

#include "mathlib/decl_types.h"
#include "modeldoc/bonerelative.h"

#include <cfloat>

class CModelDocHitboxBase : public CModelDocBoneRelativeNode {
public:
    // One object serves all three shapes. The group field below keeps its address, so it needs
    // static storage.
    static const ToolAttrHooks kGroups; // of the running game

    FIELDS(CModelDocHitboxBase)
    FIELD(CUtlString, m_SurfaceProperty, {}, .key = "surface_property", .label = "Surface Property",
          .editor = EDIT_SURFACE_PROPERTY)
    FIELD(bool, m_bTranslationOnly, false, .key = "translation_only", .label = "Translation Only",
          .help = "If set, this hitbox will remain world-oriented as it follows the parent bone, rather than rotating "
                  "with it.")
    FIELD(int32_t, m_nGroupId, 0, .key = "group_id", .label = "Group ID", .editor = EDIT_CHOICES, .hooks = &kGroups)
    END_FIELDS

    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    bool GetDisplayText(CUtlString* text, int column) const override;
};

class CModelDocHitbox final : public CModelDocHitboxBase {
public:
    FIELDS(CModelDocHitbox)
    FIELD(Vector, m_vMins, Vector(-1, -1, -1), .key = "hitbox_mins", .label = "Hitbox Mins")
    FIELD(Vector, m_vMaxs, Vector(1, 1, 1), .key = "hitbox_maxs", .label = "Hitbox Maxs")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // The points are addresses of this node's fields, not copies, so the result must not be used
    // after the node is gone.
    ModelDocPlaces_t GetPlaces() override {
        return {.m_Parent = GetPlacement(), .m_Points = {&m_vMins, &m_vMaxs}, .m_bIsBox = true};
    }
    void OnConvertedFrom(const CModelDocNode& source) override;
};

class CModelDocHitboxCapsule final : public CModelDocHitboxBase {
public:
    // With the defaults the axis runs from (0, 0, 0) to (2, 0, 0) and the radius is 2, so the
    // capsule reaches from x = -2 to x = 4.
    FIELDS(CModelDocHitboxCapsule)
    FIELD(float, m_flRadius, 2, .key = "radius", .label = "Radius", .accept = LIMITED(0, FLT_MAX))
    FIELD(Vector, m_vPoint0, {}, .key = "point0", .label = "Point 0")
    FIELD(Vector, m_vPoint1, Vector(2, 0, 0), .key = "point1", .label = "Point 1")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // These values go by position, so a member put into ModelDocPlaces_t before the radii would
    // shift them.
    ModelDocPlaces_t GetPlaces() override { return {GetPlacement(), {&m_vPoint0, &m_vPoint1}, nullptr, {&m_flRadius}}; }
    void OnConvertedFrom(const CModelDocNode& source) override;
};

class CModelDocHitboxSphere final : public CModelDocHitboxBase {
public:
    FIELDS(CModelDocHitboxSphere)
    FIELD(Vector, m_vCenter, {}, .key = "center", .label = "Center")
    FIELD(float, m_flRadius, 2, .key = "radius", .label = "Radius", .accept = LIMITED(0, FLT_MAX))
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    ModelDocPlaces_t GetPlaces() override { return {GetPlacement(), {&m_vCenter}, nullptr, {&m_flRadius}}; }
    void OnConvertedFrom(const CModelDocNode& source) override;
};

class CModelDocHitboxSet : public CModelDocNode {
public:
    FIELDS(CModelDocHitboxSet)
    END_FIELDS
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};
