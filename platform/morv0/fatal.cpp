#include "morv0/fatal.h"

#include "morv0/strings.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <unistd.h>

static std::atomic<MiniDumpHandler> s_MiniDumpHandler;

void Plat_SetMiniDumpHandler(MiniDumpHandler handler) { s_MiniDumpHandler = handler; }
bool Plat_ShouldCollectMiniDumpsForFatalErrors() { return s_MiniDumpHandler != nullptr; }

void InvokeMiniDumpHandler(const char* comment) {
    if (MiniDumpHandler handler = s_MiniDumpHandler) handler(comment);
}

void Plat_ExitProcess(int code) {
    std::fflush(nullptr);
    _exit(code);
}

void Plat_FatalErrorFunc(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string message = FormatText(format, arguments);
    // Whoever catches this thread's log to show it later won't get to that.
    constexpr int kMostStates = 16;
    for (int i = 0; i < kMostStates; ++i) LoggingSystem_PopLoggingState();
    LoggingSystem_Log(LOG_GENERAL, LogSeverity::Error, "%s", message.c_str());
    InvokeMiniDumpHandler("error");
    Plat_ExitProcess(1);
}

void Plat_NonFatalErrorFunc(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LoggingSystem_Log(LOG_GENERAL, LogSeverity::Error, "%s", FormatText(format, arguments).c_str());
    va_end(arguments);
}

bool Plat_IsInDebugSession() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("TracerPid:")) return std::atoi(line.c_str() + 10) != 0;
    return false;
}
