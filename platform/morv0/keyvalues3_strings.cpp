// Values of KeyValues3 as text for people and forms, and values out of such text. kv3text.h has the file's form.

#include "morv0/keyvalues3.h"
#include "morv0/parse.h"
#include "morv0/tokenizer.h"

#include <cinttypes>

// --- To text ------------------------------------------------------------------------------------------------

const char* KeyValues3::ToString(CBufferString* out, uint32_t flags) const {
    // Writes the value as text and returns it, or null if it has no text of its own and
    // KV3_TEXT_ALWAYS is not set. The cases are tried in order: own text, short packed arrays,
    // numbers, then a substitute in angle brackets.
    KV3BasicType type = GetType();
    bool hasOwnText = type == KV3BasicType::Bool || type == KV3BasicType::String;
    if (hasOwnText) {
        const char* text = type == KV3BasicType::String ? GetString() : m_bool ? "true" : "false";
        // Here `out` is left untouched and the result is the value's own text, good only as long
        // as that is. Appending rules this out, since the text has to be joined to what `out`
        // holds.
        if ((flags & KV3_TEXT_NO_COPY) && !(flags & KV3_TEXT_APPEND)) return text;
        if (!(flags & KV3_TEXT_APPEND)) out->clear();
        out->Append(text);
        return out->Get();
    }

    bool isPointer = type == KV3BasicType::UInt && m_specific == KV3SpecificType::Pointer;
    // Only packed arrays are written out, such as a colour as "255 128 0". A plain array gets the
    // substitute, however short.
    bool isShortArray = IsPacked() && m_packedCount <= 4;
    // Relies on the order of the enum from Null to Double. Null counts as having text, which is
    // empty.
    bool hasText = type >= KV3BasicType::Null && type <= KV3BasicType::Double && !isPointer;
    if (!(flags & KV3_TEXT_APPEND)) out->clear();
    if (isShortArray) {
        KeyValues3 scratch;
        for (int i = 0; i < m_packedCount; ++i) {
            if (i) out->Append(" ");
            // KV3_TEXT_APPEND keeps each element from clearing the ones before it.
            ReadArrayElement(i, scratch).ToString(out, KV3_TEXT_APPEND);
        }
        return out->Get();
    }
    if (hasText) {
        if (type == KV3BasicType::Int) out->AppendFormat("%" PRId64, m_int);
        if (type == KV3BasicType::UInt) out->AppendFormat("%" PRIu64, m_uint);
        // Six significant digits: 0.1234567 becomes 0.123457, so the text may not give back the
        // same number.
        if (type == KV3BasicType::Double) out->AppendFormat("%g", m_double);
        return out->Get();
    }

    if (!(flags & KV3_TEXT_NO_SUBSTITUTE)) {
        if (isPointer)
            out->Append("<pointer>");
        else if (type == KV3BasicType::BinaryBlob)
            out->AppendFormat("<binary blob: %u bytes>", unsigned(GetBinaryBlobSize()));
        else if (type == KV3BasicType::Array)
            out->AppendFormat("<array: %u elements>", unsigned(GetArrayElementCount()));
        else if (type == KV3BasicType::Table)
            out->AppendFormat("<table: %u members>", unsigned(GetMemberCount()));
        else
            out->AppendFormat("<unknown KV3 basic type '%s' (%d)>", GetBasicTypeName(type), int(type));
    }
    // Without KV3_TEXT_ALWAYS the result is null although a substitute may already stand in `out`.
    return flags & KV3_TEXT_ALWAYS ? out->Get() : nullptr;
}

namespace {

// Runs a function that writes into a CBufferString for a CUtlString.
template <class Write> auto WriteTo(CUtlString* out, Write write) {
    // The buffer starts with the present text, so that appending works, and is moved back at the
    // end. A pointer into it must not leave this function.
    CBufferString buffer(*out);
    auto result = write(&buffer);
    *out = std::string(std::move(buffer));
    return result;
}

} // namespace

const char* KeyValues3::ToUtlString(CUtlString* out, uint32_t flags) const {
    const char* text = nullptr;
    bool hasText = WriteTo(out, [&](CBufferString* buffer) {
        const char* result = ToString(buffer, flags);
        // A result outside the buffer is the value's own text, which outlives the buffer and can
        // be returned as it is. Otherwise the text is fetched from `out` once it has been moved
        // there.
        if (result && result != buffer->Get()) text = result;
        return result != nullptr;
    });
    // A null result leaves `out` empty, even with KV3_TEXT_APPEND, and drops any substitute.
    if (!hasText) out->clear();
    return text ? text : hasText ? out->Get() : nullptr;
}

// The helper value may end here because the text of a bool is a literal, also when it is returned
// without a copy.
const char* KeyValues3::BoolToUtlString(CUtlString* out, uint32_t flags) const {
    KeyValues3 value;
    value.SetBool(GetBool());
    return value.ToUtlString(out, flags);
}

const char* KeyValues3::FloatToUtlString(CUtlString* out) const {
    out->Format("%g", GetFloat());
    return out->Get();
}

const char* KeyValues3::IntToUtlString(CUtlString* out) const {
    // Printed as signed, an unsigned number above INT64_MAX would come out negative.
    if (GetType() == KV3BasicType::UInt)
        out->Format("%" PRIu64, GetUInt64());
    else
        out->Format("%" PRId64, GetInt64());
    return out->Get();
}

namespace {

template <class Element>
bool ArrayToString(const KeyValues3& array, int count, CBufferString* out, uint32_t flags, Element toString) {
    // Writes exactly `count` numbers and returns whether the array had that many. Elements 1 and 2
    // with count 3 give "1 2 0" and false; a longer array is cut, also with false. A value that is
    // no array gives only zeros.
    if (!(flags & KV3_TEXT_APPEND)) out->clear();
    KeyValues3 scratch;
    CUtlString text;
    for (int i = 0; i < count; ++i) {
        // No space goes before the first number, so appended numbers follow directly on what `out`
        // already holds.
        if (i) out->Append(" ");
        bool exists = i < array.GetArrayElementCount();
        out->Append(exists ? toString(array.ReadArrayElement(i, scratch), &text) : "0");
    }
    return array.GetArrayElementCount() == count;
}

} // namespace

bool KeyValues3::FloatArrayToString(int count, CBufferString* out, uint32_t flags) const {
    return ArrayToString(
        *this, count, out, flags, [](const KeyValues3& v, CUtlString* text) { return v.FloatToUtlString(text); });
}

bool KeyValues3::IntArrayToString(int count, CBufferString* out, uint32_t flags) const {
    return ArrayToString(
        *this, count, out, flags, [](const KeyValues3& v, CUtlString* text) { return v.IntToUtlString(text); });
}

bool KeyValues3::FloatArrayToString(int count, CUtlString* out, uint32_t flags) const {
    return WriteTo(out, [&](CBufferString* buffer) { return FloatArrayToString(count, buffer, flags); });
}

bool KeyValues3::IntArrayToString(int count, CUtlString* out, uint32_t flags) const {
    return WriteTo(out, [&](CBufferString* buffer) { return IntArrayToString(count, buffer, flags); });
}

const char* KeyValues3::GetMemberAsString(const CKV3MemberName& name, CBufferString* out, const char* defaultValue,
                                          uint32_t flags) const {
    // The default stands in only for a missing member. One that exists but has no text gives null.
    if (const KeyValues3* member = FindMember(name)) return member->ToString(out, flags);
    if (flags & KV3_TEXT_APPEND)
        out->Append(TextView(defaultValue));
    else if (flags & KV3_TEXT_NO_COPY)
        return defaultValue;
    else
        out->Set(TextView(defaultValue));
    return out->Get();
}

const char* KeyValues3::GetMemberAsUtlString(const CKV3MemberName& name, CUtlString* out, const char* defaultValue,
                                             uint32_t flags) const {
    if (const KeyValues3* member = FindMember(name)) return member->ToUtlString(out, flags);
    // Returns the caller's pointer and leaves `out` unchanged.
    if ((flags & KV3_TEXT_NO_COPY) && !(flags & KV3_TEXT_APPEND)) return defaultValue;
    if (!(flags & KV3_TEXT_APPEND)) out->clear();
    out->append(TextView(defaultValue));
    return out->Get();
}

// --- From text ----------------------------------------------------------------------------------------------

bool KeyValues3::SetBoolFromString(TextView text, IErrorListener* listener) {
    bool ok = true;
    // A text that can't be read still sets the value, to false; only the result tells the
    // difference.
    SetBool(K_StringToBool(text, false, &ok, PARSE_NUMBER, listener));
    return ok;
}

bool KeyValues3::SetIntFromString(TextView text, IErrorListener* listener) {
    bool ok = true;
    // An empty text and a lone "+" count as 0 and as success, without asking the parser.
    if (text.empty() || text == "+") {
        SetInt(0, KV3SpecificType::Int32);
    } else if (text.front() == '-') {
        SetInt(K_StringToInt64(text, 0, &ok, PARSE_NUMBER, listener));
    } else {
        // Reading without a sign covers the full 64 bits. 9223372036854775807 is stored as signed,
        // 9223372036854775808 as unsigned.
        uint64_t value = K_StringToUint64(text, 0, &ok, PARSE_NUMBER, listener);
        if (value > INT64_MAX)
            SetUInt(value);
        else
            SetInt(int64_t(value));
    }
    return ok;
}

bool KeyValues3::SetDoubleFromString(TextView text, IErrorListener* listener) {
    bool ok = true;
    double value;
    // Text for NaN or infinity is tried first and counts as success; the number parser sees only
    // the rest.
    if (!ParseNanInf(text, &value)) value = K_StringToFloat64(text, 0, &ok, PARSE_NUMBER, listener);
    SetDouble(value);
    return ok;
}

bool KeyValues3::SetFloatArrayFromString(int count, TextView text, IErrorListener* listener) {
    // The words are copied before the value is emptied, so the text may be the value's own string.
    std::vector<CUtlString> words = K_SplitString(text, " ");
    // Emptying first makes all elements new; SetArrayElementCount would otherwise keep old ones
    // with their types.
    SetToEmptyArray();
    SetArrayElementCount(count, KV3BasicType::Double, KV3SpecificType::Float32);
    for (int i = 0; i < std::min(count, int(words.size())); ++i)
        GetArrayElement(i)->SetDoubleFromString(words[i], listener);
    // Compares counts only. Words beyond `count` are ignored, and a word that is no number doesn't
    // change the result.
    return int(words.size()) == count;
}

bool KeyValues3::SetIntArrayFromString(int count, TextView text, IErrorListener* listener) {
    std::vector<CUtlString> words = K_SplitString(text, " ");
    SetToEmptyArray();
    // The type given here holds for elements without a word; for the others SetIntFromString
    // chooses it, which may be unsigned.
    SetArrayElementCount(count, KV3BasicType::Int, KV3SpecificType::Int32);
    for (int i = 0; i < std::min(count, int(words.size())); ++i)
        GetArrayElement(i)->SetIntFromString(words[i], listener);
    return int(words.size()) == count;
}
