// Nodes that watch the feet, or change how they stand.

#include "controlnodes.h"

#include "animgraph/footlock/footlocknode.h"
#include "animgraph/nodes/footsteptrigger.h"
#include "animgraph/nodes/slowdownonslopes.h"
#include "animgraph/nodes/stanceoverride.h"
#include "animgraph/nodes/stancescale.h"
#include "animgraph/tags/tagtypes.h"

TEST(FootStepTrigger, TagsFollowTheFoot) {
    struct Case {
        StepPhase phase;
        float height, progress;
        bool isActive;
    } cases[] = {
        {StepPhase::StepPhase_OnGround, 1, 0.9f, true}, // exactly the tolerance
        {StepPhase::StepPhase_OnGround, 2, 0.9f, false},
        {StepPhase::StepPhase_OnGround, 2, 0.3f, true}, // a new step has begun, so the foot was down
        {StepPhase::StepPhase_InAir, 2, 0.3f, true},
        {StepPhase::StepPhase_InAir, 1, 0.9f, false},
    };
    // Every case gets a fixture of its own, so no foot or tag state carries over from the one
    // before.
    for (const Case& c : cases) {
        SCOPED_TRACE(c.height);
        NodeTest<CFootStepTriggerUpdateNode> test;
        test.test.model.m_Feet.resize(1);
        test.test.graph->m_pTagManagerUpdater->m_tags.push_back(new CStringAnimTag);
        test.node.m_flTolerance = 1;
        FootStepTrigger trigger;
        trigger.m_nFootIndex = 0;
        trigger.m_tags = {0, 17}; // one isn't there
        trigger.m_triggerPhase = c.phase;
        // The second trigger shares the tags of the first, so the expected states also show that a
        // foot out of range leaves them alone.
        test.node.m_triggers = {trigger, trigger};
        test.node.m_triggers[1].m_nFootIndex = 5; // no such foot
        test.clip.m_feet = CFootMotionArray(1);
        // A trajectory progress of 0.9 is past this 0.5, so the height decides: 1 is within the
        // tolerance and 2 is not. At 0.3 it is behind, and both phases are expected to be active
        // although the foot is at height 2.
        test.clip.m_feet[0].m_flStrideProgress = 0.5f;
        test.clip.m_feet[0].m_trajectory.m_vOffset.z = c.height;
        test.clip.m_feet[0].m_trajectory.m_flProgression = c.progress;
        test.Start();
        test.Update();
        const TagStatus_t status = test.test.graph->m_pTagManagerUpdater->GetStatus(test.Context(), 0);
        EXPECT_EQ(status.m_eState == TagState::Active, c.isActive);
    }
}

TEST(StanceNodes, MoveTheNextStance) {
    NodeTest<CStanceScaleUpdateNode> scale;
    scale.node.m_hParam = scale.AddParameter<CFloatAnimParameter>();
    scale.clip.m_feet = CFootMotionArray(1);
    scale.clip.m_feet[0].m_vNextStancePosition = {0, 8, 0};
    scale.Start();
    scale.Set(scale.node.m_hParam, 0.5f);
    scale.Update();
    EXPECT_EQ(scale.Foot().m_vNextStancePosition, Vector(0, 4, 0));

    NodeTest<CStanceOverrideUpdateNode> other;
    other.node.m_hParameter = other.AddParameter<CFloatAnimParameter>();
    other.node.m_footStanceInfo = {{{0, 16, 0}, 40}};
    // The clip still holds 8, not the scaled 4. A quarter of the way from 8 to 16 is 10; from 4 it
    // would be 7.
    other.clip.m_feet = scale.clip.m_feet;
    other.Start();
    other.Set(other.node.m_hParameter, 0.25f);
    other.Update();
    EXPECT_EQ(other.Foot().m_vNextStancePosition, Vector(0, 10, 0));
    EXPECT_FLOAT_EQ(other.Foot().m_flNextStanceDirection, 10);
}

TEST(SlowDownOnSlopes, SteepGroundStopsTheCharacter) {
    NodeTest<CSlowDownOnSlopesUpdateNode> test;
    // The 3 along X and the 30 of the second vector must vanish, while the 5 in the fourth place
    // passes through.
    test.clip.m_motion = {{3, 0, 0, 5}, {30, 0, 0}};
    test.Start();
    test.Update();
    EXPECT_EQ(test.Movement(), (CRootMotion{{0, 0, 0, 5}, {}})) << "nobody knows the slope: that is a wall";
}

TEST(FootLock, DampsTheHeightFromWhereTheCharacterAppears) {
    NodeTest<CFootLockUpdateNode> test;
    test.node.m_bEnableRootHeightDamping = true;
    test.node.m_rootHeightDamping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 10};
    test.node.m_flMinRootHeightOffset = -20;
    test.Start();
    // The damped height must start at 500 here. Had it started from 0, the offset would be far
    // below zero.
    test.Update(0.1f, {{0, 0, 500}, 1, {}});
    EXPECT_EQ(test.node.GetPoseData(test.Context()).m_flRootHeightOffset, 0);
    // The root rises by 5, but the damped height may follow by only 10 * 0.1 = 1, to 501. That
    // leaves 501 - 505 = -4, well inside the limit of -20.
    test.Update(0.1f, {{0, 0, 505}, 1, {}});
    EXPECT_NEAR(test.node.GetPoseData(test.Context()).m_flRootHeightOffset, -4, 1e-3f);
}
