// The node itself: what it remembers, and what happens in each update. search.cpp finds motions, playback.cpp plays
// them.

#include "animgraph/motionmatching/matchingnode.h"

#include "animgraph/cycles.h"
#include "animgraph/graph.h"
#include "animgraph/motionmatching/inspector.h"
#include "animgraph/movement.h"
#include "animgraph/updatecontext.h"

#include <algorithm>

REFLECTED_CLASS(CMotionMatchingUpdateNode, CLeafUpdateNode)

// --- Instance data --------------------------------------------------------------------------------------

void CMotionMatchingUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<MotionMatchingInstanceData>();
    const CAnimSkeleton* skeleton = builder.m_Graph.GetSkeleton().Get();
    m_boneOffsets =
        builder.AddSavedArray<CTransform>("m_boneOffsets", skeleton ? skeleton->m_localSpaceTransforms.Count() : 0);
    m_activeGroups = builder.AddArray<bool>(m_dataSet.m_groups.Count());
    if (m_networkMode != AnimNodeNetworkMode::ClientSimulate) AddNetVars(builder);

    m_isGroupValid.clear();
    for (int group = 0; group < m_dataSet.m_groups.Count(); ++group)
        m_isGroupValid.push_back(m_dataSet.IsGroupValid(group));

    m_hasCustomCurrentValue.clear();
    m_hasCustomInterpolation.clear();
    int features = 0;
    m_bCanSearch = m_dataSet.m_nDimensionCount <= kMaxFeatures && m_weights.Count() == m_dataSet.m_nDimensionCount;
    for (const CSmartPtr<CMotionMetricEvaluator>& metric : m_metrics) {
        if (!metric || !metric->IsValid()) {
            m_bCanSearch = false;
            return;
        }
        features += metric->GetDimensionCount();
        using namespace Attribute::MotionMatching;
        m_hasCustomCurrentValue.push_back(metric->GetTypeInfo().HasAttribute<UsesCustomCurrentValue>());
        m_hasCustomInterpolation.push_back(metric->GetTypeInfo().HasAttribute<UsesCustomSampleInterpolation>());
    }
    if (features > m_dataSet.m_nDimensionCount) m_bCanSearch = false;
}

void CMotionMatchingUpdateNode::AddNetVars(CAnimInstanceDataBuilder& builder) {
    using Record = MotionMatchingInstanceData;
    const auto selection = PartOf(m_data, &Record::m_currentSelection);
    builder.AddNetVar(m_data,
                      &Record::m_nSelectionChangeCount,
                      "MotionMatching:SelectionChangeCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          MotionMatchingInstanceData& data = Data(context);
                          data.m_previousSelection.Assign(context, data.m_currentSelection);
                          context.Set(data.m_nSelectionChangeCount, count);
                      });
    builder.AddNetVar(PartOf(selection, &MotionSelection::m_nConfigIndex),
                      &NetVarConfigIndex::m_index,
                      "MotionMatching:clipIndex.index");
    builder.AddNetVar(selection, &MotionSelection::m_flCycleZeroTime, "MotionMatching:cycleZeroTime");
    builder.AddNetVar(selection, &MotionSelection::m_flPlaybackSpeed, "MotionMatching:playbackRate");
    builder.AddNetVar(selection,
                      &MotionSelection::m_flStartTime,
                      "MotionMatching:startTime",
                      [this](CAnimUpdateContext& context, float time) {
                          MotionMatchingInstanceData& data = Data(context);
                          context.Set(data.m_currentSelection.m_flStartTime, time);
                          data.m_nSelectionUpdateId = context.GetUpdateId() + 1; // the next update shows the switch
                          data.m_currentSelection.m_vecVelocityCorrection = GetVelocityCorrection(context);
                      });
}

void CMotionMatchingUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (WasResetThisUpdate(context) || GetLastUpdateId(context) == context.GetUpdateId()) return;
    CLeafUpdateNode::Reset(context, startCycle);
    Data(context).m_currentSelection.Assign(context, {});
    Data(context).m_previousSelection.Assign(context, {});
}

void CMotionMatchingUpdateNode::RestoreInstanceState(CAnimUpdateContext& context, const KeyValues3&) const {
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
    MotionMatchingInstanceData& data = Data(context);
    const bool decides = ShouldEvaluateLogic(context);
    if (decides) {
        const CRootMotion motion = GetCachedMovementInfo(context);
        data.m_transform =
            ConcatCTransforms(context.GetSettings().m_startingLocalToWorld, motion.m_deltaTransform.ToTransform());
        data.m_vecVelocity = QuaternionRotate(data.m_transform.orientation, motion.m_vVelocityMS);
        if (const float speed = data.m_currentSelection.m_flPlaybackSpeed; speed != 0) data.m_vecVelocity /= speed;
        if (ShouldSearch(context)) SearchAndSelect(context);
        FollowTimeScale(context);
    }
    UpdateDistanceScale(context);
    if (const MotionClip clip = GetClip(data.m_currentSelection)) {
        const MotionGraphSampleContext sample = GetSample(context, data.m_currentSelection, clip);
        clip.m_pGraph->Update(sample, context);
        if (decides) clip.m_pGraph->UpdateParamSpans(sample, context);
    }
}

// Cycle and blend go on from where they are.
void CMotionMatchingUpdateNode::FollowTimeScale(CAnimUpdateContext& context) const {
    MotionSelection& selection = Data(context).m_currentSelection;
    const MotionClip clip = GetClip(selection);
    const float speed = context.GetTimeScale(), oldSpeed = selection.m_flPlaybackSpeed, time = context.GetTime();
    if (!clip || speed == oldSpeed) return;
    const float cycle = selection.GetCycle(clip, time);
    const float progress = selection.GetBlendProgress(clip, m_flBlendTime, time);
    if (speed == 0) {
        context.Set(selection.m_flCycleZeroTime, cycle);
        context.Set(selection.m_flStartTime, progress);
    } else {
        context.Set(selection.m_flCycleZeroTime, time - cycle * clip.GetDuration() / speed);
        if (oldSpeed == 0) context.Set(selection.m_flStartTime, time - progress * m_flBlendTime);
    }
    context.Set(selection.m_flPlaybackSpeed, speed);
}

void CMotionMatchingUpdateNode::UpdateDistanceScale(CAnimUpdateContext& context) const {
    const auto* movement = context.GetGraph().FindComponentOfClass<CMovementComponentUpdater>();
    if (!movement || !m_bEnableDistanceScaling) return;
    MotionSelection& selection = Data(context).m_currentSelection;
    if (movement->GetPath(context).IsEmpty()) {
        selection.m_flDistanceScale = m_distanceScale_Damping.GetDampedValue(
            selection.m_flDistanceScale, 1, context.GetDeltaTime(), context.GetTimeScale());
        return;
    }
    selection.m_flDistanceScale = 1;
    selection.m_flDistanceScaleWeight = 0;
    const float left = GetMotionToCycleEnd(context, -1).Position().Length();
    const float goal = movement->GetData(context).m_flGoalDistance;
    const float inner = m_flDistanceScale_InnerRadius, outer = m_flDistanceScale_OuterRadius;
    if (goal > outer || left <= 0.001f) return;
    selection.m_flDistanceScale =
        std::min(std::max(goal / left, m_flDistanceScale_MinScale), m_flDistanceScale_MaxScale);
    if (goal <= inner)
        selection.m_flDistanceScaleWeight = 1;
    else if (inner < outer)
        selection.m_flDistanceScaleWeight = 1 - (goal - inner) / (outer - inner);
}
