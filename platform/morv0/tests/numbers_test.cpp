/*
 * Pins down numeric code whose exact results matter: seeded random numbers, a search tree over
 * points, decompression to a known size and a few math functions. Streams with fixed seeds also
 * supply the points and boxes for the tree, so each run sees the same data. The tree is compared
 * with a plain scan, and the decompressors with the text that went in.
 */
#include "morv0/compress.h"
#include "morv0/kdtree.h"
#include "morv0/mathfn.h"
#include "morv0/random.h"

#include <gtest/gtest.h>
#include <limits>
#include <zstd.h>

TEST(Random, IsAFunctionOfTheSeed) {
    // Stored results depend on these numbers.
    CUniformRandomStreamImpl stream(16);
    std::vector<int> drawn;
    for (int i = 0; i < 6; ++i) drawn.push_back(stream.RandomInt(1, 1000));
    EXPECT_EQ(drawn, (std::vector{367, 80, 849, 591, 644, 231}));
    // This value also depends on the six draws before it, since they moved the stream on.
    EXPECT_FLOAT_EQ(stream.RandomFloat(0.7f, 1.0f), 0.812112f);

    RandomSeed(16);
    EXPECT_EQ(RandomInt(1, 1000), drawn[0]);
}

TEST(Random, BothBoundsAreDrawnAndNothingBeyond) {
    CUniformRandomStreamImpl stream(-5);
    int counts[3] = {};
    // Adding 1 turns -1, 0 and 1 into the indexes 0, 1 and 2.
    for (int i = 0; i < 3000; ++i) ++counts[stream.RandomInt(-1, 1) + 1];
    // 3000 draws over three values give about 1000 each with a standard deviation near 26, so 150
    // leaves ample room.
    for (int count : counts) EXPECT_NEAR(count, 1000, 150);
    constexpr int kMin = std::numeric_limits<int>::min(), kMax = std::numeric_limits<int>::max();
    bool hasNegative = false, hasPositive = false;
    // The full range holds 2^32 values, a count that wraps to 0 in 32 bits. The conditional picks
    // the flag to set.
    for (int i = 0; i < 100; ++i) (stream.RandomInt(kMin, kMax) < 0 ? hasNegative : hasPositive) = true;
    EXPECT_TRUE(hasNegative && hasPositive);
    EXPECT_EQ(stream.RandomInt(7, 7), 7);
}

TEST(KDTree, FindsEveryPointOfTheClosedBoxInOrder) {
    constexpr int kCount = 3000, kStride = 4;
    CUniformRandomStreamImpl stream(1);
    std::vector<float> points(kCount * kStride);
    for (float& value : points) value = float(stream.RandomInt(0, 12)); // many equal coordinates
    // Makes the second coordinate of point 40 NaN. Comparisons with NaN are false, so the scan
    // below puts the point in no box, and the tree must agree.
    points[40 * kStride + 1] = std::numeric_limits<float>::quiet_NaN();
    CVertexKDTree tree;
    tree.BuildMidpoint(points.data(), kCount, kStride);
    for (int i = 0; i < 100; ++i) {
        float mins[3], maxs[3];
        for (int axis = 0; axis < 3; ++axis) {
            mins[axis] = float(stream.RandomInt(0, 12));
            // The sides may have length 0, and whole numbers often place points exactly on a face,
            // which counts as inside.
            maxs[axis] = mins[axis] + float(stream.RandomInt(0, 4));
        }
        std::vector<int> expected;
        for (int p = 0; p < kCount; ++p) {
            const float* v = &points[p * kStride];
            if (v[0] >= mins[0] && v[0] <= maxs[0] && v[1] >= mins[1] && v[1] <= maxs[1] && v[2] >= mins[2] &&
                v[2] <= maxs[2])
                expected.push_back(p);
        }
        // The scan collects indexes in ascending order, and the vectors are compared with their
        // order, so the tree has to return sorted indexes.
        ASSERT_EQ(tree.FindVertsInBox(mins, maxs), expected);
    }
    // The results are indexes into the whole point array, not positions in the subset, and come
    // sorted although 7 is given first.
    const int subset[] = {7, 3};
    tree.BuildMidpointFromVertexSubSet(points.data(), kStride, subset);
    const float everything[2][3] = {{0, 0, 0}, {12, 12, 12}};
    EXPECT_EQ(tree.FindVertsInBox(everything[0], everything[1]), (std::vector{3, 7}));
}

TEST(Compress, DamagedBlocksGiveNothing) {
    std::string text;
    for (int i = 0; i < 500; ++i) text += "corner " + std::to_string(i % 50);
    std::string lz4 = CompressLZ4(text), zstd(ZSTD_compressBound(text.size()), '\0');
    zstd.resize(ZSTD_compress(zstd.data(), zstd.size(), text.data(), text.size(), 3));
    EXPECT_LT(lz4.size(), text.size() / 4);
    EXPECT_EQ(DecompressLZ4(lz4, text.size()), text);
    EXPECT_EQ(DecompressZSTD(zstd, text.size()), text);
    // Empty text is a valid result, distinct from the missing value that a failure gives.
    EXPECT_EQ(DecompressLZ4(CompressLZ4(""), 0), "");
    // One byte too few must give nothing, not a text cut short.
    EXPECT_FALSE(DecompressLZ4(lz4, text.size() - 1));
    // A claimed size of 1 TiB must also come back as nothing, not as an exception from a failed
    // allocation.
    EXPECT_FALSE(DecompressLZ4(lz4, size_t(1) << 40));
    EXPECT_FALSE(DecompressLZ4(lz4.substr(0, lz4.size() / 2), text.size()));
    EXPECT_FALSE(DecompressZSTD(zstd.substr(0, zstd.size() / 2), text.size()));
    EXPECT_FALSE(DecompressZSTD(zstd, size_t(1) << 40));
    // A block may keep its unpacked size to itself.
    std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(), &ZSTD_freeCCtx);
    // Leaves the size out of the frame header, so only the caller's number is known.
    // ZSTD_compress2 is used because it honours the parameters set on the context.
    ZSTD_CCtx_setParameter(context.get(), ZSTD_c_contentSizeFlag, 0);
    zstd.resize(ZSTD_compressBound(text.size()));
    zstd.resize(ZSTD_compress2(context.get(), zstd.data(), zstd.size(), text.data(), text.size()));
    EXPECT_EQ(DecompressZSTD(zstd, text.size()), text);
    EXPECT_FALSE(DecompressZSTD(zstd, size_t(1) << 50));
}

TEST(MathFunctions, DetailsThatCallersRelyOn) {
    // The remainder keeps the sign of the dividend: -370 = -1 * 360 - 10.
    EXPECT_EQ(K_fmodf(-370, 360), -10);
    // Halves go away from zero, where rounding to even would give -2.
    EXPECT_EQ(K_roundf(-2.5f), -3);
    int exponent = 0;
    // The fraction lies between 0.5 and 1 in size: -6 = -0.75 * 2^3.
    EXPECT_EQ(K_frexpf(-6, &exponent), -0.75f);
    EXPECT_EQ(exponent, 3);
    float sine = 0, cosine = 0;
    K_sincosf(0, &sine, &cosine);
    EXPECT_EQ(sine, 0);
    EXPECT_EQ(cosine, 1);
}
