/*
 * Checks how texts are cut into tokens, how ranges of tokens are read, how positions become lines
 * and columns, and what the helpers for single texts accept. AllTokens reads a tokenizer to its
 * end, so tests can compare whole lists. Expected tokens are exact pieces of the source, quotes
 * and escapes included; removing those is UnescapeString's work, which has a test of its own.
 */
#include "morv0/tokenizer.h"

#include <cmath>
#include <gtest/gtest.h>

using Texts = std::vector<std::string>;

static Texts AllTokens(CTextTokenizer& tokenizer) {
    Texts texts;
    for (CTextToken token; tokenizer.NextToken(&token);) texts.emplace_back(token.GetText());
    return texts;
}

TEST(Tokenizer, CutsTexts) {
    struct Case {
        const char* text;
        Texts tokens;
        const char* error = nullptr;
    };
    const Case cases[] = {
        {"/**/", {}},
        {"/*/", {"/*/"}},
        {"a /* x", {"a"}, "No closing */ before end of file"},
        {"a // b \\\n c \\\r\n d\n e", {"a", "e"}},
        {"\"abc", {"\"abc"}},
        {"\"ab\nc\nd\" e", {"\"ab\nc\nd\"", "e"}, "Newline in string literal"},
        {"\"ab\\\r\nc\"", {"\"ab\\\r\nc\""}},
        {"\"a\\\"b\"'c\"'", {"\"a\\\"b\"", "'c\"'"}},
        {"abc\"def\"", {"abc", "\"def\""}},
        {"\"\"\"\none\n\\\"\"\"\ntwo\n\"\"\" x", {"\"\"\"\none\n\\\"\"\"\ntwo\n\"\"\"", "x"}},
        {"\"\"\"\r\n\"\"\"x", {"\"\"\"\r\n\"\"\"", "x"}},
        {"\"\"\"\"\"\"", {"\"\"", "\"\"", "\"\""}},
        {"a\x80z", {"a", "\x80", "z"}},
        {"1'000", {"1", "'000"}},
    };
    for (const Case& c : cases) {
        CTextTokenizer tokenizer(c.text);
        EXPECT_EQ(AllTokens(tokenizer), c.tokens) << c.text;
        // The comparison yields 0 or 1, so a case allows at most one error. Stopping here keeps a
        // null c.error out of the loop below.
        ASSERT_EQ(tokenizer.GetErrors().size(), c.error != nullptr) << c.text;
        for (const TokenizerError_t& error : tokenizer.GetErrors()) EXPECT_EQ(error.m_Message, c.error);
    }
    CTextTokenizer separated("1'000");
    separated.m_Options.digitSeparators = true;
    EXPECT_EQ(AllTokens(separated), Texts{"1'000"});
}

TEST(Tokenizer, ResetContinuesWithOtherBreakCharacters) {
    CTextTokenizer tokenizer("x a,b c");
    EXPECT_TRUE(tokenizer.NextToken());
    EXPECT_TRUE(tokenizer.PeekMatches(0, "a,b", true));
    // The peek has already queued "a,b" as one token. Reset drops it and scans again from the end
    // of "x", now with the comma as a token of its own.
    tokenizer.Reset(",");
    EXPECT_EQ(AllTokens(tokenizer), (Texts{"a", ",", "b", "c"}));
}

TEST(Tokenizer, ExpectsAndSkips) {
    const char* const text = "@Class ( a (b) ) = x1 : 9 end tail";
    CTextTokenizer tokenizer(text);
    CTextToken token;
    EXPECT_FALSE(tokenizer.ExpectIdentifier(&token));
    EXPECT_FALSE(tokenizer.Expect("@class", true));
    EXPECT_TRUE(tokenizer.Expect("@class", false));

    tokenizer.SetText(text, "again");
    tokenizer.Reset("()");
    tokenizer.NextToken();
    EXPECT_EQ(tokenizer.ReadBalanced("(", ")", &token), CTextTokenizer::BALANCED);
    // The range ends where the next token starts, so the blank before "=" belongs to it.
    EXPECT_EQ(token.GetText(), "( a (b) ) ");
    EXPECT_EQ(token.m_nIndex, -1);
    EXPECT_EQ(tokenizer.ReadBalanced("(", ")", &token), CTextTokenizer::NOT_OPEN);
    EXPECT_TRUE(tokenizer.Expect("=", true));
    EXPECT_TRUE(tokenizer.ExpectIdentifier(&token));
    EXPECT_EQ(token.GetText(), "x1");
    EXPECT_TRUE(tokenizer.SkipUntil("END", false, &token));
    EXPECT_EQ(token.GetText(), ": 9 ");
    EXPECT_FALSE(tokenizer.PeekToken(1));
    EXPECT_TRUE(tokenizer.Expect("tail", true));
    EXPECT_EQ(tokenizer.GetNextTokenLeadingPosition(), text + strlen(text));
    EXPECT_FALSE(tokenizer.SkipUntil("x", true));

    tokenizer.SetText("{ a { b } ", "open");
    EXPECT_EQ(tokenizer.ReadBalanced("{", "}", &token), CTextTokenizer::NEVER_CLOSED);
}

TEST(Tokenizer, PositionsAreLinesAndColumns) {
    const char* const text = "a\n b\nc";
    CTextTokenizer tokenizer(text);
    EXPECT_EQ(tokenizer.GetLineColumn(text + 5), (LineColumn_t{3, 1}));
    // This question goes backwards, so the line count must also be taken down, from 3 to 2.
    EXPECT_EQ(tokenizer.GetLineColumn(text + 3), (LineColumn_t{2, 2}));
    EXPECT_EQ(tokenizer.GetLineColumn(text), (LineColumn_t{1, 1}));
    // The text has 6 characters: text + 6 is still a position, its end, and text + 7 is none.
    EXPECT_EQ(tokenizer.GetLineColumn(text + 7), LineColumn_t());
    AllTokens(tokenizer);
    EXPECT_EQ(tokenizer.GetNextTokenLineColumn(), (LineColumn_t{3, 2}));
}

TEST(Tokenizer, UnescapesStrings) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("a\"b")", "a\"b"},
        {R"("\n\t\q\\")", "\n\tq\\"},
        {"\"\"\"\r\none\r\ntwo \\\"\"\" \\n\r\n\"\"\"", "one\ntwo \"\"\" \\n"},
        {"\"\"\"\n\"\"\"", ""},
        {"plain", "plain"},
    };
    for (const auto& [text, plain] : cases) EXPECT_EQ(UnescapeString(text), plain);
    EXPECT_EQ(UnescapeString(R"("a\n")", false), "a\\n");
}

TEST(Tokenizer, KindsOfText) {
    for (const char* text : {"-", "+12", "007"}) EXPECT_TRUE(IsIntegerText(text)) << text;
    for (const char* text : {"", "1.5", "1-"}) EXPECT_FALSE(IsIntegerText(text)) << text;
    // Only the characters are looked at, so a lone "E" counts as a number.
    for (const char* text : {"1e5", "E", "-.5"}) EXPECT_TRUE(IsNumberText(text)) << text;
    for (const char* text : {"", "0x1"}) EXPECT_FALSE(IsNumberText(text)) << text;
    double value = 0;
    EXPECT_TRUE(ParseNanInf("-INF", &value));
    EXPECT_EQ(value, -HUGE_VAL);
    EXPECT_TRUE(ParseNanInf("NaN", &value));
    EXPECT_TRUE(std::isnan(value));
    EXPECT_FALSE(ParseNanInf("infinity", &value));
}
