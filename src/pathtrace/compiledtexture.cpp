/*
 * Reads a texture from its compiled file and finds single images in its pixels.
 * ReadCompiledTexture takes the sizes from the header and decompresses the pixels into bits, from
 * which GetFace later cuts its spans. Any failure gives an empty optional, never a half-filled
 * texture.
 */
#include "compiledtexture.h"

#include "common/resourceblocks.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/resourcesystem.h"

std::string GetCompiledFileName(const ResourceBinding_t* resource) { return std::string(resource->name) + "_c"; }

// The span points into bits and is valid only as long as they are. Level and face aren't checked.
// With 4 bytes per pixel, face 1 of a level of 4 x 4 begins 64 bytes after face 0.
std::span<const uint8_t> CompiledTexture_t::GetFace(int level, int face) const {
    const int64_t faceSize = ImageLoader::GetMemRequired(width >> level, height >> level, depth >> level, 1, format);
    const int64_t begin =
        ImageLoader::GetMipMapLevelByteOffset(width, height, depth, mipCount, format, level, faceCount) +
        faceSize * face;
    return {reinterpret_cast<const uint8_t*>(bits.View().data()) + begin, size_t(faceSize)};
}

std::optional<CompiledTexture_t> ReadCompiledTexture(const ResourceBinding_t* resource) {
    CUtlBuffer file;
    if (!g_pFullFileSystem->ReadFile(GetCompiledFileName(resource).c_str(), "GAME", file)) return {};
    const auto header = GetTextureHeader(file.View());
    CompiledTexture_t texture;
    if (!header || !DecompressTextureBits(file.View(), &texture.bits)) return {};
    texture.width = header->width;
    texture.height = header->height;
    texture.depth = GetTextureDepth(*header);
    texture.faceCount = GetTextureFaceCount(*header);
    texture.mipCount = header->mipCount;
    texture.isCubeMap = header->flags & TextureHeader_t::CUBE_MAP;
    texture.format = GetTextureImageFormat(*header);
    // An image without pixels is none.
    if (texture.width == 0 || texture.height == 0 || texture.mipCount == 0 || texture.faceCount == 0) return {};
    return texture;
}
