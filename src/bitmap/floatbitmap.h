#pragma once
// An image of linear floating-point values, in which the tools work on pictures.
//
//     FloatBitMap_t image;
//     if (!image.LoadFromFile("c:/content/core/textures/rock.png", 2)) return false;
//     image.Resize(512, 512, true);
//     image.WriteTGA("c:/content/core/textures/rock_small.tga");
//
// Attributes 0 to 3 of the container are red, green, blue and alpha. Each has a value for every pixel, or a single one
// for all: without values of its own a colour is 0, and alpha is 1. An image may have several slices.
//
// Byte and integer formats hold what a screen shows. `gammaMode` tells how that becomes linear: 0 and 1 it is linear
// already; 2 it is sRGB; 3 to 6 it is to be raised to 1.8, 2, 2.2 or 1.

#include "bitmap/imageformat.h"
#include "bitmap/soacontainer.h"

#include <array>
#include <string>

enum : uint32_t {
    ENCODE_FLAG_BUILTIN_DXT = 1, // DXT1 and DXT5 quickly instead of well
    ENCODE_FLAG_PERCEPTUAL = 2,  // DXT errors weigh as the eye sees them, which takes long; not for normals
};
struct FloatBitmapEncodeSettings_t {
    uint32_t m_nFlags = 0;
    uint32_t m_nQuality = 2; // from 0, the fastest, to 4
};

class FloatBitMap_t : public CSOAContainer {
public:
    static constexpr uint32_t ALL_CHANNELS = 15; // masks: 1 red, 2 green, 4 blue, 8 alpha

    FloatBitMap_t() = default;
    FloatBitMap_t(int width, int height, int depth, uint32_t channels) { Init(width, height, depth, channels); }
    explicit FloatBitMap_t(const FloatBitMap_t* source); // with all four channels
    FloatBitMap_t(FloatBitMap_t&&) = default;
    FloatBitMap_t& operator=(FloatBitMap_t&&) = default;

    // The channels in the mask get a value for every pixel.
    void Init(int width, int height, int depth, uint32_t channels);
    // The other image's channels, with its values where they are the same for all pixels.
    void InitLike(int width, int height, int depth, const FloatBitMap_t& layout);
    uint32_t GetChannelMask() const { return GetSeparateMask() & ALL_CHANNELS; }

    // Copies what has a value for every pixel there; what hasn't reads as 0, alpha as 1.
    void CopyFloatBitmap(const FloatBitMap_t* source);
    // The same into the channels of this image, which is to be of the same size.
    void LoadFromFloatBitmap(const FloatBitMap_t* source);

    // --- Values ---

    void Clear(float red, float green, float blue, float alpha);
    void FillChannel(int channel, float value) { FillAttr(channel, value); }
    // These leave alone what is the same for all pixels, and the latter alpha too.
    void ScaleChannels(float factor);
    void ConvertGammaToLinear(uint8_t gammaMode);
    // Colours of up to `range` as values up to 1 with a common factor in alpha, which then fit into bytes. For an image
    // with all four channels.
    void EncodeRGBM(float range);

    // --- The picture as a whole ---

    // Gives holes, the pixels whose alpha is 0, the colours next to them, one ring in each pass: their mean, or the
    // continuation of their change. Alpha stays.
    void DilateByAverage(int passes);
    void DilateByExtrapolation(int passes);
    // Keeps the first slice. Beyond the border comes the nearest pixel, or without `clamp` the opposite side.
    void Resize(int width, int height, bool clamp);
    void QuarterSize(FloatBitMap_t* destination) const; // half as wide, high and deep

    // --- Pixels in other formats ---
    //
    // A buffer holds all slices without gaps, and its size is to be exact. Each returns false after a warning.

    bool LoadFromBuffer(const void* buffer, size_t size, ImageFormat format, uint8_t gammaMode);
    bool WriteToBuffer(void* buffer, size_t size, ImageFormat format,
                       const FloatBitmapEncodeSettings_t& settings) const;

    // --- Files ---

    // PFM, PSD, TIFF, PNG, JPEG, TGA and EXR, by the extension. A name such as "smoke_z00.tga" begins a volume, whose
    // further slices are in the files "smoke_z01.tga" and so on.
    bool LoadFromFile(const char* fileName, uint8_t gammaMode);
    // The first slice. PFM keeps the values as they are.
    bool WriteTGA(const char* fileName) const;
    bool WritePFM(const char* fileName) const;

private:
    template <class Candidate> void Dilate(int passes, Candidate candidate);
    // A row as four bytes a pixel, in this order of channels.
    void RowToBytes(int row, int slice, const std::array<int, 4>& order, bool tiesToEven, uint8_t* out) const;
    void EncodeBytes(int slice, ImageFormat format, const FloatBitmapEncodeSettings_t& settings, uint8_t* blocks) const;
    void EncodeHalfs(int slice, const FloatBitmapEncodeSettings_t& settings, uint8_t* blocks) const;
    // Halves of a step go to even numbers only where whole groups of four pixels do.
    bool RoundsTiesToEven() const { return GetColumns() % 4 == 0 && GetChannelMask() == ALL_CHANNELS; }
    bool LoadSlice(const std::string& fileName, uint8_t gammaMode);
};
