/*
 * Checks how the string classes treat null, arguments taken from their own text, and a fixed
 * capacity.
 */
#include "morv0/strings.h"

#include <gtest/gtest.h>

TEST(Strings, NullReadsAsEmpty) {
    const char* null = nullptr;
    CUtlString text(null);
    EXPECT_EQ(text, "");
    text = "x";
    text = null;
    EXPECT_TRUE(text.IsEmpty());
}

TEST(Strings, FormatTakesLongTextsAndItsOwn) {
    const std::string long1000(1000, 'a');
    CUtlString text(long1000);
    // The argument points into the text being replaced, so the result must be complete before the
    // old buffer goes.
    text.Format("%s%d", text.Get(), 7);
    EXPECT_EQ(text, long1000 + "7");
}

TEST(Strings, FixedCapacityDropsWhatDoesNotFit) {
    CBufferString buffer = CBufferString::WithCapacity(6);
    EXPECT_TRUE(buffer.Append("abc"));
    // Five characters fit into a capacity of 6, so "456" is cut to "45" and the call returns
    // false.
    EXPECT_FALSE(buffer.AppendFormat("%d", 456));
    EXPECT_EQ(buffer, "abc45");
    EXPECT_FALSE(buffer.Append("x"));
    EXPECT_TRUE(buffer.Set(std::string_view(buffer).substr(3)));
    EXPECT_EQ(buffer, "45");
}
