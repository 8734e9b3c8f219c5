/*
 * Checks a layer of keys by itself: how it answers between its keys, and what inserting,
 * appending, moving, copying, resampling, thinning and compressing do to its times and values.
 * Most tests build a layer or a log from literal pairs of time and value, edit it, and compare
 * what KeysOf reads back with the expected pairs. Edits run inside a CUndoScope or a CDisableUndo
 * that is opened before them. Times are whole ticks, 10000 to the second, as the intervals show:
 * 0.3 puts keys 3000 ticks apart.
 */
#include "curvelog/curvetypes.h"
#include "curvelog/valuemath.h"
#include "logtest.h"

using testing::ElementsAre;
using testing::Pair;

using Keys = TestKeys<float>;

TEST_F(LogTest, ALayerHasAValueAtEveryTime) {
    // Floats follow a straight line between keys: 2500 is a quarter of the way from 1 to 3, so
    // 1.5. Before the first key and after the last one the end values hold.
    const auto* floats = MakeLayer({{0, 1.0f}, {10000, 3.0f}});
    for (const auto& [time, value] : Keys{{5000, 2}, {-1, 1}, {20000, 3}, {2500, 1.5f}, {10000, 3}})
        EXPECT_FLOAT_EQ(floats->GetValue({time}), value) << time;

    // Integers step instead of blending. At 9 the key at 0 still counts, and 5 begins exactly at
    // its own key.
    const auto* ints = MakeLayer<int32_t>({{0, 1}, {10, 5}});
    EXPECT_EQ(ints->GetValue({9}), 1);
    EXPECT_EQ(ints->GetValue({10}), 5);
    // Half of 255 is 127.5, which the channels round up to 128. The 1.5 ticks of the time layer
    // below are cut to 1 instead.
    const auto* colors = MakeLayer<Color>({{0, {0, 0, 0, 255}}, {10, {255, 255, 255, 255}}});
    EXPECT_EQ(colors->GetValue({5}), (Color{128, 128, 128, 255}));
    const auto* times = MakeLayer<DmeTime_t>({{0, {0}}, {10000, {3}}});
    EXPECT_EQ(times->GetValue({5000}), DmeTime_t{1});
    const auto* angles = MakeLayer<QAngle>({{0, {}}, {10, {0, 90, 0}}});
    EXPECT_NEAR(angles->GetValue({5}).y, 45, 0.01f);
}

TEST_F(LogTest, ALayerWithoutKeysHasTheDefaultValueOfItsLog) {
    const CUndoScope undo("test");
    // A colour log without keys answers opaque black. Setting m_DefaultValue changes nothing until
    // m_bUseDefaultValue is set as well.
    auto* log = MakeLog<Color>({});
    EXPECT_EQ(log->GetValue({}), (Color{0, 0, 0, 255}));
    log->m_DefaultValue = Color{1, 2, 3, 4};
    EXPECT_EQ(log->GetValue({}), (Color{0, 0, 0, 255}));
    log->m_bUseDefaultValue = true;
    EXPECT_EQ(log->GetValue({}), (Color{1, 2, 3, 4}));
    // Component 3 of a quaternion is w, so an empty rotation log answers the identity and not four
    // zeros, which would be no rotation.
    EXPECT_EQ(MakeLog<QuaternionStorage>({})->GetValueComponent({}, 3), 1);
}

TEST_F(LogTest, KeysAreInsertedInOrder) {
    const CUndoScope undo("test");
    auto* layer = MakeLayer({{10, 1}, {20, 2}});
    // The last argument is an inclusive tolerance in ticks. The key at 10 is exactly 5 away, so
    // its index comes back and its value stays 1. With 4 nothing is near enough and a key goes in
    // between.
    EXPECT_EQ(layer->InsertKey({15}, 9, 0, 5), 0) << "near enough";
    EXPECT_EQ(layer->InsertKey({15}, 9, 0, 4), 1);
    EXPECT_EQ(layer->InsertKey({20}, 9), 2) << "there already";
    EXPECT_EQ(layer->SetKey({20}, 7), 2);
    // The new key takes its value from the curve as it is: 12 lies two fifths of the way from 10
    // to 15, so 1 + 8 * 0.4 = 4.2.
    EXPECT_EQ(layer->InsertKeyWithCurveType({12}, 0), 1) << "changes nothing";
    EXPECT_THAT(KeysOf(*layer),
                ElementsAre(Pair(10, 1), Pair(12, testing::FloatNear(4.2f, 1e-5f)), Pair(15, 9), Pair(20, 7)));
    // The key at 20 is 2 away from 18, which still counts. A negative tolerance doesn't rule out
    // an exact hit, as the last call shows.
    EXPECT_EQ(layer->FindKeyWithinTolerance({18}, 2), 3);
    EXPECT_EQ(layer->FindKeyWithinTolerance({30}, 5), -1);
    EXPECT_EQ(layer->FindKeyWithinTolerance({20}, -5), 3);
}

TEST_F(LogTest, AppendedKeysMakeTheOneBeforeRedundant) {
    const CUndoScope undo("test");
    auto* layer = MakeLayer({});
    // When 20 arrives, the 5 at time 10 lies on the line from 0 to 10, so its key goes. The key at
    // 30 stays, since halfway between 10 and 9 is 9.5 and not 9.
    for (const auto& [time, value] : Keys{{0, 0}, {10, 5}, {20, 10}, {30, 9}, {40, 9}}) layer->AppendKey({time}, value);
    EXPECT_EQ(KeysOf(*layer), (Keys{{0, 0}, {20, 10}, {30, 9}, {40, 9}}));
    // Appending cuts off what lies at or after the new time, so one key replaces those at 30 and
    // 40.
    layer->AppendKey({30}, 1);
    EXPECT_EQ(KeysOf(*layer), (Keys{{0, 0}, {20, 10}, {30, 1}}));
    // There is a key at 30, so nothing is appended. At 25 the value must be read before the key at
    // 30 is cut off: halfway from 10 to 1 is 5.5, while without that key it would be 10.
    EXPECT_FALSE(layer->AppendKeyWithCurrentValue({30}));
    EXPECT_TRUE(layer->AppendKeyWithCurrentValue({25}));
    EXPECT_EQ(KeysOf(*layer), (Keys{{0, 0}, {20, 10}, {25, 5.5f}}));

    auto* vectors = MakeLayer<Vector>({});
    for (const auto& [time, value] :
         TestKeys<Vector>{{0, {}}, {10, {0.005f, 0, 0}}, {20, {}}, {30, {1, 0, 0}}, {40, {}}})
        vectors->AppendKey({time}, value);
    EXPECT_EQ(vectors->GetKeyCount(), 4) << "a hundredth of a unit is no change";
    // A line drawn to NAN gives NAN, which is within no tolerance, so a neighbour of such a key
    // can't be shown to be redundant. The three keys from above and the three new ones all stay.
    layer->AppendKey({35}, NAN);
    layer->AppendKey({45}, 2);
    layer->AppendKey({55}, 2);
    EXPECT_EQ(layer->GetKeyCount(), 6) << "next to what is no number, nothing is redundant";
}

TEST_F(LogTest, ValuesComeFromAttributesAndGoThere) {
    const CUndoScope undo("test");
    CDmAttribute* number = m_pRoot->CreateAttribute("number", DmAttributeType_t::Int);
    CDmAttribute* list = m_pRoot->CreateAttribute("list", DmAttributeType_t::FloatArray);
    number->SetValue(7);
    CDmArrayRef<float>(list).CopyArray(std::vector{1.0f, 2.0f, 3.0f});

    auto* log = MakeLog<float>({});
    // A LogAttribute_t pairs an attribute with an index into arrays. The integer 7 is converted
    // and element 2 gives 3. Index 3 lies past the end and {} names no attribute, so neither adds
    // a key at 20.
    log->AppendKeyFromAttribute({0}, {number}, 0);
    log->AppendKeyFromAttribute({10}, {list, 2}, 0);
    log->AppendKeyFromAttribute({20}, {list, 3}, 0);
    log->AppendKeyFromAttribute({20}, {}, 0);
    EXPECT_EQ(KeysOf(*log->GetTopLayer()), (Keys{{0, 7}, {10, 3}}));

    // Halfway between 7 and 3 the log is at 5, which goes into element 1. Index 9 lies past the
    // end, and the array isn't grown for it.
    log->GetValueToAttribute({5}, {list, 1});
    log->GetValueToAttribute({5}, {list, 9});
    EXPECT_THAT(CDmArrayRef<float>(list).Get(), ElementsAre(1, 5, 3));
    // A plain attribute of another type takes the converted value. An array element doesn't: the
    // integer 4 below leaves the float in element 0 as it was.
    log->GetValueToAttribute({5}, {number});
    EXPECT_EQ(number->GetValue<int32_t>(), 5);
    MakeLog<int32_t>({{{0, 4}}})->GetValueToAttribute({}, {list, 0});
    EXPECT_THAT(CDmArrayRef<float>(list).Get(), ElementsAre(1, 5, 3)) << "of another type";

    // The first attribute that has a value.
    const LogAttribute_t sources[]{{list, 5}, {list, 1}, {number}};
    auto* layer = MakeLayer({});
    // Index 5 lies past the three elements, so that source is passed over. The key goes to
    // m_holdRight, 400, and SeedKey then finds the layer no longer empty.
    layer->SeedFromTimeSelection({.m_holdRight = {400}, .m_falloffRight = {500}}, sources);
    layer->SeedKey({1}, sources);
    EXPECT_EQ(KeysOf(*layer), (Keys{{400, 5}})) << "only an empty layer is seeded";
    // Without sources the value comes from the layer itself, so it has to be read before the old
    // keys go.
    layer->ResetToSingleKey({7}, {});
    EXPECT_EQ(KeysOf(*layer), (Keys{{7, 5}}));
}

TEST_F(LogTest, TimesMoveWithoutLosingKeys) {
    const CUndoScope undo("test");
    struct Case {
        const char* what;
        std::function<void(CDmeFloatLogLayer&)> edit;
        Keys expected;
    };
    // Values equal the original times, so a pair shows which key went where. Scaled by 0.05, the
    // times 10, 20 and 30 become 0.5, 1 and 1.5 and must share ticks 1 and 2, so the key in the
    // middle goes. A negative scale also reverses the order, to keep times ascending. Trimming
    // adds keys with the curve's values at the ends unless a key is there, and behind all keys a
    // single key with the held value is enough.
    const Case cases[] = {
        {"shifted", [](auto& layer) { layer.ShiftKeyTimes({-5}); }, {{-5, 0}, {5, 10}, {15, 20}, {25, 30}}},
        {"scaled", [](auto& layer) { layer.ScaleKeyTimes(2); }, {{0, 0}, {20, 10}, {40, 20}, {60, 30}}},
        {"squeezed", [](auto& layer) { layer.ScaleKeyTimes(0.1f); }, {{0, 0}, {1, 10}, {2, 20}, {3, 30}}},
        {"squeezed onto each other", [](auto& layer) { layer.ScaleKeyTimes(0.05f); }, {{0, 0}, {1, 10}, {2, 30}}},
        {"mirrored", [](auto& layer) { layer.ScaleKeyTimes(-1); }, {{-30, 30}, {-20, 20}, {-10, 10}, {0, 0}}},
        {"trimmed", [](auto& layer) { layer.TrimToTimeRange({5}, {25}); }, {{5, 5}, {10, 10}, {20, 20}, {25, 25}}},
        {"trimmed at keys", [](auto& layer) { layer.TrimToTimeRange({10}, {20}); }, {{10, 10}, {20, 20}}},
        {"trimmed behind all", [](auto& layer) { layer.TrimToTimeRange({40}, {50}); }, {{40, 30}}},
    };
    for (const Case& c : cases) {
        auto* layer = MakeLayer({{0, 0}, {10, 10}, {20, 20}, {30, 30}});
        c.edit(*layer);
        EXPECT_EQ(KeysOf(*layer), c.expected) << c.what;
    }

    // Beyond 2^24 a float can't hold odd integers: 20000001 would become 20000000 and 20000003
    // would become 20000004. Even a scale of 1 would move keys if their times went through float.
    auto* late = MakeLayer({{20000001, 0}, {20000002, 1}, {20000003, 2}});
    late->ScaleKeyTimes(1);
    EXPECT_EQ(KeysOf(*late), (Keys{{20000001, 0}, {20000002, 1}, {20000003, 2}}));

    // Of two keys at one tick the later moves up if the next tick is free, so 5, 5, 9 becomes 5,
    // 6, 9. Otherwise the earlier moves down, and 5, 5, 6 becomes 4, 5, 6. With no free tick on
    // either side one key goes, as does a time that falls back behind the one before it, like 3
    // after 7.
    const std::pair<std::vector<int>, std::vector<int>> repairs[] = {{{0, 5, 5, 9}, {0, 5, 6, 9}},
                                                                     {{0, 5, 5, 6}, {0, 4, 5, 6}},
                                                                     {{0, 1, 1, 2}, {0, 1, 2}},
                                                                     {{0, 7, 3, 9}, {0, 7, 9}}};
    for (const auto& [before, after] : repairs) {
        auto* layer = MakeLayer({{0, 0}, {1, 0}, {2, 0}, {3, 0}});
        for (int i = 0; i < 4; ++i) layer->m_Times.Set(i, {before[i]});
        layer->EnforceIncreasingTimes(0, -1);
        std::vector<int> times;
        for (const DmeTime_t time : layer->m_Times) times.push_back(time.m_nTicks);
        EXPECT_EQ(times, after);
    }
}

TEST_F(LogTest, LayersAreCopied) {
    const CUndoScope undo("test");
    // The keys lie on value = time / 10, so a value shows which source time it was read from. In
    // the shifted case times up to 100 stay and those from 200 on move by 50, which stretches 100
    // to 200 into 100 to 250. The key at 150 then reads source time 133.3, giving 13.33, and 300
    // reads 250. With a mask of 0 the times are the same but the values are those of the unshifted
    // source.
    const auto* source = MakeLayer({{0, 0}, {100, 10}, {150, 15}, {300, 30}});
    struct Case {
        const char* what;
        std::function<void(CDmeFloatLogLayer&)> edit;
        Keys expected;
    };
    // Reversing maps a time to 1000 minus itself. A partial copy moves its start to 0, so 100 and
    // 150 land on 0 and 50, and it adds no values at its ends, so a range without keys gives none.
    // Sampling stops before the end of the range: there is no key for 200.
    const Case cases[] = {
        {"whole", [&](auto& layer) { layer.CopyLayer(*source); }, KeysOf(*source)},
        {"reversed",
         [&](auto& layer) { layer.CopyReversedLayer(*source, {1000}); },
         {{700, 30}, {850, 15}, {900, 10}, {1000, 0}}},
        {"part", [&](auto& layer) { layer.CopyPartialLayer(*source, {100}, {299}, true); }, {{0, 10}, {50, 15}}},
        {"nothing", [&](auto& layer) { layer.CopyPartialLayer(*source, {101}, {102}, true); }, {}},
        {"samples", [&](auto& layer) { layer.ResampleLayer(*source, {100}, {200}, true, {50}); }, {{0, 10}, {50, 15}}},
        {"shifted",
         [&](auto& layer) { layer.CopyShiftedKeys(*source, {100}, {200}, {0}, {50}); },
         {{0, 0}, {100, 10}, {150, 10 + 10 / 3.0f}, {300, 25}, {350, 30}}},
        {"shifted, but masked",
         [&](auto& layer) { layer.CopyShiftedKeys(*source, {100}, {200}, {0}, {50}, 0); },
         {{0, 0}, {100, 10}, {150, 15}, {300, 30}, {350, 30}}},
    };
    for (const Case& c : cases) {
        auto* layer = MakeLayer({});
        c.edit(*layer);
        const Keys keys = KeysOf(*layer);
        ASSERT_EQ(keys.size(), c.expected.size()) << c.what;
        for (size_t i = 0; i < keys.size(); ++i) {
            EXPECT_EQ(keys[i].first, c.expected[i].first) << c.what;
            EXPECT_NEAR(keys[i].second, c.expected[i].second, 1e-4f) << c.what;
        }
    }
    // The types must be compared before old keys are cleared, or the refused copy would empty the
    // layer.
    auto* ints = MakeLayer<int32_t>({{5, 5}});
    ints->CopyLayer(*source);
    ints->ResampleLayer(*source, {0}, {10}, false, {1});
    EXPECT_EQ(KeysOf(*ints), (TestKeys<int32_t>{{5, 5}})) << "of another type";
}

TEST_F(LogTest, KeysOfARangeComeWithTheValuesAtItsEnds) {
    const auto* layer = MakeLayer({{0, 0}, {100, 10}, {200, 20}});
    // With end samples a range gets a key at both ends even if it has none inside: 120 to 180
    // gives 12 and 18. An end that has a key already isn't doubled. No sample can stand at
    // kSmallestTime, so there the data begins with the first key.
    const struct {
        DmeTime_t start, end;
        bool endSamples;
        Keys expected;
    } cases[] = {
        {{50}, {150}, true, {{50, 5}, {100, 10}, {150, 15}}},
        {{100}, {200}, true, {{100, 10}, {200, 20}}},
        {{120}, {180}, true, {{120, 12}, {180, 18}}},
        {{120}, {180}, false, {}},
        {kSmallestTime, {150}, true, {{0, 0}, {100, 10}, {150, 15}}},
        {{250}, {300}, true, {{250, 20}, {300, 20}}},
    };
    for (const auto& c : cases) {
        const auto data = layer->GetKeysInRange(c.start, c.end, c.endSamples);
        const auto& values = dynamic_cast<CTypedLogLayerSampleData<float>&>(*data).m_Values;
        Keys keys;
        for (int i = 0; i < values.Count(); ++i) keys.push_back({data->m_Times[i].m_nTicks, values[i]});
        EXPECT_EQ(keys, c.expected) << c.start.m_nTicks;
    }
}

TEST_F(LogTest, ResamplingSpacesKeysEvenly) {
    const CUndoScope undo("test");
    const auto timesOf = [](const CDmeLogLayer& layer) {
        std::vector<int> times;
        for (const DmeTime_t time : layer.m_Times) times.push_back(time.m_nTicks);
        return times;
    };
    auto* layer = MakeLayer({{0, 0}, {10000, 1}, {20000, 2}});
    // Keys sit on multiples of the interval counted from 0, not from the start of the range: 6000,
    // 9000, 12000 and 15000. The start, 5000, gets a key of its own, the old key at 10000 goes,
    // and those outside the range stay. The result holds the first and last index of the new keys.
    const auto range = layer->ResampleRangeAtInterval(0.3, 0, false, {5000}, {15000});
    EXPECT_EQ(timesOf(*layer), (std::vector{0, 5000, 6000, 9000, 12000, 15000, 20000}));
    EXPECT_EQ(range->first, 1);
    EXPECT_EQ(range->last, 5);
    EXPECT_FLOAT_EQ(layer->GetKeyValue(4), 1.2f);
    auto* log = MakeLog<float>({{{0, 0}, {10000, 1}, {20000, 2}}});
    EXPECT_EQ(log->ResampleRangeAtInterval(0.3, 0, false, {5000}, {15000})->last, 5);
    EXPECT_FALSE(layer->ResampleRangeAtInterval(0.3, 0, true, kSmallestTime, {15000}));
    // Zero, negative, less than a tick and NAN can't space keys apart. A refusal leaves the 7 keys
    // alone.
    for (const double interval : {0.0, -1.0, 1e-9, double(NAN)})
        EXPECT_FALSE(layer->ResampleRangeAtInterval(interval, 0, false, {0}, {10})) << interval;
    EXPECT_EQ(layer->GetKeyCount(), 7);

    auto* empty = MakeLayer({});
    // With the flag off, sampling stays within the span of the keys. An empty layer has none, so
    // the call succeeds with a last index of -1. With it on, the range is filled regardless, which
    // is why an unbounded start was refused above.
    EXPECT_EQ(empty->ResampleRangeAtInterval(0.25, 0, false, {0}, {10000})->last, -1);
    EXPECT_EQ(empty->ResampleRangeAtInterval(0.25, 0, true, {0}, {10000})->last, 4);
    auto* constant = MakeLog<float>({{{1234, 5}}});
    constant->ResampleRangeAtInterval(0.25, 0, false, kSmallestTime, kLargestTime);
    EXPECT_EQ(KeysOf(*constant->GetLayer(0)), (Keys{{1234, 5}}));
    EXPECT_EQ(timesOf(*empty), (std::vector{0, 2500, 5000, 7500, 10000}));

    auto* frames = MakeLayer({{4662, 0}, {11604, 1}});
    // 30 frames in 10000 ticks are 333.3 apart. The times follow from the frame number, giving
    // 4667, 5000 and 5333, where adding a rounded step would drift. Frames 14 to 34 make 21 keys,
    // and the first key, 4662, stays in front of them.
    frames->ResampleAtFrameRate({30, 10000});
    EXPECT_EQ(frames->GetKeyCount(), 22);
    EXPECT_THAT(timesOf(*frames), testing::IsSupersetOf({4662, 4667, 5000, 5333, 11333}));
    frames->ResampleAtFrameRate({30, 0});
    EXPECT_EQ(frames->GetKeyCount(), 22);
}

TEST_F(LogTest, MirroredLogsPlayBackwards) {
    const CDisableUndo disableUndo;
    // Values are read before the log is scaled and compared at the scaled times afterwards. The
    // probes are multiples of 20 and the keys below lie 10 off these, so no probe hits a step,
    // where the value would depend on the direction.
    const auto check = [](auto& log, float scale, const char* what) {
        std::vector<std::pair<DmeTime_t, float>> values;
        for (DmeTime_t time{20}; time.m_nTicks < 4500; time.m_nTicks += 20)
            values.push_back({time * scale, float(log.GetValue(time))});
        log.ScaleTimes(scale);
        for (const auto& [time, value] : values)
            ASSERT_NEAR(float(log.GetValue(time)), value, 1e-3f) << what << " at " << time.m_nTicks;
    };
    using enum CurveInterpolation_t;
    for (int type = 0; type < int(Bezier); ++type) {
        if (type == int(Decay) || type == int(CatmullRomTangent)) continue; // these have no counterpart
        auto* log = MakeLog<float>({{{10, 0.2f}, {1010, 0.6f}, {3010, 0.4f}, {3510, 0.7f}, {4510, 0.5f}}});
        // The two halves of this type differ unless type is Linear, so playing backwards matches
        // only if they trade places.
        log->GetOrCreateCurveInfo()->m_nDefaultCurveType = MakeCurveType(Linear, CurveInterpolation_t(type));
        log->GetTopLayer()->m_CurveTypes.Set(2, MakeCurveType(CurveInterpolation_t(type), CurveInterpolation_t(type)));
        check(*log, -1, GetCurveTypeName(type).Get());
    }
    // Each value lasts until the next key, and each layer from its first key to its last one.
    for (const float scale : {-1.0f, -0.5f, -3.0f}) {
        // Negating times isn't enough for held values. The 1 lasts from 10 to 1010, so at a scale
        // of -1 it must begin at -1010, which is where the key of the 2 would land.
        auto* log = MakeLog<int32_t>({{{10, 1}, {1010, 2}, {3010, 3}}, {{1510, 7}, {2010, 8}, {2510, 9}}, {{410, 5}}});
        log->GetTopLayer()->m_bLeftInfinite = scale == -1;
        check(*log, scale, "held");
    }
}

TEST_F(LogTest, RedundantKeysGo) {
    const CUndoScope undo("test");
    // The times are the indices of the values. In {0, 1, 5, 1, 0} the line from 0 to 5 passes 2.5
    // at time 1, which is 1.5 off the key: too far for a tolerance of 1, near enough for 2. Flat
    // ends can go because end values hold, but {4, 4, 4} must keep one key or the value would be
    // lost. A negative tolerance makes nothing redundant.
    const struct {
        std::vector<float> values;
        bool keepFlatEnds;
        float tolerance;
        std::vector<int> left; // their times
    } floats[] = {
        {{0, 1, 2, 3}, true, 0, {0, 3}},
        {{0, 0, 5, 0, 0}, false, 0, {1, 2, 3}},
        {{0, 1, 5, 1, 0}, true, 1, {0, 1, 2, 3, 4}},
        {{0, 1, 5, 1, 0}, true, 2, {0, 2, 4}},
        {{4, 4, 4}, false, 0, {0}},
        {{4, 4, 4}, true, -1, {0, 1, 2}},
        {{0, NAN, 0, 0}, true, 0, {0, 1, 2, 3}},
    };
    for (const auto& c : floats) {
        Keys keys;
        for (size_t i = 0; i < c.values.size(); ++i) keys.push_back({int(i), c.values[i]});
        auto* layer = MakeLayer(keys);
        layer->RemoveRedundantKeys(c.keepFlatEnds, c.tolerance);
        std::vector<int> left;
        for (const DmeTime_t time : layer->m_Times) left.push_back(time.m_nTicks);
        EXPECT_EQ(left, c.left) << testing::PrintToString(c.values);
    }
    auto* ints = MakeLayer<int32_t>({{0, 1}, {1, 1}, {2, 1}, {3, 2}});
    ints->RemoveRedundantKeys(true);
    EXPECT_EQ(KeysOf(*ints), (TestKeys<int32_t>{{0, 1}, {3, 2}}));
}

// However they are recorded, and also when the next take begins with the same value.
TEST_F(LogTest, SlowMovementsAreKeptWithFewKeys) {
    const CDisableUndo disableUndo;
    const auto check = [&]<class T>(std::type_identity<T>, auto makeValue) {
        for (const bool hasCurveInfo : {false, true})
            for (const bool isReducedLater : {false, true}) {
                auto* log = MakeLog<T>({{}});
                if (hasCurveInfo) log->GetOrCreateCurveInfo();
                auto* layer = log->GetTopLayer();
                // The second take starts at time 0 again, so its first append cuts off the whole
                // first take.
                for (const float speed : {0.3f, 1.0f}) {
                    TestKeys<T> samples;
                    // At the slower speed a step is at most 0.2 * 0.3 / 60 = 0.001, far below the
                    // tolerance for vectors. Comparing a key with its neighbours alone would let
                    // the movement vanish bit by bit, so the error has to be bounded for the
                    // samples dropped earlier, too.
                    for (int i = 0; i < 600; ++i)
                        samples.push_back({i * 167, makeValue(0.2f * std::sin(i / 60.0f * speed))});
                    for (const auto& [time, value] : samples) layer->AppendKey({time}, value, 0, !isReducedLater);
                    if (isReducedLater) layer->RemoveRedundantKeys(true);
                    EXPECT_LT(layer->GetKeyCount(), 100);
                    float error = 0;
                    for (const auto& [time, value] : samples)
                        error = std::max(error, Distance(log->GetValue({time}), value));
                    EXPECT_LE(error, LogValueType<T>::tolerance) << LogValueType<T>::elementName << hasCurveInfo;
                }
                const int count = layer->GetKeyCount();
                for (int i = 600; i < 2400; ++i) layer->AppendKey({i * 167}, makeValue(0.1f), 0, !isReducedLater);
                if (isReducedLater) layer->RemoveRedundantKeys(true);
                EXPECT_LE(layer->GetKeyCount(), count + 5) << "it stood still";
            }
    };
    check(std::type_identity<Vector>(), [](float x) { return Vector(1, x, 0); });
    check(std::type_identity<QAngle>(), [](float x) { return QAngle(x, 90, 0); });
    check(std::type_identity<QuaternionStorage>(), [](float x) { return AngleQuaternion({0, x, 0}); });
}

// Also along curves, which would swing out between fewer keys.
TEST_F(LogTest, WhatRestsStaysWhereItIs) {
    const CDisableUndo disableUndo;
    const struct {
        float tolerance;
        std::function<void(CDmeLog&)> reduce;
    } cases[] = {
        {0, [](CDmeLog&) {}},
        {0, [](CDmeLog& log) { log.RemoveRedundantKeys(true); }},
        {0, [](CDmeLog& log) { log.RemoveRedundantKeys(false); }},
        {0, [](CDmeLog& log) { log.AddNewLayer(), log.FlattenLayers(0); }},
        {0.1f, [](CDmeLog& log) { log.AddNewLayer(), log.FlattenLayers(0.1f); }},
        {0.01f, [](CDmeLog& log) { log.RemoveRedundantKeys(false, 0.01f); }},
    };
    // A rest at 0.3, a climb by 1/16 per sample over 8 samples to 0.8, a second rest up to sample
    // 599, and then a jump to 0.2.
    const auto valueAt = [](int sample) {
        return sample < 600 ? 0.3f + float(std::clamp(sample - 300, 0, 8)) / 16 : 0.2f;
    };
    // A Catmull-Rom segment takes its slope from the keys beyond it as well, so a rest with keys
    // just at its ends would bend next to the climb.
    const int types[] = {0, MakeCurveType(CurveInterpolation_t::CatmullRom, CurveInterpolation_t::Linear)};
    for (const auto& c : cases)
        for (const int type : types)
            for (const bool isRecorded : {true, false}) {
                auto* log = MakeLog<float>({{}});
                log->GetOrCreateCurveInfo();
                auto* layer = log->GetTopLayer();
                for (int i = 0; i < 900; ++i) layer->AppendKey({1000 + 167 * i}, valueAt(i), type, isRecorded);
                c.reduce(*log);
                const std::ptrdiff_t way = &c - cases;
                if (isRecorded || way > 0) EXPECT_LT(log->GetTopLayer()->GetKeyCount(), 30) << way << " " << type;
                for (int i = 0; i < 900; ++i)
                    ASSERT_NEAR(log->GetValue({1000 + 167 * i}), valueAt(i), c.tolerance + 1e-6f)
                        << way << isRecorded << " " << i;
            }
}

TEST_F(LogTest, CompressedLayersKeepTheirValues) {
    const CUndoScope undo("test");
    const TestKeys<Vector> keys{
        {0, {0, 10, 0}}, {10, {1, 10, 0}}, {20, {2, 10, 0}}, {30, {2, 10, 0}}, {40, {-1.5f, 10, 0}}};
    auto* layer = MakeLayer(keys);
    auto* copy = MakeLayer<Vector>({});
    layer->Compress();
    EXPECT_EQ(layer->GetCompressedSize(), 52);
    // The values move into the compressed block, so the number of keys can't be taken from
    // m_Values while a layer is compressed.
    EXPECT_TRUE(layer->m_Values.IsEmpty());
    EXPECT_FALSE(layer->IsConstantValued());
    // The copy takes over the compressed form and turns it round: its time -15 is time 15 of the
    // source, halfway from 1 to 2.
    copy->CopyReversedLayer(*layer, {});
    EXPECT_TRUE(copy->IsCompressed());
    EXPECT_NEAR(copy->GetValue({-15}).x, 1.5f, 0.01f);
    EXPECT_NEAR(layer->GetValue({15}).x, 1.5f, 0.01f);
    auto data = layer->CreateSampleData();
    // ApplySampleData takes the data over and leaves the pointer empty, so it can't be applied
    // twice.
    copy->ApplySampleData(data);
    EXPECT_FALSE(data);
    EXPECT_NEAR(copy->GetKeyValue(4).x, -1.5f, 0.01f);
    layer->Decompress();
    for (size_t i = 0; i < keys.size(); ++i) {
        EXPECT_NEAR(layer->m_Values[int(i)].x, keys[i].second.x, 0.004f);
        EXPECT_EQ(layer->m_Values[int(i)].y, 10);
    }

    auto* rotations = MakeLayer<QuaternionStorage>({});
    for (int i = 0; i < 600; ++i) rotations->SetKey({i}, AngleQuaternion({0, float(i), 0}));
    rotations->Compress();
    EXPECT_TRUE(rotations->IsCompressed());
    for (const int i : {0, 254, 255, 256, 599})
        EXPECT_LT(QuaternionAngleDiff(rotations->GetValue({i}), AngleQuaternion({0, float(i), 0})), 0.1f) << i;
    auto* other = MakeLayer<QuaternionStorage>({});
    for (int i = 0; i < 600; ++i) other->SetKey({i}, AngleQuaternion({0, float(-i), 0}));
    other->Compress();
    // Both layers are compressed and turn opposite ways. The copy has to replace the old block: at
    // 599 that would still give 239 degrees instead of 121.
    rotations->CopyLayer(*other);
    EXPECT_LT(QuaternionAngleDiff(rotations->GetValue({599}), AngleQuaternion({0, -599, 0})), 0.1f);

    auto* far = MakeLayer<Vector>({{0, {}}, {1, {4000, 0, 0}}, {2, {}}});
    auto* floats = MakeLayer({{0, 1}, {1, 5}, {2, 3}});
    far->Compress();
    floats->Compress();
    EXPECT_FALSE(far->IsCompressed()) << "too much would be lost";
    EXPECT_FALSE(floats->IsCompressed());
}
