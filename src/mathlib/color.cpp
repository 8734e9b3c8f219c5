/*
 * Converts colours channel by channel between sRGB and linear light, packs light brighter than 1
 * into four values from 0 to 1 and back, and turns hue, saturation and value into RGB. ClampFloat
 * bounds the input of both sRGB curves, so that NaN gives 0.
 */
#include "mathlib/color.h"

#include "mathlib/clamp.h"
#include "morv0/mathfn.h"

float SrgbGammaToLinear(float srgb) {
    srgb = ClampFloat(srgb, 0, 1);
    return srgb <= 0.04045f ? srgb * 0.07739938f : K_powf(srgb * 0.94786733f + 0.052132703f, 2.4f);
}

float SrgbLinearToGamma(float linear) {
    linear = ClampFloat(linear, 0, 1);
    return linear <= 0.0031308f ? linear * 12.92f : K_powf(linear, 0.41666666f) * 1.055f - 0.055f;
}

Vector SrgbColorToLinear(Color color) {
    auto channel = [](uint8_t byte) { return SrgbGammaToLinear(byte * 0.003921569f); };
    return {channel(color.r), channel(color.g), channel(color.b)};
}

// Roots are stored: light of 4 gives m = 1 and a channel of 2 / 6, from which RgbmToLinear gets 36
// * (1/3) * (1/3) = 4. m is at least 43 / 255, so nothing is divided by zero.
Vector4D LinearToRgbm(const Vector& linear) {
    constexpr float scale = 0.16666667f; // the root of 36 becomes 1
    const float largest = std::max({scale, linear.x, linear.y, linear.z});
    // The factor fits a byte, and is never too small for the largest channel.
    const float m = ClampFloat(std::ceil(largest * 255.0f) * 0.003921569f, 0, 1);
    // The root of a negative channel is NaN, which the inner clamp turns into 0.
    auto channel = [m](float c) { return ClampFloat(ClampFloat(std::sqrt(c) * scale, 0, 1) / m, 0, 1); };
    return {channel(linear.x), channel(linear.y), channel(linear.z), m};
}

Vector RgbmToLinear(const Vector4D& rgbm) {
    const Vector root = rgbm.w * rgbm.XYZ();
    return 36.0f * root * root;
}

void HSVtoRGB(const Vector& hsv, Vector& rgb) {
    const float s = hsv.y, v = hsv.z;
    if (s == 0) {
        rgb = {v, v, v};
        return;
    }
    if (!(hsv.x >= 0 && hsv.x <= 360)) return;
    const float sixths = std::min(hsv.x * 0.0166666675f, 6.0f); // 360 gives a little more
    // At 360 i stays 5 and f becomes 1, so q equals p and the colour is that of hue 0.
    const int i = std::min(int(sixths), 5);
    const float f = sixths - float(i);
    const float p = v * (1 - s), q = v * (1 - s * f), t = v * (1 - s * (1 - f));
    const Vector sectors[] = {{v, t, p}, {q, v, p}, {p, v, t}, {p, q, v}, {t, p, v}, {v, p, q}};
    rgb = sectors[i];
}
