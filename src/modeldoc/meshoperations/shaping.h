/*
 * Declares the settings of the shaping operations and the overrides through which the base class
 * runs them. A FIELDS block gives each setting its default, its key and its label, and
 * ApplyOperation reads these members when it edits the mesh of the run. Operations that work at a
 * position and angle return true from HasPlace, and GetHelpers returns flags that can be combined,
 * such as a locator with a box. The input is the selection or, for slices, the whole mesh.
 */
#pragma once
// Mesh operations that change the shape of a mesh, or its normals.

#include "modeldoc/meshoperations/operation.h"

// The rows are kept in one list because they are expanded twice: by ENUM below for the values, and
// by ENUM_ROWS in shaping.cpp. A new option is added here only, and needs a number of its own.
#define MESHOP_SLICE_TYPES(ROW)                                                                                        \
    ROW(remove_front, 0, "Remove Front", "Remove vertices in front of the slice plane.")                               \
    ROW(remove_behind, 1, "Remove Behind", "Remove vertices behind the slice plane.")
ENUM(MeshModifierSliceOptionType_t, int32_t, MESHOP_SLICE_TYPES)

// --- Taking parts away ----------------------------------------------------------------------------------

class CModelDocMeshModifier_MeshOpDelete final : public CModelDocBaseParametricMeshOp {
public:
    // With all three switched off nothing is deleted, and the run reports an empty selection just
    // as if nothing had been selected.
    FIELDS(CModelDocMeshModifier_MeshOpDelete)
    FIELD(bool, m_bDeleteVertices, true, .key = "delete_vertices", .label = "Delete Vertices")
    FIELD(bool, m_bDeleteEdges, true, .key = "delete_edges", .label = "Delete Edges") // with their ends
    FIELD(bool, m_bDeleteFaces, true, .key = "delete_faces", .label = "Delete Faces")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    // Takes the deleted kinds out of m_Selection, so that operations which follow don't get
    // handles to removed parts.
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_INPUT_SELECTION; }
};

// The plane faces along the operation's forward axis.
class CModelDocMeshModifier_MeshOpSlice final : public CModelDocBaseParametricMeshOp {
public:
    // The empty default is the value 0, which is remove_front.
    FIELDS(CModelDocMeshModifier_MeshOpSlice)
    FIELD(MeshModifierSliceOptionType_t, m_sliceType, {}, .key = "slice_type", .label = "Slice Type")
    END_FIELDS

protected:
    // The plane passes through m_vecPosition with the forward vector of m_angAngle as its normal.
    // Afterwards the whole mesh is selected, whatever was selected before.
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_PLANE; }
};

// Keeps what is inside the box.
class CModelDocMeshModifier_MeshOpSliceBox final : public CModelDocBaseParametricMeshOp {
public:
    // Dimensions are full side lengths around the operation's position: 2 reaches 1 unit to either
    // side. A side ends up at least 0.02 long, even if zero is entered.
    FIELDS(CModelDocMeshModifier_MeshOpSliceBox)
    FIELD(Vector, m_vecBoxDimensions, Vector(2, 2, 2), .key = "box_dimensions", .label = "Box Dimensions")
    END_FIELDS

protected:
    // Makes up to six plane cuts, two for each axis of the turned box, and ignores the incoming
    // selection.
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_BOX; }
};

// --- New shapes -----------------------------------------------------------------------------------------

// The hull of the selection takes the place of the mesh.
class CModelDocMeshModifier_MeshOpConvexHull final : public CModelDocBaseParametricMeshOp {
public:
    // The percentage limits the hull's vertices in relation to the whole mesh: at 50, a mesh of 80
    // vertices allows 40. A value of zero or less sets no limit. The degrees are passed on as the
    // merge angle of the simplification, so a larger angle is meant for a coarser hull.
    FIELDS(CModelDocMeshModifier_MeshOpConvexHull)
    FIELD(float, m_flVertexCountPercent, 100, .key = "vertex_count_percent", .label = "Vertex Count Percent")
    FIELD(float, m_flPrecisionDegrees, 1, .key = "precision_degrees", .label = "Precision Degrees")
    END_FIELDS

protected:
    // The new mesh has one material, the first of the old mesh, and is bound to the first bone.
    // Everything is selected afterwards; without a hull nothing changes.
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }
};

// Moves the selected faces along their normals, as a piece of their own.
class CModelDocMeshModifier_MeshOpInflate final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpInflate)
    FIELD(float, m_flInflateAmount, 0.1f, .key = "amount", .label = "Inflation Amount")
    FIELD(bool, m_bBuildSides, false, .key = "build_sides", .label = "Build Sides")
    FIELD(bool, m_bBuildBackfaces, false, .key = "build_backfaces", .label = "Build Backfaces")
    FIELD(bool, m_bInvertNormals, false, .key = "invert_normals", .label = "Invert Normals")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }
};

// --- Moving vertices ------------------------------------------------------------------------------------

// Moves what is in the box of the nearest such operation above this one into the box of this one. The first of them
// only says where things are.
class CModelDocMeshModifier_MeshOpVertexTransform final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpVertexTransform)
    FIELD(Vector, m_vecBoxDimensions, Vector(10, 10, 10), .key = "box_dimensions", .label = "Box Dimensions")
    FIELD(bool, m_bUniformScale, false, .key = "uniform_scale", .label = "Uniform Scale")
    // With all vertices, whatever is selected.
    FIELD(bool, m_bGlobalSkeletonTransform, false, .key = "global_skeleton_transform",
          .label = "Apply Transform to Bindpose Skeleton")
    END_FIELDS

    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("GenericButtons"); }
    void GetCustomButtons(CUtlVector<Button_t>& buttons) const override;
    bool ExecuteCustomButton(int id) override;
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_WIRE_BOX; }

private:
    void SetBox(const char* undoName, const Vector& position, const QAngle& angle, const Vector& size);
};

// Puts the middle of the selected vertices at the operation's place.
class CModelDocMeshModifier_MeshOpCenterVertices final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpCenterVertices)
    FIELD(bool, m_bPlaceOnFloor, false, .key = "place_on_floor", .label = "Place on Floor")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
};

// Merges vertices that are close to each other. Only the vertex list of the selection counts, so
// selected edges or faces have to be converted to vertices first. That list is empty after the
// run.
class CModelDocMeshModifier_MeshOpVertexWeld final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpVertexWeld)
    FIELD(float, m_flWeldThreshold, 0.01f, .key = "weld_threshold", .label = "Weld Threshold")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// --- Normals --------------------------------------------------------------------------------------------

class CModelDocMeshModifier_MeshOpVertexNormalSmooth final : public CModelDocBaseParametricMeshOp {
public:
    // There is nothing to set: the result depends on the mesh and the selection alone.
    FIELDS(CModelDocMeshModifier_MeshOpVertexNormalSmooth)
    END_FIELDS

protected:
    // Works on the vertices that m_Selection.GetAllVertices returns and warns if there are none.
    // Tangents of the mesh are computed again to fit the new normals.
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }
};

// Gives the selected faces flat normals and, if asked, smooths them again at the vertices of those
// faces. This discards normals that came with the mesh. The selection is left as it is.
class CModelDocMeshModifier_MeshOpResetFaceNormals final : public CModelDocBaseParametricMeshOp {
public:
    // This is on by default, so hard edges between the faces are the final result only when it is
    // switched off.
    FIELDS(CModelDocMeshModifier_MeshOpResetFaceNormals)
    FIELD(bool, m_bAutoSmooth, true, .key = "auto_smooth", .label = "Auto-Smooth",
          .help = "Average face normals after resetting them.")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }
};
