/*
 * Checks how mesh vertices become snapshot points, and how the snapshot nodes of a model document
 * compile. The first three tests call ExtractSnapshotPoints on small meshes made in memory; the
 * last two take nodes through PrepareCompile and GenerateData with a TestCompile, and look at what
 * arrives in compile.out. A vertex is known by its x position, which PointMesh sets to the vertex
 * index. Order can therefore show in one string which points are left and how they are sorted,
 * while Read and Bone look into the other streams.
 */
#include "modeldoc/gamedata/snapshots.h"

#include "meshprocessing/skinning.h"
#include "modeldoc/bone.h"
#include "modeldoc/gamedata/snapshotpoints.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/tests/testcompile.h"

namespace {

struct PointMesh : CPolygonMeshData {
    explicit PointMesh(int count) {
        m_Vertices.AddElements(count);
        std::vector<Vector> positions;
        // Vertex i lies at (i, 0, 0), so a position still names its vertex after sorting or
        // culling.
        for (int i = 0; i < count; ++i) positions.emplace_back(float(i), 0, 0);
        Add<Vector>("position", MeshStreamType::Position3D, positions);
    }
    // There must not be more values than vertices, because the copy writes from the start of the
    // new stream without looking at its length.
    template <class T> void Add(const char* name, MeshStreamType type, const std::vector<T>& values) {
        std::ranges::copy(
            values, m_Vertices.m_Streams.GetStream(m_Vertices.m_Streams.AddStream(name, type)).GetValues<T>().begin());
    }
};

// Returns a copy, since several tests read from a temporary mesh that is gone after the statement.
// T has to match the type of the stream.
template <class T> std::vector<T> Read(const CPolygonMeshData& points, const char* name) {
    const CMeshStreamSet& streams = points.m_Vertices.m_Streams;
    const std::span<const T> values = streams.GetStream(streams.FindStreamByName(name)).GetValues<T>();
    return {values.begin(), values.end()};
}

// The places of the points: "0 2 1".
std::string Order(const std::optional<CPolygonMeshData>& points) {
    std::string text;
    // No result gives an empty text, so a failed extraction shows up as a mismatch with the
    // expected places.
    if (points)
        for (const Vector& position : Read<Vector>(*points, "position"))
            text += (text.empty() ? "" : " ") + std::to_string(int(position.x));
    return text;
}

// The weight holds an index into the string list of the points, not into the skeleton. %g shortens
// the number: 1.0f reads "A 1", and a slot with the empty name and no weight reads " 0".
std::string Bone(const CPolygonMeshData& points, int slot, int point) {
    const BoneWeight_t weight = Read<BoneWeight_t>(points, CUtlString::CreateFormatted("skin%d", slot).Get())[point];
    return CUtlString::CreateFormatted("%s %g", points.GetString(weight.bone), double(weight.weight));
}

// A is a child of b, so in model space it lies at (10, 0, 5), with scale 2.
CBoneList MakeBones() {
    CBoneList bones;
    bones.AddBone("b", -1, {{0, 0, 5}, 1, {}});
    bones.AddBone("A", 0, {{10, 0, 0}, 2, {}});
    return bones;
}

// Vertex 0 follows A with 0.8, vertex 1 with 0.6, vertex 2 nothing.
PointMesh MakeSkinnedMesh() {
    PointMesh mesh(3);
    // Index 0 is "a" and 1 is "b", while -1 stands for no bone. The skeleton has them the other
    // way round and spells "A" in upper case, so bones can only be matched by name and without
    // regard to case.
    const std::vector<CUtlString> names{"a", "b"};
    mesh.SetStringList(names);
    // The smaller weight comes first, so that a test can see whether the points get the strongest
    // bone in slot 0.
    mesh.Add<BoneWeight_t>("w0", MeshStreamType::BoneIndexAndWeight, {{1, 0.2f}, {1, 0.4f}, {-1, 0}});
    mesh.Add<BoneWeight_t>("w1", MeshStreamType::BoneIndexAndWeight, {{0, 0.8f}, {0, 0.6f}, {-1, 0}});
    return mesh;
}

TEST(SnapshotPoints, KeepTheirOrderUnlessTheyAreSorted) {
    PointMesh mesh(4);
    mesh.Add<uint32_t>("c", MeshStreamType::ColorInt, {0xff, 0xff0000, 0x8000, 0});
    mesh.Add<Vector2D>("t", MeshStreamType::Texcoord2D, {{4, 0}, {3, 0}, {2, 0}, {1, 0}});
    const auto extract = [&](const SnapshotSettings_t& settings) { return ExtractSnapshotPoints(mesh, {}, settings); };
    EXPECT_EQ(Order(extract({})), "0 1 2 3");
    // This isn't the order of the packed numbers, which would be "3 0 2 1": half green (0x8000)
    // comes before full red (0xff).
    EXPECT_EQ(Order(extract({.sortByColor = true})), "3 2 0 1");
    // U falls from 4 to 1 over the vertices, so with it vertex 1 (u = 3) comes before vertex 0 (u
    // = 4).
    EXPECT_EQ(Order(extract({.sortByColor = true, .sortByTexCoordU = true})), "3 2 1 0");
    // The lowest byte is red, and 0xff becomes 1.
    EXPECT_EQ(Read<Vector>(*extract({.colors = true}), "color")[0], Vector(1, 0, 0));
    EXPECT_FALSE(ExtractSnapshotPoints({}, {}, {}));
}

TEST(SnapshotPoints, TakeWhatParticlesKnow) {
    PointMesh mesh(1);
    mesh.Add<float>("spriteTwistPP", MeshStreamType::GenericFloat, {90});
    mesh.Add<float>("sequence_number", MeshStreamType::GenericFloat, {2.7f});
    mesh.Add<float>("unknown", MeshStreamType::GenericFloat, {1});
    const CPolygonMeshData points = *ExtractSnapshotPoints(mesh, {}, {});
    // The stream gets the name that particles use, and 90 degrees become pi / 2.
    EXPECT_FLOAT_EQ(Read<float>(points, "rotation")[0], 1.5707964f);
    // 2.7 is cut to 2, not rounded to 3.
    EXPECT_EQ(Read<int32_t>(points, "sequence_number")[0], 2);
    // Position, rotation and sequence_number; the stream called "unknown" is dropped.
    EXPECT_EQ(points.m_Vertices.m_Streams.GetStreamCount(), 3);
    EXPECT_EQ(Read<float>(*ExtractSnapshotPoints(mesh, {}, {.anglesAreRadians = true}), "rotation")[0], 90);
}

TEST(SnapshotPoints, FollowBones) {
    const PointMesh mesh = MakeSkinnedMesh();
    const CBoneList bones = MakeBones();
    const auto one = ExtractSnapshotPoints(mesh, bones, {.skinToBones = true});
    ASSERT_EQ(Order(one), "0") << "the others have no bone with 0.75";
    // The one bone that is kept gets the full weight, 1 in place of 0.8.
    EXPECT_EQ(Bone(*one, 0, 0), "A 1");
    EXPECT_EQ(Bone(*one, 3, 0), " 0");
    const auto many = ExtractSnapshotPoints(mesh, bones, {.multiBoneSkinning = true});
    ASSERT_EQ(Order(many), "0 1 2");
    // Vertex 1 has b with 0.4 in its first stream and A with 0.6 in its second; they come out with
    // the stronger one first.
    EXPECT_EQ(Bone(*many, 0, 1), "A 0.6");
    EXPECT_EQ(Bone(*many, 1, 1), "b 0.4");
    // The empty name stands first, for slots without a bone. A precedes b although the skeleton
    // begins with b.
    EXPECT_EQ(many->GetStringList(), (CUtlVector<CUtlString>{"", "A", "b"}));
    EXPECT_EQ(Order(ExtractSnapshotPoints(mesh, bones, {.skinToBones = true, .cullUnskinned = false})), "0 1 2");
    // Vertices 0 and 1 follow b with 0.2 and 0.4, which is enough here; vertex 2 has no bone.
    EXPECT_EQ(Order(ExtractSnapshotPoints(mesh, bones, {.weightedBone = "B"})), "0 1");

    CUtlString error;
    EXPECT_FALSE(ExtractSnapshotPoints(PointMesh(1), bones, {.skinToBones = true}, &error));
    EXPECT_EQ(error, "No snapshot particles in final result!");
    // The origin as seen from A: (0 - 10) / 2 = -5 and (0 - 5) / 2 = -2.5.
    EXPECT_EQ(Read<Vector>(*ExtractSnapshotPoints(PointMesh(1), bones, {.localSpaceBone = "a"}), "position")[0],
              Vector(-5, 0, -2.5f));
}

// --- Nodes ----------------------------------------------------------------------------------------------

using ModelSnapshots = ModelDocTest;

TEST_F(ModelSnapshots, ComeFromMeshFiles) {
    CModelDoc file(MODELDOC_NO_UNDO), document;
    *file.Create<CModelDocMesh>("part")->GetMeshDataForModify() = PointMesh(2);
    TestCompile compile;
    // The name leads to the document in memory, so no mesh file is read from disk.
    compile.files["sparks.fbx"] = &file;
    auto* node = document.Create<CModelDocKSNAPFile>("sparks");
    EXPECT_STREQ(node->GetStaticAttributes()[0]->GetName(), "filename"); // before those of all snapshots
    // The node has no file name yet, so there is nothing to take points from.
    EXPECT_EQ(node->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_FAILED);
    node = document.Create<CModelDocKSNAPFile>("sparks2");
    node->SetFileName("sparks.fbx");
    EXPECT_EQ(node->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_DONE);
    node->Translate({1, 0, 0});
    ASSERT_EQ(node->GenerateData(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    const auto& snapshot = dynamic_cast<const CModelDocKSNAP&>(*compile.out.m_Nodes[0]);
    // Moving the node by 1 along x turns the places 0 and 1 into 1 and 2.
    EXPECT_EQ(Order(snapshot.m_Points), "1 2");
    // Without an override, the name of the node gives the file name, not that of the mesh file.
    EXPECT_EQ(snapshot.m_OutputName, "particles/models/props/crate/sparks2.ksnap");

    for (const auto& [output, error] :
         {std::pair{"", ""},
          {"particles/a.ksnap", ""},
          {"particles/a.kmdl", "Output override 'particles/a.kmdl' is not a valid ksnap name"}}) {
        // A new list for each case, so that an error of one can't show up in the next.
        CModelDocErrorList errors;
        node->m_OverrideOutputResourceName = output;
        node->Validate(errors, 0);
        EXPECT_EQ(errors.m_Errors.empty() ? "" : errors.m_Errors[0].m_Text, std::string_view(error));
    }
}

TEST_F(ModelSnapshots, TakeTheParticlesBelowThem) {
    CModelDoc document;
    auto* node = document.Create<CModelDocKSNAPEmpty>("sparks");
    // The particle is in a folder, so it is only found when the search goes deeper than the direct
    // children.
    auto* particle = document.Create<CModelDocKSNAPParticle>("", document.CreateNode("Folder", "", node));
    particle->m_vOrigin = {3, 0, 0};
    particle->m_vAngles = {0, 90, 7};
    particle->m_Color = {255, 128, 0, 255};
    particle->m_Bone1 = "hand";
    particle->m_flBoneWeight1 = 0.5f;
    document.Create<CModelDocKSNAPParticle>("", node);
    TestCompile compile;
    ASSERT_EQ(node->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    auto& snapshot = dynamic_cast<CModelDocKSNAP&>(*compile.out.m_Nodes[0]);
    // Preparing takes the children away from the source node; the points are there only after
    // GenerateData.
    EXPECT_EQ(node->GetChildCount(), 0);
    EXPECT_EQ(snapshot.GenerateData(compile, compile.out), MODELDOC_COMPILE_DONE);
    EXPECT_EQ(Order(snapshot.m_Points), "3 0");
    EXPECT_EQ(Read<Vector>(snapshot.m_Points, "color")[0], Vector(1, 128 / 255.0f, 0));
    // A yaw of 90 degrees turns the x axis to y. The sine and cosine aren't exact, hence the
    // tolerance.
    EXPECT_NEAR(Read<Vector>(snapshot.m_Points, "normal")[0].y, 1, 1e-6f);
    // The third angle arrives as it is, without a conversion to radians.
    EXPECT_EQ(Read<float>(snapshot.m_Points, "rotation")[0], 7);
    EXPECT_EQ(Bone(snapshot.m_Points, 1, 0), "hand 0.5");
    EXPECT_EQ(Bone(snapshot.m_Points, 3, 0), " 0");
    // Once they are points, the particles must not remain as nodes at any depth below the
    // snapshot.
    CUtlVector<CModelDocNode*> left;
    snapshot.GetChildrenOfClass("KSNAPParticle", ModelDocDepth::All, 0, left);
    EXPECT_TRUE(left.empty());
}

} // namespace
