#pragma once
// A model that breaks into particles: each mesh of a file becomes one.
//
// When the model is compiled, the node makes a helper model with a choice of a body group for each mesh, a snapshot
// that says where each was, and a break command that starts the particle system with both.

#include "modeldoc/bone.h"
#include "modeldoc/meshnodes/meshsource.h"
#include "modeldoc/placement.h"
#include "polygonmesh/polygonmeshdata.h"

class CModelDocBreakPieceSimpleParticles final : public CModelDocNode, public IModelDocNodeWithFileAndImportFilter {
public:
    FIELDS(CModelDocBreakPieceSimpleParticles)
    FIELD(CUtlString, m_Filename, {}, .key = "filename", .label = "Source File",
          .help = "File that provides meshes for each particle", .editor = EDIT_SOURCE_FILE)
    FIELD(CUtlString, m_ParticleSystem, "particles/dev/default_break_particles.kpcf", .key = "particle_system",
          .label = "Particle System",
          .help = "Particle system that handles the generated model/snapshot (Must be authored specifically for this "
                  "case to work properly)",
          .editor = EDIT_RESOURCE, .editorArgument = "kpcf")
    FIELD(float, m_flImportScale, 1, .key = "import_scale", .label = "Import Scale")
    FIELD(bool, m_bMergeMeshesIntoSingleParticle, false, .key = "merge_meshes",
          .label = "Merge Meshes Into Single Particle",
          .help = "If set, will create a single particle rather than particle per-mesh in the source file")
    // Control points that the particle system gets; -1 is none.
    FIELD(int32_t, m_nDamagePositionCP, -1, .key = "damage_position_cp", .label = "Damage Position CP")
    FIELD(int32_t, m_nDamageDirectionCP, -1, .key = "damage_direction_cp", .label = "Damage Direction CP")
    FIELD(int32_t, m_nVelocityCP, -1, .key = "velocity_cp", .label = "Velocity CP")
    FIELD(int32_t, m_nAngularVelocityCP, -1, .key = "angular_velocity_cp", .label = "Angular Velocity CP")
    FIELD(int32_t, m_nLocalGravityCP, -1, .key = "local_gravity_cp", .label = "Local Gravity CP")
    FIELD(int32_t, m_nTintCP, -1, .key = "tint_cp", .label = "Tint CP")
    FIELD(ModelDocImportFilter_t, m_ImportFilter, {}, .key = "import_filter")
    // Where modifiers of the whole model have moved it.
    FIELD(Vector, m_vOrigin, {}, .notStored = true)
    FIELD(QAngle, m_vAngles, {}, .notStored = true)
    END_FIELDS

    const char* GetFileName() const override { return m_Filename.Get(); }
    void SetFileName(const char* path) override { Set(&CModelDocBreakPieceSimpleParticles::m_Filename, path); }
    const ModelDocImportFilter_t& GetImportFilter() const override { return m_ImportFilter; }
    ModelDocImportFilter_t& GetImportFilterForModify() override { return MarkModified(), m_ImportFilter; }
    bool LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh, CModelDocErrorList& errors) override;
    // A mesh for each particle; nothing when the file can't be loaded.
    std::optional<std::vector<CPolygonMeshData>> LoadParticleMeshes(IModelDocMeshFileLoader& context,
                                                                    CModelDocErrorList& errors) const;

    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
    ModelDocPlaces_t GetPlaces() override { return {{}, {&m_vOrigin}, &m_vAngles}; }
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override { names.emplace_back("ImportFilterEditor"); }
    bool GetPreviewTitle(CUtlString* title) const override;
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "meshfilereference"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};
