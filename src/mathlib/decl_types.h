#pragma once
// Include this where declared classes have vectors, angles, rotations or matrices as members.

#include "mathlib/kmatrix.h"
#include "mathlib/transform.h"
#include "schemalib/type.h"

FLOATS_TYPE(Vector, 3)
FLOATS_TYPE(Vector2D, 2)
FLOATS_TYPE(Vector4D, 4)
FLOATS_TYPE(QAngle, 3)
FLOATS_TYPE(RadianEulerAngles, 3)
FLOATS_TYPE(Quaternion, 4)
FLOATS_TYPE(QuaternionStorage, 4)
FLOATS_TYPE(matrix3x4_t, 12)
FLOATS_TYPE(KMatrix, 16)
FLOATS_TYPE(CTransform, 8, kStoredAsTransform)
