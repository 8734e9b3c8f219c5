/*
 * Declares the particles of hand-built cloth, the elements that join them, two nodes that work on
 * bones, and weight maps. Connections are kept as names, not pointers: an element stores the names
 * of its cloth nodes, and a cloth node stores the name of its bone. GetTargetName and
 * SetTargetName give the editor one way to read and change the main name of a node, whatever its
 * field is called. GetPlaces hands out pointers to the positions and lengths inside a node. Many
 * fields are shown only under conditions on other fields, and those others mark the shown
 * attributes dirty when they change.
 */
#pragma once
// Cloth that is built by hand: cloth nodes, which are simulated particles, and what connects them.

#include "mathlib/color.h"
#include "modeldoc/bone.h"
#include "modeldoc/nodefields.h"
#include "modeldoc/placement.h"
#include "schemalib/platform_types.h"

// A particle tied to a bone. A static one hides nearly all of the simulation and collision
// settings and offers m_bAllowRotation in their place.
class CModelDocClothNode final : public CModelDocTransform {
public:
    // Declared before the fields because m_nTransformAlignment takes its address.
    static const ToolAttrHooks kAlignments;
    // The field stores these numbers, so their order is part of the file format and must agree
    // with the texts in the .cpp file.
    enum Alignment_t : int32_t { ALIGN_AUTO, ALIGN_ALONG_CHAIN, ALIGN_ROPE_END, ALIGN_2D_AIM, ALIGN_2D_CROSS };

    // A field that others depend on needs .dirty = MODELDOC_SHOWN_ATTRIBUTES, or the editor would
    // not learn that the visible set has changed. For example, setting m_flGoalStrength to 0 hides
    // m_flGoalDamping. When you add a condition, check that each field it reads has the mark.
    FIELDS(CModelDocClothNode)
    FIELD(CUtlString, m_ClothNodeRootBone, {}, .key = "cloth_node_root_bone", .label = "Bone", .editor = EDIT_BONE)
    FIELD(bool, m_bHasStrayRadius, false, .key = "has_stray_radius", .label = "Has Stray Radius",
          .group = "Collision and Limits", .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(bool, m_bHasWorldCollision, false, .key = "has_world_collision", .label = "Has World Collision",
          .group = "Collision and Limits", .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(bool, m_bClothCollisionLayer0, true, .key = "cloth_collision_layer0", .label = "Cloth Collision Layer 0",
          .group = "Collision and Limits", .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(bool, m_bClothCollisionLayer1, true, .key = "cloth_collision_layer1", .label = "Cloth Collision Layer 1",
          .group = "Collision and Limits", .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(bool, m_bClothCollisionLayer2, true, .key = "cloth_collision_layer2", .label = "Cloth Collision Layer 2",
          .group = "Collision and Limits", .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(bool, m_bClothCollisionLayer3, true, .key = "cloth_collision_layer3", .label = "Cloth Collision Layer 3",
          .group = "Collision and Limits", .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(int32_t, m_nTransformAlignment, ALIGN_AUTO, .key = "transform_alignment", .label = "Transform Alignment",
          .group = "Animation", .editor = EDIT_CHOICES, .dirty = MODELDOC_SHOWN_ATTRIBUTES, .hooks = &kAlignments)
    FIELD(CUtlString, m_ClothNodeBaseY1, {}, .key = "node_base_y1", .label = "Primary Aim At", .group = "Animation",
          .editor = EDIT_NODE_OF_LIST, .state = SHOWN_IF(self.AimsAtNodes()))
    FIELD(CUtlString, m_ClothNodeBaseX1, {}, .key = "node_base_x1", .label = "Secondary Aim At", .group = "Animation",
          .editor = EDIT_NODE_OF_LIST, .state = SHOWN_IF(self.AimsAtNodes()))
    FIELD(CUtlString, m_ClothNodeBaseY0, {}, .key = "node_base_y0", .label = "Primary Aim Origin", .group = "Animation",
          .editor = EDIT_NODE_OF_LIST, .state = SHOWN_IF(self.m_nTransformAlignment == ALIGN_2D_CROSS))
    FIELD(CUtlString, m_ClothNodeBaseX0, {}, .key = "node_base_x0", .label = "Secondary Aim Origin",
          .group = "Animation", .editor = EDIT_NODE_OF_LIST,
          .state = SHOWN_IF(self.m_nTransformAlignment == ALIGN_2D_CROSS))
    FIELD(float, m_flGravityZ, 1, .key = "gravity_z", .label = "Gravity Multiplier", .group = "Simulation",
          .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(float, m_flGoalStrength, 0.6f, .key = "goal_strength", .label = "Goal Strength", .group = "Simulation",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES, .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(float, m_flGoalDamping, 0.3f, .key = "goal_damping", .label = "Goal Damping", .group = "Simulation",
          .state = SHOWN_IF(!self.m_bIsStatic && self.m_flGoalStrength > 0))
    FIELD(float, m_flMass, 1, .key = "mass", .label = "Mass", .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(float, m_flFriction, 0, .key = "friction", .label = "Friction", .group = "Simulation",
          .state = SHOWN_IF(!self.m_bIsStatic))
    FIELD(float, m_flStrayRadius, 0, .key = "stray_radius", .label = "Stray Boundary Radius",
          .group = "Collision and Limits", .state = SHOWN_IF(!self.m_bIsStatic && self.m_bHasStrayRadius))
    FIELD(float, m_flStrayRadiusRelaxationFactor, 1, .key = "stray_radius_relaxation_factor",
          .label = "Stray Boundary Spring", .group = "Collision and Limits",
          .state = SHOWN_IF(!self.m_bIsStatic && self.m_bHasStrayRadius))
    FIELD(float, m_flCollisionRadius, 0, .key = "collision_radius", .label = "Collision Radius",
          .group = "Collision and Limits", .state = SHOWN_IF(!self.m_bIsStatic && self.Collides()))
    FIELD(bool, m_bIsStatic, false, .key = "is_static_node", .label = "Static", .group = "Simulation",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bAllowRotation, false, .key = "allow_rotation", .label = "Allow Rotation", .group = "Simulation",
          .state = SHOWN_IF(self.m_bIsStatic))
    FIELD(float, m_flSuperDamping, 0, .key = "super_damping", .label = "Extra Damping", .group = "Simulation",
          .accept = LIMITED(0, 1), .state = SHOWN_IF(!self.m_bIsStatic))
    END_FIELDS

    bool AimsAtNodes() const {
        // Both modes need the two nodes to aim at. ALIGN_2D_CROSS also shows the two origin nodes,
        // so it fills four names where ALIGN_2D_AIM fills two.
        return m_nTransformAlignment == ALIGN_2D_AIM || m_nTransformAlignment == ALIGN_2D_CROSS;
    }
    bool Collides() const {
        // Decides whether the collision radius is shown. The four layers start switched on, so a
        // new node shows it; it disappears once world collision and all four layers are off. A
        // further layer has to be added here as well.
        return m_bHasWorldCollision || m_bClothCollisionLayer0 || m_bClothCollisionLayer1 || m_bClothCollisionLayer2 ||
               m_bClothCollisionLayer3;
    }

    // The pointers lead into this node, so a caller can move or resize it in place, and they must
    // not outlive it.
    ModelDocPlaces_t GetPlaces() override {
        // The values are given by position: the placement from the bone, then the points, the
        // angles and the sizes. Both radii are lengths and belong in the last list;
        // m_flStrayRadiusRelaxationFactor is a factor and stays out. A new length field has to be
        // added here for callers to reach it.
        return {ModelDocPlacement::OfBone(*this, m_ClothNodeRootBone.Get()),
                {&m_vOrigin},
                &m_vAngles,
                {&m_flStrayRadius, &m_flCollisionRadius}};
    }
    // Points into the string field, so do not keep it across a change of that field.
    const char* GetTargetName() const override { return m_ClothNodeRootBone.Get(); }
    // Goes through Set with a pointer to the member rather than assigning directly. The other
    // setters in this header do the same.
    void SetTargetName(const char* name) override { Set(&CModelDocClothNode::m_ClothNodeRootBone, name); }
    const char* GetReferenceName(int kind) const override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    // Keeps the current name if it already fits the bone and no other node holds it.
    void ApplyAutomaticName() override; // "tail_clothNode", "tail_clothNode_1"
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// --- Springs, triangles and quads: between cloth nodes, which they name -----------------------------------

class CModelDocClothElement : public CModelDocNode {
public:
    // Empty on purpose: each derived class declares its own node names, because their number
    // differs.
    FIELDS(CModelDocClothElement)
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;

protected:
    // Protected and without a default, so a derived class has to state how many nodes it connects.
    // The number must equal its count of cloth_node fields, since the helper and the picker step
    // rely on it.
    explicit CModelDocClothElement(int nodeCount) : m_nNodeCount(nodeCount) {}
    // For derived classes to call from GetCreationWizardSteps; the spring and the triangle do.
    void AddNodePickerWizardStep(CUtlVector<ModelDocWizardStep_t>& steps) const;

private:
    // Fixed for the life of the object. Being const, it also rules out assigning one element to
    // another.
    const int m_nNodeCount;
};

// Joins two cloth nodes. Explicit lengths take two switches: m_bEnableAdvancedParameters shows
// m_bIsLengthExplicit, and only with both on do the minimum and maximum length appear.
class CModelDocClothSpring final : public CModelDocClothElement {
public:
    // Two, for cloth_node_0 and cloth_node_1.
    CModelDocClothSpring() : CModelDocClothElement(2) {}

    FIELDS(CModelDocClothSpring)
    FIELD(CUtlString, m_Node0, {}, .key = "cloth_node_0", .label = "Cloth Node 0", .editor = EDIT_CLOTH_NODE)
    FIELD(CUtlString, m_Node1, {}, .key = "cloth_node_1", .label = "Cloth Node 1", .editor = EDIT_CLOTH_NODE)
    FIELD(float, m_flStiffness, 1, .key = "stiffness", .label = "Stiffness", .group = "Simulation")
    FIELD(bool, m_bEnableAdvancedParameters, false, .key = "enable_advanced_parameters",
          .label = "Enable Advanced Parameters", .group = "Simulation", .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bIsLengthExplicit, false, .key = "is_length_explicit", .label = "Length Is Explicit",
          .group = "Simulation", .dirty = MODELDOC_SHOWN_ATTRIBUTES,
          .state = SHOWN_IF(self.m_bEnableAdvancedParameters))
    FIELD(float, m_flMinLength, 0, .key = "min_length", .label = "Min Length", .group = "Simulation",
          .state = SHOWN_IF(self.m_bEnableAdvancedParameters && self.m_bIsLengthExplicit))
    FIELD(float, m_flMaxLength, 0, .key = "max_length", .label = "Max Length", .group = "Simulation",
          .state = SHOWN_IF(self.m_bEnableAdvancedParameters && self.m_bIsLengthExplicit))
    FIELD(int32_t, m_nExtraIterations, 0, .key = "extra_iterations", .label = "Extra Iterations", .group = "Simulation",
          .state = SHOWN_IF(self.m_bEnableAdvancedParameters))
    FIELD(Color, m_Color, Color(128, 255, 128, 255), .key = "color", .label = "Debug Draw Color")
    END_FIELDS

    const char* GetTargetName() const override { return m_Node0.Get(); }
    // Changes the first end only; m_Node1 is reached through its own field.
    void SetTargetName(const char* name) override { Set(&CModelDocClothSpring::m_Node0, name); }
    // A spring has no position of its own, so it names just the sizes and leaves the other members
    // at their defaults. The lengths are listed even while their fields are hidden.
    ModelDocPlaces_t GetPlaces() override { return {.m_Sizes = {&m_flMinLength, &m_flMaxLength}}; }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override {
        AddNodePickerWizardStep(steps);
    }
};

// Joins three cloth nodes. It has no length settings and so no GetPlaces of its own.
class CModelDocClothTri final : public CModelDocClothElement {
public:
    // Has to match the three node fields below.
    CModelDocClothTri() : CModelDocClothElement(3) {}

    FIELDS(CModelDocClothTri)
    FIELD(CUtlString, m_Node0, {}, .key = "cloth_node_0", .label = "Cloth Node 0", .editor = EDIT_CLOTH_NODE)
    FIELD(CUtlString, m_Node1, {}, .key = "cloth_node_1", .label = "Cloth Node 1", .editor = EDIT_CLOTH_NODE)
    FIELD(CUtlString, m_Node2, {}, .key = "cloth_node_2", .label = "Cloth Node 2", .editor = EDIT_CLOTH_NODE)
    FIELD(float, m_flStiffness, 1, .key = "stiffness", .label = "Stiffness", .group = "Simulation")
    FIELD(int32_t, m_nExtraIterations, 0, .key = "extra_iterations", .label = "Extra Iterations", .group = "Simulation")
    END_FIELDS

    const char* GetTargetName() const override { return m_Node0.Get(); }
    // As with the spring, the first node stands for the whole element.
    void SetTargetName(const char* name) override { Set(&CModelDocClothTri::m_Node0, name); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override {
        AddNodePickerWizardStep(steps);
    }
};

// Joins four cloth nodes, with the same stiffness and iteration settings as the triangle.
class CModelDocClothQuad final : public CModelDocClothElement {
public:
    // Four, for cloth_node_0 to cloth_node_3; the helper gets its count from here.
    CModelDocClothQuad() : CModelDocClothElement(4) {}

    FIELDS(CModelDocClothQuad)
    FIELD(CUtlString, m_Node0, {}, .key = "cloth_node_0", .label = "Cloth Node 0", .editor = EDIT_CLOTH_NODE)
    FIELD(CUtlString, m_Node1, {}, .key = "cloth_node_1", .label = "Cloth Node 1", .editor = EDIT_CLOTH_NODE)
    FIELD(CUtlString, m_Node2, {}, .key = "cloth_node_2", .label = "Cloth Node 2", .editor = EDIT_CLOTH_NODE)
    FIELD(CUtlString, m_Node3, {}, .key = "cloth_node_3", .label = "Cloth Node 3", .editor = EDIT_CLOTH_NODE)
    FIELD(float, m_flStiffness, 1, .key = "stiffness", .label = "Stiffness", .group = "Simulation")
    FIELD(int32_t, m_nExtraIterations, 0, .key = "extra_iterations", .label = "Extra Iterations", .group = "Simulation")
    END_FIELDS

    const char* GetTargetName() const override { return m_Node0.Get(); }
    void SetTargetName(const char* name) override { Set(&CModelDocClothQuad::m_Node0, name); }
};

// Keeps the angle at a cloth node, the hinge, between two others.
class CModelDocClothStiffHinge final : public CModelDocNode {
public:
    // The first name is the hinge and the other two are the ends, so their order carries meaning,
    // unlike a mere list of nodes. The angle has a range of 0 to 90.
    FIELDS(CModelDocClothStiffHinge)
    FIELD(CUtlString, m_Node0, {}, .key = "cloth_node_0", .label = "Hinge", .editor = EDIT_NODE_OF_LIST)
    FIELD(CUtlString, m_Node1, {}, .key = "cloth_node_1", .label = "Base 1", .editor = EDIT_NODE_OF_LIST)
    FIELD(CUtlString, m_Node2, {}, .key = "cloth_node_2", .label = "Base 2", .editor = EDIT_NODE_OF_LIST)
    FIELD(float, m_flMaxAngle, 0, .key = "max_angle", .label = "Max Bend Angle", .group = "Simulation", .min = 0,
          .max = 90)
    END_FIELDS

    const char* GetTargetName() const override { return m_Node0.Get(); }
    // The target is the hinge; the bases keep their names.
    void SetTargetName(const char* name) override { Set(&CModelDocClothStiffHinge::m_Node0, name); }
    // Written for this class because it derives from CModelDocNode and has no m_nNodeCount to pass
    // on.
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// --- Bones ----------------------------------------------------------------------------------------------

class CModelDocClothJointLock final : public CModelDocNode {
public:
    // Refers to a bone directly rather than to a cloth node, hence EDIT_BONE.
    FIELDS(CModelDocClothJointLock)
    FIELD(CUtlString, m_FeederBone, {}, .key = "feeder_bone", .label = "Bone", .editor = EDIT_BONE)
    FIELD(bool, m_bHardLock, false, .key = "hard_lock", .label = "Hard Lock")
    END_FIELDS

    const char* GetTargetName() const override { return m_FeederBone.Get(); }
    // Changes which bone is locked and leaves m_bHardLock alone.
    void SetTargetName(const char* name) override { Set(&CModelDocClothJointLock::m_FeederBone, name); }
};

// Stores only the bone where the chain begins; the other joints of the chain are not listed.
class CModelDocClothChainAlignment final : public CModelDocNode {
public:
    FIELDS(CModelDocClothChainAlignment)
    FIELD(CUtlString, m_BaseBone, {}, .key = "cloth_base_bone", .label = "Bone", .editor = EDIT_BONE)
    END_FIELDS

    const char* GetTargetName() const override { return m_BaseBone.Get(); }
    // Writes the same field that the creation wizard fills through the key "cloth_base_bone".
    void SetTargetName(const char* name) override { Set(&CModelDocClothChainAlignment::m_BaseBone, name); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// --- A value for each of some cloth nodes -----------------------------------------------------------------

struct ClothVertexMapData {
    // Keeps the values as a free KeyValues3 tree, so the layout under "nodes" is not checked by
    // this type.
    FIELDS(ClothVertexMapData)
    FIELD(KeyValues3, m_Nodes, KeyValues3(), .key = "nodes") // the editor's business
    END_FIELDS
};

// The custom editor named in GetCustomEditors works beside the ordinary fields. Other nodes refer
// to a map by its name, as the effects do with their vertex map field.
class CModelDocClothVertexMap final : public CModelDocNode {
public:
    // The keys "weight" and "volumetric_solve" share one value, m_flWeight. The second is a
    // property without storage, so the two cannot drift apart in memory, and LoadKV3 settles which
    // one counts when a file is read.
    FIELDS(CModelDocClothVertexMap)
    FIELD(float, m_flWeight, 1, .key = "weight", .label = "Weight", .min = 0, .max = 1)
    FIELD(CUtlString, m_Aliases, {}, .key = "aliases", .label = "Tags")
    FIELD(Color, m_Color, Color(255, 255, 255, 255), .key = "color", .label = "Debug Draw Color")
    // The weight under another name, which files have beside it.
    PROP(float, "volumetric_solve", GetWeight, SetWeight, .label = "Weight", .min = 0, .max = 1)
    FIELD(CUtlString, m_ScaleSourceNode, {}, .key = "scale_source_node", .label = "Scale Source Node",
          .editor = EDIT_NODE_OF_LIST)
    FIELD(ClothVertexMapData, m_Data, {}, .key = "data")
    END_FIELDS

    float GetWeight() const { return m_flWeight; }
    // Used for edits through the property. LoadKV3 assigns the member directly instead.
    void SetWeight(float weight) { Set(&CModelDocClothVertexMap::m_flWeight, weight); }
    // Calls the base version first and then handles files that have a weight but no
    // volumetric_solve.
    void LoadKV3(CKV3TransferLoadContext& context) override;
    // Appends to the list and keeps what is already in it.
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ClothNodeListEditor"); }
};
