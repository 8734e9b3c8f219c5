/*
 * Starts the tool library that lies beside the executable and hands it out as an owning object.
 * Load goes from library to factory to interface, then calls Connect and Init; the destructor
 * undoes these two in reverse, Shutdown before Disconnect.
 */
#include "app/tool_module.h"

#include "morv0/files.h"
#include "morv0/platform.h"
#include "morv0/text.h"
#include "standin/host.h"

#include <dlfcn.h>

std::unique_ptr<ToolModule> ToolModule::Load(std::string* error) {
    const std::string path = ToNativePath(GetFileFolder(Plat_GetExecutablePathUTF8()) + "/libshiftwell.so");
    // It stays loaded until the program ends: its windows and threads may still use its code.
    void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    auto factory = library ? reinterpret_cast<CreateInterfaceFn>(dlsym(library, "CreateInterface")) : nullptr;
    if (!factory) return *error = dlerror(), nullptr;

    auto* system = static_cast<IShiftwellSystem*>(factory(SHIFTWELLSYSTEM_INTERFACE_VERSION, nullptr));
    if (!system) return *error = path + " doesn't offer " SHIFTWELLSYSTEM_INTERFACE_VERSION, nullptr;
    system->Connect(&StandInHost::CreateInterface);
    // Init reports success with 1. After a failure the system is connected but not started, so it
    // gets Disconnect without Shutdown, and no object exists whose destructor would do it again.
    if (const int result = system->Init(); result != 1) {
        system->Disconnect();
        return *error = path + " doesn't start: Init returned " + std::to_string(result), nullptr;
    }
    return std::unique_ptr<ToolModule>(new ToolModule(system));
}

ToolModule::~ToolModule() {
    m_pSystem->Shutdown();
    m_pSystem->Disconnect();
}
