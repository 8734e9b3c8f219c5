/*
 * Checks the older KeyValues text format, where names may repeat and a backslash is an ordinary
 * character. Text is loaded into a tree, changed there, and either written anew with SaveToText or
 * patched in place with UpdateText, which leaves comments and spacing alone. Loads and saves that
 * fail must leave their target as it was.
 */
#include "morv0/keyvalues.h"

#include <gtest/gtest.h>

TEST(KeyValues, TextKeepsOrderRepeatedNamesAndBackslashes) {
    KeyValues file("file");
    ASSERT_TRUE(file.LoadFromBuffer("gameinfo.gi",
                                    "\"GameInfo\" // the root\n"
                                    "{\n"
                                    "\tgame \"C:\\new\"\n"
                                    "\tMod { path core } mod { path \"sample mod\" }\n"
                                    "\tscale 0.5 \"count\" \"12\" \"odd\" \"12abc\" \"version\" \"007\"\n"
                                    "}\n"));
    // The object that loads is a container: what stands at the top of the text becomes its
    // subkeys, so GameInfo is the first of them.
    const KeyValues& root = file.SubKeys().front();
    EXPECT_STREQ(root.GetName(), "GameInfo");
    EXPECT_STREQ(root.GetString("game"), "C:\\new");
    EXPECT_STREQ(root.GetString("MOD/path"), "core"); // the first of two
    EXPECT_EQ(root.GetInt("count"), 12);
    EXPECT_FLOAT_EQ(root.GetFloat("scale"), 0.5f);
    EXPECT_EQ(root.FindKey("mod/missing"), nullptr);

    std::vector<KeyValues::Type> types;
    for (const KeyValues& key : root.SubKeys()) types.push_back(key.GetDataType());
    using enum KeyValues::Type;
    // The type follows from the text, with or without quotation marks: "12" is an integer and 0.5
    // a float. "12abc" stays a string, and so does "007", as the number 7 would lose the zeros.
    EXPECT_EQ(types, (std::vector{TYPE_STRING, TYPE_NONE, TYPE_NONE, TYPE_FLOAT, TYPE_INT, TYPE_STRING, TYPE_STRING}));

    std::string saved, savedAgain;
    ASSERT_TRUE(root.SaveToText(&saved));
    KeyValues again("again");
    ASSERT_TRUE(again.LoadFromBuffer("again", saved));
    ASSERT_TRUE(again.SubKeys().front().SaveToText(&savedAgain));
    EXPECT_EQ(saved, savedAgain);
    EXPECT_NE(saved.find("\t\"mod\"\n\t{\n\t\t\"path\"\t\"sample mod\"\n\t}\n"), saved.npos);
}

TEST(KeyValues, UpdatedTextKeepsEverythingButTheChangedValues) {
    std::string text =
        "\xef\xbb\xbf// by hand\r\na { path \"c:\\a\" path b // twice\r\n  empty \"\" c { d d } }\r\n//end";
    KeyValues file("file");
    ASSERT_TRUE(file.LoadFromBuffer("file", text));
    KeyValues& a = file.SubKeys().front();
    a.SetString("path", "x");
    // SetString("path") reaches the first of the two keys, so the second is taken by position. The
    // empty name sets the value of the key itself.
    std::next(a.SubKeys().begin())->SetString("", "y");
    a.SetString("empty", "full");
    // This value had no quotation marks in the source and gets them now, as it would otherwise be
    // read as two texts. The y above needs none and stays bare.
    a.SetString("c/d", "two words");
    ASSERT_TRUE(file.UpdateText(&text));
    EXPECT_EQ(text,
              "\xef\xbb\xbf// by hand\r\na { path \"x\" path y // twice\r\n  empty \"full\" c { d \"two words\" } "
              "}\r\n//end");
    a.SetString("path", "\"");
    EXPECT_FALSE(file.UpdateText(&text));
}

TEST(KeyValues, MergingReplacesValuesAndJoinsBlocks) {
    KeyValues ours("tolmer"), theirs("other");
    ours.SetInt("grid/size", 8);
    ours.SetString("grid/color", "red");
    theirs.SetInt("Grid/Size", 16);
    theirs.SetFloat("scale", 0.25f);
    ours.MergeFrom(theirs);
    EXPECT_EQ(ours.GetInt("grid/size"), 16);
    EXPECT_STREQ(ours.GetString("grid/color"), "red");
    EXPECT_STREQ(ours.GetString("scale"), "0.25");
}

TEST(KeyValues, BrokenTextChangesNothingAndNamesTheLine) {
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {"a {\n b 1", "f(2): a block has no }"},
        {"a {\n b }", "f(2): a key has no value"},
        {"a 1\n}", "f(2): } without a block"},
        {"{ a 1 }", "f(1): a block needs a name before its {"},
        {"a \"1\n\n", "f(1): a text has no closing quotation mark"},
        {"a 1 [$X] b 2", "f(1): conditions in brackets are not supported"},
    };
    for (const auto& c : cases) {
        KeyValues tree("kept");
        tree.SetInt("old", 1);
        CUtlString error;
        EXPECT_FALSE(tree.LoadFromBuffer("f", c.text, &error));
        EXPECT_EQ(error, c.error);
        EXPECT_EQ(tree.GetInt("old"), 1);
    }
    // Blocks nested this deep must end in an error and not exhaust the stack.
    std::string deep;
    for (int i = 0; i < 100000; ++i) deep += "a{";
    CUtlString error;
    EXPECT_FALSE(KeyValues("").LoadFromBuffer("f", deep, &error));

    KeyValues quoted("a");
    quoted.SetString("b", "say \"hi\"");
    std::string out = "kept";
    EXPECT_FALSE(quoted.SaveToText(&out, &error));
    EXPECT_EQ(out, "kept");
}
