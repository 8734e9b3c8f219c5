/*
 * Holds the tables that say which group a pixel belongs to and which pixel is a group's anchor,
 * and fits lines of colours to the groups for encoders. FindPartitions ranks the ways to split a
 * tile in two; a PixelGroup then gathers the colours of one group. Its FitLine gives the line that
 * is wanted, the caller rounds the ends to what the mode can store, and ChooseIndices must be
 * given that rounded line, so that its error is that of the stored block.
 */
#include "bitmap/blocks/bptc.h"

#include <algorithm>
#include <cmath>

// One bit for each pixel, spread to two.
static constexpr uint32_t Spread(uint32_t mask) {
    // Bit i moves to bit 2i, the place where GroupOf looks: 0xCCCC becomes 0x50505050, which puts
    // the right half of each row in group 1.
    uint32_t spread = 0;
    for (int i = 0; i < 16; ++i) spread |= (mask >> i & 1) << 2 * i;
    return spread;
}

#define ROW(a, b, c, d, e, f, g, h)                                                                                    \
    Spread(a), Spread(b), Spread(c), Spread(d), Spread(e), Spread(f), Spread(g), Spread(h)
// A constexpr table would be local to this file but for the extern declaration in the header,
// which has to come first.
constexpr uint32_t kTwoGroups[64] = {
    ROW(0xCCCC, 0x8888, 0xEEEE, 0xECC8, 0xC880, 0xFEEC, 0xFEC8, 0xEC80),
    ROW(0xC800, 0xFFEC, 0xFE80, 0xE800, 0xFFE8, 0xFF00, 0xFFF0, 0xF000),
    ROW(0xF710, 0x008E, 0x7100, 0x08CE, 0x008C, 0x7310, 0x3100, 0x8CCE),
    ROW(0x088C, 0x3110, 0x6666, 0x366C, 0x17E8, 0x0FF0, 0x718E, 0x399C),
    ROW(0xAAAA, 0xF0F0, 0x5A5A, 0x33CC, 0x3C3C, 0x55AA, 0x9696, 0xA55A),
    ROW(0x73CE, 0x13C8, 0x324C, 0x3BDC, 0x6996, 0xC33C, 0x9966, 0x0660),
    ROW(0x0272, 0x04E4, 0x4E40, 0x2720, 0xC936, 0x936C, 0x39C6, 0x639C),
    ROW(0x9336, 0x9CC6, 0x817E, 0xE718, 0xCCF0, 0x0FCC, 0x7744, 0xEE22),
};
#undef ROW

constexpr uint32_t kThreeGroups[64] = {
    0xAA685050, 0x6A5A5040, 0x5A5A4200, 0x5450A0A8, 0xA5A50000, 0xA0A05050, 0x5555A0A0, 0x5A5A5050,
    0xAA550000, 0xAA555500, 0xAAAA5500, 0x90909090, 0x94949494, 0xA4A4A4A4, 0xA9A59450, 0x2A0A4250,
    0xA5945040, 0x0A425054, 0xA5A5A500, 0x55A0A0A0, 0xA8A85454, 0x6A6A4040, 0xA4A45000, 0x1A1A0500,
    0x0050A4A4, 0xAAA59090, 0x14696914, 0x69691400, 0xA08585A0, 0xAA821414, 0x50A4A450, 0x6A5A0200,
    0xA9A58000, 0x5090A0A8, 0xA8A09050, 0x24242424, 0x00AA5500, 0x24924924, 0x24499224, 0x50A50A50,
    0x500AA550, 0xAAAA4444, 0x66660000, 0xA5A0A5A0, 0x50A050A0, 0x69286928, 0x44AAAA44, 0x66666600,
    0xAA444444, 0x54A854A8, 0x95809580, 0x96969600, 0xA85454A8, 0x80959580, 0xAA141414, 0x96960000,
    0xAAAA1414, 0xA05050A0, 0xA0A5A5A0, 0x96000000, 0x40804080, 0xA9A8A9A8, 0xAAAAAA44, 0x2A4A5254,
};

// Reader and writer both take the anchors from here, as a wrong one would shift the indices that
// follow. Pixel 0 is in group 0 in every partition, so that group needs no table. For partition 17
// of two groups, 0x008E, the second group is pixels 1, 2, 3 and 7, and its anchor is 2.
int AnchorOf(int groups, int partition, int group) {
    static constexpr uint8_t kSecondOfTwo[64] = {15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15,
                                                 15, 2,  8,  2,  2,  8,  8,  15, 2,  8,  2,  2,  8,  8,  2,  2,
                                                 15, 15, 6,  8,  2,  8,  15, 15, 2,  8,  2,  2,  2,  15, 15, 6,
                                                 6,  2,  6,  8,  15, 15, 2,  2,  15, 15, 15, 15, 15, 2,  2,  15};
    static constexpr uint8_t kSecondOfThree[64] = {3, 3,  15, 15, 8, 3,  15, 15, 8,  8,  6,  6,  6,  5,  3,  3,
                                                   3, 3,  8,  15, 3, 3,  6,  10, 5,  8,  8,  6,  8,  5,  15, 15,
                                                   8, 15, 3,  5,  6, 10, 8,  15, 15, 3,  15, 5,  15, 15, 15, 15,
                                                   3, 15, 5,  5,  5, 8,  5,  10, 5,  10, 8,  13, 15, 12, 3,  3};
    static constexpr uint8_t kThirdOfThree[64] = {15, 8, 8,  3,  15, 15, 3,  8,  15, 15, 15, 15, 15, 15, 15, 8,
                                                  15, 8, 15, 3,  15, 8,  15, 8,  3,  15, 6,  10, 15, 15, 10, 8,
                                                  15, 3, 15, 10, 10, 8,  9,  10, 6,  15, 8,  15, 3,  6,  6,  8,
                                                  15, 3, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 3,  15, 15, 8};
    if (group == 0) return 0;
    if (groups == 2) return kSecondOfTwo[partition];
    return group == 1 ? kSecondOfThree[partition] : kThirdOfThree[partition];
}

// --- Encoding ---

PixelGroup::PixelGroup(const ColorTile& tile, int groups, int partition, int group) {
    // The colours are packed without gaps, so that Colors() can hand them out as one span, and
    // m_Pixels remembers where each came from. The anchor is noted as a place in the packed list:
    // pixel 2 of the group 1, 2, 3, 7 is at place 1.
    const int anchor = AnchorOf(groups, partition, group);
    for (int i = 0; i < 16; ++i) {
        if (GroupOf(groups, partition, i) != group) continue;
        if (i == anchor) m_nAnchor = m_nCount;
        m_Pixels[m_nCount] = uint8_t(i);
        m_Colors[m_nCount++] = tile[i];
    }
}

ColorLine PixelGroup::FitLine(int indexBits, int refinements) const {
    ColorLine line = ::FitLine(Colors());
    // The anchor's index loses its highest bit, so the anchor has to lie in the first half of the
    // line. Exchanging the ends changes no colour on it.
    if (PlaceOnLine(line, m_Colors[m_nAnchor]) > 0.5f) std::swap(line.ends[0], line.ends[1]);
    const int steps = (1 << indexBits) - 1;
    for (int i = 0; i < refinements; ++i) {
        std::array<float, 16> places;
        // Each colour goes to the nearest of the evenly spaced steps before the line is fitted
        // again: with three bits, 0.4 becomes 3/7.
        for (int k = 0; k < m_nCount; ++k)
            places[k] = std::floor(PlaceOnLine(line, m_Colors[k]) * steps + 0.5f) / steps;
        line = RefitLine(Colors(), places, line);
    }
    return line;
}

float PixelGroup::ChooseIndices(const ColorLine& line, int indexBits, uint8_t (&indices)[16]) const {
    const uint8_t* weights = IndexWeights(indexBits);
    const int steps = (1 << indexBits) - 1;
    float error = 0;
    for (int k = 0; k < m_nCount; ++k) {
        int index = int(PlaceOnLine(line, m_Colors[k]) * steps + 0.5f);
        // The line may have changed since it was turned towards the anchor, by refitting or
        // rounding. An anchor beyond the middle gets the highest index that fits without the top
        // bit, 3 of 7 with three bits.
        if (k == m_nAnchor) index = std::min(index, steps / 2);
        indices[m_Pixels[k]] = uint8_t(index);
        // The index was chosen as if the steps were even, but the error is measured with the
        // weights of the format: index 1 of three bits lies at 9/64, not 1/7.
        const Float4 stored = line.ends[0] + (line.ends[1] - line.ends[0]) * (weights[index] / 64.0f);
        const Float4 distance = stored - m_Colors[k];
        error += Dot(distance, distance);
    }
    return error;
}

// `count` may be 64 at most, and `best` no longer than `count`.
void FindPartitions(const ColorTile& tile, int count, std::span<int> best) {
    Float4 mean{};
    for (Float4 color : tile) mean += color / 16.0f;
    std::array<Scatter, 16> pixels;
    Scatter all;
    // Fills the scatter of each pixel and adds it to the total at once. Taking the same mean from
    // all colours leaves their distances from a line as they are.
    for (int i = 0; i < 16; ++i) all += pixels[i] = Scatter(tile[i] - mean);

    std::array<std::pair<float, int>, 64> partitions;
    for (int partition = 0; partition < count; ++partition) {
        Scatter second;
        for (int i = 0; i < 16; ++i)
            if (GroupOf(2, partition, i)) second += pixels[i];
        // Only the second group is summed up; the first is what remains of the total.
        partitions[partition] = {second.DistanceFromLine() + (all - second).DistanceFromLine(), partition};
    }
    // Pairs compare by error and then by number, so equal errors put the lower partition first.
    std::partial_sort(partitions.begin(), partitions.begin() + best.size(), partitions.begin() + count);
    for (size_t i = 0; i < best.size(); ++i) best[i] = partitions[i].second;
}
