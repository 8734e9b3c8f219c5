/*
 * Covers the mesh container with its loosely typed vertices, the search for connected triangles,
 * welding and simplification. Vertices are plain rows of floats, and the attribute list says which
 * floats mean what, so most tests build a small mesh from rows and a list and then look at the
 * counts, the indices and the surviving values. Welding is tested most closely, because each
 * attribute has its own idea of what is equal.
 */
#include "meshutils/mesh.h"

#include <cfloat>
#include <gmock/gmock.h>

namespace {

// The fourth value is the first float of the attribute and the fifth the number of floats. All but
// the position start at float 3, so a test combines the position with at most one of the others.
const MeshVertexAttribute_t kPosition, kNormal{"normal", "", 0, 3},
    kTexCoord{"texcoord", "", 0, 3, 2, false, false, 41}, kLightmap{"LightmapUV", "", 0, 3, 2, false, false, 41},
    kTangent{"tangent", "", 0, 3, 4, false, false, 43}, kIgnored{"color", "", 0, 3, 1, true},
    kExact{"id", "", 0, 3, 1, false, false, MESH_VALUE_EXACT};

// A triangle for every three vertices.
CMesh MakeSoup(std::initializer_list<std::initializer_list<float>> vertices,
               std::span<const MeshVertexAttribute_t> attributes = {}) {
    CMesh mesh;
    // The first row sets the number of floats for all, so the rows must be equally long. Each
    // vertex is used by one index, which leaves all sharing to the welding.
    mesh.AllocateMesh(int(vertices.size()), int(vertices.size()), int(vertices.begin()->size()), attributes);
    for (int i = 0; i < mesh.VertexCount(); ++i) {
        std::ranges::copy(vertices.begin()[i], mesh.Vertex(i).begin());
        mesh.m_Indices[i] = i;
    }
    return mesh;
}

} // namespace

TEST(Mesh, HoldsVerticesOfAnyForm) {
    CMesh mesh;
    EXPECT_EQ(mesh.VertexCount(), 0);
    // An empty mesh gives an inverted range, which any real value would replace when taking
    // minimum and maximum.
    EXPECT_EQ(mesh.GetProjectedExtent({1, 0, 0}), std::pair(FLT_MAX, -FLT_MAX));
    mesh.AllocateMesh(4, 6, 8);
    ASSERT_EQ(mesh.m_Attributes.Count(), 1);
    EXPECT_EQ(mesh.m_Attributes[0].m_Name, "position");

    const float source[] = {-1, 0, 0, 0.5f, 99, -3, 0, 0, 0.25f, 99};
    const MeshVertexAttribute_t attributes[] = {kPosition, kTexCoord};
    // Source vertices are five floats apart but only four are taken, so the 99s are skipped. The
    // call replaces the four vertices allocated before.
    mesh.SetVertexData(2, source, 5, std::array{0, 1, 0}, 4, attributes);
    EXPECT_THAT(mesh.m_Vertices, testing::ElementsAre(-1, 0, 0, 0.5f, -3, 0, 0, 0.25f));
    EXPECT_EQ(mesh.GetProjectedExtent({1, 0, 0}), std::pair(-3.0f, -1.0f));
    // The start of the name is enough and case doesn't matter, but the attribute must have as many
    // floats as asked for: two are found, three are not.
    EXPECT_EQ(mesh.FindAttributeOffset("TEX", 2), 3);
    EXPECT_EQ(mesh.FindAttributeOffset("tex", 3), -1);

    mesh.SetVertexData(1, source, 3, {}, 4);
    EXPECT_EQ(mesh.VertexCount(), 2) << "a source with too few floats changes nothing";
}

TEST(Mesh, FindsIslands) {
    // Sharing a single vertex joins two triangles. Vertices that no triangle uses are islands of
    // their own, so one triangle among six vertices gives 1 + 3 = 4, numbered by their first
    // vertex.
    const int touching[] = {0, 1, 2, 2, 3, 4}, one[] = {1, 2, 4};
    EXPECT_EQ(ComputeTriangleIslands(5, touching).count, 1);
    const TriangleIslands islands = ComputeTriangleIslands(6, one);
    EXPECT_EQ(islands.count, 4);
    EXPECT_THAT(islands.islandOfVertex, testing::ElementsAre(0, 1, 1, 2, 1, 3));
}

TEST(MeshWelding, MergesWhatAgreesInEveryFloat) {
    struct Case {
        const char* name;
        std::vector<MeshVertexAttribute_t> attributes;
        float position, other; // by how much a corner of the second triangle differs from one of the first
        float tolerance;
        bool merges;
    };
    // The tolerance passed in is for positions. Texture coordinates merge at 0.0004 even when it
    // is 0, and stay apart at 0.001 even when it is 1. The lightmap differs from them only in its
    // name, and that makes the comparison strict enough to separate 0 from -0.
    const Case cases[] = {
        {"close", {kPosition}, 0.0001f, 0, 0.001f, true},
        {"not close enough", {kPosition}, 0.0001f, 0, 0.00001f, false},
        {"equal, without tolerance", {kPosition}, 0, 0, 0, true},
        {"texture coordinates apart", {kPosition, kTexCoord}, 0, 0.001f, 1, false},
        {"texture coordinates together", {kPosition, kTexCoord}, 0, 0.0004f, 0, true},
        {"lightmap a hair apart", {kPosition, kLightmap}, 0, 1e-6f, 1, false},
        {"lightmap with another zero", {kPosition, kLightmap}, 0, -0.0f, 1, false},
        {"tangents together", {kPosition, kTangent}, 0, 0.0005f, 0, true},
        {"ignored attribute", {kPosition, kIgnored}, 0, 1000, 0.001f, true},
        {"exact attribute", {kPosition, kExact}, 0, 0.0001f, 1, false},
    };
    for (const Case& c : cases) {
        // The fourth corner is the only one that can meet another: the rest are at least 9 apart,
        // well beyond the largest tolerance of 1. A merge therefore leaves five of the six
        // vertices.
        CMesh mesh = MakeSoup({{0, 0, 0, 0, 0, 0, 1},
                               {9, 0, 0, 0, 0, 0, 1},
                               {0, 9, 0, 0, 0, 0, 1},
                               {c.position, 0, 0, c.other, 0, 0, 1},
                               {-9, 0, 0, 0, 0, 0, 1},
                               {0, -9, 0, 0, 0, 0, 1}},
                              c.attributes);
        mesh.WeldVertices(c.tolerance);
        EXPECT_EQ(mesh.VertexCount(), c.merges ? 5 : 6) << c.name;
        EXPECT_EQ(mesh.m_Indices.Count(), 6) << c.name;
        EXPECT_EQ(mesh.Vertex(0)[3], 0) << "the first one's values stay";
    }
}

TEST(MeshWelding, DropsWhatCollapses) {
    CMesh mesh = MakeSoup(
        {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 0, 0}, {1, 1, 0}, {0, 1, 0}, {5, 5, 5}, {5, 5, 5.0001f}, {7, 7, 7}});
    mesh.WeldVertices(0.001f);
    // The second triangle reuses corners 0 and 2 of the first. The third loses two of its corners
    // to one another and goes, and its vertices go with it, which leaves four.
    EXPECT_THAT(mesh.m_Indices, testing::ElementsAre(0, 1, 2, 0, 2, 3));
    EXPECT_EQ(mesh.VertexCount(), 4);
    EXPECT_EQ(mesh.Position(3), Vector(0, 1, 0));
}

TEST(MeshWelding, TellsVerticesAtTheOriginApart) {
    const MeshVertexAttribute_t attributes[] = {kPosition, kNormal};
    CMesh mesh;
    mesh.AllocateMesh(300, 300, 6, attributes);
    // Integer division gives vertices 0 and 1 the same normal, 2 and 3 the next, and so on, so 150
    // different ones remain although all positions are equal.
    for (int i = 0; i < 300; ++i) mesh.Vertex(i)[3] = float(i / 2), mesh.m_Indices[i] = i;
    // Each triangle needs three different corners.
    for (int i = 0; i < 300; i += 3) mesh.m_Indices[i + 1] = (i + 100) % 300, mesh.m_Indices[i + 2] = (i + 200) % 300;
    mesh.WeldVertices(0.001f);
    EXPECT_EQ(mesh.VertexCount(), 150);
    // Corners 100 apart have normals 50 apart, so no triangle collapses. The offsets also leave
    // remainders 0, 1 and 2 by three, so each vertex is still used once.
    EXPECT_EQ(mesh.m_Indices.Count(), 300);
}

TEST(Mesh, SimplifiesToPositions) {
    // A flat grid, of which two triangles are enough.
    constexpr int kSide = 9;
    CMesh mesh;
    // Reserves no indices, because the loops below append two triangles for each of the 8 x 8
    // squares, 128 in all.
    mesh.AllocateMesh(kSide * kSide, 0, 5);
    for (int i = 0; i < kSide * kSide; ++i) mesh.SetPosition(i, {float(i % kSide), float(i / kSide), 0});
    for (int y = 0; y + 1 < kSide; ++y)
        for (int x = 0; x + 1 < kSide; ++x) {
            const int a = y * kSide + x, b = a + 1, c = b + kSide, d = a + kSide;
            mesh.m_Indices.insert(mesh.m_Indices.end(), {a, b, c, a, c, d});
        }
    mesh.m_MaterialName.Set("materials/wall.kmat");
    mesh.m_UserList = {1, 2};

    const CMesh simple = SimplifyMesh(mesh, 0.01f);
    EXPECT_LT(simple.TriangleCount(), mesh.TriangleCount() / 2);
    EXPECT_EQ(simple.m_nFloatsPerVertex, 3);
    EXPECT_EQ(simple.m_MaterialName, mesh.m_MaterialName);
    // Along the diagonal the range is 0 to 16, reached only at two opposite corners, so these must
    // survive exactly.
    EXPECT_EQ(simple.GetProjectedExtent({1, 1, 0}), mesh.GetProjectedExtent({1, 1, 0}));

    // A tolerance that is not a number gives back the mesh as it was, with all five floats of each
    // vertex.
    const CMesh copy = SimplifyMesh(mesh, NAN);
    EXPECT_EQ(copy.m_Vertices, mesh.m_Vertices);
    EXPECT_EQ(copy.m_UserList, mesh.m_UserList);
}
