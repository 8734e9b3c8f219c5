// Float bitmaps and pixels in other formats.

#include "bitmap/blocks/blockcodecs.h"
#include "bitmap/floatbitmap.h"
#include "bitmap/pixelformats.h"
#include "bitmap/rows.h"
#include "mathlib/float16.h"
#include "morv0/logging.h"
#include "morv0/text.h"

#include <emmintrin.h>

// Fills an image that Init has already given its size and channels; both decide how the buffer is
// read.
bool FloatBitMap_t::LoadFromBuffer(const void* buffer, size_t size, ImageFormat format, uint8_t gammaMode) {
    if (!buffer || size == 0) return false;
    const int width = GetColumns(), height = GetRows();
    if (int64_t(size) != ImageLoader::GetCheckedMemRequired(width, height, GetSlices(), format)) {
        Warning("FloatBitMap_t::LoadFromBuffer: Received improper buffer size, skipping!\n");
        return false;
    }
    const PixelFormat& pixels = GetPixelFormat(format);
    if (!pixels.load) {
        Warning("FloatBitMap_t::LoadFromBuffer: Unsupported color format, skipping!\n");
        return false;
    }
    // The division comes out even because the size was checked above: 4x4 pixels of RGBA8888 in
    // one slice are 64 bytes, so a row has 16.
    const size_t rowBytes = size / (size_t(height) * GetSlices());
    const auto loadRow = [&](int i) {
        float* channels[4];
        for (int c = 0; c < 4; ++c) {
            // Nothing else than a single channel of floats leaves the others as they are.
            const bool isLoaded = IsSeparate(c) && (c == 0 || format != IMAGE_FORMAT_R32F);
            // Null marks a channel that gets nothing from the buffer. A constant has no row that
            // could take the values.
            channels[c] = isLoaded ? RowPointer<float>(c, i % height, i / height) : nullptr;
        }
        // For mode 2 the row loader is told to undo the sRGB curve itself, which the condition
        // after the loop takes into account.
        pixels.load(static_cast<const uint8_t*>(buffer) + i * rowBytes, channels, width, gammaMode == 2);
    };
    ForEachRow(height * GetSlices(), width, loadRow, "FloatBitMap_t::LoadFromBuffer");

    const bool isFloat =
        format == IMAGE_FORMAT_R32F || format == IMAGE_FORMAT_RGB323232F || format == IMAGE_FORMAT_RGBA32323232F;
    // Float formats are taken as linear whatever the mode says. Byte formats in mode 2 were
    // converted while loading, and a second pass would darken them. Byte formats in other modes,
    // and the remaining formats in every mode, are converted here.
    if (!isFloat && !(pixels.isByteFormat && gammaMode == 2)) ConvertGammaToLinear(gammaMode);
    return true;
}

// --- Writing ---

void FloatBitMap_t::RowToBytes(int row, int slice, const std::array<int, 4>& order, bool tiesToEven,
                               uint8_t* out) const {
    const float* channels[4];
    // Entry i of `order` names the channel that goes into byte i of a pixel: {2, 1, 0, 3} gives
    // blue, green, red, alpha.
    for (int i = 0; i < 4; ++i) channels[i] = RowPointer<float>(order[i], row, slice);
    const __m128 scale = _mm_set1_ps(255), half = _mm_set1_ps(0.5f);
    for (int x = 0; x < GetColumns(); x += 4, out += 16) {
        __m128i pixels = _mm_setzero_si128();
        for (int i = 0; i < 4; ++i) {
            // Rows are padded to four values, and of a constant there are four copies. What is no number becomes 0.
            const __m128 values = _mm_loadu_ps(channels[i] + (IsSeparate(order[i]) ? x : 0));
            // The order of operands matters: _mm_max_ps returns its second one if either is not a
            // number, so zero has to stand there. The limits 0 and 255 also keep each result
            // within its byte for the shifts below.
            const __m128 scaled = _mm_min_ps(_mm_max_ps(_mm_mul_ps(values, scale), _mm_setzero_ps()), scale);
            // The two ways differ only at halves: 2.5 becomes 2 with the usual rounding to even,
            // but 3 when a half is added and the rest cut off.
            const __m128i bytes = tiesToEven ? _mm_cvtps_epi32(scaled) : _mm_cvttps_epi32(_mm_add_ps(scaled, half));
            pixels = _mm_or_si128(pixels, _mm_sll_epi32(bytes, _mm_cvtsi32_si128(8 * i)));
        }
        // Four pixels are always computed, but only those inside the image are copied out. At
        // width 6 the second group copies 2 pixels, 8 bytes, so `out` needs no more than 4 bytes
        // for each column.
        alignas(16) uint8_t last[16];
        const int count = std::min(GetColumns() - x, 4);
        _mm_store_si128(reinterpret_cast<__m128i*>(last), pixels);
        std::copy_n(last, count * 4, out);
    }
}

bool FloatBitMap_t::WriteToBuffer(void* buffer, size_t size, ImageFormat format,
                                  const FloatBitmapEncodeSettings_t& settings) const {
    if (!buffer || size == 0) return false;
    const int width = GetColumns(), height = GetRows();
    const int64_t expected = ImageLoader::GetCheckedMemRequired(width, height, GetSlices(), format);
    if (int64_t(size) != expected) {
        Warning("FloatBitMap_t::WriteToBuffer: Received improper buffer size %s (expecting %s), skipping!\n",
                K_PrettifyNum(int64_t(size)).c_str(),
                K_PrettifyNum(expected).c_str());
        return false;
    }
    uint8_t* const out = static_cast<uint8_t*>(buffer);
    // For block formats only sliceBytes is used; rowBytes has a meaning just for the formats
    // written row by row.
    const size_t sliceBytes = size / GetSlices(), rowBytes = sliceBytes / height;
    const PixelFormat& pixels = GetPixelFormat(format);
    // RGBA8888 takes the path through RowToBytes whether or not its table entry has a store
    // function.
    if (format == IMAGE_FORMAT_RGBA8888 || pixels.store) {
        const auto storeRow = [&](int i) {
            const int y = i % height, z = i / height;
            if (format == IMAGE_FORMAT_RGBA8888)
                return RowToBytes(y, z, {0, 1, 2, 3}, RoundsTiesToEven(), out + i * rowBytes);
            ChannelRow channels[4];
            // The flag goes along with the pointer because a constant channel has no further
            // values to step through.
            for (int c = 0; c < 4; ++c) channels[c] = {RowPointer<float>(c, y, z), IsSeparate(c)};
            pixels.store(channels, out + i * rowBytes, width);
        };
        ForEachRow(height * GetSlices(), width, storeRow, "FloatBitMap_t::WriteToBuffer");
        return true;
    }
    // BC6H is let through by name, as EncodeHalfs makes its blocks without a codec from the table.
    // For other formats this check lets EncodeBytes use the codec without testing for null.
    if (format != IMAGE_FORMAT_BC6H && !FindBlockCodec(format)) {
        Warning("FloatBitMap_t::WriteToBuffer: Unsupported color format \"%s\", skipping!\n",
                ImageLoader::GetImageFormatInfo(format).name);
        return false;
    }
    for (int z = 0; z < GetSlices(); ++z)
        if (format == IMAGE_FORMAT_BC6H)
            EncodeHalfs(z, settings, out + z * sliceBytes);
        else
            EncodeBytes(z, format, settings, out + z * sliceBytes);
    return true;
}

// --- Blocks ---

void FloatBitMap_t::EncodeHalfs(int slice, const FloatBitmapEncodeSettings_t& settings, uint8_t* blocks) const {
    const auto readRow = [&](int y, Pixel<uint16_t>* pixels) {
        for (int c = 0; c < 3; ++c) {
            const float* row = RowPointer<float>(c, y, slice);
            // A step of 0 reads the same constant for every x.
            const int step = IsSeparate(c);
            for (int x = 0; x < GetColumns(); ++x) {
                const float value = row[x * step];
                // The comparison is false for negative values and for NaN, so both become 0.
                pixels[x][c] = value > 0 ? float16::ConvertFloatTo16bits(value) : 0;
            }
        }
    };
    EncodeImage<uint16_t>(GetColumns(), GetRows(), 16, blocks, readRow, [&](const HalfTile& tile, uint8_t* block) {
        EncodeBc6hBlock(tile, settings, block);
    });
}

// The quick encoder makes blocks of its own for the smallest images: a single pixel stands alone, and of two by two the
// second row stands only once.
static ByteTile FillSmallTile(const ByteTile& tile, int width, int height) {
    // A tile holds 4 by 4 pixels row after row, so index 4 begins the second row.
    const Pixel<uint8_t>&a = tile[0], &b = tile[1], &c = tile[4], &d = tile[5];
    if (width == 1 && height == 1) return {a};
    // The rows are a b a b, then c d a b, then a b a b twice.
    if (width == 2 && height == 2) return {a, b, a, b, c, d, a, b, a, b, a, b, a, b, a, b};
    return tile;
}

void FloatBitMap_t::EncodeBytes(int slice, ImageFormat format, const FloatBitmapEncodeSettings_t& settings,
                                uint8_t* blocks) const {
    // WriteToBuffer has already made sure that there is a codec for this format.
    const BlockEncoder encode = FindBlockCodec(format)->encode;
    const int width = GetColumns(), height = GetRows();
    FloatBitmapEncodeSettings_t counting = settings; // without what doesn't concern the format
    // Clearing the flag also keeps isQuick false, so tiles of other formats reach their encoder
    // without being rearranged by FillSmallTile.
    if (format != IMAGE_FORMAT_DXT1 && format != IMAGE_FORMAT_DXT5) counting.m_nFlags &= ~ENCODE_FLAG_BUILTIN_DXT;
    if (format == IMAGE_FORMAT_DXT5_NM) counting.m_nFlags &= ~ENCODE_FLAG_PERCEPTUAL;
    const bool isQuick = counting.m_nFlags & ENCODE_FLAG_BUILTIN_DXT;
    EncodeImage<uint8_t>(
        width,
        height,
        ImageLoader::GetImageFormatInfo(format).bytesPerBlock,
        blocks,
        [&](int y, Pixel<uint8_t>* pixels) {
            // Blocks round halves to even at any width and mask, unlike RGBA8888 rows, where
            // RoundsTiesToEven decides.
            RowToBytes(y, slice, {0, 1, 2, 3}, true, pixels->data());
        },
        [&](const ByteTile& tile, uint8_t* block) {
            encode(isQuick ? FillSmallTile(tile, width, height) : tile, counting, block);
        });
}
