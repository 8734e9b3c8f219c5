/*
 * Lists what a graph can show and passes the manager's drawing calls on to the renderer that the
 * process shares. The infos are constant data that live as long as the program, so the spans and
 * pointers given out stay valid. Each drawing method goes through Draw, which looks the renderer
 * up anew and drops the call when there is none.
 */
#include "animgraph/debug/visualization.h"

#include "animgraph/debug/labelleddebughelper.h"
#include "animgraph/footlock/footlocknode.h"

// HasKey compares exact numbers, so kAllKeys is no wildcard there: with this list it is true for
// -1 and false for 0.
static constexpr int32_t kEverything[] = {CAnimationGraphVisualizerInfo::kAllKeys};
// Only the keys in this list count for HasKey, whatever else the enum contains.
static constexpr int32_t kFootLockKeys[] = {int32_t(FootLockSubVisualization::FOOTLOCKSUBVISUALIZATION_IKSolve)};

// With constinit the value is there before any constructor of a global runs, so other globals may
// use it at startup.
constinit const CAnimationGraphVisualizerInfo g_SolveIKChainVisualizer{"Solve IK Chain", kEverything};
constinit const CAnimationGraphVisualizerInfo g_FootLockVisualizer{
    "Foot Locking", kFootLockKeys, &enumInfo_FootLockSubVisualization};

std::span<const CAnimationGraphVisualizerInfo* const> GetAnimationGraphVisualizers() {
    // Static because the returned span only points to the array. An info that isn't entered here
    // isn't found by those who go through the list.
    static constexpr const CAnimationGraphVisualizerInfo* all[] = {&g_SolveIKChainVisualizer, &g_FootLockVisualizer};
    return all;
}

// --- Drawing --------------------------------------------------------------------------------------------

template <class... Parameters, class... Arguments>
static void Draw(void (IAnimationDebugRenderer::*shape)(Parameters...), const Arguments&... arguments) {
    // The renderer isn't kept between calls, as it can be withdrawn along with the host. The
    // method's parameters and the arguments are deduced separately, so their types may differ as
    // long as they convert.
    if (IAnimationDebugRenderer* host = GetSharedDebugRenderer()) (host->*shape)(arguments...);
}

void CAnimationGraphVisualizationManager::DrawLine(const Vector& from, const Vector& to, Color color,
                                                   const CUtlString& label) {
    Draw(&IAnimationDebugRenderer::DrawLine, from, to, color, label);
}
void CAnimationGraphVisualizationManager::DrawSphere(const Vector& center, float radius, Color color,
                                                     const CUtlString& label) {
    Draw(&IAnimationDebugRenderer::DrawSphere, center, radius, color, label);
}
void CAnimationGraphVisualizationManager::DrawAxis(const CTransform& transform, float size, const CUtlString& label) {
    Draw(&IAnimationDebugRenderer::DrawAxis, transform, size, label);
}
void CAnimationGraphVisualizationManager::DrawBox(const Vector& center, const Quaternion& orientation,
                                                  const Vector& size, Color color, const CUtlString& label) {
    Draw(&IAnimationDebugRenderer::DrawBox, center, orientation, size, color, label);
}
void CAnimationGraphVisualizationManager::DrawArc(const Vector& center, const Vector& startDirection,
                                                  const Vector& axis, float radians, float radius, Color color,
                                                  const CUtlString& label) {
    Draw(&IAnimationDebugRenderer::DrawArc, center, startDirection, axis, radians, radius, color, label);
}
void CAnimationGraphVisualizationManager::AddText(const Vector& position, Color color, const CUtlString& label) {
    // A line from a point to itself: CLabelledDebugHelper draws the label and then stops.
    DrawLine(position, position, color, label);
}
void CAnimationGraphVisualizationManager::PushTransform(const CTransform& transform) {
    // The push and its pop look the renderer up separately. CLabelledDebugHelper ignores a pop on
    // an empty stack, so one whose push was dropped does nothing there.
    Draw(&IAnimationDebugRenderer::PushTransform, transform);
}
void CAnimationGraphVisualizationManager::PopTransform() { Draw(&IAnimationDebugRenderer::PopTransform); }
