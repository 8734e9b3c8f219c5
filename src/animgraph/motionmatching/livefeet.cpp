/*
 * Works out where a foot is in its step, from what the foot lock node remembers. The model's foot
 * index is first turned into the node's own, then a stepper gives the progress of the step. A foot
 * under way is placed by the stepper, a second time between flattened ends; otherwise the shown
 * position is taken and only its height is changed.
 */
#include "animgraph/motionmatching/livefeet.h"

#include "animgraph/footlock/footlocknode.h"
#include "animgraph/graph.h"

#include <algorithm>

// As far from the root, but on its height.
static Vector Flatten(const Vector& position, const Vector& root) {
    const Vector way = position - root;
    // Keeps the whole length, not just the level part: (3, 0, 4) from the root becomes (5, 0, 0).
    return root + VectorNormalized(Vector(way.x, way.y, 0)) * way.Length();
}

LiveFoot_t GetLiveFoot(CAnimUpdateContext& context, int foot) {
    const CFootLockUpdateNode* node = context.GetGraph().GetFootLockNode();
    if (!node) return {.m_flCycle = 1}; // every step is done
    const auto settings =
        std::ranges::find_if(node->m_footSettings, [&](const auto& other) { return other.m_nFootIndex == foot; });
    if (settings == node->m_footSettings.end()) return {};

    // The node counts feet in the order of its settings. If the third entry is for model foot 0,
    // that foot has index 2 here.
    const int index = int(settings - node->m_footSettings.begin());
    const FootStep_t& step = node->GetStep(context, index);
    const CFootStepper stepper(*node, context, index);
    const CFootTrajectory now = stepper.GetInterpolatedStep();
    const PositionAndYaw_t root = TransformToPositionYaw(context.GetSettings().m_startingLocalToWorld);
    LiveFoot_t live;
    live.m_flCycle = now.m_flProgression;
    if (step.m_nextStep.m_flProgression > step.m_step.m_flProgression) {
        live.m_vPosition = stepper.GetPosition(now, root);
        // These are copies, as the node's own step has to keep its slope.
        FootPlacement from = step.m_previous, to = step.m_lock;
        from.position = Flatten(from.position, root.Position());
        to.position = Flatten(to.position, root.Position());
        live.m_vPositionIgnoringSlope = stepper.GetPosition(now, root, from, to);
    } else {
        live.m_vPosition = live.m_vPositionIgnoringSlope = node->GetShownFoot(context, index).m_footBase.m_vToePosition;
        const float from = step.m_previous.position.z, to = step.m_lock.position.z;
        // Swaps the ground height at this point of the step for that of the root. From 10 to 20,
        // half way is 15; with the root at 12, a foot at 18 goes to 15 and stays 3 above the
        // ground.
        live.m_vPositionIgnoringSlope.z += root.z - (from + (to - from) * now.m_flProgression);
    }
    return live;
}
