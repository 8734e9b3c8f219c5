#pragma once
// The pixels of a flat image in one format, either its own or somebody else's.

#include "bitmap/imageformat.h"

struct ImageBuffer_t {
    int32_t m_nWidth = 0, m_nHeight = 0;
    uint32_t m_nBytesPerPixel = 0;
    uint32_t m_nStride = 0; // from one row to the next
    bool m_bOwnsMemory = false;
    ImageFormat m_Format = IMAGE_FORMAT_UNKNOWN;
    uint8_t* m_pPixels = nullptr;

    ImageBuffer_t() = default;
    ImageBuffer_t(const ImageBuffer_t&) = delete;
    ImageBuffer_t& operator=(const ImageBuffer_t&) = delete;
    ~ImageBuffer_t() { Clear(); }

    void Clear();
    // Makes room for an image, with any contents. Without a stride there are no gaps between rows. False, and nothing
    // left, for a size that isn't positive or needs more than 2^31 - 1 bytes.
    bool Init(int32_t width, int32_t height, ImageFormat format, uint32_t stride = 0);
    // Memory to be owned comes from g_pMemAlloc.
    void SetBuffer(int32_t width, int32_t height, ImageFormat format, uint8_t* pixels, bool ownsMemory,
                   uint32_t stride = 0);
};
