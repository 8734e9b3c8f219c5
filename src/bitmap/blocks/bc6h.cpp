// BC6H: half floats without sign. A block has one line of colours or two, in one of fourteen modes. Most store the
// first end of the first line in full and the others as differences from it.
//
// Halves are worked on as integers, in which equal steps are equal ratios of brightness. A stored line runs through
// 16 bits, of which 64/31 steps make one step of a half.

#include "bitmap/blocks/blockcodecs.h"
#include "bitmap/blocks/bptc.h"

#include <algorithm>
#include <cmath>

namespace {

struct Mode {
    uint8_t marker, markerBits;
    uint8_t groups;
    uint8_t bits;         // of the first end
    uint8_t otherBits[3]; // of the others, by channel; the same where they are no differences
    const char* layout;   // channel, end (w x y z) and bits of each field, in the order of the block

    bool HasDifferences() const { return otherBits[0] != bits; }
    int IndexBits() const { return groups == 2 ? 3 : 4; }
};
// clang-format off
constexpr Mode kModes[] = {
    {0, 2, 2, 10, {5, 5, 5},
   "gy4 by4 bz4 rw0-9 gw0-9 bw0-9 rx0-4 gz4 gy0-3 gx0-4 bz0 gz0-3 bx0-4 bz1 by0-3 ry0-4 bz2 rz0-4 bz3"},
    {1, 2, 2, 7, {6, 6, 6},
   "gy5 gz4 gz5 rw0-6 bz0 bz1 by4 gw0-6 by5 bz2 gy4 bw0-6 bz3 bz5 bz4 rx0-5 gy0-3 gx0-5 gz0-3 bx0-5 by0-3 ry0-5 rz0-5"},
    {2, 5, 2, 11, {5, 4, 4},
   "rw0-9 gw0-9 bw0-9 rx0-4 rw10 gy0-3 gx0-3 gw10 bz0 gz0-3 bx0-3 bw10 bz1 by0-3 ry0-4 bz2 rz0-4 bz3"},
    {6, 5, 2, 11, {4, 5, 4},
   "rw0-9 gw0-9 bw0-9 rx0-3 rw10 gz4 gy0-3 gx0-4 gw10 gz0-3 bx0-3 bw10 bz1 by0-3 ry0-3 bz0 bz2 rz0-3 gy4 bz3"},
    {10, 5, 2, 11, {4, 4, 5},
   "rw0-9 gw0-9 bw0-9 rx0-3 rw10 by4 gy0-3 gx0-3 gw10 bz0 gz0-3 bx0-4 bw10 by0-3 ry0-3 bz1 bz2 rz0-3 bz4 bz3"},
    {14, 5, 2, 9, {5, 5, 5},
   "rw0-8 by4 gw0-8 gy4 bw0-8 bz4 rx0-4 gz4 gy0-3 gx0-4 bz0 gz0-3 bx0-4 bz1 by0-3 ry0-4 bz2 rz0-4 bz3"},
    {18, 5, 2, 8, {6, 5, 5},
   "rw0-7 gz4 by4 gw0-7 bz2 gy4 bw0-7 bz3 bz4 rx0-5 gy0-3 gx0-4 bz0 gz0-3 bx0-4 bz1 by0-3 ry0-5 rz0-5"},
    {22, 5, 2, 8, {5, 6, 5},
   "rw0-7 bz0 by4 gw0-7 gy5 gy4 bw0-7 gz5 bz4 rx0-4 gz4 gy0-3 gx0-5 gz0-3 bx0-4 bz1 by0-3 ry0-4 bz2 rz0-4 bz3"},
    {26, 5, 2, 8, {5, 5, 6},
   "rw0-7 bz1 by4 gw0-7 by5 gy4 bw0-7 bz5 bz4 rx0-4 gz4 gy0-3 gx0-4 bz0 gz0-3 bx0-5 by0-3 ry0-4 bz2 rz0-4 bz3"},
    {30, 5, 2, 6, {6, 6, 6},
   "rw0-5 gz4 bz0 bz1 by4 gw0-5 gy5 by5 bz2 gy4 bw0-5 gz5 bz3 bz5 bz4 rx0-5 gy0-3 gx0-5 gz0-3 bx0-5 by0-3 ry0-5 rz0-5"},
    {3, 5, 1, 10, {10, 10, 10},
   "rw0-9 gw0-9 bw0-9 rx0-9 gx0-9 bx0-9"},
    {7, 5, 1, 11, {9, 9, 9},
   "rw0-9 gw0-9 bw0-9 rx0-8 rw10 gx0-8 gw10 bx0-8 bw10"},
    {11, 5, 1, 12, {8, 8, 8},
   "rw0-9 gw0-9 bw0-9 rx0-7 rw11-10 gx0-7 gw11-10 bx0-7 bw11-10"},
    {15, 5, 1, 16, {4, 4, 4},
   "rw0-9 gw0-9 bw0-9 rx0-3 rw15-10 gx0-3 gw15-10 bx0-3 bw15-10"},
};
// clang-format on

// Where each bit of a block goes.
struct BitPlace {
    uint8_t channel, end, bit;
};
struct Layout {
    std::array<BitPlace, 75> places{};
    int count = 0;
};
constexpr Layout ParseLayout(const char* text) {
    Layout layout;
    const auto number = [&] {
        int value = 0;
        while (*text >= '0' && *text <= '9') value = value * 10 + (*text++ - '0');
        return value;
    };
    while (*text) {
        const uint8_t channel = *text == 'r' ? 0 : *text == 'g' ? 1 : 2;
        const uint8_t end = text[1] == 'w' ? 0 : uint8_t(text[1] - 'x' + 1);
        text += 2;
        const int first = number(), last = *text == '-' ? (++text, number()) : first, step = first <= last ? 1 : -1;
        for (int bit = first; bit != last + step; bit += step)
            layout.places[layout.count++] = {channel, end, uint8_t(bit)};
        if (*text == ' ') ++text;
    }
    return layout;
}
constexpr auto kLayouts = [] {
    std::array<Layout, std::size(kModes)> layouts;
    for (size_t i = 0; i < std::size(kModes); ++i) layouts[i] = ParseLayout(kModes[i].layout);
    return layouts;
}();

struct Fields {
    int mode = 0, partition = 0;
    int ends[4][3] = {}; // two for each group, as they are stored
    uint8_t indices[16] = {};
};

template <class Bits> void Transfer(Bits& bits, Fields& fields) {
    const Mode& mode = kModes[fields.mode];
    int marker = mode.marker;
    bits(marker, mode.markerBits);
    const Layout& layout = kLayouts[fields.mode];
    for (int i = 0; i < layout.count; ++i) {
        const BitPlace& place = layout.places[i];
        int& field = fields.ends[place.end][place.channel];
        int bit = field >> place.bit & 1;
        bits(bit, 1);
        field = (field & ~(1 << place.bit)) | bit << place.bit;
    }
    if (mode.groups == 2) bits(fields.partition, 5);
    TransferIndices(bits, mode.groups, fields.partition, mode.IndexBits(), fields.indices);
}

// From the bits of a mode to 16 bits.
int Widen(int value, int bits) {
    if (bits == 16 || value == 0) return value;
    return value == (1 << bits) - 1 ? 0xFFFF : ((value << 16) + 0x8000) >> bits;
}

// The values between the lines' ends belong to 31/64 of them, which keeps clear of infinity.
constexpr float kStepsOfHalf = 64.0f / 31;

// --- Encoding ---

// The ends of the lines in this mode, as they will be read; none when the differences don't fit.
bool QuantiseLines(const Mode& mode, std::span<ColorLine> lines, Fields& fields) {
    for (size_t i = 0; i < 2 * lines.size(); ++i) {
        Float4& end = lines[i / 2].ends[i % 2];
        for (int c = 0; c < 3; ++c) {
            const int value = int(std::clamp(end[c], 0.0f, 65535.0f)) >> (16 - mode.bits);
            end[c] = float(Widen(value, mode.bits));
            fields.ends[i][c] = value;
            if (i == 0 || !mode.HasDifferences()) continue;
            const int difference = value - fields.ends[0][c], limit = 1 << (mode.otherBits[c] - 1);
            if (difference < -limit || difference >= limit) return false;
            fields.ends[i][c] = difference;
        }
    }
    return true;
}

// Fits the groups of a partition, in the mode that stores them most exactly. Returns the squared error.
float FitPartition(const ColorTile& colors, int groups, int partition, int refinements, Fields& best) {
    // Each mode stores its ends with fewer bits than the one before, or with wider differences.
    static constexpr int8_t kOneLine[] = {13, 12, 11, 10}, kTwoLines[] = {2, 3, 4, 0, 5, 6, 7, 8, 1, 9};
    const std::span<const int8_t> modes = groups == 1 ? std::span<const int8_t>(kOneLine) : kTwoLines;

    const int indexBits = groups == 1 ? 4 : 3;
    ColorLine wanted[2];
    for (int group = 0; group < groups; ++group)
        wanted[group] = PixelGroup(colors, groups, partition, group).FitLine(indexBits, refinements);
    for (const int mode : modes) {
        Fields fields{.mode = mode, .partition = partition};
        ColorLine lines[2] = {wanted[0], wanted[1]};
        if (!QuantiseLines(kModes[mode], {lines, size_t(groups)}, fields)) continue;
        float error = 0;
        for (int group = 0; group < groups; ++group)
            error +=
                PixelGroup(colors, groups, partition, group).ChooseIndices(lines[group], indexBits, fields.indices);
        best = fields;
        return error;
    }
    return INFINITY; // never: the last mode of each kind takes everything
}

struct Effort {
    int refinements, partitions;
};
constexpr Effort kEfforts[] = {{0, 0}, {1, 0}, {2, 1}, {2, 4}, {3, 16}}; // by quality
constexpr uint32_t kUsualQuality = 2;

} // namespace

void EncodeBc6hBlock(const HalfTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    ColorTile colors{};
    for (int i = 0; i < 16; ++i)
        for (int c = 0; c < 3; ++c) colors[i][c] = (float(tile[i][c]) + 0.5f) * kStepsOfHalf;

    const Effort& effort = kEfforts[settings.m_nQuality < std::size(kEfforts) ? settings.m_nQuality : kUsualQuality];
    Fields best;
    float bestError = FitPartition(colors, 1, 0, effort.refinements, best);
    std::array<int, 16> partitions;
    const std::span promising(partitions.data(),
                              bestError > 16 * kStepsOfHalf * kStepsOfHalf ? size_t(effort.partitions) : 0);
    if (!promising.empty()) FindPartitions(colors, 32, promising);
    for (const int partition : promising) {
        Fields fields;
        const float error = FitPartition(colors, 2, partition, effort.refinements, fields);
        if (error < bestError) bestError = error, best = fields;
    }
    BlockWriter writer;
    Transfer(writer, best);
    writer.Store(block);
}

void DecodeBc6hBlock(const uint8_t* block, HalfTile& tile) {
    constexpr uint16_t kOne = 0x3C00;
    tile.fill({0, 0, 0, kOne});
    const auto* mode = std::find_if(std::begin(kModes), std::end(kModes), [&](const Mode& m) {
        return m.marker == (block[0] & ((1 << m.markerBits) - 1));
    });
    if (mode == std::end(kModes)) return;

    Fields fields{.mode = int(mode - kModes)};
    BlockReader reader(block);
    Transfer(reader, fields);
    for (int i = 0; i < 2 * mode->groups; ++i)
        for (int c = 0; c < 3; ++c) {
            if (i == 0 || !mode->HasDifferences()) continue;
            const int sign = 1 << (mode->otherBits[c] - 1), difference = (fields.ends[i][c] ^ sign) - sign;
            fields.ends[i][c] = (fields.ends[0][c] + difference) & ((1 << mode->bits) - 1);
        }
    for (int i = 0; i < 16; ++i) {
        const int group = GroupOf(mode->groups, fields.partition, i);
        const int weight = IndexWeights(mode->IndexBits())[fields.indices[i]];
        for (int c = 0; c < 3; ++c) {
            const int first = Widen(fields.ends[2 * group][c], mode->bits);
            const int second = Widen(fields.ends[2 * group + 1][c], mode->bits);
            tile[i][c] = uint16_t(Interpolate(first, second, weight) * 31 >> 6);
        }
    }
}
