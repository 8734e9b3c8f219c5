/*
 * Builds search databases and quantizers from small tables of floats and checks what a search
 * finds. Samples makes a noisy curve as input, and Find searches with weights of 1 and open
 * bounds, so that tests which care about neither stay short. Codes are lossy once there are many
 * samples, so those tests allow a tolerance, while tests with a handful of samples expect exact
 * numbers. The later tests save, copy and damage a built database, which must answer the same as
 * before or fail IsValid.
 */
#include "common/tests/logcapture.h"

#include "animgraph/convars.h"
#include "animgraph/motionmatching/searchdb.h"
#include "iface/globals.h"
#include "morv0/random.h"
#include "schemalib/serialize.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

extern const std::span<const ConVarRow> g_AnimGraphConVars;

namespace {

// As long as the largest feature count, so that Find can cut them to the length of whatever query
// it gets.
const std::vector<float> kNoLower(kMaxFeatures, -FLT_MAX), kNoUpper(kMaxFeatures, FLT_MAX), kOnes(kMaxFeatures, 1);

struct Samples {
    static constexpr int kDimensions = 8;
    std::vector<float> features;
    std::vector<bool> unselectable;

    explicit Samples(int count) { // a curve through space; every tenth sample is unselectable
        // A fixed seed makes the curve the same in each run, which the tolerances in the tests
        // rely on. Samples(300) is then also the beginning of Samples(2000).
        RandomSeed(1);
        for (int i = 0; i < count; ++i) {
            for (int d = 0; d < kDimensions; ++d)
                features.push_back(std::sin(float(i) * 0.05f * float(d + 1)) * 3 + RandomFloat(-0.1f, 0.1f));
            // Samples 3, 13, 23 and so on: they are stored and can be decoded, but a search must
            // not return them.
            unselectable.push_back(i % 10 == 3);
        }
    }
    FeatureView Row(int sample) const {
        return FeatureView(features).subspan(size_t(sample) * kDimensions, kDimensions);
    }
    // The root of the summed squares, unweighted. The database reports its distances without the
    // root, so the two can't be compared directly.
    float GetDistance(FeatureView a, FeatureView b) const {
        float sum = 0;
        for (int d = 0; d < kDimensions; ++d) sum += (a[d] - b[d]) * (a[d] - b[d]);
        return std::sqrt(sum);
    }
};

MotionSearchResult_t Find(const CMotionSearchDB& database, FeatureView query) {
    const size_t count = query.size();
    return database.FindNearestSample(
        query, FeatureView(kOnes).first(count), FeatureView(kNoLower).first(count), FeatureView(kNoUpper).first(count));
}

} // namespace

TEST(ProductQuantizer, PiecesShareTheDimensionsInBlocksOfFour) {
    const std::vector<float> first(64, 0), second(64, 5);
    // Dimensions are dealt out in blocks of four to at most eight pieces, and the first pieces
    // take what is over. 36 dimensions are nine blocks, so the first piece gets two of them; 40
    // are ten, so the first two do.
    const std::pair<int, std::vector<int>> cases[] = {{4, {4}},
                                                      {24, {4, 4, 4, 4, 4, 4}},
                                                      {36, {8, 4, 4, 4, 4, 4, 4, 4}},
                                                      {40, {8, 8, 4, 4, 4, 4, 4, 4}},
                                                      {64, {8, 8, 8, 8, 8, 8, 8, 8}}};
    for (const auto& [dimensions, widths] : cases) {
        CProductQuantizer quantizer;
        const FeatureView vectors[] = {FeatureView(first).first(dimensions), FeatureView(second).first(dimensions)};
        quantizer.Train(dimensions, 32, vectors);
        std::vector<int> found;
        for (const CVectorQuantizer& piece : quantizer.m_subQuantizers) found.push_back(piece.m_nDimensions);
        EXPECT_EQ(found, widths);
        std::vector<float> decoded(dimensions);
        // The output starts at 0, so what is added to it is the whole decoded vector. Two
        // different training vectors must come back without loss: 5 in each dimension.
        quantizer.AddDecoded(quantizer.Encode(vectors[1]), decoded);
        EXPECT_THAT(decoded, testing::Each(5)) << dimensions;
    }
}

TEST(VectorQuantizer, TheNearestCentroidInTheBoundsIsFound) {
    CVectorQuantizer quantizer;
    quantizer.m_nCentroids = 3;
    quantizer.m_nDimensions = 2;
    // Three centroids of two numbers each, one after the other: (0, 0), (4, 0) and (0, 3).
    quantizer.m_centroidVectors = {0, 0, 4, 0, 0, 3};
    struct Case {
        std::vector<float> query, weights, lower, upper;
        int nearest;
    } cases[] = {
        {{2, 0}, {1, 1}, {-9, -9}, {9, 9}, 0}, // as far from both: the first
        {{2, 0}, {1, 1}, {1, -9}, {9, 9}, 1},
        {{1, 2}, {1, 0}, {-9, -9}, {9, 9}, 0}, // only x counts
        {{1, 2}, {1, 1}, {-9, -9}, {9, 9}, 2},
        {{1, 2}, {1, 1}, {5, 5}, {9, 9}, -1},
    };
    // For (1, 2) with equal weights the squared distances are 5, 13 and 2, so centroid 2 wins;
    // with y ignored they are 1, 9 and 1, and the first of the equal ones does. A lower bound of 1
    // on x rules out centroids 0 and 2 for the query (2, 0). When no centroid lies within the
    // bounds the answer is -1.
    for (const Case& c : cases)
        EXPECT_EQ(quantizer.FindNearestCentroidInBounds(c.query, c.weights, c.lower, c.upper), c.nearest);
}

TEST(VectorQuantizer, OfNearlyEqualVectorsTheFirstIsKept) {
    // Row 2 is 0.03 from row 0 and goes, row 3 is 0.04 from it and stays, and row 4 repeats row 1.
    const std::vector<float> rows[] = {{1, 1}, {5, 5}, {1.03f, 1}, {1, 1.04f}, {5, 5}};
    std::vector<FeatureView> vectors(std::begin(rows), std::end(rows));
    RemoveDuplicateVectors(vectors);
    ASSERT_EQ(vectors.size(), 3u);
    // Comparing addresses shows that the views that stay still point at the caller's rows, in
    // their old order.
    EXPECT_EQ(vectors[0].data(), rows[0].data());
    EXPECT_EQ(vectors[1].data(), rows[1].data());
    EXPECT_EQ(vectors[2].data(), rows[3].data());
}

TEST(MotionSearchDB, ASampleFindsItselfOrOneNearby) {
    const Samples samples(2000);
    CMotionSearchDB database;
    ASSERT_TRUE(database.Build(samples.features, Samples::kDimensions, samples.unselectable));
    EXPECT_TRUE(database.IsValid(Samples::kDimensions));
    std::vector<float> decoded(Samples::kDimensions);
    for (int i = 0; i < 2000; ++i) {
        database.DecodeSample(i, decoded);
        // Decoding gives an approximation, so only closeness is asked for. This holds for
        // unselectable samples too, as they also have codes.
        EXPECT_LT(samples.GetDistance(decoded, samples.Row(i)), 1.5f) << i;
        // The query may itself be an unselectable sample, and then a selectable neighbour has to
        // be found instead.
        const int found = Find(database, samples.Row(i)).m_nSample;
        if (found < 0) continue; // a cluster of unselectable samples
        EXPECT_FALSE(samples.unselectable[found]);
        EXPECT_LT(samples.GetDistance(samples.Row(found), samples.Row(i)), 2.5f) << i;
    }
}

TEST(MotionSearchDB, FewSamplesAreStoredExactly) {
    // Four samples of four numbers. Samples 1 and 3 are equal, but 3 is unselectable, so the
    // search for (10, 0, 0, 0) has to answer 1.
    const std::vector<float> features = {0, 0, 0, 0, 10, 0, 0, 0, 0, 20, 0, 0, 10, 0, 0, 0};
    CMotionSearchDB database;
    ASSERT_TRUE(database.Build(features, 4, {false, false, false, true}));
    EXPECT_EQ(database.m_codeIndices[0].GetLevelCount(), 1);
    EXPECT_EQ(database.m_codeIndices[3].m_nIndex, database.m_codeIndices[1].m_nIndex + 1); // after the selectable one
    const MotionSearchResult_t found = Find(database, FeatureView(features).subspan(4, 4));
    EXPECT_EQ(found.m_nSample, 1);
    EXPECT_EQ(found.m_flDistance, 0);
    // The nearest is sample 2 at (0, 20, 0, 0), off by 1 in two dimensions: 1 + 1 = 2, so the
    // distance is the squared one.
    EXPECT_EQ(Find(database, std::vector<float>{1, 19, 0, 0}).m_flDistance, 2);
}

TEST(MotionSearchDB, BoundsAreThoseOfTheSamples) {
    const Samples samples(2000);
    CMotionSearchDB database;
    ASSERT_TRUE(database.Build(samples.features, Samples::kDimensions, samples.unselectable));
    const std::vector<float> weights(Samples::kDimensions, 1), query(Samples::kDimensions);
    for (float bound : {-2.0f, 0.0f, 1.0f, 2.0f}) {
        std::vector<float> lower(Samples::kDimensions, -FLT_MAX), upper(Samples::kDimensions, FLT_MAX);
        lower[1] = bound;
        // Dimension 1 swings between about -3 and 3, so each of the four windows has samples in
        // it.
        upper[1] = bound + 1.5f;
        const MotionSearchResult_t found = database.FindNearestSample(query, weights, lower, upper);
        ASSERT_GE(found.m_nSample, 0);
        EXPECT_LT(found.m_flDistance, 100);
        // The window reaches 0.75 to either side of its middle. The other 0.5 is allowed because a
        // sample's own value may lie a little outside when its code lies inside.
        EXPECT_NEAR(samples.Row(found.m_nSample)[1], bound + 0.75f, 1.25f);
    }
}

TEST(MotionSearchDB, FindsTheFewThatPassHoweverFarTheyAre) {
    constexpr int kGoal = 3;
    Samples samples(2000);
    // Five samples, 7, 407, 807, 1207 and 1607, get 40 in the goal dimension and the others 0.
    // None of the five is unselectable, since those end in 3.
    for (int i = 0; i < 2000; ++i) samples.features[size_t(i * Samples::kDimensions + kGoal)] = i % 400 == 7 ? 40 : 0;
    CMotionSearchDB database;
    ASSERT_TRUE(database.Build(samples.features, Samples::kDimensions, samples.unselectable));
    const std::vector<float> weights(Samples::kDimensions, 1);
    std::vector<float> lower(Samples::kDimensions, -FLT_MAX), upper(Samples::kDimensions, FLT_MAX);
    lower[kGoal] = 30;
    for (int i = 0; i < 2000; i += 50) {
        const int found = database.FindNearestSample(samples.Row(i), weights, lower, upper).m_nSample;
        // This also fails when nothing is found, as -1 % 400 is -1.
        EXPECT_EQ(found % 400, 7) << i;
    }
    // Above the 40 of the five samples, so that no sample passes.
    lower[kGoal] = 60;
    EXPECT_EQ(database.FindNearestSample(samples.Row(0), weights, lower, upper).m_nSample, -1);
}

TEST(MotionSearchDB, NothingIsBuiltFromWhatItCannotHold) {
    CMotionSearchDB database;
    const std::vector<float> features(12 * 6, 1);
    // 72 numbers do make 12 samples of 6, but 6 isn't a multiple of four.
    EXPECT_FALSE(database.Build(features, 6, std::vector<bool>(12)));
    // With 4 dimensions the same numbers make 18 samples, and 12 flags don't match that.
    EXPECT_FALSE(database.Build(features, 4, std::vector<bool>(12)));
    // Having nothing to choose from isn't a failure: Build returns true and leaves the database
    // empty, as it does for no samples at all.
    EXPECT_TRUE(database.Build(features, 4, std::vector<bool>(18, true))); // nothing may be chosen
    EXPECT_TRUE(database.IsEmpty());
    EXPECT_TRUE(database.Build({}, 4, {}));
    EXPECT_TRUE(database.IsEmpty());
}

TEST(MotionSearchDB, DocumentsAndCopiesHoldAllOfIt) {
    const Samples samples(300);
    CMotionSearchDB database, loaded;
    ASSERT_TRUE(database.Build(samples.features, Samples::kDimensions, samples.unselectable));
    KeyValues3 stored;
    SaveObject(database, stored);
    LoadObject(loaded, stored);
    const CMotionSearchDB copy = loaded;
    // The copy has to own its data, so what it was copied from is emptied before the searches.
    loaded = {};
    for (int i = 0; i < 300; ++i) {
        const MotionSearchResult_t expected = Find(database, samples.Row(i)), found = Find(copy, samples.Row(i));
        EXPECT_EQ(found.m_nSample, expected.m_nSample);
        // Compared exactly: saving and loading may not round a centroid or a code.
        EXPECT_EQ(found.m_flDistance, expected.m_flDistance);
    }
}

TEST(MotionSearchDB, TheConsoleCanAskForTheErrorOfTheCodes) {
    TestWorkspace workspace({});
    RegisterConVars(*g_pCVar, g_AnimGraphConVars, 0);
    const bool on = true;
    memcpy(animgraph_motionmatching_print_compressionstats.m_pData->values, &on, sizeof on);
    LogCapture log;
    CMotionSearchDB database;
    // The selectable samples 1 and 9 are stored exactly. The unselectable 3 is coded by the nearer
    // of them, 1, so it is off by 2; its square, 4, over the twelve numbers of all three samples
    // gives 0.333333.
    database.Build(std::vector<float>{1, 0, 0, 0, 9, 0, 0, 0, 3, 0, 0, 0}, 4, {false, false, true});
    EXPECT_THAT(log.text, testing::HasSubstr("Samples: 3  Dimensions: 4\nSelectable:  MSE: 0  Max Error: 0\n"));
    EXPECT_THAT(log.text, testing::HasSubstr("UnSelectable:  MSE: 0.333333  Max Error: 2\n"));
    UnregisterConVars(g_pCVar, g_AnimGraphConVars);
}

TEST(MotionSearchDB, DamagedOnesAreFoundOut) {
    const Samples samples(300);
    CMotionSearchDB good;
    ASSERT_TRUE(good.Build(samples.features, Samples::kDimensions, samples.unselectable));
    EXPECT_FALSE(good.IsValid(12));
    // Each one breaks a single part: a sample's code, the number of codes, the tree, the size of a
    // centroid table, or the pieces of the residual quantizer.
    const std::function<void(CMotionSearchDB&)> damages[] = {
        [](CMotionSearchDB& database) { database.m_codeIndices[7].m_nIndex |= 0xffff; },
        [](CMotionSearchDB& database) { database.m_codeIndices[7].m_nIndex = 0; },
        [](CMotionSearchDB& database) { database.m_codeIndices.pop_back(); },
        [](CMotionSearchDB& database) { database.m_rootNode.m_children.pop_back(); },
        [](CMotionSearchDB& database) { database.m_rootNode.m_quantizer.m_centroidVectors.pop_back(); },
        [](CMotionSearchDB& database) { database.m_residualQuantizer.m_subQuantizers.pop_back(); },
        [](CMotionSearchDB& database) { database.m_residualQuantizer.m_subQuantizers[0].m_nCentroids = 1000; },
    };
    for (const auto& damage : damages) {
        // A fresh copy each time, so that one damage can't hide that another goes unnoticed.
        CMotionSearchDB database = good;
        damage(database);
        EXPECT_FALSE(database.IsValid(Samples::kDimensions)) << &damage - damages;
    }
}

TEST(SampleCode, IsStoredInEightBytesOrAsNumbers) {
    SampleCode code;
    KeyValues3 numbers;
    numbers.SetToEmptyArray();
    // 260 doesn't fit in a byte and is kept as 260 - 256 = 4. The six numbers that aren't given
    // become 0.
    for (int value : {3, 260}) numbers.ArrayAddToTail()->SetInt(value);
    KeyValues3 stored;
    *stored.FindOrCreateMember("m_subCode") = numbers;
    LoadObject(code, stored);
    EXPECT_THAT(code.m_subCode.m_Centroids, ElementsAre(3, 4, 0, 0, 0, 0, 0, 0));
    // Saves over the array that was loaded, which must be replaced by the blob of eight bytes.
    SaveObject(code, stored);
    EXPECT_EQ(stored.FindMember("m_subCode")->GetBinaryBlobSize(), 8u);
}
