/*
 * Takes bone constraints through their whole use: settings are read from text, Bind looks up the
 * named bones, attachments and morphs in a test model, and Solve changes a pose in place and
 * reports a ConstraintResult. Bind has to follow each Read, because reading drops the binding.
 * Many cases move the arm, which rests at (0, 0, 10) with the hand 10 along X from it, towards a
 * goal at (0, 20, 10).
 */
#include "mathlib/tests/near.h"
#include "modeldata/boneconstraints.h"
#include "schemalib/classinfo.h"
#include "testmodel.h"

namespace {

const Quaternion kQuarterTurn = AxisAngleQuaternion(90, {0, 0, 1});

// Takes the pose by value and returns the solved copy, so a caller can use one starting pose for
// several constraints. The result is checked here, and callers that expect no change pass
// ConstraintResult::Nothing.
template <class Constraint>
std::vector<CTransform> Solve(const std::string& text, std::vector<CTransform> pose = MakeTestPose(),
                              std::vector<float> morphs = {0, 0}, ConstraintResult expected = ConstraintResult::Bones) {
    const CModel model = MakeTestModel();
    Constraint constraint;
    Read(constraint, text);
    EXPECT_TRUE(constraint.Bind(model)) << text;
    EXPECT_EQ(constraint.Solve(model, pose, morphs), expected) << text;
    return pose;
}

} // namespace

TEST(BoneConstraints, PointFollowsTheWeightedTargets) {
    struct Case {
        const char* targets;
        float slaveWeight;
        Vector arm;
    };
    // Each target adds its offset from the arm times its weight, and the slave's weight scales the
    // sum. Half a slave weight thus stops at Y 10 of 20, and two full weights on the goal reach 2
    // * 20 = 40. Weights of 0.75 and 0.25 give Y 0.75 * 20 = 15, as the other goal adds nothing to
    // Y.
    const Case cases[] = {
        {"{ m_sName = 'goal' m_flWeight = 1.0 }", 1, {0, 20, 10}},
        {"{ m_sName = 'goal' m_flWeight = 1.0 }", 0.5f, {0, 10, 10}},
        {"{ m_sName = 'GOAL' m_flWeight = 0.75 } { m_sName = 'other_goal' m_flWeight = 0.25 }", 1, {0, 15, 20}},
        {"{ m_sName = 'goal' m_flWeight = 1.0 } { m_sName = 'goal' m_flWeight = 1.0 }", 1, {0, 40, 10}}, // overshoots
        {"{ m_sName = 'middle' m_bIsAttachment = true m_flWeight = 1.0 m_vOffset = [1, 0, 0] }", 1, {1, 10, 30}},
    };
    for (const Case& c : cases) {
        std::string text = std::string("{ m_targets = [ ") + c.targets + " ] m_slaves = [ { m_sName = 'arm' " +
                           "m_flWeight = " + std::to_string(c.slaveWeight) + " } ] }";
        std::ranges::replace(text, '\'', '"');
        const std::vector<CTransform> pose = Solve<CPointConstraint>(text);
        EXPECT_TRUE(Near(pose[ARM].position, c.arm)) << text;
        EXPECT_TRUE(Near(pose[HAND].position, c.arm + Vector(10, 0, 0))) << "the hand hangs on the arm";
    }
}

TEST(BoneConstraints, WithoutWeightNothingMoves) {
    // The target is given no weight, and without one it doesn't pull, even though the slave has
    // its full weight.
    const std::vector<CTransform> pose = Solve<CPointConstraint>(
        R"({ m_targets = [ { m_sName = "goal" } ] m_slaves = [ { m_sName = "arm" m_flWeight = 1.0 } ] })",
        MakeTestPose(),
        {},
        ConstraintResult::Nothing);
    EXPECT_EQ(pose, MakeTestPose());
}

TEST(BoneConstraints, AreBoundAsTheirOriginalIs) {
    const std::string moved = R"({ m_targets = [ { m_sName = "goal" m_flWeight = 1.0 } ]
                                   m_slaves = [ { m_sName = "%s" m_flWeight = 1.0 } ] })";
    const CModel model = MakeTestModel();
    CPointConstraint arm, body;
    Read(arm, ReplaceText(moved, "%s", "arm"));
    Read(body, ReplaceText(moved, "%s", "body"));
    ASSERT_TRUE(arm.Bind(model) && body.Bind(model));
    const auto solve = [&](CPointConstraint& constraint, int bone) {
        std::vector<CTransform> pose = MakeTestPose();
        constraint.Solve(model, pose, {});
        return pose[bone].position;
    };
    // Goes through the copy operation of the class info. The binding has to come along with the
    // fields, as the copies below are solved without a Bind of their own.
    const auto copy = [](const CPointConstraint& from, CPointConstraint& to) { // as hosts do
        const CSchemaClassInfo& info = GetSchemaClassInfo(CPointConstraint::s_classInfo);
        info.m_pOperate(info, SchemaClassOperation::Copy, &to, &from);
    };
    CPointConstraint fresh;
    copy(arm, fresh);
    EXPECT_EQ(solve(fresh, ARM), Vector(0, 20, 10));
    // The copy has to replace the binding that body already had: now the arm moves and the body
    // stays.
    copy(arm, body);
    EXPECT_EQ(solve(body, ARM), Vector(0, 20, 10));
    EXPECT_EQ(solve(body, BODY), MakeTestPose()[BODY].position);
    Read(arm, ReplaceText(moved, "%s", "arm")); // which has to be bound again
    EXPECT_EQ(solve(arm, ARM), MakeTestPose()[ARM].position);
    ASSERT_TRUE(arm.Bind(model));
    EXPECT_EQ(solve(arm, ARM), Vector(0, 20, 10));
}

TEST(BoneConstraints, OrientAndParentTurnTheBoneWithAllBelowIt) {
    std::vector<CTransform> pose = MakeTestPose();
    pose[GOAL].orientation = kQuarterTurn;
    const std::string text = R"({ m_targets = [ { m_sName = "goal" m_flWeight = 1.0 } ]
                                  m_slaves = [ { m_sName = "arm" m_flWeight = 1.0 } ] })";
    const std::vector<CTransform> turned = Solve<COrientConstraint>(text, pose);
    // Orient takes only the turn of the goal, so the arm stays in place and the hand swings from
    // 10 along X to 10 along Y. Parent takes the position too, which puts the hand at Y 20 + 10 =
    // 30.
    EXPECT_TRUE(Near(turned[ARM], At({0, 0, 10}, kQuarterTurn)));
    EXPECT_TRUE(Near(turned[HAND], At({0, 10, 10}, kQuarterTurn)));
    const std::vector<CTransform> moved = Solve<CParentConstraint>(text, pose);
    EXPECT_TRUE(Near(moved[ARM], pose[GOAL]));
    EXPECT_TRUE(Near(moved[HAND], At({0, 30, 10}, kQuarterTurn)));
}

TEST(BoneConstraints, AimPointsTheYAxis) {
    struct Case {
        int upType;
        std::string targets;
        ConstraintResult result;
        Vector left, up; // of the arm afterwards
    };
    const std::string one = R"({ m_sName = "goal" m_flWeight = 1.0 })", two = one + R"({ m_sName = "body" })";
    using enum ConstraintResult;
    const Case cases[] = {
        {1, one, Bones, {0, 1, 0}, {1, 0, 0}},
        {1, two, Bones, {0, 1, 0}, {1, 0, 0}},  // the last of several is no aim
        {2, two, Bones, {0, 1, 0}, {0, 0, -1}}, // towards the body
        {3, one, Bones, {0, 1, 0}, {1, 0, 0}},
        {0, one, Nothing, {0, 1, 0}, {0, 0, 1}}, // nothing tells where up is
    };
    for (const Case& c : cases) {
        const std::string text = "{ m_vUpVector = [1, 0, 0] m_nUpType = " + std::to_string(c.upType) +
                                 " m_targets = [ " + c.targets +
                                 R"( ] m_slaves = [ { m_sName = "arm" m_flWeight = 1.0 } ] })";
        const std::vector<CTransform> pose = Solve<CAimConstraint>(text, MakeTestPose(), {}, c.result);
        // The goal lies straight along Y from the arm, so left is the same in every case and only
        // up tells them apart.
        EXPECT_TRUE(Near(QuaternionLeft(pose[ARM].orientation), c.left)) << text;
        EXPECT_TRUE(Near(QuaternionUp(pose[ARM].orientation), c.up)) << text;
    }
}

TEST(BoneConstraints, TwistSharesTheTurnOfTheHand) {
    std::vector<CTransform> pose = MakeTestPose();
    pose[HAND].orientation = AxisAngleQuaternion(80, {1, 0, 0}); // about its own length
    const std::string text = R"({ m_vUpVector = [0, 0, 1] m_targets = [ { m_sName = "arm" } { m_sName = "hand" } ]
                                  m_slaves = [ { m_sName = "goal" m_flWeight = 0.5 } ] })";
    EXPECT_TRUE(Near(Solve<CTwistConstraint>(text, pose)[GOAL].orientation, AxisAngleQuaternion(40, {1, 0, 0})));

    pose[HAND].position = pose[ARM].position; // it has no length any more
    // With hand and arm in one place there is no axis to measure a twist about, so the goal gets
    // no turn.
    EXPECT_TRUE(Near(Solve<CTwistConstraint>(text, pose)[GOAL].orientation, Quaternion()));
}

TEST(BoneConstraints, TiltTwistCountsOnPastHalfATurn) {
    const CModel model = MakeTestModel();
    CTiltTwistConstraint constraint;
    Read(constraint, R"({ m_nTargetAxis = 0 m_nSlaveAxis = 2 m_targets = [ { m_sName = "goal" } ]
                          m_slaves = [ { m_sName = "arm" m_flWeight = 0.5 } ] })");
    ASSERT_TRUE(constraint.Bind(model));
    // One constraint serves the whole loop because it has to remember the turns so far. An angle
    // of 400 is the same orientation as 40, whose half would be 20, not the expected 200. Steps of
    // 50 stay below half a turn, which keeps the direction of each step clear.
    for (float angle = 0; angle <= 400; angle += 50) {
        std::vector<CTransform> pose = MakeTestPose();
        pose[GOAL].orientation = AxisAngleQuaternion(angle, {1, 0, 0});
        EXPECT_EQ(constraint.Solve(model, pose), ConstraintResult::Bones);
        EXPECT_NEAR(QuaternionAngleDiff(pose[ARM].orientation, AxisAngleQuaternion(angle / 2, {0, 0, 1})), 0, 0.1f)
            << angle;
    }
}

TEST(BoneConstraints, MorphsMoveAndTurnBones) {
    struct Case {
        const char* settings;
        std::vector<float> morphs;
        CTransform arm;
    };
    // Position channels add to the base position (1, 0, 1), while channel 5 turns the arm where it
    // rests. Smile at 0 is halfway: (2 + 6) / 2 = 4. Frown jumps instead of blending: at 0.4 it
    // gives the minimum, 1 + 7 = 8, and at 0.5 it gives 1 + 1 = 2. Channel 6 changes nothing, yet
    // the result is still Bones.
    const Case cases[] = {
        {R"(m_sTargetMorph = "Smile" m_nSlaveChannel = 1 m_flMin = 2.0 m_flMax = 6.0)", {0, 0}, At({1, 4, 1})},
        {R"(m_sTargetMorph = "smile" m_nSlaveChannel = 5 m_flMax = 90.0)", {1, 0}, At({0, 0, 10}, kQuarterTurn)},
        {R"(m_sTargetMorph = "frown" m_nSlaveChannel = 0 m_flMin = 7.0)", {0, 0.4f}, At({8, 0, 1})},
        {R"(m_sTargetMorph = "frown" m_nSlaveChannel = 0 m_flMin = 7.0)", {0, 0.5f}, At({2, 0, 1})},
        {R"(m_sTargetMorph = "smile" m_nSlaveChannel = 6)", {1, 0}, At({0, 0, 10})},
    };
    for (const Case& c : cases) {
        const std::string text =
            std::string("{ ") + c.settings +
            R"( m_slaves = [ { m_sName = "arm" m_flWeight = 1.0 m_vBasePosition = [1, 0, 1] } ] })";
        EXPECT_TRUE(Near(Solve<CMorphConstraint>(text, MakeTestPose(), c.morphs)[ARM], c.arm)) << text;
    }
}

TEST(BoneConstraints, WhatTheModelLacksCantBeBound) {
    const CModel model = MakeTestModel();
    // A constraint that failed to bind has to be inactive even for the empty mask, and solving it
    // must report Nothing.
    auto canBind = [&](CBoneConstraintBase&& constraint, const char* text) {
        Read(constraint, text);
        const bool bound = constraint.Bind(model);
        std::vector<CTransform> pose = MakeTestPose();
        EXPECT_EQ(constraint.IsActiveForBoneMask({}), bound);
        if (!bound) {
            EXPECT_EQ(constraint.Solve(model, pose), ConstraintResult::Nothing);
        }
        return bound;
    };
    EXPECT_TRUE(canBind(CPointConstraint(), R"({ m_slaves = [ { m_sName = "arm" } ] })"));
    EXPECT_FALSE(canBind(CPointConstraint(), R"({ m_slaves = [ { m_sName = "leg" } ] })"));
    EXPECT_FALSE(canBind(CPointConstraint(), R"({ m_targets = [ { m_sName = "leg" } ] })"));
    EXPECT_FALSE(canBind(CPointConstraint(), R"({ m_targets = [ { m_sName = "arm" m_bIsAttachment = true } ] })"));
    EXPECT_FALSE(canBind(CMorphConstraint(), R"({ m_sTargetMorph = "wink" })"));
    // Both bones exist, so it is the axis that is refused: 3 is past the last one, 2.
    EXPECT_FALSE(canBind(CTiltTwistConstraint(), R"({ m_nTargetAxis = 3 m_targets = [ { m_sName = "arm" } ]
                                                      m_slaves = [ { m_sName = "hand" } ] })"));
}

TEST(BoneConstraints, NeedTheirBonesInTheMask) {
    CPointConstraint constraint;
    Read(constraint, R"({ m_slaves = [ { m_sName = "arm" } { m_sName = "goal" } ] })");
    ASSERT_TRUE(constraint.Bind(MakeTestModel()));
    // One bit for each bone index. An empty mask is no restriction; otherwise a single slave
    // missing from it, here the goal, switches the constraint off.
    const uint32_t both[] = {1 << ARM | 1 << GOAL}, one[] = {1 << ARM};
    EXPECT_TRUE(constraint.IsActiveForBoneMask({}));
    EXPECT_TRUE(constraint.IsActiveForBoneMask(both));
    EXPECT_FALSE(constraint.IsActiveForBoneMask(one));
    EXPECT_TRUE(constraint.UsesBone(CUtlStringToken("ARM")));
    EXPECT_FALSE(constraint.UsesBone(CUtlStringToken("hand")));
    EXPECT_STREQ(constraint.GetConstraintTypeName(), "POINT");
}
