/*
 * Has texture generators write tiny images for a simple mesh and compares a few pixels with values
 * worked out by hand. The fixture sets up a workspace with two models and a document with one
 * square. Add makes a generator with small, plain settings, and Generate runs it, loads the file
 * it wrote and turns three pixels into text. If the generator fails, the same string holds its
 * messages, so one comparison covers both outcomes.
 */
#include "bitmap/floatbitmap.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "importer.h"
#include "meshprocessing/cornernormals.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/renderprimitives.h"
#include "modeldoc/meshnodes/texturegenerators.h"

namespace {

class TextureGenerators : public ModelDocTest {
protected:
    // A square from (0, 0) to (4, 4) whose texture covers the left half of the image.
    TextureGenerators() {
        // Begins as a file node, which SetMesh then replaces with a node that holds the mesh
        // itself.
        m_Document.CreateNode("RenderMeshFile", "square");
        GridMesh mesh(1, 1);
        mesh.AddTexcoords();
        // Halving the values leaves the square on u = 0 to 0.5. In an image 4 pixels wide that
        // covers columns 0 and 1, while 2 and 3 stay outside.
        for (Vector2D& value : mesh.m_FaceVertices.m_Streams.GetStream(0).GetValues<Vector2D>()) value.x *= 0.5f;
        ScalePolygonMeshData(mesh, {4, 4, 4});
        RecomputeMeshNormals(mesh);
        SetMesh(mesh);
    }
    // Puts a mesh into the node named "square", which must exist. On the first call that is the
    // file node, so the cast fails; the file gives up its name before the new node takes it, and
    // lookups by name then find the new one. Later calls find the mesh node and just replace its
    // data.
    void SetMesh(const CPolygonMeshData& mesh) {
        CModelDocNode* file = m_Document.FindNodeByName(NAMES_RENDER_MESH, "square");
        auto* node = dynamic_cast<CModelDocRenderMesh*>(file);
        if (!node) {
            m_Document.RenameNode(file, "");
            node = m_Document.Create<CModelDocRenderMesh>("square");
        }
        *node->GetMeshDataForModify() = mesh;
    }
    template <class Generator> Generator* Add() {
        auto* generator = m_Document.Create<Generator>();
        // Written with a capital to show that the mesh is found whatever the case.
        generator->m_strMeshNodeName = "Square";
        generator->m_nOutputResolution = 4;
        // With no dilation the pixels outside the square keep their background, so the tests can
        // tell them from the covered ones.
        generator->m_nDilation = 0;
        return generator;
    }
    // The image's size, then some of its pixels.
    std::string Generate(const CModelDocBaseTextureGenerator& generator, const char* path) {
        CModelDocErrorList errors;
        if (!generator.Generate("c:/content/village/props/crate.kmdl", errors)) return GetMessages(errors);
        FloatBitMap_t image;
        // Reached when the generator reports success but its output isn't at the expected path or
        // can't be loaded.
        if (!image.LoadFromFile(("c:/content/village/props/" + std::string(path)).c_str(), 0)) return "no file";
        std::string text = std::to_string(image.GetColumns()) + ":";
        // Columns 0 and 1 lie on the square and column 3 lies outside it.
        for (const int x : {0, 1, 3})
            text += CUtlString::CreateFormatted(
                " %.2f %.2f %.2f,", image.GetFloat(0, x, 0), image.GetFloat(1, x, 0), image.GetFloat(2, x, 0));
        return text;
    }

    // Declared before the document, so the workspace is set up first and taken down last.
    const TestWorkspace m_Workspace{{"content/village/props/crate.kmdl", ""}, {"content/core/props/barrel.kmdl", ""}};
    CModelDoc m_Document;
};

TEST_F(TextureGenerators, WritePositions) {
    auto* generator = Add<CModelDocTextureGenerator_PositionMap>();
    EXPECT_EQ(generator->m_strFilename, "$modelname$_pos");
    // Positions are given as a share of the mesh's extents. The centre of pixel 0 is at u = 0.125,
    // which is x = 1 of 4, or 0.25; pixel 1 gives 3 of 4. The row's centre gives 0.125, printed as
    // 0.12. Z has no extent and comes out as 0.5.
    EXPECT_EQ(Generate(*generator, "crate_pos.pfm"), "4: 0.25 0.12 0.50, 0.75 0.12 0.50, 0.00 0.00 0.00,");
    generator->m_nDilation = 2;
    // Dilation carries the position on past the edge instead of repeating the last pixel: u =
    // 0.875 would be x = 7, and 7 / 4 is 1.75. The float format keeps values above 1.
    EXPECT_EQ(Generate(*generator, "crate_pos.pfm"), "4: 0.25 0.12 0.50, 0.75 0.12 0.50, 1.75 0.12 0.50,");
    // No face has such a material, so nothing is left to take the extents from.
    generator->m_strMaterialFilter = "glass";
    EXPECT_EQ(Generate(*generator, "crate_pos.pfm"), "TextureGenerator model vertex extents are invalid.\n");
}

TEST_F(TextureGenerators, WriteColoursAndNormals) {
    auto* colors = Add<CModelDocTextureGenerator_FaceVertexColor>();
    EXPECT_EQ(Generate(*colors, ""),
              "TextureGenerator was unable to find face vertex stream 'color$0' on mesh 'Square'.\n");
    colors->m_strFaceVertexStreamName = "TEXCOORD";
    // The stream holds the texture coordinates, so a pixel shows its own centre, 0.125 and 0.375,
    // rounded to 8 bits. Here the background is grey instead of black.
    EXPECT_EQ(Generate(*colors, "crate_masks.tga"), "4: 0.13 0.13 0.00, 0.38 0.13 0.00, 0.50 0.50 0.50,");
    auto* normals = Add<CModelDocTextureGenerator_ObjectSpaceNormalMap>();
    // Rendered at twice the output size and then reduced to 4 pixels.
    normals->m_nInternalRenderResolution = 8;
    // The square faces +Z. Its normal (0, 0, 1) is stored as n * 0.5 + 0.5, which gives (0.5, 0.5,
    // 1).
    EXPECT_EQ(Generate(*normals, "crate_surface.tga"), "4: 0.50 0.50 1.00, 0.50 0.50 1.00, 0.00 0.00 0.00,");
    normals->m_strNormalMap = "lost.png";
    EXPECT_EQ(Generate(*normals, ""), "TextureGenerator cannot find lost.png\n");
}

TEST_F(TextureGenerators, MeasureCavities) {
    auto* generator = Add<CModelDocTextureGenerator_CavityMap>();
    generator->m_nNumSamples = 64;
    // A flat, open surface has neither cavities nor ridges and lands in the middle of the range.
    EXPECT_EQ(Generate(*generator, "crate_cavity.tga"), "4: 0.50 0.50 0.50, 0.50 0.50 0.50, 0.00 0.00 0.00,");
    generator->m_flRemapMax = 0.5f;
    // With the upper end at 0.5, the same flat value is stretched to 1. The first 17 characters
    // are the width and the first pixel.
    EXPECT_EQ(Generate(*generator, "crate_cavity.tga").substr(0, 17), "4: 1.00 1.00 1.00");
}

TEST_F(TextureGenerators, CastShadows) {
    auto* generator = Add<CModelDocTextureGenerator_PointOcclusionMap>();
    // High above the middle of the square, on the side it faces, so nothing is in the way. The
    // second position is the same distance behind it, where the surface is turned away.
    generator->m_vecPosition = {2, 2, 100};
    EXPECT_EQ(Generate(*generator, "crate_occlusion.tga").substr(0, 17), "4: 1.00 1.00 1.00");
    generator->m_vecPosition = {2, 2, -100};
    EXPECT_EQ(Generate(*generator, "crate_occlusion.tga").substr(0, 17), "4: 0.00 0.00 0.00");
}

TEST_F(TextureGenerators, CheckTheirFiles) {
    auto* generator = Add<CModelDocTextureGenerator_CavityMap>();
    const auto generate = [&](const char* file) {
        generator->m_strFilename = file;
        return Generate(*generator, "new/out.tga");
    };
    // The extension is accepted in capitals too. None of the workspace's files lies in "new", so
    // the folder has to be made. The '4' is the image's width, which shows that a file was read
    // and not an error message.
    EXPECT_EQ(generate("new/out.TGA")[0], '4');
    EXPECT_EQ(generate("out.png"),
              "Filename out.png specifies extension 'png', but this node will generate a '.tga'. You can specify "
              "output filename without an extension, or use '.tga'\n");
    EXPECT_EQ(generate(".tga"), "TextureGenerator invalid output filename: .tga\n");
    // Three steps up from c:/content/village/props reach the root, so the fourth has nowhere to
    // go.
    EXPECT_EQ(generate("../../../../out"), "TextureGenerator invalid output filename: ../../../../out\n");
    EXPECT_EQ(generate(""), "TextureGenerator output filename is empty.\n");
    generator->m_strMeshNodeName = "circle";
    EXPECT_EQ(generate("out"), "TextureGenerator failed to locate mesh named 'circle'.\n");
}

TEST_F(TextureGenerators, WriteBesideTheModel) {
    CModelDocErrorList errors;
    EXPECT_TRUE(Add<CModelDocTextureGenerator_PositionMap>()->Generate("props/barrel.kmdl", errors));
    // A relative model path is written beside the model where that is found, here in core and not
    // in village.
    EXPECT_TRUE(g_pFullFileSystem->FileExists("c:/content/core/props/barrel_pos.pfm"));
    EXPECT_TRUE(Add<CModelDocTextureGenerator_PositionMap>()->Generate("props/crate.v2.kmdl", errors));
    // This model exists nowhere, so the output goes to village. Just the last extension is cut
    // off, which keeps ".v2" in the name.
    EXPECT_TRUE(g_pFullFileSystem->FileExists("c:/content/village/props/crate.v2_pos.pfm"));
}

TEST_F(TextureGenerators, TakeWhatOnlyVerticesHave) {
    SetMesh(BuildSphereRenderPrimitive({5, 5, 5}, 1, 16, 16, {1, 1, "wood", ""}));
    for (CModelDocBaseTextureGenerator* generator :
         {static_cast<CModelDocBaseTextureGenerator*>(Add<CModelDocTextureGenerator_PositionMap>()),
          static_cast<CModelDocBaseTextureGenerator*>(Add<CModelDocTextureGenerator_CavityMap>())}) {
        generator->m_strFilename = "ball";
        const std::string pixels =
            Generate(*generator, ("ball" + std::string(generator->GetOutputExtension())).c_str());
        EXPECT_EQ(pixels.substr(0, 2), "4:") << pixels;
        // A black first pixel would mean that the sphere wasn't drawn there.
        EXPECT_EQ(pixels.find("4: 0.00 0.00 0.00"), std::string::npos) << pixels;
    }
}

TEST_F(TextureGenerators, RefuseImagesThatNoMemoryHolds) {
    auto* generator = Add<CModelDocTextureGenerator_ObjectSpaceNormalMap>();
    generator->m_nOutputResolution = 70000;
    // The size is refused with a message before an image is read back, so no path is needed.
    EXPECT_EQ(Generate(*generator, ""), "TextureGenerator can't make an image of 70000 pixels: the limit is 16384\n");
    auto* cavities = Add<CModelDocTextureGenerator_CavityMap>();
    auto* shadows = Add<CModelDocTextureGenerator_PointOcclusionMap>();
    // Still fits a 32-bit int, so the generators receive the number as written, but multiplying it
    // by even 2 would overflow.
    cavities->m_nNumSamples = shadows->m_nNumSamples = 2'000'000'000;
    EXPECT_EQ(Generate(*cavities, ""), "There are too many samples per pixel\n");
    EXPECT_EQ(Generate(*shadows, ""), "There are too many samples per pixel\n");
}

} // namespace
