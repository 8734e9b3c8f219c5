/*
 * Declares the fields that authors edit and the state that a compile builds up. What a node is
 * saved with stands in its FIELD entries; the meshes, points and bind pose are plain members that
 * the compile steps fill. CModelDocKSNAPFile and CModelDocKSNAPEmpty each give rise to a
 * CModelDocKSNAP, which shares their base but gets its output name from them. A particle's fields
 * are read when it is turned into a point.
 */
#pragma once
// Particle snapshots: sets of points that particle systems read. Each becomes a file of its own, named after the model
// and the node unless the node says otherwise.
//
// Authors make nodes of mesh files, or empty ones with particles below them. When the model is compiled, both make a
// "KSNAP" node, which holds the points.

#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "meshprocessing/bonelist.h"
#include "modeldoc/compile.h"
#include "modeldoc/meshnodes/meshsource.h"
#include "modeldoc/placement.h"
#include "polygonmesh/polygonmeshdata.h"

// Common to the nodes that authors place and to the one made of them. Making the points reads none
// of the preview fields.
class CModelDocKSNAPBase : public CModelDocNode {
public:
    FIELDS(CModelDocKSNAPBase)
    FIELD(bool, m_bPreviewAsRope, false, .key = "preview_as_rope", .label = "Preview As Rope")
    FIELD(bool, m_bPreviewShowIndices, false, .key = "preview_show_indices", .label = "Preview Show Indices")
    FIELD(int32_t, m_nPreviewStartIndex, -1, .key = "preview_start_index", .label = "Preview Start Index")
    FIELD(int32_t, m_nPreviewEndIndex, -1, .key = "preview_end_index", .label = "Preview End Index")
    END_FIELDS

    // "particles/models/crate/sparks.ksnap"; empty for a node without a name.
    CUtlString GetDefaultOutputName(const char* modelPath) const;
};

// The points themselves. Documents are saved without them.
class CModelDocKSNAP final : public CModelDocKSNAPBase {
public:
    // The output name is set by the node that makes this one, which picks its override or its
    // default.
    FIELDS(CModelDocKSNAP)
    FIELD(CUtlString, m_OutputName, {}, .notStored = true)
    END_FIELDS
    CPolygonMeshData m_Points;

    // This and the scaling change m_Points, and not the particles below.
    void Translate(const Vector& delta) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "meshstreams"); }
    // Makes points of the particles below it, which go.
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};

// The vertices of a mesh file.
class CModelDocKSNAPFile final : public CModelDocKSNAPBase, public IModelDocNodeWithFileAndImportFilter {
public:
    // Culling and threshold can be edited with Skin To Bones alone because they make no difference
    // otherwise: a weighted bone drops vertices that don't match anyway. At the default of 0.75, a
    // vertex that weighs 0.8 on a bone passes, and one split 0.6 to 0.4 doesn't.
    FIELDS(CModelDocKSNAPFile)
    FIELD(CUtlString, m_Filename, {}, .key = "filename", .label = "Source File", .editor = EDIT_SOURCE_FILE)
    FIELD(CUtlString, m_OverrideOutputResourceName, {}, .key = "output_ksnap", .label = "Override Output",
          .help = "Overrides the target KSNAP resource (defaults to "
                  "\"particles/models/%model_name%/%ksnap_node_name%.ksnap\"",
          .editor = EDIT_OUTPUT_FILE)
    FIELD(CUtlString, m_BindPoseReference, {}, .key = "bind_pose_reference", .label = "Bind Pose Reference File",
          .editor = EDIT_SOURCE_FILE)
    FIELD(CUtlString, m_WeightedBone, {}, .key = "weighted_bone", .label = "Weighted Bone", .editor = EDIT_BONE)
    FIELD(CUtlString, m_LocalSpaceBone, {}, .key = "local_space_bone", .label = "Local Space Bone", .editor = EDIT_BONE)
    FIELD(bool, m_bVertexNormals, false, .key = "vertex_normals", .label = "Vertex Normals")
    FIELD(bool, m_bVertexColors, false, .key = "vertex_colors", .label = "Vertex Colors")
    FIELD(bool, m_bVertexSortByColor, false, .key = "vertex_sort_by_color", .label = "Sort By Color")
    FIELD(bool, m_bVertexSortByTexCoordU, false, .key = "vertex_sort_by_texcoord_u", .label = "Sort By TexCoord U")
    FIELD(bool, m_bSkinToBones, false, .key = "skin_to_bones", .label = "Skin To Bones",
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(bool, m_bCullUnSkinnedVerts, true, .key = "cull_unskinned_verts", .label = "Cull Unskinned Verts",
          .group = "Skinning Options", .state = STATE(self.m_bSkinToBones ? Editable : ReadOnly))
    FIELD(float, m_flSkinThreshold, 0.75f, .key = "skin_threshold", .label = "Skin Threshold",
          .group = "Skinning Options", .editor = EDIT_RANGE, .min = 0, .max = 1,
          .state = STATE(self.m_bSkinToBones ? Editable : ReadOnly))
    FIELD(bool, m_bMultiBoneSkinning, false, .key = "multibone_skinning", .label = "Multi-Bone Skinning")
    FIELD(bool, m_bAngleStreamsAreRadians, false, .key = "angle_streams_are_radians",
          .label = "Angle Streams In Radians",
          .help = "By default angle data is expected in degrees. Check this if the data is specified in radians.")
    FIELD(ModelDocImportFilter_t, m_ImportFilter, {}, .key = "import_filter")
    END_FIELDS

    const char* GetFileName() const override { return m_Filename.Get(); }
    void SetFileName(const char* path) override { Set(&CModelDocKSNAPFile::m_Filename, path); }
    const ModelDocImportFilter_t& GetImportFilter() const override { return m_ImportFilter; }
    // Marks the node as modified beforehand, since it can't see what is written through the
    // reference. Code that just reads should use GetImportFilter.
    ModelDocImportFilter_t& GetImportFilterForModify() override { return MarkModified(), m_ImportFilter; }
    // Adds to the mesh that is passed in and keeps nothing in the node.
    bool LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh, CModelDocErrorList& errors) override;

    void Validate(CModelDocErrorList& errors, int pass) const override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ImportFilterEditor"); }
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "meshstreams"); }
    bool GetDisplayText(CUtlString* text, int column) const override;
    // These also change what PrepareCompile has loaded.
    void Translate(const Vector& delta) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;

    // Loads the file; then makes the node with the points.
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    // Relies on PrepareCompile: without it m_Mesh has no vertices and the extraction fails. The
    // loaded mesh stays as it was, since the points are built apart from it.
    ModelDocCompileStatus_t GenerateData(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    int GetSourceReference(CUtlString*) const override { return 10; }
    int GetApplyPhase(CUtlString* file) const override;

private:
    // Set at the first PrepareCompile, before loading starts; keeps the meshes from being added
    // twice.
    bool m_bLoaded = false;
    // The meshes that the import filter picked, joined, after the modifiers and the stripping of
    // bone prefixes.
    CPolygonMeshData m_Mesh;
    CBoneList m_BindPose; // of the reference file; empty when that of the model counts
};

// Starts with no points, but with everything that a particle below it can say.
class CModelDocKSNAPEmpty final : public CModelDocKSNAPBase {
public:
    FIELDS(CModelDocKSNAPEmpty)
    FIELD(CUtlString, m_OverrideOutputResourceName, {}, .key = "output_ksnap", .label = "Output",
          .editor = EDIT_OUTPUT_FILE)
    END_FIELDS

    CUtlString GetOutputName(const char* modelPath) const;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};

// Becomes one vertex in CModelDocKSNAP::GenerateData and is deleted then. The angles feed four
// streams at once: the normal is the direction they point in, and pitch, yaw and rotation are
// their x, y and z.
class CModelDocKSNAPParticle final : public CModelDocNode {
public:
    // Just the first weight starts at 1, so naming Bone 0 alone ties the point fully to it, while
    // a name in another slot does nothing until its weight is above 0. For an even share of two
    // bones both weights must be set to 0.5, as nothing scales them.
    FIELDS(CModelDocKSNAPParticle)
    FIELD(Vector, m_vOrigin, {}, .key = "origin", .label = "Origin",
          .help = "Position of the particle in bind-pose space")
    FIELD(QAngle, m_vAngles, {}, .key = "angles", .label = "Angles")
    FIELD(Color, m_Color, Color(0, 0, 0, 255), .key = "color", .label = "Color")
    FIELD(float, m_flRadius, 1, .key = "radius", .label = "Radius")
    FIELD(float, m_flScratchFloat, 0, .key = "scratch_float", .label = "Scratch Float")
    FIELD(Vector, m_vScratchVec, {}, .key = "scratch_vec", .label = "Scratch Vector")
    FIELD(CUtlString, m_Bone0, {}, .key = "bone_0", .label = "Bone 0", .editor = EDIT_BONE)
    FIELD(float, m_flBoneWeight0, 1, .key = "bone_weight_0", .label = "Bone Weight 0")
    FIELD(CUtlString, m_Bone1, {}, .key = "bone_1", .label = "Bone 1", .editor = EDIT_BONE)
    FIELD(float, m_flBoneWeight1, 0, .key = "bone_weight_1", .label = "Bone Weight 1")
    FIELD(CUtlString, m_Bone2, {}, .key = "bone_2", .label = "Bone 2", .editor = EDIT_BONE)
    FIELD(float, m_flBoneWeight2, 0, .key = "bone_weight_2", .label = "Bone Weight 2")
    FIELD(CUtlString, m_Bone3, {}, .key = "bone_3", .label = "Bone 3", .editor = EDIT_BONE)
    FIELD(float, m_flBoneWeight3, 0, .key = "bone_weight_3", .label = "Bone Weight 3")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // Hands out a pointer to the field, so whoever moves the places changes the origin itself. The
    // pointer is good for as long as the node lives.
    ModelDocPlaces_t GetPlaces() override { return {.m_Points = {&m_vOrigin}}; }
};
