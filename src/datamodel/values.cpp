/*
 * Stores attribute values in a buffer and reads them back, as text or as bytes depending on the
 * buffer. WriteDmValue and ReadDmValue pass arrays to WriteArray and ReadArray, which handle their
 * values with the same functions that single values use. Each type's format is a branch picked at
 * compile time, once in a writing function and once in the reading one, so the two have to change
 * together. Strings become symbols through g_pDataModel, which must exist before one is read.
 */
#include "datamodel/values.h"

#include "datamodel/datamodel.h"

#include <charconv>

// --- Parts of texts -------------------------------------------------------------------------------------

template <class... Arguments> static void AppendNumber(std::string& text, Arguments... arguments) {
    // The longest text is a float in fixed notation: up to 39 digits, a sign, a point and ten
    // decimals, or about 47 characters for the tiniest ones. The result of to_chars isn't tested,
    // so new uses must fit as well.
    char digits[96];
    text.append(digits, std::to_chars(digits, std::end(digits), arguments...).ptr);
}

// Ten decimals without zeros at the end: what every element text has, so that unchanged documents stay the same. Small
// numbers get as many as they need to be the same again.
static void AppendFloat(std::string& text, float value) {
    // Whole numbers take the short way as integers; the limit keeps the cast within int32_t.
    // Anything with a sign goes on below, because an integer would turn -0 into 0. There -3
    // becomes "-3.0000000000" and is cut to "-3".
    if (value == std::trunc(value) && std::abs(value) < 1e9f && !std::signbit(value))
        return AppendNumber(text, int32_t(value));
    const size_t start = text.size();
    AppendNumber(text, value, std::chars_format::fixed, 10);
    // "inf" and "nan" have no decimals to cut.
    if (!std::isfinite(value)) return;
    // From 0.1 up, neighbouring floats are more than 7e-9 apart, so ten decimals tell them apart.
    // Below that the text is read back to see: 1e-12 gives "0.0000000000", which reads as 0, so it
    // is written again with as many decimals as it needs.
    if (float read = 0; std::abs(value) < 0.1f &&
                        (std::from_chars(text.data() + start, text.data() + text.size(), read), read != value)) {
        text.resize(start);
        return AppendNumber(text, value, std::chars_format::fixed);
    }
    // There is a point in the text here, so only decimals are cut and never the zeros of a whole
    // number: "0.5000000000" becomes "0.5", and "1000000000.0000000000" keeps its nine zeros once
    // the point is gone too.
    text.resize(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();
}

static void AppendFloats(std::string& text, const float* values, int count) {
    for (int i = 0; i < count; ++i) {
        if (i > 0) text += ' ';
        AppendFloat(text, values[i]);
    }
}

// All of them or none.
template <class T> static bool ReadNumbers(CUtlBuffer& buffer, T* values, int count) {
    // Room for a matrix, the largest value; count must not exceed it.
    T read[16];
    for (int i = 0; i < count; ++i)
        if (!buffer.TryGet(&read[i])) return false;
    std::copy_n(read, count, values);
    return true;
}

// Gives 0 to 15 for a digit in either case, or -1 for any other character, which is how
// ReadHexText finds the end.
static int HexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    const char letter = LowerChar(c);
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// A line break comes before every 40 bytes, which is 80 digits, and one more at the end. The high
// half of a byte is first: 63 is "3F". An empty block is a single line break.
static void AppendHexText(std::string& text, const CUtlBinaryBlock& block) {
    for (size_t i = 0; i < block.size(); ++i) {
        if (i % 40 == 0) text += '\n';
        text += "0123456789ABCDEF"[block[i] >> 4];
        text += "0123456789ABCDEF"[block[i] & 15];
    }
    text += '\n';
}

// Two digits a byte, with white space anywhere. Ends before whatever else there is.
static bool ReadHexText(CUtlBuffer& buffer, CUtlBinaryBlock& block) {
    const std::string_view text = buffer.PeekGet();
    CUtlBinaryBlock read;
    // The first digit of a byte until its second one comes, otherwise -1.
    int high = -1;
    size_t end = 0;
    for (; end < text.size(); ++end) {
        if (IsWhitespaceChar(text[end])) continue;
        const int digit = HexDigit(text[end]);
        if (digit < 0) break;
        // For "3F", high is 3 and digit 15, which makes 3 << 4 | 15 = 63. The next line then sets
        // high back to -1 for a new byte.
        if (high >= 0) read.push_back(uint8_t(high << 4 | digit));
        high = high < 0 ? digit : -1;
    }
    if (high >= 0) return false; // half a byte
    block = std::move(read);
    // The loop only looked at the text, so the buffer still has to move past it. With no digits at
    // all this succeeds with an empty block.
    return buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, int64_t(end));
}

// --- As text --------------------------------------------------------------------------------------------

template <class T> void AppendDmValue(std::string& text, const T& value) {
    // The matrix has a floatCount too, so its branch must come before the general one for floats,
    // or it would lose its four rows.
    if constexpr (std::is_same_v<T, KMatrix>) {
        text += '\n';
        for (const auto& row : value.m) {
            AppendFloats(text, row, 4);
            text += '\n';
        }
    } else if constexpr (DmValueType<T>::floatCount > 0)
        AppendFloats(text, reinterpret_cast<const float*>(&value), DmValueType<T>::floatCount);
    else if constexpr (std::is_same_v<T, DmElementHandle_t>)
        AppendNumber(text, int32_t(value.value));
    else if constexpr (std::is_same_v<T, CUtlSymbolLarge>)
        text += value.String();
    else if constexpr (std::is_same_v<T, CUtlBinaryBlock>)
        AppendHexText(text, value);
    else if constexpr (std::is_same_v<T, DmeTime_t>) {
        // From the ticks themselves, since a float can't tell late ones apart.
        const int64_t ticks = std::abs(int64_t(value.m_nTicks));
        // The sign is written apart from the number because the whole seconds can be 0: -5000
        // ticks are "-0.5000", and -5000 / 10000 would give a plain 0. The ticks are widened
        // before std::abs since the lowest int32_t has no positive counterpart.
        if (value.m_nTicks < 0) text += '-';
        AppendNumber(text, ticks / 10000);
        text += '.';
        // Adding 10000 keeps the zeros in front: 25 ticks give "10025", and without its first
        // character "0025".
        text += std::to_string(10000 + ticks % 10000).substr(1); // all four digits
    } else if constexpr (std::is_same_v<T, Color>)
        for (int i = 0; i < 4; ++i) {
            if (i > 0) text += ' ';
            AppendNumber(text, int(value[i]));
        }
    else if constexpr (std::is_same_v<T, uint64_t>) {
        text += "0x";
        AppendNumber(text, value, 16);
    } else
        AppendNumber(text, int(value));
}

template <class T> static void WriteText(CUtlBuffer& buffer, const T& value) {
    std::string text;
    AppendDmValue(text, value);
    buffer.PutString(text);
}

template <class T> static bool ReadText(CUtlBuffer& buffer, T& value) {
    if constexpr (DmValueType<T>::floatCount > 0)
        return ReadNumbers(buffer, reinterpret_cast<float*>(&value), DmValueType<T>::floatCount);
    else if constexpr (std::is_same_v<T, CUtlSymbolLarge>) {
        value = g_pDataModel->GetSymbol(buffer.GetString());
        return buffer.IsValid();
    } else if constexpr (std::is_same_v<T, CUtlBinaryBlock>)
        return ReadHexText(buffer, value);
    else if constexpr (std::is_same_v<T, DmeTime_t>) {
        double seconds;
        if (!buffer.TryGet(&seconds)) return false;
        // To the nearest tick, in double, since a float has too few digits for late times. Without
        // rounding, a product just under a whole tick would lose one.
        const double ticks = std::floor(seconds * DmeTime_t::TICKS_PER_SECOND + 0.5);
        // Written as "not inside" so that NaN, for which both comparisons are false, fails as
        // well. Converting a number outside the range to int32_t would be undefined.
        if (!(ticks >= INT32_MIN && ticks <= INT32_MAX)) return false;
        value.m_nTicks = int32_t(ticks);
        return true;
    } else if constexpr (std::is_same_v<T, uint64_t>) { // always hexadecimal
        // std::from_chars neither skips white space nor takes a "0x", so both are passed over
        // here. The prefix may be absent.
        buffer.EatWhiteSpace();
        std::string_view text = buffer.PeekGet();
        const size_t prefix = StartsWithNoCase(text, "0x") ? 2 : 0;
        const auto [end, error] = std::from_chars(text.data() + prefix, text.data() + text.size(), value, 16);
        // Fails without a digit or when the number needs more than 64 bits. The distance is
        // counted from before the prefix: "0xff" moves the buffer by 4.
        return error == std::errc() && buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, end - text.data());
    } else {
        // The remaining types are read as signed integers. An element handle was written as one
        // too, so -1 comes back as the same 32 bits, 4294967295.
        int32_t numbers[4] = {};
        if (!ReadNumbers(buffer, numbers, std::is_same_v<T, Color> ? 4 : 1)) return false;
        if constexpr (std::is_same_v<T, Color>)
            value = {uint8_t(numbers[0]), uint8_t(numbers[1]), uint8_t(numbers[2]), uint8_t(numbers[3])};
        else if constexpr (std::is_same_v<T, DmElementHandle_t>)
            value.value = uint32_t(numbers[0]);
        else {
            // 256 would otherwise become 0 in the cast.
            if (std::is_same_v<T, uint8_t> && (numbers[0] < 0 || numbers[0] > 255)) return false;
            value = T(numbers[0]);
        }
        return true;
    }
}

// --- As bytes -------------------------------------------------------------------------------------------

template <class T> static void WriteBytes(CUtlBuffer& buffer, const T& value) {
    // Floats go one after another without a count, since the type already tells the reader how
    // many there are.
    if constexpr (DmValueType<T>::floatCount > 0) {
        const auto* floats = reinterpret_cast<const float*>(&value);
        for (int i = 0; i < DmValueType<T>::floatCount; ++i) buffer.PutFloat(floats[i]);
    } else if constexpr (std::is_same_v<T, DmElementHandle_t>)
        buffer.PutUnsignedInt(value.value);
    else if constexpr (std::is_same_v<T, int32_t>)
        buffer.PutInt(value);
    else if constexpr (std::is_same_v<T, CUtlSymbolLarge>)
        buffer.PutString(value.String());
    else if constexpr (std::is_same_v<T, CUtlBinaryBlock>) {
        // Bytes may have any value, so no end mark is possible and the length has to come first.
        buffer.PutInt(value.Length());
        buffer.Put(value.data(), value.size());
    } else if constexpr (std::is_same_v<T, DmeTime_t>)
        buffer.PutInt(value.m_nTicks);
    else if constexpr (std::is_same_v<T, Color>)
        buffer.Put(&value, 4);
    else if constexpr (std::is_same_v<T, uint64_t>)
        buffer.PutUnsignedInt64(value);
    else
        buffer.PutUnsignedChar(value);
}

template <class T> static bool ReadBytes(CUtlBuffer& buffer, T& value) {
    if constexpr (DmValueType<T>::floatCount > 0)
        return ReadNumbers(buffer, reinterpret_cast<float*>(&value), DmValueType<T>::floatCount);
    else if constexpr (std::is_same_v<T, DmElementHandle_t>)
        return buffer.TryGet(&value.value);
    else if constexpr (std::is_same_v<T, CUtlSymbolLarge>) {
        const std::string text = buffer.GetString();
        if (buffer.IsValid()) value = g_pDataModel->GetSymbol(text);
        return buffer.IsValid();
    } else if constexpr (std::is_same_v<T, CUtlBinaryBlock>) {
        int32_t length;
        if (!buffer.TryGet(&length)) return false;
        // Asks for the bytes before anything is copied, so a length beyond the end of the buffer
        // fails here.
        const void* bytes = buffer.PeekGet(length);
        if (!bytes) return false; // a negative length too
        value.Set(bytes, length);
        return buffer.SeekGet(CUtlBuffer::SEEK_CURRENT, length);
    } else if constexpr (std::is_same_v<T, DmeTime_t>)
        return buffer.TryGet(&value.m_nTicks);
    else if constexpr (std::is_same_v<T, Color>)
        return buffer.Get(&value, 4);
    else if constexpr (std::is_same_v<T, bool>) {
        // Read as a number first, because a bool holding a byte other than 0 or 1 would be
        // undefined. Any byte but 0 counts as true.
        uint8_t byte;
        if (!buffer.TryGet(&byte)) return false;
        value = byte != 0;
        return true;
    } else
        return buffer.TryGet(&value);
}

// Of length 1. One that has it stays as it is, so that a file that is read and written is the same one.
static QuaternionStorage WithUnitLength(const Quaternion& value) {
    // The squared length needs no root. Within 1e-6 of 1 it means a length within about 5e-7 of 1.
    // The values 0 0 0 2 give 4 and are normalized.
    const float square = value.x * value.x + value.y * value.y + value.z * value.z + value.w * value.w;
    if (std::abs(square - 1) <= 1e-6f) return value;
    Quaternion unit = value;
    QuaternionNormalize(unit);
    return unit;
}

// Single values and those in arrays both come through here, so quaternions get their unit length
// in either case and in either format.
template <class T> static bool ReadSingle(CUtlBuffer& buffer, T& value) {
    if (!(buffer.IsText() ? ReadText(buffer, value) : ReadBytes(buffer, value))) return false;
    if constexpr (std::is_same_v<T, QuaternionStorage>) value = WithUnitLength(value);
    return true;
}

// --- Arrays ---------------------------------------------------------------------------------------------

// The fewest bytes that a value can take, against counts that no file could hold.
template <class T>
constexpr int kLeastBytes = std::is_same_v<T, CUtlSymbolLarge>   ? 1
                            : std::is_same_v<T, CUtlBinaryBlock> ? 4
                                                                 : sizeof(T);

template <class T> static void WriteArray(CUtlBuffer& buffer, const CUtlVector<T>& values) {
    if (!buffer.IsText()) {
        // The count comes first only in bytes. Text has none, which is why a text array must be
        // alone in its buffer.
        buffer.PutInt(values.Count());
        for (const T& value : values) WriteBytes(buffer, value);
        return;
    }
    // Integers 1 and 2 become "\n1\n2\n". Blocks and matrices begin and end with line breaks of
    // their own, so they are followed by a space instead.
    if (!kIsMultiLineText<T>) buffer.PutChar('\n');
    for (const T& value : values) {
        WriteText(buffer, value);
        buffer.PutChar(kIsMultiLineText<T> ? ' ' : '\n');
    }
}

template <class T> static bool ReadArray(CUtlBuffer& buffer, CUtlVector<T>& values) {
    // Filled first and moved to values at the end, so that a failure halfway leaves the old array.
    CUtlVector<T> read;
    T value = DmValueType<T>::Default();
    if (buffer.IsText()) {
        while (buffer.EatWhiteSpace()) {
            // A block of bytes reads successfully from a text without hexadecimal digits and takes
            // nothing. Without comparing the positions, such a text would keep this loop going
            // forever.
            const int64_t start = buffer.TellGet();
            if (!ReadSingle(buffer, value) || buffer.TellGet() == start) return false;
            read.push_back(value);
        }
    } else {
        int32_t count;
        // Tested before memory is reserved. With 100 bytes left, an array of floats can have at
        // most 25 values. Dividing the rest avoids the overflow that multiplying the count could
        // cause.
        if (!buffer.TryGet(&count) || count < 0 || count > buffer.GetBytesRemaining() / kLeastBytes<T>) return false;
        read.reserve(count);
        for (int i = 0; i < count; ++i) {
            if (!ReadSingle(buffer, value)) return false;
            read.push_back(value);
        }
    }
    values = std::move(read);
    return true;
}

// --- Both -----------------------------------------------------------------------------------------------

template <class T> void WriteDmValue(CUtlBuffer& buffer, const T& value) {
    if constexpr (kIsDmArray<T>)
        WriteArray(buffer, value);
    else
        buffer.IsText() ? WriteText(buffer, value) : WriteBytes(buffer, value);
}

// A single value may leave something behind it in the buffer, and this still returns true; whoever
// needs the end to be reached has to test for that.
template <class T> bool ReadDmValue(CUtlBuffer& buffer, T& value) {
    if constexpr (kIsDmArray<T>)
        return ReadArray(buffer, value);
    else
        return ReadSingle(buffer, value);
}

// The header only declares these templates, so each type of the table needs its functions created
// here, for the value and, except for AppendDmValue, for its array. A new row in DM_VALUE_TYPES
// gets them by itself.
#define FUNCTIONS(T, ...)                                                                                              \
    template void AppendDmValue(std::string&, const T&);                                                               \
    template void WriteDmValue(CUtlBuffer&, const T&);                                                                 \
    template void WriteDmValue(CUtlBuffer&, const CUtlVector<T>&);                                                     \
    template bool ReadDmValue(CUtlBuffer&, T&);                                                                        \
    template bool ReadDmValue(CUtlBuffer&, CUtlVector<T>&);
DM_VALUE_TYPES(FUNCTIONS)
