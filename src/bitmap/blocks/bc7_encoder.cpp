// Pixels as BC7 blocks.
//
// Of the eight modes it writes three: 6, one line through all four channels, for most blocks; 5, where alpha goes its
// own way; and 1, two lines through opaque colours.

#include "bitmap/blocks/bc7.h"
#include "bitmap/blocks/blockcodecs.h"

#include <algorithm>
#include <cmath>

namespace {

struct Effort {
    int refinements; // of each line
    int partitions;  // how many are tried
    int rotations;   // how many channels may take alpha's place, with none
};
constexpr Effort kEfforts[] = {{1, 0, 1}, {1, 1, 1}, {2, 2, 4}, {3, 8, 4}, {4, 16, 4}}; // by quality
constexpr uint32_t kUsualQuality = 2;

// The nearest value that an end of a line can store.
uint8_t QuantiseChannel(const Bc7Mode& mode, float value, int lowBit, int channel) {
    const int bits = mode.BitsOf(channel);
    if (bits == 0) return 0;
    float scaled = std::clamp(value, 0.0f, 255.0f) * float((1 << (bits + mode.HasLowBits())) - 1) / 255;
    if (mode.HasLowBits()) scaled = (scaled - float(lowBit)) / 2;
    return uint8_t(std::clamp(int(std::floor(scaled + 0.5f)), 0, (1 << bits) - 1));
}

class Encoder {
public:
    Encoder(const ByteTile& tile, const Effort& effort) : m_Effort(effort) {
        for (int i = 0; i < 16; ++i)
            for (int c = 0; c < 4; ++c) m_Colors[i][c] = tile[i][c];
        m_bOpaque = std::all_of(tile.begin(), tile.end(), [](const Pixel<uint8_t>& pixel) { return pixel[3] == 255; });
    }

    Bc7Fields Encode() {
        Keep({.mode = 6}, m_Colors);
        // Two lines are only looked for where one leaves more than a step in each pixel.
        if (m_bOpaque && m_Effort.partitions > 0 && m_BestError > 16) {
            std::array<int, 16> partitions;
            const std::span best(partitions.data(), size_t(m_Effort.partitions));
            FindPartitions(m_Colors, 64, best);
            for (const int partition : best) Keep({.mode = 1, .partition = partition}, m_Colors);
        }
        for (int rotation = 0; rotation < m_Effort.rotations && !m_bOpaque; ++rotation) {
            ColorTile colors = m_Colors;
            if (rotation)
                for (Float4& color : colors) std::swap(color[rotation - 1], color[3]);
            Keep({.mode = 5, .rotation = rotation}, colors);
        }
        return m_Best;
    }

private:
    // Completes the fields, and keeps them when they are the best so far.
    void Keep(Bc7Fields fields, const ColorTile& colors) {
        const Bc7Mode& mode = kBc7Modes[fields.mode];
        float error = 0;
        if (mode.alphaIndexBits) {
            ColorTile onlyColor = colors, onlyAlpha = {};
            for (int i = 0; i < 16; ++i) onlyAlpha[i][3] = colors[i][3], onlyColor[i][3] = 0;
            error += FitGroup(PixelGroup(onlyColor, 1, 0, 0), 7, mode.indexBits, fields, 0, fields.indices);
            error += FitGroup(PixelGroup(onlyAlpha, 1, 0, 0), 8, mode.alphaIndexBits, fields, 0, fields.alphaIndices);
        } else {
            for (int group = 0; group < mode.groups; ++group)
                error += FitGroup(PixelGroup(colors, mode.groups, fields.partition, group),
                                  15,
                                  mode.indexBits,
                                  fields,
                                  group,
                                  fields.indices);
        }
        if (error < m_BestError) m_BestError = error, m_Best = fields;
    }

    // Sets the group's ends, in the channels of the mask, and its indices. Returns the squared error.
    float FitGroup(const PixelGroup& pixels, int channels, int indexBits, Bc7Fields& fields, int group,
                   uint8_t (&indices)[16]) const {
        const Bc7Mode& mode = kBc7Modes[fields.mode];
        const ColorLine wanted = pixels.FitLine(indexBits, m_Effort.refinements);
        ColorLine best;
        float errors[2] = {INFINITY, INFINITY}; // of each end
        for (int lowBit = 0; lowBit <= mode.HasLowBits(); ++lowBit) {
            // Only an odd value is full alpha, and nothing opaque is to shine through.
            if (mode.lowBitsPerEnd && m_bOpaque && lowBit == 0) continue;
            uint8_t stored[2][4] = {};
            ColorLine line;
            float distances[2];
            for (int end = 0; end < 2; ++end) {
                for (int c = 0; c < 4; ++c) {
                    if (!(channels >> c & 1)) continue;
                    stored[end][c] = QuantiseChannel(mode, wanted.ends[end][c], lowBit, c);
                    line.ends[end][c] = float(ExpandBc7(mode, stored[end][c], lowBit, c));
                }
                const Float4 distance = line.ends[end] - wanted.ends[end];
                distances[end] = Dot(distance, distance);
            }
            if (mode.lowBitsPerGroup) distances[0] = distances[1] = distances[0] + distances[1];
            for (int end = 0; end < 2; ++end) {
                if (distances[end] >= errors[end]) continue;
                errors[end] = distances[end];
                best.ends[end] = line.ends[end];
                fields.lowBits[group][end] = uint8_t(lowBit);
                for (int c = 0; c < 4; ++c)
                    if (channels >> c & 1) fields.ends[group][end][c] = stored[end][c];
            }
        }
        return pixels.ChooseIndices(best, indexBits, indices);
    }

    const Effort& m_Effort;
    ColorTile m_Colors{};
    bool m_bOpaque;
    Bc7Fields m_Best;
    float m_BestError = INFINITY;
};

// A block of one colour is stored exactly: for every byte there are two ends of seven bits that have it at index 1.
struct EndPair {
    uint8_t first, second;
};
constexpr std::array<EndPair, 256> kExactEnds = [] {
    std::array<EndPair, 256> ends{};
    for (int first = 0; first < 128; ++first)
        for (int second = first; second < std::min(first + 4, 128); ++second)
            ends[Interpolate(first << 1 | first >> 6, second << 1 | second >> 6, kWeights2[1])] = {uint8_t(first),
                                                                                                   uint8_t(second)};
    return ends;
}();

Bc7Fields EncodeOneColor(const Pixel<uint8_t>& color) {
    Bc7Fields fields{.mode = 5};
    for (int c = 0; c < 3; ++c) {
        fields.ends[0][0][c] = kExactEnds[color[c]].first;
        fields.ends[0][1][c] = kExactEnds[color[c]].second;
    }
    fields.ends[0][0][3] = fields.ends[0][1][3] = color[3];
    std::fill_n(fields.indices, 16, uint8_t(1));
    return fields;
}

} // namespace

void EncodeBc7Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block) {
    const bool isOneColor =
        std::all_of(tile.begin(), tile.end(), [&](const Pixel<uint8_t>& pixel) { return pixel == tile[0]; });
    const Effort& effort = kEfforts[settings.m_nQuality < std::size(kEfforts) ? settings.m_nQuality : kUsualQuality];
    Bc7Fields fields = isOneColor ? EncodeOneColor(tile[0]) : Encoder(tile, effort).Encode();
    BlockWriter writer;
    TransferBc7(writer, fields);
    writer.Store(block);
}
