#pragma once
// Bytes or text that are written at one position and read at another.
//
// A binary buffer holds numbers as their bytes; a text buffer holds them as decimal text. A read or write that can't
// be done sets an error that stays: readers then give 0 and writers write nothing, so that a whole file can be read
// before asking IsValid() once. A zero byte always follows the data.

#include "morv0/parse.h"
#include "morv0/text.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// A block of bytes as a value.
class CUtlBinaryBlock : public std::vector<uint8_t> {
public:
    using vector::vector;
    void Set(const void* data, size_t length) {
        assign(static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + length);
    }
    const uint8_t* Get() const { return data(); }
    int Length() const { return int(size()); }
};

// How a text stands between delimiters.
struct CUtlCharConversion {
    char m_Delimiter;
    char m_Escape;
    std::string_view m_Escaped; // each of these characters is written as the escape character …
    std::string_view m_Names;   // … and the one at the same place here

    std::string ToDelimited(std::string_view text) const;
    // Takes the text with or without its delimiters. An unknown escape stands for its own character.
    std::string FromDelimited(std::string_view delimited) const;
};
// Double quotes and backslashes, as in C.
const CUtlCharConversion* GetCStringCharConversion();

// What a buffer reads and writes that isn't in memory as a whole, such as a file.
class IBufferStream {
public:
    virtual int64_t StreamSize() = 0;
    // The bytes from a position on: `size` of them or more, unless the stream ends before. Valid until the next call.
    virtual std::string_view BytesAt(int64_t position, int64_t size) = 0;
    virtual void WriteAt(int64_t position, std::string_view bytes) = 0;

protected:
    ~IBufferStream() = default;
};

class CUtlBuffer {
public:
    enum Flags {
        TEXT_BUFFER = 1,
        CONTAINS_CRLF = 4, // in text, a line feed is stored as carriage return and line feed
        READ_ONLY = 8,
        NO_TABS = 16, // no tabs at line starts
    };
    enum Errors { PUT_OVERFLOW = 1, GET_OVERFLOW = 2, FILE_OPEN_ERROR = 4, FILE_WRITE_ERROR = 8 };
    enum SeekType { SEEK_HEAD, SEEK_CURRENT, SEEK_TAIL };

    explicit CUtlBuffer(int flags = 0) : m_nFlags(flags) {}
    // Reads the caller's bytes where they are.
    static CUtlBuffer Reading(std::string_view bytes, int flags = 0);

    // --- State ---

    std::string_view View() const { return m_nFlags & READ_ONLY ? m_External : std::string_view(m_Data); }
    const char* Base() const { return View().data(); }
    int64_t Size() const { return m_pStream ? m_pStream->StreamSize() : int64_t(View().size()); }
    void Clear(); // data, positions and errors

    bool IsText() const { return m_nFlags & TEXT_BUFFER; }
    bool ContainsCRLF() const { return m_nFlags & CONTAINS_CRLF; }
    bool IsReadOnly() const { return m_nFlags & READ_ONLY; }
    void SetBufferType(bool text, bool containsCRLF);
    // Numbers in a binary buffer are stored from their highest byte on.
    void SetBigEndian(bool bigEndian) { m_bBigEndian = bigEndian; }
    bool IsBigEndian() const { return m_bBigEndian; }

    bool IsValid() const { return m_nErrors == 0; }
    int GetErrors() const { return m_nErrors; }
    void SetError(int errors) { m_nErrors |= errors; }
    void ClearErrors() { m_nErrors = 0; }

    int64_t TellGet() const { return m_nGet; }
    int64_t TellPut() const { return m_nPut; }
    // A position outside the data is an error, and nothing moves.
    bool SeekGet(SeekType type, int64_t offset);
    bool SeekPut(SeekType type, int64_t offset);
    int64_t GetBytesRemaining() const { return Size() - m_nGet; }

    // --- Reading ---

    // All that is left, without moving.
    std::string_view PeekGet() const { return Ahead(GetBytesRemaining()); }
    // The next bytes, `offset` further on, or null when there aren't that many. Not an error.
    const void* PeekGet(int64_t size, int64_t offset = 0) const;
    bool Get(void* out, int64_t size);

    // A text buffer gives the next number, after white space.
    template <class T> bool TryGet(T* value);
    bool GetBool() { return GetAs<uint8_t>() != 0; }
    char GetChar(); // in text, the next character
    uint8_t GetUnsignedChar() { return GetAs<uint8_t>(); }
    int16_t GetShort() { return GetAs<int16_t>(); }
    uint16_t GetUnsignedShort() { return GetAs<uint16_t>(); }
    int32_t GetInt() { return GetAs<int32_t>(); }
    uint32_t GetUnsignedInt() { return GetAs<uint32_t>(); }
    int64_t GetInt64() { return GetAs<int64_t>(); }
    uint64_t GetUnsignedInt64() { return GetAs<uint64_t>(); }
    float GetFloat() { return GetAs<float>(); }
    double GetDouble() { return GetAs<double>(); }

    // Up to a zero byte, which is read too. In text, the end of the data will do.
    std::string GetString();
    // The length of that text with its zero byte; 0 at the end of the data.
    int64_t PeekStringLength() const;

    // The text between the conversion's delimiters, after white space; false when none begins there or it never ends.
    // Without a conversion, and in binary buffers, the same as GetString.
    bool GetDelimitedString(const CUtlCharConversion* conversion, std::string* text);
    // The same text as it stands in the buffer, with its delimiters and escapes. Empty where there is none.
    std::string_view PeekDelimitedString(const CUtlCharConversion& conversion) const;

    // The next line without its end; false when the data has ended. Longer lines come in pieces.
    bool GetLine(std::string* line, int64_t maxLength = INT64_MAX);
    // False when nothing follows the white space.
    bool EatWhiteSpace();

    // --- Writing ---

    void Put(const void* data, int64_t size);
    // In text, a line that gets its first character begins with the tabs.
    void PutChar(char c);
    void PutUnsignedChar(uint8_t value) { PutNumber(value); }
    void PutShort(int16_t value) { PutNumber(value); }
    void PutUnsignedShort(uint16_t value) { PutNumber(value); }
    void PutInt(int32_t value) { PutNumber(value); }
    void PutUnsignedInt(uint32_t value) { PutNumber(value); }
    void PutInt64(int64_t value) { PutNumber(value); }
    void PutUnsignedInt64(uint64_t value) { PutNumber(value); }
    void PutFloat(float value) { PutNumber(value); }
    void PutDouble(double value) { PutNumber(value); }

    // A binary buffer stores its zero byte too.
    void PutString(TextView text);
    void PutDelimitedString(const CUtlCharConversion* conversion, TextView text);
    // Text without a zero byte, in both kinds of buffer.
    [[gnu::format(printf, 2, 3)]] void Printf(const char* format, ...);

    void PushTab() { ++m_nTabs; }
    void PopTab() { m_nTabs -= m_nTabs > 0; }

protected:
    // A binary buffer without data of its own.
    CUtlBuffer(int flags, IBufferStream* stream) : m_nFlags(flags), m_pStream(stream) {}

private:
    // What memory holds from the get position on, and of a stream `size` bytes at least.
    std::string_view Ahead(int64_t size) const {
        return m_pStream ? m_pStream->BytesAt(m_nGet, size) : View().substr(m_nGet);
    }
    std::string_view AheadUntil(char end) const; // at least up to this character
    bool Seek(int64_t* position, SeekType type, int64_t offset, int error);
    template <class T> T GetAs() {
        T value{};
        TryGet(&value);
        return value;
    }
    template <class T> void PutNumber(T value);
    void PutText(std::string_view text);

    std::string m_Data;
    std::string_view m_External; // what a read-only buffer reads
    int64_t m_nGet = 0;
    int64_t m_nPut = 0;
    int m_nFlags = 0;
    int m_nErrors = 0;
    int m_nTabs = 0;
    bool m_bBigEndian = false;
    IBufferStream* m_pStream = nullptr;
};
