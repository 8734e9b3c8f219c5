/*
 * Works out how many bytes images take, from a table with a row for each format. GetMemRequired
 * adds up the mip levels, and the other sizes build on it: the offset of a level is the difference
 * of two such sums, and the checked size is a single level with limits. Nothing is kept between
 * calls.
 */
#include "bitmap/imageformat.h"

#include <algorithm>
#include <iterator>

// By format, beginning with the unknown one.
static constexpr ImageFormatInfo_t kFormats[] = {
    {"UNKNOWN", 0, 0},
    {"RGBA8888", 4, 0},
    {"ABGR8888", 4, 0},
    {"RGB888", 3, 0},
    {"BGR888", 3, 0},
    {"RGB565", 2, 0},
    {"I8", 1, 0},
    {"IA88", 2, 0},
    {"A8", 1, 0},
    {"ARGB8888", 4, 0},
    {"BGRA8888", 4, 0},
    {"BGRX8888", 4, 0},
    {"BGR565", 2, 0},
    {"BGRA4444", 2, 0},
    {"UV88", 2, 0},
    {"UVWQ8888", 4, 0},
    {"RGBA16161616F", 8, 0},
    {"RGBA16161616", 8, 0},
    {"R32F", 4, 0},
    {"RGB323232F", 12, 0},
    {"RGBA32323232F", 16, 0},
    {"DXT1", 0, 8},
    {"DXT1_ONEBITALPHA", 0, 8},
    {"DXT3", 0, 16},
    {"DXT5", 0, 16},
    {"ATI1N", 0, 8},
    {"ATI2N", 0, 16},
    {"BC6H", 0, 16},
    {"BC7", 0, 16},
    {"DXT5_NM", 0, 16},
    {"R8G8B8_ETC2", 0, 8},
    {"R8G8B8A8_ETC2_EAC", 0, 16},
    {"R11_EAC", 0, 8},
    {"RG11_EAC", 0, 16},
    {"RG1616F", 4, 0},
    {"RG3232F", 8, 0},
    {"RGBX8888", 4, 0},
    {"NV_NULL", 4, 0},
    {"RGBA1010102", 4, 0},
    {"BGRA1010102", 4, 0},
    {"R16F", 2, 0},
    {"D16", 2, 0},
    {"D32", 4, 0},
    {"D24S8", 4, 0},
    {"LINEAR_D24S8", 4, 0},
    {"D24X8", 4, 0},
    {"D24FS8", 4, 0},
    {"D16_SHADOW", 2, 0},
    {"D24X8_SHADOW", 4, 0},
    {"D32FS8", 8, 0},
    {"RG1616", 4, 0},
    {"R16", 2, 0},
    {"RGBA8888_LINEAR", 4, 0},
    {"BGRA8888_LINEAR", 4, 0},
    {"BGRX8888_LINEAR", 4, 0},
    {"R32_UINT", 4, 0},
    {"RGBA32323232_UINT", 16, 0},
    {"R8_UINT", 1, 0},
    {"R8G8_UINT", 2, 0},
    {"R32G32_UINT", 8, 0},
    {"R16_UINT", 2, 0},
    {"R16G16_UINT", 4, 0},
    {"IMAGE_FORMAT_R11G11B10_FLOAT", 4, 0},
};
// This notices a missing or surplus row, but not two that are swapped: the rows have to follow the
// order of the enum.
static_assert(std::size(kFormats) == IMAGE_FORMAT_COUNT + 1);

const ImageFormatInfo_t& ImageLoader::GetImageFormatInfo(ImageFormat format) {
    // Row 0 is the unknown format, so RGBA8888, whose number is 0, has row 1.
    return kFormats[format >= 0 && format < IMAGE_FORMAT_COUNT ? format + 1 : 0];
}

int64_t ImageLoader::GetMemRequired(int width, int height, int depth, int mipCount, ImageFormat format) {
    const ImageFormatInfo_t& info = GetImageFormatInfo(format);
    int64_t bytes = 0;
    // 4 x 4 pixels of RGBA8888 with a `mipCount` of 0 take 64 + 16 + 4 = 84 bytes; then the break
    // at one pixel ends the loop.
    for (int level = 0; level < mipCount || mipCount == 0; ++level) {
        const int64_t w = std::max(width, 1), h = std::max(height, 1), d = std::max(depth, 1);
        // Blocks are rounded up: 5 x 5 pixels of DXT1 need 2 x 2 blocks of 8 bytes, 32 in all.
        bytes +=
            info.IsCompressed() ? (w + 3) / 4 * ((h + 3) / 4) * d * info.bytesPerBlock : w * h * d * info.bytesPerPixel;
        if (w * h * d == 1) break;
        width = int(w / 2), height = int(h / 2), depth = int(d / 2);
    }
    return bytes;
}

int64_t ImageLoader::GetMipMapLevelByteOffset(int width, int height, int depth, int mipCount, ImageFormat format,
                                              int level, int faceCount) {
    if (mipCount <= 1) return 0;
    // The whole less this level and the larger ones leaves the smaller ones, which are stored
    // before it. With 4 x 4 pixels of RGBA8888 and 3 levels, level 0 begins at 84 - 64 = 20 for
    // one face.
    return (GetMemRequired(width, height, depth, mipCount, format) -
            GetMemRequired(width, height, depth, std::min(level + 1, mipCount), format)) *
           faceCount;
}

int64_t ImageLoader::GetCheckedMemRequired(int width, int height, int depth, ImageFormat format) {
    if (width < 1 || height < 1 || depth < 1) return 0;
    // Any format takes at least half a byte a pixel, and this much can't overflow.
    if (int64_t(width) * height > 2LL * INT32_MAX) return 0;
    const int64_t bytes = GetMemRequired(width, height, depth, 1, format);
    // An unknown format comes to 0 bytes and is thus refused like a bad size.
    return bytes <= INT32_MAX ? bytes : 0;
}
