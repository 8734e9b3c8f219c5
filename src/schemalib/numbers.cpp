/*
 * Converts numbers between C++ types and KV3 values. Reading picks a path by the value's basic
 * type: stored integers and doubles go through Narrow, which converts and then checks whether the
 * number survived, while strings are parsed. Problems with a stored number go to the listener, and
 * a number is returned all the same. Writing keeps only two integer widths, so smaller integers
 * are widened.
 */
#include "schemalib/numbers.h"

namespace {

template <class Stored, class T> T Narrow(Stored stored, IErrorListener& listener) {
    T result;
    bool exact = true;
    if constexpr (std::is_floating_point_v<T>) {
        // 16777217 becomes 16777216 as a float; turned back into an integer it differs, so it is
        // reported.
        result = T(stored);
        // A fraction may have more digits than a float holds; that much is expected.
        if constexpr (std::is_integral_v<Stored>) exact = TruncateTo<Stored>(result) == stored;
    } else if constexpr (std::is_floating_point_v<Stored>) {
        // 2.5 becomes 2, and 2.0 differs from 2.5. NaN equals nothing, so it is reported whatever
        // the result.
        result = TruncateTo<T>(stored);
        exact = double(result) == stored;
    } else {
        result = T(stored);
        // std::cmp_equal compares the true values: -1 read as uint64_t becomes
        // 18446744073709551615, which a plain == would take for equal. 300 read as uint8_t gives
        // 44 and is reported.
        exact = std::cmp_equal(result, stored);
    }
    if (!exact)
        K_StringParseError(&listener,
                           "Cast of %s loses value information (returning %s)\n",
                           NumberToString(stored).c_str(),
                           NumberToString(result).c_str());
    return result;
}

} // namespace

template <class T> T NumberFromValue(const KeyValues3& value, IErrorListener& listener, uint32_t options) {
    switch (value.GetType()) {
    case KV3BasicType::Null: return 0;
    case KV3BasicType::Bool: return value.GetBool();
    case KV3BasicType::Int: return Narrow<int64_t, T>(value.GetInt64(), listener);
    case KV3BasicType::UInt:
        if (value.GetSpecificType() != KV3SpecificType::Pointer)
            return Narrow<uint64_t, T>(value.GetUInt64(), listener);
        K_StringParseError(&listener, "Pointers cannot be used as numeric values");
        return 0;
    case KV3BasicType::Double: return Narrow<double, T>(value.GetDouble(), listener);
    case KV3BasicType::String: return StringToNumber<T>()(value.GetString(), 0, nullptr, options, &listener);
    default:
        K_StringParseError(&listener,
                           "Unsupported KV3 basic type '%s' (%d)!",
                           KeyValues3::GetBasicTypeName(value.GetType()),
                           int(value.GetType()));
        return 0;
    }
}

template <class T> void NumberToValue(T number, KeyValues3& value) {
    if constexpr (std::is_same_v<T, float>)
        value.SetFloat(number);
    else if constexpr (std::is_same_v<T, double>)
        value.SetDouble(number);
    else if constexpr (std::is_signed_v<T>)
        value.SetInt(number, sizeof(T) == 8 ? KV3SpecificType::Int64 : KV3SpecificType::Int32);
    else
        value.SetUInt(number, sizeof(T) == 8 ? KV3SpecificType::UInt64 : KV3SpecificType::UInt32);
}

// The templates are defined only here, so a type missing from this list compiles elsewhere but
// doesn't link.
#define NUMBER(T)                                                                                                      \
    template T NumberFromValue<T>(const KeyValues3&, IErrorListener&, uint32_t);                                       \
    template void NumberToValue<T>(T, KeyValues3&);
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
#undef NUMBER
