/*
 * Unpacks the fields of a 16-byte BC7 block by its mode, widens the ends of its lines to bytes and
 * blends each pixel from the two ends of its group.
 */
#include "bitmap/blocks/bc7.h"
#include "bitmap/blocks/blockcodecs.h"

#include <bit>

void DecodeBc7Block(const uint8_t* block, ByteTile& tile) {
    if (block[0] == 0) { // no mode
        tile = {};
        return;
    }
    // The mode is the number of zero bits below the lowest set one: 0x40 gives 6. A zero byte
    // would give 8, past the end of kBc7Modes.
    Bc7Fields fields{.mode = std::countr_zero(block[0])};
    BlockReader reader(block);
    TransferBc7(reader, fields);

    const Bc7Mode& mode = kBc7Modes[fields.mode];
    int ends[3][2][4];
    for (int group = 0; group < mode.groups; ++group)
        for (int end = 0; end < 2; ++end)
            for (int c = 0; c < 4; ++c)
                ends[group][end][c] = ExpandBc7(mode, fields.ends[group][end][c], fields.lowBits[group][end], c);

    const uint8_t *colorIndices = fields.indices, *colorWeights = IndexWeights(mode.indexBits);
    const uint8_t *alphaIndices = colorIndices, *alphaWeights = colorWeights;
    if (mode.alphaIndexBits) alphaIndices = fields.alphaIndices, alphaWeights = IndexWeights(mode.alphaIndexBits);
    // The weights move with their indices, since mode 4 has two bits for one set and three for the
    // other.
    if (fields.selector) std::swap(colorIndices, alphaIndices), std::swap(colorWeights, alphaWeights);
    for (int i = 0; i < 16; ++i) {
        const auto& [first, second] = ends[GroupOf(mode.groups, fields.partition, i)];
        const int weight = colorWeights[colorIndices[i]];
        for (int c = 0; c < 3; ++c) tile[i][c] = uint8_t(Interpolate(first[c], second[c], weight));
        tile[i][3] = uint8_t(Interpolate(first[3], second[3], alphaWeights[alphaIndices[i]]));
        // The ends hold the exchanged channels, so the exchange is undone once both are blended
        // with their own weights.
        if (fields.rotation) std::swap(tile[i][fields.rotation - 1], tile[i][3]);
    }
}
