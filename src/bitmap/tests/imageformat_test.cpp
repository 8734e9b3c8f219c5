/*
 * Checks from tables of worked examples how many bytes images need, where their mip levels begin,
 * and which sizes are refused with 0.
 */
#include "bitmap/imageformat.h"

#include <gtest/gtest.h>

TEST(ImageFormat, TellsTheMemoryOfAnImage) {
    // A mip count of 0 means all levels: 4 by 2, 2 by 1 and 1 by 1 take 32 + 8 + 4 bytes. Ten
    // levels of a 4 by 4 image end after the three that exist. Block formats round up, so 5
    // columns of DXT1 are two blocks.
    const struct {
        int width, height, depth, mipCount;
        ImageFormat format;
        int64_t bytes;
    } cases[] = {
        {4, 2, 1, 1, IMAGE_FORMAT_RGBA8888, 32},
        {4, 2, 0, 0, IMAGE_FORMAT_RGBA8888, 32 + 8 + 4},
        {5, 4, 3, 1, IMAGE_FORMAT_DXT1, 2 * 3 * 8},
        {8, 8, 1, 2, IMAGE_FORMAT_BC7, 4 * 16 + 16},
        {4, 4, 1, 10, IMAGE_FORMAT_RGBA8888, 64 + 16 + 4},
        {65535, 65535, 1, 1, IMAGE_FORMAT_RGBA32323232F, 65535LL * 65535 * 16},
        {4, 4, 1, 1, IMAGE_FORMAT_UNKNOWN, 0},
        {4, 4, 1, 1, ImageFormat(99), 0},
    };
    for (const auto& [width, height, depth, mipCount, format, bytes] : cases)
        EXPECT_EQ(ImageLoader::GetMemRequired(width, height, depth, mipCount, format), bytes) << format;
    // The smallest level comes first: level 0 begins behind 4 + 16 + 64 = 84 bytes, here for six
    // faces.
    for (const auto& [level, offset] : {std::pair{0, 84}, {2, 4}, {3, 0}})
        EXPECT_EQ(ImageLoader::GetMipMapLevelByteOffset(8, 8, 1, 4, IMAGE_FORMAT_RGBA8888, level, 6), offset * 6);
    EXPECT_EQ(ImageLoader::GetMipMapLevelByteOffset(8, 8, 1, 2, IMAGE_FORMAT_RGBA8888, 2, 1), 0) << "behind the last";
    EXPECT_STREQ(ImageLoader::GetImageFormatInfo(IMAGE_FORMAT_DXT5_NM).name, "DXT5_NM");
    EXPECT_STREQ(ImageLoader::GetImageFormatInfo(IMAGE_FORMAT_UNKNOWN).name, "UNKNOWN");
}

TEST(ImageFormat, RefusesSizesThatNoImageHas) {
    // The limit lies at 2^31 bytes: 23170 squared times 4 is just below it, 23171 just above.
    const struct {
        int width, height, depth;
        int64_t bytes;
    } cases[] = {
        {23170, 23170, 1, 23170LL * 23170 * 4},
        {23171, 23171, 1, 0},
        {65535, 65535, 1, 0},
        {INT32_MAX, INT32_MAX, INT32_MAX, 0},
        {0, 4, 1, 0},
        {4, -4, 1, 0},
    };
    for (const auto& [width, height, depth, bytes] : cases)
        EXPECT_EQ(ImageLoader::GetCheckedMemRequired(width, height, depth, IMAGE_FORMAT_RGBA8888), bytes) << width;
}
