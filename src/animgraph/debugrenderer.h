#pragma once
// Shows what the graph computes: chains of bones, feet, targets. Whoever draws does nothing without a renderer.

#include "mathlib/color.h"
#include "mathlib/transform.h"
#include "morv0/strings.h"

class IAnimationDebugRenderer {
public:
    virtual void DrawLine(const Vector& from, const Vector& to, Color color, const CUtlString& label) = 0;
    virtual void DrawSphere(const Vector& center, float radius, Color color, const CUtlString& label) = 0;
    virtual void DrawAxis(const CTransform& transform, float size, const CUtlString& label) = 0;
    virtual void DrawBox(const Vector& center, const Quaternion& orientation, const Vector& size, Color color,
                         const CUtlString& label) = 0;
    virtual void DrawArc(const Vector& center, const Vector& startDirection, const Vector& axis, float radians,
                         float radius, Color color, const CUtlString& label) = 0;
    // What is drawn until the pop is seen through the transform.
    virtual void PushTransform(const CTransform& transform) = 0;
    virtual void PopTransform() = 0;

protected:
    ~IAnimationDebugRenderer() = default;
};

// For things that have to be told apart, in this order.
inline constexpr Color kDebugColors[] = {{0, 255, 0, 255},
                                         {255, 255, 0, 255},
                                         {255, 128, 0, 255},
                                         {0, 255, 255, 255},
                                         {128, 0, 128, 255},
                                         {255, 255, 255, 255}};
