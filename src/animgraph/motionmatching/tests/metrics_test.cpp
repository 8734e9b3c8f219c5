/*
 * Checks the numbers that the motion metrics compute for a character: the query for the motion
 * that is wanted, the corrected values of the current motion, the bounds for a search and the
 * correction of a turn. MetricTest holds a movement component, an empty data set and the instance
 * data that a metric reads, and tests write their situation straight into these. A metric's
 * settings are filled in first, then SetUp is called, and only then is it queried. SetPath updates
 * the character itself; tests without a path call Update before they ask for anything.
 */
#include "animgraph/nodes/tests/nodetest.h"

#include "animgraph/footlock/footlocknode.h"
#include "animgraph/motionmatching/metrics.h"
#include "animgraph/movement/movement.h"

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace {

// A character at the origin, and what a motion matching node would know of it.
struct MetricTest : NodeTest {
    MetricTest() {
        movement->m_bStartEnabled = true;
        auto* goalDistance = new CFloatAnimParameter;
        // Leaves room for the longest paths of the tests, which are 1000 long.
        goalDistance->m_fMaxValue = 10000;
        movement->m_paramHandles[int(MovementParam::GoalDistance)] = AddParameter(goalDistance);
        // The graph holds the component from here on, and the plain pointer stays for the tests to
        // reach it. It has to be the first component, because SetPath looks it up as number 0 and
        // casts it without a check.
        graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(movement));
        AddClip(0);
    }
    // Replaces the path by these points; an empty list leaves the character without one.
    void SetPath(std::vector<Vector> positions) {
        std::vector<PathPoint> points;
        for (const Vector& position : positions) points.push_back({position, 5});
        static_cast<CMovementComponentInstance*>(GetInstance().GetComponentManager().GetComponent(0))
            ->GetPath()
            .SetPath(points);
        // The path is set on the instance, so an update has to pass before the movement data
        // reflects it.
        Update();
    }
    MotionMetricInput Input() { return {Context(), dataSet, data}; }
    std::vector<float> Query(const CMotionMetricEvaluator& metric) {
        // The 99 shows up in the comparison when a metric leaves one of its dimensions unwritten.
        std::vector<float> values(metric.GetDimensionCount(), 99);
        EXPECT_TRUE(metric.ComputeQueryValue(Input(), values));
        return values;
    }
    // The metric changes the values in place; they are passed by value here, so the caller's list
    // stays as it was.
    std::vector<float> Current(const CMotionMetricEvaluator& metric, std::vector<float> values) {
        EXPECT_TRUE(metric.ComputeCurrentValue(Input(), values));
        return values;
    }
    // For metrics of one dimension, as each span holds a single float. Both bounds start open, so
    // a metric that doesn't filter leaves -FLT_MAX and FLT_MAX.
    std::pair<float, float> Bounds(const CMotionMetricEvaluator& metric) {
        float lower = -FLT_MAX, upper = FLT_MAX;
        metric.GetValueBounds(Context(), {&lower, 1}, {&upper, 1});
        return {lower, upper};
    }

    CMovementComponentUpdater* movement = new CMovementComponentUpdater;
    CMotionDataSet dataSet;
    MotionMatchingInstanceData data;
};

CTransform Turned(float yaw) { return PositionAndYaw_t(0, 0, 0, yaw).ToTransform(); }
auto Near(std::vector<float> values) { return Pointwise(FloatNear(0.01f), values); }

} // namespace

TEST(Metric, ValuesAreNormalizedByTheirStatistics) {
    CCurrentVelocityMetricEvaluator metric;
    EXPECT_FALSE(metric.IsValid());
    metric.SetUp(1);
    EXPECT_TRUE(metric.IsValid());
    EXPECT_EQ(metric.GetName(), "Current Velocity");
    metric.m_means = {1, 1};
    metric.m_standardDeviations = {-2, 0.001f};
    // (5 - 1) / -2 = -2, and denormalizing takes it back: -2 * -2 + 1 = 5.
    EXPECT_EQ(metric.NormalizeValue(0, 5), -2);
    // A deviation of 0.001 is too small to divide by, so the dimension counts as constant and
    // gives 0, not 4000.
    EXPECT_EQ(metric.NormalizeValue(1, 5), 0);
    EXPECT_EQ(metric.DenormalizeValue(0, -2), 5);
    // Without weight the value can't be recovered, and the result is 0 rather than the mean.
    metric.m_flWeight = 0;
    EXPECT_EQ(metric.DenormalizeValue(0, -2), 0);
}

TEST(Metric, VelocityIsWhatTheCharacterSees) {
    MetricTest test;
    test.Update();
    CCurrentVelocityMetricEvaluator velocity;
    CCurrentRotationVelocityMetricEvaluator turn;
    velocity.SetUp(1);
    turn.SetUp(1);
    test.data.m_vecVelocity = {0, 100, 30};
    test.data.m_transform = Turned(90);
    // The character looks along y, so its world velocity of 100 along y is straight ahead. The
    // upward 30 is left out.
    EXPECT_THAT(test.Query(velocity), Near({100, 0}));
    struct Case {
        float before, after, speed;
    } cases[] = {{10, 30, 200}, {-179, 179, -20}, {179, -179, 20}}; // never nearly once round
    // The turn goes from the place at the update to the transform after it, over 0.1 seconds: 20
    // degrees make 200 a second. From -179 to 179 is 358 degrees by subtraction but -2 the shorter
    // way, hence -20.
    for (const Case& c : cases) {
        test.place = Turned(c.before);
        test.Update(0.1f);
        test.data.m_transform = Turned(c.after);
        EXPECT_NEAR(test.Query(turn)[0], c.speed, 0.1f);
    }
}

TEST(Metric, FutureVelocityFollowsThePathAndStopsAtItsEnd) {
    CFutureVelocityMetricEvaluator metric;
    // The velocity is wanted 100 along the path, and speed falls off over the last 100. On a path
    // of 150 there are 50 left at that point, so half of 150 is wanted, 75; a path of 90 has ended
    // by then. On the path with a corner, 100 along is (50, 50), where it already runs along y.
    metric.m_flDistance = 100;
    metric.m_flStoppingDistance = 100;
    metric.m_flTargetSpeed = 150;
    struct Case {
        VelocityMetricMode mode;
        std::vector<Vector> path;
        std::vector<float> wanted;
    } cases[] = {
        {VelocityMetricMode::DirectionAndMagnitude, {{1000, 0, 0}}, {150, 0}},
        {VelocityMetricMode::DirectionAndMagnitude, {{150, 0, 0}}, {75, 0}},
        {VelocityMetricMode::DirectionAndMagnitude, {{90, 0, 0}}, {0, 0}},
        {VelocityMetricMode::MagnitudeOnly, {{150, 0, 0}}, {75}},
        {VelocityMetricMode::DirectionOnly, {{50, 0, 0}, {50, 900, 0}}, {0, 1}},
        {VelocityMetricMode::DirectionOnly, {}, {0, 0}},
    };
    for (const Case& c : cases) {
        MetricTest test;
        test.SetPath(c.path);
        // The mode decides how many values there are, one for the magnitude alone and otherwise
        // two, so it is set before SetUp.
        metric.m_eMode = c.mode;
        metric.SetUp(1);
        EXPECT_THAT(test.Query(metric), Near(c.wanted));
    }
}

TEST(Metric, FutureFacingIsTheOneThatTheGameWants) {
    MetricTest test;
    CFutureFacingMetricEvaluator metric;
    metric.SetUp(1);
    test.SetPath({{0, 1000, 0}});
    // A reference to the live data, so that the modes set below count at once, without another
    // update.
    MovementData_t& movement = test.movement->GetData(test.Context());
    movement.m_eFacingMode = FacingMode::FacingMode_Path;
    EXPECT_THAT(test.Query(metric), Near({0, 1}));
    // The path still runs at 90 degrees in the world; seen by a character turned to 180 that is
    // -90.
    test.data.m_transform = Turned(180);
    EXPECT_THAT(test.Query(metric), Near({0, -1}));
    movement.m_eFacingMode = FacingMode::FacingMode_LookTarget; // of nobody: along x
    EXPECT_THAT(test.Query(metric), Near({-1, 0}));
}

TEST(Metric, DirectionsAreInterpolatedTheShorterWayRound) {
    CFutureFacingMetricEvaluator metric;
    metric.SetUp(1);
    auto direction = [](float yaw) {
        const Vector v = PositionAndYaw_t(0, 0, 0, yaw).GetHeading();
        return std::vector<float>{v.x, v.y};
    };
    std::vector<float> out(2);
    // Averaging the angles as numbers would give 0, the opposite direction. Averaging the vectors
    // would give a length of about 0.985, outside the tolerance, so the result has to be of unit
    // length as well.
    metric.InterpolateSamples(out, 0.5f, direction(170), direction(-170));
    EXPECT_THAT(out, Near({-1, 0}));
}

TEST(Metric, ANewMotionTurnsAsIsWanted) {
    MetricTest test;
    test.Update();
    CFutureFacingMetricEvaluator metric;
    metric.m_flTime = 0.5f;
    metric.SetUp(1);
    struct Case {
        float wanted, selected;
        bool hasPath;
        RotationCorrection_t expected;
    } cases[] = {
        {30, 10, false, {0, 3, -1, 0.5f}},
        {30, 0, false, {30, 1, -1, 0.5f}},
        {-170, 170, false, {0, -170.0f / -190, -1, 0.5f}},
        {30, 30, false, {0, 1, -1, -1}},
        {30, 10, true, {0, 3, 100, -1}},
    };
    // A turn of 10 becomes 30 by a scale of 3, but a turn of 0 can't be scaled and gets an offset
    // of 30. For -170 wanted and 170 selected, the selected turn is read as -190, so that the
    // scale is positive and near 1. Equal turns give a correction that isn't in force. With a path
    // the correction runs over a distance, without one over the metric's time.
    for (const Case& c : cases) {
        test.SetPath(c.hasPath ? std::vector<Vector>{{1000, 0, 0}} : std::vector<Vector>{});
        const Vector selected = PositionAndYaw_t(0, 0, 0, c.selected).GetHeading();
        const Vector wanted = PositionAndYaw_t(0, 0, 0, c.wanted).GetHeading();
        const RotationCorrection_t found = metric.ComputeCorrection(
            test.Input(), std::vector<float>{selected.x, selected.y}, std::vector<float>{wanted.x, wanted.y});
        EXPECT_NEAR(found.m_flOffset, c.expected.m_flOffset, 0.001f);
        EXPECT_NEAR(found.m_flScale, c.expected.m_flScale, 0.001f);
        EXPECT_EQ(found.m_flDistance, c.expected.m_flDistance);
        EXPECT_EQ(found.m_flTime, c.expected.m_flTime);
    }
}

TEST(Metric, PathPointsAreCorrectedLikeTheMotion) {
    MetricTest test;
    CPathMetricEvaluator metric(CUtlVector<float>{1, 0, 0.5f});
    metric.m_flDistance = 200;
    metric.SetUp(1);
    // The times were given as 1, 0, 0.5 and are kept in ascending order, and so are the points in
    // the values.
    EXPECT_THAT(metric.m_pathTimeSamples, ElementsAre(0, 0.5f, 1));
    test.SetPath({{1000, 0, 0}});
    EXPECT_THAT(test.Query(metric), Near({0, 0, 100, 0, 200, 0}));
    MotionSelection& selection = test.data.m_currentSelection;
    selection.m_flDistanceScale = 2;
    selection.m_flDistanceScaleWeight = 0.5f;
    // Half the weight of a scale of 2 is a scale of 1.5, so 100 becomes 150 and 200 becomes 300.
    // The point at time 0 is where the character is now and stays at 9.
    EXPECT_THAT(test.Current(metric, {9, 0, 100, 0, 200, 0}), Near({9, 0, 150, 0, 300, 0}));
    // Weight 0 switches the scale of 2 off, so that the next check sees the turn alone.
    selection.m_flDistanceScaleWeight = 0;
    // 90 degrees over a distance of 200: halfway, at 100, the point is turned by 45 degrees, to
    // (70.71, 70.71), and at 200 by all 90.
    selection.m_correction = {90, 1, 200, -1};
    EXPECT_THAT(test.Current(metric, {9, 0, 100, 0, 200, 0}), Near({9, 0, 70.71f, 70.71f, 0, 200}));
}

TEST(Metric, WhatIsLeftOfAMotionHasBounds) {
    struct Case {
        float goal, lower, upper;
    } cases[] = {{3, 3, 4.5f}, {8, 2, FLT_MAX}, {-1, -FLT_MAX, FLT_MAX}}; // -1: no path
    for (const Case& c : cases) {
        SCOPED_TRACE(c.goal);
        MetricTest test;
        test.SetPath(c.goal > 0 ? std::vector<Vector>{{c.goal, 0, 0}} : std::vector<Vector>{});
        CDistanceRemainingMetricEvaluator distance;
        distance.m_flMaxDistance = 5;
        distance.m_flMinDistance = 2;
        distance.m_flStartGoalFilterDistance = 5;
        distance.m_flMaxGoalOvershootScale = 1.5f;
        distance.m_bFilterFixedMinDistance = distance.m_bFilterGoalDistance = distance.m_bFilterGoalOvershoot = true;
        distance.SetUp(1);
        EXPECT_EQ(test.Bounds(distance), std::pair(c.lower, c.upper));
        // A motion with nothing left may loop only when there is no path to arrive at the end of.
        EXPECT_EQ(distance.MayLoop(test.Context(), std::vector<float>{0}), c.goal < 0);
        EXPECT_TRUE(distance.MayLoop(test.Context(), std::vector<float>{2.5f})) << "it isn't far off";
        // The query is the distance to the goal, limited to the maximum of 5, and 0 without a
        // path.
        EXPECT_THAT(test.Query(distance), ElementsAre(std::clamp(c.goal, 0.0f, 5.0f)));

        CStepsRemainingMetricEvaluator steps;
        steps.m_flMinStepsRemaining = 2;
        // The minimum of steps holds only on a path, while those of time and of block selection
        // below hold in all three cases.
        EXPECT_EQ(test.Bounds(steps), std::pair(c.goal > 0 ? 2 : -FLT_MAX, FLT_MAX));
        CTimeRemainingMetricEvaluator time;
        time.m_flMinTimeRemaining = 0.5f;
        EXPECT_EQ(test.Bounds(time), std::pair(0.5f, FLT_MAX));
        EXPECT_EQ(test.Bounds(CBlockSelectionMetricEvaluator()), std::pair(0.0f, FLT_MAX));
    }
}

TEST(Metric, FeetThatNobodyPlacesAreWhereTheMotionHasThem) {
    MetricTest test;
    test.place = PositionAndYaw_t(100, 0, 0, 90).ToTransform();
    test.Update();
    CFootCycleMetricEvaluator cycle;
    CFootPositionMetricEvaluator position;
    // The second foot doesn't exist in the model, and the graph has no foot lock node that would
    // place the first.
    cycle.m_footIndices = position.m_footIndices = {0, -1};
    cycle.SetUp(1);
    position.SetUp(1);
    // A cycle is given as its cosine and sine, so that 0 and 1 are the same point. Both feet get
    // cycle 0, which is (1, 0).
    EXPECT_THAT(test.Query(cycle), Near({1, 0, 1, 0}));
    float places[6];
    EXPECT_FALSE(position.ComputeQueryValue(test.Input(), places));
}

TEST(Metric, FeetAreWhereTheFootLockPlacesThem) {
    MetricTest test;
    auto& node = test.Add<CFootLockUpdateNode>();
    node.m_footSettings.SetCount(2);
    node.m_opFixedSettings.m_footInfo.SetCount(2);
    // The metrics ask for foot 4, which is the second entry of the node; it has to be found by
    // this index and not by its place in the list.
    node.m_footSettings[1].m_nFootIndex = 4;
    test.place = PositionAndYaw_t(100, 0, 50, 90).ToTransform();
    test.Update();
    // Written after the update, so that the metrics read these values and not those that the node
    // worked out.
    FootStep_t& step = node.GetStep(test.Context(), 1);
    step.m_step = step.m_nextStep = {};
    step.m_step.m_flProgression = step.m_nextStep.m_flProgression = 0.25f;
    step.m_previous.position = step.m_lock.position = {100, 10, 70}; // up a slope
    node.GetShownFoot(test.Context(), 1).m_footBase.m_vToePosition = {100, 10, 73};

    CFootCycleMetricEvaluator cycle;
    CFootPositionMetricEvaluator position;
    cycle.m_footIndices = position.m_footIndices = {4};
    cycle.SetUp(1);
    position.SetUp(1);
    EXPECT_THAT(test.Query(cycle), Near({0, 1}));
    // The toe is (0, 10, 23) from the character in the world. The character looks along y, so that
    // is 10 ahead and 23 up.
    EXPECT_THAT(test.Query(position), Near({10, 0, 23}));
    position.m_bIgnoreSlope = true;
    // Height is now measured from the ground under the foot, at 70, instead of from the character
    // at 50: 73 - 70 = 3.
    EXPECT_THAT(test.Query(position), Near({10, 0, 3}));

    step.m_nextStep.m_flProgression = 0.75f; // it moves on, and no time has passed
    // A blend that starts and ends now is already over, so the next step's 0.75 counts in full.
    step.m_flBlendStart = step.m_flBlendEnd = test.time;
    EXPECT_THAT(test.Query(cycle), Near({0, -1}));
    EXPECT_NEAR(test.Query(position)[2], 0, 0.01f);
    // A query only reads: the lock has to be where it was.
    EXPECT_EQ(step.m_lock.position.z, 70);
}
