/*
 * Reads a program's variants from the blocks of its file. For each offset ReadBlock finds the
 * packed bytes, Decompress unpacks them, and ReadEntry takes the fields in the fixed order in
 * which they are stored. Errors have two levels: one in the file's buffer ends the whole run,
 * while one inside a block costs just that entry. Entries keep the places of their offsets, so the
 * numbers in m_StaticComboIds still fit them.
 */
#include "kfx/staticcombo.h"

#include "kfx/fields.h"
#include "kfx/logchannel.h"
#include "morv0/compress.h"

namespace {

// ZSTD_WITH_DICTIONARY is known only so that it can be counted and reported; Decompress has no
// case for it.
enum Method : int32_t { STORED = -1, ZSTD = -2, ZSTD_WITH_DICTIONARY = -3, LZ4 = -4 };

struct Block {
    // The size is that of the unpacked content. It is signed in the file, and Decompress refuses a
    // negative one.
    int32_t method = 0, size = 0;
    std::string_view packed; // in the file's buffer
};

// A block begins with three numbers of 4 bytes: method, unpacked size and packed size. The packed
// bytes follow at 12.
Block ReadBlock(CUtlBuffer& file, uint32_t offset) {
    Block block;
    int32_t packedSize = 0;
    file.SeekGet(CUtlBuffer::SEEK_HEAD, offset);
    Get(file, block.method, block.size, packedSize);
    const void* packed = file.PeekGet(packedSize);
    // The caller learns from this error that the file is cut off, and stops.
    if (!packed) file.SetError(CUtlBuffer::GET_OVERFLOW);
    if (file.IsValid()) block.packed = {static_cast<const char*>(packed), size_t(packedSize)};
    return block;
}

std::optional<std::string> Decompress(const Block& block) {
    if (block.size < 0) return std::nullopt;
    switch (block.method) {
    case ZSTD: return DecompressZSTD(block.packed, block.size);
    case LZ4: return DecompressLZ4(block.packed, block.size);
    case STORED:
        // A stored block whose two sizes differ leaves the switch and is refused like an unknown
        // method.
        if (block.packed.size() == size_t(block.size)) return std::string(block.packed);
    }
    return std::nullopt;
}

// Counts up to 0xfffe fit into the 16 bits; 0xffff announces a longer count behind it. The record
// size is the least that one record takes in the block, for checking the count.
size_t GetCount16(CUtlBuffer& block, int64_t recordSize) {
    constexpr uint16_t kLongCountFollows = 0xffff;
    const uint16_t count = block.GetUnsignedShort();
    return count == kLongCountFollows ? GetCount(block, recordSize) : CheckCount(block, count, recordSize);
}

// Appends to what the vector holds, which lets several lists share one vector. The bytes are
// copied as they are, so T must have the layout of the file.
template <class T> void GetArray(CUtlBuffer& block, size_t count, std::vector<T>& out) {
    const size_t start = out.size();
    out.resize(start + count);
    block.Get(out.data() + start, int64_t(count * sizeof(T)));
}

// Adds the list's indices to the others, and returns how many they are.
uint32_t ReadIndexList(CUtlBuffer& block, std::vector<KfxVariableIndexData_t>& indices, uint16_t (&values)[2]) {
    const uint32_t count = block.GetUnsignedInt();
    // Each value takes 4 bytes in the block, though only its lower 16 bits are kept.
    for (uint16_t& value : values) value = uint16_t(block.GetInt());
    GetArray(block, CheckCount(block, count, sizeof(KfxVariableIndexData_t)), indices);
    return count;
}

void ReadLiteral(CUtlBuffer& block, KfxStaticComboAttribute_t& attribute) {
    switch (attribute.m_nType) {
    case 1:
    case 2:
    case 3:
    case 4: {
        // Starts as four zeros, of which the type tells how many are read: type 3 takes 12 bytes
        // and leaves the fourth float 0.
        auto& floats = attribute.m_Literal.emplace<std::array<float, 4>>();
        block.Get(floats.data(), attribute.m_nType * sizeof(float));
        break;
    }
    case 5: attribute.m_Literal = block.GetInt(); break;
    case 9: attribute.m_Literal = block.GetBool(); break;
    case 41: attribute.m_Literal = block.GetString(); break;
    // Nothing is taken from the block here; the literal stays empty and reading goes on.
    default: LogKfxError("Kfx Error: attribute type does not exist or does not support attribute literals.");
    }
}

void ReadAttribute(CUtlBuffer& block, KfxStaticComboAttribute_t& attribute) {
    attribute.m_Name = block.GetString();
    Get(block, attribute.m_nValue, attribute.m_nType, attribute.m_nIndex);
    // With any other index neither expression nor literal is stored, and reading on would take
    // bytes of the next attribute.
    if (attribute.m_nIndex != -1) return;
    attribute.m_Expression = GetBytes(block);
    if (attribute.m_Expression.empty()) ReadLiteral(block, attribute);
}

void ReadLists(CUtlBuffer& block, bool isVertexProgram, KfxStaticComboEntry_t& entry) {
    std::vector<int16_t> vertexValues;
    // Other programs don't have this array in their blocks, so reading it there would shift all
    // that follows.
    if (isVertexProgram) GetArray(block, GetCount16(block, sizeof(int16_t)), vertexValues);

    // Even an empty list takes 12 bytes: its count and two values.
    std::vector<KfxVariableIndexList_t> lists(GetCount16(block, 3 * sizeof(int32_t)));
    for (size_t i = 0; i < lists.size(); ++i) {
        KfxVariableIndexList_t& list = lists[i];
        list.m_nFormerIndex = int32_t(i);
        // Has to be taken before ReadIndexList makes m_Indices longer.
        list.m_nStart = uint32_t(entry.m_Indices.size());
        list.m_nCount = ReadIndexList(block, entry.m_Indices, list.m_Values);
        if (i < vertexValues.size()) list.m_nVertexValue = vertexValues[i];
    }
    std::vector<std::array<uint8_t, 2>> pairs;
    GetArray(block, GetCount16(block, sizeof pairs[0]), pairs);
    for (size_t i = 0; i < std::min(pairs.size(), lists.size()); ++i) std::ranges::copy(pairs[i], lists[i].m_Pair);

    // Waits until the pairs are assigned, as they belong to lists by their place in the file. With
    // counts 2, 0 and 3 the lists start at 0, 2 and 2; the first and third remain, with former
    // indices 0 and 2, and their starts still hold.
    std::erase_if(lists, [](const KfxVariableIndexList_t& list) { return list.m_nCount == 0; });
    entry.m_Lists = std::move(lists);
}

KfxStaticComboEntry_t ReadEntry(CUtlBuffer& block, KfxProgram program) {
    KfxStaticComboEntry_t entry;
    ReadIndexList(block, entry.m_Head, entry.m_HeadValues);
    // The sum is the smallest attribute: the zero byte of an empty name, value, type and index. A
    // negative count turns into a huge one before the check.
    entry.m_Attributes.resize(CheckCount(block, uint32_t(block.GetShort()), 1 + 4 + 1 + 2));
    for (KfxStaticComboAttribute_t& attribute : entry.m_Attributes) ReadAttribute(block, attribute);
    ReadLists(block, program == KFX_PROGRAM_VS, entry);
    // The mask keeps the file from touching the bits above the lower 24, where IS_NEW is already
    // set.
    entry.m_nFlags |= block.GetUnsignedInt() & KfxStaticComboEntry_t::VALUE_MASK;
    if (block.GetBool()) entry.m_nFlags |= KfxStaticComboEntry_t::FLAG_26;
    if (block.GetBool()) entry.m_nFlags |= KfxStaticComboEntry_t::FLAG_27;
    // One check at the end is enough, since the buffer remembers an error. What was read until
    // then is dropped, so no entry is half filled.
    if (!block.IsValid()) return {};
    entry.m_bIsRead = true;
    return entry;
}

} // namespace

std::vector<KfxStaticComboEntry_t> ReadKfxStaticCombos(CUtlBuffer& file, KfxProgram program,
                                                       std::span<const uint32_t> offsets) {
    // The last offset begins no block: three offsets give two entries. Without the test for empty,
    // the subtraction would wrap around.
    std::vector<KfxStaticComboEntry_t> entries(offsets.empty() ? 0 : offsets.size() - 1);
    int withDictionary = 0;
    for (size_t i = 0; i < entries.size(); ++i) {
        const Block block = ReadBlock(file, offsets[i]);
        // The entries from here on stay unread.
        if (!file.IsValid()) break;
        if (const std::optional<std::string> content = Decompress(block)) {
            CUtlBuffer buffer = CUtlBuffer::Reading(*content);
            entries[i] = ReadEntry(buffer, program);
        }
        // Catches both failures, a block that can't be unpacked and content that ends too early.
        if (entries[i].m_bIsRead) continue;
        const bool needsDictionary = block.method == ZSTD_WITH_DICTIONARY;
        withDictionary += needsDictionary;
        LoggingSystem_Log(GetKfxLogChannel(),
                          LogSeverity::Error,
                          needsDictionary ? "Error decompressing static combo data (meta)\n"
                                          : "Error decompressing static combo data\n");
    }
    if (withDictionary > 0)
        LogKfxError("%d static combos are left out: the dictionary that they are compressed with is not available\n",
                    withDictionary);
    return entries;
}
