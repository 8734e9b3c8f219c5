/*
 * Writes values to a buffer and reads them back, as readable text or as binary, whichever the
 * buffer is set to. Each type has a pair of functions that must agree on both forms. Numbers and
 * vectors share GetNumbers for reading, and floats share PutFloats for writing. Strings depend on
 * a delimiter that is set beforehand for the current thread, and reading needs the same one as
 * writing.
 */
#include "common/serializevalue.h"

#include <charconv>

// Only the pointers are kept, so what they point to must live until they are replaced. Each thread
// starts with null and has to set its own.
static thread_local const CUtlCharConversion* t_pDelimiter = nullptr;
static thread_local const char* t_pArrayDelimiter = nullptr;

void SetSerializationDelimiter(const CUtlCharConversion* conversion) { t_pDelimiter = conversion; }
void SetSerializationArrayDelimiter(const char* delimiter) { t_pArrayDelimiter = delimiter; }
const char* GetSerializationArrayDelimiter() { return t_pArrayDelimiter; }

// --- What the types share ---

// Reads numbers with white space between them; in binary buffers, one after the other. Unlike the buffer's own readers,
// this leaves no error behind in a text: the rest of it can still be read.
template <class T> static bool GetNumbers(CUtlBuffer& buffer, std::span<T> values) {
    // Stops at the first value that can't be read. Those before it have been overwritten by then,
    // so callers that must not change their value on failure read into locals.
    for (T& value : values) {
        if (buffer.IsText()) {
            const size_t length = buffer.IsValid() ? ScanNumber(buffer.PeekGet(), value) : 0;
            if (length == 0) return false;
            buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, int64_t(length));
        } else {
            // A failed binary read shows in the buffer's state, which the return below reports for
            // the whole span.
            buffer.TryGet(&value);
        }
    }
    return buffer.IsValid();
}
template <class T> static bool GetNumber(CUtlBuffer& buffer, T& value) { return GetNumbers<T>(buffer, {&value, 1}); }

static void PutFloatText(CUtlBuffer& buffer, float value) {
    // Ten decimals, then the trailing zeros go: 0.5 is printed as "0.5000000000" and ends as
    // "0.5". The point stops the trimming, so 100 keeps its zeros and becomes "100." and then
    // "100". Values that round to zero at ten decimals lose their digits.
    CUtlString text = CUtlString::CreateFormatted("%.10f", value);
    text.resize(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    buffer.Printf("%s", text.Get());
}

void PutFloats(CUtlBuffer& buffer, std::span<const float> values) {
    for (const float& value : values) {
        if (!buffer.IsText()) {
            buffer.PutFloat(value);
            continue;
        }
        // The address tells the first value from the others, so spaces stand only between values.
        if (&value != values.data()) buffer.PutChar(' ');
        PutFloatText(buffer, value);
    }
}

// --- Numbers ---

bool SerializeValue(CUtlBuffer& buffer, const bool& value) {
    buffer.PutUnsignedChar(value);
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, bool& value) {
    // Text is read as a whole number, and anything but 0 is true. Binary takes a single byte, as
    // the writer puts it.
    int32_t number = 0;
    if (!buffer.IsText())
        number = buffer.GetUnsignedChar();
    else if (!GetNumber(buffer, number))
        return false;
    value = number != 0;
    return buffer.IsValid();
}

bool SerializeValue(CUtlBuffer& buffer, const uint8_t& value) {
    buffer.PutUnsignedChar(value);
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, uint8_t& value) {
    if (!buffer.IsText()) return GetNumber(buffer, value);
    // Text is read into a wider type so that 300 is seen and refused instead of being cut to 8
    // bits. `value` changes only on success.
    uint32_t number;
    if (!GetNumber(buffer, number) || number > UINT8_MAX) return false;
    value = uint8_t(number);
    return true;
}

bool SerializeValue(CUtlBuffer& buffer, const int32_t& value) {
    buffer.PutInt(value);
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, int32_t& value) { return GetNumber(buffer, value); }

bool SerializeValue(CUtlBuffer& buffer, const uint64_t& value) {
    if (buffer.IsText())
        buffer.Printf("0x%llx", (unsigned long long)value);
    else
        buffer.PutUnsignedInt64(value);
    return buffer.IsValid();
}
// Text is hexadecimal with or without its 0x.
bool UnserializeValue(CUtlBuffer& buffer, uint64_t& value) {
    if (!buffer.IsText()) return GetNumber(buffer, value);
    buffer.EatWhiteSpace();
    const std::string_view text = buffer.PeekGet();
    // from_chars takes no "0x" in front of the digits, so it is stepped over. "0x1F" is parsed
    // from "1F" to 31.
    const char* digits = text.data() + (StartsWithNoCase(text, "0x") ? 2 : 0);
    const auto [end, error] = std::from_chars(digits, text.data() + text.size(), value, 16);
    // Moves past the prefix and the digits together, 4 characters for "0x1F". A number of more
    // than 64 bits is an error, and then neither `value` nor the position after the white space
    // moves.
    return error == std::errc() && buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, end - text.data()) && buffer.IsValid();
}

// Text holds seconds with four decimals, binary the exact ticks. Times that need finer steps
// survive only in binary.
bool SerializeValue(CUtlBuffer& buffer, const DmeTime_t& value) {
    if (buffer.IsText())
        buffer.Printf("%.04f", value.GetSeconds());
    else
        buffer.PutInt(value.m_nTicks);
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, DmeTime_t& value) {
    if (!buffer.IsText()) return GetNumber(buffer, value.m_nTicks);
    double seconds;
    if (!GetNumber(buffer, seconds)) return false;
    const double ticks = seconds * DmeTime_t::TICKS_PER_SECOND;
    // Written as a negation so that NaN, for which both comparisons are false, is refused too. The
    // check comes before the conversion because the ticks must fit into 32 bits.
    if (!(ticks >= INT32_MIN && ticks <= INT32_MAX)) return false;
    value = DmeTime_t::FromSeconds(seconds);
    return true;
}

// --- Texts and bytes ---

bool SerializeValue(CUtlBuffer& buffer, const CUtlString& value) {
    buffer.PutDelimitedString(t_pDelimiter, value);
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, CUtlString& value) { return buffer.GetDelimitedString(t_pDelimiter, &value); }

// Binary is the length and then the bytes. Text is two hexadecimal digits per byte, 63 as "3F",
// with 80 digits to a line.
bool SerializeValue(CUtlBuffer& buffer, const CUtlBinaryBlock& value) {
    if (!buffer.IsText()) {
        buffer.PutInt(value.Length());
        buffer.Put(value.Get(), value.Length());
        return buffer.IsValid();
    }
    constexpr size_t kBytesPerLine = 40;
    constexpr char kDigits[] = "0123456789ABCDEF";
    for (size_t i = 0; i < value.size(); ++i) {
        // The break comes before each line, the first included, so the digits begin on a line of
        // their own. An empty block is a single line break.
        if (i % kBytesPerLine == 0) buffer.PutChar('\n');
        buffer.PutChar(kDigits[value[i] >> 4]);
        buffer.PutChar(kDigits[value[i] & 15]);
    }
    buffer.PutChar('\n');
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, CUtlBinaryBlock& value) {
    value.clear();
    if (!buffer.IsText()) {
        const int32_t length = buffer.GetInt();
        // A length that is negative or larger than the rest of the buffer is caught before the
        // resize, so damaged data can't ask for a huge block.
        if (length < 0 || length > buffer.GetBytesRemaining()) buffer.SetError(CUtlBuffer::GET_OVERFLOW);
        if (!buffer.IsValid()) return false;
        value.resize(length);
        return buffer.Get(value.data(), length);
    }
    // Text carries no length. Reading goes on over line breaks until a pair isn't two hexadecimal
    // digits, and that pair stays unread for whoever comes next.
    for (buffer.EatWhiteSpace(); const char* pair = static_cast<const char*>(buffer.PeekGet(2));
         buffer.EatWhiteSpace()) {
        uint8_t byte = 0;
        if (std::from_chars(pair, pair + 2, byte, 16).ptr != pair + 2) break;
        value.push_back(byte);
        buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, 2);
    }
    return buffer.IsValid();
}

bool SerializeValue(CUtlBuffer& buffer, const Color& value) {
    if (buffer.IsText())
        buffer.Printf("%d %d %d %d", value.r, value.g, value.b, value.a);
    else
        buffer.Put(&value, sizeof value);
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, Color& value) {
    if (!buffer.IsText()) return buffer.Get(&value, sizeof value);
    // All four channels must be read before the colour changes.
    int32_t channels[4];
    if (!GetNumbers<int32_t>(buffer, channels)) return false;
    for (int i = 0; i < 4; ++i) value[i] = uint8_t(channels[i]);
    return true;
}

// --- Vectors ---

template <class T> static auto Floats(T& value) {
    using Float = std::conditional_t<std::is_const_v<T>, const float, float>;
    // Views an object as the floats it consists of: 12 bytes give three. The type must hold
    // nothing but floats, and a const object gives const floats.
    return std::span<Float>(reinterpret_cast<Float*>(&value), sizeof(T) / sizeof(float));
}

// Defines both functions for a type made of floats. Text has the components in memory order with
// spaces between, such as "1 2.5 0".
#define FLOATS(T)                                                                                                      \
    bool SerializeValue(CUtlBuffer& buffer, const T& value) {                                                          \
        PutFloats(buffer, Floats(value));                                                                              \
        return buffer.IsValid();                                                                                       \
    }                                                                                                                  \
    bool UnserializeValue(CUtlBuffer& buffer, T& value) { return GetNumbers(buffer, Floats(value)); }
FLOATS(Vector2D)
FLOATS(Vector)
FLOATS(Vector4D)
FLOATS(QAngle)
#undef FLOATS

bool SerializeValue(CUtlBuffer& buffer, const float& value) {
    PutFloats(buffer, {&value, 1});
    return buffer.IsValid();
}
bool UnserializeValue(CUtlBuffer& buffer, float& value) { return GetNumber(buffer, value); }

bool SerializeValue(CUtlBuffer& buffer, const Quaternion& value) {
    PutFloats(buffer, Floats(value));
    return buffer.IsValid();
}
// The length is corrected after a failed read as well; the result reports just the reading.
bool UnserializeValue(CUtlBuffer& buffer, Quaternion& value) {
    const bool isRead = GetNumbers(buffer, Floats(value));
    value = WithUnitLength(value);
    return isRead;
}

// A value whose squared length is within a millionth of 1 is returned bit for bit, so that loading
// and saving it again doesn't make it drift. (0, 0, 0, 1) stays as it is, while (0, 0, 0, 2) has
// the square 4 and is normalized.
Quaternion WithUnitLength(const Quaternion& value) {
    const float square = value.x * value.x + value.y * value.y + value.z * value.z + value.w * value.w;
    if (std::abs(square - 1) <= 1e-6f) return value;
    Quaternion unit = value;
    QuaternionNormalize(unit);
    return unit;
}

bool SerializeValue(CUtlBuffer& buffer, const KMatrix& value) {
    if (!buffer.IsText()) {
        buffer.Put(&value, sizeof value); // as it lies in memory, whatever the buffer's byte order
        return buffer.IsValid();
    }
    // Starts on a new line and gives each row its own.
    buffer.PutChar('\n');
    for (const auto& row : value.m) {
        PutFloats(buffer, row);
        buffer.PutChar('\n');
    }
    return buffer.IsValid();
}
// The line breaks between rows are white space to GetNumbers, so text is read as one run of
// floats. Binary is copied back just as it was put.
bool UnserializeValue(CUtlBuffer& buffer, KMatrix& value) {
    return buffer.IsText() ? GetNumbers(buffer, Floats(value)) : buffer.Get(&value, sizeof value);
}
