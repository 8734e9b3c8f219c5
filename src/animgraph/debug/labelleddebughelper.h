#pragma once
// Draws what the animation runtime computes into the host's scene, with labels. Console variables that begin with
// labelled_debug_helper_ say what is seen.

#include "animgraph/debug/debugrenderer.h"

#include <mutex>
#include <vector>

class IDebugVisualizer;

// Any thread may draw; each has transforms of its own. Only the last one that was pushed counts.
class CLabelledDebugHelper final : public IAnimationDebugRenderer {
public:
    static CLabelledDebugHelper* GetInstance(); // null: the host draws nothing
    explicit CLabelledDebugHelper(IDebugVisualizer& visualizer) : m_Visualizer(visualizer) {}

    void DrawLine(const Vector& from, const Vector& to, Color color, const CUtlString& label) override;
    void DrawSphere(const Vector& center, float radius, Color color, const CUtlString& label) override;
    void DrawAxis(const CTransform& transform, float size, const CUtlString& label) override;
    void DrawBox(const Vector& center, const Quaternion& orientation, const Vector& size, Color color,
                 const CUtlString& label) override;
    void DrawArc(const Vector& center, const Vector& startDirection, const Vector& axis, float radians, float radius,
                 Color color, const CUtlString& label) override;
    void DrawText(const Vector& position, Color color, const CUtlString& label);
    void PushTransform(const CTransform& transform) override;
    void PopTransform() override;

private:
    void DrawLabel(const Vector& position, Color color, const CUtlString& label);

    IDebugVisualizer& m_Visualizer;
    std::recursive_mutex m_Mutex;
};
