/*
 * Checks logs as stacks of layers, where the highest layer that covers a time gives the value,
 * along with their curve infos, bookmarks, undo steps and saved documents. The later tests watch
 * one rule: times, curve types and values are parallel arrays, with a compressed block in place of
 * the values at times, and an edit changes them together or not at all. kEdits serves two of these
 * tests: one runs each edit alone while something is locked, the other runs them in a row on each
 * type of value and then undoes them. Edits need the phase that BeginEdit starts, and that call
 * also drops elements that nothing refers to.
 */
#include "curvelog/curvetypes.h"
#include "logtest.h"

#include "morv0/buffer.h"

#include <regex>

using testing::ElementsAre;
using testing::IsEmpty;
using Keys = TestKeys<float>;

TEST_F(LogTest, EveryTypeOfValueHasItsClasses) {
    const CDisableUndo disableUndo;
    std::string types;
    // Codes without a log give null and are passed over, and the string below pins those that have
    // one. A new log comes with one layer, which bears its name and knows it as the owner.
    for (int code = 0; code <= 50; ++code) {
        CDmeLog* log = CreateLogForAttributeType(DmAttributeType_t(code));
        if (!log) continue;
        types += std::to_string(code) + " ";
        const CDmeLogLayer* layer = log->GetTopLayer();
        ASSERT_TRUE(layer);
        EXPECT_EQ(log->m_Layers.Count(), 1);
        EXPECT_EQ(layer->GetOwnerLog(), log);
        EXPECT_STREQ(layer->GetName(), log->GetName());
        EXPECT_EQ(std::string(log->GetTypeString()) + "Layer", layer->GetTypeString());
        EXPECT_EQ(layer->GetDataType(), log->GetDataType());
        EXPECT_EQ(log->GetOrCreateCurveInfo()->GetDataType(), log->GetDataType());
        EXPECT_EQ(log->GetAttribute("defaultvalue")->GetType(), log->GetDataType());
        DestroyElementRecursive(log);
    }
    EXPECT_EQ(types, "2 3 4 5 7 8 9 10 11 12 13 14 15 16 34 35 36 37 39 40 41 42 43 44 45 46 47 48 ");
    EXPECT_FALSE(g_pDataModel->CreateElement("DmeLogLayer", "abstract"));
}

TEST_F(LogTest, AttributesAreThoseOfDocuments) {
    const auto namesOf = [](const CDmElement& element) {
        std::string names;
        // The list runs from the last attribute back to the first, so each name is put in front to
        // make the string start with "name".
        for (auto* a = element.FirstAttribute(); a; a = a->NextAttribute())
            names = std::string(a->GetName()) + " " + names;
        return names;
    };
    auto* log = MakeLog<Vector2D>({});
    // Vector2D has a list of bookmarks per component, while QAngle has one for the whole value.
    EXPECT_EQ(namesOf(*log), "name layers curveinfo usedefaultvalue defaultvalue bookmarksX bookmarksY ");
    EXPECT_EQ(namesOf(*log->GetTopLayer()), "name times curvetypes values compressed ");
    EXPECT_EQ(namesOf(*MakeLog<QAngle>({})), "name layers curveinfo usedefaultvalue defaultvalue bookmarks ");
    const CUndoScope undo("test");
    EXPECT_EQ(namesOf(*log->GetOrCreateCurveInfo()),
              "name defaultCurveType minvalue maxvalue useEdgeInfo defaultEdgeZeroValue rightEdgeTime leftEdgeActive "
              "leftEdgeValue leftEdgeCurveType rightEdgeActive rightEdgeValue rightEdgeCurveType ");
}

TEST_F(LogTest, TheHighestLayerThatCoversATimeCounts) {
    const CUndoScope undo("test");
    // The layers cover 0 to 1000, 0 to 100 and 50 to 150. At 120 the second has ended, so without
    // the top the lowest answers. At 5000 none covers the time, and the lowest still gives the
    // value it holds.
    auto* log = MakeLog<float>({{{0, 1}, {1000, 1}}, {{0, 2}, {100, 2}}, {{50, 3}, {150, 3}}});
    CDmAttribute* below = m_pRoot->CreateAttribute("below", DmAttributeType_t::Float);
    const struct {
        int time;
        float value, withoutTop;
    } cases[] = {{75, 3, 2}, {120, 3, 1}, {25, 2, 2}, {500, 1, 1}, {5000, 1, 1}};
    for (const auto& c : cases) {
        EXPECT_EQ(log->GetValue({c.time}), c.value) << c.time;
        log->GetValueSkippingTopLayer({c.time}, {below});
        EXPECT_EQ(below->GetValue<float>(), c.withoutTop) << c.time;
    }
    EXPECT_THAT(log->GetLayersForTime({120}), ElementsAre(0, 2));
    // This opens the top layer behind its last key but not before its first, so 49 still belongs
    // to the layer below.
    log->GetTopLayer()->m_bRightInfinite = true;
    EXPECT_EQ(log->FindLayerForTime({5000}), 2);
    EXPECT_EQ(log->FindLayerForTime({49}), 1);
}

TEST_F(LogTest, KeysHaveCurveTypesWhileTheLogHasACurveInfo) {
    auto* log = MakeLog<float>({{{0, 0}, {10, 0}, {20, 0}}, {}});
    const auto typesOf = [&](int layer) { return std::vector(log->GetLayer(layer)->m_CurveTypes.Get()); };
    {
        const CUndoScope undo("add");
        // Creating the curve info gives the existing keys type 0. SetKey at 5 then inserts its
        // type at index 1, and 0x0f0f moves along with its key to index 2.
        log->GetOrCreateCurveInfo();
        log->GetLayer(0)->m_CurveTypes.Set(1, 0x0f0f);
        log->GetLayer(0)->SetKey({5}, 1, 3);
        EXPECT_THAT(typesOf(0), ElementsAre(0, 3, 0x0f0f, 0));
        EXPECT_THAT(typesOf(1), IsEmpty());
    }
    {
        const CUndoScope undo("remove");
        // Removing the curve info empties the types, so the step has to record them: nothing else
        // could tell the undo that one was 0x0f0f.
        log->SetCurveInfo(nullptr);
        EXPECT_THAT(typesOf(0), IsEmpty());
    }
    g_pDataModel->Undo();
    EXPECT_THAT(typesOf(0), ElementsAre(0, 3, 0x0f0f, 0)) << "undo brings back the keys' own types";

    // The copy points at the same layers, so making it must not touch the types of their keys.
    const CDmElement* copy = log->Copy(DmTraversalDepth_t::None); // which shares the layers
    EXPECT_THAT(typesOf(0), ElementsAre(0, 3, 0x0f0f, 0));
    g_pDataModel->DestroyElement(copy->GetHandle());

    const CUndoScope undo("documents may hold too few");
    // The append first fills in 0 for the four keys without a type. Otherwise 7 would stand at
    // index 0 and belong to the wrong key.
    log->GetLayer(0)->m_CurveTypes.RemoveAll();
    log->GetLayer(0)->AppendKey({30}, 1, 7);
    EXPECT_THAT(typesOf(0), ElementsAre(0, 0, 0, 0, 7));
}

TEST_F(LogTest, KeysWithTypesOfTheirOwnAreNeeded) {
    const CUndoScope undo("test");
    auto* log = MakeLog<float>({{{0, 0}, {10, 1}, {20, 2}, {30, 3}, {40, 4}}});
    auto* info = log->GetOrCreateCurveInfo();
    info->m_flMaxValue = 10;
    // The values lie on one line, so by value alone the keys at 10, 20 and 30 could go. The one at
    // 30 is needed for its hold, and 20 stays next to it because the types differ. The types have
    // to be removed along with their keys.
    const int straight = MakeCurveType(CurveInterpolation_t::Linear, CurveInterpolation_t::Linear);
    const int held = MakeCurveType(CurveInterpolation_t::Linear, CurveInterpolation_t::Hold);
    auto* layer = log->GetTopLayer();
    layer->m_CurveTypes.CopyArray(std::vector{straight, straight, straight, held, straight});
    layer->RemoveRedundantKeys(true);
    EXPECT_EQ(KeysOf(*layer), (Keys{{0, 0}, {20, 2}, {30, 3}, {40, 4}}));
    EXPECT_THAT(layer->m_CurveTypes.Get(), ElementsAre(straight, straight, held, straight));
}

TEST_F(LogTest, DamagedLayersKeepTheirWholeKeys) {
    const CDisableUndo disableUndo;
    auto* layer = MakeLayer({{0, 1}, {10, 2}});
    // There are now three times and two values. Loading cuts the arrays back to keys that have
    // both, so 20 goes.
    layer->m_Times.AddToTail({20});
    layer->OnElementUnserialized();
    EXPECT_EQ(KeysOf(*layer), (Keys{{0, 1}, {10, 2}}));
}

TEST_F(LogTest, AddingALayerIsOneChange) {
    auto* log = MakeLog<float>({{{0, 1}}});
    const int records = g_pDataModel->GetUndoRecordCount();
    DmElementHandle_t layer;
    {
        const CUndoScope undo("layer");
        layer = log->AddNewLayer()->GetHandle();
    }
    ASSERT_EQ(g_pDataModel->GetUndoRecordCount(), records + 1);
    EXPECT_STREQ(g_pDataModel->GetUndoRecord(records)->GetDesc(), "AddNewLayer");
    EXPECT_THAT(g_pDataModel->GetUndoRecord(records)->GetDescWithValue(), testing::HasSubstr("lc[2]"));
    g_pDataModel->Undo();
    EXPECT_EQ(log->m_Layers.Count(), 1);
    EXPECT_FALSE(g_pDataModel->GetElement(layer));
    // After the undo the handle finds no element, but the redo step still needs the layer, so the
    // clean-up in BeginEdit has to spare it. The redo then brings back the same handle.
    g_pDmElementFramework->BeginEdit();
    g_pDataModel->Redo();
    g_pDmElementFramework->BeginEdit();
    ASSERT_EQ(log->m_Layers.Count(), 2);
    EXPECT_EQ(log->GetTopLayer()->GetHandle(), layer);
    g_pDataModel->Undo();
    // With the redo step wiped nothing refers to the layer any more, and the next BeginEdit gives
    // up its handle.
    g_pDataModel->WipeRedo();
    g_pDmElementFramework->BeginEdit();
    EXPECT_FALSE(g_pDataModel->IsElementHandleValid(layer));
}

TEST_F(LogTest, LogsAreSavedAndLoaded) {
    const CDisableUndo disableUndo;
    auto* log = MakeLog<QuaternionStorage>({{{0, {}}, {10, AngleQuaternion({0, 90, 0})}, {20, {}}}, {{5, {}}}});
    log->GetLayer(0)->Compress();
    log->GetOrCreateCurveInfo()->m_nDefaultCurveType = 6;
    g_pDataModel->Init(); // makes the encodings known
    static constexpr DmFormat_t formats[]{{"logs", "Logs", "dmx", "keyvalues2", {}}};
    if (!g_pDataModel->FindFormat("logs")) g_pDataModel->AddFormats(formats);
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    ASSERT_TRUE(g_pDataModel->Serialize(buffer, "keyvalues2", "logs", log->GetHandle()));
    CUtlBuffer document = CUtlBuffer::Reading(buffer.View());
    DmElementHandle_t root;
    // The original is still loaded, so the copy needs new ids.
    g_pDataModel->Unserialize(document, "", "", "z:/copy.dmx", DmIdConflictPolicy_t::AllNewIds, &root);
    const auto* copy = g_pDataModel->GetElement<CDmeQuaternionLog>(root);
    ASSERT_TRUE(copy);
    // A new log starts with a layer of its own, which must not remain beside the two that are
    // loaded.
    EXPECT_EQ(copy->m_Layers.Count(), 2) << "those of the document alone";
    EXPECT_EQ(copy->GetTopLayer()->GetOwnerLog(), copy);
    EXPECT_TRUE(copy->GetLayer(0)->IsCompressed());
    EXPECT_EQ(copy->m_CurveInfo->m_nDefaultCurveType, 6);
    g_pDataModel->RemoveFileId(copy->GetFileId());
}

TEST_F(LogTest, TimesOfAllLayersAndBookmarksMove) {
    const CUndoScope undo("test");
    auto* log = MakeLog<float>({{{0, 0}, {100, 1}}, {{50, 0}}});
    log->m_Bookmarks[0].AddToTail({50});
    // The two steps apply in turn: (100 - 25) * 2 = 150 and (0 - 25) * 2 = -50, while 50 comes
    // back to 50 in the second layer and in the bookmarks.
    log->ShiftTimes({-25});
    log->ScaleTimes(2);
    EXPECT_EQ(KeysOf(*log->GetLayer(0)), (Keys{{-50, 0}, {150, 1}}));
    EXPECT_EQ(KeysOf(*log->GetLayer(1)), (Keys{{50, 0}}));
    EXPECT_EQ(log->m_Bookmarks[0][0], DmeTime_t{50});

    auto* info = ElementCast<CDmeFloatCurveInfo>(log->GetOrCreateCurveInfo());
    // An m_RightEdgeTime of 0 means that there is no edge, so it isn't shifted. A real edge that
    // would land on 0 goes to 1 to remain one. Mirroring would put it before 0, where it can't be
    // the right edge, so it is cleared.
    log->ShiftTimes({5});
    EXPECT_EQ(info->m_RightEdgeTime, DmeTime_t{0}) << "no end";
    info->m_RightEdgeTime = DmeTime_t{300};
    log->ScaleTimes(0.5f);
    EXPECT_EQ(info->m_RightEdgeTime, DmeTime_t{150});
    log->ShiftTimes({-150});
    EXPECT_EQ(info->m_RightEdgeTime, DmeTime_t{1}) << "0 would be no end";
    log->ScaleTimes(-1);
    EXPECT_EQ(info->m_RightEdgeTime, DmeTime_t{0}) << "it is on the left now";
}

TEST_F(LogTest, LayersBlendWithinASelection) {
    const CUndoScope undo("test");
    TimeSelectionBlend_t blend;
    // The weight rises from 0 to 1 between 0 and 100, stays at 1 up to 200 and falls back to 0 at
    // 300. Blending from 0 to 10 thus gives 5 at 50 and at 250. The output has keys at the corners
    // of the selection and at the keys of both layers within it, so there is none at 400.
    blend.m_falloffLeft = {0}, blend.m_holdLeft = {100}, blend.m_holdRight = {200}, blend.m_falloffRight = {300};
    auto* log = MakeLog<float>({{{0, 0}, {50, 0}, {150, 0}, {400, 0}}, {{100, 10}, {250, 10}}, {{100, 20}, {250, 20}}});
    auto* out = ElementCast<CDmeFloatLogLayer>(log->CreateLayer());
    out->SetOwnerLog(nullptr); // keeps redundant keys
    log->BlendLayersOverTimeSelection(log->GetLayer(0), log->GetLayer(1), out, blend);
    EXPECT_EQ(KeysOf(*out), (Keys{{0, 0}, {50, 5}, {100, 10}, {150, 10}, {200, 10}, {250, 5}, {300, 0}}));

    out->ClearKeys();
    blend.intensity = 0.25f;
    // The intensity mixes the two upper layers: 10 + 0.25 * 10 = 12.5 where the weight is 1, and
    // half of that, 6.25, at 50 and 250. Here the corners at 200 and 300 get no keys of their own.
    log->BlendMixedLayersOverTimeSelection(log->GetLayer(0), log->GetLayer(1), log->GetLayer(2), out, blend);
    EXPECT_EQ(KeysOf(*out), (Keys{{0, 0}, {50, 6.25f}, {100, 12.5f}, {150, 12.5f}, {250, 6.25f}}));
    g_pDataModel->DestroyElement(out->GetHandle());

    blend.intensity = 1;
    auto* stack = MakeLog<float>({{{0, 0}, {400, 0}}, {{100, 10}, {250, 10}, {350, 10}}});
    // A guard of -1 holds the blend back, and the top layer keeps its three keys. With 0 it is
    // rebuilt within the selection, so the key at 350 goes and the layer ends at 300.
    blend.guard = -1;
    stack->BlendTopLayerWithLayer(blend, 0);
    EXPECT_EQ(stack->GetTopLayer()->GetKeyCount(), 3);
    blend.guard = 0;
    stack->BlendTopLayerWithLayer(blend, 0);
    EXPECT_EQ(KeysOf(*stack->GetTopLayer()), (Keys{{0, 0}, {100, 10}, {200, 10}, {250, 5}, {300, 0}}));

    auto* vectors = MakeLog<Vector>({{{0, {1, 1, 1}}}, {{0, {5, 5, 5}}, {300, {5, 5, 5}}}});
    // Mask 1 selects x alone: x comes from the top layer, y and z from the one below.
    blend.componentMask = 1;
    vectors->BlendTopLayerWithLayer(blend, 0);
    EXPECT_EQ(vectors->GetTopLayer()->GetValue({150}), Vector(5, 1, 1));

    // Components outside the mask keep the keys that they alone need.
    auto* bent = MakeLog<Vector>({{{0, {}}, {100, {10, 0, 0}}, {200, {}}, {300, {}}}, {{0, {}}, {300, {}}}});
    // The output is also one of the inputs, so its old keys must be read before new ones replace
    // them. The x peak at 100 exists only in the lower layer and needs a key that the upper one
    // didn't have.
    auto* blended = bent->GetTopLayer();
    blend.componentMask = 2;
    bent->BlendLayersOverTimeSelection(bent->GetLayer(0), blended, blended, blend);
    EXPECT_EQ(blended->GetValue({100}), Vector(10, 0, 0));
}

TEST_F(LogTest, ArraysThatCannotChangeStayTogether) {
    const CDisableUndo disableUndo;
    auto* layer = MakeLayer({{0, 1}, {10, 2}, {20, 3}});
    // There are now four times and three values. Reading goes by the whole keys, so 35 gets the
    // value of the third, and copies have three keys as well. The compressed layer below is held
    // to the same rule.
    layer->m_Times.AddToTail({30}); // by somebody who doesn't know better
    EXPECT_EQ(layer->GetValue({35}), 3);
    auto* copy = MakeLayer({});
    copy->CopyShiftedKeys(*layer, {5}, {15}, {}, {});
    EXPECT_EQ(copy->GetKeyCount(), 3);
    auto* compressed = MakeLayer<Vector>({{0, {}}, {10, {1, 0, 0}}, {20, {}}});
    compressed->Compress();
    compressed->m_Times.AddToTail({30});
    EXPECT_EQ(compressed->GetKeyCount(), 3);
    layer->m_Times.RemoveMultiple(3, 1);
    // The values are locked but the times are not. The calls below have to find that out before
    // they touch the times, or the arrays would fall out of step.
    layer->m_Values.GetAttribute()->AddFlag(DMATTRIBUTE_READ_ONLY);
    EXPECT_EQ(layer->InsertKey({5}, 0), -1);
    layer->AppendKey({50}, 0);
    layer->RemoveKeys(0, 1);
    layer->ResampleAtFrameRate({1000, 1});
    layer->ResampleRangeAtInterval(0.0001, 0, false, {5}, {15});
    layer->BlendInSamples({}, *layer->GetKeysInRange({5}, {15}, true), 1);
    layer->CopyLayer(*MakeLayer({{0, 1}}));
    layer->ClearKeys();
    EXPECT_EQ(KeysOf(*layer), (Keys{{0, 1}, {10, 2}, {20, 3}}));
}

// The order matters where these run in a row. Compress comes first, so that the next edits may
// meet a compressed layer, and AddNewLayer comes before the blend and the flattening, which need a
// second layer to work on.
const std::function<void(CDmeLog&, CDmeLogLayer&)> kEdits[] = {
    [](auto&, auto& layer) { layer.Compress(); },
    [](auto&, auto& layer) { layer.InsertKeyWithCurveType({15}, 6); },
    [](auto&, auto& layer) { layer.FilterByKeyWindow(2); },
    [](auto&, auto& layer) { layer.FilterByTimeWindow({5}); },
    [](auto&, auto& layer) { layer.FilterByBinomialKernel(0, 9, 3, {}, 0.5f); },
    [](auto&, auto& layer) { layer.InterpolateValuesOverRange({10}, {40}, 5, false, false); },
    [](auto&, auto& layer) {
        layer.SpaceKeysByValueChange({{5}, {10}, {40}, {60}}, 0.5f);
    },
    [](auto&, auto& layer) {
        layer.BlendInSamples({{5}, {10}, {40}, {60}}, *layer.GetKeysInRange({7}, {50}, true), 1);
    },
    [](auto&, auto& layer) {
        const DmeTime_t times[]{{0}, {25}, {50}, {80}};
        layer.BlendKeysTowardSampleCurve(0, 9, times, {}, 0.7f);
    },
    [](auto&, auto& layer) {
        layer.BlendKeysTowardBezierRamps(0, 9, {3}, {{0}, {30}, {40}, {80}}, 0.5f);
    },
    [](auto&, auto& layer) { layer.CopyShiftedKeys(layer, {20}, {40}, {-5}, {5}, 3); },
    [](auto&, auto& layer) { layer.CopyReversedLayer(layer, {90}); },
    [](auto&, auto& layer) { layer.ResampleRangeAtInterval(0.0007, 0, false, {20}, {50}); },
    [](auto&, auto& layer) { layer.ScaleKeyTimes(0.3f); },
    [](auto&, auto& layer) { layer.ScaleKeyTimes(-1), layer.ShiftKeyTimes({31}); },
    [](auto&, auto& layer) { layer.TrimToTimeRange({3}, {22}); },
    [](auto&, auto& layer) { layer.RemoveRedundantKeys(true); },
    [](auto& log, auto&) {
        // AddNewLayer gives null when it is refused, and then there is nothing to seed.
        if (CDmeLogLayer* added = log.AddNewLayer()) added->SeedKey({12});
    },
    [](auto& log, auto&) {
        log.BlendTopLayerWithLayer({{{5}, {10}, {15}, {20}}}, 0);
    },
    [](auto& log, auto&) { log.FlattenLayers(0); },
    [](auto& log, auto&) {
        log.ResampleAtFrameRate({1, 4});
    },
    [](auto&, auto& layer) { layer.ResetToSingleKey({7}); },
};

// In each phase of the framework but that for edits, too.
TEST_F(LogTest, RefusedEditsLoseNothing) {
    const CDisableUndo disableUndo;
    for (const char* name : {"times", "curvetypes", "values", "compressed", "the framework"})
        for (const bool isCompressed : {false, true})
            for (const auto& edit : kEdits) {
                auto* log = MakeLog<Vector>({{}, {{25, {1, 1, 1}}}});
                auto* layer = log->GetLayer(0);
                for (int i = 0; i < 9; ++i) layer->SetKey({10 * i}, {float(i * i), 1, 2});
                if (isCompressed) layer->Compress();
                // Compression rounds values, so the keys are read after it. The comparison below
                // can then be exact.
                const TestKeys<Vector> keys = KeysOf(*layer);
                CDmAttribute* attribute = layer->GetAttribute(name);
                // There is no attribute called "the framework", so that row gets null and leaves
                // the phase for edits instead. BeginEdit returns to it before the keys are
                // compared.
                attribute ? attribute->AddFlag(DMATTRIBUTE_READ_ONLY) : g_pDmElementFramework->Operate();
                edit(*log, *layer);
                g_pDmElementFramework->BeginEdit();
                ASSERT_EQ(KeysOf(*layer), keys) << name << isCompressed << ' ' << &edit - kEdits;
            }
    auto* log = MakeLog<float>({{{0, 1}}, {{25, 1}}});
    log->m_Layers.GetAttribute()->AddFlag(DMATTRIBUTE_READ_ONLY);
    log->FlattenLayers(0);
    EXPECT_EQ(log->m_Layers.Count(), 2);

    log->m_Bookmarks[0].AddToTail({25});
    // Only the values of the lower layer are locked, not the times that a shift would change.
    // Still neither the upper layer nor the bookmark may move, since they would no longer fit the
    // layer that stayed.
    log->GetLayer(0)->m_Values.GetAttribute()->AddFlag(DMATTRIBUTE_READ_ONLY);
    log->ShiftTimes({5});
    log->ScaleTimes(2);
    EXPECT_EQ(KeysOf(*log->GetLayer(1)), (Keys{{25, 1}})) << "all times move, or none";
    EXPECT_EQ(log->m_Bookmarks[0][0], DmeTime_t{25});
}

// Undo and redo, too, while the list of layers can't be changed.
TEST_F(LogTest, RefusedStepsOfLayersLoseNothing) {
    const std::function<void(CDmeLog&)> steps[] = {
        [](CDmeLog& log) { log.AddNewLayer(); },
        [](CDmeLog& log) { log.FlattenLayers(0); },
    };
    for (const auto& step : steps) {
        auto* log = MakeLog<float>({{{0, 1}, {40, 2}}, {{10, 5}, {20, 6}}});
        const auto describe = [&] {
            g_pDmElementFramework->BeginEdit(); // what nobody needs goes
            std::vector<Keys> layers;
            // A handle without an element shows up as a pair of -1, so a layer that the clean-up
            // took although the list still names it makes the comparison fail.
            for (int i = 0; i < log->m_Layers.Count(); ++i)
                layers.push_back(log->GetLayer(i) ? KeysOf(*log->GetLayer(i)) : Keys{{-1, -1}});
            return layers;
        };
        const auto whileReadOnly = [&](auto&& change) {
            log->m_Layers.GetAttribute()->AddFlag(DMATTRIBUTE_READ_ONLY);
            change();
            log->m_Layers.GetAttribute()->RemoveFlag(DMATTRIBUTE_READ_ONLY);
        };
        const std::vector<Keys> before = describe();
        // The refused call must leave no undo step behind, or the first undo below would take back
        // that one instead of the real step.
        whileReadOnly([&] {
            const CUndoScope undo("refused");
            EXPECT_FALSE(log->AddNewLayer());
        });
        {
            const CUndoScope undo("step");
            step(*log);
        }
        const std::vector<Keys> after = describe();
        // With the list locked the undo changes nothing, and it must not lose the step either:
        // after the redo, which leaves things as they are, a plain undo still leads back to the
        // state before.
        whileReadOnly([] { g_pDataModel->Undo(); });
        EXPECT_EQ(describe(), after);
        g_pDataModel->Redo();
        EXPECT_EQ(describe(), after);
        g_pDataModel->Undo();
        EXPECT_EQ(describe(), before);
        whileReadOnly([] { g_pDataModel->Redo(); });
        EXPECT_EQ(describe(), before);
    }
}

// Their type is never compressed, so the numbers are lost. The times are not.
TEST_F(LogTest, DamagedCompressedLayersKeepTheirTimes) {
    const CDisableUndo disableUndo;
    auto* layer = MakeLayer({{0, 1}, {10, 2}, {20, 3}});
    // The block makes the layer look compressed, but a float layer has no way to decode it.
    // InsertKey fills in 0 for the three old times, so that 4 stands at the index of its own key.
    layer->m_Compressed = CUtlBinaryBlock(size_t(12));
    layer->m_Values.RemoveAll();
    layer->InsertKey({30}, 4);
    EXPECT_EQ(KeysOf(*layer), (Keys{{0, 0}, {10, 0}, {20, 0}, {30, 4}}));
}

// Every edit of every type leaves as many values as times, and undo takes all of it back.
TEST_F(LogTest, EditsOfAllTypesKeepKeysWhole) {
    const auto describe = [](const CDmeLog& log) {
        std::string text;
        for (int i = 0; i < log.m_Layers.Count(); ++i) {
            const CDmeLogLayer& layer = *log.GetLayer(i);
            // This flag isn't an attribute of the layer, so the loop below would miss a change to
            // it.
            text += layer.m_bLeftInfinite ? "open|" : "|";
            for (auto* a = layer.FirstAttribute(); a; a = a->NextAttribute()) text += a->GetValueAsString() + "|";
        }
        // An edit may turn 0 into -0, which counts as equal and records no undo step, so the text
        // must not differ either. The pattern leaves numbers such as -0.5 alone.
        return std::regex_replace(text, std::regex("-0(?![0-9.])"), "0"); // equal values are no change
    };
    const auto check = [&]<class T>(bool hasCurveInfo, std::type_identity<T>) {
        auto* log = MakeLog<T>({{}});
        {
            // The setup isn't recorded, so the steps undone below are those of the edits alone.
            const CDisableUndo disableUndo;
            if (hasCurveInfo) log->GetOrCreateCurveInfo();
            log->GetTopLayer()->m_bLeftInfinite = true;
            for (int i = 0; i < 9; ++i) log->GetTopLayer()->SetKey({10 * i}, DmValueType<T>::Default());
            // One key in the middle gets a different value, so that edits of these types have
            // something to change. The other types keep nine equal keys.
            if constexpr (std::is_arithmetic_v<T>) log->GetTopLayer()->SetKeyValue(4, T(3));
            if constexpr (std::is_same_v<T, Vector>) log->GetTopLayer()->SetKeyValue(4, {1, 2, 3});
            if constexpr (std::is_same_v<T, QuaternionStorage>)
                log->GetTopLayer()->SetKeyValue(4, AngleQuaternion({10, 20, 30}));
        }
        // states[0] is the log before the edits, and states[i] the log after edit number i,
        // counted from 1.
        std::vector<std::string> states{describe(*log)};
        for (const auto& edit : kEdits) {
            {
                const CUndoScope undo("edit");
                edit(*log, *log->GetLayer(0));
            }
            for (int i = 0; i < log->m_Layers.Count(); ++i) {
                const auto* layer = log->GetLayer(i);
                const int count = layer->GetKeyCount();
                const std::string what = std::string(log->GetName()) + " " + std::to_string(states.size());
                // A compressed layer keeps no plain values, and curve types are there exactly when
                // the log has a curve info. The layer has to keep at least one key through it all.
                ASSERT_EQ(layer->m_Values.Count(), layer->IsCompressed() ? 0 : count) << what;
                ASSERT_EQ(layer->m_CurveTypes.Count(), hasCurveInfo ? count : 0) << what;
                ASSERT_GT(count, 0) << what;
                ASSERT_TRUE(std::ranges::is_sorted(layer->m_Times)) << what;
            }
            states.push_back(describe(*log));
        }
        for (size_t i = states.size() - 1; i > 0; --i) {
            // An edit that changed nothing left no step. An undo for it would take back an earlier
            // edit, and the states from here on would no longer match.
            if (states[i] == states[i - 1]) continue; // no step
            g_pDataModel->Undo();
            ASSERT_EQ(describe(*log), states[i - 1]) << log->GetName() << " " << i;
        }
        // The next type of value has to start without steps of this log.
        g_pDataModel->WipeUndo();
    };
    for (const bool hasCurveInfo : {false, true}) {
// LOG_VALUE_TYPES applies CHECK to one type after another. The dots take up what else it passes,
// which isn't needed here.
#define CHECK(T, ...) check(hasCurveInfo, std::type_identity<T>());
        LOG_VALUE_TYPES(CHECK)
    }
}
