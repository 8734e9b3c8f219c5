/*
 * Tests movement: the path that a character follows, the motors that set its speed, where it
 * faces, what clients learn from the server, and the node that bends motion onto the path.
 * MovementTest builds a graph with one movement component and up to one motor. Tests change the
 * graph's settings, make the instance by calling Game or Update, then give it a path and update.
 * The motor tests that need the character to travel move its place themselves.
 */
#include "animgraph/components/pathmotor.h"
#include "animgraph/components/playerinputmotor.h"
#include "animgraph/look.h"
#include "animgraph/nodes/followpath.h"
#include "animgraph/nodes/tests/nodetest.h"
#include "animgraph/nodes/tests/wire.h"
#include "standin/savedgame.h"

using testing::ElementsAre;

namespace {

// Without a motor the movement component still keeps a path and a facing, which is enough for the
// path, facing and node tests.
struct MovementTest : NodeTest {
    explicit MovementTest(CAnimMotorUpdaterBase* motor = nullptr) {
        clip = &AddClip(0);
        movement = new CMovementComponentUpdater;
        movement->m_bStartEnabled = true;
        // The only mode, with a speed of 10, from which many of the expected numbers follow.
        movement->m_movementModes.emplace_back().m_flSpeed = 10;
        if (motor) {
            motor->m_bDefault = true;
            movement->m_motors.push_back(CSmartPtr<CAnimMotorUpdaterBase>(motor));
        }
        for (MovementParam param : {MovementParam::MoveSpeed,
                                    MovementParam::GoalDistance,
                                    MovementParam::MoveHeading,
                                    MovementParam::TurnSpeed}) {
            auto* parameter = new CFloatAnimParameter;
            parameter->m_fMinValue = -1000, parameter->m_fMaxValue = 1000;
            // Marks the parameter as one that the graph itself doesn't write; the movement
            // component still fills it.
            parameter->m_bGraphWritable = false;
            movement->m_paramHandles[int(param)] = AddParameter(parameter);
        }
        graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(movement));
    }
    // Relies on the movement component being the first in the graph. A test that adds another one
    // finds it at index 1.
    CMovementComponentInstance& Game() {
        return *static_cast<CMovementComponentInstance*>(GetInstance().GetComponentManager().GetComponent(0));
    }
    void SetPath(std::vector<Vector> places) {
        std::vector<PathPoint> points;
        for (const Vector& point : places) points.push_back({point, 5});
        Game().GetPath().SetPath(points);
    }
    // Refers to the record in the instance's data, so what it returns shows later changes too.
    MovementPath_t& Path() { return movement->GetPath(Context()); }
    float Ask(AnimValueSource source) { return Context().GetFloatValue(source); }
    // Which has seen the last update of the server.
    CSmartPtr<CAnimationGraphInstance> MakeClient() {
        // Takes over the server's params, with the same store for network variables, and differs
        // only in being a client. A test has to set that store before it makes the server's
        // instance.
        AnimGraphInstanceCreateParams_t ofClient = params;
        ofClient.m_bIsClient = true;
        const CSmartPtr<CAnimationGraphInstance> client = binding.CreateInstance(ofClient);
        // Covers the same 0.1 seconds as the server's last update, so the server has to have been
        // updated with the default step before this is called.
        client->Update(place, time - 0.1f, time);
        return client;
    }

    CTestClip* clip;
    CMovementComponentUpdater* movement;
};

} // namespace

// --- The path -------------------------------------------------------------------------------------------

TEST(MovementPath, KeepsWhatANewWayHasInCommon) {
    MovementTest test;
    const auto ahead = [&] {
        std::vector<float> xs;
        for (int i = 0; i < test.Path().m_ahead.Count(); ++i) xs.push_back(test.Path().m_ahead[i].position.x);
        return xs;
    };
    test.SetPath({{10, 0, 0}, {20, 0, 0}, {30, 0, 0}});
    EXPECT_THAT(ahead(), ElementsAre(10, 20, 30));
    EXPECT_EQ(test.Path().m_trail.Count(), 1) << "where the character is";
    // The new path begins with the old one's second point, so the first, at 10, counts as passed
    // and moves to the trail. The goal has moved by just 1.
    test.SetPath({{20, 0, 0}, {25, 0, 0}, {31, 0, 0}}); // about the same goal
    EXPECT_THAT(ahead(), ElementsAre(20, 25, 31));
    EXPECT_EQ(test.Path().m_trail.Last(), Vector(10, 0, 0)) << "it came by there";
    std::vector<Vector> far;
    for (int i = 1; i <= 20; ++i) far.push_back({float(i) * 100, 0, 0});
    test.SetPath(far);
    // Of the 20 points 15 are kept: the first 14, up to 1400, and the goal at 2000 in the last
    // place. The points between are dropped, but the goal never is.
    EXPECT_EQ(test.Path().m_ahead.Count(), 15);
    EXPECT_EQ(test.Path().m_ahead[13].position.x, 1400);
    EXPECT_EQ(test.Path().GetGoal().x, 2000);
    // An empty path clears the trail as well, so a later path doesn't join on to an old one.
    test.SetPath({});
    EXPECT_TRUE(test.Path().IsEmpty() && test.Path().m_trail.IsEmpty());
}

TEST(MovementPath, FindsPlacesAlongTheWay) {
    MovementTest test;
    test.SetPath({{10, 0, 0}, {10, 10, 0}, {10, 20, 0}});
    const MovementPath_t& path = test.Path();
    EXPECT_EQ(path.FindNextPoint({0, 0, 0}), 0);
    // The place is 1 away from the leg between the first two points and at half its length, so the
    // next point is the second, with index 1. Past the end, as below, it stays the last one.
    EXPECT_EQ(path.FindNextPoint({9, 5, 0}), 1);
    EXPECT_EQ(path.FindNextPoint({10, 50, 0}), 2);
    test.SetPath({{100, 0, 0}, {0, 20, 0}}); // a sharp corner
    EXPECT_EQ(path.FindNextPoint({50, 0, 0}), 0);
    // (50, 10) lies exactly on the way back from (100, 0) to (0, 20), while (50, 0) lies on the
    // way out. The two legs run close together, so the nearer one has to decide.
    EXPECT_EQ(path.FindNextPoint({50, 10, 0}), 1);
    test.SetPath({{10, 0, 0}, {10, 10, 0}, {10, 20, 0}});
    struct Case {
        float distance;
        Vector place;
        float yaw;
    } cases[] = {{5, {5, 0, 0}, 0}, {12, {10, 2, 0}, -1}, {100, {10, 20, 0}, 90}, {0, {0, 0, 0}, 0}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.distance);
        const PositionAndYaw_t found = path.Sample({0, 0, 0}, 0, c.distance);
        EXPECT_NEAR((found.Position() - c.place).Length(), 0, 1e-4f);
        if (c.yaw >= 0) {
            EXPECT_NEAR(found.yaw, c.yaw, 1e-3f);
        }
    }
}

// --- Motors ---------------------------------------------------------------------------------------------

TEST(PathMotor, HeadsForTheNextPointAtTheSpeedOfTheMode) {
    auto* motor = new CPathAnimMotorUpdater;
    motor->m_bLockToPath = true;
    MovementTest test(motor);
    test.Update();
    // Without a path the motor wants no speed, although the mode has one.
    EXPECT_EQ(test.Ask(AnimValueSource::MoveSpeed), 0);
    test.place.orientation = AxisAngleQuaternion(90, {0, 0, 1});
    test.SetPath({{0, 30, 0}, {0, 60, 40}});
    test.Update();
    EXPECT_EQ(test.Ask(AnimValueSource::MoveSpeed), 10);
    EXPECT_NEAR(test.Ask(AnimValueSource::MoveHeading), 0, 1e-3f) << "straight ahead";
    // The distance runs along the path and counts height: 30 to the first point, then sqrt(30 * 30
    // + 40 * 40) = 50 to the goal.
    EXPECT_NEAR(test.Ask(AnimValueSource::GoalDistance), 80, 1e-3f);
    EXPECT_TRUE(test.movement->GetData(test.Context()).m_bGoalChanged);

    // The step goes 3 to the side while the path leads straight ahead. Locked to the path, it
    // keeps its length but goes ahead, and its turn of 7 is left alone.
    CRootMotion motion{{0, 3, 0, 7}, {}}; // to the left
    test.movement->ModifyRootMotion(test.Context(), motion);
    EXPECT_NEAR(motion.m_deltaTransform.x, 3, 1e-4f);
    EXPECT_EQ(motion.m_deltaTransform.yaw, 7);

    test.Game().SetTargetMoveSpeed(25);
    // Neither this nor the next call may change anything: NaN is no speed, and there is just one
    // mode, so index 3 names none. The 25 of the game goes before the mode's 10.
    test.Game().SetTargetMoveSpeed(std::nanf(""));
    test.Game().SetActiveMovementModeIndex(3);
    test.Update();
    EXPECT_EQ(test.Ask(AnimValueSource::MoveSpeed), 25);
}

TEST(DampedPathMotor, ArrivesWithoutOvershooting) {
    MovementTest test(new CDampedPathAnimMotorUpdater);
    test.SetPath({{20, 0, 0}, {40, 0, 0}});
    float fastest = 0, before = 0, hardest = 0;
    // Plays the game's part: it moves the character by the speed and direction that the motor
    // gives. The limit of 200 steps, 10 seconds, ends the loop if the character never arrives.
    for (int i = 0; i < 200 && test.place.position.x < 39.9f; ++i) {
        test.Update(0.05f);
        const float speed = test.Game().GetCurrentMoveSpeed();
        hardest = std::max(hardest, std::abs(speed - before));
        fastest = std::max(fastest, speed);
        before = speed;
        test.place.position += test.Game().GetMoveDirection() * (speed * 0.05f);
    }
    EXPECT_NEAR(test.place.position.x, 40, 0.2f);
    // The damping may go a little past the mode's speed, but has to come near it on the way.
    EXPECT_LE(fastest, 11) << "the mode allows 10";
    EXPECT_GT(fastest, 8);
    test.Game().GetPath().ClearPath();
    // Five seconds without a path are enough for the speed to die down; it doesn't drop at once.
    for (int i = 0; i < 100; ++i) test.Update(0.05f);
    EXPECT_NEAR(test.Game().GetCurrentMoveSpeed(), 0, 0.02f);
}

TEST(DampedPathMotor, GoesOnAfterAMomentWithoutAPath) {
    MovementTest test(new CDampedPathAnimMotorUpdater);
    test.SetPath({{1000, 0, 0}});
    // 1.8 seconds bring the character close to full speed on a path whose goal is far away, so no
    // braking disturbs the comparison.
    for (int i = 0; i < 60; ++i) test.Update(0.03f);
    const float speed = test.Game().GetCurrentMoveSpeed();
    EXPECT_GT(speed, 8);
    test.Game().GetPath().ClearPath();
    // One update passes without a path. The damped speed has to survive it, so that the next five
    // updates stay within a tenth of the earlier speed.
    test.Update(0.03f);
    test.SetPath({{1000, 0, 0}});
    for (int i = 0; i < 5; ++i) {
        test.Update(0.03f);
        EXPECT_NEAR(test.Game().GetCurrentMoveSpeed(), speed, 0.1f * speed);
    }
}

TEST(PlayerInputMotor, PredictsThePathOfThePlayer) {
    for (bool smooth : {false, true}) {
        SCOPED_TRACE(smooth);
        auto* motor = new CPlayerInputAnimMotorUpdater;
        // One point is predicted for each time, so the path has two, and its goal is where the
        // player will be after 1 second.
        motor->m_sampleTimes = {0.5f, 1};
        motor->m_bUseAcceleration = smooth;
        MovementTest test(motor);
        auto& player = *static_cast<CPlayerInputAnimMotorInstance*>(test.Game().GetActiveMotor());
        // Half of the full input gives half of the mode's speed, 5. After 1 second the player is
        // then 5 further along y.
        player.SetInputVectorWS({0, 0.5f, 0});
        player.SetInputVectorWS({NAN, 0, 0}); // ignored
        test.Update();
        EXPECT_EQ(test.Path().m_ahead.Count(), 2);
        // With acceleration the speed has to build up first, which takes more updates. Without it
        // the first one is enough.
        for (int i = 0; smooth && i < 20; ++i) test.Update();
        EXPECT_NEAR(test.Game().GetCurrentMoveSpeed(), 5, 0.01f);
        EXPECT_NEAR(test.Path().GetGoal().y, 5, 0.01f);
        // Switching this on drops the path that the motor predicted. Setting it again while it is
        // on mustn't drop the path that the game has set in between.
        player.SetUseVelocityWS(true);
        EXPECT_TRUE(test.Path().IsEmpty()) << "the game knows better";
        test.SetPath({{0, 90, 0}});
        player.SetUseVelocityWS(true);
        EXPECT_FALSE(test.Path().IsEmpty()) << "and this is its own";
        player.SetUseVelocityWS(false);
        player.SetInputVectorWS({});
        for (int i = 0; i < 20; ++i) test.Update();
        EXPECT_EQ(test.Game().GetCurrentMoveSpeed(), 0);
        EXPECT_TRUE(test.Path().IsEmpty());
        // With no input there is no new direction, so the last one is kept instead of a zero
        // vector.
        EXPECT_EQ(test.Game().GetMoveDirection(), Vector(0, 1, 0)) << "it stays";
    }
}

// --- Facing ---------------------------------------------------------------------------------------------

TEST(MovementComponent, FacesWhatTheGameWants) {
    MovementTest test;
    test.movement->m_eDefaultFacingMode = FacingMode::FacingMode_LookTarget;
    auto* look = new CLookComponentUpdater;
    look->m_bStartEnabled = true;
    test.graph->m_components.push_back(CSmartPtr<CAnimComponentUpdater>(look));
    auto& looks = *static_cast<CLookComponentInstance*>(test.GetInstance().GetComponentManager().GetComponent(1));
    looks.SetLookTarget({0, -100, 0});
    // Set before the mode asks for it: the value is stored and has to wait until the manual mode
    // is on.
    test.Game().SetManualFacingHeading(30);
    test.Update();
    EXPECT_NEAR(test.Game().GetFacingHeading(), -90, 1e-3f) << "it begins as the graph says";
    struct Case {
        FacingMode mode;
        float heading;
    } cases[] = {{FacingMode::FacingMode_LookTarget, -90},
                 {FacingMode::FacingMode_Path, 0}, // there is none: it stays
                 {FacingMode::FacingMode_Manual, 30}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.heading);
        test.Game().SetFacingMode(c.mode);
        test.Update();
        EXPECT_NEAR(test.Game().GetFacingHeading(), c.heading, 1e-3f);
    }
    SavedGame game;
    test.GetInstance().SaveDebugSnapshot(game);
    game.Load();
    // Makes GetInstance build a new instance, which would begin with the graph's default mode. The
    // manual mode can then come only from the snapshot.
    test.instance = nullptr;
    test.GetInstance().RestoreDebugSnapshot(game);
    EXPECT_EQ(test.Game().GetFacingMode(), FacingMode::FacingMode_Manual);
}

TEST(MovementComponent, TurnsAfterABreakAsFastAsBefore) {
    MovementTest test;
    float heading = 0;
    auto turn = [&](float degrees) {
        test.place.orientation = AxisAngleQuaternion(heading += degrees, {0, 0, 1});
        test.Update();
        return test.Context()
            .GetParameterValue(test.movement->m_paramHandles[int(MovementParam::TurnSpeed)])
            .Get<float>();
    };
    // A few even turns first, so that the speed has settled: 5 degrees in each update of 0.1
    // seconds are 50 a second.
    for (int i = 0; i < 3; ++i) turn(5);
    EXPECT_NEAR(turn(5), 50, 0.5f);
    test.time += 30;
    // The 120 degrees fall into a gap of 30 seconds and say nothing about the present speed, so
    // the last one stays. The next turn is measured from the new heading and gives -50.
    EXPECT_NEAR(turn(120), 50, 0.5f);
    EXPECT_NEAR(turn(-5), -50, 0.5f);
}

TEST(MovementComponent, ClientsFaceWhereTheServerSays) {
    Wire wire;
    MovementTest test(new CPathAnimMotorUpdater);
    test.params.m_pNetVarStore = &wire;
    // With the path itself not sent, the client's facing and distance have to come through the
    // networked parameters.
    test.movement->m_bNetworkPath = false;
    auto* facing = new CFloatAnimParameter;
    facing->m_fMinValue = -180, facing->m_fMaxValue = 180;
    test.movement->m_paramHandles[int(MovementParam::FacingHeading)] = test.AddParameter(facing);
    for (const auto& parameter : test.graph->m_pParamListUpdater->m_parameters)
        parameter->m_bNetworkingRequested = parameter->m_bIsReferenced = true;
    test.Game().SetManualFacingHeading(60);
    test.SetPath({{150, 0, 0}});
    test.Update();
    const CSmartPtr<CAnimationGraphInstance> client = test.MakeClient();
    // The updater is the same for both, and the context picks whose record is read, here the
    // client's.
    const MovementData_t& data = test.movement->GetData(client->GetContext());
    EXPECT_NEAR(data.m_flFacingHeading, 60, 1e-3f);
    EXPECT_NEAR(data.m_flGoalDistance, 150, 1e-3f);
}

TEST(MovementComponent, ClientsKnowHowFastTheServerWantsToWalk) {
    Wire wire;
    MovementTest test(new CPathAnimMotorUpdater);
    test.params.m_pNetVarStore = &wire;
    test.movement->m_bNetworkPath = true;
    auto* speed = new CFloatAnimParameter;
    speed->m_fMaxValue = 1000;
    speed->m_bIsReferenced = speed->m_bNetworkingRequested = true;
    speed->m_bGraphWritable = false;
    test.movement->m_paramHandles[int(MovementParam::TargetMoveSpeed)] = test.AddParameter(speed);
    test.SetPath({{150, 0, 0}});
    test.Update();
    const CSmartPtr<CAnimationGraphInstance> client = test.MakeClient();
    // Without this, two zeros would pass the comparison below, even if nothing had been sent.
    EXPECT_GT(test.Ask(AnimValueSource::TargetMoveSpeed), 0);
    EXPECT_EQ(client->GetContext().GetFloatValue(AnimValueSource::TargetMoveSpeed),
              test.Ask(AnimValueSource::TargetMoveSpeed));
}

// --- Nodes on the path ----------------------------------------------------------------------------------

TEST(FollowPathNode, BendsMotionAndStepsOntoThePath) {
    MovementTest test;
    test.model.m_Feet.resize(1);
    auto& node = test.Add<CFollowPathUpdateNode>();
    node.m_pChildNode = ChildOf(*test.clip);
    test.clip->motion = {4, 0, 0, 10};
    test.Update();
    EXPECT_NEAR(node.GetMovementInfo(test.Context()).m_deltaTransform.x, 4, 1e-5f) << "without a path";

    test.SetPath({{0, 10, 0}, {10, 10, 0}});
    test.Update();
    const CRootMotion motion = node.GetMovementInfo(test.Context());
    // The path leads along +y and the clip moves along +x, so the step of 4 is turned to y. The
    // clip's own turn of 10 stays, and the velocity and the feet have to be bent the same way.
    EXPECT_NEAR(motion.m_deltaTransform.y, 4, 1e-4f);
    EXPECT_NEAR(motion.m_deltaTransform.yaw, 10, 1e-4f);
    EXPECT_NEAR(motion.m_vVelocityMS.y, 4, 1e-4f);
    CFootMotionArray feet(1);
    node.GetFootMotion(test.Context(), {}, feet);
    EXPECT_NEAR(feet[0].m_toNextStance.y, 4, 1e-3f);

    node.m_bTurnToFace = true;
    node.m_facingTarget = AnimValueSource::MoveHeading;
    node.m_flTurnToFaceOffset = 200;
    test.Update();
    // The turn to the target takes the place of the clip's 10 degrees: the offset of 200 wraps to
    // -160, the shorter way round.
    EXPECT_NEAR(node.GetMovementInfo(test.Context()).m_deltaTransform.yaw, -160, 1e-3f);

    node.m_bBlockNonPathMovement = true;
    test.SetPath({});
    test.Update();
    // The clip still moves by 4, but with no path to follow the node now holds it in place.
    EXPECT_EQ(node.GetMovementInfo(test.Context()).m_deltaTransform.Position(), Vector());
}

TEST(FollowPathNode, SlowsDownInTurns) {
    MovementTest test;
    test.model.m_Feet.resize(2);
    auto& node = test.Add<CFollowPathUpdateNode>();
    node.m_pChildNode = ChildOf(*test.clip);
    node.m_bScaleSpeed = true;
    node.m_flScale = 0.5f;
    node.m_flMinAngle = 30;
    node.m_flMaxAngle = 90;
    node.m_flSpeedScaleBlending = 0.1f;
    test.clip->motion = {4, 0, 0, 0};
    test.SetPath({{0, 10, 0}});
    test.Update(0.2f);
    // The path lies at 90 degrees, the maximum angle, so the whole scale applies: 4 * 0.5 = 2. The
    // update of 0.2 seconds is longer than the blending of 0.1, so the blend is over by then.
    EXPECT_NEAR(node.GetMovementInfo(test.Context()).m_deltaTransform.y, 2, 1e-3f) << "the path is at a right angle";
    test.SetPath({});
    test.Update(0.2f);
    // Without a path there is no turn to slow down for, and after the blend the clip has its full
    // 4 again, in its own direction.
    EXPECT_NEAR(node.GetMovementInfo(test.Context()).m_deltaTransform.x, 4, 1e-3f);
}
