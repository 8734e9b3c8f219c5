#pragma once
// Parameters that a component writes, as a table: where their ids are in the document, and their handles in the running
// component.

#include "animgraphdoclib/compilecontext.h"
#include "animgraphdoclib/component.h"

template <class Component, class Updater> struct ComponentOutput {
    const char* name;
    AnimParamType_t type;
    AnimParamID Component::*id;
    CAnimParamHandle Updater::*handle;
};

template <class Component, class Updater, size_t Count>
void CompileOutputs(const Component& component, Updater& updater,
                    const ComponentOutput<Component, Updater> (&outputs)[Count],
                    const CAnimGraphDoc_CompileContext& context) {
    for (const auto& output : outputs) updater.*output.handle = context.GetParamHandle(component.*output.id);
}
