/*
 * Builds surfaces around triangle shapes and measures them, and tests the combining of ray
 * crossings on its own. Shapes are added to a builder over the cube from -1 to 1, the first as
 * solid and later ones united with it or cut out of it, and the resulting quads are judged by
 * being closed and by their volume. Crossings are written as short strings, which one helper
 * parses and another prints, so that whole lists can be compared as text.
 */
#include "meshutils/isosurface.h"

#include "meshutils/isosurface_rays.h"
#include "raytrace/raytrace.h"

#include <gmock/gmock.h>
#include <map>

namespace {

void AddTriangles(RayTracingEnvironment& shape, std::span<const Vector> corners) {
    for (size_t i = 0; i < corners.size(); i += 3) shape.AddTriangle(0, corners[i], corners[i + 1], corners[i + 2], {});
}

void AddBox(RayTracingEnvironment& shape, const Vector& mins, const Vector& maxs) {
    for (int axis = 0; axis < 3; ++axis)
        for (bool top : {false, true}) {
            Vector a = mins, u, v;
            // The three axes follow each other cyclically, so u x v points along +axis, as y x z
            // gives x. That is outwards for the upper face; the lower one swaps u and v to turn
            // its triangles round.
            const int uAxis = (axis + 1) % 3, vAxis = (axis + 2) % 3;
            if (top) a[axis] = maxs[axis];
            u[uAxis] = maxs[uAxis] - mins[uAxis];
            v[vAxis] = maxs[vAxis] - mins[vAxis];
            if (!top) std::swap(u, v);
            AddTriangles(shape, std::array{a, a + u, a + u + v, a, a + u + v, a + v});
        }
}

void AddSphere(RayTracingEnvironment& shape, const Vector& center, float radius) {
    constexpr int kRings = 48;
    auto At = [&](int ring, int i) {
        // Both angles use the same divisor: ring runs over half a turn from the lower pole to the
        // upper, and i over 96 steps of it, a whole turn. At each pole two corners of the quad
        // coincide, so one of its two triangles has no area there.
        const float a = 3.14159265f * float(ring) / kRings, b = 3.14159265f * float(i) / kRings;
        return center + radius * Vector(std::sin(a) * std::cos(b), std::sin(a) * std::sin(b), -std::cos(a));
    };
    for (int ring = 0; ring < kRings; ++ring)
        for (int i = 0; i < 2 * kRings; ++i) {
            const Vector a = At(ring, i), b = At(ring, i + 1), c = At(ring + 1, i + 1), d = At(ring + 1, i);
            AddTriangles(shape, std::array{a, b, c, a, c, d});
        }
}

// Every edge has one quad on each side, which run along it in opposite directions.
bool IsClosed(const IsosurfaceMesh& mesh) {
    std::map<std::pair<int, int>, int> edges;
    for (const IsosurfaceQuad_t& quad : mesh.quads) {
        if (quad.vertexCount != 4) return false;
        for (int i = 0; i < 4; ++i) ++edges[{quad.vertices[i], quad.vertices[(i + 1) % 4]}];
    }
    // Compares counts instead of asking for exactly one, so an edge where four quads meet also
    // passes if the directions balance. A mesh without quads counts as closed.
    return std::ranges::all_of(edges, [&](const auto& edge) {
        auto opposite = edges.find({edge.first.second, edge.first.first});
        return opposite != edges.end() && opposite->second == edge.second;
    });
}

float VolumeOf(const IsosurfaceMesh& mesh) {
    float volume = 0;
    for (const IsosurfaceQuad_t& quad : mesh.quads) {
        auto At = [&](int i) { return mesh.vertices[quad.vertices[i]].position; };
        // Splits the quad into the triangles 0 1 2 and 0 2 3 and adds the signed volume of the
        // tetrahedron that each forms with the origin. The sum is positive only if the quads face
        // outwards on the whole, so the expected volumes check the winding too.
        for (int i : {1, 2}) volume += DotProduct(At(0), CrossProduct(At(i), At(i + 1))) / 6;
    }
    return volume;
}

IsosurfaceMesh Build(int resolution, std::initializer_list<const RayTracingEnvironment*> shapes, bool subtract = false,
                     bool blocky = false) {
    CIsosurfaceBuilder volume(resolution, {-1, -1, -1}, {1, 1, 1});
    // Only shapes after the first are subtracted. They are told apart by address, so the first
    // shape can't be listed again to cut itself away.
    for (const RayTracingEnvironment* shape : shapes) volume.AddShape(*shape, subtract && shape != *shapes.begin());
    return volume.BuildMesh(blocky);
}

struct Shapes {
    RayTracingEnvironment sphere, box, corner, offset, even;
    Shapes() {
        AddSphere(sphere, {}, 0.8f);
        AddBox(box, {-0.45f, -0.45f, -0.45f}, {0.45f, 0.45f, 0.45f});
        AddBox(corner, {0.05f, 0.05f, 0.05f}, {0.85f, 0.85f, 0.85f});
        AddBox(offset, {0.2f, -0.6f, -0.6f}, {0.9f, 0.6f, 0.6f});
        AddBox(even, {-0.5f, -0.5f, -0.5f}, {0.5f, 0.5f, 0.5f});
        // Comes after all triangles have been added, since the structure is built from them.
        for (RayTracingEnvironment* shape : {&sphere, &box, &corner, &offset, &even})
            shape->SetupAccelerationStructure();
    }
};

std::string Describe(const IsosurfaceCrossings& crossings) {
    std::string text;
    for (const IsosurfaceCrossing_t& c : crossings)
        text += (c.IsExit(0) ? 'x' : 'e') + std::to_string(int(std::lround(c.t * 10)));
    return text;
}

// "e2x8" enters at 0.2 and exits at 0.8.
IsosurfaceCrossings Crossings(std::string_view text) {
    // The rays run along axis 0, so a surface facing +x is an exit and one facing -x an entry.
    IsosurfaceCrossings crossings;
    for (size_t i = 0; i < text.size(); i += 2)
        crossings.push_back({float(text[i + 1] - '0') / 10, {text[i] == 'x' ? 1.0f : -1.0f, 0, 0}});
    return crossings;
}

} // namespace

TEST(Isosurface, WrapsShapesInClosedSurfaces) {
    const Shapes s;
    struct Case {
        const char* name;
        IsosurfaceMesh mesh;
        float volume, tolerance;
    };
    // The boxes have sides of 0.9 and 0.8, hence 0.729 and 0.512, and overlap from 0.05 to 0.45 on
    // each axis, hence 0.064. With 16 cells of 0.125, the faces of the even box at 0.5 fall
    // exactly on lattice planes.
    const Case cases[] = {
        {"sphere", Build(16, {&s.sphere}), 2.09f, 0.03f},
        {"fine sphere", Build(48, {&s.sphere}), 2.14f, 0.02f},
        {"blocky sphere", Build(16, {&s.sphere}, false, true), 2.14f, 0.1f},
        {"box", Build(20, {&s.box}), 0.729f, 0.05f},
        {"box in planes of the lattice", Build(16, {&s.even}), 1, 0.01f},
        {"two boxes", Build(20, {&s.box, &s.corner}), 0.729f + 0.512f - 0.064f, 0.08f},
        {"a box without another", Build(20, {&s.box, &s.corner}, true), 0.729f - 0.064f, 0.05f},
        {"a sphere without a box", Build(32, {&s.sphere, &s.offset}, true), 1.53f, 0.08f},
        {"nothing", Build(16, {}), 0, 0},
    };
    for (const Case& c : cases) {
        EXPECT_TRUE(IsClosed(c.mesh)) << c.name;
        EXPECT_NEAR(VolumeOf(c.mesh), c.volume, c.tolerance) << c.name;
    }
    // Relies on the plain sphere being the first case.
    for (const IsosurfaceVertex_t& vertex : cases[0].mesh.vertices) {
        EXPECT_NEAR(vertex.position.Length(), 0.8f, 0.05f);
        EXPECT_GT(DotProduct(vertex.normal, VectorNormalized(vertex.position)), 0.95f);
    }
}

TEST(Isosurface, ShowsHowItCameAbout) {
    const Shapes s;
    CIsosurfaceBuilder volume(4, {-1, -1, -1}, {1, 1, 1});
    volume.AddShape(s.box);
    // Four cells of 0.5 put rays at -1, -0.5, 0, 0.5 and 1 in x and y. The box ends at 0.45, so
    // only the ray through the middle meets it.
    CUtlVector<CIsosurfaceBuilder::Line> segments = volume.GetSolidSegments(2);
    ASSERT_EQ(segments.Count(), 1) << "of 5 x 5 rays";
    EXPECT_NEAR(segments[0].first.z, -0.45f, 1e-5f);
    EXPECT_NEAR(segments[0].second.z, 0.45f, 1e-5f);
    EXPECT_TRUE(volume.GetActiveCellBoxes().empty());

    volume.BuildMesh();
    CUtlVector<Vector> inside, outside;
    volume.GetLatticePoints(inside, outside);
    // The eight cells around the origin are the active ones. They share 27 lattice points, of
    // which only the centre is inside. Before the mesh is built there are no active cells to ask
    // for.
    EXPECT_THAT(inside, testing::ElementsAre(Vector(0, 0, 0)));
    EXPECT_EQ(outside.Count(), 26);
    EXPECT_EQ(volume.GetActiveCellBoxes().Count(), 8);
}

TEST(Isosurface, KeepsTheOutermostOfManyPieces) {
    // More than a hundred crossings on a ray, and on others some that fall together.
    RayTracingEnvironment shells, steps;
    // Makes 70 nested boxes, so a ray through the middle crosses 140 faces. The steps share their
    // face at x = -0.83, where 70 entries coincide. Only the largest box should count: 1.58 cubed
    // is 3.94, and 1.62 x 1.06 x 1.06 is 1.82.
    for (int i = 10; i < 80; ++i) {
        const float size = float(i) / 100;
        AddBox(shells, {-size, -size, -size}, {size, size, size});
        AddBox(steps, {-0.83f, -0.53f, -0.53f}, {size, 0.53f, 0.53f});
    }
    shells.SetupAccelerationStructure();
    steps.SetupAccelerationStructure();
    EXPECT_NEAR(VolumeOf(Build(20, {&shells})), 3.94f, 0.15f);
    EXPECT_NEAR(VolumeOf(Build(20, {&steps})), 1.82f, 0.1f);
}

TEST(Isosurface, RefusesImpossibleResolutions) {
    const Shapes s;
    for (int resolution : {-1, 0, 1025}) EXPECT_TRUE(Build(resolution, {&s.box}).quads.empty());
}

TEST(IsosurfaceCrossings, Combine) {
    struct Case {
        const char *solid, *other, *united, *left;
    };
    // Subtracting turns the other's crossings round: "e4x6" taken from "e2x8" leaves at 0.4 and
    // enters again at 0.6. Uniting flattens nested pieces into one even when the other list is
    // empty, whereas subtracting nothing leaves them as they are.
    const Case cases[] = {
        {"e2x8", "e4x6", "e2x8", "e2x4e6x8"},
        {"e2x8", "e1x9", "e1x9", ""},
        {"e2x5", "e4x8", "e2x8", "e2x4"},
        {"e2x3", "e5x6", "e2x3e5x6", "e2x3"},
        {"", "e5x6", "e5x6", ""},
        {"e2e3x4x5", "", "e2x5", "e2e3x4x5"},
        {"e2x5", "e3", "e2e3x5", "e2x3"}, // what doesn't match stays as it is
    };
    for (const Case& c : cases) {
        EXPECT_EQ(Describe(UniteCrossings(0, Crossings(c.solid), Crossings(c.other))), c.united);
        EXPECT_EQ(Describe(SubtractCrossings(0, Crossings(c.solid), Crossings(c.other))), c.left);
    }
    IsosurfaceCrossings close = Crossings("e2e3x3x4e5");
    // The gaps are 0.1, and 0.11 leaves room for float rounding. The earlier entry and the later
    // exit remain, so the solid keeps its full length. The exit at 0.4 and the entry at 0.5 are
    // just as close, yet both stay.
    MergeCloseCrossings(0, 0.11f, close);
    EXPECT_EQ(Describe(close), "e2x4e5");
}
