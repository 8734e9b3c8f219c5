/*
 * Holds pixels that Init allocated or that a caller handed to SetBuffer; every change of the pixel
 * pointer goes through SetBuffer, which frees an owned block before it takes the next.
 */
#include "bitmap/imagebuffer.h"

#include "morv0/memory.h"

void ImageBuffer_t::Clear() { SetBuffer(0, 0, IMAGE_FORMAT_UNKNOWN, nullptr, false); }

bool ImageBuffer_t::Init(int32_t width, int32_t height, ImageFormat format, uint32_t stride) {
    const uint32_t bytesPerPixel = ImageLoader::GetImageFormatInfo(format).bytesPerPixel;
    const int64_t packedBytes = ImageLoader::GetCheckedMemRequired(width, height, 1, format);
    // A checked size other than 0 implies a height of at least 1, so this can't divide by 0.
    if (stride == 0 && packedBytes) stride = uint32_t(packedBytes / height);
    const int64_t bytes = int64_t(stride) * height;
    if (bytesPerPixel == 0 || packedBytes == 0 || bytes < packedBytes || bytes > INT32_MAX) {
        Clear();
        return false;
    }
    // An owned block of the same shape is kept with its old contents. Borrowed memory is always
    // replaced by a new block.
    if (m_bOwnsMemory && width == m_nWidth && height == m_nHeight && stride == m_nStride &&
        bytesPerPixel == m_nBytesPerPixel) {
        m_Format = format;
        return true;
    }
    auto* pixels = static_cast<uint8_t*>(g_pMemAlloc->Alloc(size_t(bytes)));
    if (!pixels) {
        Clear();
        return false;
    }
    SetBuffer(width, height, format, pixels, true, stride);
    return true;
}

void ImageBuffer_t::SetBuffer(int32_t width, int32_t height, ImageFormat format, uint8_t* pixels, bool ownsMemory,
                              uint32_t stride) {
    // `pixels` must not be the block owned so far, which is gone after this line.
    if (m_bOwnsMemory) g_pMemAlloc->Free(m_pPixels);
    m_nWidth = width;
    m_nHeight = height;
    m_Format = format;
    m_nBytesPerPixel = ImageLoader::GetImageFormatInfo(format).bytesPerPixel;
    m_nStride = stride ? stride : m_nBytesPerPixel * uint32_t(width);
    m_pPixels = pixels;
    m_bOwnsMemory = ownsMemory;
}
