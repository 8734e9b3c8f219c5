#pragma once
// The values of element attributes in text and in binary buffers.
//
// SerializeValue writes and is false when the buffer has an error. UnserializeValue reads and is false when the buffer
// holds something else; what was read before is in the value then.

#include "common/dmetime.h"
#include "mathlib/angles.h"
#include "mathlib/color.h"
#include "mathlib/kmatrix.h"
#include "mathlib/quaternion.h"
#include "mathlib/vector.h"
#include "morv0/buffer.h"

#include <cmath>
#include <span>

#define SERIALIZED_TYPE(T)                                                                                             \
    bool SerializeValue(CUtlBuffer& buffer, const T& value);                                                           \
    bool UnserializeValue(CUtlBuffer& buffer, T& value);
SERIALIZED_TYPE(bool)
SERIALIZED_TYPE(uint8_t)
SERIALIZED_TYPE(int32_t)
SERIALIZED_TYPE(uint64_t)
SERIALIZED_TYPE(float)
SERIALIZED_TYPE(CUtlString)
SERIALIZED_TYPE(CUtlBinaryBlock)
SERIALIZED_TYPE(DmeTime_t)
SERIALIZED_TYPE(Color)
SERIALIZED_TYPE(Vector2D)
SERIALIZED_TYPE(Vector)
SERIALIZED_TYPE(Vector4D)
SERIALIZED_TYPE(QAngle)
SERIALIZED_TYPE(Quaternion)
SERIALIZED_TYPE(KMatrix)
#undef SERIALIZED_TYPE

// "1.5 2 0.1000000015": at most ten decimals.
void PutFloats(CUtlBuffer& buffer, std::span<const float> values);

// How texts are delimited, and what stands between the elements of arrays, until the calling thread sets them back to
// null. Threads don't see each other's settings, so several files can be written side by side.
void SetSerializationDelimiter(const CUtlCharConversion* conversion);
void SetSerializationArrayDelimiter(const char* delimiter);
const char* GetSerializationArrayDelimiter();

// What reading does to a quaternion. One of unit length stays as it is, so that a file that is read and written is the
// same one. A zero one becomes the identity.
Quaternion WithUnitLength(const Quaternion& value);

// Neither infinite nor not a number.
inline bool IsFiniteValue(float v) { return std::isfinite(v); }
inline bool IsFiniteValue(const Vector2D& v) { return std::isfinite(v.x) && std::isfinite(v.y); }
inline bool IsFiniteValue(const Vector4D& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z) && std::isfinite(v.w);
}
