/*
 * Checks what a path tracing scene makes of materials, lights, light cookies and skies, and how
 * pictures are packed for the log. The PathTrace fixture puts itself behind three global interface
 * pointers, so the code under test gets its materials, texture colours and cookie textures from
 * the fixture. Texture files come from a workspace on disk that MakeTexture and MakeCubeImage fill
 * with flat colours, so that a single texel tells which level or face was read. A test fills
 * `materials` or the workspace, runs the scene or LoadSkyTexture, and then compares numbers and
 * the text caught in `log`.
 */
#include "common/resourceblocks.h"
#include "common/tests/logcapture.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/renderdevice.h"
#include "iface/resourcesystem.h"
#include "iface/scenesystem.h"
#include "morv0/stringtoken.h"
#include "pathtrace/imagelog.h"
#include "pathtrace/sceneinfo.h"
#include "pathtrace/skytexture.h"
#include "standin/resourcefile.h"
#include "standin/testworkspace.h"

#include <cfloat>
#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>

namespace {

using Pixel = std::array<uint8_t, 4>;

// A compiled texture whose levels are filled with these colours, level 0 first. A cube map has one colour for each
// face.
std::string MakeTexture(int width, int height, const std::vector<Pixel>& colors, bool isCubeMap = false) {
    // The colours of a cube map are faces of one level, so their number must not become the mip
    // count.
    const int mipCount = isCubeMap ? 1 : int(colors.size());
    const TextureHeader_t header{.version = 1,
                                 .flags = uint16_t(isCubeMap ? TextureHeader_t::CUBE_MAP : 0),
                                 .unused = {},
                                 .width = uint16_t(width),
                                 .height = uint16_t(height),
                                 .count = 0,
                                 .format = 4, // RGBA8888
                                 .mipCount = uint8_t(mipCount),
                                 .unused2 = 0,
                                 .extraDataOffset = 0,
                                 .extraDataCount = 0};
    std::string data(reinterpret_cast<const char*>(&header), sizeof(header)), bits;
    auto add = [&](const Pixel& color, int count) {
        for (int i = 0; i < count; ++i) bits.append(reinterpret_cast<const char*>(color.data()), 4);
    };
    // Faces go out in the order given, mip levels from the smallest to the largest. A 16x128
    // texture with eight colours begins with one pixel of colors[7] and ends with 16 * 128 pixels
    // of colors[0]. Without the lower limit of 1, the width would be 16 >> 5 = 0 from level 5 on
    // and those levels would have no pixels.
    if (isCubeMap)
        for (const Pixel& color : colors) add(color, width * height);
    else
        for (int level = mipCount - 1; level >= 0; --level)
            add(colors[level], std::max(width >> level, 1) * std::max(height >> level, 1));
    // Only the header is in the DATA block; the pixels follow behind the whole resource file.
    const ResourceBlock blocks[] = {{"DATA", data}};
    return WriteResourceFile(blocks) + bits;
}

struct TestMaterial : IMaterial2 {
    std::map<CUtlStringToken, int32_t> ints;
    std::map<CUtlStringToken, float> floats;
    std::map<CUtlStringToken, Vector> vectors;
    std::map<CUtlStringToken, const ResourceBinding_t*> textures;

    template <class T> static bool Get(const std::map<CUtlStringToken, T>& values, CUtlStringToken name, T* value) {
        // A missing name returns false and leaves *value as the caller set it.
        const auto found = values.find(name);
        if (found != values.end()) *value = found->second;
        return found != values.end();
    }
    bool GetInt(CUtlStringToken name, int32_t* value) const override { return Get(ints, name, value); }
    bool GetFloat(CUtlStringToken name, float* value) const override { return Get(floats, name, value); }
    bool GetVector(CUtlStringToken name, Vector* value) const override { return Get(vectors, name, value); }
    bool GetTexture(CUtlStringToken name, const ResourceBinding_t** value) const override {
        return Get(textures, name, value);
    }
};

// A host that can draw.
class PathTrace : public testing::Test, IMaterialSystem2, IRenderDevice, ISceneSystem {
protected:
    // The globals point at the fixture itself, so there can be only one at a time, and the
    // destructor clears them before the next test.
    PathTrace() {
        g_pMaterialSystem2 = this;
        g_pRenderDevice = this;
        g_pSceneSystem = this;
    }
    ~PathTrace() override {
        g_pMaterialSystem2 = nullptr;
        g_pRenderDevice = nullptr;
        g_pSceneSystem = nullptr;
    }
    const IMaterial2* GetMaterial(const ResourceBinding_t* resource) override {
        // Null for a name that no test has entered. The pointer leads into a std::map, so it stays
        // good while further materials are added.
        const auto found = materials.find(resource->name);
        return found == materials.end() ? nullptr : &found->second;
    }
    // Red is above 1 and blue below 0, so results show where a colour gets limited and where it
    // doesn't.
    Vector GetTextureColor(const ResourceBinding_t*) override { return {1.5f, 0.5f, -1}; }
    const ResourceBinding_t* GetLightCookieTexture(int32_t cookie) override {
        return cookie == 3 ? &tall : cookie == 5 ? &missing : cookie == 7 ? &small : nullptr;
    }

    // As a colour, 128 is about 0.2158 in linear light, or 55 of 255. Alpha isn't converted: 51 /
    // 255 is 0.2.
    static constexpr Pixel kRed{255, 0, 0, 255}, kGrey{128, 128, 128, 51};
    // In the tall texture only level 2, which is 4x32, is grey, so a grey texel proves that this
    // level was picked. The large one has a single level and offers nothing smaller than 64x64.
    TestWorkspace workspace{
        {"content/village/readme.txt", ""},
        {"game/village/textures/tall.ktex_c", MakeTexture(16, 128, {kRed, kRed, kGrey, kRed, kRed, kRed, kRed, kRed})},
        {"game/village/textures/large.ktex_c", MakeTexture(64, 64, {kGrey})},
        {"game/village/textures/small.ktex_c", MakeTexture(2, 2, {kGrey})},
    };
    ResourceBinding_t tall{.name = "textures/tall.ktex"}, large{.name = "textures/large.ktex"},
        small{.name = "textures/small.ktex"}, missing{.name = "textures/missing.ktex"};
    std::map<std::string, TestMaterial> materials;
    LogCapture log;
};

BarnLightDesc_t MakeLight(float reach) {
    // The scale takes the clip space cube from -1 to 1 to a box from -reach to reach. The last
    // component of the position is 0, and the 0.5 in z halves what the light adds in the sky test.
    BarnLightDesc_t light;
    light.m_mFromClipSpace.BuildScale(reach, reach, reach);
    light.m_vLightPosition = {0, 0, 0.5f, 0};
    light.m_vColor = {2, 4, 6};
    return light;
}

} // namespace

TEST_F(PathTrace, MaterialsAreReadOnce) {
    ResourceBinding_t paint{.name = "materials/paint.kmat"}, leaf{.name = "materials/leaf.kmat"},
        unknown{.name = "materials/unknown.kmat"};
    auto& [ints, floats, vectors, textures] = materials["materials/paint.kmat"];
    vectors[CUtlStringToken("LightSim_Albedo")] = {1.2f, 0.5f, -0.1f};
    textures[CUtlStringToken("LightSim_DiffuseAlbedoTexture")] = &small;
    textures[CUtlStringToken("LightSim_SelfIllumTexture")] = &missing; // only its colour is used
    floats[CUtlStringToken("LightSim_SelfIllumScale")] = 2;
    floats[CUtlStringToken("LightSim_Opacity")] = 0.25f;
    TestMaterial& foliage = materials["materials/leaf.kmat"];
    foliage.ints[CUtlStringToken("alphatest")] = 1;
    foliage.textures[CUtlStringToken("LightSim_DiffuseAlbedoTexture")] = &tall;
    foliage.textures[CUtlStringToken("LightSim_TintMaskTextureG")] = &large;
    foliage.textures[CUtlStringToken("LightSim_Opacity_A")] = &missing;

    RayTracingEnvironment world, model;
    // A triangle carries its material as a pointer turned into a number. Paint comes twice and
    // must be counted once.
    for (ResourceBinding_t* material : {&paint, &paint, &unknown})
        world.AddTriangle(0, {}, {1, 0, 0}, {0, 2, 0}, {}, 0, uint64_t(material));
    world.SetupAccelerationStructure();
    // No triangle has the leaf material. It is found only through the remap list of the instance,
    // and makes the third material.
    world.AddInstance(&model, {})->m_RemapTo.push_back(uint64_t(&leaf));
    CPathTraceSceneInfoBase scene;
    scene.SetRayTracingEnvironment(&world);
    EXPECT_EQ(scene.m_Materials.GetMaterialCount(), 3);
    EXPECT_EQ(scene.m_vBoundsMax, Vector(1, 2, 0));
    EXPECT_FLOAT_EQ(scene.m_flSceneDiagonal, std::sqrt(5.0f));

    const PathTraceMaterial_t& painted = *scene.m_Materials.FindMaterial(&paint);
    EXPECT_STREQ(painted.name.Get(), "paint");
    // The limits for albedo are 0 and 0.99: 1.2 becomes 0.99 and -0.1 becomes 0.
    EXPECT_EQ(painted.albedo, Vector(0.99f, 0.5f, 0));
    // The material has both an albedo vector and an albedo texture; the vector wins and no texture
    // is kept.
    EXPECT_EQ(painted.albedoTexture, -1);
    // The host's colour times the scale of 2 is (3, 1, -2). Negative light becomes 0, but unlike
    // albedo there is no upper limit.
    EXPECT_EQ(painted.selfIllum, Vector(3, 1, 0));
    // The 0.25 set above has no effect on this material, which has no "alphatest".
    EXPECT_EQ(painted.opacity, 1);
    // A material that the host doesn't know still gets an entry, so looking it up gives no null
    // pointer.
    EXPECT_EQ(scene.m_Materials.FindMaterial(&unknown)->albedo, Vector());

    const PathTraceMaterial_t& leaves = *scene.m_Materials.FindMaterial(&leaf);
    // Without a vector, the albedo is the host's colour for the texture, (1.5, 0.5, -1), within
    // the same limits.
    EXPECT_EQ(leaves.albedo, Vector(0.99f, 0.5f, 0));
    const PathTraceTexture_t& albedo = scene.m_Materials.GetTextures()[leaves.albedoTexture];
    EXPECT_EQ(albedo.width, 4);
    EXPECT_EQ(albedo.height, 32);
    EXPECT_EQ(albedo.texels[0], 55); // linear
    EXPECT_EQ(albedo.texels[3], 51);
    // The G at the end of the parameter's name selects channel 1.
    EXPECT_EQ(leaves.tintMaskChannel, 1);
    EXPECT_EQ(scene.m_Materials.GetTextures()[leaves.tintMaskTexture].width, 64);
    // A texture that can't be read leaves the index at -1 and a line in the log, and the material
    // remains usable.
    EXPECT_EQ(leaves.opacityTexture, -1);
    EXPECT_THAT(log.text, testing::HasSubstr("large.ktex_c doesn't have mipmaps down to 32, loaded 64x64"));
    EXPECT_THAT(log.text, testing::HasSubstr("failed to read textures/missing.ktex_c"));
}

TEST_F(PathTrace, LightsThatShareAShadowAreNumbered) {
    CPathTraceSceneInfoBase scene;
    // A light without flags isn't added: the list below has six entries, not seven. It doesn't use
    // up a number of shadow index 2 either.
    scene.AddLight(MakeLight(1), 0, 2);
    for (uint8_t index : {2, 5, 2, 255, 2, 99}) scene.AddLight(MakeLight(3), PATHTRACE_DIRECT, index);
    std::vector<int> orders;
    for (const PathTraceLight_t& light : scene.m_Lights) orders.push_back(light.shadowOrder);
    // Lights count up separately for each shadow index: the three with index 2 get 0, 1 and 2, the
    // one with 5 gets 0. Both 255 and 99 end as 255, without a number.
    EXPECT_THAT(orders, testing::ElementsAre(0, 0, 1, 255, 2, 255));
    EXPECT_EQ(scene.m_Lights[0].volumeMin, Vector(-3, -3, -3));
    EXPECT_EQ(scene.m_Lights[0].volumeMax, Vector(3, 3, 3));
}

TEST_F(PathTrace, TheGroundSendsLightBackIntoTheSky) {
    CPathTraceSceneInfoBase scene;
    scene.SetSkyColors({1, 1, 1}, {8, 8, 8});
    // Only this light counts as a sun below. The second has the reach but not the bounce flag, the
    // third has the flag but reaches just 5 units.
    scene.AddLight(MakeLight(20000), PATHTRACE_BOUNCE);
    scene.AddLight(MakeLight(20000), PATHTRACE_DIRECT);
    scene.AddLight(MakeLight(5), PATHTRACE_BOUNCE);
    // The fourth component is the share of the new colour, so 0 keeps the lower sky at 8.
    scene.ApplySkyAmbientBounce({1, 1, 1, 0});
    EXPECT_EQ(scene.m_vSkyColorLower, Vector(8, 8, 8));
    // The sky's 1 plus half the sun's (2, 4, 6) gives (2, 3, 4). Times the ground colour (1, 0.5,
    // 0) that is (2, 1.5, 0), and half of it joins half of the old 8.
    scene.ApplySkyAmbientBounce({1, 0.5f, 0, 0.5f});
    EXPECT_EQ(scene.m_vSkyColorLower, Vector(4 + 1, 4 + 0.75f, 4));

    scene.m_Sky.emplace(8, 4, 1, FloatBitMap_t::ALL_CHANNELS);
    scene.m_Sky->Clear(1, 2, 3, 1);
    // This scales the picture from (1, 2, 3) to (1, 2, 6), but not the sky colour, whose share in
    // the sum below stays 1.
    scene.ScaleSkyColor({1, 1, 2});
    scene.ApplySkyAmbientBounce({1, 1, 1, 1});
    const Vector expected(1 + 1 + 1, 1 + 2 + 2, 1 + 3 + 6); // the sky's colour, the sun, the picture
    EXPECT_LT((scene.m_vSkyColorLower - expected).Length(), 1e-3f);
    // The upper two rows keep their green of 2, while the half below the horizon is black
    // afterwards.
    for (int y = 0; y < 4; ++y) EXPECT_EQ(scene.m_Sky->GetFloat(1, 3, y), y < 2 ? 2 : 0);
}

TEST_F(PathTrace, CookiesAreLoadedOnceAndShown) {
    struct PictureListener : ILoggingListener {
        std::vector<ImageLogData_t> pictures;
        void Log(const LoggingContext_t&, const char*) override {
            // The attachment is current only during the log call, so it has to be copied here.
            if (const ImageLogData_t* picture = ImageLogAttachment::GetCurrent()) pictures.push_back(*picture);
        }
    } listener;
    LoggingSystem_RegisterLoggingListener(&listener);
    CPathTraceSceneInfoBase scene;
    // Cookie 7 comes twice, 5 names a file that doesn't exist, and the host has no texture for -1
    // and 9. That leaves 7 and 3.
    for (int32_t cookie : {7, -1, 5, 7, 9, 3}) {
        BarnLightDesc_t light = MakeLight(1);
        light.m_nCookie = cookie;
        scene.AddLight(light, PATHTRACE_DIRECT);
    }
    scene.LoadLightCookies();
    ASSERT_EQ(scene.m_Cookies.size(), 2u);
    EXPECT_NEAR(scene.m_Cookies.at(7).GetFloat(0, 0, 0), 0.2158f, 1e-3f);
    EXPECT_NEAR(scene.m_Cookies.at(7).GetFloat(3, 0, 0), 0.2f, 1e-3f);
    // Cookies keep their full size, where the same texture came down to 4x32 for a material.
    EXPECT_EQ(scene.m_Cookies.at(3).GetRows(), 128);
    EXPECT_THAT(log.text, testing::HasSubstr("textures/missing.ktex_c can't be loaded"));
    ASSERT_EQ(listener.pictures.size(), 2u);
    // 48 bytes of header and four bytes for each of the 2x2 pixels, so cookie 7 was logged first.
    EXPECT_EQ(listener.pictures[0].bytes.size(), 48u + 2 * 2 * 4);
    EXPECT_EQ(listener.pictures[0].flags, 1);
    EXPECT_EQ(ImageLogAttachment::GetCurrent(), nullptr);
}

TEST(ImageLog, LargePicturesAreLeftOut) {
    // 1024 * 1024 pixels of four bytes are 0x400000 bytes and still go in. One more column adds
    // 4096 bytes, and then only the header remains, with a message in place of the name.
    const ImageLogData_t fits = BuildImageLogAttachment("sky", FloatBitMap_t(1024, 1024, 1, 15), 0);
    EXPECT_EQ(fits.bytes.size(), 48u + 0x400000);
    EXPECT_EQ(fits.bytes[2], 4); // 1024, the highest byte first
    EXPECT_STREQ(reinterpret_cast<const char*>(fits.bytes.data() + 16), "sky");
    const ImageLogData_t tooLarge = BuildImageLogAttachment("sky", FloatBitMap_t(1025, 1024, 1, 15), 0);
    EXPECT_EQ(tooLarge.bytes.size(), 48u);
    EXPECT_STREQ(reinterpret_cast<const char*>(tooLarge.bytes.data() + 16), "Image Too Large");
}

namespace {

// Every face of the cube has its own red value, 1 to 6, in whatever layout.
std::string MakeCubeImage(int columns, int rows, int faceSize, const std::vector<std::array<int, 2>>& places) {
    // `places` holds the column and row of each face, counted in faces. Cells without a face stay
    // black.
    FloatBitMap_t image(columns * faceSize, rows * faceSize, 1, 7);
    image.Clear(0, 0, 0, 1);
    for (int face = 0; face < 6; ++face)
        for (int y = 0; y < faceSize; ++y)
            for (int x = 0; x < faceSize; ++x)
                image.RowPointer<float>(0, places[face][1] * faceSize + y)[places[face][0] * faceSize + x] =
                    float(face + 1);
    const std::string path = testing::TempDir() + "/sky.pfm";
    image.WritePFM(("z:" + path).c_str());
    std::string bytes;
    if (FILE* file = std::fopen(path.c_str(), "rb")) {
        char buffer[4096];
        while (const size_t size = std::fread(buffer, 1, sizeof(buffer), file)) bytes.append(buffer, size);
        std::fclose(file);
    }
    std::remove(path.c_str());
    return bytes;
}

float RedTowards(const FloatBitMap_t& sky, const Vector& direction) {
    float best = -1, red = 0;
    for (int y = 0; y < sky.GetRows(); ++y)
        for (int x = 0; x < sky.GetColumns(); ++x) {
            // Both vectors have length 1, so the largest dot product belongs to the texel nearest
            // to the direction.
            const float match = DotProduct(direction, GetSkyDirection(x, y, sky.GetColumns(), sky.GetRows()));
            if (match > best) best = match, red = sky.GetFloat(0, x, y);
        }
    return red;
}

// In the order of the faces: face 0, with red 1, lies towards +x.
const Vector kFaceDirections[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};

} // namespace

TEST_F(PathTrace, SkiesMayBeCubesInSeveralLayouts) {
    const struct {
        int columns, rows;
        std::vector<std::array<int, 2>> places;
    } cases[] = {
        {4, 3, {{2, 1}, {0, 1}, {1, 1}, {3, 1}, {1, 0}, {1, 2}}},
        {3, 4, {{2, 1}, {0, 1}, {1, 1}, {1, 3}, {1, 0}, {1, 2}}},
        {1, 6, {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {0, 4}, {0, 5}}},
    };
    for (const auto& test : cases) {
        workspace.Write("content/village/sky.pfm", MakeCubeImage(test.columns, test.rows, 16, test.places));
        // Only the last face, with red 6, is above the 5.5 given here, and it is expected to come
        // back as 0 rather than 5.5.
        const auto sky = LoadSkyTexture("sky.pfm", 5.5f, 32);
        ASSERT_TRUE(sky) << log.text;
        EXPECT_EQ(sky->GetColumns(), 2 * sky->GetRows());
        for (int face = 0; face < 6; ++face)
            EXPECT_EQ(RedTowards(*sky, kFaceDirections[face]), face == 5 ? 0 : face + 1) << test.columns;
    }
    // 24x20 pixels fit neither 2:1 nor one of the three cube layouts.
    workspace.Write("content/village/sky.pfm", MakeCubeImage(6, 5, 4, cases[0].places));
    EXPECT_FALSE(LoadSkyTexture("sky.pfm", FLT_MAX, 32));
    EXPECT_THAT(log.text, testing::HasSubstr("must be a 2:1 lat-long"));
    EXPECT_FALSE(LoadSkyTexture("nothing.png", 32, 32));
    EXPECT_FALSE(LoadSkyTexture("", 32, 32));
}

TEST_F(PathTrace, SkyMaterialsHaveACubeMap) {
    workspace.Write("content/village/skies/noon.kmat", "\"Layer0\"\n{\n\t\"Shader\" \"sky.kfx\"\n}\n");
    const std::vector<Pixel> faces = {
        {10, 0, 0, 255}, {20, 0, 0, 255}, {30, 0, 0, 255}, {40, 0, 0, 255}, {50, 0, 0, 255}, {60, 0, 0, 255}};
    workspace.Write("game/village/skies/noon.ktex_c", MakeTexture(8, 8, faces, true));
    const ResourceBinding_t texture{.name = "skies/noon.ktex"};
    TestMaterial& material = materials["skies/noon.kmat"];
    CPathTraceSceneInfoBase scene;
    // The material exists by now but names no sky texture, which is enough to fail.
    EXPECT_FALSE(scene.LoadSky("skies/noon.kmat", 32));
    EXPECT_THAT(log.text, testing::HasSubstr("Could not load sky material skies/noon.kmat"));

    material.textures[CUtlStringToken("g_tSkyTexture")] = &texture;
    // A bias of 1 doubles the brightness, hence the 20 below for a stored 10.
    material.floats[CUtlStringToken("g_flBrightnessExposureBias")] = 1;
    ASSERT_TRUE(scene.LoadSky("skies/noon.kmat", 32)) << log.text;
    for (int face = 0; face < 6; ++face)
        EXPECT_NEAR(RedTowards(*scene.m_Sky, kFaceDirections[face]), float(face + 1) * 20 / 255, 1e-5f);
    // With this format the stored value is multiplied by 6 and squared, which gives the 36, and
    // the bias doubles it again. Changing the material between calls works because LoadSky reads
    // it anew.
    material.ints[CUtlStringToken("F_TEXTURE_FORMAT2")] = 4;
    ASSERT_TRUE(scene.LoadSky("skies/noon.kmat", 32));
    EXPECT_NEAR(RedTowards(*scene.m_Sky, {1, 0, 0}), 2 * 36 * (10 / 255.0f) * (10 / 255.0f), 1e-4f);
    // Grey with neither of the two colour differences.
    workspace.Write("game/village/skies/noon.ktex_c",
                    MakeTexture(8, 8, std::vector<Pixel>(6, {128, 128, 0, 128}), true));
    material.ints[CUtlStringToken("F_TEXTURE_FORMAT2")] = 2;
    ASSERT_TRUE(scene.LoadSky("skies/noon.kmat", 32));
    EXPECT_NEAR(scene.m_Sky->GetFloat(0, 0, 0), 2 * 0.2158f, 1e-3f);
    EXPECT_NEAR(scene.m_Sky->GetFloat(2, 0, 0), 2 * 0.2158f, 1e-3f);
}
