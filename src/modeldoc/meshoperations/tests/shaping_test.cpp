/*
 * Checks the operations that cut, move, weld, thicken or wrap a mesh, and that normals, morphs,
 * materials and skinning come along. Most tests run an operation on a small grid and compare the
 * number of elements and the bounds as text. Others look at the direction of each face, at the
 * deltas of a morph or at the size of a hull. The last one presses the buttons of an operation
 * after a run and takes the changes back.
 */
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/renderprimitives.h"
#include "meshprocessing/skinning.h"
#include "testoperations.h"

#include <iomanip>
#include <sstream>

namespace {

std::string Describe(const CPolygonMeshData& mesh) {
    const MeshBounds_t bounds = ComputePositionBounds(mesh);
    // Three significant digits are enough for these sizes and hide rounding errors, so that
    // 0.4999999 reads as 0.5.
    std::ostringstream text;
    text << std::setprecision(3) << mesh.m_Vertices.Count() << " vertices, " << mesh.m_Faces.Count() << " faces";
    // Without vertices there are no bounds worth printing.
    if (mesh.m_Vertices.Count() > 0)
        text << ", x " << bounds.mins.x << " to " << bounds.maxs.x << ", y " << bounds.mins.y << " to " << bounds.maxs.y
             << ", z " << bounds.mins.z << " to " << bounds.maxs.z;
    return text.str();
}

// A grid of 2 x 2 squares from (0, 0) to (2, 2), with normals.
TEST_F(MeshOperations, ChangeTheShape) {
    // Slice keeps what lies behind its plane by default: cut at x = 0.5, two squares remain as
    // strips. Centring with place_on_floor ignores the height of 3 and puts the lowest point at 0.
    // A Vertex Transform alone does nothing; its child gives the target, and a box of 20 against
    // the default 10 doubles x. Neighbours are 1 apart and diagonals 1.41, so welding at 1.1 joins
    // neighbours only. It does not chain from one to the next, or a single vertex would remain
    // instead of five.
    const struct {
        const char *operations, *result;
    } cases[] = {
        {R"({ _class = "Slice" position = [ 0.5, 0, 0 ] })", "6 vertices, 2 faces, x 0 to 0.5, y 0 to 2, z 0 to 0"},
        {R"({ _class = "Slice" position = [ 0.5, 0, 0 ] slice_type = "remove_behind" })",
         "9 vertices, 4 faces, x 0.5 to 2, y 0 to 2, z 0 to 0"},
        // No edge of the mesh reaches into this box.
        {R"({ _class = "SliceBox" position = [ 0.5, 0.5, 0 ] box_dimensions = [ 0.5, 0.5, 1 ] })",
         "4 vertices, 1 faces, x 0.25 to 0.75, y 0.25 to 0.75, z 0 to 0"},
        {R"({ _class = "SliceBox" position = [ 1, 1, 0 ] box_dimensions = [ 9, 9, 9 ] })",
         "9 vertices, 4 faces, x 0 to 2, y 0 to 2, z 0 to 0"},
        {R"({ _class = "Center Vertices" position = [ 5, 0, 3 ] angle = [ 0, 90, 0 ] place_on_floor = true })",
         "9 vertices, 4 faces, x 4 to 6, y -1 to 1, z 0 to 0"},
        {R"({ _class = "Vertex Transform" })", "9 vertices, 4 faces, x 0 to 2, y 0 to 2, z 0 to 0"},
        {R"({ _class = "Vertex Transform" children = [
              { _class = "Vertex Transform" position = [ 0, 0, 4 ] box_dimensions = [ 20, 10, 0 ] } ] })",
         "9 vertices, 4 faces, x 0 to 4, y 0 to 2, z 4 to 4"},
        {R"({ _class = "Vertex Weld" weld_threshold = 1.1 })", "5 vertices, 3 faces, x 0 to 2, y 0 to 2, z 0 to 0"},
        // The moved faces, eight sides and the back.
        {R"({ _class = "Inflate" amount = 0.5 build_sides = true build_backfaces = true })",
         "26 vertices, 16 faces, x 0 to 2, y 0 to 2, z 0 to 0.5"},
        {R"({ _class = "Inflate" amount = -0.5 })", "9 vertices, 4 faces, x 0 to 2, y 0 to 2, z -0.5 to -0.5"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.operations);
        Load(row.operations);
        GridMesh mesh(2, 2);
        const Vector up(0, 0, 1);
        // The default value reaches every corner, so all faces have a normal for Inflate to
        // follow. That is why an amount of 0.5 ends at z = 0.5.
        mesh.m_FaceVertices.m_Streams.AddStream("normal", MeshStreamType::Normal3D, 0, &up);
        Run(mesh);
        EXPECT_EQ(Describe(mesh), row.result);
        // Counts and bounds can be right in a damaged mesh, so the mesh itself is examined as
        // well.
        EXPECT_EQ(FindFault(mesh), "");
        EXPECT_EQ(Messages(), "");
    }
}

// A shell that is closed, with every face looking outwards.
TEST_F(MeshOperations, InflateIntoAClosedShell) {
    // Both signs are needed. With a negative amount the moved face lies on the other side of the
    // back, and a winding that suits 0.5 would turn the shell inside out.
    for (const char* settings : {"amount = 0.5", "amount = -0.5"}) {
        Load(std::string("{ _class = \"Inflate\" build_sides = true build_backfaces = true ") + settings + " }");
        GridMesh mesh(1, 1);
        const Vector up(0, 0, 1);
        mesh.m_FaceVertices.m_Streams.AddStream("normal", MeshStreamType::Normal3D, 0, &up);
        CMeshMorphList& morphs = mesh.m_Vertices.m_Morphs;
        morphs.AddMorph("smile");
        morphs[0].m_Values.AddStream("position", MeshStreamType::Position3D);
        // Every vertex takes part in the morph before the run, so the vertices that Inflate adds
        // must take part afterwards too.
        for (const VertexHandle_t vertex : mesh.v) morphs[0].AddEntry(vertex.id);
        Run(mesh);
        // One moved face, four sides and the back. The run stops here if the number is wrong,
        // before the faces are looked at one by one.
        ASSERT_EQ(mesh.m_Faces.Count(), 6);
        EXPECT_EQ(int(morphs[0].GetElementIds().size()), mesh.m_Vertices.Count())
            << "a side stays behind when the face moves";
        const MeshBounds_t bounds = ComputePositionBounds(mesh);
        // The shell is a convex box, so its centre is inside. A face looks outwards when its
        // normal points away from there, that is when the dot product with a vertex seen from the
        // centre is positive.
        const Vector center = (bounds.mins + bounds.maxs) * 0.5f;
        const int normals = mesh.m_FaceVertices.m_Streams.FindStreamByName("normal");
        for (const FaceHandle_t face : mesh.m_Faces.GetAllHandles()) {
            const CUtlVector<VertexHandle_t> v = mesh.GetVerticesOfFace(face);
            const Vector normal =
                VectorNormalized(CrossProduct(mesh.At(v[1]) - mesh.At(v[0]), mesh.At(v[2]) - mesh.At(v[0])));
            EXPECT_GT(DotProduct(normal, mesh.At(v[0]) - center), 0) << settings;
            // The stored normals must agree with the winding to within about 26 degrees, the angle
            // whose cosine is 0.9. A side that kept the upward normal of the face it came from
            // would give 0.
            for (const HalfEdgeHandle_t corner : mesh.GetFaceVertices(face))
                EXPECT_GT(DotProduct(normal, mesh.m_FaceVertices.GetValue<Vector>(normals, corner)), 0.9f);
        }
    }
}

TEST_F(MeshOperations, BuildAConvexHull) {
    Load(R"({ _class = "Convex Hull" })");
    // The sides of the box are divided, but points within a side add nothing to a hull. What
    // remains are the 8 corners and two triangles for each of the 6 sides.
    CPolygonMeshData mesh = BuildBoxRenderPrimitive({0, 0, 0}, {2, 4, 6}, 3, 3, 3, {1, 1, "wood", ""});
    m_Bones.AddBone("root", -1, {});
    Run(mesh);
    EXPECT_EQ(Describe(mesh), "8 vertices, 12 faces, x -1 to 1, y -2 to 2, z -3 to 3");
    EXPECT_STREQ(mesh.GetMaterialName(0), "wood");
    EXPECT_EQ(mesh.GetStringCount(), 1);
    EXPECT_GE(mesh.m_FaceVertices.m_Streams.FindStreamByType(MeshStreamType::TangentAndFlip), 0);
    EXPECT_GE(mesh.m_FaceVertices.m_Streams.FindStreamByName("texcoord$0"), 0);

    // From here on the input is the hull of the first run, and the skeleton is empty. The result
    // must still have a stream of weights.
    m_Bones.Clear();
    Run(mesh);
    EXPECT_GE(mesh.m_Vertices.m_Streams.FindStreamByType(MeshStreamType::BoneIndexAndWeight), 0);

    GridMesh flat(1, 1);
    // Leaves three of the four vertices, too few to enclose a volume. The mesh has to come through
    // with its vertices intact.
    flat.RemoveVertex(flat.v[0], false);
    Run(flat);
    EXPECT_EQ(flat.m_Vertices.Count(), 3) << "three points have no hull";
}

TEST_F(MeshOperations, HullsHaveAsManyVerticesAsTheyMay) {
    const CPolygonMeshData sphere = BuildSphereRenderPrimitive({0, 0, 0}, 10, 16, 32, {1, 1, "wood", ""});
    constexpr int kDifferentPoints = 15 * 32 + 2; // there are more vertices at the poles and along the seam
    for (const double percent : {100.0, 50.0, 20.0, 0.2}) {
        Load(CUtlString::CreateFormatted(R"({ _class = "Convex Hull" vertex_count_percent = %f })", percent).c_str());
        // The run replaces the mesh, so each percentage starts from a copy of the whole sphere.
        CPolygonMeshData mesh = sphere;
        Run(mesh);
        // The budget is a share of all vertices, including those that share a place, while the
        // hull can use each place once. At 100 percent the 482 different points are therefore the
        // limit. A very small share is raised to 4, the fewest vertices a solid can have.
        const int budget = std::max(int(sphere.m_Vertices.Count() * percent / 100), 4);
        EXPECT_EQ(mesh.m_Vertices.Count(), std::min(budget, kDifferentPoints)) << percent;
    }
}

TEST_F(MeshOperations, MorphsTurnWithTheirVertices) {
    for (const char* operation : {R"({ _class = "Center Vertices" angle = [ 0, 90, 0 ] })",
                                  R"({ _class = "Vertex Transform" children = [
                                       { _class = "Vertex Transform" angle = [ 0, 90, 0 ] } ] })",
                                  R"({ _class = "Transform Bindpose Bone" bone_name = "hip" angle = [ 0, 90, 0 ] })"}) {
        Load(operation);
        GridMesh mesh(1, 1);
        // Only the bone operation needs this: turning the hip moves just the vertices that are
        // skinned to it.
        SkinAllVerticesToBone(mesh, "hip");
        m_Bones.Clear();
        m_Bones.AddBone("hip", -1, {});
        CMeshMorph& morph = mesh.m_Vertices.m_Morphs[mesh.m_Vertices.m_Morphs.AddMorph("smile")];
        CMeshStreamSet& values = morph.m_Values;
        values.AddStream("position", MeshStreamType::Position3D);
        // A morph stores how far a vertex moves and not where it goes. A turn by 90 degrees must
        // make (0, 2, 0) of it, and the shift that Center Vertices applies to the positions must
        // not be added.
        const Vector forward(2, 0, 0);
        values.GetStream(0).SetValue(morph.AddEntry(mesh.v[1].id), &forward);
        Run(mesh);
        const Vector move = mesh.m_Vertices.m_Morphs[0].m_Values.GetStream(0).GetValues<Vector>()[0];
        EXPECT_LT((move - Vector(0, 2, 0)).Length(), 1e-5f) << operation;
    }
}

TEST_F(MeshOperations, FitTheirBoxes) {
    // The box around the origin selects one vertex of nine, so that fitting to the mesh and
    // fitting to the selection give different results.
    Load(R"({ _class = "Select in Box" position = [ 0, 0, 0 ] box_dimensions = [ 1, 1, 1 ] select_edges = false
              children = [ { _class = "Vertex Transform" } ] })",
         "select_all = false");
    GridMesh mesh(2, 2);
    // The buttons work from what the operation saw in its last run, so the run has to come first.
    Run(mesh);
    CUtlVector<CModelDocNode::Button_t> buttons;
    m_pLast->GetCustomButtons(buttons);
    ASSERT_EQ(buttons.Count(), 2);
    const auto getText = [&](const char* attribute) {
        CUtlString text;
        m_pLast->FindAttribute(attribute)->AsValue()->GetValueAsString(m_pLast->GetPath(), &text);
        return text;
    };
    const CUtlString before = getText("box_dimensions");
    EXPECT_TRUE(m_pLast->ExecuteCustomButton(buttons[0].id));
    // The first button fits the whole mesh, from 0 to 2 in x and y, whatever is selected. The
    // second fits the selection, which is the single vertex at the origin.
    EXPECT_EQ(m_pLast->m_vecPosition, Vector(1, 1, 0));
    EXPECT_EQ(getText("box_dimensions"), "2 2 0");
    EXPECT_TRUE(m_pLast->ExecuteCustomButton(buttons[1].id));
    EXPECT_EQ(m_pLast->m_vecPosition, Vector(0, 0, 0));
    // Each button changes both the position and the box but counts as one step, so two undos bring
    // back the box as it was before the first.
    EXPECT_TRUE(m_Document->Undo() && m_Document->Undo());
    EXPECT_EQ(getText("box_dimensions"), before);
}

} // namespace
