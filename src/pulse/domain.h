#pragma once
// A domain is a context in which Pulse graphs run: the cells, functions and hooks that its graphs may use.
//
// The classes of a domain carry it in their declarations, as records that the runtime and the host's editor read:
//
//     static constexpr PulseDomainInfo_t kDomain{"Doors", "Doors", "Graphs that open and close."};
//     CLASS(CDoorGraphInstance, CBasePulseGraphInstance, .metadata = {{"MPulseInstanceDomainInfo", kDomain.name}},
//           .copy = &CopyPulseInstance<CDoorGraphInstance>)

#include "pulse/binding.h"

struct PulseGraphHook_t { // a method of the graph that the host calls by itself
    const char* name;     // the instance's class, "!Graph_" and the hook
    const char* displayName;
    const char* description;
    std::span<const PulseBoundArg_t> arguments = {};
    PulseBoundType_t returnType = {};
};

struct PulseDomainInfo_t { // "MPulseInstanceDomainInfo", of instances
    char name[24];
    const char* displayName;
    const char* description = "";
    std::span<const PulseGraphHook_t> hooks = {};
};

struct PulseBindingList_t { // "MPulseCellMethodBindings" of cells, "MPulseLibraryBindings" of libraries
    char domain[24];
    std::span<const PulseBoundFunction_t> functions;

    const PulseBoundFunction_t* Find(const char* name) const { // in any letter case; or null
        for (const PulseBoundFunction_t& function : functions)
            if (K_stricmp_fast(function.name, name) == 0) return &function;
        return nullptr;
    }
};

// The records of the class itself; null for a class without one. Each begins with a name, to which the declaration
// leads.
const PulseDomainInfo_t* FindPulseDomain(const ClassInfo& instance);
const PulseBindingList_t* FindPulseCellMethods(const ClassInfo& cell);
const PulseBindingList_t* FindPulseLibrary(const ClassInfo& library);
