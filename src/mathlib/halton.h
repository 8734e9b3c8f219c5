#pragma once

#include <cstdint>

// Numbers from 0 up to 1 that fill the range evenly however many are drawn. Sequences with different prime bases serve
// as the coordinates of a point.
struct HaltonSequence_t {
    int32_t index = 1; // of the next number: draw with RadicalInverse(index++)
    int32_t base = 2;
    float baseAsFloat = 2;

    void Init(int32_t newBase) { *this = {1, newBase, float(newBase)}; }

    float RadicalInverse(int32_t i) const {
        const float step = 1.0f / baseAsFloat;
        float result = 0;
        for (float f = step; i != 0; i /= base, f *= step) result += float(i % base) * f;
        return result;
    }
};
