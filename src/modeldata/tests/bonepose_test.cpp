/*
 * Checks how CompleteBonePose fills in the bones that aren't posed yet, from the cloth and from
 * their parents. The fixture ties model, resource and physics data together by pointers to its own
 * members, and its pose starts as a straight chain at height 0.
 */
#include "modeldata/bonepose.h"

#include "modeldata/physicsaggregate.h"

#include <gtest/gtest.h>

namespace {

CTransform At(float x, float y) { return {{x, y, 0}, 1, {}}; }

// A chain of four bones, and a cloth whose second control hangs 5 below its first: bone 2 below bone 0.
struct BonePose : testing::Test {
    BonePose() {
        // The number of bones is read before the push, so the parents are -1, 0, 1 and 2.
        for (const char* name : {"a", "b", "c", "d"})
            model.m_Bones.push_back({CUtlStringToken(name), model.GetNumBones() - 1, name, At(1, 0)});
        physics.m_pFeModel = std::make_unique<PhysFeModelDesc_t>();
        PhysFeModelDesc_t& cloth = *physics.m_pFeModel;
        cloth.m_CtrlHash = {CUtlStringToken("a").m_nHashCode, CUtlStringToken("c").m_nHashCode};
        cloth.m_InitPose.resize(2);
        cloth.m_nNodeCount = 2;
        cloth.m_nStaticNodes = 1;
        FeCtrlOffset_t& offset = cloth.m_CtrlOffsets.emplace_back();
        offset.vOffset = {2, -5, 0};
        offset.nCtrlChild = 1;
        model.m_hPhysicsData = &resource;
    }
    std::vector<float> Heights() const {
        std::vector<float> heights;
        for (const CTransform& bone : bones) heights.push_back(bone.position.y);
        return heights;
    }

    CModel model;
    KPhysXAggregateData_t physics;
    ResourceBinding_t resource{.data = &physics};
    std::vector<CTransform> bones = {At(0, 0), At(1, 0), At(2, 0), At(3, 0)};
};

TEST_F(BonePose, ClothMovesItsBonesAndTheirChildren) {
    std::vector<bool> posed = {true, false, false, false};
    EXPECT_TRUE(CompleteBonePose(model, {}, bones, &posed));
    // The cloth puts c at 0 - 5 = -5 and d follows as its child, while b has no control and stays
    // level with a.
    EXPECT_EQ(Heights(), (std::vector<float>{0, 0, -5, -5}));
    EXPECT_EQ(posed, std::vector<bool>(4, true));
}

TEST_F(BonePose, KnownBonesStay) {
    std::vector<bool> posed(4, true);
    bones[3].orientation = {0, 0, 0, 2};
    EXPECT_TRUE(CompleteBonePose(model, At(7, 7), bones, &posed));
    EXPECT_EQ(Heights(), (std::vector<float>{0, 0, 0, 0}));
    // The orientation of length 2 comes back with length 1, although the bone counts as posed.
    EXPECT_EQ(bones[3], At(3, 0));

    physics.m_pFeModel.reset();
    EXPECT_FALSE(CompleteBonePose(model, {}, bones));
}

} // namespace
