/*
 * Holds a decompressed texture with its sizes and hands out its images by level and face.
 */
#pragma once
// The pixels of textures that the host has compiled.

#include "bitmap/imageformat.h"
#include "morv0/buffer.h"

#include <optional>
#include <span>
#include <string>

struct ResourceBinding_t;

std::string GetCompiledFileName(const ResourceBinding_t* resource);

struct CompiledTexture_t {
    int width = 0, height = 0, depth = 1, faceCount = 1, mipCount = 1;
    bool isCubeMap = false;
    ImageFormat format = IMAGE_FORMAT_UNKNOWN;
    CUtlBuffer bits; // the smallest level first

    // Halving stops at 1: at level 2, a texture of 8 x 2 is 2 wide and 1 high, not 0.
    int GetWidth(int level) const { return std::max(width >> level, 1); }
    int GetHeight(int level) const { return std::max(height >> level, 1); }
    std::span<const uint8_t> GetFace(int level, int face = 0) const;
};
std::optional<CompiledTexture_t> ReadCompiledTexture(const ResourceBinding_t* resource);
