/*
 * Checks that rewriting a KV1 material touches the values that are references and leaves comments,
 * spacing and other keys as they were. The first two tests pass a material through MoveFiles and
 * compare the text, once with several spellings of the same name and once with text that can't be
 * parsed. The last one loads materials directly and asks the root handler which references may be
 * ignored because they are default textures.
 */
#include "copyrename/loadcontext.h"
#include "kfx/tests/shader_file.h"
#include "moving.h"

#include <gtest/gtest.h>

namespace {

// A raw string, so each backslash is one in the file too. It mixes quoted and bare words, a key
// given twice, nested blocks and a second block at the top level.
constexpr char kMaterial[] = R"(// painted by hand
"Layer0"
{
	shader "wall.kfx"
	"TextureColor"	"art\Old.tga"	// moves
	"TextureColor"	"art\stays.tga"
	TextureNoise	"art/noise_z000.tga"
	"TextureSheet"	art\leaves.rect
	"g_flScale"	"1.500"
	"Expressions" { "a" "art\old.tga" }
	"MaterialLayers"
	{
		"Layer1" { "TextureColor" "art/old.tga" "material" "art\base.kmat" }
	}
}
"Layer1" { "TextureColor" "art/old.tga" }
)";

TEST(Material, OnlyMovedValuesAndSlashesChange) {
    const TestWorkspace workspace{{"content/village/wall.kmat", kMaterial}};
    const auto move = [&](bool isPreview) {
        return MoveFiles(workspace,
                         "wall.kmat",
                         {{"art/old.tga", "art/new name.tga"},
                          {"art/noise_z000.tga", "art/fog_z000.tga"},
                          {"art/leaves.rect", "art/trees.rect"}},
                         isPreview);
    };
    const MoveResult preview = move(true);
    // A name is listed once however often it occurs, here art/old.tga, and the .rect file is an
    // additional one. The value under "Expressions" is no texture reference.
    EXPECT_EQ(preview.references, "art/old.tga art/stays.tga art/noise_z000.tga art/base.kmat +art/leaves.rect ");
    EXPECT_EQ(preview.content, kMaterial);
    // The three uses of art/old.tga are the first TextureColor, the one nested in "MaterialLayers"
    // and the one in the last block.
    EXPECT_NE(preview.report.find("3 Instances:"), std::string::npos) << preview.report;
    EXPECT_NE(preview.report.find("PREVIEW: File saved KV1: "), std::string::npos) << preview.report;

    std::string expected = kMaterial;
    // Two of these files don't move: art\stays.tga and art\base.kmat only get forward slashes.
    // That happens to a reference even when its name stays the same.
    const std::pair<const char*, const char*> changes[] = {{"art\\Old.tga", "art/new name.tga"},
                                                           {"art\\stays", "art/stays"},
                                                           {"noise_z000", "fog_z000"},
                                                           {"art\\leaves", "art/trees"},
                                                           {"art\\base", "art/base"},
                                                           {"art/old.tga", "art/new name.tga"}};
    for (const auto& [from, to] : changes) expected = ReplaceText(expected, from, to);
    EXPECT_EQ(move(false).content, expected);
}

TEST(Material, BrokenTextStaysAsItIs) {
    // The block is never closed. No moves are given, so the failure can only come from loading.
    const TestWorkspace workspace{{"content/village/wall.kmat", "Layer0 {"}};
    const MoveResult result = MoveFiles(workspace, "wall.kmat", {});
    EXPECT_FALSE(result.success);
    EXPECT_NE(result.report.find("ERROR: Failed to load kv1: "), std::string::npos);
    EXPECT_EQ(result.content, "Layer0 {");
}

TEST(Material, DefaultTexturesOfItsShaderAreNotMissed) {
    // The features file lies where the shader's name leads, with _pc_50_features.kcs added to it.
    // The shader of plain.kmat has no such file.
    const TestWorkspace workspace{{"content/village/wall.kmat", "Layer0 { shader wall_with_defaults.kfx }"},
                                  {"game/village/shaders/kfx/wall_with_defaults_pc_50_features.kcs",
                                   FeaturesFile({{"g_tMoss", 13, "materials/village/moss.tga"},
                                                 {"g_tFog", 25, "materials/village/fog_z000.tga"}})},
                                  {"content/village/plain.kmat", "Layer0 { shader missing.kfx }"}};
    // A default covers its mips and slices too: Moss_mip3.tga matches moss.tga, and fog_z012.tga
    // matches fog_z000.tga, but mossy.tga is another name. The last texture is ignored even
    // without a shader file.
    const struct {
        const char* reference;
        bool forWall, forPlain;
    } cases[] = {
        {"materials/village/moss.tga", true, false},
        {"materials/village/Moss_mip3.tga", true, false},
        {"materials/village/fog_z012.tga", true, false},
        {"materials/village/mossy.tga", false, false},
        {"materials/default/default_normal.tga", true, true},
    };
    for (const char* name : {"wall.kmat", "plain.kmat"}) {
        CCopyRename_LoadContext context{TextView(name)};
        while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
        for (const auto& c : cases)
            EXPECT_EQ(context.GetRootHandler()->IsIgnoredReference(c.reference),
                      name[0] == 'w' ? c.forWall : c.forPlain)
                << name << ' ' << c.reference;
    }
}

} // namespace
