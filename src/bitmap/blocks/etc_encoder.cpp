// Pixels as ETC2 and EAC blocks. Of the colour modes it writes the individual, the differential and the planar one.

#include "bitmap/blocks/blockcodecs.h"
#include "bitmap/blocks/etc_tables.h"

#include <cmath>
#include <cstdlib>
#include <immintrin.h>

// The fields of a block are numbered from the highest bit of its first byte down.
static void StoreBlock(uint64_t bits, uint8_t* block) {
    // Highest byte first, the order in which the decoder's LoadBlock reads it back.
    for (int i = 0; i < 8; ++i) block[i] = uint8_t(bits >> (56 - 8 * i));
}

// Pixels go down the columns.
static ByteTile ByColumns(const ByteTile& tile) {
    ByteTile turned;
    // Entry 1 comes from tile[4], the second row of the first column. After this, a pixel's number
    // is also its place among the index bits, and i / 4 is the column.
    for (int i = 0; i < 16; ++i) turned[i] = tile[i % 4 * 4 + i / 4];
    return turned;
}

// --- One channel ---

// Tables whose steps reach as far from lowest to highest share the multiplier that spans a block's values.
static constexpr uint16_t kEacSpanScales[16] = {
    2193, 2530, 2530, 2530, 2741, 2990, 2990, 2990, 3289, 3289, 3289, 3289, 3289, 3289, 3655, 3655};

// Only for a base and steps that stay far from the ends of 16 bits.
static __m128i EacValues(int base, int table, int multiplier) {
    const __m128i modifiers = _mm_loadu_si128(reinterpret_cast<const __m128i*>(kEacModifiers[table]));
    const __m128i values =
        _mm_add_epi16(_mm_mullo_epi16(modifiers, _mm_set1_epi16(int16_t(multiplier))), _mm_set1_epi16(int16_t(base)));
    // Clamps as the decoder does, so that errors are measured against the values that will really
    // come out.
    return _mm_min_epi16(_mm_max_epi16(values, _mm_setzero_si128()), _mm_set1_epi16(255));
}

// The squared distance to the nearest of eight values in the low half, and which one it is above.
static uint32_t NearestOfEight(__m128i values, int value) {
    // Both sides lie in 0 to 255, so a square is at most 65025 and still fits an unsigned 16-bit
    // lane. Among equal distances the lowest index wins.
    const __m128i distances = _mm_sub_epi16(values, _mm_set1_epi16(int16_t(value)));
    return uint32_t(_mm_cvtsi128_si32(_mm_minpos_epu16(_mm_mullo_epi16(distances, distances))));
}

// Expects pixels already turned by ByColumns, as the index bits are written in that order.
static uint64_t EncodeEacChannel(const ByteTile& pixels, int channel) {
    int low = 255, high = 0;
    for (const Pixel<uint8_t>& pixel : pixels) {
        low = std::min<int>(low, pixel[channel]);
        high = std::max<int>(high, pixel[channel]);
    }
    // With multiplier 0 the decoder gives the base for every pixel, whatever the table and
    // indexes, so a flat block is exact without a search.
    if (low == high) return uint64_t(low) << 56;

    const int range = high - low, base = low + range / 2;
    // The middle of the range, rounded down: values from 10 to 21 give base 15.
    uint32_t bestError = UINT32_MAX;
    int bestTable = 0, bestMultiplier = 0;
    for (int table = 0; table < 16 && bestError > 0; ++table) {
        // Stays within the four bits of the field: the full range of 255 gives 9 for the first
        // table and (255 * 3655 >> 16) + 1 = 15 for the last, and the added 1 keeps it above 0.
        const int multiplier = (range * kEacSpanScales[table] >> 16) + 1;
        const __m128i values = EacValues(base, table, multiplier);
        uint32_t error = 0;
        for (const Pixel<uint8_t>& pixel : pixels) error += NearestOfEight(values, pixel[channel]) & 0xFFFF;
        if (error < bestError) bestError = error, bestTable = table, bestMultiplier = multiplier;
    }
    uint64_t bits = uint64_t(base) << 56 | uint64_t(bestMultiplier) << 52 | uint64_t(bestTable) << 48;
    const __m128i values = EacValues(base, bestTable, bestMultiplier);
    // The lane number from NearestOfEight is the index the decoder looks up, since the lanes
    // follow the order of the table.
    for (int i = 0; i < 16; ++i) bits |= uint64_t(NearestOfEight(values, pixels[i][channel]) >> 16 & 7) << (45 - 3 * i);
    return bits;
}

// --- Colour ---

using Rgb = std::array<int, 3>;

// How much each channel counts. The error of a pixel is the square of its weighted difference.
static constexpr int kWeights[3] = {38, 76, 14};

template <class A, class B> static int WeightedDifference(const A& a, const B& b) {
    // The weights add up to 128, so a grey difference of d gives 128 * d. AddStepErrors and
    // EncodeColor scale the brightness steps by 128 to match, and would have to change along with
    // the weights. The largest result, 128 * 255 = 32640, fits 16 signed bits.
    return kWeights[0] * (a[0] - b[0]) + kWeights[1] * (a[1] - b[1]) + kWeights[2] * (a[2] - b[2]);
}

// A plane through the colours of the block, as the quantised colours at three of its corners.
struct Planar {
    Rgb origin, right, below;
    uint64_t error;
};

static Planar FitPlane(const ByteTile& pixels) {
    static constexpr int kGradient[4] = {-255, -85, 85, 255}; // by column or row
    Planar plane;
    for (int c = 0; c < 3; ++c) {
        int sum = 0, slopeX = 0, slopeY = 0;
        for (const Pixel<uint8_t>& pixel : pixels) sum += pixel[c];
        for (int i = 0; i < 16; ++i) {
            // Sixteen times the distance from the mean, which keeps the slopes in whole numbers.
            const int offset = 16 * pixels[i][c] - sum;
            slopeX += offset * kGradient[i / 4];
            slopeY += offset * kGradient[i % 4];
        }
        // The least-squares plane, four times as high.
        constexpr float kScale = float(-4.0 / 9'248'000);
        // The squares of the gradient over 16 pixels add up to 578000, and the 16 in `offset`
        // makes that 9248000. The scale is negative, so x and y are slopes turned round: a factor
        // of 255 leads to column or row 0, and -425 to column or row 4, where the decoder expects
        // the other two corners.
        const float x = float(slopeX) * kScale, y = float(slopeY) * kScale, mean = float(sum) * 0.25f;
        const float top = std::fma(y, 255.0f, mean);
        const float corners[] = {
            std::fma(x, 255.0f, top), std::fma(x, -425.0f, top), std::fma(x, 255.0f, std::fma(y, -425.0f, mean))};
        Rgb* colors[] = {&plane.origin, &plane.right, &plane.below};
        for (int i = 0; i < 3; ++i) {
            // Rounds from the fourfold scale to seven bits for green and six for red and blue. A
            // corner of 1020 becomes 502 here, then 127 or 63; a corner of 0 becomes -8 and then
            // 0. The clamp keeps corners beyond the block's range within the fields.
            const int value = (std::clamp(int(corners[i]), 0, 1023) - 15) >> 1;
            (*colors[i])[c] = c == 1 ? (value + 9 - ((value + 9) >> 8) - ((value + 6) >> 8)) >> 2
                                     : (value + 11 - ((value + 11) >> 7) - ((value + 4) >> 7)) >> 3;
        }
    }
    const auto expand = [](const Rgb& color) { return Rgb{Expand6(color[0]), Expand7(color[1]), Expand6(color[2])}; };
    const Rgb origin = expand(plane.origin), right = expand(plane.right), below = expand(plane.below);
    plane.error = 0;
    for (int i = 0; i < 16; ++i) {
        Rgb value;
        for (int c = 0; c < 3; ++c) {
            // The decoder's planar formula with rows and columns swapped, because these pixels are
            // numbered down the columns.
            const int sum = i / 4 * (right[c] - origin[c]) + i % 4 * (below[c] - origin[c]) + 4 * origin[c] + 2;
            value[c] = std::clamp(sum >> 2, 0, 255);
        }
        // One square can reach 32640 * 32640, about 1.07 billion, so a sum of 16 needs more than
        // 32 bits.
        const int64_t difference = WeightedDifference(pixels[i], value);
        plane.error += uint64_t(difference * difference);
    }
    return plane;
}

static uint64_t PackPlane(const Planar& plane) {
    const auto& [r, g, b] = plane.origin;
    // The fields sit where DecodePlanar reads them; bit 33 marks the block as differential,
    // without which the decoder would not look for a channel out of range.
    uint64_t bits = uint64_t(r) << 57 | uint64_t(g >> 6) << 56 | uint64_t(g & 63) << 49 | uint64_t(b >> 5) << 48 |
                    uint64_t(b >> 3 & 3) << 43 | uint64_t(b & 7) << 39 | uint64_t(plane.right[0] >> 1) << 34 |
                    1ull << 33 | uint64_t(plane.right[0] & 1) << 32 | uint64_t(plane.right[1]) << 25 |
                    uint64_t(plane.right[2]) << 19 | uint64_t(plane.below[0]) << 13 | uint64_t(plane.below[1]) << 6 |
                    uint64_t(plane.below[2]);
    // Read as a differential block, red and green are to stay in range and blue is to leave it: that tells the mode.
    if (!(r >> 5 & 1)) bits |= 1ull << 63;
    // The top bit is the opposite of the one below it, so the five-bit base is 8 to 15 or 16 to
    // 23, and no difference from -4 to 3 can take it out of 0 to 31. Red works the same way.
    if (!(g >> 5 & 1)) bits |= 1ull << 55;
    // Blue has four spare bits. If its two fixed pairs add up to less than 4, the difference gets
    // its sign bit and the sum is negative: 0 - 4 for b = 0. Otherwise the base gets its three top
    // bits: b = 26 has pairs 3 and 1, read as 31 + 1 = 32.
    return bits | ((b >> 3 & 3) + (b >> 1 & 3) < 4 ? 1ull << 42 : 7ull << 45);
}

// Two colours, one for each half of the block, and steps of brightness around them.
struct Halves {
    bool isDifferential, isFlipped;
    // The values as they go into the block's fields, and the same colours as the decoder expands
    // them.
    Rgb quantised[2], colors[2];

    // Has to split the pixels as the decoder's DecodeColor does, or steps would be applied to the
    // wrong colour.
    int HalfOf(int pixel) const { return (isFlipped ? pixel % 4 : pixel / 4) / 2; }
};

static int Quantise(int value, int levels) {
    // Rounds value * levels / 255 without a division: 200 with 31 levels gives 6328, then (6328 +
    // 24) >> 8 = 24.
    const int scaled = value * levels + 128;
    return (scaled + (scaled >> 8)) >> 8;
}

// Tries both colour modes with both ways of splitting the block, and keeps the one whose two
// average colours leave the least squared error. Brightness steps play no part yet.
static Halves ChooseHalves(const ByteTile& pixels) {
    Halves best{};
    int bestError = INT32_MAX;
    for (const bool isDifferential : {false, true})
        for (const bool isFlipped : {false, true}) {
            Halves halves{isDifferential, isFlipped, {}, {}};
            Rgb sums[2] = {};
            for (int i = 0; i < 16; ++i)
                for (int c = 0; c < 3; ++c) sums[halves.HalfOf(i)][c] += pixels[i][c];
            int error = 0;
            for (int half = 0; half < 2; ++half)
                for (int c = 0; c < 3; ++c) {
                    // The sum of eight pixels becomes their rounded mean.
                    int value = Quantise((sums[half][c] + 4) >> 3, isDifferential ? 31 : 15);
                    if (isDifferential && half == 1) {
                        const int first = halves.quantised[0][c];
                        // The second colour is stored as a difference of -4 to 3. It is drawn
                        // towards the first and so stays within 0 to 31, which keeps the block
                        // from being read as another mode.
                        value = first + std::clamp(value - first, -4, 3);
                    }
                    halves.quantised[half][c] = value;
                    const int expanded = isDifferential ? Expand5(value) : Expand4(value);
                    halves.colors[half][c] = expanded;
                    // Half the squared error of eight pixels, without the sum of their own
                    // squares. That sum is the same for all four candidates, so the order holds,
                    // though the result may be negative.
                    error += 4 * expanded * expanded - expanded * sums[half][c];
                }
            if (error < bestError) bestError = error, best = halves;
        }
    return best;
}

// The errors of all eight step tables at once, a lane each, for one half of the block after the other.
static void AddStepErrors(int difference, __m128i (&errors)[2]) {
    static const auto scaled = [](const int16_t(&steps)[8]) {
        // A shift by 7 is the factor 128 to which the channel weights add up.
        return _mm_slli_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(steps)), 7);
    };
    // Every table has the same steps up and down, so the sign can wait until the indexes are
    // written.
    const __m128i distance = _mm_set1_epi16(int16_t(std::abs(difference)));
    const __m128i nearest = _mm_min_epi16(_mm_abs_epi16(_mm_sub_epi16(distance, scaled(kEtcSmallSteps))),
                                          _mm_abs_epi16(_mm_sub_epi16(distance, scaled(kEtcLargeSteps))));
    // The square takes 32 bits, put together from its low and high halves. Tables 0 to 3 end up in
    // the first register and 4 to 7 in the second.
    const __m128i low = _mm_mullo_epi16(nearest, nearest), high = _mm_mulhi_epu16(nearest, nearest);
    errors[0] = _mm_add_epi32(errors[0], _mm_unpacklo_epi16(low, high));
    errors[1] = _mm_add_epi32(errors[1], _mm_unpackhi_epi16(low, high));
}

static uint64_t EncodeColor(const ByteTile& pixels) {
    // The comparison includes alpha, so one colour with varying alpha takes the longer way below.
    if (std::all_of(pixels.begin(), pixels.end(), [&](const Pixel<uint8_t>& pixel) { return pixel == pixels[0]; })) {
        const auto& [r, g, b, a] = pixels[0];
        // Five bits per channel in differential mode with differences of 0, so both halves share
        // the colour. Tables and indexes stay 0 as well.
        return uint64_t(r & 0xF8) << 56 | uint64_t(g & 0xF8) << 48 | uint64_t(b & 0xF8) << 40 | 1ull << 33;
    }
    const Planar plane = FitPlane(pixels);
    const Halves halves = ChooseHalves(pixels);

    int differences[16];
    __m128i errors[2][2] = {};
    for (int i = 0; i < 16; ++i) {
        const int half = halves.HalfOf(i);
        // Positive where the half's colour is brighter than the pixel, which therefore needs a
        // step down.
        differences[i] = WeightedDifference(halves.colors[half], pixels[i]);
        AddStepErrors(differences[i], errors[half]);
    }
    int tables[2];
    uint64_t error = 0;
    for (int half = 0; half < 2; ++half) {
        uint32_t byTable[8];
        _mm_storeu_si128(reinterpret_cast<__m128i*>(byTable), errors[half][0]);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(byTable + 4), errors[half][1]);
        // The halves have their own table fields, so each takes its best one independently of the
        // other.
        tables[half] = int(std::min_element(byTable, byTable + 8) - byTable);
        error += byTable[tables[half]];
    }
    // Both errors use the same weights and can be compared directly; a tie goes to the plane.
    if (error >= plane.error) return PackPlane(plane);

    uint64_t bits = uint64_t(tables[0]) << 37 | uint64_t(tables[1]) << 34 | uint64_t(halves.isDifferential) << 33 |
                    uint64_t(halves.isFlipped) << 32;
    for (int c = 0; c < 3; ++c) {
        const int first = halves.quantised[0][c], second = halves.quantised[1][c];
        // With 20 and 17 the differential byte is 20 << 3 | 5 = 165, and the decoder reads the 5
        // back as -3.
        const int byte = halves.isDifferential ? first << 3 | ((second - first) & 7) : first << 4 | second;
        bits |= uint64_t(byte) << (56 - 8 * c);
    }
    for (int i = 0; i < 16; ++i) {
        const int table = tables[halves.HalfOf(i)], distance = std::abs(differences[i]);
        const bool isLarge =
            std::abs(distance - 128 * kEtcSmallSteps[table]) > std::abs(distance - 128 * kEtcLargeSteps[table]);
        // The upper index bit makes the decoder subtract, the lower one picks the large step. With
        // table 2 and a difference of 1280, the small step is 128 away and the large one 2432, so
        // the pixel gets a small step down.
        bits |= uint64_t(differences[i] >= 0) << (i + 16) | uint64_t(isLarge) << i;
    }
    return bits;
}

// --- The formats ---

void EncodeEtc2RgbBlock(const ByteTile& tile, const FloatBitmapEncodeSettings_t&, uint8_t* block) {
    StoreBlock(EncodeColor(ByColumns(tile)), block);
}

void EncodeEtc2RgbaBlock(const ByteTile& tile, const FloatBitmapEncodeSettings_t&, uint8_t* block) {
    const ByteTile pixels = ByColumns(tile);
    // Alpha goes into the first eight bytes and colour into the last, as DecodeEtc2RgbaBlock reads
    // them.
    StoreBlock(EncodeEacChannel(pixels, 3), block);
    StoreBlock(EncodeColor(pixels), block + 8);
}

void EncodeEacR11Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t&, uint8_t* block) {
    StoreBlock(EncodeEacChannel(ByColumns(tile), 0), block);
}

void EncodeEacRg11Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t&, uint8_t* block) {
    const ByteTile pixels = ByColumns(tile);
    // Red fills the first eight bytes, green the last.
    StoreBlock(EncodeEacChannel(pixels, 0), block);
    StoreBlock(EncodeEacChannel(pixels, 1), block + 8);
}
