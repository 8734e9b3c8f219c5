/*
 * Turns the meshes of a source file into break particles when a model is compiled. PrepareCompile
 * loads and places the meshes, then finds or creates the helper model, the snapshot and the break
 * command that such nodes share. Each mesh becomes a body group choice in the helper model and a
 * particle in the snapshot, tied together by the choice's number. LoadMesh uses the same loading
 * step but joins everything into one mesh.
 */
#include "modeldoc/gamedata/breakparticles.h"

#include "mathlib/angles.h"
#include "meshprocessing/appendmesh.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/folders.h"
#include "modeldoc/gamedata/bodygroups.h"
#include "modeldoc/gamedata/gamedata.h"
#include "modeldoc/gamedata/snapshots.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshimport.h"
#include "modeldoc/modeldoc.h"
#include "modeldoc/sharednodes.h"

MODEL_NODE(BreakPieceSimpleParticles, CModelDocBreakPieceSimpleParticles, CModelDocNode,
           .parents = {"BreakPieceList", "BreakPiece"}, .icon = "breakpiecesimpleparticles",
           .description = "Spawn particle meshes when this prop breaks. (Automatically creates a helper model with a "
                          "bodygroup choice for each particle, a snapshot that positions them in the appropriate "
                          "places, and a breakcommand that spawns a particlesystem driven by the model and ksnaps.)",
           .expands = MODELDOC_WITH_BREAK_PIECES)

// --- The meshes -----------------------------------------------------------------------------------------

std::optional<std::vector<CPolygonMeshData>>
CModelDocBreakPieceSimpleParticles::LoadParticleMeshes(IModelDocMeshFileLoader& context,
                                                       CModelDocErrorList& errors) const {
    // The selected parts point into this source's document, so it has to outlive the loop, which
    // copies their data.
    const CModelDocCompileSource source(context, m_Filename.Get(), MODELDOC_LOAD_MESHES);
    if (!source.GetDocument()) return {};
    std::vector<CPolygonMeshData> meshes;
    // Five selected meshes give five entries, or a single one when merging: the first starts it
    // and the other four are appended. A part that can't be joined is reported and the loop goes
    // on.
    for (const CModelDocMesh* part : SelectImportedMeshes(m_ImportFilter, *source.GetDocument()))
        if (!m_bMergeMeshesIntoSingleParticle || meshes.empty())
            meshes.push_back(*part->GetMeshData());
        else if (!AppendPolygonMeshData(meshes[0], *part->GetMeshData()))
            errors.ReportError(this, "Mesh '%s' can't be joined with the others of the file", part->GetName());

    matrix3x4_t scale, place;
    SetScaleMatrix(m_flImportScale, m_flImportScale, m_flImportScale, scale);
    AngleMatrixWithPosition(m_vAngles, m_vOrigin, place);
    // The scale comes first so that it doesn't affect the origin. With a scale of 0.5, no rotation
    // and the origin at x = 10, a vertex at x = 2 goes to 1 and then 11; the other way round it
    // would end at 6.
    for (CPolygonMeshData& mesh : meshes) {
        TransformPolygonMeshData(mesh, scale);
        TransformPolygonMeshData(mesh, place);
    }
    return meshes;
}

bool CModelDocBreakPieceSimpleParticles::LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh,
                                                  CModelDocErrorList& errors) {
    const std::optional<std::vector<CPolygonMeshData>> meshes = LoadParticleMeshes(context, errors);
    if (!meshes) return false;
    // Parts are added to what the mesh already holds. One that can't be joined shows up in the
    // errors only, since the result tells just whether the file could be loaded.
    for (const CPolygonMeshData& part : *meshes)
        if (!AppendPolygonMeshData(mesh, part))
            errors.ReportError(this, "The meshes of the file can't be joined with the others");
    return true;
}

// --- What becomes of them -------------------------------------------------------------------------------

namespace {

// Several such nodes share what they make.
template <class Node>
Node* FindOrCreateShared(const CModelDocNode& owner, const char* list, const char* tag, const char* value,
                         const char* name, bool* created = nullptr) {
    // Null also when the shared node turns out not to be of the wanted class, so callers have to
    // check.
    return dynamic_cast<Node*>(
        FindOrCreateSharedNode(owner, {Node::s_classInfo.Name(), list, tag, value, name}, created));
}

// A choice of the helper model that shows the mesh alone, around the origin. Returns its number.
int AddChoice(CModelDoc& helperModel, const CPolygonMeshData& mesh, const Vector& center) {
    auto* renderMesh = helperModel.Create<CModelDocRenderMesh>("particle");
    if (!renderMesh) return -1;
    CPolygonMeshData& data = *renderMesh->GetMeshDataForModify();
    data = mesh;
    // The particle's origin in the snapshot is this same center, which makes up for the shift.
    TransformPolygonMeshData(data, TransformMatrix(Quaternion(), VectorAligned(-center)));

    constexpr const char* kBodyGroup = "bg";
    // The first mesh creates the group and later ones find it by its name, so the choices of all
    // nodes that share the helper model are numbered in one sequence.
    CModelDocNode* list = helperModel.FindSingletonNode("BodyGroupList");
    CModelDocNode* group = list ? list->FindChildByName(kBodyGroup, false) : nullptr;
    if (!group || !group->IsA("BodyGroup")) group = helperModel.CreateNode("BodyGroup", kBodyGroup);
    auto* choice = helperModel.Create<CModelDocBodyGroupChoice>("", group);
    if (!choice) return -1;
    // The name is read back from the node, because every mesh asks for the same name, "particle".
    choice->AddMesh(renderMesh->GetName());
    return choice->GetChoiceIndex();
}

} // namespace

ModelDocCompileStatus_t CModelDocBreakPieceSimpleParticles::PrepareCompile(IModelDocMeshFileLoader& context,
                                                                           ModelDocCompileExpansion& out) {
    if (FindAncestorOfClass("BreakPiece")) return MODELDOC_COMPILE_DONE; // that piece's model has a copy of it
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    // Nothing is made for a file that can't be loaded.
    const std::optional<std::vector<CPolygonMeshData>> meshes = LoadParticleMeshes(context, out.GetErrors());
    if (!meshes) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);

    bool isNewHelper = false, isNewCommand = false;
    // The tag's value is the same for all such nodes, so they all share one helper model.
    auto* helper = FindOrCreateShared<CModelDocChildDocument>(
        *this, "ChildDocumentList", "__shared_break_pieces_model", "1", "break_particles", &isNewHelper);
    if (!helper) return MODELDOC_COMPILE_FAILED;
    CModelDoc& helperModel = *helper->GetOrCreateDocument();
    const CModelDocSourceScope helperScope(helperModel, this);
    // Only the node that creates the helper copies the material remaps; the others that share it
    // would paste them again.
    if (isNewHelper) {
        CModelDocNodeSet materials;
        for (CModelDocNode* group : GetListedNodes(*GetDocument(), "MaterialGroupList", "BaseMaterialRemap"))
            materials.Add(group);
        if (!helperModel.PasteNodes(materials)) {
            if (out.m_pErrors)
                out.m_pErrors->ReportError(this, "Failed to copy material remaps into pieces child document");
            return MODELDOC_COMPILE_DONE;
        }
    }

    // The snapshot and the command are shared more narrowly than the helper model: only nodes with
    // the same particle system and the same name get the same pair. A node "crate" with
    // "particles/a.kpcf" has the key "particles/a.kpcf:crate".
    const CUtlString combinedName = m_ParticleSystem + ":" + GetName();
    constexpr const char* kCombinedName = "__shared_break_pieces_combined_name";
    auto* snapshot = FindOrCreateShared<CModelDocKSNAPEmpty>(
        *this, "KSNAPList", kCombinedName, combinedName.Get(), "break_particles");
    auto* command = FindOrCreateShared<CModelDocBreakCommand>(
        *this, "GameDataList", kCombinedName, combinedName.Get(), "", &isNewCommand);
    if (!snapshot || !command) return MODELDOC_COMPILE_FAILED;
    // The first node with a key fills in the command. A later one adds its particles to the
    // snapshot but leaves the control points as they are.
    if (isNewCommand) {
        command->SetGameClass("break_create_particle");
        KeyValues3& keys = command->GetGameKeysForEdit();
        keys.SetMemberString("part_name", GetName());
        keys.SetMemberResource("name", m_ParticleSystem);
        // For the model "models/props/crate.kmdl" and a helper named "break_particles" this is
        // "models/props/crate/break_particles.kmdl".
        keys.SetMemberResource("cp0_model", helper->BuildModelPath(out.m_pModelPath));
        keys.SetMemberResource("cp0_snapshot", snapshot->GetOutputName(out.m_pModelPath));
        keys.SetMemberInt("damage_position_cp", m_nDamagePositionCP);
        keys.SetMemberInt("damage_direction_cp", m_nDamageDirectionCP);
        keys.SetMemberInt("velocity_cp", m_nVelocityCP);
        keys.SetMemberInt("angular_velocity_cp", m_nAngularVelocityCP);
        keys.SetMemberInt("local_gravity_cp", m_nLocalGravityCP);
        keys.SetMemberInt("tint_cp", m_nTintCP);
    }

    for (const CPolygonMeshData& mesh : *meshes) {
        const MeshBounds_t bounds = ComputePositionBounds(mesh);
        // Skipped before AddChoice, so that an empty mesh leaves neither a choice nor a particle
        // behind.
        if (bounds.mins.x > bounds.maxs.x) continue; // there is nothing to see
        const Vector center = (bounds.mins + bounds.maxs) * 0.5f;
        // The number continues after the choices that other nodes have added, so it can differ
        // from the mesh's position in this file.
        const int choice = AddChoice(helperModel, mesh, center);
        auto* particle = GetDocument()->Create<CModelDocKSNAPParticle>("", snapshot);
        if (choice < 0 || !particle) return MODELDOC_COMPILE_FAILED;
        // The radius is half the diagonal of the bounds, a sphere around the whole box. Bounds
        // from (0, 0, 0) to (2, 4, 4) have the center (1, 2, 2) and the radius 3. The scratch
        // value carries the choice's number to the particle.
        particle->Set(&CModelDocKSNAPParticle::m_vOrigin, center);
        particle->Set(&CModelDocKSNAPParticle::m_flScratchFloat, float(choice));
        particle->Set(&CModelDocKSNAPParticle::m_flRadius, (center - bounds.mins).Length());
    }
    // Returned even if every mesh was empty, as the helper model, snapshot and command are there
    // by then.
    return MODELDOC_COMPILE_PRODUCED;
}

// --- For the editor -------------------------------------------------------------------------------------

bool CModelDocBreakPieceSimpleParticles::GetPreviewTitle(CUtlString* title) const {
    *title = "Break Particle";
    return true;
}

void CModelDocBreakPieceSimpleParticles::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    // The wizard asks for the file alone; the particle system, scale and control points start from
    // the defaults of their fields.
    AddAttributePickerWizardStep(steps, "Pick the source mesh file", "filename", EDIT_SOURCE_FILE, true);
}
