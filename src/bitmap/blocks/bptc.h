#pragma once
// What BC6H and BC7 share: blocks of 128 bits, whose pixels fall into up to three groups with a line of colours each.

#include "bitmap/blocks/linefit.h"

#include <array>
#include <cstdint>
#include <cstring>

// --- Tables of the formats ---

// The group of each pixel, two bits each from the lowest on.
extern const uint32_t kTwoGroups[64];
extern const uint32_t kThreeGroups[64];

inline int GroupOf(int groups, int partition, int pixel) {
    if (groups == 1) return 0;
    return (groups == 2 ? kTwoGroups : kThreeGroups)[partition] >> 2 * pixel & 3;
}

// The pixel of a group whose index is stored without its highest bit, which is 0.
int AnchorOf(int groups, int partition, int group);

// How far along the line an index lies, in 64ths.
inline constexpr uint8_t kWeights2[] = {0, 21, 43, 64};
inline constexpr uint8_t kWeights3[] = {0, 9, 18, 27, 37, 46, 55, 64};
inline constexpr uint8_t kWeights4[] = {0, 4, 9, 13, 17, 21, 26, 30, 34, 38, 43, 47, 51, 55, 60, 64};
inline const uint8_t* IndexWeights(int bits) { return bits == 2 ? kWeights2 : bits == 3 ? kWeights3 : kWeights4; }

constexpr int Interpolate(int first, int second, int weight) {
    return (first * (64 - weight) + second * weight + 32) >> 6;
}

// --- Bits ---
//
// One function names the fields of a block in their order, and reads them with one of these or writes with the other.

class BlockReader {
public:
    explicit BlockReader(const uint8_t* block) { std::memcpy(&m_Bits, block, 16); }
    template <class T> void operator()(T& field, int count) {
        field = T(uint64_t(m_Bits) & ((1ull << count) - 1));
        m_Bits >>= count;
    }

private:
    __extension__ unsigned __int128 m_Bits;
};

class BlockWriter {
public:
    template <class T> void operator()(T field, int count) {
        m_Bits |= decltype(m_Bits)(uint64_t(field) & ((1ull << count) - 1)) << m_nAt;
        m_nAt += count;
    }
    void Store(uint8_t* block) const { std::memcpy(block, &m_Bits, 16); }

private:
    __extension__ unsigned __int128 m_Bits = 0;
    int m_nAt = 0;
};

template <class Bits>
void TransferIndices(Bits& bits, int groups, int partition, int indexBits, uint8_t (&indices)[16]) {
    int anchors = 0;
    for (int group = 0; group < groups; ++group) anchors |= 1 << AnchorOf(groups, partition, group);
    for (int i = 0; i < 16; ++i) bits(indices[i], indexBits - (anchors >> i & 1));
}

// --- Encoding ---

using ColorTile = std::array<Float4, 16>;

class PixelGroup {
public:
    PixelGroup(const ColorTile& tile, int groups, int partition, int group);

    // The line that serves the group best with that many bits of index. It begins nearer to the anchor.
    ColorLine FitLine(int indexBits, int refinements) const;
    // The index of each pixel on a line that is stored, and the squared error that remains.
    float ChooseIndices(const ColorLine& line, int indexBits, uint8_t (&indices)[16]) const;

private:
    std::span<const Float4> Colors() const { return {m_Colors.data(), size_t(m_nCount)}; }

    ColorTile m_Colors;
    std::array<uint8_t, 16> m_Pixels;
    int m_nCount = 0, m_nAnchor = 0; // the anchor's place in the group
};

// Of the first `count` partitions into two groups the most promising ones, best first.
void FindPartitions(const ColorTile& tile, int count, std::span<int> best);
