/*
 * Connects type numbers known only at run time with C++ types, and holds the operations on values
 * that are chosen by type. WithDmType turns a number into a type, with which a caller can then use
 * the templates for storing, testing and converting. Most of this is expanded from two tables,
 * DM_VALUE_TYPES and DM_CONVERSIONS, so types and conversions are added there.
 */
#pragma once
// Values of the sixteen types and arrays of them: stored as text or bytes, converted, checked.

#include "datamodel/valuetypes.h"

#include <type_traits>
#include <utility>

// --- By type number -------------------------------------------------------------------------------------

// Calls `use(std::type_identity<T>())` with the C++ type of a value or an array. The type must be one of the 32.
template <class Use> decltype(auto) WithDmType(DmAttributeType_t type, Use&& use) {
    // The return type is deduced from all the cases together, so `use` must return the same type
    // for each T.
    switch (type) {
// Every row makes two cases: Float is 3 for float and 35 for CUtlVector<float>.
#define CASE(T, Code, ...)                                                                                             \
    case DmAttributeType_t::Code: return use(std::type_identity<T>());                                                 \
    case ArrayTypeOf(DmAttributeType_t::Code): return use(std::type_identity<CUtlVector<T>>());
        DM_VALUE_TYPES(CASE)
#undef CASE
    case DmAttributeType_t::Unknown: break;
    }
    // Unknown and numbers without a case end up here, which is undefined behaviour. Numbers from a
    // document need IsValueType or IsArrayType first.
    __builtin_unreachable();
}

template <class T> constexpr bool kIsDmArray = IsArrayType(DmValueType<T>::type);
// An array's values may be wrapped: bools are.
template <class Array> struct DmArrayValue;
template <class T> struct DmArrayValue<CUtlVector<T>> { using Type = T; };

// --- Text and bytes -------------------------------------------------------------------------------------

// As the buffer is. Reading fails, and leaves the value as it is, where there is none; an array reads a text to its
// end.
template <class T> void WriteDmValue(CUtlBuffer& buffer, const T& value);
// Created in values.cpp for the types of the table and their arrays; a call with another type
// compiles but doesn't link.
template <class T> bool ReadDmValue(CUtlBuffer& buffer, T& value);
// The text of a single value, at the end of others.
template <class T> void AppendDmValue(std::string& text, const T& value);

// Types whose text starts and ends with a line break. WriteArray separates them differently for
// that reason, so this must agree with AppendDmValue.
template <class T> constexpr bool kIsMultiLineText = std::is_same_v<T, CUtlBinaryBlock> || std::is_same_v<T, KMatrix>;

// --- Tests ----------------------------------------------------------------------------------------------

template <class T> bool IsDmValueFinite(const T& value) {
    if constexpr (kIsDmArray<T>) {
        // The value type is named explicitly because v may be a wrapper, from which it couldn't be
        // deduced. An empty array is finite.
        return std::ranges::all_of(value,
                                   [](const auto& v) { return IsDmValueFinite<typename DmArrayValue<T>::Type>(v); });
    } else {
        // Relies on the type being nothing but floatCount floats in a row. With a floatCount of 0
        // the range is empty and the result true, without reading anything.
        const auto* floats = reinterpret_cast<const float*>(&value);
        return std::all_of(floats, floats + DmValueType<T>::floatCount, [](float f) { return std::isfinite(f); });
    }
}

// --- Conversions ----------------------------------------------------------------------------------------

template <class To, class From> struct DmConversion { static constexpr bool exists = false; };
// Other pairs have exists = false and no Get, so generic code must test exists with if constexpr
// before it calls Get.
template <class T> struct DmConversion<T, T> {
    static constexpr bool exists = true;
    // Hands back the same object without a copy, so the result lives only as long as `from`. The
    // real conversions return a new value.
    static const T& Get(const T& from) { return from; }
};

// ROW(from type, to type, expression of `from`). An integer becomes a time as ticks but a float as
// seconds: 15000 and 1.5 are the same time. True becomes one second. Comparing a float with < and
// > makes NaN false, where != 0 would make it true.
#define DM_CONVERSIONS(ROW)                                                                                            \
    ROW(int32_t, float, float(from))                                                                                   \
    ROW(int32_t, bool, from != 0)                                                                                      \
    ROW(int32_t, DmeTime_t, DmeTime_t{from})                                                                           \
    ROW(float, int32_t, TruncateTo<int32_t>(from))                                                                     \
    ROW(float, bool, from<0 || from> 0)                                                                                \
    ROW(float, DmeTime_t, DmeTime_t::FromSeconds(from))                                                                \
    ROW(bool, int32_t, from)                                                                                           \
    ROW(bool, float, from)                                                                                             \
    ROW(bool, DmeTime_t, DmeTime_t::FromSeconds(float(from)))                                                          \
    ROW(DmeTime_t, int32_t, from.m_nTicks)                                                                             \
    ROW(DmeTime_t, float, float(from.m_nTicks) * 0.0001f)                                                              \
    ROW(DmeTime_t, bool, from.m_nTicks != 0)                                                                           \
    ROW(QAngle, QuaternionStorage, AngleQuaternion(from))                                                              \
    ROW(QuaternionStorage, QAngle, QuaternionAngles(from))

// The table names the source first, DmConversion the target: the first row becomes
// DmConversion<float, int32_t>. An expression with a comma outside parentheses would be split into
// two arguments.
#define DM_CONVERSION(From, To, expression)                                                                            \
    template <> struct DmConversion<To, From> {                                                                        \
        static constexpr bool exists = true;                                                                           \
        static To Get(const From& from) { return expression; }                                                         \
    };
DM_CONVERSIONS(DM_CONVERSION)
#undef DM_CONVERSION
