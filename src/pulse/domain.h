#pragma once
// A domain is a context in which Pulse graphs run: the cells, functions and hooks that its graphs may use.
//
// The classes of a domain carry it in their declarations, as records that the runtime and the host's editor read:
//
//     static constexpr PulseDomainInfo_t kDomain{"Doors", "Doors", "Graphs that open and close."};
//     CLASS(CDoorGraphInstance, CBasePulseGraphInstance, .metadata = {{"MPulseInstanceDomainInfo", kDomain.name}})
//
// A record begins with the domain's name. Who knows the record finds it at the address of that text.

#include "pulse/binding.h"

struct PulseGraphHook_t { // a method of the graph that the host calls by itself
    const char* name;     // the instance's class, "!Graph_" and the hook
    const char* displayName;
    const char* description;
    std::span<const PulseBoundArg_t> arguments = {};
    PulseValueType_t returnType = PulseValueType_t::PVAL_INVALID;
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

// The record of the class itself, or null.
template <class Record> const Record* FindPulseRecord(const ClassInfo& info, std::string_view name) {
    for (const Metadata& entry : info.options.metadata)
        if (entry.name && entry.name == name) return reinterpret_cast<const Record*>(entry.text);
    return nullptr;
}
