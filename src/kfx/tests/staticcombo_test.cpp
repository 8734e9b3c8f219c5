/*
 * Builds blocks of static combos byte by byte and checks what ReadKfxStaticCombos makes of them.
 * Content writes the unpacked record, Block puts the method and sizes before it, and Read lines
 * the blocks up behind a header and passes their offsets. The tests cover the fields of a good
 * record, bad blocks between good ones, and the long form of counts. A value added to Content or
 * left out shifts all that the reader finds after it.
 */
#include "common/tests/logcapture.h"
#include "kfx/staticcombo.h"
#include "morv0/buffer.h"
#include "morv0/compress.h"
#include "shader_file.h"

#include <gtest/gtest.h>
#include <zstd.h>

namespace {

ShaderFile& Short(ShaderFile& file, int value) { return file.Put(int16_t(value)); }

// Writes the count, two fixed values and then each index with its negative, so that 5 becomes the
// pair 5, -5 and a test can tell the halves apart.
ShaderFile& IndexList(ShaderFile& file, std::initializer_list<int> indices) {
    file.Int(int(indices.size())).Int(7).Int(8);
    for (const int index : indices) Short(Short(file, index), -index);
    return file;
}

// Attributes of each kind, and three lists of which the second is empty.
std::string Content(bool isVertexProgram = false, int firstIndex = 1) {
    ShaderFile file;
    IndexList(file, {5});
    Short(file, 4);
    // The sizes 8, 9, 8 and 5 include the zero that ends each name. A short other than -1 is the
    // index itself; after -1 comes the length of an expression, and when that is 0 a literal, here
    // two floats or a text with its zero.
    Short(file.Text("indexed", 8).Int(1).Put('\1'), 5);
    Short(file.Text("computed", 9).Int(1).Put('\1'), -1).Int(2).Text("ab", 2);
    Short(file.Text("literal", 8).Int(1).Put('\2'), -1).Int(0).Put(1.5f).Put(2.5f);
    Short(file.Text("text", 5).Int(1).Put('\x29'), -1).Int(0).Text("hi", 3);
    // Vertex programs have one more number for each of the three lists, the empty one included.
    if (isVertexProgram) Short(Short(Short(Short(file, 3), 10), 11), 12);
    Short(file, 3);
    IndexList(IndexList(IndexList(file, {firstIndex, 2}), {}), {3});
    Short(file, 3).Text("aabbcc", 6);
    return file.Int(0x5123456).Put('\0').Put('\1').Text("compiled code", 13).bytes;
}

// The size of the unpacked content is passed separately, so that a test can give a wrong one.
std::string Block(int method, std::string_view packed, size_t size) {
    return ShaderFile().Int(method).Int(int(size)).Int(int(packed.size())).Text(packed, packed.size()).bytes;
}

std::vector<KfxStaticComboEntry_t> Read(const std::vector<std::string>& blocks, KfxProgram program = KFX_PROGRAM_PS) {
    std::string bytes = "header";
    std::vector<uint32_t> offsets;
    for (const std::string& block : blocks) {
        offsets.push_back(uint32_t(bytes.size()));
        bytes += block;
    }
    // One offset more than there are blocks: block i lies between offsets i and i + 1.
    offsets.push_back(uint32_t(bytes.size()));
    CUtlBuffer file = CUtlBuffer::Reading(bytes);
    return ReadKfxStaticCombos(file, program, offsets);
}

std::string CompressZSTD(const std::string& content) {
    // Room for the worst case, cut down afterwards to the bytes that were written.
    std::string packed(ZSTD_compressBound(content.size()), '\0');
    packed.resize(ZSTD_compress(packed.data(), packed.size(), content.data(), content.size(), 1));
    return packed;
}

TEST(StaticCombo, ReadsWhatAVariantSaysOfItsVariables) {
    const std::string pixels = Content(), vertices = Content(true);
    for (const bool isVertexProgram : {false, true}) {
        const std::string& content = isVertexProgram ? vertices : pixels;
        const auto entries =
            Read({Block(-1, content, content.size())}, isVertexProgram ? KFX_PROGRAM_VS : KFX_PROGRAM_PS);
        ASSERT_EQ(entries.size(), 1u);
        const KfxStaticComboEntry_t& entry = entries[0];
        ASSERT_TRUE(entry.m_bIsRead);
        EXPECT_EQ(entry.m_nFlags, 0x123456u | KfxStaticComboEntry_t::IS_NEW | KfxStaticComboEntry_t::FLAG_27);
        EXPECT_EQ(entry.m_Head[0].m_Values[1], -5);
        EXPECT_EQ(entry.m_HeadValues[1], 8);

        ASSERT_EQ(entry.m_Attributes.size(), 4u);
        EXPECT_EQ(entry.m_Attributes[0].m_nIndex, 5);
        EXPECT_EQ(entry.m_Attributes[1].m_Expression, "ab");
        EXPECT_EQ(std::get<1>(entry.m_Attributes[2].m_Literal), (std::array<float, 4>{1.5f, 2.5f}));
        EXPECT_EQ(std::get<std::string>(entry.m_Attributes[3].m_Literal), "hi");

        ASSERT_EQ(entry.m_Lists.size(), 2u) << "the empty one is dropped";
        const KfxVariableIndexList_t& last = entry.m_Lists[1];
        // Dropping the empty list does not renumber the others: the last keeps its place 2 and so
        // gets the third pair, cc, and the third vertex value, 12.
        EXPECT_EQ(last.m_nFormerIndex, 2);
        EXPECT_EQ(last.m_Pair[0], 'c');
        EXPECT_EQ(last.m_nVertexValue, isVertexProgram ? 12 : 0);
        EXPECT_EQ(last.m_nCount, 1u);
        // The lists share one array of indices, in which m_nStart is where this one begins.
        EXPECT_EQ(entry.m_Indices[last.m_nStart].m_Values[0], 3);
    }
}

TEST(StaticCombo, ABlockThatCannotBeReadLeavesOthersAlone) {
    const std::string content = Content(), lz4 = CompressLZ4(content), zstd = CompressZSTD(content);
    const std::string truncated = content.substr(0, 60);
    // Method -1 stores the content as it is, -2 is ZSTD and -4 LZ4; for each of them a size that
    // is off by one is refused. The good block at the end shows that reading goes on after the bad
    // ones.
    const struct {
        std::string block;
        bool isRead;
    } cases[] = {
        {Block(-1, content, content.size()), true},
        {Block(-2, zstd, content.size()), true},
        {Block(-4, lz4, content.size()), true},
        {Block(-1, content, content.size() + 1), false},
        {Block(-2, zstd, content.size() + 1), false},
        {Block(-4, lz4, content.size() - 1), false},
        {Block(-4, "x", 0x7fffffff), false},
        {Block(-3, zstd, content.size()), false}, // needs a dictionary
        {Block(0, content, content.size()), false},
        {Block(-1, truncated, truncated.size()), false},
        {Block(-1, "\xff\xff\xff\x7f", 4), false}, // a huge count
        {Block(-1, content, content.size()), true},
    };
    std::vector<std::string> blocks;
    for (const auto& c : cases) blocks.push_back(c.block);
    LogCapture log;
    const auto entries = Read(blocks);
    ASSERT_EQ(entries.size(), std::size(cases));
    for (size_t i = 0; i < entries.size(); ++i) EXPECT_EQ(entries[i].m_bIsRead, cases[i].isRead) << i;
    EXPECT_NE(log.text.find("(meta)\n"), std::string::npos);
    EXPECT_NE(log.text.find("1 static combos are left out"), std::string::npos);
}

TEST(StaticCombo, LongCountsFollowTheShortOne) {
    ShaderFile file;
    Short(IndexList(file, {}), 0);
    // A count of -1 says that the real one follows as 32 bits; 70'000 is too large for a short,
    // which ends at 32'767.
    Short(file, -1).Int(70'000);
    for (int i = 0; i < 70'000; ++i) IndexList(file, {i & 0xff});
    // No pairs, then zeros for the flags and the two bytes after them. No compiled code follows,
    // and the record is still read.
    Short(file, 0).Zeros(6);
    const auto entries = Read({Block(-1, file.bytes, file.bytes.size())});
    ASSERT_TRUE(entries[0].m_bIsRead);
    EXPECT_EQ(entries[0].m_Lists.size(), 70'000u);
}

} // namespace
