/*
 * Runs ReconstructClothControls on small cloths and checks the transforms it writes for their
 * controls. Rope builds a straight row whose initial pose equals its input; a test then moves some
 * nodes, adds the kind of element it is about and looks at the output. Controls that no element
 * touches come out as they went in.
 */
#include "mathlib/tests/near.h"
#include "modeldata/clothcontrols.h"

namespace {

const Quaternion kQuarterTurn = AxisAngleQuaternion(90, {0, 0, 1});

// Nodes in a row along X, 10 units apart, the first one fixed.
struct Rope {
    PhysFeModelDesc_t cloth;
    std::vector<CTransform> in, out;

    explicit Rope(int nodes) : in(nodes), out(nodes) {
        for (int i = 0; i < nodes; ++i) in[i].position = {10.0f * float(i), 0, 0};
        cloth.m_InitPose.assign(in.begin(), in.end());
        cloth.m_nNodeCount = uint16_t(nodes);
        cloth.m_nStaticNodes = 1;
    }
    void Run(float scale = 1) { ReconstructClothControls(cloth, scale, in, out); }
};

} // namespace

TEST(ClothControls, RopesPointAtTheNextNode) {
    Rope rope(5);
    rope.cloth.m_nRopeCount = 2;
    // The list starts with the end of each rope in this same list: the first covers positions 2 to
    // 5, nodes 0 to 3, and the second only position 6, node 4.
    rope.cloth.m_Ropes = {6, 7, 0, 1, 2, 3, 4}; // the second has one node, which is none
    rope.in[1].position = {10, 0, 0};
    rope.in[2].position = {10, 10, 0};
    rope.in[3].position = {10, 20, 0};
    rope.Run();
    EXPECT_EQ(rope.out[0], rope.in[0]);
    EXPECT_TRUE(Near(rope.out[1], {{10, 0, 0}, 1, kQuarterTurn}));
    // The last node has no next one and takes the direction of the node before it.
    EXPECT_TRUE(Near(rope.out[3], {{10, 20, 0}, 1, kQuarterTurn}));
    EXPECT_EQ(rope.out[4], rope.in[4]);

    // Bones that look backwards in the initial pose keep doing so.
    const Quaternion back = AxisAngleQuaternion(180, {0, 0, 1});
    for (int i = 0; i < 5; ++i) rope.cloth.m_InitPose[i].orientation = rope.in[i].orientation = back;
    rope.Run();
    EXPECT_TRUE(Near(QuaternionRotate(rope.out[1].orientation, {1, 0, 0}), {0, -1, 0}));
}

TEST(ClothControls, SurfacesSpanTheFramesOfTheirNodes) {
    Rope cloth(4);
    cloth.in[3].position = {0, 0, 10};
    FeNodeBase_t base;
    // X runs from node 0 to node 2, and Y from node 0 to node 3, which lies along Z.
    base.nNode = 1, base.nNodeX0 = 0, base.nNodeX1 = 2, base.nNodeY0 = 0, base.nNodeY1 = 3;
    cloth.cloth.m_NodeBases = {base};
    cloth.Run();
    EXPECT_TRUE(Near(QuaternionRotate(cloth.out[1].orientation, {1, 0, 0}), {1, 0, 0}));
    EXPECT_TRUE(Near(QuaternionRotate(cloth.out[1].orientation, {0, 1, 0}), {0, 0, 1}));

    cloth.cloth.m_NodeBases[0].nNodeY1 = 0; // no direction: Z
    cloth.cloth.m_NodeBases[0].nNodeX1 = 3; // the same one
    cloth.Run();
    EXPECT_TRUE(Near(QuaternionRotate(cloth.out[1].orientation, {0, 1, 0}), {0, 0, 1}));
    // Both axes now ask for Z, and the result still has to be a unit quaternion.
    EXPECT_NEAR(QuaternionNormalize(cloth.out[1].orientation), 1, 1e-5f);
}

TEST(ClothControls, OffsetsTieControlsToOthers) {
    Rope rope(4);
    rope.in[0] = {{1, 2, 3}, 2, kQuarterTurn};
    rope.cloth.m_CtrlOffsets.resize(1);
    rope.cloth.m_CtrlOffsets[0].vOffset = {1, 0, 0};
    rope.cloth.m_CtrlOffsets[0].nCtrlChild = 1;
    rope.cloth.m_CtrlOsOffsets.resize(1);
    rope.cloth.m_CtrlOsOffsets[0].nCtrlChild = 2;
    rope.cloth.m_CtrlSoftOffsets.resize(1);
    rope.cloth.m_CtrlSoftOffsets[0].nCtrlChild = 3;
    rope.cloth.m_CtrlSoftOffsets[0].flAlpha = 0.25f;
    rope.Run(3);
    // The offset grows with the scale of the run and that of the parent, 1 * 3 * 2 = 6, and the
    // quarter turn puts it on Y: 2 + 6 = 8.
    EXPECT_TRUE(Near(rope.out[1], {{1, 8, 3}, 1, kQuarterTurn}));
    // Control 2 starts 20 away from control 0, and neither scale changes that: 2 - 20 = -18.
    EXPECT_TRUE(Near(rope.out[2], {{1, -18, 3}, 1, kQuarterTurn}));
    // An alpha of 0.25 keeps a quarter of the control's own position and takes three quarters of
    // the parent's.
    EXPECT_TRUE(Near(rope.out[3].position, {30 * 0.25f + 0.75f, 1.5f, 2.25f}));
}

TEST(ClothControls, TwistsRelaxTowardsTheInitialPose) {
    Rope rope(2);
    rope.in[1].position = {0, 10, 0};
    rope.cloth.m_Twists.resize(1);
    FeTwist_t& twist = rope.cloth.m_Twists[0];
    twist.nNodeOrient = 0, twist.nNodeEnd = 1;
    // The end has moved from X to Y, a swing of 90 degrees, and the relaxation is the share of it
    // that the node follows.
    const std::pair<float, float> cases[] = {{0, 0}, {0.5f, 45}, {1, 90}};
    for (const auto& [relax, degrees] : cases) {
        twist.flTwistRelax = twist.flSwingRelax = relax;
        rope.Run();
        EXPECT_TRUE(Near(rope.out[0].orientation, AxisAngleQuaternion(degrees, {0, 0, 1}))) << relax;
    }
    twist.flTwistRelax = 1, twist.flSwingRelax = 0; // there is no roll to relax
    rope.Run();
    EXPECT_TRUE(Near(rope.out[0].orientation, Quaternion()));
}

TEST(ClothControls, ControlsTurnWithTheNodesAroundThem) {
    Rope cloth(5);
    const Vector corners[] = {{1, 0, 0}, {-1, 0, 0}, {0, 2, 0}, {0, -2, 0}};
    for (int i = 0; i < 4; ++i) {
        cloth.cloth.m_InitPose[i].position = corners[i];
        cloth.in[i].position = Vector(5, 5, 5) + QuaternionRotate(kQuarterTurn, corners[i]);
        FeFitWeight_t& weight = cloth.cloth.m_FitWeights.emplace_back();
        weight.flWeight = 1, weight.nNode = uint16_t(i);
    }
    FeFitMatrix_t& fit = cloth.cloth.m_FitMatrices.emplace_back();
    fit.nEnd = 4, fit.nNode = 4;
    fit.bone.position = {1, 0, 0};
    cloth.in[4].scale = 2;
    cloth.Run();
    // The nodes' centre (5, 5, 5) plus the bone's offset, which the scale makes 1 * 2 = 2 and the
    // quarter turn puts on Y.
    EXPECT_TRUE(Near(cloth.out[4], {{5, 7, 5}, 2, kQuarterTurn}));

    for (int i = 0; i < 4; ++i) cloth.in[i].position = {5, 5, 5};
    cloth.Run();
    // Nodes in a single point show no turn, and the result is the scaled offset alone, without the
    // centre.
    EXPECT_TRUE(Near(cloth.out[4], {{2, 0, 0}, 2, {}}));
}

TEST(ClothControls, ElementsThatNameNothingAreLeftOut) {
    Rope rope(2);
    const uint16_t none = 900;
    // The counts and the indices below reach far past the two nodes, and the output must still
    // equal the input.
    rope.cloth.m_nNodeCount = rope.cloth.m_nRopeCount = none;
    rope.cloth.m_Ropes = {60000};
    rope.cloth.m_FreeNodes = rope.cloth.m_LockToGoal = {none};
    rope.cloth.m_CtrlOffsets.emplace_back().nCtrlParent = none;
    rope.cloth.m_LockToParent.emplace_back().nCtrlChild = none;
    rope.cloth.m_NodeBases.emplace_back().nNodeX1 = none;
    rope.cloth.m_Twists.emplace_back().nNodeEnd = none;
    rope.cloth.m_ReverseOffsets.emplace_back().nTargetNode = none;
    rope.cloth.m_JiggleBones.emplace_back().m_nNode = none;
    rope.cloth.m_FitMatrices.emplace_back().nEnd = none;
    rope.Run();
    EXPECT_EQ(rope.out, rope.in);
}
