#pragma once
// Draws what the animation runtime computes into the host's scene, with labels. Console variables that begin with
// labelled_debug_helper_ say what is seen.
//
// All modules of a process draw through the same object (iface/sharedobjects.h), which may be another module's.

#include "animgraph/debug/debugrenderer.h"

#include <mutex>
#include <vector>

IAnimationDebugRenderer* GetSharedDebugRenderer(); // null: nobody draws anything
void WithdrawSharedDebugRenderer();                // ours, while the host is still there

// Any thread may draw; each has transforms of its own. Only the last one that was pushed counts.
class CLabelledDebugHelper final : public IAnimationDebugRenderer {
public:
    void DrawLine(const Vector& from, const Vector& to, Color color, const CUtlString& label) override;
    void DrawSphere(const Vector& center, float radius, Color color, const CUtlString& label) override;
    void DrawAxis(const CTransform& transform, float size, const CUtlString& label) override;
    void DrawBox(const Vector& center, const Quaternion& orientation, const Vector& size, Color color,
                 const CUtlString& label) override;
    void DrawArc(const Vector& center, const Vector& startDirection, const Vector& axis, float radians, float radius,
                 Color color, const CUtlString& label) override;
    void PushTransform(const CTransform& transform) override;
    void PopTransform() override;

private:
    void DrawLabel(const Vector& position, Color color, const CUtlString& label);

    std::recursive_mutex m_Mutex;
};
