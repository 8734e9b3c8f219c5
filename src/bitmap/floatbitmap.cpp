/*
 * Sets up float images and their channels, copies values between images and changes them in place.
 * Each colour or alpha channel is either separate, with a value for every pixel, or one constant,
 * and Init decides this from a mask. The other methods therefore ask IsSeparate before they work
 * on rows. A full copy first takes over size and mask with Init, then fills the separate channels
 * with LoadFromFloatBitmap, which refuses an image of another size.
 */
#include "bitmap/floatbitmap.h"

#include "bitmap/rows.h"
#include "mathlib/color.h"
#include "morv0/fatal.h"
#include "morv0/mathfn.h"

#include <algorithm>
#include <cmath>
#include <span>

static constexpr float kDefaults[4] = {0, 0, 0, 1};

// Calls `work` with the values of a channel in each row of each slice.
template <class Work> static void ChangeRows(FloatBitMap_t& image, int channel, Work work) {
    if (!image.IsSeparate(channel)) return;
    const int rows = image.GetRows();
    // Rows are counted through all slices: with 4 rows a slice, i = 6 is row 2 of slice 1.
    ForEachRow(
        rows * image.GetSlices(),
        image.GetColumns(),
        [&](int i) { work(std::span(image.RowPointer<float>(channel, i % rows, i / rows), image.GetColumns())); },
        "FloatBitMap_t");
}

// --- Size and channels ---

FloatBitMap_t::FloatBitMap_t(const FloatBitMap_t* source) {
    Init(source->GetColumns(), source->GetRows(), source->GetSlices(), ALL_CHANNELS);
    LoadFromFloatBitmap(source);
}

void FloatBitMap_t::Init(int width, int height, int depth, uint32_t channels) {
    FreeData();
    // Bit c of the mask belongs to channel c, so a mask of 9 makes red and alpha separate.
    for (int c = 0; c < 4; ++c) SetAttributeType(c, EAttributeDataType::Float, channels >> c & 1);
    AllocateData(width, height, depth);
    if (!IsSeparate(3)) FillChannel(3, kDefaults[3]);
}

void FloatBitMap_t::InitLike(int width, int height, int depth, const FloatBitMap_t& layout) {
    float constants[4];
    // The constants are read before Init frees the data, so `layout` may be this very image.
    for (int c = 0; c < 4; ++c) constants[c] = layout.IsSeparate(c) ? 0 : layout.GetFloat(c, 0, 0);
    Init(width, height, depth, layout.GetChannelMask());
    for (int c = 0; c < 4; ++c)
        if (!IsSeparate(c)) FillChannel(c, constants[c]);
}

void FloatBitMap_t::CopyFloatBitmap(const FloatBitMap_t* source) {
    if (!source) return Warning("FloatBitMap_t::CopyFloatBitmap: Received NULL pointer!\n");
    // Init would free the very pixels that are to be copied.
    if (source == this) return;
    Init(source->GetColumns(), source->GetRows(), source->GetSlices(), source->GetChannelMask());
    LoadFromFloatBitmap(source);
}

void FloatBitMap_t::LoadFromFloatBitmap(const FloatBitMap_t* source) {
    if (source->GetColumns() != GetColumns() || source->GetRows() != GetRows() || source->GetSlices() != GetSlices())
        return Warning("FloatBitMap_t::LoadFromFloatBitmap: Received improper bitmap size, skipping!\n");
    for (int c = 0; c < 4; ++c) {
        // This image's mask decides what is copied: a constant here stays, even if the source has
        // values for that channel.
        if (!IsSeparate(c)) continue;
        if (source->IsSeparate(c))
            CopyAttrFrom(*source, c);
        else
            FillChannel(c, kDefaults[c]);
    }
}

// --- Values ---

void FloatBitMap_t::Clear(float red, float green, float blue, float alpha) {
    const float values[] = {red, green, blue, alpha};
    for (int c = 0; c < 4; ++c) FillChannel(c, values[c]);
}

void FloatBitMap_t::ScaleChannels(float factor) {
    for (int c = 0; c < 4; ++c)
        ChangeRows(*this, c, [=](std::span<float> row) {
            for (float& value : row) value *= factor;
        });
}

void FloatBitMap_t::ConvertGammaToLinear(uint8_t gammaMode) {
    // The 0 at mode 2 is a mark for the sRGB curve, not an exponent.
    static constexpr float kExponents[] = {1, 1, 0, 1.8f, 2, 2.2f, 1}; // sRGB has a curve of its own
    if (gammaMode >= std::size(kExponents))
        Plat_FatalErrorFunc("FloatBitMap_t::ConvertGammaToLinear: Conversion not supported yet!\n");
    const float exponent = kExponents[gammaMode];
    if (exponent == 1) return;
    for (int c = 0; c < 3; ++c)
        ChangeRows(*this, c, [=](std::span<float> row) {
            for (float& value : row) value = exponent == 0 ? SrgbGammaToLinear(value) : K_powf(value, exponent);
        });
}

void FloatBitMap_t::EncodeRGBM(float range) {
    for (int z = 0; z < GetSlices(); ++z)
        for (int y = 0; y < GetRows(); ++y) {
            float* rows[4];
            for (int c = 0; c < 4; ++c) rows[c] = RowPointer<float>(c, y, z);
            for (int x = 0; x < GetColumns(); ++x) {
                float largest = 0;
                for (int c = 0; c < 3; ++c) {
                    rows[c][x] = std::min(rows[c][x], range);
                    largest = std::max(largest, rows[c][x]);
                }
                // Alpha is rounded up to a whole 255th; rounding down would push the largest
                // colour above 1. With range 6 and red 3, 127.5 becomes 128, red about 0.996 and
                // alpha about 0.502, and 0.996 * 0.502 * 6 gives 3 again.
                const float factor = std::min(std::ceil(largest / range * 255), 255.0f);
                // A black pixel has factor 0, which must not be divided by.
                const float scale = factor > 0 ? 1 / (range * 0.003921569f * factor) : 0;
                for (int c = 0; c < 3; ++c) rows[c][x] *= scale;
                rows[3][x] = float(factor * 0.00392156862745098);
            }
        }
}
