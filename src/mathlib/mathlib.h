#pragma once
// Start-up of the math library.

struct CPUInformation;
class CCommandLine;

// The instruction sets that may be used: 20 SSE2, 30 SSE3, 40 SSE4.1, 42 SSE4.2, 50 AVX.
extern int g_nMathLibSimdLevel;

// Ends the process when the processor lacks SSE or SSE2. Runs by itself when the module is loaded, and once more when
// the host calls it with its command line in force; further calls do nothing.
void MathLib_Init();

// The level of a processor, or the one that -sse2, -sse3, -sse4 or -avx demands. `current` holds where the processor
// reports nothing beyond SSE2.
int SimdLevel(const CPUInformation& processor, const CCommandLine& commandLine, int current);
