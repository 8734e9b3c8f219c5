/*
 * Checks which text a material input starts with, depending on its texture, its value, its name
 * and the default files in the workspace.
 */
#include "copyrename/materialinput.h"

#include "standin/testworkspace.h"

#include <gtest/gtest.h>

TEST(MaterialInput, BeginsWithATextureOrAValue) {
    TestWorkspace workspace{
        {"content/core/materials/met_configuration.txt", "met { tint { InitialInputAsTexture 0 } color { } }"},
        {"content/core/materials/default/default_color.tif", ""},
        {"content/core/materials/default/default_color.exr", ""},
        {"content/core/materials/default/default.psd", ""},
    };
    // A texture goes first, then a value. Without either, the name picks a default file, with .tif
    // preferred to .exr; normal has none on disk and still gets default.tga.
    const struct {
        MaterialInput_t input;
        const char* text;
    } cases[] = {
        {{"mine.tga", {}, "tint"}, "mine.tga"},
        {{"", {1, 0.5f, 0, 1}, "tint"}, "[1.000000 0.500000 0.000000 1.000000]"},
        {{"", {}, "color"}, "materials/default/default_color.tif"},
        {{"", {}, ""}, "materials/default/default.psd"},
        {{"", {}, "normal"}, "materials/default/default.tga"},
    };
    for (const auto& [input, text] : cases) EXPECT_EQ(GetMaterialInputDefault(input), text);
}
