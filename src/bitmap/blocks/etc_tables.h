#pragma once
// The constants of the ETC2 and EAC formats. Both number the pixels of a block column by column.

#include <cstdint>

// Steps away from a block's base value, by table and index.
inline constexpr int16_t kEacModifiers[16][8] = {
    {-3, -6, -9, -15, 2, 5, 8, 14},
    {-3, -7, -10, -13, 2, 6, 9, 12},
    {-2, -5, -8, -13, 1, 4, 7, 12},
    {-2, -4, -6, -13, 1, 3, 5, 12},
    {-3, -6, -8, -12, 2, 5, 7, 11},
    {-3, -7, -9, -11, 2, 6, 8, 10},
    {-4, -7, -8, -11, 3, 6, 7, 10},
    {-3, -5, -8, -11, 2, 4, 7, 10},
    {-2, -6, -8, -10, 1, 5, 7, 9},
    {-2, -5, -8, -10, 1, 4, 7, 9},
    {-2, -4, -8, -10, 1, 3, 7, 9},
    {-2, -5, -7, -10, 1, 4, 6, 9},
    {-3, -4, -7, -10, 2, 3, 6, 9},
    {-1, -2, -3, -10, 0, 1, 2, 9},
    {-4, -6, -8, -9, 3, 5, 7, 8},
    {-3, -5, -7, -9, 2, 4, 6, 8},
};

// Steps away from a sub-block's colour: each table has a small and a large one, up and down.
inline constexpr int16_t kEtcSmallSteps[8] = {2, 5, 9, 13, 18, 24, 33, 47};
inline constexpr int16_t kEtcLargeSteps[8] = {8, 17, 29, 42, 60, 80, 106, 183};

// Channels of a few bits as bytes, the top bits repeated below.
constexpr int Expand4(int v) { return v << 4 | v; }
constexpr int Expand5(int v) { return v << 3 | v >> 2; }
constexpr int Expand6(int v) { return v << 2 | v >> 4; }
constexpr int Expand7(int v) { return v << 1 | v >> 6; }
