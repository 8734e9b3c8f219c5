/*
 * Turns nodes that refer to content files into meshes and bones when a model is compiled. A render
 * mesh file loads its meshes, joins those of its append files, runs the modifiers, and then brings
 * bones, attachments and morph data into the document before a render mesh node takes its place. A
 * skeleton file goes the same way with bones alone. The order matters throughout, because
 * modifiers go by the bone names of the file, and meshes can be bound only to bones that the
 * document already has. The rest serves the editor: titles, wizard steps and attributes.
 */
#include "modeldoc/meshnodes/meshfiles.h"

#include "meshprocessing/appendmesh.h"
#include "meshprocessing/scaleandmirror.h"
#include "meshprocessing/skinning.h"
#include "modeldoc/importing.h"
#include "modeldoc/meshmodifier.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshimport.h"
#include "modeldoc/meshnodes/skeletons.h"

#include <algorithm>
#include <set>

#define FILE_DESCRIPTION                                                                                               \
    "Reference to a content file that will resolve to one or more render meshes. (Plus additional document nodes "     \
    "such as skeleton bones etc.)"

MODEL_NODE(RenderMeshFileBase, CModelDocRenderMeshFileBase, CModelDocNode, .kind = MODELDOC_ABSTRACT)
MODEL_NODE(RenderMeshFile, CModelDocRenderMeshFile, CModelDocRenderMeshFileBase, .names = NAMES_RENDER_MESH,
           .reference = REFERENCE_RENDER_MESH, .parents = {"RenderMeshList", "BreakPieceEmbedded"}, .icon = "file",
           .description = FILE_DESCRIPTION, .traits = MODELDOC_TRAIT_7, .expands = MODELDOC_WITH_MESH_FILES)
MODEL_NODE(
    RenderMeshAppendFile, CModelDocRenderMeshAppendFile, CModelDocRenderMeshFileBase, .parents = {"RenderMeshFile"},
    .icon = "file_append",
    .description = "Reference to a content file that will append its contents to a parent render mesh file node.")
MODEL_NODE(GeoCacheMeshFile, CModelDocGeoCacheMeshFile, CModelDocRenderMeshFile, .parents = {"RenderMeshList"},
           .icon = "geo_cache_mesh_file", .description = FILE_DESCRIPTION)
MODEL_NODE(
    SkeletonFile, CModelDocSkeletonFile, CModelDocNode, .parents = {"Skeleton"}, .icon = "skeleton_file",
    .description = "Reference to a content file that will resolve to one or more bone nodes to define a skeleton.",
    .expands = MODELDOC_WITH_SKELETON_FILES)
MODEL_NODE(RenderMeshMarkup, CModelDocRenderMeshMarkup, CModelDocNode,
           .parents = {"RenderMesh", "RenderMeshFile", "AggregateRenderMesh"}, .icon = "render_mesh_markup",
           .description = "Render mesh markup data")

static constexpr int kSourceFileReference = 10;

// The bones of an imported document at the size of the model.
static CBoneList GatherScaledSkeleton(const CModelDoc& imported, float scale) {
    // The scaling is done on a separate list, so the imported document keeps the size of its file.
    // That's why callers pass the scale again for whatever else they take from it.
    CBoneList bones = GatherSkeleton(imported);
    bones.ScaleAndMirror({.m_flScale = scale});
    return bones;
}

// --- Meshes ---------------------------------------------------------------------------------------------

static bool HasLooseVertices(const CPolygonMeshData& mesh) {
    // There is one span per weight slot, indexed by the vertex's data index and not by its handle.
    // A vertex is loose when none of its slots has a weight above 0: weights of 0 and 0.5 bind it,
    // 0 and 0 don't. Without slots every vertex is loose, and without vertices the mesh has none.
    const CUtlVector<std::span<const BoneWeight_t>> weights = GetBoneWeights(mesh);
    const auto isLoose = [&](VertexHandle_t vertex) {
        const int index = mesh.m_Vertices.GetElementDataIndex(vertex);
        return std::ranges::none_of(weights, [&](const auto& slot) { return slot[index].weight > 0; });
    };
    return std::ranges::any_of(mesh.m_Vertices.GetAllHandles(), isLoose);
}

// What a character wears hangs on a bone of its scene, and only moves with it when the user wants that.
static void WarnOfLooseMeshes(const CModelDocRenderMeshFileBase& file, const CModelDoc& imported,
                              const CPolygonMeshData& mesh, CModelDocErrorList& errors) {
    CUtlVector<CModelDocNode*> animations;
    file.GetDocument()->FindNodesOfClass("AnimBase", &animations);
    // Without animations nothing would move anyway, and with every vertex weighted there is
    // nothing to warn about, so the search through the scene is skipped.
    if (animations.empty() || !HasLooseVertices(mesh)) return;
    std::set<CUtlString, NoCaseLess> moving; // bones of skins
    for (const auto* skinned : imported.GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)) {
        const CPolygonMeshData& data = *skinned->GetMeshData();
        // The binary search below needs these indices in ascending order. Bones missing from the
        // list have vertices on them and count as moving.
        const CUtlVector<int> unused = FindUnusedBones(data, 0);
        for (int i = 0; i < data.GetStringList().Count(); ++i)
            if (!std::ranges::binary_search(unused, i)) moving.insert(data.GetString(i));
    }
    const CModelDocNode* skeleton = imported.FindSingletonNode("Skeleton");
    for (const auto* place : skeleton->GetChildrenOfType<CModelDocMeshParentTransform>(ModelDocDepth::All)) {
        // Climbs from the direct parent to the nearest bone that moves a skin. If a hat hangs on
        // "hat_slot" below "head", and only "head" has weights, the warning names "head". If no
        // bone up to the root qualifies, the pointer ends as null and there is no warning.
        const CModelDocBone* bone = place->GetParentBone();
        while (bone && !moving.contains(bone->GetName())) bone = bone->GetParentBone();
        if (bone && file.GetImportFilter().Uses(place->m_sChildMeshName))
            errors.ReportWarning(&file,
                                 "\"%s\" hangs on the bone \"%s\", but doesn't move with it: switch on \"Skin Parented "
                                 "Transforms\" for that",
                                 place->m_sChildMeshName.Get(),
                                 bone->GetName());
    }
}

// Also runs for append files, which pass no target and so deliver just their mesh. It returns
// false if this file or an enabled append file can't be loaded, and that happens before the target
// is touched. Meshes that can't be joined are reported as an error, but loading goes on without
// them.
bool CModelDocRenderMeshFileBase::LoadMeshFromFile(IModelDocMeshFileLoader& context, CPolygonMeshData& mesh,
                                                   CModelDocErrorList& errors, CModelDoc* target) {
    const CModelDocCompileSource source(context, GetFileName(), GetLoadMode(), &errors);
    const CModelDoc* imported = source.GetDocument();
    if (!imported) return false;

    // Only the first markup decides about skinning, and without one it's off.
    const auto markups = GetChildrenOfType<CModelDocRenderMeshMarkup>(ModelDocDepth::All);
    const ModelDocImportSettings_t settings{
        m_ImportFilter, m_flImportScale, !markups.empty() && markups[0]->m_bSkinParentedTransforms};
    // The import itself happens inside this condition. Zero meshes are worth a warning only if the
    // file has some, since then the filter left them out; a file with bones alone passes silently.
    if (AppendImportedMeshes(mesh, *imported, settings, this, errors) == 0 &&
        !imported->GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All).empty())
        errors.ReportWarning(this, "No meshes selected");

    for (auto* file : GetChildrenOfType<CModelDocRenderMeshAppendFile>(ModelDocDepth::Folders)) {
        if (file->IsDisabledInHierarchy()) continue;
        // Loaded into a mesh of its own, so that the modifiers of the append file reach its own
        // contents and not what has been gathered so far.
        CPolygonMeshData appended;
        if (!file->LoadMeshFromFile(context, appended, errors, nullptr)) return false;
        if (!AppendPolygonMeshData(mesh, appended))
            errors.ReportError(file, "The meshes of the file can't be joined with the others");
    }

    // These are the bones of this file alone; an append file gathers its own for its modifiers,
    // and they end with its call.
    CBoneList bones = GatherScaledSkeleton(*imported, m_flImportScale);
    // An appended mesh gets the modifiers above it later, when the file that it's joined to runs
    // them on the whole. Running them here as well would apply them twice: one that doubles the
    // size would make it four times as large.
    const bool isAppended = dynamic_cast<CModelDocRenderMeshAppendFile*>(this);
    ApplyMeshModifiers(
        *this, mesh, bones, errors, isAppended ? MeshModifierScope_t::Own : MeshModifierScope_t::OwnAndAbove);
    // Comes after the modifiers, which still need the names as they are in the file. Mesh and
    // bones go in together so that their names keep matching.
    StripBonePrefixFromMesh(mesh, bones, errors);
    if (!target) return true;
    if (!settings.m_bSkinParentedTransforms) WarnOfLooseMeshes(*this, *imported, mesh, errors);

    // The bones must be in the target before the mesh is bound, because the skeleton for that is
    // gathered from the target anew. It can also hold bones that were there before this file.
    AddSkeletonBones(bones, *target, false, *imported);
    RebindMeshToSkeleton(mesh, bones, GatherSkeleton(*target));
    CopyAttachmentsBetweenDocuments(*imported, m_flImportScale, *target);
    CopyMorphControlsBetweenDocuments(*imported, *target);
    MergeMorphRules(*imported, *target, this, errors);
    return true;
}

ModelDocCompileStatus_t CModelDocRenderMeshFile::PrepareCompile(IModelDocMeshFileLoader& context,
                                                                ModelDocCompileExpansion& out) {
    CModelDoc* document = GetDocument();
    if (!document) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*document, this);
    CPolygonMeshData mesh;
    if (!LoadMeshFromFile(context, mesh, out.GetErrors(), document)) return MODELDOC_COMPILE_FAILED;

    // Loading comes first, so a file that fails leaves its node in the document.
    auto* node = out.Replace<CModelDocRenderMesh>(*this);
    if (!node) return MODELDOC_COMPILE_FAILED;
    *node->GetMeshDataForModify() = std::move(mesh);
    return out.Produce(node);
}

// Searches the markups below the node and returns the first path that isn't empty, or an empty
// string. An append file takes the answer of the nearest render mesh file above it, even if that
// is empty, and looks at its own markups only when there is no such file.
CUtlString GetMaterialSearchPath(const CModelDocNode& mesh) {
    if (dynamic_cast<const CModelDocRenderMeshAppendFile*>(&mesh)) // becomes a part of the mesh above it
        for (const CModelDocNode* above = mesh.GetParent(); above; above = above->GetParent())
            if (dynamic_cast<const CModelDocRenderMeshFile*>(above)) return GetMaterialSearchPath(*above);
    for (const auto* markup : mesh.GetChildrenOfType<CModelDocRenderMeshMarkup>(ModelDocDepth::All))
        if (!markup->m_materialSearchPath.empty()) return markup->m_materialSearchPath;
    return {};
}

// --- Skeletons ------------------------------------------------------------------------------------------

ModelDocCompileStatus_t CModelDocSkeletonFile::PrepareCompile(IModelDocMeshFileLoader& context,
                                                              ModelDocCompileExpansion& out) {
    CModelDoc* document = GetDocument();
    if (!document) return MODELDOC_COMPILE_FAILED;
    const CModelDocSourceScope scope(*document, this);
    CModelDocErrorList& errors = out.GetErrors();
    const CModelDocCompileSource source(context, m_Filename.Get(), MODELDOC_LOAD_MESHES, &errors);
    const CModelDoc* imported = source.GetDocument();
    if (!imported) return MODELDOC_COMPILE_FAILED;

    CBoneList bones = GatherScaledSkeleton(*imported, m_flImportScale);
    // Holds names but no vertices. It's here because the modifiers and the prefix stripping work
    // on a mesh along with its bones, and it's dropped once the bones have their final names.
    CPolygonMeshData mesh; // modifiers go by the names that it has
    for (const CBoneList::Bone_t& bone : bones) mesh.AddString(bone.name);
    ApplyMeshModifiers(*this, mesh, bones, errors);
    StripBonePrefixFromMesh(mesh, bones, errors);
    // The bones go straight into the document, which is the whole result: unlike a render mesh
    // file, this node isn't replaced by another here.
    AddSkeletonBones(bones, *document, true, *imported);
    return MODELDOC_COMPILE_PRODUCED;
}

// --- For the editor -------------------------------------------------------------------------------------

static CUtlString GetShownFileName(const CUtlString& path) { return K_UnqualifiedFileName(path); }

void CModelDocRenderMeshFileBase::GetCustomEditors(CUtlVector<CUtlString>& names) const {
    names.emplace_back("ImportFilterEditor");
    names.emplace_back("RelatedFiles");
}

// The file is optional: a caller that passes null still gets the kind of reference.
int CModelDocRenderMeshFileBase::GetSourceReference(CUtlString* file) const {
    if (file) *file = m_Filename;
    return kSourceFileReference;
}

bool CModelDocRenderMeshFileBase::GetDisplayText(CUtlString* text, int) const {
    *text = m_ImportFilter.Describe(m_Filename);
    return true;
}

void CModelDocRenderMeshFileBase::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFileBrowseWizardStep(steps, "Pick the source mesh file", "filename", EDIT_SOURCE_FILE, true);
}

bool CModelDocRenderMeshFile::GetPreviewTitle(CUtlString* title) const {
    title->Format("Viewing RenderMeshFile: %s", GetShownFileName(m_Filename).Get());
    return true;
}

CUtlString CModelDocRenderMeshFile::GetSuggestedName() const { return K_FileBase(m_Filename); }

// The inherited attributes have to be gathered first, as there is nothing to remove before that.
// Both tests are needed: a "filename" attribute with another kind of editor stays, and so do
// source file attributes with other names. The name is compared without regard to case.
void CModelDocGeoCacheMeshFile::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CModelDocRenderMeshFile::GetAttributes(path, attributes);
    const auto isOther = [](IBaseToolAttr* attribute) {
        return attribute->GetEditKind() == EDIT_SOURCE_FILE && K_stricmp_fast(attribute->GetName(), "filename") == 0;
    };
    std::erase_if(attributes, isOther);
}

// Fills the same "filename" key as the inherited step, but browses for geometry caches instead of
// source meshes.
void CModelDocGeoCacheMeshFile::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFileBrowseWizardStep(steps, "Pick the source geo cache file", "filename", EDIT_GEOMETRY_CACHE_FILE, true);
}

// Reports the same kind as render mesh files do, so callers can treat both alike; here too the
// file may be null.
int CModelDocSkeletonFile::GetSourceReference(CUtlString* file) const {
    if (file) *file = m_Filename;
    return kSourceFileReference;
}

bool CModelDocSkeletonFile::GetPreviewTitle(CUtlString* title) const {
    title->Format("Viewing SkeletonFile: %s", GetShownFileName(m_Filename).Get());
    return true;
}

bool CModelDocSkeletonFile::GetDisplayText(CUtlString* text, int) const {
    *text = GetShownFileName(m_Filename);
    return true;
}

void CModelDocSkeletonFile::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddFileBrowseWizardStep(steps, "Pick the source file", "filename", EDIT_SOURCE_FILE, true);
}
