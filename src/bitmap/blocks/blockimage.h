#pragma once
// The walk over an image that is stored in blocks of 4 x 4 pixels.
//
// Rows of blocks are worked on side by side, each with four rows of pixels of its own. An image of any size will do:
// blocks that reach over its border repeat the last row and column, and what they hold there is not read.

#include "bitmap/rows.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

template <class Channel> using Pixel = std::array<Channel, 4>;        // red, green, blue, alpha
template <class Channel> using Tile = std::array<Pixel<Channel>, 16>; // row by row
using ByteTile = Tile<uint8_t>;
using HalfTile = Tile<uint16_t>;

// `readRow(y, pixels)` gives a row of the image; `encode(tile, block)` makes a block of it.
template <class Channel, class ReadRow, class Encode>
void EncodeImage(int width, int height, int bytesPerBlock, uint8_t* blocks, ReadRow readRow, Encode encode) {
    if (width < 1) return;
    const int columns = (width + 3) / 4;
    const auto encodeRow = [&](int row) {
        std::vector<Pixel<Channel>> pixels(size_t(columns) * 16);
        for (int y = 0; y < 4; ++y) {
            Pixel<Channel>* out = pixels.data() + size_t(columns) * 4 * y;
            readRow(std::min(row * 4 + y, height - 1), out);
            std::fill(out + width, out + columns * 4, out[width - 1]);
        }
        uint8_t* block = blocks + size_t(row) * columns * bytesPerBlock;
        for (int column = 0; column < columns; ++column, block += bytesPerBlock) {
            Tile<Channel> tile;
            for (int y = 0; y < 4; ++y)
                std::copy_n(pixels.data() + (size_t(columns) * y + column) * 4, 4, tile.data() + y * 4);
            encode(tile, block);
        }
    };
    ForEachRow((height + 3) / 4, width * 4, encodeRow, "EncodeImage");
}

// `decode(block, tile)` reads a block; `writeRow(y, pixels)` takes a row of the image.
template <class Channel, class Decode, class WriteRow>
void DecodeImage(const uint8_t* blocks, int bytesPerBlock, int width, int height, Decode decode, WriteRow writeRow) {
    const int columns = (width + 3) / 4;
    const auto decodeRow = [&](int row) {
        std::vector<Pixel<Channel>> pixels(size_t(columns) * 16);
        const uint8_t* block = blocks + size_t(row) * columns * bytesPerBlock;
        for (int column = 0; column < columns; ++column, block += bytesPerBlock) {
            Tile<Channel> tile;
            decode(block, tile);
            for (int y = 0; y < 4; ++y)
                std::copy_n(tile.data() + y * 4, 4, pixels.data() + (size_t(columns) * y + column) * 4);
        }
        for (int y = 0; y < std::min(4, height - row * 4); ++y)
            writeRow(row * 4 + y, pixels.data() + size_t(columns) * 4 * y);
    };
    ForEachRow((height + 3) / 4, width * 4, decodeRow, "DecodeImage");
}
