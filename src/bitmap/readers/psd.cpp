// PSD: the flattened picture of a layered document, with eight bits a channel.

#include "bitmap/readers/readers.h"
#include "morv0/buffer.h"
#include "morv0/logging.h"

#include <algorithm>
#include <vector>

namespace {

// Decodes the merged picture into four bytes a pixel. ReadPSD walks the file once, front to back,
// with a single big-endian buffer, and notes in a Document what the later steps need. The channels
// lie one after another, so ReadChannel must be called in file order, even for a channel that is
// dropped. A failed read leaves the buffer invalid, which lets several reads share one later
// check. ConvertToRgb runs only once the colour channels are in place, because it works on whole
// pixels.
enum ColorMode { GREY = 1, INDEXED = 2, RGB = 3, CMYK = 4, MULTICHANNEL = 7, LAB = 9 };

// The next bytes, or an error in the buffer and nothing.
std::string_view Take(CUtlBuffer& buffer, int64_t size) {
    const std::string_view bytes = buffer.PeekGet().substr(0, size_t(std::max<int64_t>(size, 0)));
    buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, size); // an error when there are fewer
    return buffer.IsValid() ? bytes : std::string_view();
}
// The length is unsigned and widened to 64 bits, so one above 2 GB stays positive and fails as too
// long. The buffer must already be big-endian.
std::string_view TakeSection(CUtlBuffer& buffer) { return Take(buffer, buffer.GetUnsignedInt()); }

// The palette is a view into the file's bytes, so a Document must not outlive them.
struct Document {
    int channelCount, width, height, mode;
    std::string_view palette; // all red values, then the green and the blue ones
    bool isCompressed;
    // Channels beyond the colours. That of the transparency tells how much white shines through the colours.
    int alpha = 3, transparency = -1;
};

// Finds the channels beyond the colours by their names.
void ReadChannelNames(std::string_view resources, Document& document) {
    constexpr int kAlphaNames = 1006;
    CUtlBuffer buffer = CUtlBuffer::Reading(resources);
    buffer.SetBigEndian(true);
    bool hasAlpha = false;
    // This buffer is separate from the caller's, so damaged resources only end the search and
    // don't fail the picture.
    while (buffer.IsValid() && buffer.GetBytesRemaining() > 0) {
        Take(buffer, 4);
        const int id = buffer.GetUnsignedShort();
        // A name of 4 characters takes 5 more bytes, 6 with its length; an empty one takes 1 more,
        // 2 in all.
        Take(buffer, buffer.GetUnsignedChar() | 1); // with its length, a name takes an even number of bytes
        const std::string_view data = TakeSection(buffer);
        // The padding byte isn't counted in the section's length.
        if (data.size() % 2) Take(buffer, 1);
        if (id != kAlphaNames) continue;
        CUtlBuffer names = CUtlBuffer::Reading(data);
        // Names are given only to channels after red, green and blue, so the first name belongs to
        // channel 3.
        for (int channel = 3; names.GetBytesRemaining() > 0; ++channel) {
            const std::string_view name = Take(names, names.GetUnsignedChar());
            if (!names.IsValid()) break;
            const auto contains = [&](const char* part) { return K_stristr_fast(name, part) != std::string::npos; };
            // The flag is needed because alpha starts as 3, which can't be told from a channel
            // found there. The first match wins.
            if (!hasAlpha && contains("alpha")) document.alpha = channel, hasAlpha = true;
            if (document.transparency < 0 && contains("transparency")) document.transparency = channel;
        }
    }
}

bool ReadRow(CUtlBuffer& buffer, bool isCompressed, std::vector<uint8_t>& row) {
    if (!isCompressed) return buffer.Get(row.data(), int64_t(row.size()));
    for (size_t x = 0; x < row.size();) {
        // As a signed number, 0 to 127 announces 1 to 128 single bytes, and -1 to -127 one byte
        // repeated 2 to 128 times. The byte 254 is -2, so 3 copies follow.
        const int header = int8_t(buffer.GetUnsignedChar());
        if (!buffer.IsValid()) return false;
        if (header == -128) continue;
        const size_t count = size_t(header < 0 ? 1 - header : header + 1);
        // A packet may not run past its row, which also keeps the writes below inside the vector.
        if (count > row.size() - x) return false;
        if (header < 0)
            std::fill_n(row.data() + x, count, buffer.GetUnsignedChar());
        else
            buffer.Get(row.data() + x, int64_t(count));
        x += count;
    }
    // Catches a last packet whose values were cut off.
    return buffer.IsValid();
}

// Takes out the white that shows through the colour.
void Unmatte(uint8_t* rgb, uint8_t transparency) {
    // The factor is 1/255, so 255 is opaque and leaves the colour alone.
    const float opacity = transparency * 0.003921569f;
    if (opacity >= 1) return;
    // With transparency 128 the opacity is about 0.502, and 200 becomes -55 / 0.502 + 255, about
    // 145. Zero is handled apart, since white would give 0 times infinity.
    for (int c = 0; c < 3; ++c)
        rgb[c] = opacity == 0 ? 0 : uint8_t(std::clamp((rgb[c] - 255) * (1 / opacity) + 255, 0.0f, 255.0f));
}

// Reads the next channel into a byte of every pixel, or past it for -1.
bool ReadChannel(CUtlBuffer& buffer, const Document& document, int byte, bool isTransparency, uint8_t* pixels) {
    std::vector<uint8_t> row(document.width);
    for (int y = 0; y < document.height; ++y) {
        if (!ReadRow(buffer, document.isCompressed, row)) return false;
        for (int x = 0; x < document.width; ++x, pixels += 4) {
            if (byte >= 0) pixels[byte] = row[x];
            // Needs the colours in place already, which holds because a transparency channel has
            // number 3 or higher.
            if (isTransparency) Unmatte(pixels, row[x]);
        }
    }
    return true;
}

void ConvertToRgb(const Document& document, uint8_t* pixels) {
    // With 768 bytes there are 256 colours, and colour 5 has its parts at 5, 261 and 517. An index
    // past the palette turns black.
    const size_t colors = document.palette.size() / 3;
    for (int64_t i = int64_t(document.width) * document.height; i > 0; --i, pixels += 4) {
        if (document.mode == GREY) {
            pixels[1] = pixels[2] = pixels[0];
        } else if (document.mode == INDEXED) {
            const size_t color = pixels[0];
            for (int c = 0; c < 3; ++c) pixels[c] = color < colors ? uint8_t(document.palette[colors * c + color]) : 0;
        } else if (document.mode == CMYK) { // 255 is no ink
            // Cyan 200 with black 205 gives 200 - 50 = 150. The fourth byte held the black and
            // becomes opaque afterwards.
            const int black = 255 - pixels[3];
            for (int c = 0; c < 3; ++c) pixels[c] = uint8_t(std::max(pixels[c] - black, 0));
            pixels[3] = 255;
        }
    }
}

} // namespace

bool ReadPSD(std::string_view file, ImageBuffer_t& image, uint32_t&) {
    CUtlBuffer buffer = CUtlBuffer::Reading(file);
    buffer.SetBigEndian(true);
    const bool isDocument = Take(buffer, 4) == "8BPS" && buffer.GetUnsignedShort() == 1;
    Take(buffer, 6);
    Document document{};
    document.channelCount = buffer.GetUnsignedShort();
    // The height comes before the width in the file.
    document.height = buffer.GetInt();
    document.width = buffer.GetInt();
    const int bits = buffer.GetUnsignedShort();
    document.mode = buffer.GetUnsignedShort();
    if (!buffer.IsValid() || !isDocument || bits != 8) return false;
    switch (document.mode) {
    case GREY:
    case INDEXED:
        if (document.channelCount < 1 || document.channelCount > 2) return false;
        break;
    case RGB:
    case CMYK:
        // The values of these two modes are also the number of colour channels they need.
        if (document.channelCount < document.mode) return false;
        break;
    case MULTICHANNEL:
    case LAB: return false;
    default: Warning("Unsupported PSD color mode!\n"); return false;
    }

    document.palette = TakeSection(buffer);
    const std::string_view resources = TakeSection(buffer);
    if (document.mode == RGB && document.channelCount > 3) ReadChannelNames(resources, document);
    TakeSection(buffer); // the layers
    document.isCompressed = buffer.GetUnsignedShort() != 0;
    // The row lengths can be passed over, because ReadRow finds the end of a row by counting its
    // pixels.
    if (document.isCompressed) Take(buffer, int64_t(document.channelCount) * document.height * 2); // bytes of each row
    if (!buffer.IsValid() || !image.Init(document.width, document.height, IMAGE_FORMAT_RGBA8888)) return false;
    // Two bytes make 128 pixels at most, so a small file can't ask for much work.
    const int64_t pixelCount = int64_t(document.width) * document.height;
    if (pixelCount > buffer.GetBytesRemaining() * (document.isCompressed ? 64 : 1)) return false;
    // Alpha stays opaque unless a channel is read into it.
    std::fill_n(image.m_pPixels, size_t(image.m_nStride) * image.m_nHeight, uint8_t(255));

    if (!document.isCompressed) { // where the names of channels count for nothing
        document.alpha = 3;
        if (document.transparency != 3) document.transparency = -1;
    }
    // Only here can a name put alpha or transparency beyond the fourth channel; otherwise the
    // first four are enough.
    const bool readsAll = document.mode == RGB && document.isCompressed;
    const int count = readsAll ? document.channelCount : std::min(document.channelCount, 4);
    for (int channel = 0; channel < count; ++channel) {
        int byte = channel;
        if (document.mode == RGB && channel >= 3) byte = channel == document.alpha ? 3 : -1;
        // The second channel of a grey or indexed picture is its alpha.
        if (document.mode <= INDEXED && channel == 1) byte = 3;
        const bool isTransparency = document.mode == RGB && channel == document.transparency;
        if (!ReadChannel(buffer, document, byte, isTransparency, image.m_pPixels)) return false;
    }
    ConvertToRgb(document, image.m_pPixels);
    // A fifth CMYK channel is alpha. It has to wait until ConvertToRgb has used the fourth byte as
    // black, and the buffer stands right before it, as the loop stopped after four.
    return document.mode != CMYK || document.channelCount == 4 ||
           ReadChannel(buffer, document, 3, false, image.m_pPixels);
}
