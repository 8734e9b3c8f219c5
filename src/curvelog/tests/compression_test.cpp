/*
 * Checks compressed Vector keys from three sides: the bytes of a small block, reads of cut and
 * altered blocks, and reads of single keys against a read of all. Each test compresses its own
 * keys with the same settings and shares nothing with the others.
 */
#include "curvelog/compression.h"

#include <gtest/gtest.h>

TEST(Compression, BlocksAreLaidOutAsDocumentsHaveThem) {
    const std::vector<Vector> keys(3, Vector(1, 2, 3));
    const CUtlBinaryBlock block = CompressChannels(keys, 128, 0.1f);
    ASSERT_EQ(block.size(), 44u);
    // Bytes 24 and 28 hold where the second and third streams begin; the first is at 32. With four
    // bytes each, they end at 44.
    EXPECT_EQ(block[24], 36);
    EXPECT_EQ(block[28], 40);
    for (const int stream : {32, 36, 40}) {
        EXPECT_EQ(block[stream], 1);
        EXPECT_EQ(block[stream + 1], 3);
    }
    // Two keys give no block at all.
    EXPECT_TRUE(CompressChannels(std::span(keys).first(2), 128, 0.1f).empty());
}

TEST(Compression, DamagedBlocksAreReadSafely) {
    std::vector<Vector> keys(300);
    for (size_t i = 0; i < keys.size(); ++i) keys[i].x = float(i * i % 100);
    const CUtlBinaryBlock block = CompressChannels(keys, 128, 0.1f);
    std::vector<Vector> read(keys.size());
    for (size_t size = 0; size < block.size(); size += 7)
        DecompressChannels(CUtlBinaryBlock(block.begin(), block.begin() + size), 0, read);
    // Nothing is compared for damaged blocks; the reads only have to come back.
    for (size_t i = 24; i < 34; ++i) {
        CUtlBinaryBlock damaged = block;
        damaged[i] = 0xff;
        DecompressChannels(damaged, 5, read);
        damaged[i] = 0;
        DecompressChannels(damaged, 5, read);
    }
    DecompressChannels(block, 0, read);
    EXPECT_NEAR(read[299].x, keys[299].x, 0.004f);
}

TEST(Compression, SingleKeysAreReadFromTheNearestPlace) {
    std::vector<Vector> keys(1000), all(1000);
    // x differs from each key to the next, while y stays at 5 for 600 keys and then runs 0, 0, 0,
    // 1, 1, 1, 2.
    for (size_t i = 0; i < keys.size(); ++i) // long and short runs
        keys[i] = {float(i * i % 100), i < 600 ? 5.0f : float(i % 7 / 3), float(i / 300)};
    const CUtlBinaryBlock whole = CompressChannels(keys, 128, 0.1f);
    // For the block cut in half, both ways of reading must still agree on the keys that are lost.
    for (const size_t size : {whole.size(), whole.size() / 2}) {
        const CUtlBinaryBlock block(whole.begin(), whole.begin() + size);
        DecompressChannels(block, 0, all);
        const std::vector<CompressedPlace_t> places = FindCompressedPlaces(block, 1000);
        for (int i = 999; i >= 0; --i) {
            Vector key;
            DecompressChannels(block, i, {&key, 1}, places);
            ASSERT_EQ(key, all[i]) << i;
        }
    }
}
