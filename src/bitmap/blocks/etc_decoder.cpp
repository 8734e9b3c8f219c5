// ETC2 and EAC blocks as pixels.

#include "bitmap/blocks/blockcodecs.h"
#include "bitmap/blocks/etc_tables.h"

#include <algorithm>

// The fields of a block are numbered from the highest bit of its first byte down.
static uint64_t LoadBlock(const uint8_t* block) {
    uint64_t bits = 0;
    // The first byte ends up in bits 56 to 63 whatever the byte order of the machine, so `low` in
    // the helpers below counts up from the last bit of the last byte.
    for (int i = 0; i < 8; ++i) bits = bits << 8 | block[i];
    return bits;
}
static int Field(uint64_t bits, int low, int count) { return int(bits >> low & ((1u << count) - 1)); }
// Two's complement in three bits: 5 gives (5 ^ 4) - 4 = -3 and 3 gives 7 - 4 = 3, so the range is
// -4 to 3.
static int SignedField3(uint64_t bits, int low) { return (Field(bits, low, 3) ^ 4) - 4; }

static uint8_t ClampByte(int value) { return uint8_t(std::clamp(value, 0, 255)); }
// Pixels go down the columns.
static Pixel<uint8_t>& PixelAt(ByteTile& tile, int i) { return tile[i % 4 * 4 + i / 4]; }
// The two index bits of a pixel lie apart: the upper one at i + 16, the lower one at i.
static int PixelIndex(uint64_t bits, int i) { return int((bits >> (i + 16) & 1) << 1 | (bits >> i & 1)); }

using Rgb = std::array<int, 3>;

static void DecodePlanar(uint64_t bits, ByteTile& tile) {
    const Rgb origin = {Expand6(Field(bits, 57, 6)),
                        Expand7(Field(bits, 56, 1) << 6 | Field(bits, 49, 6)),
                        Expand6(Field(bits, 48, 1) << 5 | Field(bits, 43, 2) << 3 | Field(bits, 39, 3))};
    const Rgb right = {Expand6(Field(bits, 34, 5) << 1 | Field(bits, 32, 1)),
                       Expand7(Field(bits, 25, 7)),
                       Expand6(Field(bits, 19, 6))};
    const Rgb below = {Expand6(Field(bits, 13, 6)), Expand7(Field(bits, 6, 7)), Expand6(Field(bits, 0, 6))};
    // `right` and `below` belong to column 4 and row 4, one step past the block. The walk goes by
    // rows here, not through PixelAt, so i % 4 is the column. With 0 at the origin and 255 at the
    // right, column 3 gets (3 * 255 + 2) >> 2 = 191. Slopes can lead out of a byte, hence the
    // clamp.
    for (int i = 0; i < 16; ++i)
        for (int c = 0; c < 3; ++c)
            tile[i][c] =
                ClampByte((i % 4 * (right[c] - origin[c]) + i / 4 * (below[c] - origin[c]) + 4 * origin[c] + 2) >> 2);
}

// The T and H modes: four colours for the whole block.
static void DecodePalette(uint64_t bits, bool isH, ByteTile& tile) {
    static constexpr int kDistances[] = {3, 6, 11, 16, 23, 32, 41, 64};
    Rgb first, second;
    int distance;
    if (isH) {
        first = {Field(bits, 59, 4),
                 Field(bits, 56, 3) << 1 | Field(bits, 52, 1),
                 Field(bits, 51, 1) << 3 | Field(bits, 47, 3)};
        second = {Field(bits, 43, 4), Field(bits, 39, 4), Field(bits, 35, 4)};
        // The lowest bit of the distance is the order of the two colours.
        distance = kDistances[Field(bits, 34, 1) << 2 | Field(bits, 32, 1) << 1 | (first >= second)];
    } else {
        first = {Field(bits, 59, 2) << 2 | Field(bits, 56, 2), Field(bits, 52, 4), Field(bits, 48, 4)};
        second = {Field(bits, 44, 4), Field(bits, 40, 4), Field(bits, 36, 4)};
        distance = kDistances[Field(bits, 34, 2) << 1 | Field(bits, 32, 1)];
    }
    // H has both colours with a step up and down, T only the second one, and each of the two as it is.
    const Rgb* bases[] = {&first, isH ? &first : &second, &second, &second};
    // Matches `bases` entry by entry: index 1 is the first colour minus the distance in H, but the
    // second colour plus the distance in T.
    const int steps[] = {isH ? distance : 0, isH ? -distance : distance, isH ? distance : 0, -distance};
    for (int i = 0; i < 16; ++i) {
        const int index = PixelIndex(bits, i);
        for (int c = 0; c < 3; ++c) PixelAt(tile, i)[c] = ClampByte(Expand4((*bases[index])[c]) + steps[index]);
    }
}

static void DecodeColor(uint64_t bits, ByteTile& tile) {
    Rgb colors[2];
    const bool isDifferential = Field(bits, 33, 1);
    for (int c = 0; c < 3; ++c) {
        if (!isDifferential) {
            colors[0][c] = Expand4(Field(bits, 60 - 8 * c, 4));
            colors[1][c] = Expand4(Field(bits, 56 - 8 * c, 4));
            continue;
        }
        // Base 30 with a difference of 3 makes 33, which no five bits hold. Such a sum in red
        // means T, in green H and in blue planar, and whatever `colors` holds by then is dropped.
        const int base = Field(bits, 59 - 8 * c, 5), other = base + SignedField3(bits, 56 - 8 * c);
        // A colour out of range stands for another mode, by the first channel where that happens.
        if (other < 0 || other > 31) return c == 2 ? DecodePlanar(bits, tile) : DecodePalette(bits, c == 1, tile);
        colors[0][c] = Expand5(base);
        colors[1][c] = Expand5(other);
    }
    const bool isFlipped = Field(bits, 32, 1);
    const int tables[] = {Field(bits, 37, 3), Field(bits, 34, 3)};
    for (int i = 0; i < 16; ++i) {
        // Pixel 6 is column 1, row 2: in the first half when the halves are left and right, in the
        // second when they are top and bottom.
        const int half = (isFlipped ? i % 4 : i / 4) / 2, index = PixelIndex(bits, i);
        const int step = index & 1 ? kEtcLargeSteps[tables[half]] : kEtcSmallSteps[tables[half]];
        for (int c = 0; c < 3; ++c) PixelAt(tile, i)[c] = ClampByte(colors[half][c] + (index & 2 ? -step : step));
    }
}

static void DecodeEacChannel(uint64_t bits, ByteTile& tile, int channel) {
    const int base = Field(bits, 56, 8), multiplier = Field(bits, 52, 4);
    const int16_t* modifiers = kEacModifiers[Field(bits, 48, 4)];
    // Pixel 0 has its index in bits 45 to 47 and pixel 15 in bits 0 to 2. A multiplier of 0 leaves
    // the base everywhere.
    for (int i = 0; i < 16; ++i)
        PixelAt(tile, i)[channel] = ClampByte(base + modifiers[Field(bits, 45 - 3 * i, 3)] * multiplier);
}

void DecodeEtc2RgbBlock(const uint8_t* block, ByteTile& tile) {
    DecodeColor(LoadBlock(block), tile);
    // The colour modes write three channels and leave alpha as it was, so it has to be set here.
    for (Pixel<uint8_t>& pixel : tile) pixel[3] = 255;
}

void DecodeEtc2RgbaBlock(const uint8_t* block, ByteTile& tile) {
    // Alpha comes first in the 16 bytes, colour second.
    DecodeColor(LoadBlock(block + 8), tile);
    DecodeEacChannel(LoadBlock(block), tile, 3);
}

void DecodeEacR11Block(const uint8_t* block, ByteTile& tile) {
    DecodeEacChannel(LoadBlock(block), tile, 0);
    for (Pixel<uint8_t>& pixel : tile) pixel = {pixel[0], pixel[0], pixel[0], 255};
}

void DecodeEacRg11Block(const uint8_t* block, ByteTile& tile) {
    // The two channel blocks fill red and green; blue and alpha keep what is set here.
    tile.fill({0, 0, 0, 255});
    DecodeEacChannel(LoadBlock(block), tile, 0);
    DecodeEacChannel(LoadBlock(block + 8), tile, 1);
}
