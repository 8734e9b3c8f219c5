#pragma once
// Describes the classes and enumerations of the module to the host's schema system.
//
// This happens once in a process: when the host asks for it, or else after the first connect to a host whose schema
// system is ready. Each library of the module lists its classes (schemalib/class_list.h).

#include "iface/schemasystem.h"
#include "schemalib/class_list.h"

#include <span>

// The classes of one library, and the name that the host knows it by.
struct SchemaLibrary {
    const char* name;
    const ClassList* classes;

    // One of the passes 0 to 3: types, enumerations, classes, completion. False when something is missing that another
    // library installs in the same pass; the reason is added to `error` unless that is null.
    bool Register(ISchemaSystem& system, int pass, CBufferString* error) const;
};

// Does it, once a process. False unless the name is that of the schema system's interface.
bool InstallSchemaLibraries(const char* interfaceName, ISchemaSystem* system, std::span<const SchemaLibrary> libraries);

// All passes of all libraries. A pass is repeated until it is complete; when it can't be, the program ends.
void RegisterAllSchemaData(ISchemaSystem& system, std::span<const SchemaLibrary> libraries);
