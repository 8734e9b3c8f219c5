/*
 * Finds blocks in a compiled resource by walking offsets, and unpacks a texture's pixels.
 * Positions travel as signed 64-bit numbers, with -1 for "nowhere": Follow and FindEntry return
 * it, Read and Part turn it into an empty result, so lookups can be chained without a check at
 * each step. DecompressTextureBits takes the header from the DATA block and then either copies the
 * pixels whole or unpacks them level by level, depending on whether the DATA block lists stored
 * sizes.
 */
#include "common/resourceblocks.h"

#include "morv0/buffer.h"
#include "morv0/compress.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cstring>

namespace {

// All offsets in a resource count from the field that holds them.
constexpr uint16_t kHeaderVersion = 12;
// Fields of the file header: a 16-bit version, the offset of the block table and the 32-bit number
// of its entries.
constexpr int64_t kVersionAt = 4, kTableAt = 8, kCountAt = 12;
constexpr int64_t kEntrySize = 12; // type, offset, size: of blocks and of a texture's extra data
constexpr uint32_t kStoredMipSizes = 4;

// Nothing where the bytes don't hold all of it.
template <class T> std::optional<T> Read(std::string_view bytes, int64_t at) {
    // The sum is made in 64 bits, so a position near the 32-bit limit can't wrap around and pass.
    if (at < 0 || at + int64_t(sizeof(T)) > int64_t(bytes.size())) return {};
    T value;
    std::memcpy(&value, bytes.data() + at, sizeof(T));
    return value;
}

std::string_view Part(std::string_view bytes, int64_t at, int64_t size) {
    // Compares the size with what is left after the position. Adding the two first could overflow.
    const bool isInside = at >= 0 && size >= 0 && at <= int64_t(bytes.size()) && size <= int64_t(bytes.size()) - at;
    return isInside ? bytes.substr(at, size) : std::string_view();
}

// The position that the offset in a field leads to; -1 for none.
int64_t Follow(std::string_view bytes, int64_t field) {
    // The offset is signed and may lead backwards. A field at 8 that holds 20 leads to 28. A field
    // that can't be read counts as 0 and so leads nowhere, which also covers a field of -1.
    const int32_t offset = Read<int32_t>(bytes, field).value_or(0);
    return offset == 0 ? -1 : field + offset;
}

// The position of the first entry of a type in a table.
int64_t FindEntry(std::string_view bytes, int64_t table, uint32_t count, uint32_t type) {
    // The count comes from the file and may be far too large. The walk ends at the first entry
    // whose type lies outside the bytes, so such a count costs no more than the bytes allow.
    for (int64_t entry = table; table >= 0 && count > 0; entry += kEntrySize, --count) {
        const auto found = Read<uint32_t>(bytes, entry);
        if (!found) break;
        if (*found == type) return entry;
    }
    return -1;
}

// What the file holds of each mip level, from the largest on. Empty when they are stored as they are.
std::string_view StoredMipSizes(std::string_view resource, const TextureHeader_t& texture) {
    const std::string_view data = GetResourceBlockData(resource, "DATA");
    const int64_t table = Follow(data, offsetof(TextureHeader_t, extraDataOffset));
    const int64_t entry = FindEntry(data, table, texture.extraDataCount, kStoredMipSizes);
    // An entry's offset field follows its 4-byte type, and the offset counts from that field,
    // hence entry + 4 and not entry.
    const int64_t sizes = entry < 0 ? -1 : Follow(data, entry + 4);
    // The extra data begins with a number that is 0 when no sizes apply. The offset of the size
    // array comes right after it.
    if (Read<uint32_t>(data, sizes).value_or(0) == 0) return {};
    // One 32-bit size per level: 10 levels need 40 bytes.
    return Part(data, Follow(data, sizes + 4), texture.mipCount * int64_t(sizeof(uint32_t)));
}

// Has to hold before sizes are computed. With at most 16 levels the dimensions are shifted by 15
// at most, and a `count` that meant both slices and array textures would be ambiguous.
bool IsSound(const TextureHeader_t& texture) {
    constexpr int kMostMips = 16, kBoth = TextureHeader_t::VOLUME | TextureHeader_t::ARRAY; // `count` means one of them
    return GetTextureImageFormat(texture) != IMAGE_FORMAT_UNKNOWN && texture.mipCount <= kMostMips &&
           (texture.flags & kBoth) != kBoth;
}

// The bytes of some mip levels with all their faces.
int64_t PixelSize(const TextureHeader_t& texture, int firstLevel, int levelCount) {
    // Depth shrinks with the level as width and height do, but the number of faces stays. Level 2
    // of a 256 x 128 volume with 32 slices is asked for as 64 x 32 x 8.
    return ImageLoader::GetMemRequired(texture.width >> firstLevel,
                                       texture.height >> firstLevel,
                                       GetTextureDepth(texture) >> firstLevel,
                                       levelCount,
                                       GetTextureImageFormat(texture)) *
           GetTextureFaceCount(texture);
}

} // namespace

std::string_view GetResourceBlockData(std::string_view resource, std::string_view id) {
    // A resource too short to hold a version gives an empty optional, which is unequal to the
    // number and is refused here too.
    if (Read<uint16_t>(resource, kVersionAt) != kHeaderVersion) return {};
    const uint32_t count = Read<uint32_t>(resource, kCountAt).value_or(0);
    // The four characters are compared as one number, copied from memory in the same way as the
    // type in the table.
    const int64_t entry = FindEntry(resource, Follow(resource, kTableAt), count, Read<uint32_t>(id, 0).value_or(0));
    if (entry < 0) return {};
    return Part(resource, Follow(resource, entry + 4), Read<uint32_t>(resource, entry + 8).value_or(0));
}

std::optional<TextureHeader_t> GetTextureHeader(std::string_view resource) {
    return Read<TextureHeader_t>(GetResourceBlockData(resource, "DATA"), 0);
}

int GetTextureFaceCount(const TextureHeader_t& texture) {
    // An array of 3 cube maps has 18 faces. For a volume `count` means slices, so it must not be
    // multiplied in here.
    const int count = texture.flags & TextureHeader_t::ARRAY ? texture.count : 1;
    return texture.flags & TextureHeader_t::CUBE_MAP ? count * 6 : count;
}

int GetTextureDepth(const TextureHeader_t& texture) {
    return texture.flags & TextureHeader_t::VOLUME ? texture.count : 1;
}

ImageFormat GetTextureImageFormat(const TextureHeader_t& texture) {
    // The index is the format number in the file, so the order of the entries is fixed. Several
    // numbers share one image format. 0 and numbers past the end give IMAGE_FORMAT_UNKNOWN, which
    // IsSound refuses.
    static constexpr ImageFormat kFormats[] = {
        IMAGE_FORMAT_UNKNOWN, // the numbers begin with 1
        IMAGE_FORMAT_DXT1,       IMAGE_FORMAT_DXT5,          IMAGE_FORMAT_I8,           IMAGE_FORMAT_RGBA8888,
        IMAGE_FORMAT_R16,        IMAGE_FORMAT_RG1616,        IMAGE_FORMAT_RGBA16161616, IMAGE_FORMAT_R16F,
        IMAGE_FORMAT_RG1616F,    IMAGE_FORMAT_RGBA16161616F, IMAGE_FORMAT_R32F,         IMAGE_FORMAT_RG3232F,
        IMAGE_FORMAT_RGB323232F, IMAGE_FORMAT_RGBA32323232F, IMAGE_FORMAT_RGBA8888,     IMAGE_FORMAT_RGBA8888,
        IMAGE_FORMAT_DXT5,       IMAGE_FORMAT_DXT5,          IMAGE_FORMAT_BC6H,         IMAGE_FORMAT_BC7,
        IMAGE_FORMAT_ATI2N,      IMAGE_FORMAT_IA88,          IMAGE_FORMAT_R8G8B8_ETC2,  IMAGE_FORMAT_R8G8B8A8_ETC2_EAC,
        IMAGE_FORMAT_R11_EAC,    IMAGE_FORMAT_RG11_EAC,      IMAGE_FORMAT_ATI1N,        IMAGE_FORMAT_BGRA8888,
    };
    return texture.format < std::size(kFormats) ? kFormats[texture.format] : IMAGE_FORMAT_UNKNOWN;
}

bool DecompressTextureBits(std::string_view resource, CUtlBuffer* out) {
    const auto texture = GetTextureHeader(resource);
    // The first four bytes of the file tell where the pixels begin.
    const int64_t begin = Read<uint32_t>(resource, 0).value_or(0);
    // The check of `begin` must come before the substr below, which throws for a position past the
    // end.
    if (!texture || !IsSound(*texture) || begin > int64_t(resource.size())) {
        Warning("The texture has no pixels that can be read\n");
        return false;
    }
    std::string_view source = resource.substr(begin);

    const std::string_view storedSizes = StoredMipSizes(resource, *texture);
    if (storedSizes.empty()) {
        const int64_t total = PixelSize(*texture, 0, texture->mipCount);
        // A differing size gets a warning, but only too few bytes are a failure. Surplus bytes at
        // the end are ignored.
        if (int64_t(source.size()) != total)
            Warning("nCompressedSize == nUncompressedSize: the texture has %lld bytes instead of %lld\n",
                    (long long)source.size(),
                    (long long)total);
        if (int64_t(source.size()) < total) return false;
        out->Put(source.data(), total);
        return out->IsValid();
    }

    // Levels gather here first, so that a corrupt one leaves `out` as it was.
    std::string pixels;
    // The pixels lie smallest level first, while the size array starts with the largest. So the
    // walk goes downwards and the level serves as index into the sizes.
    for (int level = texture->mipCount - 1; level >= 0; --level) {
        const int64_t size = PixelSize(*texture, level, 1);
        // Can't be empty: StoredMipSizes returned room for mipCount numbers.
        const int64_t stored = *Read<uint32_t>(storedSizes, level * int64_t(sizeof(uint32_t)));
        const std::string_view block = Part(source, 0, stored);
        // Part gives an empty block when the level reaches past the end, and its size then differs
        // from `stored`. A level stored larger than its pixels is refused as well.
        const bool isThere = int64_t(block.size()) == stored && stored <= size;
        // A level whose stored size equals its pixel size isn't compressed and is copied. With
        // 4096 bytes of pixels, 4096 stored bytes are taken as they are, and 1500 go through LZ4.
        const auto bits = !isThere         ? std::nullopt
                          : stored == size ? std::optional<std::string>(block)
                                           : DecompressLZ4(block, size);
        if (!bits) {
            Warning("Compressed texture bits for mip %i are corrupt, decompression error!\n", level);
            return false;
        }
        pixels += *bits;
        source.remove_prefix(stored);
    }
    out->Put(pixels.data(), int64_t(pixels.size()));
    return out->IsValid();
}
