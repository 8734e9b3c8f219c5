#pragma once
// The fields of a BC7 block.

#include "bitmap/blocks/bptc.h"

struct Bc7Mode {
    uint8_t groups, partitionBits, rotationBits, selectorBits;
    uint8_t colorBits, alphaBits;           // of each channel of an end of a line
    uint8_t lowBitsPerEnd, lowBitsPerGroup; // a lowest bit that its four channels, or those of both ends, share
    uint8_t indexBits, alphaIndexBits;      // the latter where alpha has indices of its own

    bool HasLowBits() const { return lowBitsPerEnd || lowBitsPerGroup; }
    int BitsOf(int channel) const { return channel < 3 ? colorBits : alphaBits; }
};
inline constexpr Bc7Mode kBc7Modes[8] = {
    {3, 4, 0, 0, 4, 0, 1, 0, 3, 0},
    {2, 6, 0, 0, 6, 0, 0, 1, 3, 0},
    {3, 6, 0, 0, 5, 0, 0, 0, 2, 0},
    {2, 6, 0, 0, 7, 0, 1, 0, 2, 0},
    {1, 0, 2, 1, 5, 6, 0, 0, 2, 3},
    {1, 0, 2, 0, 7, 8, 0, 0, 2, 2},
    {1, 0, 0, 0, 7, 7, 1, 0, 4, 0},
    {2, 6, 0, 0, 5, 5, 1, 0, 2, 0},
};

struct Bc7Fields {
    int mode = 0;
    int partition = 0;
    int rotation = 0; // 1 to 3: that channel and alpha have changed places
    int selector = 0; // 1: colour has alpha's indices, and alpha those of colour
    uint8_t ends[3][2][4] = {};
    uint8_t lowBits[3][2] = {};
    uint8_t indices[16] = {}, alphaIndices[16] = {};
};

// Reads or writes the fields, except for the mode, which is to be known.
template <class Bits> void TransferBc7(Bits& bits, Bc7Fields& fields) {
    const Bc7Mode& mode = kBc7Modes[fields.mode];
    int marker = 1 << fields.mode;
    bits(marker, fields.mode + 1);
    bits(fields.partition, mode.partitionBits);
    bits(fields.rotation, mode.rotationBits);
    bits(fields.selector, mode.selectorBits);
    for (int channel = 0; channel < 4; ++channel)
        for (int group = 0; group < mode.groups; ++group)
            for (int end = 0; end < 2; ++end) bits(fields.ends[group][end][channel], mode.BitsOf(channel));
    for (int group = 0; group < mode.groups; ++group) {
        for (int end = 0; end < 2 && mode.lowBitsPerEnd; ++end) bits(fields.lowBits[group][end], 1);
        if (!mode.lowBitsPerGroup) continue;
        bits(fields.lowBits[group][0], 1);
        fields.lowBits[group][1] = fields.lowBits[group][0];
    }
    TransferIndices(bits, mode.groups, fields.partition, mode.indexBits, fields.indices);
    if (mode.alphaIndexBits) TransferIndices(bits, 1, 0, mode.alphaIndexBits, fields.alphaIndices);
}

// A channel at an end of a line as a byte. Alpha is full where the mode has none.
inline int ExpandBc7(const Bc7Mode& mode, int value, int lowBit, int channel) {
    int bits = mode.BitsOf(channel);
    if (bits == 0) return 255;
    if (mode.HasLowBits()) value = value << 1 | lowBit, ++bits;
    value <<= 8 - bits;
    return value | value >> bits;
}
