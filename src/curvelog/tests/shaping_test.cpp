/*
 * Checks the edits that reshape the keys of a layer: filters, interpolation, spacing, blending in
 * samples and Bezier ramps. Most tests build a layer from a short list of keys, run an edit and
 * compare the keys with values worked out by hand. The first one instead runs random edits and
 * compares the curve outside the window with an untouched copy.
 */
#include "logtest.h"

#include <random>

using Keys = TestKeys<float>;

TEST_F(LogTest, EditsInASelectionMoveNothingOutside) {
    const CDisableUndo disableUndo;
    // The fixed seed repeats the same cases on each run, so the case number in a failure message
    // is enough to find it again.
    std::minstd_rand random(1);
    const auto pick = [&](int count) { return int(random() % unsigned(count)); };
    CTypedLogLayerSampleData<float> samples;
    // The samples lie at 100 while the keys stay below 50, so an effect that leaks out of the
    // window shows up clearly.
    for (int time = 0; time <= 1000; time += 50) samples.m_Times.push_back({time}), samples.m_Values.push_back(100);
    for (int i = 0; i < 300; ++i) {
        Keys keys;
        // Steps of at least 1 tick keep the times distinct and rising, and a start below 200
        // ensures at least one key.
        for (int time = pick(200); time < 1000; time += 1 + pick(300)) keys.push_back({time, float(pick(50))});
        int edges[]{pick(1000), pick(1000), pick(1000), pick(1000)};
        std::ranges::sort(edges);
        // About half of the cases get a hard edge on the left, and independently on the right:
        // falloff and hold times coincide, so there is no ramp to soften the change.
        if (pick(2)) edges[1] = edges[0];
        if (pick(2)) edges[2] = edges[3];
        if (edges[0] == edges[3]) continue;
        const DmeTimeSelectionWindow_t window{{edges[0]}, {edges[1]}, {edges[2]}, {edges[3]}};
        auto *layer = MakeLayer(keys), *before = MakeLayer(keys);
        const auto range = layer->InsertTimeSelectionKeys(window);
        const int edit = pick(3), first = range.falloffLeft, last = range.falloffRight;
        if (edit == 0) layer->BlendInSamples(window, samples, 1);
        if (edit == 1) layer->FilterByBinomialKernel(first, last, 1 + pick(3), window, 1);
        // The filter above takes the index of its last key, but this call takes the index after
        // it, hence the 1 added.
        if (edit == 2) layer->BlendKeysTowardSampleCurve(first, last + 1, samples.m_Times, window, 1);
        // The left edge itself isn't compared, because a hard edge has full effect there already.
        // The right edge is, and times up to 1099 also cover the curve after the last key.
        for (int time = 0; time < 1100; ++time)
            if (time < edges[0] || time >= edges[3]) {
                ASSERT_NEAR(layer->GetValue({time}), before->GetValue({time}), 0.01f)
                    << i << " edit " << edit << " at " << time << " " << testing::PrintToString(edges);
            }
    }
}

TEST_F(LogTest, FloatsAreShaped) {
    const CUndoScope undo("test");
    CTypedLogLayerSampleData<float> samples;
    samples.m_Times = std::vector<DmeTime_t>{{15}, {20}, {35}};
    samples.m_Values = std::vector{6.0f, 6.0f, 6.0f};
    // The first window has no edges and full weight everywhere. In the second, time 15 is 0.75 of
    // the way up, so a sample of 6 over keys at 0 gives 4.5, and time 35 is halfway down and gives
    // 3.
    const DmeTimeSelectionWindow_t all, ramp{{0}, {20}, {30}, {40}};
    // The bell weighs a key and its neighbours 1/4, 1/2, 1/4 and repeats the end value of a run:
    // 10, 0, 0 starts with 7.5, and the 99 after the run isn't read. Spacing shares out time by
    // change: steps of 1, 2 and 1 over 3000 ticks put the keys at 750 and 2250, and half the
    // amount moves them half as far.
    const struct {
        const char* what;
        Keys keys;
        std::function<void(CDmeFloatLogLayer&)> edit;
        Keys expected;
    } cases[] = {
        {"mean of neighbours",
         {{0, 0}, {10, 3}, {20, 6}, {30, 0}},
         [](auto& l) { l.FilterByKeyWindow(5); },
         {{0, 0}, {10, 3}, {20, 3}, {30, 0}}},
        {"no neighbours",
         {{0, 0}, {10, 3}, {20, 6}},
         [](auto& l) { l.FilterByKeyWindow(-1); },
         {{0, 0}, {10, 3}, {20, 6}}},
        {"mean over time",
         {{0, 0}, {10, 3}, {20, 6}, {30, 0}},
         [](auto& l) { l.FilterByTimeWindow({10}); },
         {{0, 0}, {10, 3}, {20, 3}, {30, 0}}},
        {"bell",
         {{0, 0}, {10, 0}, {20, 4}, {30, 0}, {40, 0}},
         [&](auto& l) { l.FilterByBinomialKernel(0, 4, 1, all, 1); },
         {{0, 0}, {10, 1}, {20, 2}, {30, 1}, {40, 0}}},
        {"bell at the end of a run",
         {{0, 10}, {10, 0}, {20, 0}, {30, 99}},
         [&](auto& l) { l.FilterByBinomialKernel(0, 2, 1, all, 1); },
         {{0, 7.5f}, {10, 2.5f}, {20, 0}, {30, 99}}},
        {"bell on a ramp",
         {{0, 0}, {10, 0}, {20, 4}, {30, 0}, {50, 0}},
         [&](auto& l) { l.FilterByBinomialKernel(0, 4, 1, ramp, 1); },
         {{0, 0}, {10, 0.5f}, {20, 2}, {30, 1}, {50, 0}}},
        {"straight",
         {{0, 0}, {10, 9}, {20, 2}, {30, 5}},
         [](auto& l) { l.InterpolateValuesOverRange({0}, {20}, 1, false, false); },
         {{0, 0}, {10, 1}, {20, 2}, {30, 5}}},
        {"hold the start",
         {{0, 0}, {10, 9}, {20, 2}},
         [](auto& l) { l.InterpolateValuesOverRange({0}, {20}, 1, true, true); },
         {{0, 0}, {10, 0}, {20, 0}}},
        {"hold the end",
         {{0, 0}, {10, 9}, {20, 2}},
         [](auto& l) { l.InterpolateValuesOverRange({0}, {20}, 1, true, false); },
         {{0, 2}, {10, 2}, {20, 2}}},
        {"spaced by change",
         {{0, 0}, {1000, 1}, {2000, 3}, {3000, 4}},
         [&](auto& l) { l.SpaceKeysByValueChange(all, 1); },
         {{0, 0}, {750, 1}, {2250, 3}, {3000, 4}}},
        {"half spaced",
         {{0, 0}, {1000, 1}, {2000, 3}, {3000, 4}},
         [&](auto& l) { l.SpaceKeysByValueChange(all, 0.5f); },
         {{0, 0}, {875, 1}, {2125, 3}, {3000, 4}}},
        {"samples",
         {{0, 0}, {20, 0}, {30, 0}, {40, 0}, {50, 0}},
         [&](auto& l) { l.BlendInSamples(ramp, samples, 1); },
         {{0, 0}, {15, 4.5f}, {20, 6}, {30, 6}, {35, 3}, {40, 0}, {50, 0}}},
        {"samples before the first key",
         {{50, 1}},
         [&](auto& l) {
             // Only the sample at 15 lies in this window. Its edges are hard, so the sample
             // arrives with its whole value of 6.
             l.BlendInSamples({{0}, {0}, {16}, {16}}, samples, 1);
         },
         {{15, 6}, {50, 1}}},
        {"through samples",
         {{0, 0}, {50, 9}, {100, 4}, {150, 1}},
         [](auto& l) {
             // The curve runs through the layer's own values at the sample times, 0 and 4, which
             // gives 2 at time 50. The key at 150 comes after the last sample time and stays.
             l.BlendKeysTowardSampleCurve(0, 4, std::vector<DmeTime_t>{{0}, {100}}, {{-9}, {0}, {200}, {200}}, 1);
         },
         {{0, 0}, {50, 2}, {100, 4}, {150, 1}}},
    };
    for (const auto& c : cases) {
        auto* layer = MakeLayer(c.keys);
        c.edit(*layer);
        const Keys keys = KeysOf(*layer);
        // A wrong count ends the test here, since the loop below reads both lists by the same
        // index.
        ASSERT_EQ(keys.size(), c.expected.size()) << c.what << testing::PrintToString(keys);
        for (size_t i = 0; i < keys.size(); ++i) {
            EXPECT_EQ(keys[i].first, c.expected[i].first) << c.what;
            EXPECT_NEAR(keys[i].second, c.expected[i].second, 1e-4f) << c.what << " " << keys[i].first;
        }
    }
}

TEST_F(LogTest, BezierRampsLeaveTheirSurroundingsSmoothly) {
    const CUndoScope undo("test");
    Keys keys;
    // A key's index is its time in thousands, and the value jumps by 10 between keys 49 and 50.
    for (int time = 0; time <= 100; ++time) keys.push_back({time * 1000, time < 50 ? 0.0f : 10.0f});
    auto* layer = MakeLayer(keys);
    const DmeTimeSelectionWindow_t window{{20000}, {45000}, {55000}, {80000}};
    layer->BlendKeysTowardBezierRamps(0, 100, {1000}, window, 1);
    const auto& values = layer->m_Values;
    EXPECT_EQ(values[20], 0) << "outside and on the edges nothing changes";
    EXPECT_EQ(values[81], 10);
    EXPECT_NEAR(values[50], 5, 0.3f) << "the middle of both holds";
    for (int key = 21; key <= 80; ++key) EXPECT_LT(std::abs(values[key] - values[key - 1]), 1) << key << ": no step";

    auto* straight = MakeLayer({{0, 0}, {1000, 1}, {2000, 2}, {3000, 3}, {4000, 4}, {5000, 5}, {6000, 6}});
    const Keys before = KeysOf(*straight);
    // A window without edges, a time of 0 and an amount of 0 must each leave the keys exactly as
    // they were.
    straight->BlendKeysTowardBezierRamps(0, 6, {100}, {}, 1);
    straight->BlendKeysTowardBezierRamps(0, 6, {0}, {{0}, {1000}, {5000}, {6000}}, 1);
    straight->BlendKeysTowardBezierRamps(0, 6, {100}, {{0}, {2000}, {4000}, {6000}}, 0);
    EXPECT_EQ(KeysOf(*straight), before);
}

TEST_F(LogTest, MasksChooseComponents) {
    const CUndoScope undo("test");
    const TestKeys<Vector> keys{{0, {0, 0, 0}}, {10, {9, 9, 9}}, {20, {2, 2, 2}}};
    auto* vectors = MakeLayer(keys);
    // Mask 2 picks y alone: halfway from 0 to 2 it becomes 1, while x and z keep their 9.
    vectors->InterpolateValuesOverRange({0}, {20}, 2, false, false);
    EXPECT_EQ(vectors->GetKeyValue(1), Vector(9, 1, 9));

    auto* rotations =
        MakeLayer<QuaternionStorage>({{0, {}}, {10, AngleQuaternion({10, 20, 30})}, {20, AngleQuaternion({0, 60, 0})}});
    // For rotations the mask picks angles: y goes from 20 to 30, half of 60, and the other two
    // stay at 10 and 30.
    rotations->InterpolateValuesOverRange({0}, {20}, 2, false, false);
    const QAngle angles = QuaternionAngles(rotations->GetKeyValue(1));
    EXPECT_NEAR(angles.x, 10, 0.1f);
    EXPECT_NEAR(angles.y, 30, 0.1f);
    EXPECT_NEAR(angles.z, 30, 0.1f);
}

TEST_F(LogTest, ValuesThatCannotBeBlendedStay) {
    const CUndoScope undo("test");
    const TestKeys<int32_t> keys{{0, 5}, {10, 7}, {20, 9}};
    auto* layer = MakeLayer(keys);
    layer->FilterByKeyWindow(1);
    layer->FilterByTimeWindow({10});
    layer->FilterByBinomialKernel(0, 2, 1, {}, 1);
    layer->BlendKeysTowardBezierRamps(0, 2, {1}, {{0}, {5}, {15}, {20}}, 1);
    EXPECT_EQ(KeysOf(*layer), keys);
    CTypedLogLayerSampleData<CUtlSymbolLarge> texts;
    texts.m_Times = std::vector<DmeTime_t>{{15}};
    // The samples have another type than the layer and no values at all. The new key at 15 takes
    // the 7 held since time 10, not a mean of 7 and 9.
    layer->BlendInSamples({}, texts, 1);
    EXPECT_EQ(KeysOf(*layer), (TestKeys<int32_t>{{0, 5}, {10, 7}, {15, 7}, {20, 9}})) << "only the time counts";
}
