// The node itself: what it remembers, and what happens in each update. search.cpp finds motions, playback.cpp plays
// them.

#include "animgraph/motionmatching/matchingnode.h"

#include "animgraph/cycles.h"
#include "animgraph/graph.h"
#include "animgraph/motionmatching/inspector.h"
#include "animgraph/movement/movement.h"
#include "animgraph/updatecontext.h"

#include <algorithm>

UPDATE_NODE_CLASS(CMotionMatchingUpdateNode, CLeafUpdateNode)

// --- Instance data --------------------------------------------------------------------------------------

void CMotionMatchingUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<MotionMatchingInstanceData>();
    const CAnimSkeleton* skeleton = builder.m_Graph.GetSkeleton().Get();
    m_boneOffsets =
        builder.AddSavedArray<CTransform>("m_boneOffsets", skeleton ? skeleton->m_localSpaceTransforms.Count() : 0);
    // Unlike the bone offsets, this isn't added as a saved array.
    m_activeGroups = builder.AddArray<bool>(m_dataSet.m_groups.Count());
    if (m_networkMode != AnimNodeNetworkMode::ClientSimulate) AddNetVars(builder);

    // The lists made here are emptied first, because a second call would otherwise append to the
    // old entries and shift the indices of groups and metrics.
    m_isGroupValid.clear();
    for (int group = 0; group < m_dataSet.m_groups.Count(); ++group)
        m_isGroupValid.push_back(m_dataSet.IsGroupValid(group));

    m_hasCustomCurrentValue.clear();
    m_hasCustomInterpolation.clear();
    int features = 0;
    m_bFollowsPath = false;
    // Each feature needs its weight, and all have to fit into kMaxFeatures. The loop and the test
    // after it can only take this permission away.
    m_bCanSearch = m_dataSet.m_nDimensionCount <= kMaxFeatures && m_weights.Count() == m_dataSet.m_nDimensionCount;
    for (const CSmartPtr<CMotionMetricEvaluator>& metric : m_metrics) {
        // Leaving here makes the two lists of custom flags shorter than m_metrics, so they may be
        // indexed by metric only while m_bCanSearch is true.
        if (!metric || !metric->IsValid()) {
            m_bCanSearch = false;
            return;
        }
        features += metric->GetDimensionCount();
        // A metric without weight doesn't make the node follow a path.
        m_bFollowsPath = m_bFollowsPath || (metric->m_flWeight > 0 && metric->FollowsPath());
        using namespace Attribute::MotionMatching;
        m_hasCustomCurrentValue.push_back(metric->GetTypeInfo().HasAttribute<UsesCustomCurrentValue>());
        m_hasCustomInterpolation.push_back(metric->GetTypeInfo().HasAttribute<UsesCustomSampleInterpolation>());
    }
    // Metrics may cover fewer numbers than a sample has, but not more: with 10 dimensions, 4 + 5
    // is accepted and 4 + 8 isn't, as the second metric would read past the sample.
    if (features > m_dataSet.m_nDimensionCount) m_bCanSearch = false;
}

void CMotionMatchingUpdateNode::AddNetVars(CAnimInstanceDataBuilder& builder) {
    using Record = MotionMatchingInstanceData;
    // The callback of the start time needs the update id that the callback of the change count
    // sets, and the current selection that the other variables fill. Both have to be in place
    // before it runs.
    const auto selection = PartOf(m_data, &Record::m_currentSelection);
    builder.AddNetVar(m_data,
                      &Record::m_nSelectionChangeCount,
                      "MotionMatching:SelectionChangeCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          MotionMatchingInstanceData& data = Data(context);
                          context.Set(data.m_nSelectionChangeCount, count);
                          data.m_nSelectionUpdateId = context.GetUpdateId() + 1; // the next update shows it
                          // The current selection still has to be the old one here, as it may
                          // become the start of the blend. The id is that of the coming update, so
                          // an update that ran just now doesn't count as a pause.
                          BeginSwitch(context, data.m_nSelectionUpdateId);
                      });
    builder.AddNetVar(PartOf(selection, &MotionSelection::m_nConfigIndex),
                      &NetVarConfigIndex::m_index,
                      "MotionMatching:clipIndex.index");
    const auto playing = PartOf(selection, &MotionSelection::m_playing);
    const auto blend = PartOf(selection, &MotionSelection::m_blend);
    builder.AddNetVar(playing, &CAnimProgress::m_flZeroTime, "MotionMatching:cycleZeroTime");
    builder.AddNetVar(playing, &CAnimProgress::m_flSpeed, "MotionMatching:playbackRate");
    builder.AddNetVar(blend,
                      &CAnimProgress::m_flZeroTime,
                      "MotionMatching:startTime",
                      [this, blend](CAnimUpdateContext& context, float time) {
                          MotionMatchingInstanceData& data = Data(context);
                          context.Set(context.Get(blend).m_flZeroTime, time);
                          // Without a switch, the same blend goes on at another speed.
                          if (data.m_nSelectionUpdateId != context.GetUpdateId() + 1) return;
                          // The velocity correction isn't among the network variables, so it is
                          // worked out here from the selection received.
                          data.m_currentSelection.Update(context, false);
                          data.m_currentSelection.m_vecVelocityCorrection = GetVelocityCorrection(context);
                      });
}

bool CMotionMatchingUpdateNode::HasPausedBefore(CAnimUpdateContext& context, uint32_t update) const {
    // Updates in a row differ by 1: after update 10, update 11 follows without a pause, while 12
    // means that one was missed.
    return GetLastUpdateId(context) + 1 < update;
}

// The blend begins at what was shown last. That is the motion before the one that plays when nobody has seen this one,
// and it would hardly show yet. Nothing of it is shown any more after a pause.
void CMotionMatchingUpdateNode::BeginSwitch(CAnimUpdateContext& context, uint32_t update) const {
    MotionMatchingInstanceData& data = Data(context);
    // If B replaced A unseen and C comes when B has 20% of the blend time behind it, C blends from
    // A; at 60% it blends from B. Without a clip in the previous selection, B is taken in either
    // case.
    const bool isSeen = !data.m_bIsSwitchUnseen || data.m_currentSelection.m_blend.GetShareOf(m_flBlendTime) > 0.5f;
    if (isSeen || !GetClip(data.m_previousSelection)) data.m_previousSelection = data.m_currentSelection;
    if (HasPausedBefore(context, update)) data.m_previousSelection = {};
    data.m_bIsSwitchUnseen = true;
}

// What the server decides is marked as changed.
void CMotionMatchingUpdateNode::Select(CAnimUpdateContext& context, const MotionSelection& selection) const {
    MotionMatchingInstanceData& data = Data(context);
    // Has to come before the assignment, because it copies the outgoing selection. The other way
    // round, the new motion would blend from itself.
    BeginSwitch(context, context.GetUpdateId());
    data.m_currentSelection = selection;
    const MotionSelection& current = data.m_currentSelection;
    // The assignment replaces the whole selection, so its networked parts are marked one by one.
    // These are the four that AddNetVars registers from the selection; one added there belongs
    // here too.
    for (const void* value : std::initializer_list<const void*>{&current.m_nConfigIndex.m_index,
                                                                &current.m_playing.m_flZeroTime,
                                                                &current.m_playing.m_flSpeed,
                                                                &current.m_blend.m_flZeroTime})
        context.MarkChanged(value);
}

void CMotionMatchingUpdateNode::Reset(CAnimUpdateContext& context, float) const {
    if (!BeginReset(context)) return;
    Select(context, {});
    // Select has just made the old motion the start of a blend. After a reset nothing may blend
    // from it, so this has to come last.
    Data(context).m_previousSelection = {};
}

void CMotionMatchingUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    Data(context).m_currentSelection.Resume(context);
    Data(context).m_previousSelection.Resume(context);
}

const AnimNodeInstanceKind& CMotionMatchingUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CMotionMatchingAnimNodeInstance>;
}

bool CMotionMatchingUpdateNode::IsGroupActive(CAnimUpdateContext& context, int group) const {
    return group >= 0 && group < m_dataSet.m_groups.Count() && context.Get(m_activeGroups)[group];
}

// --- The update -----------------------------------------------------------------------------------------

void CMotionMatchingUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    // The order matters: progress is brought up to now, then transform and velocity go into the
    // record, where metrics can read them through MotionMetricInput. Only then comes the search,
    // and what follows works on the selection that it leaves.
    MotionMatchingInstanceData& data = Data(context);
    const bool decides = ShouldEvaluateLogic(context);
    data.m_currentSelection.Update(context, decides);
    // Where the choice is made, the previous selection advances only while the switch is unseen,
    // which is when BeginSwitch may still keep it as the start of the next blend.
    if (!decides || data.m_bIsSwitchUnseen) data.m_previousSelection.Update(context, decides);
    // Of what begins here, parents are to hear only after the search: they blend to its speed.
    const bool goesOn = GetClip(data.m_currentSelection) && !HasPausedBefore(context, context.GetUpdateId());
    const CRootMotion motion = goesOn ? GetCachedMovementInfo(context) : CRootMotion();
    data.m_transform =
        ConcatCTransforms(context.GetSettings().m_startingLocalToWorld, motion.m_deltaTransform.ToTransform());
    // Turns the velocity from the character's frame into the world.
    data.m_vecVelocity = QuaternionRotate(data.m_transform.orientation, motion.m_vVelocityMS);
    // Takes the playback speed out again: 150 at speed 1.5 is 100 for the motion as it was
    // recorded. At speed 0 there is nothing to divide by.
    if (const float speed = data.m_currentSelection.m_playing.m_flSpeed; speed != 0) data.m_vecVelocity /= speed;
    if (decides && ShouldSearch(context)) SearchAndSelect(context);
    UpdateDistanceScale(context);
    // Looked up after the search, which may have replaced the selection.
    if (const MotionClip clip = GetClip(data.m_currentSelection)) {
        const MotionGraphSampleContext sample = GetSample(context, data.m_currentSelection, clip);
        clip.m_pGraph->Update(sample, context);
        if (decides) clip.m_pGraph->UpdateParamSpans(sample, context);
    }
}

void CMotionMatchingUpdateNode::UpdateDistanceScale(CAnimUpdateContext& context) const {
    const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    if (!movement || !m_bEnableDistanceScaling) return;
    MotionSelection& selection = Data(context).m_currentSelection;
    if (movement->GetPath(context).IsEmpty()) {
        // Without a path the scale eases back to 1 instead of jumping, and its weight stays as it
        // was.
        selection.m_flDistanceScale = m_distanceScale_Damping.GetDampedValue(
            selection.m_flDistanceScale, 1, context.GetDeltaTime(), context.GetTimeScale());
        return;
    }
    // What holds when the goal is too far away or the motion has practically nothing left: no
    // scaling at all.
    selection.m_flDistanceScale = 1;
    selection.m_flDistanceScaleWeight = 0;
    const float left = GetMotionToCycleEnd(context, -1).Position().Length();
    const float goal = movement->GetGoalDistanceInModel(context);
    const float inner = m_flDistanceScale_InnerRadius, outer = m_flDistanceScale_OuterRadius;
    // The second test also keeps the division below from a remainder of about 0.
    if (goal > outer || left <= 0.001f) return;
    // With 60 to the goal and 80 left in the motion, the scale is 0.75, or 0.8 if that is the
    // minimum. The maximum is applied last and wins if the two limits contradict each other.
    selection.m_flDistanceScale =
        std::min(std::max(goal / left, m_flDistanceScale_MinScale), m_flDistanceScale_MaxScale);
    // The weight rises from 0 at the outer radius to 1 at the inner one: with radii 20 and 60, a
    // goal at 30 gives 1 - 10 / 40 = 0.75.
    if (goal <= inner)
        selection.m_flDistanceScaleWeight = 1;
    else if (inner < outer)
        selection.m_flDistanceScaleWeight = 1 - (goal - inner) / (outer - inner);
}
