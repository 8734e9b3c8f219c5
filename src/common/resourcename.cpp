/*
 * Turns paths into the normal form of resource names and back into files. Types are extensions
 * packed into a number, and the helpers convert between the two. The Fixup functions check a name
 * and refuse it with an empty optional, whereas GenerateResourceNameFromFileName starts from a
 * file, strips the search path and falls back to the bare file name. CResourceName stores a fixed
 * name together with its hash and type.
 */
#include "common/resourcename.h"

#include "common/contentpaths.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/hash.h"
#include "morv0/logging.h"

#include <algorithm>

static constexpr uint32_t kNameIdSeed = 0xedabcdef; // stored files hold the ids

// --- Types ---

std::string ResourceTypeText(uint64_t type) {
    // Undoes ResourceType by taking the lowest byte first: the number for "kmat" has 'k' in its
    // low byte, so 'k' comes out first. 0 gives an empty text.
    std::string text;
    for (; type != 0; type >>= 8) text += char(type);
    return text;
}

uint64_t GetResourceTypeFromExtension(TextView fileName) { return ResourceType(GetFileExtension(fileName)); }

// Type 0 has no extension to set, so the one that is there is taken off.
static std::string WithExtensionOf(TextView name, uint64_t type) {
    return type ? SetExtension(name, ResourceTypeText(type)) : StripExtension(name);
}

// --- Names ---

static std::string Normalized(std::string name) {
    FixupPathName(name, '/');
    return LowerText(name);
}

// Gives the warning itself, so callers just return.
static bool IsFullPath(TextView name) {
    if (!K_IsAbsolutePath(name) && !name.starts_with('/')) return false;
    Warning("FixupResourceName: Illegal full path passed in (\"%s\")!\n", std::string(name).c_str());
    return true;
}

// An empty text in the result means the empty name was accepted; an empty optional means the name
// was refused.
std::optional<std::string> FixupResourceName(TextView name) {
    if (name.empty()) return "";
    if (IsFullPath(name)) return {};
    if (GetFileExtension(name).empty()) {
        Warning("FixupResourceName: Illegal path, missing extension passed in (\"%s\")!\n", std::string(name).c_str());
        return {};
    }
    return Normalized(std::string(name));
}

std::optional<std::string> FixupResourceNameForType(uint64_t type, TextView name) {
    if (name.empty()) return "";
    if (IsFullPath(name)) return {};
    const std::string extension = GetFileExtension(name), expected = ResourceTypeText(type);
    // A missing extension passes here and is added below. For type "kmat", "a/b" becomes
    // "a/b.kmat", while "a/b.kmdl" is refused.
    if (!extension.empty() && K_stricmp_fast(extension, expected) != 0) {
        Warning("ERROR: Resource name \"%s\" has the incorrect extension \"%s\" for the specified resource type "
                "(expected \"%s\")!\n",
                std::string(name).c_str(),
                extension.c_str(),
                expected.c_str());
        return {};
    }
    return Normalized(WithExtensionOf(name, type));
}

std::string GenerateResourceNameFromFileName(TextView fileName, bool quiet) {
    if (fileName.empty()) return "";
    const std::string asked(fileName);
    if (GetResourceTypeFromExtension(fileName) == 0) {
        // Names that begin with '*' also yield nothing, but without a warning.
        if (!quiet && !fileName.starts_with('*'))
            Warning("GenerateResourceNameFromFileName: Invalid extension specified in file name \"%s\"!\n",
                    asked.c_str());
        return "";
    }
    // A relative name is taken to lie below the mod already, so no search path is consulted.
    if (!K_IsAbsolutePath(fileName)) return Normalized(asked);

    std::string path = asked;
    FixupPathName(path, '\\');
    const std::string extension = GetFileExtension(path);
    // Decides where to search: compiled files are made relative to "GAME", sources to the content
    // root.
    const bool isCompiled = extension.size() >= 3 && EndsWithNoCase(extension, "_c");
    std::string name;
    if (isCompiled) {
        CBufferString relative;
        if (g_pFullFileSystem->FullPathToRelativePath(path.c_str(), "GAME", &relative))
            name = relative;
        else if (!quiet)
            Warning("ERROR: Specified full path %s does not lie under the mod search path!)\n", asked.c_str());
    } else {
        if (auto found = FindSearchPathForFile(path, "CONTENTROOT"))
            name = found->rest;
        else if (!quiet)
            Warning("ERROR: Specified path %s could not be made content-relative\n", path.c_str());
    }
    // An empty name means the search failed, and the bare file name stands in.
    name = Normalized(name.empty() ? K_UnqualifiedFileName(fileName) : name);
    // Cuts the "_c" so that a compiled file names the same resource as its source:
    // "plaster.kmat_c" becomes "plaster.kmat". The fallback name ends with it too, so the cut fits
    // both.
    if (isCompiled) name.resize(name.size() - 2);
    return name;
}

std::string GenerateResourceNameFromFileNameAndType(TextView fileName, uint64_t type, bool quiet) {
    // The extension is replaced before the name is generated, so the file's own is never judged.
    // With type 0 none is left and the result is empty.
    return GenerateResourceNameFromFileName(ComposeResourceFileName(fileName, type), quiet);
}

std::string ComposeResourceFileName(TextView name, uint64_t type) {
    std::string path(name);
    FixupPathName(path, '/');
    return WithExtensionOf(path, type);
}

std::optional<std::string> ResolveResourceFile(TextView name, ResourceFile kind) {
    std::string path(name);
    const bool isCompiled = kind == ResourceFile::Compiled;
    const std::string extension = GetFileExtension(path);
    // A name may come with or without "_c" and gets it once. Without an extension it is looked up
    // unchanged.
    if (isCompiled && !extension.empty() && !EndsWithNoCase(extension, "_c")) path += "_c";
    CBufferString full;
    if (!g_pFullFileSystem->RelativePathToFullPath(path.c_str(), isCompiled ? "GAME" : "CONTENT", &full)) return {};
    return full;
}

// --- CResourceName ---

bool CResourceName::SetWithExtension(TextView path, uint64_t type) {
    m_Name = path;
    return FixupForType(type, false);
}

bool CResourceName::SetForcingType(TextView path, uint64_t type) {
    m_Name = path;
    return FixupForType(type, true);
}

// Works from the name already in m_Name. A forced extension is put on before the check, so a
// differing one can't be refused. The empty name is left alone, as it would otherwise turn into a
// bare extension.
bool CResourceName::FixupForType(uint64_t type, bool forceExtension) {
    const std::string name = forceExtension && type && !m_Name.empty() ? WithExtensionOf(m_Name, type) : m_Name;
    const std::optional<std::string> fixed = type ? FixupResourceNameForType(type, name) : FixupResourceName(name);
    // Clearing here resets id and type for refused and empty names alike. The result tells them
    // apart: false for refused, true for empty.
    Clear();
    if (!fixed || fixed->empty()) return fixed.has_value();
    m_Name = *fixed;
    // The hash is taken after normalizing, so "Materials\A.kmat" and "materials/a.kmat" get the
    // same id.
    m_nId = MurmurHash64B(m_Name, kNameIdSeed);
    m_nType = GetResourceTypeFromExtension(m_Name);
    return true;
}
