/*
 * Converts images between pixel formats, compressed or not. ConvertImage gathers its arguments
 * into a Conversion and hands it to the first route that fits: a plain copy, a direct pair for
 * formats with more than eight bits, encoding into blocks, decoding from them, or a detour through
 * four bytes per pixel. The order of these tests matters, as some pairs would fit a later route
 * too. Routes return false for pairs they can't handle, and they differ in whether they honour,
 * ignore or refuse strides.
 */
#include "bitmap/convertimage.h"

#include "bitmap/blocks/blockcodecs.h"
#include "bitmap/pixelformats.h"
#include "bitmap/rows.h"
#include "mathlib/float16.h"
#include "mathlib/packed.h"

#include <cmath>
#include <cstring>
#include <emmintrin.h>

namespace {

struct Conversion {
    // Both buffers belong to the caller, and nothing here knows their sizes.
    const uint8_t* source;
    ImageFormat from;
    uint8_t* out;
    ImageFormat to;
    int width, height;
    int sourceStride, outStride; // 0: none was given

    bool HasStrides() const { return sourceStride != 0 || outStride != 0; }
};

// A set of formats is a 64-bit mask, so a format used here has to be numbered below 64.
constexpr uint64_t Bit(ImageFormat format) { return 1ull << format; }
template <class... Formats> constexpr uint64_t Bits(Formats... formats) { return (Bit(formats) | ...); }
bool IsAny(ImageFormat format, uint64_t formats) {
    // The range is tested first, since shifting by a negative or too large number is undefined.
    return format >= 0 && format < IMAGE_FORMAT_COUNT && Bit(format) & formats;
}

ImageFormat WithoutLinear(ImageFormat format) {
    // The linear variants have the same bytes, so a conversion between such a pair becomes a copy.
    switch (format) {
    case IMAGE_FORMAT_RGBA8888_LINEAR: return IMAGE_FORMAT_RGBA8888;
    case IMAGE_FORMAT_BGRA8888_LINEAR: return IMAGE_FORMAT_BGRA8888;
    case IMAGE_FORMAT_BGRX8888_LINEAR: return IMAGE_FORMAT_BGRX8888;
    default: return format;
    }
}

// --- Rows ---

template <class Convert>
void ConvertRows(const Conversion& image, int64_t sourceStride, int64_t outStride, Convert convert) {
    // Each row is found from y alone, not from the row before, and the 64-bit strides keep the
    // product from overflowing on large images.
    ForEachRow(
        image.height,
        image.width,
        [&](int y) { convert(image.source + y * sourceStride, image.out + y * outStride); },
        "ImageLoader::ConvertImage");
}

int64_t PackedStride(ImageFormat format, int width) {
    return int64_t(ImageLoader::GetImageFormatInfo(format).bytesPerPixel) * width;
}

bool CopyImage(const Conversion& image) {
    // Subtracting two single bits sets all those between: 32 - 4 = 28 is bits 2 to 4. This covers
    // the formats from DXT1 to DXT5_NM and so depends on their order in the enum.
    constexpr uint64_t kBlockFormats = Bit(ImageFormat(IMAGE_FORMAT_DXT5_NM + 1)) - Bit(IMAGE_FORMAT_DXT1);
    const ImageFormatInfo_t& info = ImageLoader::GetImageFormatInfo(image.from);
    if (info.IsCompressed() && !IsAny(image.from, kBlockFormats)) return false;
    // A compressed row is a row of blocks, and partial blocks count as whole: a width of 5 takes
    // (5 + 3) / 4 = 2 blocks. A given stride is then the distance between rows of blocks.
    const int64_t rowBytes = info.IsCompressed() ? (int64_t(image.width) + 3) / 4 * info.bytesPerBlock
                                                 : PackedStride(image.from, image.width);
    // An image without pixels ends here as a failure, and so does a format that has no size per
    // pixel.
    if (rowBytes <= 0 || image.height <= 0) return false;
    Conversion rows = image;
    if (info.IsCompressed()) rows.height = (image.height + 3) / 4;
    // Each side falls back to packed rows by itself, so one stride may be given without the other.
    // Bytes between rows are not touched.
    ConvertRows(rows,
                image.sourceStride ? image.sourceStride : rowBytes,
                image.outStride ? image.outStride : rowBytes,
                [=](const uint8_t* in, uint8_t* out) { std::memcpy(out, in, size_t(rowBytes)); });
    return true;
}

// --- Between formats with more than eight bits ---

// Infinity becomes the largest half, and what is no number 0.
float FiniteHalf(uint16_t half) {
    const float value = float16::ConvertToFloat(half);
    return std::isnan(value) ? 0 : std::clamp(value, -65504.0f, 65504.0f);
}

// 4096 stands for 1, so 0.5 gives 2048 and the top of the range is just below 16. Negative values
// and what is no number fail the comparison and give 0.
uint16_t ToTwelveBits(float value) { return uint16_t(value > 0 ? std::min(value * 4096, 65535.0f) : 0); }

// Calls `convert` with the numbers of each pixel.
template <class From, int fromCount, class To, int toCount, void convert(const From*, To*)>
void EachPixel(const uint8_t* in, uint8_t* out, int count) {
    for (int x = 0; x < count; ++x, in += fromCount * sizeof(From), out += toCount * sizeof(To)) {
        // Copying through locals lets rows start at any address, even one not aligned for the
        // number type.
        From from[fromCount];
        To to[toCount];
        std::memcpy(from, in, sizeof from);
        convert(from, to);
        std::memcpy(out, to, sizeof to);
    }
}

void TwelveBitsToFloats(const uint16_t* in, float* out) {
    // Undoes ToTwelveBits: 4096 becomes 1. The fourth channel is dropped.
    for (int c = 0; c < 3; ++c) out[c] = float(in[c]) * 0x1p-12f;
}
void IntegersToHalfs(const uint16_t* in, uint16_t* out) {
    // Here the whole 16 bits span 0 to 1, unlike the twelve-bit scale above: 32768 becomes 0.5,
    // not 8.
    for (int c = 0; c < 4; ++c) out[c] = float16::ConvertFloatTo16bits(float(in[c]) * 0x1p-16f);
}
void HalfsToFloats(const uint16_t* in, float* out) {
    for (int c = 0; c < 3; ++c) out[c] = FiniteHalf(in[c]);
}
void HalfsToTwelveBits(const uint16_t* in, uint16_t* out) {
    // Alpha is scaled like the colours, so an alpha of 1 becomes 4096.
    for (int c = 0; c < 4; ++c) out[c] = ToTwelveBits(FiniteHalf(in[c]));
}
void FloatsToTwelveBits(const float* in, uint16_t* out) {
    // What is no number becomes the largest value; ToTwelveBits alone would make it 0.
    for (int c = 0; c < 3; ++c) out[c] = std::isnan(in[c]) ? 65535 : ToTwelveBits(in[c]);
    out[3] = 65535;
}
void FloatsToHalfs(const float* in, uint16_t* out) {
    for (int c = 0; c < 3; ++c) out[c] = float16::ConvertFloatTo16bits(in[c]);
    out[3] = float16::ConvertFloatTo16bits(1);
}
void FloatsToBytes(const float* in, uint8_t* out) {
    // Swaps red and blue, as the target starts with blue.
    for (int c = 0; c < 3; ++c) out[c] = UnitFloatToByte(in[2 - c]);
    out[3] = 255;
}

void HalfsToFloatsWithAlpha(const uint8_t* in, uint8_t* out, int count) {
    float* floats = reinterpret_cast<float*>(out);
    // Converts the whole row into the output first, then corrects it in place below.
    HalfToFloatArray(floats, reinterpret_cast<const uint16_t*>(in), count * 4);
    const __m128 largest = _mm_set1_ps(65504), smallest = _mm_set1_ps(-65504);
    for (int x = 0; x < count; ++x, floats += 4) {
        // The same rule as FiniteHalf, four channels at once. The mask has to come before the
        // limits: _mm_max_ps returns its second operand when one is no number, which would give
        // -65504 instead of 0.
        const __m128 value = _mm_loadu_ps(floats), number = _mm_and_ps(value, _mm_cmpord_ps(value, value));
        _mm_storeu_ps(floats, _mm_min_ps(_mm_max_ps(number, smallest), largest));
    }
}

// Colours of up to 8 with a common factor in alpha.
template <ImageFormat format> void FloatsToRgbm(const uint8_t* in, uint8_t* out, int count) {
    // A bitmap of a single row serves as workspace. The pointers in `channels` lead into it, so
    // storing them after EncodeRGBM writes the encoded values, and the bitmap has to live until
    // then.
    FloatBitMap_t row(count, 1, 1, FloatBitMap_t::ALL_CHANNELS);
    float* channels[4];
    for (int c = 0; c < 4; ++c) channels[c] = row.RowPointer<float>(c, 0);
    GetPixelFormat(IMAGE_FORMAT_RGB323232F).load(in, channels, count, false);
    row.EncodeRGBM(8);
    const ChannelRow values[4] = {{channels[0], 1}, {channels[1], 1}, {channels[2], 1}, {channels[3], 1}};
    GetPixelFormat(format).store(values, out, count);
}

// Says which of the caller's strides a direct pair follows; the others count as packed rows.
enum class Strides { Unused, OfSource, Both };
struct DirectPair {
    ImageFormat from, to;
    void (*convert)(const uint8_t* in, uint8_t* out, int count);
    // Pairs that don't name a value ignore strides altogether.
    Strides strides = Strides::Unused;
};
constexpr DirectPair kDirectPairs[] = {
    {IMAGE_FORMAT_RGBA16161616, IMAGE_FORMAT_RGB323232F, EachPixel<uint16_t, 4, float, 3, TwelveBitsToFloats>},
    {IMAGE_FORMAT_RGBA16161616, IMAGE_FORMAT_RGBA16161616F, EachPixel<uint16_t, 4, uint16_t, 4, IntegersToHalfs>},
    {IMAGE_FORMAT_RGBA16161616F,
     IMAGE_FORMAT_RGB323232F,
     EachPixel<uint16_t, 4, float, 3, HalfsToFloats>,
     Strides::Both},
    {IMAGE_FORMAT_RGBA16161616F, IMAGE_FORMAT_RGBA32323232F, HalfsToFloatsWithAlpha, Strides::OfSource},
    {IMAGE_FORMAT_RGBA16161616F, IMAGE_FORMAT_RGBA16161616, EachPixel<uint16_t, 4, uint16_t, 4, HalfsToTwelveBits>},
    {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_RGBA16161616, EachPixel<float, 3, uint16_t, 4, FloatsToTwelveBits>},
    {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_RGBA16161616F, EachPixel<float, 3, uint16_t, 4, FloatsToHalfs>},
    {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_RGBA8888, FloatsToRgbm<IMAGE_FORMAT_RGBA8888>},
    {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_BGRA8888, FloatsToRgbm<IMAGE_FORMAT_BGRA8888>},
    {IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_BGRX8888, EachPixel<float, 3, uint8_t, 4, FloatsToBytes>},
};

void ConvertDirectly(const Conversion& image, const DirectPair& pair) {
    // Packed rows are the starting point, and stay in force for whatever the pair does not follow.
    int64_t sourceStride = PackedStride(image.from, image.width), outStride = PackedStride(image.to, image.width);
    // Strides that split a number are rounded down.
    if (pair.strides == Strides::OfSource && image.sourceStride) sourceStride = image.sourceStride & ~1;
    // Takes effect when both strides are given; with just one, both sides stay packed. Halves need
    // multiples of 2 and floats multiples of 4, so 4103 becomes 4102 for the source and 4100 for
    // the output.
    if (pair.strides == Strides::Both && image.sourceStride && image.outStride)
        sourceStride = image.sourceStride & ~1, outStride = image.outStride & ~3;
    ConvertRows(
        image, sourceStride, outStride, [&](const uint8_t* in, uint8_t* out) { pair.convert(in, out, image.width); });
}

// --- Blocks ---

constexpr uint64_t kDxtFormats =
    Bits(IMAGE_FORMAT_DXT1, IMAGE_FORMAT_DXT1_ONEBITALPHA, IMAGE_FORMAT_DXT3, IMAGE_FORMAT_DXT5, IMAGE_FORMAT_DXT5_NM);
constexpr uint64_t kAtiFormats = Bits(IMAGE_FORMAT_ATI1N, IMAGE_FORMAT_ATI2N);
constexpr uint64_t kEtcFormats =
    Bits(IMAGE_FORMAT_R8G8B8_ETC2, IMAGE_FORMAT_R8G8B8A8_ETC2_EAC, IMAGE_FORMAT_R11_EAC, IMAGE_FORMAT_RG11_EAC);

// What each compressed format can become.
constexpr struct {
    // A source belongs to one row of the table, and DecodeBlocks takes the first that contains it.
    uint64_t from, to;
} kDecodedFormats[] = {
    {Bits(IMAGE_FORMAT_DXT1, IMAGE_FORMAT_DXT5, IMAGE_FORMAT_DXT5_NM),
     Bits(IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_RGB888, IMAGE_FORMAT_BGR888, IMAGE_FORMAT_BGRA8888, IMAGE_FORMAT_BGRX8888,
          IMAGE_FORMAT_BGR565, IMAGE_FORMAT_BGRA4444)},
    {Bits(IMAGE_FORMAT_DXT3, IMAGE_FORMAT_ATI2N), Bits(IMAGE_FORMAT_BGRA8888)},
    {Bits(IMAGE_FORMAT_ATI1N), Bits(IMAGE_FORMAT_BGRA8888, IMAGE_FORMAT_RGBA8888)},
    {Bits(IMAGE_FORMAT_BC7), Bits(IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_BGRA8888, IMAGE_FORMAT_BGRX8888)},
    {Bits(IMAGE_FORMAT_BC6H),
     Bits(IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_BGRA8888, IMAGE_FORMAT_BGRX8888, IMAGE_FORMAT_RGBA16161616F,
          IMAGE_FORMAT_RGBA32323232F)},
    {kEtcFormats, Bits(IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_RG1616, IMAGE_FORMAT_R16)},
};

// The format whose way of writing pixels a decoded image takes.
ImageFormat PackedAs(ImageFormat format) {
    switch (format) {
    case IMAGE_FORMAT_BGRX8888: return IMAGE_FORMAT_BGRA8888; // with alpha in the fourth byte
    case IMAGE_FORMAT_R16: return IMAGE_FORMAT_R16F;          // the bits of a half
    case IMAGE_FORMAT_RG1616: return IMAGE_FORMAT_RG1616F;
    default: return format;
    }
}

void DecodeBc6h(const Conversion& image) {
    // Output rows are packed, whatever strides the caller gave.
    const int64_t stride = PackedStride(image.to, image.width);
    // Used for the byte formats alone; the two float targets are written without it.
    const auto pack = GetPixelFormat(PackedAs(image.to)).pack;
    DecodeImage<uint16_t>(
        image.source, 16, image.width, image.height, DecodeBc6hBlock, [&](int y, const Pixel<uint16_t>* pixels) {
            uint8_t* out = image.out + y * stride;
            if (image.to == IMAGE_FORMAT_RGBA16161616F) {
                // Decoded pixels are already four halves each, so a row can be copied as it is.
                std::memcpy(out, pixels, size_t(stride));
            } else if (image.to == IMAGE_FORMAT_RGBA32323232F) {
                HalfToFloatArray(reinterpret_cast<float*>(out), pixels->data(), image.width * 4);
            } else {
                std::vector<Pixel<uint8_t>> bytes(image.width);
                for (int x = 0; x < image.width; ++x)
                    for (int c = 0; c < 4; ++c) bytes[x][c] = UnitFloatToByte(float16::ConvertToFloat(pixels[x][c]));
                pack(bytes.data()->data(), out, image.width);
            }
        });
}

void DecodeBytes(const Conversion& image) {
    // Like DecodeBc6h, this writes packed rows and reads no stride.
    const int64_t stride = PackedStride(image.to, image.width);
    const auto pack = GetPixelFormat(PackedAs(image.to)).pack;
    DecodeImage<uint8_t>(
        image.source,
        ImageLoader::GetImageFormatInfo(image.from).bytesPerBlock,
        image.width,
        image.height,
        FindBlockCodec(image.from)->decode,
        [&](int y, const Pixel<uint8_t>* pixels) { pack(pixels->data(), image.out + y * stride, image.width); });
}

bool DecodeBlocks(const Conversion& image) {
    const auto* formats = std::find_if(std::begin(kDecodedFormats), std::end(kDecodedFormats), [&](const auto& row) {
        return IsAny(image.from, row.from);
    });
    // Refuses targets the table does not list before any pixel is written.
    if (formats == std::end(kDecodedFormats) || !IsAny(image.to, formats->to)) return false;
    // Comes before the test for strides, so BC6H goes ahead even when some are given.
    if (image.from == IMAGE_FORMAT_BC6H) return DecodeBc6h(image), true;
    // The ETC formats go ahead as well; other sources are refused, since DecodeBytes can't follow
    // strides.
    if (image.HasStrides() && !IsAny(image.from, kEtcFormats)) return false;
    return DecodeBytes(image), true;
}

bool EncodeDxtBlocks(const Conversion& image) {
    // Both rows and blocks are taken as packed, so strides are refused instead of misread.
    if (image.HasStrides()) return false;
    const auto unpack = GetPixelFormat(image.from).unpack;
    const int64_t stride = PackedStride(image.from, image.width);
    const BlockEncoder encode = FindBlockCodec(image.to)->encode;
    // Rows are unpacked into four bytes per pixel, gathered into tiles and encoded with default
    // settings. ConvertImage uses this for the ATI formats too.
    EncodeImage<uint8_t>(
        image.width,
        image.height,
        ImageLoader::GetImageFormatInfo(image.to).bytesPerBlock,
        image.out,
        [&](int y, Pixel<uint8_t>* pixels) { unpack(image.source + y * stride, pixels->data(), image.width); },
        [&](const ByteTile& tile, uint8_t* block) { encode(tile, {}, block); });
    return true;
}

// Takes its own copy of the conversion, because a compressed source is replaced by its decoded
// pixels on the way.
bool EncodeEtcBlocks(Conversion image) {
    constexpr uint64_t kDecodedFirst = (kDxtFormats & ~Bit(IMAGE_FORMAT_DXT5_NM)) | kAtiFormats | Bit(IMAGE_FORMAT_BC7);
    // Looks at `image` by reference, so it always uses the current dimensions; a size of 0 counts
    // as failure.
    const auto bytesOf = [&](ImageFormat format) {
        return size_t(ImageLoader::GetCheckedMemRequired(image.width, image.height, 1, format));
    };
    if (bytesOf(image.from) == 0) return false;
    std::vector<uint8_t> decoded;
    if (IsAny(image.from, kDecodedFirst)) {
        // These pixels have to outlive the `if`, as `image.source` points at them until the bitmap
        // has loaded them.
        decoded.resize(bytesOf(IMAGE_FORMAT_RGBA8888));
        if (decoded.empty()) return false;
        Conversion toBytes = image;
        toBytes.out = decoded.data();
        toBytes.to = IMAGE_FORMAT_RGBA8888;
        DecodeBytes(toBytes);
        image.source = decoded.data();
        image.from = IMAGE_FORMAT_RGBA8888;
    }
    FloatBitMap_t bitmap(image.width, image.height, 1, FloatBitMap_t::ALL_CHANNELS);
    // Nothing is written unless loading succeeded. The source size is asked for again here, since
    // `image.from` may have become RGBA8888.
    return bitmap.LoadFromBuffer(image.source, bytesOf(image.from), image.from, 0) &&
           bitmap.WriteToBuffer(image.out, bytesOf(image.to), image.to, {ENCODE_FLAG_PERCEPTUAL, 1});
}

// --- Everything else, by way of bytes ---

bool ConvertThroughBytes(const Conversion& image) {
    const int64_t sourceStride = image.sourceStride ? image.sourceStride : PackedStride(image.from, image.width);
    const int64_t outStride = image.outStride ? image.outStride : PackedStride(image.to, image.width);
    if (image.from == IMAGE_FORMAT_BGRA8888 && image.to == IMAGE_FORMAT_BGRX8888) { // keeps alpha
        // The result is not passed on, so an empty image counts as a success here, unlike in a
        // copy between equal formats.
        CopyImage(image);
        return true;
    }
    const auto unpack = GetPixelFormat(image.from).unpack;
    const auto pack = GetPixelFormat(image.to).pack;
    // A format that lacks the needed direction can't take this route.
    if (!unpack || !pack) return false;
    ConvertRows(image, sourceStride, outStride, [&](const uint8_t* in, uint8_t* out) {
        constexpr int kPixels = 256; // at a time, so that they stay in the cache
        uint8_t rgba[kPixels * 4];
        const int inBytes = ImageLoader::GetImageFormatInfo(image.from).bytesPerPixel;
        const int outBytes = ImageLoader::GetImageFormatInfo(image.to).bytesPerPixel;
        for (int x = 0; x < image.width; x += kPixels) {
            // A width of 600 is done in runs of 256, 256 and 88 pixels.
            const int count = std::min(image.width - x, kPixels);
            // The offset is worked out in 64 bits, as it counts bytes and not pixels.
            unpack(in + int64_t(x) * inBytes, rgba, count);
            pack(rgba, out + int64_t(x) * outBytes, count);
        }
    });
    return true;
}

} // namespace

bool ImageLoader::ConvertImage(const uint8_t* source, ImageFormat sourceFormat, uint8_t* destination,
                               ImageFormat destinationFormat, int width, int height, int sourceStride,
                               int destinationStride) {
    const Conversion image{source,
                           WithoutLinear(sourceFormat),
                           destination,
                           WithoutLinear(destinationFormat),
                           std::max(width, 0),
                           std::max(height, 0),
                           sourceStride,
                           destinationStride};
    const ImageFormat from = image.from, to = image.to;
    // Compared after the linear variants were folded, so RGBA8888_LINEAR to RGBA8888 is a copy
    // too.
    if (from == to) return CopyImage(image);
    // Has to come before the detour through bytes: RGB323232F to RGBA8888 is meant to take its
    // common factor in alpha from here.
    for (const DirectPair& pair : kDirectPairs)
        if (pair.from == from && pair.to == to) return ConvertDirectly(image, pair), true;
    if (IsAny(from, kDxtFormats) && IsAny(to, kDxtFormats)) {
        constexpr uint64_t kSameBlocks = Bits(IMAGE_FORMAT_DXT1, IMAGE_FORMAT_DXT1_ONEBITALPHA);
        // The two DXT1 formats differ in name only, so their blocks are copied as they are. Other
        // changes within the family are refused.
        if (!IsAny(from, kSameBlocks) || !IsAny(to, kSameBlocks)) return false;
        // The zeros stand for packed rows, so strides from the caller don't count here.
        CopyImage({source, from, destination, to, image.width, image.height, 0, 0});
        return true;
    }

    constexpr uint64_t kDxtSources =
        Bits(IMAGE_FORMAT_RGBA8888, IMAGE_FORMAT_RGB888, IMAGE_FORMAT_BGRA8888, IMAGE_FORMAT_BGRX8888);
    if (IsAny(from, kDxtSources) && IsAny(to, kDxtFormats)) return EncodeDxtBlocks(image);
    if (from == IMAGE_FORMAT_ARGB8888 && IsAny(to, kAtiFormats)) return EncodeDxtBlocks(image);
    // Has to precede the test for a compressed source. EncodeEtcBlocks decodes DXT, ATI and BC7
    // sources itself, while DecodeBlocks lists no ETC target and would refuse them.
    if (IsAny(to, kEtcFormats)) return EncodeEtcBlocks(image);
    if (GetImageFormatInfo(from).IsCompressed()) return DecodeBlocks(image);
    // Reached with an uncompressed source, for which the pack and unpack functions decide whether
    // the pair is possible.
    return ConvertThroughBytes(image);
}
