/*
 * Checks the helpers for plain text, for UTF-8 and for paths, mostly with tables of input and
 * expected output. Comparisons fold ASCII letters only, and some functions take a flag to change
 * how they treat case. The path functions work on text alone, so none of the paths here has to
 * exist. Both kinds of slash count as separators in them.
 */
#include "morv0/text.h"

#include <gtest/gtest.h>

TEST(Text, ComparesWithoutRegardToAsciiCase) {
    EXPECT_EQ(K_stricmp_fast("Maps/Forest", "maps/forest"), 0);
    // With case folded, c against d decides. The raw bytes would say the opposite, as 'a' is
    // greater than 'A'.
    EXPECT_LT(K_stricmp_fast("abc", "ABD"), 0);
    EXPECT_GT(K_stricmp_fast("abc", "AB"), 0);
    EXPECT_EQ(K_stricmp_fast(nullptr, ""), 0);
    // The last bytes differ by 0x20, just like ASCII cases, so folding without a check for letters
    // could make them equal.
    EXPECT_NE(K_stricmp_fast("\xc3\x84", "\xc3\xa4"), 0); // Ä and ä
    EXPECT_EQ(K_stristr_fast("forest.KMAP", ".kmap"), 6u);
    EXPECT_EQ(K_stristr_fast("forest", ".kmap"), std::string::npos);
    EXPECT_TRUE(EndsWithNoCase("hills_Addons", "_addons"));
    // The text is shorter than the ending, and must not be read before its beginning.
    EXPECT_FALSE(EndsWithNoCase("ons", "_addons"));
}

TEST(Text, WildcardsStandForAnyCharacters) {
    struct Case {
        const char *pattern, *name;
        bool matches;
    };
    // The pattern must cover the whole name, and a star may stand for nothing. In "x_a_ab" the
    // stars take "x" and "_a". "a*a" needs two letters, so a single "a" fails.
    const Case cases[] = {
        {"door*", "Door1", true},
        {"door*", "door", true},
        {"door", "door1", false},
        {"*", "", true},
        {"", "door", false},
        {"", "", true},
        {"*_a*b", "x_a_ab", true},
        {"*_a*b", "x_a_abc", false},
        {"light_*", "lights", false},
        {"a*a", "a", false},
    };
    for (const Case& c : cases)
        EXPECT_EQ(K_CompareNameWithWildcards(c.pattern, c.name) == 0, c.matches) << c.pattern << " " << c.name;
    // The last argument turns on regard for case.
    EXPECT_NE(K_CompareNameWithWildcards("door*", "Door1", true), 0);
}

TEST(Text, PartsAndReplacements) {
    // Empty parts are dropped, so repeated separators leave no gaps.
    EXPECT_EQ(K_SplitString("  1 2   3 ", " "), (std::vector<CUtlString>{"1", "2", "3"}));
    EXPECT_TRUE(K_SplitString("||", "|").empty());
    EXPECT_EQ(K_StringAfterPrefix("TexCoord1", "texcoord"), "1");
    // No value means that the prefix is missing, which differs from an empty rest.
    EXPECT_EQ(K_StringAfterPrefix("color", "texcoord"), std::nullopt);
    EXPECT_EQ(K_IndexAfterPrefix("_CustomCommand12", "_CustomCommand"), 12);
    // The rest must consist of digits only, with at least one, and fit an int. Anything else gives
    // -1.
    for (const char* none :
         {"_CustomCommand", "_CustomCommandX", "_CustomCommand1x", "_CustomCommand99999999999", "x1"})
        EXPECT_EQ(K_IndexAfterPrefix(none, "_CustomCommand"), -1) << none;
    EXPECT_EQ(ReplaceText("old/Old/x", "old", "new"), "new/Old/x");
    // The new text contains the old one, so replaced text must not be searched again. The false
    // turns off regard for case.
    EXPECT_EQ(ReplaceText("old/Old/x", "old", "older", false), "older/older/x");
    // An empty search text would match everywhere, so it changes nothing.
    EXPECT_EQ(ReplaceText("text", "", "x"), "text");
    EXPECT_EQ(TrimText(" \t a b\r\n"), "a b");
}

TEST(Text, NumbersAndNamesForPeople) {
    EXPECT_EQ(K_PrettifyNum(0), "0");
    EXPECT_EQ(K_PrettifyNum(1234567), "1,234,567");
    EXPECT_EQ(K_PrettifyNum(-123), "-123");
    EXPECT_EQ(K_PrettifyMem(512), "512 bytes");
    // 1536 / 1024 = 1.5, with one decimal place.
    EXPECT_EQ(K_PrettifyMem(1536, 1), "1.5 KB");
    // The false switches to steps of 1000. With 1024 the result would be 2.38.
    EXPECT_EQ(K_PrettifyMem(2.5e6, 2, false), "2.50 MB");

    // A type prefix is dropped only before a capital letter: "m_flBlendTime" loses its "fl", but
    // "m_fadeTime" keeps its "f". In a run of capitals the last one starts the next word, so
    // "IKRule" gives "IK Rule".
    const std::pair<const char*, const char*> names[] = {
        {"m_flBlendTime", "Blend Time"},
        {"m_bUseIKRule", "Use IK Rule"},
        {"m_name", "Name"},
        {"m_fadeTime", "Fade Time"},
        {"attack_time", "Attack Time"},
        {"scriptsToRun", "Scripts To Run"},
        {"m_vecOrigin2D", "Origin2D"},
        {"m_", ""},
    };
    for (const auto& [name, friendly] : names) EXPECT_EQ(K_TryAndMakeFriendlyNameFromCppName(name), friendly);
}

TEST(Text, BrokenUtf8IsFoundAndRepaired) {
    EXPECT_TRUE(K_UnicodeValidate("a\u00e4\u20ac\U0001f600"));
    // Each byte that is not part of a valid sequence becomes one question mark, so the three bytes
    // of a surrogate give three. Valid text around it stays.
    const std::pair<const char*, const char*> broken[] = {
        {"a\xff z", "a? z"},
        {"\xc3", "?"},
        {"\xc0\x80", "??"},           // longer than needed
        {"\xed\xa0\x80", "???"},      // half of a UTF-16 pair
        {"\xf4\x90\x80\x80", "????"}, // behind the last character
    };
    for (const auto& [text, repaired] : broken) {
        EXPECT_FALSE(K_UnicodeValidate(text));
        EXPECT_EQ(K_UnicodeRepair(text), repaired);
    }
}

TEST(PathText, PartsOfAPath) {
    struct Case {
        const char *path, *name, *base, *extension, *folder, *withExtension;
    };
    // Only a dot behind the last separator starts an extension, so the one in "a.b" is left alone.
    // With several dots the last one counts.
    const Case cases[] = {
        {"maps/forest.kmap", "forest.kmap", "forest", "kmap", "maps", "maps/forest.kv3"},
        {"c:\\a.b\\file", "file", "file", "", "c:\\a.b", "c:\\a.b\\file.kv3"},
        {"a.tar.gz", "a.tar.gz", "a.tar", "gz", "", "a.tar.kv3"},
        {"maps/", "", "", "", "maps", "maps/.kv3"},
        {"", "", "", "", "", ".kv3"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(K_UnqualifiedFileName(c.path), c.name);
        EXPECT_EQ(K_FileBase(c.path), c.base);
        EXPECT_EQ(GetFileExtension(c.path), c.extension);
        EXPECT_EQ(GetFileFolder(c.path), c.folder);
        EXPECT_EQ(SetExtension(c.path, "kv3"), c.withExtension);
        EXPECT_EQ(SetExtension(c.path, ".kv3"), c.withExtension);
    }
    // A path is absolute only with a drive letter and a colon, so "/maps" is not.
    EXPECT_TRUE(K_IsAbsolutePath("C:\\maps"));
    for (const char* relative : {"maps", "/maps", "1:/maps", ""}) EXPECT_FALSE(K_IsAbsolutePath(relative)) << relative;
}

TEST(PathText, DotsAndSeparatorsAreRemoved) {
    // Backslashes become slashes, repeated ones merge, and ".." removes the part before it: b goes
    // in the first case. The slash behind the drive always stays.
    const std::pair<const char*, const char*> cases[] = {
        {"c:\\a\\.\\b//..\\c", "c:/a/c"}, {"c:/a/..", "c:/"}, {"c:/", "c:/"}, {"./a/", "a/"}, {"a/..", ""}, {"", ""}};
    for (const auto& [path, expected] : cases) {
        std::string text = path;
        EXPECT_TRUE(K_RemoveDotSlashes(text));
        EXPECT_EQ(text, expected);
    }
    // Stepping above the start fails and must leave the text as it was, even where an earlier ".."
    // could be resolved, as in "a/../../b".
    for (const char* path : {"../a", "c:/../a", "a/../../b"}) {
        std::string text = path;
        EXPECT_FALSE(K_RemoveDotSlashes(text));
        EXPECT_EQ(text, path);
    }
}

TEST(PathText, RootsContainWhatLiesBelowThem) {
    // Case and the kind of slash are ignored in the comparison, but the rest is returned as
    // written.
    EXPECT_EQ(MakeRelativePath("C:\\Content\\Hills\\a.kmap", "c:/content/"), "Hills\\a.kmap");
    EXPECT_EQ(MakeRelativePath("c:/content", "c:/content/"), "");
    // The match must end at a separator, or "contents" would count as lying in "content".
    EXPECT_EQ(MakeRelativePath("c:/contents/a", "c:/content"), std::nullopt);
    EXPECT_EQ(MakeRelativePath("a", ""), std::nullopt);
    EXPECT_EQ(ComposeFileName("maps", "a.kmap"), "maps/a.kmap");
    // Exactly one separator remains at the joint. The folder already ends in one, so the backslash
    // that was asked for is not added.
    EXPECT_EQ(ComposeFileName("maps/", "/a.kmap", '\\'), "maps/a.kmap");
    EXPECT_EQ(ComposeFileName("", "a.kmap"), "a.kmap");
}
