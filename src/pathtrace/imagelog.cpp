/*
 * Packs a bitmap behind a 48-byte header for the log, and keeps the attachment that is current on
 * each thread. An image that can't be packed becomes a header without pixels, with the error in
 * place of the name.
 */
#include "pathtrace/imagelog.h"

#include <algorithm>

constexpr size_t kHeaderSize = 48, kNameAt = 16, kMaxNameLength = 31, kMaxPixelBytes = 0x400000;

static std::vector<uint8_t> MakeHeader(uint32_t width, uint32_t height, uint32_t format, uint32_t size, TextView name) {
    std::vector<uint8_t> header(kHeaderSize);
    const uint32_t values[] = {width, height, format, size};
    // The four numbers are stored with their highest byte first: byte 5 is the second number
    // shifted by 16.
    for (int i = 0; i < 16; ++i) header[i] = uint8_t(values[i / 4] >> (24 - i % 4 * 8));
    // 31 characters from byte 16 on end before byte 47, so the name always has a zero after it.
    std::ranges::copy(name.substr(0, kMaxNameLength), header.begin() + kNameAt);
    return header;
}

ImageLogData_t BuildImageLogAttachment(TextView name, const FloatBitMap_t& bitmap, uint8_t flags) {
    const ImageFormat format = bitmap.GetChannelMask() & 8 ? IMAGE_FORMAT_ABGR8888 : IMAGE_FORMAT_BGR888;
    const size_t size = size_t(ImageLoader::GetMemRequired(bitmap.GetColumns(), bitmap.GetRows(), 1, 1, format));
    auto makeError = [&](const char* error) {
        return ImageLogData_t{MakeHeader(0, 0, uint32_t(IMAGE_FORMAT_UNKNOWN), 0, error), flags};
    };
    // 1024 x 1024 pixels of 4 bytes are exactly the limit and still pass.
    if (size > kMaxPixelBytes) return makeError("Image Too Large");
    ImageLogData_t data{
        MakeHeader(uint32_t(bitmap.GetColumns()), uint32_t(bitmap.GetRows()), uint32_t(format), uint32_t(size), name),
        flags};
    data.bytes.resize(kHeaderSize + size);
    if (!bitmap.WriteToBuffer(data.bytes.data() + kHeaderSize, size, format, {}))
        return makeError("Float Bitmap Failure");
    return data;
}

static thread_local const ImageLogData_t* s_pCurrent = nullptr;

// Attachments nest, and must end in reverse order on the thread that made them.
ImageLogAttachment::ImageLogAttachment(ImageLogData_t data) : m_Data(std::move(data)), m_pOuter(s_pCurrent) {
    s_pCurrent = &m_Data;
}
ImageLogAttachment::~ImageLogAttachment() { s_pCurrent = m_pOuter; }
const ImageLogData_t* ImageLogAttachment::GetCurrent() { return s_pCurrent; }
