/*
 * Checks ImageLoader::ConvertImage by comparing raw bytes. A table of single pixels fixes the
 * rounding, clamping and channel order for many pairs of formats, and a table of refusals makes
 * sure that a failed call leaves the target as it was. The last test covers strides, a larger
 * image and images without rows. Input and expected output are in memory order, with BytesOf
 * turning wider numbers into such bytes.
 */
#include "bitmap/convertimage.h"

#include "morv0/logging.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

// Keeps the byte order of the machine: on a little-endian one, the 16-bit 4080, or 0x0FF0, becomes
// 0xF0, 0x0F.
template <class Number> Bytes BytesOf(std::initializer_list<Number> numbers) {
    Bytes bytes(numbers.size() * sizeof(Number));
    std::memcpy(bytes.data(), numbers.begin(), bytes.size());
    return bytes;
}

// The scale depends on the pair of formats. The 16-bit 4096 becomes 1.0 as a 32-bit float but
// 0x2C00, which is 0.0625, as a half. RG1616 divides by 16 on the way to bytes, so 160 gives 10
// and 5000 is clamped to 255. Four-bit channels are only shifted, 15 giving 240, while the five
// bits of BGR565 widen to the full 255.
TEST(ConvertImage, ConvertsAPixel) {
    // Infinity depends on the source: as a 32-bit float it turns into byte 0, as a half into 255
    // or, among floats, 65504. NaN becomes 0 in both.
    const float nan = std::numeric_limits<float>::quiet_NaN(), infinite = std::numeric_limits<float>::infinity();
    const struct {
        ImageFormat from, to;
        Bytes in, out;
    } cases[] = {
        {IMAGE_FORMAT_BGRA8888_LINEAR, IMAGE_FORMAT_RGBA8888, {1, 2, 3, 4}, {3, 2, 1, 4}},
        {IMAGE_FORMAT_BGRA8888, IMAGE_FORMAT_BGRX8888, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_BGRX8888, {1, 2, 3, 4}, {3, 2, 1, 0xAA}},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_I8, {255, 255, 255, 0}, {255}},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_R16, {255, 0, 0, 0}, BytesOf<uint16_t>({4080})},
        {IMAGE_FORMAT_R16, IMAGE_FORMAT_RGBA8888, BytesOf<uint16_t>({4080}), {15, 15, 15, 255}},
        {IMAGE_FORMAT_RG1616, IMAGE_FORMAT_RGBA8888, BytesOf<uint16_t>({5000, 160}), {255, 10, 0, 255}},
        {IMAGE_FORMAT_BGRA4444, IMAGE_FORMAT_RGBA8888, {0xFF, 0xFF}, {240, 240, 240, 240}},
        {IMAGE_FORMAT_BGR565, IMAGE_FORMAT_RGBA8888, {0x1F, 0xF8}, {255, 0, 255, 255}},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_BGR565, {0, 255, 8, 0}, {0xE1, 0x07}},
        {IMAGE_FORMAT_RGBA1010102, IMAGE_FORMAT_RGBA8888, BytesOf<uint32_t>({0xC00003FF}), {255, 0, 0, 192}},
        {IMAGE_FORMAT_UV88, IMAGE_FORMAT_RGBA8888, {5, 6}, {5, 6, 0, 0}},
        {IMAGE_FORMAT_A8, IMAGE_FORMAT_RGB888, {7}, {7, 7, 7}},
        {IMAGE_FORMAT_RGBA32323232F, IMAGE_FORMAT_RGBA8888, BytesOf({nan, infinite, 2.0f, 0.5f}), {0, 0, 255, 128}},
        {IMAGE_FORMAT_RGBA16161616F,
         IMAGE_FORMAT_RGBA8888,
         BytesOf<uint16_t>({0x7C00, 0x7E00, 0x3800, 0x3800}),
         {255, 0, 188, 128}},
        {IMAGE_FORMAT_RGBA16161616F,
         IMAGE_FORMAT_RGBA32323232F,
         BytesOf<uint16_t>({0x7C00, 0xFC00, 0x7E00, 1}),
         BytesOf({65504.0f, -65504.0f, 0.0f, 0x1p-24f})},
        {IMAGE_FORMAT_RGBA16161616,
         IMAGE_FORMAT_RGB323232F,
         BytesOf<uint16_t>({4096, 0, 2048, 9}),
         BytesOf({1.0f, 0.0f, 0.5f})},
        {IMAGE_FORMAT_RGBA16161616,
         IMAGE_FORMAT_RGBA16161616F,
         BytesOf<uint16_t>({4096, 0, 0, 0}),
         BytesOf<uint16_t>({0x2C00, 0, 0, 0})},
        {IMAGE_FORMAT_RGB323232F,
         IMAGE_FORMAT_RGBA16161616,
         BytesOf({1.0f, 0.5f, -1.0f}),
         BytesOf<uint16_t>({4096, 2048, 0, 65535})},
        {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_RGBA8888, BytesOf({1.0f, 0.5f, 0.25f}), {254, 127, 64, 32}},
        {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_BGRA8888, BytesOf({16.0f, 0.0f, 0.0f}), {0, 0, 255, 255}},
        {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_BGRX8888, BytesOf({1.0f, 0.5f, 0.25f}), {64, 128, 255, 255}},
        {IMAGE_FORMAT_DXT1, IMAGE_FORMAT_BGR565, {0x1F, 0, 0, 0xF8, 3, 0, 0, 0}, {0xFF, 0x07}},
        {IMAGE_FORMAT_DXT5, IMAGE_FORMAT_BGRA4444, {255, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 0xD0}},
        {IMAGE_FORMAT_ATI2N, IMAGE_FORMAT_BGRA8888, {9, 9, 0, 0, 0, 0, 0, 0, 7, 7, 0, 0, 0, 0, 0, 0}, {0, 7, 9, 0}},
        {IMAGE_FORMAT_R11_EAC, IMAGE_FORMAT_R16, {255, 0, 0, 0, 0, 0, 0, 0}, BytesOf<uint16_t>({0x3C00})},
        {IMAGE_FORMAT_DXT1_ONEBITALPHA, IMAGE_FORMAT_DXT1, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2, 3, 4, 5, 6, 7, 8}},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_R11_EAC, {77, 0, 0, 0}, {77, 0, 0, 0, 0, 0, 0, 0}},
        {IMAGE_FORMAT_DXT5, IMAGE_FORMAT_R8G8B8_ETC2, Bytes(16), {0, 0, 0, 2, 0, 0, 0, 0}},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_DXT1_ONEBITALPHA, {9, 9, 9, 0}, {0, 0, 0, 0, 255, 255, 255, 255}},
    };
    for (const auto& [from, to, in, out] : cases) {
        // The filler shows which bytes are left alone: RGBA8888 to BGRX8888 keeps 0xAA in the
        // fourth.
        Bytes converted(out.size(), 0xAA);
        ASSERT_TRUE(ImageLoader::ConvertImage(in.data(), from, converted.data(), to, 1, 1)) << from << " to " << to;
        EXPECT_EQ(converted, out) << from << " to " << to;
    }
}

TEST(ConvertImage, Ati2nHoldsRedAndGreen) {
    // In memory order this is alpha 0, red 9, green 7 and blue 5. Blue doesn't survive the two
    // channels of the blocks, so it comes back as 0.
    const Bytes argb = {0, 9, 7, 5};
    Bytes blocks(16), bgra(4);
    ASSERT_TRUE(ImageLoader::ConvertImage(argb.data(), IMAGE_FORMAT_ARGB8888, blocks.data(), IMAGE_FORMAT_ATI2N, 1, 1));
    ASSERT_TRUE(ImageLoader::ConvertImage(blocks.data(), IMAGE_FORMAT_ATI2N, bgra.data(), IMAGE_FORMAT_BGRA8888, 1, 1));
    EXPECT_EQ(bgra, (Bytes{0, 7, 9, 0}));
}

TEST(ConvertImage, RefusesWhatItCannotDo) {
    const struct {
        ImageFormat from, to;
        int width, height, sourceStride;
    } cases[] = {
        {IMAGE_FORMAT_DXT1_ONEBITALPHA, IMAGE_FORMAT_RGBA8888, 4, 4, 0},
        {IMAGE_FORMAT_R8G8B8_ETC2, IMAGE_FORMAT_R8G8B8_ETC2, 4, 4, 0},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_RGBA8888, 4, 0, 0},
        {IMAGE_FORMAT_DXT5, IMAGE_FORMAT_RGBA8888, 4, 4, 4096},
        {IMAGE_FORMAT_BC6H, IMAGE_FORMAT_RGB323232F, 4, 4, 0},
        {IMAGE_FORMAT_DXT3, IMAGE_FORMAT_RGBA8888, 4, 4, 0},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_ATI2N, 4, 4, 0},
        {IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_BC7, 4, 4, 0},
        {IMAGE_FORMAT_RGB565, IMAGE_FORMAT_RGBA8888, 4, 4, 0},
        {IMAGE_FORMAT_BC6H, IMAGE_FORMAT_R11_EAC, 4, 4, 0},
        {IMAGE_FORMAT_UNKNOWN, IMAGE_FORMAT_RGBA8888, 4, 4, 0},
        {ImageFormat(99), IMAGE_FORMAT_RGBA8888, 4, 4, 0},
    };
    // Has to be matched by the pop below. The loop therefore uses EXPECT, which carries on after a
    // failure, where ASSERT would leave the function before the pop.
    LoggingSystem_PushLoggingState();
    // Enough for 4 x 4 pixels of 16 bytes, the largest used here.
    const Bytes in(256, 1);
    for (const auto& [from, to, width, height, sourceStride] : cases) {
        // All 1024 bytes are compared afterwards, so a refusal must come before anything is
        // written.
        Bytes out(1024, 0xAA);
        EXPECT_FALSE(ImageLoader::ConvertImage(in.data(), from, out.data(), to, width, height, sourceStride)) << from;
        EXPECT_EQ(out, Bytes(1024, 0xAA)) << from;
    }
    LoggingSystem_PopLoggingState();
}

TEST(ConvertImage, FollowsStridesAndConvertsLargeImages) {
    // Two rows of one pixel, each followed by a padding byte, 99, that must not turn up in the
    // output. The target has a stride of 4 for 3 bytes of pixel, so its bytes 3 and 7 keep their
    // 0.
    const Bytes in = {1, 2, 3, 4, 99, 5, 6, 7, 8, 99};
    Bytes out(8, 0);
    ASSERT_TRUE(
        ImageLoader::ConvertImage(in.data(), IMAGE_FORMAT_RGBA8888, out.data(), IMAGE_FORMAT_RGB888, 1, 2, 5, 4));
    EXPECT_EQ(out, (Bytes{1, 2, 3, 0, 5, 6, 7, 0}));

    constexpr int kWidth = 257, kHeight = 100;
    Bytes large(kWidth * kHeight * 4), swapped(large.size()), back(large.size());
    // i * 7 alone repeats every 256 bytes; the second term shifts the pattern, so that misplaced
    // pixels are more likely to show.
    for (size_t i = 0; i < large.size(); ++i) large[i] = uint8_t(i * 7 + i / 251);
    ASSERT_TRUE(ImageLoader::ConvertImage(
        large.data(), IMAGE_FORMAT_RGBA8888, swapped.data(), IMAGE_FORMAT_ABGR8888, kWidth, kHeight));
    ASSERT_TRUE(ImageLoader::ConvertImage(
        swapped.data(), IMAGE_FORMAT_ABGR8888, back.data(), IMAGE_FORMAT_RGBA8888, kWidth, kHeight));
    // The round trip would also succeed if both calls merely copied, so this checks that red
    // really moved to the last byte.
    EXPECT_EQ(swapped[3], large[0]);
    EXPECT_EQ(back, large);

    // Nothing to convert is no failure.
    EXPECT_TRUE(ImageLoader::ConvertImage(in.data(), IMAGE_FORMAT_RGBA8888, nullptr, IMAGE_FORMAT_I8, 4, 0));
    // The same holds for a block format as the source: without rows, a null target is accepted.
    EXPECT_TRUE(ImageLoader::ConvertImage(in.data(), IMAGE_FORMAT_R11_EAC, nullptr, IMAGE_FORMAT_R16, 4, 0));
}

} // namespace
