#pragma once
// The compressed formats: how one block of 4 x 4 pixels is written and read.

#include "bitmap/blocks/blockimage.h"
#include "bitmap/floatbitmap.h"
#include "bitmap/imageformat.h"

using BlockEncoder = void (*)(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
using BlockDecoder = void (*)(const uint8_t* block, ByteTile& tile);

struct BlockCodec {
    ImageFormat format;
    BlockEncoder encode;
    BlockDecoder decode;
};
// Of every compressed format but BC6H, whose channels aren't bytes. Null for the others.
const BlockCodec* FindBlockCodec(ImageFormat format);

// --- DXT and ATI (BC1 to BC5) ---

void EncodeDxt1Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block); // opaque
void EncodeDxt1AlphaBlock(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void EncodeDxt3Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void EncodeDxt5Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void EncodeAti1Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void EncodeAti2Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);

void DecodeDxt1Block(const uint8_t* block, ByteTile& tile);
void DecodeDxt3Block(const uint8_t* block, ByteTile& tile);
void DecodeDxt5Block(const uint8_t* block, ByteTile& tile);
void DecodeAti1Block(const uint8_t* block, ByteTile& tile); // red; everything else is 0, alpha too
void DecodeAti2Block(const uint8_t* block, ByteTile& tile); // red and green

// --- BC6H and BC7 ---

// Values below 0 are not to be in the tile. Alpha is not stored, and is 1 when read.
void EncodeBc6hBlock(const HalfTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void DecodeBc6hBlock(const uint8_t* block, HalfTile& tile);

void EncodeBc7Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void DecodeBc7Block(const uint8_t* block, ByteTile& tile);

// --- ETC2 and EAC ---

void EncodeEtc2RgbBlock(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void EncodeEtc2RgbaBlock(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void EncodeEacR11Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);
void EncodeEacRg11Block(const ByteTile& tile, const FloatBitmapEncodeSettings_t& settings, uint8_t* block);

void DecodeEtc2RgbBlock(const uint8_t* block, ByteTile& tile);
void DecodeEtc2RgbaBlock(const uint8_t* block, ByteTile& tile);
void DecodeEacR11Block(const uint8_t* block, ByteTile& tile); // grey
void DecodeEacRg11Block(const uint8_t* block, ByteTile& tile);
