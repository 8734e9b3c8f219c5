/*
 * Checks the calculations that nodes build on, one subject to a test: cycles, strides and feet,
 * damping, parameter values, cached poses and the loading of stored values. The tests share no
 * state and run no graph. They pass in plain numbers and compare results that can be worked out by
 * hand, above all at the borders: the wrap of a cycle, empty lists, ranges turned round, steps of
 * no length.
 */
#include "animgraph/cycles.h"
#include "animgraph/movement/damping.h"
#include "animgraph/movement/footmotion.h"
#include "animgraph/parameters/parameters.h"
#include "animgraph/parameters/paramspans.h"
#include "animgraph/posecache.h"
#include "modeldata/animskeleton.h"
#include "morv0/kv3text.h"
#include "schemalib/serialize.h"
#include "schemalib/transfer.h"

#include <cfloat>
#include <cmath>
#include <gtest/gtest.h>

TEST(Cycles, AreWrappedAndBlendedTheShorterWay) {
    // Both ends of the range are possible results: 1 is kept, 2 becomes 0 and -1 becomes 1.
    // Callers can't count on a cycle below 1.
    for (auto [cycle, wrapped] : {std::pair(1.25f, 0.25f), {2, 0}, {1, 1}, {-0.25f, 0.75f}, {-1, 1}})
        EXPECT_FLOAT_EQ(WrapCycle(cycle), wrapped) << cycle;
    // From 0.9 up to 0.1 it is only 0.2 across the wrap, and a quarter of that is 0.05. In the
    // next line half of 0.3 leads to 1.05, which is 0.05 again.
    EXPECT_FLOAT_EQ(BlendCycle(0.25f, 0.9f, 0.1f), 0.95f);
    EXPECT_NEAR(BlendCycle(0.5f, 0.9f, 0.2f), 0.05f, 1e-6f);
    EXPECT_EQ(BlendCycle(0.5f, 0.9f, 0.1f), 1);

    // 3 * 1 / 2 is 1.5, which a loop takes to 0.5 and a single run stops at 1. A loop that comes
    // out at exactly 1 gives 0 here, though WrapCycle keeps a 1.
    EXPECT_FLOAT_EQ(CalcCycleFromTime(0, 3, 1, 2, true), 0.5f);
    EXPECT_FLOAT_EQ(CalcCycleFromTime(0, 3, 1, 2, false), 1);
    EXPECT_FLOAT_EQ(CalcCycleFromTime(0, 2, 1, 2, true), 0);
    EXPECT_FLOAT_EQ(CalcCycleFromTime(0, 1, -1, 0, true), 0);
    EXPECT_FLOAT_EQ(CalcCycleFromTimeAndRate(0, 1, 0, true), 1);

    // Cycle and loops together are the way that was gone: 0.5 + 0.75 is 0.25 in loop 1, and 0 -
    // 0.25 is 0.75 in loop -1. Landing on 1 is still the end of loop 0, while 2 is the start of
    // loop 2.
    struct Case {
        float cycle, elapsed, result;
        int loops;
    } cases[] = {{0, 1, 1, 0}, {0, 2, 0, 2}, {0.5f, 0.75f, 0.25f, 1}, {0, -0.25f, 0.75f, -1}};
    for (const Case& c : cases) {
        const AdvancedCycle advanced = AdvanceCycle(c.cycle, c.elapsed, 1, 1, true);
        EXPECT_FLOAT_EQ(advanced.cycle, c.result);
        EXPECT_EQ(advanced.loops, c.loops);
    }
}

TEST(Strides, AreFoundByTheirCycles) {
    std::vector<CFootStride> strides(2);
    strides[0].m_definition.m_stanceCycle.m_flCycle = 0.2f;
    strides[1].m_definition.m_stanceCycle.m_flCycle = 0.7f;
    strides[1].m_definition.m_flStanceDirectionMS = 30;
    // A stride lasts from its stance to the next one, so the last goes on past the wrap: 0.1 lies
    // before the first stance at 0.2 and belongs to stride 1.
    for (auto [cycle, stride] : {std::pair(0.5f, 0), {0.8f, 1}, {0.1f, 1}})
        EXPECT_EQ(FindStrideIndex(strides, cycle), stride) << cycle;
    EXPECT_EQ(FindStrideIndex({}, 0.5f), -1);
    // Stride 1 goes from 0.7 to 1.2. Cycle 0.1 counts as 1.1 in it, and 0.4 / 0.5 is 0.8. The next
    // line goes the same way back.
    EXPECT_FLOAT_EQ(CycleToStrideFraction(strides, 1, 0.1f), 0.8f);
    EXPECT_FLOAT_EQ(StrideFractionToCycle(strides, 1, 0.8f), 0.1f);
    EXPECT_FALSE(MakeFootMotion({}, 0.5f).IsValid());
    // Stride 0 goes from 0.2 to 0.7, so 0.45 is its middle. The next stance is that of stride 1,
    // with its direction of 30.
    const CFootMotionState foot = MakeFootMotion(strides, 0.45f);
    EXPECT_FLOAT_EQ(foot.m_flStrideProgress, 0.5f);
    EXPECT_EQ(foot.m_flNextStanceDirection, 30);
}

TEST(FootMotion, Blends) {
    auto foot = [](float progress, FootPhase phase) {
        CFootMotionState state;
        state.m_flStrideProgress = progress;
        state.m_nPhase = phase;
        state.m_flStrideRate = 2;
        return state;
    };
    using enum FootPhase;
    // The progress wraps like a cycle: halfway from 0.9 to 1.2 is 1.05. The phase depends on the
    // order of the two states, since a foot that goes from Stance to Off lifts, and from Off to
    // Stance it strikes.
    EXPECT_NEAR(BlendFootMotion(0.5f, foot(0.9f, Stance), foot(0.2f, Off)).m_flStrideProgress, 0.05f, 1e-6f);
    EXPECT_EQ(BlendFootMotion(0.5f, foot(0.9f, Stance), foot(0.2f, Off)).m_nPhase, Lift);
    EXPECT_EQ(BlendFootMotion(0.5f, foot(0.9f, Off), foot(0.2f, Stance)).m_nPhase, Strike);
    EXPECT_EQ(BlendFootMotion(0.5f, foot(0.9f, Lift), foot(0.2f, Strike)).m_nPhase, Strike);

    CFootMotionState invalid;
    invalid.m_nPhase = Stance;
    invalid.m_vStancePosition = {8, 0, 0};
    // Progress and rate come from the valid state alone, whatever its weight: half a stride is
    // left at 2 strides a second, which takes 0.25 seconds. The positions do blend: 8 * 0.75 + 0 *
    // 0.25 is 6.
    const CFootMotionState blend = BlendFootMotion(0.25f, invalid, foot(0.5f, Lift));
    EXPECT_EQ(blend.m_flStrideProgress, 0.5f);
    EXPECT_EQ(blend.m_vStancePosition, Vector(6, 0, 0));
    EXPECT_FLOAT_EQ(blend.GetTimeToStrideEnd(), 0.25f);
    for (float weight : {0.25f, 0.75f}) // a foot in the air has no place to blend with
        EXPECT_EQ(BlendFootMotion(weight, invalid, {}).m_vStancePosition.x, weight < 0.5f ? 8 : 0);

    // A speed of 3 that falls evenly to 0 within 1 second covers 3 * 1 / 2.
    EXPECT_EQ(GetStoppingDisplacement(0, 1, {3, 0, 0}), Vector(1.5f, 0, 0));
    EXPECT_NEAR(GetStoppingDisplacementOver(0.5f, 1, 1, {0, 0.2f, 0}).y, 0.025f, 1e-6f);
    EXPECT_EQ(GetStoppingDisplacementOver(0, 1, 1, {0.05f, 0, 0}), Vector());
}

TEST(Damping, FollowsItsTarget) {
    using enum DampingSpeedFunction;
    // Each case starts at 0. Constant goes at most scale * step, here 10 * 0.1, and stops at a
    // nearer target instead of passing it. Spring covers 3 of 4 in the first second and has
    // arrived by 2.5.
    struct Case {
        DampingSpeedFunction function;
        float scale, target, step, result;
    } cases[] = {
        {NoDamping, 1, 5, 0, 5},
        {Constant, 10, 5, 0, 0},
        {Constant, 10, 5, 0.1f, 1},
        {Constant, 10, 0.5f, 0.1f, 0.5f},
        {Spring, 1, 4, 1, 3},
        {Spring, 1, 4, 2.5f, 4},
        {Spring, 1, -4, 1, -3},
        {Constant, 0, 5, 1, 0},
        {Constant, 1, 1e-6f, 1e-9f, 1e-6f},
    };
    for (const Case& c : cases) {
        CAnimInputDamping damping;
        damping.m_speedFunction = c.function;
        damping.m_fSpeedScale = c.scale;
        EXPECT_NEAR(damping.GetDampedValue(0.0f, c.target, c.step), c.result, 1e-5f) << int(c.function) << c.target;
        // A number without damping is at its target even after a step of 0, but a vector stays
        // where it is, so these cases don't hold for it.
        if (c.step == 0) continue;
        EXPECT_NEAR(damping.GetDampedValue(Vector(), Vector(0, c.target, 0), c.step).y, c.result, 1e-5f);
    }
    CAnimInputDamping slow;
    slow.m_speedFunction = Constant;
    slow.m_fSpeedScale = 0.05f;
    float value = 0;
    // 640 steps of 1/64 are 10 seconds, and 10 * 0.05 is 0.5. A step is only about 0.0008, less
    // than the gap between two floats near 10000, so it would be rounded badly if it were taken
    // off the distance instead of added to the value.
    for (int i = 0; i < 640; ++i) value = slow.GetDampedValue(value, 10000, 1 / 64.0f);
    EXPECT_NEAR(value, 0.5f, 1e-3f) << "a far target";
    EXPECT_EQ(CAnimInputDamping().GetDampedValue(Vector(), Vector(1, 0, 0), 0), Vector()) << "unlike a number";
}

TEST(Parameters, LimitTheirValues) {
    CFloatAnimParameter speed;
    // A new float parameter goes from 0 to 1. NaN fails both comparisons in the expected value, so
    // 0 is expected for it.
    for (float value : {2.5f, -1.0f, std::nanf(""), 0.25f})
        EXPECT_EQ(speed.ClampValue(value), value > 1 ? 1.0f : value == 0.25f ? 0.25f : 0.0f) << value;
    EXPECT_EQ(speed.ClampValue(7), 0.0f) << "an integer";
    CIntAnimParameter count;
    // With the limits turned round the lower one is looked at first: 3 is below 10 and becomes 10,
    // and 17 isn't, so it becomes 5. std::clamp doesn't allow such a range.
    count.m_minValue = 10;
    count.m_maxValue = 5;
    EXPECT_EQ(count.ClampValue(3), 10);
    EXPECT_EQ(count.ClampValue(17), 5);
    CQuaternionAnimParameter turn;
    EXPECT_EQ(turn.ClampValue(Quaternion{0, 0, 0, 2}), (Quaternion{0, 0, 0, 1}));
    // A quaternion without length can't be normalized and becomes the one that turns nothing.
    EXPECT_EQ(turn.ClampValue(Quaternion{0, 0, 0, 0}), (Quaternion{0, 0, 0, 1}));

    CEnumAnimParameter stance;
    EXPECT_EQ(stance.ClampValue(uint8_t(3)), uint8_t(0));
    stance.m_name = "Move Style";
    stance.m_enumOptions.resize(257);
    EXPECT_EQ(stance.ClampValue(uint8_t(7)), CAnimVariant(uint8_t(7)));
    EXPECT_EQ(stance.GetMaxValue(), CAnimVariant(uint8_t(254))); // 255 stands for none
    stance.m_enumOptions = {"Idle", "Run Fast!"};
    // An index past the last option becomes the last one. Without options, as above, it becomes 0.
    EXPECT_EQ(stance.ClampValue(uint8_t(5)), uint8_t(1));
    // Letters go to upper case, the space becomes an underscore and the exclamation mark is
    // dropped.
    EXPECT_EQ(stance.GetOptionIdentifier(1), "ENUM_MOVE_STYLE_RUN_FAST");
    EXPECT_EQ(stance.GetOptionIdentifier(2), "ENUM_MOVE_STYLE_INVALID");
    // A float is no value for an enum, and the default is none afterwards.
    stance.SetDefaultValue(1.0f);
    EXPECT_EQ(stance.GetDefaultValue(), uint8_t(255));

    stance.m_bGameWritable = false;
    EXPECT_EQ(stance.GetDisplayColor(), (Color{78, 201, 176, 255}));
    EXPECT_EQ(stance.GetTypeInfo().FindAttribute<Attribute::AnimGraph::ParamType>()->m_Value,
              AnimParamType_t::ANIMPARAM_ENUM);
    EXPECT_STREQ(stance.GetTypeInfo().GetFriendlyName(), "Enum");
}

TEST(Variants, MakeValuesOfEachType) {
    using enum AnimParamType_t;
    // For a bool the size counts and not the sign, and almost 0 is still false. An int loses its
    // fraction towards 0, and a number too large for it becomes 0.
    EXPECT_EQ(MakeVariantFromFloat(ANIMPARAM_BOOL, 0.0005f), false);
    EXPECT_EQ(MakeVariantFromFloat(ANIMPARAM_BOOL, -2), true);
    EXPECT_EQ(MakeVariantFromFloat(ANIMPARAM_INT, -1.7f), -1);
    EXPECT_EQ(MakeVariantFromFloat(ANIMPARAM_INT, 1e20f), 0);
    // A bool can't be blended: the first holds until the second has the whole weight.
    EXPECT_EQ(BlendVariants(true, false, 0.999f), true);
    EXPECT_EQ(BlendVariants(true, false, 1), false);
    EXPECT_EQ(BlendVariants(2.0f, 4.0f, 0.25f), 2.5f);

    ParamSpan_t span;
    // A sample is a value and its cycle. Before the first and after the last the value is held,
    // and between them it is blended, so 0.5 gives 2.
    span.m_samples = {{1.0f, 0.25f}, {3.0f, 0.75f}};
    for (auto [cycle, value] : {std::pair(0.0f, 1.0f), {0.5f, 2}, {1, 3}})
        EXPECT_EQ(span.GetValue(cycle), value) << cycle;
}

TEST(PoseCache, KeepsTheLatestTwelveInOrder) {
    CPoseCache cache;
    for (float time : {3.0f, 1.0f, 2.0f}) cache.PushSorted({{}, nullptr, time});
    for (int i = 0; i < 3; ++i) EXPECT_EQ(cache[i].m_flTime, i + 1);
    // With these ten there would be 13 poses. The one of time 1 falls out, which leaves 2 to 13.
    for (int i = 4; i <= 13; ++i) cache.Push({{}, nullptr, float(i)});
    EXPECT_EQ(cache.Count(), 12);
    EXPECT_EQ(cache[0].m_flTime, 2);
    EXPECT_EQ(cache.GetNewest().m_flTime, 13);
}

TEST(Transforms, KeepTheirSizeWhenTheFileHasNoScale) {
    CAnimSkeleton skeleton;
    KeyValues3 stored;
    // Of eight numbers the fourth is the scale, and a 0 there is read as 1. Seven numbers have no
    // scale, which gives 1 as well.
    ASSERT_TRUE(LoadKV3Text_NoHeader(&stored, nullptr, R"({ m_localSpaceTransforms = [
        [ 1.0, 2.0, 3.0, 0.0, 0.0, 0.0, 0.0, 1.0 ],
        [ 1.0, 2.0, 3.0, 0.0, 0.0, 0.0, 1.0 ],
        [ 1.0, 2.0, 3.0, 2.0, 0.0, 0.0, 0.0, 1.0 ] ] })"));
    ASSERT_TRUE(LoadObject(skeleton, stored));
    const float scales[] = {1, 1, 2};
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(skeleton.m_localSpaceTransforms[i].scale, scales[i]) << i;
        EXPECT_EQ(skeleton.m_localSpaceTransforms[i].position, Vector(1, 2, 3));
        EXPECT_EQ(skeleton.m_localSpaceTransforms[i].orientation.w, 1);
    }
}

TEST(Variants, SayWhichTokensTheyCannotRead) {
    struct Case {
        const char *stored, *text; // the text of the token
        const char* error;
    } cases[] = {
        {"{ m_nType = 7 m_data = \"Walk\" }", "walk", ""},
        {"{ m_nType = 7 m_data = \"\" }", "", ""},
        {"{ m_nType = 7 }", "", "Cannot convert KV3 type 'null' (1) to a string token"},
        {"{ m_nType = 7 m_data = 12 }", "", "m_data: Cannot convert KV3 type 'int' (3) to a string token"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.stored);
        KeyValues3 stored;
        ASSERT_TRUE(LoadKV3Text_NoHeader(&stored, nullptr, c.stored));
        CKV3TransferLoadContext context;
        CAnimVariant value;
        LoadValue(value, stored, context);
        EXPECT_EQ(value, CAnimVariant(CUtlStringToken(c.text)));
        EXPECT_NE(context.m_ErrorText.find(c.error), std::string::npos) << context.m_ErrorText;
        EXPECT_TRUE(context.m_bSuccess); // the rest of the document can be read
    }
}
