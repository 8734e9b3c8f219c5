/*
 * Tests subdivided mesh faces whose patches get displaced, stitched, textured, transformed, baked
 * and sampled. Each corner of a face has its own grid of points, so a point on a border is stored
 * in several patches that must be made to agree. Levels are set first, together with the streams
 * that hold the patches; then uneven heights are written, and stitching comes before any
 * comparison of borders. Expected counts follow from the level: at level 2 a corner has 3 x 3
 * points, at level 3 it has 5 x 5.
 */
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshraytrace.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/meshsubdivision.h"
#include "mathlib/tests/near.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

namespace {

struct SubdividedMesh : testing::Test {
    SubdividedMesh() {
        mesh = MakeGrid(2, 1);
        EnsureStandardStreams(mesh);
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "a");
    }
    void Subdivide(int first, int second) {
        // The guard lives until the function returns, so both levels and the streams made for them
        // belong to one change.
        const CPolygonMeshChangeGuard change(mesh, "Subdivide");
        SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[0], first);
        SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[1], second);
        EnsureSubdivisionStreams(mesh);
    }
    // Lifts every point by a height of its own.
    void Displace() {
        // Runs on across patches, giving 0.1 to 0.6, then 0, and again. Copies of a border point
        // thus tend to differ until they are stitched.
        int i = 0;
        for (const HalfEdgeHandle_t corner : FindHalfEdgesOfFaces(mesh, mesh.GetAllFaces())) {
            SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
            for (Vector& point : points) point.z = float(++i % 7) * 0.1f;
            SetDisplacedPatchPositions(mesh, corner, points);
        }
    }
    // Wherever two patches have a point, it is the same one.
    void ExpectNoCracks() {
        std::map<std::pair<int, int>, float> heights;
        for (const HalfEdgeHandle_t corner : FindHalfEdgesOfFaces(mesh, mesh.GetAllFaces()))
            for (const Vector& point : GetDisplacedPatchPositions(mesh, corner)) {
                // Height is left out of the key, and rounding to 1/64 absorbs float noise. Points
                // at level 3 are 1/8 apart, which is 8 steps, so neighbours never share a key.
                const std::pair place(int(std::round(point.x * 64)), int(std::round(point.y * 64)));
                // An existing entry is kept, so later copies are compared with the first height
                // found at that place.
                const auto [known, isNew] = heights.emplace(place, point.z);
                EXPECT_NEAR(known->second, point.z, 1e-5f) << point.x << " " << point.y;
            }
    }
    CTolmerPolyMesh mesh;
};

TEST_F(SubdividedMesh, PatchesMeetWithoutCracks) {
    Subdivide(2, 2);
    Displace();
    StitchSubdivisionPatches(mesh, mesh.GetAllFaces());
    ExpectNoCracks();
    // A surface flattened to 0 would have no cracks either, so some height must survive the
    // stitching.
    EXPECT_GT(mesh.GetDisplacedPatchBounds().m_vMaxBounds.z, 0.1f);
}

TEST_F(SubdividedMesh, AreFlatWhereNeighboursAre) {
    // Face 1 stays at level 0 and has no raised points to offer, so the shared edge at x = 1 must
    // come down to it.
    Subdivide(3, 0);
    Displace();
    StitchSubdivisionPatches(mesh, mesh.GetAllFaces());
    int onEdge = 0;
    for (const HalfEdgeHandle_t corner : mesh.Loop(mesh.GetAllFaces()[0]))
        for (const Vector& point : GetDisplacedPatchPositions(mesh, corner))
            if (std::abs(point.x - 1) < 1e-4f) {
                EXPECT_NEAR(point.z, 0, 1e-5f);
                ++onEdge;
            }
    // Two corners of face 0 reach the edge with 5 points each, the middle one in both, which makes
    // 9 distinct places. Without this count the loop could pass by finding nothing.
    EXPECT_GE(onEdge, 9);
}

TEST_F(SubdividedMesh, EditsFitAllThatIsAroundThem) {
    // This replaces the fixture's grid, so its streams have to be made anew.
    mesh = MakeGrid(3, 3);
    EnsureStandardStreams(mesh);
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    {
        const CPolygonMeshChangeGuard change(mesh, "Subdivide");
        // Levels go 1, 4, 3, 2 and repeat, e.g. 1 + 6 % 4 = 3 for i = 2, which mixes coarse and
        // fine faces.
        for (int i = 0; i < faces.Count(); ++i) SetFaceSubdivisionLevel(mesh, faces[i], 1 + i * 3 % 4);
        EnsureSubdivisionStreams(mesh);
    }
    Displace();
    StitchSubdivisionPatches(mesh, faces);
    for (const FaceHandle_t face : faces) {
        for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
            SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
            // Lifting the whole face tears it away from neighbours it was stitched to before.
            for (Vector& point : points) point.z += 1;
            SetDisplacedPatchPositions(mesh, corner, points);
        }
        // Stitching the edited face alone must give the same result as the pass over all faces
        // after it. That second pass also leaves the mesh whole for the next round.
        StitchSubdivisionPatches(mesh, std::array{face});
        const auto stitched = GetAllDisplacedPositions(mesh);
        StitchSubdivisionPatches(mesh, faces);
        const auto expected = GetAllDisplacedPositions(mesh);
        for (int i = 0; i < stitched.Count(); ++i)
            for (int k = 0; k < stitched[i].Count(); ++k)
                ASSERT_NEAR(stitched[i][k].z, expected[i][k].z, 1e-4f) << face.id << " " << i << " " << k;
    }
}

TEST_F(SubdividedMesh, TexturesFlowOverTheSurface) {
    Subdivide(3, 2);
    // Nothing is displaced here, so the points are still spread evenly over the flat grid and
    // their x and y can serve as expected coordinates.
    UpdatePatchTexcoordsOfFaces(mesh, mesh.GetAllFaces());
    const auto id = mesh.m_FaceVertexData.GetSubdivisionLayout().GetStreamBySemantic(SubdivisionSemantic::Texcoord);
    for (const HalfEdgeHandle_t corner : FindHalfEdgesOfFaces(mesh, mesh.GetAllFaces())) {
        const auto points = GetDisplacedPatchPositions(mesh, corner);
        const auto uvs =
            std::as_const(mesh.m_FaceVertexData).GetPatch<Vector2D>(id, mesh.GetFaceVertexDataIndex(corner));
        ASSERT_EQ(uvs.size(), points.size());
        for (size_t i = 0; i < uvs.size(); ++i) {
            EXPECT_NEAR(uvs[i].x, points[int(i)].x, 1e-5f); // as MakeGrid has them
            EXPECT_NEAR(uvs[i].y, points[int(i)].y, 1e-5f);
        }
    }
}

TEST_F(SubdividedMesh, DisplacedSurfacesMoveWithTheMesh) {
    Subdivide(2, 1);
    Displace();
    StitchSubdivisionPatches(mesh, mesh.GetAllFaces());
    const auto before = GetAllDisplacedPositions(mesh);
    matrix3x4_t matrix;
    // For example, (1, 0, 0.5) ends up at (5, 8, 8).
    MatrixInitialize(matrix, {5, 6, 7}, {0, 2, 0}, {-2, 0, 0}, {0, 0, 2}); // turned and twice as large
    ApplyTransform(mesh, matrix);
    const auto after = GetAllDisplacedPositions(mesh);
    for (int i = 0; i < before.Count(); ++i)
        for (int k = 0; k < before[i].Count(); ++k)
            EXPECT_LT((after[i][k] - matrix.TransformVector(before[i][k])).Length(), 1e-4f);
}

TEST_F(SubdividedMesh, BakesIntoOrdinaryFaces) {
    Subdivide(2, 0);
    const auto baked = BakeSubdivisionForFaces(mesh, std::array{mesh.GetAllFaces()[0]}, false);
    // Four corners at level 2 give 2 x 2 quads each.
    EXPECT_EQ(baked.Count(), 16);
    EXPECT_FALSE(mesh.HasSubdivisionLevels());
    EXPECT_EQ(FindFault(mesh), "");
    // This edge runs from the middle of the face to the next point, a quarter further, so it
    // exists only after baking.
    const HalfEdgeHandle_t inside = FindEdgeAt(mesh, {0.5f, 0.5f, 0}, {0.5f, 0.75f, 0});
    ASSERT_TRUE(inside);
    EXPECT_EQ(GetEdgeSmoothingMode(mesh, inside), uint32_t(MESH_EDGE_SOFT));
}

TEST_F(SubdividedMesh, IsSampledAtEveryPoint) {
    Subdivide(2, 0);
    const auto corners = [&](int face) { return FindHalfEdgesOfFaces(mesh, std::array{mesh.GetAllFaces()[face]}); };
    // Four corners with 9 points each, whereas a face at level 0 gives one sample per corner.
    EXPECT_EQ(CollectFaceVertexSamples(mesh, corners(0), g_MatrixIdentity).Count(), 36);
    EXPECT_EQ(CollectFaceVertexSamples(mesh, corners(1), g_MatrixIdentity).Count(), 4);
}

} // namespace
