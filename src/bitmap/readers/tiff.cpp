// TIFF, through libtiff. Grey, red, green and blue are kept as the file has them; planes and tiles are brought
// together. The library itself converts other colours, for 8 bits.

#include "bitmap/readers/readers.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <tiffio.h>
#include <vector>

namespace {

// Gives libtiff a file in memory and copies its samples into an image. Open hands the library a
// pointer to a File and the callbacks that work on it, so the File must outlive the TIFF. ReadTIFF
// picks a format from the sample layout and then takes one of two ways: ReadConverted lets the
// library produce RGBA, while plain or inverted colours are copied part by part. Invert comes
// last, as it needs finished pixels.
struct File {
    std::string_view bytes;
    uint64_t at = 0;
};

tmsize_t Read(thandle_t handle, void* out, tmsize_t size) {
    auto* file = static_cast<File*>(handle);
    // Seek accepts positions beyond the end, and there nothing is left to read.
    const size_t left = file->bytes.size() - std::min<uint64_t>(file->at, file->bytes.size());
    const size_t count = std::min(size_t(std::max<tmsize_t>(size, 0)), left);
    if (count > 0) std::memcpy(out, file->bytes.data() + file->at, count);
    file->at += count;
    return tmsize_t(count);
}
tmsize_t Write(thandle_t, void*, tmsize_t) { return 0; }
toff_t Seek(thandle_t handle, toff_t offset, int from) {
    auto* file = static_cast<File*>(handle);
    // The sum is unsigned, so a negative offset wraps around and still moves backwards.
    return file->at = offset + (from == SEEK_CUR ? file->at : from == SEEK_END ? file->bytes.size() : 0);
}
toff_t Size(thandle_t handle) { return static_cast<File*>(handle)->bytes.size(); }
int Close(thandle_t) { return 0; }
// Returning 1 tells the library that the whole file is mapped, so it can use the bytes in place.
int Map(thandle_t handle, void** base, toff_t* size) {
    const std::string_view bytes = static_cast<File*>(handle)->bytes;
    *base = const_cast<char*>(bytes.data()), *size = bytes.size(); // the library only reads them
    return 1;
}
// The bytes belong to ReadTIFF's caller, so there is nothing to release here or in Close.
void Unmap(thandle_t, void*, toff_t) {}
// The 1 says that the message is dealt with, which keeps the library from passing it to its global
// handlers.
int Silence(TIFF*, void*, const char*, const char*, va_list) { return 1; }

using TiffPointer = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

// The options are needed only for the opening call and are freed on return.
TiffPointer Open(File* file) {
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                   TIFFOpenOptionsFree);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), Silence, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), Silence, nullptr);
    return {TIFFClientOpenExt("image", "r", file, Read, Write, Seek, Close, Size, Map, Unmap, options.get()),
            TIFFClose};
}

ImageFormat FormatOf(int sampleFormat, int bits, int samples) {
    static constexpr ImageFormat kBytes[] = {
        IMAGE_FORMAT_I8, IMAGE_FORMAT_IA88, IMAGE_FORMAT_RGB888, IMAGE_FORMAT_RGBA8888};
    // Three words go into a format with four, so each pixel has two bytes that the file doesn't
    // fill.
    static constexpr ImageFormat kWords[] = {
        IMAGE_FORMAT_R16, IMAGE_FORMAT_RG1616, IMAGE_FORMAT_RGBA16161616, IMAGE_FORMAT_RGBA16161616};
    static constexpr ImageFormat kFloats[] = {
        IMAGE_FORMAT_R32F, IMAGE_FORMAT_RG3232F, IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_RGBA32323232F};
    // Signed samples share the unsigned formats, and their bits are kept as they are.
    const bool isInteger = sampleFormat == SAMPLEFORMAT_UINT || sampleFormat == SAMPLEFORMAT_INT;
    if (samples < 1 || samples > 4) return IMAGE_FORMAT_UNKNOWN;
    if (isInteger && bits == 8) return kBytes[samples - 1];
    if (isInteger && bits == 16) return kWords[samples - 1];
    if (sampleFormat == SAMPLEFORMAT_IEEEFP && bits == 32) return kFloats[samples - 1];
    return IMAGE_FORMAT_UNKNOWN;
}

// What the samples mean. Few files say what is usual.
enum class Colors { PLAIN, INVERTED, OTHER };

Colors ColorsOf(TIFF* tiff, int samples) {
    // TIFFGetField leaves the variable alone when the tag is absent, so this guess from the sample
    // count stands.
    uint16_t photometric = samples < 3 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB;
    TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &photometric);
    if (photometric == PHOTOMETRIC_MINISBLACK || photometric == PHOTOMETRIC_RGB) return Colors::PLAIN;
    return photometric == PHOTOMETRIC_MINISWHITE ? Colors::INVERTED : Colors::OTHER;
}

// Turns the first sample of each pixel over, where the greatest value is black.
void Invert(ImageBuffer_t& image, int bits, bool isFloat) {
    uint8_t* pixel = image.m_pPixels;
    for (int64_t i = 0; i < int64_t(image.m_nWidth) * image.m_nHeight; ++i, pixel += image.m_nBytesPerPixel)
        if (isFloat) {
            float value;
            std::memcpy(&value, pixel, sizeof value);
            // Takes 1 as the greatest value.
            value = 1 - value;
            std::memcpy(pixel, &value, sizeof value);
        } else {
            // Flipping all bits subtracts from the greatest value: 10 becomes 245 with 8 bits. It
            // works byte by byte in either byte order.
            for (int byte = 0; byte < bits / 8; ++byte) pixel[byte] = uint8_t(~pixel[byte]);
        }
}

bool ReadConverted(TIFF* tiff, uint32_t width, uint32_t height, ImageBuffer_t& image, uint32_t& channels) {
    uint16_t extraCount = 0;
    const uint16_t* extras = nullptr;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &extraCount, &extras);
    // Must look at the count from the file, before the tag is set anew below.
    if (extraCount == 0) channels &= 7;
    // Else the library would multiply the colours by alpha.
    std::vector<uint16_t> associated(extraCount, uint16_t(EXTRASAMPLE_ASSOCALPHA));
    if (extraCount > 0) TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, extraCount, associated.data());
    if (!image.Init(int(width), int(height), IMAGE_FORMAT_RGBA8888)) return false;
    auto* const pixels = reinterpret_cast<uint32_t*>(image.m_pPixels); // red comes first in memory
    constexpr int kStopAtErrors = 1;
    // Asks for the top row first, where the library's simpler call would start at the bottom. With
    // the stop flag a damaged part fails the picture.
    return TIFFReadRGBAImageOriented(tiff, width, height, pixels, ORIENTATION_TOPLEFT, kStopAtErrors) == 1;
}

} // namespace

bool ReadTIFF(std::string_view bytes, ImageBuffer_t& image, uint32_t& channels) {
    File file{bytes};
    const TiffPointer tiff = Open(&file);
    uint32_t width = 0, height = 0;
    uint16_t bits = 0, samples = 0, sampleFormat = 0, planes = 0;
    if (!tiff || !TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height) ||
        !TIFFGetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, &bits))
        return false;
    // These three have defaults in the standard, so a file may leave them out; the fields above it
    // must have.
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLEFORMAT, &sampleFormat);
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_PLANARCONFIG, &planes);
    const ImageFormat format = FormatOf(sampleFormat, bits, samples);
    // The sizes are limited before they are cast to int.
    if (width > INT32_MAX || height > INT32_MAX || format == IMAGE_FORMAT_UNKNOWN) return false;
    const Colors colors = ColorsOf(tiff.get(), samples);
    if (colors == Colors::OTHER) return bits == 8 && ReadConverted(tiff.get(), width, height, image, channels);
    if (!image.Init(int(width), int(height), format)) return false;
    // Leaves zero in the fourth sample of 16-bit RGB, which nothing below writes.
    std::memset(image.m_pPixels, 0, size_t(image.m_nStride) * height);
    // One or three samples have no alpha, while the last of two or four counts as alpha.
    if (samples % 2) channels &= 7;

    // A plane has one sample of each pixel, and otherwise the one plane there is has all of them.
    const int planeCount = planes == PLANARCONFIG_SEPARATE ? samples : 1;
    // The bytes copied for each pixel at a time: 16-bit RGB has 6 when its samples lie together
    // and 2 when they lie in planes.
    const size_t partBytes = size_t(bits) / 8 * (planeCount > 1 ? 1 : samples);
    // A row is treated as a tile of full width and height 1, so one loop serves both layouts.
    uint32_t tileWidth = width, tileHeight = 1; // else the file is read row by row
    const bool isTiled = TIFFIsTiled(tiff.get());
    if (isTiled) {
        TIFFGetField(tiff.get(), TIFFTAG_TILEWIDTH, &tileWidth);
        TIFFGetField(tiff.get(), TIFFTAG_TILELENGTH, &tileHeight);
    }
    std::vector<uint8_t> tile(size_t(isTiled ? TIFFTileSize(tiff.get()) : TIFFScanlineSize(tiff.get())));
    // Makes sure that the copy below stays inside the buffer. A tile of 64 by 64 with 12288 bytes
    // has 3 for each pixel. The tests for zero must come before the divisions.
    if (tileWidth < 1 || tileHeight < 1 || tile.size() / tileWidth / tileHeight < partBytes) return false;
    const auto readTile = [&](uint32_t x, uint32_t y, int plane) {
        return isTiled ? TIFFReadTile(tiff.get(), tile.data(), x, y, 0, uint16_t(plane)) >= 0
                       : TIFFReadScanline(tiff.get(), tile.data(), y, uint16_t(plane)) == 1;
    };
    // Compressed planes can only be read from top to bottom.
    for (int plane = 0; plane < planeCount; ++plane)
        for (uint64_t top = 0; top < height; top += tileHeight)
            for (uint64_t left = 0; left < width; left += tileWidth) {
                if (!readTile(uint32_t(left), uint32_t(top), plane)) return false;
                // Tiles at the right and bottom edges reach past the picture. At width 100, the
                // second tile of 64 gives only 36 columns.
                for (uint64_t y = top; y < std::min<uint64_t>(top + tileHeight, height); ++y) {
                    // Steps by the full tile width, as the tile's rows keep their padding.
                    const uint8_t* from = tile.data() + (y - top) * tileWidth * partBytes;
                    // Plane 2 of a 16-bit picture starts 4 bytes into the pixel.
                    uint8_t* out =
                        image.m_pPixels + y * image.m_nStride + left * image.m_nBytesPerPixel + partBytes * plane;
                    for (uint64_t x = left; x < std::min<uint64_t>(left + tileWidth, width); ++x) {
                        std::memcpy(out, from, partBytes);
                        from += partBytes, out += image.m_nBytesPerPixel;
                    }
                }
            }
    // Only the first sample is turned over, so an alpha sample after it stays as it is.
    if (colors == Colors::INVERTED) Invert(image, bits, sampleFormat == SAMPLEFORMAT_IEEEFP);
    return true;
}
