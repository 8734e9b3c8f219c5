// Triangles, instances and queries of a ray-tracing environment.

#include "raytrace/raytrace.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

constexpr Vector WHITE{1, 1, 1};

// A square across the X axis, from -1 to 1; its normal looks along the axis.
void AddSquare(RayTracingEnvironment& scene, float x, uint16_t flags = 0, uint64_t userValue = 0) {
    // The corners run from Y towards Z, so the cross product points along +X. The n-th square of a
    // scene, counted from 0, gets the triangles 2n and 2n + 1, split along the diagonal y = z; the
    // first of them has y >= z.
    Vector a(x, -1, -1), b(x, 1, -1), c(x, 1, 1), d(x, -1, 1);
    scene.AddTriangle(0, a, b, c, WHITE, flags, userValue);
    scene.AddTriangle(0, a, c, d, WHITE, flags, userValue);
}

// The batch is a copy, so the caller's options can be used again. A single ray does not fill a
// bucket: without the flush, `hit` would stay untouched.
RayHit Trace(const RayTracingEnvironment& scene, const Vector& start, const Vector& end, RayTracingBatch batch = {}) {
    RayHit hit;
    scene.AddRayToBatch(batch, start, end, &hit);
    scene.FlushRayBatch(batch);
    return hit;
}

// How far a ray along X gets that starts at 0.
float Distance(const RayTracingEnvironment& scene, RayTracingBatch batch = {}, float y = 0.5f) {
    // With y above z the default ray keeps off the diagonal of the squares and meets their first
    // triangle. A miss gives -1.
    RayHit hit = Trace(scene, {0, y, 0.25f}, {100, y, 0.25f}, batch);
    return hit.IsHit() ? hit.distance : -1;
}

matrix3x4_t Place(const Vector& position, const Vector& scale = {1, 1, 1}) {
    matrix3x4_t matrix;
    // A point p lands at p * scale + position; the other elements stay as the constructor leaves
    // them.
    for (int i = 0; i < 3; ++i) matrix[i][i] = scale[i], matrix[i][3] = position[i];
    return matrix;
}

} // namespace

TEST(RayTracingEnvironment, HitsTellTheTriangle) {
    RayTracingEnvironment scene;
    EXPECT_FALSE(Trace(scene, {}, {100, 0, 0}).IsHit());
    scene.m_nFlags = RTENV_VERTEX_UVS;
    int triangle = scene.AddTriangle(7, {5, 0, 0}, {5, 4, 0}, {5, 0, 4}, WHITE, 0, 99);
    scene.SetTriangleUVs(triangle, {0, 0}, {1, 0}, {0, 1});
    scene.SetupAccelerationStructure();

    // At (5, 1, 2) the second corner weighs 1/4 for y and the third 2/4 for z, which leaves 1/4
    // for the first.
    RayHit hit = Trace(scene, {0, 1, 2}, {5, 1, 2});
    ASSERT_TRUE(hit.IsHit()) << "the end belongs to the ray";
    EXPECT_EQ(hit.triangle, triangle);
    EXPECT_EQ(scene.m_Triangles[hit.triangle].id, 7);
    EXPECT_EQ(hit.userValue, 99u);
    EXPECT_FLOAT_EQ(hit.distance, 5);
    EXPECT_EQ(hit.normal, Vector(1, 0, 0));
    EXPECT_FLOAT_EQ(hit.weight0, 0.25f);
    EXPECT_FLOAT_EQ(hit.weight1, 0.25f);
    // Three ways to miss: the ray ends too early, starts behind the triangle, or has no length
    // although it lies on it.
    EXPECT_FALSE(Trace(scene, {0, 1, 2}, {4.9f, 1, 2}).IsHit());
    EXPECT_FALSE(Trace(scene, {6, 1, 2}, {9, 1, 2}).IsHit());
    EXPECT_FALSE(Trace(scene, {5, 1, 2}, {5, 1, 2}).IsHit());
}

TEST(RayTracingEnvironment, QueriesLeaveOutSidesAndFlags) {
    RayTracingEnvironment scene;
    scene.m_nFlags = 0x400;
    AddSquare(scene, 1, 0x20);
    AddSquare(scene, 2);
    AddSquare(scene, 3, RTTRI_TWO_SIDED);
    scene.SetupAccelerationStructure();
    EXPECT_FLOAT_EQ(Distance(scene), 1);
    // One common bit is enough: 0x20 hides the first square although the other bit of the mask is
    // not set there.
    EXPECT_FLOAT_EQ(Distance(scene, {.excludeFlags = 0x21}), 2);
    // This bit is the environment's own, so all of its triangles vanish at once.
    EXPECT_FLOAT_EQ(Distance(scene, {.excludeFlags = 0x400}), -1);
    // The ray runs along the normals, so it meets the backs.
    EXPECT_FLOAT_EQ(Distance(scene, {.cull = RayCull::Front}), 1);
    // Rays pass through the backs at 1 and 2; the square at 3 is two-sided and stops them all the
    // same.
    EXPECT_FLOAT_EQ(Distance(scene, {.cull = RayCull::Back}), 3);
}

TEST(RayTracingEnvironment, AFilterTakesHitsBack) {
    struct Filter : ITriangleHitFilter {
        bool FilterHits(const RayTracingTriangle_t&, const RayPacket4&, int32_t isHit[4], const float[3][4],
                        int triangleIndex) override {
            // The rays meet the triangles 0, 2 and 4. At 0 the return value takes back all hits.
            // At 2 only ray 2 loses its hit and goes on to the square at 3, where no filter is
            // asked; the others stay at 2.
            isHit[2] = 0;
            return triangleIndex < 2;
        }
    } filter;
    RayTracingEnvironment scene;
    for (float x : {1, 2, 3}) AddSquare(scene, x, x < 3 ? RTTRI_HIT_FILTER : 0);
    scene.SetupAccelerationStructure();
    RayPacket4 rays;
    for (int i = 0; i < 4; ++i) rays.SetRay(i, {0, 0.5f, 0.25f}, {1, 0, 0});
    RayPacketResult result;
    scene.TraceRayPacket(rays, result, {.hitFilter = &filter});
    EXPECT_THAT(result.distance, ElementsAre(2, 2, 3, 2));
}

TEST(RayTracingEnvironment, AFilterSeesTheRaysWhereTheTriangleIs) {
    struct Filter : ITriangleHitFilter {
        Vector origin;
        bool FilterHits(const RayTracingTriangle_t&, const RayPacket4& rays, int32_t[4], const float[3][4],
                        int) override {
            origin = {rays.origin[0][0], rays.origin[1][0], rays.origin[2][0]};
            return false;
        }
    } filter;
    RayTracingEnvironment scene, child;
    AddSquare(child, 0, RTTRI_HIT_FILTER);
    child.SetupAccelerationStructure();
    matrix3x4_t far;
    // The ray starts at 990, which is 990 - 1000 = -10 inside the child. The filter must see that
    // origin, while the distance of 10 is the same in both places.
    far.m[0][3] = 1000;
    scene.AddInstance(&child, far);
    scene.SetupAccelerationStructure();
    RayPacket4 rays;
    for (int i = 0; i < 4; ++i) rays.SetRay(i, {990, 0.5f, 0.25f}, {1, 0, 0});
    RayPacketResult result;
    scene.TraceRayPacket(rays, result, {.hitFilter = &filter});
    EXPECT_EQ(result.distance[0], 10);
    EXPECT_EQ(filter.origin, Vector(-10, 0.5f, 0.25f));
}

TEST(RayTracingEnvironment, AllHitsComeInOrderAndOnce) {
    RayTracingEnvironment scene, child;
    // Added from far to near, so that the order of the indices cannot pass for that of the
    // distances.
    for (int i = 0; i < 40; ++i) AddSquare(scene, float(40 - i)); // crossed by many leaves
    scene.AddTriangle(0, {0.5f, -50, -50}, {0.5f, 50, -50}, {0.5f, 0, 90}, WHITE);
    AddSquare(child, 10.5f);
    child.SetupAccelerationStructure();
    scene.AddInstance(&child, {});
    scene.SetupAccelerationStructure();

    // One ray of each kind: forth, back, across, and away from everything.
    RayPacket4 rays;
    rays.SetRay(0, {0, 0.5f, 0.25f}, {1, 0, 0});
    rays.SetRay(1, {100, 0.5f, 0.25f}, {-1, 0, 0});
    // Its height is 3 - 0.05x: it crosses the big triangle at 0.5, passes above the squares and
    // comes down to y = 1, their edge, just at the last one at 40. That makes two hits.
    rays.SetRay(2, {0, 3, 0}, VectorNormalized({1, -0.05f, 0}));
    rays.SetRay(3, {-1, 0, 0}, {-1, 0, 0});
    RayPacketHitList hits;
    // The second round uses the same list again, and its counts must not add up with those of the
    // first.
    for (int repeat = 0; repeat < 2; ++repeat) {
        scene.TraceRayPacketAllHits(rays, hits);
        hits.BuildLaneLists();
        ASSERT_EQ(hits.m_Lanes[0].Count(), 42);
        // Strictly rising distances also rule out a triangle that is reported twice. The 42 hits
        // are 40 squares, the big triangle and the child's square, which comes after 0.5 and 1 to
        // 10, thus at entry 11.
        for (int i = 1; i < 42; ++i) EXPECT_LT(hits.m_Lanes[0][i - 1].distance, hits.m_Lanes[0][i].distance);
        EXPECT_EQ(hits.m_Lanes[0][11].environment, &child);
        EXPECT_EQ(hits.m_Lanes[1].Count(), 42);
        EXPECT_FLOAT_EQ(hits.m_Lanes[1][0].distance, 60);
        EXPECT_EQ(hits.m_Lanes[2].Count(), 2);
        EXPECT_EQ(hits.m_Lanes[3].Count(), 0);
    }
}

TEST(RayTracingEnvironment, NestedInstancesMoveAndScale) {
    RayTracingEnvironment leaf, branch, tree;
    AddSquare(leaf, 1, 0, 5);
    leaf.SetupAccelerationStructure();
    branch.AddInstance(&leaf, Place({1, 0, 0}, {2, 2, 2})); // the square is at 3 and reaches to 2
    // This one ends up at (50 + 1) * 3 + 10 = 163, out of reach for rays that end at 100.
    RayTracingInstance_t* twig = branch.AddInstance(&leaf, Place({50, 0, 0}));
    RayTracingInstance_t* whole = tree.AddInstance(&branch, Place({10, 0, 0}, {3, 3, 3}), 8);
    // The branch was not built on its own, so this call has to do it. The next one finds nothing
    // changed.
    EXPECT_TRUE(tree.UpdateAccelerationStructure());
    EXPECT_FALSE(tree.UpdateAccelerationStructure());
    // From the leaf outwards, x goes 1, 1 * 2 + 1 = 3, 3 * 3 + 10 = 19. The half width of 1 grows
    // to 2 and then 6, hence the probes at 5.9 and 6.1.
    EXPECT_FLOAT_EQ(Distance(tree), 19);
    EXPECT_FLOAT_EQ(Distance(tree, {}, 5.9f), 19);
    EXPECT_FLOAT_EQ(Distance(tree, {}, 6.1f), -1);

    twig->m_RemapFrom = {5}, twig->m_RemapTo = {6};
    whole->m_RemapFrom = {5}, whole->m_RemapTo = {7};
    // The twig's square moves to 1 * 2 - 1 = 1 in the branch and 1 * 3 + 10 = 13 in the tree. The
    // change is made one level down, yet the outermost update must notice it.
    branch.SetInstanceTransform(twig, Place({-1, 0, 0}, {2, 1, 1}));
    EXPECT_TRUE(tree.UpdateAccelerationStructure());
    // The second ray starts behind the twig's square and meets the other one at 19. Both instances
    // around the near hit replace the value 5, and the innermost wins with 6.
    RayHit near = Trace(tree, {0, 0, 0}, {100, 0, 0}), far = Trace(tree, {15, 0, 0}, {100, 0, 0});
    EXPECT_FLOAT_EQ(near.distance, 13);
    EXPECT_EQ(near.instance, twig);
    EXPECT_EQ(near.environment, &leaf);
    EXPECT_EQ(near.userValue, 6u);
    EXPECT_FLOAT_EQ(far.distance, 4);
    EXPECT_EQ(far.userValue, 7u) << "an instance without its own values takes those around it";
    // The box has to shrink as well: before the move it reached to 163.
    EXPECT_FLOAT_EQ(tree.m_vecMaxBound.x, 19);

    branch.RemoveInstance(twig);
    EXPECT_TRUE(tree.UpdateAccelerationStructure());
    EXPECT_FLOAT_EQ(Distance(tree), 19);
}

TEST(RayTracingEnvironment, NormalsOfStretchedInstancesStayUpright) {
    RayTracingEnvironment child, scene;
    child.AddTriangle(0, {0, -1, 0}, {1, 0, 1}, {0, 1, 0}, WHITE); // rises along X
    child.SetupAccelerationStructure();
    scene.AddInstance(&child, Place({}, {2, 1, 1}));
    scene.UpdateAccelerationStructure();
    RayHit hit = Trace(scene, {0.5f, 0, 5}, {0.5f, 0, -5});
    ASSERT_TRUE(hit.IsHit());
    // The slope (1, 0, 1) is stretched to (2, 0, 1). Moving the normal (-1, 0, 1) like a point
    // would give (-2, 0, 1), no longer at a right angle to it; dividing by the scale gives (-0.5,
    // 0, 1), which is.
    EXPECT_NEAR(DotProduct(hit.normal, Vector(2, 0, 1)), 0, 1e-6f);
    EXPECT_NEAR(hit.normal.Length(), 1, 1e-6f);
}

TEST(RayTracingEnvironment, NothingIsPlacedInItself) {
    RayTracingEnvironment a, b, c;
    ASSERT_TRUE(a.AddInstance(&b, {}));
    ASSERT_TRUE(b.AddInstance(&c, {}));
    EXPECT_FALSE(a.AddInstance(&a, {}));
    // The cycle is indirect here: a holds b, and b holds c.
    EXPECT_FALSE(c.AddInstance(&a, {}));
    EXPECT_TRUE(a.AddInstance(&c, {})) << "several times is no cycle";
    EXPECT_TRUE(a.UpdateAccelerationStructure());
}

TEST(RayTracingEnvironment, EitherSideOfAnInstanceMayGoFirst) {
    RayTracingEnvironment scene;
    RayTracingInstance_t* orphan;
    {
        RayTracingEnvironment child;
        AddSquare(child, 4);
        child.SetupAccelerationStructure();
        {
            RayTracingEnvironment shortLived;
            shortLived.AddInstance(&child, {});
        }
        // The short-lived parent is gone by now; had its destructor not signed it off from the
        // child, this would reach into a dead object.
        child.SetupAccelerationStructure(); // tells all that it is placed in
        RayTracingInstance_t* others[3];
        for (auto& other : others) other = scene.AddInstance(&child, Place({1, 0, 0}));
        orphan = scene.AddInstance(&child, {});
        // Instances of one child in one owner are linked, so these removals unlink an inner one
        // and then the first, from which the others are found.
        for (const int i : {1, 0}) scene.RemoveInstance(others[i]); // from the middle, and the oldest
        scene.UpdateAccelerationStructure();
        EXPECT_FLOAT_EQ(Distance(scene), 4);
        scene.RemoveInstance(others[2]);
    }
    // The child died while still placed here. Rays must pass by the orphan even before the next
    // update, which then reports the loss as a change.
    EXPECT_FLOAT_EQ(Distance(scene), -1);
    EXPECT_TRUE(scene.UpdateAccelerationStructure());
    scene.RemoveInstance(orphan);
    EXPECT_TRUE(scene.Instances().IsEmpty());
}

TEST(RayTracingEnvironment, FlattenedInstancesAreNotHit) {
    RayTracingEnvironment child, scene;
    AddSquare(child, 4);
    child.SetupAccelerationStructure();
    // A scale of 0 has no inverse to bring rays into the child, and the NAN below gives a box
    // without a position.
    scene.AddInstance(&child, Place({}, {1, 1, 0}));
    scene.AddInstance(&child, Place({NAN, 0, 0}));
    scene.UpdateAccelerationStructure();
    EXPECT_FLOAT_EQ(Distance(scene), -1);
}

TEST(RayTracingEnvironment, RebuildingKeepsWhatIsThere) {
    RayTracingEnvironment scene;
    scene.m_nFlags = RTENV_VERTEX_UVS;
    for (int i = 0; i < 50; ++i) AddSquare(scene, float(i + 10), 0, i);
    scene.SetupAccelerationStructure();
    scene.AddTriangle(1, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {}, 0, 1); // no area
    scene.AddTriangle(2, {NAN, 0, 0}, {2, 0, 0}, {3, 1, 0}, {}, 0, 2);
    // Of the new indices 100 to 102 the build drops the first two, so this triangle moves to 100.
    // Its colour, user value and UVs must move along; the UVs then start at 3 * 100, with the
    // third at 302. `last` is outdated after the build.
    int last = scene.AddTriangle(3, {5, -9, -9}, {5, 9, -9}, {5, 0, 9}, {0, 1, 0}, 0, 3);
    scene.SetTriangleUVs(last, {1, 2}, {3, 4}, {5, 6});
    scene.SetupAccelerationStructure();

    EXPECT_EQ(scene.m_Triangles.Count(), 101);
    RayHit hit = Trace(scene, {0, 0, 0}, {100, 0, 0});
    EXPECT_EQ(hit.triangle, 100);
    EXPECT_EQ(hit.userValue, 3u);
    EXPECT_EQ(scene.m_TriangleColors[100], Vector(0, 1, 0));
    EXPECT_EQ(scene.m_VertexUVs[302], Vector2D(5, 6));
    // The old squares are still found from both ends: 10 - 6 = 4 and 100 - 59 = 41.
    EXPECT_FLOAT_EQ(Trace(scene, {6, 0.5f, 0}, {100, 0.5f, 0}).distance, 4);
    EXPECT_FLOAT_EQ(Trace(scene, {100, 0.5f, 0}, {0, 0.5f, 0}).distance, 41);

    scene.ClearTriangles();
    AddSquare(scene, 7);
    scene.SetupAccelerationStructure();
    EXPECT_FLOAT_EQ(Distance(scene), 7);
    // The bounds must forget the cleared triangles, which reached to 59.
    EXPECT_EQ(scene.m_vecMaxBound, Vector(7, 1, 1));
}

TEST(RayTracingEnvironment, BoxesFindWhatTheyTouch) {
    RayTracingEnvironment scene;
    for (int i = 0; i < 50; ++i) AddSquare(scene, float(i), i == 12 ? 0x40 : 0);
    scene.SetupAccelerationStructure();
    CUtlVector<int> found;
    // The planes at 10 and 12 only touch the box, which counts, but the flag removes the one at
    // 12. The box crosses the diagonal, so both triangles of the squares 10 and 11 are found.
    scene.GetTrianglesInBox(found, {10, -0.1f, -0.3f}, {12, 0.1f, 0.2f}, 0x40);
    EXPECT_THAT(found, ElementsAre(20, 21, 22, 23));
    found.clear();
    scene.GetTrianglesInBox(found, {10.5f, 0.8f, -0.9f}, {11, 0.9f, -0.8f});
    EXPECT_THAT(found, ElementsAre(22)) << "the box of the other triangle is not enough";
}
