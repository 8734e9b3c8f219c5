/*
 * Pins the foot of a character with one leg and checks that the ankle stays in the world while the
 * character moves on. The pin is asked for by a bool parameter, by the phase of the foot's motion
 * or, on a client, by state that the test writes itself. A change of the parameter takes effect in
 * the next update, so tests update once after each change before they move the character.
 */
#include "leg.h"

#include "animgraph/nodes/footpinning.h"

namespace {

struct PinningTest : LegTest<CFootPinningUpdateNode> {
    PinningTest() {
        node.m_poseOpFixedData.m_footInfo = {MakeFoot()};
        // Small moves of 2 or 4 units keep the pin; the jump to 40 breaks it.
        node.m_poseOpFixedData.m_flLockBreakDistance = 5;
        node.m_eTimingSource = FootPinningTimingSource::Parameter;
        node.m_params = {AddParameter<CBoolAnimParameter>()};
        Start();
    }
    void Pin(bool pinned) { Set(node.m_params[0], pinned); }
};

} // namespace

TEST(FootPinning, APinnedFootStaysWhileTheCharacterMovesOn) {
    PinningTest test;
    EXPECT_THAT(test.AnkleAt(At(0)), IsNear(Vector(0, 0, 1), 0.01f));
    test.Pin(true);
    // This update takes the pin at the foot's present place.
    test.AnkleAt(At(0));
    EXPECT_THAT(test.AnkleAt(At(2)), IsNear(Vector(0, 0, 1), 0.05f));
    EXPECT_THAT(test.AnkleAt(At(4)), IsNear(Vector(0, 0, 1), 0.05f));
    const auto& tool = static_cast<CFootPinningAnimNodeInstance&>(*test.instance->GetNodeInstance(1));
    EXPECT_EQ(tool.GetFootPinState(0), 2);
    // The toe's place in the world: the ankle at (0, 0, 1) plus the offset (3, 0, -1).
    EXPECT_THAT(tool.GetPinnedToePosition(0), IsNear(Vector(3, 0, 0), 0.01f));
    test.Pin(false);
    test.AnkleAt(At(4));
    EXPECT_THAT(test.AnkleAt(At(6)), IsNear(Vector(6, 0, 1), 0.01f));
}

TEST(FootPinning, APinBreaksWhenTheFootIsOutOfReach) {
    PinningTest test;
    test.Pin(true);
    test.AnkleAt(At(0));
    test.AnkleAt(At(40));
    EXPECT_THAT(test.AnkleAt(At(42)), IsNear(Vector(42, 0, 1), 0.01f)) << "and it isn't pinned again,";
    test.Pin(false);
    // The node has to see the release in an update of its own. Without it the parameter would seem
    // to have been on all the time, and the broken pin would stay broken.
    test.AnkleAt(At(42));
    test.Pin(true);
    test.AnkleAt(At(42));
    EXPECT_THAT(test.AnkleAt(At(44)), IsNear(Vector(42, 0, 1), 0.05f)) << "until it was released";
}

TEST(FootPinning, FeetFollowTheAnimationOrTheirTag) {
    PinningTest test;
    test.node.m_eTimingSource = FootPinningTimingSource::FootMotion;
    test.clip.m_feet = CFootMotionArray(1);
    for (const auto& [phase, pinned] : {std::pair{FootPhase::Stance, true},
                                        {FootPhase::Lift, false},
                                        {FootPhase::Strike, true},
                                        {FootPhase::None, false}}) {
        test.clip.m_feet[0].m_nPhase = phase;
        test.Update();
        // Only the request is checked here; whether the foot is pinned also depends on its height.
        EXPECT_EQ(test.node.GetFeet(test.Context())[0].m_bLockRequested, pinned) << int(phase);
    }
}

// Also where the server says when.
TEST(FootPinning, FeetWaitForTheHeightAtWhichTheyStand) {
    for (const bool isClient : {false, true})
        for (const float stance : {0.0f, -3.0f}) {
            PinningTest test;
            test.node.m_eTimingSource = FootPinningTimingSource::FootMotion;
            test.clip.m_feet = CFootMotionArray(1);
            test.clip.m_feet[0].m_nPhase = FootPhase::Stance;
            test.clip.m_feet[0].m_vStancePosition.z = stance;
            // Starts once more, as the constructor has already started without this flag.
            test.Start({.m_bIsClient = isClient});
            test.Context().GetSettings().m_bGraphNetworked = true;
            // The node shows its state as const, but the test has to play the server's part and
            // write to it.
            auto& foot = const_cast<FootPinningFootState_t&>(test.node.GetFeet(test.Context())[0]);
            if (isClient) test.Context().Set(foot.m_bLockRequested, true); // as the server has it
            for (int i = 0; i < 3; ++i) test.AnkleAt(At(0));
            // The animated toe is at height 0. With a stance at -3 it is still 3 units too high,
            // so the request alone doesn't pin it, however many updates go by.
            EXPECT_EQ(foot.m_bPinned, stance == 0) << isClient << " " << stance;
        }
}
