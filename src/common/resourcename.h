#pragma once
// The names of resources.
//
// A resource is named by its path below the mod, in lower case, with '/' and with the extension of its source:
// "materials/plaster.kmat", also for the compiled "plaster.kmat_c".

#include "morv0/text.h"

#include <cstdint>

// --- Types ---

// An extension as a number, its first character lowest. 0 for none, and for one that is longer than 8 characters.
constexpr uint64_t ResourceType(std::string_view extension) {
    extension = extension.substr(0, extension.find('_')); // the compiled form has the same type
    if (extension.size() > 8) return 0;
    uint64_t type = 0;
    for (size_t i = 0; i < extension.size(); ++i) type |= uint64_t(uint8_t(LowerChar(extension[i]))) << 8 * i;
    return type;
}
std::string ResourceTypeText(uint64_t type);
uint64_t GetResourceTypeFromExtension(TextView fileName);

// --- Names ---

// Each brings a name into its normal form. An absolute path, and a missing or wrong extension, are refused with a
// warning. The empty name is fine.
std::optional<std::string> FixupResourceName(TextView name);
std::optional<std::string> FixupResourceNameForType(uint64_t type, TextView name); // adds a missing extension

// The resource that a file holds. The bare file name when the file lies outside the search paths; empty when it has no
// usable extension. Both come with a warning unless `quiet`.
std::string GenerateResourceNameFromFileName(TextView fileName, bool quiet = false);
// The same with the type's extension instead of the file's.
std::string GenerateResourceNameFromFileNameAndType(TextView fileName, uint64_t type, bool quiet = false);

// The name with '/' and the type's extension.
std::string ComposeResourceFileName(TextView name, uint64_t type);

enum class ResourceFile { Source, Compiled };
// The full path of an existing file.
std::optional<std::string> ResolveResourceFile(TextView name, ResourceFile kind);

// A name in its normal form, with what is compared fast. Each setter returns false for a name that was refused, and
// then leaves the empty one.
class CResourceName {
public:
    bool Set(TextView path) { return SetWithExtension(path, 0); }
    // Only a name of this type will do; one without an extension gets it. 0 takes any type.
    bool SetWithExtension(TextView path, uint64_t type);
    // Replaces the extension.
    bool SetForcingType(TextView path, uint64_t type);
    bool FixupForType(uint64_t type, bool forceExtension);
    void Clear() { *this = {}; }

    const char* Get() const { return m_Name.Get(); }
    const CUtlString& GetName() const { return m_Name; }
    bool IsEmpty() const { return m_Name.IsEmpty(); }
    uint64_t GetId() const { return m_nId; }
    uint64_t GetResourceType() const { return m_nType; }
    bool HasResourceType(uint64_t type) const { return m_nType == type; }

    // One resource has one id.
    bool operator==(const CResourceName& other) const { return m_nId == other.m_nId && m_nType == other.m_nType; }

private:
    CUtlString m_Name;
    uint64_t m_nId = 0; // 0 for the empty name
    uint64_t m_nType = 0;
};
