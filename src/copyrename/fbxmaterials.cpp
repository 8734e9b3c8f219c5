#include "copyrename/fbxmaterials.h"

#include "copyrename/names.h"
#include "fbxsystem/fbxobjects.h"

#include <algorithm>
#include <unordered_set>

namespace {

// --- Which materials count ---

bool IsMaterialUsed(const FbxObjects& scene, int64_t id) {
    const auto asChild = scene.connectionsByChild.find(id);
    if (asChild == scene.connectionsByChild.end()) return false;
    for (const CFbxParseNode* connection : asChild->second) {
        const auto found = scene.models.find(GetFbxParent(*connection));
        if (found == scene.models.end()) continue;
        const CFbxParseNode& model = *found->second;
        // Exporters leave bare stand-ins behind, which are drawn nowhere.
        const bool isStandIn = std::ranges::any_of(model.children, [](const CFbxParseNode& child) {
            return child.name == "Properties70" &&
                   std::ranges::count_if(child.children, [](auto& property) { return !property.name.empty(); }) < 2;
        });
        const FbxObjects::Nodes& parts = scene.connectionsByParent.at(found->first);
        return !isStandIn && model.values[2].text == "Mesh" && std::ranges::any_of(parts, [&](CFbxParseNode* part) {
            return GetFbxChild(*part) != 0 && scene.geometries.contains(GetFbxChild(*part));
        });
    }
    return false;
}

// Before version 7: whether it leads to the scene in a few steps.
bool IsConnectedToScene(const FbxObjects& scene, std::string_view name) {
    constexpr int kMaxSteps = 11;
    std::unordered_set<std::string_view> reached{name}, level{name};
    for (int step = 0; step < kMaxSteps && !level.empty(); ++step) {
        std::unordered_set<std::string_view> next;
        for (const CFbxParseNode* connection : scene.connections) {
            const std::string& parent = connection->values[2].text;
            if (connection->name.find("Connect") == std::string_view::npos) continue;
            if (!level.contains(connection->values[1].text)) continue;
            if (parent == "Scene") return true;
            if (reached.insert(parent).second) next.insert(parent);
        }
        level = std::move(next);
    }
    return false;
}

// --- Which file a material is ---

FbxParseValue_t* FindPathProperty(CFbxParseNode& material) {
    for (CFbxParseNode& list : material.children) {
        if (!IsFbxPropertyList(list)) continue;
        for (CFbxParseNode& property : list.children) {
            if (K_stricmp_fast(property.name, "P") != 0 || property.values.size() < 5) continue;
            const std::string& name = property.values[0].text;
            const bool isPath = K_stricmp_fast(name, "kmatPath") == 0 || K_stricmp_fast(name, "FBX_kmatPath") == 0;
            if (isPath && !property.values[4].text.empty()) return &property.values[4];
        }
    }
    return nullptr;
}

std::string GetMaterialName(std::string_view path) {
    if (const size_t classEnd = path.find("::"); classEnd != path.npos) path.remove_prefix(classEnd + 2);
    return path.empty() ? "" : NormalizeFileName(SetExtension(path, "kmat"));
}

// Those that lead to the material's colour, also through a layered texture.
void CollectMaterialTextures(const FbxObjects& scene, int64_t id, bool throughLayers,
                             std::unordered_set<int64_t>& out) {
    const auto found = scene.connectionsByParent.find(id);
    if (found == scene.connectionsByParent.end()) return;
    for (const CFbxParseNode* connection : found->second) {
        const std::vector<FbxParseValue_t>& values = connection->values;
        const bool isColor = values[0].text == "OP" && values.size() >= 4 && values[3].text == "DiffuseColor";
        if (values[0].text != "OO" && !isColor) continue;
        out.insert(GetFbxChild(*connection));
        if (throughLayers) CollectMaterialTextures(scene, GetFbxChild(*connection), false, out);
    }
}

std::string FindMaterialOfTexture(const FbxObjects& scene, int64_t materialId, const std::string& scenePath,
                                  const std::function<bool(const std::string&)>& exists) {
    std::unordered_set<int64_t> ids;
    if (materialId != 0) CollectMaterialTextures(scene, materialId, true, ids);
    for (const CFbxParseNode* texture : scene.textures) {
        if (!ids.contains(GetFbxId(*texture))) continue;
        const std::string path = GetFbxTexturePath(*texture, scenePath);
        if (path.empty()) continue;
        const std::string name = GetMaterialName(ToModRelativeName(path));
        for (const std::string& candidate : {name, ReplaceText(name, "_color.", ".")})
            if (exists(candidate)) return candidate;
    }
    return "";
}

// --- One material ---

// The names before version 7, by which others refer to the material.
void CollectMentions(const FbxObjects& scene, FbxMaterial_t& material) {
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
                                            const std::function<bool(const std::string&)>& exists) {
    const FbxObjects scene(file.root);
    const bool hasNumbers = file.version >= 7000;

    std::vector<FbxMaterial_t> materials;
    for (CFbxParseNode* node : scene.materials) {
        const size_t nameIndex = hasNumbers ? 1 : 0;
        if (node->values.size() <= nameIndex || node->values[0].isString == hasNumbers) continue;
        FbxParseValue_t& name = node->values[nameIndex];
        if (!(hasNumbers ? IsMaterialUsed(scene, GetFbxId(*node)) : IsConnectedToScene(scene, name.text))) continue;

        FbxMaterial_t& material = materials.emplace_back();
        material.names = {&name};
        if (!hasNumbers) CollectMentions(scene, material);
        material.pathProperty = FindPathProperty(*node);
        if (material.pathProperty) {
            material.path = NormalizeFileName(material.pathProperty->text);
            continue;
        }
        const std::string byName = GetMaterialName(name.text);
        const std::string byTexture = FindMaterialOfTexture(scene, hasNumbers ? GetFbxId(*node) : 0, scenePath, exists);
        const bool isTexture = !byTexture.empty() && !exists(byName);
        material.path = isTexture ? byTexture : byName;
        material.alternateName = isTexture ? byName : byTexture;
        if (material.alternateName == material.path) material.alternateName.clear();
    }
    return materials;
}
