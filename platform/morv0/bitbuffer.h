#pragma once
// Streams of bits over memory that the caller owns.
//
// Bit i of a stream is bit i % 8 of byte i / 8, and values are stored from their lowest bit on. What doesn't fit sets
// a flag that stays until the stream is reset; nothing is read or written outside the memory.

#include "morv0/strings.h"

#include <cstdint>
#include <span>

class BitBufferReader {
public:
    BitBufferReader() = default;
    // `bits` is the length of the stream; -1 takes all bytes.
    BitBufferReader(const void* data, int bytes, int bits = -1) { Init(data, bytes, bits); }
    void Init(const void* data, int bytes, int bits = -1);

    // At most 32 bits as a number; 0 when fewer are left.
    uint32_t ReadUBits(int count);
    // Any number of bits into memory; the last byte is filled with zeros.
    void ReadBits(void* out, int count);
    bool ReadBytes(void* out, int count) { return ReadBits(out, 8 * count), !m_bOverflow; }
    float ReadFloat();
    // Up to a zero byte, or a line feed when asked. False when the text was cut or the stream ended first.
    bool ReadString(CBufferString* out, bool stopAtNewline = false, int* length = nullptr);
    // The rest of a number that takes 6, 10, 14 or 34 bits, of which the first six have been read.
    uint32_t ReadUBitVarTail(int firstSixBits);

    int GetNumBitsRead() const { return m_nCursor; }
    int GetNumBitsLeft() const { return m_nBits - m_nCursor; }
    bool IsOverflowed() const { return m_bOverflow; }
    void SetOverflowed() { m_bOverflow = true; }
    void Reset() { m_nCursor = 0, m_bOverflow = false; }

private:
    const uint8_t* m_pData = nullptr;
    int m_nBits = 0;
    int m_nCursor = 0;
    bool m_bOverflow = false;
};

class BitBufferWriter {
public:
    BitBufferWriter() = default;
    // Only whole 32-bit words of the memory are used.
    BitBufferWriter(void* data, int bytes, int startBit = 0, int bits = -1) { Init(data, bytes, startBit, bits); }
    void Init(void* data, int bytes, int startBit = 0, int bits = -1);

    // Each writes all or nothing.
    bool WriteBits(const void* in, int count);
    bool WriteBytes(const void* in, int count) { return WriteBits(in, 8 * count); }
    void WriteFloat(float value) { WriteBits(&value, 32); }
    // The low bits of the number; a negative one keeps its sign in the last bit.
    void WriteSignedBits(int32_t value, int count);
    // With its zero byte.
    bool WriteString(const char* text);

    int GetNumBitsWritten() const { return m_nCursor; }
    int GetNumBitsLeft() const { return m_nBits - m_nCursor; }
    bool IsOverflowed() const { return m_bOverflow; }

private:
    uint8_t* m_pData = nullptr;
    int m_nBits = 0;
    int m_nCursor = 0;
    bool m_bOverflow = false;
};
