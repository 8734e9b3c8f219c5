/*
 * Tests a half-edge mesh in which vertices, edges, faces and face corners are tables of handles,
 * some with value streams and morphs attached. Several tests build TwoSquares, edit it, and
 * compare counts, neighbours or values. FindFault then follows the links between the tables in
 * both directions, so a stale reference is noticed even where the counts are right; the table of
 * single edits and the random edits both rely on it. The rest covers checksums, morphs, material
 * and string lists, and KV3 output.
 */
#include "polygonmesh/polygonmeshdata.h"

#include "mathlib/vector.h"
#include "morv0/kv3text.h"

#include <random>

namespace {

using Faces = CUtlVector<FaceHandle_t>;
using Vertices = CUtlVector<VertexHandle_t>;

// Two squares side by side: a b c over d e f. Each corner has the number of its vertex.
struct TwoSquares {
    // The members are initialized from top to bottom and build on each other: the mesh, its
    // vertices, their short names, the faces, and then the streams, which are added when the
    // elements already exist. Keep this order; a structured binding below also depends on it.
    CPolygonMeshData mesh;
    Vertices v = mesh.AddVertices(6);
    VertexHandle_t a = v[0], b = v[1], c = v[2], d = v[3], e = v[4], f = v[5];
    // The left face runs from e to b and the right one from b to e. Opposite directions along the
    // common edge give both faces the same winding.
    FaceHandle_t left = mesh.AddFace(std::array{a, d, e, b}, 0), right = mesh.AddFace(std::array{b, e, f, c}, 1);
    int position = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
    int number = mesh.m_FaceVertices.m_Streams.AddStream("number", MeshStreamType::GenericFloat);

    TwoSquares() {
        for (int i = 0; i < 6; ++i) {
            // Places a, b, c at y = 0 and d, e, f at y = 1, with x from 0 to 2. For example, e is
            // number 4 and lies at (1, 1).
            mesh.m_Vertices.SetValue(position, v[i], Vector(float(i % 3), float(i / 3), 0));
            // An outgoing half-edge stands for one corner, so b and e, which belong to both
            // squares, have two values to set.
            for (HalfEdgeHandle_t h : mesh.GetOutgoingHalfEdges(v[i]))
                mesh.m_FaceVertices.SetValue(number, h, float(i));
        }
    }
};

// Returns the first broken rule as text, or an empty string for a sound mesh, so that a failed
// comparison prints the reason.
std::string FindFault(const CPolygonMeshData& mesh) {
    for (FaceHandle_t face : mesh.m_Faces.GetAllHandles()) {
        const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetFaceVertices(face);
        if (corners.Count() < 3) return "a face has fewer than three corners";
        for (HalfEdgeHandle_t h : corners) {
            const MeshFaceVertexRecord_t& corner = mesh.m_FaceVertices[h];
            // Going to the next corner and back must end at the same corner, and each corner on
            // the way must name this face.
            if (corner.face != face || mesh.GetPrevHalfEdge(corner.next) != h) return "a face's loop is broken";
            // A half-edge starts at its own corner's vertex and ends at the vertex of the next
            // corner.
            const VertexHandle_t end = mesh.GetHalfEdgeVertex(corner.next);
            const MeshEdgeRecord_t& edge = mesh.m_Edges[corner.edge];
            // Edges have no direction, so both pairs of ids are sorted before they are compared.
            if (std::minmax(edge.vertexA.id, edge.vertexB.id) != std::minmax(corner.vertex.id, end.id))
                return "a corner's edge leads elsewhere";
            if (!mesh.GetOutgoingHalfEdges(corner.vertex).HasElement(h)) return "a vertex doesn't know its corner";
        }
    }
    // The loop above went from faces to vertices. This one goes from vertices to corners and finds
    // entries left over from removed faces, which no face would lead to.
    int corners = 0;
    for (VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles())
        for (HalfEdgeHandle_t h : mesh.GetOutgoingHalfEdges(vertex)) {
            ++corners;
            if (mesh.GetHalfEdgeVertex(h) != vertex || !mesh.m_Faces.IsValid(mesh.GetHalfEdgeFace(h)))
                return "a vertex lists a foreign corner";
        }
    // If each corner is listed by exactly one vertex, the lists together are as long as the corner
    // table.
    if (corners != mesh.m_FaceVertices.Count()) return "there are corners without a vertex";
    // An edge lives only as long as a face uses it. Vertices are different: they may stand alone
    // and are not reported.
    for (EdgeHandle_t edge : mesh.m_Edges.GetAllHandles())
        if (mesh.GetFacesOfEdge(edge).IsEmpty()) return "there is an edge without a face";
    // The streams must grow and shrink together with the corner table, or values would belong to
    // the wrong corners.
    if (mesh.m_FaceVertices.m_Streams.GetValueCount() != mesh.m_FaceVertices.Count()) return "data without a corner";
    return {};
}

} // namespace

TEST(PolygonMeshData, AFaceThatComesBackAlongAnEdgeHasItOnce) {
    CPolygonMeshData mesh;
    const Vertices v = mesh.AddVertices(4);
    ASSERT_TRUE(mesh.AddFace(std::array{v[0], v[1], v[0], v[2], v[3]}, 0));
    // Five corners make five sides, but v0 to v1 and v1 to v0 are the same edge, which leaves
    // four.
    EXPECT_EQ(mesh.m_Edges.Count(), 4);
}

TEST(PolygonMeshData, AnswersAboutNeighbours) {
    const TwoSquares t;
    // The names are bound by position, in the order in which TwoSquares declares its members.
    const auto& [mesh, v, a, b, c, d, e, f, left, right, position, number] = t;
    // Two squares have 4 + 4 sides, and the one between b and e is shared.
    EXPECT_EQ(mesh.m_Edges.Count(), 7);
    EXPECT_EQ(mesh.GetVerticesOfFace(left), (Vertices{a, d, e, b}));
    EXPECT_EQ(mesh.GetEdgesOfFace(left).Count(), 4);
    EXPECT_EQ(mesh.GetFacesOfVertex(b), (Faces{right, left})) << "the corner added last comes first";
    EXPECT_EQ(mesh.GetEdgesOfVertex(b).Count(), 3);
    EXPECT_EQ(mesh.GetFacesOfEdge(mesh.FindEdge(e, b)), (Faces{right, left}));
    EXPECT_FALSE(mesh.IsOpenEdge(mesh.FindEdge(b, e)));
    EXPECT_TRUE(mesh.IsOpenEdge(mesh.FindEdge(a, b)));
    EXPECT_EQ(mesh.FindEdge(a, b), mesh.FindEdge(b, a));
    // a and e are opposite corners of the left square: they share a face but no edge.
    EXPECT_FALSE(mesh.FindEdge(a, e));
    EXPECT_EQ(mesh.GetFacesSharedByVertices(a, e), (Faces{left}));
    EXPECT_FALSE(mesh.DoVerticesShareFace(a, c));
    EXPECT_FALSE(mesh.FindFaceVertex(right, a));
    EXPECT_EQ(mesh.GetFaceVertexCount({}), 0);
    // b is on the shared edge, but its edges to a and c have only one face each, and that makes it
    // open.
    EXPECT_TRUE(mesh.IsOpenVertex(b));
}

TEST(PolygonMeshData, EditsKeepWhatTheyDoNotChange) {
    // An edit and the table sizes expected after it. The lambdas capture nothing, so they convert
    // to plain function pointers.
    struct Case {
        const char* name;
        void (*edit)(TwoSquares&);
        int vertices, edges, faces, corners;
    };
    // Splitting a face adds an edge, a face and two corners; splitting the shared edge adds a
    // vertex, an edge and a corner in both faces. Removing the left face takes a and d along
    // unless the flag keeps them. Merging b and e shrinks both squares to triangles. Merging a and
    // e folds the left square up, so it disappears together with d. Merging a and c turns the
    // edges a-b and b-c into one, hence 6 edges.
    const Case cases[] = {
        {"nothing", [](TwoSquares&) {}, 6, 7, 2, 8},
        {"split face", [](TwoSquares& t) { EXPECT_TRUE(t.mesh.SplitFace(t.left, t.a, t.e)); }, 6, 8, 3, 10},
        {"split face between neighbours",
         [](TwoSquares& t) { EXPECT_FALSE(t.mesh.SplitFace(t.left, t.a, t.b)); },
         6,
         7,
         2,
         8},
        {"split edge", [](TwoSquares& t) { EXPECT_TRUE(t.mesh.SplitEdge(t.mesh.FindEdge(t.b, t.e))); }, 7, 8, 2, 10},
        {"split no edge", [](TwoSquares& t) { EXPECT_FALSE(t.mesh.SplitEdge({})); }, 6, 7, 2, 8},
        {"flip", [](TwoSquares& t) { t.mesh.FlipAllFaces(); }, 6, 7, 2, 8},
        {"remove face", [](TwoSquares& t) { t.mesh.RemoveFace(t.left, false); }, 4, 4, 1, 4},
        {"remove face only", [](TwoSquares& t) { t.mesh.RemoveFace(t.left, true); }, 6, 4, 1, 4},
        {"remove vertex", [](TwoSquares& t) { t.mesh.RemoveVertex(t.b, false); }, 5, 6, 2, 6},
        {"remove corner of triangle",
         [](TwoSquares& t) {
             // The split leaves the triangles a d e and a e b. Without d the first has only two
             // corners, too few for a face, so it goes away and 3 + 4 = 7 corners remain.
             t.mesh.SplitFace(t.left, t.a, t.e);
             t.mesh.RemoveVertex(t.d, false);
         },
         5,
         6,
         2,
         7},
        {"collapse", [](TwoSquares& t) { EXPECT_TRUE(t.mesh.MergeVertices(t.b, t.e, 0, 1)); }, 5, 6, 2, 6},
        {"merge across a face", [](TwoSquares& t) { EXPECT_TRUE(t.mesh.MergeVertices(t.a, t.e, 0, 1)); }, 4, 4, 1, 4},
        {"merge not across a face",
         [](TwoSquares& t) { EXPECT_FALSE(t.mesh.MergeVertices(t.a, t.e, MESH_MERGE_NOT_IN_ONE_FACE, 1)); },
         6,
         7,
         2,
         8},
        {"merge ends",
         [](TwoSquares& t) { EXPECT_TRUE(t.mesh.MergeVertices(t.a, t.c, MESH_MERGE_OPEN_ONLY, 1)); },
         5,
         6,
         2,
         8},
        {"merge with itself", [](TwoSquares& t) { EXPECT_FALSE(t.mesh.MergeVertices(t.a, t.a, 0, 1)); }, 6, 7, 2, 8},
        {"add nothing",
         [](TwoSquares& t) {
             // Neither an empty list nor one with a null vertex makes a face, and the refused call
             // must leave no edges or corners behind.
             EXPECT_FALSE(t.mesh.AddFace({}, 0));
             EXPECT_FALSE(t.mesh.AddFace(std::array{t.a, VertexHandle_t(), t.b}, 0));
         },
         6,
         7,
         2,
         8},
    };
    for (const Case& c : cases) {
        // Built anew for each case, so that the expected counts don't depend on earlier edits.
        TwoSquares t;
        c.edit(t);
        const std::array counts{
            t.mesh.m_Vertices.Count(), t.mesh.m_Edges.Count(), t.mesh.m_Faces.Count(), t.mesh.m_FaceVertices.Count()};
        EXPECT_EQ(counts, (std::array{c.vertices, c.edges, c.faces, c.corners})) << c.name;
        EXPECT_EQ(FindFault(t.mesh), "") << c.name;
    }
}

TEST(PolygonMeshData, NewElementsTakeTheirNeighboursData) {
    TwoSquares t;
    // The new vertex lies halfway between b at (1, 0) and e at (1, 1). Its corner in each face
    // gets the mean of the numbers 1 and 4.
    const VertexHandle_t middle = t.mesh.SplitEdge(t.mesh.FindEdge(t.b, t.e));
    EXPECT_EQ(t.mesh.m_Vertices.GetValue<Vector>(t.position, middle), Vector(1, 0.5f, 0));
    for (HalfEdgeHandle_t h : t.mesh.GetOutgoingHalfEdges(middle))
        EXPECT_EQ(t.mesh.m_FaceVertices.GetValue<float>(t.number, h), 2.5f);

    FaceHandle_t newFace;
    // The first split gave the right face five corners: b, middle, e, f, c. The cut from c to e
    // hands c, b, middle, e to the new face and leaves e, f, c in the old one. The corners added
    // at the cut copy the values found there, so those at e still have 4.
    t.mesh.SplitFace(t.right, t.c, t.e, &newFace);
    EXPECT_EQ(t.mesh.GetFaceMaterial(newFace), 1);
    EXPECT_EQ(t.mesh.GetVerticesOfFace(newFace), (Vertices{t.c, t.b, middle, t.e}));
    for (HalfEdgeHandle_t h : t.mesh.GetOutgoingHalfEdges(t.e))
        EXPECT_EQ(t.mesh.m_FaceVertices.GetValue<float>(t.number, h), 4);

    // The second vertex survives the merge, and the last argument measures the way from the first
    // to the second: a quarter of the way from y = 0 to y = 1.
    t.mesh.MergeVertices(t.a, t.d, 0, 0.25f);
    EXPECT_EQ(t.mesh.m_Vertices.GetValue<Vector>(t.position, t.d), Vector(0, 0.25f, 0));
}

TEST(PolygonMeshData, RandomEditsLeaveASoundMesh) {
    for (uint32_t seed = 0; seed < 60; ++seed) {
        // The seed alone determines the numbers drawn, and it is part of the failure message, so a
        // failing run can be repeated.
        std::mt19937 random(seed);
        TwoSquares t;
        // The index may equal Count, one past the last element, so the edits also meet handles
        // that name nothing. The + 1 also keeps the modulo from dividing by zero once a table is
        // empty.
        auto any = [&random](const auto& table) {
            return table.GetHandleByDataIndex(int(random() % uint32_t(table.Count() + 1)));
        };
        for (int step = 0; step < 40; ++step) {
            CPolygonMeshData& mesh = t.mesh;
            const VertexHandle_t a = any(mesh.m_Vertices), b = any(mesh.m_Vertices);
            // 6, 7 and 8 have no case of their own and split an edge, which keeps adding elements
            // for the removing edits to work on.
            const int edit = int(random() % 9);
            switch (edit) {
            case 0: mesh.RemoveVertex(a, random() % 2); break;
            case 1: mesh.RemoveFace(any(mesh.m_Faces), random() % 2); break;
            case 2: mesh.MergeVertices(a, b, random() % 4, 0.5f); break;
            case 3: mesh.FlipAllFaces(); break;
            case 4: mesh.SplitFace(any(mesh.m_Faces), a, b); break;
            // If a names no vertex the face is refused, but the three new vertices remain. That is
            // still a sound mesh.
            case 5: mesh.AddFace(std::array{mesh.AddVertex(), a, mesh.AddVertex(), mesh.AddVertex()}, 0); break;
            default: mesh.SplitEdge(any(mesh.m_Edges)); break;
            }
            // Checked after each step and with ASSERT, since later edits on a broken mesh would
            // hide which one did the damage.
            ASSERT_EQ(FindFault(mesh), "") << "edit " << edit << ", seed " << seed << ", step " << step;
        }
    }
}

TEST(PolygonMeshData, ChecksumKnowsTheMeshAndNotItsHistory) {
    TwoSquares t;
    const uint64_t before = t.mesh.ComputeChecksum();
    const CPolygonMeshData copy = t.mesh;
    EXPECT_EQ(copy.ComputeChecksum(), before);
    // The vertex is added and removed again. The contents are as before, so traces of its
    // existence must not reach the checksum.
    t.mesh.m_Vertices.RemoveElement(t.mesh.AddVertex());
    // The attributes are not part of the checksum either.
    t.mesh.m_Attributes.SetInt(1);
    EXPECT_EQ(t.mesh.ComputeChecksum(), before);

    const std::pair<const char*, void (*)(TwoSquares&)> changes[] = {
        {"winding", [](TwoSquares& s) { s.mesh.FlipAllFaces(); }},
        {"a value", [](TwoSquares& s) { s.mesh.m_Vertices.SetValue(s.position, s.a, Vector(9, 0, 0)); }},
        {"a material", [](TwoSquares& s) { s.mesh.AddMaterial(); }},
        {"a string", [](TwoSquares& s) { s.mesh.AddString("bone"); }},
        {"a morph", [](TwoSquares& s) { s.mesh.m_Vertices.m_Morphs.AddMorph("smile"); }},
    };
    // Each change is made to a newly built mesh with the same contents as the one behind `before`,
    // so the change alone accounts for a different checksum.
    for (const auto& [name, change] : changes) {
        TwoSquares changed;
        change(changed);
        EXPECT_NE(changed.mesh.ComputeChecksum(), before) << name;
    }
}

TEST(PolygonMeshData, MorphsLoseRemovedElements) {
    TwoSquares t;
    CMeshMorphList& morphs = t.mesh.m_Vertices.m_Morphs;
    EXPECT_FALSE(t.mesh.HasMorphs());
    EXPECT_EQ(morphs.AddMorph("Smile"), 0);
    // Morph names are unique in any letter case, like stream names.
    EXPECT_EQ(morphs.AddMorph("smile"), -1);
    EXPECT_TRUE(t.mesh.HasMorphs());
    morphs[0].m_Values.AddStream("offset", MeshStreamType::GenericFloat);
    for (int i = 0; i < 3; ++i) {
        const float offset = float(i);
        // A morph stores values only for the elements entered in it. AddEntry takes a vertex id
        // and returns the row for its value, so a, b and c get the offsets 0, 1 and 2.
        morphs[0].m_Values.GetStream(0).SetValue(morphs[0].AddEntry(t.v[i].id), &offset);
    }
    t.mesh.RemoveVertex(t.a, true);
    EXPECT_EQ(morphs[0].FindEntry(t.a.id), -1);
    // The row is looked up again by id, because removing the entry of a may have moved the others.
    EXPECT_EQ(morphs[0].m_Values.GetStream(0).GetValues<float>()[morphs[0].FindEntry(t.c.id)], 2);
    EXPECT_EQ(morphs[0].m_Values.GetValueCount(), 2);

    CPolygonMeshData other;
    // This morph has no streams yet, so nothing contradicts the float offset. An int stream of the
    // same name does.
    other.m_Vertices.m_Morphs.AddMorph("SMILE");
    EXPECT_TRUE(t.mesh.HasCompatibleStreams(other));
    other.m_Vertices.m_Morphs[0].m_Values.AddStream("offset", MeshStreamType::GenericInt);
    EXPECT_FALSE(t.mesh.HasCompatibleStreams(other));
}

TEST(PolygonMeshData, ListsOfMaterialsAndStrings) {
    CPolygonMeshData mesh, other;
    EXPECT_TRUE(mesh.IsEmpty());
    // The list accepts names that differ only in case, as its entries are told apart by index.
    for (const char* name : {"metal", "wood", "METAL"}) mesh.SetMaterialName(mesh.AddMaterial(), name);
    // Index 3 is one past the end: the call changes nothing and adds no material.
    mesh.SetMaterialName(3, "x");
    EXPECT_EQ(mesh.FindMaterialsByName("Metal"), (CUtlVector<int>{0, 2}));
    EXPECT_EQ(mesh.GetMaterialName(3), nullptr);
    EXPECT_STREQ(mesh.GetMaterialName(1), "wood");

    const CUtlString strings[] = {"a", "Bone", "c", "d"};
    mesh.SetStringList(strings);
    // The indices refer to the list before the removal: 0 and 2 are "a" and "c". Taking 2 after
    // "a" had gone would hit "d". The 9 is out of range and ignored.
    mesh.RemoveStrings(std::array{0, 2, 9});
    EXPECT_EQ(mesh.GetStringList(), (CUtlVector<CUtlString>{"Bone", "d"}));
    // Adding finds "Bone" in any letter case and returns its index instead of storing a second
    // spelling.
    EXPECT_EQ(mesh.AddString("BONE"), 0);
    EXPECT_EQ(mesh.FindString("BONE", true), -1);
    // A string may be renamed to another spelling of itself, but not to the name of a different
    // string.
    EXPECT_TRUE(mesh.RenameString("BONE", "bone"));
    EXPECT_FALSE(mesh.RenameString("d", "bone"));

    other.SetMaterialName(other.AddMaterial(), "Metal");
    for (const char* text : {"root", "BONE"}) other.AddString(text);
    // "Metal" matches neither "metal" nor "METAL" exactly, so it is appended as number 3. The
    // result maps the other mesh's indices to those of this mesh.
    EXPECT_EQ(mesh.MergeMaterialList(other), (CUtlVector<int>{3})) << "letter case tells materials apart";
    // "root" is appended as 2, while "BONE" finds "bone" at 0.
    EXPECT_EQ(mesh.MergeStringList(other), (CUtlVector<int>{2, 0}));
    // Only the listed string 1 is merged. The other gets -1, even though "root" is already in this
    // list.
    EXPECT_EQ(mesh.MergeStringList(other, std::array{1}), (CUtlVector<int>{-1, 0}));
    mesh.Clear();
    EXPECT_TRUE(mesh.IsEmpty());
}

TEST(PolygonMeshData, ParticleSnapshotsHoldTheVertices) {
    CPolygonMeshData mesh;
    mesh.AddVertices(2);
    CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    const Vector position(1, 2, 3);
    // Has the memory layout of one stream value: an int index followed by a float weight.
    const struct {
        int bone;
        float weight;
    } weight{7, 0.25f};
    // The streams come after the vertices, so both vertices take the defaults without any value
    // being set.
    streams.AddStream("position", MeshStreamType::Position3D, 0, &position);
    streams.AddStream("weights", MeshStreamType::BoneIndexAndWeight, 0, &weight);
    mesh.AddString("a");
    KeyValues3 expected, snapshot;
    CUtlString error;
    ASSERT_TRUE(LoadKV3Text_NoHeader(&expected, &error, R"({
        string_list = ["a"]
        stream_data = {
            num_values = 2
            streams = [
                { name = "position", type = "position_3d", values = [[1.0, 2.0, 3.0], [1.0, 2.0, 3.0]] },
                { name = "weights", type = "bone_index_and_weight", values = [[7, 0.25], [7, 0.25]] }
            ]
        }
    })"))
        << error;
    // Both trees are saved by the same writer and compared as text, so the layout of the literal
    // above doesn't matter and a failure shows readable output.
    mesh.WriteKV3(snapshot);
    std::string written, wanted;
    SaveKV3Text_NoHeader(snapshot, &error, &written);
    SaveKV3Text_NoHeader(expected, &error, &wanted);
    EXPECT_EQ(written, wanted);
}
