#include "iface/globals.h"
#include "iface/physics.h"
#include "modeldata/clusterhulls.h"
#include "modeldata/collisionproperties.h"
#include "modeldata/handskeleton.h"
#include "modeldata/traceresult.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

TEST(CollisionProperties, AreFoundOnceTheFileIsThere) {
    TestWorkspace workspace({{"content/village/a.txt", ""}});
    // A lookup before the file exists finds nothing, and this answer must not be remembered: the
    // same name is found once the file is written.
    EXPECT_FALSE(FindCollisionProperty("glass"));
    workspace.Write("game/village/scripts/collision_properties.txt",
                    "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                    "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n"
                    R"({ collision_properties = [
                        { name = "Glass" collision_group = "debris" interact_as = [ "solid", "window" ] }
                        { name = "glass" collision_group = "second" }
                        { name = 12 } ] })");
    // Names match in any letter case and the first of two equal ones wins, hence "debris" and not
    // "second".
    const CCollisionProperty* glass = FindCollisionProperty("GLASS");
    ASSERT_TRUE(glass);
    EXPECT_EQ(glass->m_CollisionGroup, "debris");
    EXPECT_EQ(glass->GetInteractAsText(), "solid,window");
    // A number given as the name is read as text, and a missing interact_as gives an empty list.
    ASSERT_TRUE(FindCollisionProperty("12"));
    EXPECT_EQ(FindCollisionProperty("12")->GetInteractAsText(), "");
    EXPECT_FALSE(FindCollisionProperty("water"));
}

TEST(ClusterHulls, EachClusterBecomesAHull) {
    struct Physics final : IPhysics2Interface {
        std::vector<int> counts;
        int alive = 0;
        Physics() { g_pPhysics = this; }
        ~Physics() { g_pPhysics = nullptr; }
        RnHull_t* CreateHull(int32_t count, const Vector* points) override {
            counts.push_back(count);
            // An empty cluster is refused with null, and `alive` isn't raised since there is
            // nothing to destroy later.
            if (count == 0) return nullptr;
            ++alive;
            RnHull_t* hull = new RnHull_t;
            hull->m_vCentroid = points[0];
            return hull;
        }
        void DestroyHull(RnHull_t* hull) override { delete hull, --alive; }
    } physics;
    const Vector points[] = {{1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}};
    // One cluster number for each point, with three clusters. Cluster 0 gets the second point,
    // cluster 1 none, and cluster 2 the first and third; 7 and -1 are out of range, so those
    // points are left out. That makes the counts 1, 0 and 2.
    const int clusters[] = {2, 0, 2, 7, -1};
    {
        // The inner scope destroys the hulls while `physics` is still there to take them back, so
        // that `alive` can be checked afterwards.
        const CUtlVector<PhysicsHull> hulls = BuildClusterHulls(points, clusters, 3);
        EXPECT_THAT(physics.counts, ElementsAre(1, 0, 2));
        ASSERT_EQ(hulls.Count(), 2);
        // The null hull of cluster 1 isn't kept, so index 1 is cluster 2, which starts with point
        // (1, 0, 0).
        EXPECT_EQ(hulls[1]->m_vCentroid, Vector(1, 0, 0));
    }
    EXPECT_EQ(physics.alive, 0);
}

TEST(TraceResult, StartsWithoutAHit) {
    const TraceResult_t result, other;
    EXPECT_EQ(result.m_flFraction, 1);
    // Both results point at the same shared hitbox, not just at equal ones.
    EXPECT_EQ(result.m_pHitBox, other.m_pHitBox);
    EXPECT_EQ(result.m_pHitBox->m_name, "invalid_hitbox");
    EXPECT_EQ(result.m_pHitBox->m_sBoneName, "invalid_bone");
}

TEST(HandSkeleton, FingersHangOnTheWrist) {
    EXPECT_THAT(GetHandBoneChildren(0), ElementsAre(1, 26, 27, 28, 29, 30));
    EXPECT_THAT(GetHandBoneChildren(1), ElementsAre(2, 6, 11, 16, 21));
    EXPECT_THAT(GetHandBoneChildren(25), ElementsAre());
    EXPECT_EQ(GetHandBoneParent(31), -1);
    for (const int hand : {0, 1}) {
        const std::span<const CTransform> pose = GetHandReferencePose(hand);
        for (int i = 0; i < kHandBones; ++i) {
            // A copy, because normalizing writes to its argument and the pose is const. The length
            // it returns has to be 1 already.
            Quaternion rotation = pose[i].orientation;
            EXPECT_NEAR(QuaternionNormalize(rotation), 1, 1e-5f) << i;
            const int parent = GetHandBoneParent(i);
            const CTransform place = parent < 0 ? CTransform() : pose[parent];
            // The pose is relative to the hand as a whole and the local transforms to the parent
            // bone. Chaining the parent's pose with the local transform must give the bone's own
            // pose; a bone without parent starts from the identity.
            const CTransform placed = ConcatCTransforms(place, GetHandBoneLocalTransform(hand, i));
            EXPECT_TRUE(CTransformsAlmostEqual(placed, pose[i], 1e-5f, 1e-4f)) << i;
        }
        // Bones 26 and 30 hang directly on bone 0, yet repeat the places of bones 4 and 24 further
        // down the fingers.
        EXPECT_EQ(pose[26], pose[4]);
        EXPECT_EQ(pose[30], pose[24]);
        // The second hand mirrors the first along Y.
        EXPECT_EQ(pose[6].position.y, GetHandReferencePose(0)[6].position.y * (hand ? -1 : 1));
    }
}
