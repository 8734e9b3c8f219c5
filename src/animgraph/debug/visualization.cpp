#include "animgraph/visualization.h"

#include "animgraph/footlock/footlocknode.h"

static constexpr int32_t kEverything[] = {CAnimationGraphVisualizerInfo::kAllKeys};
static constexpr int32_t kFootLockKeys[] = {int32_t(FootLockSubVisualization::FOOTLOCKSUBVISUALIZATION_IKSolve)};

constinit const CAnimationGraphVisualizerInfo g_SolveIKChainVisualizer{"Solve IK Chain", kEverything};
constinit const CAnimationGraphVisualizerInfo g_FootLockVisualizer{
    "Foot Locking", kFootLockKeys, &enumInfo_FootLockSubVisualization};

std::span<const CAnimationGraphVisualizerInfo* const> GetAnimationGraphVisualizers() {
    static constexpr const CAnimationGraphVisualizerInfo* all[] = {&g_SolveIKChainVisualizer, &g_FootLockVisualizer};
    return all;
}
