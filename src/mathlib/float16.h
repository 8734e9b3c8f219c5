#pragma once
// Single numbers of IEEE half precision. For arrays see packed.h.

#include <bit>
#include <cmath>
#include <cstdint>

namespace float16 {

// Cuts off what doesn't fit, towards 0. Infinity and everything too large becomes the largest half, 65504; what is no
// number becomes 0.
inline uint16_t ConvertFloatTo16bits(float value) {
    const uint32_t bits = std::bit_cast<uint32_t>(value), magnitude = bits & 0x7FFFFFFF;
    const uint16_t sign = uint16_t(bits >> 16 & 0x8000);
    if (magnitude > 0x7F800000) return sign;
    if (magnitude >= 0x477FE000) return sign | 0x7BFF;
    if (magnitude >= 0x38800000) return sign | uint16_t((magnitude - 0x38000000) >> 13);
    return sign | uint16_t(std::fabs(value) * 0x1p24f); // with leading zeros
}

inline float ConvertToFloat(uint16_t half) {
    const uint32_t magnitude = half & 0x7FFF;
    // Shifted into place the exponent is 112 too low, also for numbers with leading zeros.
    uint32_t bits = std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude << 13) * 0x1p112f);
    if (magnitude >= 0x7C00) bits |= 0x7F800000;
    return std::bit_cast<float>(bits | uint32_t(half & 0x8000) << 16);
}

} // namespace float16
