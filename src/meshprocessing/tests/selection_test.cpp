/*
 * Checks on small grids how sets of vertices, edges and faces lead to one another, and how
 * selections grow, shrink and invert. ElementsAre also fixes the order of a result,
 * UnorderedElementsAre leaves it open, so the matcher shows which orders callers may count on.
 */
#include "meshprocessing/selection.h"

#include "gridmesh.h"
#include "meshprocessing/adjacency.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::UnorderedElementsAre;

TEST(Adjacency, LeadsFromEachKindOfElementToTheOthers) {
    GridMesh mesh(2, 1); // vertices 0 1 2 below 3 4 5
    CUtlVector<int> counts;
    // Vertices come in the order in which the faces first reach them: 0 1 4 3 from the first face,
    // then 2 and 5 from the second. The counts run alongside; 1 and 4 belong to both faces and get
    // 2.
    EXPECT_THAT(CollectVerticesOfFaces(mesh, mesh.f, &counts),
                ElementsAre(mesh.v[0], mesh.v[1], mesh.v[4], mesh.v[3], mesh.v[2], mesh.v[5]));
    EXPECT_THAT(counts, ElementsAre(1, 2, 2, 1, 1, 1));

    const CUtlVector<EdgeHandle_t> edges = CollectEdgesOfFaces(mesh, mesh.f, &counts);
    const EdgeHandle_t shared = mesh.FindEdge(mesh.v[1], mesh.v[4]);
    for (int i = 0; i < edges.Count(); ++i) EXPECT_EQ(counts[i], edges[i] == shared ? 2 : 1);
    // Two quads have eight sides, and one is shared.
    EXPECT_EQ(edges.Count(), 7);

    EXPECT_THAT(CollectFacesOfEdges(mesh, {&shared, 1}), UnorderedElementsAre(mesh.f[0], mesh.f[1]));
    EXPECT_THAT(CollectVerticesOfEdges(mesh, {&shared, 1}), ElementsAre(mesh.v[1], mesh.v[4]));
    EXPECT_THAT(CollectFacesOfVertices(mesh, {&mesh.v[2], 1}), ElementsAre(mesh.f[1]));
    EXPECT_EQ(CollectEdgesOfVertices(mesh, {&mesh.v[1], 1}).Count(), 3);
    EXPECT_THAT(CollectVertexNeighbours(mesh, mesh.v[1]), UnorderedElementsAre(mesh.v[0], mesh.v[2], mesh.v[4]));
    EXPECT_THAT(CollectVerticesOfFaceVertices(mesh, CollectFaceVertices(mesh, {&mesh.f[0], 1})),
                ElementsAre(mesh.v[0], mesh.v[1], mesh.v[4], mesh.v[3]));
    mesh.m_Faces[mesh.f[1]].material = -1;
    EXPECT_THAT(CollectMaterialsOfFaces(mesh, mesh.f), ElementsAre(0, -1));
}

TEST(Adjacency, FacesThatShareOneVertexAreOneIsland) {
    GridMesh mesh(4, 2); // 0 1 2 3 below 4 5 6 7
    // Faces 0 and 5 meet only at vertex 6, as a row has five vertices. The repeated face and the
    // empty handle must not show up in the result.
    const FaceHandle_t faces[] = {mesh.f[0], mesh.f[5], mesh.f[7], mesh.f[0], FaceHandle_t{}};
    EXPECT_THAT(FindFaceIslands(mesh, faces), ElementsAre(ElementsAre(mesh.f[0], mesh.f[5]), ElementsAre(mesh.f[7])));
    EXPECT_EQ(FindAllFaceIslands(mesh).Count(), 1);
}

TEST(Selection, GrowsToNeighbours) {
    GridMesh mesh(2, 2); // the vertex 4 is in the middle
    const auto cross = UnorderedElementsAre(mesh.v[4], mesh.v[1], mesh.v[3], mesh.v[5], mesh.v[7]);
    EXPECT_THAT(GrowVertexSelection(mesh, {&mesh.v[4], 1}), cross);
    // Face 3 touches face 0 at a corner only and stays out: faces grow across edges, while islands
    // also join at vertices.
    EXPECT_THAT(GrowFaceSelection(mesh, {&mesh.f[0], 1}), UnorderedElementsAre(mesh.f[0], mesh.f[1], mesh.f[2]));
    const EdgeHandle_t edge = mesh.FindEdge(mesh.v[0], mesh.v[1]);
    EXPECT_EQ(GrowEdgeSelection(mesh, {&edge, 1}).Count(), 4);
    EXPECT_EQ(GrowFaceSelection(mesh, mesh.f).Count(), 4);
}

TEST(Selection, ShrinksOneElementAfterTheOther) {
    GridMesh mesh(3, 1);
    // Each removal counts for the elements after it. Face 1 borders the unselected face 2 and
    // goes; if it came first, face 0 then borders a gap and goes too. In the other order face 0 is
    // judged while face 1 is still selected, and stays. The rim of the mesh is no reason to go, as
    // the next two checks show.
    const FaceHandle_t fromTheHole[] = {mesh.f[1], mesh.f[0]}, towardsIt[] = {mesh.f[0], mesh.f[1]};
    EXPECT_THAT(ShrinkFaceSelection(mesh, fromTheHole), ElementsAre());
    EXPECT_THAT(ShrinkFaceSelection(mesh, towardsIt), ElementsAre(mesh.f[0]));
    EXPECT_EQ(ShrinkVertexSelection(mesh, mesh.v).Count(), 8);
    EXPECT_EQ(ShrinkEdgeSelection(mesh, mesh.m_Edges.GetAllHandles()).Count(), 10);
}

TEST(Selection, InvertsInTheOrderOfTheTable) {
    GridMesh mesh(3, 1);
    const FaceHandle_t twice[] = {mesh.f[1], mesh.f[1]};
    EXPECT_THAT(InvertFaceSelection(mesh, twice), ElementsAre(mesh.f[0], mesh.f[2]));
    EXPECT_THAT(InvertVertexSelection(mesh, mesh.v), ElementsAre());
    EXPECT_EQ(InvertEdgeSelection(mesh, {}).Count(), 10);
}

TEST(Selection, GrowsAcrossTheTextureUpToItsSeams) {
    GridMesh mesh(3, 1);
    // Texture coordinates belong to the corners, so moving those of face 2 alone opens a seam at
    // the edge it shares with face 1.
    const int texcoords = mesh.AddTexcoords();
    for (HalfEdgeHandle_t corner : mesh.GetFaceVertices(mesh.f[2]))
        mesh.m_FaceVertices.SetValue(texcoords, corner, Vector2D(9, 9));
    const auto grown = GrowFaceSelectionByTexcoords(mesh, {&mesh.f[0], 1}, texcoords);
    EXPECT_THAT(grown, UnorderedElementsAre(mesh.f[0], mesh.f[1]));
    EXPECT_EQ(GrowFaceSelectionByTexcoords(mesh, grown, texcoords).Count(), 2);
    // Without a stream the answer is empty, not the selection that was passed in.
    EXPECT_EQ(GrowFaceSelectionByTexcoords(mesh, grown, -1).Count(), 0);
}
