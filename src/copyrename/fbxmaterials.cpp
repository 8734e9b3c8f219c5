#include "copyrename/fbxmaterials.h"

#include "copyrename/names.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

// From version 7 on objects are known by numbers, before by their names.

namespace {

using Nodes = std::vector<CFbxParseNode*>;

struct Scene {
    Nodes materials, textures;
    std::unordered_map<int64_t, CFbxParseNode*> models;
    std::unordered_set<int64_t> geometries;

    // Each holds a kind, a child, its parent, and for "OP" the parent's property.
    Nodes connections;
    std::unordered_map<int64_t, Nodes> connectionsByChild, connectionsByParent;
};

int64_t GetId(const CFbxParseNode& node) { return node.values.empty() ? 0 : node.values[0].number; }
int64_t GetChild(const CFbxParseNode& connection) { return connection.values[1].number; }
int64_t GetParent(const CFbxParseNode& connection) { return connection.values[2].number; }

void ClassifyFbxNodes(CFbxParseNode& node, Scene& scene) {
    if (node.name == "Connections") {
        for (CFbxParseNode& child : node.children) {
            if (!child.name.starts_with('C') || child.values.size() < 3) continue;
            scene.connections.push_back(&child);
            scene.connectionsByChild[GetChild(child)].push_back(&child);
            scene.connectionsByParent[GetParent(child)].push_back(&child);
        }
        return;
    }
    if (node.name == "Material") scene.materials.push_back(&node);
    if (node.name == "Texture") scene.textures.push_back(&node);
    if (node.name == "Model" && node.values.size() >= 3) scene.models[GetId(node)] = &node;
    if (node.name == "Geometry") scene.geometries.insert(GetId(node));
    for (CFbxParseNode& child : node.children) ClassifyFbxNodes(child, scene);
}

bool IsPropertyList(const CFbxParseNode& node) {
    return K_stricmp_fast(node.name, "Properties70") == 0 || K_stricmp_fast(node.name, "Properties60") == 0;
}

// --- Which materials count ---

bool IsMaterialUsed(const Scene& scene, int64_t id) {
    const auto asChild = scene.connectionsByChild.find(id);
    if (asChild == scene.connectionsByChild.end()) return false;
    for (const CFbxParseNode* connection : asChild->second) {
        const auto found = scene.models.find(GetParent(*connection));
        if (found == scene.models.end()) continue;
        const CFbxParseNode& model = *found->second;
        // Exporters leave bare stand-ins behind, which are drawn nowhere.
        const bool isStandIn = std::ranges::any_of(model.children, [](const CFbxParseNode& child) {
            return child.name == "Properties70" &&
                   std::ranges::count_if(child.children, [](auto& property) { return !property.name.empty(); }) < 2;
        });
        const Nodes& parts = scene.connectionsByParent.at(found->first);
        return !isStandIn && model.values[2].text == "Mesh" && std::ranges::any_of(parts, [&](CFbxParseNode* part) {
            return GetChild(*part) != 0 && scene.geometries.contains(GetChild(*part));
        });
    }
    return false;
}

// Before version 7: whether it leads to the scene in a few steps.
bool IsConnectedToScene(const Scene& scene, std::string_view name) {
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
        if (!IsPropertyList(list)) continue;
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
void CollectMaterialTextures(const Scene& scene, int64_t id, bool throughLayers, std::unordered_set<int64_t>& out) {
    const auto found = scene.connectionsByParent.find(id);
    if (found == scene.connectionsByParent.end()) return;
    for (const CFbxParseNode* connection : found->second) {
        const std::vector<FbxParseValue_t>& values = connection->values;
        const bool isColor = values[0].text == "OP" && values.size() >= 4 && values[3].text == "DiffuseColor";
        if (values[0].text != "OO" && !isColor) continue;
        out.insert(GetChild(*connection));
        if (throughLayers) CollectMaterialTextures(scene, GetChild(*connection), false, out);
    }
}

std::string GetText(const CFbxParseNode& node, std::string_view childName) {
    std::string text;
    for (const CFbxParseNode& child : node.children)
        if (K_stricmp_fast(child.name, childName) == 0 && !child.values.empty()) text = child.values[0].text;
    return text;
}

// Where the texture is on this machine.
std::string GetTexturePath(const CFbxParseNode& texture, const std::string& scenePath) {
    const std::string path = GetText(texture, "FileName"), relative = GetText(texture, "RelativeFilename");
    if (relative.empty() || g_pFullFileSystem->FileExists(path.c_str())) return path;
    if (ClassifyAssetPath(path) != ASSET_PATH_EXTERNAL || ClassifyAssetPath(scenePath) != ASSET_PATH_CONTENT)
        return path;
    std::string beside = ComposeFileName(GetFileFolder(scenePath), relative);
    FixupPathName(beside, '/');
    return beside;
}

std::string FindMaterialOfTexture(const Scene& scene, int64_t materialId, const std::string& scenePath,
                                  const std::function<bool(const std::string&)>& exists) {
    std::unordered_set<int64_t> ids;
    if (materialId != 0) CollectMaterialTextures(scene, materialId, true, ids);
    for (const CFbxParseNode* texture : scene.textures) {
        if (!ids.contains(GetId(*texture))) continue;
        const std::string path = GetTexturePath(*texture, scenePath);
        if (path.empty()) continue;
        const std::string name = GetMaterialName(ToModRelativeName(path));
        for (const std::string& candidate : {name, ReplaceText(name, "_color.", ".")})
            if (exists(candidate)) return candidate;
    }
    return "";
}

// --- One material ---

// The names before version 7, by which others refer to the material.
void CollectMentions(const Scene& scene, FbxMaterial_t& material) {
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
    Scene scene;
    ClassifyFbxNodes(file.root, scene);
    const bool hasNumbers = file.version >= 7000;

    std::vector<FbxMaterial_t> materials;
    for (CFbxParseNode* node : scene.materials) {
        const size_t nameIndex = hasNumbers ? 1 : 0;
        if (node->values.size() <= nameIndex || node->values[0].isString == hasNumbers) continue;
        FbxParseValue_t& name = node->values[nameIndex];
        if (!(hasNumbers ? IsMaterialUsed(scene, GetId(*node)) : IsConnectedToScene(scene, name.text))) continue;

        FbxMaterial_t& material = materials.emplace_back();
        material.names = {&name};
        if (!hasNumbers) CollectMentions(scene, material);
        material.pathProperty = FindPathProperty(*node);
        if (material.pathProperty) {
            material.path = NormalizeFileName(material.pathProperty->text);
            continue;
        }
        const std::string byName = GetMaterialName(name.text);
        const std::string byTexture = FindMaterialOfTexture(scene, hasNumbers ? GetId(*node) : 0, scenePath, exists);
        const bool isTexture = !byTexture.empty() && !exists(byName);
        material.path = isTexture ? byTexture : byName;
        material.alternateName = isTexture ? byName : byTexture;
        if (material.alternateName == material.path) material.alternateName.clear();
    }
    return materials;
}
