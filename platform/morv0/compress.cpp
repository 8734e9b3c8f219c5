#include "morv0/compress.h"

#include <climits>
#include <lz4.h>
#include <stdexcept>
#include <zstd.h>

std::string CompressLZ4(std::string_view bytes) {
    if (bytes.size() > LZ4_MAX_INPUT_SIZE) throw std::length_error("CompressLZ4: block above 2 GB");
    std::string block(LZ4_compressBound(int(bytes.size())), '\0');
    block.resize(LZ4_compress_default(bytes.data(), block.data(), int(bytes.size()), int(block.size())));
    return block;
}

std::optional<std::string> DecompressLZ4(std::string_view block, size_t size) {
    // No block unpacks to more than 255 times its size: a wrong size from a file must not take all memory.
    if (block.size() > INT_MAX || size > INT_MAX || size / 255 > block.size()) return std::nullopt;
    std::string bytes(size, '\0');
    int written = LZ4_decompress_safe(block.data(), bytes.data(), int(block.size()), int(size));
    if (written < 0 || size_t(written) != size) return std::nullopt;
    return bytes;
}

std::optional<std::string> DecompressZSTD(std::string_view block, size_t size) {
    unsigned long long stated = ZSTD_getFrameContentSize(block.data(), block.size());
    if (stated != size && stated != ZSTD_CONTENTSIZE_UNKNOWN) return std::nullopt;
    if (size / 32768 > block.size()) return std::nullopt; // as above: four bytes unpack to 128 KB at most
    std::string bytes(size, '\0');
    if (ZSTD_decompress(bytes.data(), size, block.data(), block.size()) != size) return std::nullopt;
    return bytes;
}
