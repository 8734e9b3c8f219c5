#include "modelload/footmotions.h"

#include "modeldoc/animation/animation.h"
#include "modeldoc/constraints/feet.h"
#include "modeldoc/constraints/footcycles.h"
#include "modeldoc/modeldoc.h"
#include "modelload/markup/animationwork.h"

#include <algorithm>
#include <cmath>

namespace {

// What a foot does from one stance to the next, in frames. In a loop, they may lie beyond its end.
struct Step_t {
    int stance = 0, lift = 0, off = 0, strike = 0, land = 0, nextStance = 0;
};

struct FootPath {
    std::vector<Vector> ball{}, heel{}; // in the world that the character walks through
    std::vector<PositionAndYaw_t> root{};
    int last = 0; // frame
    bool isLoop = false;

    // Beyond the end, a loop goes on from where it has come to.
    PositionAndYaw_t GetRoot(int frame) const {
        return frame <= last ? root[frame] : ConcatPositionYaw(root[last], root[frame - last]);
    }
    Vector Get(const std::vector<Vector>& path, int frame) const {
        return frame <= last ? path[frame] : root[last].TransformPoint(path[frame - last]);
    }
};

FootPath GetFootPath(const CFootDefinition& foot, const CModelDocAnimBaseParams& animation,
                     const CAnimFrameData& frames, std::span<const PositionAndYaw_t> motion) {
    FootPath path{.last = frames.GetFrameCount() - 1, .isLoop = animation.m_bLooping};
    path.root.assign(motion.begin(), motion.end());
    path.root.resize(frames.GetFrameCount());
    const std::vector<CTransform> ankle = GetPath(frames, foot.m_ankleBoneName);
    for (size_t frame = 0; frame < ankle.size(); ++frame) {
        path.ball.push_back(path.root[frame].TransformPoint(ankle[frame].TransformPoint(foot.m_vBallOffset)));
        path.heel.push_back(path.root[frame].TransformPoint(ankle[frame].TransformPoint(foot.m_vHeelOffset)));
    }
    return path;
}

// --- Steps ----------------------------------------------------------------------------------------------

struct Tolerances_t {
    float movement, height;
};

// Whether the point stands at each frame.
std::vector<bool> FindStanding(const std::vector<Vector>& point, Tolerances_t tolerances) {
    const float ground = std::ranges::min(point, {}, &Vector::z).z;
    std::vector<bool> stands;
    for (size_t frame = 0; frame < point.size(); ++frame) {
        const Vector moved = point[std::min(frame + 1, point.size() - 1)] - point[frame > 0 ? frame - 1 : 0];
        stands.push_back(point[frame].z <= ground + tolerances.height &&
                         std::hypot(moved.x, moved.y) / 2 <= tolerances.movement);
    }
    return stands;
}

CUtlVector<Step_t> FindSteps(const FootPath& path, Tolerances_t tolerances) {
    const std::vector<bool> ball = FindStanding(path.ball, tolerances), heel = FindStanding(path.heel, tolerances);
    const int last = path.last, end = path.isLoop ? 2 * last : last;
    const auto at = [&](const std::vector<bool>& stands, int frame) { return bool(stands[frame % (last + 1)]); };
    const auto wrap = [&](int frame) { return path.isLoop ? frame % last : frame; };
    CUtlVector<Step_t> steps;
    for (int frame = 0; frame < last; ++frame) {
        // Each time that the ball leaves the ground
        if (!at(ball, frame) || at(ball, wrap(frame + 1))) continue;
        Step_t step{.lift = frame, .off = frame + 1};
        while (step.lift > 0 && at(ball, step.lift) && !at(heel, step.lift)) --step.lift;
        step.stance = step.lift;
        while (step.stance > 0 && at(ball, step.stance - 1) && at(heel, step.stance - 1)) --step.stance;
        step.stance = (step.stance + step.lift) / 2;
        // … until it is back.
        step.land = step.off;
        while (step.land < end && !at(ball, wrap(step.land))) ++step.land;
        step.strike = step.land;
        while (step.strike > step.off && at(heel, wrap(step.strike - 1))) --step.strike;
        steps.push_back(step);
    }
    for (int i = 0; i < steps.Count(); ++i)
        steps[i].nextStance = i + 1 < steps.Count() ? steps[i + 1].stance : path.isLoop ? steps[0].stance + last : last;
    return steps;
}

// Those that the author has marked.
CUtlVector<Step_t> GetMarkedSteps(const CModelDocFootCycleOverride& markup, const FootPath& path) {
    CUtlVector<Step_t> steps;
    for (const auto* cycle : markup.GetChildrenOfType<CModelDocFootCycle>(ModelDocDepth::Folders, FIND_ENABLED))
        steps.push_back({.stance = cycle->m_nCycleStartFrame,
                         .lift = cycle->m_nHeelLiftFrame,
                         .off = cycle->m_nToeLiftFrame,
                         .strike = cycle->m_nHeelLandFrame,
                         .land = cycle->m_nToeLandFrame});
    std::ranges::sort(steps, {}, &Step_t::stance);
    for (int i = 0; i < steps.Count(); ++i) {
        Step_t& step = steps[i];
        step.nextStance = i + 1 < steps.Count() ? steps[i + 1].stance
                          : path.isLoop         ? steps[0].stance + path.last
                                                : path.last;
        int before = step.stance;
        for (int* frame : {&step.lift, &step.off, &step.strike, &step.land}) { // on the other side of the loop's end
            if (*frame < before && path.isLoop) *frame += path.last;
            before = *frame;
        }
    }
    std::erase_if(steps, [&](const Step_t& step) { return step.stance < 0 || step.nextStance > 2 * path.last; });
    return steps;
}

// --- Strides --------------------------------------------------------------------------------------------

CFootStride MakeStride(const FootPath& path, const Step_t& step) {
    const float length = float(std::max(step.nextStance - step.stance, 1));
    const auto getFraction = [&](int frame) { return std::clamp(float(frame - step.stance) / length, 0.0f, 1.0f); };
    const auto inModel = [&](int frame) {
        return path.GetRoot(frame).InverseTransformPoint(path.Get(path.ball, frame));
    };
    const auto getDirection = [&](int frame) {
        const Vector foot = path.Get(path.heel, frame) - path.Get(path.ball, frame);
        return std::atan2(foot.y, foot.x) * 57.29578f;
    };
    const Vector from = path.Get(path.ball, step.stance), way = path.Get(path.ball, step.nextStance) - from;

    CFootStride stride;
    CFootCycleDefinition& definition = stride.m_definition;
    definition.m_vStancePositionMS = inModel(step.stance);
    definition.m_vMidpointPositionMS = inModel((step.stance + step.nextStance) / 2);
    definition.m_flStanceDirectionMS = getDirection(step.stance) - path.GetRoot(step.stance).yaw;
    definition.m_vToStrideStartPos = way * -1;
    definition.m_stanceCycle.m_flCycle = float(step.stance) / float(path.last);
    definition.m_footLiftCycle.m_flCycle = getFraction(step.lift);
    definition.m_footOffCycle.m_flCycle = getFraction(step.off);
    definition.m_footStrikeCycle.m_flCycle = getFraction(step.strike);
    definition.m_footLandCycle.m_flCycle = getFraction(step.land);

    // Offsets count along the way, and sideways and upwards of it.
    const float distance = std::hypot(way.x, way.y);
    const Vector along =
        distance > 0.001f ? Vector(way.x, way.y, 0) / distance : path.GetRoot(step.stance).GetHeading();
    for (int frame = step.stance; frame <= step.nextStance; ++frame) {
        const Vector moved = path.Get(path.ball, frame) - from;
        CFootTrajectory& point = stride.m_trajectories.m_trajectories.emplace_back();
        const float forward = DotProduct(moved, along);
        point.m_flProgression = distance > 0.001f ? std::clamp(forward / distance, 0.0f, 1.0f) : 0;
        point.m_vOffset = {forward - point.m_flProgression * distance,
                           along.x * moved.y - along.y * moved.x,
                           moved.z - way.z * point.m_flProgression};
        point.m_flRotationOffset = std::remainder(getDirection(frame) - getDirection(step.stance), 360.0f);
    }
    return stride;
}

} // namespace

CUtlVector<CFootMotion> MakeFootMotions(std::span<const CFootDefinition> feet, const CModelDocAnimBaseParams& animation,
                                        const CModelDocFeet* settings, const CAnimFrameData& frames,
                                        std::span<const PositionAndYaw_t> motion) {
    CUtlVector<CFootMotion> motions;
    for (const CFootDefinition& foot : feet) {
        CFootMotion& result = motions.emplace_back();
        result.m_name = foot.m_name;
        result.m_bAdditive = animation.m_bDelta || animation.m_bAnimGraphAdditive;
        const FootPath path = GetFootPath(foot, animation, frames, motion);
        if (path.ball.size() < 2 || result.m_bAdditive) continue;

        Tolerances_t tolerances{0.6f, 2};
        if (settings) tolerances = {settings->m_flMovementTolerance, settings->m_flHeightTolerance};
        CUtlVector<Step_t> steps;
        for (const auto* markup :
             animation.GetChildrenOfType<CModelDocFootCycleOverride>(ModelDocDepth::Folders, FIND_ENABLED)) {
            if (K_stricmp_fast(markup->m_footName.c_str(), foot.m_name.c_str()) != 0) continue;
            tolerances = {markup->m_flMovementTolerance, markup->m_flHeightTolerance};
            steps = GetMarkedSteps(*markup, path);
        }
        if (steps.empty()) steps = FindSteps(path, tolerances);
        for (const Step_t& step : steps) result.m_strides.push_back(MakeStride(path, step));
    }
    return motions;
}
