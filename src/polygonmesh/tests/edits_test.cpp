/*
 * Runs the editing functions on small grids, a cube and a few hand-made shapes, and compares the
 * outcome with counts and positions that can be worked out by hand. After most edits FindFault has
 * to come back empty, since a wrong link need not show in the counts. Elements are looked up by
 * position, because handles say nothing about where something lies. The last tests turn to normals
 * across hard and soft edges and to the ordering of edges into chains.
 */
#include "polygonmesh/edgechains.h"
#include "polygonmesh/normals.h"
#include "polygonmesh/streamdata.h"
#include "testmesh.h"

#include <random>

namespace {

// Half edges come in pairs, open sides included.
int CountEdges(const CPolygonMesh& mesh) { return mesh.GetHalfEdgeCount() / 2; }

// A box of quads with corners at 0 and 1.
CPolygonMesh MakeCube() {
    CPolygonMesh mesh;
    mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
    mesh.Topology().AddVertices(8);
    const CUtlVector<VertexHandle_t> v = mesh.GetAllVertices();
    {
        MeshStreamWriter<Vector> positions(mesh.m_VertexData, MeshSemantic::Position);
        // The bits of the index are the coordinates: 5 is 101 in binary, which gives x = 1, y = 0,
        // z = 1. The faces below run counterclockwise seen from outside, so their normals point
        // outwards, and face 1 is the top.
        for (int i = 0; i < 8; ++i) positions.values[i] = Vector(float(i & 1), float(i >> 1 & 1), float(i >> 2));
    }
    for (const std::array<int, 4>& f :
         {std::array{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}})
        EXPECT_TRUE(mesh.Topology().AddFace(std::array{v[f[0]], v[f[1]], v[f[2]], v[f[3]]}));
    return mesh;
}

} // namespace

TEST(PolygonMeshEdits, LeaveTheElementsThatOneExpects) {
    struct Case {
        const char* name;
        void (*edit)(CPolygonMesh&);
        int vertices, edges, faces;
    };
    auto middle = [](const CPolygonMesh& m) { return FindVertexAt(m, {1, 1, 0}); };
    // Static, because the edits are plain function pointers: their lambdas can't capture, but they
    // can use a static variable.
    static auto at = middle;
    // Of a grid of 2 x 2 squares: 9 vertices, 12 edges, 4 faces.
    const Case cases[] = {
        {"remove the middle vertex", [](CPolygonMesh& m) { RemoveVertex(m, at(m), true); }, 8, 12, 4},
        {"remove a corner",
         [](CPolygonMesh& m) {
             // The two edges at the corner give way to one that cuts it off: 12 - 2 + 1 = 11.
             RemoveVertex(m, FindVertexAt(m, {0, 0, 0}), true);
         },
         8,
         11,
         4},
        {"remove an inner edge",
         [](CPolygonMesh& m) {
             // Both squares beside the edge go with it. Only the other row stays, with 6 vertices
             // and 7 edges.
             RemoveEdge(m, FindEdgeAt(m, {1, 0, 0}, {1, 1, 0}), true);
         },
         6,
         7,
         2},
        {"remove a face", [](CPolygonMesh& m) { RemoveFace(m, m.GetFaceByRecordIndex(0), true); }, 8, 10, 3},
        {"remove a face, keep vertices",
         [](CPolygonMesh& m) { RemoveFace(m, m.GetFaceByRecordIndex(0), false); },
         9,
         10,
         3},
        {"remove isolated vertices",
         [](CPolygonMesh& m) {
             // Takes a corner square but keeps its vertices. One of them then has no face, and the
             // next call removes just that one.
             RemoveFace(m, m.GetFaceByRecordIndex(0), false);
             RemoveIsolatedVertices(m);
         },
         8,
         10,
         3},
        {"collapse a face", [](CPolygonMesh& m) { EXPECT_TRUE(CollapseFace(m, m.GetFaceByRecordIndex(0))); }, 6, 8, 3},
        {"cut a face",
         [](CPolygonMesh& m) {
             // From corner to corner through the square: one more edge and one more face, no new
             // vertex.
             EXPECT_TRUE(AddEdgeToFace(m, m.GetFaceByRecordIndex(0), FindVertexAt(m, {0, 0, 0}), at(m)));
         },
         9,
         13,
         5},
        {"cut a face along its edge",
         [](CPolygonMesh& m) {
             // The two vertices are already joined by an edge of the face, so a cut would split
             // off nothing.
             EXPECT_FALSE(AddEdgeToFace(m, m.GetFaceByRecordIndex(0), FindVertexAt(m, {1, 0, 0}), at(m)));
         },
         9,
         12,
         4},
        {"merge over a notch",
         [](CPolygonMesh& m) {
             // Leaves a notch with 8 vertices and 10 edges. Its two ends are both joined to the
             // middle vertex, so merging them lays two open edges on each other: 7 vertices and 9
             // edges.
             RemoveFace(m, m.GetFaceByRecordIndex(0), true);
             EXPECT_TRUE(MergeVertices(m, FindVertexAt(m, {0, 1, 0}), FindVertexAt(m, {1, 0, 0}), 0.5f));
         },
         7,
         9,
         3},
        {"merge what can't be",
         [](CPolygonMesh& m) {
             // The two are opposite corners of one square and not joined by an edge, so the merge
             // is refused and nothing changes.
             EXPECT_FALSE(MergeVertices(m, at(m), FindVertexAt(m, {0, 0, 0}), 0.5f));
         },
         9,
         12,
         4},
        {"merge with itself",
         [](CPolygonMesh& m) { EXPECT_EQ(MergeVertices(m, at(m), at(m), 0.5f), at(m)); },
         9,
         12,
         4},
        {"nothing there",
         [](CPolygonMesh& m) {
             // With ||, the next call runs only if the one before failed, so all of them are tried
             // just when each refuses its null handle.
             EXPECT_FALSE(RemoveVertex(m, {}, true) || RemoveFace(m, {}, true) || RemoveEdge(m, {}, true));
             EXPECT_FALSE(CollapseEdge(m, {}, 0) || CollapseFace(m, {}) || AddVertexToEdge(m, {}, {}, 0));
         },
         9,
         12,
         4},
    };
    for (const Case& c : cases) {
        CPolygonMesh mesh = MakeGrid(2, 2);
        c.edit(mesh);
        EXPECT_EQ((std::array{mesh.GetVertexCount(), CountEdges(mesh), mesh.GetFaceCount()}),
                  (std::array{c.vertices, c.edges, c.faces}))
            << c.name;
        // The name of the case is in the message, as the loop goes on after a failure.
        EXPECT_EQ(FindFault(mesh), "") << c.name;
    }
}

TEST(PolygonMeshEdits, CollapsingNeverFoldsTheSurface) {
    CPolygonMesh grid = MakeGrid(3, 3, true);
    CUtlVector<CollapsedHalfEdgePair_t> replaced;
    // At 0.75 of the way from x = 1 to x = 2, the merged vertex lands on 1.75. The two triangles
    // beside the edge vanish: 18 - 2 = 16.
    const VertexHandle_t merged = CollapseEdge(grid, FindEdgeAt(grid, {1, 1, 0}, {2, 1, 0}), 0.75f, &replaced);
    EXPECT_EQ(grid.GetPosition(merged), Vector(1.75f, 1, 0));
    EXPECT_EQ(grid.GetFaceCount(), 16);
    // In each of the two lost triangles the other two edges fall together and one of them goes,
    // with both its half edges: 2 * 2 = 4.
    EXPECT_EQ(replaced.Count(), 4);
    for (const CollapsedHalfEdgePair_t& pair : replaced) {
        EXPECT_FALSE(grid.IsValid(pair.removed));
        EXPECT_TRUE(grid.IsValid(pair.replacement));
    }
    const auto flags = grid.m_VertexData.GetValues<int>(MeshSemantic::Flags);
    // Rows have four vertices, so (2, 1) carries 1 * 4 + 2 = 6. It is the nearer end at 0.75.
    EXPECT_EQ(flags[grid.GetVertexDataIndex(merged)], 6) << "numbers come from the nearer end";

    // A ring of three edges around a tube: the third vertex is joined to both ends, but by no triangle.
    CPolygonMesh tube;
    CPolygonMeshTopology& topology = tube.Topology();
    topology.AddVertices(5);
    const CUtlVector<VertexHandle_t> v = tube.GetAllVertices();
    for (int i = 0; i < 3; ++i) {
        topology.AddFace(std::array{v[i], v[(i + 1) % 3], v[3]});
        // The ring edge runs the other way here, as two faces must pass a shared edge in opposite
        // directions.
        topology.AddFace(std::array{v[(i + 1) % 3], v[i], v[4]});
    }
    EXPECT_EQ(tube.GetFaceCount(), 6);
    // Merging 0 and 1 would lay their edges to vertex 2 on each other although no triangle lies
    // between them, which would pinch the tube shut. It is refused and all six faces stay.
    EXPECT_FALSE(CollapseEdge(tube, tube.FindHalfEdgeBetweenVertices(v[0], v[1]), 0.5f));
    EXPECT_EQ(tube.GetFaceCount(), 6);
    // Here both common neighbours, 1 and 2, belong to triangles at the edge, so nothing is
    // pinched.
    EXPECT_TRUE(CollapseEdge(tube, tube.FindHalfEdgeBetweenVertices(v[0], v[3]), 0.5f));
    EXPECT_EQ(FindFault(tube), "");
}

TEST(PolygonMeshEdits, CutsLeaveFromTheNearestCorner) {
    // The edge from the middle of the lower side ends inside the face, so that the face has two corners at its start.
    for (auto [x, stretch] : {std::pair(0.0f, 1.0f), {2, 1}, {0, 5}, {2, 5}, {2, 0.2f}}) {
        CPolygonMesh mesh = MakeGrid(2, 1);
        CPolygonMeshTopology& topology = mesh.Topology();
        auto vertex = [&](float vx, float vy) { return FindVertexAt(mesh, {vx, vy, 0}); };
        const std::array outline{vertex(0, 0), vertex(1, 0), vertex(2, 0), vertex(2, 1), vertex(1, 1), vertex(0, 1)};
        // The vertices are kept, since the new outline is built on them.
        for (FaceHandle_t face : mesh.GetAllFaces()) topology.RemoveFace(face, false);
        const VertexHandle_t tip = topology.AddVertex();
        MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values[mesh.GetVertexDataIndex(tip)] =
            Vector(1, 0.5f, 0);
        // The outline goes up to the tip and back, so outline[1] appears twice: once on the left
        // of the inner edge and once on the right.
        const FaceHandle_t face = topology.AddFace(
            std::array{outline[0], outline[1], tip, outline[1], outline[2], outline[3], outline[4], outline[5]});
        EXPECT_EQ(FindFault(mesh), "");
        // Looked up before the stretching below, because the lookup goes by the unstretched
        // position.
        const VertexHandle_t target = vertex(x, 1);
        for (Vector& p : MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values) p.y *= stretch;
        EXPECT_TRUE(AddEdgeToFace(mesh, face, outline[1], target));
        for (FaceHandle_t part : mesh.GetAllFaces())
            if (!mesh.FindHalfEdgeOfFaceAtVertex(tip, part)) {
                // Leaving from the corner on the target's side splits off a triangle. For the
                // target (0, 1) it is outline[5], outline[0], outline[1]; the other corner would
                // give two parts of five corners each.
                EXPECT_EQ(mesh.GetFaceVertexCount(part), 3) << "the triangle beside the edge";
            }
        EXPECT_EQ(FindFault(mesh), "");
        // The inner edge already joins these two vertices, so there is nothing to cut.
        EXPECT_FALSE(AddEdgeToFace(mesh, mesh.GetHalfEdgeFace(mesh.GetIncomingHalfEdgeOfVertex(tip)), outline[1], tip));
        // This edge has the same face on both sides, and splitting it must work all the same.
        EXPECT_TRUE(AddVertexToEdge(mesh, outline[1], tip, 0.5f));
        EXPECT_EQ(FindFault(mesh), "");
    }
}

TEST(PolygonMeshEdits, MergesWhatLiesClose) {
    struct Case {
        const char* name;
        MergeDistanceOptions options;
        int merged, vertices, edges;
        float seam;
    };
    // The gap is 0.25 wide. A distance of 0.3 closes it: both vertices of a pair count, which
    // makes 4 merged, 8 - 2 = 6 remain, and two edges become one, 8 - 1 = 7. The seam lies at
    // 1.25, or halfway between 1 and 1.25.
    const Case cases[] = {
        {"nothing is closer than 0", {0}, 0, 8, 8, 1},
        {"the seam", {0.3f}, 4, 6, 7, 1.25f},
        {"the seam, in the middle", {0.3f, false, true}, 4, 6, 7, 1.125f},
    };
    for (const Case& c : cases) {
        // Two squares with a gap between them.
        CPolygonMesh mesh = MakeGrid(1, 1), other = MakeGrid(1, 1);
        for (Vector& position : MeshStreamWriter<Vector>(other.m_VertexData, MeshSemantic::Position).values)
            position.x += 1.25f;
        MergeMesh(mesh, other);
        const MergeDistanceResult result = MergeVerticesWithinDistance(mesh, mesh.GetAllVertices(), c.options);
        EXPECT_EQ(result.merged, c.merged) << c.name;
        // The result lists the vertices that are left of those passed in, here the whole mesh.
        EXPECT_EQ(result.vertices.Count(), c.vertices) << c.name;
        EXPECT_EQ(mesh.GetVertexCount(), c.vertices) << c.name;
        EXPECT_EQ(CountEdges(mesh), c.edges) << c.name;
        EXPECT_TRUE(FindVertexAt(mesh, Vector(c.seam, 0, 0))) << c.name;
        EXPECT_EQ(FindFault(mesh), "") << c.name;
    }

    // Single squares become one surface, and two tubes with eight sides one tube, whatever comes first.
    CPolygonMesh squares, tubes;
    // Ten by ten loose squares have 400 vertices. Joined, they leave 11 * 11 = 121 and an outline
    // of 4 * 10 = 40 open edges.
    for (int i = 0; i < 100; ++i) {
        CPolygonMesh square = MakeGrid(1, 1);
        for (Vector& position : MeshStreamWriter<Vector>(square.m_VertexData, MeshSemantic::Position).values)
            position += Vector(float(i % 10), float(i / 10), 0);
        MergeMesh(squares, square);
    }
    for (int end = 0; end < 2; ++end) {
        CPolygonMesh sheet = MakeGrid(8, 1);
        for (Vector& position : MeshStreamWriter<Vector>(sheet.m_VertexData, MeshSemantic::Position).values) {
            // Bends the sheet around the z axis. Eight steps of this angle make a full turn, so
            // the first and last columns coincide, and the merge below closes the tube.
            const float angle = position.x * 0.7853982f;
            position = {std::cos(angle), std::sin(angle), position.y + float(end)};
        }
        MergeVerticesWithinDistance(sheet, sheet.GetAllVertices(), {0.01f});
        // Each tube has two rings of eight vertices. The rings at height 1 coincide, which leaves
        // 3 * 8 = 24 vertices and two open rings of 8 edges.
        MergeMesh(tubes, sheet);
    }
    std::mt19937 random(1);
    for (const bool isInOrder : {true, false})
        for (const auto& [original, vertices, openEdges] : {std::tuple(&squares, 121, 40), {&tubes, 24, 16}}) {
            // Works on a copy, since each shape is used again with its vertices shuffled.
            CPolygonMesh mesh = *original;
            CUtlVector<VertexHandle_t> all = mesh.GetAllVertices();
            if (!isInOrder) std::ranges::shuffle(all, random);
            MergeVerticesWithinDistance(mesh, all, {0.01f});
            EXPECT_EQ(mesh.GetVertexCount(), vertices);
            EXPECT_EQ(mesh.GetOpenEdges().Count(), openEdges);
            EXPECT_EQ(FindFault(mesh), "");
        }

    for (bool connectThroughFaces : {false, true}) {
        CPolygonMesh mesh = MakeGrid(3, 3);
        const std::array acrossFace{FindVertexAt(mesh, {1, 1, 0}), FindVertexAt(mesh, {2, 2, 0})};
        // The two are opposite corners of a square, farther apart than an edge; with a distance of
        // -1 they merge all the same, but only if joining through faces is allowed.
        const auto result = MergeVerticesWithinDistance(mesh, acrossFace, {-1, connectThroughFaces, true});
        EXPECT_EQ(result.merged, connectThroughFaces ? 2 : 0);
        EXPECT_EQ(bool(FindVertexAt(mesh, {1.5f, 1.5f, 0})), connectThroughFaces);
        EXPECT_EQ(FindFault(mesh), "");
    }
}

TEST(PolygonMeshEdits, MergingMeshesKeepsBoth) {
    CPolygonMesh mesh = MakeGrid(2, 1), other = MakeGrid(1, 2);
    mesh.FindOrAddMaterial("wood");
    // The other mesh has its materials in a different order, so its faces need new indices: "wood"
    // is found again and "metal" is added after it.
    for (const char* name : {"metal", "wood"}) other.FindOrAddMaterial(name);
    RemoveFace(other, other.GetFaceByRecordIndex(0), true);
    const uint64_t topologyChanges = mesh.Topology().m_nChangeCounter;
    const auto merged = MergeMesh(mesh, other);
    ASSERT_TRUE(merged);
    EXPECT_EQ(FindFault(mesh), "");
    // A merge must leave this counter where it was, though elements are added.
    EXPECT_EQ(mesh.Topology().m_nChangeCounter, topologyChanges);
    EXPECT_EQ(merged->faces.Count(), 1);
    // The lists in the result follow the order of the source, so entry i is the copy of its vertex
    // i.
    for (int i = 0; i < other.GetVertexCount(); ++i)
        EXPECT_EQ(mesh.GetPosition(merged->vertices[i]), other.GetPosition(other.GetAllVertices()[i]));
    EXPECT_EQ(mesh.GetMaterialCount(), 2);
    EXPECT_STREQ(mesh.GetMaterialName(1), "metal");
    // Source and target may be the same mesh. The three faces, two old and one merged, become six.
    EXPECT_TRUE(MergeMesh(mesh, mesh));
    EXPECT_EQ(FindFault(mesh), "");
    EXPECT_EQ(mesh.GetFaceCount(), 6);

    CPolygonMesh strange;
    // Positions with two components don't match those of the target, and the merge is refused.
    strange.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector2D);
    EXPECT_FALSE(MergeMesh(mesh, strange));
}

TEST(PolygonMeshEdits, MirroringTwiceChangesNothing) {
    const CPolygonMesh original = MakeCube();
    CPolygonMesh mesh = original;
    // The plane is x = 2, so x becomes 4 - x and the centre of the cube moves from 0.5 to 3.5.
    MirrorAcrossPlane(mesh, {{1, 0, 0}, 2});
    EXPECT_EQ(FindFault(mesh), "");
    for (VertexHandle_t v : mesh.GetAllVertices()) EXPECT_EQ(mesh.GetPosition(v).x, 4 - original.GetPosition(v).x);
    const Vector center(3.5f, 0.5f, 0.5f);
    // Mirrored positions alone would turn the cube inside out, so the corner order of each face
    // has to be reversed too.
    for (FaceHandle_t face : mesh.GetAllFaces())
        EXPECT_GT(DotProduct(ComputeFaceNormal(mesh, face), ComputeFaceFrame(mesh, face)->center - center), 0)
            << "faces look outwards";
    MirrorAcrossPlane(mesh, {{1, 0, 0}, 2});
    // The second mirroring has to restore links and corner data under the same handles, not just
    // an equal shape.
    for (HalfEdgeHandle_t h : mesh.GetAllHalfEdges()) {
        EXPECT_EQ(mesh.GetNextHalfEdge(h), original.GetNextHalfEdge(h));
        EXPECT_EQ(mesh.GetHalfEdgeVertex(h), original.GetHalfEdgeVertex(h));
        EXPECT_EQ(mesh.GetFaceVertexDataIndex(h), original.GetFaceVertexDataIndex(h));
    }
    for (VertexHandle_t v : mesh.GetAllVertices()) EXPECT_EQ(mesh.GetPosition(v), original.GetPosition(v));
}

TEST(PolygonMeshNormals, GroupsEndAtHardEdges) {
    CPolygonMesh mesh = MakeCube();
    const FaceHandle_t top = mesh.GetFaceByRecordIndex(1);
    const HalfEdgeHandle_t corner = mesh.GetFirstHalfEdgeOfFace(top);
    EXPECT_EQ(ComputeFaceNormal(mesh, top), Vector(0, 0, 1));
    EXPECT_EQ(ComputeFaceNormal(mesh, {}), Vector());
    // The third axis of the frame is the face normal.
    const MeshFaceFrame frame = *ComputeFaceFrame(mesh, top);
    EXPECT_EQ(frame.center, Vector(0.5f, 0.5f, 1));
    EXPECT_EQ(frame.axes.Column(2), Vector(0, 0, 1));
    EXPECT_GT(frame.axes.Column(0).LengthSqr(), 0.99f);

    // The faces of a cube meet at 90 degrees. A limit of 60 makes every edge hard, and the corner
    // has just its own face's normal.
    mesh.SetSmoothingAngle(60, false);
    EXPECT_EQ(ComputeVertexNormal(mesh, corner), Vector(0, 0, 1));
    CUtlVector<uint32_t> smoothing(mesh.m_EdgeData.GetElementCount());
    // Marks one edge as soft; the others still follow the angle. Two perpendicular normals are
    // averaged, so z is the square root of 1/2, about 0.707.
    smoothing[mesh.GetSharedEdgeDataIndex(corner)] = MESH_EDGE_SOFT;
    EXPECT_NEAR(ComputeVertexNormal(mesh, corner, smoothing).z, std::sqrt(0.5f), 1e-6f) << "two of the faces";
    mesh.SetSmoothingAngle(180, false);
    // At 180 all three faces at the corner take part, and z drops to the square root of 1/3, about
    // 0.577.
    EXPECT_NEAR(ComputeVertexNormal(mesh, corner).z, std::sqrt(1 / 3.0f), 1e-6f) << "all three";
    // Three faces around a vertex stay connected over the two other edges. It takes two hard edges
    // there to separate them.
    smoothing[mesh.GetSharedEdgeDataIndex(corner)] = MESH_EDGE_HARD;
    EXPECT_NEAR(ComputeVertexNormal(mesh, corner, smoothing).z, std::sqrt(1 / 3.0f), 1e-6f)
        << "one hard edge ends nothing";
}

TEST(EdgeChains, AreRecognisedAndOrdered) {
    using Points = std::array<float, 4>; // from x, y to x, y
    struct Case {
        const char* name;
        std::initializer_list<Points> edges;
        MeshEdgeChain expected;
    };
    // Edges are given out of order and in mixed directions on purpose. Two edges that don't touch
    // count as not connected, but from three on, a stray edge makes it no chain, whether it comes
    // first or last.
    const Case cases[] = {
        {"nothing", {}, MeshEdgeChain::NotConnected},
        {"one edge", {{0, 0, 1, 0}}, MeshEdgeChain::Open},
        {"two apart", {{0, 0, 1, 0}, {0, 2, 1, 2}}, MeshEdgeChain::NotConnected},
        {"a path", {{1, 0, 2, 0}, {1, 1, 1, 0}, {1, 2, 1, 1}}, MeshEdgeChain::Open},
        {"one apart from a path", {{3, 3, 3, 2}, {0, 0, 1, 0}, {1, 0, 2, 0}}, MeshEdgeChain::NoChain},
        {"a path and one apart", {{0, 0, 1, 0}, {1, 0, 2, 0}, {3, 3, 3, 2}}, MeshEdgeChain::NoChain},
        {"around a square", {{1, 1, 2, 1}, {2, 2, 2, 1}, {1, 1, 1, 2}, {1, 2, 2, 2}}, MeshEdgeChain::Loop},
        {"a star", {{1, 1, 2, 1}, {1, 1, 1, 2}, {1, 1, 0, 1}}, MeshEdgeChain::Branched},
    };
    const CPolygonMesh mesh = MakeGrid(3, 3);
    for (const Case& c : cases) {
        CUtlVector<HalfEdgeHandle_t> edges, ordered;
        // Points are grid vertices, with x and y from 0 to 3.
        for (const Points& p : c.edges) edges.push_back(FindEdgeAt(mesh, {p[0], p[1], 0}, {p[2], p[3], 0}));
        EXPECT_EQ(OrderEdgesIntoChain(mesh, edges, &ordered), c.expected) << c.name;
        const bool isChain = c.expected == MeshEdgeChain::Open || c.expected == MeshEdgeChain::Loop;
        // Only an open chain or a loop fills the output; otherwise it stays empty, and the loop
        // below has nothing to check.
        EXPECT_EQ(ordered.Count(), isChain ? edges.Count() : 0) << c.name;
        for (int i = 1; i < ordered.Count(); ++i)
            EXPECT_TRUE(mesh.FindVertexSharedByEdges(ordered[i - 1], ordered[i])) << c.name;
    }
}
