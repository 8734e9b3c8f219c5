#include "standin_render/materials.h"

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mathlib/vector.h"
#include "standin/testworkspace.h"
#include "standin_render/renderer.h"

#include <gtest/gtest.h>

namespace {

TEST(StandInMaterials, HaveTheValuesAndPicturesOfTheirFiles) {
    // Two pixels of three floats, (1, 0.5, 0) and (0, 0.5, 0). The negative scale in the PFM
    // header says that they are little-endian.
    const float texels[] = {1, 0.5f, 0, 0, 0.5f, 0};
    const TestWorkspace workspace{
        {"content/village/materials/wall.kmat",
         R"("Layer0" { "TextureColor" "materials/wall.pfm" "TextureNormal" "[0.5 0.5 1 0]" "F_DECAL" "1" })"},
        {"content/village/materials/wall.pfm",
         "PF\n2 1\n-1.0\n" + std::string(reinterpret_cast<const char*>(texels), sizeof texels)}};
    const StandInRenderer renderer;
    const StandInMaterials materials;
    const auto find = [](const char* name) {
        return g_pMaterialSystem2->GetMaterial(g_pResourceSystem->GetResourceBinding(name));
    };
    EXPECT_FALSE(find("materials/missing.kmat"));
    const IMaterial2* wall = find("materials/wall.kmat");
    ASSERT_TRUE(wall);
    int32_t decal = 0, width = 0, height = 0;
    Vector normal;
    const ResourceBinding_t* texture = nullptr;
    EXPECT_TRUE(wall->GetInt(CUtlStringToken("f_decal"), &decal) && decal == 1);
    EXPECT_TRUE(wall->GetVector(CUtlStringToken("TextureNormal"), &normal) && normal == Vector(0.5f, 0.5f, 1));
    EXPECT_FALSE(wall->GetTexture(CUtlStringToken("TextureNormal"), &texture)) << "a colour";
    EXPECT_TRUE(wall->GetTextureSize(&width, &height) && width == 2 && height == 1);
    ASSERT_TRUE(wall->GetTexture(CUtlStringToken("TextureColor"), &texture));
    // Byte 1 is the green of the first pixel: 0.5 * 255 = 127.5, rounded up to 128.
    EXPECT_EQ(g_pRenderDevice->FindTexture(texture)->Read()[1], std::byte{128});
    // The colour is the mean of the picture: red is (1 + 0) / 2.
    EXPECT_NEAR(g_pRenderDevice->GetTextureColor(texture).x, 0.5f, 0.001f);
    EXPECT_EQ(g_pSceneSystem->GetLightCookieTexture(g_pSceneSystem->FindOrAddLightCookie("materials/wall.pfm")),
              texture);
    EXPECT_EQ(g_pSceneSystem->FindOrAddLightCookie("materials/missing.png"), -1);
    EXPECT_EQ(renderer.GetMemory().textures, 0) << "nobody holds them";

    // The binding is taken while its file is missing and used again after the write, so a failed
    // lookup must not be remembered.
    const CResourceHandle broken = g_pResourceSystem->GetResourceBinding("materials/late.pfm");
    EXPECT_FALSE(g_pRenderDevice->FindTexture(broken.Get()));
    workspace.Write("content/village/materials/late.pfm", workspace.Read("content/village/materials/wall.pfm"));
    EXPECT_TRUE(g_pRenderDevice->FindTexture(broken.Get())) << "its file has come";
}

} // namespace
