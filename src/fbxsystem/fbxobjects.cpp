#include "fbxsystem/fbxobjects.h"

#include "common/contentpaths.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

void FbxObjects::Add(CFbxParseNode& node) {
    if (node.name == "Connections") {
        for (CFbxParseNode& child : node.children) {
            if (!child.name.starts_with('C') || child.values.size() < 3) continue;
            connections.push_back(&child);
            connectionsByChild[GetFbxChild(child)].push_back(&child);
            connectionsByParent[GetFbxParent(child)].push_back(&child);
        }
        return;
    }
    if (node.name == "Material") materials.push_back(&node);
    if (node.name == "Texture") textures.push_back(&node);
    if (node.name == "LayeredTexture") layeredTextures[GetFbxId(node)] = &node;
    if (node.name == "Model" && node.values.size() >= 3) models[GetFbxId(node)] = &node;
    if (node.name == "Geometry") geometries.insert(GetFbxId(node));
    for (CFbxParseNode& child : node.children) Add(child);
}

bool IsFbxPropertyList(const CFbxParseNode& node) {
    return K_stricmp_fast(node.name, "Properties70") == 0 || K_stricmp_fast(node.name, "Properties60") == 0;
}

CFbxParseNode* FindFbxProperty(CFbxParseNode& object, std::string_view name) {
    for (CFbxParseNode& list : object.children) {
        if (!IsFbxPropertyList(list)) continue;
        for (CFbxParseNode& property : list.children)
            if (!property.values.empty() && K_stricmp_fast(property.values[0].text, name) == 0) return &property;
    }
    return nullptr;
}

static std::string GetText(const CFbxParseNode& node, std::string_view childName) {
    std::string text;
    for (const CFbxParseNode& child : node.children)
        if (K_stricmp_fast(child.name, childName) == 0 && !child.values.empty()) text = child.values[0].text;
    return text;
}

std::string GetFbxTexturePath(const CFbxParseNode& texture, const std::string& scenePath) {
    const std::string path = FromScenePath(GetText(texture, "FileName")),
                      relative = GetText(texture, "RelativeFilename");
    if (relative.empty() || g_pFullFileSystem->FileExists(path.c_str())) return path;
    if (ClassifyAssetPath(path) != ASSET_PATH_EXTERNAL || ClassifyAssetPath(scenePath) != ASSET_PATH_CONTENT)
        return path;
    std::string beside = ComposeFileName(GetFileFolder(scenePath), relative);
    FixupPathName(beside, '/');
    return beside;
}
