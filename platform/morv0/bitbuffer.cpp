/*
 * Moves values between memory and positions counted in bits: the cursor divided by 8 gives the
 * byte, and the remainder the shift within it. Reads end in ReadUBits and writes in WriteBits,
 * which alone compare the count with what is left. A failed ReadUBits puts the cursor at the end,
 * so later reads of one bit or more fail too.
 */
#include "morv0/bitbuffer.h"

#include <algorithm>
#include <bit>
#include <cstring>

void BitBufferReader::Init(const void* data, int bytes, int bits) {
    *this = {};
    m_pData = static_cast<const uint8_t*>(data);
    m_nBits = bits < 0 ? 8 * bytes : std::min(bits, 8 * bytes);
}

uint32_t BitBufferReader::ReadUBits(int count) {
    if (count > GetNumBitsLeft()) {
        m_nCursor = m_nBits;
        m_bOverflow = true;
        return 0;
    }
    // At cursor 0 a read of no bits would otherwise still copy one byte, which an empty stream
    // doesn't have.
    if (count <= 0) return 0;
    // 32 bits lie in five bytes at most.
    const int first = m_nCursor / 8, last = (m_nCursor + count - 1) / 8;
    uint64_t bits = 0;
    // Just the bytes touched are copied. Four bits at cursor 6 take bytes 0 and 1, shifted by 6
    // and masked with 15.
    memcpy(&bits, m_pData + first, last - first + 1);
    bits >>= m_nCursor % 8;
    m_nCursor += count;
    return uint32_t(bits & ((uint64_t(1) << count) - 1));
}

void BitBufferReader::ReadBits(void* out, int count) {
    // Whole words where the output is aligned. It shows when the stream ends: nothing of the last piece is read.
    for (uint8_t* to = static_cast<uint8_t*>(out); count > 0;) {
        // 45 bits into aligned memory go as 32, 8 and 5. Past the end ReadUBits gives 0, so the
        // output is still filled.
        const int length = count >= 32 && reinterpret_cast<uintptr_t>(to) % 4 == 0 ? 32 : std::min(count, 8);
        const uint32_t bits = ReadUBits(length);
        memcpy(to, &bits, (length + 7) / 8);
        to += (length + 7) / 8;
        count -= length;
    }
}

float BitBufferReader::ReadFloat() { return std::bit_cast<float>(ReadUBits(32)); }

bool BitBufferReader::ReadString(CBufferString* out, bool stopAtNewline, int* length) {
    out->clear();
    bool complete = true;
    // The 0 of a failed read ends the loop as well; the overflow flag tells it from a real zero
    // byte. When Append fails, reading goes on, so the cursor still passes the whole text.
    while (const char c = ReadUBits(8)) {
        if (c == '\n' && stopAtNewline) break;
        complete &= out->Append({&c, 1});
    }
    if (length) *length = out->Length();
    return complete && !m_bOverflow;
}

uint32_t BitBufferReader::ReadUBitVarTail(int firstSixBits) {
    static constexpr int kMoreBits[]{0, 4, 8, 28};
    // The upper two of the six bits choose how many follow. For 19 (binary 010011) the low part is
    // 3 and four more bits are read; if they hold 5, the result is 3 + 5 * 16 = 83.
    return (firstSixBits & 15) | ReadUBits(kMoreBits[firstSixBits >> 4 & 3]) << 4;
}

void BitBufferWriter::Init(void* data, int bytes, int startBit, int bits) {
    const int wholeWords = bytes & ~3;
    *this = {};
    m_pData = static_cast<uint8_t*>(data);
    m_nBits = bits < 0 ? 8 * wholeWords : std::min(bits, 8 * wholeWords);
    m_nCursor = startBit;
}

bool BitBufferWriter::WriteBits(const void* in, int count) {
    if (count > GetNumBitsLeft()) {
        m_bOverflow = true;
        return false;
    }
    const uint8_t* from = static_cast<const uint8_t*>(in);
    for (; count > 0; count -= 8, ++from) {
        // A byte of the input may span two bytes of the stream.
        const int length = std::min(count, 8), shift = m_nCursor % 8;
        uint8_t* const to = m_pData + m_nCursor / 8;
        // With shift 6 and length 4 the mask is 0x3c0: two bits go into each byte and their
        // neighbours are kept.
        const uint16_t mask = ((1 << length) - 1) << shift, bits = *from << shift & mask;
        to[0] = (to[0] & ~mask) | bits;
        if (shift + length > 8) to[1] = (to[1] & ~(mask >> 8)) | bits >> 8;
        m_nCursor += length;
    }
    return !m_bOverflow;
}

void BitBufferWriter::WriteSignedBits(int32_t value, int count) {
    // -3 in four bits is stored as 1101. On failure the cursor goes to the end, so nothing smaller
    // can follow.
    if (!WriteBits(&value, count)) m_nCursor = m_nBits;
}

bool BitBufferWriter::WriteString(const char* text) {
    for (const char* c = text ? text : "";; ++c) {
        if (!WriteBits(c, 8)) m_nCursor = m_nBits;
        if (!*c) return !m_bOverflow;
    }
}
