/*
 * Checks that one picture decodes to the same pixels from many file formats, that cut or damaged
 * files are refused, that numbered files become slices of a volume, and that TGA and PFM files are
 * written byte for byte as expected. Sample pictures are read from a folder relative to the
 * working directory, while small TIFF and TGA files are built in memory so that their bytes are
 * known. Some tests put files into a TestWorkspace and load them by path through LoadFromFile;
 * others hand the bytes straight to a reader such as ReadEXR.
 */
#include "bitmap/floatbitmap.h"
#include "bitmap/readers/readers.h"
#include "morv0/logging.h"
#include "standin/testworkspace.h"

#include <cmath>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>

namespace {

std::string ReadPicture(const std::string& name) {
    // A picture that cannot be opened gives an empty string and no error here, so a wrong working
    // directory shows up later, as a load that fails.
    std::ifstream file("pictures/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

constexpr char kFolder[] = "c:/content/village/";
bool Load(FloatBitMap_t& bitmap, const std::string& name, uint8_t gammaMode = 0) {
    return bitmap.LoadFromFile((kFolder + name).c_str(), gammaMode);
}

TEST(ImageFiles, OnePictureIsTheSameInAllFormats) {
    // `channels` is the expected mask, 7 for files without alpha. `tolerance` counts steps of
    // 1/255, and is largest for the palette, where 16 colours have to stand for all.
    const struct {
        const char* name;
        uint32_t channels;
        float tolerance, alpha;
    } cases[] = {
        {"rock.png", 15, 0, 1},
        {"rock.jpg", 15, 3, 1},
        {"rock_planar.tif", 7, 0, 1},
        {"rock_16bit.tif", 7, 0, 1},
        {"rock_runs.tga", 15, 0, 1},     // the bottom row first, with packets that run across rows
        {"rock_palette.tga", 15, 48, 1}, // 16 colours
        {"rock.psd", 15, 0, 1},
        {"rock_alpha.psd", 15, 0, 0.4f},
        {"rock.exr", 15, 0.1f, 1},
        {"rock_tiles.exr", 15, 0.1f, 1},
    };
    TestWorkspace workspace{{"content/village/readme.txt", ""}};
    for (const auto& test : cases) workspace.Write(std::string("content/village/") + test.name, ReadPicture(test.name));
    FloatBitMap_t expected;
    ASSERT_TRUE(Load(expected, "rock.png"));
    ASSERT_EQ(expected.GetColumns(), 16);
    ASSERT_EQ(expected.GetRows(), 8);
    // The PNG is what the other files are measured against, so one of its pixels is tied to a
    // known number. Otherwise an error common to all readers would go unseen.
    EXPECT_NEAR(expected.GetFloat(0, 0, 0), 181 / 255.0f, 1e-6f);
    for (const auto& [name, channels, tolerance, alpha] : cases) {
        FloatBitMap_t bitmap;
        ASSERT_TRUE(Load(bitmap, name)) << name;
        ASSERT_EQ(bitmap.GetColumns(), 16) << name;
        EXPECT_EQ(bitmap.GetChannelMask(), channels) << name;
        float worst = 0;
        // Walks both axes with one counter: i = 37 is column 5 of row 2. Alpha is checked for
        // files with mask 7 too, since a channel that is not there has to read as 1.
        for (int i = 0; i < 16 * 8; ++i) {
            for (int c = 0; c < 3; ++c)
                worst = std::max(worst,
                                 std::abs(bitmap.GetFloat(c, i % 16, i / 16) - expected.GetFloat(c, i % 16, i / 16)));
            EXPECT_NEAR(bitmap.GetFloat(3, i % 16, i / 16), alpha, 1e-6f) << name;
        }
        // The difference is scaled to steps of 1/255 like the tolerance; the 0.01 leaves room for
        // rounding of floats.
        EXPECT_LE(worst * 255, tolerance + 0.01f) << name;
    }
}

TEST(ImageFiles, TheOrderOfLinesInAnExrChangesNothing) {
    for (const char* name : {"rock.exr", "rock_tiles.exr"}) {
        std::string file = ReadPicture(name);
        // An EXR attribute is its name, its type, a size of four bytes and then the value. The
        // length 24 has to be given because the text holds zeros, at which a plain C string would
        // end. `order` is thus the place of the one byte that is the value.
        const std::string_view field("lineOrder\0lineOrder\0\1\0\0\0", 24);
        const size_t order = file.find(field) + field.size();
        ImageBuffer_t expected;
        uint32_t channels = 15;
        ASSERT_TRUE(ReadEXR(file, expected, channels)) << name;
        for (const char value : {1, 2}) { // from the bottom, and none
            // Changes what the header says and leaves the blocks where they are. A reader that
            // placed rows by this byte, and not by the position that each block states, would turn
            // the picture over.
            file[order] = value;
            ImageBuffer_t image;
            ASSERT_TRUE(ReadEXR(file, image, channels)) << name;
            EXPECT_TRUE(std::equal(
                expected.m_pPixels, expected.m_pPixels + expected.m_nStride * expected.m_nHeight, image.m_pPixels))
                << name << ' ' << int(value);
        }
    }
}

// Tiff stores all values as 16-bit numbers. The fields may be given in any order, as it sorts
// them.
struct TiffField {
    uint16_t tag;
    std::vector<uint16_t> values;
};

// Four pixels in a row, without compression. A tile has 16 in each of 16 rows.
std::string Tiff(std::vector<TiffField> fields, const std::string& pixels, bool isTile = false) {
    // Puts the low byte first, as the "II" at the start of the file announces: number(258, 2)
    // gives the bytes 2 and 1.
    const auto number = [](uint64_t value, int bytes) {
        std::string text;
        for (int i = 0; i < bytes; ++i) text += char(value >> 8 * i);
        return text;
    };
    constexpr int kWidth = 256, kHeight = 257, kRows = 278, kTileWidth = 322, kTileHeight = 323;
    const uint16_t placeOfPixels = isTile ? 324 : 273, sizeOfPixels = isTile ? 325 : 279;
    // The pixels come right behind the header, which is 8 bytes long, so their place is known
    // before the directory is built. Their size has to fit into 16 bits.
    fields.insert(fields.end(), {{kWidth, {4}}, {kHeight, {1}}, {placeOfPixels, {8}}});
    fields.push_back({sizeOfPixels, {uint16_t(pixels.size())}});
    if (isTile)
        fields.insert(fields.end(), {{kTileWidth, {16}}, {kTileHeight, {16}}});
    else
        fields.push_back({kRows, {1}});
    // TIFF wants the entries of a directory in ascending order of their tags.
    std::ranges::sort(fields, {}, &TiffField::tag);
    const size_t directory = 8 + pixels.size();
    std::string entries = number(fields.size(), 2), arrays;
    for (const auto& [tag, values] : fields) {
        std::string data;
        for (const uint16_t value : values) data += number(value, 2);
        entries += number(tag, 2) + number(3 /* 16 bits */, 2) + number(values.size(), 4);
        // The arrays follow the directory: 2 bytes for the count, 12 for each entry and 4 for the
        // place of the next directory. With 4 bytes of pixels and 6 fields the directory is at 12
        // and the arrays begin at 12 + 2 + 72 + 4 = 90.
        const size_t arraysAt = directory + 2 + fields.size() * 12 + 4;
        // Up to two values fit into the entry itself, filled up with zeros to four bytes. More of
        // them go to the arrays, and the entry holds their place, which must be taken before they
        // are appended in the next line.
        entries += values.size() <= 2 ? data.append(4 - data.size(), '\0') : number(arraysAt + arrays.size(), 4);
        if (values.size() > 2) arrays += data;
    }
    return std::string("II*\0", 4) + number(directory, 4) + pixels + entries + number(0, 4) + arrays;
}

TEST(ImageFiles, TiffsShowTheSameColoursWhateverTheirNumbersMean) {
    constexpr int kBits = 258, kColors = 262, kSamples = 277, kPalette = 320, kNumbers = 339;
    enum { WHITE_IS_ZERO, BLACK_IS_ZERO, RGB, PALETTE, CMYK = 5 };
    // A TIFF palette holds 256 reds, then 256 greens, then 256 blues. Entry 7 therefore has its
    // green at 256 + 7, and 0x8080 of 0xFFFF comes out as 128 of 255.
    std::vector<uint16_t> palette(3 * 256);
    palette[7] = 0xFFFF, palette[256 + 7] = 0x8080; // orange
    const std::string greys("\0\x40\x80\xFF", 4);
    // Colours are given on a scale of 0 to 255. Inks take light away: cyan 0, magenta 0x7F and
    // yellow 0xFF leave 255, 128 and 0, and full black leaves nothing. The tile is filled up to 16
    // * 16 * 2 = 512 bytes, of which the first four pixels are looked at.
    const struct {
        const char* what;
        std::string file;
        float colors[4][3];
    } cases[] = {
        {"grey without what is usual",
         Tiff({{kBits, {8}}}, greys),
         {{0, 0, 0}, {64, 64, 64}, {128, 128, 128}, {255, 255, 255}}},
        {"white is 0",
         Tiff({{kBits, {8}}, {kColors, {WHITE_IS_ZERO}}}, greys),
         {{255, 255, 255}, {191, 191, 191}, {127, 127, 127}, {0, 0, 0}}},
        {"white is 0, in 16 bits",
         Tiff({{kBits, {16}}, {kColors, {WHITE_IS_ZERO}}}, std::string("\0\0\xFF\xFF\0\0\xFF\xFF", 8)),
         {{255, 255, 255}, {0, 0, 0}, {255, 255, 255}, {0, 0, 0}}},
        {"a tile of 16 bits",
         Tiff({{kBits, {16}}}, std::string("\0\0\x40\x40\x80\x80\xFF\xFF", 8).append(504, '\0'), true),
         {{0, 0, 0}, {64, 64, 64}, {128, 128, 128}, {255, 255, 255}}},
        {"floats",
         Tiff({{kBits, {32}}, {kNumbers, {3}}}, std::string("\0\0\0\0\0\0\x80\x3E\0\0\0\x3F\0\0\x80\x3F", 16)),
         {{0, 0, 0}, {63.75f, 63.75f, 63.75f}, {127.5f, 127.5f, 127.5f}, {255, 255, 255}}},
        {"a palette",
         Tiff({{kBits, {8}}, {kColors, {PALETTE}}, {kPalette, palette}}, std::string("\7\0\7\0", 4)),
         {{255, 128, 0}, {0, 0, 0}, {255, 128, 0}, {0, 0, 0}}},
        {"inks",
         Tiff({{kBits, {8, 8, 8, 8}}, {kColors, {CMYK}}, {kSamples, {4}}},
              std::string("\0\x7F\xFF\0\0\0\0\0\0\0\0\xFF\xFF\xFF\0\0", 16)),
         {{255, 128, 0}, {255, 255, 255}, {0, 0, 0}, {0, 0, 255}}},
    };
    TestWorkspace workspace{{"content/village/readme.txt", ""}};
    for (const auto& [what, file, colors] : cases) {
        workspace.Write("content/village/a.tif", file);
        FloatBitMap_t bitmap;
        ASSERT_TRUE(Load(bitmap, "a.tif")) << what;
        EXPECT_EQ(bitmap.GetChannelMask(), 7u) << what;
        for (int x = 0; x < 4; ++x)
            for (int c = 0; c < 3; ++c) EXPECT_NEAR(bitmap.GetFloat(c, x, 0) * 255, colors[x][c], 0.01f) << what << x;
    }
    ImageBuffer_t image;
    uint32_t channels = 15;
    // Four pixels of four inks with two bytes each make 32, so the file is complete and is refused
    // for its depth alone.
    const std::string inks =
        Tiff({{kBits, {16, 16, 16, 16}}, {kColors, {CMYK}}, {kSamples, {4}}}, std::string(32, '\0'));
    EXPECT_FALSE(ReadTIFF(inks, image, channels)) << "of 16 bits";
}

TEST(ImageFiles, WhatIsCutShortIsRefused) {
    const struct {
        const char* name;
        ImageReader* read;
        int spare; // bytes at the end without pixels
    } cases[] = {
        {"rock.png", ReadPNG, 16},
        {"rock.jpg", ReadJPEG, 0},
        {"rock_planar.tif", ReadTIFF, 64},
        {"rock_runs.tga", ReadTGA, 0},
        {"rock.psd", ReadPSD, 1},
        {"rock_palette.tga", ReadTGA, 0},
        {"rock.exr", ReadEXR, 0},
    };
    LoggingSystem_PushLoggingState();
    for (const auto& [name, read, spare] : cases) {
        const std::string file = ReadPicture(name);
        // Tries all lengths from nothing to the whole file. The whole one must be read, or a
        // reader that refuses everything would pass.
        for (size_t size = 0; size <= file.size(); ++size) {
            ImageBuffer_t image;
            uint32_t channels = 15;
            const std::string cut = file.substr(0, size); // so that a sanitizer sees its end
            const bool isRead = read(cut, image, channels);
            // A cut that touches no more than the spare bytes may be read or refused. For the PSD
            // that is the one length that is a single byte short.
            if (size < file.size() && size + spare >= file.size()) continue;
            EXPECT_EQ(isRead, size == file.size()) << name << " of " << size << " bytes";
        }
    }
    LoggingSystem_PopLoggingState();
}

TEST(ImageFiles, DamagedFilesAreRefused) {
    // Overwrites what stands so far behind the text.
    const auto altered = [](const std::string& name, const std::string& text, size_t offset, std::string_view bytes) {
        std::string file = ReadPicture(name);
        const size_t at = file.find(text);
        EXPECT_NE(at, std::string::npos) << name;
        return file.replace(at + text.size() + offset, bytes.size(), bytes);
    };
    // Compression 4 is PIZ, which stores the used part of a table of bits after its first and last
    // index. 0 and 0x1FFF claim all 8192 bytes. The position 0x181 belongs to this very picture
    // and has to be found again if rock.exr is replaced.
    std::string withTableBeyondEnd =
        altered("rock.exr", std::string("compression\0compression\0\1\0\0\0", 28), 0, "\4");
    withTableBeyondEnd.replace(0x181, 4, "\0\0\xff\x1f", 4); // its first and last place
    // The offsets step over the zero behind a type's name and the size of four bytes. In "box2i" 9
    // is the upper edge, set to the lowest 32-bit number so that the height overflows. In
    // "tiledesc" 1 is the attribute's size, 5 the width of a tile, and 15 lies behind the
    // attribute and the end of the header, where the places of the tiles begin.
    const struct {
        const char* what;
        ImageReader* read;
        std::string file;
    } cases[] = {
        {"a comment that never comes", ReadJPEG, std::string("\xFF\xD8\xFF\xFE\x10\x00", 6)},
        {"a height beyond all numbers", ReadEXR, altered("rock.exr", "box2i", 9, std::string_view("\0\0\0\x80", 4))},
        {"tiles without a place", ReadEXR, altered("rock_tiles.exr", "tiledesc", 15, std::string(8, '\0'))},
        {"half of what tiles are", ReadEXR, altered("rock_tiles.exr", "tiledesc", 1, std::string("\4\0\0\0", 4))},
        {"a table beyond the file", ReadEXR, withTableBeyondEnd},
        {"tiles without a size", ReadEXR, altered("rock_tiles.exr", "tiledesc", 5, std::string(4, '\0'))},
    };
    LoggingSystem_PushLoggingState();
    for (const auto& [what, read, file] : cases) {
        ImageBuffer_t image;
        uint32_t channels = 15;
        EXPECT_FALSE(read(file, image, channels)) << what;
    }
    LoggingSystem_PopLoggingState();
}

// The header and pixels of an uncompressed TGA with the top row first.
std::string Tga(int width, int height, int bits, const std::string& pixels) {
    // Sets the low bytes of width and height alone, so neither may exceed 255. Pixels are blue,
    // green, red: the bytes 0, 0, 0xFF are red.
    std::string file(18, '\0');
    file[2] = 2, file[12] = char(width), file[14] = char(height), file[16] = char(bits), file[17] = 0x20;
    return file + pixels;
}

TEST(ImageFiles, NumberedFilesAreTheSlicesOfAVolume) {
    const std::string red = Tga(1, 1, 24, std::string("\0\0\xFF", 3)), blue = Tga(1, 1, 24, std::string("\xFF\0\0", 3));
    // The smoke has no number 02, so its volume ends after two slices and 03 is left out. The
    // second bad slice is two pixels wide where the first has one. In the zoom folders the number
    // is in the folder's name and must not start a series.
    TestWorkspace workspace{{"content/village/smoke_z00.tga", red},
                            {"content/village/smoke_z01.tga", blue},
                            {"content/village/smoke_z03.tga", blue},
                            {"content/village/alone_z0.tga", red},
                            {"content/village/bad_z0.tga", red},
                            {"content/village/bad_z1.tga", Tga(2, 1, 24, "abcdef")},
                            {"content/village/old.png/rock.TGA", red},
                            {"content/village/zoom_z0_/rock.tga", red},
                            {"content/village/zoom_z1_/rock.tga", blue}};
    FloatBitMap_t bitmap;
    ASSERT_TRUE(Load(bitmap, "smoke_z00.tga"));
    EXPECT_EQ(bitmap.GetSlices(), 2);
    EXPECT_EQ(bitmap.GetFloat(0, 0, 0, 0), 1);
    EXPECT_EQ(bitmap.GetFloat(2, 0, 0, 1), 1);
    ASSERT_TRUE(Load(bitmap, "alone_z0.tga"));
    EXPECT_EQ(bitmap.GetSlices(), 1);
    EXPECT_TRUE(Load(bitmap, "old.png/rock.TGA")) << "the folder's name says nothing about the file";
    ASSERT_TRUE(Load(bitmap, "zoom_z0_/rock.tga"));
    EXPECT_EQ(bitmap.GetSlices(), 1);

    LoggingSystem_PushLoggingState();
    EXPECT_FALSE(Load(bitmap, "bad_z0.tga"));
    EXPECT_FALSE(Load(bitmap, "missing.tga"));
    EXPECT_FALSE(Load(bitmap, "rock.gif"));
    LoggingSystem_PopLoggingState();
}

TEST(ImageFiles, WritesTgaAndPfm) {
    TestWorkspace workspace{{"content/village/readme.txt", ""}};
    FloatBitMap_t bitmap(2, 1, 1, 7);
    bitmap.Clear(1, 0.5f, -0.2f, 1);
    ASSERT_TRUE(bitmap.WriteTGA("c:/content/village/a.tga"));
    // Blue comes first: -0.2 is clamped to 0, green 0.5 becomes 0x80 and red 0xFF.
    EXPECT_EQ(workspace.Read("content/village/a.tga"), Tga(2, 1, 24, std::string("\0\x80\xFF\0\x80\xFF", 6)));
    ASSERT_TRUE(bitmap.WritePFM("c:/content/village/a.pfm"));
    FloatBitMap_t loaded;
    // Gamma mode 2 would clamp -0.2 to 0, so finding it again shows that a PFM is loaded without
    // the conversion.
    ASSERT_TRUE(Load(loaded, "a.pfm", 2));
    EXPECT_EQ(loaded.GetChannelMask(), 7u);
    EXPECT_EQ(loaded.GetFloat(2, 1, 0), -0.2f) << "floats stay as they are";

    // A TGA keeps its width in 16 bits, so 65536 is the first that it cannot state.
    FloatBitMap_t withAlpha(1, 1, 1, 15), grey(1, 1, 1, 1), wide(65536, 1, 1, 1);
    withAlpha.Clear(0, 0, 0, 1);
    ASSERT_TRUE(withAlpha.WriteTGA("c:/content/village/a.tga"));
    EXPECT_EQ(workspace.Read("content/village/a.tga"), Tga(1, 1, 32, std::string("\0\0\0\xFF", 4)));
    grey.FillChannel(0, 1);
    ASSERT_TRUE(grey.WritePFM("c:/content/village/a.pfm"));
    // "Pf" stands for a single channel, and the negative scale says that the floats have their low
    // byte first.
    EXPECT_EQ(workspace.Read("content/village/a.pfm"), std::string("Pf\n1 1\n-1.000000\n\0\0\x80\x3F", 21));
    EXPECT_FALSE(wide.WriteTGA("c:/content/village/a.tga"));
    EXPECT_FALSE(grey.WriteTGA("c:/../a.tga"));
}

} // namespace
