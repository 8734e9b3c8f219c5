/*
 * Maps an image format to the functions that write and read its blocks, by a search through one
 * constant table.
 */
#include "bitmap/blocks/blockcodecs.h"

// Both DXT1 formats share a decoder, because the order of a block's two colours tells it whether
// there is a transparent entry.
static constexpr BlockCodec kCodecs[] = {
    {IMAGE_FORMAT_DXT1, EncodeDxt1Block, DecodeDxt1Block},
    {IMAGE_FORMAT_DXT1_ONEBITALPHA, EncodeDxt1AlphaBlock, DecodeDxt1Block},
    {IMAGE_FORMAT_DXT3, EncodeDxt3Block, DecodeDxt3Block},
    {IMAGE_FORMAT_DXT5, EncodeDxt5Block, DecodeDxt5Block},
    {IMAGE_FORMAT_DXT5_NM, EncodeDxt5Block, DecodeDxt5Block},
    {IMAGE_FORMAT_ATI1N, EncodeAti1Block, DecodeAti1Block},
    {IMAGE_FORMAT_ATI2N, EncodeAti2Block, DecodeAti2Block},
    {IMAGE_FORMAT_BC7, EncodeBc7Block, DecodeBc7Block},
    {IMAGE_FORMAT_R8G8B8_ETC2, EncodeEtc2RgbBlock, DecodeEtc2RgbBlock},
    {IMAGE_FORMAT_R8G8B8A8_ETC2_EAC, EncodeEtc2RgbaBlock, DecodeEtc2RgbaBlock},
    {IMAGE_FORMAT_R11_EAC, EncodeEacR11Block, DecodeEacR11Block},
    {IMAGE_FORMAT_RG11_EAC, EncodeEacRg11Block, DecodeEacRg11Block},
};

// The result points into the table, so it stays valid throughout and is not to be freed.
const BlockCodec* FindBlockCodec(ImageFormat format) {
    for (const BlockCodec& codec : kCodecs)
        if (codec.format == format) return &codec;
    return nullptr;
}
