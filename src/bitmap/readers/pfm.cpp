// PFM: floats, one or three a pixel. The top row comes first, as in the files that we write.

#include "bitmap/readers/readers.h"
#include "morv0/buffer.h"

#include <algorithm>
#include <charconv>

static bool ReadNumber(CUtlBuffer& buffer, int* number) {
    const std::string_view text = buffer.PeekGet().substr(0, 100);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *number);
    return error == std::errc{} && buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, end - text.data() + 1); // and what ends it
}

bool ReadPFM(std::string_view file, ImageBuffer_t& image, uint32_t& channels) {
    CUtlBuffer buffer = CUtlBuffer::Reading(file);
    const char first = buffer.GetChar(), kind = buffer.GetChar();
    char lineEnd = buffer.GetChar();
    if (lineEnd == '\r') lineEnd = buffer.GetChar();
    if (first != 'P' || (kind != 'f' && kind != 'F') || lineEnd != '\n') return false;
    int width = 0, height = 0;
    std::string scale; // only its sign means something: above 0 the highest byte comes first
    if (!ReadNumber(buffer, &width) || !ReadNumber(buffer, &height) || !buffer.GetLine(&scale)) return false;
    const bool isGrey = kind == 'f';
    channels &= isGrey ? 1 : 7;
    if (!image.Init(width, height, isGrey ? IMAGE_FORMAT_R32F : IMAGE_FORMAT_RGB323232F)) return false;
    const int64_t bytes = int64_t(image.m_nStride) * height;
    if (!buffer.Get(image.m_pPixels, bytes)) return false;
    if (!scale.starts_with('-'))
        for (int64_t i = 0; i < bytes; i += 4) std::reverse(image.m_pPixels + i, image.m_pPixels + i + 4);
    return true;
}
