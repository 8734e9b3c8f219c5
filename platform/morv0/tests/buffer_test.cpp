/*
 * Tests CUtlBuffer in its binary and its text form. Data is put at one position and got from
 * another, so most tests write first and then read the same buffer from its start. Errors stay set
 * until ClearErrors and make later reads fail, which is why the order of the calls matters in
 * these tests.
 */
#include "morv0/buffer.h"

#include <gtest/gtest.h>

TEST(Buffer, BinaryNumbersInBothByteOrders) {
    for (const bool bigEndian : {false, true}) {
        CUtlBuffer buffer;
        buffer.SetBigEndian(bigEndian);
        buffer.PutInt(0x01020304);
        buffer.PutUnsignedShort(0xfffe);
        buffer.PutFloat(1.5f);
        buffer.PutUnsignedInt64(UINT64_MAX - 1);
        buffer.PutString("name");
        buffer.PutUnsignedChar(7);
        EXPECT_EQ(buffer.Base()[0], bigEndian ? 1 : 4);
        EXPECT_EQ(buffer.Size(), 4 + 2 + 4 + 8 + 5 + 1);
        // A zero byte follows the data without being part of its size.
        EXPECT_EQ(buffer.Base()[buffer.Size()], 0);

        EXPECT_EQ(buffer.GetInt(), 0x01020304);
        EXPECT_EQ(buffer.GetUnsignedShort(), 0xfffe);
        EXPECT_EQ(buffer.GetFloat(), 1.5f);
        EXPECT_EQ(buffer.GetUnsignedInt64(), UINT64_MAX - 1);
        // Counts the zero byte that ends the string in binary form.
        EXPECT_EQ(buffer.PeekStringLength(), 5);
        EXPECT_EQ(buffer.GetString(), "name");
        EXPECT_TRUE(buffer.GetBool());
        EXPECT_TRUE(buffer.IsValid());
        EXPECT_EQ(buffer.GetBytesRemaining(), 0);
    }
}

TEST(Buffer, ErrorsStay) {
    const char bytes[] = "\1\2\3\4\5";
    CUtlBuffer buffer = CUtlBuffer::Reading({bytes, 5});
    EXPECT_EQ(buffer.GetInt(), 0x04030201);
    int value = 7;
    // One byte is left where four are needed. The value stays as it was, and so does the position,
    // as the 5 read after ClearErrors shows.
    EXPECT_FALSE(buffer.TryGet(&value));
    EXPECT_EQ(value, 7);
    // The byte 5 could be read, but the earlier error makes this give 0.
    EXPECT_EQ(buffer.GetUnsignedChar(), 0);
    EXPECT_EQ(buffer.GetErrors(), CUtlBuffer::GET_OVERFLOW);
    buffer.ClearErrors();
    EXPECT_EQ(buffer.GetUnsignedChar(), 5);

    EXPECT_FALSE(buffer.SeekGet(CUtlBuffer::SEEK_TAIL, 1));
    buffer.ClearErrors();
    // Two before the end of five bytes is position 3, so a peek of three bytes finds too few, and
    // one byte at offset 1 is byte 4.
    EXPECT_TRUE(buffer.SeekGet(CUtlBuffer::SEEK_TAIL, -2));
    EXPECT_EQ(buffer.PeekGet(), "\4\5");
    EXPECT_EQ(buffer.PeekGet(3), nullptr);
    EXPECT_EQ(buffer.PeekGet(1, 1), buffer.Base() + 4);

    EXPECT_EQ(buffer.GetString(), ""); // no zero byte within the data
    EXPECT_FALSE(buffer.IsValid());

    buffer.ClearErrors();
    // A buffer made by Reading can't be written to.
    buffer.PutInt(1);
    EXPECT_EQ(buffer.GetErrors(), CUtlBuffer::PUT_OVERFLOW);
}

TEST(Buffer, OverwritesInPlace) {
    CUtlBuffer buffer;
    buffer.Put("abcdef", 6);
    EXPECT_TRUE(buffer.SeekPut(CUtlBuffer::SEEK_HEAD, 4));
    buffer.Put("XYZ", 3);
    // The first two characters replace "ef" and the third makes the buffer longer.
    EXPECT_EQ(buffer.View(), "abcdXYZ");
    EXPECT_EQ(buffer.TellPut(), 7);
}

TEST(Buffer, TextHasTabsAtLineStarts) {
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    buffer.PutString("{\n");
    buffer.PushTab();
    buffer.PutInt(-5);
    buffer.PutChar(' ');
    buffer.PutFloat(0.1f);
    buffer.PutString("\n\n");
    buffer.PopTab();
    buffer.PopTab(); // never below 0
    buffer.Printf("} %d", 3);
    // Tabs come with the first character of a line, so the empty line has none. In text form
    // strings bring no zero byte along.
    EXPECT_EQ(buffer.View(), "{\n\t-5 0.1\n\n} 3");

    EXPECT_EQ(buffer.GetChar(), '{');
    EXPECT_EQ(buffer.GetInt(), -5);
    EXPECT_EQ(buffer.GetFloat(), 0.1f);
    EXPECT_TRUE(buffer.EatWhiteSpace());
    EXPECT_EQ(buffer.GetChar(), '}');
    // In text form this reads a number, not a character: "3" gives 3 rather than its character
    // code.
    EXPECT_EQ(buffer.GetUnsignedChar(), 3);
    // Reaching the end while skipping white space is no error; the GetInt after it is one.
    EXPECT_FALSE(buffer.EatWhiteSpace());
    EXPECT_TRUE(buffer.IsValid());
    EXPECT_EQ(buffer.GetInt(), 0);
    EXPECT_FALSE(buffer.IsValid());
}

TEST(Buffer, StoresLineFeedsAsTwoCharactersWhenAsked) {
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER | CUtlBuffer::CONTAINS_CRLF);
    buffer.PushTab();
    buffer.PutString("a\nb\r\n");
    // Each line feed becomes "\r\n", but the one that already has its "\r" doesn't get a second.
    EXPECT_EQ(buffer.View(), "\ta\r\n\tb\r\n");
    buffer.SeekGet(CUtlBuffer::SEEK_HEAD, 2);
    // Position 2 is the "\r"; the pair is read as a single line feed, and the next character is
    // the tab at position 4.
    EXPECT_EQ(buffer.GetChar(), '\n');
    EXPECT_EQ(buffer.GetChar(), '\t');
}

TEST(Buffer, LinesComeWithoutTheirEnds) {
    CUtlBuffer buffer = CUtlBuffer::Reading("one\r\n\nlonger\nlast", CUtlBuffer::TEXT_BUFFER);
    std::vector<std::string> lines;
    for (std::string line; buffer.GetLine(&line, 4);) lines.push_back(line);
    // With at most four characters a line, "longer" comes in two pieces. "last" fills the limit
    // exactly and adds no empty piece after it.
    EXPECT_EQ(lines, (std::vector<std::string>{"one", "", "long", "er", "last"}));
    EXPECT_TRUE(buffer.IsValid());
}

TEST(Buffer, DelimitedStringsKeepEveryCharacter) {
    const CUtlCharConversion* conversion = GetCStringCharConversion();
    const std::string text = "a \"quote\", a \\ and\na tab\t\x80";
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    buffer.PutChar(' ');
    buffer.PutDelimitedString(conversion, text);
    buffer.PutString(R"( "" "\q" "open)");
    // Peeking skips the leading space and gives the string as it is stored, with quotes and
    // escapes. The position stays, since the loop below reads the same string again.
    EXPECT_EQ(buffer.PeekDelimitedString(*conversion), "\"a \\\"quote\\\", a \\\\ and\\na tab\\t\x80\"");

    std::string read;
    // The unknown escape "\q" gives the plain character q.
    for (const std::string& expected : {text, std::string(), std::string("q")}) {
        EXPECT_TRUE(buffer.GetDelimitedString(conversion, &read));
        EXPECT_EQ(read, expected);
    }
    // Without a closing quote nothing is consumed, so the read without a conversion still finds
    // the space and the open quote.
    EXPECT_FALSE(buffer.GetDelimitedString(conversion, &read));
    EXPECT_TRUE(buffer.GetDelimitedString(nullptr, &read));
    EXPECT_EQ(read, " \"open");
    EXPECT_FALSE(buffer.GetDelimitedString(nullptr, &read));
}
