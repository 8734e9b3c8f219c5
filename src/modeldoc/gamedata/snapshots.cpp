/*
 * Carries snapshot nodes through a compile. CModelDocKSNAPFile loads its meshes in PrepareCompile
 * and keeps them as members, where moves, scaling and renaming reach them, until GenerateData
 * turns them into points on a new CModelDocKSNAP beside it. CModelDocKSNAPEmpty makes such a node
 * already in PrepareCompile, with streams but no points, and hands over its particles;
 * GenerateData of the new node then adds a point for each and deletes them. Stream names tie these
 * steps together and must agree between them.
 */
#include "modeldoc/gamedata/snapshots.h"

#include "common/resourcename.h"
#include "meshprocessing/appendmesh.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/gamedata/snapshotpoints.h"
#include "modeldoc/importing.h"
#include "modeldoc/meshmodifier.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshimport.h"
#include "modeldoc/meshnodes/skeletons.h"
#include "modeldoc/nameremap.h"

MODEL_NODE(KSNAPBase, CModelDocKSNAPBase, CModelDocNode, .kind = MODELDOC_ABSTRACT, .parents = {"KSNAPList"},
           .expands = MODELDOC_NOT_LOADED)
MODEL_NODE(KSNAP, CModelDocKSNAP, CModelDocKSNAPBase, .parents = {"KSNAPList"}, .icon = "ksnap",
           .traits = MODELDOC_TRAIT_2)
CLASS(CModelDocKSNAPFile, CModelDocKSNAPBase, .name = "KSNAPFile", .metadata = {{"own_attributes_first"}})
static constexpr ModelDocNodeTypeInfo_t modelNodeRow_KSNAPFile{
    .names = NAMES_RENDER_MESH,
    .icon = "ksnap_file",
    .description = "Reference to a content file that will resolve to one or more render meshes. (Plus additional "
                   "document nodes such as skeleton bones etc.)"};
MODEL_NODE_TYPE(KSNAPFile, &CModelDocKSNAPFile::s_classInfo, nullptr)
MODEL_NODE(KSNAPEmpty, CModelDocKSNAPEmpty, CModelDocKSNAPBase, .parents = {"KSNAPList"}, .icon = "KSNAPEmpty",
           .description = "KSNAP that doesn't load a file and starts off with a set of reasonable default streams",
           .traits = MODELDOC_TRAIT_1)
MODEL_NODE(KSNAPParticle, CModelDocKSNAPParticle, CModelDocNode, .parents = {"KSNAPBase"}, .icon = "ksnap_particle",
           .description = "Explicitly authored snapshot vertex - best used together with CModelDocEmptyKSNAP")

// --- Points ---------------------------------------------------------------------------------------------

CUtlString CModelDocKSNAPBase::GetDefaultOutputName(const char* modelPath) const {
    if (!*GetName()) return {};
    return CUtlString::CreateFormatted("particles/%s/%s.ksnap", StripExtension(modelPath).c_str(), GetName());
}

static void TranslateMesh(CPolygonMeshData& mesh, const Vector& delta) {
    TransformPolygonMeshData(mesh, TransformMatrix(Quaternion(), VectorAligned(delta)));
}

// Moves the points that exist so far. Particles that still wait below have their own origins,
// which they offer through GetPlaces.
void CModelDocKSNAP::Translate(const Vector& delta) { TranslateMesh(m_Points, delta); }

void CModelDocKSNAP::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    ScalePolygonMeshData(m_Points, settings.GetScaleVector());
}

void CModelDocKSNAP::CopyFrom(const CModelDocNode& source, uint32_t flags) {
    CModelDocKSNAPBase::CopyFrom(source, flags);
    // The points aren't one of the FIELD entries, so they are copied here by hand. A source of
    // another class leaves them as they are.
    if (const auto* other = dynamic_cast<const CModelDocKSNAP*>(&source); other && other != this)
        m_Points = other->m_Points;
}

// --- From a file ----------------------------------------------------------------------------------------

static bool LoadSource(const CModelDocKSNAPFile& node, IModelDocMeshFileLoader& context, CPolygonMeshData& mesh,
                       CModelDocErrorList& errors) {
    const CModelDocCompileSource source(context, node.GetFileName(), MODELDOC_LOAD_MESHES);
    const CModelDoc* imported = source.GetDocument();
    // Just a document that can't be loaded counts as failure; meshes that can't be joined are
    // reported and the rest goes on.
    if (!imported) return false;
    // The file's meshes are joined apart from the caller's, so that the modifiers and the
    // stripping of prefixes below don't touch what the caller had already gathered.
    CPolygonMeshData loaded;
    for (const CModelDocMesh* part : SelectImportedMeshes(node.m_ImportFilter, *imported))
        if (!AppendPolygonMeshData(loaded, *part->GetMeshData()))
            errors.ReportError(&node, "Mesh '%s' can't be joined with the others of the file", part->GetName());
    // Gathered from the whole document, not just from the meshes that the filter picked. Both
    // steps below work with this list, which is dropped afterwards: the points get their bind pose
    // in GenerateData.
    CBoneList bones = GatherSkeleton(*imported);
    ApplyMeshModifiers(node, loaded, bones, errors);
    StripBonePrefixFromMesh(loaded, bones, errors);
    if (!AppendPolygonMeshData(mesh, loaded))
        errors.ReportError(&node, "The meshes of the file can't be joined with the others");
    return true;
}

// Leaves m_Mesh and m_bLoaded alone, so it can be called apart from a compile.
bool CModelDocKSNAPFile::LoadMesh(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh,
                                  CModelDocErrorList& errors) {
    return LoadSource(*this, context, mesh, errors);
}

ModelDocCompileStatus_t CModelDocKSNAPFile::PrepareCompile(IModelDocMeshFileLoader& context,
                                                           ModelDocCompileExpansion& out) {
    // LoadSource appends to m_Mesh, so loading a second time would double the vertices.
    if (m_bLoaded) return MODELDOC_COMPILE_DONE;
    m_bLoaded = true;
    CModelDocErrorList& errors = out.GetErrors();
    if (!m_BindPoseReference.empty()) {
        const char* path = m_BindPoseReference.Get();
        const CModelDocCompileSource reference(context, path, MODELDOC_LOAD_MESHES);
        if (reference.GetDocument()) m_BindPose = GatherSkeleton(*reference.GetDocument());
        // Covers both a file that didn't load, which leaves the list empty, and one without bones;
        // the message tells them apart. GenerateData chooses the pose by the path and not by what
        // was loaded, so an empty one has to stop here.
        if (m_BindPose.IsEmpty()) {
            errors.ReportError(this,
                               reference.GetDocument() ? "Failed to extract bind pose from reference file (%s)"
                                                       : "Failed to load bind pose reference file (%s)",
                               path);
            return MODELDOC_COMPILE_FAILED;
        }
    }
    return LoadSource(*this, context, m_Mesh, errors) ? MODELDOC_COMPILE_DONE : MODELDOC_COMPILE_FAILED;
}

ModelDocCompileStatus_t CModelDocKSNAPFile::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const SnapshotSettings_t settings{.weightedBone = m_WeightedBone,
                                      .localSpaceBone = m_LocalSpaceBone,
                                      .normals = m_bVertexNormals,
                                      .colors = m_bVertexColors,
                                      .sortByColor = m_bVertexSortByColor,
                                      .sortByTexCoordU = m_bVertexSortByTexCoordU,
                                      .skinToBones = m_bSkinToBones,
                                      .cullUnskinned = m_bCullUnSkinnedVerts,
                                      .skinThreshold = m_flSkinThreshold,
                                      .multiBoneSkinning = m_bMultiBoneSkinning,
                                      .anglesAreRadians = m_bAngleStreamsAreRadians};
    CUtlString error;
    // The model's own skeleton is gathered now and not in PrepareCompile, so changes made to it in
    // between count. The pose of a reference file gets such changes through Translate,
    // ApplyScaleAndMirror and RemapReferences.
    std::optional<CPolygonMeshData> points = ExtractSnapshotPoints(
        m_Mesh, m_BindPoseReference.empty() ? GatherSkeleton(*GetDocument()) : m_BindPose, settings, &error);
    if (!points) {
        // The error list may be absent; the status alone tells of the failure then.
        if (out.m_pErrors) out.m_pErrors->ReportError(this, "%s", error.Get());
        return MODELDOC_COMPILE_FAILED;
    }
    const CModelDocSourceScope scope(*GetDocument(), this);
    auto* snapshot = GetDocument()->Create<CModelDocKSNAP>("", GetParent());
    if (!snapshot) return MODELDOC_COMPILE_FAILED;
    snapshot->m_Points = std::move(*points);
    snapshot->m_OutputName =
        m_OverrideOutputResourceName.empty() ? GetDefaultOutputName(out.m_pModelPath) : m_OverrideOutputResourceName;
    return out.Produce(snapshot);
}

void CModelDocKSNAPFile::Validate(CModelDocErrorList& errors, int) const {
    // Used just to test the override; GenerateData takes the text as it was typed.
    CResourceName output;
    if (m_OverrideOutputResourceName.empty() && !*GetName())
        errors.ReportError(this, "KSNAP Node needs either a node name or explicit output resource");
    else if (!output.SetWithExtension(m_OverrideOutputResourceName, ResourceType("ksnap")))
        errors.ReportError(this, "Output override '%s' is not a valid ksnap name", m_OverrideOutputResourceName.Get());
}

bool CModelDocKSNAPFile::GetDisplayText(CUtlString* text, int) const {
    *text = m_ImportFilter.Describe(m_Filename);
    return true;
}

int CModelDocKSNAPFile::GetApplyPhase(CUtlString* file) const {
    if (file) *file = m_Filename;
    return 1;
}

// The mesh and its bind pose have to move together, or the points would shift within the local
// space bone: with a bone at z = 1 and a vertex at z = 2, a delta of 5 gives 6 and 7, still 1
// apart.
void CModelDocKSNAPFile::Translate(const Vector& delta) {
    TranslateMesh(m_Mesh, delta);
    // Taken in model space, where each bone gets the delta once. Added to places relative to the
    // parent, it would pile up down the chain.
    CUtlVector<CTransform> places = m_BindPose.GetModelTransforms();
    for (CTransform& place : places) place.position += delta;
    m_BindPose.SetModelTransforms(places);
}

void CModelDocKSNAPFile::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    ScalePolygonMeshData(m_Mesh, settings.GetScaleVector());
    m_BindPose.ScaleAndMirror(settings);
}

bool CModelDocKSNAPFile::RemapReferences(const CModelDocNameRemapTable& table) {
    // The loaded mesh and bind pose hold bone names of their own, besides what the base handles.
    // They must be renamed alike, since PointSelection matches the two by name.
    bool any = CModelDocKSNAPBase::RemapReferences(table);
    const auto rename = [&](const CUtlString& name, auto& owner, auto function) {
        CUtlString newName = name;
        if (table.RemapString(newName, nullptr)) any |= (owner.*function)(name, newName);
    };
    // Walks over a copy because RenameBone changes the list itself; the same goes for the texts
    // below.
    for (const CBoneList::Bone_t& bone : CBoneList(m_BindPose)) rename(bone.name, m_BindPose, &CBoneList::RenameBone);
    for (const CUtlString& name : CUtlVector<CUtlString>(m_Mesh.GetStringList()))
        rename(name, m_Mesh, &CPolygonMeshData::RenameString);
    return any;
}

// --- From particles -------------------------------------------------------------------------------------

CUtlString CModelDocKSNAPEmpty::GetOutputName(const char* modelPath) const {
    return m_OverrideOutputResourceName.empty() ? GetDefaultOutputName(modelPath) : m_OverrideOutputResourceName;
}

// Makes the node for the points while preparing, and leaves turning particles into points to
// GenerateData of that node.
ModelDocCompileStatus_t CModelDocKSNAPEmpty::PrepareCompile(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*GetDocument(), this);
    auto* snapshot = GetDocument()->Create<CModelDocKSNAP>("", GetParent());
    if (!snapshot) return MODELDOC_COMPILE_FAILED;
    CMeshStreamSet& streams = snapshot->m_Points.m_Vertices.m_Streams;
    // These must cover each name that CModelDocKSNAP::GenerateData sets, with a type that fits the
    // value, because it looks them up by name and adds none. Streams for bones are left out, as
    // SetSnapshotBone adds them on first use.
    streams.AddStream("position", MeshStreamType::Position3D);
    streams.AddStream("color", MeshStreamType::GenericVector3D);
    streams.AddStream("normal", MeshStreamType::Normal3D);
    for (const char* name : {"pitch", "yaw", "rotation", "radius", "scratch_float"})
        streams.AddStream(name, MeshStreamType::GenericFloat);
    streams.AddStream("scratch_vec", MeshStreamType::GenericVector3D);
    snapshot->m_OutputName = GetOutputName(out.m_pModelPath);
    // The particles have to be below the new node before its GenerateData looks for them.
    snapshot->TakeChildrenFrom(*this);
    return out.Produce(snapshot);
}

ModelDocCompileStatus_t CModelDocKSNAP::GenerateData(IModelDocMeshFileLoader&, ModelDocCompileExpansion& out) {
    // A reference to the live set, so lookups stay right when SetSnapshotBone adds streams during
    // the loop.
    const CMeshStreamSet& streams = m_Points.m_Vertices.m_Streams;
    // Catches a node that was not filled, for instance one out of a saved document, which is
    // stored without its points.
    if (streams.FindStreamByName("position") < 0) {
        if (out.m_pErrors) out.m_pErrors->ReportError(this, "No 'position' data stream for KSNAP!");
        return MODELDOC_COMPILE_FAILED;
    }
    CUtlVector<CModelDocNode*> particles;
    // Collected up front and deleted after the loop, so the children don't change while they are
    // read.
    GetChildrenOfClass("KSNAPParticle", ModelDocDepth::Folders, 0, particles);
    for (const CModelDocNode* node : particles) {
        const auto& particle = static_cast<const CModelDocKSNAPParticle&>(*node);
        const VertexHandle_t point = m_Points.AddVertex();
        const auto set = [&](const char* name, const auto& value) {
            m_Points.m_Vertices.SetValue(streams.FindStreamByName(name), point, value);
        };
        // The bytes become 0 to 1, so 255, 128, 0 gives 1, 0.502, 0, the same range that
        // UnpackColor gives; alpha isn't used.
        const Color& color = particle.m_Color;
        set("position", particle.m_vOrigin);
        set("normal", AngleVectors(particle.m_vAngles));
        set("color", Vector(color.r, color.g, color.b) * (1 / 255.0f));
        set("pitch", particle.m_vAngles.x);
        set("yaw", particle.m_vAngles.y);
        set("rotation", particle.m_vAngles.z);
        set("radius", particle.m_flRadius);
        set("scratch_float", particle.m_flScratchFloat);
        set("scratch_vec", particle.m_vScratchVec);
        const std::pair<const CUtlString&, float> bones[] = {{particle.m_Bone0, particle.m_flBoneWeight0},
                                                             {particle.m_Bone1, particle.m_flBoneWeight1},
                                                             {particle.m_Bone2, particle.m_flBoneWeight2},
                                                             {particle.m_Bone3, particle.m_flBoneWeight3}};
        // An empty name or a weight of 0 leaves the slot as it was; if that holds for all
        // particles, no bone streams are added. Weights are taken as they are, without bringing
        // the sum to 1.
        for (int slot = 0; slot < 4; ++slot)
            if (const auto& [bone, weight] = bones[slot]; !bone.empty() && weight > 0)
                SetSnapshotBone(m_Points, point, slot, bone, weight);
    }
    // Each particle is a point now. Left in place, it would be added again by another run.
    if (GetDocument()) GetDocument()->DeleteNodes(particles);
    return MODELDOC_COMPILE_DONE;
}

// The keys must match those of the particle's FIELD entries.
void CModelDocKSNAPParticle::CreateHelpers(IModelDocHelperFactory& factory) {
    AddHelper(factory,
              "locator_axis",
              HelperParameters(R"({ transform = { origin_key = "origin" angles_key = "angles" } })"));
}
