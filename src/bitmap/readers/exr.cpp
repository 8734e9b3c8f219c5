// EXR, through tinyexr: the channels R, G, B and perhaps A, in lines or in tiles.

#include "bitmap/readers/readers.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <tinyexr.h>

namespace {

struct File {
    EXRHeader header;
    EXRImage image;
    bool isLoaded = false; // after a failure the library has freed the image itself
    const char* error = nullptr;

    File() { InitEXRHeader(&header), InitEXRImage(&image); }
    ~File() {
        if (isLoaded) FreeEXRImage(&image);
        FreeEXRHeader(&header);
        if (error) FreeEXRErrorMessage(error);
    }
    bool Fail(const char* what) const {
        Warning("%s failed! Error message: %s\n", what, error ? error : "");
        return false;
    }
};

// Where a name repeats, the last channel counts.
int FindChannel(const EXRHeader& header, const char* name) {
    for (int i = header.num_channels - 1; i >= 0; --i)
        if (!std::strcmp(header.channels[i].name, name)) return i;
    return -1;
}

// --- What the library doesn't check ---

constexpr size_t kVersionSize = 8;

// The values of two attributes are read whatever their size is.
bool HasWholeAttributes(std::string_view file) {
    std::string_view rest = file.substr(std::min(kVersionSize, file.size()));
    const auto takeText = [&rest] {
        const std::string_view text = rest.substr(0, rest.find('\0'));
        rest.remove_prefix(std::min(text.size() + 1, rest.size()));
        return text;
    };
    while (!rest.empty() && rest[0] != '\0') {
        const std::string_view name = takeText();
        takeText(); // its type
        uint32_t size;
        if (rest.size() < sizeof size) return false;
        std::memcpy(&size, rest.data(), sizeof size);
        rest.remove_prefix(sizeof size);
        if (size > rest.size() || (name == "tiles" && size != 9) || (name == "compression" && size != 1)) return false;
        rest.remove_prefix(size);
    }
    return true;
}

// Where a tile's place is missing, as in a picture that was never finished, the library looks for it beyond the file.
// It also believes whatever a tile says about its column and row.
bool HasAllTiles(std::string_view file, size_t table, int columns, int rows) {
    size_t end = file.size(); // the table's, where the first tile begins
    for (uint64_t place; table + sizeof place <= end; table += sizeof place) {
        std::memcpy(&place, file.data() + table, sizeof place);
        int32_t tile[2];
        if (place == 0 || place > file.size() || file.size() - place < sizeof tile) return false;
        std::memcpy(tile, file.data() + place, sizeof tile);
        if (tile[0] < 0 || tile[0] >= columns || tile[1] < 0 || tile[1] >= rows) return false;
        end = size_t(std::min<uint64_t>(end, place));
    }
    return true;
}

// Also makes room for the picture.
bool CheckHeader(std::string_view file, EXRHeader& header, ImageBuffer_t& image) {
    const EXRBox2i& window = header.data_window;
    const int64_t width = int64_t(window.max_x) - window.min_x + 1, height = int64_t(window.max_y) - window.min_y + 1;
    if (std::max(width, height) > INT32_MAX) return false;
    if (!image.Init(int(width), int(height), IMAGE_FORMAT_RGBA32323232F)) return false;
    if (!header.tiled) {
        header.chunk_count = 0; // follows from the height
        return true;
    }
    if (header.tile_size_x < 1 || header.tile_size_y < 1 || header.tile_level_mode > TINYEXR_TILE_RIPMAP_LEVELS)
        return false;
    const int64_t columns = (width + header.tile_size_x - 1) / header.tile_size_x;
    const int64_t rows = (height + header.tile_size_y - 1) / header.tile_size_y;
    const auto limited = [](int64_t length) { return int(std::min<int64_t>(length, INT32_MAX)); };
    return ImageLoader::GetCheckedMemRequired(limited(columns * header.tile_size_x),
                                              limited(rows * header.tile_size_y),
                                              1,
                                              IMAGE_FORMAT_RGBA32323232F) > 0 &&
           HasAllTiles(file, kVersionSize + header.header_len, int(columns), int(rows));
}

// --- Pixels ---

// Copies a channel of a tile, of which the image may cut something off.
void CopyTile(const unsigned char* values, bool areIntegers, int tileWidth, int left, int top, int width, int height,
              float* out, int outStep, int outWidth) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const unsigned char* value = values + (size_t(y) * tileWidth + x) * sizeof(float);
            float& to = out[(size_t(top + y) * outWidth + left + x) * outStep];
            uint32_t integer;
            std::memcpy(&integer, value, sizeof integer);
            if (areIntegers)
                to = float(integer);
            else
                std::memcpy(&to, value, sizeof to);
        }
}

} // namespace

bool ReadEXR(std::string_view bytes, ImageBuffer_t& image, uint32_t&) try {
    // Damaged files have the library read a table of up to 8 KB, and what follows that, beyond their end.
    const std::string padded = std::string(bytes) + std::string(16 * 1024, '\0');
    const auto* data = reinterpret_cast<const unsigned char*>(padded.data());
    File file;
    EXRHeader& header = file.header;
    EXRVersion version;
    if (ParseEXRVersionFromMemory(&version, data, bytes.size()) != TINYEXR_SUCCESS || !HasWholeAttributes(bytes))
        return false;
    if (ParseEXRHeaderFromMemory(&header, &version, data, bytes.size(), &file.error) != TINYEXR_SUCCESS)
        return file.Fail("ParseEXRHeaderFromMemory");
    if (!CheckHeader(bytes, header, image)) return false;
    for (int i = 0; i < header.num_channels; ++i)
        if (header.pixel_types[i] == TINYEXR_PIXELTYPE_HALF) header.requested_pixel_types[i] = TINYEXR_PIXELTYPE_FLOAT;
    header.line_order = 0; // tells only how the file is laid out, but the library would turn lines and tiles over
    file.image.num_channels = header.num_channels; // else the library leaks those of a damaged file
    if (LoadEXRImageFromMemory(&file.image, &header, data, bytes.size(), &file.error) != TINYEXR_SUCCESS)
        return file.Fail("LoadEXRImageFromMemory");
    file.isLoaded = true;

    static constexpr const char* kNames[] = {"R", "G", "B", "A"};
    int channels[4];
    for (int c = 0; c < 4; ++c) {
        channels[c] = FindChannel(header, kNames[c]);
        if (channels[c] < 0 && c < 3) return Warning("%s channel not found!\n", kNames[c]), false;
    }
    const int width = image.m_nWidth, height = image.m_nHeight;
    float* const pixels = reinterpret_cast<float*>(image.m_pPixels);
    for (int64_t i = 0; i < int64_t(width) * height * 4; ++i) pixels[i] = i % 4 == 3 ? 1.0f : 0.0f;

    for (int c = 0; c < 4; ++c) {
        const int channel = channels[c];
        if (channel < 0) continue;
        const bool areIntegers = header.pixel_types[channel] == TINYEXR_PIXELTYPE_UINT;
        if (!file.image.tiles)
            CopyTile(file.image.images[channel], areIntegers, width, 0, 0, width, height, pixels + c, 4, width);
        for (int i = 0; i < file.image.num_tiles && file.image.tiles; ++i) {
            const EXRTile& tile = file.image.tiles[i];
            const int64_t left = int64_t(tile.offset_x) * header.tile_size_x;
            const int64_t top = int64_t(tile.offset_y) * header.tile_size_y;
            if (left < 0 || left >= width || top < 0 || top >= height) return false;
            CopyTile(tile.images[channel],
                     areIntegers,
                     header.tile_size_x,
                     int(left),
                     int(top),
                     std::min(tile.width, width - int(left)),
                     std::min(tile.height, height - int(top)),
                     pixels + c,
                     4,
                     width);
        }
    }
    return true;
} catch (const std::exception&) { // the library's, for numbers that make no sense
    return false;
}
