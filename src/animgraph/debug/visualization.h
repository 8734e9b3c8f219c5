#pragma once
// What tools can have a running graph show, and what it hands to them.
//
//     if (IAnimationDebugRenderer* renderer = context.m_pVisualization->GetRenderer(g_FootLockVisualizer, 1))
//         renderer->DrawLine(hip, foot, kDebugColors[0], "leg");

#include "animgraph/debug/debugrenderer.h"
#include "animgraph/ids.h"
#include "morv0/keyvalues3.h"
#include "morv0/refcount.h"

extern const CAnimationGraphVisualizerInfo g_SolveIKChainVisualizer, g_FootLockVisualizer;

// All there are, in the order for users.
std::span<const CAnimationGraphVisualizerInfo* const> GetAnimationGraphVisualizers();

// Each running graph has one. It shows each shape at once where the host draws (debug/labelleddebughelper.h), and keeps
// none.
class CAnimationGraphVisualizationManager final : public CRefMT, public IAnimationGraphVisualizationManager {
public:
    CAnimationGraphVisualizationManager() { m_Primitives.SetToEmptyArray(); }

    KeyValues3& GetPrimitives() override { return m_Primitives; }
    void ClearPrimitives() override {
        if (m_Primitives.GetArrayElementCount() > 0) m_Primitives.SetToEmptyArray();
    }
    IAnimationDebugRenderer* GetRenderer(const CAnimationGraphVisualizerInfo& info, int32_t key) override {
        return info.HasKey(CAnimationGraphVisualizerInfo::kAllKeys) || info.HasKey(key) ? this : nullptr;
    }
    std::span<const CAnimationGraphVisualizerInfo* const> GetVisualizers() const override {
        return GetAnimationGraphVisualizers();
    }

    void DrawLine(const Vector& from, const Vector& to, Color color, const CUtlString& label) override;
    void DrawSphere(const Vector& center, float radius, Color color, const CUtlString& label) override;
    void DrawAxis(const CTransform& transform, float size, const CUtlString& label) override;
    void DrawBox(const Vector& center, const Quaternion& orientation, const Vector& size, Color color,
                 const CUtlString& label) override;
    void DrawArc(const Vector& center, const Vector& startDirection, const Vector& axis, float radians, float radius,
                 Color color, const CUtlString& label) override;
    void PushTransform(const CTransform& transform) override;
    void PopTransform() override;
    void AddPrimitiveAt(const Vector&, const Vector&, const Vector& position, Color color,
                        const CUtlString& label) override {
        AddText(position, color, label);
    }
    void AddText(const Vector& position, Color color, const CUtlString& label) override;
    void AddAxis(const CTransform& transform, float size, const CUtlString& label) override {
        DrawAxis(transform, size, label);
    }
    void AddAxisAt(const Vector& position, const Quaternion& orientation, float size,
                   const CUtlString& label) override {
        DrawAxis({position, 1, orientation}, size, label);
    }

    CAnimNodePath m_NodePath; // of the node that is being updated, or whose part of the pose is made

private:
    KeyValues3 m_Primitives;
};
