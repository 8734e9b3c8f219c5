/*
 * Checks curve types, rotation blends, Bezier samples and time selections as plain functions
 * first, then whole logs whose curve info shapes the values between and beyond their keys. The log
 * tests run without undo: they build a log from keys, get its curve info, change types, limits or
 * edges there and compare what GetValue returns. Many of them change the same log step by step, so
 * the order of their lines matters.
 */
#include "common/tests/logcapture.h"
#include "curvelog/bezierramps.h"
#include "curvelog/curvetypes.h"
#include "curvelog/rotations.h"
#include "logtest.h"

using enum CurveInterpolation_t;

TEST(CurveTypes, HaveNames) {
    EXPECT_EQ(GetCurveTypeName(MakeCurveType(EaseIn, Hold)), "curve_easein_to_curve_hold");
    EXPECT_EQ(GetCurveTypeName(MakeCurveType(EaseIn, Hold), true), "Ease In <-> Hold");
    // The raw number 17 is the default type on one side and a number without a name on the other,
    // which still has to give a text.
    EXPECT_EQ(GetCurveTypeName(17), "curve_default_to_curve___UNKNOWN__");
}

TEST(CurveTypes, ShapeTheWayBetweenTwoPoints) {
    // The way goes from the second point to the third, so a straight line has y = 0.5 in the
    // middle. The outer two points only matter to types that look at the neighbours.
    const Vector points[]{{0, 0, 0}, {1, 0, 0}, {2, 1, 0}, {4, 1, 0}};
    const struct {
        CurveInterpolation_t type;
        float half; // y in the middle
    } cases[] = {
        {Linear, 0.5f},
        {EaseIn, std::sqrt(0.5f)},
        {EaseOut, 1 - std::sqrt(0.5f)},
        {EaseInOut, 0.5f},
        {SimpleCubic, 0.5f},
        {BSpline, 0.5f},
        {Hold, 0},
        {Decay, 1 - std::sqrt(0.001f)},
        {CatmullRom, 0.5f},
        {CatmullRomNormalizeX, 0.5f},
        {Default, 0.5f},
        {Kochanek, 0.5f},
        {KochanekEarly, 0.5066125f},
        {KochanekLate, 0.4933875f},
    };
    for (const auto& c : cases) EXPECT_NEAR(CurveInterpolate(c.type, points, 0.5f).y, c.half, 1e-5f) << int(c.type);

    LogCapture capture;
    // Types without a shape fall back to the default one and log their number. They are compared
    // at 0.3 because many shapes share the value 0.5 in the middle.
    for (const CurveInterpolation_t unknown : {Bezier, CurveInterpolation_t(-1)})
        EXPECT_EQ(CurveInterpolate(unknown, points, 0.3f), CurveInterpolate(Default, points, 0.3f));
    EXPECT_EQ(capture.text, "Unknown interpolation type 16\nUnknown interpolation type -1\n");
}

TEST(Rotations, BlendAlongTheShorterWay) {
    const Quaternion none, quarter{0, 0, 0.7071068f, 0.7071068f}, half{0, 0, 1, 0};
    const auto expectNear = [](const Quaternion& a, const Quaternion& b) {
        EXPECT_LT(QuaternionAngleDiff(a, b), 0.05f);
    };
    expectNear(QuaternionFastSlerp(none, quarter, 0.5f), AngleQuaternion({0, 45, 0}));
    // A negated quaternion is the same rotation, so the blend must not take the long way round to
    // it.
    expectNear(QuaternionFastSlerp(none, -quarter, 0.5f), AngleQuaternion({0, 45, 0}));
    expectNear(QuaternionFastSlerp(none, -none, 0.3f), none);
    EXPECT_EQ(QuaternionFastSlerp({0, 0, 0, 0}, {0, 0, 0, 0}, 0.5f), none);
    // At 180 degrees both ways are equally long, and this pins the one with negative z. An exact
    // blend would have sin(22.5°) = 0.38268 there.
    EXPECT_NEAR(QuaternionFastSlerp(none, half, 0.25f).z, -0.38277f, 1e-4f);
    EXPECT_NEAR(QAngleFastSlerp({}, {0, 90, 0}, 0.5f).y, 45, 0.01f);

    const Quaternion three[]{none, quarter, half};
    // 0 and 90 degrees give 45, and a third of the way from there to 180 is 90.
    expectNear(QuaternionAverage(three), quarter);
    EXPECT_EQ(QuaternionAverage({}), none);

    const Quaternion ten = AngleQuaternion({0, 10, 0});
    // 10 degrees in 10 ticks make 25 degrees in 25 ticks.
    expectNear(ExtrapolateQuaternion(none, none, ten, {10}, {25}), AngleQuaternion({0, 25, 0}));
    // Three steps back of 10 degrees each take 90 to 60; step and time are both negative.
    expectNear(ExtrapolateQuaternion(quarter, ten, none, {-10}, {-30}), AngleQuaternion({0, 60, 0}));
    // A step of 0 has no speed, so the base comes back as it is.
    expectNear(ExtrapolateQuaternion(quarter, none, ten, {0}, {30}), quarter);

    expectNear(MaskQuaternionAxes(AngleQuaternion({10, 20, 30}), AngleQuaternion({40, 50, 60}), 2),
               AngleQuaternion({10, 50, 30}));
}

TEST(Bezier, SamplesNeverGoBackInTime) {
    CTypedLogLayerSampleData<float> samples;
    SampleBezierSegment<float>({100}, {{0}, {100}, {200}, {300}}, {0, 1, 2, 3}, samples);
    std::vector<int> times;
    for (const DmeTime_t time : samples.m_Times) times.push_back(time.m_nTicks);
    EXPECT_EQ(times, (std::vector{27, 81, 135, 189, 243, 300}));
    // On this even segment the value is 3 times the fraction of the way, so the third sample is at
    // 5/11.
    EXPECT_NEAR(samples.m_Values[2], 1.363636f, 1e-5f);
    // The samples go to the same list, which already ends at 300. Of this segment only 310 is
    // later.
    SampleBezierSegment<float>({100}, {{250}, {250}, {250}, {310}}, {7, 7, 7, 8}, samples);
    // This one ends at 300, before the 310 in the list, so it adds nothing and 6 + 1 samples
    // remain.
    SampleBezierSegment<float>({0}, {{0}, {100}, {200}, {300}}, {0, 1, 2, 3}, samples);
    EXPECT_EQ(samples.m_Times.Count(), 7) << "only the end of the second segment is later";
    EXPECT_EQ(samples.m_Times.back(), DmeTime_t{310});
}

TEST(TimeSelection, FadesAtItsEdges) {
    // The selection rises from 100 to 200 and falls from 300 to 500: 125 is a quarter of the way
    // up, and at 450 a quarter of the way down is left.
    DmeTimeSelectionWindow_t window{{100}, {200}, {300}, {500}};
    const std::pair<int, float> weights[] = {
        {99, 0}, {100, 0}, {125, 0.25f}, {200, 1}, {300, 1}, {450, 0.25f}, {501, 0}};
    for (const auto& [time, weight] : weights) {
        EXPECT_FLOAT_EQ(GetTimeSelectionWeight(window, {time}), weight) << time;
        EXPECT_FLOAT_EQ(GetTimeSelectionRamp(window, {time}), weight) << time;
    }
    const DmeTimeSelectionWindow_t hard{{100}, {100}, {200}, {200}}, moment{{100}, {100}, {100}, {100}};
    EXPECT_EQ(GetTimeSelectionRamp(hard, {100}), 1);
    EXPECT_EQ(GetTimeSelectionRamp(hard, {200}), 0) << "a key there holds what is outside";
    // If all four times are the same, that moment is selected, although it is a right edge too.
    EXPECT_EQ(GetTimeSelectionRamp(moment, {100}), 1);
    window.m_interpolatorLeft = int(EaseIn);
    // Halfway up, the ease replaces the even 0.5.
    EXPECT_FLOAT_EQ(GetTimeSelectionWeight(window, {150}), std::sqrt(0.5f));
    EXPECT_FLOAT_EQ(GetTimeSelectionWeight({.m_holdLeft = {0}}, {-1}), 1) << "far ends are far away";
}

// --- Logs with a curve info -----------------------------------------------------------------------------

TEST_F(LogTest, CurvesFollowTheTypesOfTheirKeys) {
    const CDisableUndo disableUndo;
    auto* log = MakeLog<float>({{{10000, 1}, {20000, 3}}});
    auto* info = ElementCast<CDmeFloatCurveInfo>(log->GetOrCreateCurveInfo());
    info->m_nDefaultCurveType = MakeCurveType(Linear, Linear);
    // The line from 1 to 3 would be at 2 here, but the maximum is still the default one.
    EXPECT_EQ(log->GetValue({15000}), 1) << "at most the maximum";
    info->m_flMaxValue = 10;
    EXPECT_FLOAT_EQ(log->GetValue({15000}), 2);
    // 5000 is halfway from 0 at time 0 to the first key's 1 at 10000.
    EXPECT_FLOAT_EQ(log->GetValue({5000}), 0.5f) << "comes from the left edge";
    EXPECT_EQ(log->GetValue({30000}), 3);

    auto& types = log->GetTopLayer()->m_CurveTypes;
    types.Set(0, MakeCurveType(Linear, EaseInOut));
    const float eased = 1 + 2 * 0.15625f, straight = 1.5f;
    EXPECT_NEAR(log->GetValue({12500}), eased + 0.25f * (straight - eased), 1e-5f) << "from one type to the other";
    types.Set(0, MakeCurveType(Linear, Hold));
    // A held key isn't mixed with the next key's type, or this would be close to 3.
    EXPECT_EQ(log->GetValue({19999}), 1);

    info->m_RightEdgeTime = DmeTime_t{25000};
    // Beyond the right edge the value is 0 at first, then the info's own zero value once edge info
    // is used, and the edge's value once that edge is active.
    EXPECT_EQ(log->GetValue({26000}), 0);
    info->m_bUseEdgeInfo = true;
    info->m_DefaultEdgeZeroValue = 2;
    EXPECT_EQ(log->GetValue({26000}), 2);
    info->m_bRightEdgeActive = true;
    info->m_RightEdgeValue = 7;
    EXPECT_EQ(log->GetValue({26000}), 7);
    // 22500 is halfway from the last key, 3 at 20000, to the edge, 7 at 25000.
    EXPECT_FLOAT_EQ(log->GetValue({22500}), 5) << "on the way there";
}

// Neither what isn't there beyond the ends bends a curve, nor the other side of a step.
TEST_F(LogTest, ConstantValuesStayConstant) {
    const CDisableUndo disableUndo;
    auto* log = MakeLog<float>({{{10, 0.5f}, {10000, 0.5f}, {20000, 0.5f}, {30000, 0.5f}, {30001, 8}, {40000, 8}}});
    auto* info = log->GetOrCreateCurveInfo();
    // The limits are wide, so that clamping can't hide a curve that swings past the keys.
    info->m_flMinValue = -1000, info->m_flMaxValue = 1000;
    for (const int type :
         {MakeCurveType(CatmullRomNormalizeX, CatmullRomNormalizeX), info->m_nDefaultCurveType.Get()}) {
        info->m_nDefaultCurveType = type;
        log->SetCurveInfo(info);
        for (int time = 10; time <= 30000; time += 333) EXPECT_NEAR(log->GetValue({time}), 0.5f, 1e-4f) << time;
        for (int time = 30001; time <= 41000; time += 333) EXPECT_NEAR(log->GetValue({time}), 8, 1e-4f) << time;
    }
    // This type gives the slope instead of the value, and a constant has none.
    info->m_nDefaultCurveType = MakeCurveType(CatmullRomTangent, CatmullRomTangent);
    EXPECT_NEAR(log->GetValue({15000}), 0, 1e-4f) << "its slope";
}

// Clips have times below 0, before their start.
TEST_F(LogTest, NothingMovesBeforeTheLeftEdge) {
    const CDisableUndo disableUndo;
    const Quaternion turned = AngleQuaternion({0, 90, 0});
    // The two logs differ in whether their first key is after time 0 or on it.
    auto* positions = MakeLog<Vector>({{{1000, {10, 0, 0}}, {20000, {20, 0, 0}}}});
    auto* fromTheStart = MakeLog<Vector>({{{0, {10, 0, 0}}, {20000, {20, 0, 0}}}});
    auto* rotations = MakeLog<QuaternionStorage>({{{10000, turned}, {20000, {}}}});
    for (int type = 0; type <= int(Hold); ++type) {
        SCOPED_TRACE(type);
        for (CDmeLog* log : std::initializer_list<CDmeLog*>{positions, fromTheStart, rotations}) {
            CDmeCurveInfo* info = log->GetOrCreateCurveInfo();
            info->m_nDefaultCurveType = MakeCurveType(CurveInterpolation_t(type), CurveInterpolation_t(type));
            log->SetCurveInfo(info);
        }
        for (const int time : {-50000, -1}) {
            EXPECT_EQ(positions->GetValue({time}), positions->GetValue({0}));
            EXPECT_EQ(fromTheStart->GetValue({time}), fromTheStart->GetValue({0}));
        }
        // All of these times are before the first key, whose rotation must hold whatever the type.
        for (const int time : {-50000, 0, 5000, 9999})
            EXPECT_LT(QuaternionAngleDiff(rotations->GetValue({time}), turned), 0.1f) << time;
    }
    ElementCast<CDmeQuaternionCurveInfo>(rotations->m_CurveInfo)->m_RightEdgeTime = DmeTime_t{30000};
    EXPECT_LT(QuaternionAngleDiff(rotations->GetValue({30000}), {}), 0.1f);
}

TEST_F(LogTest, EveryCurvedTypeFollowsItsCurve) {
    const CDisableUndo disableUndo;
    auto* vectors = MakeLog<Vector>({{{0, {}}, {100, {1, 2, 0}}, {200, {5, 2, 0}}, {300, {5, 2, 9}}}});
    vectors->GetOrCreateCurveInfo();
    EXPECT_EQ(vectors->GetValue({100}), Vector(1, 2, 0));
    // The 9 in z at the last key already bends the curve here, so it leaves the line between the
    // two middle keys.
    EXPECT_NE(vectors->GetValue({150}), Vector(3, 2, 0)) << "a spline, no line";
    // One type for each of the four keys overrides the default.
    vectors->GetTopLayer()->m_CurveTypes.CopyArray(std::vector(4, MakeCurveType(Linear, Linear)));
    EXPECT_EQ(vectors->GetValue({150}), Vector(3, 2, 0));

    auto* rotations = MakeLog<QuaternionStorage>({{{0, {}}, {100, AngleQuaternion({0, 90, 0})}}});
    rotations->GetOrCreateCurveInfo();
    EXPECT_LT(QuaternionAngleDiff(rotations->GetValue({50}), AngleQuaternion({0, 45, 0})), 0.1f);

    // Times have no curves of their own.
    auto* times = MakeLog<DmeTime_t>({{{0, {0}}, {100, {50}}}});
    times->GetOrCreateCurveInfo();
    EXPECT_EQ(times->GetValue({50}), DmeTime_t{25});

    auto* empty = MakeLog<float>({});
    empty->GetOrCreateCurveInfo();
    EXPECT_EQ(empty->GetValue({5}), 0);
}
