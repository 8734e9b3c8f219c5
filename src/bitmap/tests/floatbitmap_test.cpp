/*
 * Checks the float bitmap on grids of a few pixels, small enough to work the results out by hand:
 * copying, gamma, packing of bright colours, filling of holes, resizing, and conversion from and
 * to packed pixel formats. A test gives channels their values with SetRow, Clear or RowPointer,
 * runs an operation and reads the result back with GetFloat or RowOf. Bitmaps are local to their
 * test; the logging state is shared, so it is pushed and popped around calls that have to fail.
 */
#include "bitmap/floatbitmap.h"

#include "morv0/logging.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

std::vector<float> RowOf(const FloatBitMap_t& bitmap, int channel, int y = 0) {
    std::vector<float> row;
    for (int x = 0; x < bitmap.GetColumns(); ++x) row.push_back(bitmap.GetFloat(channel, x, y));
    return row;
}
// Does not look at the width: `values` must not be longer than the row, and a shorter list leaves
// the rest of the row as it was.
void SetRow(FloatBitMap_t& bitmap, int channel, const std::vector<float>& values, int y = 0) {
    std::copy(values.begin(), values.end(), bitmap.RowPointer<float>(channel, y));
}
using Floats = std::vector<float>;

TEST(FloatBitmap, CopiesOnlyWhatHasValuesForEveryPixel) {
    FloatBitMap_t red(3, 1, 1, 1);
    // With channel mask 1, red alone has pixels, here 0.25. The other three numbers become
    // constants of their channels.
    red.Clear(0.25f, 0.5f, 0, 1);
    const FloatBitMap_t full(&red);
    EXPECT_EQ(full.GetChannelMask(), 15u);
    EXPECT_EQ(RowOf(full, 0), (Floats{0.25f, 0.25f, 0.25f}));
    EXPECT_EQ(RowOf(full, 1), (Floats{0, 0, 0})) << "a constant is no value of a pixel";
    EXPECT_EQ(RowOf(full, 3), (Floats{1, 1, 1}));

    FloatBitMap_t alike, copy;
    // Unlike a copy, a bitmap made like another takes its constants over: green reads 0.5 even at
    // x = 4, which the source does not have.
    alike.InitLike(5, 1, 1, red);
    EXPECT_EQ(alike.GetFloat(1, 4, 0), 0.5f);
    copy.CopyFloatBitmap(&red);
    EXPECT_EQ(copy.GetFloat(1, 0, 0), 0);
    EXPECT_EQ(copy.GetFloat(3, 0, 0), 1);
    copy.ScaleChannels(2);
    EXPECT_EQ(copy.GetFloat(0, 2, 0), 0.5f);
    EXPECT_EQ(copy.GetFloat(3, 2, 0), 1);
}

TEST(FloatBitmap, GammaChangesColoursOnly) {
    FloatBitMap_t bitmap(4, 1, 1, 15);
    // Mode 1 changes nothing. Mode 2 is the sRGB curve after a clamp to 0..1, so 1.5 gives 1, and
    // 0.02 lies on the straight part: 0.02 / 12.92 = 0.001548. Mode 4 squares without a clamp, so
    // -0.1 gives 0.01.
    for (const auto& [mode, expected] : std::vector<std::pair<uint8_t, Floats>>{
             {1, {0.5f, -0.1f, 1.5f, 0.02f}}, {2, {0.21404f, 0, 1, 0.001548f}}, {4, {0.25f, 0.01f, 2.25f, 0.0004f}}}) {
        // The conversion works in place, so each mode needs fresh values. Alpha gets the same ones
        // to show that it is left alone.
        for (int c = 0; c < 4; ++c) SetRow(bitmap, c, {0.5f, -0.1f, 1.5f, 0.02f});
        bitmap.ConvertGammaToLinear(mode);
        for (int x = 0; x < 4; ++x) EXPECT_NEAR(bitmap.GetFloat(0, x, 0), expected[x], 1e-5f) << int(mode) << ' ' << x;
        EXPECT_EQ(RowOf(bitmap, 3), (Floats{0.5f, -0.1f, 1.5f, 0.02f}));
    }
}

TEST(FloatBitmap, PacksBrightColoursWithACommonFactor) {
    FloatBitMap_t bitmap(4, 1, 1, 15);
    SetRow(bitmap, 0, {8, 0.01f, 0, 20});
    SetRow(bitmap, 1, {4, 0, 0, 0});
    SetRow(bitmap, 2, {0, 0, 0, 0});
    // The factor is the largest colour divided by 8, rounded up to a step of 1/255 and at most 1.
    // For 0.01 that is 0.00125, so 1/255; rounding to the nearest step would give 0 and lose the
    // colour. Black gets 0, and 20 is beyond the range.
    bitmap.EncodeRGBM(8);
    const Floats factors = {1, 1 / 255.0f, 0, 1};
    for (int x = 0; x < 4; ++x) EXPECT_NEAR(bitmap.GetFloat(3, x, 0), factors[x], 1e-6f);
    EXPECT_NEAR(bitmap.GetFloat(1, 0, 0), 0.5f, 1e-5f);
    EXPECT_NEAR(bitmap.GetFloat(0, 1, 0) * 8 / 255, 0.01f, 1e-6f);
}

TEST(FloatBitmap, DilationFillsHolesFromTheirNeighbours) {
    FloatBitMap_t bitmap(5, 5, 1, 15);
    // Alpha 0 marks a hole. Here all pixels are holes, so there is no colour to spread.
    bitmap.Clear(0, 0, 0, 0);
    bitmap.DilateByAverage(3);
    EXPECT_EQ(RowOf(bitmap, 0, 2), (Floats{0, 0, 0, 0, 0})) << "nothing to take from";
    bitmap.RowPointer<float>(0, 2)[2] = 0.5f;
    bitmap.RowPointer<float>(3, 2)[2] = 1;
    bitmap.DilateByAverage(0);
    EXPECT_EQ(bitmap.GetFloat(0, 1, 1), 0);
    // The average counts neighbours with alpha and no others, so the eight pixels around the
    // centre get the full 0.5, not a ninth of it.
    bitmap.DilateByAverage(1);
    EXPECT_EQ(RowOf(bitmap, 0, 1), (Floats{0, 0.5f, 0.5f, 0.5f, 0}));
    bitmap.DilateByAverage(2);
    EXPECT_NEAR(bitmap.GetFloat(0, 0, 0), 0.5f, 1e-6f);
    EXPECT_EQ(bitmap.GetFloat(3, 0, 0), 0) << "a hole stays one";

    FloatBitMap_t line(4, 1, 1, 15);
    SetRow(line, 0, {1, 2, 0, 0});
    SetRow(line, 3, {1, 1, 0, 0});
    // Continues the slope of the solid pixels: from 1 and 2 it goes on to 3 and 4, where an
    // average could not exceed 2.
    line.DilateByExtrapolation(2);
    EXPECT_EQ(RowOf(line, 0), (Floats{1, 2, 3, 4}));
}

TEST(FloatBitmap, ResizesAndHalves) {
    // The new pixel centres fall at -0.25, 0.25, 0.75 and 1.25 between the two old ones. Clamped,
    // the outer two give 0 and 1; wrapped, the first mixes in a quarter of the other end and gives
    // 0.25.
    for (const auto& [clamp, expected] :
         std::vector<std::pair<bool, Floats>>{{true, {0, 0.25f, 0.75f, 1}}, {false, {0.25f, 0.25f, 0.75f, 0.75f}}}) {
        FloatBitMap_t bitmap(2, 1, 1, 1);
        SetRow(bitmap, 0, {0, 1});
        bitmap.Resize(4, 1, clamp);
        EXPECT_EQ(RowOf(bitmap, 0), expected);
    }

    // In the 5 by 5 image a result covers 2.5 columns, with weights 0.4, 0.4 and 0.2, so the first
    // is 0.8. A single row of 5 is averaged in plain pairs, and column 4 is not used.
    const struct {
        int width, height;
        Floats halved; // of 0, 1, 2 … along each row
    } cases[] = {
        {4, 4, {0.5f, 2.5f}},
        {5, 5, {0 * 0.4f + 1 * 0.4f + 2 * 0.2f, 2 * 0.2f + 3 * 0.4f + 4 * 0.4f}},
        {4, 5, {0.5f, 2.5f}},
        {5, 1, {0.5f, 2.5f}},
        {1, 1, {0}},
    };
    FloatBitMap_t empty, small(2, 2, 1, 1);
    empty.QuarterSize(&small);
    EXPECT_EQ(small.GetColumns(), 0);
    small.Resize(2, -1, true);
    EXPECT_EQ(small.GetColumns(), 0);
    small.Resize(2, 1, true);
    EXPECT_EQ(RowOf(small, 0), (Floats{0, 0}));
    for (const auto& [width, height, halved] : cases) {
        FloatBitMap_t source(width, height, 1, 1), half;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) source.RowPointer<float>(0, y)[x] = float(x);
        source.QuarterSize(&half);
        EXPECT_EQ(half.GetRows(), std::max(1, height / 2));
        ASSERT_EQ(half.GetColumns(), int(halved.size()));
        for (size_t x = 0; x < halved.size(); ++x) EXPECT_NEAR(half.GetFloat(0, int(x), 0), halved[x], 1e-6f) << width;
    }
}

// --- Pixels in other formats ---

using Bytes = std::vector<uint8_t>;

TEST(FloatBitmap, LoadsPixels) {
    const float nan = std::numeric_limits<float>::quiet_NaN(), infinite = std::numeric_limits<float>::infinity();
    // Bytes stand in memory order, low byte first: {0, 0x3C} is the half 0x3C00, which is 1. UV88
    // is signed, so 0x80 is -1 and 0x7F is 1.
    const struct {
        ImageFormat format;
        Bytes pixel;
        uint8_t gammaMode;
        float rgba[4];
    } cases[] = {
        {IMAGE_FORMAT_BGRA8888, {10, 20, 30, 40}, 0, {30 / 255.0f, 20 / 255.0f, 10 / 255.0f, 40 / 255.0f}},
        {IMAGE_FORMAT_RGBA8888, {128, 128, 128, 128}, 2, {0.21586f, 0.21586f, 0.21586f, 128 / 255.0f}},
        {IMAGE_FORMAT_I8, {128}, 2, {0.21586f, 0.21586f, 0.21586f, 1}},
        {IMAGE_FORMAT_IA88, {255, 51}, 5, {1, 1, 1, 0.2f}},
        {IMAGE_FORMAT_UV88, {0x80, 0x7F}, 0, {-1, 1, 0, 1}},
        {IMAGE_FORMAT_RGBA16161616F, {0, 0x3C, 0, 0x7C, 1, 0, 0, 0x80}, 0, {1, infinite, 0x1p-24f, -0.0f}},
        {IMAGE_FORMAT_RG1616, {255, 255, 0, 0}, 0, {1, 1, 1, 0}},
        {IMAGE_FORMAT_R32F, {0, 0, 0, 0x40}, 2, {2, nan, nan, nan}}, // nan: left as it was
    };
    for (const auto& [format, pixel, gammaMode, rgba] : cases) {
        FloatBitMap_t bitmap(1, 1, 1, 15);
        bitmap.Clear(9, 9, 9, 9);
        ASSERT_TRUE(bitmap.LoadFromBuffer(pixel.data(), pixel.size(), format, gammaMode)) << format;
        for (int c = 0; c < 4; ++c) {
            const float value = bitmap.GetFloat(c, 0, 0), expected = std::isnan(rgba[c]) ? 9 : rgba[c];
            // The comparison with == is needed for infinity, because infinity minus infinity is
            // nan and fails the test of distance.
            EXPECT_TRUE(value == expected || std::abs(value - expected) < 1e-5f) << format << ' ' << c << ' ' << value;
        }
    }
    const Bytes white(8 * 4, 100);
    FloatBitMap_t opaque(8, 1, 1, 7);
    ASSERT_TRUE(opaque.LoadFromBuffer(white.data(), white.size(), IMAGE_FORMAT_RGBA8888, 0));
    EXPECT_EQ(opaque.GetFloat(3, 5, 0), 1) << "alpha is not the file's where there is no room for it";

    LoggingSystem_PushLoggingState();
    EXPECT_FALSE(opaque.LoadFromBuffer(white.data(), white.size() - 1, IMAGE_FORMAT_RGBA8888, 0));
    // Eight pixels of DXT1 are two blocks of 8 bytes, so the size is right and it is the format
    // that is refused.
    EXPECT_FALSE(opaque.LoadFromBuffer(white.data(), 16, IMAGE_FORMAT_DXT1, 0));
    LoggingSystem_PopLoggingState();
}

TEST(FloatBitmap, WritesPixels) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    const struct {
        ImageFormat format;
        float rgba[4];
        Bytes pixel;
    } cases[] = {
        {IMAGE_FORMAT_RGBA8888, {-0.2f, 0.5f, 1, nan}, {0, 128, 255, 0}},
        {IMAGE_FORMAT_BGRX8888, {1, 0, 0, 0}, {0, 0, 255, 0xAA}},
        {IMAGE_FORMAT_RGBX8888, {1, 0, 0, 1}, {255, 0, 0, 0}},
        {IMAGE_FORMAT_I8, {1, 1, 1, 1}, {255}},
        {IMAGE_FORMAT_I8, {0.5f, 0.5f, 0.5f, 1}, {128}},
        {IMAGE_FORMAT_IA88, {0.75f, 0.75f, 0.75f, 0}, {191, 0}},
        {IMAGE_FORMAT_UV88, {0, 0, 0, 1}, {0xFF, 0xFF}},
        {IMAGE_FORMAT_UV88, {1, -1, 0, 1}, {0x7F, 0x80}},
        {IMAGE_FORMAT_RG1616, {1e12f, nan, 0, 1}, {255, 255, 0, 0}},
        {IMAGE_FORMAT_R16F, {-70000, 0, 0, 1}, {0xFF, 0xFB}},
    };
    for (const auto& [format, rgba, pixel] : cases) {
        FloatBitMap_t bitmap(1, 1, 1, 15);
        bitmap.Clear(rgba[0], rgba[1], rgba[2], rgba[3]);
        // The filler shows which bytes are left alone: BGRX8888 keeps 0xAA in its fourth byte,
        // RGBX8888 writes 0 there.
        Bytes out(pixel.size(), 0xAA);
        ASSERT_TRUE(bitmap.WriteToBuffer(out.data(), out.size(), format, {})) << format;
        EXPECT_EQ(out, pixel) << format;
    }

    FloatBitMap_t volume(1, 1, 3, 1);
    for (int z = 0; z < 3; ++z) volume.RowPointer<float>(0, 0, z)[0] = float(z) / 2;
    Bytes out(3 * 3);
    ASSERT_TRUE(volume.WriteToBuffer(out.data(), out.size(), IMAGE_FORMAT_RGB888, {}));
    EXPECT_EQ(out, (Bytes{0, 0, 0, 128, 0, 0, 255, 0, 0}));

    LoggingSystem_PushLoggingState();
    EXPECT_FALSE(volume.WriteToBuffer(out.data(), 8, IMAGE_FORMAT_RGB888, {}));
    // Three pixels of two bytes fill these 6 exactly, so again the format is refused, not the
    // size.
    EXPECT_FALSE(volume.WriteToBuffer(out.data(), 6, IMAGE_FORMAT_RGB565, {}));
    LoggingSystem_PopLoggingState();
}

} // namespace
