/*
 * Checks that simplifying triangle meshes by quadric error keeps shape, closed surfaces and
 * borders, and obeys its limits. MakeCube supplies closed test meshes, and flat or broken ones are
 * built in place. Simplify calls SimplifyTriangles with an error limit alone, while other tests
 * also pass limits for vertices and triangles or a measure. Signed volume and area expose losses
 * and flipped triangles.
 */
#include "meshprocessing/quadricsimplifier.h"

#include <gmock/gmock.h>
#include <map>

using testing::ElementsAre;

namespace {

// A cube from 0 to `size` whose sides are grids of size x size squares.
QuadricMesh_t MakeCube(int size) {
    QuadricMesh_t mesh;
    std::map<std::array<int, 3>, int> vertices;
    // Returns the index of the vertex at p and adds it if it is new. Looking up whole coordinates
    // makes neighbouring sides share the vertices on their common edge, without which the cube
    // wouldn't be closed.
    auto vertex = [&](std::array<int, 3> p) {
        auto [found, isNew] = vertices.try_emplace(p, mesh.positions.Count());
        if (isNew) mesh.positions.push_back({float(p[0]), float(p[1]), float(p[2])});
        return found->second;
    };
    for (int side = 0; side < 6; ++side)
        for (int u = 0; u < size; ++u)
            for (int v = 0; v < size; ++v) {
                // x is the axis across the side, and y and z follow it in cyclic order. Sides 0 to
                // 2 lie at 0, and 3 to 5 at size.
                int x = side % 3, y = (x + 1) % 3, z = (x + 2) % 3;
                std::array<int, 3> a, b, c, d;
                a[x] = b[x] = c[x] = d[x] = side < 3 ? 0 : size;
                a[y] = d[y] = u, b[y] = c[y] = u + 1;
                a[z] = b[z] = v, c[z] = d[z] = v + 1;
                // The sides at 0 face the other way, so their order is reversed to make them look
                // outwards too.
                if (side < 3) std::swap(b, d);
                mesh.indices.insert(mesh.indices.end(), {vertex(a), vertex(b), vertex(c)});
                mesh.indices.insert(mesh.indices.end(), {vertex(a), vertex(c), vertex(d)});
            }
    return mesh;
}

// Adds signed tetrahedra between the origin and each triangle. The sum is the volume if the mesh
// is closed and its triangles face outwards.
double Volume(const QuadricMesh_t& mesh) {
    double volume = 0;
    for (int i = 0; i < mesh.indices.Count(); i += 3) {
        const Vector &a = mesh.positions[mesh.indices[i]], &b = mesh.positions[mesh.indices[i + 1]],
                     &c = mesh.positions[mesh.indices[i + 2]];
        volume += DotProduct(a, CrossProduct(b, c)) / 6;
    }
    return volume;
}

int CountOpenEdges(const QuadricMesh_t& mesh) {
    std::map<std::pair<int, int>, int> uses;
    for (int i = 0; i < mesh.indices.Count(); ++i) {
        // The third corner of a triangle leads back to its first. Neighbours use an edge in
        // opposite directions and cancel out; an edge without a partner leaves +1 and -1, so it
        // counts twice.
        int a = mesh.indices[i], b = mesh.indices[i % 3 == 2 ? i - 2 : i + 1];
        ++uses[{a, b}], --uses[{b, a}];
    }
    return int(std::ranges::count_if(uses, [](auto& edge) { return edge.second != 0; }));
}

QuadricMesh_t Simplify(const QuadricMesh_t& mesh, double maxError) {
    return SimplifyTriangles(mesh.positions, mesh.indices, maxError);
}

} // namespace

TEST(QuadricSimplifier, AFineCubeBecomesAPlainOne) {
    QuadricMesh_t fine = MakeCube(64), plain = Simplify(fine, 1e-6);
    // 6 sides of 64 x 64 squares with 2 triangles each.
    EXPECT_EQ(fine.indices.Count() / 3, 49152);
    EXPECT_LE(plain.indices.Count() / 3, 48);
    EXPECT_EQ(CountOpenEdges(plain), 0);
    EXPECT_NEAR(Volume(plain), 64.0 * 64 * 64, 1);
}

TEST(QuadricSimplifier, PhysicsShapesKeepDentsByTheirArea) {
    QuadricMesh_t dented = MakeCube(4);
    for (Vector& p : dented.positions) {
        p *= 10;
        // The middle of the side at z = 0 moves 0.05 into the cube, which is now 40 wide.
        if (p == Vector(20, 20, 0)) p.z = 0.05f;
    }
    // The limit is a squared distance, so 0.1 is passed as 0.01. The dent's own square, 0.0025, is
    // below that and goes by the mean. Times the 300 of area around it, it is 0.75, between 0.01
    // and 1, which fits what Sum has to keep and drop.
    const auto keepsDent = [&](double error, QuadricMeasure measure) {
        const QuadricMesh_t simple =
            SimplifyTriangles(dented.positions, dented.indices, error * error, INT_MAX, INT_MAX, measure);
        return std::ranges::any_of(simple.positions, [](const Vector& p) { return p.z > 0.04f && p.z < 0.06f; });
    };
    EXPECT_TRUE(keepsDent(0.1, QuadricMeasure::Sum));
    EXPECT_FALSE(keepsDent(1, QuadricMeasure::Sum));
    EXPECT_FALSE(keepsDent(0.1, QuadricMeasure::Mean));
}

TEST(QuadricSimplifier, OpenBordersStay) {
    QuadricMesh_t mesh;
    for (int y = 0; y < 20; ++y)
        for (int x = 0; x < 20; ++x) mesh.positions.push_back({float(x), float(y), 0});
    for (int y = 1; y < 20; ++y)
        for (int x = 1; x < 20; ++x) {
            // d is the corner with the highest x and y of its square, and d - 21 is the one
            // opposite. Both triangles run counterclockwise seen from +Z.
            int d = y * 20 + x;
            mesh.indices.insert(mesh.indices.end(), {d - 21, d - 20, d, d - 21, d, d - 1});
        }
    QuadricMesh_t simple = Simplify(mesh, 0.01);
    EXPECT_LT(simple.indices.Count() / 3, 20);
    double area = 0;
    for (int i = 0; i < simple.indices.Count(); i += 3) {
        const Vector* p = simple.positions.data();
        const int* v = &simple.indices[i];
        // The area is signed, so a triangle that got folded over would reduce the sum. The 722
        // triangles start with 19 x 19 = 361.
        area += CrossProduct(p[v[1]] - p[v[0]], p[v[2]] - p[v[0]]).z / 2;
    }
    EXPECT_NEAR(area, 19 * 19, 0.1);
}

TEST(QuadricSimplifier, LargeMeshesGetSmallerWhateverItCosts) {
    QuadricMesh_t cube = MakeCube(8);
    EXPECT_EQ(Simplify(MakeCube(1), 1e-6).indices.Count(), 36) << "corners are no small error";
    // No error is below -1, so the merging here is driven by the limit on vertices or, in the next
    // call, on triangles.
    EXPECT_EQ(SimplifyTriangles(cube.positions, cube.indices, -1, 100).positions.Count(), 100);
    EXPECT_EQ(SimplifyTriangles(cube.positions, cube.indices, -1, INT_MAX, 10).indices.Count(), 30);
    // Three vertices can't enclose a volume, so the mesh must stop at a tetrahedron.
    EXPECT_EQ(SimplifyTriangles(cube.positions, cube.indices, -1, 3).positions.Count(), 4) << "a solid stays one";
}

TEST(QuadricSimplifier, BrokenTrianglesAndUnusedVerticesGo) {
    CUtlVector<Vector> positions{{9, 9, 9}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    // After one good triangle come one with a repeated vertex, one with an index past the end, one
    // with a negative index, and a lone index that completes no triangle.
    CUtlVector<int> indices{1, 2, 3, 1, 1, 2, 1, 2, 4, -1, 2, 3, 1};
    QuadricMesh_t result = SimplifyTriangles(positions, indices, 1);
    // Vertex 0 was never used and goes, so the indices 1, 2, 3 become 0, 1, 2.
    EXPECT_THAT(result.positions, ElementsAre(positions[1], positions[2], positions[3]));
    EXPECT_THAT(result.indices, ElementsAre(0, 1, 2));
}
