// DXT and ATI: two colours a block and two values a channel, with the steps between them.

#include "bitmap/blocks/blockcodecs.h"

#include <algorithm>
#include <cstring>
#include <squish.h>
#include <stb_dxt.h>

// --- Encoding ---
//
// stb_dxt takes a hundredth of libsquish's time and is nearly as good, and better on soft gradients. The highest
// qualities and weighted channels take the better block of both; colours beside transparent pixels need the latter.

static bool IsThorough(const FloatBitmapEncodeSettings_t& settings) {
    return !(settings.m_nFlags & ENCODE_FLAG_BUILTIN_DXT) &&
           (settings.m_nFlags & ENCODE_FLAG_PERCEPTUAL || settings.m_nQuality > 2);
}

struct Weights {
    float channels[4] = {1, 1, 1, 1};
    explicit Weights(const FloatBitmapEncodeSettings_t& settings) {
        if (settings.m_nFlags & ENCODE_FLAG_PERCEPTUAL)
            channels[0] = 0.3086f, channels[1] = 0.6094f, channels[2] = 0.082f;
    }
};

static void EncodeWithSquish(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, int format,
                             uint8_t* block) {
    squish::Compress(tile[0].data(), block, format | squish::kColourClusterFit, Weights(settings).channels);
}

static void EncodeWithStb(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, bool withAlpha,
                          uint8_t* block) {
    const bool isFast = settings.m_nFlags & ENCODE_FLAG_BUILTIN_DXT;
    stb_compress_dxt_block(block, tile[0].data(), withAlpha, isFast ? STB_DXT_NORMAL : STB_DXT_HIGHQUAL);
}

static float WeightedError(const ByteTile& tile, BlockDecoder decode, const uint8_t* block, const Weights& weights) {
    ByteTile decoded;
    decode(block, decoded);
    float sum = 0;
    for (int i = 0; i < 16; ++i)
        for (int c = 0; c < 4; ++c) {
            const float error = float(decoded[i][c] - tile[i][c]) * weights.channels[c];
            sum += error * error;
        }
    return sum;
}

// Replaces a block by that of the thorough encoder, where the settings want it and it is better.
static void Improve(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, int format, BlockDecoder decode,
                    uint8_t* block) {
    if (!IsThorough(settings)) return;
    uint8_t other[16];
    EncodeWithSquish(tile, settings, format, other);
    const Weights weights(settings);
    if (WeightedError(tile, decode, other, weights) < WeightedError(tile, decode, block, weights))
        std::copy_n(other, format == squish::kDxt1 ? 8 : 16, block);
}

void EncodeDxt1Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    ByteTile opaque = tile;
    for (Pixel<uint8_t>& pixel : opaque) pixel[3] = 255;
    EncodeWithStb(opaque, settings, false, block);
    Improve(opaque, settings, squish::kDxt1, DecodeDxt1Block, block);
}

void EncodeDxt1AlphaBlock(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    if (std::any_of(tile.begin(), tile.end(), [](const Pixel<uint8_t>& pixel) { return pixel[3] < 128; }))
        EncodeWithSquish(tile, settings, squish::kDxt1, block);
    else
        EncodeDxt1Block(tile, settings, block);
}

void EncodeDxt3Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    const auto fourBits = [&](int i) { return (tile[i][3] * 15 + 127) / 255; };
    for (int i = 0; i < 8; ++i) block[i] = uint8_t(fourBits(2 * i) | fourBits(2 * i + 1) << 4);
    EncodeWithStb(tile, settings, false, block + 8);
    Improve(tile, settings, squish::kDxt3, DecodeDxt3Block, block);
}

void EncodeDxt5Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    EncodeWithStb(tile, settings, true, block);
    Improve(tile, settings, squish::kDxt5, DecodeDxt5Block, block);
}

void EncodeAti1Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    EncodeWithSquish(tile, settings, squish::kBc4, block);
}

void EncodeAti2Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    EncodeWithSquish(tile, settings, squish::kBc5, block);
}

// --- Decoding ---

static Pixel<uint8_t> Expand565(uint16_t color) {
    const int r = color >> 11, g = color >> 5 & 63, b = color & 31;
    return {uint8_t(r << 3 | r >> 2), uint8_t(g << 2 | g >> 4), uint8_t(b << 3 | b >> 2), 255};
}

void DecodeDxt1Block(const uint8_t* block, ByteTile& tile) {
    const uint16_t first = uint16_t(block[0] | block[1] << 8), second = uint16_t(block[2] | block[3] << 8);
    // Where the order of the colours calls for three of them, the fourth is a transparent cyan, in all DXT formats.
    Pixel<uint8_t> palette[4] = {Expand565(first), Expand565(second), {0, 0, 0, 255}, {0, 255, 255, 0}};
    for (int c = 0; c < 3; ++c) {
        const int a = palette[0][c], b = palette[1][c];
        palette[2][c] = uint8_t(first > second ? (2 * a + b) / 3 : (a + b) / 2);
        if (first > second) palette[3][c] = uint8_t((a + 2 * b) / 3);
    }
    if (first > second) palette[3][3] = 255;
    for (int i = 0; i < 16; ++i) tile[i] = palette[block[4 + i / 4] >> i % 4 * 2 & 3];
}

// The other half of a DXT5 block, and all of an ATI block: one channel.
static void DecodeChannel(const uint8_t* block, ByteTile& tile, int channel) {
    const int a = block[0], b = block[1];
    const int steps = a > b ? 7 : 5; // between the two values
    uint8_t palette[8] = {uint8_t(a), uint8_t(b)};
    for (int i = 1; i < steps; ++i) palette[i + 1] = uint8_t(((steps - i) * a + i * b) / steps);
    if (steps == 5) palette[6] = 0, palette[7] = 255;
    uint64_t indices = 0;
    std::memcpy(&indices, block + 2, 6);
    for (int i = 0; i < 16; ++i, indices >>= 3) tile[i][channel] = palette[indices & 7];
}

void DecodeDxt3Block(const uint8_t* block, ByteTile& tile) {
    DecodeDxt1Block(block + 8, tile);
    for (int i = 0; i < 16; ++i) tile[i][3] = uint8_t((block[i / 2] >> i % 2 * 4 & 15) * 17);
}

void DecodeDxt5Block(const uint8_t* block, ByteTile& tile) {
    DecodeDxt1Block(block + 8, tile);
    DecodeChannel(block, tile, 3);
}

void DecodeAti1Block(const uint8_t* block, ByteTile& tile) {
    tile = {};
    DecodeChannel(block, tile, 0);
}

void DecodeAti2Block(const uint8_t* block, ByteTile& tile) {
    DecodeAti1Block(block, tile);
    DecodeChannel(block + 8, tile, 1);
}
