/*
 * Shoots vertical rays at small flat grids and checks which faces they hit. The cache has to be
 * updated before it is traced, and again after each change of the mesh, so the tests follow that
 * order and also look at what the update returns. Materials, hidden faces and displaced surfaces
 * are checked both through hits and through the triangles in the environment. The last test is
 * about triangle lists alone.
 */
#include "meshutils/meshraytracing.h"

#include "polygonmesh/subdivision.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

namespace {

Ray_t RayDown(float x, float y, float length = 10) {
    Ray_t ray;
    // Starts five units above the grid, so the default length of 10 meets the plane z = 0 at
    // fraction 0.5.
    ray.start = {x, y, 5};
    ray.delta = {0, 0, -length};
    return ray;
}

void SetFaceValue(CPolygonMesh& mesh, MeshSemantic semantic, FaceHandle_t face, int value) {
    // The stream may not exist yet, and the writer needs it.
    mesh.m_FaceData.FindOrCreateStream(semantic, MeshValueKind::Int);
    MeshStreamWriter<int>(mesh.m_FaceData, semantic).values[mesh.GetFaceDataIndex(face)] = value;
}

FaceHandle_t HitAt(const CMeshRayTracingCache& cache, float x, float y, const MeshRayOptions& options = {}) {
    const Ray_t ray = RayDown(x, y);
    const CUtlVector<MeshRayHit_t> hits = cache.TraceRays({&ray, 1}, options)[0];
    // A miss gives an empty handle, which tests as false.
    return hits.empty() ? FaceHandle_t{} : hits[0].face;
}

} // namespace

TEST(MeshRayTracing, HitsFaces) {
    const CPolygonMesh mesh = MakeGrid(3, 3);
    CMeshRayTracingCache cache;
    EXPECT_TRUE(cache.Update(&mesh));
    std::vector<Ray_t> rays;
    // The offsets 0.3 and 0.6 keep each ray away from the edges and both diagonals of its unit
    // square, so it can't hit two triangles at once.
    for (int i = 0; i < 9; ++i) rays.push_back(RayDown(float(i % 3) + 0.3f, float(i / 3) + 0.6f));
    // Three rays that must miss: one beside the grid, one that ends at z = 1 above it, and one
    // without length.
    rays.push_back(RayDown(8, 8));
    rays.push_back(RayDown(1, 1, 4));
    rays.push_back(RayDown(1, 1, 0));
    const CUtlVector<CUtlVector<MeshRayHit_t>> hits = cache.TraceRays(rays);
    for (int i = 0; i < 9; ++i) {
        ASSERT_EQ(hits[i].Count(), 1);
        EXPECT_NEAR(hits[i][0].fraction, 0.5f, 1e-5f);
        EXPECT_NEAR(hits[i][0].position.x, rays[i].start.x, 1e-5f);
        EXPECT_EQ(hits[i][0].normal, Vector(0, 0, 1));
        EXPECT_TRUE(
            mesh.FindHalfEdgeOfFaceAtVertex(FindVertexAt(mesh, {float(i % 3), float(i / 3), 0}), hits[i][0].face));
    }
    for (int i : {9, 10, 11}) EXPECT_TRUE(hits[i].empty()) << i;
    EXPECT_TRUE(cache.TraceRays({}).empty());
}

TEST(MeshRayTracing, FollowsTheMesh) {
    CPolygonMesh mesh = MakeGrid(2, 1);
    CMeshRayTracingCache cache;
    EXPECT_TRUE(cache.Update(&mesh));
    // Nothing has changed since the last build, so only force brings about another.
    EXPECT_FALSE(cache.Update(&mesh));
    EXPECT_TRUE(cache.Update(&mesh, {}, true));
    for (Vector& position : MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values)
        position.x += 10;
    EXPECT_TRUE(cache.Update(&mesh));
    EXPECT_FALSE(HitAt(cache, 0.5f, 0.5f));
    EXPECT_TRUE(HitAt(cache, 10.5f, 0.5f));
    RemoveFace(mesh, HitAt(cache, 10.5f, 0.5f), true);
    EXPECT_TRUE(cache.Update(&mesh));
    EXPECT_FALSE(HitAt(cache, 10.5f, 0.5f));
    // Emptying isn't reported as a build. The face at 11.5 was never removed from the mesh, so
    // missing it below shows that the triangles are gone.
    EXPECT_FALSE(cache.Update(nullptr));
    EXPECT_FALSE(HitAt(cache, 11.5f, 0.5f));
}

TEST(MeshRayTracing, LeavesOutWhatIsHidden) {
    CPolygonMesh mesh = MakeGrid(3, 1);
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    mesh.SetMaterialCount(2);
    mesh.SetMaterialFlags(1, 4);
    // Three ways to be marked: the first face is hidden itself, the second has a material that is
    // hidden, and the third only carries the bit that becomes a triangle flag.
    SetFaceValue(mesh, MeshSemantic::Flags, faces[0], 1);
    SetFaceValue(mesh, MeshSemantic::MaterialIndex, faces[1], 1);
    SetFaceValue(mesh, MeshSemantic::Flags, faces[2], 4);
    const MeshRayTracingMaterial_t materials[] = {{7, 0x100}, {8, 0}};
    CMeshRayTracingCache cache;
    cache.Update(&mesh, materials);
    EXPECT_FALSE(HitAt(cache, 0.5f, 0.5f));
    EXPECT_FALSE(HitAt(cache, 1.5f, 0.5f));
    // Triangles of hidden materials are built and merely skipped when tracing, so an option can
    // bring them back.
    EXPECT_EQ(HitAt(cache, 1.5f, 0.5f, {.includeHiddenMaterials = true}), faces[1]);
    EXPECT_EQ(HitAt(cache, 2.5f, 0.5f), faces[2]);
    // The third face has material 0, whose flag 0x100 its triangles take over beside the one from
    // the face, so either excludes it.
    EXPECT_FALSE(HitAt(cache, 2.5f, 0.5f, {.excludeFlags = 0x100}));
    EXPECT_FALSE(HitAt(cache, 2.5f, 0.5f, {.excludeFlags = RTTRI_MESH_FACE_FLAG4}));
    // Two triangles each for the second and third face. The hidden first face adds none, or there
    // would be six values.
    EXPECT_THAT(cache.GetEnvironment().m_TriangleUserValues, testing::UnorderedElementsAre(8, 8, 7, 7));

    cache.SetColor({255, 0, 0, 255});
    EXPECT_THAT(cache.GetEnvironment().m_TriangleColors, testing::Each(Vector(1, 0, 0)));
}

TEST(MeshRayTracing, HitsTheDisplacedSurface) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    const FaceHandle_t face = mesh.GetAllFaces()[0];
    SetFaceSubdivisionLevel(mesh, face, 3);
    mesh.m_FaceVertexData.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector);
    for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
        mesh.m_FaceVertexData.GetOrCreatePatch<Vector>(
            mesh.m_FaceVertexData.GetSubdivisionLayout().GetStreamBySemantic(SubdivisionSemantic::Displacement),
            mesh.GetFaceVertexDataIndex(corner));
        CUtlVector<Vector> lifted;
        // Raises all points of each corner's patch alike, so the surface stays flat and moves from
        // z = 0 to z = 2.
        for (const Vector& point : GetDisplacedPatchPositions(mesh, corner)) lifted.push_back(point + Vector(0, 0, 2));
        ASSERT_TRUE(SetDisplacedPatchPositions(mesh, corner, lifted));
    }
    CMeshRayTracingCache cache;
    cache.Update(&mesh);
    // Each of the four corners has a patch of 16 squares with two triangles, 128 in all.
    EXPECT_EQ(cache.GetEnvironment().m_Triangles.Count(), 4 * 2 * 16);
    const Ray_t ray = RayDown(0.4f, 0.3f);
    const CUtlVector<MeshRayHit_t> hits = cache.TraceRays({&ray, 1}, {.allHits = true})[0];
    // All hits were asked for, so a single one shows that the undisplaced face isn't there as
    // well.
    ASSERT_EQ(hits.Count(), 1);
    EXPECT_NEAR(hits[0].position.z, 2, 1e-5f);
    EXPECT_EQ(hits[0].face, face);
}

TEST(TriangleBoundary, HasTheEdgesOfOneTriangle) {
    // Edges keep their order round the triangle, and only the two indices within a pair are
    // sorted: 5 to 3 becomes 3, 5.
    EXPECT_THAT(FindBoundaryEdgesOfTriangles(std::array{5u, 3u, 4u}), testing::ElementsAre(3, 5, 3, 4, 4, 5));
    // Both triangles use the edge between 1 and 2, in opposite directions, so it drops out and
    // four edges remain.
    EXPECT_THAT(FindBoundaryEdgesOfTriangles(std::array{0u, 1u, 2u, 2u, 1u, 3u}),
                testing::ElementsAre(0, 1, 0, 2, 1, 3, 2, 3));
}
