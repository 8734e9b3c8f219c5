#include "compiledtexture.h"

#include "common/resourceblocks.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/resourcesystem.h"

std::string GetCompiledFileName(const ResourceBinding_t* resource) { return std::string(resource->name) + "_c"; }

std::span<const uint8_t> CompiledTexture_t::GetFace(int level, int face) const {
    // Counted from the end, where the largest level is.
    auto sizeDownTo = [&](int levelCount) {
        return levelCount == 0 ? 0 : ImageLoader::GetMemRequired(width, height, depth, levelCount, format) * faceCount;
    };
    const std::string_view all = bits.View();
    const int64_t faceSize = (sizeDownTo(level + 1) - sizeDownTo(level)) / faceCount;
    const int64_t begin = int64_t(all.size()) - sizeDownTo(level + 1) + faceSize * face;
    return {reinterpret_cast<const uint8_t*>(all.data()) + begin, size_t(faceSize)};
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
