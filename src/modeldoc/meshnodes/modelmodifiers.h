/*
 * Declares a common base and the modifiers built on it, which keep their settings as stored fields
 * and do their work in Apply. The base ties them to the compile: its GenerateData calls Apply with
 * the document that the node belongs to and with the error list of the compile. Apply is const, so
 * a modifier reads its settings and makes its changes through the document it is given.
 */
#pragma once
// Nodes that change the whole document when the model is compiled, after its files have become nodes.

#include "mathlib/decl_types.h"
#include "modeldoc/compile.h"
#include "modeldoc/node.h"

// A new modifier derives from this, lists its fields and overrides Apply. Apply returns nothing,
// so problems have to be put into the error list to be noticed.
class CModelDocBaseModelModifier : public CModelDocNode {
public:
    FIELDS(CModelDocBaseModelModifier)
    END_FIELDS

    virtual void Apply(CModelDoc& document, CModelDocErrorList& errors) const = 0;

    // Lets code that walks over nodes tell modifiers apart without a cast.
    bool IsModelModifier() const override { return true; }
    // Shared by the modifiers, none of which overrides it here; it runs Apply and reports that
    // something was produced.
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    // The modifiers here all share this phase. The string is left alone.
    int GetApplyPhase(CUtlString*) const override { return 1; }
};

// Spells the override once, so a change to the signature of Apply needs one edit here besides the
// base. It is undefined below to keep it from reaching files that include this one.
#define MODEL_MODIFIER_APPLY void Apply(CModelDoc& document, CModelDocErrorList& errors) const override;

// Only the destination changes. The two names must lead to different render meshes that both have
// mesh data; otherwise an error is reported and nothing is copied.
class CModelDocModelModifier_CopyMeshSkinning final : public CModelDocBaseModelModifier {
public:
    // These are names and not links to nodes. They are looked up when Apply runs, so they must fit
    // what the meshes are called at that moment.
    FIELDS(CModelDocModelModifier_CopyMeshSkinning)
    FIELD(CUtlString, m_SourceMesh, {}, .key = "source_mesh", .label = "Source Mesh", .editor = EDIT_MESH_NODE)
    FIELD(CUtlString, m_DestMesh, {}, .key = "dest_mesh", .label = "Destination Mesh", .editor = EDIT_MESH_NODE)
    END_FIELDS
    MODEL_MODIFIER_APPLY
};

// There is nothing to set: an active node strips the morphs from all mesh nodes of the document,
// with no choice by mesh.
class CModelDocModelModifier_DisableMorph final : public CModelDocBaseModelModifier {
public:
    FIELDS(CModelDocModelModifier_DisableMorph)
    END_FIELDS
    MODEL_MODIFIER_APPLY
};

// With everything that refers to the bone.
class CModelDocModelModifier_RenameBone final : public CModelDocBaseModelModifier {
public:
    // Turning m_bErrorOnNotFound off silences just the case where neither name is found. Empty
    // names, equal names and a new name that is already taken are reported regardless.
    FIELDS(CModelDocModelModifier_RenameBone)
    FIELD(CUtlString, m_OriginalBoneName, {}, .key = "original_bone_name", .label = "Original Bone Name",
          .help = "Original name of the bone")
    FIELD(CUtlString, m_NewBoneName, {}, .key = "new_bone_name", .label = "New Bone Name",
          .help = "New name to assign to the bone")
    FIELD(bool, m_bErrorOnNotFound, true, .key = "error_on_not_found", .label = "Error if Not Found",
          .help = "Should it be considered an error if this bone isn't found to rename?")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int column) const override;
    MODEL_MODIFIER_APPLY
};

class CModelDocModelModifier_ReplaceResourceReferenceSubstring final : public CModelDocBaseModelModifier {
public:
    // An empty search text turns the node off, an empty replacement cuts the found text out, and
    // an empty pattern admits attributes of any name.
    FIELDS(CModelDocModelModifier_ReplaceResourceReferenceSubstring)
    FIELD(CUtlString, m_FindStr, {}, .key = "find_str", .label = "Find String",
          .help = "String or substring to find in resource name")
    FIELD(CUtlString, m_ReplaceStr, {}, .key = "replace_str", .label = "Replacement String",
          .help = "What to replace matches with")
    FIELD(CUtlString, m_AttrNameMatch, {}, .key = "attr_name_match", .label = "Attribute Name Pattern",
          .help = "Optional pattern for attribute names (* for wildcards.) Note that this matches against non-display "
                  "(ie. raw view) attribute names.")
    END_FIELDS
    MODEL_MODIFIER_APPLY
};

// Works through the Translate method of each node, so a node type that holds positions has to
// implement that method to move along with the model.
class CModelDocModelModifier_Translate final : public CModelDocBaseModelModifier {
public:
    FIELDS(CModelDocModelModifier_Translate)
    FIELD(Vector, m_vTranslation, {}, .key = "translation", .label = "Translation")
    END_FIELDS
    MODEL_MODIFIER_APPLY
};

class CModelDocModelModifier_ScaleAndMirror final : public CModelDocBaseModelModifier {
public:
    // The defaults, a scale of 1 with all switches off, ask for no change.
    FIELDS(CModelDocModelModifier_ScaleAndMirror)
    FIELD(float, m_flScale, 1, .key = "scale", .label = "Scale", .help = "Uniform scale factor to apply to the model")
    FIELD(bool, m_bMirrorX, false, .key = "mirror_x", .label = "Mirror X", .help = "Mirror the model across the x-axis")
    FIELD(bool, m_bMirrorY, false, .key = "mirror_y", .label = "Mirror Y", .help = "Mirror the model across the y-axis")
    FIELD(bool, m_bMirrorZ, false, .key = "mirror_z", .label = "Mirror Z", .help = "Mirror the model across the z-axis")
    FIELD(bool, m_bFlipBoneForward, false, .key = "flip_bone_forward", .label = "Flip Bone Forward",
          .help = "Flip the forward (x) axis direction of bones")
    FIELD(bool, m_bSwapLeftAndRightBones, false, .key = "swap_left_and_right_bones",
          .label = "Swap Left And Right Bones", .help = "Swap left and right bone names")
    END_FIELDS
    bool GetDisplayText(CUtlString* text, int) const override { return *text = "ScaleAndMirror", true; }
    MODEL_MODIFIER_APPLY
};

// Lays all surfaces of the model out in one texture without overlaps, all at the same scale.
class CModelDocModelModifier_GenerateDecalUVs final : public CModelDocBaseModelModifier {
public:
    // Both texts have defaults, so a new node already names a stream and a material property.
    FIELDS(CModelDocModelModifier_GenerateDecalUVs)
    FIELD(CUtlString, m_strFaceVertexStreamName, "texcoord$1", .key = "stream_name", .label = "Channel Name")
    // Faces take part whose material's source has this text.
    FIELD(CUtlString, m_strMaterialProperty, "F_BLOOD_USE_UV2", .key = "material_property",
          .label = "Material Property")
    END_FIELDS
    MODEL_MODIFIER_APPLY
};

#undef MODEL_MODIFIER_APPLY

// Works on the given mesh in place and leaves the control and rule nodes of the document alone;
// the DisableMorph modifier disables those itself. A mesh without morphs comes out as it was.
void RemoveMorphs(CPolygonMeshData& mesh);
