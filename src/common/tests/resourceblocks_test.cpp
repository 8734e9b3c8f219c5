/*
 * Checks the reading of blocks from resource files, the unpacking of textures, and the references
 * that a list of resource handles keeps. MakeTexture builds a texture file in memory, which the
 * tests unpack whole, damaged and cut short. The handle list test points the global resource
 * system and handle utilities at local objects that record the calls, and sets both back to null
 * before those objects end.
 */
#include "common/resourceblocks.h"

#include "common/resourcehandlelist.h"
#include "iface/globals.h"
#include "logcapture.h"
#include "morv0/buffer.h"
#include "morv0/compress.h"
#include "standin/resourcefile.h"
#include "standin/testworkspace.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

constexpr uint8_t kI8 = 3; // the format with one byte a pixel

// An 8 x 4 cube map of three mip levels, of which only the largest gains by compression.
std::string MakeTexture(bool compressed, std::string* pixels) {
    std::string data(sizeof(TextureHeader_t), '\0');
    // The extra data entry is written for both kinds of texture, but only a compressed one has an
    // offset that leads to it.
    const TextureHeader_t header{.version = 1,
                                 .flags = TextureHeader_t::CUBE_MAP,
                                 .unused = {},
                                 .width = 8,
                                 .height = 4,
                                 .count = 0,
                                 .format = kI8,
                                 .mipCount = 3,
                                 .unused2 = 0,
                                 .extraDataOffset = compressed ? 8 : 0,
                                 .extraDataCount = 1};
    std::memcpy(data.data(), &header, sizeof(header));

    std::string bits, sizes;
    // The smallest level is stored first. With six faces of one byte a pixel the levels take 6 * 2
    // * 1 = 12, 6 * 4 * 2 = 48 and 6 * 8 * 4 = 192 bytes, and each has its own letter so that a
    // mix-up shows.
    for (const int level : {2, 1, 0}) {
        const std::string plain(size_t(6) * (8 >> level) * (4 >> level), char('a' + level));
        // The two smaller levels stay plain even in a compressed texture, so the reader has to
        // tell for each level whether there is something to unpack.
        const std::string stored = compressed && level == 0 ? CompressLZ4(plain) : plain;
        const uint32_t size = uint32_t(stored.size());
        // Inserting at the front turns the order round: the sizes begin with the largest level,
        // while the bits begin with the smallest.
        sizes.insert(0, reinterpret_cast<const char*>(&size), 4);
        bits += stored;
        *pixels += plain;
    }
    // An entry of the stored sizes, which lie 8 bytes behind it.
    const uint32_t extra[] = {4, 8, 20, 1, 4};
    // The 20 in the entry is the length of its data: two words of 4 bytes and three sizes of 4
    // bytes.
    data.append(reinterpret_cast<const char*>(extra), sizeof(extra)) += sizes;
    const ResourceBlock blocks[] = {{"REFS", "x"}, {"DATA", data}};
    // The image bits follow the resource file and belong to none of its blocks.
    return WriteResourceFile(blocks) + bits;
}

TEST(ResourceBlocks, AreFoundInSoundFiles) {
    const ResourceBlock blocks[] = {{"REFS", "abc"}, {"DATA", "defg"}};
    std::string file = WriteResourceFile(blocks);
    EXPECT_EQ(GetResourceBlockData(file, "DATA"), "defg");
    EXPECT_EQ(GetResourceBlockData(file, "NONE").data(), nullptr);
    // With the last byte gone the block reaches past the end, which must give a null view and not
    // a shortened one.
    EXPECT_EQ(GetResourceBlockData(file.substr(0, file.size() - 1), "DATA").data(), nullptr);
    file[4] = 11; // the version
    EXPECT_EQ(GetResourceBlockData(file, "DATA").data(), nullptr);
}

TEST(ResourceBlocks, UnpackTexturesFromTheSmallestLevelOn) {
    for (const bool compressed : {true, false}) {
        std::string pixels;
        const std::string texture = MakeTexture(compressed, &pixels);
        EXPECT_EQ(GetTextureFaceCount(*GetTextureHeader(texture)), 6);
        EXPECT_EQ(GetTextureImageFormat(*GetTextureHeader(texture)), IMAGE_FORMAT_I8);
        CUtlBuffer out;
        EXPECT_TRUE(DecompressTextureBits(texture, &out));
        EXPECT_EQ(out.View(), pixels);
    }
}

TEST(ResourceBlocks, DamagedTexturesGiveAMessage) {
    std::string pixels;
    const std::string texture = MakeTexture(true, &pixels);
    int refused = 0;
    for (size_t i = 0; i < texture.size(); ++i) {
        // The three masks flip the lowest bit, the highest bit and all bits of a byte.
        for (const int change : {1, 0x80, 0xff}) {
            std::string damaged = texture;
            damaged[i] ^= char(change);
            LogCapture log;
            CUtlBuffer out;
            // Some damage can't be noticed, such as another value in a plain pixel, so success is
            // allowed. A refusal has to leave the buffer empty and log something.
            if (DecompressTextureBits(damaged, &out)) continue;
            ++refused;
            EXPECT_EQ(out.Size(), 0);
            EXPECT_NE(log.text, "") << i;
        }
        LogCapture log;
        CUtlBuffer out;
        // Every length short of the whole file must be refused, since the bits of the largest
        // level lie at its end.
        EXPECT_FALSE(DecompressTextureBits(texture.substr(0, i), &out)) << i;
        EXPECT_NE(log.text, "");
    }
    // Makes sure that the checks on refusals above really ran.
    EXPECT_GT(refused, 100);
}

TEST(ResourceHandleList, HoldsWhatIsLoaded) {
    // Counts up and down, so 0 at the end means that each announcement was withdrawn.
    struct Tracker : IResourceListTracker {
        int announced = 0;
        void Announce(const CResourceName&, CResourceHandleList*) override { ++announced; }
        void Withdraw(const CResourceName&, CResourceHandleList*) override { --announced; }
    } tracker;
    struct System : IResourceSystem {
        IResourceListTracker* tracker;
        ResourceBinding_t* FindResource(const char*) override { return nullptr; }
        ResourceBinding_t* FindOrLoadResource(const char*, const char*) override { return nullptr; }
        IResourceListTracker* GetResourceListTracker() override { return tracker; }
        ResourceBinding_t* GetResourceBinding(const char*) override { return nullptr; }
    } system;
    system.tracker = &tracker;
    struct Utils : IResourceHandleUtils {
        std::string calls;
        ResourceStatus_t GetStatus(const ResourceBinding_t* r) override {
            return r->data ? RESOURCE_LOADED : RESOURCE_LOADING;
        }
        uint64_t GetResourceType(const ResourceBinding_t*) override { return 0; }
        // The string of signs shows the order of the calls as well as their number.
        void RegisterReference(ResourceBinding_t*, int) override { calls += '+'; }
        void UnregisterReference(ResourceBinding_t*, int) override { calls += '-'; }
        void ReleaseResource(ResourceBinding_t*) override { calls += 'x'; }
    } utils;
    g_pResourceSystem = &system;
    g_pResourceHandleUtils = &utils;
    {
        int data;
        // Only the address of data matters: GetStatus takes a binding for loaded when its pointer
        // isn't null.
        ResourceBinding_t loaded{&data, "a.kmat", RESOURCE_REFERENCES_TRACKED, 0}, loading{nullptr, "b.kmat", 0, 0};
        CResourceHandleList list;
        ResourceBinding_t* const both[] = {&loaded, &loading};
        list.AddResources(both);
        list.AddResource(&loaded);
        EXPECT_EQ(tracker.announced, 2);
        // The loaded resource was added twice and counts two references, while the one still
        // loading has none yet.
        EXPECT_EQ(loaded.referenceCount, 2);
        EXPECT_EQ(loading.referenceCount, 0);
        list.RemoveAll();
        EXPECT_EQ(tracker.announced, 0);
        // The single release comes last, after both references are unregistered.
        EXPECT_EQ(utils.calls, "++--x");

        // Gives the list something to hold, so that its destructor has work left when the globals
        // are already null.
        list.AddResource(&loaded);
        g_pResourceSystem = nullptr;
        g_pResourceHandleUtils = nullptr;
    } // the list may end after the host
}

} // namespace
