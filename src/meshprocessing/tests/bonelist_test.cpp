/*
 * Checks a list of bones whose transforms are relative to their parents, mostly on a small arm
 * with a separate leg. Many tests ask for transforms in model space, which run through the chain
 * of parents, to see how a change to one bone reaches those below it. The same type also serves as
 * a set of places matched by name. Indices that don't exist must leave the list unchanged.
 */
#include "meshprocessing/bonelist.h"
#include "meshprocessing/scaleandmirror.h"

#include "mathlib/tests/near.h"
#include "modeldata/modelskeleton.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

// Each bone is 1 unit along X from its parent.
CBoneList MakeArm() {
    // In model space the arm is at (1, 0, 0), the hand at (2, 0, 0) and the leg at (0, 0, 5). The
    // hand's quarter turn about Z sends the thumb's offset along Y, to (2, 1, 0).
    CBoneList bones;
    bones.AddBone("arm", -1, {{1, 0, 0}, 1, {}});
    bones.AddBone("hand", 0, {{1, 0, 0}, 1, AxisAngleQuaternion(90, {0, 0, 1})});
    bones.AddBone("thumb", 1, {{1, 0, 0}, 1, {}});
    bones.AddBone("leg", -1, {{0, 0, 5}, 1, {}});
    return bones;
}

} // namespace

TEST(BoneList, TakesTheBindPoseOfAModel) {
    CModelSkeleton model;
    model.m_Bones.push_back({CUtlStringToken("arm"), -1, "arm", {{1, 0, 0}, 2, {}}});
    model.m_Bones.push_back({CUtlStringToken("hand"), 0, "hand", {{1, 0, 0}, 1, {}}});
    const CBoneList bones(model);
    EXPECT_EQ(bones[1].name, "hand");
    // The arm's scale doubles the hand's offset: 1 + 2 * 1 = 3.
    EXPECT_TRUE(Near(bones.GetModelTransform(1).position, {3, 0, 0}));
}

TEST(BoneList, BonesWithoutTheirParentBecomeRoots) {
    CBoneList bones;
    // The list is still empty, so parent 0 would be the new bone itself.
    EXPECT_EQ(bones.AddBone("arm", 0, {}), 0);
    EXPECT_EQ(bones[0].parent, -1);
}

TEST(BoneList, IsASetOfPlacesByName) {
    CBoneList places;
    places.SetTransform("Hand", {{7, 0, 0}, 1, {}});
    places.SetTransform("leg", {{0, 0, 1}, 1, {}});
    // This replaces the first place, as case doesn't matter in names.
    places.SetTransform("hand", {{0, 9, 0}, 1, {}});
    ASSERT_EQ(places.Count(), 2);

    CBoneList bones = MakeArm();
    bones.SetPlaces(places);
    EXPECT_TRUE(Near(bones.GetModelTransform(0).position, {1, 0, 0}));
    EXPECT_TRUE(Near(bones.GetModelTransform(1), {{0, 9, 0}, 1, {}}));
    // The thumb has no place of its own and keeps its offset from the hand, which is no longer
    // turned: (0, 9, 0) plus 1 along X.
    EXPECT_TRUE(Near(bones.GetModelTransform(2).position, {1, 9, 0}));

    CBoneList legs;
    legs.AddBones(places, [](const CUtlString& name) { return name == "leg"; });
    EXPECT_EQ(legs.GetText(), "leg: 0.000000 0.000000 0.000000 0.000000 0.000000 1.000000 1.000000;");
}

TEST(BoneList, RemovesWholeBranches) {
    CBoneList bones = MakeArm();
    EXPECT_TRUE(bones.HasDescendantOutside(0, std::vector{1}));
    EXPECT_FALSE(bones.HasDescendantOutside(0, std::vector{1, 2}));
    // The indices returned are those from before the removal. The leg then moves from 3 to 1.
    EXPECT_THAT(bones.RemoveWithDescendants(1), ElementsAre(1, 2));
    ASSERT_EQ(bones.Count(), 2);
    EXPECT_EQ(bones[1].name, "leg");
}

TEST(BoneList, ConvertsBetweenBones) {
    CBoneList bones = MakeArm();
    bones.MoveRoots({0, 1, 0});
    const CTransform seenFromThumb{{0, 2, 0}, 1, {}};
    // With the roots moved, the thumb is at (2, 2, 0). Its turn makes (0, 2, 0) into (-2, 0, 0),
    // which ends at (0, 2, 0) in the model. Seen from the leg at (0, 1, 5), that is (0, 1, -5).
    EXPECT_TRUE(Near(bones.ChangeParent(seenFromThumb, 2, -1).position, {0, 2, 0}));
    EXPECT_TRUE(Near(bones.ChangeParent(seenFromThumb, 2, 3).position, {0, 1, -5}));
}

TEST(BoneList, ChecksumsTellListsApart) {
    CBoneList bones = MakeArm(), other = MakeArm();
    EXPECT_EQ(CBoneList().GetChecksum(), 0u);
    EXPECT_EQ(bones.GetChecksum(), other.GetChecksum());
    other.RenameBone("leg", "foot");
    EXPECT_NE(bones.GetChecksum(), other.GetChecksum());
}

TEST(BoneList, IgnoresBonesThatAreNotThere) {
    CBoneList bones = MakeArm();
    const CUtlString before = bones.GetText();
    EXPECT_FALSE(bones.SetParent(0, 7));
    EXPECT_FALSE(bones.SetParent(7, 0));
    bones.RemoveBones(std::vector{5, -1}, false);
    bones.SetModelTransform(9, {{1, 2, 3}, 1, {}});
    EXPECT_EQ(bones.GetText(), before);
    EXPECT_TRUE(Near(bones.GetModelTransform(9), {}));
    // An index given twice must remove a single bone.
    bones.RemoveBones(std::vector{3, 3}, false);
    EXPECT_EQ(bones.Count(), 3);
}

TEST(BoneList, FlipsLikeTheSkeleton) {
    CBoneList bones = MakeArm();
    const CTransform before = bones.GetModelTransform(1);
    const CScaleAndMirrorSettings settings{.m_flScale = 2, .m_bFlipBoneForward = true};
    bones.ScaleAndMirror(settings);
    EXPECT_TRUE(
        CTransformsAlmostEqual(bones.GetModelTransform(1), settings.TransformCTransform(before, true), 1e-4f, 1e-4f));
}
