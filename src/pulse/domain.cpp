/*
 * Finds the Pulse records of a class: a search through its own metadata by name, whose result is
 * then cast to the record's type.
 */
#include "pulse/domain.h"

static const void* FindRecord(const ClassInfo& info, std::string_view name) {
    for (const Metadata& entry : info.options.metadata)
        if (entry.name && entry.name == name) return entry.text;
    return nullptr;
}

const PulseDomainInfo_t* FindPulseDomain(const ClassInfo& instance) {
    // The entry points to name, the record's first member, so its address is the record's too.
    return static_cast<const PulseDomainInfo_t*>(FindRecord(instance, "MPulseInstanceDomainInfo"));
}
const PulseBindingList_t* FindPulseCellMethods(const ClassInfo& cell) {
    return static_cast<const PulseBindingList_t*>(FindRecord(cell, "MPulseCellMethodBindings"));
}
const PulseBindingList_t* FindPulseLibrary(const ClassInfo& library) {
    return static_cast<const PulseBindingList_t*>(FindRecord(library, "MPulseLibraryBindings"));
}
