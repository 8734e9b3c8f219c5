// TIFF, through libtiff. Numbers are kept as the file has them; planes are brought together.

#include "bitmap/readers/readers.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <tiffio.h>
#include <vector>

namespace {

struct File {
    std::string_view bytes;
    uint64_t at = 0;
};

tmsize_t Read(thandle_t handle, void* out, tmsize_t size) {
    auto* file = static_cast<File*>(handle);
    const size_t left = file->bytes.size() - std::min<uint64_t>(file->at, file->bytes.size());
    const size_t count = std::min(size_t(std::max<tmsize_t>(size, 0)), left);
    if (count > 0) std::memcpy(out, file->bytes.data() + file->at, count);
    file->at += count;
    return tmsize_t(count);
}
tmsize_t Write(thandle_t, void*, tmsize_t) { return 0; }
toff_t Seek(thandle_t handle, toff_t offset, int from) {
    auto* file = static_cast<File*>(handle);
    return file->at = offset + (from == SEEK_CUR ? file->at : from == SEEK_END ? file->bytes.size() : 0);
}
toff_t Size(thandle_t handle) { return static_cast<File*>(handle)->bytes.size(); }
int Close(thandle_t) { return 0; }
int Silence(TIFF*, void*, const char*, const char*, va_list) { return 1; }

using TiffPointer = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

TiffPointer Open(File* file) {
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                   TIFFOpenOptionsFree);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), Silence, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), Silence, nullptr);
    // "m": the file isn't mapped into memory, where it is already.
    return {TIFFClientOpenExt("image", "rm", file, Read, Write, Seek, Close, Size, nullptr, nullptr, options.get()),
            TIFFClose};
}

ImageFormat FormatOf(int sampleFormat, int bits, int samples) {
    static constexpr ImageFormat kBytes[] = {
        IMAGE_FORMAT_I8, IMAGE_FORMAT_IA88, IMAGE_FORMAT_RGB888, IMAGE_FORMAT_RGBA8888};
    static constexpr ImageFormat kWords[] = {
        IMAGE_FORMAT_R16, IMAGE_FORMAT_RG1616, IMAGE_FORMAT_RGBA16161616, IMAGE_FORMAT_RGBA16161616};
    static constexpr ImageFormat kFloats[] = {
        IMAGE_FORMAT_R32F, IMAGE_FORMAT_RG3232F, IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_RGBA32323232F};
    const bool isInteger = sampleFormat == SAMPLEFORMAT_UINT || sampleFormat == SAMPLEFORMAT_INT;
    if (samples < 1 || samples > 4) return IMAGE_FORMAT_UNKNOWN;
    if (isInteger && bits == 8) return kBytes[samples - 1];
    if (isInteger && bits == 16) return kWords[samples - 1];
    if (sampleFormat == SAMPLEFORMAT_IEEEFP && bits == 32) return kFloats[samples - 1];
    return IMAGE_FORMAT_UNKNOWN;
}

} // namespace

bool ReadTIFF(std::string_view bytes, ImageBuffer_t& image, uint32_t& channels) {
    File file{bytes};
    const TiffPointer tiff = Open(&file);
    uint32_t width = 0, height = 0;
    uint16_t bits = 0, samples = 0, sampleFormat = 0, planes = 0;
    if (!tiff || !TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height) ||
        !TIFFGetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, &bits) ||
        !TIFFGetField(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &samples))
        return false;
    // Few files say what is usual.
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLEFORMAT, &sampleFormat);
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_PLANARCONFIG, &planes);
    const ImageFormat format = FormatOf(sampleFormat, bits, samples);
    if (width > INT32_MAX || height > INT32_MAX || !image.Init(int(width), int(height), format)) return false;
    std::memset(image.m_pPixels, 0, size_t(image.m_nStride) * height);
    if (samples % 2) channels &= 7;

    // A plane has one sample of each pixel, and otherwise the one plane there is has all of them.
    const int planeCount = planes == PLANARCONFIG_SEPARATE ? samples : 1;
    const size_t partBytes = size_t(bits) / 8 * (planeCount > 1 ? 1 : samples);
    std::vector<uint8_t> row(size_t(TIFFScanlineSize(tiff.get())));
    if (row.size() < partBytes * width) return false;
    // Compressed planes can only be read from top to bottom.
    for (int plane = 0; plane < planeCount; ++plane)
        for (uint32_t y = 0; y < height; ++y) {
            if (TIFFReadScanline(tiff.get(), row.data(), y, uint16_t(plane)) != 1) return false;
            uint8_t* out = image.m_pPixels + size_t(y) * image.m_nStride + partBytes * plane;
            for (uint32_t x = 0; x < width; ++x, out += image.m_nBytesPerPixel)
                std::memcpy(out, row.data() + x * partBytes, partBytes);
        }
    return true;
}
