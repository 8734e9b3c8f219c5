/*
 * Describes capsules, spheres and boxes that are placed relative to a bone. The base class holds
 * what they share: the bone, collision layers, an optional vertex map and the options that depend
 * on it. A derived class adds its measures and answers two questions for the base classes: what it
 * is called, through GetKind, and which of its members are positions, angles and lengths, through
 * GetPlaces.
 */
#pragma once
// What a model's cloth collides with: simple shapes that follow its bones.

#include "mathlib/decl_types.h"
#include "modeldoc/nodefields.h"
#include "modeldoc/placement.h"

// The parent bone doubles as the target of the node, so setting the target name is the same as
// picking another bone.
class CModelDocClothShape : public CModelDocNode {
public:
    // What is shown depends on the vertex map. Without one, the collision layers and the priority
    // are shown; with one, they give way to "Inverted", and to "Planarize" as long as "Inverted"
    // is off. The two fields that these conditions read are marked with MODELDOC_SHOWN_ATTRIBUTES.
    // A field used in a new condition needs the same mark. Hiding a field doesn't reset its value.
    FIELDS(CModelDocClothShape)
    FIELD(CUtlString, m_ParentBoneName, {}, .key = "parent_bone", .label = "Parent Bone", .editor = EDIT_BONE)
    FIELD(bool, m_bClothCollisionLayer0, true, .key = "cloth_collision_layer0", .label = "Cloth Collision Layer 0",
          .state = SHOWN_IF(!self.HasVertexMap()))
    FIELD(bool, m_bClothCollisionLayer1, true, .key = "cloth_collision_layer1", .label = "Cloth Collision Layer 1",
          .state = SHOWN_IF(!self.HasVertexMap()))
    FIELD(bool, m_bClothCollisionLayer2, true, .key = "cloth_collision_layer2", .label = "Cloth Collision Layer 2",
          .state = SHOWN_IF(!self.HasVertexMap()))
    FIELD(bool, m_bClothCollisionLayer3, true, .key = "cloth_collision_layer3", .label = "Cloth Collision Layer 3",
          .state = SHOWN_IF(!self.HasVertexMap()))
    FIELD(float, m_flClothStickiness, 0, .key = "cloth_stickiness", .label = "Cloth Stickiness", .hidden = true)
    FIELD(int32_t, m_nCollisionPriority, 0, .key = "cloth_collision_priority", .label = "Cloth Collision Priority",
          .state = SHOWN_IF(!self.HasVertexMap()))
    FIELD(CUtlString, m_sVertexMapName, {}, .key = "vertex_map", .label = "VertexMap Name (optional)",
          .editor = EDIT_VERTEX_MAP, .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bInvertedCollision, false, .key = "inverted_collision", .label = "Inverted",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(self.HasVertexMap()))
    FIELD(bool, m_bPlanarize, false, .key = "planarize", .label = "Planarize",
          .state = SHOWN_IF(self.HasVertexMap() && !self.m_bInvertedCollision))
    END_FIELDS

    bool HasVertexMap() const { return !m_sVertexMapName.empty(); }
    const char* GetTargetName() const override { return m_ParentBoneName.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocClothShape::m_ParentBoneName, name); }
    bool GetDisplayText(CUtlString* text, int column) const override;
    void ApplyAutomaticName() override; // that of its bone, with the kind
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;

protected:
    // Looks the bone up by its current name on each call, so the result follows a change of
    // m_ParentBoneName.
    ModelDocPlacement GetPlacement() const { return ModelDocPlacement::OfBone(*this, m_ParentBoneName.Get()); }
    // `text` is for display and `nameEnding` goes into node names. The type is protected so that
    // derived classes can name it when they override the private GetKind.
    struct Kind_t {
        const char *text, *nameEnding;
    };

private:
    // Called by the base class only, for the display text and the automatic name. A new shape must
    // override it before it can be created.
    virtual Kind_t GetKind() const = 0;
};

class CModelDocClothShapeCapsule final : public CModelDocClothShape {
public:
    FIELDS(CModelDocClothShapeCapsule)
    FIELD(float, m_flRadius0, 1, .key = "radius0", .label = "Radius0")
    FIELD(float, m_flRadius1, 1, .key = "radius1", .label = "Radius1")
    FIELD(Vector, m_vPoint0, Vector(-1, 0, 0), .key = "point0", .label = "Point 0")
    FIELD(Vector, m_vPoint1, Vector(1, 0, 0), .key = "point1", .label = "Point 1")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;

private:
    Kind_t GetKind() const override { return {"Cloth capsule", "clothCapsule"}; }
    // Gives out pointers to the node's own members, so a change made through them changes the
    // capsule, and they last only as long as the node. There are no angles, as the two points
    // already give the direction; each point is paired with a radius of its own.
    ModelDocPlaces_t GetPlaces() override {
        return {GetPlacement(), {&m_vPoint0, &m_vPoint1}, nullptr, {&m_flRadius0, &m_flRadius1}};
    }
};

class CModelDocClothShapeSphere final : public CModelDocClothShape {
public:
    FIELDS(CModelDocClothShapeSphere)
    FIELD(float, m_flRadius, 1, .key = "radius", .label = "Radius")
    FIELD(Vector, m_vCenter, {}, .key = "center", .label = "Center")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;

private:
    Kind_t GetKind() const override { return {"Cloth sphere", "clothSphere"}; }
    // A sphere looks the same from all sides, so it has a centre and a radius but no angles.
    ModelDocPlaces_t GetPlaces() override { return {GetPlacement(), {&m_vCenter}, nullptr, {&m_flRadius}}; }
};

class CModelDocClothShapeBox final : public CModelDocClothShape {
public:
    FIELDS(CModelDocClothShapeBox)
    FIELD(Vector, m_vDimensions, Vector(2, 4, 8), .key = "dimensions", .label = "Dimensions")
    FIELD(Vector, m_vOrigin, {}, .key = "origin", .label = "Origin")
    FIELD(QAngle, m_vAngles, {}, .key = "angles", .label = "Angles")
    END_FIELDS
    void CreateHelpers(IModelDocHelperFactory& factory) override;

private:
    Kind_t GetKind() const override { return {"Cloth box", "clothBox"}; }
    // The dimensions are passed as three separate lengths, by default 2, 4 and 8, and not as a
    // position: a move must shift the origin and leave the size alone.
    ModelDocPlaces_t GetPlaces() override {
        return {GetPlacement(), {&m_vOrigin}, &m_vAngles, {&m_vDimensions.x, &m_vDimensions.y, &m_vDimensions.z}};
    }
};
