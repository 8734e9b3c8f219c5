// Float bitmaps in files.

#include "bitmap/floatbitmap.h"
#include "bitmap/readers/readers.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/logging.h"
#include "morv0/text.h"

#include <algorithm>
#include <cmath>

// --- Reading ---

// The first extension that a file's name contains tells its kind.
static constexpr struct {
    const char* extension;
    ImageReader* read;
} kReaders[] = {
    {".pfm", ReadPFM},
    {".psd", ReadPSD},
    {".tif", ReadTIFF},
    {".png", ReadPNG},
    {".jpg", ReadJPEG},
    {".tga", ReadTGA},
    {".exr", ReadEXR},
};

bool FloatBitMap_t::LoadSlice(const std::string& fileName, uint8_t gammaMode) {
    // Only the name itself is searched, so a folder called "old.png" doesn't decide how the files
    // in it are read.
    const std::string name = K_UnqualifiedFileName(fileName);
    // The order of the table decides, not the place in the name: "rock.tga.png" and "rock.png.tga"
    // are both read as PNG.
    const auto* reader = std::find_if(std::begin(kReaders), std::end(kReaders), [&](const auto& row) {
        return K_stristr_fast(name, row.extension) != std::string::npos;
    });
    if (reader == std::end(kReaders)) {
        Warning("Error! Unknown file type for %s\n", fileName.c_str());
        return false;
    }
    CUtlBuffer file;
    if (!g_pFullFileSystem->ReadFile(fileName.c_str(), nullptr, file)) {
        Warning("Unable to read file %s\n", fileName.c_str());
        return false;
    }
    ImageBuffer_t image;
    uint32_t channels = ALL_CHANNELS;
    if (!reader->read(file.View(), image, channels)) {
        Warning("Error loading %s\n", fileName.c_str());
        return false;
    }
    // Size and channels have to be set first, as LoadFromBuffer checks the buffer against them and
    // fills only separate channels. Its size must match exactly, so an image with gaps between its
    // rows is refused.
    Init(image.m_nWidth, image.m_nHeight, 1, channels);
    if (!LoadFromBuffer(image.m_pPixels, size_t(image.m_nStride) * image.m_nHeight, image.m_Format, gammaMode))
        return false;
    // LoadFromBuffer left green and blue untouched for this format, so they take red's values and
    // the picture becomes grey.
    if (image.m_Format == IMAGE_FORMAT_R32F) // which only gives red
        for (const int c : {1, 2})
            if (IsSeparate(c)) CopyAttrToAttr(0, c);
    return true;
}

namespace {
// The number in the name of a volume's first slice, such as the "00" of "smoke_z00.tga".
struct SliceNumber {
    size_t at = 0, digits = 0; // 0 digits: the file stands alone

    explicit SliceNumber(const std::string& name) {
        const size_t start = name.size() - K_UnqualifiedFileName(name).size(); // folders don't count
        // In "smoke_z00.tga" the mark is at 5 and the zeros end at 9, so `at` is 7 and `digits` is
        // 2.
        for (size_t mark = name.find("_z0", start); mark != std::string::npos; mark = name.find("_z0", mark + 1)) {
            const size_t end = name.find_first_not_of('0', mark + 2);
            // Zeros only count up to a '.' or '_': "smoke_z01.tga" begins no volume. At most 6
            // digits keep the number of slices within an int.
            if (end == std::string::npos || (name[end] != '.' && name[end] != '_') || end - mark - 2 > 6) continue;
            at = mark + 2, digits = end - at;
            return;
        }
    }
    std::string Name(const std::string& first, int slice) const {
        std::string name = first, number = std::to_string(slice);
        // Puts in the leading zeros first, then the number behind them: slice 3 of "smoke_z00.tga"
        // becomes "smoke_z0.tga" and then "smoke_z03.tga". The number must not have more digits
        // than there is room for, which the limit in LoadFromFile ensures.
        return name.replace(at, digits, digits - std::min(digits, number.size()), '0')
            .insert(at + digits - number.size(), number);
    }
};
} // namespace

bool FloatBitMap_t::LoadFromFile(const char* fileName, uint8_t gammaMode) {
    const std::string first = fileName;
    const SliceNumber number(first);
    // Two digits give 100, so the highest slice number is 99.
    const int limit = int(std::pow(10, number.digits)); // 1 without digits
    // The first file is taken for granted, and counting ends at the first gap: with 00, 01 and 03
    // present, the volume has two slices.
    int count = 1;
    while (count < limit && g_pFullFileSystem->FileExists(number.Name(first, count).c_str())) ++count;
    if (count == 1) return LoadSlice(first, gammaMode);

    for (int z = 0; z < count; ++z) {
        // LoadSlice sets its image up anew with a single slice, so each file is read into an image
        // of its own and then copied into the volume.
        FloatBitMap_t slice;
        if (!slice.LoadSlice(number.Name(first, z), gammaMode)) return false;
        // The first slice fixes size and channels for the whole volume; the others are measured
        // against it.
        if (z == 0) Init(slice.GetColumns(), slice.GetRows(), count, slice.GetChannelMask());
        if (slice.GetColumns() != GetColumns() || slice.GetRows() != GetRows() ||
            slice.GetChannelMask() != GetChannelMask()) {
            Warning("Error! Slice %d format %dx%dx%d Attr(%d) != previous slices of "
                    "%dx%d Attr(%d) for %s\n",
                    z,
                    slice.GetColumns(),
                    slice.GetRows(),
                    slice.GetSlices(),
                    slice.GetChannelMask(),
                    GetColumns(),
                    GetRows(),
                    GetChannelMask(),
                    fileName);
            return false;
        }
        // One copy takes a channel's whole slice, including the padding at the ends of rows. This
        // works because equal widths are padded equally.
        for (int c = 0; c < 4; ++c)
            if (IsSeparate(c))
                std::copy_n(
                    slice.RowPointer<float>(c, 0), size_t(GetPaddedColumns()) * GetRows(), RowPointer<float>(c, 0, z));
    }
    return true;
}

// --- Writing ---

bool FloatBitMap_t::WriteTGA(const char* fileName) const {
    const int width = GetColumns(), height = GetRows();
    if (width > UINT16_MAX || height > UINT16_MAX) return false; // more than the header can hold
    const bool hasAlpha = IsSeparate(3);
    CUtlBuffer file;
    // These 12 bytes, two sizes of 2 bytes and two single bytes make up the 18 bytes of a TGA
    // header.
    for (const int byte : {0, 0, 2 /* true colour */, 0, 0, 0, 0, 0, 0, 0, 0, 0}) file.PutUnsignedChar(uint8_t(byte));
    file.PutUnsignedShort(uint16_t(width));
    file.PutUnsignedShort(uint16_t(height));
    file.PutUnsignedChar(hasAlpha ? 32 : 24);
    file.PutUnsignedChar(0x20); // the top row first
    // RowToBytes writes four bytes a pixel even when alpha is dropped afterwards.
    std::vector<uint8_t> row(size_t(width) * 4);
    for (int y = 0; y < height; ++y) {
        // TGA stores blue first.
        RowToBytes(y, 0, {2, 1, 0, 3}, hasAlpha && RoundsTiesToEven(), row.data());
        // Closes the gaps left by alpha in place. Going upwards is necessary: pixel x moves from
        // 4x down to 3x and so never covers one that is still to be moved.
        if (!hasAlpha)
            for (int x = 1; x < width; ++x) std::copy_n(&row[x * 4], 3, &row[x * 3]);
        file.Put(row.data(), int64_t(width) * (hasAlpha ? 4 : 3));
    }
    return g_pFullFileSystem->WriteFile(fileName, nullptr, file);
}

bool FloatBitMap_t::WritePFM(const char* fileName) const {
    // Only an image with nothing but separate red is written as one value a pixel; any other gets
    // three, and alpha is left out.
    const int channelCount = GetChannelMask() == 1 ? 1 : 3;
    CUtlBuffer file;
    // The negative scale tells readers of PFM that the floats are little-endian.
    file.Printf("%s\n%d %d\n-1.000000\n", channelCount == 1 ? "Pf" : "PF", GetColumns(), GetRows());
    std::vector<float> row;
    for (int y = 0; y < GetRows(); ++y) {
        row.clear();
        // GetFloat also serves constant channels, so a colour without values of its own is still
        // written for each pixel.
        for (int x = 0; x < GetColumns(); ++x)
            for (int c = 0; c < channelCount; ++c) row.push_back(GetFloat(c, x, y));
        file.Put(row.data(), int64_t(row.size() * sizeof(float)));
    }
    return g_pFullFileSystem->WriteFile(fileName, nullptr, file);
}
