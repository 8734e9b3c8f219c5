/*
 * Declares the nodes that lead from a file to simulated cloth, and the helpers that alter painted
 * cloth settings. The file node holds what a user edits: the source, an import filter, back-solve
 * options, and a scale for the paint maps, with bias and locks for some. Its PrepareCompile fills
 * proxy mesh nodes with a mesh, a skeleton and the settings that the compile needs, so these are
 * results and not something to edit. ClothPaintMapChange_t describes one change of one map, and
 * ChangePaintMap carries it out on a mesh.
 */
#pragma once
// Meshes that a model's cloth is simulated on. They come from files: when the model is compiled, a file makes a proxy
// mesh of each mesh in it.

#include "mathlib/decl_types.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshsource.h"
#include "modeldoc/meshnodes/skeletons.h"

// The second base gives access to the file name and the import filter without knowing this class.
// The node keeps only the reference and the settings; meshes are loaded when LoadMesh or
// PrepareCompile asks for them.
class CModelDocClothProxyMeshFile final : public CModelDocNode, public IModelDocNodeWithFileAndImportFilter {
public:
    // Scales start at 1 and biases at 0, so an untouched node leaves each paint map as it is in
    // the file. Scales without a label are hidden but are applied like the rest. Goal strength
    // scale, stray radius scale and stray radius stretchiness scale end at 1, so in the editor
    // they can only weaken a map, while the other visible cloth scales go up to 4.
    FIELDS(CModelDocClothProxyMeshFile)
    FIELD(CUtlString, m_Filename, {}, .key = "filename", .label = "Source File", .editor = EDIT_SOURCE_FILE)
    FIELD(float, m_flImportScale, 1, .key = "import_scale", .label = "Import Scale")
    FIELD(bool, m_bBackSolveJoints, false, .key = "back_solve_joints", .label = "Back-solve Joints")
    FIELD(bool, m_bDriveMeshesWithBacksolvedJointsOnly, false, .key = "back_solve_joints_drive_meshes",
          .label = "Back-solve Joints Drive Meshes")
    FIELD(bool, m_bFlexClothBorders, false, .key = "flex_cloth_borders", .label = "Flex Cloth Borders")
    FIELD(bool, m_bAddBonesToRenderMesh, false, .key = "add_bones_to_render_mesh", .label = "Add Bones To Render Mesh")
    FIELD(float, m_flBackSolveInfluenceThreshold, 0.05f, .key = "back_solve_influence_threshold",
          .label = "Back-solve Min Weight")
    FIELD(float, m_flFrictionBias, 0, .key = "cloth_friction_bias", .label = "Friction Bias", .min = -1, .max = 1)
    FIELD(float, m_flFrictionScale, 1, .key = "cloth_friction_scale", .label = "Friction Scale", .min = 0, .max = 4)
    FIELD(bool, m_bLockFriction0, false, .key = "lock_friction_0", .label = "Lock Friction <= 0.0")
    FIELD(bool, m_bLockFriction1, false, .key = "lock_friction_1", .label = "Lock Friction >= 1.0")
    FIELD(float, m_flEnvelope, 1000, .key = "envelope_inches", .label = "Envelope in inches")
    FIELD(float, m_flClothGoalStrengthBias, 0, .key = "cloth_goal_strength_bias", .label = "Goal Strength Bias",
          .min = -1, .max = 1)
    FIELD(float, m_flClothGoalStrengthScale, 1, .key = "cloth_goal_strength_scale", .label = "Goal Strength Scale",
          .min = 0, .max = 1)
    FIELD(bool, m_bLockGoalStrength0, false, .key = "lock_goal_strength_0", .label = "Lock Goal Strength <= 0.0")
    FIELD(bool, m_bLockGoalStrength1, false, .key = "lock_goal_strength_1", .label = "Lock Goal Strength >= 1.0")
    FIELD(float, m_flClothDragScale, 1, .key = "cloth_drag_scale", .label = "Cloth Drag Scale", .min = 0, .max = 4)
    FIELD(float, m_flClothMassScale, 1, .key = "cloth_mass_scale", .label = "Cloth Mass Scale", .min = 0, .max = 4)
    FIELD(float, m_flClothGravityScale, 1, .key = "cloth_gravity_scale", .label = "Cloth Gravity Scale", .min = 0,
          .max = 4)
    FIELD(float, m_flClothCollisionRadiusScale, 1, .key = "cloth_collision_radius_scale",
          .label = "Cloth Collision Radius Scale", .min = 0, .max = 4)
    FIELD(float, m_flClothGroundCollisionScale, 1, .key = "cloth_ground_collision_scale", .label = "", .hidden = true)
    FIELD(float, m_flClothGroundFrictionScale, 1, .key = "cloth_ground_friction_scale",
          .label = "Cloth Ground Friction Scale", .min = 0, .max = 4)
    FIELD(float, m_flClothUseRodsScale, 1, .key = "cloth_use_rods_scale", .label = "", .hidden = true)
    FIELD(float, m_flClothMakeRodsScale, 1, .key = "cloth_make_rods_scale", .label = "Cloth Make Rods Scale",
          .hidden = true)
    FIELD(float, m_flClothAnchorFreeRotateScale, 1, .key = "cloth_anchor_free_rotate_scale", .label = "",
          .hidden = true)
    FIELD(float, m_flClothVolumetricScale, 1, .key = "cloth_volumetric_scale", .label = "", .hidden = true)
    FIELD(float, m_flClothSuspendersScale, 1, .key = "cloth_suspenders_scale", .label = "", .hidden = true)
    FIELD(float, m_flClothBendStiffnessScale, 1, .key = "cloth_bend_stiffness_scale",
          .label = "Cloth Bend Stiffness Scale", .min = 0, .max = 4)
    FIELD(float, m_flClothStrayRadiusInvScale, 1, .key = "cloth_stray_radius_inv_scale", .label = "", .hidden = true)
    FIELD(float, m_flClothStrayRadiusScale, 1, .key = "cloth_stray_radius_scale", .label = "Cloth Stray Radius Scale",
          .min = 0, .max = 1)
    FIELD(float, m_flClothStrayRadiusStretchinessScale, 1, .key = "cloth_stray_radius_stretchiness_scale",
          .label = "Cloth Stray Radius Stretchiness Scale", .min = 0, .max = 1)
    FIELD(ModelDocImportFilter_t, m_ImportFilter, {}, .key = "import_filter")
    END_FIELDS

    const char* GetFileName() const override { return m_Filename.Get(); }
    void SetFileName(const char* path) override { Set(&CModelDocClothProxyMeshFile::m_Filename, path); }
    const ModelDocImportFilter_t& GetImportFilter() const override { return m_ImportFilter; }
    // The node counts as modified as soon as the reference is handed out, even if the caller then
    // changes nothing; use GetImportFilter for reading. The comma expression yields the member
    // itself, so the reference is not to a temporary.
    ModelDocImportFilter_t& GetImportFilterForModify() override { return MarkModified(), m_ImportFilter; }
    // Adds to `mesh` the meshes that the filter lets through, and returns false if the source
    // can't be loaded.
    bool LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh, CModelDocErrorList& errors) override;

    // Produces one proxy per selected mesh. The children of this node move to the first proxy, so
    // the node has lost them afterwards if there was one.
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    int GetSourceReference(CUtlString* file) const override;
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override {
        names.emplace_back("MeshFileReferenceEditor");
    }
    bool GetDisplayText(CUtlString* text, int column) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// Documents are saved without its mesh, its bones and its settings, which only the compile needs.
class CModelDocClothProxyMesh final : public CModelDocMesh {
public:
    // The fields have no key because they are not stored. PrepareCompile sets them from the file
    // node's fields of the same name, except m_SourceFile, which takes the file name. Defaults are
    // the same in both classes, and should stay so for a proxy that is made in another way.
    FIELDS(CModelDocClothProxyMesh)
    FIELD(CUtlString, m_SourceFile, {}, .notStored = true)
    FIELD(bool, m_bBackSolveJoints, false, .notStored = true)
    FIELD(bool, m_bDriveMeshesWithBacksolvedJointsOnly, false, .notStored = true)
    FIELD(bool, m_bFlexClothBorders, false, .notStored = true)
    FIELD(bool, m_bAddBonesToRenderMesh, false, .notStored = true)
    FIELD(float, m_flBackSolveInfluenceThreshold, 0.05f, .notStored = true)
    FIELD(float, m_flEnvelope, 1000, .notStored = true) // inches
    FIELD(float, m_flFrictionBias, 0, .notStored = true)
    FIELD(float, m_flFrictionScale, 1, .notStored = true)
    END_FIELDS
    CBoneList m_Bones; // the skeleton of the file

    // The overrides from here to CopyFrom call the base class first and then do the same for
    // m_Bones, which the base doesn't know. Leaving out either half would part the mesh from its
    // skeleton.
    void Translate(const Vector& delta) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
    void CopyFrom(const CModelDocNode& source, uint32_t flags) override;

private:
    // The places of those bones that the document has, too.
    template <class Change> void ChangeBones(const Change& change);
};

// A mesh with a layer name, and nothing else added. Unlike the fields of the proxy mesh, the name
// has a key and isn't marked as not stored.
class CModelDocClothProxyMorphLayer final : public CModelDocMesh {
public:
    FIELDS(CModelDocClothProxyMorphLayer)
    FIELD(CUtlString, m_MorphLayerName, {}, .key = "morph_layer_name", .label = "Morph Layer Name")
    END_FIELDS
};

// --- Paint maps: cloth settings that a mesh has for each corner, as numbers or colours ----------------------

// Whether a setting is called like that.
bool IsClothPaintMap(TextView name);

// Filled by position in clothproxy.cpp, as in {map, scale, bias, lock 0, lock 1, limited}. Moving
// a member or putting a new one in between would silently give values to the wrong setting.
struct ClothPaintMapChange_t {
    // Not owned, so the text has to outlive the change. The callers in clothproxy.cpp use constant
    // strings.
    const char* m_pMap; // the stream's name
    float m_flScale = 1, m_flBias = 0;
    bool m_bLock0 = false, m_bLock1 = false; // what is 0 or less stays 0, and what is 1 or more stays 1
    // Matters for maps of numbers: 0.8 with a bias of 0.5 becomes 1 when limited and 1.3
    // otherwise.
    bool m_bLimited = false;                 // to numbers from 0 to 1, as colours always are

    // ChangePaintMap skips such a change completely, so locks and limit have no effect either: a
    // number of 1.5 stays 1.5. The exact comparison with 1 and 0 suits settings that were left at
    // their defaults.
    bool IsIdentity() const { return m_flScale == 1 && m_flBias == 0; } // whatever is locked
    // In a map where `one` stands for 1.
    float Apply(float value, float one) const;
};

// There is a warning about the node when the map is of a kind that can't be changed. A mesh may lack the map.
void ChangePaintMap(CPolygonMeshData& mesh, const ClothPaintMapChange_t& change, const CModelDocNode* node,
                    CModelDocErrorList& errors);
