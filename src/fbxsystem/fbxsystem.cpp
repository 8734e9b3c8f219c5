/*
 * Loads an FBX file into a scene with an index of its objects, and finds the material file that
 * each material of the scene stands for. GetMaterialPath asks three sources in turn: a path among
 * the material's properties, its name, and the names of its colour textures. The last two both end
 * in FindMaterialByName, which looks for source files and compiled ones. On the way `tried`
 * gathers what failed, so that a caller can report it, and `out` is written only on success.
 */
#include "fbxsystem/fbxsystem.h"

#include "common/contentpaths.h"
#include "common/meshmaterials.h"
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
        // Only records directly below the root are looked at. The value is at index 4, so a
        // shorter record is passed over and the default of 6 remains.
        const CFbxParseNode* property = node.name == "GlobalSettings" ? FindFbxProperty(node, "TimeMode") : nullptr;
        if (property && property->values.size() >= 5) return int(property->values[4].number);
    }
    return kThirtyFrames;
}

std::unique_ptr<FbxScene> CDmFbxSerializer::ReadFbx(const std::string& path, int* timeMode) const {
    auto scene = std::make_unique<FbxScene>();
    // This text stands for a file that can't be read; ReadFbxFile gets the string to put its own
    // reason there.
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
    // The index keeps pointers to nodes, so it is built only when the tree has reached its final
    // place in the scene. The scene is on the heap, and returning it doesn't move the tree.
    scene->objects.Add(scene->file.root);
    if (timeMode) *timeMode = GetTimeMode(scene->file);
    return scene;
}

// --- Materials ------------------------------------------------------------------------------------------

bool CDmFbxSerializer::FindMaterialByName(CUtlString* out, TextView name, CUtlVector<CUtlString>* tried) const {
    const auto find = [&](TextView searched, ResourceFile kind) {
        const MeshMaterial material = FindMeshMaterial(searched, {}, [&](const std::string& file) {
            // A moved material counts as found without looking for its file, but only as a source.
            const bool isMoved = m_IsMovedMaterial && kind == ResourceFile::Source && m_IsMovedMaterial(file);
            return isMoved || ResolveResourceFile(file, kind);
        });
        if (material.hasFile) *out = material.file;
        // A failed source search adds nothing, because the compiled search for the same name
        // follows and would list the names again. On a hit the last name is the one found and is
        // left out: of a, b and c with c found, a and b are added.
        if (material.hasFile || kind == ResourceFile::Compiled)
            tried->insert(tried->end(), material.names.begin(), material.names.end() - material.hasFile);
        return material.hasFile;
    };
    if (find(name, ResourceFile::Source) || find(name, ResourceFile::Compiled)) return true;
    // The kind is the outer loop, so a source file in the last folder is preferred to a compiled
    // one in the first.
    for (const ResourceFile kind : {ResourceFile::Source, ResourceFile::Compiled})
        for (const CUtlString& folder : m_MaterialFolders)
            if (find(ComposeFileName(folder, name), kind)) return true;
    return false;
}

bool CDmFbxSerializer::GetMaterialPathFromTextures(CUtlString* out, const FbxObjects& objects,
                                                   const std::string& scenePath, const CFbxParseNode& material,
                                                   CUtlVector<CUtlString>* tried) const {
    // Stops at the first texture that leads to a material; the failures of those before it stay in
    // `tried`.
    return std::ranges::any_of(GetFbxColorTextures(objects, material), [&](const CFbxParseNode* texture) {
        return GetMaterialPathFromTexture(out, scenePath, *texture, tried);
    });
}

bool CDmFbxSerializer::GetMaterialPathFromTexture(CUtlString* out, const std::string& scenePath,
                                                  const CFbxParseNode& texture, CUtlVector<CUtlString>* tried) const {
    std::string path = GetFbxTexturePath(texture, scenePath);
    if (path.empty()) return false;
    if (!K_UnicodeValidate(path)) path = K_UnicodeRepair(path);
    // An absolute path is cut down to the part below the game or content folder. Without such a
    // folder it stays whole and is searched for as it is.
    if (K_IsAbsolutePath(path))
        if (const std::optional<ModPath_t> mod = SplitPathAtGameOrContentFolder(path)) path = mod->rest;
    const std::string name = StripExtension(path);
    if (FindMaterialByName(out, name, tried)) return true;
    // A colour texture often carries a suffix that its material lacks. From a known name
    // "wood_color.kmat" the part before "_color." is kept, and "wood.kmat" is tried. Names without
    // the suffix are skipped.
    return std::ranges::any_of(GetMeshMaterialNames(name), [&](const std::string& known) {
        const size_t suffix = known.find("_color.");
        return suffix != known.npos && FindMaterialByName(out, known.substr(0, suffix) + ".kmat", tried);
    });
}

bool CDmFbxSerializer::GetMaterialPath(CUtlString* out, const FbxScene& scene, CFbxParseNode* material,
                                       CUtlVector<CUtlString>* tried) const {
    if (!material) {
        tried->push_back("null FbxMaterial");
        return false;
    }
    // The first text among the values is the name: it is at index 0 if objects are known by name,
    // and after the number otherwise. A material without any text is searched for with an empty
    // name.
    const auto name = std::ranges::find(material->values, true, &FbxParseValue_t::isString);
    const std::string fullName = name == material->values.end() ? "" : name->text;
    std::vector<const CFbxParseNode*> empty;
    const FbxParseValue_t* path = FindFbxMaterialPath(*material, &empty);
    // Reported before the path is used, so an empty property is listed even when the other one has
    // a path. The values can be read without a check, as FindFbxProperty returns no record without
    // values.
    for (const CFbxParseNode* property : empty) {
        const bool isText = property->values.back().isString && property->values.size() >= 4;
        tried->push_back(CUtlString::CreateFormatted("FBXSurfaceMaterial( %s ).%s found but %s",
                                                     fullName.c_str(),
                                                     property->values[0].text.c_str(),
                                                     isText ? "empty" : "not a string attribute"));
    }
    if (path) {
        *out = path->text;
        // A path from the properties is taken at its word: unlike the searches below, nothing here
        // looks whether the file exists.
        FixSlashes(*out);
        return true;
    }
    // Textures are asked only after the name has failed in all folders.
    return FindMaterialByName(out, fullName, tried) ||
           GetMaterialPathFromTextures(out, scene.objects, scene.path, *material, tried);
}
