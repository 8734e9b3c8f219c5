/*
 * Checks what a mesh tells its listeners about edits. A mesh that overrides the two change
 * callbacks notes the names it hears and copies the lists of the scope when a change ends. The
 * tests cover nested edits, which join the change that is already open, silent changes, faces that
 * move only because a neighbour does, and the bits that each kind of edit sets.
 */
#include "polygonmesh/subdivisionbake.h"
#include "testmesh.h"

namespace {

struct ListeningMesh : CPolygonMesh {
    explicit ListeningMesh(const CPolygonMesh& mesh) : CPolygonMesh(mesh) {}
    void OnBeginChange(CPolygonMeshChangeScope& scope) override { heard += "+" + scope.GetName() + " "; }
    // The lists are copied here because the tests read them after the guard, and the scope inside
    // it, are gone.
    void OnChangeComplete(CPolygonMeshChangeScope& scope) override {
        heard += "-" + scope.GetName() + " ";
        flags = scope.GetChangeFlags();
        added = scope.CollectChangedFaces(MESH_FACE_ADDED);
        reshaped = scope.CollectChangedFaces(MESH_FACE_RESHAPED, MESH_FACE_ADDED);
        removed = scope.GetRemovedFaces();
        origins = scope.GetFaceOrigins();
    }
    std::string heard;
    uint32_t flags = 0;
    CUtlVector<FaceHandle_t> added, reshaped, removed;
    CUtlVector<std::pair<FaceHandle_t, FaceHandle_t>> origins;
};

} // namespace

TEST(PolygonMeshChange, ListenersHearOfEachEditOnce) {
    ListeningMesh mesh(MakeGrid(2, 1));
    // The direction of the edge picks the face: from (0, 0) to (1, 0) it is the square above,
    // while the way back has the open side.
    const FaceHandle_t left = mesh.GetHalfEdgeFace(FindEdgeAt(mesh, {0, 0, 0}, {1, 0, 0}));
    const FaceHandle_t right = mesh.GetHalfEdgeFace(FindEdgeAt(mesh, {1, 0, 0}, {2, 0, 0}));
    AddEdgeToFace(mesh, left, FindVertexAt(mesh, {0, 0, 0}), FindVertexAt(mesh, {1, 1, 0}));
    EXPECT_EQ(mesh.heard, "+AddEdgeToFace -AddEdgeToFace ");
    EXPECT_EQ(mesh.flags, 15u);
    EXPECT_EQ(mesh.reshaped, (CUtlVector<FaceHandle_t>{left}));
    ASSERT_EQ(mesh.added.Count(), 1);
    // An origin is a pair of the new face and the face it was cut from.
    EXPECT_EQ(mesh.origins[0], std::pair(mesh.added[0], left));

    {
        CPolygonMeshChangeGuard change(mesh, "Cut twice, and drop the part in between");
        AddEdgeToFace(mesh, right, FindVertexAt(mesh, {1, 0, 0}), FindVertexAt(mesh, {2, 1, 0}));
        // Origins can already be read while the change is open.
        const FaceHandle_t half = change.Scope().GetFaceOrigins()[0].first;
        const HalfEdgeHandle_t side = mesh.GetFirstHalfEdgeOfFace(half);
        const VertexHandle_t start = mesh.GetHalfEdgeStart(side), end = mesh.GetHalfEdgeVertex(side),
                             opposite = mesh.GetHalfEdgeVertex(mesh.GetNextHalfEdge(side));
        // Cuts the new half once more and then drops it, so that a remaining piece has an origin
        // that came and went within the same change.
        AddEdgeToFace(mesh, half, AddVertexToEdge(mesh, start, end, 0.5f), opposite);
        RemoveFace(mesh, half, true);
    }
    // The origin leads past the dropped half to the face that existed before the change.
    EXPECT_EQ(mesh.origins.back().second, right);

    mesh.heard.clear();
    {
        CPolygonMeshChangeGuard change(mesh, "Both");
        // These edits would each be heard on their own; inside the guard they add to its change
        // and keep quiet.
        RemoveFace(mesh, left, true);
        RemoveFace(mesh, right, true);
        EXPECT_EQ(mesh.heard, "+Both ");
        EXPECT_FALSE(mesh.BeginChange(nullptr));
        CPolygonMeshChangeScope other("Other");
        // A second scope can't start while one is active, and only the active one can be ended.
        EXPECT_FALSE(mesh.BeginChange(&other));
        EXPECT_FALSE(mesh.EndChange(&other));
    }
    EXPECT_EQ(mesh.heard, "+Both -Both ");
    EXPECT_EQ(mesh.removed, (CUtlVector<FaceHandle_t>{left, right}));

    mesh.heard.clear();
    {
        // With both arguments false, listeners aren't called and no changed faces are recorded,
        // even when all are marked. The -1 below asks for every flag at once.
        CPolygonMeshChangeGuard silence(mesh, "Silence", false, false);
        RemoveIsolatedVertices(mesh);
        mesh.MarkAllFacesChanged(1);
        EXPECT_TRUE(silence.Scope().CollectChangedFaces(-1).IsEmpty());
    }
    EXPECT_EQ(mesh.heard, "");
    EXPECT_EQ(mesh.GetActiveChange(), nullptr);
}

TEST(PolygonMeshChange, BakingMovesFacesThatShareACornerAlone) {
    CPolygonMesh grid = MakeGrid(2, 2);
    grid.m_FaceVertexData.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector);
    const FaceHandle_t sculpted = grid.GetHalfEdgeFace(FindEdgeAt(grid, {0, 0, 0}, {1, 0, 0}));
    // The square opposite the sculpted one; the two have only the middle vertex in common.
    const FaceHandle_t diagonal = grid.GetHalfEdgeFace(FindEdgeAt(grid, {2, 2, 0}, {1, 2, 0}));
    SetFaceSubdivisionLevel(grid, sculpted, 1);
    for (HalfEdgeHandle_t corner : grid.Loop(sculpted)) {
        SubdivisionGrid<Vector> raised = GetDisplacedPatchPositions(grid, corner);
        // Raises all points of the patches, the one on the middle vertex included, so that baking
        // has to move that vertex to (1, 1, 1).
        for (Vector& point : raised) point.z = 1;
        SetDisplacedPatchPositions(grid, corner, raised);
    }
    // Copied only after the sculpting, so that the listener hears of nothing but the baking.
    ListeningMesh mesh(grid);
    BakeSubdivisionFaces(mesh, std::array{sculpted}, false);
    EXPECT_TRUE(FindVertexAt(mesh, {1, 1, 1}));
    EXPECT_TRUE(mesh.reshaped.HasElement(diagonal));
}

TEST(PolygonMeshChange, FlagsTellWhatKindOfDataChanged) {
    struct Case {
        const char* name;
        void (*edit)(CPolygonMesh&);
        uint32_t flags;
    };
    // Bit 1 is set by any real change, 2 by positions and 8 by materials; a topology edit sets all
    // four bits, which makes 15. Creating a writer counts as a change even if nothing is written,
    // while material indices that don't exist change nothing.
    const Case cases[] = {
        {"nothing", [](CPolygonMesh&) {}, 0},
        {"material", [](CPolygonMesh& m) { m.FindOrAddMaterial("wood"); }, 1 | 8},
        {"no material", [](CPolygonMesh& m) { m.SetMaterialFlags(5, 1), m.SetMaterialFlags(-1, 1); }, 0},
        {"positions", [](CPolygonMesh& m) { MeshStreamWriter<Vector>(m.m_VertexData, MeshSemantic::Position); }, 1 | 2},
        {"texcoords",
         [](CPolygonMesh& m) { MeshStreamWriter<Vector2D>(m.m_FaceVertexData, MeshSemantic::Texcoord); },
         1},
        {"smoothing", [](CPolygonMesh& m) { m.SetSmoothingAngle(40, true); }, 1},
        {"the same smoothing", [](CPolygonMesh& m) { m.SetSmoothingAngle(200, true); }, 0},
        {"topology", [](CPolygonMesh& m) { m.Topology().AddVertex(); }, 15},
    };
    for (const Case& c : cases) {
        CPolygonMesh mesh = MakeGrid(1, 1);
        // Done before the scope begins, so it isn't counted. An angle of 200 is limited to this
        // 180, which is why setting it reports no change.
        mesh.SetSmoothingAngle(180, false);
        CPolygonMeshChangeScope scope(std::string(80, 'x'));
        // Longer names are cut to 63 characters.
        EXPECT_EQ(scope.GetName().size(), 63u);
        EXPECT_TRUE(mesh.BeginChange(&scope));
        c.edit(mesh);
        EXPECT_TRUE(mesh.EndChange(&scope));
        EXPECT_EQ(scope.GetChangeFlags(), c.flags) << c.name;
    }
}
