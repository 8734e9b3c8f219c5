/*
 * Defines which types attributes can hold and what generic code needs to know about each. The enum
 * gives the stored numbers, and DM_VALUE_TYPES ties them to C++ types, from which DmValueType is
 * made for every row. DmRead and DmStorage then tell how a type is handed out and how it is kept,
 * which differ from the type itself only for a few. A new type needs its enum entries and a row in
 * the table, and the number ranges below must still fit.
 */
#pragma once
// The sixteen types of values that attributes hold, alone or as an array.

#include "common/dmetime.h"
#include "datamodel/handles.h"
#include "mathlib/color.h"
#include "mathlib/kmatrix.h"
#include "mathlib/quaternion.h"
#include "morv0/buffer.h"
#include "morv0/symbols.h"
#include "morv0/vector.h"

#include <type_traits>

// Documents store these numbers. An array's is that of its values plus 32.
enum class DmAttributeType_t : uint8_t {
    Unknown = 0,
    // The entries without a number count on from here, up to 16 for UInt8. One put in between
    // would shift those after it, and stored documents would be read with the wrong types.
    Element = 1,
    Int,
    Float,
    Bool,
    String,
    Binary,
    Time,
    Color,
    Vector2,
    Vector3,
    Vector4,
    QAngle,
    Quaternion,
    Matrix,
    UInt64,
    UInt8,
    // Must keep the order of the values above, since ArrayTypeOf only adds 32: Quaternion is 13
    // and QuaternionArray 45.
    ElementArray = 33,
    IntArray,
    FloatArray,
    BoolArray,
    StringArray,
    BinaryArray,
    TimeArray,
    ColorArray,
    Vector2Array,
    Vector3Array,
    Vector4Array,
    QAngleArray,
    QuaternionArray,
    MatrixArray,
    UInt64Array,
    UInt8Array,
};

// 0 and the gap from 17 to 32 are neither values nor arrays, so a number read from outside can be
// tested with these two.
constexpr bool IsValueType(DmAttributeType_t type) { return uint8_t(type) >= 1 && uint8_t(type) <= 16; }
constexpr bool IsArrayType(DmAttributeType_t type) { return uint8_t(type) >= 33 && uint8_t(type) <= 48; }
// Only for value types; an array type isn't noticed, and 35 would give 67, which is no type.
constexpr DmAttributeType_t ArrayTypeOf(DmAttributeType_t value) { return DmAttributeType_t(uint8_t(value) + 32); }
// Only for array types: Float, 3, would give -29, which is 227 as a uint8_t.
constexpr DmAttributeType_t ValueTypeOf(DmAttributeType_t array) { return DmAttributeType_t(uint8_t(array) - 32); }
constexpr bool RefersToElements(DmAttributeType_t type) {
    return type == DmAttributeType_t::Element || type == DmAttributeType_t::ElementArray;
}

// ROW(C++ type, number above, its name, how many floats it consists of, what a new value is)
#define DM_VALUE_TYPES(ROW)                                                                                            \
    ROW(DmElementHandle_t, Element, "element", 0, {})                                                                  \
    ROW(int32_t, Int, "int", 0, {})                                                                                    \
    ROW(float, Float, "float", 1, {})                                                                                  \
    ROW(bool, Bool, "bool", 0, {})                                                                                     \
    ROW(CUtlSymbolLarge, String, "string", 0, {})                                                                      \
    ROW(CUtlBinaryBlock, Binary, "binary", 0, {})                                                                      \
    ROW(DmeTime_t, Time, "time", 0, {})                                                                                \
    ROW(Color, Color, "color", 0, {.a = 255})                                                                          \
    ROW(Vector2D, Vector2, "vector2", 2, {})                                                                           \
    ROW(Vector, Vector3, "vector3", 3, {})                                                                             \
    ROW(Vector4D, Vector4, "vector4", 4, {})                                                                           \
    ROW(QAngle, QAngle, "qangle", 3, {})                                                                               \
    ROW(QuaternionStorage, Quaternion, "quaternion", 4, {})                                                            \
    ROW(KMatrix, Matrix, "matrix", 16, {})                                                                             \
    ROW(uint64_t, UInt64, "uint64", 0, {})                                                                             \
    ROW(uint8_t, UInt8, "uint8", 0, {})

// DmValueType<float>::type is DmAttributeType_t::Float, DmValueType<CUtlVector<float>>::type is FloatArray.
template <class T> struct DmValueType {
    // Depends on T so that it fails only when someone uses the template with a type that has no
    // row, and not when the header is read.
    static_assert(sizeof(T) == 0, "Attributes hold no values of this type: see DM_VALUE_TYPES");
};
// The default is the last argument and goes through __VA_ARGS__, so it may contain commas. It is
// put right behind the type: int32_t {} is 0, and a new Color has a = 255. The name must be a
// literal, since "float" "_array" is joined by the compiler. A floatCount of 0 means that the
// value isn't handled as a row of floats.
#define DM_VALUE_TYPE(T, Code, typeName, floats, ...)                                                                  \
    template <> struct DmValueType<T> {                                                                                \
        static constexpr DmAttributeType_t type = DmAttributeType_t::Code;                                             \
        static constexpr const char* name = typeName;                                                                  \
        static constexpr const char* arrayName = typeName "_array";                                                    \
        static constexpr int floatCount = floats;                                                                      \
        static T Default() { return T __VA_ARGS__; }                                                                   \
    };
DM_VALUE_TYPES(DM_VALUE_TYPE)
#undef DM_VALUE_TYPE
template <class T> struct DmValueType<CUtlVector<T>> {
    // Arrays have only this member. Name, floatCount and default must be taken from the type of
    // their values.
    static constexpr DmAttributeType_t type = ArrayTypeOf(DmValueType<T>::type);
};

// Numbers and the like are read as values; arrays and blocks of bytes where they are.
template <class T> struct DmReadType { using Type = T; };
// A reference avoids copying all the bytes, but it is good only while the block it refers to
// exists and stays in place.
template <> struct DmReadType<CUtlBinaryBlock> { using Type = const CUtlBinaryBlock&; };
template <class T> struct DmReadType<CUtlVector<T>> { using Type = const CUtlVector<T>&; };
// For results of functions that read attributes: DmRead<float> is float, DmRead<CUtlVector<float>>
// is a const reference.
template <class T> using DmRead = typename DmReadType<T>::Type;

// Where attributes keep their values: the value itself, and for references also which elements are accepted.
struct DmElementStorage_t {
    // Generic code can't treat this storage as the handle itself and has to go through this
    // member, unlike the array below, which is a CUtlVector by inheritance.
    DmElementHandle_t value;
    CUtlSymbolLarge elementType; // of this class or derived from it; null: any
};
struct DmElementArrayStorage_t : CUtlVector<DmElementHandle_t> {
    // One for the whole array, with the same meaning as in DmElementStorage_t.
    CUtlSymbolLarge elementType;
};
// Every type is its own storage except the two that refer to elements, which are specialized
// below.
template <class T> struct DmStorageType { using Type = T; };
template <> struct DmStorageType<DmElementHandle_t> { using Type = DmElementStorage_t; };
template <> struct DmStorageType<CUtlVector<DmElementHandle_t>> { using Type = DmElementArrayStorage_t; };
// DmStorage<int32_t> is int32_t, while DmStorage<DmElementHandle_t> is DmElementStorage_t.
template <class T> using DmStorage = typename DmStorageType<T>::Type;
