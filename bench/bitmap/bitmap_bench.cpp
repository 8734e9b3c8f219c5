// Textures of the size that artists work with: encoding beside libsquish on one processor, and conversions.

#include "bitmap/convertimage.h"
#include "bitmap/floatbitmap.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <squish.h>

static constexpr int kSize = 1024, kLargeSize = 4096;

// Four bytes for each pixel, row by row. The noise starts from the same number in each call, so
// every benchmark of one size gets the same picture.
static std::vector<uint8_t> MakePicture(int size) {
    std::vector<uint8_t> pixels;
    uint32_t noise = 1;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            for (int c = 0; c < 4; ++c) {
                // The unsigned product wraps around, which a generator of this kind relies on. It
                // advances for alpha too, although that channel is always 255.
                noise = noise * 1664525 + 1013904223;
                // The wave lies between 20 and 220, and the upper five bits of the noise add 0 to
                // 31. The sum stays at or below 251 and fits into a byte. The factor c + 1 gives
                // red, green and blue waves of different lengths.
                const float value = 120 + 100 * std::sin(x * 0.01f * float(c + 1)) * std::cos(y * 0.02f);
                pixels.push_back(c == 3 ? 255 : uint8_t(value + float(noise >> 27)));
            }
    return pixels;
}

static FloatBitMap_t MakeBitmap(int size) {
    const std::vector<uint8_t> pixels = MakePicture(size);
    FloatBitMap_t bitmap(size, size, 1, FloatBitMap_t::ALL_CHANNELS);
    bitmap.LoadFromBuffer(pixels.data(), pixels.size(), IMAGE_FORMAT_RGBA8888, 0);
    return bitmap;
}

static void Encode(benchmark::State& state, ImageFormat format, FloatBitmapEncodeSettings_t settings) {
    const FloatBitMap_t bitmap = MakeBitmap(kSize);
    // The size depends on the format, so it is asked for. The buffer is made once and overwritten
    // in each pass, which keeps its allocation out of the time.
    std::vector<uint8_t> blocks(size_t(ImageLoader::GetMemRequired(kSize, kSize, 1, 1, format)));
    for (auto _ : state) bitmap.WriteToBuffer(blocks.data(), blocks.size(), format, settings);
    state.SetItemsProcessed(state.iterations() * kSize * kSize);
}
// Wall time is the measure here and below, because the default counts only the processor time of
// the calling thread and would miss work done in others.
BENCHMARK_CAPTURE(Encode, Dxt1Fast, IMAGE_FORMAT_DXT1, {ENCODE_FLAG_BUILTIN_DXT})->UseRealTime();
BENCHMARK_CAPTURE(Encode, Dxt1, IMAGE_FORMAT_DXT1, {})->UseRealTime();
BENCHMARK_CAPTURE(Encode, Bc7Fastest, IMAGE_FORMAT_BC7, {0, 0})->UseRealTime();
BENCHMARK_CAPTURE(Encode, Bc7, IMAGE_FORMAT_BC7, {})->UseRealTime();
BENCHMARK_CAPTURE(Encode, Bc6h, IMAGE_FORMAT_BC6H, {})->UseRealTime();
BENCHMARK_CAPTURE(Encode, Etc2, IMAGE_FORMAT_R8G8B8_ETC2, {})->UseRealTime();

static void EncodeDxt1WithSquishAlone(benchmark::State& state) {
    const std::vector<uint8_t> pixels = MakePicture(kSize);
    // DXT1 stores 4 by 4 pixels in 8 bytes, half a byte for each pixel: 524,288 bytes for this
    // picture.
    std::vector<uint8_t> blocks(kSize * kSize / 2);
    // The same pixels as in Encode, but handed over as bytes, with no float bitmap between.
    for (auto _ : state) squish::CompressImage(pixels.data(), kSize, kSize, blocks.data(), squish::kDxt1);
    state.SetItemsProcessed(state.iterations() * kSize * kSize);
}
BENCHMARK(EncodeDxt1WithSquishAlone)->UseRealTime();

static void Convert(benchmark::State& state, ImageFormat from, ImageFormat to) {
    // One byte repeated, so all pixels or blocks of the input are alike. The conversion goes over
    // 4096 by 4096 of them.
    std::vector<uint8_t> in(size_t(ImageLoader::GetMemRequired(kLargeSize, kLargeSize, 1, 1, from)), 0x35);
    std::vector<uint8_t> out(size_t(ImageLoader::GetMemRequired(kLargeSize, kLargeSize, 1, 1, to)));
    for (auto _ : state) ImageLoader::ConvertImage(in.data(), from, out.data(), to, kLargeSize, kLargeSize);
    state.SetItemsProcessed(state.iterations() * kLargeSize * kLargeSize);
}
BENCHMARK_CAPTURE(Convert, HalfToFloat, IMAGE_FORMAT_RGBA16161616F, IMAGE_FORMAT_RGBA32323232F)->UseRealTime();
BENCHMARK_CAPTURE(Convert, BgraToRgb, IMAGE_FORMAT_BGRA8888, IMAGE_FORMAT_RGB888)->UseRealTime();
BENCHMARK_CAPTURE(Convert, Dxt1ToRgba, IMAGE_FORMAT_DXT1, IMAGE_FORMAT_RGBA8888)->UseRealTime();
BENCHMARK_CAPTURE(Convert, Bc7ToRgba, IMAGE_FORMAT_BC7, IMAGE_FORMAT_RGBA8888)->UseRealTime();

static void LoadBytesAsFloats(benchmark::State& state) {
    const std::vector<uint8_t> pixels = MakePicture(kLargeSize);
    FloatBitMap_t bitmap(kLargeSize, kLargeSize, 1, FloatBitMap_t::ALL_CHANNELS);
    // The bitmap has the size of the picture from the start, and each pass loads over the result
    // of the one before.
    for (auto _ : state) bitmap.LoadFromBuffer(pixels.data(), pixels.size(), IMAGE_FORMAT_RGBA8888, 2);
    state.SetItemsProcessed(state.iterations() * kLargeSize * kLargeSize);
}
BENCHMARK(LoadBytesAsFloats)->UseRealTime();
