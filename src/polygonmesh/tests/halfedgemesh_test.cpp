/*
 * Exercises the half-edge mesh on small meshes: building faces, refusing them and asking about
 * neighbours. Faces of a grid run counterclockwise, and the outer half of a border edge has no
 * face. AddFace needs such free half-edges, so the order of the corners decides which side of an
 * edge a new face takes. The tests that add faces to a grid call FindFault afterwards, where an
 * empty text means that the mesh is sound.
 */
#include "polygonmesh/halfedgemesh_impl.h"
#include "testmesh.h"

#include <random>

namespace {

struct Weight {
    float value = 0.5f;
};
struct Nothing {};

} // namespace

TEST(HalfEdgeMesh, TakesDataOfAnyType) {
    CHalfEdgeMesh<Weight, Nothing, std::string> mesh({}, {}, "unnamed");
    mesh.AddVertices(3);
    const FaceHandle_t face = mesh.AddFace(mesh.m_Vertices.GetAllHandles());
    EXPECT_EQ(mesh.m_Faces[face].data, "unnamed");
    const VertexHandle_t middle = mesh.SplitEdge(mesh.GetFirstHalfEdgeOfFace(face));
    EXPECT_EQ(mesh.m_Vertices[middle].data.value, 0.5f);
    EXPECT_EQ(mesh.GetFaceVertexCount(face), 4);
}

TEST(HalfEdgeMesh, FacesAreRefusedForAReason) {
    using Points = std::initializer_list<std::array<int, 2>>;
    struct Case {
        const char* name;
        Points removed; // squares of a grid of 3 x 3, by their lower left corners
        Points corners;
        AddFaceResult expected;
    };
    // The reversed hole asks for half-edges that the neighbouring squares hold. A vertex amid four
    // squares is closed; with two gaps around it and no existing edge in the loop, nothing tells
    // which gap is meant. From gap to gap, the edge into (1, 1) borders the square missing at (0,
    // 0) and the edge out of it the one missing at (1, 1), with a remaining square between them.
    const Case cases[] = {
        {"the hole", {{1, 1}}, {{1, 1}, {2, 1}, {2, 2}, {1, 2}}, AddFaceResult::Success},
        {"half of the hole", {{1, 1}}, {{1, 1}, {2, 1}, {2, 2}}, AddFaceResult::Success},
        {"the hole, turned around", {{1, 1}}, {{1, 2}, {2, 2}, {2, 1}, {1, 1}}, AddFaceResult::EdgeIsTaken},
        {"outside, over a corner", {}, {{1, 0}, {0, 0}, {0, 1}}, AddFaceResult::Success},
        {"two corners", {}, {{1, 0}, {0, 0}}, AddFaceResult::TooFewVertices},
        {"one corner twice", {}, {{1, 0}, {1, 0}, {0, 0}}, AddFaceResult::TooFewVertices},
        {"to the inside", {}, {{0, 0}, {1, 1}, {3, 3}}, AddFaceResult::VertexIsClosed},
        {"to a vertex with two gaps", {{0, 0}, {1, 1}}, {{0, 0}, {1, 1}, {3, 3}}, AddFaceResult::VertexIsAmbiguous},
        {"from gap to gap", {{0, 0}, {1, 1}}, {{1, 0}, {1, 1}, {2, 1}}, AddFaceResult::EdgesAreSeparated},
    };
    for (const Case& c : cases) {
        CPolygonMesh mesh = MakeGrid(3, 3);
        auto vertex = [&](int x, int y) { return FindVertexAt(mesh, {float(x), float(y), 0}); };
        for (auto [x, y] : c.removed) {
            // The lower edge, taken from left to right, belongs to the square above it. The other
            // direction would name the square below, or no face at all.
            const HalfEdgeHandle_t edge = mesh.FindHalfEdgeBetweenVertices(vertex(x, y), vertex(x + 1, y));
            // The vertices have to stay, because one loop starts at (0, 0), whose only square is
            // removed here.
            mesh.Topology().RemoveFace(mesh.GetHalfEdgeFace(edge), false);
        }
        CUtlVector<VertexHandle_t> corners;
        for (auto [x, y] : c.corners) corners.push_back(vertex(x, y));
        const int faces = mesh.GetFaceCount(), halfEdges = mesh.GetHalfEdgeCount();
        PolygonMeshAddFaceResult_t result;
        const FaceHandle_t face = mesh.Topology().AddFace(corners, &result);
        EXPECT_EQ(GetAddFaceResultString(result.code), std::string(GetAddFaceResultString(c.expected))) << c.name;
        EXPECT_EQ(bool(face), c.expected == AddFaceResult::Success) << c.name;
        EXPECT_EQ(result.face, face) << c.name;
        EXPECT_EQ(mesh.GetFaceCount(), faces + bool(face)) << c.name;
        // A refused loop must leave no half-edges behind, not even for the corners that raised no
        // objection.
        EXPECT_TRUE(face || mesh.GetHalfEdgeCount() == halfEdges) << c.name;
        EXPECT_EQ(FindFault(mesh), "") << c.name;
    }
}

TEST(HalfEdgeMesh, FacesFromAnyLoopLeaveASoundMesh) {
    // Loops that pass a vertex again may hold an edge that ends inside the face, or be impossible.
    int withDeadEnd = 0, withHole = 0;
    for (uint32_t seed = 0; seed < 500; ++seed) {
        std::mt19937 random(seed);
        CPolygonMesh mesh = MakeGrid(2, 2);
        mesh.Topology().AddVertices(6);
        const CUtlVector<VertexHandle_t> vertices = mesh.GetAllVertices();
        for (int step = 0; step < 20; ++step) {
            CUtlVector<VertexHandle_t> loop;
            for (uint32_t i = 0, count = 3 + random() % 4; i < count; ++i)
                loop.push_back(vertices[int(random() % vertices.size())]);
            const bool hasHole = step % 4 == 0;
            if (hasHole) { // two triangles, and the way from one to the other and back
                loop.clear();
                for (int i = 0; i < 6; ++i) loop.push_back(vertices[int(random() % vertices.size())]);
                loop = {loop[0], loop[1], loop[2], loop[0], loop[3], loop[4], loop[5], loop[3]};
                // The start moves to any of the eight places, so that the way across may also lie
                // where the list closes.
                std::ranges::rotate(loop, loop.begin() + random() % 8);
            }
            const FaceHandle_t face = mesh.Topology().AddFace(loop);
            ASSERT_EQ(FindFault(mesh), "") << "seed " << seed << ", step " << step;
            if (!face) continue;
            EXPECT_EQ(mesh.GetFaceVertexCount(face), loop.Count());
            // The first half-edge of a face ends at the first corner of the loop; it does not
            // start there.
            EXPECT_EQ(mesh.GetHalfEdgeVertex(mesh.GetFirstHalfEdgeOfFace(face)), loop[0]);
            withHole += hasHole;
            // A loop with a hole passes at least two of its entries twice, so it is counted here
            // too.
            withDeadEnd += std::ranges::any_of(loop, [&](VertexHandle_t v) { return std::ranges::count(loop, v) > 1; });
        }
    }
    // Refused loops are skipped above, so these totals make sure that enough of the difficult ones
    // were accepted.
    EXPECT_GT(withDeadEnd, 50);
    EXPECT_GT(withHole, 50);
}

TEST(HalfEdgeMesh, AFaceGoesAroundAnother) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    CUtlVector<VertexHandle_t> loop;
    for (const auto& [x, y] : {std::pair(0, 0), {0, 1}, {1, 1}, {1, 0}, {0, 0}}) // on the outer side of the square
        loop.push_back(FindVertexAt(mesh, {float(x), float(y), 0}));
    for (int i = 0; i < 4; ++i) loop.push_back(mesh.Topology().AddVertex());
    // Entry 5 is the first new vertex. Ten corners result: four sides of the square, four of the
    // new ring, and the link between them, passed once each way.
    loop.push_back(loop[5]);
    const FaceHandle_t face = mesh.Topology().AddFace(loop);
    ASSERT_TRUE(face);
    EXPECT_EQ(FindFault(mesh), "");
    EXPECT_EQ(mesh.GetFaceVertexCount(face), 10);
    for (HalfEdgeHandle_t h : mesh.GetAllHalfEdges())
        if (mesh.GetHalfEdgeFace(h) != face && mesh.GetHalfEdgeFace(h)) {
            EXPECT_EQ(mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(h)), face);
        }
}

TEST(HalfEdgeMesh, AnswersAboutNeighbours) {
    CPolygonMesh mesh = MakeGrid(2, 2);
    const HalfEdgeHandle_t inner = FindEdgeAt(mesh, {1, 0, 0}, {1, 1, 0}),
                           open = FindEdgeAt(mesh, {1, 0, 0}, {0, 0, 0});
    const FaceHandle_t left = mesh.GetHalfEdgeFace(inner), right = mesh.GetOtherFaceOfEdge(inner, left);
    const VertexHandle_t middle = mesh.GetHalfEdgeVertex(inner), below = mesh.GetHalfEdgeStart(inner);
    const CPolygonMeshTopology& topology = mesh.Topology();
    EXPECT_EQ(mesh.GetEdgeOfHalfEdge(inner), mesh.GetEdgeOfHalfEdge(mesh.GetOppositeHalfEdge(inner)));
    EXPECT_FALSE(mesh.GetHalfEdgeFace(open));
    EXPECT_EQ(mesh.GetFaceOfEdge(open), left);
    EXPECT_EQ(mesh.GetOtherFaceOfEdge(open, {}), left);
    EXPECT_EQ(mesh.FindEdgeBetweenFaces(left, right), mesh.GetEdgeOfHalfEdge(inner));
    EXPECT_EQ(mesh.CountOpenOutgoingHalfEdges(below), 1);
    EXPECT_EQ(mesh.CountOpenOutgoingHalfEdges(middle), 0);
    EXPECT_FALSE(mesh.FindOpenIncomingHalfEdgeOfVertex(middle));
    EXPECT_EQ(mesh.GetHalfEdgeVertex(mesh.FindOpenIncomingHalfEdgeOfVertex(below)), below);
    EXPECT_EQ(mesh.GetVertexEdgeCount(middle), 4);
    EXPECT_EQ(mesh.GetHalfEdgeAcrossFace(inner), FindEdgeAt(mesh, {0, 1, 0}, {0, 0, 0}));
    const HalfEdgeHandle_t across = mesh.GetEdgeOfHalfEdge(FindEdgeAt(mesh, {0, 1, 0}, {0, 0, 0}));
    // The half-edge handed in belongs to the other square, as either half may name the edge. The
    // open edge is not part of the right square, hence the empty result after this.
    EXPECT_EQ(mesh.GetEdgeAcrossFace(left, mesh.GetOppositeHalfEdge(inner)), across);
    EXPECT_FALSE(mesh.GetEdgeAcrossFace(right, open));
    EXPECT_EQ(mesh.FindVertexSharedByEdges(inner, open), below);
    EXPECT_FALSE(mesh.FindVertexSharedByEdges(open, FindEdgeAt(mesh, {1, 2, 0}, {2, 2, 0})));
    // (1, 0) and (0, 1) are each joined to both ends of this diagonal. An edge between two
    // vertices is not enough by itself, as the next check shows.
    EXPECT_TRUE(mesh.HaveCommonNeighbour(FindVertexAt(mesh, {0, 0, 0}), middle));
    EXPECT_FALSE(mesh.HaveCommonNeighbour(below, middle));
    EXPECT_EQ(mesh.GetOpenEdges().Count(), 8);
    EXPECT_EQ(mesh.GetFacesConnectedToVertex(middle).Count(), 4);
    // The loop includes the half-edges without a face, so those must be linked into rings as well.
    for (HalfEdgeHandle_t h : mesh.GetAllHalfEdges()) {
        EXPECT_EQ(mesh.GetNextHalfEdge(mesh.GetPrevHalfEdge(h)), h);
        EXPECT_EQ(topology.FindPrevHalfEdgeAroundVertex(mesh.GetHalfEdgeStart(h), h), mesh.GetPrevHalfEdge(h));
        EXPECT_EQ(mesh.GetNextOutgoingHalfEdge(mesh.GetPrevOutgoingHalfEdge(h)), h);
        EXPECT_FALSE(topology.FindParallelHalfEdge(h));
    }

    RemoveFace(mesh, left, true);
    // The handle of a removed face may still be asked about: the answers are zero, an empty handle
    // or -1.
    EXPECT_EQ(mesh.GetFaceVertexCount(left), 0);
    EXPECT_FALSE(mesh.GetFirstHalfEdgeOfFace(left));
    EXPECT_EQ(mesh.GetFaceDataIndex(left), -1);
    EXPECT_EQ(mesh.GetFaceVertexDataIndex(open), -1);
}
