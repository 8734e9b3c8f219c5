/*
 * Checks the surfaces that subdivided faces carry: a patch of points for each corner, spanning
 * from its vertex to the centre of the face. MakeSurface shapes a grid by a height function; a
 * test then edits, mirrors or bakes the mesh, and FindLargestError measures how far the points
 * have strayed from that function. Other tests look at the streams that the patches refine, at the
 * faces that baking makes and at normals. Where edits run under a CPolygonMeshChangeGuard, the
 * guard ends before anything is measured.
 */
#include "polygonmesh/subdivision.h"

#include "polygonmesh/displacement.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/subdivisionbake.h"
#include "polygonmesh/subdivisionnormals.h"
#include "testmesh.h"

#include <gmock/gmock.h>
#include <numeric>

using testing::Each, testing::ElementsAre, testing::SizeIs;

namespace {

// A grid whose faces have a level and a surface: every point lies `height(x, y)` above the grid.
template <class Height> CPolygonMesh MakeSurface(int columns, int rows, int level, Height height) {
    CPolygonMesh mesh = MakeGrid(columns, rows);
    mesh.m_FaceVertexData.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector);
    for (FaceHandle_t face : mesh.GetAllFaces()) {
        // The level must be set before the points are read, because it decides how many there are.
        SetFaceSubdivisionLevel(mesh, face, level);
        for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
            SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
            // Only z changes. The points keep their even spacing over the grid, so the height
            // function can later be asked at a point's own x and y.
            for (Vector& p : points) p.z = height(p.x, p.y);
            EXPECT_TRUE(SetDisplacedPatchPositions(mesh, corner, points));
        }
    }
    return mesh;
}

// Measures straight up and down, at wherever each point lies now. A point that slides along the
// surface is therefore no error, which lets edits place their points anew.
template <class Height> float FindLargestError(const CPolygonMesh& mesh, Height height) {
    float error = 0;
    int points = 0;
    for (const CUtlVector<Vector>& patch : GetAllDisplacedPositions(mesh))
        for (const Vector& p : patch) {
            error = std::max(error, std::abs(p.z - height(p.x, p.y)));
            ++points;
        }
    // Without points the error would be zero, and an edit that loses all patches would pass.
    EXPECT_GT(points, 0);
    return error;
}

float Flat(float, float) { return 0.5f; }
float Hill(float x, float y) { return 0.25f * x * y; }

} // namespace

TEST(SubdivisionSurface, SpansFromTheVertexToTheCentreOfTheFace) {
    CPolygonMesh mesh = MakeSurface(1, 1, 2, [](float, float) { return 0; });
    const HalfEdgeHandle_t corner =
        mesh.FindHalfEdgeOfFaceAtVertex(FindVertexAt(mesh, {1, 0, 0}), mesh.GetAllFaces()[0]);
    // Point 0 is the vertex. A row runs towards (1, 1) and ends at the middle of that edge, the
    // next rows step towards (0, 0), and the last point is the centre of the face.
    EXPECT_THAT(GetDisplacedPatchPositions(mesh, corner),
                ElementsAre(Vector(1, 0, 0),
                            Vector(1, 0.25f, 0),
                            Vector(1, 0.5f, 0),
                            Vector(0.75f, 0, 0),
                            Vector(0.75f, 0.25f, 0),
                            Vector(0.75f, 0.5f, 0),
                            Vector(0.5f, 0, 0),
                            Vector(0.5f, 0.25f, 0),
                            Vector(0.5f, 0.5f, 0)));
    // Column 2 takes points 2, 5 and 8. At level 2 lines have the numbers 0 to 2, so row 3 is
    // empty.
    EXPECT_THAT(GetDisplacedPatchLine(mesh, corner, SubdivisionLine::Column, 2),
                ElementsAre(Vector(1, 0.5f, 0), Vector(0.75f, 0.5f, 0), Vector(0.5f, 0.5f, 0)));
    EXPECT_THAT(GetDisplacedPatchLine(mesh, corner, SubdivisionLine::Row, 3), SizeIs(0));

    const std::array raised{Vector(1, 0, 1), Vector(1, 0.25f, 1), Vector(1, 0.5f, 1)};
    EXPECT_TRUE(SetDisplacedPatchLine(mesh, corner, SubdivisionLine::Row, 0, raised));
    EXPECT_THAT(GetDisplacedPatchLine(mesh, corner, SubdivisionLine::Row, 0),
                ElementsAre(raised[0], raised[1], raised[2]));
    // The sum of the two steps of 0.25 between the raised points.
    EXPECT_EQ(GetDisplacedPatchLineLength(mesh, corner, SubdivisionLine::Row, 0), 0.5f);
    // The vertex is where point 0 of its patch is, so it has been raised as well.
    EXPECT_EQ(GetDisplacedVertexPosition(mesh, mesh.GetHalfEdgeVertex(corner)), raised[0]);
    EXPECT_THAT(GetDisplacedPatchPositions(mesh, {}), SizeIs(0));
}

TEST(SubdivisionSurface, StaysWhereItWasWhenTheMeshIsEdited) {
    struct Case {
        const char* name;
        void (*edit)(CPolygonMesh&);
        // Holds for Hill; Flat must stay within 1e-4 whatever the edit.
        float tolerance;
    };
    const Case cases[] = {
        {"cut a face",
         [](CPolygonMesh& m) {
             EXPECT_TRUE(AddEdgeToFace(m, m.GetAllFaces()[0], FindVertexAt(m, {0, 0, 0}), FindVertexAt(m, {1, 1, 0})));
         },
         0.03f},
        {"split an edge",
         [](CPolygonMesh& m) {
             // This edge lies between the two faces, so the patches on both sides have to adapt.
             EXPECT_TRUE(AddVertexToEdge(m, FindVertexAt(m, {1, 0, 0}), FindVertexAt(m, {1, 1, 0}), 0.5f));
         },
         0.03f},
        {"mirror twice",
         [](CPolygonMesh& m) {
             // A mirrored mesh lies elsewhere, where the height function says nothing about it.
             // The second time brings it back, and the slanted plane makes all of x and y take
             // part.
             for (int i = 0; i < 2; ++i) MirrorAcrossPlane(m, {{0.6f, 0.8f, 0}, 3});
         },
         1e-5f},
        {"flip", [](CPolygonMesh& m) { FlipAllFaces(m); }, 1e-5f},
        {"adapt", [](CPolygonMesh& m) { AdaptFacesToDisplacement(m, m.GetAllFaces()); }, 1e-5f},
    };
    for (const Case& c : cases)
        for (auto* height : {Flat, Hill}) {
            SCOPED_TRACE(c.name);
            CPolygonMesh mesh = MakeSurface(2, 1, 3, height);
            const int patches = mesh.m_FaceVertexData.GetSubdividedCount();
            {
                // The block ends the guard before the surface is measured, so whatever the guard
                // does at its end is part of the test.
                CPolygonMeshChangeGuard change(mesh, "Edit", true);
                c.edit(mesh);
            }
            EXPECT_LT(FindLargestError(mesh, height), height == Flat ? 1e-4f : c.tolerance);
            // Cuts add corners: a square with four patches becomes two triangles with six.
            EXPECT_GE(mesh.m_FaceVertexData.GetSubdividedCount(), patches);
            // New corners must take on the level of the face they were cut from.
            for (FaceHandle_t face : mesh.GetAllFaces())
                for (HalfEdgeHandle_t corner : mesh.Loop(face)) EXPECT_EQ(GetSubdivisionLevel(mesh, corner), 3);
            EXPECT_EQ(FindFault(mesh), "");
        }
}

TEST(SubdivisionSurface, StaysWhereItWasCutAfterCut) {
    // After the first cut, the vertices lie on the surface, and the next faces above or below the last ones.
    CPolygonMesh mesh = MakeSurface(1, 1, 3, Hill);
    // These two are joined to the middle of the first cut, which leaves four triangles around it.
    const VertexHandle_t from = FindVertexAt(mesh, {0, 1, 0}), to = FindVertexAt(mesh, {1, 0, 0});
    const VertexHandle_t a = FindVertexAt(mesh, {0, 0, 0}), b = FindVertexAt(mesh, {1, 1, 0});
    ASSERT_TRUE(AddEdgeToFace(mesh, mesh.GetAllFaces()[0], a, b));
    VertexHandle_t middle;
    {
        CPolygonMeshChangeGuard change(mesh, "Add a vertex", true);
        middle = AddVertexToEdge(mesh, a, b, 0.5f);
    }
    // The first cut has put the two corners into different faces, so the face is looked up for
    // each of them.
    for (VertexHandle_t corner : {from, to})
        ASSERT_TRUE(AddEdgeToFace(mesh, FindFaceBetweenVertices(mesh, corner, middle), corner, middle));
    // At the middle of the first cut, the surface lies 0.0625 below the straight line between its
    // ends, so a surface that merely follows the new edges would fail.
    EXPECT_LT(FindLargestError(mesh, Hill), 0.01f);
}

TEST(SubdivisionSurface, BelongsToItsOwnFaceAlone) {
    CPolygonMesh mesh = MakeSurface(2, 1, 2, Flat);
    CPolygonMeshTopology& topology = mesh.Topology();
    const VertexHandle_t left = topology.AddVertex(), right = topology.AddVertex();
    // Goes from (1, 0) to (0, 0), along the open side of an edge whose other side belongs to a
    // subdivided face. The new face must not pick up that level.
    const FaceHandle_t face =
        topology.AddFace(std::array{FindVertexAt(mesh, {1, 0, 0}), FindVertexAt(mesh, {0, 0, 0}), left, right});
    ASSERT_TRUE(face);
    for (HalfEdgeHandle_t corner : mesh.Loop(face)) EXPECT_EQ(GetSubdivisionLevel(mesh, corner), 0);

    // A corner less: the open side of the new edge has no level either.
    mesh = MakeSurface(2, 1, 2, Flat);
    mesh.Topology().RemoveVertex(FindVertexAt(mesh, {2, 0, 0}), true);
    // The second face has lost a corner and lives on as a triangle.
    ASSERT_EQ(mesh.GetFaceCount(), 2);
    // This reaches the corners of faces only. A level left on an open side would still be reported
    // below.
    for (FaceHandle_t f : mesh.GetAllFaces()) SetFaceSubdivisionLevel(mesh, f, 0);
    EXPECT_FALSE(mesh.HasSubdivisionLevels());
}

TEST(SubdivisionSurface, IsMirroredWithTheMesh) {
    for (bool keepSubdivision : {false, true}) {
        CPolygonMesh mesh = MakeSurface(2, 1, 2, Hill);
        {
            CPolygonMeshChangeGuard change(mesh, "Edit", keepSubdivision);
            // The plane x = 1 runs through the middle of the grid and takes x to 2 - x. At (2, 1)
            // the height must now be 0, where it was 0.5. This has to hold whether or not the
            // guard keeps the subdivision.
            MirrorAcrossPlane(mesh, {{1, 0, 0}, 1});
        }
        EXPECT_LT(FindLargestError(mesh, [](float x, float y) { return Hill(2 - x, y); }), 1e-5f);
    }
}

TEST(SubdivisionSurface, CarriesTheStreamsThatItRefines) {
    CPolygonMesh mesh = MakeGrid(1, 1);
    CPolygonMeshFaceVertexStreamTable& data = mesh.m_FaceVertexData;
    const PolygonMeshStreamId_t patches =
        data.FindOrCreateSubdivisionStream(SubdivisionSemantic::Texcoord, MeshValueKind::Vector2D);
    CPolygonMeshStreamLayout layout = data.GetLayout();
    // The link tells which patches refine the texture coordinates. It is set on a copy of the
    // layout, which then replaces that of the table.
    layout.SetLink(layout.GetStreamBySemantic(MeshSemantic::Texcoord), 0, patches);
    data.SetLayout(layout, data.GetSubdivisionLayout());

    // Texture coordinates are places on the grid, first only those of the corners.
    auto expectPlaces = [&] {
        for (FaceHandle_t face : mesh.GetAllFaces())
            for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
                const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
                const auto texcoords = data.GetPatch<Vector2D>(patches, mesh.GetFaceVertexDataIndex(corner));
                // Level 2 has nine points. The size is asserted first because the loop below
                // indexes into the patch.
                ASSERT_THAT(texcoords, SizeIs(9));
                for (int i = 0; i < 9; ++i)
                    EXPECT_LT((texcoords[i] - Vector2D(points[i].x, points[i].y)).Length(), 1e-5f);
            }
    };
    // The face had no level so far, so the patches must be filled from the coordinates of its four
    // corners.
    SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[0], 2);
    expectPlaces();
    // The triangles get new patches with other points, and their coordinates have to be taken from
    // the old patches at those points.
    AddEdgeToFace(mesh, mesh.GetAllFaces()[0], FindVertexAt(mesh, {0, 0, 0}), FindVertexAt(mesh, {1, 1, 0}));
    expectPlaces();

    // Baking takes them from the patches.
    for (HalfEdgeHandle_t corner : mesh.GetAllHalfEdges())
        for (Vector2D& uv : data.GetPatch<Vector2D>(patches, mesh.GetFaceVertexDataIndex(corner))) uv = {7, 7};
    // The value 7, 7 is no place on this grid, so it can only come from the patches and not from
    // the coordinates of the old corners.
    BakeSubdivisionFaces(mesh, mesh.GetAllFaces(), false);
    for (FaceHandle_t face : mesh.GetAllFaces())
        for (HalfEdgeHandle_t corner : mesh.Loop(face))
            EXPECT_EQ(data.GetValues<Vector2D>(MeshSemantic::Texcoord)[mesh.GetFaceVertexDataIndex(corner)],
                      Vector2D(7, 7));
}

TEST(SubdivisionSurface, BecomesRealFaces) {
    for (bool triangulate : {false, true})
        for (int level : {1, 2, 3}) {
            SCOPED_TRACE(level);
            // Four patches, each with 2^(level - 1) squares to a side: 4, 16 and 64 squares for
            // the three levels.
            const int squares = 4 * (1 << (level - 1)) * (1 << (level - 1)); // of a face
            CPolygonMesh mesh = MakeSurface(2, 1, level, Hill);
            SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[1], level + 1); // the neighbour is finer
            const BakedSubdivision baked = BakeSubdivisionFaces(mesh, mesh.GetAllFaces(), triangulate);

            // One level more gives the second face four times as many squares, hence five times in
            // all. At level 2 that is 16 + 64 = 80 faces, or 160 triangles.
            EXPECT_EQ(baked.faces.Count(), squares * 5 * (triangulate ? 2 : 1));
            // Both faces were baked, so nothing but the new faces may be left.
            EXPECT_EQ(mesh.GetFaceCount(), baked.faces.Count());
            EXPECT_FALSE(mesh.HasSubdivisionLevels());
            // Along the common edge the finer face has twice as many points as the other, and the
            // two still have to meet in a sound mesh.
            EXPECT_EQ(FindFault(mesh), "");
            for (VertexHandle_t vertex : mesh.GetAllVertices()) {
                const Vector p = mesh.GetPosition(vertex);
                EXPECT_NEAR(p.z, Hill(p.x, p.y), 0.02f);
            }
            // The corners' texture coordinates are their places on the grid.
            const auto texcoords = mesh.m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
            for (FaceHandle_t face : mesh.GetAllFaces())
                for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
                    const Vector p = mesh.GetPosition(mesh.GetHalfEdgeVertex(corner));
                    const Vector2D uv = texcoords[mesh.GetFaceVertexDataIndex(corner)];
                    EXPECT_LT((uv - Vector2D(p.x, p.y)).Length(), 1e-5f);
                }
        }
}

TEST(SubdivisionSurface, BakesAQuadIntoFourAroundItsCentre) {
    CPolygonMesh mesh = MakeSurface(1, 1, 1, Flat);
    const BakedSubdivision baked = BakeSubdivisionFaces(mesh, mesh.GetAllFaces(), false);
    EXPECT_EQ(baked.faces.Count(), 4);
    // Just the new edges inside the face are listed, from the centre to the middle of each side,
    // and not the pieces of the old sides.
    EXPECT_EQ(baked.edges.Count(), 4);
    EXPECT_EQ(mesh.GetVertexEdgeCount(FindVertexAt(mesh, {0.5f, 0.5f, 0.5f})), 4);
}

TEST(SubdivisionSurface, StaysWhereItWasNextToBakedFaces) {
    for (int level : {1, 3})
        for (bool keepSubdivision : {false, true}) {
            CPolygonMesh mesh = MakeSurface(3, 1, 3, Hill);
            const FaceHandle_t middle = mesh.GetAllFaces()[1];
            // Once coarser than its neighbours and once equal to them.
            SetFaceSubdivisionLevel(mesh, middle, level);
            {
                CPolygonMeshChangeGuard change(mesh, "Bake", keepSubdivision);
                // The face is named twice and must be baked only once.
                BakeSubdivisionFaces(mesh, std::array{middle, middle}, false);
            }
            // The middle face has no patches any more, so this measures its two neighbours.
            EXPECT_LT(FindLargestError(mesh, Hill), 0.02f);
            // Baking takes the level from the given face alone.
            EXPECT_EQ(mesh.GetFaceSubdivisionLevel(mesh.GetAllFaces()[0]), 3);
            EXPECT_EQ(FindFault(mesh), "");
        }
}

TEST(SubdivisionSurface, FacesKeepTheirOwnPaintBesideOthers) {
    const auto bake = [](CPolygonMesh& mesh, FaceHandle_t middle) {
        BakeSubdivisionFaces(mesh, std::array{middle}, false);
    };
    const auto cutNeighbours = [](CPolygonMesh& mesh, FaceHandle_t middle) {
        for (const FaceHandle_t face : mesh.GetAllFaces()) {
            if (face == middle) continue;
            const HalfEdgeHandle_t corner = *mesh.Loop(face).begin();
            const VertexHandle_t a = mesh.GetHalfEdgeVertex(corner);
            // Two steps round a square lead to the opposite corner, so each neighbour is cut along
            // a diagonal.
            const VertexHandle_t b = mesh.GetHalfEdgeVertex(mesh.GetNextHalfEdge(mesh.GetNextHalfEdge(corner)));
            EXPECT_TRUE(AddEdgeToFace(mesh, face, a, b));
        }
    };
    const std::pair<const char*, std::function<void(CPolygonMesh&, FaceHandle_t)>> edits[] = {
        {"one is baked", bake}, {"all others are cut", cutNeighbours}};
    // The neighbours have level 3, so the middle face is coarser twice and finer once.
    for (const auto& [name, edit] : edits)
        for (const int level : {1, 2, 4}) {
            SCOPED_TRACE(name + std::to_string(level));
            CPolygonMesh mesh = MakeSurface(3, 3, 3, Flat);
            const FaceHandle_t middle = mesh.GetAllFaces()[4];
            SetFaceSubdivisionLevel(mesh, middle, level);
            const auto id = mesh.m_FaceVertexData.FindOrCreateSubdivisionStream(SubdivisionSemantic::Texcoord,
                                                                                MeshValueKind::Vector2D);
            // Visits every painted value together with the colour that its face should have, first
            // to paint and later to compare. The writer lives only during the call, so the stream
            // is free while the mesh is edited.
            const auto visitPaint = [&](auto visit) {
                SubdivisionStreamWriter paint(mesh, id);
                for (const FaceHandle_t face : mesh.GetAllFaces()) {
                    // A baked face has no patches left to compare.
                    if (mesh.GetFaceSubdivisionLevel(face) == 0) continue;
                    const CUtlVector<Vector> corners = GetFaceVertexPositions(mesh, face);
                    const Vector centre = std::reduce(corners.begin(), corners.end(), Vector()) / float(corners.size());
                    // The number of the grid square around the centre: (1.5, 1.5) gives 1 + 3 * 1
                    // = 4. A triangle cut from a square has its centre in the same square, so its
                    // colour can be told without knowing which face it came from.
                    const float colour = float(int(centre.x) + 3 * int(centre.y));
                    for (const HalfEdgeHandle_t corner : mesh.Loop(face))
                        for (Vector2D& value :
                             paint.data.GetOrCreatePatch<Vector2D>(id, mesh.GetFaceVertexDataIndex(corner)))
                            visit(value, colour);
                }
            };
            visitPaint([](Vector2D& value, float colour) { value = {colour, colour}; });
            {
                CPolygonMeshChangeGuard change(mesh, "Edit", true);
                edit(mesh, middle);
            }
            int points = 0, wrong = 0;
            visitPaint([&](const Vector2D& value, float colour) {
                ++points;
                // Counts the points and goes on, to give one failure instead of one for each
                // point. Paint that bleeds in from a neighbour gives a colour between two numbers
                // or that of another square.
                wrong += std::abs(value.x - colour) > 1e-3f;
            });
            EXPECT_GT(points, 0);
            EXPECT_EQ(wrong, 0);
        }
}

TEST(SubdivisionNormals, FollowTheSurfaceAndShowNoSeams) {
    CPolygonMesh mesh = MakeSurface(3, 2, 3, Hill);
    // Next to each other there are now faces of levels 3, 4 and 2, so seams between different
    // spacings are covered.
    SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[1], 4);
    SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[2], 2);
    // The first normal found at each position. The keys are exact, so corners count as sharing a
    // point only if their coordinates are equal to the last bit.
    std::map<std::tuple<float, float, float>, Vector> normalAt;
    for (FaceHandle_t face : mesh.GetAllFaces())
        for (HalfEdgeHandle_t corner : mesh.Loop(face)) {
            const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
            const SubdivisionGrid<Vector> normals = ComputeDisplacedPatchNormals(mesh, corner);
            ASSERT_EQ(normals.Count(), points.Count());
            for (int i = 0; i < points.Count(); ++i) {
                const Vector& p = points[i];
                // The slopes of 0.25 * x * y are 0.25 * y and 0.25 * x, and the normal leans
                // against them. The bound of 0.995 allows about 5.7 degrees.
                const Vector expected = VectorNormalized({-0.25f * p.y, -0.25f * p.x, 1});
                EXPECT_GT(DotProduct(normals[i], expected), 0.995f);
                EXPECT_NEAR(normals[i].Length(), 1, 1e-5f);
                // Keeps the normal that is already there, so every later corner is compared with
                // the first one. A new entry is compared with itself and passes.
                const auto [other, isNew] = normalAt.try_emplace({p.x, p.y, p.z}, normals[i]);
                EXPECT_LT((normals[i] - other->second).Length(), 1e-3f) << p.x << " " << p.y << " " << isNew;
            }
        }
}

TEST(SubdivisionNormals, StopAtHardEdges) {
    // Two squares that meet in a ridge.
    CPolygonMesh mesh = MakeSurface(2, 1, 2, [](float, float) { return 0; });
    const HalfEdgeHandle_t ridge = FindEdgeAt(mesh, {1, 0, 0}, {1, 1, 0});
    {
        MeshStreamWriter<Vector> positions(mesh.m_VertexData, MeshSemantic::Position);
        // The height rises from 0 at x = 0 to 0.5 at x = 1 and falls again. Each side is tilted by
        // about 26.6 degrees, so the normals differ by about 53. The patches have no displacement
        // of their own and follow the vertices.
        for (Vector& p : positions.values) p.z = 0.5f * std::min(p.x, 2 - p.x);
    }
    // An angle of 90 degrees smooths the ridge and one of 30 does not. Edge flag 1 makes it hard
    // and 2 smooth against the angle, except that at 0 degrees nothing is smoothed, flag or not.
    struct Case {
        float degrees;
        int edgeFlags;
        bool isSmooth;
    };
    for (const auto& [degrees, edgeFlags, isSmooth] :
         {Case{90, 0, true}, {90, 1, false}, {30, 0, false}, {30, 2, true}, {0, 2, false}}) {
        // The sums differ for all five cases, so the trace tells them apart.
        SCOPED_TRACE(degrees + float(edgeFlags));
        mesh.SetSmoothingAngle(degrees, false);
        MeshStreamWriter<int>(mesh.m_EdgeData, MeshSemantic::Flags).values[mesh.GetSharedEdgeDataIndex(ridge)] =
            edgeFlags;
        const Vector normal = ComputeSubdivisionVertexNormal(mesh, ridge);
        // Smoothed over the ridge, the two slopes cancel out and x is zero. Otherwise the normal
        // is that of one side, with x about 0.447 in size.
        EXPECT_EQ(std::abs(normal.x) < 1e-5f, isSmooth);
        if (degrees == 0) continue;
        // Point 3 begins the second row of three, one step from the vertex along the ridge. Points
        // along the edge must follow the same rule as the vertex.
        EXPECT_EQ(std::abs(ComputeDisplacedPatchNormals(mesh, ridge)[3].x) < 1e-5f, isSmooth);
    }
}
