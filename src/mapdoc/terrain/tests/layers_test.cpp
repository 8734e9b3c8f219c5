/*
 * Exercises the layers that feed a terrain, from the sample grid on its own up to whole maps. Most
 * tests build elements below the fixture's terrain, 1024 by 512 units and 100 high, change a
 * setting or a source, run a frame and read the samples that come out. Frames matter because
 * computed samples are brought up to date there and not when a setting changes. Several tests also
 * save the map and load it into a second document, or step through undo, to compare what comes
 * back. Undo steps that are to be taken back one by one need the fixture's own undo scope closed
 * first.
 */
#include "bitmap/floatbitmap.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/resources.h"
#include "mapdoc/terrain/compositelayer.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/imagelayer.h"
#include "mapdoc/terrain/prefab.h"
#include "mapdoc/terrain/presets.h"
#include "mapdoc/terrain/worldheightlayer.h"
#include "mapdoc/worldraytrace.h"
#include "mathlib/kmatrix.h"
#include "morv0/compress.h"
#include "testterrain.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <set>

using testing::ElementsAre;

// --- Samples --------------------------------------------------------------------------------------------

TEST(TerrainSamples, PositionsReadTheNearestSample) {
    // Eight samples over 400 by 200 units make each of them 100 units square. Rows begin at the
    // greatest y, so sample 1 is centred on (-50, 50) and sample 5 right below it on (-50, -50).
    TerrainSamples_t samples{.width = 4, .height = 2, .terrainSize = {400, 200}, .halfHeight = 5};
    samples.values = {0, 0.5f, 0, 3, 0, 0, 0, 0};
    struct {
        float x, y;
        // Positions outside are led to the nearest edge: (999, -999) ends in the last column of
        // the last row, 7. A y of 0 lies on the border between the rows and counts to the lower
        // one, and a coordinate that is not a number falls back to the first column instead of
        // giving a wild index.
        int sample;
    } cases[] = {{-199, 99, 0}, {-99, 1, 1}, {200, 100, 3}, {999, -999, 7}, {-999, 0, 4}, {std::nanf(""), 1, 0}};
    for (const auto& [x, y, sample] : cases) EXPECT_EQ(samples.FindNearest(x, y), sample) << x << " " << y;
    EXPECT_EQ(samples.GetPosition(5), Vector2D(-50, -50));
    // Values are fractions of half the terrain's height: sample 1 holds 0.5, and 0.5 * 5 is 2.5.
    // Sample 3 holds 3, which would be 15 and is limited to 5.
    EXPECT_EQ(samples.GetHeight(-50, 50), 2.5f);
    EXPECT_EQ(samples.GetHeight(150, 50), 5) << "within the terrain's box";
    // Displacing adds the height to what the point already has: 1 + 2.5.
    Vector point(-50, 50, 1);
    samples.Displace({&point, 1});
    EXPECT_EQ(point, Vector(-50, 50, 3.5f));

    // Asked for three channels, a layer with one repeats its value in each of them.
    std::array<float, 3> grey{};
    const Vector2D position(-50, 50);
    samples.GetValues({&position, 1}, 3, grey);
    EXPECT_THAT(grey, ElementsAre(0.5f, 0.5f, 0.5f));

    // With three channels a sample is an offset along x, y and z, so the values grow to 4 * 2 * 3
    // = 24 and 0.2 * 5 moves the point by 1 along each axis.
    samples.channels = 3;
    samples.values.assign(24, 0.2f);
    point = {};
    samples.Displace({&point, 1});
    EXPECT_EQ(point, Vector(1, 1, 1));
    // An offset that is the same everywhere moves the surface without tilting it, so its frame
    // keeps the terrain's axes.
    const matrix3x4_t frame = samples.GetSurfaceFrame({});
    EXPECT_EQ(frame.Column(0), Vector(1, 0, 0));
    EXPECT_EQ(frame.Column(2), Vector(0, 0, 1));
    // The nearest sample to the middle is 6, and the one after it, 7, loses its first channel. The
    // normal has to be worked out without that neighbour, or it would not be a number either.
    samples.values[size_t(samples.FindNearest(0, 0) + 1) * 3] = std::numeric_limits<float>::quiet_NaN();
    EXPECT_NEAR(samples.GetSurfaceFrame({}).Column(2).z, 1, 0.001f) << "beside a hole, what is there counts";
}

// --- Images ---------------------------------------------------------------------------------------------

TEST_F(TerrainTest, ImagesAreReadByTheirMode) {
    FloatBitMap_t image(4, 2, 1, FloatBitMap_t::ALL_CHANNELS);
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 4; ++x) {
            // Each channel gets values of its own, so that the order in which a mode picks them
            // can be told from the result. Only the first one differs from pixel to pixel.
            image.RowPointer<float>(0, y)[x] = float(y * 4 + x);
            image.RowPointer<float>(1, y)[x] = 100;
            image.RowPointer<float>(2, y)[x] = 200;
        }
    ASSERT_TRUE(image.WritePFM("c:/content/village/maps/hills.pfm"));
    auto* layer = Add<CMapTerrainLayerImage>();
    layer->Set(&CMapTerrainLayerImage::m_ImageFilename, "maps/hills.pfm");
    m_Map.FrameUpdate();
    // The mode that a new layer has takes the first channel alone, one value for each pixel.
    EXPECT_THAT(layer->GetSamples().values, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
    struct {
        TerrainImageMode_t mode;
        // What is expected of the pixel at x = 1, y = 1, whose channels hold 1 * 4 + 1 = 5, then
        // 100 and 200.
        float first, second, third;
    } cases[] = {{TerrainImageMode_t::Color, 5, 100, 200},
                 {TerrainImageMode_t::DisplacementZUp, 200, 100, 5},
                 {TerrainImageMode_t::DisplacementYUp, 100, 200, 5}};
    for (const auto& [mode, first, second, third] : cases) {
        layer->Set(&CMapTerrainLayerImage::m_nImageMode, mode);
        m_Map.FrameUpdate();
        // Eight pixels with three values each. Sample 5 therefore starts at value 5 * 3 = 15.
        ASSERT_EQ(layer->GetSamples().values.size(), 24u);
        EXPECT_THAT(std::span(layer->GetSamples().values).subspan(15, 3), ElementsAre(first, second, third));
    }
    // A file that isn't there leaves a single sample of zeros. It has three channels because the
    // last mode of the loop is still set.
    layer->Set(&CMapTerrainLayerImage::m_ImageFilename, "maps/none.pfm");
    m_Map.FrameUpdate();
    EXPECT_THAT(layer->GetSamples().values, ElementsAre(0, 0, 0));
}

TEST_F(TerrainTest, ImagesFollowTheirFiles) {
    auto* layer = Add<CMapTerrainLayerImage>();
    // The layer names its file before there is one and has to notice when it appears.
    layer->Set(&CMapTerrainLayerImage::m_ImageFilename, "maps/hill.tga");
    m_Map.FrameUpdate();
    EXPECT_THAT(layer->GetSamples().values, ElementsAre(0));
    for (const char width : {1, 2}) { // of one row, in a single colour
        // The list of characters keeps the zero bytes, at which a plain C string would end. The
        // width is a char so that it fits the list without narrowing.
        std::string picture{0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, width, 0, 1, 0, 24, 32};
        picture.append(size_t(3 * width), char(255));
        m_Workspace.Write("content/village/maps/hill.tga", picture);
        // The asset system is told of the written file, and the frame after it reads the picture.
        // The second pass has two pixels, so a picture kept from the first one would show by its
        // count of values.
        g_pAssetSystem->NotifyPathChanged("c:/content/village/maps/hill.tga");
        m_Map.FrameUpdate();
        EXPECT_EQ(layer->GetSamples().values, std::vector<float>(size_t(width), 1.0f));
    }
}

// --- Painting -------------------------------------------------------------------------------------------

TEST(TerrainPainting, CopiesShareWhatIsNotPainted) {
    CTerrainPainting painting;
    // Two channels and a size that is no multiple of a round tile, so the last column and row of
    // the six tiles are only partly filled.
    painting.SetForm(130, 70, 2);
    EXPECT_EQ(painting.GetTileCount(), 6);
    painting.SetSample(1, 1, {{1.0f, 2.0f}});
    // Taken after the first sample was set, so the copy starts from a tile that already holds
    // paint. Painting on must leave the copy as it was.
    const CTerrainPainting before = painting;
    EXPECT_TRUE(painting.FindChanges(before).empty());
    painting.SetSample(5, 6, {{3.0f, 4.0f}});
    painting.SetSample(7, 3, {{3.0f, 4.0f}});
    painting.SetSample(129, 69, {{5.0f, 0.0f}});
    // Sample (5, 6) is number 6 * 130 + 5 = 785, and with two channels its first value is at 1570.
    EXPECT_EQ(before.GetValues()[(6 * 130 + 5) * 2], 0);
    // The samples at (5, 6) and (7, 3) share a tile and are joined into one area, x from 5 to 7
    // and y from 3 to 6, with both ends included. The one at (129, 69) is in another tile and gets
    // an area of its own. Sample (1, 1) is equal in both paintings and widens nothing.
    const std::vector<CTerrainPainting::Area> changes = painting.FindChanges(before);
    ASSERT_EQ(changes.size(), 2u);
    EXPECT_EQ(changes[0].minX, 5);
    EXPECT_EQ(changes[0].maxX, 7);
    EXPECT_EQ(changes[0].minY, 3);
    EXPECT_EQ(changes[0].maxY, 6);
    EXPECT_EQ(changes[1].minX, 129);
}

TEST_F(TerrainTest, PaintingIsStoredAndUndone) {
    auto* layer = Add<CMapTerrainLayerPaintable>();
    layer->SetForm(2, 2, 1);
    // Ends the fixture's undo scope, so that the painting below is a step by itself and one undo
    // takes back nothing else.
    m_Undo.reset();
    {
        const CUndoScope undo("Paint");
        ASSERT_TRUE(layer->SetValues({{1.0f, 2.0f, 3.0f, 4.0f}}));
        // The form asks for 2 * 2 values. Any other count is refused and leaves the four from the
        // line before in place.
        EXPECT_FALSE(layer->SetValues({{1.0f}}));
    }
    ASSERT_TRUE(m_Map.SaveMapFile("maps/saved.kmap"));
    // The packed values are there for the file only and must not stay behind on the layer once the
    // map is saved.
    EXPECT_FALSE(layer->GetAttribute("compressedValues"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
    const auto* same =
        ElementCast<CMapTerrainLayerPaintable>(loaded.GetWorld()->FindNodeByReferenceID(layer->m_nReferenceID));
    ASSERT_TRUE(same);
    EXPECT_THAT(same->GetPainting().GetValues(), ElementsAre(1, 2, 3, 4));

    // Undo restores the painting, but the samples are computed from it, so a frame has to run
    // before they can be compared. The same goes for redo.
    g_pDataModel->Undo();
    m_Map.FrameUpdate();
    EXPECT_THAT(layer->GetSamples().values, testing::Each(0));
    g_pDataModel->Redo();
    m_Map.FrameUpdate();
    EXPECT_THAT(layer->GetSamples().values, ElementsAre(1, 2, 3, 4));
}

// Rows in the file begin at the terrain's near edge.
TEST_F(TerrainTest, StoredPaintingIsCheckedBeforeItIsUsed) {
    auto* layer = Add<CMapTerrainLayerPaintable>();
    // Stores a painting under the keys that the file uses and then runs the step that follows
    // loading. At most `size` bytes of the packed values are kept: 99 is more than these few take
    // up, while 7 cuts them short.
    const auto load = [&](int width, int height, std::vector<float> values, size_t size) {
        const std::string packed = CompressLZ4({reinterpret_cast<const char*>(values.data()), values.size() * 4});
        CUtlBinaryBlock block;
        block.assign(packed.begin(), packed.begin() + ptrdiff_t(std::min(size, packed.size())));
        layer->SetValue("numFloatsPerSample", 1);
        layer->SetValue("numSamplePointsX", width);
        layer->SetValue("numSamplePointsY", height);
        layer->SetValue("compressedValues", block);
        layer->PostLoadFromFile();
        return layer->GetPainting();
    };
    // The file has the row 3, 4 first, which is the near one. In memory rows begin at the far
    // edge, so it ends up last.
    EXPECT_THAT(load(2, 2, {3, 4, 1, 2}, 99).GetValues(), ElementsAre(1, 2, 3, 4));
    // When the count of values doesn't fit the size, none of them are used: the layer keeps the
    // size and is filled with zeros. A stream that ends too early is treated in the same way.
    EXPECT_THAT(load(2, 1, {3, 4, 1, 2}, 99).GetValues(), ElementsAre(0, 0)) << "too many values";
    EXPECT_THAT(load(4, 1, {3, 4, 1, 2}, 7).GetValues(), ElementsAre(0, 0, 0, 0)) << "cut off";
    // A height below zero is raised to 1, so there is at least one row.
    EXPECT_EQ(load(2000000000, -5, {3}, 99).GetHeight(), 1);
}

TEST_F(TerrainTest, PaintStaysInPlaceWhenTheTerrainIsStretched) {
    auto* layer = Add<CMapTerrainLayerPaintable>();
    std::vector<float> corner(layer->GetPainting().GetValueCount());
    for (int y = 0; y < 128; ++y)
        std::fill_n(corner.begin() + y * 256 + 128, 64, 1.0f); // up to 256 units from the middle
    ASSERT_TRUE(layer->SetValues(corner));
    m_pTerrain->DoTransform(KMatrixFrom3x4([] {
        matrix3x4_t matrix;
        SetScaleMatrix(2, 2, 1, matrix);
        return matrix;
    }()));
    m_Map.FrameUpdate();
    EXPECT_EQ(m_pTerrain->GetScales(), Vector(2048, 1024, 100));
    std::array<float, 2> values{};
    // The terrain now reaches twice as far, but the paint still ends at x = 256: 128 is inside of
    // it and 384 is not. Had it been stretched along, it would reach to 512 and both would read 1.
    const Vector2D positions[] = {{128, 128}, {384, 128}};
    layer->GetSamples().GetValues(positions, 1, values);
    EXPECT_THAT(values, ElementsAre(1, 0));
}

TEST(TerrainPresets, SayWhatAnElementIsMadeFor) {
    CMapTerrainLayerPaintable layer;
    const CUtlVector<TerrainElementPreset_t> presets = GetTerrainElementPresets(layer.GetClassInfo());
    ASSERT_EQ(presets.Count(), 2);
    // The preset's own parameter gives three channels, 20 is limited to 16, and text that is no
    // number gives 1 instead of keeping the 16 from before.
    for (const auto& [text, channels] : {std::pair(presets[1].parameter.Get(), 3), {"20", 16}, {"x", 1}}) {
        layer.SetCreateParameter(text);
        EXPECT_EQ(layer.GetPainting().GetChannels(), channels);
    }
}

// --- Heights of the world -------------------------------------------------------------------------------

TEST_F(TerrainTest, WorldHeightsFollowTheMapButNotTheTerrainItself) {
    auto* layer = Add<CMapTerrainLayerWorldHeight>();
    auto* ground = Add<CMapTerrainGround>();
    // The ground takes its shape from the layer that looks for the heights of the map. If the
    // layer saw this ground, it would read its own result and change again with each update.
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *layer);
    m_Map.FrameUpdate();
    // Samples are 16 units apart here, 1024 / 64, and each of the 4 by 2 tiles is 256 units wide.
    EXPECT_EQ(layer->GetSamples().Count(), 64 * 32);
    EXPECT_EQ(layer->GetTileBoxes().size(), 4u * 2);
    // Although the terrain has a ground, nothing is found, because its own ground is left out.
    EXPECT_EQ(layer->GetSamples().values[0], CMapTerrainLayerWorldHeight::kNothing);

    auto* other = m_Map.CreateNode<CMapTerrain>("other");
    // This terrain spans x from -512 to -10 and lies at z = 25, so only the left half of the layer
    // has something to find.
    other->SetScales({502, 512, 10});
    other->SetOrigin({-261, 0, 25});
    Add<CMapTerrainGround>(other);
    // Several frames run because a change in the map may take more than one to reach the layer.
    for (int frame = 0; frame < 4; ++frame) m_Map.FrameUpdate();
    // Sample 0 is centred on x = -504, above the other ground: 25 of half the height, 50, is 0.5.
    // Sample 63 is centred on x = 504, where there is nothing.
    EXPECT_EQ(layer->GetSamples().values[0], 0.5f);
    EXPECT_EQ(layer->GetSamples().values[63], CMapTerrainLayerWorldHeight::kNothing);
    EXPECT_TRUE(UpdateTerrainElements(*m_pTerrain).empty()) << "nothing goes on changing";

    m_Map.DeleteNode(other);
    for (int frame = 0; frame < 4; ++frame) m_Map.FrameUpdate();
    EXPECT_EQ(layer->GetSamples().values[0], CMapTerrainLayerWorldHeight::kNothing);
}

// --- Composites -----------------------------------------------------------------------------------------

namespace {

// Adds "strength" to its only texture, each sample of which is blended with the next one.
class TestCompositor final : public ITerrainCompositor {
public:
    // Layers reach the compositor through this global pointer, so one object at a time may exist.
    // As a local of the test it goes away before the fixture's map, which then finds null.
    TestCompositor() { g_pTerrainCompositor = this; }
    ~TestCompositor() { g_pTerrainCompositor = nullptr; }

    std::vector<CompositeParameter_t> GetParameters(const char* material) override {
        const std::string_view mode = std::string_view(material).substr(strlen("materials/tools/terrain/composite_"));
        // Other materials have no parameters at all. The tests use this to see what becomes of
        // values that were set for one that has.
        if (mode != "Add.kmat" && mode != "Slope.kmat") return {};
        // The two modes name their texture differently, so switching between them changes which
        // input is read.
        const char* texture = mode == "Add.kmat" ? "source" : "hills";
        CompositeParameter_t strength{"strength", CompositeParameter_t::FLOAT, {}, KeyValues3(), 0, 2};
        strength.defaultValue.SetDouble(0.25);
        CompositeParameter_t color{"color", CompositeParameter_t::COLOR, {}, KeyValues3()};
        color.defaultValue.SetColor(Color(255, 0, 0, 255));
        // The order counts: rendering takes the first value as the strength, and a test finds the
        // colour in the second.
        return {{texture, CompositeParameter_t::TEXTURE, {}, KeyValues3()}, strength, color};
    }
    bool Render(const CompositeRequest_t& request, std::span<float> samples) override {
        last = request;
        const TerrainSamples_t* source = request.textures.at(0).samples;
        // Without a connected texture everything reads as 0. Past the end the last sample is
        // repeated, since the loop below also asks for the one after.
        const auto read = [&](size_t i) { return source ? source->values[std::min(i, source->values.size() - 1)] : 0; };
        // Mixing neighbours is what makes holes matter: if the mark for a hole came in as a
        // height, the samples beside it would get a huge value.
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = request.values.at(0).value.x + read(i) / 2 + read(i + 1) / 2;
        return true;
    }
    CompositeRequest_t last;
};

} // namespace

TEST_F(TerrainTest, CompositesKeepHolesApartFromHeights) {
    TestCompositor compositor;
    auto* source = Add<CMapTerrainLayerWorldHeight>();
    auto* layer = Add<CMapTerrainLayerComposite>();
    layer->SetCreateParameter("Add");
    CUtlString value;
    // Makes sure that the parameters of the material have arrived before its first texture input
    // is used.
    ASSERT_TRUE(layer->GetPropertyValue("strength", value));
    layer->m_TextureInputs[0].Connect(*source);
    auto* below = m_Map.CreateNode<CMapTerrain>("below");
    below->SetScales({502, 512, 10});
    below->SetOrigin({-261, 0, 25});
    Add<CMapTerrainGround>(below);
    for (int frame = 0; frame < 4; ++frame) m_Map.FrameUpdate();
    // Where there is ground, 0.25 of strength and a height of 0.5 give 0.75. The set would hold a
    // third value if a sample at the ground's edge had been mixed with the hole beside it.
    std::set<float> found(layer->GetSamples().values.begin(), layer->GetSamples().values.end());
    EXPECT_THAT(found, ElementsAre(0.75f, CMapTerrainLayerWorldHeight::kNothing));
}

TEST_F(TerrainTest, CompositesAreRenderedFromOtherLayers) {
    TestCompositor compositor;
    auto* source = Add<CMapTerrainLayerPaintable>();
    auto* layer = Add<CMapTerrainLayerComposite>();
    // The kind that a new composite is before any parameter is set.
    EXPECT_EQ(layer->GetGraphName(), "Blend");
    layer->SetCreateParameter("Add");
    Fill(*source, 0.5f);
    CUtlString value;
    ASSERT_TRUE(layer->GetPropertyValue("strength", value));
    EXPECT_EQ(value, "0.25");
    EXPECT_TRUE(layer->SetPropertyValue("strength", "1.5"));
    EXPECT_TRUE(layer->SetPropertyValue("color", "255 128 0"));
    ASSERT_EQ(layer->m_TextureInputs.Count(), 1);
    layer->m_TextureInputs[0].Connect(*source);
    m_Map.FrameUpdate();
    EXPECT_EQ(layer->GetSamples().Count(), 64 * 32);
    // The strength of 1.5 and the even paint of 0.5 add up to 2. The colour reaches the compositor
    // as fractions, 255 as 1, and half the height of 100 as 50.
    EXPECT_EQ(layer->GetSamples().values[0], 2);
    EXPECT_EQ(compositor.last.values[1].value.x, 1);
    EXPECT_EQ(compositor.last.halfHeight, 50);
    // Only the source changes here. The composite has to be rendered again because of it: 1.5 + 1.
    Fill(*source, 1);
    m_Map.FrameUpdate();
    EXPECT_EQ(layer->GetSamples().values[0], 2.5f);

    ASSERT_TRUE(m_Map.SaveMapFile("maps/saved.kmap"));
    // The attribute that holds the values in the file is gone again after saving.
    EXPECT_FALSE(layer->GetAttribute("shaderAttributes"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
    auto* same =
        ElementCast<CMapTerrainLayerComposite>(loaded.GetWorld()->FindNodeByReferenceID(layer->m_nReferenceID));
    ASSERT_TRUE(same);
    ASSERT_EQ(same->m_TextureInputs.Count(), 1);
    EXPECT_EQ(same->m_TextureInputs[0].m_nSourceNodeID, int(source->m_nNodeID));
    EXPECT_EQ(same->m_ShaderValues.GetMemberFloat("strength"), 1.5f);
    ASSERT_TRUE(same->GetPropertyValue("color", value));
    EXPECT_EQ(value, "255 128 0");
    // Setting the very value that the material has as its default counts as not having been
    // changed.
    EXPECT_TRUE(same->SetPropertyValue("color", "255 0 0"));
    EXPECT_TRUE(same->FindAttribute("color")->MatchesSnapshot(same->GetPath(), nullptr)) << "it has its default again";

    // Another material leaves the values for when this one comes back.
    layer->SetCreateParameter("Other");
    // The material no longer asks for the strength, but its stored value can still be read.
    EXPECT_TRUE(layer->GetPropertyValue("strength", value));
    // A value that the current material doesn't ask for can be removed, and then it is gone for
    // good. The strength is left alone and is 1.5 again once the first material is back.
    IBaseToolAttr* color = layer->FindAttribute("color");
    bool canBeRemoved = false;
    ASSERT_TRUE(color && color->QueryFlag(layer->GetPath(), &canBeRemoved)) << "defaults are stored, too";
    EXPECT_TRUE(color->RemoveValue(layer->GetPath()));
    EXPECT_FALSE(layer->GetPropertyValue("color", value));
    layer->SetCreateParameter("Add");
    EXPECT_TRUE(layer->GetPropertyValue("strength", value));
    EXPECT_EQ(value, "1.5");
}

TEST_F(TerrainTest, CompositesReadOnlyWhatTheirModeAsksFor) {
    TestCompositor compositor;
    auto* source = Add<CMapTerrainLayerPaintable>();
    auto* layer = Add<CMapTerrainLayerComposite>();
    // Joins the names of the inputs that are read at present, in their order, so one comparison
    // covers both which they are and how many.
    const auto getInputs = [](CMapTerrainLayerComposite& of) {
        CUtlVector<CTerrainInput*> inputs;
        of.GetInputs(inputs);
        std::string names;
        for (const CTerrainInput* input : inputs) names += input->m_Name + " ";
        return names;
    };
    layer->SetCreateParameter("Add");
    EXPECT_EQ(getInputs(*layer), "source ") << "at once";
    layer->m_TextureInputs[0].Connect(*source);
    // The connection made for the other mode is no longer read from here on, but it stays stored.
    layer->SetCreateParameter("Slope");
    EXPECT_EQ(getInputs(*layer), "hills ");

    ASSERT_TRUE(m_Map.SaveMapFile("maps/saved.kmap"));
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/saved.kmap"));
    auto* same =
        ElementCast<CMapTerrainLayerComposite>(loaded.GetWorld()->FindNodeByReferenceID(layer->m_nReferenceID));
    // No frame has run in the loaded map: the mode's inputs are known as soon as it is read.
    EXPECT_EQ(getInputs(*same), "hills ");

    CMapNode* const terrains[] = {m_pTerrain};
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(terrains);
    // The source was added first and the composite second, so they are children 0 and 1 of the
    // copied terrain.
    auto* copy = static_cast<CMapTerrainLayerComposite*>(copies[0]->GetChildNodes()[1]);
    copy->SetCreateParameter("Add");
    EXPECT_EQ(getInputs(*copy), "source ");
    // Cloning must also lead along the inputs that are not read at the time. Otherwise this one
    // would still name the original source, which doesn't stand beside the copy.
    EXPECT_EQ(copy->m_TextureInputs[0].FindLayer(*copy), copies[0]->GetChildNodes()[0]) << "kept, and led along";
}

// --- Prefabs --------------------------------------------------------------------------------------------

TEST_F(TerrainTest, PrefabsShowTheTerrainOfAnotherMap) {
    {
        // The block ends this document before the prefab asks for the map, which is then taken
        // from the saved file.
        CMapDoc other;
        ASSERT_TRUE(other.NewMap("maps/hills.kmap"));
        auto* terrain = other.CreateNode<CMapTerrain>("terrain");
        auto* layer = other.CreateNode<CMapTerrainLayerPaintable>("layer", terrain);
        // One sample of 1 lifts the whole ground by half the height of whichever terrain shows it.
        layer->SetForm(1, 1, 1);
        layer->SetValues({{1.0f}});
        auto* outputs = other.CreateNode<CMapTerrainGroupOutputs>("outputs", terrain);
        outputs->m_InternalInputs.resize(1);
        outputs->m_InternalInputs[0].SetName("Height");
        outputs->m_InternalInputs[0].Connect(*layer);
        ASSERT_TRUE(other.SaveMapFile());
    }
    auto* prefab = Add<CMapTerrainPrefab>();
    auto* ground = Add<CMapTerrainGround>();
    prefab->Set(&CMapTerrainPrefab::m_TargetMapPath, "maps/hills.kmap");
    ASSERT_TRUE(prefab->GetContentNode());
    EXPECT_FALSE(prefab->GetContentNode()->IsInActiveEditScope()) << "it belongs to another map";
    EXPECT_EQ(prefab->GetScopeName(), "Terrain Prefab: hills.kmap");
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *prefab, "Height");
    const CMapTerrainLayer* layer = ground->m_DisplacementInput.FindLayer(*ground);
    ASSERT_TRUE(layer);
    // Inside the prefab, elements take the place and size of the terrain around it, not those that
    // the other map has for its own.
    EXPECT_EQ(layer->GetTerrain(), m_pTerrain);
    EXPECT_EQ(layer->GetTerrainSize(), Vector2D(1024, 512));
    m_Map.FrameUpdate();
    EXPECT_EQ(ground->GetBuilderMesh(MapMeshPart::Rendered, true)->triangles->Position(0).z, 50);

    // Another one that shows the same map has a terrain of its own.
    auto* second = Add<CMapTerrainPrefab>();
    second->Set(&CMapTerrainPrefab::m_TargetMapPath, "maps/hills.kmap");
    const auto getTerrain = [](const CMapTerrainPrefab& of) { return static_cast<CMapTerrain*>(of.GetContentNode()); };
    EXPECT_EQ(getTerrain(*prefab)->GetPrefab(), prefab);
    EXPECT_EQ(getTerrain(*second)->GetPrefab(), second);

    // It can be opened, and then its elements are edited in place.
    CMapTerrainLayer* inner = getTerrain(*prefab)->GetAllChildrenOfType<CMapTerrainLayer>()[0];
    // What a prefab shows can be edited only while the prefab is the open scope. Opening it also
    // closes the scope outside, where the ground is.
    EXPECT_FALSE(inner->IsInActiveEditScope());
    m_Map.GetEditScopes().SetScopes({prefab});
    EXPECT_TRUE(inner->IsInActiveEditScope());
    EXPECT_FALSE(ground->IsInActiveEditScope());
    EXPECT_EQ(m_Map.GetActiveRootElement(), prefab->GetTargetRoot());
    // New nodes go below the shown terrain while it is open, and the other map then has unsaved
    // changes.
    EXPECT_EQ(m_Map.CreateNode<CMapTerrainLayerPaintable>("new")->GetParent(), prefab->GetContentNode());
    EXPECT_TRUE(g_pMapFileManager->HasUnsavedChanges(*prefab->GetTargetRoot()->GetHolder()));
    m_Map.GetEditScopes().SetScopes({});
    EXPECT_FALSE(inner->IsInActiveEditScope());
    m_Undo.reset();
    {
        const CUndoScope undo("Delete");
        m_Map.DeleteNode(prefab);
    }
    EXPECT_FALSE(prefab->GetTargetRoot());
    g_pDataModel->Undo();
    // The fixture's undo scope was closed for the deletion. The changes that follow need one
    // again.
    m_Undo.emplace("Test");
    ASSERT_TRUE(prefab->GetContentNode());
    // The layer, the outputs and the node that was made in the open scope, which no file holds
    // yet.
    EXPECT_EQ(prefab->GetContentNode()->GetChildNodes().Count(), 3) << "with what was edited there";

    CMapResourceRegistrationTable resources;
    prefab->ProcessResources(resources);
    ASSERT_EQ(resources.GetResources().size(), 1u);

    m_Map.GetEditScopes().SetScopes({second});
    // The prefab shows the same map as the terrain it would be added to, so that map would contain
    // itself without end. The move is refused and the prefab keeps what it shows.
    EXPECT_FALSE(getTerrain(*second)->AddChild(prefab)) << "it would show itself";
    EXPECT_TRUE(prefab->GetContentNode());
    m_Map.GetEditScopes().SetScopes({});

    std::filesystem::rename(m_Workspace.NativePath("content/village/maps/hills.kmap"),
                            m_Workspace.NativePath("content/village/maps/mountains.kmap"));
    prefab->Set(&CMapTerrainPrefab::m_TargetMapPath, "maps/mountains.kmap");
    ASSERT_TRUE(prefab->GetContentNode());
    EXPECT_EQ(prefab->GetContentNode()->GetChildNodes().Count(), 3) << "with what isn't saved yet";

    ASSERT_TRUE(m_Map.SaveMapFile());
    prefab->Set(&CMapTerrainPrefab::m_TargetMapPath, "maps/test.kmap"); // this one
    // A map can't be shown inside of itself. The other prefab isn't touched by that.
    EXPECT_FALSE(prefab->GetContentNode());
    EXPECT_TRUE(getTerrain(*second));
    m_Map.FrameUpdate();
}

TEST_F(TerrainTest, ATerrainThatIsDraggedIntoAnotherMapKeepsItsShape) {
    auto* layer = Add<CMapTerrainLayerPaintable>();
    auto* ground = Add<CMapTerrainGround>();
    Connect(*ground, &CMapTerrainGround::m_DisplacementInput, *layer);
    CMapDoc other; // with other nodes of these numbers
    ASSERT_TRUE(other.NewMap("maps/other.kmap"));
    // Takes up low numbers, so that the moved elements can't all keep theirs. The input names its
    // source by number and has to be changed along with it.
    for (int i = 0; i < 9; ++i) other.CreateNode<CMapNode>("node");
    ASSERT_TRUE(other.GetWorld()->AddChild(m_pTerrain));
    EXPECT_EQ(ground->m_DisplacementInput.FindLayer(*ground), layer);
}

TEST_F(TerrainTest, ADeletedPrefabComesBackWithTheNewestTerrain) {
    m_Undo.reset();
    struct : IMapDocHost {
        void OnDocumentModified(CMapDoc&) override {}
        bool AcceptsReferenceUpdates(const CMapDoc&) override { return true; }
    } host;
    // Both documents share a host that accepts updates of references, so a change in the one may
    // reach the prefab in the other.
    CMapDoc town(0, &host), hills(0, &host);
    ASSERT_TRUE(town.NewMap("maps/town.kmap") && hills.NewMap("maps/hills.kmap"));
    CMapTerrainPrefab* prefab = nullptr;
    CMapNode* terrain = nullptr;
    {
        // Without undo for the setup and for the later change of the hills, the deletion is the
        // only step that the undo below can take back.
        const CDisableUndo disableUndo;
        terrain = hills.CreateNode<CMapTerrain>("terrain");
        ASSERT_TRUE(hills.SaveMapFile());
        prefab = town.CreateNode<CMapTerrainPrefab>("prefab", town.CreateNode<CMapTerrain>("terrain"));
        prefab->Set(&CMapTerrainPrefab::m_TargetMapPath, "maps/hills.kmap");
    }
    {
        const CUndoScope undo("Delete");
        town.DeleteNode(prefab);
    }
    {
        const CDisableUndo disableUndo;
        hills.CreateNode<CMapTerrainGround>("ground", terrain);
        hills.GetRootElement()->MarkDocumentModified();
    }
    ASSERT_TRUE(hills.SaveMapFile());
    g_pDataModel->Undo();
    ASSERT_TRUE(prefab->GetContentNode());
    // The terrain was empty when the prefab was deleted. Bringing back its state from then would
    // give 0 children instead of the new ground.
    EXPECT_EQ(prefab->GetContentNode()->GetChildNodes().Count(), 1);
}

TEST_F(TerrainTest, TheGroundOfPrefabsIsSeenWithTheTerrain) {
    {
        CMapDoc other;
        ASSERT_TRUE(other.NewMap("maps/field.kmap"));
        other.CreateNode<CMapTerrainGround>("", other.CreateNode<CMapTerrain>(""));
        ASSERT_TRUE(other.SaveMapFile());
    }
    auto* prefab = Add<CMapTerrainPrefab>();
    // Runs a frame first, so the trace from z = 500 straight down meets the map as it is after the
    // last change.
    const auto findGround = [&] {
        m_Map.FrameUpdate();
        return m_Map.GetWorld()->GetRayTracing().TraceLine({10, 10, 500}, {0, 0, -1}, 1000).has_value();
    };
    EXPECT_FALSE(findGround());
    prefab->Set(&CMapTerrainPrefab::m_TargetMapPath, "maps/field.kmap");
    EXPECT_TRUE(findGround());
    for (const bool isHidden : {true, false}) {
        // The call wants a span of plain nodes, and the address of the fixture's pointer has
        // another type.
        CMapNode* terrain = m_pTerrain;
        m_Map.SetNodesHidden({&terrain, 1}, isHidden);
        for (int i = 0; i < 2; ++i) m_Map.FrameUpdate();
        // Hiding the terrain must reach through the prefab to the elements it shows, and showing
        // it must bring them back.
        EXPECT_NE(prefab->GetContentNode()->GetChildNodes()[0]->IsVisible(), isHidden);
    }
    prefab->Set(&CMapTerrainPrefab::m_TargetMapPath, "");
    EXPECT_FALSE(findGround());
}

TEST_F(TerrainTest, WhatIsGeneratedWhileAMapIsReadFindsTheGround) {
    Add<CMapTerrainGround>();
    ASSERT_TRUE(m_Map.SaveMapFile());
    CMapDoc loaded(MAPDOC_PREVIEW);
    ASSERT_TRUE(loaded.LoadMapFile("maps/test.kmap"));
    // Anything that is generated during loading may trace against the ground, so it has to be
    // there without a first update.
    EXPECT_TRUE(loaded.GetWorld()->GetRayTracing().TraceLine({10, 10, 500}, {0, 0, -1}, 1000)) << "before any frame";
}
