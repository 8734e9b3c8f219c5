#include "morv0/fatal.h"
#include "morv0_perproject/interfaces.h"

#include <csignal>

void OnFatalRuntimeEvent(const char* eventName) {
    if (Plat_IsInDebugSession()) std::raise(SIGTRAP);
    InvokeMiniDumpHandler(eventName);
    Plat_ExitProcess(1);
}

// The language runtime calls this; ours takes the place of the one that only aborts.
extern "C" void __cxa_pure_virtual() { OnFatalRuntimeEvent("purecall"); }
