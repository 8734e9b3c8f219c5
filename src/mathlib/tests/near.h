/*
 * Copies both values into plain float arrays and compares them one by one, so T has to consist of
 * floats alone.
 */
#pragma once
// EXPECT_TRUE(Near(actual, expected)): compares vectors, rotations, matrices and anything else made of floats.

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

template <class T> testing::AssertionResult Near(const T& actual, const T& expected, float tolerance = 1e-5f) {
    constexpr size_t count = sizeof(T) / sizeof(float);
    std::vector<float> a(count), e(count);
    std::memcpy(a.data(), &actual, sizeof(T));
    std::memcpy(e.data(), &expected, sizeof(T));
    // The negated <= makes a NaN on either side fail, where a plain > would let it pass.
    for (size_t i = 0; i < count; ++i)
        if (!(std::abs(a[i] - e[i]) <= tolerance))
            return testing::AssertionFailure()
                   << testing::PrintToString(a) << " instead of " << testing::PrintToString(e);
    return testing::AssertionSuccess();
}
