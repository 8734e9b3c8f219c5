#pragma once
// The fourteen types of values that logs record.

#include "datamodel/valuetypes.h"

// How a log's value runs from one key to the next.
enum class LogInterpolation_t {
    Held,    // the earlier key's value
    Blended, // from one to the other
    Curved,  // the same, but along the keys' curve types where the log has a curve info
};

// ROW(C++ type, its word in class names, its name in the names of elements, how many components have bookmarks of their
// own, how far apart values still count as equal, how it runs between keys). The tolerance is a distance, of
// quaternions an angle in degrees.
#define LOG_VALUE_TYPES(ROW)                                                                                           \
    ROW(int32_t, Int, "int", 1, 0, Held)                                                                               \
    ROW(float, Float, "float", 1, 0, Curved)                                                                           \
    ROW(bool, Bool, "bool", 1, 0, Held)                                                                                \
    ROW(CUtlSymbolLarge, String, "string", 1, 0, Held)                                                                 \
    ROW(DmeTime_t, Time, "time", 1, 0, Blended)                                                                        \
    ROW(Color, Color, "color", 1, 0, Blended)                                                                          \
    ROW(Vector2D, Vector2, "vector2", 2, 0, Blended)                                                                   \
    ROW(Vector, Vector3, "vector3", 3, 0.01f, Curved)                                                                  \
    ROW(Vector4D, Vector4, "vector4", 4, 0, Held)                                                                      \
    ROW(QAngle, QAngle, "qangle", 1, 0.01f, Blended)                                                                   \
    ROW(QuaternionStorage, Quaternion, "quaternion", 3, 0.01f, Curved)                                                 \
    ROW(KMatrix, KMatrix, "kmatrix", 1, 0, Held)                                                                       \
    ROW(uint64_t, Uint64, "uint64", 1, 0, Held)                                                                        \
    ROW(uint8_t, Uint8, "uint8", 1, 0, Held)

template <class T> struct LogValueType;
#define LOG_VALUE_TYPE(T, Word, typeName, bookmarks, keyTolerance, between)                                            \
    template <> struct LogValueType<T> {                                                                               \
        static constexpr const char* logClass = "CDme" #Word "Log";                                                    \
        static constexpr const char* layerClass = "CDme" #Word "LogLayer";                                             \
        static constexpr const char* curveInfoClass = "CDme" #Word "CurveInfo";                                        \
        static constexpr const char* elementName = typeName " log"; /* of new logs and layers */                       \
        static constexpr int bookmarkComponents = bookmarks;                                                           \
        static constexpr float tolerance = keyTolerance;                                                               \
        static constexpr LogInterpolation_t interpolation = LogInterpolation_t::between;                               \
    };
LOG_VALUE_TYPES(LOG_VALUE_TYPE)
#undef LOG_VALUE_TYPE

template <class T> inline constexpr bool kIsBlended = LogValueType<T>::interpolation != LogInterpolation_t::Held;
template <class T> inline constexpr bool kIsCurved = LogValueType<T>::interpolation == LogInterpolation_t::Curved;
