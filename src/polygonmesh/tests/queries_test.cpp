/*
 * Checks the queries on a half-edge mesh: what lies between two elements, the neighbours of a
 * selection and how often each was met, connected islands, and edge loops, rings and boundaries.
 * An edge is passed around as one of its two half-edges, and the queries return the one that
 * GetEdgeOfHalfEdge chooses, so results can be compared directly. The meshes are flat unit grids,
 * where edges are named by their doubled middles and expected paths can be read off, and a tube on
 * which loops close.
 */
#include "polygonmesh/queries.h"

#include "polygonmesh/edgechains.h"
#include "polygonmesh/edgeloops.h"
#include "polygonmesh/islands.h"
#include "testmesh.h"

#include <gmock/gmock.h>

using testing::ElementsAre, testing::IsEmpty, testing::Each, testing::UnorderedElementsAre;

namespace {

// The middle of an edge of a grid, doubled to whole numbers: "3,2" lies between (1, 1) and (2, 1).
std::string Name(const CPolygonMesh& mesh, HalfEdgeHandle_t edge) {
    // The sum of both ends is twice the middle. It is the same for either half-edge, so a name
    // says nothing about direction.
    const Vector sum = mesh.GetPosition(mesh.GetHalfEdgeStart(edge)) + mesh.GetPosition(mesh.GetHalfEdgeVertex(edge));
    return std::to_string(int(sum.x)) + "," + std::to_string(int(sum.y));
}
std::vector<std::string> Names(const CPolygonMesh& mesh, std::span<const HalfEdgeHandle_t> edges) {
    std::vector<std::string> names;
    for (HalfEdgeHandle_t edge : edges) names.push_back(Name(mesh, edge));
    return names;
}

// A strip of `columns` x 2 quads, closed to a ring.
CPolygonMesh MakeTube(int columns) {
    // No positions are written, as the tube is only about connections. Its tests find vertices by
    // index, where v[y * columns + x] is column x of row y.
    CPolygonMesh mesh;
    mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
    // Two rows of quads need three rows of vertices.
    mesh.Topology().AddVertices(columns * 3);
    const CUtlVector<VertexHandle_t> v = mesh.GetAllVertices();
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < columns; ++x) {
            // The last column is followed by the first one: with 5 columns, x = 4 leads to 0.
            const int next = (x + 1) % columns;
            EXPECT_TRUE(mesh.Topology().AddFace(std::array{
                v[y * columns + x], v[y * columns + next], v[(y + 1) * columns + next], v[(y + 1) * columns + x]}));
        }
    return mesh;
}

} // namespace

TEST(MeshQueries, FindWhatLiesBetweenTwoElements) {
    const CPolygonMesh mesh = MakeGrid(2, 1);
    const FaceHandle_t left = mesh.GetFaceByRecordIndex(0), right = mesh.GetFaceByRecordIndex(1);
    const VertexHandle_t bottom = FindVertexAt(mesh, {1, 0, 0}), top = FindVertexAt(mesh, {1, 1, 0});
    const HalfEdgeHandle_t middle = FindEdgeBetweenVertices(mesh, bottom, top);
    EXPECT_TRUE(middle);
    EXPECT_EQ(middle, FindEdgeBetweenVertices(mesh, top, bottom));
    EXPECT_EQ(middle, mesh.GetEdgeOfHalfEdge(middle));
    // These two are opposite corners of the left quad, so they share a face without being joined
    // by an edge.
    EXPECT_FALSE(FindEdgeBetweenVertices(mesh, bottom, FindVertexAt(mesh, {0, 1, 0})));

    const HalfEdgeHandle_t leftmost = FindEdgeAt(mesh, {0, 0, 0}, {0, 1, 0});
    const HalfEdgeHandle_t rightmost = FindEdgeAt(mesh, {2, 0, 0}, {2, 1, 0});
    EXPECT_EQ(FindFaceBetweenEdges(mesh, leftmost, middle), left);
    // The outer edges belong to different quads, and no face has both.
    EXPECT_FALSE(FindFaceBetweenEdges(mesh, leftmost, rightmost));
    EXPECT_FALSE(FindFaceBetweenEdges(mesh, {}, middle));
    EXPECT_EQ(FindFaceBetweenVertices(mesh, top, FindVertexAt(mesh, {2, 0, 0})), right);
    EXPECT_FALSE(FindFaceBetweenVertices(mesh, FindVertexAt(mesh, {0, 0, 0}), FindVertexAt(mesh, {2, 0, 0})));

    EXPECT_FALSE(IsOpenEdge(mesh, middle));
    EXPECT_TRUE(IsOpenEdge(mesh, leftmost));
    EXPECT_FALSE(IsOpenEdge(mesh, {}));
    // The order follows the winding of the given face, so the two neighbours see the same edge in
    // opposite directions.
    EXPECT_EQ(GetEdgeVerticesInFace(mesh, middle, left), std::pair(bottom, top));
    EXPECT_EQ(GetEdgeVerticesInFace(mesh, middle, right), std::pair(top, bottom));
    // The edge is valid but not part of this face, so there is no order to give.
    EXPECT_EQ(GetEdgeVerticesInFace(mesh, leftmost, right), std::nullopt);
}

TEST(MeshQueries, ListEveryNeighbourOnceAndCountHowOftenItWasMet) {
    const CPolygonMesh mesh = MakeGrid(3, 3);
    // Faces are recorded row by row, three to a row.
    auto face = [&mesh](int x, int y) { return mesh.GetFaceByRecordIndex(y * 3 + x); };
    const VertexHandle_t a = FindVertexAt(mesh, {1, 1, 0}), b = FindVertexAt(mesh, {2, 1, 0});
    const HalfEdgeHandle_t edge = FindEdgeBetweenVertices(mesh, a, b);
    CUtlVector<int> counts;

    // Edges are listed in the order in which they are first met, one face after the other. The
    // second face adds only three, since "2,1" is the side it shares with the first, and that one
    // has the count 2.
    EXPECT_THAT(Names(mesh, FindEdgesOfFaces(mesh, std::array{face(0, 0), face(1, 0)}, &counts)),
                ElementsAre("0,1", "1,0", "2,1", "1,2", "3,0", "4,1", "3,2"));
    EXPECT_THAT(counts, ElementsAre(1, 1, 2, 1, 1, 1, 1));

    // Four edges meet at each of the two vertices. The one between them is met twice and listed
    // once, which gives 7.
    const CUtlVector<HalfEdgeHandle_t> atBoth = FindEdgesOfVertices(mesh, std::array{a, b}, &counts);
    EXPECT_EQ(atBoth.Count(), 7);
    EXPECT_EQ(counts[atBoth.Find(edge)], 2);
    EXPECT_THAT(FindEdgesBetweenVertices(mesh, std::array{a, b}), ElementsAre(edge));

    EXPECT_THAT(FindFacesOfEdges(mesh, std::array{edge}), UnorderedElementsAre(face(1, 0), face(1, 1)));
    // Each vertex has four faces around it and two of them are common to both: 4 + 4 - 2 = 6.
    EXPECT_EQ(FindFacesOfVertices(mesh, std::array{a, b}, &counts).Count(), 6);
    EXPECT_THAT(counts, UnorderedElementsAre(2, 2, 1, 1, 1, 1));

    EXPECT_EQ(FindVerticesOfFaces(mesh, mesh.GetAllFaces(), &counts).Count(), 16);
    // Of the 16 vertices only the four inner ones belong to four faces.
    EXPECT_EQ(std::ranges::count(counts, 4), 4);
    // Both half-edges name the same edge, yet each input counts, so either end is met twice.
    EXPECT_THAT(FindVerticesOfEdges(mesh, std::array{edge, mesh.GetOppositeHalfEdge(edge)}, &counts),
                UnorderedElementsAre(a, b));
    EXPECT_THAT(counts, Each(2));

    // Only faces across an edge are neighbours; the four that touch at a corner are not. With true
    // the given faces are included as well and come first.
    EXPECT_THAT(FindFacesAdjacentToFaces(mesh, std::array{face(1, 1)}, false),
                UnorderedElementsAre(face(1, 0), face(0, 1), face(2, 1), face(1, 2)));
    EXPECT_EQ(FindFacesAdjacentToFaces(mesh, std::array{face(1, 1)}, true)[0], face(1, 1));
    // With all faces given, none is left to be a neighbour from outside.
    EXPECT_THAT(FindFacesAdjacentToFaces(mesh, mesh.GetAllFaces(), false), IsEmpty());

    // Half-edges are not merged like the results above: the same face given twice yields its four
    // half-edges twice.
    EXPECT_EQ(FindHalfEdgesOfFaces(mesh, std::array{face(0, 0), face(0, 0)}).Count(), 8);
    for (HalfEdgeHandle_t h : FindIncomingHalfEdgesOfVertices(mesh, std::array{a}))
        EXPECT_EQ(mesh.GetHalfEdgeVertex(h), a);
}

// The first selection also names a face twice and holds a null handle; neither may show up in the
// islands.
TEST(MeshIslands, AreWhatTheSelectionConnects) {
    const CPolygonMesh mesh = MakeGrid(4, 2);
    auto face = [&mesh](int x, int y) { return mesh.GetFaceByRecordIndex(y * 4 + x); };
    // Corners touch at (1, 1): that joins no faces.
    EXPECT_THAT(FindFaceIslands(mesh, std::array{face(0, 0), face(2, 1), face(1, 1), face(0, 0), FaceHandle_t{}}),
                ElementsAre(ElementsAre(face(0, 0)), ElementsAre(face(1, 1), face(2, 1))));

    auto vertex = [&mesh](float x, float y) { return FindVertexAt(mesh, {x, y, 0}); };
    // Vertices are connected by edges. The pair at the left and the pair at x = 3 have no edge
    // between them.
    EXPECT_THAT(FindVertexIslands(mesh, std::array{vertex(0, 0), vertex(1, 0), vertex(3, 1), vertex(3, 2)}),
                ElementsAre(ElementsAre(vertex(0, 0), vertex(1, 0)), UnorderedElementsAre(vertex(3, 1), vertex(3, 2))));

    // Three edges form a line along y = 1 from x = 0 to 3, the second one given against the
    // direction of the others. The fourth lies alone on the right border.
    const HalfEdgeHandle_t first = FindEdgeAt(mesh, {0, 1, 0}, {1, 1, 0}),
                           second = FindEdgeAt(mesh, {2, 1, 0}, {1, 1, 0}),
                           third = FindEdgeAt(mesh, {2, 1, 0}, {3, 1, 0}),
                           apart = FindEdgeAt(mesh, {4, 0, 0}, {4, 1, 0});
    // The middle of the line comes first and the lone edge sits in between, so the chain's order
    // can't come from the input.
    const std::array edges{second, apart, first, third};
    EXPECT_EQ(FindEdgeIslands(mesh, edges).Count(), 2);
    const CUtlVector<CUtlVector<HalfEdgeHandle_t>> chains = GroupEdgesIntoChains(mesh, edges);
    ASSERT_EQ(chains.Count(), 2);
    EXPECT_THAT(Names(mesh, chains[0]),
                testing::AnyOf(ElementsAre("1,2", "3,2", "5,2"), ElementsAre("5,2", "3,2", "1,2")));
}

TEST(MeshEdgeLoops, RunStraightOnAndRingsRunAcross) {
    const CPolygonMesh grid = MakeGrid(4, 3);
    // This is the edge "3,2". Its loop runs along y = 1 to both borders, and the half-edge passed
    // in decides at which end the list begins.
    const HalfEdgeHandle_t start = FindEdgeAt(grid, {1, 1, 0}, {2, 1, 0});
    EXPECT_THAT(Names(grid, FindEdgeLoop(grid, start)), ElementsAre("1,2", "3,2", "5,2", "7,2"));
    EXPECT_THAT(Names(grid, FindEdgeLoop(grid, grid.GetOppositeHalfEdge(start))),
                ElementsAre("7,2", "5,2", "3,2", "1,2"));
    EXPECT_THAT(Names(grid, FindEdgeLoop(grid, start, 3)), ElementsAre("3,2"));
    // A ring steps from an edge to the opposite side of the quad, here straight up through three
    // rows and so over four edges.
    EXPECT_THAT(Names(grid, FindEdgeRing(grid, start)),
                testing::AnyOf(ElementsAre("3,0", "3,2", "3,4", "3,6"), ElementsAre("3,6", "3,4", "3,2", "3,0")));
    EXPECT_THAT(FindEdgeLoop(grid, {}), IsEmpty());

    const CPolygonMesh tube = MakeTube(5);
    const CUtlVector<VertexHandle_t> v = tube.GetAllVertices();
    // Lies in the middle row, where four edges meet at each vertex, so there is always one
    // straight ahead.
    const HalfEdgeHandle_t around = tube.FindHalfEdgeBetweenVertices(v[5], v[6]);
    const CUtlVector<HalfEdgeHandle_t> loop = FindEdgeLoop(tube, around);
    EXPECT_EQ(loop.Count(), 5);
    // A closed loop has no end to begin at. It starts with the given edge and goes on in the
    // direction of the half-edge, from v[6] to v[7].
    EXPECT_EQ(loop[0], tube.GetEdgeOfHalfEdge(around));
    EXPECT_EQ(loop[1], FindEdgeBetweenVertices(tube, v[6], v[7]));
    // Starts at an upright edge and crosses one quad per column until it is back, which makes five
    // edges.
    const CUtlVector<HalfEdgeHandle_t> ring = FindEdgeRing(tube, tube.FindHalfEdgeBetweenVertices(v[1], v[6]));
    EXPECT_EQ(ring.Count(), 5);
    EXPECT_EQ(ring[0], FindEdgeBetweenVertices(tube, v[1], v[6]));
}

TEST(MeshEdgeLoops, FollowTheBoundary) {
    const CPolygonMesh mesh = MakeGrid(2, 1); // six open edges
    const HalfEdgeHandle_t open = FindEdgeAt(mesh, {0, 0, 0}, {1, 0, 0});
    const auto loop = FindOpenEdgeLoop(mesh, open);
    ASSERT_TRUE(loop);
    EXPECT_EQ(loop->Count(), 6);
    // The other half-edge gives the same list in the same order, so the direction of the input
    // doesn't matter here.
    EXPECT_EQ(FindOpenEdgeLoop(mesh, mesh.GetOppositeHalfEdge(open)), loop);
    // The edge between the two quads has a face on either side and so belongs to no boundary.
    EXPECT_FALSE(FindOpenEdgeLoop(mesh, FindEdgeAt(mesh, {1, 0, 0}, {1, 1, 0})));
    EXPECT_FALSE(FindOpenEdgeLoop(mesh, {}));

    const CUtlVector<HalfEdgeHandle_t>& e = *loop;
    const HalfEdgeHandle_t inner = FindEdgeAt(mesh, {1, 0, 0}, {1, 1, 0});
    CUtlVector<CUtlVector<HalfEdgeHandle_t>> halfEdges;
    // e[2] and e[5] are left out, which cuts the boundary into two runs. The inner edge is not
    // open and is dropped.
    EXPECT_THAT(FindOpenEdgeLoops(mesh, std::array{e[0], e[1], inner, e[3], e[4]}, &halfEdges),
                ElementsAre(ElementsAre(e[3], e[4]), ElementsAre(e[0], e[1])));
    // The half-edges handed out lie on the open side, where there is no face.
    EXPECT_FALSE(mesh.GetHalfEdgeFace(halfEdges[0][0]));
    // With the whole boundary selected there is one run without a gap. It starts at the first edge
    // given, e[2], and then follows the boundary and not the input.
    EXPECT_THAT(FindOpenEdgeLoops(mesh, std::array{e[2], e[0], e[5], e[1], e[4], e[3]}),
                ElementsAre(ElementsAre(e[2], e[3], e[4], e[5], e[0], e[1])));
}
