// What the library exports to the program that loads it.

#include "shiftwell/ishiftwellsystem.h"
#include "shiftwell/shiftwellsystem.h"

#include <cstring>

namespace {

struct InterfaceRegistration {
    const char* versionName;
    void* (*create)();
};

// CreateInterface searches these rows in order, so a further interface needs only a row here.
constexpr InterfaceRegistration kInterfaces[] = {
    {SHIFTWELLSYSTEM_INTERFACE_VERSION, &GetShiftwellSystemInstance},
};

// The kind tells which member of the union may be read.
struct BinaryPropertyValue {
    union {
        const char* text;
        int64_t integer;
    };
    int kind; // 0: text, 1: integer
};

constexpr BinaryPropertyValue Text(const char* text) { return {{.text = text}, 0}; }
constexpr BinaryPropertyValue Integer(int64_t integer) { return {{.integer = integer}, 1}; }

// How the library was built. Hosts ask for a property by its position.
constexpr BinaryPropertyValue kProperties[] = {
    Text("Release"),
    Integer(0),
    Integer(1),
    Text("shiftwell"),
    Text("shiftwell"),
    Integer(0),
    Integer(1),
    Integer(2),
};

} // namespace

// C linkage keeps the plain names by which a host looks the functions up, and the visibility
// exports them even when the library hides its symbols by default.
#define EXPORT extern "C" [[gnu::visibility("default")]]

// The name must match exactly and must not be null. The return code is optional: 0 for success, 1
// for an unknown name.
EXPORT void* CreateInterface(const char* versionName, int* returnCode) {
    for (const InterfaceRegistration& offered : kInterfaces)
        if (!std::strcmp(offered.versionName, versionName)) {
            if (returnCode) *returnCode = 0;
            return offered.create();
        }
    if (returnCode) *returnCode = 1;
    return nullptr;
}

// Valid positions are 0 to 7; for others, such as -1 or 8, the output stays untouched. Position 7
// gives the integer 2 with kind 1.
EXPORT bool BinaryProperties_GetValue(int index, BinaryPropertyValue* out) {
    if (index < 0 || index >= int(std::size(kProperties))) return false;
    *out = kProperties[index];
    return true;
}
