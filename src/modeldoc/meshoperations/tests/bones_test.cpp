/*
 * Checks the operations that add, move, turn and re-parent bones, and that skinned vertices
 * follow. A test loads operations as text, fills m_Bones by hand, runs them on a small grid and
 * then compares the bones or the vertices. Bones are added with transforms relative to their
 * parent but compared in model space, so a wrong conversion between the two shows up as a wrong
 * position.
 */
#include "meshprocessing/skinning.h"
#include "testoperations.h"

namespace {

// "arm (1, 0, 0), hand (2, 0, 0)", in model space.
std::string Describe(const CBoneList& bones) {
    std::string text;
    for (int i = 0; i < bones.Count(); ++i) {
        const Vector p = bones.GetModelTransform(i).position;
        // Rounding to thousandths hides the small errors that rotations leave. Adding 0.0 turns -0
        // into 0, which %g would otherwise print as "-0".
        text += CUtlString::CreateFormatted("%s%s (%g, %g, %g)",
                                            i ? ", " : "",
                                            bones[i].name.Get(),
                                            std::round(p.x * 1000) / 1000 + 0.0,
                                            std::round(p.y * 1000) / 1000 + 0.0,
                                            std::round(p.z * 1000) / 1000 + 0.0);
    }
    return text;
}

TEST_F(MeshOperations, ChangeTheSkeleton) {
    // Positions in the settings are in model space: "tip" at (6, 0, 0) lands there, though its
    // parent stands at (5, 0, 0) and is turned by 90 degrees. Moving the arm leaves the hand at
    // (2, 0, 0) unless affect_children is set; then the hand's own (1, 0, 0) is turned to (0, 1,
    // 0) and added to (1, 5, 0), which gives (1, 6, 0). In the last row a box of 20 against the
    // default of 10 doubles both positions.
    const struct {
        const char *operations, *bones, *message;
        int parentOfLast;
    } cases[] = {
        {R"({ _class = "Bindpose Bone" position = [ 5, 0, 0 ] angle = [ 0, 90, 0 ]
              children = [ { _class = "Bindpose Bone" bone_name = "tip" position = [ 6, 0, 0 ] } ] })",
         "arm (1, 0, 0), hand (2, 0, 0), meshop_bone (5, 0, 0), tip (6, 0, 0)",
         "",
         2},
        {R"({ _class = "Bindpose Bone" is_child_of_parent_node = false parent_bone_name = "HAND" })",
         "arm (1, 0, 0), hand (2, 0, 0), meshop_bone (0, 0, 0)",
         "",
         1},
        {R"({ _class = "Bindpose Bone" bone_name = "Arm" })",
         "arm (1, 0, 0), hand (2, 0, 0)",
         "Cannot add bone named 'Arm', one already exists.\n",
         0},
        {R"({ _class = "Assign Bone Parent" bone_name = "hand" })", "arm (1, 0, 0), hand (2, 0, 0)", "", -1},
        {R"({ _class = "Assign Bone Parent" bone_name = "arm" parent_bone_name = "hand" })",
         "arm (1, 0, 0), hand (2, 0, 0)",
         "Bone 'hand' can't be the parent of 'arm', which it stands below.\n",
         0},
        {R"({ _class = "Transform Bindpose Bone" bone_name = "arm" position = [ 1, 5, 0 ] })",
         "arm (1, 5, 0), hand (2, 0, 0)",
         "",
         0},
        {R"({ _class = "Transform Bindpose Bone" bone_name = "arm" position = [ 1, 5, 0 ] angle = [ 0, 90, 0 ]
              affect_children = true })",
         "arm (1, 5, 0), hand (1, 6, 0)",
         "",
         0},
        {R"({ _class = "Vertex Transform" children = [ { _class = "Vertex Transform" box_dimensions = [ 20, 20, 20 ]
              global_skeleton_transform = true } ] })",
         "arm (2, 0, 0), hand (4, 0, 0)",
         "",
         0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.operations);
        Load(row.operations);
        GridMesh mesh(1, 1);
        // m_Bones belongs to the fixture and still holds the bones of the previous row.
        m_Bones.Clear();
        m_Bones.AddBone("arm", -1, {{1, 0, 0}, 1, {}});
        m_Bones.AddBone("hand", 0, {{1, 0, 0}, 1, {}});
        Run(mesh);
        EXPECT_EQ(Describe(m_Bones), row.bones);
        // The last bone is the added one where a row adds any, otherwise the hand. A parent of -1
        // means that the bone is a root.
        EXPECT_EQ(m_Bones[m_Bones.Count() - 1].parent, row.parentOfLast);
        EXPECT_EQ(Messages(), row.message);
    }
}

TEST_F(MeshOperations, PointBones) {
    const auto point = [&](const char* settings) {
        Load(std::string("{ _class = \"Point Bones At Parent or Child\" ") + settings + " }");
        GridMesh mesh(1, 1);
        m_Bones.Clear();
        m_Bones.AddBone("arm", -1, {});
        m_Bones.AddBone("hand", 0, {{0, 5, 0}, 1, {}});
        Run(mesh);
        // Only orientations may change. When the arm turns towards the hand, the hand must neither
        // swing around with it nor turn.
        EXPECT_EQ(Describe(m_Bones), "arm (0, 0, 0), hand (0, 5, 0)");
        const Vector arm = QuaternionForward(m_Bones.GetModelTransform(0).orientation);
        const Vector hand = QuaternionForward(m_Bones.GetModelTransform(1).orientation);
        // Adding 0.01 keeps a tiny negative number from printing as "-0" and is too little to
        // change how 1 or -1 is rounded.
        return CUtlString::CreateFormatted(
            "%.0f %.0f, %.0f %.0f", arm.x + 0.01, arm.y + 0.01, hand.x + 0.01, hand.y + 0.01);
    };
    // By default a bone points at its parent, so the hand at (0, 5, 0) looks along -y and the arm,
    // which has none, keeps its direction. Pointing at the child turns the arm instead. A box of 9
    // reaches only 4.5 from the origin, short of the hand at 5.
    EXPECT_EQ(point(""), "1 0, 0 -1");
    EXPECT_EQ(point("flip_direction = true"), "1 0, 0 1");
    EXPECT_EQ(point("bone_orientation = \"bone_point_at_child\""), "0 1, 1 0");
    EXPECT_EQ(point("box_dimensions = [ 9, 9, 9 ]"), "1 0, 1 0") << "the hand is outside of the box";
}

// The mesh numbers its bones in another order than the bind pose.
TEST_F(MeshOperations, VerticesFollowTheirBones) {
    Load(R"({ _class = "Transform Bindpose Bone" bone_name = "hand" position = [ 0, 0, 8 ] })");
    GridMesh mesh(1, 1);
    // In the mesh "hand" is 0 and "arm" is 1, the reverse of m_Bones below. Taking the mesh's
    // numbers for those of the bind pose would move the third vertex and leave the first.
    mesh.AddString("hand");
    mesh.AddString("arm");
    mesh.m_Vertices.m_Streams.AddStream("weights$0", MeshStreamType::BoneIndexAndWeight);
    mesh.m_Vertices.m_Streams.AddStream("weights$1", MeshStreamType::BoneIndexAndWeight);
    // The first index is the stream and the second the vertex, so both streams must exist by now.
    // The second vertex is split between the streams, half hand and half arm, and rises by 0.5 * 8
    // = 4.
    const auto weights = GetBoneWeights(mesh);
    weights[0][0] = {0, 1};
    weights[0][1] = {0, 0.5f};
    weights[1][1] = {1, 0.5f};
    weights[0][2] = {1, 1};
    m_Bones.AddBone("arm", -1, {});
    m_Bones.AddBone("hand", 0, {});
    Run(mesh);
    EXPECT_EQ(mesh.At(mesh.v[0]).z, 8);
    EXPECT_EQ(mesh.At(mesh.v[1]).z, 4);
    EXPECT_EQ(mesh.At(mesh.v[2]).z, 0);
}

} // namespace
