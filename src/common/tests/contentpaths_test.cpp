/*
 * Checks how paths are classified, split into mod and rest, and made absolute, against a workspace
 * with its roots at c:/content and c:/game. Most cases are tables of a path and its expected
 * result, where "none" stands for an empty optional. Several paths name files that don't exist,
 * since splitting goes by the text of a path.
 */
#include "common/contentpaths.h"

#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

const std::initializer_list<TestWorkspace::File> kFiles = {
    {"content/village/maps/square.kmap", ""},
    {"game/village/maps/square.kmap_c", ""},
    {"content/castle_addons/tower/maps/hall.kmap", ""},
};

TEST(ContentPaths, AreClassified) {
    TestWorkspace workspace(kFiles);
    // 3 + 256 + 1 = 260 characters. The question mark is illegal too, so the last case shows that
    // length is checked first; one character less, and the path is merely invalid.
    const std::string longest = "c:/" + std::string(256, 'a') + '?';
    const struct {
        std::string path;
        AssetPathClass_t pathClass;
    } cases[] = {
        {"materials/foo.kmat", ASSET_PATH_RELATIVE},
        {"materials/Foo.kmat", ASSET_PATH_ILLEGAL_CHARACTERS},
        {"materials/my foo.kmat", ASSET_PATH_ILLEGAL_CHARACTERS},
        {"materials/../foo.kmat", ASSET_PATH_ILLEGAL_CHARACTERS},
        {"C:\\Content\\village\\maps\\square.kmap", ASSET_PATH_CONTENT}, // only what lies below the root counts
        {"c:/content/village/Maps/square.kmap", ASSET_PATH_ILLEGAL_CHARACTERS},
        {"c:/game/village/maps/square.kmap_c", ASSET_PATH_GAME},
        {"z:/tmp/My File.kmap", ASSET_PATH_EXTERNAL},
        {"c:/content/../tmp/a.kmat", ASSET_PATH_EXTERNAL},
        {"maps/what?.kmap", ASSET_PATH_INVALID},
        {longest.substr(1), ASSET_PATH_INVALID}, // 259 characters
        {longest, ASSET_PATH_TOO_LONG},
    };
    // The path is printed on failure, as the line number is the same for all cases.
    for (const auto& [path, pathClass] : cases) EXPECT_EQ(ClassifyAssetPath(path), pathClass) << path;

    EXPECT_FALSE(IsAssetPathError(ASSET_PATH_EXTERNAL));
    EXPECT_TRUE(IsAssetPathError(ASSET_PATH_ILLEGAL_CHARACTERS));
    EXPECT_STREQ(GetAssetPathClassDescription(ASSET_PATH_CONTENT), "Valid Content Absolute Path");
    // A number outside the enumeration still gets a text.
    EXPECT_STREQ(GetAssetPathClassDescription(AssetPathClass_t(7)), "Unknown Path Class");
}

TEST(ContentPaths, AreSplitIntoModAndRest) {
    TestWorkspace workspace(kFiles);
    const struct {
        const char *path, *split;
    } cases[] = {
        {"c:/content/village/maps\\square.kmap", "village|maps/square.kmap"},
        {"c:/content/x_addons/mod1/materials/a.kmat", "x_addons/mod1|materials/a.kmat"},
        {"c:/content/X_Addons", "none"},
        {"c:/content/village", "village|"},
        {"c:/content/", "|"},
        {"z:/tmp/a.kmat", "none"},
    };
    // Keeps an empty mod apart from no result: the root itself gives "|", while a path elsewhere
    // gives "none".
    const auto text = [](const std::optional<ModPath_t>& p) { return p ? p->mod + '|' + p->rest : "none"; };
    for (const auto& [path, split] : cases) {
        // Both functions must agree: one is given the root folder, the other the name of a search
        // path.
        EXPECT_EQ(text(SplitModPath(path, "c:/content")), split) << path;
        EXPECT_EQ(text(FindSearchPathForFile(path, "CONTENTROOT")), split) << path;
    }

    // The innermost such folder counts, unless it holds nothing that could be a mod.
    EXPECT_EQ(text(SplitPathAtGameOrContentFolder("z:/content/old/Game/village/a.kmat")), "village|a.kmat");
    // An addons folder needs a mod below it. "content/x_addons" has none, so the split falls back
    // to the outer "game".
    EXPECT_EQ(text(SplitPathAtGameOrContentFolder("z:/game/village/content/x_addons")), "village|content/x_addons");
    // The root keeps its closing slash.
    EXPECT_EQ(SplitPathAtGameOrContentFolder("z:/game/village/a.kmat")->root, "z:/game/");
    for (const char* path : {"z:/tmp/a.kmat", "a.kmat", "/", "", "content"})
        EXPECT_FALSE(SplitPathAtGameOrContentFolder(path)) << path;

    // The result has backslashes, whichever slashes went in.
    EXPECT_EQ(GetModRelativePath("c:/game/village/maps/a.kmap"), "maps\\a.kmap");
    EXPECT_EQ(GetModRelativePath("c:/content/x_addons/mod1/maps/a.kmap"), "maps\\a.kmap");
    // The mod folder itself gives an empty text, which is a result; a path outside the roots gives
    // none.
    EXPECT_EQ(GetModRelativePath("c:/content/village"), "");
    EXPECT_FALSE(GetModRelativePath("z:/maps/a.kmap"));
}

TEST(ContentPaths, AreMadeAbsolute) {
    TestWorkspace workspace(kFiles);
    // An existing file is found in the mod that has it, here village. The missing one below is
    // placed in castle_addons\tower instead.
    EXPECT_EQ(MakeAbsoluteFilePath("maps/square.kmap", "CONTENT"), "c:\\content\\village\\maps\\square.kmap");
    EXPECT_EQ(MakeAbsoluteFilePath("c:/content/a/../b.kmat", "CONTENT"), "c:\\content\\b.kmat");
    // Climbing above the drive gives no path, and neither does a relative path that climbs out and
    // isn't found.
    EXPECT_FALSE(MakeAbsoluteFilePath("c:/../b.kmat", "CONTENT"));
    EXPECT_EQ(MakeAbsoluteFilePath("new/missing.kmat", "CONTENT"),
              "c:\\content\\castle_addons\\tower\\new\\missing.kmat");
    EXPECT_FALSE(MakeAbsoluteFilePath("../missing.kmat", "CONTENT"));
    EXPECT_FALSE(MakeAbsoluteFilePath("missing.kmat", "NOWHERE"));
}

// "village" and "Village" are one mod. It keeps its first place, ahead of core.
TEST(ContentPaths, AModThatIsListedTwiceIsSearchedOnce) {
    const TestWorkspace workspace{{"gameinfo.gi", R"("GameInfo" { "mods" { "village" "" "core" "" "Village" "" } })"},
                                  {"content/village/a.txt", ""},
                                  {"content/core/a.txt", ""}};
    EXPECT_EQ(GetSearchPathList("CONTENT"), (CUtlVector<CUtlString>{"c:/content/village/", "c:/content/core/"}));
}

} // namespace
