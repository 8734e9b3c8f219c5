/*
 * Finds out from the frames of an animation when each foot stands, lifts and lands, and describes
 * its way as strides. MakeFootMotions lays the foot's path through the world, and MakeStrides
 * takes the steps that are marked or finds them with Standing, connects them and turns each into a
 * stride. Steps are counted in frames until MakeStride makes shares of them. In a loop, a step may
 * run past the last frame, so positions there have to be read through the methods of FootPath,
 * which add the motion of the loop.
 */
#include "modelload/footmotions.h"

#include "animgraph/movement/sequencemotion.h"
#include "modeldoc/animation/animation.h"
#include "modeldoc/animation/motion.h"
#include "modeldoc/constraints/feet.h"
#include "modeldoc/constraints/footcycles.h"
#include "modeldoc/modeldoc.h"
#include "modelload/markup/animationwork.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

// What a foot does from one stance to the next, in frames. In a loop, they may lie beyond its end.
struct Step_t {
    // In steps found from the frames, `lift` is the last frame in which the heel stands and `off`
    // the first without the ball. `land` is the first with the ball down again, and `strike` is
    // where the heel came down, at the latest with the ball. `nextStance` is set by Connect.
    int stance = 0, lift = 0, off = 0, strike = 0, land = 0, nextStance = 0;
};

struct FootPath {
    std::vector<Vector> ball{}, heel{}; // in the world that the character walks through
    std::vector<PositionAndYaw_t> root{};
    int last = 0; // frame
    bool isLoop = false;
    float restingYaw = 0;

    // Beyond the end, a loop goes on from where it has come to.
    PositionAndYaw_t GetRoot(int frame) const {
        // The last frame of a loop is frame 0 of the next pass. With 30 as the last, frame 35 is
        // frame 5 moved on by root[30]. This reaches one pass beyond the end, no further.
        return frame <= last ? root[frame] : ConcatPositionYaw(root[last], root[frame - last]);
    }
    Vector Get(const std::vector<Vector>& path, int frame) const {
        return frame <= last ? path[frame] : root[last].TransformPoint(path[frame - last]);
    }
    // Relative to the character, a foot that stands in the world moves backwards while the
    // character walks.
    Vector GetBallInModel(int frame) const { return GetRoot(frame).InverseTransformPoint(Get(ball, frame)); }
    float GetYaw(int frame) const { // from heel to toe
        const Vector foot = Get(ball, frame) - Get(heel, frame);
        // In degrees, like the yaw of the root.
        return std::atan2(foot.y, foot.x) * 57.29578f;
    }
    float GetYawInModel(int frame) const { // within half a turn of the bind pose, so that all steps can be blended
        // With a resting yaw of 170, a foot at -175 gives 170 + 15 = 185, which is the same
        // direction without a jump of almost a full turn.
        return restingYaw + std::remainder(GetYaw(frame) - GetRoot(frame).yaw - restingYaw, 360.0f);
    }
};

FootPath GetFootPath(const CFootDefinition& foot, const CModelDocAnimBaseParams& animation,
                     const CAnimFrameData& frames, std::span<const PositionAndYaw_t> motion) {
    const int last = frames.GetFrameCount() - 1;
    // An animation of one frame is no loop, since wrapping needs at least one frame of length.
    FootPath path{.last = last, .isLoop = animation.m_bLooping && last > 0, .restingYaw = foot.GetRestingYaw()};
    path.root.assign(motion.begin(), motion.end());
    // Gives every frame a root, also when there is no motion or it has too few entries.
    path.root.resize(frames.GetFrameCount());
    // When there is no path for the bone, ball and heel stay empty, and MakeFootMotions makes no
    // strides.
    const std::vector<CTransform> ankle = GetPath(frames, foot.m_ankleBoneName);
    for (size_t frame = 0; frame < ankle.size(); ++frame) {
        // From the space of the ankle to that of the model, and then to the world.
        path.ball.push_back(path.root[frame].TransformPoint(ankle[frame].TransformPoint(foot.m_vBallOffset)));
        path.heel.push_back(path.root[frame].TransformPoint(ankle[frame].TransformPoint(foot.m_vHeelOffset)));
    }
    return path;
}

// --- Steps ----------------------------------------------------------------------------------------------

struct Tolerances_t {
    // Movement is the way per frame, height the distance above the lowest point of the path.
    float movement, height;
};

// When a point of the foot stands. A loop may be asked for a frame of the one before it, or after it.
class Standing {
public:
    Standing(const FootPath& path, const std::vector<Vector>& point, Tolerances_t tolerances) : m_nLast(path.last) {
        // The ground is where this point gets lowest, not zero, so ball and heel have their own.
        const float ground = std::ranges::min(point, {}, &Vector::z).z;
        std::vector<bool> rests;
        for (int frame = 0; frame <= path.last; ++frame) {
            // Frame 0 of a loop is looked at as the last frame, which has a neighbour on both
            // sides. Movement is measured from the frame before to the one after: with a tolerance
            // of 0.6, that allows 1.2 over two frames. At the ends of other animations it is one
            // frame, and with a single frame nothing moves.
            const int middle = path.isLoop && frame == 0 ? path.last : frame;
            const int from = std::max(middle - 1, 0), to = path.isLoop ? middle + 1 : std::min(middle + 1, path.last);
            const Vector moved = path.Get(point, to) - path.Get(point, from);
            const float farthest = tolerances.movement * float(to - from);
            const bool isOnTheSpot = std::hypot(moved.x, moved.y) <= farthest;
            // Standing asks for being low, resting for not moving up or down either. The second is
            // used for ledges alone.
            m_Stands.push_back(isOnTheSpot && point[frame].z <= ground + tolerances.height);
            rests.push_back(isOnTheSpot && std::abs(moved.z) <= farthest);
        }
        const auto [lowest, highest] = std::ranges::minmax(path.root, {}, &PositionAndYaw_t::z);
        // Needed only if the character itself changes height by more than the tolerance. Otherwise
        // a foot held still in the air would count as standing.
        if (highest.z - lowest.z > tolerances.height) FindLedges(path, point, rests);
    }
    bool operator()(int frame) const {
        // Wraps by one pass: with 30 as the last frame, -1 is frame 29 and 33 is frame 3.
        return m_Stands[frame < 0 ? frame + m_nLast : frame > m_nLast ? frame - m_nLast : frame];
    }
    bool Ever() const { return std::ranges::find(m_Stands, true) != m_Stands.end(); }

private:
    // Who climbs or jumps down stands at several heights: wherever the point comes to rest, but for the top of a leap.
    void FindLedges(const FootPath& path, const std::vector<Vector>& point, const std::vector<bool>& rests) {
        // Goes through the runs of frames in which the point rests. One that it rises into and
        // sinks from is the top of a leap, and all others are marked as standing, whatever their
        // height.
        const auto rises = [&](int from, int to) { return path.Get(point, to).z > path.Get(point, from).z; };
        for (int begin = 0, end; begin <= m_nLast; begin = end + 1) {
            end = begin;
            if (!rests[begin]) continue;
            while (end < m_nLast && rests[end + 1]) ++end;
            // A run at the start of a loop is compared with the end of the pass before. Without a
            // loop, a run at either end has no neighbour there, so it can't be a top.
            const int first = path.isLoop && begin == 0 ? m_nLast : begin;
            const bool isTop =
                first > 0 && rises(first - 1, first) && (path.isLoop || end < m_nLast) && rises(end + 1, end);
            if (!isTop) std::fill(m_Stands.begin() + begin, m_Stands.begin() + end + 1, true);
        }
    }

    std::vector<bool> m_Stands;
    int m_nLast;
};

// With the frames in which the foot is back. `off` is the first one in the air.
void Land(Step_t& step, const Standing& ball, const Standing& heel, int end) {
    // Needs `off` to be set. If the ball is in the air from 10 and back at 20, and the heel is
    // down from 17, then land is 20 and strike 17. If the ball doesn't come back, land is `end`.
    step.land = step.off;
    while (step.land < end && !ball(step.land)) ++step.land;
    step.strike = step.land;
    while (step.strike > step.off && heel(step.strike - 1)) --step.strike;
}

// Begins in the middle of the time for which the foot stands before it lifts.
Step_t FindStep(const FootPath& path, const Standing& ball, const Standing& heel, int lastOnGround) {
    // In a loop, looks back over one whole pass at most. With 30 as the last frame and the foot
    // leaving after 5, that is down to -24, which Standing wraps.
    const int begin = path.isLoop ? lastOnGround - path.last + 1 : 0;
    // Walks back from the last contact. If the ball stands from 2 to 12 and the heel from 4 to 8,
    // landed is 2, lift 8 and stands 4. The stance is then 6, and the foot is off at 13.
    int landed = lastOnGround, lift = lastOnGround;
    while (landed > begin && ball(landed - 1)) --landed;
    while (lift > landed && !heel(lift)) --lift;
    int stands = lift;
    while (stands > landed && heel(stands - 1)) --stands;
    // The heel wasn't down during this contact, so all of it counts: with the ball from 2 to 12,
    // the stance is 7 and the lift 12.
    if (!heel(lift)) stands = landed, lift = lastOnGround; // on tiptoe
    Step_t step{.stance = std::midpoint(stands, lift), .lift = lift, .off = lastOnGround + 1};
    Land(step, ball, heel, path.isLoop ? lastOnGround + path.last : path.last);
    return step;
}

// Empty when the foot stands all the time, or when it never lifts again after standing at the
// start. MakeStrides then describes it as standing.
CUtlVector<Step_t> FindSteps(const FootPath& path, const Standing& ball, const Standing& heel) {
    CUtlVector<Step_t> steps;
    // Everything but strike and land stays 0, so off equals stance. MakeStride knows a step from
    // the air by that.
    if (!path.isLoop && !ball(0)) Land(steps.emplace_back(), ball, heel, path.last); // it comes from the air
    // Looks for frames after which the ball leaves the ground. The last frame of a loop is its
    // first, so each of these changes is met once.
    for (int frame = 0; frame < path.last; ++frame)
        if (ball(frame) && !ball(frame + 1)) steps.push_back(FindStep(path, ball, heel, frame));
    return steps;
}

// The remainder of a negative number is negative in C++, hence the second one: -3 of 30 gives 27.
// `count` has to be above zero.
int WrapFrame(int frame, int count) { return (frame % count + count) % count; }

// Those that the author has marked. In a loop, they count from where it began before that was moved.
CUtlVector<Step_t> GetMarkedSteps(const CModelDocFootCycleOverride& markup, const CModelDocAnimBaseParams& animation,
                                  const FootPath& path) {
    const auto limit = [](int frame) { return std::clamp(frame, -1'000'000, 1'000'000); }; // so that sums stay numbers
    CUtlVector<Step_t> steps;
    for (const auto* cycle : markup.GetChildrenOfType<CModelDocFootCycle>(ModelDocDepth::Folders, FIND_ENABLED))
        steps.push_back({.stance = limit(cycle->m_nCycleStartFrame),
                         .lift = limit(cycle->m_nHeelLiftFrame),
                         .off = limit(cycle->m_nToeLiftFrame),
                         .strike = limit(cycle->m_nHeelLandFrame),
                         .land = limit(cycle->m_nToeLandFrame)});
    // Steps whose stance is outside the animation are dropped. A loop also takes its last frame,
    // which wraps to 0 below.
    std::erase_if(steps, [&](const Step_t& step) { return step.stance < 0 || step.stance >= path.last + path.isLoop; });
    if (!path.isLoop) return steps;
    const int start = GetLoopStart(animation, path.last);
    for (Step_t& step : steps) {
        // Counts the times from the stance first, since a step may cross the end of the loop. With
        // 30 as the last frame, a stance at 10, off at 20 and land at 8 become 0, 10 and 28.
        for (int* frame : {&step.lift, &step.off, &step.strike, &step.land})
            *frame = WrapFrame(*frame - step.stance, path.last);
        // A landing exactly at the stance wraps to 0, which is before the foot is off, and so
        // becomes a whole pass.
        for (int* frame : {&step.strike, &step.land}) // one that lands where its cycle ends
            if (*frame < step.off) *frame += path.last;
        // If the loop was moved to start at 12, a stance at 10 is now at 28. The other times are
        // put back on top of it and may lie beyond the end.
        step.stance = WrapFrame(step.stance - start, path.last);
        for (int* frame : {&step.lift, &step.off, &step.strike, &step.land}) *frame += step.stance;
    }
    return steps;
}

// In their order, each up to the next one.
void Connect(CUtlVector<Step_t>& steps, const FootPath& path) {
    // The steps mustn't be empty. A step is moved as a whole, so that its times keep their
    // distances.
    for (Step_t& step : steps)
        if (step.stance < 0) // in the loop before
            for (int* frame : {&step.stance, &step.lift, &step.off, &step.strike, &step.land}) *frame += path.last;
    std::ranges::sort(steps, {}, &Step_t::stance);
    // Without a loop, the first stride has to cover the animation from its beginning.
    if (!path.isLoop) steps[0].stance = 0;
    // With stances at 6 and 21 and 30 as the last frame, a loop gives 21 and 36 as the next ones,
    // and other animations 21 and 30.
    for (int i = 0; i < steps.Count(); ++i)
        steps[i].nextStance = i + 1 < steps.Count() ? steps[i + 1].stance
                              : path.isLoop         ? steps[0].stance + path.last
                                                    : path.last;
}

// --- Strides --------------------------------------------------------------------------------------------

// All but the times, which say that the foot doesn't lift.
CFootCycleDefinition DescribeStance(const FootPath& path, int frame, int next, const Vector& ball) {
    // The ball is passed in because MakeStride may have changed its height. The way to the start
    // of the stride points back, from the next stance to this one.
    CFootCycleDefinition stance;
    stance.m_vStancePositionMS = path.GetRoot(frame).InverseTransformPoint(ball);
    stance.m_vMidpointPositionMS = path.GetBallInModel((frame + next) / 2);
    stance.m_flStanceDirectionMS = path.GetYawInModel(frame);
    stance.m_vToStrideStartPos = ball - path.Get(path.ball, next);
    for (CCycleBase* cycle : std::initializer_list<CCycleBase*>{&stance.m_stanceCycle,
                                                                &stance.m_footLiftCycle,
                                                                &stance.m_footOffCycle,
                                                                &stance.m_footStrikeCycle,
                                                                &stance.m_footLandCycle})
        cycle->m_flCycle = -1;
    return stance;
}

// Describes a foot on one spot until the end of the animation. It has no trajectory, and of the
// times only the stance is set.
CFootStride MakeStanding(const FootPath& path, int frame, float stanceCycle) {
    CFootStride stride{.m_definition = DescribeStance(path, frame, path.last, path.Get(path.ball, frame))};
    stride.m_definition.m_stanceCycle.m_flCycle = stanceCycle;
    return stride;
}

CFootStride MakeStride(const FootPath& path, const Step_t& step) {
    // Two marks on the same frame would otherwise lead to a division by zero.
    const int length = std::max(step.nextStance - step.stance, 1);
    // Shares are of this stride, while the stance's own cycle is a share of the whole animation.
    // From 6 to 36, a foot that is off at 13 has 7 / 30, about 0.23.
    const auto getShare = [&](int frame) { return std::clamp(float(frame - step.stance) / float(length), 0.0f, 1.0f); };
    const Vector to = path.Get(path.ball, step.nextStance);
    Vector from = path.Get(path.ball, step.stance);
    // There is no ground below such a start, so the height of the landing is used for both ends.
    if (step.off == step.stance) from.z = to.z; // in the air
    CFootStride stride{.m_definition = DescribeStance(path, step.stance, step.nextStance, from)};
    CFootCycleDefinition& definition = stride.m_definition;
    definition.m_stanceCycle.m_flCycle = float(step.stance) / float(path.last);
    definition.m_footLiftCycle.m_flCycle = getShare(step.lift);
    definition.m_footOffCycle.m_flCycle = getShare(step.off);
    definition.m_footStrikeCycle.m_flCycle = getShare(step.strike);
    definition.m_footLandCycle.m_flCycle = getShare(step.land);

    const Vector way(to.x - from.x, to.y - from.y, 0);
    // Adds the turn of the character to that of the foot relative to it. Wrapping the sum would
    // lose turns of more than half a circle.
    const float turn = path.GetRoot(step.nextStance).yaw + path.GetYawInModel(step.nextStance) -
                       path.GetRoot(step.stance).yaw - path.GetYawInModel(step.stance);
    // Both ends are included, so there is one point more than the stride has frames.
    for (int frame = step.stance; frame <= step.nextStance; ++frame) {
        const Vector ball = path.Get(path.ball, frame);
        constexpr float kOnTheSpot = 1; // so short a way doesn't tell how far the foot is
        // Progress is how far the ball has come along the straight way. On the spot, time stands
        // in for it: with off at 13 and land at 20, frame 12 gives 0, frame 13 an eighth and frame
        // 20 gives 1.
        const float progress = way.Length() > kOnTheSpot
                                   ? DotProduct(ball - from, way) / way.LengthSqr()
                                   : float(frame - step.off + 1) / float(std::max(step.land - step.off + 1, 1));
        CFootTrajectory& point = stride.m_trajectories.m_trajectories.emplace_back();
        // A foot may swing back behind its start or beyond its end. The offset and rotation below
        // use the limited value, so that they fit what is stored.
        point.m_flProgression = std::clamp(progress, 0.0f, 1.0f);
        point.m_vOffset = GetOffsetFromStride(path.GetRoot(frame), point.m_flProgression, from, to, ball);
        // What the foot has turned beyond its share of the whole turn: of 40 degrees, half way is
        // 20, so a foot that has turned by 30 gets 10.
        point.m_flRotationOffset =
            std::remainder(path.GetYaw(frame) - path.GetYaw(step.stance) - point.m_flProgression * turn, 360.0f);
    }
    return stride;
}

// --- Feet -----------------------------------------------------------------------------------------------

bool IsEverNearGround(const FootPath& path, float tolerance) {
    // Measured from the character's own zero height, unlike Standing. A foot that is held up all
    // the time gets no strides.
    for (int frame = 0; frame <= path.last; ++frame)
        if (path.GetBallInModel(frame).z <= tolerance) return true;
    return false;
}

// Whether the character moves away from a foot that stands.
bool IsLeftBehind(const FootPath& path, float tolerance) {
    for (int frame = 1; frame <= path.last; ++frame)
        if ((path.GetBallInModel(frame) - path.GetBallInModel(0)).Length() > tolerance) return true;
    return false;
}

CUtlVector<CFootStride> MakeStrides(const FootPath& path, CUtlVector<Step_t> steps, Tolerances_t tolerances) {
    CUtlVector<CFootStride> strides;
    if (!IsEverNearGround(path, tolerances.height)) return strides;
    const Standing ball(path, path.ball, tolerances), heel(path, path.heel, tolerances);
    // Marked steps are taken as they are. Contacts are searched for only when there are none.
    if (steps.empty()) {
        if (!ball.Ever()) return strides; // it slides along with the character
        steps = FindSteps(path, ball, heel);
    }
    // The foot stays down throughout. If the character stays with it, or the animation loops, one
    // stride with a stance of -1 says that there are no steps.
    if (steps.empty() && (path.isLoop || !IsLeftBehind(path, tolerances.height))) {
        strides.push_back(MakeStanding(path, 0, -1));
        return strides;
    }
    // The character leaves a standing foot, so the stride starts at 0 and the mark below gives its
    // place at the end.
    if (steps.empty())
        strides.push_back(MakeStanding(path, 0, 0));
    else
        Connect(steps, path);
    for (const Step_t& step : steps) strides.push_back(MakeStride(path, step));
    if (!path.isLoop) strides.push_back(MakeStanding(path, path.last, 1)); // the mark
    return strides;
}

} // namespace

CUtlVector<CFootMotion> MakeFootMotions(std::span<const CFootDefinition> feet, const CModelDocAnimBaseParams& animation,
                                        const CModelDocFeet* settings, const CAnimFrameData& frames,
                                        std::span<const PositionAndYaw_t> motion) {
    CUtlVector<CFootMotion> motions;
    for (const CFootDefinition& foot : feet) {
        // Each foot gets an entry, even without strides, so the results have the same order and
        // number as the feet.
        CFootMotion& result = motions.emplace_back();
        result.m_name = foot.m_name;
        result.m_bAdditive = animation.m_bDelta || animation.m_bAnimGraphAdditive;
        const FootPath path = GetFootPath(foot, animation, frames, motion);
        // Additive frames hold differences, from which contact with the ground can't be told.
        if (path.ball.empty() || result.m_bAdditive) continue;

        // The more specific tolerances win: first these defaults, then the settings of the model
        // if there are any, then those of the markup for this foot.
        Tolerances_t tolerances{0.6f, 2};
        if (settings) tolerances = {settings->m_flMovementTolerance, settings->m_flHeightTolerance};
        CUtlVector<Step_t> steps;
        for (const auto* markup :
             animation.GetChildrenOfType<CModelDocFootCycleOverride>(ModelDocDepth::Folders, FIND_ENABLED)) {
            // Names match regardless of case. If several markups are for the same foot, the last
            // one replaces both the steps and the tolerances.
            if (K_stricmp_fast(markup->m_footName.c_str(), foot.m_name.c_str()) != 0) continue;
            tolerances = {markup->m_flMovementTolerance, markup->m_flHeightTolerance};
            steps = GetMarkedSteps(*markup, animation, path);
        }
        result.m_strides = MakeStrides(path, steps, tolerances);
    }
    return motions;
}
