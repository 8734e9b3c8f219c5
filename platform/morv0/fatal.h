#pragma once
// The one way in which the system gives up: a message, a crash record when one is wanted, exit code 1.

#include "morv0/logging.h"

// For states that our own code must never reach and for broken start-up configuration; never for a bad file.
[[noreturn, gnu::format(printf, 1, 2)]] void Plat_FatalErrorFunc(const char* format, ...);

// Reports a fault of our own after which work can go on.
[[gnu::format(printf, 1, 2)]] void Plat_NonFatalErrorFunc(const char* format, ...);

// Ends the process at once, without running destructors under threads that still work.
[[noreturn]] void Plat_ExitProcess(int code);

// Writes a crash record. There is none until the host installs a function that writes it.
using MiniDumpHandler = void (*)(const char* comment);
void Plat_SetMiniDumpHandler(MiniDumpHandler handler);
bool Plat_ShouldCollectMiniDumpsForFatalErrors();
void InvokeMiniDumpHandler(const char* comment);

bool Plat_IsInDebugSession(); // a debugger is attached
