/*
 * Turns rows of packed pixels into separate float channels or into bytes of red, green, blue and
 * alpha, and back. Most functions are templates put together from a kind of number, which converts
 * one value, and a Layout, which says where each channel lies; BitFields serves formats whose
 * channels share a number. The table kPixelFormats names the functions of each format, and callers
 * get at them through GetPixelFormat. The only state is the pair of lookup tables in U8, which are
 * filled once and then only read.
 */
#include "bitmap/pixelformats.h"

#include "mathlib/color.h"
#include "mathlib/float16.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

static constexpr float kByteToUnit = 0.003921569f;

uint8_t UnitFloatToByte(float value) {
    // The test comes before the clamp, which would turn infinity into 255. Adding 0.5 rounds: 0.5
    // becomes 127.5 + 0.5 = 128.
    return std::isfinite(value) ? uint8_t(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f) : 0;
}

namespace {

// What the numbers of a pixel are, in their order: r g b a, l for all three colours at once, * for alpha as well,
// - for nothing, and 0 for a number that is always written as 0.
template <size_t size> struct Layout {
    // Public, because a type can only be a template parameter if its members are; that is what
    // lets a format be written as a string such as "bgra".
    char text[size];
    constexpr Layout(const char (&layout)[size]) { std::copy_n(layout, size, text); }
    // Without the closing null character. This is also the distance from one pixel to the next, in
    // numbers.
    static constexpr int kCount = size - 1;

    // The place of a channel, or -1.
    constexpr int Find(int channel) const {
        // The first match counts. In "la" the three colours all find place 0 and alpha finds 1;
        // '-' and '0' match no channel, so when read they are missing.
        for (int i = 0; i < kCount; ++i)
            if (text[i] == "rgba"[channel] || text[i] == '*' || (text[i] == 'l' && channel < 3)) return i;
        return -1;
    }
};

// Whatever is not g, b or a gives 0. That includes '0', for which Store picks a row but takes no
// value from it.
constexpr int ChannelOf(char name) { return name == 'g' ? 1 : name == 'b' ? 2 : name == 'a' ? 3 : 0; }

template <class Number> Number ReadNumber(const uint8_t* from) {
    Number number;
    // Copied rather than read through a cast pointer, since a number in a row of bytes need not be
    // aligned for its type.
    std::memcpy(&number, from, sizeof number);
    return number;
}
template <class Number> void WriteNumber(uint8_t* to, Number number) { std::memcpy(to, &number, sizeof number); }

// --- Float bitmaps ---

// Each kind of number: how it is read, and how a channel is written.

std::array<float, 256> ByteTable(float (*value)(float unit)) {
    std::array<float, 256> table;
    for (int i = 0; i < 256; ++i) table[i] = value(float(i) * kByteToUnit);
    return table;
}

// What is no number counts as 0.
float Limit(float value, float most) { return value > 0 ? std::min(value, most) : 0; }

struct U8 {
    using Number = uint8_t;
    static auto Reader(bool isSrgb) {
        // Both tables are made at the first call, whichever is asked for, and live until the
        // program ends, so the reader can hold a bare pointer into one.
        static const auto linear = ByteTable([](float unit) { return unit; }), srgb = ByteTable(SrgbGammaToLinear);
        return [table = (isSrgb ? srgb : linear).data()](uint8_t value) { return table[value]; };
    }
    // Limit makes 1 of infinity, so it is stored as 255 here, while UnitFloatToByte makes 0 of it.
    static uint8_t Write(float value) { return uint8_t(Limit(value, 1) * 255 + 0.5f); }
};

struct S8 {
    using Number = int8_t;
    static auto Reader(bool) {
        return [](int8_t value) { return float(value + 128) * 0.007843138f - 1; };
    }
    // Spreads -1 to 1 over all 256 numbers: -1 becomes -128 and 1 becomes 255 - 128 = 127. The
    // fraction is cut off, so 0 gives 127.5, then 127, and is stored as -1.
    static int8_t Write(float value) { return int8_t(int(Limit((value + 1) * 127.5f, 255)) - 128); }
};

struct U16 {
    using Number = uint16_t;
    static auto Reader(bool) {
        return [](uint16_t value) { return float(value) * 1.5259022e-05f; };
    }
    // The limit comes after the rounding: 1 gives 65535.5, which is brought back to 65535, the
    // most that fits.
    static uint16_t Write(float value) { return uint16_t(Limit(value * 65535 + 0.5f, 65535)); }
};

struct F16 {
    using Number = uint16_t;
    static auto Reader(bool) { return float16::ConvertToFloat; }
    static uint16_t Write(float value) { return float16::ConvertFloatTo16bits(value); }
};

struct F32 {
    using Number = uint32_t; // all 32 bits, whatever they stand for
    static auto Reader(bool) {
        return [](uint32_t bits) { return std::bit_cast<float>(bits); };
    }
    // No limit applies, so values outside 0 to 1 are stored as they are.
    static uint32_t Write(float value) { return std::bit_cast<uint32_t>(value); }
};

template <class Kind, Layout layout>
void Load(const uint8_t* pixels, float* const (&channels)[4], int count, bool isSrgb) {
    using Number = typename Kind::Number;
    // Goes through the row once for each channel wanted. With bytes in the layout "bgra", red
    // starts at byte 2 and moves on by 4; with "l" the three colours all read the same number.
    for (int c = 0; c < 4; ++c) {
        float* out = channels[c];
        if (!out) continue;
        const int place = layout.Find(c);
        // A channel that the format lacks gets a fixed value: opaque for alpha, black for a
        // colour.
        if (place < 0) {
            std::fill_n(out, count, c == 3 ? 1.0f : 0.0f);
            continue;
        }
        // Alpha is never sRGB, so it is read by the linear table even when the colours are not.
        const auto read = Kind::Reader(isSrgb && c < 3);
        const uint8_t* in = pixels + place * sizeof(Number);
        for (int x = 0; x < count; ++x, in += layout.kCount * sizeof(Number)) out[x] = read(ReadNumber<Number>(in));
    }
}

template <class Kind, Layout layout> void Store(const ChannelRow (&channels)[4], uint8_t* pixels, int count) {
    using Number = typename Kind::Number;
    for (int i = 0; i < layout.kCount; ++i) {
        const char name = layout.text[i];
        // Bytes marked '-' keep what the destination held before, whereas '0' overwrites them with
        // zeros.
        if (name == '-') continue;
        uint8_t* out = pixels + i * sizeof(Number);
        // With a step of 0 the index stays 0, so a channel with one value for all pixels is
        // repeated along the row.
        const ChannelRow& row = channels[ChannelOf(name)];
        for (int x = 0; x < count; ++x, out += layout.kCount * sizeof(Number))
            WriteNumber(out, name == '0' ? Number(0) : Kind::Write(row.values[x * row.step]));
    }
}

// The upper eight of ten bits.
uint8_t TopOfTenBits(float value) { return uint8_t(int(Limit(value, 1023)) >> 2); }

template <bool hasAlpha> void StoreLuminance(const ChannelRow (&channels)[4], uint8_t* pixels, int count) {
    const auto& [r, g, b, a] = channels;
    for (int x = 0; x < count; ++x) {
        // The factors add up to 1023, the range of ten bits. White gives 1023.5, is limited to
        // 1023 and ends as 1023 >> 2 = 255.
        const float luminance = (g.values[x * g.step] * 600.50104f + r.values[x * r.step] * 305.87698f) +
                                (b.values[x * b.step] * 116.622f + 0.5f);
        *pixels++ = TopOfTenBits(luminance);
        if (hasAlpha) *pixels++ = TopOfTenBits(a.values[x * a.step] * 1023 + 0.5f);
    }
}

// --- Bytes ---

struct AsIs {
    using Number = uint8_t;
    static uint8_t ToByte(uint8_t value) { return value; }
    static uint8_t FromByte(uint8_t byte) { return byte; }
};
// 16-bit numbers hold 12-bit values …
struct Twelve {
    using Number = uint16_t;
    // 4095 is the top of the range and gives 255; without the limit, 4096 would give 256 and wrap
    // to 0.
    static uint8_t ToByte(uint16_t value) { return uint8_t(std::min(value >> 4, 255)); }
    // 255 is written as 4080, which reads as 255 here but as 4080 >> 8 = 15 by HighByte. Which of
    // them a format reads with is decided in kPixelFormats.
    static uint16_t FromByte(uint8_t byte) { return uint16_t(byte * 16); }
};
// … but most formats are read as if they held 16.
struct HighByte : Twelve {
    static uint8_t ToByte(uint16_t value) { return uint8_t(value >> 8); }
};
struct Unit {
    using Number = float;
    static uint8_t ToByte(float value) { return UnitFloatToByte(value); }
    static float FromByte(uint8_t byte) { return float(byte) * kByteToUnit; }
};
// Has no ToByte and so works with Pack only; halves are read by UnpackHalfs, which also changes
// the colours to sRGB.
struct UnitHalf {
    using Number = uint16_t;
    static uint16_t FromByte(uint8_t byte) { return float16::ConvertFloatTo16bits(Unit::FromByte(byte)); }
};

// Unrolled, so that the places are constants and no pixel asks for them.
template <class Kind, Layout layout, uint8_t missingAlpha = 255>
void Unpack(const uint8_t* pixels, uint8_t* rgba, int count) {
    using Number = typename Kind::Number;
    // Found at compile time, which makes the test in the loop below a constant once it is
    // unrolled.
    static constexpr int kPlaces[] = {layout.Find(0), layout.Find(1), layout.Find(2), layout.Find(3)};
    for (int x = 0; x < count; ++x, pixels += layout.kCount * sizeof(Number), rgba += 4)
#pragma GCC unroll 4
        for (int c = 0; c < 4; ++c) {
            // Missing colours become 0 and missing alpha becomes `missingAlpha`, which is 255
            // unless the table says otherwise, as it does for UV88.
            if (kPlaces[c] >= 0)
                rgba[c] = Kind::ToByte(ReadNumber<Number>(pixels + kPlaces[c] * sizeof(Number)));
            else
                rgba[c] = c == 3 ? missingAlpha : 0;
        }
}

template <class Kind, Layout layout> void Pack(const uint8_t* rgba, uint8_t* pixels, int count) {
    using Number = typename Kind::Number;
    // Bytes marked '-' are skipped here as well and stay as the caller left them.
    for (int x = 0; x < count; ++x, pixels += layout.kCount * sizeof(Number), rgba += 4)
#pragma GCC unroll 4
        for (int i = 0; i < layout.kCount; ++i)
            if (layout.text[i] != '-')
                WriteNumber(pixels + i * sizeof(Number), Number(Kind::FromByte(rgba[ChannelOf(layout.text[i])])));
}

template <bool hasAlpha> void PackLuminance(const uint8_t* rgba, uint8_t* pixels, int count) {
    // The sum is cut off, not rounded, and so can differ from StoreLuminance: full green gives
    // 149.685 and thus 149 here, but 601 >> 2 = 150 there.
    for (int x = 0; x < count; ++x, rgba += 4) {
        *pixels++ = uint8_t(0.587f * rgba[1] + 0.299f * rgba[0] + 0.114f * rgba[2]);
        if (hasAlpha) *pixels++ = rgba[3];
    }
}

// Colours become sRGB when read, but stay linear when written.
void UnpackHalfs(const uint8_t* pixels, uint8_t* rgba, int count) {
    // Counts numbers, not pixels, so every fourth one is alpha, which gets no gamma.
    for (int i = 0; i < count * 4; ++i) {
        const float value = float16::ConvertToFloat(ReadNumber<uint16_t>(pixels + i * 2));
        // Limited before the gamma, so anything above 1 ends as 255 and what is negative or no
        // number as 0.
        const float unit = Limit(value, 1);
        rgba[i] = uint8_t((i % 4 == 3 ? unit : SrgbLinearToGamma(unit)) * 255 + 0.5f);
    }
}

// Channels that share a number. Five and six bits are widened by repeating the highest; four and two are not.
struct BitField {
    int shift, bits;
};
// The order of the parameters is always red, green, blue, alpha, as in `rgba`; where each lies in
// the word is told by its shift alone.
template <class Word, BitField r, BitField g, BitField b, BitField a> struct BitFields {
    static constexpr BitField kFields[] = {r, g, b, a};

    static void Unpack(const uint8_t* pixels, uint8_t* rgba, int count) {
        for (int x = 0; x < count; ++x, pixels += sizeof(Word), rgba += 4)
            for (int c = 0; c < 4; ++c) {
                const auto [shift, bits] = kFields[c];
                // With 0 bits the mask is 0, so a channel without a field reads nothing from the
                // word.
                const uint32_t value = ReadNumber<Word>(pixels) >> shift & ((1u << bits) - 1);
                // A channel without bits counts as 255, as alpha does in Bgr565. Ten bits lose
                // their lowest two. A full five bits, 31, become 248 | 7 = 255, but a full four
                // bits, 15, stop at 240 and a full two, 3, at 192.
                rgba[c] = uint8_t(bits == 0   ? 255
                                  : bits > 8  ? value >> (bits - 8)
                                  : bits >= 5 ? value << (8 - bits) | value >> (2 * bits - 8)
                                              : value << (8 - bits));
            }
    }
    static void Pack(const uint8_t* rgba, uint8_t* pixels, int count) {
        for (int x = 0; x < count; ++x, pixels += sizeof(Word), rgba += 4) {
            uint32_t word = 0;
            for (int c = 0; c < 4; ++c) {
                const auto [shift, bits] = kFields[c];
                // Ten bits get 255 as 1020, with the lowest two left at 0, and 0 bits get `rgba[c]
                // >> 8`, which is nothing. The cast has to come before the outer shift, because a
                // two-bit alpha of 3 moved up by 30 doesn't fit a signed int.
                word |= uint32_t(bits > 8 ? rgba[c] << (bits - 8) : rgba[c] >> (8 - bits)) << shift;
            }
            WriteNumber(pixels, Word(word));
        }
    }
};
using Bgr565 = BitFields<uint16_t, BitField{11, 5}, BitField{5, 6}, BitField{0, 5}, BitField{0, 0}>;
using Bgra4444 = BitFields<uint16_t, BitField{8, 4}, BitField{4, 4}, BitField{0, 4}, BitField{12, 4}>;
using Rgba1010102 = BitFields<uint32_t, BitField{0, 10}, BitField{10, 10}, BitField{20, 10}, BitField{30, 2}>;
using Bgra1010102 = BitFields<uint32_t, BitField{20, 10}, BitField{10, 10}, BitField{0, 10}, BitField{30, 2}>;

// --- The formats ---

constexpr PixelFormat kPixelFormats[] = {
    // clang-format off
    {IMAGE_FORMAT_RGBA8888, Load<U8, "rgba">, Store<U8, "rgba">, Unpack<AsIs, "rgba">, Pack<AsIs, "rgba">, true},
    {IMAGE_FORMAT_ABGR8888, Load<U8, "abgr">, Store<U8, "abgr">, Unpack<AsIs, "abgr">, Pack<AsIs, "abgr">, true},
    {IMAGE_FORMAT_RGB888, Load<U8, "rgb">, Store<U8, "rgb">, Unpack<AsIs, "rgb">, Pack<AsIs, "rgb">, true},
    {IMAGE_FORMAT_BGR888, Load<U8, "bgr">, Store<U8, "bgr">, Unpack<AsIs, "bgr">, Pack<AsIs, "bgr">, true},
    {IMAGE_FORMAT_I8, Load<U8, "l">, StoreLuminance<false>, Unpack<AsIs, "l">, PackLuminance<false>, true},
    {IMAGE_FORMAT_IA88, Load<U8, "la">, StoreLuminance<true>, Unpack<AsIs, "la">, PackLuminance<true>, true},
    {IMAGE_FORMAT_A8, nullptr, nullptr, Unpack<AsIs, "*">, Pack<AsIs, "a">, true},
    {IMAGE_FORMAT_ARGB8888, Load<U8, "argb">, Store<U8, "argb">, Unpack<AsIs, "argb">, Pack<AsIs, "argb">, true},
    {IMAGE_FORMAT_BGRA8888, Load<U8, "bgra">, Store<U8, "bgra">, Unpack<AsIs, "bgra">, Pack<AsIs, "bgra">, true},
    {IMAGE_FORMAT_BGRX8888, Load<U8, "bgr-">, Store<U8, "bgr-">, Unpack<AsIs, "bgr-">, Pack<AsIs, "bgr-">, true},
    {IMAGE_FORMAT_RGBX8888, nullptr, Store<U8, "rgb0">, Unpack<AsIs, "rgba">, Pack<AsIs, "rgb-">, true},
    {IMAGE_FORMAT_BGR565, nullptr, nullptr, Bgr565::Unpack, Bgr565::Pack},
    {IMAGE_FORMAT_BGRA4444, nullptr, nullptr, Bgra4444::Unpack, Bgra4444::Pack},
    {IMAGE_FORMAT_RGBA1010102, nullptr, nullptr, Rgba1010102::Unpack, Rgba1010102::Pack},
    {IMAGE_FORMAT_BGRA1010102, nullptr, nullptr, Bgra1010102::Unpack, Bgra1010102::Pack},
    {IMAGE_FORMAT_UV88, Load<S8, "rg">, Store<S8, "rg">, Unpack<AsIs, "rg", 0>, Pack<AsIs, "rg">},
    {IMAGE_FORMAT_UVWQ8888, Load<S8, "rgba">, Store<S8, "rgba">, Unpack<AsIs, "rgba">, Pack<AsIs, "rgba">},
    {IMAGE_FORMAT_RGBA16161616, Load<U16, "rgba">, Store<U16, "rgba">, Unpack<HighByte, "rgba">, Pack<Twelve, "rgba">},
    {IMAGE_FORMAT_RG1616, Load<U16, "la">, Store<U16, "rg">, Unpack<Twelve, "rg">, Pack<Twelve, "rg">},
    {IMAGE_FORMAT_R16, Load<U16, "l">, Store<U16, "r">, Unpack<HighByte, "l">, Pack<Twelve, "r">},
    {IMAGE_FORMAT_RGBA16161616F, Load<F16, "rgba">, Store<F16, "rgba">, UnpackHalfs, Pack<UnitHalf, "rgba">},
    {IMAGE_FORMAT_RG1616F, nullptr, Store<F16, "rg">, nullptr, Pack<UnitHalf, "rg">},
    {IMAGE_FORMAT_R16F, nullptr, Store<F16, "r">, nullptr, Pack<UnitHalf, "r">},
    {IMAGE_FORMAT_RGBA32323232F, Load<F32, "rgba">, Store<F32, "rgba">, Unpack<Unit, "rgba">, Pack<Unit, "rgba">},
    {IMAGE_FORMAT_RGB323232F, Load<F32, "rgb">, Store<F32, "rgb">, Unpack<Unit, "rgb">, Pack<Unit, "rgb">},
    {IMAGE_FORMAT_RG3232F, nullptr, Store<F32, "rg">, Unpack<Unit, "rg">, Pack<Unit, "rg">},
    {IMAGE_FORMAT_R32F, Load<F32, "r">, Store<F32, "r">, Unpack<Unit, "l">, Pack<Unit, "r">},
    // clang-format on
};

} // namespace

// Searches the table from the start, so callers do better to ask once for an image than for each
// pixel. The reference stays valid, as both the table and kNone are static.
const PixelFormat& GetPixelFormat(ImageFormat format) {
    // Its `format` is 0, which is also the number of IMAGE_FORMAT_RGBA8888, so an unknown format
    // shows by the null functions and not by that field.
    static constexpr PixelFormat kNone{};
    for (const PixelFormat& known : kPixelFormats)
        if (known.format == format) return known;
    return kNone;
}
