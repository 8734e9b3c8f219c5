/*
 * Checks the block codecs on single tiles and on whole images. The tile tests compare with bytes
 * and pixels known beforehand, or send a tile through an encoder and its decoder. The image tests
 * build a FloatBitMap_t, often with MakePicture, write it with Encode, and either decode the
 * blocks to measure the error or compare the bytes of two encodings. Tiles are indexed row by row,
 * so pixel i lies in column i % 4 and row i / 4.
 */
#include "bitmap/blocks/blockcodecs.h"

#include "mathlib/float16.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

// A tile whose columns have these values in all four channels.
ByteTile Columns(int a, int b, int c, int d) {
    const int values[] = {a, b, c, d};
    ByteTile tile;
    for (int i = 0; i < 16; ++i) tile[i].fill(uint8_t(values[i % 4]));
    return tile;
}

// The bytes can be followed by hand. The first block has the endpoints 0xF800 and 0x001F, red and
// blue; its lowest index is 2, so pixel 0 has red 2 * 255 / 3 = 170, and its highest is 3, so
// pixel 15 has red 85. In the DXT5 block, alpha runs from 255 to 0: index 2 gives 6 * 255 / 7 =
// 218 and index 7 gives 255 / 7 = 36.
TEST(Blocks, DecodesEveryPaletteOfTheFormats) {
    const struct {
        ImageFormat format;
        Bytes block;
        Pixel<uint8_t> first, last;
    } cases[] = {
        // Two colours, with the steps between them in the one order and a transparent cyan in the other.
        {IMAGE_FORMAT_DXT1, {0, 0xF8, 0x1F, 0, 2, 0, 0, 0xC0}, {170, 0, 85, 255}, {85, 0, 170, 255}},
        {IMAGE_FORMAT_DXT1, {0x1F, 0, 0, 0xF8, 2, 0, 0, 0xC0}, {127, 0, 127, 255}, {0, 255, 255, 0}},
        {IMAGE_FORMAT_DXT3, {0x0F, 0, 0, 0, 0, 0, 0, 0x80, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 0, 0, 255}, {0, 0, 0, 136}},
        {IMAGE_FORMAT_DXT5, {255, 0, 2, 0, 0, 0, 0, 0xE0, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 0, 0, 218}, {0, 0, 0, 36}},
        {IMAGE_FORMAT_ATI1N, {10, 200, 6, 0, 0, 0, 0, 0xE0}, {0, 0, 0, 0}, {255, 0, 0, 0}},
        {IMAGE_FORMAT_ATI2N, {200, 10, 2, 0, 0, 0, 0, 0, 7, 9, 0, 0, 0, 0, 0, 0x20}, {172, 7, 0, 0}, {200, 9, 0, 0}},
        {IMAGE_FORMAT_BC7, Bytes(16), {0, 0, 0, 0}, {0, 0, 0, 0}}, // no mode
        {IMAGE_FORMAT_R8G8B8_ETC2, {0x30, 0x20, 0x10, 2, 0, 0, 0, 0}, {0x33, 0x23, 0x12, 255}, {0x33, 0x23, 0x12, 255}},
        {IMAGE_FORMAT_R11_EAC, {0x7F, 0x90, 0x6D, 0xB6, 0xDB, 0xFF, 0xFF, 0xFF}, {0, 0, 0, 255}, {253, 253, 253, 255}},
    };
    // Pixel 0 uses the lowest index bits of the DXT blocks and pixel 15 the highest, so checking
    // these two covers the order of the bits as well as the palette.
    for (const auto& [format, block, first, last] : cases) {
        ByteTile tile;
        FindBlockCodec(format)->decode(block.data(), tile);
        EXPECT_EQ(tile[0], first) << format;
        EXPECT_EQ(tile[15], last) << format;
    }
    HalfTile tile;
    // The low five bits of 0x13 select the mode. The tile has to come out black with an alpha of
    // 1, which is 0x3C00 as a half float.
    DecodeBc6hBlock(Bytes(16, 0x13).data(), tile);
    EXPECT_EQ(tile[0], (Pixel<uint16_t>{0, 0, 0, 0x3C00})) << "a mode that isn't used yet";
}

// In the flat ETC2 block, 0x30 holds 6 in its top five bits, which widens to 49; index 0 adds 2,
// so it decodes to 0x33. In the last block the base is 127 and the multiplier 9: the dark columns
// take 127 - 15 * 9, clamped to 0, and the bright ones 127 + 14 * 9 = 253.
TEST(Blocks, EtcEncoderChoosesTheKnownBlocks) {
    ByteTile flat;
    flat.fill({0x30, 0x20, 0x10, 0xFF});
    ByteTile ramp;
    // Red rises from 40 to 88 across the tile and green from 80 to 128 down it, while blue stays
    // put.
    for (int i = 0; i < 16; ++i) ramp[i] = {uint8_t(40 + i % 4 * 16), uint8_t(80 + i / 4 * 16), 100, 255};
    const struct {
        ImageFormat format;
        ByteTile tile;
        Bytes block;
    } cases[] = {
        {IMAGE_FORMAT_R8G8B8_ETC2, flat, {0x30, 0x20, 0x10, 2, 0, 0, 0, 0}},
        {IMAGE_FORMAT_R8G8B8A8_ETC2_EAC, flat, {0xFF, 0, 0, 0, 0, 0, 0, 0, 0x30, 0x20, 0x10, 2, 0, 0, 0, 0}},
        {IMAGE_FORMAT_RG11_EAC, flat, {0x30, 0, 0, 0, 0, 0, 0, 0, 0x20, 0, 0, 0, 0, 0, 0, 0}},
        {IMAGE_FORMAT_R11_EAC, Columns(0, 0, 255, 255), {0x7F, 0x90, 0x6D, 0xB6, 0xDB, 0xFF, 0xFF, 0xFF}},
    };
    for (const auto& [format, tile, expected] : cases) {
        // The expected bytes set the size of the buffer, 8 or 16 depending on the format.
        Bytes block(expected.size());
        FindBlockCodec(format)->encode(tile, {}, block.data());
        EXPECT_EQ(block, expected) << format;
    }
    // A plane through the colours, which no other mode comes near.
    uint8_t block[8];
    ByteTile decoded;
    EncodeEtc2RgbBlock(ramp, {}, block);
    DecodeEtc2RgbBlock(block, decoded);
    for (int i = 0; i < 16; ++i)
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(decoded[i][c], ramp[i][c], 2) << i;
}

TEST(Blocks, Bc7KeepsEveryPlainColour) {
    for (int value = 0; value < 256; ++value) {
        ByteTile tile, decoded;
        // The channels move in different ways, so that a swap would show: 100 gives {100, 155, 50,
        // 100}. The tile has to come back exactly, without a tolerance.
        tile.fill({uint8_t(value), uint8_t(255 - value), uint8_t(value / 2), uint8_t(value)});
        uint8_t block[16];
        EncodeBc7Block(tile, {}, block);
        DecodeBc7Block(block, decoded);
        EXPECT_EQ(decoded, tile) << value;
    }
}

// --- Whole images ---

// Smooth colours, an edge in alpha, and a hue that changes on its own.
FloatBitMap_t MakePicture(int width, int height) {
    FloatBitMap_t bitmap(width, height, 1, 15);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // Red and green stay between 0.2 and 0.8. Alpha changes every 8 columns, on the border
            // of a tile, so no tile mixes its two values. Blue reaches about 0.65 at 64 x 64, but
            // goes slightly above 1 in the picture 256 wide.
            const float values[] = {0.5f + 0.3f * std::sin(float(x) * 0.1f),
                                    0.5f + 0.3f * std::cos(float(y) * 0.1f),
                                    0.4f + 0.002f * float(x + y),
                                    x % 16 < 8 ? 1.0f : 0.6f};
            for (int c = 0; c < 4; ++c) bitmap.RowPointer<float>(c, y)[x] = values[c];
        }
    return bitmap;
}

Bytes Encode(const FloatBitMap_t& bitmap, ImageFormat format, FloatBitmapEncodeSettings_t settings = {}) {
    Bytes blocks(size_t(ImageLoader::GetMemRequired(bitmap.GetColumns(), bitmap.GetRows(), 1, 1, format)));
    // ASSERT_TRUE can't be used in a function that returns a value, so a failure is recorded and
    // the bytes are returned all the same.
    EXPECT_TRUE(bitmap.WriteToBuffer(blocks.data(), blocks.size(), format, settings)) << format;
    return blocks;
}

TEST(Blocks, EveryFormatKeepsImagesOfAnySize) {
    const struct {
        ImageFormat format;
        int channels;
        float error; // root mean square, in steps of a byte
    } cases[] = {
        {IMAGE_FORMAT_DXT1, 3, 4},
        {IMAGE_FORMAT_DXT1_ONEBITALPHA, 3, 4},
        {IMAGE_FORMAT_DXT3, 4, 4},
        {IMAGE_FORMAT_DXT5, 4, 4},
        {IMAGE_FORMAT_DXT5_NM, 4, 4},
        {IMAGE_FORMAT_ATI1N, 1, 1.5f},
        {IMAGE_FORMAT_ATI2N, 2, 1.5f},
        {IMAGE_FORMAT_BC7, 4, 2},
        {IMAGE_FORMAT_R8G8B8_ETC2, 3, 5},
        {IMAGE_FORMAT_R11_EAC, 1, 2},
        {IMAGE_FORMAT_R8G8B8A8_ETC2_EAC, 4, 5},
        {IMAGE_FORMAT_RG11_EAC, 2, 2},
    };
    // The first three sizes leave tiles partly filled, at the right, at the bottom or both; the
    // last one fills its tiles.
    const int sizes[][2] = {{1, 1}, {2, 8}, {5, 3}, {64, 64}};
    for (const auto& [format, channels, allowed] : cases)
        for (const auto& [width, height] : sizes)
            for (const FloatBitmapEncodeSettings_t settings : {FloatBitmapEncodeSettings_t{0, 2}, {2, 4}}) {
                const FloatBitMap_t bitmap = MakePicture(width, height);
                const Bytes blocks = Encode(bitmap, format, settings);
                float sum = 0;
                // The callback adds to `sum` without a lock, which is why the decoding has to stay
                // on one thread. For the tallest images, just the first 8 rows are compared.
                DecodeImage<uint8_t>(blocks.data(),
                                     ImageLoader::GetImageFormatInfo(format).bytesPerBlock,
                                     width,
                                     std::min(height, 8), // few enough rows to stay on this thread
                                     FindBlockCodec(format)->decode,
                                     [&](int y, const Pixel<uint8_t>* pixels) {
                                         for (int x = 0; x < width; ++x)
                                             for (int c = 0; c < channels; ++c) {
                                                 // Compares with the unrounded source value, so
                                                 // rounding to a byte counts towards the error too.
                                                 const float error =
                                                     float(pixels[x][c]) - bitmap.GetFloat(c, x, y) * 255;
                                                 sum += error * error;
                                             }
                                     });
                // The sum is divided by the number of samples, not of pixels: a limit of 4 allows
                // a mean squared error of 16 per channel value.
                EXPECT_LE(std::sqrt(sum / float(width * std::min(height, 8) * channels)), allowed)
                    << ImageLoader::GetImageFormatInfo(format).name << ' ' << width << " x " << height;
            }
}

TEST(Blocks, HigherQualitiesAreNeverWorse) {
    ByteTile soft; // a gradient of a few steps
    // Red and green span 3 steps and blue 7, less than the spacing of 5-bit endpoints, so the
    // choice of endpoints and indices decides the error.
    for (int i = 0; i < 16; ++i) soft[i] = {uint8_t(100 + i % 4), uint8_t(120 + i / 4), uint8_t(90 + i / 2), 255};
    for (const ImageFormat format : {IMAGE_FORMAT_DXT1, IMAGE_FORMAT_DXT3, IMAGE_FORMAT_DXT5}) {
        int errors[2] = {};
        for (const uint32_t quality : {2u, 4u}) {
            uint8_t block[16];
            ByteTile decoded;
            FindBlockCodec(format)->encode(soft, {0, quality}, block);
            FindBlockCodec(format)->decode(block, decoded);
            // Dividing the quality by 4 gives the index: 2 goes to errors[0] and 4 to errors[1].
            for (int i = 0; i < 16; ++i)
                for (int c = 0; c < 3; ++c)
                    errors[quality / 4] += (decoded[i][c] - soft[i][c]) * (decoded[i][c] - soft[i][c]);
        }
        EXPECT_LE(errors[1], errors[0]) << format;
    }
}

TEST(Blocks, SettingsCountOnlyWhereTheyBelong) {
    const FloatBitMap_t bitmap = MakePicture(32, 32);
    EXPECT_EQ(Encode(bitmap, IMAGE_FORMAT_DXT5_NM, {ENCODE_FLAG_PERCEPTUAL}), Encode(bitmap, IMAGE_FORMAT_DXT5_NM));
    EXPECT_EQ(Encode(bitmap, IMAGE_FORMAT_DXT3, {ENCODE_FLAG_BUILTIN_DXT}), Encode(bitmap, IMAGE_FORMAT_DXT3));
    // Shows that the perceptual flag does change plain DXT5 for this picture; without this, the
    // first comparison would also hold if the flag had no effect anywhere.
    EXPECT_NE(Encode(bitmap, IMAGE_FORMAT_DXT5, {ENCODE_FLAG_PERCEPTUAL}), Encode(bitmap, IMAGE_FORMAT_DXT5));
}

TEST(Blocks, Bc6hKeepsBrightAndDarkValues) {
    for (const uint32_t quality : {0u, 2u, 4u})
        for (const auto& [width, height] : {std::pair{1, 1}, {5, 3}, {64, 16}}) {
            // The values span many powers of two: at 64 x 16 red goes up to 2^7.05, about 132,
            // while blue starts at 2^-8. The check below is on the ratio, so 2 percent is allowed
            // for dark and bright values alike.
            FloatBitMap_t bitmap(width, height, 1, 7);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x)
                    for (int c = 0; c < 3; ++c)
                        bitmap.RowPointer<float>(c, y)[x] =
                            std::exp2(float(x) * 0.1f + float(y) * 0.05f - float(c) * 4);
            const Bytes blocks = Encode(bitmap, IMAGE_FORMAT_BC6H, {0, quality});
            DecodeImage<uint16_t>(
                blocks.data(), 16, width, std::min(height, 8), DecodeBc6hBlock, [&](int y, const Pixel<uint16_t>* row) {
                    for (int x = 0; x < width; ++x)
                        for (int c = 0; c < 3; ++c)
                            EXPECT_NEAR(float16::ConvertToFloat(row[x][c]) / bitmap.GetFloat(c, x, y), 1, 0.02f);
                });
        }
    // Values that the format can't hold: a negative one and a NaN become 0, and 70000 becomes
    // 0x7BFF, the largest finite half float, 65504.
    FloatBitMap_t odd(1, 1, 1, 7);
    odd.Clear(-1, std::numeric_limits<float>::quiet_NaN(), 70000, 1);
    HalfTile tile;
    DecodeBc6hBlock(Encode(odd, IMAGE_FORMAT_BC6H).data(), tile);
    EXPECT_EQ(tile[0], (Pixel<uint16_t>{0, 0, 0x7BFF, 0x3C00}));
}

TEST(Blocks, ManyThreadsWriteTheSameBytesAsOne) {
    constexpr int kWidth = 256, kHeight = 64;
    const FloatBitMap_t whole = MakePicture(kWidth, kHeight);
    for (const ImageFormat format :
         {IMAGE_FORMAT_DXT1, IMAGE_FORMAT_BC6H, IMAGE_FORMAT_BC7, IMAGE_FORMAT_R8G8B8_ETC2}) {
        Bytes oneByOne;
        // Each band is exactly one row of tiles, so the 16 results joined from top to bottom must
        // equal the encoding of the whole picture.
        for (int top = 0; top < kHeight; top += 4) { // too little for a second thread
            FloatBitMap_t band(kWidth, 4, 1, 15);
            for (int c = 0; c < 4; ++c)
                for (int y = 0; y < 4; ++y)
                    std::copy_n(whole.RowPointer<float>(c, top + y), kWidth, band.RowPointer<float>(c, y));
            const Bytes blocks = Encode(band, format);
            oneByOne.insert(oneByOne.end(), blocks.begin(), blocks.end());
        }
        EXPECT_EQ(Encode(whole, format), oneByOne) << format;
    }
}

TEST(Blocks, AChannelWithOneValueForAllKeepsIt) {
    FloatBitMap_t bitmap(4, 4, 1, 7);
    bitmap.Clear(0.2f, 0.4f, 0.6f, 1);
    for (const ImageFormat format : {IMAGE_FORMAT_BC7, IMAGE_FORMAT_R8G8B8A8_ETC2_EAC, IMAGE_FORMAT_DXT5})
        for (const float alpha : {1.0f, 0.2f}) {
            // Alpha 0.2 has to come back as exactly 51, although the colours beside it may lose
            // precision.
            bitmap.FillChannel(3, alpha);
            ByteTile tile;
            FindBlockCodec(format)->decode(Encode(bitmap, format).data(), tile);
            EXPECT_EQ(tile[5][3], uint8_t(alpha * 255)) << format;
        }
}

TEST(Blocks, TheQuickDxtEncoderHasItsOwnSmallestTiles) {
    FloatBitMap_t pixel(1, 1, 1, 15);
    pixel.Clear(1, 1, 1, 1);
    ByteTile tile;
    DecodeDxt5Block(Encode(pixel, IMAGE_FORMAT_DXT5, {ENCODE_FLAG_BUILTIN_DXT}).data(), tile);
    EXPECT_EQ(tile[0][3], 255);
    // Only pixel 0 belongs to the image. The quick encoder leaves the rest of the tile at alpha 0,
    // while the default one carries the pixel's 255 into it.
    EXPECT_EQ(tile[1][3], 0) << "a single pixel stands alone";
    DecodeDxt5Block(Encode(pixel, IMAGE_FORMAT_DXT5).data(), tile);
    EXPECT_EQ(tile[1][3], 255);
}

} // namespace
