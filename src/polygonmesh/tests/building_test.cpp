/*
 * Checks how meshes are put together from plain data: from face lists, from raw topology arrays
 * and from values for whole streams. The build tests write every element's own number into its
 * Flags stream, so that a look at the finished mesh tells which input record ended up where. Two
 * tests use random input and ask only that FindFault reports nothing afterwards. The rest pin down
 * sizes that must match, and that refused input leaves a known state.
 */
#include "polygonmesh/streamdata.h"
#include "testmesh.h"

#include <numeric>
#include <random>

namespace {

// Vertices and faces numbered by their order; a corner's number is its place in the list of all corners.
struct BuildData {
    CPolygonMeshStreamTable vertices, faces;
    CPolygonMeshFaceVertexStreamTable corners;
    CUtlVector<int> counts, cornerVertices, cornerData;
    CUtlVector<CUtlString> materials{"wood"};

    // Flattens the face lists: {0, 1, 2} and {2, 1, 3} become counts 3, 3 and corner vertices 0,
    // 1, 2, 2, 1, 3. With no faces given, the caller has to fill the lists and size the tables
    // itself.
    BuildData(int vertexCount, std::initializer_list<std::initializer_list<int>> faceCorners) {
        for (const auto& face : faceCorners) {
            counts.push_back(int(face.size()));
            cornerVertices.insert(cornerVertices.end(), face.begin(), face.end());
        }
        // Gives each element its own index as its Flags value, which is what Describe reads back.
        auto number = [](auto& table, int count) {
            const auto id = table.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);
            table.SetElementCount(count);
            const std::span<int> numbers = MeshStreamWriter<int>(table, id).values;
            std::iota(numbers.begin(), numbers.end(), 0);
        };
        number(vertices, vertexCount);
        number(corners, cornerVertices.Count());
        number(faces, counts.Count());
        // Corner i uses record i, so a corner number in the result is a place in the input list.
        for (int i = 0; i < cornerVertices.Count(); ++i) cornerData.push_back(i);
    }
    int Build(CPolygonMesh& mesh, CUtlVector<PolygonMeshAddFaceResult_t>* results = nullptr) const {
        return BuildFromData(mesh, {vertices, corners, faces, counts, cornerVertices, cornerData, materials}, results);
    }
};

// Vertex and corner numbers around the face that was number `face` in the data.
std::string Describe(const CPolygonMesh& mesh, int face) {
    // The face is found by the number it carries, not by its handle, since handles needn't follow
    // the input once faces are dropped. A face that wasn't built gives an empty text.
    auto numbers = [](const CPolygonMeshStreamTable& table) { return table.GetValues<int>(MeshSemantic::Flags); };
    std::string text;
    for (FaceHandle_t f : mesh.GetAllFaces()) {
        if (numbers(mesh.m_FaceData)[mesh.GetFaceDataIndex(f)] != face) continue;
        for (HalfEdgeHandle_t h : mesh.Loop(f))
            text += std::to_string(numbers(mesh.m_VertexData)[mesh.GetVertexDataIndex(mesh.GetHalfEdgeVertex(h))]) +
                    ":" + std::to_string(numbers(mesh.m_FaceVertexData)[mesh.GetFaceVertexDataIndex(h)]) + " ";
    }
    return text;
}

} // namespace

TEST(BuildFromData, FacesTakeTheirDataWithThem) {
    struct Case {
        const char* name;
        BuildData data;
        int faces;
        const char* first; // face, as vertex:corner
    };
    // Corners with a vertex out of range or one that the face already has are dropped, and the
    // rest keep their data. Of {0, 1, 1, 2, 0}, corners 2 and 4 go, which leaves 0:0 1:1 2:3.
    // Faces with fewer than three corners aren't built, nor is a second face on the same corners.
    const Case cases[] = {
        {"two triangles", {4, {{0, 1, 2}, {2, 1, 3}}}, 2, "0:0 1:1 2:2 "},
        {"a vertex of no face", {5, {{0, 1, 2}}}, 1, "0:0 1:1 2:2 "},
        {"a corner without a vertex", {4, {{0, -1, 1, 9, 2}}}, 1, "0:0 1:2 2:4 "},
        {"a vertex twice", {4, {{0, 1, 1, 2, 0}}}, 1, "0:0 1:1 2:3 "},
        {"two corners", {4, {{0, 1}, {1, 2, 3}}}, 1, ""},
        {"the same face twice", {4, {{0, 1, 2}, {0, 1, 2}}}, 1, "0:0 1:1 2:2 "},
        // The second triangle only touches the first at a vertex, until the third lies between them.
        {"a neighbour that comes later",
         {6, {{0, 1, 2}, {0, 3, 4}, {0, 2, 3}, {0, 5, 1}, {0, 4, 5}}},
         5,
         "0:0 1:1 2:2 "},
    };
    for (const Case& c : cases) {
        // The mesh starts out with a face of its own, which must not survive the build.
        CPolygonMesh mesh = MakeGrid(1, 1);
        CUtlVector<PolygonMeshAddFaceResult_t> results;
        EXPECT_EQ(c.data.Build(mesh, &results), c.faces) << c.name;
        EXPECT_EQ(Describe(mesh, 0), c.first) << c.name;
        EXPECT_EQ(FindFault(mesh), "") << c.name;
        // Every face of the input gets a result, built or not, so results can be matched to the
        // input by index.
        EXPECT_EQ(results.Count(), c.data.counts.Count()) << c.name;
        EXPECT_EQ(std::ranges::count(results, AddFaceResult::Success, &PolygonMeshAddFaceResult_t::code), c.faces)
            << c.name;
        EXPECT_STREQ(mesh.GetMaterialName(0), "wood");
    }
}

// Forty faces of three to five corners on only nine vertices collide often: edges are used twice
// in one direction and vertices repeat. Which faces are built doesn't matter here, as long as
// there are at least two and the mesh is sound.
TEST(BuildFromData, AnyFacesGiveASoundMesh) {
    for (uint32_t seed = 0; seed < 200; ++seed) {
        std::mt19937 random(seed);
        BuildData data(9, {});
        for (int face = 0; face < 40; ++face) {
            data.counts.push_back(3 + int(random() % 3));
            for (int corner = 0; corner < data.counts.back(); ++corner)
                data.cornerVertices.push_back(int(random() % 9));
        }
        // The lists were filled by hand, so these lengths have to be brought in line with them, or
        // the build would be refused.
        data.cornerData.resize(data.cornerVertices.size());
        data.faces.SetElementCount(data.counts.Count());
        CPolygonMesh mesh;
        EXPECT_GT(data.Build(mesh), 1);
        // The seed in the message is enough to repeat a failure, as mt19937 gives the same numbers
        // for it everywhere.
        ASSERT_EQ(FindFault(mesh), "") << "seed " << seed;
    }
}

TEST(BuildFromData, RefusesNumbersThatDoNotFit) {
    // The data has 2 faces and 6 corners. In turn there are 3 face records for 2 faces, counts
    // that add up to 7, a negative count, and 5 data indices for 6 corners. The plus signs turn
    // the lambdas into function pointers, so that the list has one type.
    for (void (*spoil)(BuildData&) : {+[](BuildData& d) { d.faces.SetElementCount(3); },
                                      +[](BuildData& d) { d.counts[1] = 4; },
                                      +[](BuildData& d) { d.counts[1] = -1; },
                                      +[](BuildData& d) { d.cornerData.pop_back(); }}) {
        BuildData data(4, {{0, 1, 2}, {2, 1, 3}});
        spoil(data);
        CPolygonMesh mesh = MakeGrid(1, 1);
        EXPECT_EQ(data.Build(mesh), 0);
        // Refusal empties the mesh; the grid that was in it isn't kept.
        EXPECT_EQ(mesh.GetVertexCount(), 0);
    }
}

TEST(TopologyArrays, BringTheMeshBack) {
    CPolygonMesh mesh = MakeGrid(3, 2);
    // Taking out an inner vertex first means that the arrays come from an edited mesh and not from
    // a fresh grid.
    RemoveVertex(mesh, FindVertexAt(mesh, {1, 1, 0}), true);
    const CPolygonMesh::TopologyArrays arrays = mesh.GetTopologyArrays();
    CPolygonMesh copy;
    EXPECT_TRUE(copy.SetTopologyArrays(arrays));
    // The face table stands where the vertex table belongs. Its element count doesn't fit, so the
    // tables are refused, and the right ones can still be set afterwards.
    EXPECT_FALSE(copy.SetElementDataTables(mesh.m_FaceData, mesh.m_FaceVertexData, mesh.m_EdgeData, mesh.m_FaceData));
    EXPECT_TRUE(copy.SetElementDataTables(mesh.m_VertexData, mesh.m_FaceVertexData, mesh.m_EdgeData, mesh.m_FaceData));
    EXPECT_EQ(FindFault(copy), "");
    EXPECT_EQ(copy.GetTopologyArrays().halfEdgeNext, arrays.halfEdgeNext);
    EXPECT_EQ(copy.GetFaceByRecordIndex(1), FaceHandle_t{1});
    // Valid record indices end at the count minus one; the count itself gives a null handle.
    EXPECT_FALSE(copy.GetFaceByRecordIndex(copy.GetFaceCount()));

    CPolygonMesh::TopologyArrays uneven = arrays;
    // The arrays of the half edges must be equally long, so one missing entry is enough for a
    // refusal.
    uneven.halfEdgeFace.pop_back();
    EXPECT_FALSE(copy.SetTopologyArrays(uneven));
    EXPECT_EQ(FindFault(copy), "");
}

TEST(TopologyArrays, BrokenLinksAreRemoved) {
    for (uint32_t seed = 0; seed < 300; ++seed) {
        std::mt19937 random(seed);
        // Odd seeds use a grid of triangles, even ones a grid of squares.
        CPolygonMesh mesh = MakeGrid(4, 4, seed % 2 == 1);
        CPolygonMesh::TopologyArrays arrays = mesh.GetTopologyArrays();
        CUtlVector<int>* all[] = {&arrays.vertexOutgoing,
                                  &arrays.vertexData,
                                  &arrays.halfEdgeVertex,
                                  &arrays.halfEdgeOpposite,
                                  &arrays.halfEdgeNext,
                                  &arrays.halfEdgeFace,
                                  &arrays.edgeData,
                                  &arrays.faceVertexData,
                                  &arrays.faceFirstHalfEdge,
                                  &arrays.faceData};
        // Spoils one to eight entries, depending on the seed.
        for (uint32_t i = 0; i <= seed % 8; ++i) {
            CUtlVector<int>& array = *all[random() % std::size(all)];
            // The new value runs from -1 to the size of the array. For 10 entries that is -1 to
            // 10, so it can be no link at all, a wrong but existing one, or one just past the end.
            array[random() % array.size()] = int(random() % (array.size() + 2)) - 1;
        }
        CPolygonMesh loaded;
        // The results aren't checked, because some damage is refused and some is not. Either way
        // the mesh must be sound after the two cleaning steps.
        loaded.SetTopologyArrays(arrays);
        loaded.SetElementDataTables(mesh.m_VertexData, mesh.m_FaceVertexData, mesh.m_EdgeData, mesh.m_FaceData);
        RemoveInvalidComponents(loaded);
        // Comes second, so that vertices which lose their last face in the step before go as well.
        RemoveIsolatedVertices(loaded);
        ASSERT_EQ(FindFault(loaded), "") << "seed " << seed;
    }
}

TEST(StreamData, WholeStreamsAreSetInOrder) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    const auto texcoords = mesh.m_FaceVertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Texcoord);
    // A square has 4 edges and so 8 half edges, and those on the open side have a corner record
    // too. That is why 8 values are needed and 7 are refused.
    CUtlVector<Vector2D> values(8);
    for (int i = 0; i < 8; ++i) values[i].x = float(i);
    EXPECT_FALSE(SetFaceVertexStreamData(mesh, texcoords, 7, values.data()));
    EXPECT_FALSE(SetFaceVertexStreamData(mesh, {}, 8, values.data()));
    EXPECT_TRUE(SetFaceVertexStreamData(mesh, texcoords, 8, values.data()));
    EXPECT_EQ(mesh.m_FaceVertexData.GetValues<Vector2D>(texcoords)[5].x, 5);

    CUtlVector<Vector> positions(8, Vector(7, 0, 0));
    const auto position = mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position);
    // The new vertex gets record 4. No corner leads to it, so it keeps its zero position while the
    // others receive 7.
    mesh.Topology().AddVertex();
    EXPECT_TRUE(SetVertexStreamDataFromPerFacePerVertexData(mesh, position, 8, positions.data()));
    EXPECT_EQ(mesh.GetPositions()[0].x, 7);
    EXPECT_EQ(mesh.GetPositions()[4].x, 0) << "an isolated vertex has no corner";
}

TEST(StreamData, SubdividedCornersTakeTheirWholePatch) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    const auto patches = data.FindOrCreateSubdivisionStream(SubdivisionSemantic::Texcoord, MeshValueKind::Float);
    PolygonMeshStreamDesc_t desc;
    desc.name = "height";
    desc.semanticIndex = 0;
    desc.subdivisionStream = patches;
    const auto heights = data.CreateStream(MeshValueKind::Float, desc);
    const HalfEdgeHandle_t corners[] = {
        mesh.GetFirstHalfEdgeOfFace(mesh.GetFaceByRecordIndex(0)),
        {},
        mesh.GetNextHalfEdge(mesh.GetFirstHalfEdgeOfFace(mesh.GetFaceByRecordIndex(0)))};
    const int first = mesh.GetFaceVertexDataIndex(corners[0]), last = mesh.GetFaceVertexDataIndex(corners[2]);
    data.SetSubdivisionLevel(first, 1);
    const float values[] = {1, 2, 3, 4, 5, 6};
    // Six values are needed: four for the patch of the first corner at level 1, one for the null
    // corner, and one for the last corner, which isn't subdivided.
    EXPECT_FALSE(SetFaceVertexStreamData(mesh, corners, heights, 5, values));
    EXPECT_EQ(data.GetValues<float>(heights)[first], 0) << "all or nothing";
    EXPECT_TRUE(SetFaceVertexStreamData(mesh, corners, heights, 6, values));
    // The corner's plain value is the first of its patch.
    EXPECT_EQ(data.GetValues<float>(heights)[first], 1);
    EXPECT_TRUE(std::ranges::equal(data.GetPatch<float>(patches, first), std::array{1, 2, 3, 4}));
    // The null corner uses up the 5 without storing it, so the last corner gets the 6.
    EXPECT_EQ(data.GetValues<float>(heights)[last], 6);

    desc.name = "damaged"; // its patches hold more than its values
    desc.subdivisionStream =
        data.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector);
    const std::span<const Vector> offsets = data.GetOrCreatePatch<Vector>(desc.subdivisionStream, first);
    // The stream holds floats but its patches hold vectors. The call still succeeds with the same
    // six values and must leave the patch alone, as the zero offset shows.
    EXPECT_TRUE(SetFaceVertexStreamData(mesh, corners, data.CreateStream(MeshValueKind::Float, desc), 6, values));
    EXPECT_EQ(offsets[0], Vector());
}

TEST(StreamData, InstancesCarryUpToEightStreams) {
    CMeshInstanceStreamData data;
    const PolygonMeshStreamId_t color{uint8_t(MeshValueKind::Vector), 0};
    data.SetElementCount(2);
    const uint32_t words[] = {1, 2, 3, 4, 5, 6};
    // Two elements of three components need 6 words, so 5 are too few.
    EXPECT_FALSE(data.SetValues(color, 0, std::span(words).first(5)));
    for (int key = 0; key < 9; ++key) EXPECT_EQ(data.SetValues(color, key, words), key < 8);
    CMeshInstanceStreamData other;
    other.SetElementCount(2);
    for (int key = 0; key < 8; ++key) other.SetValues(color, key, words);
    // Both objects went through the same calls and hold the same values, yet their counters must
    // differ. Otherwise whoever remembers a counter would miss that one object was swapped for the
    // other.
    EXPECT_NE(data.GetChangeCounter(), other.GetChangeCounter()) << "one may take the place of the other";
    EXPECT_EQ(data.GetStreamsOfKey(3).Count(), 1);
    data.RemoveStream(color, 3);
    EXPECT_EQ(data.FindStream(color, 3), nullptr);
    // Removing one key must not disturb the values of the next.
    EXPECT_EQ(data.FindStream(color, 4)->values[5], 6u);
    data.SetElementCount(3);
    // Growing to three elements resizes the stored values as well: 3 * 3 = 9 words.
    EXPECT_EQ(data.FindStream(color, 4)->values.size(), 9u);
}
