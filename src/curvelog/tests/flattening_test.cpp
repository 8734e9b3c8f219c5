/*
 * Checks that merging the layers of a log into one keeps what the log evaluates to. It starts with
 * exact keys for small cases, goes on to undo and redo, then compares values before and after for
 * many random layers, and ends with the text of the trace. In these logs a later layer covers the
 * earlier ones between its first and last key, or without end on a side that is marked infinite.
 */
#include "common/tests/logcapture.h"
#include "logtest.h"

#include <random>

using Keys = TestKeys<float>;

TEST_F(LogTest, FlatteningMergesTheLayers) {
    const CUndoScope undo("test");
    const Keys base{{0, 0}, {100, 1}, {200, 5}, {300, 3}};
    // Helper keys keep the lower layer's value one tick outside the upper one. The base goes from
    // 1 at 100 to 5 at 200, so it is 1 + 0.19 * 4 = 1.76 at 119 and 1 + 0.81 * 4 = 4.24 at 181. A
    // layer open to the left leaves none of the base before it and needs no helper there.
    const struct {
        const char* what;
        Keys top;
        bool leftInfinite;
        int flags;
        Keys expected;
    } cases[] = {
        {"a layer inside",
         {{120, 10}, {180, 20}},
         false,
         0,
         {{0, 0}, {100, 1}, {119, 1.76f}, {120, 10}, {180, 20}, {181, 4.24f}, {200, 5}, {300, 3}}},
        {"no helper keys",
         {{120, 10}, {180, 20}},
         false,
         FLATTEN_NO_HELPER_KEYS,
         {{0, 0}, {100, 1}, {120, 10}, {180, 20}, {200, 5}, {300, 3}}},
        {"open to the left", {{50, 7}, {150, 9}}, true, 0, {{50, 7}, {150, 9}, {151, 3.04f}, {200, 5}, {300, 3}}},
        {"a single key",
         {{150, 9}},
         false,
         0,
         {{0, 0}, {100, 1}, {149, 2.96f}, {150, 9}, {151, 3.04f}, {200, 5}, {300, 3}}},
        {"no keys", {}, false, 0, base},
    };
    for (const auto& c : cases) {
        auto* log = MakeLog<float>({base, c.top});
        log->GetTopLayer()->m_bLeftInfinite = c.leftInfinite;
        log->FlattenLayers(-1, c.flags);
        ASSERT_EQ(log->m_Layers.Count(), 1);
        const Keys keys = KeysOf(*log->GetTopLayer());
        ASSERT_EQ(keys.size(), c.expected.size()) << c.what;
        for (size_t i = 0; i < keys.size(); ++i) {
            EXPECT_EQ(keys[i].first, c.expected[i].first) << c.what;
            EXPECT_NEAR(keys[i].second, c.expected[i].second, 1e-4f) << c.what;
        }
        // The merged layer must stay open on the left if the upper one was.
        EXPECT_EQ(log->GetTopLayer()->m_bLeftInfinite, c.leftInfinite);
    }
}

TEST_F(LogTest, FlatteningIsUndone) {
    // The third argument of the call below is the first layer to merge, so the empty layer 0 stays
    // and the other three become one.
    auto* log = MakeLog<Vector>({{}, {{0, {}}, {10, {1, 0, 0}}, {20, {}}}, {{5, {9, 0, 0}}}, {{7, {}}}});
    // One layer is compressed, so that undo has to bring back this form as well as the keys.
    log->GetLayer(1)->Compress();
    log->GetTopLayer()->m_bRightInfinite = true;
    const TestKeys<Vector> before = KeysOf(*log->GetLayer(1));
    const CUtlVector<DmElementHandle_t> layers = log->m_Layers.Get();
    {
        const CUndoScope undo("flatten");
        log->FlattenLayers(0, 0, 1);
    }
    const TestKeys<Vector> flat = KeysOf(*log->GetTopLayer());
    EXPECT_THAT(g_pDataModel->GetUndoRecord(g_pDataModel->GetUndoRecordCount() - 1)->GetDescWithValue(),
                testing::EndsWith("lc[3]"));
    // The second round undoes what was redone, which has to work as well as the first time.
    for (int i = 0; i < 2; ++i) {
        g_pDmElementFramework->BeginEdit(); // nothing refers to the layers any more
        g_pDataModel->Undo();
        g_pDmElementFramework->BeginEdit();
        EXPECT_EQ(log->m_Layers.Get(), layers);
        EXPECT_EQ(KeysOf(*log->GetLayer(1)), before);
        EXPECT_TRUE(log->GetLayer(1)->IsCompressed());
        // Only the top layer was open to the right, so this one must come back closed.
        EXPECT_FALSE(log->GetLayer(1)->m_bRightInfinite);
        ASSERT_TRUE(log->GetLayer(2));
        EXPECT_EQ(log->GetLayer(2)->GetKeyCount(), 1);
        g_pDataModel->Redo();
        EXPECT_EQ(log->m_Layers.Count(), 2);
        EXPECT_EQ(KeysOf(*log->GetTopLayer()), flat);
    }
}

// Layers that begin and end anywhere, also on each other's keys.
TEST_F(LogTest, FlatteningKeepsTheValueAtEveryTime) {
    const CDisableUndo disableUndo;
    // The seed is fixed and the standard defines this generator, so a failing round can be
    // repeated.
    std::minstd_rand random(7);
    const auto upTo = [&](int end) { return int(random() % end); };
    // The first parameter only carries the type, which can't be written plainly in a call of a
    // generic lambda.
    const auto check = [&]<class T>(std::type_identity<T>, int round) {
        std::vector<TestKeys<T>> layers(2 + upTo(4));
        for (TestKeys<T>& keys : layers) {
            int time = upTo(40);
            // A layer gets one to five keys, each 1 to 12 ticks after the one before. The last
            // possible time is 39 + 5 * 12 = 99, so the times up to 129 also cover what comes
            // after the layers.
            for (int i = upTo(5); i >= 0; --i) keys.push_back({time += 1 + upTo(12), T(upTo(9))});
        }
        auto* log = MakeLog<T>(layers);
        // About one layer in eight is open on each side, the bottom one included.
        for (int i = 0; i < log->m_Layers.Count(); ++i) {
            log->GetLayer(i)->m_bLeftInfinite = upTo(8) == 0;
            log->GetLayer(i)->m_bRightInfinite = upTo(8) == 0;
        }
        std::vector<T> values;
        for (int time = -5; time < 130; ++time) values.push_back(log->GetValue({time}));
        // Even rounds pass -1 and odd ones 0.
        log->FlattenLayers(round % 2 - 1.0f);
        for (int time = -5; time < 130; ++time)
            ASSERT_NEAR(log->GetValue({time}), values[time + 5], 1e-3) << "round " << round << " time " << time;
    };
    for (int round = 0; round < 300; ++round) {
        check(std::type_identity<float>(), round);
        check(std::type_identity<int32_t>(), round);
    }
}

TEST_F(LogTest, FlatteningHardlyMovesSmoothCurves) {
    const CDisableUndo disableUndo;
    std::minstd_rand random(7);
    const auto upTo = [&](int end) { return int(random() % end); };
    for (int round = 0; round < 100; ++round) {
        std::vector<TestKeys<float>> layers(2 + upTo(3));
        for (TestKeys<float>& keys : layers) {
            int time = upTo(20000);
            // Three to seven keys, 1000 to 9999 ticks apart, with values from 0.2 to just below
            // 0.8.
            for (int i = 2 + upTo(5); i >= 0; --i)
                keys.push_back({time += 1000 + upTo(9000), 0.2f + 0.6f * float(upTo(1000)) / 1000});
        }
        auto* log = MakeLog<float>(layers);
        CDmeCurveInfo* info = log->GetOrCreateCurveInfo();
        // With narrow limits, clamping could hide a difference between the curves.
        info->m_flMinValue = -1000, info->m_flMaxValue = 1000;
        // Comparing begins at the bottom layer's first key; what is before it isn't checked.
        const int start = log->GetLayer(0)->GetStartTime().m_nTicks;
        std::vector<float> values;
        for (int time = start; time < 80000; time += 97) values.push_back(log->GetValue({time}));
        log->FlattenLayers(-1);
        // The times are worked out again from the index, with the same start and step as above.
        for (size_t i = 0; i < values.size(); ++i)
            ASSERT_NEAR(log->GetValue({start + 97 * int(i)}), values[i], 0.06) << round << " " << i;
    }
}

TEST_F(LogTest, FlatteningTellsWhatItDoes) {
    const CUndoScope undo("test");
    auto* log = MakeLog<float>({{{0, 0}, {100, 1}, {200, 5}, {300, 3}}, {{120, 10}, {180, 20}}});
    LogCapture capture;
    log->FlattenLayers(-1, FLATTEN_TRACE);
    // The whole text has to match. Events are numbered two to a layer, start and end, but listed
    // by time, so the order is 0, 2, 3, 1. Both helper keys of a start come before the layer's own
    // keys, and those of an end after the layer has left the stack.
    EXPECT_EQ(capture.text,
              "Event 0 layer 0 at time -2147483647 type start\n"
              "Event 2 layer 1 at time 120 type start\n"
              "Event 3 layer 1 at time 180 type end\n"
              "Event 1 layer 0 at time 2147483647 type end\n"
              "adding layer 0 to stack\n"
              "Layer 0:  adding key at time 0 [-2147483647 -> 2147483647], value 0.000000\n"
              "Layer 0:  adding key at time 100 [-2147483647 -> 2147483647], value 1.000000\n"
              "adding layer 1 to stack\n"
              "Adding start helper key at 119 value 1.760000\n"
              "Adding start helper key at 120 value 10.000000\n"
              "Layer 1:  adding key at time 120 [120 -> 180], value 10.000000\n"
              "removing layer 1 from stack\n"
              "Adding end helper key at 180 value 20.000000\n"
              "Adding end helper key at 181 value 4.240000\n"
              "Layer 0:  adding key at time 200 [-2147483647 -> 2147483647], value 5.000000\n"
              "Layer 0:  adding key at time 300 [-2147483647 -> 2147483647], value 3.000000\n"
              "removing layer 0 from stack\n");
}
