// TGA: true colour with 24 or 32 bits, grey, and pictures with a colour map of up to 1024 bytes.

#include "bitmap/readers/readers.h"
#include "morv0/buffer.h"

#include <algorithm>
#include <cstring>
#include <vector>

// Packets run on from one row to the next, so all rows are read at once.
static bool ReadPackets(CUtlBuffer& buffer, int pixelBytes, std::vector<uint8_t>& pixels) {
    for (size_t at = 0; at < pixels.size();) {
        const int header = buffer.GetUnsignedChar();
        // The low seven bits hold the number of pixels less one: 130 is a run of 3. A packet that
        // goes on past the last pixel is cut.
        const size_t bytes = std::min(size_t(header % 128 + 1) * pixelBytes, pixels.size() - at);
        const bool isRun = header >= 128;
        if (!buffer.Get(pixels.data() + at, isRun ? pixelBytes : int64_t(bytes))) return false;
        // Each byte is copied from one pixel earlier, so the pixel just read spreads through the
        // whole run.
        if (isRun)
            for (size_t i = pixelBytes; i < bytes; ++i) pixels[at + i] = pixels[at + i - pixelBytes];
        at += bytes;
    }
    return true;
}

// Grey, or blue, green, red and perhaps alpha.
static void ConvertPixel(const uint8_t* pixel, int bytes, uint8_t* rgba) {
    // Entries of the colour map come through here too, with one byte for grey.
    rgba[0] = pixel[bytes == 1 ? 0 : 2];
    rgba[1] = pixel[bytes == 1 ? 0 : 1];
    rgba[2] = pixel[0];
    rgba[3] = bytes == 4 ? pixel[3] : 255;
}

// The reads follow the 18 bytes of the header in order, so those whose result is dropped must
// stay.
bool ReadTGA(std::string_view file, ImageBuffer_t& image, uint32_t&) {
    CUtlBuffer buffer = CUtlBuffer::Reading(file);
    const int idBytes = buffer.GetUnsignedChar();
    buffer.GetUnsignedChar();
    const int type = buffer.GetUnsignedChar();
    buffer.GetUnsignedShort();
    const int mapLength = buffer.GetUnsignedShort(), mapBits = buffer.GetUnsignedChar();
    buffer.GetUnsignedInt();
    const int width = buffer.GetUnsignedShort(), height = buffer.GetUnsignedShort();
    const int depth = buffer.GetUnsignedChar();
    const bool isTopDown = buffer.GetUnsignedChar() & 0x20;
    buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, idBytes);

    // Types 9, 10 and 11 are the packed forms of 1, 2 and 3.
    const bool isTrueColor = type == 2 || type == 10, isCompressed = type >= 9;
    if (type < 1 || (type > 3 && type < 9) || type > 11) return false;
    if (isTrueColor ? depth != 24 && depth != 32 : depth != 8) return false;
    if (mapLength > 0 && type >= 10) return false;
    const int entryBytes = mapBits / 8;
    std::vector<uint8_t> map(size_t(mapLength) * entryBytes);
    // The map lies before the pixels, so it is read even for true colour, which doesn't use it.
    // The limit is 256 entries of 4 bytes.
    if (map.size() > 1024 || !buffer.Get(map.data(), int64_t(map.size()))) return false;
    const bool isMapped = mapLength > 0 && !isTrueColor;
    if (isMapped && mapBits != 8 && mapBits != 24 && mapBits != 32) return false;

    // A packet of a few bytes makes 128 pixels at most, so a small file can't ask for much memory.
    const int pixelBytes = depth / 8;
    const int64_t bytes = int64_t(width) * height * pixelBytes;
    // The densest case is a packet of 5 bytes that makes 128 pixels of 4 bytes, about 102 for one,
    // so 128 refuses no whole file.
    if (bytes > buffer.GetBytesRemaining() * (isCompressed ? 128 : 1)) return false;
    if (!image.Init(width, height, IMAGE_FORMAT_RGBA8888)) return false;
    std::vector<uint8_t> pixels(static_cast<size_t>(bytes));
    if (!(isCompressed ? ReadPackets(buffer, pixelBytes, pixels) : buffer.Get(pixels.data(), bytes))) return false;

    const uint8_t* pixel = pixels.data();
    for (int y = 0; y < height; ++y) {
        // Unless the header's flag is set, the file starts with the bottom row, which goes to
        // height - 1.
        uint8_t* out = image.m_pPixels + size_t(isTopDown ? y : height - 1 - y) * image.m_nStride;
        for (int x = 0; x < width; ++x, pixel += pixelBytes, out += 4) {
            // With 16 entries, only the indices 0 to 15 pass.
            if (isMapped && *pixel >= mapLength) return false;
            ConvertPixel(isMapped ? &map[*pixel * entryBytes] : pixel, isMapped ? entryBytes : pixelBytes, out);
        }
    }
    return true;
}
