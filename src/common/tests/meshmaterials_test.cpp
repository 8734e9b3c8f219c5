/*
 * Checks how material names stored in meshes become candidate .kmat names, and how those
 * candidates lead to a file. The first test looks at the list of names alone, the second also at
 * the search in a workspace of empty files. Both compare the list as one joined string, so the
 * order of the candidates counts as much as their presence.
 */
#include "common/meshmaterials.h"

#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// Puts a space after each name, the last one too, so expected texts end in a space and an empty
// list gives "".
std::string Join(const std::vector<std::string>& names) {
    std::string text;
    for (const std::string& name : names) text += name + ' ';
    return text;
}

TEST(MeshMaterials, HaveTheNamesOfFiles) {
    const TestWorkspace workspace{{"content/village/a.kmap", ""}};
    workspace.Host().FillGlobals();
    // The fuller name comes before the one without its suffix: "Skin.v2" gives skin.v2.kmat, then
    // skin.kmat.
    static constexpr const char* kCases[][2] = {
        {"Wood", "wood.kmat "},
        {"wood.kmat", "wood.kmat "},
        {"Wood.001", "wood.001.kmat wood.kmat "},
        {"Skin.v2", "skin.v2.kmat skin.kmat "},
        {"Wood.png.001", "wood.png.001.kmat wood.kmat wood.png.kmat "},
        {"textures\\Wall.BMP", "textures/wall.kmat textures/wall.bmp.kmat "},
        {"wood.ktex", "wood.kmat wood.ktex.kmat "},
        {"/oak", "oak.kmat "},
        {"\"Oak\"", "oak.kmat "},
        {"hero::Skin", "skin.kmat "},
        {"d:/game/content/village/materials/oak.tga", "materials/oak.kmat materials/oak.tga.kmat "},
        {"/home/ann/content/village/materials/oak", "materials/oak.kmat "},
        {"c:/art/wood.tga", ""},
        {"", ""},
    };
    for (const auto& [name, names] : kCases) EXPECT_EQ(Join(GetMeshMaterialNames(name)), names) << name;
    // A candidate for each of a million separators would take far too much time and memory, so the
    // list must stay empty.
    for (const char separator : {'.', '|'})
        EXPECT_TRUE(GetMeshMaterialNames("a" + std::string(1'000'000, separator)).empty()) << separator;
}

TEST(MeshMaterials, LeadToFilesAlsoInTheFolderThatIsSearched) {
    const TestWorkspace workspace{{"content/village/wood.kmat", ""},
                                  {"content/village/materials/oak.kmat", ""},
                                  {"content/village/materials/oak.002.kmat", ""},
                                  {"game/village/wood.002.kmat_c", ""},
                                  {"game/village/stone.kmat_c", ""}};
    workspace.Host().FillGlobals();
    // A miss can still name a file: "oak" without a folder gives oak.kmat with hasFile false. The
    // names list keeps candidates that don't exist, as "oak.003" shows, which ends at
    // materials/oak.kmat.
    static constexpr struct {
        const char *name, *folder, *file, *names;
        bool hasFile = true;
    } kCases[] = {
        {"Wood.001", "", "wood.kmat", "wood.001.kmat wood.kmat "},
        {"Wood.002", "", "wood.kmat", "wood.002.kmat wood.kmat "}, // a source has more to say than what was compiled
        {"stone.tga", "", "stone.kmat", "stone.kmat "},
        {"oak", "", "oak.kmat", "oak.kmat ", false},
        {"textures/oak", "Materials\\", "materials/oak.kmat", "textures/oak.kmat "},
        {"oak.002", "materials", "materials/oak.002.kmat", "oak.002.kmat "},
        {"oak.003", "materials", "materials/oak.kmat", "oak.003.kmat oak.kmat "},
        {"c:/art/oak.tga", "materials", "materials/oak.kmat", "materials/oak.kmat "},
        {"c:/art/oak.tga", "", "", "", false},
        {"oak|wood.kmat", "materials", "wood.kmat", "oak.kmat wood.kmat "}, // by its texture
        {"oak|none.kmat", "materials", "materials/oak.kmat", "oak.kmat "},
    };
    for (const auto& c : kCases) {
        const MeshMaterial material = FindMeshMaterial(c.name, c.folder);
        EXPECT_EQ(material.file, c.file) << c.name;
        EXPECT_EQ(material.hasFile, c.hasFile) << c.name;
        EXPECT_EQ(Join(material.names), c.names) << c.name;
    }
}

} // namespace
