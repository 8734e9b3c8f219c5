/*
 * Runs operations that write corner data or materials on grids of one or two squares, and compares
 * the outcome as text. Most of the cases sit in a table: a selection by trace picks the first
 * square, the operation below it runs, and both squares are read back to show whether the
 * selection was heeded. Textures and materials have tests of their own, in which a lambda loads,
 * runs and returns a string.
 */
#include "mathlib/color.h"
#include "testoperations.h"

namespace {

// What the corners of a face have in a stream, as text.
std::string GetValues(const CPolygonMeshData& mesh, FaceHandle_t face, const char* name) {
    const CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
    const CMeshDataStream& stream = streams.GetStream(streams.FindStreamByName(name));
    std::string text = std::string(stream.GetTypeName()) + ":";
    for (const HalfEdgeHandle_t corner : mesh.GetFaceVertices(face)) {
        const void* value = stream.GetValue(mesh.m_FaceVertices.GetElementDataIndex(corner));
        // Integers are written in hex so that the bytes of a colour can be told apart; floats get
        // three significant digits, which makes 10 / 255 read 0.0392.
        for (int i = 0; i < stream.GetWordCount(); ++i)
            text += stream.GetBaseDataType() == MeshValueType::Int
                        ? CUtlString::CreateFormatted(" %x", static_cast<const uint32_t*>(value)[i])
                        : CUtlString::CreateFormatted(" %.3g", static_cast<const float*>(value)[i]);
        text += ",";
    }
    return text;
}

// Two squares; the first one, from (0, 0) to (1, 1), is selected.
TEST_F(MeshOperations, WriteDataOfCorners) {
    // Corners go round from (0, 0) over (1, 0) and (1, 1) to (0, 1). With the custom box of size 2
    // turned by 90 degrees, x of the mesh runs along the height of the box: corner (1, 0) gets 0 +
    // 1 over 2 = 0.5 across and 1 - (1 + 1) / 2 = 0 down. Colours have red in the lowest byte, so
    // 4030a01 is red 1, the old green 10, blue 3 and alpha 4. The pivot (1, 0.5) is the middle of
    // both squares together, and is written to both despite the selection.
    const struct {
        const char *operation, *stream, *first, *second;
    } cases[] = {
        {R"(_class = "UV Map Planar" stream_name = "texcoord")",
         "texcoord",
         "texcoord_2d: 0 0, 0 0, 1 0, 1 0,",
         "texcoord_2d: 0 0, 0 0, 1 0, 1 0,"},
        {R"(_class = "UV Map Planar Custom" angle = [ 90, 0, 0 ] stream_name = "new" box_dimensions = [ 0, 2, 2 ])",
         "new",
         "texcoord_2d: 0.5 0.5, 0.5 0, 1 0, 1 0.5,",
         "texcoord_2d: 0 0, 0 0, 0 0, 0 0,"},
        {R"(_class = "UV Map Planar Custom" stream_name = "TexCoord" zero_unselected = true box_dimensions = [ 0, 0, 0 ])",
         "texcoord",
         "texcoord_2d: 1 0, 1 0, 1 0, 1 0,",
         "texcoord_2d: 0 0, 0 0, 0 0, 0 0,"},
        {R"(_class = "UV Map Duplicate" stream_name_from = "texcoord")",
         "texcoord$1",
         "texcoord_2d: 0 0, 1 0, 1 1, 0 1,",
         "texcoord_2d: 1 0, 2 0, 2 1, 1 1,"},
        {R"(_class = "Offset Face UVs" stream_name = "texcoord" offset = [ 0.5, 2 ])",
         "texcoord",
         "texcoord_2d: 0.5 2, 1.5 2, 1.5 3, 0.5 3,",
         "texcoord_2d: 1 0, 2 0, 2 1, 1 1,"},
        {R"(_class = "Assign Face Color" stream_name = "paint" color = [ 1, 2, 3, 4 ] assign_g = false)",
         "paint",
         "color_int: 4030a01, 4030a01, 4030a01, 4030a01,",
         "color_int: a0a0a0a, a0a0a0a, a0a0a0a, a0a0a0a,"},
        {R"(_class = "Assign Vertex Pivot Data")",
         "texcoord$4",
         "generic_vector_4d: 1 0.5 0 0, 1 0.5 0 0, 1 0.5 0 0, 1 0.5 0 0,",
         "generic_vector_4d: 1 0.5 0 0, 1 0.5 0 0, 1 0.5 0 0, 1 0.5 0 0,"},
        {R"(_class = "Assign Vertex Pivot Data" output_stream_name = "pivots")", // which the mesh came with
         "pivots",
         "generic_vector_4d: 0 0 0 0, 0 0 0 0, 0 0 0 0, 0 0 0 0,",
         "generic_vector_4d: 0 0 0 0, 0 0 0 0, 0 0 0 0, 0 0 0 0,"},
        {R"(_class = "Bake Texture to Vertex Data" use_flat_color = true flat_color = [ 255, 51, 0, 0 ]
            input_stream_name = "texcoord" output_stream_name = "texcoord" output_R = "channel_skip"
            output_G = "channel_g")",
         "texcoord",
         "texcoord_2d: 0 0.2, 1 0.2, 1 0.2, 0 0.2,",
         "texcoord_2d: 1 0, 2 0, 2 1, 1 1,"},
        {R"(_class = "Bake Texture to Vertex Data" use_flat_color = true flat_color = [ 255, 0, 0, 0 ]
            input_stream_name = "texcoord" output_stream_name = "paint" output_B = "channel_r")",
         "paint",
         "generic_vector_3d: 1 0.0392 1, 1 0.0392 1, 1 0.0392 1, 1 0.0392 1,",
         "generic_vector_3d: 0.0392 0.0392 0.0392, 0.0392 0.0392 0.0392, 0.0392 0.0392 0.0392, 0.0392 0.0392 0.0392,"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.operation);
        // The trace starts 9 above the middle of the first square and looks straight down. The
        // operation is a child of the selecting node and so works on what that one selected; the
        // stack itself selects nothing.
        Load(std::string("{ _class = \"Select Face by Trace\" position = [ 0.5, 0.5, 9 ] angle = [ 90, 0, 0 ] "
                         "children = [ { ") +
                 row.operation + " } ] }",
             "select_all = false");
        GridMesh mesh(2, 1);
        mesh.AddTexcoords();
        // Four bytes of 10 read a0a0a0a as an integer. The last row turns this stream into three
        // floats, and the square that isn't selected must then have 0.0392 in each.
        const Color paint{10, 10, 10, 10};
        mesh.m_FaceVertices.m_Streams.AddStream("paint", MeshStreamType::ColorInt, 0, &paint);
        mesh.m_FaceVertices.m_Streams.AddStream("pivots", MeshStreamType::GenericVector4D);
        Run(mesh);
        EXPECT_EQ(Messages(), "");
        EXPECT_EQ(GetValues(mesh, mesh.f[0], row.stream), row.first);
        EXPECT_EQ(GetValues(mesh, mesh.f[1], row.stream), row.second);
    }
}

TEST_F(MeshOperations, BakeATexture) {
    // Two pixels, red and green, in a file of the simplest kind.
    const std::string header{0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 1, 0, 24, 0x20};
    // The length is given because the pixels begin with zero bytes, at which a plain literal would
    // end.
    const TestWorkspace workspace({{"content/village/masks.tga", header + std::string("\x00\x00\xff\x00\xff\x00", 6)}});
    const auto bake = [&](const char* texture) {
        Load(std::string(
                 "{ _class = \"Bake Texture to Vertex Data\" input_stream_name = \"texcoord\" texture_map = \"") +
             texture + "\" }");
        GridMesh mesh(1, 1);
        const int stream = mesh.AddTexcoords();
        // With two pixels in a row, 0.2 falls on the first and 0.7 on the second. The value 1
        // starts over at the first, and -0.25 is expected to give the first, too, not the second
        // as 0.75 would.
        const Vector2D coordinates[] = {{0.2f, 0}, {0.7f, 0}, {1, 1}, {-0.25f, 0}};
        const CUtlVector<HalfEdgeHandle_t> corners = mesh.GetFaceVertices(mesh.f[0]);
        for (int i = 0; i < 4; ++i) mesh.m_FaceVertices.SetValue(stream, corners[i], coordinates[i]);
        Run(mesh);
        // The stream is looked up when there was no message; after a failure it needn't exist.
        return Messages() + (Messages().empty() ? GetValues(mesh, mesh.f[0], "texcoord$1") : "");
    };
    EXPECT_EQ(bake("masks.tga"), "generic_float: 1, 0, 1, 1,");
    EXPECT_EQ(bake("lost.tga"), "Failed to load lost.tga\n");
}

// The text gives the material of the first face, the number of materials in the mesh, and the
// messages.
TEST_F(MeshOperations, AssignMaterials) {
    const auto assign = [&](const char* settings) {
        Load(std::string("{ _class = \"Assign Material to Faces\" ") + settings + " }", "select_all = false");
        GridMesh mesh(2, 1);
        Run(mesh);
        return CUtlString::CreateFormatted(
            "%d of %d, %s", mesh.GetFaceMaterial(mesh.f[0]), mesh.GetMaterialCount(), Messages().c_str());
    };
    EXPECT_EQ(assign("assign_to_all_faces = true"), "1 of 2, ");
    // The name matches the material that the grid has already, in spite of its case, so none is
    // added and the face keeps number 0.
    EXPECT_EQ(assign("assign_to_all_faces = true material_name = \"GRID\""), "0 of 1, ");
    // The material is added before the selection is looked at: the mesh has two afterwards, though
    // no face uses the new one.
    EXPECT_EQ(assign(""), "0 of 2, Incoming face selection was empty; no materials assigned.\n");
}

} // namespace
