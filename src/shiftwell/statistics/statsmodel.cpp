/*
 * Reads the document of a model and adds its geometry to the statistics tree, as one mesh node for
 * each material asset of a mesh file. GatherModel first records the skins, then loads the meshes
 * and notes which materials they show, and applies skins last, since that needs both.
 * ApplyModelSkin is also called while maps are read. If that happens before the model is loaded
 * there are no materials to go through, so only the name is kept, and GatherModel picks it up
 * later.
 */
#include "datamodel/datamodel.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "modeldoc/errorlist.h"
#include "modeldoc/gamedata/materialgroups.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modelimport/modelimport.h"
#include "morv0/logging.h"
#include "polygonmesh/facepolygon.h"
#include "shiftwell/statistics/statsgather.h"

#include <algorithm>

namespace {

// Adds the faces of one material to the node. Without positions there is nothing to measure.
void Measure(const CPolygonMeshData& mesh, int material, CStats_Base& stats) {
    const int positions = mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::Position3D);
    const int texCoords = mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::Texcoord2D);
    if (positions < 0) return;
    std::vector<Vector> corners;
    std::vector<Vector2D> cornerTexCoords;
    for (const FaceHandle_t face : mesh.GetFacesWithMaterial(material)) {
        // The buffers are shared by all faces to save allocations, so each face has to start with
        // empty ones.
        corners.clear();
        cornerTexCoords.clear();
        for (const HalfEdgeHandle_t corner : mesh.GetFaceVertices(face)) {
            // Positions belong to the vertex, but texture coordinates to the corner, as faces that
            // meet in a vertex can differ in them.
            corners.push_back(mesh.m_Vertices.GetValue<Vector>(positions, mesh.GetHalfEdgeVertex(corner)));
            cornerTexCoords.push_back(mesh.m_FaceVertices.GetValue<Vector2D>(texCoords, corner));
        }
        stats.AddPolygon(CMeshFacePolygon(corners, cornerTexCoords));
    }
}

// A node for each material of the file.
void AddMeshes(CStatsTree& tree, CStats_Base& model, CModelDocRenderMeshFile& file, const CPolygonMeshData& mesh) {
    const CUtlString searchPath = GetMaterialSearchPath(file);
    // Belongs to one file, so the same material in another file gets a node of its own.
    std::unordered_map<const IAsset*, CStats_Base*> meshes;
    for (int i = 0; i < mesh.GetMaterialCount(); ++i) {
        const MeshMaterial material = FindShownMaterial(*file.GetDocument(), mesh.GetFullMaterialName(i), searchPath);
        const IAsset* asset = g_pAssetSystem->FindAsset(material.file.c_str());
        // Faces whose material has no asset aren't counted.
        if (!asset) continue;
        CStats_Base*& stats = meshes[asset];
        if (!stats) {
            // Counts on through all files of the model: with two materials known, "crate" gives
            // "crate_3.MESH".
            const int number = int(model.skins.materials.size()) + 1;
            const std::string name = StripExtension(file.GetFileName()) + '_' + std::to_string(number) + ".MESH";
            stats = &tree.AddMesh(model, name, model.isHidden, StatsUseKind::Inherited);
            model.skins.materials.emplace_back(stats, MeshMaterial{.names = {}, .file = material.file});
        }
        // Always finds an entry, because it was added together with the node.
        auto& names = std::ranges::find(model.skins.materials, stats, &ModelSkins_t::Material_t::first)->second.names;
        names.insert(names.end(), material.names.begin(), material.names.end()); // skins replace all alike
        Measure(mesh, i, *stats);
    }
}

} // namespace

void GatherModel(CStatsTree& tree, CStats_Base& stats) {
    const CDisableUndo noUndo;
    CModelDoc document(MODELDOC_NO_UNDO);
    CUtlString error;
    if (!document.LoadFromFile(stats.asset->GetFilePath(true), &error)) {
        Warning("%s\n", error.c_str());
        stats.note = "<Not Loaded>";
        return;
    }
    const CModelDocNode& root = *document.GetRootNode();
    for (const auto* group : root.GetChildrenOfType<CModelDocMaterialGroup>(ModelDocDepth::All))
        stats.skins.skins.push_back({group->GetName(), group->m_Remaps});

    // Geometry keeps its material where the replacement doesn't exist.
    for (auto* node : root.GetChildrenOfType<CModelDocMeshModifier_MaterialReplace>(ModelDocDepth::All))
        std::erase_if(node->m_Remaps, [](const MaterialRemap_t& remap) {
            // Changes only the loaded document, which isn't saved. It has to happen before the
            // meshes are added, as FindShownMaterial gets this same document.
            return !g_pAssetSystem->FindAsset(remap.m_To.GetName().c_str());
        });

    for (auto* file : root.GetChildrenOfType<CModelDocRenderMeshFile>(ModelDocDepth::All)) {
        CPolygonMeshData mesh;
        CModelDocErrorList errors;
        // A file that fails leaves a note, and the others are still read. Messages are logged in
        // either case.
        if (file->LoadMesh(GetMeshFileLoader(), mesh, errors))
            AddMeshes(tree, stats, *file, mesh);
        else
            stats.note = "Meshes Not Loaded";
        for (const ModelDocErrorEntry_t& entry : errors.m_Errors)
            Warning("%s: %s\n", stats.name.c_str(), entry.m_Text.c_str());
    }

    // Maps that were read before have asked for these.
    std::vector<CUtlString> skins = std::exchange(stats.skins.active, {});
    // The list was emptied above because ApplyModelSkin skips names that are in it. Without a
    // request, the default skin is shown.
    if (skins.empty()) skins.emplace_back("default");
    for (const CUtlString& skin : skins) ApplyModelSkin(tree, stats, skin);
}

void ApplyModelSkin(CStatsTree& tree, CStats_Base& model, TextView name) {
    const auto isNamed = [&](const CUtlString& other) { return K_stricmp_fast(other, name) == 0; };
    // Each skin is applied once, however many entities ask for it.
    if (std::ranges::any_of(model.skins.active, isNamed)) return;
    // Kept even if the model has no such skin, or hasn't been read yet.
    model.skins.active.emplace_back(name);
    const auto skin = std::ranges::find_if(model.skins.skins, isNamed, &ModelSkins_t::Skin_t::name);
    for (const auto& [mesh, material] : model.skins.materials) {
        const MaterialRemap_t* remap =
            skin == model.skins.skins.end() ? nullptr : FindSkinRemap(skin->remaps, material);
        // Without a remap the mesh's own material is used. If "red" replaces one of two materials,
        // that mesh gets a second child and the other stays as it is.
        IAsset* asset = g_pAssetSystem->FindAsset(remap ? remap->m_To.Get() : material.file.c_str());
        if (std::ranges::find(mesh->children, asset, &CStats_Base::asset) == mesh->children.end())
            tree.AddUse(*mesh, asset, model.isHidden);
    }
}
