/*
 * Answers questions about the running process and its machine, and loads modules into it. The
 * start of the elapsed time and the processor's features are determined once and kept in function
 * statics, while the command line is asked again on each call.
 */
#include "morv0/platform.h"

#include "morv0/commandline.h"
#include "morv0/files.h"
#include "morv0/text.h"

#include <cerrno>
#include <chrono>
#include <dlfcn.h>
#include <filesystem>
#include <thread>

double Plat_FloatTime() {
    static const auto start = std::chrono::steady_clock::now();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}
// Calls the function during static initialization, so that time counts from loading and not from
// the first caller.
static const double s_flStartTheClock = Plat_FloatTime();

int64_t Plat_GetTime() { return std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count(); }

const CPUInformation& GetCPUInformation() {
    // hardware_concurrency may return 0 when it can't tell, hence the minimum of 1.
    static const CPUInformation information = {
        .logicalProcessors = std::max(1, int(std::thread::hardware_concurrency())),
        .sse = bool(__builtin_cpu_supports("sse")),
        .sse2 = bool(__builtin_cpu_supports("sse2")),
        .sse3 = bool(__builtin_cpu_supports("sse3")),
        .sse41 = bool(__builtin_cpu_supports("sse4.1")),
        .sse42 = bool(__builtin_cpu_supports("sse4.2")),
        .avx = bool(__builtin_cpu_supports("avx")),
    };
    return information;
}

std::string Plat_GetExecutablePathUTF8() {
    return FromNativePath(std::filesystem::read_symlink("/proc/self/exe").string());
}

void* Plat_LoadModule(const char* name, int* error) {
    std::string file(name);
    if (EndsWithNoCase(file, ".dll")) file.resize(file.size() - 4);
    // dlopen need not set errno. Clearing it keeps an older error from being reported as this one,
    // and a failure that leaves it 0 becomes ENOENT.
    errno = 0;
    void* module = dlopen((file + ".so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (error) *error = module ? 0 : errno ? errno : ENOENT;
    return module;
}

void* Plat_GetModuleProcAddress(void* module, const char* name) { return dlsym(module, name); }

bool Plat_IsInTestMode() { return CommandLine().HasParm("-testmode"); }
bool Plat_IsRunningOnCustomerMachine() { return !CommandLine().HasParm("-dev"); }
