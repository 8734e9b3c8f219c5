#include "fbxsystem/fbxsystem.h"

#include "common/contentpaths.h"
#include "common/resourcename.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/logging.h"

#include <algorithm>

static const LoggingChannelID_t LOG_FBX = LoggingSystem_RegisterLoggingChannel("FbxSystem");

// --- Reading --------------------------------------------------------------------------------------------

static int GetTimeMode(FbxFile& file) {
    constexpr int kThirtyFrames = 6;
    for (CFbxParseNode& node : file.root.children) {
        const CFbxParseNode* property = node.name == "GlobalSettings" ? FindFbxProperty(node, "TimeMode") : nullptr;
        if (property && property->values.size() >= 5) return int(property->values[4].number);
    }
    return kThirtyFrames;
}

std::unique_ptr<FbxScene> CDmFbxSerializer::ReadFbx(const std::string& path, int* timeMode) const {
    auto scene = std::make_unique<FbxScene>();
    std::string error = "it can't be opened";
    std::optional<FbxFile> file;
    CUtlBuffer buffer;
    if (g_pFullFileSystem && g_pFullFileSystem->ReadFile(path.c_str(), nullptr, buffer)) {
        scene->bytes = buffer.View();
        file = ReadFbxFile(scene->bytes, &error);
    }
    if (!file) {
        LoggingSystem_Log(LOG_FBX,
                          LogSeverity::Warning,
                          "Warning! Couldn't import specified file as FBX \"%s\": %s\n",
                          path.c_str(),
                          error.c_str());
        return nullptr;
    }
    scene->path = path;
    scene->file = std::move(*file);
    scene->objects.Add(scene->file.root);
    if (timeMode) *timeMode = GetTimeMode(scene->file);
    return scene;
}

// --- Materials ------------------------------------------------------------------------------------------

static std::string GetMaterialResourceName(TextView name) {
    return LowerText(ComposeResourceFileName(name, ResourceType("kmat")));
}

bool CDmFbxSerializer::FindMaterialByName(CUtlString* out, TextView name, CUtlVector<CUtlString>* tried) const {
    if (name.empty()) return false;
    const auto find = [&](const std::string& resource, ResourceFile kind) {
        if (K_IsAbsolutePath(resource) || !ResolveResourceFile(resource, kind)) return false;
        *out = resource;
        return true;
    };
    const std::string resource = GetMaterialResourceName(name);
    if (find(resource, ResourceFile::Source) || find(resource, ResourceFile::Compiled)) return true;
    tried->push_back(resource);
    for (const ResourceFile kind : {ResourceFile::Source, ResourceFile::Compiled})
        for (const CUtlString& folder : m_MaterialFolders) {
            const std::string inFolder = GetMaterialResourceName(ComposeFileName(folder, name));
            if (find(inFolder, kind)) return true;
            if (kind == ResourceFile::Compiled) tried->push_back(inFolder);
        }
    return false;
}

bool CDmFbxSerializer::GetMaterialPathFromTexture(CUtlString* out, const FbxScene& scene, const CFbxParseNode& texture,
                                                  CUtlVector<CUtlString>* tried) const {
    std::string path = GetFbxTexturePath(texture, scene.path);
    if (path.empty()) return false;
    if (!K_UnicodeValidate(path)) path = K_UnicodeRepair(path);
    if (K_IsAbsolutePath(path))
        if (const std::optional<ModPath_t> mod = SplitPathAtGameOrContentFolder(path)) path = mod->rest;
    const std::string name = GetMaterialResourceName(StripExtension(path));
    if (FindMaterialByName(out, name, tried)) return true;
    const size_t suffix = name.find("_color.");
    return suffix != name.npos && FindMaterialByName(out, name.substr(0, suffix) + ".kmat", tried);
}

// Those of the material's colour: the layers when there are any, else the textures that are connected directly.
static FbxObjects::Nodes GetColorTextures(const FbxObjects& objects, int64_t material) {
    const auto getSources = [&](int64_t parent, bool isMaterial) {
        std::vector<int64_t> sources;
        const auto found = objects.connectionsByParent.find(parent);
        if (found == objects.connectionsByParent.end()) return sources;
        for (const CFbxParseNode* connection : found->second) {
            const std::vector<FbxParseValue_t>& values = connection->values;
            const bool isColor = values[0].text == "OP" && values.size() >= 4 && values[3].text == "DiffuseColor";
            if (!isMaterial || isColor) sources.push_back(GetFbxChild(*connection));
        }
        return sources;
    };
    std::vector<int64_t> sources = getSources(material, true), layers;
    for (const int64_t source : sources)
        if (objects.layeredTextures.contains(source))
            for (const int64_t layer : getSources(source, false)) layers.push_back(layer);
    const bool isLayered =
        std::ranges::any_of(sources, [&](int64_t id) { return objects.layeredTextures.contains(id); });

    FbxObjects::Nodes textures;
    for (const int64_t source : isLayered ? layers : sources)
        for (CFbxParseNode* texture : objects.textures)
            if (GetFbxId(*texture) == source) textures.push_back(texture);
    return textures;
}

bool CDmFbxSerializer::GetMaterialPath(CUtlString* out, const FbxScene& scene, CFbxParseNode* material,
                                       CUtlVector<CUtlString>* tried) const {
    if (!material) {
        tried->push_back("null FbxMaterial");
        return false;
    }
    const auto name = std::ranges::find(material->values, true, &FbxParseValue_t::isString);
    const std::string fullName = name == material->values.end() ? "" : name->text;
    for (const char* propertyName : {"kmatPath", "FBX_kmatPath"}) {
        const CFbxParseNode* property = FindFbxProperty(*material, propertyName);
        if (!property) continue;
        const bool isText = property->values.size() >= 5 && property->values[4].isString;
        if (isText && !property->values[4].text.empty()) {
            *out = property->values[4].text;
            FixSlashes(*out);
            return true;
        }
        tried->push_back(CUtlString::CreateFormatted("FBXSurfaceMaterial( %s ).%s found but %s",
                                                     fullName.c_str(),
                                                     propertyName,
                                                     isText ? "empty" : "not a string attribute"));
    }
    const size_t namespaceEnd = fullName.rfind("::");
    if (FindMaterialByName(out, namespaceEnd == fullName.npos ? fullName : fullName.substr(namespaceEnd + 2), tried))
        return true;
    // Before version 7 textures aren't connected by numbers.
    if (scene.file.version < 7000) return false;
    return std::ranges::any_of(GetColorTextures(scene.objects, GetFbxId(*material)), [&](const CFbxParseNode* texture) {
        return GetMaterialPathFromTexture(out, scene, *texture, tried);
    });
}
