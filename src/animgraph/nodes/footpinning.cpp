/*
 * Works out in each update which feet ought to be locked to the ground and passes these requests
 * to a pose operation that acts on the child's pose. PreUpdate advances the blends, PostUpdate
 * writes the requests from the chosen source, and UpdatePose records the operation, which works on
 * the same array of foot states. With foot motion as the source, PostUpdate also moves the stored
 * foot positions along when the character is carried. A reset releases the feet and raises a
 * networked count, by which clients release theirs.
 */
#include "animgraph/nodes/footpinning.h"

#include "animgraph/graph.h"
#include "animgraph/movement/carriedway.h"
#include "animgraph/nodes/predictedfeet.h"

ENUM_ROWS(FootPinningTimingSource, FOOT_PINNING_TIMING_SOURCES)
CLASS(FootPinningInstanceData, void, .name = "FootPinningNode")
UPDATE_NODE_CLASS(CFootPinningUpdateNode, CUnaryUpdateNode)
CLASS(IFootPinningAnimNodeInstance, void)
REFLECTED_CLASS(CFootPinningAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CFootPinningAnimNodeInstance, CAnimNodeInstanceBase, IFootPinningAnimNodeInstance))

void CFootPinningUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<FootPinningInstanceData>();
    builder.AddNetVar(m_data,
                      &FootPinningInstanceData::m_resetCount,
                      "FootPinning:ResetCount",
                      [this](CAnimUpdateContext& context, uint8_t n) {
                          // A count that arrives stands for a reset on the deciding side, so the
                          // feet are let go here too. It is stored as received and not raised
                          // again.
                          context.Set(context.Get(m_data).m_resetCount, n);
                          ReleaseFeet(context);
                      });
    // One state for each foot in the settings. The same index serves m_footInfo, m_feet and
    // m_params, whereas m_nFootIndex is the place of the foot in the child's foot motion.
    m_feet = builder.AddSavedArray<FootPinningFootState_t>("m_feet", m_poseOpFixedData.m_footInfo.Count());
    for (int i = 0; i < int(m_feet.m_nCount); ++i)
        builder.AddNetVar(ElementOf(m_feet, i), &FootPinningFootState_t::m_bLockRequested, "FootPinning:LockStatus");
}

void CFootPinningUpdateNode::ReleaseFeet(CAnimUpdateContext& context) const {
    const std::span<FootPinningFootState_t> feet = context.Get(m_feet);
    for (size_t i = 0; i < feet.size(); ++i) {
        if (m_poseOpFixedData.m_footInfo[int(i)].m_nFootIndex == -1) continue;
        // The request is a net var and is therefore written through the context, unlike the flags
        // below.
        context.Set(feet[i].m_bLockRequested, false);
        feet[i].m_bPinned = feet[i].m_bWasPinned = feet[i].m_bLockBroken = false;
    }
}

void CFootPinningUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    if (m_pChildNode && m_bResetChild) m_pChildNode->Reset(context, startCycle);
    FootPinningInstanceData& data = context.Get(m_data);
    // Only the change matters, so the wrap from 255 to 0 does no harm.
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    ReleaseFeet(context);
}

void CFootPinningUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    for (FootPinningFootState_t& foot : context.Get(m_feet)) foot.m_blend.Resume(context);
}

void CFootPinningUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    for (FootPinningFootState_t& foot : context.Get(m_feet)) foot.m_blend.Update(context, true);
}

// The ground height is interpolated between the two stances of the stride, and the lift of the
// step is added. Between stances at 0 and 10, halfway and with a lift of 6, the foot is at 5 + 6 =
// 11.
static float GetHeight(const CFootMotionState& foot) {
    const float from = foot.m_rootAtStrideStart.z + foot.m_vStancePosition.z,
                to = foot.m_rootAtNextStance.z + foot.m_vNextStancePosition.z;
    return from + (to - from) * foot.m_trajectory.m_flProgression + foot.m_trajectory.m_vOffset.z;
}

// What moves a character takes along where he merely stands.
void CFootPinningUpdateNode::CarryStandingFeet(CAnimUpdateContext& context, const CFootMotionArray& feet) const {
    FootPinningInstanceData& data = context.Get(m_data);
    // Compares with the root stored by the last update, so this must come before m_root is
    // overwritten. With no stored root there is nothing to compare, and a default way is used.
    const CarriedWay_t way = data.m_bHasRoot ? GetCarriedWay(context, m_pChildNode.Get(), data.m_root) : CarriedWay_t();
    data.m_root = GetRootAfterMovement(context, m_pChildNode.Get());
    data.m_bHasRoot = true;
    const std::span<FootPinningFootState_t> states = context.Get(m_feet);
    for (size_t i = 0; i < states.size(); ++i) {
        const int foot = m_poseOpFixedData.m_footInfo[int(i)].m_nFootIndex;
        // A foot with valid motion is left alone, and so is one whose index lies outside the
        // child's feet.
        if (foot < 0 || foot >= feet.Count() || feet[foot].IsValid()) continue;
        // Both bases have to move. If only the pinned one did, a blend in progress would start
        // from a place the character has already been carried away from.
        for (FootBase_t* base : {&states[i].m_pinnedFootBase, &states[i].m_blendSourceFootBase}) {
            base->m_vToePosition = way.CarryPoint(base->m_vToePosition);
            // An offset between two points turns with the carrier but must not be shifted by it.
            base->m_vHeelToToe = way.CarryDirection(base->m_vHeelToToe);
        }
    }
}

void CFootPinningUpdateNode::PostUpdate(CAnimUpdateContext& context) const {
    // Clients hear which feet are pinned, and see for themselves how high these stand.
    const bool isDecidedHere = ShouldEvaluateLogic(context);
    // With tags or parameters, the requests are all there is to work out, and a client receives
    // those.
    if (!isDecidedHere && m_eTimingSource != FootPinningTimingSource::FootMotion) return;
    const std::span<FootPinningFootState_t> states = context.Get(m_feet);
    const CFootMotionArray feet = m_eTimingSource == FootPinningTimingSource::FootMotion
                                      ? PredictFeet(context, m_pChildNode)
                                      : CFootMotionArray();
    // Needed in each update with this source, even when no foot is standing, because it also
    // stores the root for the next comparison.
    if (m_eTimingSource == FootPinningTimingSource::FootMotion) CarryStandingFeet(context, feet);
    // The root after this update's movement, to match the predicted feet.
    const float rootHeight = GetRootAfterMovement(context, m_pChildNode.Get()).z;
    for (int i = 0; i < int(states.size()); ++i) { // a foot that the source doesn't know stays as it is
        const FootFixedData_t& foot = m_poseOpFixedData.m_footInfo[i];
        CAnimNetVar<bool>& wanted = states[i].m_bLockRequested;
        switch (m_eTimingSource) {
        case FootPinningTimingSource::FootMotion:
            if (foot.m_nFootIndex >= 0 && foot.m_nFootIndex < feet.Count()) {
                const CFootMotionState& animated = feet[foot.m_nFootIndex];
                const FootPhase phase = animated.m_nPhase;
                // Kept relative to the root: a foot at 70 with the root at 64 gives 6. This is
                // written on clients as well, so it stands before the check of who decides.
                states[i].m_flStanceHeight = GetHeight(animated) - rootHeight;
                // A foot that is just striking is locked already, not only once it stands.
                if (isDecidedHere) context.Set(wanted, phase == FootPhase::Stance || phase == FootPhase::Strike);
            }
            break;
        case FootPinningTimingSource::Tag:
            // Of the last update: in this one, other branches haven't had their say.
            if (foot.m_nTagIndex != -1)
                context.Set(wanted, context.GetPreviousTagStatus(foot.m_nTagIndex).m_eState != TagState::Off);
            break;
        case FootPinningTimingSource::Parameter:
            // The list may be shorter than the number of feet or have unset entries; such feet
            // keep their request.
            if (m_params.IsValidIndex(i) && m_params[i].IsValid())
                context.Set(wanted, context.GetParameterValue(m_params[i]).Get<bool>());
            break;
        }
    }
}

void CFootPinningUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    // The operation gets the handle of the foot states, not a copy of the requests. The last
    // argument tells it whether the stance heights are in use, as PostUpdate fills them in only
    // for foot motion.
    SetPoseHandle(
        context,
        context.AddPoseOperation<CFootPinningPoseOperation>(*this,
                                                            GetPoseOf(m_pChildNode, context),
                                                            m_poseOpFixedData,
                                                            m_feet,
                                                            m_eTimingSource == FootPinningTimingSource::FootMotion));
}

// --- For tools ------------------------------------------------------------------------------------------

std::span<const FootPinningFootState_t> CFootPinningUpdateNode::GetFeet(CAnimUpdateContext& context) const {
    return context.Get(m_feet);
}
const AnimNodeInstanceKind& CFootPinningUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CFootPinningAnimNodeInstance>;
}

// Returns 0 for a free foot, 1 while a pinned foot is still blending and 2 once the blend is over.
// With a blend time of 0.2 seconds, a foot pinned 0.1 seconds ago has a share of 0.5 and gives 1.
int CFootPinningAnimNodeInstance::GetFootPinState(int foot) const {
    if (!Foot(foot).m_bPinned) return 0;
    return Foot(foot).m_blend.GetShareOf(Node().m_poseOpFixedData.m_flBlendTime) >= 1 ? 2 : 1;
}
