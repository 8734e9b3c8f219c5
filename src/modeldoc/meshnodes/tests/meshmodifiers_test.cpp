/*
 * Tests mesh modifiers through their text form: Apply loads them below a file node and runs them
 * on the fixture's mesh and bind pose, then Describe and m_Messages give the outcome for
 * comparison. Mesh and bones keep their changes from one Apply to the next, so a test can build on
 * an earlier call, and the table of bone cases puts them back before each row. The tests of
 * streams, pivots and wrinkles read the mesh's data directly.
 */
#include "importer.h"
#include "meshprocessing/skinning.h"
#include "modeldoc/meshmodifier.h"

namespace {

class MeshModifiers : public ModelDocTest {
protected:
    // A mesh whose vertices 0 and 1 hang on the bones "Root" and "Arm_L"; "Arm_L" and "Tip" stand below the root. The
    // mesh numbers them in another order than the bind pose.
    MeshModifiers() {
        // Each bone stands at x 1 from its parent, so their places in the model are 1, 2 and 3.
        m_Bones.AddBone("Root", -1, {{1, 0, 0}, 1, {}});
        m_Bones.AddBone("Arm_L", 0, {{1, 0, 0}, 1, {}});
        m_Bones.AddBone("Tip", 1, {{1, 0, 0}, 1, {}});
        // "Root" is 2 here but 0 in the bind pose, so code that mixes up the two numberings gives
        // wrong names. The weights below are a bone and its share: {2, 1} hangs vertex 0 fully on
        // "Root", and {1, 1} vertex 1 on "Arm_L".
        for (const char* name : {"Tip", "Arm_L", "Root"}) m_Mesh.AddString(name);
        m_Mesh.m_Vertices.m_Streams.AddStream("weights$0", MeshStreamType::BoneIndexAndWeight);
        GetBoneWeights(m_Mesh)[0][0] = {2, 1};
        GetBoneWeights(m_Mesh)[0][1] = {1, 1};
    }

    // The modifiers below a file, as text.
    void Apply(const std::string& modifiers) {
        CModelDoc document;
        CUtlString error;
        const std::string file = "{ _class = \"RenderMeshFile\" name = \"file\" children = [ " + modifiers + " ] }";
        // A failed ASSERT leaves only this function, not the test. The caller then goes on with
        // mesh, bones and messages as they were.
        ASSERT_TRUE(
            document.LoadFromText(ModelText("{ _class = \"RenderMeshList\" children = [ " + file + " ] }"), &error))
            << error;
        CModelDocErrorList errors;
        ApplyMeshModifiers(*document.FindNodeByName(NAMES_RENDER_MESH, "file"), m_Mesh, m_Bones, errors);
        // Replaces the messages of the call before, so each check sees those of the last Apply
        // only.
        m_Messages = GetMessages(errors);
    }
    // The bones with their places in the model, and those of the first two vertices.
    std::string Describe() const {
        // The fixture as it starts gives "Root 1, Arm_L 2, Tip 3, Root Arm_L, 3": the bones, the
        // bones of vertices 0 and 1, and the number of names in the mesh. Without weights
        // "unskinned" stands in place of the vertices. The places are rounded so that small float
        // errors don't show.
        std::string text;
        for (int i = 0; i < m_Bones.Count(); ++i)
            text += CUtlString::CreateFormatted(
                "%s %g, ", m_Bones[i].name.Get(), std::round(m_Bones.GetModelTransform(i).position.x));
        const auto weights = GetBoneWeights(m_Mesh);
        // Looks at the first weight of a vertex only, which is the one that the fixture sets.
        for (int i = 0; i < 2 && !weights.empty(); ++i)
            text += CUtlString::CreateFormatted("%s%s", i ? " " : "", m_Mesh.GetString(weights[0][i].bone));
        return text + (weights.empty() ? "unskinned" : "") + ", " + std::to_string(m_Mesh.GetStringCount());
    }

    GridMesh m_Mesh{1, 1};
    CBoneList m_Bones;
    std::string m_Messages;
};

// A removed bone hands its vertices to its parent, or to its child when it was the root, and those
// that stay keep their places in the model. When no bone is left, the skinning goes too. Names are
// matched in any letter case, and a modifier that reports an error leaves bones and mesh as they
// were.
TEST_F(MeshModifiers, ChangeBones) {
    const GridMesh mesh = m_Mesh;
    const CBoneList bones = m_Bones;
    // The two modifiers with a position of 7 read it differently. ForceRealignBone adds it to the
    // bone's own place, 2 + 7 = 9, and "Tip" below it stays at 3.
    // ForceUnweightedBindposeBonePositions sets the place itself, 7, and only for "Tip", which has
    // no vertices. The prefix "arm_" with "Leg" makes "LegL" of "Arm_L", since only the prefix is
    // exchanged.
    const struct {
        const char *modifiers, *result, *messages;
    } cases[] = {
        {"", "Root 1, Arm_L 2, Tip 3, Root Arm_L, 3", ""},
        {R"({ _class = "RemoveBoneAndChildren" bone_names = [ "arm_l", "tip" ] })", "Root 1, Root Root, 1", ""},
        {R"({ _class = "RemoveBoneKeepChildren" bone_names = [ "arm_l" ] })", "Root 1, Tip 3, Root Root, 2", ""},
        {R"({ _class = "RemoveBoneKeepChildren" bone_names = [ "root" ] })", "Arm_L 2, Tip 3, Arm_L Arm_L, 2", ""},
        {R"({ _class = "RemoveBoneAndChildren" bone_names = [ "root" ] })", "unskinned, 0", ""},
        {R"({ _class = "RemoveUnskinnedBones" })", "Root 1, Arm_L 2, Root Arm_L, 2", ""},
        {R"({ _class = "DiscardSkeleton" })", "unskinned, 0", ""},
        {R"({ _class = "SkinToSingleBone" bone_name = "Tip" })", "Root 1, Arm_L 2, Tip 3, Tip Tip, 1", ""},
        {R"({ _class = "DiscardSkeleton" }, { _class = "SkinToSingleBone" bone_name = "Tip" },
             { _class = "RemoveUnskinnedBones" })",
         "Tip Tip, 1",
         ""},
        {R"({ _class = "LowercaseBoneNames" })", "root 1, arm_l 2, tip 3, root arm_l, 3", ""},
        {R"({ _class = "RenameBonePrefix" prefix_to_match = "arm_" replacement = "Leg" allow_nonmatching_bones = true })",
         "Root 1, LegL 2, Tip 3, Root LegL, 3",
         ""},
        {R"({ _class = "RenameBonePrefix" prefix_to_match = "arm_" })",
         "Root 1, Arm_L 2, Tip 3, Root Arm_L, 3",
         "Bone 'Tip' doesn't match required prefix 'arm_'\n"},
        {R"({ _class = "RenameBonePrefix" prefix_to_match = "Arm_L" replacement = "Tip" allow_nonmatching_bones = true })",
         "Root 1, Arm_L 2, Tip 3, Root Arm_L, 3",
         "Bone 'Tip' already existed in the bind pose\n"},
        {R"({ _class = "RenameBonePrefix" prefix_to_match = "Tip" })",
         "Root 1, Arm_L 2, Tip 3, Root Arm_L, 3",
         "Bone 'Tip' cannot remove prefix 'Tip' - no name remaining!\n"},
        {R"({ _class = "ReassignBoneParent" target_bone = "Tip" new_parent_bone = "Root" })",
         "Root 1, Arm_L 2, Tip 3, Root Arm_L, 3",
         ""},
        {R"({ _class = "ReassignBoneParent" target_bone = "Root" new_parent_bone = "Tip" })",
         "Root 1, Arm_L 2, Tip 3, Root Arm_L, 3",
         "Bone 'Tip' can't be the parent of 'Root', which it stands below.\n"},
        {R"({ _class = "ForceRealignBone" target_bone = "Arm_L" position = [ 7, 0, 0 ] })",
         "Root 1, Arm_L 9, Tip 3, Root Arm_L, 3",
         ""},
        {R"({ _class = "ForceUnweightedBindposeBonePositions" position = [ 7, 0, 0 ] })",
         "Root 1, Arm_L 2, Tip 7, Root Arm_L, 3",
         ""},
        // In their order, whatever folder they are in.
        {R"({ _class = "Folder" children = [ { _class = "LowercaseBoneNames" } ] },
            { _class = "RenameBonePrefix" prefix_to_match = "tip" replacement = "end" allow_nonmatching_bones = true },
            { _class = "DiscardSkeleton" disabled = true })",
         "root 1, arm_l 2, end 3, root arm_l, 3",
         ""},
    };
    // The modifiers change the fixture in place, so each row starts from the copies taken above.
    for (const auto& row : cases) {
        SCOPED_TRACE(row.modifiers);
        m_Mesh = mesh;
        m_Bones = bones;
        Apply(row.modifiers);
        EXPECT_EQ(Describe(), row.result);
        EXPECT_EQ(m_Messages, row.messages);
    }
}

TEST_F(MeshModifiers, ChangeStreams) {
    // Lists the streams of the vertices first and then those of the corners; faces are left out.
    const auto describe = [&] {
        std::string text;
        for (CMeshStreamSet* streams : {&m_Mesh.m_Vertices.m_Streams, &m_Mesh.m_FaceVertices.m_Streams})
            for (const CMeshDataStream* stream : streams->GetAllStreams()) text += stream->GetName() + " ";
        return text;
    };
    m_Mesh.AddTexcoords();
    // The modifiers run in their order, so the later ones already find the new name "uv". Renaming
    // it to itself must do no harm, and "Weights$0" has to match "weights$0".
    Apply(R"({ _class = "RenameStream" from_name = "TEXCOORD" to_name = "uv" },
             { _class = "RenameStream" from_name = "uv" to_name = "uv" },
             { _class = "RemoveStream" stream_name = "Weights$0" },
             { _class = "OverrideVectorStream" stream_name = "uv" override_value = [ 1, 2, 3 ] })");
    EXPECT_EQ(describe(), "position uv ");
    // The stream has two components, so the 3 of the override isn't used.
    for (const Vector2D& value : m_Mesh.m_FaceVertices.m_Streams.GetStream(0).GetValues<Vector2D>())
        EXPECT_EQ(value, Vector2D(1, 2));
    // Now two sets have a stream called "uv". Only the integer one of the faces is reported; the
    // one of the corners has a type that can be filled.
    m_Mesh.m_Faces.m_Streams.AddStream("uv", MeshStreamType::GenericInt);
    Apply(R"({ _class = "OverrideVectorStream" stream_name = "uv" })");
    EXPECT_EQ(m_Messages, "Cannot override stream 'uv' - unsupported type 'generic_int'\n");
}

TEST_F(MeshModifiers, PaintPivots) {
    Apply(R"({ _class = "ConvertSkinBindToPivotPaint" })");
    // No bones are listed before "unskinned", so the bind pose has been emptied together with the
    // weights.
    EXPECT_EQ(Describe(), "unskinned, 0");
    const CMeshStreamSet& streams = m_Mesh.m_Vertices.m_Streams;
    const auto pivots = streams.GetStream(streams.FindStreamByName("PivotPaint")).GetValues<Vector>();
    // One value for each of the four vertices of a single square.
    ASSERT_EQ(pivots.size(), 4u);
    // Vertex 0 hangs on "Root", which stands at x 1.
    EXPECT_EQ(pivots[0], Vector(1, 0, 0));
}

TEST_F(MeshModifiers, MeasureWrinkles) {
    // The first vertex moves away from its neighbours, at distance 1, by 0.5 along the diagonal's opposite.
    auto& morphs = m_Mesh.m_Vertices.m_Morphs;
    CMeshMorph& smile = morphs[morphs.AddMorph("smile")];
    const int deltas = smile.m_Values.AddStream("position", MeshStreamType::Position3D);
    // Moves the vertex along x only. Its neighbour in x is then at distance 2 and the one in y at
    // the square root of 2, where both were at 1.
    const Vector delta(-1, 0, 0);
    smile.m_Values.GetStream(deltas).SetValue(smile.AddEntry(m_Mesh.v[0].id), &delta);
    // Each call works on the mesh that the last one left, so a new run has to replace the earlier
    // wrinkle values. The result is a morph of the corners, found in any letter case.
    const auto measure = [&](const char* settings) {
        Apply(std::string("{ _class = \"ComputeWrinkleMap\" ") + settings + " }");
        const CMeshMorphList& corners = m_Mesh.m_FaceVertices.m_Morphs;
        const CMeshMorph& morph = corners[corners.FindMorph("SMILE")];
        const auto values = morph.m_Values.GetStream(morph.m_Values.FindStreamByName("wrinkle")).GetValues<float>();
        // The values belong to corners, so the vertex is looked up through one of its half-edges.
        const int entry = morph.FindEntry(m_Mesh.GetOutgoingHalfEdges(m_Mesh.v[0])[0].id);
        EXPECT_EQ(morph.GetElementIds().size(), 3u) << "the vertex and its neighbours";
        return values[entry];
    };
    // (2 + sqrt(2)) / 2 instead of 1.
    EXPECT_NEAR(measure(""), 0.7071f, 1e-4f);
    // The sign of the scale is ignored: 0.7071 * 0.1 = 0.07071, and above 0 as before.
    EXPECT_NEAR(measure("pos_scale = -0.1"), 0.07071f, 1e-4f);
    // 0.7071 * 10 would be about 7, but the values end at 1.
    EXPECT_EQ(measure("pos_scale = 10"), 1);
}

} // namespace
