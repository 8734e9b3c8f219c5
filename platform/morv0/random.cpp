/*
 * Turns a 64-bit state into floats and integers, each taking one 32-bit draw. The free functions
 * do the same on one shared stream, under a mutex, because every draw changes the state.
 */
#include "morv0/random.h"

#include <mutex>
#include <random>

// SplitMix64: every state gives a good number, so that neighbouring seeds are as good as any.
uint32_t CUniformRandomStreamImpl::Next() {
    uint64_t x = m_nState += 0x9e3779b97f4a7c15;
    x = (x ^ (x >> 30)) * 0xbf58476d1ce4e5b9;
    x = (x ^ (x >> 27)) * 0x94d049bb133111eb;
    return uint32_t((x ^ (x >> 31)) >> 32);
}

float CUniformRandomStreamImpl::RandomFloat(float min, float max) {
    // 24 bits fit a float exactly, so the factor stays below 1.
    return min + (max - min) * (float(Next() >> 8) * 0x1p-24f);
}

int CUniformRandomStreamImpl::RandomInt(int min, int max) {
    if (min >= max) return min;
    // Computed in 64 bits, since max - min can overflow an int.
    uint64_t range = uint64_t(int64_t(max) - min) + 1;
    // Scales the draw instead of taking a remainder: for 1 to 6, a draw of 0x80000000 gives 1 + 3
    // = 4.
    return int(min + int64_t((Next() * range) >> 32));
}

static std::mutex s_Mutex;
static CUniformRandomStreamImpl& SharedStream() {
    static CUniformRandomStreamImpl stream{int(std::random_device()())};
    return stream;
}

void RandomSeed(int seed) {
    std::lock_guard lock(s_Mutex);
    SharedStream().SetSeed(seed);
}

float RandomFloat(float min, float max) {
    std::lock_guard lock(s_Mutex);
    return SharedStream().RandomFloat(min, max);
}

int RandomInt(int min, int max) {
    std::lock_guard lock(s_Mutex);
    return SharedStream().RandomInt(min, max);
}
