/*
 * Declares the node classes that write texture coordinates, materials and colours, each a subclass
 * of CModelDocBaseParametricMeshOp. A class lists its settings between FIELDS and END_FIELDS, and
 * its ApplyOperation takes the run that carries the mesh work; the sticker position at the end has
 * settings alone. HasPlace and GetHelpers tell the base class whether the node has a position and
 * what is drawn for it. Documents refer to a setting by its key, so a member can be renamed
 * freely, while a changed key would no longer match what documents hold.
 */
#pragma once
// Mesh operations for what lies on a mesh: texture coordinates, materials, colours.
//
// They name streams of the corners, such as "texcoord$0", in any letter case.

#include "mathlib/color.h"
#include "modeldoc/meshoperations/operation.h"
#include "modeldoc/nodefields.h"
#include "schemalib/platform_types.h"

// --- Texture coordinates --------------------------------------------------------------------------------

// Over the whole mesh, along the operation's forward axis.
class CModelDocMeshModifier_MeshOpUVMapPlanar final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpUVMapPlanar)
    FIELD(CUtlString, m_strFaceVertexStreamName, "texcoord$0", .key = "stream_name", .label = "FaceVertex Stream Name")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
};

// Over the selected faces, as large as a box.
class CModelDocMeshModifier_MeshOpUVMapPlanarCustom final : public CModelDocBaseParametricMeshOp {
public:
    // Forward is the x axis, so the default box of (0, 10, 10) has no depth along the projection
    // and spans 10 by 10 units across it. Faces outside the selection keep their coordinates
    // unless m_bZeroUnselected is set.
    FIELDS(CModelDocMeshModifier_MeshOpUVMapPlanarCustom)
    FIELD(CUtlString, m_strFaceVertexStreamName, "texcoord$0", .key = "stream_name", .label = "FaceVertex Stream Name")
    FIELD(Vector, m_vecBoxDimensions, Vector(0, 10, 10), .key = "box_dimensions", .label = "Box Dimensions")
    FIELD(bool, m_bZeroUnselected, false, .key = "zero_unselected", .label = "Clear Unselected to Zero")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
    // The helpers are bits joined with |. An override replaces the base class's answer instead of
    // adding to it, so the locator has to be named again beside the box.
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_TEXTURE_BOX; }
};

// Over a cylinder that stands at the operation's place. Its scale holds one length and two
// diameters, so two different diameters make it oval.
class CModelDocMeshModifier_MeshOpUVMapCylinder final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpUVMapCylinder)
    FIELD(Vector, m_vecScale, Vector(1, 1, 1), .key = "scale", .label = "Scale") // its length and diameters
    FIELD(CUtlString, m_strFaceVertexStreamName, "texcoord$0", .key = "stream_name", .label = "FaceVertex Stream Name")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    bool HasPlace() const override { return true; }
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_CYLINDER; }
};

// The defaults name two different streams, so a new node fills the second set of coordinates from
// the first. It works on whole streams by name and therefore needs neither a place nor helpers.
class CModelDocMeshModifier_MeshOpUVMapDuplicate final : public CModelDocBaseParametricMeshOp {
public:
    FIELDS(CModelDocMeshModifier_MeshOpUVMapDuplicate)
    FIELD(CUtlString, m_strFaceVertexStreamNameFrom, "texcoord$0", .key = "stream_name_from",
          .label = "Source FaceVertex Stream Name")
    FIELD(CUtlString, m_strFaceVertexStreamNameTo, "texcoord$1", .key = "stream_name_to",
          .label = "Destination FaceVertex Stream Name")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }
};

class CModelDocMeshModifier_MeshOpOffsetFaceUVs final : public CModelDocBaseParametricMeshOp {
public:
    // The offset counts in texture coordinates, where 1 is the full width of the texture, and not
    // in units of the mesh.
    FIELDS(CModelDocMeshModifier_MeshOpOffsetFaceUVs)
    FIELD(Vector2D, m_vecOffset, {}, .key = "offset", .label = "Offset")
    FIELD(CUtlString, m_strFaceVertexStreamName, "texcoord$0", .key = "stream_name", .label = "FaceVertex Stream Name")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_TEXTURE_SELECTION; }
};

// --- Materials and other data ---------------------------------------------------------------------------

class CModelDocMeshModifier_MeshOpAssignMaterial final : public CModelDocBaseParametricMeshOp {
public:
    // Only the selected faces get the material unless m_bAssignToAllFaces is set, which is why the
    // selection is drawn as the helper.
    FIELDS(CModelDocMeshModifier_MeshOpAssignMaterial)
    FIELD(CUtlString, m_MaterialName, "dev/helper/testgrid.kmat", .key = "material_name", .label = "Material",
          .editor = EDIT_RESOURCE, .editorArgument = "kmat", .accept = ANY_CASE(m_MaterialName))
    FIELD(bool, m_bAssignToAllFaces, false, .key = "assign_to_all_faces", .label = "Assign to All Faces")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_FACE_SELECTION; }
};

class CModelDocMeshModifier_MeshOpAssignFaceColor final : public CModelDocBaseParametricMeshOp {
public:
    // Each channel has a switch of its own: with R, G and B off, only the alpha of m_Color is
    // written and the colours already in the stream stay. The default is opaque black on all four
    // channels.
    FIELDS(CModelDocMeshModifier_MeshOpAssignFaceColor)
    FIELD(bool, m_bAssignToAll, false, .key = "assign_to_all", .label = "Assign to All Faces")
    FIELD(Color, m_Color, Color(0, 0, 0, 255), .key = "color", .label = "Color")
    FIELD(bool, m_bAssignR, true, .key = "assign_r", .label = "Assign R Channel")
    FIELD(bool, m_bAssignG, true, .key = "assign_g", .label = "Assign G Channel")
    FIELD(bool, m_bAssignB, true, .key = "assign_b", .label = "Assign B Channel")
    FIELD(bool, m_bAssignA, true, .key = "assign_a", .label = "Assign A Channel")
    FIELD(CUtlString, m_strFaceVertexStreamName, "color$0", .key = "stream_name", .label = "FaceVertex Stream Name")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
    uint32_t GetHelpers() const override { return MESHOP_NO_HELPERS; }
};

// The middle of each piece of the mesh that hangs together, and how large it is among all: from 0 to 1.
class CModelDocMeshModifier_MeshOpAssignVertexPivotData final : public CModelDocBaseParametricMeshOp {
public:
    // The middle takes three numbers and the size a fourth, all in one stream. The default output
    // is texcoord$4, away from texcoord$0, which the mappings above write by default and which
    // this would otherwise overwrite.
    FIELDS(CModelDocMeshModifier_MeshOpAssignVertexPivotData)
    FIELD(CUtlString, m_strOutputFaceVertexStreamName, "texcoord$4", .key = "output_stream_name",
          .label = "Output Stream")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// One row for each choice: identifier, value, short label and description. Values 0 to 3 follow
// the order of the components r, g, b and a, and 4 stands for none of them. Settings of an enum
// type can also be given by number, so a new row needs a new value and the existing ones must keep
// theirs.
#define MESHOP_CHANNELS(ROW)                                                                                           \
    ROW(channel_r, 0, "R", "R channel")                                                                                \
    ROW(channel_g, 1, "G", "G channel")                                                                                \
    ROW(channel_b, 2, "B", "B channel")                                                                                \
    ROW(channel_a, 3, "A", "A channel")                                                                                \
    ROW(channel_skip, 4, "Skip", "Skip channel (do not modify)")
ENUM(ParametricMeshChannelSwizzle_t, int32_t, MESHOP_CHANNELS)

// The colours of a texture at the selected corners. The stream gets as many numbers as are needed.
class CModelDocMeshModifier_MeshOpBakeTextureToVertexData final : public CModelDocBaseParametricMeshOp {
public:
    // m_bUseFlatColor decides which of the texture and the flat colour is shown, and its dirty
    // flag has the shown attributes worked out again when it changes; without that the wrong one
    // would stay visible. Each output names the source channel it takes. By default R takes
    // channel_r, whose value is 0, and the others skip, so a single number is written. Input and
    // output differ by default, so the coordinates being read are not overwritten.
    FIELDS(CModelDocMeshModifier_MeshOpBakeTextureToVertexData)
    FIELD(CUtlString, m_strTextureMap, {}, .key = "texture_map", .label = "Texture Map", .editor = EDIT_RESOURCE,
          .state = STATE(self.m_bUseFlatColor ? Hidden : Editable))
    FIELD(bool, m_bUseFlatColor, false, .key = "use_flat_color", .label = "Use Flat Color",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(Color, m_colFlatColor, {}, .key = "flat_color", .label = "Flat Color",
          .state = STATE(self.m_bUseFlatColor ? Editable : Hidden))
    FIELD(CUtlString, m_strInputFaceVertexStreamName, "texcoord$0", .key = "input_stream_name",
          .label = "Input UV Channel")
    FIELD(CUtlString, m_strOutputFaceVertexStreamName, "texcoord$1", .key = "output_stream_name",
          .label = "Output Stream")
    FIELD(ParametricMeshChannelSwizzle_t, m_nOutputChannelR, {}, .key = "output_R", .label = "Output R")
    FIELD(ParametricMeshChannelSwizzle_t, m_nOutputChannelG, ParametricMeshChannelSwizzle_t::channel_skip,
          .key = "output_G", .label = "Output G")
    FIELD(ParametricMeshChannelSwizzle_t, m_nOutputChannelB, ParametricMeshChannelSwizzle_t::channel_skip,
          .key = "output_B", .label = "Output B")
    FIELD(ParametricMeshChannelSwizzle_t, m_nOutputChannelA, ParametricMeshChannelSwizzle_t::channel_skip,
          .key = "output_A", .label = "Output A")
    END_FIELDS

protected:
    void ApplyOperation(MeshOpRun_t& run) override;
};

// Only holds a place, which the game reads.
class CModelDocMeshModifier_MeshOpQZRTStickerPosition final : public CModelDocBaseParametricMeshOp {
public:
    // There is no ApplyOperation here because the settings themselves are the result. As in the
    // custom planar mapping, the default box is flat along the forward axis. A sticker position
    // stays disabled until m_bStickerEnable is set.
    FIELDS(CModelDocMeshModifier_MeshOpQZRTStickerPosition)
    FIELD(Vector, m_vecBoxDimensions, Vector(0, 10, 10), .key = "box_dimensions", .label = "Box Dimensions")
    FIELD(int32_t, m_nStickerIndex, 0, .key = "sticker_index", .label = "Sticker Index")
    FIELD(bool, m_bStickerEnable, false, .key = "sticker_enable", .label = "Sticker Enable")
    END_FIELDS

protected:
    bool HasPlace() const override { return true; }
    uint32_t GetHelpers() const override { return MESHOP_LOCATOR | MESHOP_BOX; }
};
