#pragma once
// What tools can have a running graph show, and what it hands to them.
//
//     if (IAnimationDebugRenderer* renderer = context.m_pVisualization->GetRenderer(g_FootLockVisualizer, 1))
//         renderer->DrawLine(hip, foot, kDebugColors[0], "leg");

#include "animgraph/debugrenderer.h"
#include "animgraph/ids.h"
#include "morv0/keyvalues3.h"
#include "morv0/refcount.h"

struct CAnimationGraphVisualizerInfo {
    static constexpr int32_t kAllKeys = -1;

    const char* m_pszName;                     // for users
    std::span<const int32_t> m_Keys;           // what of it is shown
    const EnumInfo* m_pSubVisualizations = {}; // its parts, when it has any

    bool HasKey(int32_t key) const { return std::ranges::count(m_Keys, key) > 0; }
};
extern const CAnimationGraphVisualizerInfo g_SolveIKChainVisualizer, g_FootLockVisualizer;

// All there are, in the order for users.
std::span<const CAnimationGraphVisualizerInfo* const> GetAnimationGraphVisualizers();

// Each running graph has one. It takes every drawing and keeps none: the list is for tools that fill it themselves.
class CAnimationGraphVisualizationManager final : public CRefMT, public IAnimationDebugRenderer {
public:
    CAnimationGraphVisualizationManager() { m_Primitives.SetToEmptyArray(); }

    // Null when nobody wants to see that.
    IAnimationDebugRenderer* GetRenderer(const CAnimationGraphVisualizerInfo& info, int32_t key) {
        return info.HasKey(CAnimationGraphVisualizerInfo::kAllKeys) || info.HasKey(key) ? this : nullptr;
    }

    KeyValues3& GetPrimitives() { return m_Primitives; } // debug/primitives.h
    void ClearPrimitives() {
        if (m_Primitives.GetArrayElementCount() > 0) m_Primitives.SetToEmptyArray();
    }

    void DrawLine(const Vector&, const Vector&, Color, const CUtlString&) override {}
    void DrawSphere(const Vector&, float, Color, const CUtlString&) override {}
    void DrawAxis(const CTransform&, float, const CUtlString&) override {}
    void DrawBox(const Vector&, const Quaternion&, const Vector&, Color, const CUtlString&) override {}
    void DrawArc(const Vector&, const Vector&, const Vector&, float, float, Color, const CUtlString&) override {}
    void PushTransform(const CTransform& transform) override { m_Transforms.push_back(transform); }
    void PopTransform() override {
        if (!m_Transforms.empty()) m_Transforms.pop_back();
    }
    std::span<const CTransform> GetTransforms() const { return m_Transforms; } // each as it was pushed

    CAnimNodePath m_NodePath; // of the node that is being updated

private:
    KeyValues3 m_Primitives;
    std::vector<CTransform> m_Transforms;
};
