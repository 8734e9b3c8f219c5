/*
 * Checks two tables that give equal texts equal symbols: one hands out numbers in order of
 * arrival, the other pointers to stored text.
 */
#include "morv0/symbols.h"

#include <gtest/gtest.h>

TEST(SymbolTable, NumbersTextsInOrder) {
    CUtlSymbolTable table(TextCase::Ignored);
    EXPECT_EQ(table.Find("Door"), UTL_INVAL_SYMBOL);
    EXPECT_EQ(table.AddString("Door"), 0);
    EXPECT_EQ(table.AddString("window"), 1);
    // Finds number 0, whose first spelling stays the stored one.
    EXPECT_EQ(table.AddString("DOOR"), 0);
    EXPECT_STREQ(table.String(0), "Door");
    EXPECT_STREQ(table.String(UTL_INVAL_SYMBOL), "");

    CUtlSymbolTable exact;
    EXPECT_EQ(exact.AddString("Door"), 0);
    EXPECT_EQ(exact.AddString("DOOR"), 1);
    // Uses up the numbers below UTL_INVAL_SYMBOL. After that new texts are refused, while known
    // ones are still found.
    for (int i = exact.GetNumStrings(); i < UTL_INVAL_SYMBOL; ++i) exact.AddString(std::to_string(i));
    EXPECT_EQ(exact.AddString("one too many"), UTL_INVAL_SYMBOL);
    EXPECT_EQ(exact.AddString("DOOR"), 1);
}

TEST(SymbolTableLarge, EqualTextsAreEqualPointers) {
    CUtlSymbolTableLarge table;
    // Kept across 1000 additions, so growth must not move stored texts.
    const CUtlSymbolLarge first = table.AddString("first");
    for (int i = 0; i < 1000; ++i) table.AddString(std::to_string(i));
    EXPECT_EQ(table.AddString(std::string("first")), first);
    EXPECT_EQ(table.Find("first"), first);
    EXPECT_EQ(table.GetSymbol(0), first);
    EXPECT_STREQ(first.String(), "first");
    EXPECT_FALSE(table.Find("First").IsValid());
    EXPECT_EQ(table.AddString(""), CUtlSymbolLarge());
    EXPECT_STREQ(CUtlSymbolLarge().String(), "");

    EXPECT_EQ(MakeGlobalSymbol("first"), MakeGlobalSymbol("first"));
    // Equal text in different tables gives different symbols.
    EXPECT_NE(MakeGlobalSymbol("first"), first);
}
