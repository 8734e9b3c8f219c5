/*
 * Loads small models from text and checks the physics data that comes out: bodies with shapes and
 * a joint, a warning for a jiggle bone, and cloth. Each test first puts the mesh source into a
 * workspace, then calls LoadTestModel and reads m_Physics of the result. The first test also sets
 * g_pPhysics to an interface of its own, which has to be in place before the load.
 */
#include "modelload/physics.h"

#include "iface/globals.h"
#include "iface/physics.h"
#include "modeldata/clothcontrols.h"
#include "modeldata/resourcedata.h"
#include "testmodel.h"

namespace {

using PhysicsTest = ModelDocTest;

// Hulls that only know how large they are.
struct FakePhysics final : IPhysics2Interface {
    // The object registers itself, so it has to exist before anything makes a hull and until the
    // last hull is destroyed. The destructor leaves null and not the earlier pointer, so two of
    // these must not overlap.
    FakePhysics() { g_pPhysics = this; }
    ~FakePhysics() { g_pPhysics = nullptr; }
    // The hull is allocated here and goes back through DestroyHull. The box grows point by point:
    // (0, 0, 0), (1, 0, 0), (0, 1, 0) and (0, 0, 9) reach from (0, 0, 0) to (1, 1, 9). With a
    // count of zero it stays as AABB_t() makes it.
    RnHull_t* CreateHull(int32_t count, const Vector* points) override {
        auto* hull = new RnHull_t;
        hull->m_Bounds = AABB_t();
        for (int i = 0; i < count; ++i) hull->m_Bounds.AddPoint(points[i]);
        return hull;
    }
    void DestroyHull(RnHull_t* hull) override { delete hull; }
};

} // namespace

TEST_F(PhysicsTest, EachBoneWithShapesIsABody) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    // Declared before the model, because locals are destroyed in reverse order: g_pPhysics still
    // points here while the model goes away.
    const FakePhysics physics; // in place of what the host has
    const auto loaded = LoadTestModel(kSkeleton + R"(
        { _class = "PhysicsShapeList" children = [
            { _class = "PhysicsShapeSphere" parent_bone = "arm" radius = 3.0 center = [ 1.0, 0.0, 0.0 ]
                surface_prop = "flesh" },
            { _class = "PhysicsShapeBox" parent_bone = "hip" dimensions = [ 2.0, 4.0, 6.0 ] },
            { _class = "PhysicsShapeHull" parent_bone = "arm" hull_vertices = [ [ 0.0, 0.0, 0.0 ], [ 1.0, 0.0, 0.0 ],
                [ 0.0, 1.0, 0.0 ], [ 0.0, 0.0, 9.0 ] ] },
            { _class = "PhysicsHullFromPoints" parent_bone = "hip" children = [
                { _class = "PhysicsHullPoint" scale_xyz = [ 2.0, 2.0, 2.0 ] } ] } ] },
        { _class = "PhysicsBodyMarkupList" children = [
            { _class = "PhysicsBodyMarkup" target_body = "arm" mass_override = 7.0 } ] },
        { _class = "PhysicsJointList" children = [
            { _class = "PhysicsJointRevolute" parent_body = "hip" child_body = "arm" anchor_origin = [ 0.0, 0.0, 4.0 ]
                enable_limit = true max_angle = 90.0 } ] })");
    ASSERT_TRUE(loaded);
    const KPhysXAggregateData_t& data = loaded->m_Physics;
    EXPECT_EQ(data.m_boneNames, (CUtlVector<CUtlString>{"hip", "arm"}));
    // 0xFFFF marks a bone without a parent. The arm's 0 is the index of the hip in m_boneNames.
    EXPECT_EQ(data.m_boneParents, (CUtlVector<uint16_t>{0xFFFF, 0}));
    ASSERT_EQ(data.m_parts.Count(), 2);

    const KPhysics2ShapeDef_t &hip = data.m_parts[0].m_rnShape, &arm = data.m_parts[1].m_rnShape;
    ASSERT_EQ(hip.m_hulls.Count(), 2);
    // Dimensions are whole lengths, and the bounds reach half of them to each side: 2, 4, 6
    // becomes 1, 2, 3. The hip's other hull comes from PhysicsHullFromPoints.
    EXPECT_EQ(hip.m_hulls[0].m_Hull.m_Bounds.m_vMaxBounds, Vector(1, 2, 3));
    ASSERT_EQ(arm.m_spheres.Count(), 1);
    EXPECT_EQ(arm.m_spheres[0].m_Sphere.m_vCenter, Vector(1, 0, 0));
    // A shape keeps an index into the table of hashes that all parts share, not the hash itself.
    EXPECT_EQ(data.m_surfacePropertyHashes[arm.m_spheres[0].m_nSurfacePropertyIndex],
              CUtlStringToken("flesh").m_nHashCode);
    ASSERT_EQ(arm.m_hulls.Count(), 1); // it stands in the model, where its bone is at (1, 0, 5)
    // The hull's lowest corner (0, 0, 0) minus the bone's place (1, 0, 5) is (-1, 0, -5). The
    // sphere above was given relative to its bone and keeps its center.
    EXPECT_EQ(arm.m_hulls[0].m_Hull.m_Bounds.m_vMinBounds, Vector(-1, 0, -5));
    EXPECT_EQ(data.m_parts[1].m_flMass, 7);

    ASSERT_EQ(data.m_joints.Count(), 1);
    const KPhysXJoint_t& joint = data.m_joints[0];
    EXPECT_EQ(joint.m_nType, JOINT_REVOLUTE);
    EXPECT_EQ(joint.m_Frame1.position, Vector(0, 0, 4));
    // Both frames are the same anchor, each seen from its own body. The arm stands 5 above the
    // hip, so 4 above the hip is 4 - 5 = -1 for the arm.
    EXPECT_EQ(joint.m_Frame2.position, Vector(0, 0, -1));
    // Limits are given in degrees and kept in radians: 90 becomes pi / 2.
    EXPECT_NEAR(joint.m_TwistLimit.m_flMax, 1.5708f, 0.001f);
    // Compares addresses: the model's handle has to lead to this very object, not to an equal one.
    EXPECT_EQ(GetResourceData(loaded->m_Model.m_hPhysicsData), &data);
}

TEST_F(PhysicsTest, ClothThatIsLeftOutIsNamed) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    CUtlVector<ModelDocErrorEntry_t> warnings;
    const auto loaded = LoadTestModel(
        kSkeleton + R"({ _class = "JiggleBoneList" children = [ { _class = "JiggleBone" name = "tail" } ] })",
        &warnings);
    ASSERT_TRUE(loaded);
    // What can't be built is skipped with one warning and doesn't fail the load. As there is no
    // other cloth, m_pFeModel stays null.
    ASSERT_EQ(warnings.Count(), 1);
    EXPECT_EQ(warnings[0].m_Text, "JiggleBone \"tail\" doesn't move anything in loaded models yet");
    EXPECT_FALSE(loaded->m_Physics.m_pFeModel);
}

TEST_F(PhysicsTest, ClothHangsOnItsStaticNodes) {
    const TestWorkspace workspace{{"content/village/models/wave.smd", kWave}};
    std::string nodes;
    for (int y = 0; y < 3; ++y) // the last row hangs on the hip
        for (int z = 0; z < 3; ++z) {
            // The name holds both counters, so n12 stands at (0, 2, 2). Each entry ends with a
            // comma so that the next one can follow.
            nodes += CUtlString::CreateFormatted(R"({ _class = "ClothNode" name = "n%d%d" cloth_node_root_bone = "hip"
                origin = [ 0.0, %d.0, %d.0 ] is_static_node = %s }, )",
                                                 y,
                                                 z,
                                                 y + 1,
                                                 z,
                                                 z == 2 ? "true" : "false");
            // Four quads cover the grid, with corners in order around the square: n00, n10, n11,
            // n01. A quad names nodes that are only written later, so the loader can't rely on
            // having read them already.
            if (y < 2 && z < 2)
                nodes += CUtlString::CreateFormatted(R"({ _class = "ClothQuad" cloth_node_0 = "n%d%d"
                    cloth_node_1 = "n%d%d" cloth_node_2 = "n%d%d" cloth_node_3 = "n%d%d" }, )",
                                                     y,
                                                     z,
                                                     y + 1,
                                                     z,
                                                     y + 1,
                                                     z + 1,
                                                     y,
                                                     z + 1);
        }
    const std::string joints = R"({ joint_name = "arm" }, { joint_name = "hip" })"; // in any order
    const auto loaded = LoadTestModel(kSkeleton + R"({ _class = "Softbody" children = [ )" + nodes + R"(
        { _class = "ClothChain" root_bone = "hip" chain = { joints = [ )" +
                                      joints +
                                      R"( ] } } ] },
        { _class = "ClothShapeList" children = [
            { _class = "ClothShapeSphere" parent_bone = "arm" radius = 2.0 } ] },
        { _class = "ClothProxyMeshList" children = [ { _class = "ClothParams" default_gravity_scale = 0.5 } ] })");
    ASSERT_TRUE(loaded);
    ASSERT_TRUE(loaded->m_Physics.m_pFeModel);
    const PhysFeModelDesc_t& cloth = *loaded->m_Physics.m_pFeModel;
    // Nine nodes of the grid and two bones of the chain.
    EXPECT_EQ(cloth.m_nNodeCount, 11); // with both bones
    // The three nodes with z == 2, and the hip as the root of the chain.
    EXPECT_EQ(cloth.m_nStaticNodes, 4);
    EXPECT_EQ(cloth.m_SphereRigids.Count(), 1);
    EXPECT_EQ(cloth.m_flDefaultGravityScale, 0.5f);
    std::set<int> joined;
    // This collects single nodes, not pairs: both ends go into one set. A size of 11 therefore
    // means that no node is without a rod.
    for (const FeRod_t& rod : cloth.m_Rods) joined.insert({rod.nNode[0], rod.nNode[1]});
    EXPECT_EQ(joined.size(), 11u);
    ASSERT_EQ(cloth.m_CtrlOffsets.Count(), 3) << "what holds it stands beside the hip, and goes with it";
    for (const FeCtrlOffset_t& tie : cloth.m_CtrlOffsets) {
        EXPECT_EQ(cloth.m_CtrlName[tie.nCtrlParent], "hip");
        // The offset is in the space of the parent, so the parent's pose has to carry it exactly
        // to where the child starts.
        EXPECT_EQ(cloth.m_InitPose[tie.nCtrlParent].TransformPoint(tie.vOffset),
                  cloth.m_InitPose[tie.nCtrlChild].position);
    }

    // Bones and nodes are turned as in the model while nothing has moved.
    CUtlVector<CTransform> in = cloth.m_InitPose, out = cloth.m_InitPose;
    ReconstructClothControls(cloth, 1, in, out);
    for (int i = 0; i < cloth.m_nNodeCount; ++i)
        EXPECT_TRUE(CTransformsAlmostEqual(out[i], cloth.m_InitPose[i], 0.001f, 0.001f)) << cloth.m_CtrlName[i];
}
