/*
 * Turns the name that a mesh gives a material into possible file names and looks for the first
 * that exists. GetMeshMaterialNames cleans the name and ListNames makes the candidates;
 * FindMeshMaterial tries them as they stand and in the search folder, and keeps the names up to
 * the hit. What counts as existing is up to a callback, which the shorter overload takes from the
 * file system.
 */
#include "common/meshmaterials.h"

#include "common/contentpaths.h"
#include "common/fileextensions.h"
#include "common/resourcename.h"
#include "iface/globals.h"

#include <algorithm>

static constexpr std::string_view kResourceExtensions =
    "kmat ktex kmdl kmap kpcf kanmgrph ksmart kdata kpost kpulse ksnd";

// Other texts behind a dot are a part of the name.
static bool IsFileExtension(std::string_view extension) {
    // Of a resource extension only the part before '_' counts, so "kmat_c" passes as "kmat".
    return HasExtension(g_BitmapExtensions, extension) || HasExtension("bmp", extension) ||
           HasExtension(kResourceExtensions, extension.substr(0, extension.find('_')));
}

// Takes one extension off in each round until a real one, or none, is left. "wood.001" gives
// "wood.001.kmat" and "wood.kmat"; "wall.bmp" gives "wall.kmat" and then "wall.bmp.kmat".
static std::vector<std::string> ListNames(std::string name) {
    std::vector<std::string> names;
    while (!K_FileBase(name).empty()) {
        const std::string extension = GetFileExtension(name), stem = StripExtension(name);
        if (extension.empty() || IsFileExtension(extension)) {
            names.push_back(stem + ".kmat");
            if (!extension.empty() && ResourceType(extension) != ResourceType("kmat")) names.push_back(name + ".kmat");
            break;
        }
        names.push_back(name + ".kmat");
        name = stem;
    }
    return names;
}

static constexpr char kTextureSeparator = '|'; // which no file's name has

// An empty own name leaves just the texture's file, without a separator.
std::string JoinMeshMaterialNames(TextView own, TextView fileOfTexture) {
    return (own.empty() ? "" : std::string(own) + kTextureSeparator) + std::string(fileOfTexture);
}

// A name without a separator comes back whole, by which FindMeshMaterial tells the two kinds
// apart.
std::string GetOwnMeshMaterialName(TextView name) { return std::string(name.substr(0, name.find(kTextureSeparator))); }

std::vector<std::string> GetMeshMaterialNames(TextView name) {
    constexpr size_t kLongest = 1024; // of what may be a file; damaged scenes have names of any length
    if (name.size() > kLongest) return {};
    // Names of the own part come before those of the texture: "Wood|materials/oak.kmat" gives
    // "wood.kmat", "materials/oak.kmat".
    if (const size_t separator = name.find(kTextureSeparator); separator != name.npos) {
        std::vector<std::string> names = GetMeshMaterialNames(name.substr(0, separator));
        std::ranges::copy(GetMeshMaterialNames(name.substr(separator + 1)), std::back_inserter(names));
        return names;
    }
    std::string path(name);
    std::erase(path, '"');
    // The last "::" counts, so nested name spaces go as well: "a::b::Wood" becomes "Wood".
    if (const size_t space = path.rfind("::"); space != path.npos) path.erase(0, space + 2);
    if (const std::optional<ModPath_t> mod = FindMod(FromScenePath(path))) path = mod->rest;
    return K_IsAbsolutePath(path) ? std::vector<std::string>() : ListNames(NormalizeFileName(path));
}

// The replaced name itself stays, hence the + 1; when none is replaced, the list stays whole.
void EndAtReplacedName(std::vector<std::string>& names, const std::function<bool(const std::string&)>& isReplaced) {
    const auto replaced = std::ranges::find_if(names, isReplaced);
    if (replaced != names.end()) names.erase(replaced + 1, names.end());
}

MeshMaterial FindMeshMaterial(TextView name, TextView searchPath, const HasMaterialFile& hasFile) {
    const std::string folder = ToModRelativeName(searchPath);
    const auto getNameInFolder = [&](const std::string& file) {
        return NormalizeFileName(ComposeFileName(folder, K_UnqualifiedFileName(file)));
    };
    std::vector<std::string> names = GetMeshMaterialNames(name);
    if (names.empty() && !folder.empty()) // of a path outside of all mods only the end can be meant
        for (const std::string& file : GetMeshMaterialNames(K_UnqualifiedFileName(name)))
            names.push_back(getNameInFolder(file));

    MeshMaterial material;
    if (GetOwnMeshMaterialName(name) != name) { // a texture leads to a certain file, and a folder only to one like it
        // All names are tried before the folder is. Otherwise a "wood.kmat" in the search folder
        // would win over the oak file of "Wood|materials/oak.kmat".
        const auto found = std::ranges::find_if(names, hasFile);
        if (found != names.end()) return {{names.begin(), found + 1}, *found, true};
    }
    for (const std::string& known : names) {
        // Added before the check, so that the last name is the one that led to the file, even when
        // the file is its namesake in the folder.
        material.names.push_back(known);
        if (hasFile(known)) return {std::move(material.names), known, true};
        if (const std::string inFolder = getNameInFolder(known); !folder.empty() && hasFile(inFolder))
            return {std::move(material.names), inFolder, true};
    }
    if (!names.empty()) material.file = names.front();
    return material;
}

MeshMaterial FindMeshMaterial(TextView name, TextView searchPath) {
    const auto find = [&](ResourceFile kind) {
        return FindMeshMaterial(name, searchPath, [&](const std::string& file) {
            return g_pFullFileSystem && ResolveResourceFile(file, kind);
        });
    };
    // The whole search runs for source files first, so a source file under a later name wins over
    // a compiled one under an earlier name.
    MeshMaterial material = find(ResourceFile::Source);
    return material.hasFile ? material : find(ResourceFile::Compiled);
}
