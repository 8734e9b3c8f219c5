/*
 * Checks the constraints that drive bones or morphs from where an attachment is, by interpolating
 * between examples. Each test adds inputs and outputs, calls Bind with the model and then Solve on
 * a pose. Bind comes first because it looks up the names and rejects damaged data, whereas
 * examples that can't be solved show up only in what Solve returns. Inputs are points in the space
 * of the arm, the parent of the hand that carries "tip".
 */
#include "mathlib/tests/near.h"
#include "modeldata/posespaceconstraints.h"
#include "testmodel.h"

// The tip of the hand starts at (15, 0, 0) within the arm.
static std::vector<CTransform> PoseWithTipAt(const Vector& tip) {
    std::vector<CTransform> pose = MakeTestPose();
    // Turns a point within the arm into a place for the hand: add the arm's (0, 0, 10) and take
    // off the 5 units from hand to tip. For (15, 0, 0) this gives (10, 0, 10), the hand's usual
    // place. It holds because neither bone is rotated.
    pose[HAND].position = tip + pose[ARM].position - Vector(5, 0, 0);
    return pose;
}

TEST(PoseSpaceConstraints, BonesTakeTheTransformsOfTheExamples) {
    const CModel model = MakeTestModel();
    const Vector points[] = {{15, 0, 0}, {15, 10, 0}, {5, 3, 8}};
    const CTransform outputs[] = {At({1, 0, 0}),
                                  At({0, 2, 0}, AxisAngleQuaternion(60, {1, 0, 0})),
                                  At({3, 0, 3}, AxisAngleQuaternion(20, {0, 1, 0}))};
    // Whatever the kind of function, a pose that sits exactly on an example must return that
    // example's output, rotation included.
    for (int type = 0; type < GetRbfTypeCount(); ++type) {
        CBoneConstraintPoseSpaceBone constraint;
        constraint.SetRbfType(type);
        constraint.SetFalloff(10);
        constraint.SetAttachmentName("tip");
        // The output bone is added before there are inputs, so each AddInput has to make room for
        // its transform.
        EXPECT_EQ(constraint.AddOutputBone("goal"), 0);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(constraint.AddInput(points[i]), i);
            EXPECT_TRUE(constraint.SetOutputTransform(i, 0, outputs[i]));
        }
        ASSERT_TRUE(constraint.Bind(model));
        for (int i = 0; i < 3; ++i) {
            std::vector<CTransform> pose = PoseWithTipAt(points[i]);
            EXPECT_EQ(constraint.Solve(model, pose), ConstraintResult::Bones);
            EXPECT_TRUE(Near(pose[GOAL], outputs[i], 1e-3f)) << GetRbfTypeName(type);
        }
    }
}

TEST(PoseSpaceConstraints, MorphsAreBlendedAndClamped) {
    const CModel model = MakeTestModel();
    for (bool clamp : {false, true}) {
        CBoneConstraintPoseSpaceMorph constraint;
        constraint.m_sBoneName = "hand";
        constraint.m_sAttachmentName = "tip";
        constraint.m_bClamp = clamp;
        constraint.SetRbfType(3); // linear
        EXPECT_EQ(constraint.AddOutputMorph("frown"), 0);
        // One output is added before the inputs and one after, and both orders have to leave a
        // weight for each pair of input and output.
        constraint.AddInput({15, 0, 0});
        constraint.AddInput({15, 10, 0});
        EXPECT_EQ(constraint.AddOutputMorph("smile"), 1);
        // Input 1, output 1: "smile" has weight 2 at the second example and 0 at the first.
        constraint.SetOutputWeight(1, 1, 2);
        ASSERT_TRUE(constraint.Bind(model));
        for (float y : {0.f, 5.f, 10.f}) {
            std::vector<CTransform> pose = PoseWithTipAt({15, y, 0});
            // The nines show that results are written over the old weights and not added to them.
            float morphs[] = {9, 9};
            EXPECT_EQ(constraint.Solve(model, pose, morphs), ConstraintResult::MorphWeights);
            // Results are in the order of the model's morphs, so index 0 is "smile" although it
            // was added second. At y = 5, halfway between the examples, it is 1; at y = 10 it is
            // 2, or 1 when clamped to its maximum.
            EXPECT_NEAR(morphs[0], clamp ? std::min(y / 5, 1.f) : y / 5, 1e-5f);
            // "frown" has weight 0 in both examples and stays there with clamping too, though its
            // minimum and maximum are both 0.5.
            EXPECT_EQ(morphs[1], 0);
        }
    }
}

TEST(PoseSpaceConstraints, ExamplesThatCantBeToldApartGiveNothing) {
    const CModel model = MakeTestModel();
    struct Case {
        int type;
        std::vector<Vector> points;
        ConstraintResult result;
    };
    // Two examples at one point have the same distance to everything, so their weights can't be
    // told apart. A single example is enough for type 0, where a distance of zero still counts for
    // something.
    const Case cases[] = {
        {0, {{1, 2, 3}}, ConstraintResult::Bones},
        {0, {{1, 2, 3}, {1, 2, 3}}, ConstraintResult::Nothing},
        {3, {{1, 2, 3}}, ConstraintResult::Nothing}, // linear: one example has no distance to any other
        {6, {{1, 2, 3}, {3, 2, 3}}, ConstraintResult::Bones},
    };
    for (const Case& c : cases) {
        CBoneConstraintPoseSpaceBone constraint;
        constraint.SetRbfType(c.type);
        constraint.SetAttachmentName("tip");
        constraint.AddOutputBone("goal");
        for (const Vector& point : c.points) constraint.AddInput(point);
        // Bind accepts all of these; only Solve finds out.
        ASSERT_TRUE(constraint.Bind(model));
        std::vector<CTransform> pose = MakeTestPose();
        EXPECT_EQ(constraint.Solve(model, pose), c.result) << c.type << " " << c.points.size();
    }
}

TEST(PoseSpaceConstraints, KeepOneOutputForEachBone) {
    CBoneConstraintPoseSpaceBone constraint;
    constraint.AddInput({});
    EXPECT_EQ(constraint.AddOutputBone("arm"), 0);
    // Names are compared in any letter case, and -1 means that nothing was added.
    EXPECT_EQ(constraint.AddOutputBone("ARM"), -1);
    EXPECT_EQ(constraint.AddOutputBone(""), -1);
    EXPECT_TRUE(constraint.SetOutputTransform(0, 0, At({1, 2, 3})));
    EXPECT_FALSE(constraint.SetOutputTransform(0, 1, {}));
    // There is one input, so index 1 is out of range and gives the default transform.
    EXPECT_EQ(constraint.GetOutputTransform(1, 0), CTransform());
    constraint.ClearOutputBones();
    constraint.AddOutputBone("hand");
    // Clearing the bones has to drop their transforms as well, or "hand" would inherit the (1, 2,
    // 3) of "arm" in the same slot.
    EXPECT_EQ(constraint.GetOutputTransform(0, 0), CTransform());

    constraint.SetAttachmentName("tip");
    constraint.SetAttachmentName("middle");
    // The second call doesn't replace the name set first.
    EXPECT_STREQ(constraint.GetAttachmentName(), "tip");
    EXPECT_TRUE(constraint.Bind(MakeTestModel()));

    CBoneConstraintPoseSpaceBone damaged = CBoneConstraintPoseSpaceBone();
    // The input names no output transform although there is one output bone. Such a mismatch makes
    // Bind fail.
    Read(damaged, R"({ m_slaves = [ { m_sName = "arm" } ] m_inputList = [ { m_inputValue = [1, 2, 3] } ]
                       m_targets = [ { m_sName = "tip" m_bIsAttachment = true } ] })");
    EXPECT_FALSE(damaged.Bind(MakeTestModel()));
}

TEST(PoseSpaceConstraints, IgnoreUnknownSettings) {
    CBoneConstraintPoseSpaceBone constraint;
    Read(constraint, R"({ m_eRbfType = 2 m_flFalloff = 4.0 })");
    constraint.SetRbfType(7);
    // An unknown type leaves the old one in place, while a negative falloff does replace the 4
    // that was read, with 1.
    EXPECT_EQ(constraint.GetRbfType(), 2);
    EXPECT_EQ(constraint.GetFalloff(), 4);
    constraint.SetFalloff(-2);
    EXPECT_EQ(constraint.GetFalloff(), 1);
    EXPECT_STREQ(GetRbfTypeName(7), "<INVALID_RBF_TYPE>");
}
