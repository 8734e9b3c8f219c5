#pragma once
// How the pixels of an image lie in memory.
//
// Names give the channels in the order of their bytes. Compressed formats hold blocks of 4 x 4 pixels.

#include <cstdint>

// Files hold these numbers.
enum ImageFormat : int32_t {
    IMAGE_FORMAT_UNKNOWN = -1,
    IMAGE_FORMAT_RGBA8888,
    IMAGE_FORMAT_ABGR8888,
    IMAGE_FORMAT_RGB888,
    IMAGE_FORMAT_BGR888,
    IMAGE_FORMAT_RGB565,
    IMAGE_FORMAT_I8,
    IMAGE_FORMAT_IA88,
    IMAGE_FORMAT_A8,
    IMAGE_FORMAT_ARGB8888,
    IMAGE_FORMAT_BGRA8888,
    IMAGE_FORMAT_BGRX8888,
    IMAGE_FORMAT_BGR565,
    IMAGE_FORMAT_BGRA4444,
    IMAGE_FORMAT_UV88,
    IMAGE_FORMAT_UVWQ8888,
    IMAGE_FORMAT_RGBA16161616F,
    IMAGE_FORMAT_RGBA16161616,
    IMAGE_FORMAT_R32F,
    IMAGE_FORMAT_RGB323232F,
    IMAGE_FORMAT_RGBA32323232F,
    IMAGE_FORMAT_DXT1,
    IMAGE_FORMAT_DXT1_ONEBITALPHA,
    IMAGE_FORMAT_DXT3,
    IMAGE_FORMAT_DXT5,
    IMAGE_FORMAT_ATI1N,
    IMAGE_FORMAT_ATI2N,
    IMAGE_FORMAT_BC6H,
    IMAGE_FORMAT_BC7,
    IMAGE_FORMAT_DXT5_NM,
    IMAGE_FORMAT_R8G8B8_ETC2,
    IMAGE_FORMAT_R8G8B8A8_ETC2_EAC,
    IMAGE_FORMAT_R11_EAC,
    IMAGE_FORMAT_RG11_EAC,
    IMAGE_FORMAT_RG1616F,
    IMAGE_FORMAT_RG3232F,
    IMAGE_FORMAT_RGBX8888,
    IMAGE_FORMAT_NV_NULL,
    IMAGE_FORMAT_RGBA1010102,
    IMAGE_FORMAT_BGRA1010102,
    IMAGE_FORMAT_R16F,
    IMAGE_FORMAT_D16,
    IMAGE_FORMAT_D32,
    IMAGE_FORMAT_D24S8,
    IMAGE_FORMAT_LINEAR_D24S8,
    IMAGE_FORMAT_D24X8,
    IMAGE_FORMAT_D24FS8,
    IMAGE_FORMAT_D16_SHADOW,
    IMAGE_FORMAT_D24X8_SHADOW,
    IMAGE_FORMAT_D32FS8,
    IMAGE_FORMAT_RG1616,
    IMAGE_FORMAT_R16,
    IMAGE_FORMAT_RGBA8888_LINEAR,
    IMAGE_FORMAT_BGRA8888_LINEAR,
    IMAGE_FORMAT_BGRX8888_LINEAR,
    IMAGE_FORMAT_R32_UINT,
    IMAGE_FORMAT_RGBA32323232_UINT,
    IMAGE_FORMAT_R8_UINT,
    IMAGE_FORMAT_R8G8_UINT,
    IMAGE_FORMAT_R32G32_UINT,
    IMAGE_FORMAT_R16_UINT,
    IMAGE_FORMAT_R16G16_UINT,
    IMAGE_FORMAT_R11G11B10_FLOAT,
    IMAGE_FORMAT_COUNT
};

struct ImageFormatInfo_t {
    const char* name;
    uint8_t bytesPerPixel; // 0 for compressed formats
    uint8_t bytesPerBlock; // 0 for the others

    bool IsCompressed() const { return bytesPerBlock != 0; }
};

namespace ImageLoader {

// Of a number that is no format, as of IMAGE_FORMAT_UNKNOWN: no bytes.
const ImageFormatInfo_t& GetImageFormatInfo(ImageFormat format);

// The bytes of an image with that many mip levels, each half the size of the one before. None comes after that of one
// pixel, and 0 takes all down to it.
int64_t GetMemRequired(int width, int height, int depth, int mipCount, ImageFormat format);
// Where a level begins in an image that is stored from the smallest level on, each with all its faces.
int64_t GetMipMapLevelByteOffset(int width, int height, int depth, int mipCount, ImageFormat format, int level,
                                 int faceCount);

// The bytes of one level, for whoever allocates them or trusts a size from outside. 0 for a size that isn't positive or
// needs more than 2^31 - 1 bytes: no such image is worked on.
int64_t GetCheckedMemRequired(int width, int height, int depth, ImageFormat format);

} // namespace ImageLoader
