#pragma once
// The machine and the process: time, processor, modules.

#include <cstdint>
#include <string>

double Plat_FloatTime(); // seconds since the process started
int64_t Plat_GetTime();  // the time of day as files carry it: nanoseconds since 1970

struct CPUInformation {
    int logicalProcessors = 1;
    bool sse = false, sse2 = false, sse3 = false, sse41 = false, sse42 = false, avx = false;
};
const CPUInformation& GetCPUInformation();

std::string Plat_GetExecutablePathUTF8(); // the program's own file, as c:/… or z:/…

// Loads an optional library. Its name is the one it has on every system, with or without ".dll" at the end. Null and an
// error number when there is none.
void* Plat_LoadModule(const char* name, int* error = nullptr);
void* Plat_GetModuleProcAddress(void* module, const char* name);

bool Plat_IsInTestMode();               // -testmode: output must not depend on machine or time
bool Plat_IsRunningOnCustomerMachine(); // true without -dev, which shows what only developers of the tools need
