/*
 * Packs blocks into one string and finds them again by id. Both directions share one layout: a
 * header of 16 bytes, an entry of 12 bytes per block with its id, offset and size, then the data,
 * with each block starting at a multiple of 8.
 */
#include "standin/resourcefile.h"

#include <cstring>

namespace {

constexpr uint16_t kHeaderVersion = 12;
constexpr size_t kHeaderSize = 16;
constexpr size_t kEntrySize = 12;

template <class T> void Put(std::string& file, size_t offset, T value) {
    std::memcpy(file.data() + offset, &value, sizeof value);
}

// Gives 0 for a value that reaches past the end, so FindBlock can read the header of a file that
// is cut short.
template <class T> T Get(std::string_view file, size_t offset) {
    T value{};
    if (offset + sizeof value <= file.size()) std::memcpy(&value, file.data() + offset, sizeof value);
    return value;
}

} // namespace

std::string WriteResourceFile(std::span<const ResourceBlock> blocks) {
    std::string file(kHeaderSize + blocks.size() * kEntrySize, '\0');
    for (size_t i = 0; i < blocks.size(); ++i) {
        // Offsets count from the field that holds them.
        const size_t entry = kHeaderSize + i * kEntrySize;
        file.resize((file.size() + 7) / 8 * 8);
        std::memcpy(file.data() + entry, blocks[i].id.data(), 4);
        // With one block, the file is padded from 28 to 32 bytes and the offset is 32 - 20 = 12.
        Put(file, entry + 4, int32_t(file.size() - (entry + 4)));
        Put(file, entry + 8, uint32_t(blocks[i].data.size()));
        file += blocks[i].data;
    }
    // Comes last, since the total size is known only now.
    Put(file, 0, uint32_t(file.size()));
    Put(file, 4, kHeaderVersion);
    Put(file, 8, int32_t(kHeaderSize - 8));
    Put(file, 12, uint32_t(blocks.size()));
    return file;
}

std::string_view FindBlock(std::string_view file, std::string_view id) {
    if (Get<uint16_t>(file, 4) != kHeaderVersion) return {};
    const size_t table = 8 + size_t(Get<uint32_t>(file, 8));
    for (size_t i = 0; i < Get<uint32_t>(file, 12); ++i) {
        const size_t entry = table + i * kEntrySize;
        if (entry + kEntrySize > file.size()) break;
        if (file.substr(entry, 4) != id) continue;
        const size_t begin = entry + 4 + Get<uint32_t>(file, entry + 4), size = Get<uint32_t>(file, entry + 8);
        // begin is tested first, or the subtraction could wrap around.
        return begin <= file.size() && size <= file.size() - begin ? file.substr(begin, size) : std::string_view();
    }
    return {};
}
