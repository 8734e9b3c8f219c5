#pragma once
// Shows what the graph computes: chains of bones, feet, targets. Whoever draws does nothing without a renderer.

#include "mathlib/color.h"
#include "mathlib/transform.h"
#include "morv0/strings.h"

#include <algorithm>
#include <span>

class KeyValues3;
struct EnumInfo;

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

// Something that a graph can show.
struct CAnimationGraphVisualizerInfo {
    static constexpr int32_t kAllKeys = -1;

    const char* m_pszName;                     // for users
    std::span<const int32_t> m_Keys;           // what of it is shown
    const EnumInfo* m_pSubVisualizations = {}; // its parts, when it has any

    bool HasKey(int32_t key) const { return std::ranges::count(m_Keys, key) > 0; }
};

// What a graph draws, and tools with it.
class IAnimationGraphVisualizationManager : public IAnimationDebugRenderer {
public:
    virtual KeyValues3& GetPrimitives() = 0; // debug/primitives.h; only tools fill the list
    // A text. The first two vectors don't matter.
    virtual void AddPrimitiveAt(const Vector&, const Vector&, const Vector& position, Color color,
                                const CUtlString& label) = 0;
    virtual void AddText(const Vector& position, Color color, const CUtlString& label) = 0;
    virtual void AddAxis(const CTransform& transform, float size, const CUtlString& label) = 0;
    virtual void AddAxisAt(const Vector& position, const Quaternion& orientation, float size,
                           const CUtlString& label) = 0;
    virtual void ClearPrimitives() = 0;
    // Null when nobody wants to see that.
    virtual IAnimationDebugRenderer* GetRenderer(const CAnimationGraphVisualizerInfo& info, int32_t key) = 0;
    virtual std::span<const CAnimationGraphVisualizerInfo* const> GetVisualizers() const = 0; // all there are

protected:
    ~IAnimationGraphVisualizationManager() = default;
};

// For things that have to be told apart, in this order.
inline constexpr Color kDebugColors[] = {{0, 255, 0, 255},
                                         {255, 255, 0, 255},
                                         {255, 128, 0, 255},
                                         {0, 255, 255, 255},
                                         {128, 0, 128, 255},
                                         {255, 255, 255, 255}};
