/*
 * Picks the SIMD level from the processor and the command line and keeps it in one global, with
 * two flags that let the run at load be followed by one more.
 */
#include "mathlib/mathlib.h"

#include "morv0/commandline.h"
#include "morv0/fatal.h"
#include "morv0/platform.h"

int g_nMathLibSimdLevel = 42;

static bool g_bMathLibInitialized = false;
static bool g_bMathLibInitProvisional = false; // the host has yet to call

int SimdLevel(const CPUInformation& processor, const CCommandLine& commandLine, int current) {
    struct Level {
        int level;
        bool available;
        const char* parameter;
    };
    const Level levels[] = {
        {20, false, "-sse2"},
        {30, processor.sse3, "-sse3"},
        {40, processor.sse41, "-sse4"},
        {42, processor.sse42, nullptr},
        {50, processor.avx, "-avx"},
    };
    // The table ascends, so the last match wins: SSE3 and SSE4.1 without SSE4.2 or AVX give 40.
    for (const Level& l : levels)
        if (l.available) current = l.level;
    for (const Level& l : levels)
        if (l.parameter && commandLine.HasParm(l.parameter)) current = l.level;
    return current;
}

void MathLib_Init() {
    if (g_bMathLibInitialized && !g_bMathLibInitProvisional) return;
    const CPUInformation& processor = GetCPUInformation();
    if (!processor.sse || !processor.sse2) Plat_FatalErrorFunc("SSE and SSE2 are required.");
    g_nMathLibSimdLevel = SimdLevel(processor, CommandLine(), g_nMathLibSimdLevel);
    g_bMathLibInitialized = true;
    g_bMathLibInitProvisional = false;
}

static const bool g_bCheckedAtLoad = [] {
    if (!g_bMathLibInitialized) {
        MathLib_Init();
        // Set after the call, because MathLib_Init clears it; the host's first call then gets past
        // the early return.
        g_bMathLibInitProvisional = true;
    }
    return true;
}();
