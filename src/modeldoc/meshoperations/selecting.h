/*
 * Settings and interfaces of the operations that decide what later ones work on. Their base
 * supplies m_Selection, which holds the selection from above when ApplyOperation is called and is
 * handed on afterwards; it also supplies position and angle, shown for the operations that return
 * true from HasPlace. Some operations start from the elements selected already, others search the
 * mesh by place or content, and several of these combine what they find with the old selection by
 * a common mode. The lists of enum values stand here as macros, because the source file needs them
 * again for its tables.
 */
#pragma once
// Mesh operations that only select: for those below them.

#include "modeldoc/meshoperations/operation.h"

// One list for two uses: ENUM makes the values from it here, and ENUM_ROWS in selecting.cpp takes
// the names and texts from the same rows. A mode added here is therefore in both.
#define MESHOP_SELECTION_MODES(ROW)                                                                                    \
    ROW(selection_add, 0, "Add to Selection", "Components are added to the existing selection.")                       \
    ROW(selection_subtract, 1, "Subtract from Selection", "Components are subtracted from the existing selection.")    \
    ROW(selection_invert,                                                                                              \
        2,                                                                                                             \
        "Invert Selection",                                                                                            \
        "Component selection is inverted; selected components are de-selected, and de-selected components are "        \
        "selected.")
// Fields of this type start with {}, which is the value 0 and so selection_add. Giving 0 to
// another row would change the default of each operation that has a mode.
ENUM(ParametricMeshOpSelectionBehaviorMode_t, int32_t, MESHOP_SELECTION_MODES)

#define MESHOP_CONVERSIONS(ROW)                                                                                        \
    ROW(vertex_to_edge, 0, "Vertex to Edge", "Convert Vertex selection to Edge selection")                             \
    ROW(vertex_to_face, 1, "Vertex to Face", "Convert Vertex selection to Face selection")                             \
    ROW(edge_to_vertex, 2, "Edge to Vertex", "Convert Edge selection to Vertex selection")                             \
    ROW(edge_to_face, 3, "Edge to Face", "Convert Edge selection to Face selection")                                   \
    ROW(face_to_vertex, 4, "Face to Vertex", "Convert Face selection to Vertex selection")                             \
    ROW(face_to_edge, 5, "Face to Edge", "Convert Face selection to Edge selection")
ENUM(ParametricMeshOpSelectionConversion_t, int32_t, MESHOP_CONVERSIONS)

#define MESHOP_GROW_OR_SHRINK(ROW)                                                                                     \
    ROW(selection_grow, 0, "Grow Selection", "Grow the selection by adding contiguous components to the selection.")   \
    ROW(selection_shrink,                                                                                              \
        1,                                                                                                             \
        "Shrink Selection",                                                                                            \
        "Shrink the selection by removing components that border unselected components.")
ENUM(ParametricMeshOpSelectionGrowOrShrinkOption_t, int32_t, MESHOP_GROW_OR_SHRINK)

// Shows the selection, and nothing else unless an operation has a place.
class CModelDocMeshSelectionOp : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshSelectionOp)
    END_FIELDS

protected:
    // Takes the place of the base's MESHOP_LOCATOR and doesn't add to it. An operation that wants
    // its locator shown as well has to override this again and name both.
    uint32_t GetHelpers() const override { return MESHOP_SELECTION; }
};

// --- All, none, the others ------------------------------------------------------------------------------

class CModelDocMeshModifier_MeshOpSelectAll final : public CModelDocMeshSelectionOp {
public:
    // All kinds are chosen by default, so a new node selects the whole mesh. Turning one off
    // doesn't deselect that kind, but passes it on as it came.
    FIELDS(CModelDocMeshModifier_MeshOpSelectAll)
    FIELD(bool, m_bSelectVertices, true, .key = "select_vertices", .label = "Select Vertices")
    FIELD(bool, m_bSelectEdges, true, .key = "select_edges", .label = "Select Edges")
    FIELD(bool, m_bSelectFaces, true, .key = "select_faces", .label = "Select Faces")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// Takes away what the operations above have selected, by kind. It is the way to start afresh in
// the middle of a chain, for instance before an operation that adds to the selection.
class CModelDocMeshModifier_MeshOpSelectNone final : public CModelDocMeshSelectionOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpSelectNone)
    FIELD(bool, m_bDeSelectVertices, true, .key = "deselect_vertices", .label = "Deselect Vertices")
    FIELD(bool, m_bDeSelectEdges, true, .key = "deselect_edges", .label = "Deselect Edges")
    FIELD(bool, m_bDeSelectFaces, true, .key = "deselect_faces", .label = "Deselect Faces")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

class CModelDocMeshModifier_MeshOpSelectionInvert final : public CModelDocMeshSelectionOp {
public:
    // Independent of one another: with only the faces chosen, vertices and edges pass through
    // unchanged. With none chosen, the node warns and changes nothing.
    FIELDS(CModelDocMeshModifier_MeshOpSelectionInvert)
    FIELD(bool, m_bInvertVertexSelection, true, .key = "invert_vertex_selection", .label = "Invert Vertex Selection")
    FIELD(bool, m_bInvertEdgeSelection, true, .key = "invert_edge_selection", .label = "Invert Edge Selection")
    FIELD(bool, m_bInvertFaceSelection, true, .key = "invert_face_selection", .label = "Invert Face Selection")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// --- By place -------------------------------------------------------------------------------------------

// Vertices inside of a box, and edges that touch it.
class CModelDocMeshModifier_MeshOpSelectInBox final : public CModelDocMeshSelectionOp {
public:
    // The box gets its size from here, while its position and angle are the fields of the base
    // class. The mode starts as selection_add, and nothing is cleared beforehand by default.
    FIELDS(CModelDocMeshModifier_MeshOpSelectInBox)
    FIELD(bool, m_bClearSelection, false, .key = "clear_selection", .label = "Pre-Clear Selection")
    FIELD(bool, m_bSelectVertices, true, .key = "select_vertices", .label = "Select Vertices")
    FIELD(bool, m_bSelectEdges, true, .key = "select_edges", .label = "Select Edges")
    FIELD(bool, m_bOnlyOpenEdges, false, .key = "only_open_edges", .label = "Only Open Edges")
    FIELD(Vector, m_vecBoxDimensions, Vector(10, 10, 10), .key = "box_dimensions", .label = "Box Dimensions")
    FIELD(ParametricMeshOpSelectionBehaviorMode_t, m_nSelectionBehaviorMode, {}, .key = "selection_mode",
          .label = "Selection Behavior")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    // Makes the inherited position and angle editable; they are hidden where this is false.
    bool HasPlace() const override { return true; }
    // The flags are single bits and can be combined: 0x1, 0x8 and 0x80 make 0x89. With the steady
    // box, the mesh is updated when a drag ends and not during it.
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_STEADY_WIRE_BOX | MESHOP_SELECTION; }
};

// The face that a ray of 1000 units meets first.
class CModelDocMeshModifier_MeshOpSelectFaceByTrace final : public CModelDocMeshSelectionOp {
public:
    // No field for the ray itself: where it starts and points has to come from the inherited
    // position and angle.
    FIELDS(CModelDocMeshModifier_MeshOpSelectFaceByTrace)
    FIELD(ParametricMeshOpSelectionBehaviorMode_t, m_nSelectionBehaviorMode, {}, .key = "selection_mode",
          .label = "Selection Behavior")
    END_FIELDS
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("SelectFaceByTrace"); }

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
    // The locator has to be named again, since the selecting base class shows the selection alone.
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_SELECTION; }
};

// Faces that look along the operation's forward axis.
class CModelDocMeshModifier_MeshOpSelectFacesByAngle final : public CModelDocMeshSelectionOp {
public:
    // A dot product of unit vectors is the cosine of the angle between them: 1 is the same
    // direction, 0 a right angle, and the default of 0.75 about 41 degrees. A larger number
    // therefore means a narrower cone.
    FIELDS(CModelDocMeshModifier_MeshOpSelectFacesByAngle)
    FIELD(ParametricMeshOpSelectionBehaviorMode_t, m_nSelectionBehaviorMode, {}, .key = "selection_mode",
          .label = "Selection Behavior")
    FIELD(float, m_flAngleDotProduct, 0.75f, .key = "angle_dot_product", .label = "Angular Dot Product")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    // Needed for the angle, which the forward axis depends on; the position becomes editable along
    // with it.
    bool HasPlace() const override { return true; }
};

// --- By what the mesh is like ---------------------------------------------------------------------------

// All faces with the materials of those selected.
class CModelDocMeshModifier_MeshOpSelectFacesByMaterial final : public CModelDocMeshSelectionOp {
public:
    // No settings, as the faces selected above are the whole input. Those stay selected, and the
    // operation can only add faces to them.
    FIELDS(CModelDocMeshModifier_MeshOpSelectFacesByMaterial)
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// Starts the face selection afresh: faces selected above remain only if they overlap too. Vertices
// and edges pass through.
class CModelDocMeshModifier_MeshOpSelectFacesWithOverlappingUVs final : public CModelDocMeshSelectionOp {
public:
    // Looked up among the streams of the face vertices, not those of the vertices. If there is
    // none of this name, the node warns and the selection stays as it was.
    FIELDS(CModelDocMeshModifier_MeshOpSelectFacesWithOverlappingUVs)
    FIELD(CUtlString, m_strFaceVertexStreamName, "texcoord$0", .key = "stream_name", .label = "FaceVertex Stream Name")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// Adds the vertices at the places of those selected.
class CModelDocMeshModifier_MeshOpSelectCoPositionalVertices final : public CModelDocMeshSelectionOp {
public:
    // With the default of 0 only vertices at exactly the same place are added; a negative
    // threshold adds none.
    FIELDS(CModelDocMeshModifier_MeshOpSelectCoPositionalVertices)
    // Its square: 0.01 is a distance of 0.1.
    FIELD(float, m_flDistanceThreshold, 0, .key = "distance_threshold", .label = "Distance Threshold")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// Has two ways of searching. Normally it finds vertices with more than the threshold of weight on
// the named bone; with m_bSelectUnweighted it finds those without a positive weight on any bone,
// and then neither the name nor the threshold is used.
class CModelDocMeshModifier_MeshOpSelectVerticesByWeight final : public CModelDocMeshSelectionOp {
public:
    // The threshold itself is excluded: the default of 0 takes every vertex with some weight on
    // the bone, and 1 takes none whose weights go no higher than 1.
    FIELDS(CModelDocMeshModifier_MeshOpSelectVerticesByWeight)
    FIELD(ParametricMeshOpSelectionBehaviorMode_t, m_nSelectionBehaviorMode, {}, .key = "selection_mode",
          .label = "Selection Behavior")
    FIELD(CUtlString, m_strBoneName, {}, .key = "bone_name", .label = "Bone Name", .editor = EDIT_BONE)
    FIELD(float, m_flWeightThreshold, 0, .key = "weight_threshold", .label = "Weight Threshold")
    FIELD(bool, m_bSelectUnweighted, false, .key = "select_unweighted", .label = "Select Unweighted Vertices")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
};

// --- From the selection ---------------------------------------------------------------------------------

class CModelDocMeshModifier_MeshOpSelectionConvert final : public CModelDocMeshSelectionOp {
public:
    // By default the elements converted from stay selected next to the result, so operations below
    // work on both. Clearing the rest leaves only the kind converted to.
    FIELDS(CModelDocMeshModifier_MeshOpSelectionConvert)
    FIELD(ParametricMeshOpSelectionConversion_t, m_nConversionMethod,
          ParametricMeshOpSelectionConversion_t::vertex_to_face, .key = "conversion_method",
          .label = "Conversion Method")
    FIELD(bool, m_bClearRestOfSelection, false, .key = "clear_rest_of_selection", .label = "Clear Rest of Selection")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    // Reads one kind and writes another. The kind written loses its earlier selection in either
    // case, whether or not the rest is cleared.
    void ApplyOperation(MeshOpRun_t& run) override;
};

// Moves the border of the selection outwards or inwards, for each chosen kind by itself. No kind
// is chosen by default, so a new node does nothing until one of the three flags is set.
class CModelDocMeshModifier_MeshOpSelectionGrowOrShrink final : public CModelDocMeshSelectionOp {
public:
    // The state of m_bCopositionalVertices depends on m_bAffectVertices and m_nGrowOrShrink, which
    // is why these two are marked with MODELDOC_SHOWN_ATTRIBUTES; another field that it comes to
    // depend on needs the same. m_nIterations has no effect while m_bIterateToElement is set, and
    // shrinking does nothing with 0 iterations or fewer.
    FIELDS(CModelDocMeshModifier_MeshOpSelectionGrowOrShrink)
    FIELD(bool, m_bAffectVertices, false, .key = "affect_vertices", .label = "Affect Vertices",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bAffectEdges, false, .key = "affect_edges", .label = "Affect Edges")
    FIELD(bool, m_bAffectFaces, false, .key = "affect_faces", .label = "Affect Faces")
    FIELD(ParametricMeshOpSelectionGrowOrShrinkOption_t, m_nGrowOrShrink, {}, .key = "grow_or_shrink",
          .label = "Grow or Shrink", .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(int32_t, m_nIterations, 1, .key = "iterations", .label = "Iterations")
    FIELD(bool, m_bIterateToElement, false, .key = "iterate_to_element", .label = "Iterate to Element")
    // Growing goes on over seams, where the vertices are there twice.
    FIELD(bool, m_bCopositionalVertices, false, .key = "copositional_vertices",
          .label = "Expand via Co-positional Vertices", .group = "Advanced Options",
          .state = STATE(self.m_bAffectVertices && self.Grows() ? Editable : Hidden))
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;

protected:
    void ApplyOperation(MeshOpRun_t& run) override;

private:
    // For the state of m_bCopositionalVertices above, which is hidden when shrinking because
    // ApplyOperation reads it only when growing.
    bool Grows() const { return m_nGrowOrShrink == ParametricMeshOpSelectionGrowOrShrinkOption_t::selection_grow; }
};
