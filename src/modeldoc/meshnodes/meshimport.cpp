/*
 * Picks meshes out of an imported document by an import filter and joins them into one polygon
 * mesh. AppendImportedMeshes drives the rest: it selects the meshes, gathers the transforms they
 * hung from if the settings ask for it, collects a copy of each mesh in a temporary one, scales
 * that and adds it to the caller's mesh. The mesh data of the imported document stays as it was,
 * but bones in it may be flagged to be kept, and that flag is set only once this has run.
 */
#include "modeldoc/meshnodes/meshimport.h"

#include "meshprocessing/appendmesh.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/skinning.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/skeletons.h"

#include <algorithm>
#include <map>

CLASS(ModelDocImportFilter_t, void)

bool ModelDocImportFilter_t::IsException(TextView name) const {
    return std::ranges::any_of(m_Exceptions, [&](const CUtlString& other) { return K_stricmp_fast(other, name) == 0; });
}

CUtlString ModelDocImportFilter_t::Describe(const CUtlString& path) const {
    const CUtlString file = K_UnqualifiedFileName(path);
    const int count = m_Exceptions.Count();
    if (!m_bExcludeByDefault && count == 0) return file;
    if (!m_bExcludeByDefault) return CUtlString::CreateFormatted("%s: Excluding %d parts", file.Get(), count);
    // The numbers count the listed names, not meshes found in the file. With "only these", one
    // name gives "crate.fbx: wheel", three give "crate.fbx: 3 parts", and an empty list gives
    // "crate.fbx: 0 parts".
    if (count == 1) return CUtlString::CreateFormatted("%s: %s", file.Get(), m_Exceptions[0].Get());
    return CUtlString::CreateFormatted("%s: %d parts", file.Get(), count);
}

// --- Which meshes ---------------------------------------------------------------------------------------

CUtlVector<CModelDocMesh*> SelectImportedMeshes(const ModelDocImportFilter_t& filter, const CModelDoc& imported,
                                                const CModelDocNode* node, CModelDocErrorList* errors) {
    CUtlVector<CModelDocMesh*> selected;
    std::map<CUtlString, CUtlString, NoCaseLess> renamed; // names that were given to several meshes
    for (CModelDocMesh* mesh : imported.GetRootNode()->GetChildrenOfType<CModelDocMesh>(ModelDocDepth::All)) {
        // A listed source name decides before the node's name is looked at. If "wheel" is listed
        // and the nodes wheel and wheel_1 both have that source name, both are dropped by "all but
        // these" and both taken by "only these".
        const bool bySourceName = mesh->HasSourceName() && filter.IsException(mesh->GetSourceName());
        if (bySourceName) {
            // The map ignores letter case, so "Wheel" and "wheel" share one entry and lead to one
            // warning that lists all their nodes.
            CUtlString& names = renamed[mesh->GetSourceName()];
            if (!names.empty()) names += ", ";
            names += mesh->GetName();
        }
        if (bySourceName ? filter.m_bExcludeByDefault : filter.Uses(mesh->GetName())) selected.push_back(mesh);
    }
    if (errors)
        for (const auto& [sourceName, names] : renamed)
            errors->ReportWarning(
                node, "Mesh Filter Affects Duplicate Input Mesh Names, %s -> %s", sourceName.Get(), names.Get());
    return selected;
}

// --- Meshes without skinning ----------------------------------------------------------------------------

using MeshParents = std::map<CUtlString, CModelDocMeshParentTransform*, NoCaseLess>; // by the name of the mesh

// Messages are about the node of the file: the imported document is gone when somebody reads them.
static MeshParents GatherMeshParents(const CModelDoc& imported, const CModelDocNode* node, CModelDocErrorList& errors) {
    MeshParents parents;
    const CModelDocNode* skeleton = imported.FindSingletonNode("Skeleton");
    // With no skeleton the map stays empty, and SkinToParent then returns meshes unchanged.
    if (!skeleton) return parents;
    // The first transform for a mesh name wins; a later one is reported and ignored.
    for (auto* transform : skeleton->GetChildrenOfType<CModelDocMeshParentTransform>(ModelDocDepth::All))
        if (transform->m_sChildMeshName.empty())
            errors.ReportWarning(node, "Child Mesh Mesh cannot be empty");
        else if (!parents.try_emplace(transform->m_sChildMeshName, transform).second)
            errors.ReportError(node, "Duplicate child mesh name");
    return parents;
}

// The mesh as it is, or skinned to what it was attached to.
static CPolygonMeshData SkinToParent(const CModelDocMesh& source, const MeshParents& parents, const CModelDocNode* node,
                                     CModelDocErrorList& errors) {
    // A copy, so that skinning never reaches the imported mesh. The node must have mesh data.
    CPolygonMeshData mesh = *source.GetMeshData();
    // Files may have several meshes of one name, while the names of their nodes differ.
    auto found = parents.find(std::string_view(source.GetName()));
    // The node's name is the more exact one and goes first. By source name, several meshes may end
    // up on the same transform.
    if (found == parents.end()) found = parents.find(std::string_view(source.GetSourceName()));
    if (found == parents.end()) return mesh;
    const bool wasSkinnedByImporter =
        source.HasDynamicAttribute("__autoskinned") && source.GetDynamicAttributes().GetMemberBool("__autoskinned");
    // Skinning that came with the file is kept, with a warning; only skinning flagged as the
    // importer's own is replaced.
    if (mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::BoneIndexAndWeight) >= 0 && !wasSkinnedByImporter) {
        errors.ReportWarning(node, "Unexpected skinning defined on mesh %s", source.GetSourceName());
        return mesh;
    }
    // The vertices will hang on this bone alone, so it must not be dropped. This writes to the
    // imported document, although callers pass it as const.
    found->second->Set(&CModelDocBone::m_bDoNotDiscard, true);
    SkinAllVerticesToBone(mesh, found->second->GetName());
    return mesh;
}

int AppendImportedMeshes(CPolygonMeshData& mesh, const CModelDoc& imported, const ModelDocImportSettings_t& settings,
                         const CModelDocNode* node, CModelDocErrorList& errors) {
    const CUtlVector<CModelDocMesh*> selected = SelectImportedMeshes(settings.m_Filter, imported, node, &errors);
    MeshParents parents;
    if (settings.m_bSkinParentedTransforms) parents = GatherMeshParents(imported, node, errors);
    // Collected apart from the caller's mesh so that the scale touches new vertices only: at scale
    // 0.5 an added vertex at x = 10 ends at 5, while those already in the mesh stay put.
    CPolygonMeshData added;
    for (CModelDocMesh* source : selected)
        if (!AppendPolygonMeshData(added, SkinToParent(*source, parents, node, errors)))
            errors.ReportError(node, "Mesh '%s' can't be joined with the others of the file", source->GetName());
    if (settings.m_flScale != 1) {
        matrix3x4_t matrix;
        SetScaleMatrix(settings.m_flScale, settings.m_flScale, settings.m_flScale, matrix);
        TransformPolygonMeshData(added, matrix);
    }
    if (!AppendPolygonMeshData(mesh, added))
        errors.ReportError(node, "The meshes of the file can't be joined with the others");
    // Meshes that failed to join are counted too; 0 means that the filter left nothing.
    return selected.Count();
}
