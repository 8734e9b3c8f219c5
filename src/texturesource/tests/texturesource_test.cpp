/*
 * Checks that type names are read in any letter case, and that registered classes can be made by
 * name, start with their defaults and can hold each other.
 */
#include "texturesource/texturesource.h"

#include "datamodel/datamodel.h"
#include "schemalib/class_list.h"

#include <gtest/gtest.h>

namespace {

TEST(TextureSource, TypesHaveNamesInAnyCase) {
    // Cube arrays share the 4 of cubes, and names that aren't known give 0.
    const std::pair<const char*, int> cases[] = {
        {"", 0}, {"1D", 1}, {"2d", 2}, {"3D", 3}, {"Cube", 4}, {"CUBEARRAY", 4}, {"2dArray", 5}, {"4D", 0}};
    for (const auto& [name, type] : cases) EXPECT_EQ(int(ParseTextureType(name)), type) << name;
}

TEST(TextureSource, ElementsAreMadeByTheirNames) {
    // Must come first, since CreateElement finds classes by their names.
    g_pDataModel->AddElementClasses(g_TextureSourceClasses);
    const DmFileId_t file = g_pDataModel->FindOrCreateFileId("z:/texture.ktex");
    const CDisableUndo disableUndo;
    const auto* input =
        g_pDataModel->GetElement<CDmeInputTexture>(g_pDataModel->CreateElement("CDmeInputTexture", "in", file));
    ASSERT_TRUE(input);
    EXPECT_EQ(input->GetValue<int>("m_n3DSliceCount"), -1);
    auto* texture = g_pDataModel->GetElement<CDmeKtex>(g_pDataModel->CreateElement("CDmeKtex", "", file));
    ASSERT_TRUE(texture);
    texture->m_inputTextureArray.AddToTail(input->GetHandle());
    EXPECT_EQ(texture->m_inputTextureArray.GetElement(0), input);
    EXPECT_TRUE(g_pDataModel->CreateElement("CDmeTextureOutputChannel", "", file));
    EXPECT_TRUE(g_pDataModel->CreateElement("CDmeImageProcessor", "", file));
    // The data model is global, so the file id made here is removed again.
    g_pDataModel->RemoveFileId(file);
}

} // namespace
