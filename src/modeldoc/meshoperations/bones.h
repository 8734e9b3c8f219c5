/*
 * Declares the operations that make, parent, weight, turn and move bones, each with its editable
 * fields and an ApplyOperation that does the work. They hold settings, while the mesh and the
 * skeleton come in with the run. Those whose ApplyOperation reads GetPlace also override HasPlace
 * to return true.
 */
#pragma once
// Mesh operations for the bones of a mesh, and for what is weighted to them.

#include "modeldoc/meshoperations/operation.h"

// Makes a bone at the operation's place.
class CModelDocMeshModifier_MeshOpAddBone final : public CModelDocBaseParametricMeshOp {
public:
    // By default the parent comes from the operation above, and m_strParentBoneName is hidden and
    // ignored. The bone name has to be unique: two operations left at "meshop_bone" make one bone
    // and one warning.
    FIELDS(CModelDocMeshModifier_MeshOpAddBone)
    FIELD(CUtlString, m_strBoneName, "meshop_bone", .key = "bone_name", .label = "Bone Name")
    // Of the nearest such operation above this one.
    FIELD(bool, m_bIsChildOfParentNode, true, .key = "is_child_of_parent_node", .label = "Child of Parent Node",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(CUtlString, m_strParentBoneName, {}, .key = "parent_bone_name", .label = "Parent Bone Name",
          .state = STATE(self.m_bIsChildOfParentNode ? Hidden : Editable))
    FIELD(bool, m_bBindCurrentSelection, false, .key = "bind_current_selection",
          .label = "Bind Current Selection to This Bone")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("GenericButtons"); }
    void GetCustomButtons(CUtlVector<Button_t>& buttons) const override;
    // The id is ignored, as there is a single button. Returns false if nothing is selected, and
    // then changes nothing.
    bool ExecuteCustomButton(int id) override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
};

// The bone stays where it is. Without a parent's name it has none.
class CModelDocMeshModifier_MeshOpAssignBoneParent final : public CModelDocBaseParametricMeshOp {
public:
    // The default empty bone name leads to a warning and no change.
    FIELDS(CModelDocMeshModifier_MeshOpAssignBoneParent)
    FIELD(CUtlString, m_strBoneName, {}, .key = "bone_name", .label = "Bone Name")
    FIELD(CUtlString, m_strParentBoneName, {}, .key = "parent_bone_name", .label = "Parent Bone Name")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// Binds the selected vertices, including those of selected edges and faces, to one bone. The
// skeleton isn't touched.
class CModelDocMeshModifier_MeshOpRigidWeightToBone final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpRigidWeightToBone)
    FIELD(CUtlString, m_strBoneName, {}, .key = "bone_name", .label = "Bone Name", .editor = EDIT_BONE)
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }
};

// One list for both the enum here and its rows in bones.cpp. A new direction also needs a case in
// ApplyOperation, which reports an error for values it doesn't know, and in GetDisplayText.
#define MESHOP_BONE_DIRECTIONS(ROW)                                                                                    \
    ROW(bone_point_at_parent, 0, "Parent", "Orient toward parent bone.")                                               \
    ROW(bone_point_at_child, 1, "Child", "Orient toward child bone.")
ENUM(ParametricMeshOpBoneOrientationMode_t, int32_t, MESHOP_BONE_DIRECTIONS)

// Turns the bones inside of the box so that their X axis points at another one. Those below them stay.
class CModelDocMeshModifier_MeshOpPointBonesAtParentOrChild final : public CModelDocBaseParametricMeshOp {
public:
    // The dimensions are full side lengths, so the default reaches 5 units from the place along
    // each axis. The empty mode is value 0, bone_point_at_parent.
    FIELDS(CModelDocMeshModifier_MeshOpPointBonesAtParentOrChild)
    FIELD(Vector, m_vecBoxDimensions, Vector(10, 10, 10), .key = "box_dimensions", .label = "Box Dimensions")
    FIELD(ParametricMeshOpBoneOrientationMode_t, m_nBoneOrientationMode, {}, .key = "bone_orientation",
          .label = "Point Bones At")
    FIELD(bool, m_bFlipDirection, false, .key = "flip_direction", .label = "Flip Direction")
    FIELD(bool, m_bRotateAbsolute, false, .key = "rotate_absolute", .label = "Rotate Absolute") // forgets the old turn
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_WIRE_BOX; }
};

// Moves a bone to the operation's place.
class CModelDocMeshModifier_MeshOpTransformBindposeBone final : public CModelDocBaseParametricMeshOp {
public:
    // With the defaults the vertices weighted to the bone go with it, while its child bones and
    // their vertices stay. Vertices shared with other bones follow in part.
    FIELDS(CModelDocMeshModifier_MeshOpTransformBindposeBone)
    FIELD(CUtlString, m_strBoneName, {}, .key = "bone_name", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(bool, m_bTransformVertices, true, .key = "transform_vertices", .label = "Transform Vertices")
    FIELD(bool, m_bAffectChildren, false, .key = "affect_children", .label = "Affect Children")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
};
