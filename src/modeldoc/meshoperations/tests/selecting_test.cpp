/*
 * Checks which vertices, edges and faces the selecting operations pick, and the messages they
 * leave. A run starts with everything selected unless Load is given "select_all = false". An
 * operation hands its selection to its children and not to its siblings, so nested operations in
 * the texts below form a chain. After the run the tests look at the selection of the last
 * operation, either as text or through m_pLast. The grids are small enough to count the expected
 * numbers by hand.
 */
#include "testoperations.h"

namespace {

// A grid of 4 x 4 squares from (0, 0) to (4, 4): 25 vertices, 40 edges, 16 faces.
TEST_F(MeshOperations, Select) {
    // An operation leaves the kinds it is not told to touch as they were, so edges stay at 40
    // where select_edges is off. In the first box row, four vertices lie inside and an edge counts
    // as soon as it touches the box: 4 * 4 edges, less the 4 counted twice, make 12. The box of 3
    // around the centre takes 9 inner vertices away and leaves 16. With only_open_edges, just the
    // 16 vertices on the border are inverted, which leaves the 9 inside.
    const struct {
        const char *operations, *selected, *message;
    } cases[] = {
        {R"({ _class = "Select All" select_edges = false })", "25 vertices, 40 edges, 16 faces", ""},
        {R"({ _class = "Select None" deselect_vertices = false })", "25 vertices, 0 edges, 0 faces", ""},
        {R"({ _class = "Select None" deselect_vertices = false deselect_edges = false deselect_faces = false })",
         "25 vertices, 40 edges, 16 faces",
         "No component selection made; node will have no effect.\n"},
        {R"({ _class = "Selection Invert" })", "0 vertices, 0 edges, 0 faces", ""},
        // The box covers the square from (1, 1) to (2, 2) with its border.
        {R"({ _class = "Select in Box" clear_selection = true position = [ 1.5, 1.5, 0 ] box_dimensions = [ 1, 1, 1 ] })",
         "4 vertices, 12 edges, 0 faces",
         ""},
        {R"({ _class = "Select in Box" selection_mode = "SELECTION_SUBTRACT" select_edges = false
              position = [ 2, 2, 0 ] box_dimensions = [ 3, 3, 1 ] })",
         "16 vertices, 40 edges, 16 faces",
         ""},
        {R"({ _class = "Select in Box" selection_mode = "selection_invert" select_edges = false only_open_edges = true
              position = [ 2, 2, 0 ] box_dimensions = [ 9, 9, 9 ] })",
         "9 vertices, 40 edges, 16 faces",
         ""},
        {R"({ _class = "Select in Box" clear_selection = true position = [ 50, 0, 0 ] })",
         "0 vertices, 0 edges, 0 faces",
         "No mesh components selected by box-selection.\n"},
        {R"({ _class = "Select Face by Trace" selection_mode = 1 position = [ 1.5, 1.5, 9 ] angle = [ 90, 0, 0 ] })",
         "25 vertices, 40 edges, 15 faces",
         ""},
        {R"({ _class = "Select Face by Trace" selection_mode = 1 position = [ 1.5, 1.5, 1001 ] angle = [ 90, 0, 0 ] })",
         "25 vertices, 40 edges, 16 faces",
         ""},
        {R"({ _class = "Select Faces by Angle" selection_mode = 1 angle = [ -45, 0, 0 ] angle_dot_product = 0.7 })",
         "25 vertices, 40 edges, 0 faces",
         ""},
        {R"({ _class = "Select Faces by Angle" selection_mode = 1 angle = [ -45, 0, 0 ] angle_dot_product = 0.71 })",
         "25 vertices, 40 edges, 16 faces",
         "No faces selected by facing angle.\n"},
        {R"({ _class = "Select Vertices by Weight" bone_name = "hand" })", "0 vertices, 40 edges, 16 faces", ""},
        // One face, and what can be made of it.
        {R"({ _class = "Select None" children = [ { _class = "Select Face by Trace" position = [ 1.5, 1.5, 9 ]
              angle = [ 90, 0, 0 ] children = [ { _class = "Selection Convert" conversion_method = "face_to_edge"
              clear_rest_of_selection = true } ] } ] })",
         "0 vertices, 4 edges, 0 faces",
         ""},
        {R"({ _class = "Select None" children = [ { _class = "Select Face by Trace" position = [ 1.5, 1.5, 9 ]
              angle = [ 90, 0, 0 ] children = [ { _class = "Selection Grow or Shrink" affect_faces = true
              iterations = 1 } ] } ] })",
         "0 vertices, 0 edges, 5 faces",
         ""},
        {R"({ _class = "Select None" children = [ { _class = "Select Face by Trace" position = [ 1.5, 1.5, 9 ]
              angle = [ 90, 0, 0 ] children = [ { _class = "Selection Grow or Shrink" affect_faces = true
              iterate_to_element = true children = [ { _class = "Selection Grow or Shrink" affect_faces = true
              grow_or_shrink = "selection_shrink" } ] } ] } ] })",
         "0 vertices, 0 edges, 16 faces",
         ""},
        {R"({ _class = "Select Face by Trace" selection_mode = 1 position = [ 1.5, 1.5, 9 ] angle = [ 90, 0, 0 ]
              children = [ { _class = "Selection Grow or Shrink" affect_faces = true iterate_to_element = true
              grow_or_shrink = "selection_shrink" } ] })",
         "25 vertices, 40 edges, 0 faces",
         ""},
        {R"({ _class = "Select None" children = [ { _class = "Select Face by Trace" position = [ 1.5, 1.5, 9 ]
              angle = [ 90, 0, 0 ] children = [ { _class = "Select Faces by Material" } ] } ] })",
         "0 vertices, 0 edges, 16 faces",
         ""},
    };
    for (const auto& row : cases) {
        // Names the row in the output when a check fails, since the rows share the same lines of
        // code.
        SCOPED_TRACE(row.operations);
        Load(row.operations);
        // Each row needs a new mesh and a new Load, as both carry the results of a run.
        GridMesh mesh(4, 4);
        Run(mesh);
        // An angle of -45 looks up along (0.71, 0, 0.71), whose dot product with the faces' normal
        // is 0.7071: above 0.7 and below 0.71. Growing one face gives 5, because neighbours share
        // an edge and diagonal ones do not count. Shrinking a full selection keeps all 16 faces,
        // since the border of the mesh is no border of the selection; with one face missing,
        // shrinking to the limit eats away the rest. A trace from 1001 units above is too far away
        // to hit.
        EXPECT_EQ(Selected(), row.selected);
        EXPECT_EQ(Messages(), row.message);
    }
}

TEST_F(MeshOperations, SelectionsReachOnlyTheOperationsBelow) {
    // The two operations are siblings. What the first selects ends with it, and the second starts
    // from the empty selection that "select_all = false" gives, so it deletes nothing and says so.
    Load(R"({ _class = "Select All" },
            { _class = "Delete Selection" delete_vertices = false delete_edges = false })",
         "select_all = false");
    GridMesh mesh(2, 2);
    Run(mesh);
    EXPECT_EQ(mesh.m_Faces.Count(), 4);
    EXPECT_EQ(Messages(), "Selection was empty; no mesh components deleted.\n");
}

TEST_F(MeshOperations, ShrinkByTheBorder) {
    // The box runs from 2 to 8 and holds 49 vertices; the faces that touch them run from 1 to 9, 8
    // x 8 = 64. A shrink takes one ring off the chosen kind alone: 7 x 7 vertices become 5 x 5,
    // while 8 x 8 faces become 6 x 6 and after two rounds 4 x 4.
    const struct {
        const char *settings, *selected;
    } cases[] = {
        {"affect_vertices = true", "25 vertices, 0 edges, 64 faces"},
        {"affect_faces = true", "49 vertices, 0 edges, 36 faces"},
        {"affect_faces = true iterations = 2", "49 vertices, 0 edges, 16 faces"},
    };
    for (const auto& row : cases) {
        // 7 x 7 vertices in the middle, with the faces around them.
        Load(std::string(R"({ _class = "Select in Box" clear_selection = true select_edges = false
                position = [ 5, 5, 0 ] box_dimensions = [ 6, 6, 1 ] children = [
            { _class = "Selection Convert" conversion_method = "vertex_to_face" children = [
                { _class = "Selection Grow or Shrink" grow_or_shrink = "selection_shrink" )") +
             row.settings + " } ] } ] }");
        GridMesh mesh(10, 10);
        Run(mesh);
        EXPECT_EQ(Selected(), row.selected) << row.settings;
    }
}

// What one operation removes is not selected for the next one, which would take its place for (0, 0, 0).
TEST_F(MeshOperations, RemovedElementsAreNotSelected) {
    Load(R"({ _class = "Select None" children = [ { _class = "Select in Box" position = [ 2, 1, 0 ]
              select_edges = false box_dimensions = [ 0.5, 9, 9 ] children = [ { _class = "Delete Selection" } ] } ] },
            { _class = "Center Vertices" position = [ 100, 0, 0 ] })");
    GridMesh mesh(2, 2);
    Run(mesh);
    // The box takes the three vertices at x = 2 out of nine. The rest stand at x = 0 and x = 1, so
    // once they are centred on 100 they must be at 99.5 and 100.5.
    ASSERT_EQ(mesh.m_Vertices.Count(), 6);
    for (const VertexHandle_t vertex : mesh.m_Vertices.GetAllHandles())
        EXPECT_NEAR(std::abs(mesh.At(vertex).x - 100), 0.5f, 1e-5f);
}

TEST_F(MeshOperations, GrowOverSeams) {
    const auto grow = [&](const char* settings) {
        // The small box around the origin selects a single corner of the first square, which is
        // where the growing starts.
        Load(std::string(R"({ _class = "Select in Box" position = [ 0, 0, 0 ] select_edges = false
                              box_dimensions = [ 0.5, 0.5, 9 ] children = [ { _class = "Selection Grow or Shrink"
                              affect_vertices = true )") +
                 settings + " } ] }",
             "select_all = false");
        GridMesh mesh(1, 1);
        // A second square beside the first, with corners of its own at their common side.
        const CUtlVector<VertexHandle_t> v = mesh.AddVertices(4);
        // The last corner has a z of -0, which equals 0 but has other bits, so a comparison of the
        // raw bytes would miss that it shares its place with a corner of the first square.
        const Vector positions[] = {{1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, -0.0f}};
        for (int i = 0; i < 4; ++i) mesh.m_Vertices.SetValue(mesh.positions, v[i], positions[i]);
        mesh.AddFace(v, 0);
        Run(mesh);
        return m_pLast->GetSelection().m_Vertices.Count();
    };
    // One step reaches the two neighbours along the edges. Without a limit the growth fills the
    // square but stops at the seam, where the squares share no vertices; only
    // copositional_vertices carries it over to the other four.
    EXPECT_EQ(grow("iterations = 1"), 3);
    EXPECT_EQ(grow("iterate_to_element = true"), 4);
    EXPECT_EQ(grow("iterate_to_element = true copositional_vertices = true"), 8);
}

TEST_F(MeshOperations, SelectOverlappingTextureCoordinates) {
    const auto select = [&](Vector2D offset) {
        Load(R"({ _class = "Select Faces With Overlapping UVs" stream_name = "TEXCOORD" })");
        GridMesh mesh(2, 1);
        const int stream = mesh.AddTexcoords();
        // Shifts the second square within the texture only; its vertices stay where they are. The
        // stream is found although the operation writes its name in capitals.
        for (const HalfEdgeHandle_t corner : mesh.GetFaceVertices(mesh.f[1]))
            mesh.m_FaceVertices.SetValue(
                stream, corner, mesh.m_FaceVertices.GetValue<Vector2D>(stream, corner) + offset);
        Run(mesh);
        return m_pLast->GetSelection().m_Faces.Count();
    };
    // All faces are selected at the start, so a result of 0 also shows that the old selection is
    // replaced. Squares that only share a border do not overlap. The last offset is a whole number
    // of repeats, yet nothing is selected: coordinates are compared as they are, without wrapping
    // them into 0 to 1.
    EXPECT_EQ(select({0, 0}), 0) << "neighbours";
    EXPECT_EQ(select({-0.5f, 0}), 2);
    EXPECT_EQ(select({-1, 0}), 2) << "one above the other";
    EXPECT_EQ(select({5, 0}), 0);
}

TEST_F(MeshOperations, SelectByWeight) {
    const auto select = [&](const char* settings) {
        Load(std::string(R"({ _class = "Select Vertices by Weight" )") + settings + " }", "select_all = false");
        GridMesh mesh(1, 1);
        // Laid out like an element of the stream, an index followed by a weight, because the
        // values are handed over as raw data.
        const struct {
            int bone;
            float weight;
        } none{-1, 1}, half{0, 0.5f};
        mesh.AddString("hand");
        // New elements start as "none", whose bone of -1 marks a vertex without a bone. Only the
        // first vertex then gets half a weight on the hand.
        const int stream = mesh.m_Vertices.m_Streams.AddStream("weights", MeshStreamType::BoneIndexAndWeight, 0, &none);
        mesh.m_Vertices.SetValue(stream, mesh.v[0], half);
        Run(mesh);
        return std::to_string(m_pLast->GetSelection().m_Vertices.Count()) + " " + Messages();
    };
    // The weight must be above the threshold: 0.5 passes 0.4 but not 0.5. The unweighted vertices
    // are the three with bone -1, even though the weight stored beside it is 1.
    EXPECT_EQ(select(R"(bone_name = "HAND" weight_threshold = 0.4)"), "1 ");
    EXPECT_EQ(select(R"(bone_name = "HAND" weight_threshold = 0.5)"),
              "0 No vertices selected by index and weight threshold.\n");
    EXPECT_EQ(select(R"(bone_name = "foot")"),
              "0 Unknown bone: foot\nNo vertices selected by index and weight threshold.\n");
    EXPECT_EQ(select("select_unweighted = true"), "3 ");
}

TEST_F(MeshOperations, DescribeThemselves) {
    // The text depends on the settings alone, so nothing is run. The mode changes the verb, as in
    // "Box De-Select", and iterate_to_element puts "to Limit" in place of the number of steps.
    // With every kind switched off the brackets stay, but empty.
    const struct {
        const char *operation, *text;
    } cases[] = {
        {R"({ _class = "Select All" select_edges = false })", "Select All (Vertices, Faces)"},
        {R"({ _class = "Selection Invert" invert_vertex_selection = false invert_edge_selection = false
              invert_face_selection = false })",
         "Selection Invert ()"},
        {R"({ _class = "Select in Box" selection_mode = "selection_subtract" })", "Box De-Select (Vertices, Edges)"},
        {R"({ _class = "Selection Grow or Shrink" affect_vertices = true affect_faces = true iterations = 2 })",
         "Grow Selection x2 (Vertices, Faces)"},
        {R"({ _class = "Selection Grow or Shrink" affect_edges = true iterate_to_element = true grow_or_shrink = 1 })",
         "Shrink Selection to Limit (Edges)"},
        {R"({ _class = "Selection Convert" })", "Convert Selection (Vertices to Faces)"},
        {R"({ _class = "Delete Selection" })", "Delete Selected (Vertices, Edges, Faces)"},
        {R"({ _class = "Select Vertices by Weight" bone_name = "hand" weight_threshold = 0.5 })",
         "Select Vertices w/ >0.5 weight to 'hand'"},
    };
    for (const auto& row : cases) {
        Load(row.operation);
        CUtlString text;
        EXPECT_TRUE(m_pLast->GetDisplayText(&text, 0));
        EXPECT_EQ(text, row.text);
    }
}

} // namespace
