/*
 * Checks the parser by writing its trees out as text. Parsed gives either the described tree or
 * the error text, so one string comparison covers both outcomes. The remaining tests look at the
 * numbering of names and at very long or deeply nested input.
 */
#include "genericexpr/syntaxtree.h"

#include <gtest/gtest.h>

namespace {

// The parts with their children in parentheses.
std::string Describe(const CGenericExprPart& part) {
    CBufferString own;
    part.ToString(own);
    std::string text = own;
    // The first child opens the parentheses and the last closes them, so a part without children,
    // such as f(), gets none. Children are dereferenced unchecked, which needs a tree that was
    // parsed successfully.
    for (int i = 0; i < part.GetChildCount(); ++i)
        text += (i ? ", " : "(") + Describe(*part.GetChild(i)) + (i + 1 == part.GetChildCount() ? ")" : "");
    return text;
}

std::string Parsed(const char* text) {
    CGenericExprParseTree tree;
    CBufferString error;
    // The root may be followed only after success, since a failed parse leaves it null.
    return tree.Parse(text, &error) ? Describe(*tree.m_pRoot) : std::string(error);
}

TEST(ExpressionTree, FollowsPrecedenceAndKeepsLiterals) {
    // "0x1F + 017" is 31 plus octal 15, and a number too large for an int32 becomes 2147483647.
    // The parentheses in "(a < b) < c" are needed, because comparisons of this kind can't be
    // chained.
    const std::pair<const char*, const char*> kCases[] = {
        {"a+b*c", "BinAdd(Var( a ), BinMul(Var( b ), Var( c )))"},
        {"a-b-c", "BinSub(BinSub(Var( a ), Var( b )), Var( c ))"},
        {"a || b && c", "BinLogOr(Var( a ), BinLogAnd(Var( b ), Var( c )))"},
        {"(a < b) < c", "BinLt(BinLt(Var( a ), Var( b )), Var( c ))"},
        {"a+1 >= b == !c", "BinEq(BinGtE(BinAdd(Var( a ), Int( 1 )), Var( b )), UnNot(Var( c )))"},
        {"c ? 1 : (d ? 2 : 3)",
         "TernaryConditional(Var( c ), Int( 1 ), TernaryConditional(Var( d ), Int( 2 ), Int( 3 )))"},
        {"-(-x)", "UnNegate(UnNegate(Var( x )))"},
        {"f(1).x", "Prop( x )(Func( f )(Int( 1 )))"},
        {"f()", "Func( f )"},
        {"f(a, -b % 2)", "Func( f )(Var( a ), BinMod(UnNegate(Var( b )), Int( 2 )))"},
        {"truex", "Var( truex )"},
        {"true", "Bool( true )"},
        {"1.", "Float( 1.000000 )"},
        {".5", "Float( 0.500000 )"},
        {"1.5E-3", "Float( 0.001500 )"},
        {"08.5", "Float( 8.500000 )"},
        {"0x1F + 017", "BinAdd(Int( 31 ), Int( 15 ))"},
        {"1'000 /* thousand */ + 0' // none\n", "BinAdd(Int( 1000 ), Int( 0 ))"},
        {"99999999999", "Int( 2147483647 )"},
        {"\"a\\tb\"", "String( a\tb )"},
        {"'\"'", "String( \" )"},
        {"\"abc", "String( abc )"},
    };
    for (auto [text, tree] : kCases) EXPECT_EQ(Parsed(text), tree) << text;
}

TEST(ExpressionTree, ReportsWhatIsWrong) {
    const std::pair<const char*, const char*> kCases[] = {
        {"", "No input data for 'expr'. (Empty buffer.)"},
        {"a < b < c", "Unexpected token"},
        {"c ? 1 : d ? 2 : 3", "Parser encountered 1 error(s)"},
        {"--x", "Unexpected token '-' "},
        {"v.x.y", "Parser encountered"},
        {"f(,1)", "Unexpected token ',' "},
        {"f(1,)", "Unexpected token ')' "},
        {"a = 1", "Unexpected token 'a' "},
        {"a & b", "Parser encountered"},
        {"a # b", "Parser encountered"},
        {"   ", "Parser encountered"},
        {"(1", "Parser encountered"},
        {"0x", "Lexer encountered 1 error(s)"},
        {"08", "Lexer encountered 1 error(s)"},
        {"2e", "Lexer encountered 1 error(s)"},
        {"1 // open", "Lexer encountered"},
        {"1 /* open", "Lexer encountered"},
    };
    for (auto [text, error] : kCases) {
        // The cases hold only a piece of the message, so it is searched for and not compared.
        EXPECT_NE(Parsed(text).find(error), std::string::npos) << text << "\n" << Parsed(text);
        // Parsing must also fail properly when there is no buffer for the errors.
        EXPECT_FALSE(CGenericExprParseTree().Parse(text)) << text;
    }
}

TEST(ExpressionTree, NumbersNamesByFirstAppearance) {
    CGenericExprParseTree tree;
    // Variables are b, A and a, numbered 0 to 2, as letter case matters here. Functions are f and
    // g, and the second b and f add nothing.
    ASSERT_TRUE(tree.Parse("f(b) + A + g(a, f(b))"));
    EXPECT_EQ(tree.m_VariableNames.GetNumStrings(), 3);
    EXPECT_EQ(tree.m_VariableNames.Find("b"), 0);
    EXPECT_EQ(tree.m_VariableNames.Find("a"), 2);
    EXPECT_EQ(tree.m_FunctionNames.Find("g"), 1);
    // The root is (f(b) + A) + g(...), so its child 1 is the call of g.
    EXPECT_EQ(static_cast<CGenericExpr_FunctionCall&>(*tree.m_pRoot->GetChild(1)).m_nSymbol, 1u);
    // A failure also drops the names of the earlier parse.
    ASSERT_FALSE(tree.Parse("a +"));
    EXPECT_FALSE(tree.m_pRoot);
    EXPECT_EQ(tree.m_VariableNames.GetNumStrings(), 0);
}

TEST(ExpressionTree, TakesLongChainsAndRefusesDeepNesting) {
    std::string chain = "a";
    for (int i = 0; i < 100'000; ++i) chain += "+a";
    // The temporary tree is destroyed here as well, so this also tries the destructor on 100,000
    // links.
    EXPECT_TRUE(CGenericExprParseTree().Parse(chain.c_str()));
    const auto nested = [](int depth) {
        // Depth 2 gives "((a))": five opening parentheses, the last three turned into closing
        // ones, then the middle one replaced.
        std::string text(2 * depth + 1, '(');
        std::fill(text.begin() + depth, text.end(), ')');
        text[depth] = 'a';
        return text;
    };
    EXPECT_EQ(Parsed(nested(20'000).c_str()), "More than 500 parentheses are open at once");
    EXPECT_EQ(Parsed(nested(400).c_str()), "Var( a )");
}

} // namespace
