/*
 * Builds hulls, meshes and preview geometry through g_pPhysics and checks the triangles that come
 * out. AppendTriangles turns a hull or mesh into a plain list of three corners per triangle, which
 * ExpectClosed or direct counts then judge. Each test needs its TestWorkspace before the first
 * call, and hands what it created back to DestroyHull or DestroyMesh.
 */
#include "iface/physics.h"

#include "iface/globals.h"
#include "modeldata/physicsaggregate.h"
#include "modeldata/shapetriangles.h"
#include "standin/testworkspace.h"
#include "standin_render/renderer.h"
#include "toolrender/toolmaterials.h"

#include <gtest/gtest.h>
#include <map>

namespace {

// Every edge has a triangle on both sides, and all of them look away from the middle.
void ExpectClosed(const ShapeTriangles_t& triangles) {
    // Goes up for a triangle that runs along an edge and down for one that runs against it, so a
    // closed surface ends at zero. Neighbours must have exactly equal corners, as the floats are
    // the key.
    std::map<std::array<float, 6>, int> edges;
    Vector middle;
    for (const Vector& p : triangles.positions) middle += p / float(triangles.positions.size());
    for (size_t i = 0; i < triangles.positions.size(); ++i) {
        const Vector &a = triangles.positions[i], &b = triangles.positions[i % 3 == 2 ? i - 2 : i + 1];
        ++edges[{a.x, a.y, a.z, b.x, b.y, b.z}];
        --edges[{b.x, b.y, b.z, a.x, a.y, a.z}];
        EXPECT_GT(DotProduct(triangles.normals[i], a - middle), 0);
    }
    for (const auto& [edge, count] : edges) EXPECT_EQ(count, 0);
}

TEST(StandInPhysics, HullsAreClosedHoweverManyPointsTheyHave) {
    const TestWorkspace workspace({});
    for (const int count : {0, 3, 8, 2000}) {
        std::vector<Vector> points; // on a ball
        for (int i = 0; i < count; ++i) {
            // The heights stay inside the ball, so the root below never gets a negative number:
            // with 8 points z goes from 0.875 to -0.875.
            const float z = 1 - 2 * (float(i) + 0.5f) / float(count), around = float(i) * 2.39996f;
            const float radius = std::sqrt(1 - z * z);
            points.push_back(Vector(radius * std::cos(around), radius * std::sin(around), z) * 50);
        }
        RnHull_t* hull = g_pPhysics->CreateHull(count, points.data());
        ASSERT_EQ(hull != nullptr, count > 3) << count;
        if (!hull) continue;
        ShapeTriangles_t triangles;
        AppendTriangles(triangles, *hull);
        EXPECT_GE(triangles.positions.size(), 3u * 8) << count;
        ExpectClosed(triangles);

        // With half the edges gone, only getting through the next call counts. What it appends
        // isn't looked at.
        hull->m_Edges.resize(hull->m_Edges.size() / 2); // damaged
        AppendTriangles(triangles, *hull);
        g_pPhysics->DestroyHull(hull);
    }
}

TEST(StandInPhysics, MeshesKeepTheTrianglesThatHaveCorners) {
    const TestWorkspace workspace({});
    const Vector points[] = {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}};
    // No triangle is usable: 4 is past the last point, 1 comes twice, and -1 is before the first.
    EXPECT_FALSE(g_pPhysics->CreateMesh(std::array{0, 1, 4, 0, 1, 1, -1, 2, 3}, points));
    RnMesh_t* mesh =
        g_pPhysics->CreateMesh(std::array{0, 1, 4, 0, 1, 2, 0, 2, 3}, points, std::array<uint8_t, 3>{7, 8, 9});
    ASSERT_TRUE(mesh);
    // The dropped triangle takes its material 7 with it.
    EXPECT_EQ(mesh->m_Materials, (CUtlVector<uint8_t>{8, 9}));
    ShapeTriangles_t triangles;
    AppendTriangles(triangles, *mesh);
    EXPECT_EQ(triangles.positions.size(), 6u);
    // Not of unit length: (2, 0, 0) cross (2, 2, 0) is (0, 0, 4).
    EXPECT_EQ(triangles.normals[0], Vector(0, 0, 4));
    std::vector<Vector> ends;
    AppendEdges(ends, *mesh);
    // Four sides and the shared diagonal, which counts once.
    EXPECT_EQ(ends.size(), 2u * 5);
    g_pPhysics->DestroyMesh(mesh);
}

TEST(StandInPhysics, ShowsTheShapesOfModelsWhereTheirBonesAre) {
    const StandInRenderer renderer;
    const TestWorkspace workspace({});
    KPhysXAggregateData_t model;
    CollisionPreviewMesh_t preview;
    EXPECT_FALSE(g_pPhysics->BuildCollisionPreviewMesh(model, false, {}, &preview));
    RnCapsule_t& capsule = model.m_parts.emplace_back().m_rnShape.m_capsules.emplace_back().m_Capsule;
    capsule.m_vCenter[1] = {0, 0, 10};
    capsule.m_flRadius = 3;
    model.m_bindPose.emplace_back().SetColumn(3, {100, 0, 0});
    ASSERT_TRUE(g_pPhysics->BuildCollisionPreviewMesh(model, false, {}, &preview));
    EXPECT_EQ(preview.indexCount, preview.indices->GetDesc().count);
    std::vector<ToolVertex_t> vertices(size_t(preview.vertices->GetDesc().count));
    std::memcpy(vertices.data(), preview.vertices->GetBytes().data(), vertices.size() * sizeof(ToolVertex_t));
    AABB_t bounds;
    for (const ToolVertex_t& vertex : vertices) bounds.AddPoint(vertex.position);
    EXPECT_EQ(preview.corners.size(), size_t(preview.indexCount));
    EXPECT_LT((bounds.m_vMinBounds - Vector(97, -3, -3)).Length(), 0.01f);
    EXPECT_LT((bounds.m_vMaxBounds - Vector(103, 3, 13)).Length(), 0.01f);
    matrix3x4_t bone;
    bone.SetColumn(3, {500, 0, 0});
    // A given bone replaces the bind pose: the least x is now 500 - 3 = 497 instead of 97.
    ASSERT_TRUE(g_pPhysics->BuildCollisionPreviewMesh(model, false, {&bone, 1}, &preview));
    EXPECT_GE(std::ranges::min(preview.corners, {}, &Vector::x).x, 496.9f);

    model.m_parts[0].m_nFlags = 16;
    EXPECT_FALSE(g_pPhysics->BuildCollisionPreviewMesh(model, true, {}, &preview)) << "it doesn't stand still";
}

} // namespace
