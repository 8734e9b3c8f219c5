/*
 * Keeps one position for reading and one for writing over a string of its own, the caller's bytes
 * or a stream. Reading functions look ahead first and move m_nGet once they know how much they
 * take; writing functions all end in Put. The kind of buffer decides how numbers pass: as text
 * through ScanNumber and NumberToString, or as bytes through SwapBytes. Errors from reading and
 * writing share one set of bits, so a failed read also stops later writes.
 */
#include "morv0/buffer.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

// --- Delimited texts ---

std::string CUtlCharConversion::ToDelimited(std::string_view text) const {
    std::string delimited(1, m_Delimiter);
    for (const char c : text) {
        // The place in m_Escaped gives the letter in m_Names: a line feed is at 3, where the names
        // have 'n'. The delimiter must be among the escaped characters too, or the text would seem
        // to end at it.
        const size_t escape = m_Escaped.find(c);
        if (escape != std::string_view::npos) delimited += m_Escape;
        delimited += escape == std::string_view::npos ? c : m_Names[escape];
    }
    return delimited += m_Delimiter;
}

std::string CUtlCharConversion::FromDelimited(std::string_view delimited) const {
    // 1 when the text starts with its delimiter, else 0. The stretch before the first escape is
    // then copied in one piece.
    const size_t begin = delimited.starts_with(m_Delimiter);
    size_t i = begin;
    while (i < delimited.size() && delimited[i] != m_Delimiter && delimited[i] != m_Escape) ++i;
    std::string text(delimited.substr(begin, i - begin));
    for (; i < delimited.size() && delimited[i] != m_Delimiter; ++i) {
        // An escape character at the very end has nothing to escape and stands for itself.
        // Otherwise the index moves on to the next character, so that an escaped delimiter doesn't
        // end the loop.
        const bool escaped = delimited[i] == m_Escape && i + 1 < delimited.size();
        const size_t name = escaped ? m_Names.find(delimited[++i]) : std::string_view::npos;
        text += name == std::string_view::npos ? delimited[i] : m_Escaped[name];
    }
    return text;
}

const CUtlCharConversion* GetCStringCharConversion() {
    static constexpr CUtlCharConversion kConversion{'"', '\\', "\a\b\f\n\r\t\v\"\\", "abfnrtv\"\\"};
    return &kConversion;
}

// --- State ---

CUtlBuffer CUtlBuffer::Reading(std::string_view bytes, int flags) {
    // View() chooses m_External by the READ_ONLY flag, so the flag is set whatever the caller
    // passes. The bytes aren't copied and must outlive the buffer.
    CUtlBuffer buffer(flags | READ_ONLY);
    buffer.m_External = bytes;
    return buffer;
}

// Flags, tabs, byte order and the stream stay as they are.
void CUtlBuffer::Clear() {
    m_Data.clear();
    m_External = {};
    m_nGet = m_nPut = 0;
    m_nErrors = 0;
}

void CUtlBuffer::SetBufferType(bool text, bool containsCRLF) {
    // READ_ONLY and NO_TABS are kept, and bytes already stored aren't converted.
    m_nFlags =
        (m_nFlags & ~(TEXT_BUFFER | CONTAINS_CRLF)) | (text ? TEXT_BUFFER : 0) | (containsCRLF ? CONTAINS_CRLF : 0);
}

bool CUtlBuffer::Seek(int64_t* position, SeekType type, int64_t offset, int error) {
    // From the tail, a negative offset goes back: -8 in 100 bytes gives 92. The position right
    // behind the last byte is allowed.
    const int64_t target = offset + (type == SEEK_HEAD ? 0 : type == SEEK_CURRENT ? *position : Size());
    if (target < 0 || target > Size()) return SetError(error), false;
    *position = target;
    return true;
}

bool CUtlBuffer::SeekGet(SeekType type, int64_t offset) { return Seek(&m_nGet, type, offset, GET_OVERFLOW); }
bool CUtlBuffer::SeekPut(SeekType type, int64_t offset) { return Seek(&m_nPut, type, offset, PUT_OVERFLOW); }

// --- Reading ---

std::string_view CUtlBuffer::AheadUntil(char end) const {
    if (!m_pStream) return View().substr(m_nGet);
    // A stream is asked for 1024 bytes, then 2048 and so on, until the character turns up or fewer
    // bytes come than were asked for, which means the stream has ended. Each request may
    // invalidate the view before it.
    for (int64_t size = 1024;; size *= 2) {
        const std::string_view bytes = Ahead(size);
        if (int64_t(bytes.size()) < size || bytes.find(end) != std::string_view::npos) return bytes;
    }
}

const void* CUtlBuffer::PeekGet(int64_t size, int64_t offset) const {
    // A negative offset looks back, at most to the start. The size is compared with a difference,
    // because adding a huge size to the offset could overflow.
    const bool there =
        size >= 0 && offset >= -m_nGet && offset <= GetBytesRemaining() && size <= GetBytesRemaining() - offset;
    if (there && m_pStream) {
        const std::string_view bytes = m_pStream->BytesAt(m_nGet + offset, size);
        return int64_t(bytes.size()) >= size ? bytes.data() : nullptr;
    }
    return there ? Base() + m_nGet + offset : nullptr;
}

// All or nothing: on failure `out` isn't touched, which is why GetAs and GetChar start from 0.
bool CUtlBuffer::Get(void* out, int64_t size) {
    const void* bytes = IsValid() ? PeekGet(size) : nullptr;
    if (!bytes) return SetError(GET_OVERFLOW), false;
    if (size > 0) memcpy(out, bytes, size);
    m_nGet += size;
    return true;
}

// The bytes of a number in the other order.
static void SwapBytes(char* bytes, size_t size, bool swap) {
    if (swap) std::reverse(bytes, bytes + size);
}

template <class T> bool CUtlBuffer::TryGet(T* value) {
    if (IsText()) {
        // A length of 0 means that no number was found; the position then stays where it was.
        const size_t length = IsValid() ? ScanNumber(PeekGet(), *value) : 0;
        if (length == 0) return SetError(GET_OVERFLOW), false;
        m_nGet += length;
        return true;
    }
    char bytes[sizeof(T)];
    if (!Get(bytes, sizeof(T))) return false;
    SwapBytes(bytes, sizeof(T), m_bBigEndian);
    memcpy(value, bytes, sizeof(T));
    return true;
}

char CUtlBuffer::GetChar() {
    char c = 0;
    Get(&c, 1);
    // A carriage return is dropped just when a line feed follows; alone it is returned like other
    // characters.
    if (c == '\r' && IsText() && ContainsCRLF() && PeekGet().starts_with('\n')) Get(&c, 1);
    return c;
}

std::string CUtlBuffer::GetString() {
    const int64_t length = IsValid() ? PeekStringLength() : 0;
    // Text may end with the data; a binary buffer always stores the zero byte.
    if (!IsText() && (length == 0 || length > GetBytesRemaining())) return SetError(GET_OVERFLOW), "";
    // For "abc" at the end of the data, without a zero byte, the length is 4 with 3 bytes
    // remaining. A binary buffer has already refused that; a text buffer takes all three, and the
    // position is held at Size().
    std::string text(Ahead(length).substr(0, std::max<int64_t>(length - 1, 0)));
    m_nGet = std::min(m_nGet + length, Size());
    return text;
}

int64_t CUtlBuffer::PeekStringLength() const {
    const std::string_view rest = AheadUntil('\0');
    return rest.empty() ? 0 : int64_t(std::min(rest.find('\0'), rest.size())) + 1;
}

std::string_view CUtlBuffer::PeekDelimitedString(const CUtlCharConversion& conversion) const {
    std::string_view rest = PeekGet();
    rest.remove_prefix(std::find_if_not(rest.begin(), rest.end(), IsWhitespaceChar) - rest.begin());
    if (!rest.starts_with(conversion.m_Delimiter)) return {};
    for (size_t i = 1; i < rest.size(); ++i) {
        if (rest[i] == conversion.m_Delimiter) return rest.substr(0, i + 1);
        // The character after an escape is skipped, so \" inside the text isn't taken for its end.
        if (rest[i] == conversion.m_Escape) ++i;
    }
    return {};
}

bool CUtlBuffer::GetDelimitedString(const CUtlCharConversion* conversion, std::string* text) {
    if (!conversion || !IsText()) {
        if (PeekStringLength() == 0) return false;
        *text = GetString();
        return IsValid();
    }
    const std::string_view delimited = IsValid() ? PeekDelimitedString(*conversion) : std::string_view();
    // No error is set here, and even the white space stays unread, so the caller can try something
    // else.
    if (delimited.empty()) return false;
    *text = conversion->FromDelimited(delimited);
    // The view points into the buffer's memory, so its end gives the new position, past white
    // space, delimiters and escapes at once.
    m_nGet = delimited.data() + delimited.size() - Base();
    return true;
}

bool CUtlBuffer::GetLine(std::string* line, int64_t maxLength) {
    const std::string_view rest = AheadUntil('\n');
    if (rest.empty() || !IsValid()) return false;
    const size_t lineEnd = rest.find('\n');
    // For "ab\r\ncd" the line feed is at 3: three characters are taken, the position moves by 4
    // and the carriage return is dropped. With no line feed, lineEnd is npos and can't equal the
    // length, so nothing more is skipped.
    const size_t length = std::min<size_t>({lineEnd, rest.size(), size_t(maxLength)});
    line->assign(rest.substr(0, length));
    m_nGet += length + (length == lineEnd);
    if (length == lineEnd && line->ends_with('\r')) line->pop_back();
    return true;
}

bool CUtlBuffer::EatWhiteSpace() {
    int64_t blanks;
    std::string_view rest;
    do {
        rest = Ahead(1);
        blanks = std::find_if_not(rest.begin(), rest.end(), IsWhitespaceChar) - rest.begin();
        m_nGet += blanks;
    } while (blanks > 0 && blanks == int64_t(rest.size()));
    return m_nGet < Size();
}

// --- Writing ---

void CUtlBuffer::Put(const void* data, int64_t size) {
    if (!IsValid()) return;
    if (IsReadOnly()) return SetError(PUT_OVERFLOW);
    if (m_pStream) {
        m_pStream->WriteAt(m_nPut, {static_cast<const char*>(data), size_t(size)});
        m_nPut += size;
        return;
    }
    // Writing four bytes at 8 in a buffer of ten replaces two and appends two. Seek keeps m_nPut
    // within the data, so the subtraction can't wrap.
    const size_t overwritten = std::min<size_t>(size, m_Data.size() - m_nPut);
    m_Data.replace(m_nPut, overwritten, static_cast<const char*>(data), size);
    m_nPut += size;
}

void CUtlBuffer::PutChar(char c) {
    if (IsText()) {
        // The start of the buffer counts as the start of a line. A read-only buffer has nothing in
        // m_Data to look at, and Put will refuse the character anyway.
        const bool hasPrevious = m_nPut > 0 && !IsReadOnly();
        const char previous = !hasPrevious ? '\n'
                              : m_pStream  ? m_pStream->BytesAt(m_nPut - 1, 1)[0]
                                           : m_Data[m_nPut - 1];
        // Empty lines get no tabs, since their first character is the line feed itself.
        if (previous == '\n' && c != '\n' && !(m_nFlags & NO_TABS)) {
            for (int i = 0; i < m_nTabs; ++i) Put("\t", 1);
        }
        // A carriage return that the caller has just written isn't doubled.
        if (c == '\n' && ContainsCRLF() && previous != '\r') Put("\r", 1);
    }
    Put(&c, 1);
}

template <class T> void CUtlBuffer::PutNumber(T value) {
    // No separator is added: 1 and 2 written in a row read back as 12 unless the caller puts white
    // space between them.
    if (IsText()) return PutText(NumberToString(value));
    char bytes[sizeof(T)];
    memcpy(bytes, &value, sizeof(T));
    SwapBytes(bytes, sizeof(T), m_bBigEndian);
    Put(bytes, sizeof(T));
}

// Text without a zero byte.
void CUtlBuffer::PutText(std::string_view text) {
    const bool changes = IsText() && (m_nTabs > 0 || ContainsCRLF());
    if (!changes) return Put(text.data(), text.size());
    while (!text.empty()) { // a line's first character brings the tabs, and its end the carriage return
        PutChar(text[0]);
        const size_t end = text[0] == '\n' ? 1 : std::min(text.find('\n'), text.size());
        // The rest of the line holds no line feed, so it needs none of PutChar's checks and goes
        // out in one piece.
        Put(text.data() + 1, int64_t(end - 1));
        text.remove_prefix(end);
    }
}

void CUtlBuffer::PutString(TextView text) {
    PutText(text);
    // The one byte written is the zero that ends the empty literal.
    if (!IsText()) Put("", 1);
}

void CUtlBuffer::PutDelimitedString(const CUtlCharConversion* conversion, TextView text) {
    PutString(conversion && IsText() ? TextView(conversion->ToDelimited(text)) : text);
}

void CUtlBuffer::Printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // Formatted first and written as a whole, so tabs and line ends are handled as in other text.
    PutText(FormatText(format, arguments));
    va_end(arguments);
}

// The header only declares these templates but calls them from its inline functions, so each type
// used there must be listed below, or linking fails.
#define NUMBER(T)                                                                                                      \
    template bool CUtlBuffer::TryGet(T*);                                                                              \
    template void CUtlBuffer::PutNumber(T);
NUMBER(int8_t)
NUMBER(int16_t)
NUMBER(int32_t)
NUMBER(int64_t)
NUMBER(uint8_t)
NUMBER(uint16_t)
NUMBER(uint32_t)
NUMBER(uint64_t)
NUMBER(float)
NUMBER(double)
