/*
 * Checks CompleteBonePose on a small chain with a cloth. Bones not marked as posed are filled in
 * from their parents or the cloth, and those already posed keep their places. The fixture is made
 * anew for each test, so changes to the bones don't carry over.
 */
#include "common/bonepose.h"

#include <gtest/gtest.h>

namespace {

CTransform At(float x, float y) { return {{x, y, 0}, 1, {}}; }

// Bones 0 to 3 are a chain, and a cloth of two nodes: the first follows bone 0, the second drives bone 2.
struct BonePose : testing::Test {
    const int parents[4] = {-1, 0, 1, 2};
    std::vector<CTransform> bones = {At(0, 0), At(1, 0), At(2, 0), At(3, 0)};
    const int nodeBones[2] = {0, 2};
    const CTransform defaults[2] = {};
    const ClothPose_t cloth{nodeBones, defaults, 1, [](auto in, auto out) {
                                EXPECT_EQ(in[1], out[1]);
                                out[1].position.y = in[0].position.y - 5;
                            }};

    std::vector<float> Heights() const {
        std::vector<float> heights;
        for (const CTransform& bone : bones) heights.push_back(bone.position.y);
        return heights;
    }
};

TEST_F(BonePose, ClothMovesItsBonesAndTheirChildren) {
    std::vector<bool> posed = {true, false, false, false};
    EXPECT_TRUE(CompleteBonePose(&cloth, parents, {}, bones, &posed));
    // The cloth puts bone 2 at 0 - 5 = -5. Bone 3 follows its parent there, while bone 1 stays
    // with bone 0.
    EXPECT_EQ(Heights(), (std::vector<float>{0, 0, -5, -5}));
    EXPECT_EQ(posed, std::vector<bool>(4, true));
}

TEST_F(BonePose, KnownBonesStay) {
    std::vector<bool> posed(4, true);
    // Of length 2, and expected back as the orientation that At gives.
    bones[3].orientation = {0, 0, 0, 2};
    EXPECT_TRUE(CompleteBonePose(&cloth, parents, At(7, 7), bones, &posed));
    EXPECT_EQ(Heights(), (std::vector<float>{0, 0, 0, 0}));
    EXPECT_EQ(bones[3], At(3, 0));

    EXPECT_FALSE(CompleteBonePose(nullptr, parents, {}, bones));
}

} // namespace
