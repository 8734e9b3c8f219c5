/*
 * Holds the cloth settings of a model as plain data: one node class whose members are declared
 * through FIELD entries, with no methods or overrides beside them. An entry gives a member its
 * type and default, the key it goes by and what an editor needs to show it, such as a label and a
 * range. The class is registered in clothproxy.cpp as ClothParams, a child of ClothProxyMeshList,
 * beside the proxy meshes that the cloth is simulated on.
 */
#pragma once
// How a model's whole cloth is built and simulated.

#include "modeldoc/node.h"

// A new setting is one more entry between FIELDS and END_FIELDS. Its default should stand for the
// behaviour without the setting, because that is what a node has until someone changes the value.
class CModelDocClothParams final : public CModelDocNode {
public:
    // Labels and member names often differ, so trace a setting by its key: "Fast Drag" is
    // default_vel_air_drag, "Slow Drag" is default_exp_air_drag, "Minimal Bend" is add_curvature
    // and "Bend-and-Stretch Springs" is add_stiffness_rods. Zero or false is the usual default,
    // but gravity scale and local force start at 1, the added world collision radius at 2 and the
    // quad bend tolerance at 0.05. Shear stretch and goal strength bias are signed, from -1 to 1,
    // while the iteration counts declare no range. Hidden entries have a key and a default like
    // the others.
    FIELDS(CModelDocClothParams)
    FIELD(float, m_flDefaultStretch, 0, .key = "default_stretch", .label = "Stretchiness", .min = 0, .max = 1)
    FIELD(float, m_flAdditionalShearStretch, 0, .key = "additional_shear_stretch", .label = "Shear Stretch", .min = -1,
          .max = 1)
    FIELD(int32_t, m_nExtraIterations, 0, .key = "extra_iterations", .label = "Extra Iterations")
    FIELD(int32_t, m_nExtraGoalIterations, 0, .key = "extra_goal_iterations", .label = "Extra Goal Iterations")
    FIELD(int32_t, m_nExtraPressureIterations, 0, .key = "extra_pressure_iterations",
          .label = "Extra Pressure Iterations")
    FIELD(float, m_flGoalStrengthBias, 0, .key = "goal_strength_bias", .label = "Goal Strength Bias", .min = -1,
          .max = 1)
    FIELD(float, m_flDefaultGravityScale, 1, .key = "default_gravity_scale", .label = "Default Gravity Scale", .min = 0,
          .max = 1)
    FIELD(float, m_flDefaultVelAirDrag, 0, .key = "default_vel_air_drag", .label = "Fast Drag", .min = 0, .max = 1)
    FIELD(float, m_flDefaultExpAirDrag, 0, .key = "default_exp_air_drag", .label = "Slow Drag", .min = 0, .max = 1)
    FIELD(float, m_flVelocitySmoothRate, 0, .key = "velocity_smooth_rate", .label = "Smooth Rate", .min = 0, .max = 1)
    FIELD(float, m_flInternalPressure, 0, .key = "internal_pressure", .label = "Internal Pressure", .min = 0, .max = 40)
    FIELD(float, m_flWindage, 0, .key = "windage", .label = "Windage Normal", .min = 0, .max = 1)
    FIELD(float, m_flWindDrag, 0, .key = "wind_drag", .label = "Windage Tangent", .min = 0, .max = 1)
    FIELD(int32_t, m_nVelocitySmoothIterations, 0, .key = "velocity_smooth_iterations", .label = "Smooth Iterations")
    FIELD(float, m_flDefaultGroundFriction, 0, .key = "default_ground_friction", .label = "Ground Friction", .min = 0,
          .max = 1)
    FIELD(float, m_flDefaultWorldCollisionPenetration, 0, .key = "default_world_collision_penetration",
          .label = "World Collision Penetration", .min = 0, .max = 10)
    FIELD(float, m_flAddWorldCollisionRadius, 2, .key = "add_world_collision_radius",
          .label = "Add World Collision Radius", .min = 0, .max = 5)
    FIELD(float, m_flLocalForce, 1, .key = "local_force", .label = "Local Force", .hidden = true)
    FIELD(float, m_flLocalRotation, 0, .key = "local_rotation", .label = "Local Rotation", .hidden = true)
    FIELD(float, m_flAddCurvature, 0, .key = "add_curvature", .label = "Minimal Bend", .min = 0, .max = 1)
    FIELD(float, m_flQuadBendTolerance, 0.05f, .key = "quad_bend_tolerance", .label = "Quad Bend Tolerance",
          .hidden = true)
    FIELD(bool, m_bFollowTheLead, false, .key = "follow_the_lead", .label = "Follow the Lead")
    FIELD(bool, m_bUsePerNodeLocalForceAndRotation, false, .key = "use_per_node_local_force_and_rotation",
          .label = "Use Per-Node Local Force and Rotation", .hidden = true)
    FIELD(bool, m_bUninertialRods, false, .key = "uninertial_rods", .label = "Un-inertial Rods", .hidden = true)
    FIELD(bool, m_bExplicitMasses, false, .key = "explicit_masses", .label = "Explict Masses", .hidden = true)
    FIELD(bool, m_bUnitlessDamping, true, .key = "unitless_damping", .label = "Unitless Damping", .hidden = true)
    FIELD(bool, m_bForceWorldCollisionOnAllNodes, false, .key = "force_world_collision_on_all_nodes",
          .label = "Force World Collision On All Nodes")
    FIELD(bool, m_bNewStyle, true, .key = "new_style", .label = "New Style", .hidden = true)
    FIELD(bool, m_bCanCollideWithWorldHulls, false, .key = "can_collide_with_world_hulls",
          .label = "Collide With World Hulls")
    FIELD(bool, m_bCanCollideWithWorldMeshes, false, .key = "can_collide_with_world_meshes",
          .label = "Collide With World Meshes")
    FIELD(bool, m_bCanCollideWithWorldCapsulesAndSpheres, false, .key = "can_collide_with_world_capsule_and_spheres",
          .label = "Collide With World Capsules And Spheres")
    FIELD(bool, m_bAddStiffnessRods, true, .key = "add_stiffness_rods", .label = "Bend-and-Stretch Springs")
    FIELD(bool, m_bRigidEdgeHinges, false, .key = "rigid_edge_hinges", .label = "Rigid Edge Hinges")
    FIELD(bool, m_bSoftSkinAnimation, false, .key = "soft_skin_animation", .label = "Soft Skin Animation")
    FIELD(bool, m_bAddBendOnlyRods, false, .key = "add_bend_only_rods", .label = "Bend-only Springs")
    FIELD(bool, m_bImmovable, false, .key = "immovable", .label = "Immovable model (hint)")
    END_FIELDS
};
