/*
 * Works out which material file each used material of an FBX scene stands for. ListFbxMaterials
 * walks the material nodes, skips those that are not in use, and then goes by a path property or,
 * without one, by the name and the textures. From version 7000 on objects are linked by numeric
 * id, before that by name, so the use check and the place of the name differ. The results hold
 * pointers into the parse tree of `file`, through which a new path can be written; they are valid
 * as long as that tree is neither destroyed nor restructured.
 */
#include "copyrename/fbxmaterials.h"

#include "common/meshmaterials.h"
#include "copyrename/names.h"
#include "fbxsystem/fbxsystem.h"

#include <algorithm>
#include <unordered_set>

namespace {

// --- Which materials count ---

// By any object that has faces, since models show them all.
bool IsMaterialUsed(const FbxObjects& scene, int64_t id) {
    const auto asChild = scene.connectionsByChild.find(id);
    if (asChild == scene.connectionsByChild.end()) return false;
    return std::ranges::any_of(asChild->second, [&](const CFbxParseNode* connection) {
        const int64_t model = GetFbxParent(*connection);
        return scene.models.contains(model) &&
               std::ranges::any_of(scene.connectionsByParent.at(model), [&](const CFbxParseNode* part) {
                   return GetFbxChild(*part) != 0 && scene.geometries.contains(GetFbxChild(*part));
               });
    });
}

// Before version 7: whether it leads to the scene in a few steps.
bool IsConnectedToScene(const FbxObjects& scene, std::string_view name) {
    constexpr int kMaxSteps = 11;
    std::unordered_set<std::string_view> reached{name}, level{name};
    // Goes up one level of parents per step. For a material below a model below "Scene", step 0
    // finds the model and step 1 returns true.
    for (int step = 0; step < kMaxSteps && !level.empty(); ++step) {
        std::unordered_set<std::string_view> next;
        for (const CFbxParseNode* connection : scene.connections) {
            const std::string& parent = connection->values[2].text;
            if (connection->name.find("Connect") == std::string_view::npos) continue;
            if (!level.contains(connection->values[1].text)) continue;
            if (parent == "Scene") return true;
            // A parent seen before is not followed again, so a loop of connections runs dry.
            if (reached.insert(parent).second) next.insert(parent);
        }
        level = std::move(next);
    }
    return false;
}

// --- One material ---

// The names before version 7, by which others refer to the material.
void CollectMentions(const FbxObjects& scene, FbxMaterial_t& material) {
    // Must be the material's own name, set by the caller. This refers to the value, not to the
    // slot in `names`, so that vector may grow below.
    const FbxParseValue_t& name = *material.names[0];
    for (CFbxParseNode* connection : scene.connections)
        for (FbxParseValue_t& value : connection->values) {
            const bool isMaterial =
                value.before.ends_with("Material::") || (!name.after.empty() && value.after == name.after);
            if (isMaterial && value.text == name.text) material.names.push_back(&value);
        }
}

} // namespace

std::vector<FbxMaterial_t> ListFbxMaterials(FbxFile& file, const std::string& scenePath,
                                            const std::function<bool(const std::string&)>& isMoved) {
    CDmFbxSerializer files;
    files.m_IsMovedMaterial = isMoved;
    const FbxObjects scene(file.root);
    const bool hasNumbers = file.version >= 7000;

    std::vector<FbxMaterial_t> materials;
    for (CFbxParseNode* node : scene.materials) {
        const size_t nameIndex = hasNumbers ? 1 : 0;
        // A node must fit its version: from 7000 on a number comes first and the name second,
        // before that the name comes first.
        if (node->values.size() <= nameIndex || node->values[0].isString == hasNumbers) continue;
        FbxParseValue_t& name = node->values[nameIndex];
        if (!(hasNumbers ? IsMaterialUsed(scene, GetFbxId(*node)) : IsConnectedToScene(scene, name.text))) continue;

        FbxMaterial_t& material = materials.emplace_back();
        material.names = {&name};
        if (!hasNumbers) CollectMentions(scene, material);
        material.pathProperty = FindFbxMaterialPath(*node);
        material.meshName = material.pathProperty ? material.pathProperty->text : name.text;
        const std::vector<std::string> names = GetMeshMaterialNames(material.meshName);
        material.path = names.empty() ? "" : names.front();
        // A path property settles the matter: neither alternates nor missed files are looked for.
        if (material.pathProperty) continue;
        CUtlString byName, byTexture;
        // Asked even if the name wins below, since the answer then becomes the alternate.
        files.GetMaterialPathFromTextures(&byTexture, scene, scenePath, *node, &material.missed);
        if (files.FindMaterialByName(&byName, name.text, &material.missed)) {
            material.path = byName;
            material.alternateName = byTexture;
        } else if (!byTexture.empty()) {
            material.alternateName = material.path;
            material.meshName = JoinMeshMaterialNames(name.text, byTexture);
            material.path = byTexture;
        }
        if (material.alternateName == material.path) material.alternateName.clear();
    }
    return materials;
}
