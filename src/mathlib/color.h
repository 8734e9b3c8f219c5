#pragma once
// Colours of four bytes, and conversions between them, light and other colour models.
//
// Screens and image files hold sRGB, in which steps look even; light adds up in linear values.

#include "mathlib/vector.h"

#include <cstdint>

struct Color {
    uint8_t r = 0, g = 0, b = 0, a = 0;

    uint8_t& operator[](int i) { return reinterpret_cast<uint8_t*>(this)[i]; }
    const uint8_t& operator[](int i) const { return reinterpret_cast<const uint8_t*>(this)[i]; }
    constexpr bool operator==(const Color&) const = default;
};

// From 0 to 1 both ways; values outside are cut off.
float SrgbGammaToLinear(float srgb);
float SrgbLinearToGamma(float linear);
Vector SrgbColorToLinear(Color color); // without alpha

// Light of up to 36 as four values from 0 to 1, the last one a common factor.
Vector4D LinearToRgbm(const Vector& linear);
Vector RgbmToLinear(const Vector4D& rgbm);

// Hue in degrees from 0 to 360, saturation, value. Another hue leaves rgb as it is, unless the colour is grey.
void HSVtoRGB(const Vector& hsv, Vector& rgb);
