#pragma once
// The largest map.

inline constexpr float kMapExtent = 16384;      // from the middle to each side
inline constexpr float kLongestRay = 56755.84f; // from corner to corner
