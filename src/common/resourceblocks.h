#pragma once
// Compiled resources: a small header, a table of typed blocks, and for textures the pixels behind them.
//
// The files may be damaged: nothing outside the given bytes is ever read.

#include "bitmap/imageformat.h"

#include <cstdint>
#include <optional>
#include <string_view>

class CUtlBuffer;

// The data of the first block with these four characters, "DATA" for one. Without a data pointer when there is none.
std::string_view GetResourceBlockData(std::string_view resource, std::string_view id);

// How the DATA block of a texture begins.
struct TextureHeader_t {
    enum Flags : uint16_t { CUBE_MAP = 16, VOLUME = 32, ARRAY = 64 };

    uint16_t version;
    uint16_t flags;
    uint8_t unused[16];
    uint16_t width;
    uint16_t height;
    uint16_t count; // of the slices of a volume, or of an array's textures
    uint8_t format;
    uint8_t mipCount;
    uint32_t unused2;
    int32_t extraDataOffset; // from here; 0: there is none
    uint32_t extraDataCount;
};
static_assert(sizeof(TextureHeader_t) == 40);

std::optional<TextureHeader_t> GetTextureHeader(std::string_view resource);

int GetTextureFaceCount(const TextureHeader_t& texture);
int GetTextureDepth(const TextureHeader_t& texture);
ImageFormat GetTextureImageFormat(const TextureHeader_t& texture);

// Appends the texture's pixels, the smallest mip level first, each with all its faces. False with a warning, and
// nothing appended, when the texture is damaged.
bool DecompressTextureBits(std::string_view resource, CUtlBuffer* out);
