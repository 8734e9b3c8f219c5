// Nodes that lead the character along its path.

#include "controlnodes.h"

#include "animgraph/movement/movement.h"
#include "animgraph/nodes/followpath.h"
#include "animgraph/nodes/pathhelper.h"
#include "animgraph/nodes/setfacing.h"
#include "animgraph/nodes/stopatgoal.h"
#include "animgraph/nodes/waypointhelper.h"

namespace {

template <class Node> struct PathTest : NodeTest<Node> {
    CMovementComponentUpdater* movement = new CMovementComponentUpdater;

    PathTest() {
        movement->m_bStartEnabled = true;
        this->test.graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(movement));
    }
    IAnimPath& Path() {
        // The cast is unchecked and relies on the movement being the first component added, and on
        // Start having made the instance.
        return static_cast<CMovementComponentInstance*>(this->instance->GetComponentManager().GetComponent(0))
            ->GetPath();
    }
    void StartWithGoal(const Vector& goal) {
        this->Start();
        const PathPoint points[] = {{goal, 5}};
        Path().SetPath(points);
    }
};

// What the character does on its way round a corner, and where it steps.
template <class Node> std::array<Vector, 2> WalkAtSize(float size, void (*prepare)(Node& node)) {
    PathTest<Node> test;
    prepare(test.node);
    test.clip.m_motion = {{10, 0, 0, 3}, {100, 0, 0}};
    test.clip.m_motionToEnd = {60, 0, 0, 0};
    test.clip.m_feet = CFootMotionArray(1);
    test.clip.m_feet[0].m_toNextStance = {40, 0, 0, 0};
    test.Start();
    // The points grow with the character while the clip's motion, counted in its own units, stays
    // the same, so each size should give equal results. The corner is 5 units ahead and the step
    // is 10, so one update has to go round it.
    const PathPoint points[] = {{Vector(5, 0, 0) * size, 5}, {Vector(5, 30, 0) * size, 5}};
    test.Path().SetPath(points);
    test.Update(0.1f, {{}, size, {}});
    return {test.Movement().m_deltaTransform.Position(), test.Foot().m_toNextStance.Position()};
}

template <class Node> void ExpectTheSameAtEachSize(void (*prepare)(Node& node)) {
    const auto usual = WalkAtSize<Node>(1, prepare);
    for (const float size : {0.5f, 2.0f})
        for (int i = 0; i < 2; ++i)
            EXPECT_LT((WalkAtSize<Node>(size, prepare)[size_t(i)] - usual[size_t(i)]).Length(), 1e-3f) << size;
}

} // namespace

TEST(PathHelper, TheCharacterWalksToItsGoalAndNotPastIt) {
    // Within the stopping radius of 100 the speed has a lower bound: 100 units a second for a
    // tenth of a second make 10 out of the animated 3. The animation walks to the side, so only
    // the length of its step counts; the direction comes from the path.
    struct Case {
        float goal, animated, way;
    } cases[] = {
        {50, 3, 10},  // at least 100 units a second, so near the goal
        {500, 3, 3},  // far away
        {4, 30, 4},   // stops there
        {50, 12, 12}, // fast enough
        {500, 0, 0},  // has just begun
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.goal);
        PathTest<CPathHelperUpdateNode> test;
        test.node.m_flStoppingRadius = 100;
        test.node.m_flStoppingSpeedScale = 2;
        test.clip.m_motion = {{0, c.animated, 0, 0}, {0, 1, 0}}; // to the side
        test.StartWithGoal({c.goal, 0, 0});
        test.Update();
        EXPECT_LT((test.Movement().m_deltaTransform.Position() - Vector(c.way, 0, 0)).Length(), 1e-2f);
        EXPECT_LT((test.Movement().m_vVelocityMS - Vector(1, 0, 0)).Length(), 1e-3f);
    }
}

TEST(StopAtGoal, TheAnimationEndsAtTheGoal) {
    // At 30 units, with 60 still to be animated, the scale wanted is 0.5. The goal is an eighth of
    // the way from the inner radius to the outer, so the scale is 0.5 + 0.5 / 8 = 0.5625. At 10
    // units, 10 / 60 is raised to the minimum of 0.5, and beyond the outer radius the motion is
    // left as it is.
    struct Case {
        float goal, way;
    } cases[] = {{30, 5.625f}, {10, 5}, {200, 10}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.goal);
        PathTest<CStopAtGoalUpdateNode> test;
        test.node.m_flOuterRadius = 100;
        test.node.m_flInnerRadius = 20;
        test.node.m_flMinScale = 0.5f;
        test.node.m_flMaxScale = 2;
        test.clip.m_motion = {{10, 0, 0, 3}, {}};
        test.clip.m_motionToEnd = {60, 0, 0, 0};
        test.StartWithGoal({c.goal, 0, 0});
        test.Update();
        EXPECT_NEAR(test.Movement().m_deltaTransform.x, c.way, 1e-3f);
        EXPECT_EQ(test.Movement().m_deltaTransform.yaw, 3);
    }
}

TEST(SetFacing, ChoosesTheModeOfTheMovement) {
    PathTest<CSetFacingUpdateNode> test;
    test.node.m_facingMode = FacingMode::FacingMode_LookTarget;
    test.Start();
    test.Update();
    EXPECT_EQ(test.movement->GetData(test.Context()).m_eFacingMode, FacingMode::FacingMode_LookTarget);
}

TEST(WayPointHelper, BendsTheRestOfTheWayToTheGoal) {
    // The clip has 8 units left. With the goal 6 away, 2 are too many, and the share taken off
    // grows from none at cycle 0.2 to all at 0.6: at 0.4 it is (0.4 - 0.2) / 0.4, a half. Too
    // short a way is only made longer on request.
    struct Case {
        float cycle, goal;
        bool undershoot;
        float added;
    } cases[] = {
        {0.4f, 6, false, -1}, // half of the two units that are too far
        {0.6f, 6, false, -2},
        {0.1f, 6, false, 0}, // not yet
        {0.6f, 10, false, 0},
        {0.6f, 10, true, 2},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.cycle);
        PathTest<CWayPointHelperUpdateNode> test;
        test.node.m_flStartCycle = 0.2f;
        test.node.m_flEndCycle = 0.6f;
        test.node.m_bPreventUndershoot = c.undershoot;
        test.clip.m_motionToEnd = {8, 0, 0, 0};
        test.StartWithGoal({100 + c.goal, 0, 0});
        test.clip.Reset(test.Context(), c.cycle);
        test.Update(0.1f, {{100, 0, 0}, 1, {}});
        EXPECT_NEAR(test.Movement().m_deltaTransform.x, c.added, 1e-3f);
        test.Path().ClearPath(); // the target that was found still counts
        test.Update(0, {{100, 0, 0}, 1, {}});
        EXPECT_NEAR(test.Movement().m_deltaTransform.x, c.added, 1e-3f);
    }
}

TEST(WayPointHelper, DoesntTurnWhoHasArrived) {
    PathTest<CWayPointHelperUpdateNode> test;
    test.node.m_flEndCycle = 0.5f;
    // The rest of the way points to 45 degrees and the goal lies at -90, but both are so near that
    // their directions mean nothing; turning by the difference of -135 would spin a character that
    // stands at its goal.
    test.clip.m_motionToEnd = {0.01f, 0.01f, 0, 0};
    test.StartWithGoal({100, -0.05f, 0});
    test.clip.Reset(test.Context(), 0.9f);
    test.Update(0.1f, {{100, 0, 0}, 1, {}});
    EXPECT_EQ(test.Movement().m_deltaTransform.yaw, 0);
}

TEST(WayPointHelper, LeavesOutGoalsBeyondTheWorld) {
    PathTest<CWayPointHelperUpdateNode> test;
    test.node.m_bPreventUndershoot = true;
    test.node.m_flEndCycle = 0.5f;
    test.clip.m_motionToEnd = {8, 0, 0, 0};
    // The square of this distance is too large for a float and would become infinite, so no
    // correction may be made of it, even though lengthening is switched on.
    test.StartWithGoal({1e30f, 0, 0});
    test.clip.Reset(test.Context(), 0.9f);
    test.Update();
    EXPECT_EQ(test.Movement().m_deltaTransform, PositionAndYaw_t());
}

// Twice as large, and twice as far from the goal.
TEST(PathNodes, LargeAndSmallCharactersGetToTheirGoalsAsOthersDo) {
    ExpectTheSameAtEachSize<CFollowPathUpdateNode>([](auto&) {});
    ExpectTheSameAtEachSize<CPathHelperUpdateNode>([](auto& node) {
        node.m_flStoppingRadius = 40;
        node.m_flStoppingSpeedScale = 5;
    });
    // The goal is between the radii at the usual size, 35 units along the path. At size 2 it is 70
    // away in the world, and would be outside the outer radius if that didn't grow as well.
    ExpectTheSameAtEachSize<CStopAtGoalUpdateNode>([](auto& node) {
        node.m_flOuterRadius = 40;
        node.m_flInnerRadius = 20;
        node.m_flMinScale = 0.5f;
        node.m_flMaxScale = 2;
    });
}

TEST(FollowPath, CharactersStepFromTheirFirstUpdateOn) {
    PathTest<CFollowPathUpdateNode> test;
    test.clip.m_feet = CFootMotionArray(1);
    test.clip.m_feet[0].m_toNextStance = {30, 0, 0, 0};
    // No goal is given, and the step has to come through unshortened.
    test.Start();
    test.Update();
    EXPECT_EQ(test.Foot().m_toNextStance.x, 30) << "there was no path that could have ended";
}
