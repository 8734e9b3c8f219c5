#pragma once
// The host's interfaces, as the globals of iface/globals.h that every part of the module uses.
//
// They are filled when the host connects the app system and emptied when it disconnects. Connects may be nested:
// a disconnect empties what was first filled at the level that it leaves, and the last one empties all.

#include "iface/appsystem.h"

#include <span>

// Asks the factories in order; an interface comes from the first that knows it.
void ConnectInterfaceSingletons(std::span<const CreateInterfaceFn> factories);
void DisconnectInterfaceSingletons();
int GetConnectDepth(); // how many connects are open
// Asks again for one interface, or for all when the name is null. A null answer empties the global.
void ReconnectInterfaceSingletons(CreateInterfaceFn factory, const char* versionName);

// Work that has to wait until the host's interfaces are there. Constructing one registers it.
class CPostConnectCallback {
public:
    // Lower priorities run first, equal ones in the order of their construction.
    explicit CPostConnectCallback(int priority);
    CPostConnectCallback(const CPostConnectCallback&) = delete;
    // Called after a connect or reconnect. 1: not ready yet, call again after the next one; else it is done.
    virtual int OnPostConnect() = 0;

    const int m_nPriority;

protected:
    ~CPostConnectCallback() = default;
};
void RunPostConnectCallbacks();

// The name that this module has towards the host's schema system, on every platform.
constexpr const char* GetModuleFileNameText() { return "shiftwell.dll"; }

// What the language runtime does when the program is broken: stops in the debugger, or writes a minidump and ends the
// process with exit code 1. Calls of pure virtual functions come here by themselves.
[[noreturn]] void OnFatalRuntimeEvent(const char* eventName);
