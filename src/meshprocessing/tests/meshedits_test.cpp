/*
 * Checks edits of polygon meshes: triangulating, welding, slicing by a plane and projecting
 * texture coordinates. Most tests start from a flat GridMesh, whose v, f and positions give access
 * to its vertices, faces and position stream, and then change it in place. The results are
 * compared with counts, areas and coordinates that follow from the geometry. Several tests that
 * change the topology also expect an empty text from FindFault.
 */
#include "gridmesh.h"
#include "mathlib/geometry.h"
#include "meshprocessing/facetriangles.h"
#include "meshprocessing/skinning.h"
#include "meshprocessing/slicemesh.h"
#include "meshprocessing/texcoordprojection.h"
#include "meshprocessing/weldvertices.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

TEST(FaceTriangles, ShareVerticesButNotCorners) {
    GridMesh mesh(2, 1);
    const auto triangles = TriangulatePolygonMeshFaces(mesh, mesh.f, mesh.positions);
    ASSERT_TRUE(triangles);
    // The two squares share an edge, which leaves 6 vertices, while each square keeps its own 4
    // corners.
    EXPECT_EQ(triangles->vertices.Count(), 6);
    EXPECT_EQ(triangles->corners.Count(), 8);
    EXPECT_THAT(triangles->trianglesOfFace, ElementsAre(2, 2));
    ASSERT_EQ(triangles->vertexIndices.Count(), 12);
    // The two index lists run in parallel: entry i of one leads to a corner, entry i of the other
    // to a vertex, and that corner has to belong to that vertex.
    for (int i = 0; i < 12; ++i)
        EXPECT_EQ(mesh.GetHalfEdgeVertex(triangles->corners[triangles->cornerIndices[i]]),
                  triangles->vertices[triangles->vertexIndices[i]]);
    EXPECT_FALSE(TriangulatePolygonMeshFaces(mesh, mesh.f, 7));
}

TEST(FaceTriangles, AreAppended) {
    GridMesh mesh(1, 1);
    CUtlVector<Vector> positions;
    CUtlVector<int> indices;
    // The second round must add to the lists instead of replacing them. Its indices have to be
    // shifted by the 4 positions that are already there, which the check of indices[6] shows.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(AppendMeshTriangles(mesh, positions, indices));
    EXPECT_EQ(positions.Count(), 8);
    ASSERT_EQ(indices.Count(), 12);
    EXPECT_EQ(indices[6], indices[0] + 4);
    // With two streams of type Position3D the call has to fail.
    mesh.m_Vertices.m_Streams.AddStream("second", MeshStreamType::Position3D);
    EXPECT_FALSE(AppendMeshTriangles(mesh, positions, indices));
}

// Two unit squares stand side by side with a small gap. Below the tolerance of 0.001 two pairs of
// vertices merge and 6 of 8 remain; just above it nothing may happen. The number of faces stays at
// 2 either way.
TEST(WeldVertices, JoinsSeparateFaces) {
    const struct {
        float gap;
        int merges, vertices;
    } cases[] = {{0.0009f, 2, 6}, {0.0011f, 0, 8}};
    for (const auto& test : cases) {
        GridMesh mesh(1, 1);
        const CUtlVector<VertexHandle_t> more = mesh.AddVertices(4);
        for (int i = 0; i < 4; ++i)
            mesh.m_Vertices.SetValue(mesh.positions, more[i], mesh.At(mesh.v[i]) + Vector(1 + test.gap, 0, 0));
        // Grid vertices are stored row by row, so the way around the square is 0, 1, 3, 2. In
        // plain order the outline would cross itself.
        mesh.AddFace(std::array{more[0], more[1], more[3], more[2]}, 0);
        // At a distance of 0 nothing merges, because no two vertices coincide.
        EXPECT_EQ(WeldVertices(mesh, mesh.m_Vertices.GetAllHandles(), 0), 0);
        EXPECT_EQ(WeldVertices(mesh, mesh.m_Vertices.GetAllHandles(), 0.001f), test.merges);
        EXPECT_EQ(mesh.m_Vertices.Count(), test.vertices);
        EXPECT_EQ(mesh.m_Faces.Count(), 2);
        EXPECT_EQ(FindFault(mesh), "");
    }
}

TEST(SliceMesh, CutsFacesWhereTheyCrossThePlane) {
    const struct {
        Plane_t plane;
        bool removeFront;
        int faces, vertices;
        float maxX;
    } cases[] = {
        {{{1, 0, 0}, 1.25f}, true, 2, 6, 1.25f},
        {{{1, 0, 0}, 1.25f}, false, 2, 6, 3},
        {{{1, 0, 0}, 1.995f}, true, 2, 6, 2}, // the vertices at 2 count as on the plane
        {{{1, 0, 0}, 4}, true, 3, 8, 3},
        {{{1, 0, 0}, 4}, false, 0, 0, 0},
    };
    // The grid reaches from x = 0 to 3. A cut at 1.25 that removes the front keeps one whole
    // square and a quarter of the next: 2 faces, with vertices at x = 0, 1 and 1.25. A plane at 4
    // misses the mesh, so either the whole of it stays or nothing does.
    for (const auto& test : cases) {
        GridMesh mesh(3, 1);
        // All that vertices and corners have grows along X.
        const int texcoords = mesh.AddTexcoords();
        const int paint = mesh.m_Vertices.m_Streams.AddStream("paint", MeshStreamType::GenericFloat);
        // A vertex has one weight in each stream of this type, so two streams allow two bones.
        for (const char* slot : {"hip", "knee"})
            mesh.m_Vertices.m_Streams.AddStream(slot, MeshStreamType::BoneIndexAndWeight);
        CMeshMorph& smile = mesh.m_Vertices.m_Morphs[mesh.m_Vertices.m_Morphs.AddMorph("smile")];
        smile.m_Values.AddStream("position", MeshStreamType::Position3D);
        for (VertexHandle_t vertex : mesh.v) {
            const Vector move(0, 0, mesh.At(vertex).x);
            // Vertices at x = 0 get no morph entry. When the values are read back below, a missing
            // entry counts as no movement.
            if (move.z > 0) smile.m_Values.GetStream(0).SetValue(smile.AddEntry(vertex.id), &move);
            mesh.m_Vertices.SetValue(paint, vertex, move.z);
            // Weights are found by data index, but morph entries by the vertex id. The two must
            // not be mixed up.
            const int index = mesh.m_Vertices.GetElementDataIndex(vertex);
            // The two weights add up to 1. At x = 1.25 they are 0.6875 and 0.3125.
            GetBoneWeights(mesh)[0][index] = {0, 1 - move.z / 4};
            GetBoneWeights(mesh)[1][index] = {1, move.z / 4};
        }
        ASSERT_TRUE(SliceMeshByPlane(mesh, test.plane, test.removeFront));
        EXPECT_EQ(mesh.m_Faces.Count(), test.faces);
        EXPECT_EQ(mesh.m_Vertices.Count(), test.vertices);
        EXPECT_EQ(FindFault(mesh), "");
        float maxX = 0;
        // The data was set up to be linear in x, so a vertex made by the cut must have the values
        // that its own position gives. If nothing is left, the loop doesn't run and maxX stays 0,
        // as the last case expects.
        for (HalfEdgeHandle_t corner : mesh.m_FaceVertices.GetAllHandles()) {
            const Vector p = mesh.At(mesh.GetHalfEdgeVertex(corner));
            const Vector2D texcoord = mesh.m_FaceVertices.GetValue<Vector2D>(texcoords, corner);
            EXPECT_NEAR(texcoord.x, p.x, 1e-5f);
            EXPECT_NEAR(texcoord.y, p.y, 1e-5f);
            const VertexHandle_t vertex = mesh.GetHalfEdgeVertex(corner);
            EXPECT_NEAR(mesh.m_Vertices.GetValue<float>(paint, vertex), p.x, 1e-5f);
            EXPECT_NEAR(GetBoneWeights(mesh)[1][mesh.m_Vertices.GetElementDataIndex(vertex)].weight, p.x / 4, 1e-5f);
            const int moved = smile.FindEntry(vertex.id);
            EXPECT_NEAR(moved < 0 ? 0 : smile.m_Values.GetStream(0).GetValues<Vector>()[moved].z, p.x, 1e-5f);
            maxX = std::max(maxX, p.x);
        }
        EXPECT_NEAR(maxX, test.maxX, 1e-5f);
    }
}

TEST(SliceMesh, TakesOnlyTheTipOfALargeFace) {
    for (const float size : {1.0f, 500.0f, 100000.0f})
        for (const float cut : {0.2f, 0.0005f}) {
            CPolygonMeshData mesh;
            const int positions = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
            const CUtlVector<VertexHandle_t> v = mesh.AddVertices(3);
            const Vector corners[] = {{0, 0, 0}, {size, 0, 0}, {0, size, 0}};
            for (int i = 0; i < 3; ++i) mesh.m_Vertices.SetValue(positions, v[i], corners[i]);
            mesh.AddFace(v, 0);
            ASSERT_TRUE(SliceMeshByPlane(mesh, {{1, 0, 0}, size * (1 - cut)}, true));
            ASSERT_EQ(mesh.m_Faces.Count(), 1) << size << " " << cut;
            float area = 0;
            const CUtlVector<VertexHandle_t> kept = mesh.GetVerticesOfFace(mesh.m_Faces.GetAllHandles()[0]);
            const auto at = [&](int i) { return mesh.m_Vertices.GetValue<Vector>(positions, kept[i]); };
            // A fan from the first vertex gives the area because what is left of the triangle is
            // convex.
            for (int i = 2; i < kept.Count(); ++i) area += CrossProduct(at(i - 1) - at(0), at(i) - at(0)).Length() / 2;
            EXPECT_NEAR(area / (size * size / 2), 1 - cut * cut, 0.002f);
        }
}

TEST(SliceMesh, KeepsAllTipsOfAFace) {
    // Two tips below the plane, and between them a notch that ends near it.
    for (const float notch : {-0.005f, 0.0f, 0.005f})
        for (const float tilt : {0.0f, 0.7f}) {
            CPolygonMeshData mesh;
            const int positions = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
            const CUtlVector<VertexHandle_t> v = mesh.AddVertices(5);
            const Vector corners[] = {{-2, 1, 0}, {-1, -1, 0}, {0, notch, 0}, {1, -1, 0}, {2, 1, 0}};
            for (int i = 0; i < 5; ++i) mesh.m_Vertices.SetValue(positions, v[i], corners[i]);
            mesh.AddFace(v, 0);
            // The face lies in z = 0, so the plane meets it at y = 0 whatever the tilt. The tilt
            // does change how far the vertices are from the plane, by a factor of about 0.76 at
            // 0.7.
            ASSERT_TRUE(SliceMeshByPlane(mesh, {{0, std::cos(tilt), std::sin(tilt)}, 0}, true));
            EXPECT_EQ(FindFault(mesh), "");
            CUtlVector<Vector> points;
            CUtlVector<int> triangles;
            ASSERT_TRUE(AppendMeshTriangles(mesh, points, triangles));
            float area = 0;
            // What stays may be concave or several faces, so its area is added up from a proper
            // triangulation. Each tip is 1.5 wide at the plane and 1 deep, which makes 0.75, or
            // 1.5 for both.
            for (int i = 0; i < triangles.Count(); i += 3)
                area += TriangleArea(points[triangles[i]], points[triangles[i + 1]], points[triangles[i + 2]]);
            EXPECT_NEAR(area, 1.5f, 0.01f) << notch << " " << tilt;
        }
}

TEST(TexcoordProjection, AlongADirectionFitsTheMeshIntoTheTexture) {
    GridMesh mesh(4, 2);
    ASSERT_TRUE(ProjectPlanarTexcoords(mesh, {0, 0, -1}, {0, 1, 0}));
    const int texcoords = mesh.m_FaceVertices.m_Streams.FindStreamByName("texcoord");
    for (HalfEdgeHandle_t corner : mesh.m_FaceVertices.GetAllHandles()) {
        const Vector p = mesh.At(mesh.GetHalfEdgeVertex(corner));
        const Vector2D texcoord = mesh.m_FaceVertices.GetValue<Vector2D>(texcoords, corner);
        EXPECT_NEAR(texcoord.x, 1 - p.x / 4, 1e-5f); // left of who looks down with Y up lies -X
        // V runs downwards: the edge at y = 2 gets 0 and the one at y = 0 gets 1.
        EXPECT_NEAR(texcoord.y, 1 - p.y / 2, 1e-5f);
    }
    // A mesh without any faces can't be projected. Dereferencing the temporary pointer gives the
    // call an lvalue, which a plain temporary mesh is not.
    EXPECT_FALSE(ProjectPlanarTexcoords(*std::make_unique<CPolygonMeshData>(), {1, 0, 0}, {0, 0, 1}));
}

TEST(TexcoordProjection, AroundACylinderKeepsFacesTogether) {
    // Eight walls around the X axis, from 0 to 10.
    GridMesh mesh(8, 1);
    // Each row has 9 vertices in steps of 45 degrees, so the last one falls on the place of the
    // first. The extra 0.3 turns the corners away from the Y and Z axes, so these directions pass
    // through the inside of walls.
    for (int i = 0; i < mesh.v.Count(); ++i) {
        const float angle = float(i % 9) * 0.7853982f + 0.3f;
        mesh.m_Vertices.SetValue(
            mesh.positions, mesh.v[i], Vector(i < 9 ? 0 : 10, 2 * std::sin(angle), 2 * std::cos(angle)));
    }
    ASSERT_TRUE(ProjectCylindricalTexcoords(mesh, {5, 0, 0}, {}, {10, 2, 2}));
    for (FaceHandle_t face : mesh.f) {
        float lowest = 9, highest = -9;
        for (HalfEdgeHandle_t corner : mesh.GetFaceVertices(face)) {
            const Vector2D texcoord = mesh.m_FaceVertices.GetValue<Vector2D>(0, corner);
            EXPECT_NEAR(texcoord.x, mesh.At(mesh.GetHalfEdgeVertex(corner)).x > 5 ? 0 : 1, 1e-5f);
            lowest = std::min(lowest, texcoord.y);
            highest = std::max(highest, texcoord.y);
        }
        // One wall takes 45 of 360 degrees, or 0.125. A wall across the place where the angle
        // starts again would span 0.875 if its corners were wrapped one by one.
        EXPECT_NEAR(highest - lowest, 0.125f, 1e-5f);
    }
}
