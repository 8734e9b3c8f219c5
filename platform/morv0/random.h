#pragma once
// Random numbers that are the same on every machine for the same seed.

#include <cstdint>

class CUniformRandomStreamImpl {
public:
    explicit CUniformRandomStreamImpl(int seed = 0) { SetSeed(seed); }
    void SetSeed(int seed) { m_nState = uint32_t(seed); }

    float RandomFloat(float min = 0, float max = 1);
    int RandomInt(int min, int max); // both bounds are possible results

private:
    uint32_t Next();
    uint64_t m_nState;
};

// The stream that all threads share. It starts differently in every process, so that ids drawn from it don't repeat
// those of an earlier session, until RandomSeed makes it repeat itself.
void RandomSeed(int seed);
float RandomFloat(float min = 0, float max = 1);
int RandomInt(int min, int max);
