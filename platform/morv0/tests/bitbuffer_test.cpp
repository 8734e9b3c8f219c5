/*
 * Tests the bit writer and reader on small arrays whose bytes can be worked out by hand. Values go
 * in lowest bit first, and the reader must take them out in the same order and with the same
 * widths. Both sides keep an overflow flag, which the tests provoke with too little room or too
 * little data.
 */
#include "morv0/bitbuffer.h"

#include <gtest/gtest.h>

TEST(BitBuffer, ReadsBackWhatWasWritten) {
    alignas(4) uint8_t memory[24];
    std::fill(std::begin(memory), std::end(memory), 0xff);
    BitBufferWriter writer(memory, 23, 3); // the last word isn't whole
    // Of the 23 bytes only five whole 32-bit words count, and writing starts at bit 3.
    EXPECT_EQ(writer.GetNumBitsLeft(), 5 * 32 - 3);
    const uint8_t bits[]{0xa5, 0x01};
    EXPECT_TRUE(writer.WriteBits(bits, 9));
    writer.WriteSignedBits(-3, 5);
    writer.WriteFloat(1.5f);
    EXPECT_TRUE(writer.WriteString("hi"));
    EXPECT_TRUE(writer.WriteString(nullptr));
    EXPECT_EQ(writer.GetNumBitsWritten(), 3 + 9 + 5 + 32 + 24 + 8);
    // The low five bits of 0xa5, 00101, land above the three old ones: 00101111 is 0x2f.
    EXPECT_EQ(memory[0], 0x2f); // the first three bits as they were, then 10100
    // 81 bits are written, so byte 10 holds one of them and its upper seven keep the old ones.
    EXPECT_EQ(memory[10] >> 1, 0x7f);

    BitBufferReader reader(memory, 20);
    EXPECT_EQ(reader.ReadUBits(3), 7u);
    EXPECT_EQ(reader.ReadUBits(9), 0x1a5u);
    EXPECT_EQ(reader.ReadUBits(5), 0x1du);
    EXPECT_EQ(reader.ReadFloat(), 1.5f);
    CBufferString text;
    EXPECT_TRUE(reader.ReadString(&text));
    EXPECT_EQ(text, "hi");
    EXPECT_TRUE(reader.ReadString(&text));
    EXPECT_EQ(text, "");
}

TEST(BitBuffer, WritesNothingThatDoesNotFit) {
    alignas(4) uint8_t memory[4]{};
    BitBufferWriter writer(memory, 4, 24);
    const uint16_t ones = 0xffff;
    EXPECT_FALSE(writer.WriteBits(&ones, 9));
    EXPECT_TRUE(writer.IsOverflowed());
    EXPECT_EQ(memory[3], 0);
    // A failed WriteBits uses up nothing, while the failed WriteSignedBits below leaves no room at
    // all.
    EXPECT_EQ(writer.GetNumBitsLeft(), 8);
    writer.WriteSignedBits(-1, 9);
    EXPECT_EQ(writer.GetNumBitsLeft(), 0);
}

TEST(BitBuffer, ReadingPastTheEndGivesZeros) {
    const uint8_t memory[]{1, 2, 3, 4, 0xff};
    BitBufferReader reader(memory, 5);
    alignas(4) uint8_t out[8];
    EXPECT_TRUE(reader.ReadBytes(out, 5));
    EXPECT_EQ(out[4], 0xff);
    EXPECT_EQ(reader.ReadUBits(1), 0u);
    EXPECT_TRUE(reader.IsOverflowed());

    reader.Reset();
    std::fill(std::begin(out), std::end(out), 0x77);
    // Filled with 0x77 before, so the zeros come from the read itself. The fifth byte, 0xff, is
    // there but isn't handed out.
    EXPECT_FALSE(reader.ReadBytes(out, 8)); // the second word isn't whole
    EXPECT_EQ(out[3], 4);
    EXPECT_EQ(out[4], 0);
    EXPECT_EQ(out[7], 0);
}

TEST(BitBuffer, NumbersOfSeveralLengths) {
    const uint32_t ones = ~0u;
    BitBufferReader reader(&ones, 4);
    EXPECT_EQ(reader.ReadUBitVarTail(0x05), 5u);
    EXPECT_EQ(reader.GetNumBitsRead(), 0);
    // The low four bits, 5, stay the lowest of the result; the 0x30 asks for 28 more, here all
    // ones.
    EXPECT_EQ(reader.ReadUBitVarTail(0x35), 0xfffffff5u);
    EXPECT_EQ(reader.GetNumBitsRead(), 28);
    EXPECT_EQ(reader.ReadUBitVarTail(0x25), 5u); // eight bits more, but only four are left
    EXPECT_TRUE(reader.IsOverflowed());
}

TEST(BitBuffer, TextsEndAtZeroOrALineFeed) {
    BitBufferReader reader("abcdef\0gh\nij", 12);
    CBufferString small = CBufferString::WithCapacity(4), text;
    int length = 0;
    // The text is cut to three characters and a zero, yet the reader moves past all seven bytes,
    // so the next read starts at "gh".
    EXPECT_FALSE(reader.ReadString(&small, false, &length));
    EXPECT_EQ(small, "abc");
    EXPECT_EQ(length, 3);
    EXPECT_EQ(reader.GetNumBitsRead(), 7 * 8);
    EXPECT_TRUE(reader.ReadString(&text, true));
    EXPECT_EQ(text, "gh");
    EXPECT_FALSE(reader.ReadString(&text)); // no end
    EXPECT_EQ(text, "ij");
}
