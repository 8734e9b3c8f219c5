/*
 * Indexes the records of an FBX tree in one walk and then answers questions about materials from
 * that index: which path a material names, which textures give its colour, and where a texture's
 * file lies. The index holds pointers into the tree, so the tree must outlive it and must not
 * move. Objects with numbers are looked up through the connection maps, while those known by text
 * need passes over all connections. The choice between the two is made from the first value of the
 * material itself.
 */
#include "fbxsystem/fbxobjects.h"

#include "common/contentpaths.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

#include <algorithm>

void FbxObjects::Add(CFbxParseNode& node) {
    if (node.name == "Connections") {
        for (CFbxParseNode& child : node.children) {
            // A kind, a child and a parent must be there, because GetFbxChild and GetFbxParent
            // read values 1 and 2 without checking. Testing just the first letter accepts both "C"
            // and "Connect".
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
    // When an id occurs twice the later record replaces the earlier one, as with layered textures.
    if (node.name == "Model" && node.values.size() >= 3) models[GetFbxId(node)] = &node;
    if (node.name == "Geometry") geometries.insert(GetFbxId(node));
    for (CFbxParseNode& child : node.children) Add(child);
}

// Before version 7 objects have no numbers.
static bool IsNamedByText(const CFbxParseNode& object) { return !object.values.empty() && object.values[0].isString; }

// The name of the list depends on the file's version, and so does the place of the value in its
// records, which FindFbxMaterialPath allows for.
bool IsFbxPropertyList(const CFbxParseNode& node) {
    return K_stricmp_fast(node.name, "Properties70") == 0 || K_stricmp_fast(node.name, "Properties60") == 0;
}

// Looks through the object's own lists only, not those of objects below it, and ignores case. The
// first match wins, and a record that is returned has at least one value.
CFbxParseNode* FindFbxProperty(CFbxParseNode& object, std::string_view name) {
    for (CFbxParseNode& list : object.children) {
        if (!IsFbxPropertyList(list)) continue;
        for (CFbxParseNode& property : list.children)
            if (!property.values.empty() && K_stricmp_fast(property.values[0].text, name) == 0) return &property;
    }
    return nullptr;
}

// --- What belongs to a material -------------------------------------------------------------------------

FbxParseValue_t* FindFbxMaterialPath(CFbxParseNode& material, std::vector<const CFbxParseNode*>* empty) {
    // An empty first property doesn't end the search. It is noted in `empty` even if the second
    // one then yields a path.
    for (const char* name : {"kmatPath", "FBX_kmatPath"}) {
        CFbxParseNode* property = FindFbxProperty(material, name);
        if (!property) continue;
        // Older files have one text less before the value.
        const size_t index = IsNamedByText(material) ? 3 : 4;
        // With numbered objects the record needs at least 5 values and the path is the one at
        // index 4; with named ones 4 are enough and it is at index 3.
        FbxParseValue_t* value = property->values.size() > index ? &property->values[index] : nullptr;
        if (value && value->isString && !value->text.empty()) return value;
        if (empty) empty->push_back(property);
    }
    return nullptr;
}

// The kind can stand on either side of the name: as "Material::" in front of it, or as "Material"
// behind it.
static bool IsOfKind(const FbxParseValue_t& object, std::string_view kind) {
    return object.before.ends_with(std::string(kind) + "::") || object.after.ends_with(kind);
}

static FbxObjects::Nodes GetColorTexturesByName(const FbxObjects& objects, const std::string& material) {
    // The models that have this material and no other.
    std::unordered_map<std::string_view, int> materialCounts;
    std::unordered_set<std::string_view> models;
    for (const CFbxParseNode* connection : objects.connections) {
        const FbxParseValue_t &child = connection->values[1], &parent = connection->values[2];
        if (!IsOfKind(child, "Material")) continue;
        // Materials of all names are counted here, not just the wanted one. A model connected to
        // materials A and B reaches 2, so a texture on that model is given to neither, as nothing
        // tells whose it is.
        ++materialCounts[parent.text];
        if (child.text == material) models.insert(parent.text);
    }
    FbxObjects::Nodes textures;
    // This needs a second pass, since the counts are final only after all connections have been
    // seen.
    for (const CFbxParseNode* connection : objects.connections) {
        const FbxParseValue_t &child = connection->values[1], &parent = connection->values[2];
        if (!IsOfKind(child, "Texture")) continue;
        const bool isOfMaterial = IsOfKind(parent, "Material") && parent.text == material;
        if (!isOfMaterial && !(models.contains(parent.text) && materialCounts[parent.text] == 1)) continue;
        // Names needn't be unique, so each texture with this name is added. One that is connected
        // to both the material and its model is added twice.
        for (CFbxParseNode* texture : objects.textures)
            if (!texture->values.empty() && texture->values[0].text == child.text) textures.push_back(texture);
    }
    return textures;
}

FbxObjects::Nodes GetFbxColorTextures(const FbxObjects& objects, const CFbxParseNode& material) {
    if (IsNamedByText(material)) return GetColorTexturesByName(objects, material.values[0].text);
    const auto getSources = [&](int64_t parent, bool isMaterial) {
        std::vector<int64_t> sources;
        const auto found = objects.connectionsByParent.find(parent);
        if (found == objects.connectionsByParent.end()) return sources;
        for (const CFbxParseNode* connection : found->second) {
            const std::vector<FbxParseValue_t>& values = connection->values;
            // Of a material's children only those joined to its DiffuseColor property count, so a
            // texture on another property is dropped. For a layered texture every child is taken
            // as a layer.
            const bool isColor = values[0].text == "OP" && values.size() >= 4 && values[3].text == "DiffuseColor";
            if (!isMaterial || isColor) sources.push_back(GetFbxChild(*connection));
        }
        return sources;
    };
    std::vector<int64_t> sources = getSources(GetFbxId(material), true), layers;
    for (const int64_t source : sources)
        if (objects.layeredTextures.contains(source))
            for (const int64_t layer : getSources(source, false)) layers.push_back(layer);
    const bool isLayered =
        std::ranges::any_of(sources, [&](int64_t id) { return objects.layeredTextures.contains(id); });

    FbxObjects::Nodes textures;
    // Once there is a layered texture, directly connected ones are left out, even if it has no
    // layers. The result keeps the order of the connections, and ids that belong to no texture
    // drop out.
    for (const int64_t source : isLayered ? layers : sources)
        for (CFbxParseNode* texture : objects.textures)
            if (GetFbxId(*texture) == source) textures.push_back(texture);
    return textures;
}

// When several children have this name the last one with a value wins. The text is empty if there
// is none.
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
    // The search beside the scene is only for a path outside the known folders, and only if the
    // scene itself lies in content. Otherwise the path is returned although no such file was
    // found.
    if (ClassifyAssetPath(path) != ASSET_PATH_EXTERNAL || ClassifyAssetPath(scenePath) != ASSET_PATH_CONTENT)
        return path;
    // A scene "models/a/b.fbx" with the relative name "tex/wood.png" leads to
    // "models/a/tex/wood.png". Whether that file exists is left to the caller.
    std::string beside = ComposeFileName(GetFileFolder(scenePath), relative);
    FixupPathName(beside, '/');
    return beside;
}
