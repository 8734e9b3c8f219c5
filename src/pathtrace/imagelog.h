#pragma once
// Log messages with a picture, for viewers that can show it.
//
//   const ImageLogAttachment attachment(BuildImageLogAttachment("sky", bitmap, 1));
//   Msg("The sky is ready\n");
//
// A listener asks for the picture while it is given the message.

#include "bitmap/floatbitmap.h"
#include "morv0/text.h"

#include <vector>

// "ImageFmt" data: width, height, image format, the number of bytes of the pixels, each 32 bits with the highest byte
// first; 32 bytes of name; the pixels as ABGR8888, or as BGR888 without alpha.
struct ImageLogData_t {
    std::vector<uint8_t> bytes;
    uint8_t flags = 0; // the sender's
};
// For a picture that needs over 4 MB or can't be encoded, the name says so, the format is -1, and there are no pixels.
ImageLogData_t BuildImageLogAttachment(TextView name, const FloatBitMap_t& bitmap, uint8_t flags);

// Belongs to what its thread logs while it lives.
class ImageLogAttachment {
public:
    explicit ImageLogAttachment(ImageLogData_t data);
    ~ImageLogAttachment();
    ImageLogAttachment(const ImageLogAttachment&) = delete;
    ImageLogAttachment& operator=(const ImageLogAttachment&) = delete;

    static const ImageLogData_t* GetCurrent(); // null for messages without a picture

private:
    const ImageLogData_t m_Data;
    const ImageLogData_t* const m_pOuter;
};
