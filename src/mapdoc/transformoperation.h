#pragma once
// Moves, turns and scales what the user has selected.

#include "mathlib/angles.h"
#include "mathlib/kmatrix.h"
#include "mathlib/matrix.h"

struct TransformOperation_t {
    enum Kind { Move, Rotate, Scale } kind = Move;
    // Each selected thing, or connected piece of a mesh, in its own frame instead of all of them together.
    bool isLocal = false;
    bool alongNormals = false; // a local move pushes faces out by move.z, each in its own direction

    Vector move{};
    Vector axis{0, 0, 1}; // of the rotation
    float degrees = 0;
    Vector scale{1, 1, 1};
    matrix3x4_t frame{}; // whose axes these follow, unless it is local
    Vector center{};     // stays where it is, unless it is local

    matrix3x4_t GetMatrix() const;       // in the world, or in the frame of each thing
    int GetRequiredCapabilities() const; // MapTransformCapability_t
};

// The turn in a matrix that may also stretch, shear, flatten and mirror: what is left without it is symmetrical. So
// scaling alone turns nothing, along whatever axes.
matrix3x4_t ExtractRotation(const matrix3x4_t& matrix);
// How much longer each of the frame's axes becomes.
Vector ComputeStretch(const matrix3x4_t& matrix, const matrix3x4_t& frame);
matrix3x4_t AffinePart(const KMatrix& matrix); // without what projects

// What the matrix does in a frame, as it is seen in the world.
matrix3x4_t TransformInFrame(const matrix3x4_t& matrix, const matrix3x4_t& frame);
matrix3x4_t TransformAboutPoint(const matrix3x4_t& matrix, const Vector& point);
// Quarter turns are exact, so that nothing moves away from its place when it is turned again and again.
matrix3x4_t ExactPoseMatrix(const QAngle& angles, const Vector& origin);
// Takes what stood beside the old pose to the same place beside the new one.
matrix3x4_t ComputePoseDelta(const Vector& oldOrigin, const QAngle& oldAngles, const Vector& newOrigin,
                             const QAngle& newAngles);
// Along the plane's normal, to the other side of it.
matrix3x4_t GetMirrorMatrix(const Vector& planeNormal, float planeDistance);
// For TransformOperation_t::scale, while the user drags a side of a box: how much it grew along each axis, between
// 0.001 and 10000; 1 along those where it had no size.
Vector ComputeScaleFactors(const Vector& oldExtent, const Vector& newExtent);
