/*
 * Checks how bone weights are moved, shared out, removed, copied between meshes and used for a
 * pose. MakeSkinned puts weights on one vertex of a single quad, with one vertex stream per slot,
 * and ExpectWeights reads them back slot by slot. Bones are the strings of the mesh, so a bone's
 * number is its index there, and removing strings renumbers the weights.
 */
#include "meshprocessing/skinning.h"

#include "gridmesh.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

namespace {

using Weights = std::vector<BoneWeight_t>;

// Bones "0" to "9", and these weights at the first vertex; the others have none.
GridMesh MakeSkinned(const Weights& weights) {
    GridMesh mesh(1, 1);
    // The names equal the numbers, so that a name still tells which bone it was after the numbers
    // have changed.
    for (int bone = 0; bone < 10; ++bone) mesh.AddString(std::to_string(bone));
    for (size_t slot = 0; slot < weights.size(); ++slot) {
        const int stream =
            mesh.m_Vertices.m_Streams.AddStream("slot" + std::to_string(slot), MeshStreamType::BoneIndexAndWeight);
        mesh.m_Vertices.SetValue(stream, mesh.v[0], weights[slot]);
    }
    return mesh;
}

void ExpectWeights(const CPolygonMeshData& mesh, const Weights& expected, int vertex = 0) {
    const auto slots = GetBoneWeights(mesh);
    // Slots that were emptied stay as streams and have to be listed as {0, 0}. The assertion also
    // keeps the loop from reading past the shorter list.
    ASSERT_EQ(slots.size(), expected.size());
    for (size_t slot = 0; slot < slots.size(); ++slot) {
        EXPECT_EQ(slots[slot][vertex].bone, expected[slot].bone) << slot;
        EXPECT_NEAR(slots[slot][vertex].weight, expected[slot].weight, 1e-6f) << slot;
    }
}

} // namespace

TEST(Skinning, WeightsMoveToTheTarget) {
    const int bones[] = {5, 7};
    // Bone 2 already has a slot, which takes 0.5 + 0.3 + 0.2 = 1. Bone 9 below has none, so it
    // takes over the first slot that is freed, with 0.3 + 0.2.
    GridMesh mesh = MakeSkinned({{2, 0.5f}, {5, 0.3f}, {7, 0.2f}});
    MoveBoneWeights(mesh, bones, 2);
    ExpectWeights(mesh, {{2, 1}, {0, 0}, {0, 0}});
    mesh = MakeSkinned({{2, 0.5f}, {5, 0.3f}, {7, 0.2f}});
    MoveBoneWeights(mesh, bones, 9);
    ExpectWeights(mesh, {{2, 0.5f}, {9, 0.5f}, {0, 0}});
}

TEST(Skinning, WeightsAreSharedAmongTargets) {
    // Bone 4 goes. In the first case its 0.6 is halved: bone 1 rises from 0.4 to 0.7, and bone 3
    // gets 0.3 in the freed slot. In the second, bones 1 and 2 use up what room there is, so the
    // share is again 0.3. A target named twice counts once. A target that fills two slots gains in
    // the first of them. The last case has no bone 4 and stays as it is, which still counts as
    // success.
    const struct {
        Weights weights;
        std::vector<int> targets;
        Weights expected;
    } cases[] = {
        {{{4, 0.6f}, {1, 0.4f}, {0, 0}}, {1, 3}, {{3, 0.3f}, {1, 0.7f}, {0, 0}}},
        {{{4, 0.6f}, {1, 0.4f}}, {1, 2, 3}, {{2, 0.3f}, {1, 0.7f}}}, // no room for the third
        {{{4, 0.6f}, {1, 0.4f}}, {1, 1}, {{0, 0}, {1, 1}}},
        {{{1, 0.2f}, {1, 0.2f}, {4, 0.6f}}, {1}, {{1, 0.8f}, {1, 0.2f}, {0, 0}}},
        {{{2, 1}, {0, 0}}, {1}, {{2, 1}, {0, 0}}},
    };
    const int removed[] = {4};
    for (const auto& test : cases) {
        GridMesh mesh = MakeSkinned(test.weights);
        EXPECT_TRUE(RedistributeBoneWeights(mesh, removed, test.targets));
        ExpectWeights(mesh, test.expected);
        EXPECT_FALSE(RedistributeBoneWeights(mesh, removed, {}));
    }
}

TEST(Skinning, RemovedBonesLeaveNoGap) {
    const int bones[] = {1, 3}, withTarget[] = {1, 4};
    GridMesh mesh = MakeSkinned({{3, 0.5f}, {5, 0.5f}});
    // The target must not be among the removed bones, and 10 is past the last one. Both refusals
    // must leave the mesh alone, since the next call goes on with it.
    EXPECT_FALSE(RemoveBones(mesh, withTarget, 4));
    EXPECT_FALSE(RemoveBones(mesh, bones, 10));
    ASSERT_TRUE(RemoveBones(mesh, bones, 4));
    EXPECT_EQ(mesh.GetStringCount(), 8);
    EXPECT_STREQ(mesh.GetString(2), "4");
    // Bone 3 hands its weight to bone 4. With 1 and 3 gone, 4 moves down to 2, and 5 to 3.
    ExpectWeights(mesh, {{2, 0.5f}, {3, 0.5f}});
    EXPECT_THAT(FindUnusedBones(mesh, 0.1f), ElementsAre(0, 1, 4, 5, 6, 7));
}

TEST(Skinning, ToOneBone) {
    GridMesh mesh = MakeSkinned({{3, 0.5f}, {5, 0.5f}});
    WeightVerticesToBone(mesh, {&mesh.v[0], 1}, "7");
    // The first slot takes the whole weight; the others name the same bone with 0.
    ExpectWeights(mesh, {{7, 1}, {7, 0}});
    CopyBoneWeights(mesh, mesh.v[0], mesh.v[3]);
    ExpectWeights(mesh, {{7, 1}, {7, 0}}, 3);
    // Replaces the whole skinning: ten names become one, and two slots become one.
    SkinAllVerticesToBone(mesh, "hip");
    ExpectWeights(mesh, {{0, 1}}, 2);
    EXPECT_EQ(mesh.GetStringCount(), 1);
    SkinAllVerticesToBone(mesh, "");
    EXPECT_EQ(mesh.GetStringCount(), 1);
    WeightVerticesToBone(mesh, {&mesh.v[0], 1}, "knee");
    ExpectWeights(mesh, {{1, 1}});
    // Only vertex 0 went to the new bone; this one keeps what the last call for the whole mesh
    // gave it.
    ExpectWeights(mesh, {{-1, 1}}, 1);
    RemoveSkinning(mesh);
    EXPECT_EQ(GetBoneWeights(mesh).Count() + mesh.GetStringCount(), 0);
}

TEST(Skinning, IsTransferredFromTheBestCorner) {
    GridMesh near = MakeSkinned({{3, 0.75f}, {5, 0.25f}, {1, 0}}), far = MakeSkinned({{2, 1}, {4, 0}});
    for (VertexHandle_t vertex : far.v)
        far.m_Vertices.SetValue(far.positions, vertex, far.At(vertex) + Vector(500, 0, 0));
    GridMesh target(1, 1);
    const CPolygonMeshData* unskinned[] = {&target};
    TransferSkinning(target, unskinned);
    EXPECT_TRUE(GetBoneWeights(target).IsEmpty());

    target.m_Vertices.SetValue(target.positions, target.v[0], Vector(0.1f, 0, 0));
    // 20 away from the first vertex of `far`, but 479 from the closest of `near`.
    target.m_Vertices.SetValue(target.positions, target.v[1], Vector(480, -3, 0));
    // It belongs to no face and so has no corner to be matched by.
    const VertexHandle_t lone = target.AddVertex();
    const CPolygonMeshData* sources[] = {&near, &far};
    TransferSkinning(target, sources);
    // Two slots are enough, since the third one of `near` carries no weight.
    ExpectWeights(target, {{3, 0.75f}, {5, 0.25f}}, 0);
    ExpectWeights(target, {{2, 1}, {4, 0}}, 1);
    ExpectWeights(target, {{0, 0}, {0, 0}}, target.m_Vertices.GetElementDataIndex(lone));
    // Both sources have the same ten names, which must not be added twice.
    EXPECT_EQ(target.GetStringCount(), 10);
}

TEST(Skinning, EqualDistancesAreToldApartByTheTexture) {
    GridMesh a = MakeSkinned({{1, 1}}), b = MakeSkinned({{2, 1}}), target(1, 1);
    // The number is used for `a` as well, which works because the meshes get their streams in the
    // same order.
    const int texcoords = b.AddTexcoords();
    target.AddTexcoords();
    a.AddTexcoords();
    for (HalfEdgeHandle_t corner : a.m_FaceVertices.GetAllHandles())
        a.m_FaceVertices.SetValue(texcoords, corner, Vector2D(5, 5));
    // `a` comes first, so taking the first of equals would give bone 1.
    const CPolygonMeshData* sources[] = {&a, &b};
    TransferSkinning(target, sources);
    ExpectWeights(target, {{2, 1}});
}

TEST(Skinning, PosesVerticesAndTheirCorners) {
    GridMesh mesh = MakeSkinned({{0, 0.25f}, {1, 0.25f}, {9, 1}});
    const int normals = mesh.m_FaceVertices.m_Streams.AddStream("normal", MeshStreamType::Normal3D);
    const Vector up(0, 0, 1);
    for (HalfEdgeHandle_t corner : mesh.m_FaceVertices.GetAllHandles())
        mesh.m_FaceVertices.SetValue(normals, corner, up);
    matrix3x4_t bones[2];
    bones[0].SetColumn(3, {8, 0, 0});
    MatrixInitialize(bones[1], {}, {1, 0, 0}, {0, 0, 1}, {0, -1, 0}); // Z turns to -Y
    PoseSkinnedMeshData(mesh, bones);                                 // bone 9 has no matrix
    // 0.25 * 8 from bone 0, and nothing from bone 1, which leaves the origin in place. The weights
    // aren't brought to a sum of 1, or this would be 4.
    EXPECT_EQ(mesh.At(mesh.v[0]), Vector(2, 0, 0));
    EXPECT_EQ(mesh.At(mesh.v[1]), Vector(1, 0, 0));
    auto normalAt = [&](int vertex) {
        return mesh.m_FaceVertices.GetValue<Vector>(normals, mesh.FindFaceVertex(mesh.f[0], mesh.v[vertex]));
    };
    // Equal parts of the upright normal and the one turned to -Y, brought back to length 1.
    EXPECT_LT((normalAt(0) - VectorNormalized({0, -1, 1})).Length(), 1e-5f);
    EXPECT_EQ(normalAt(1), up);
}
