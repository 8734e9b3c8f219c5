/*
 * Plays a tree of motions as if it were a single one: sequences are the leaves, and blends mix two
 * neighbouring children by a parameter. The graph hands each request to its root, and blends pass
 * it on to the children that FindBlendPair picks, so pose, events, root movement, feet and
 * duration agree on the same weights. Nodes keep no playback state in these methods; the step,
 * parameters and model come in with each call. Without a root the graph gives empty results, and a
 * duration of -1.
 */
#include "animgraph/motionmatching/motiongraph.h"

#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"
#include "animgraph/poses/sampling.h"
#include "mathlib/compare.h"
#include "modeldata/model.h"

REFLECTED_CLASS(CMotionNode, Reflection::Object)
REFLECTED_CLASS(CMotionNodeSequence, CMotionNode)
CLASS(MotionBlendItem, void)
REFLECTED_CLASS(CMotionNodeBlend1D, CMotionNode)
CLASS(CMotionGraph, void)
CLASS(CEditableMotionGraph, CMotionGraph)

CAnimNodePath CMotionNode::GetPath() const {
    // The path holds just this node's id, and operations that the node records are filed under it.
    CAnimNodePath path;
    path.Append(m_id);
    return path;
}

// --- Sequence -------------------------------------------------------------------------------------------

CycleStep CMotionNodeSequence::GetStep(const MotionGraphSampleContext& sample) const {
    const CycleStep& step = sample.m_Step;
    // Only the sign of the speed matters here, as its size is already in GetDuration. Played
    // backwards, a step from 0.2 to 0.3 becomes one from 0.8 to 0.7.
    return m_flPlaybackSpeed < 0 ? CycleStep{1 - step.from, 1 - step.to} : step;
}

CPoseHandle CMotionNodeSequence::RecordPoseOperations(const MotionGraphSampleContext& sample,
                                                      CPoseRecipe& recipe) const {
    // The pose is that of the step's end. A step can run past the end of a loop, or below 0 when
    // mirrored, so the cycle is wrapped: 1.05 becomes 0.05.
    return recipe.Add<CFetchCyclePoseOperation>(GetPath(), m_hSequence, WrapCycle(GetStep(sample).to));
}

void CMotionNodeSequence::Update(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const {
    context.FireSequenceEvents(m_hSequence, GetStep(sample), sample.m_Graph.m_bLoop);
    context.ApplyTagSpans(m_tags, GetStep(sample), sample.m_Graph.m_bLoop);
    // Events and tags are handled first and without this test; only the layer needs a real
    // sequence.
    if (m_hSequence != -1) context.AddSequenceLayer(m_hSequence, GetStep(sample));
}

CRootMotion CMotionNodeSequence::GetMovement(const MotionGraphSampleContext& sample) const {
    if (!sample.m_pModel || !sample.m_pModel->IsValidSequence(m_hSequence)) return {};
    // Databases have been built with the animation's own speed.
    const float speed = m_flPlaybackSpeed < 0 ? -1 : 1;
    // The speed gives only the direction, so a sequence played at 2 or at 0.5 passes 1 here.
    return GetSequenceRootMotion(sample.m_pModel->GetSequence(m_hSequence), GetStep(sample), speed);
}

void CMotionNodeSequence::GetFootMotion(const MotionGraphSampleContext& sample, const PositionAndYaw_t& root,
                                        CFootMotionArray& feet) const {
    if (!sample.m_pModel) return;
    // The duration is that of the whole configuration, not of this sequence, so all children of a
    // blend have their feet timed alike.
    SampleFeet(sample.m_pModel->GetSequence(m_hSequence),
               feet,
               root,
               GetStep(sample),
               sample.m_Config.m_flDuration,
               sample.m_Graph.m_bLoop);
}

float CMotionNodeSequence::GetDuration(const CModel* model, std::span<const float, kMaxMotionParameters>) const {
    // At speed 0 the motion never ends, and the division below would fail. Otherwise a 2 second
    // sequence at -0.5 lasts 4 seconds.
    if (!model || m_flPlaybackSpeed == 0) return FLT_MAX;
    return model->GetSequence(m_hSequence).GetDuration() / std::abs(m_flPlaybackSpeed);
}

// --- Blend ----------------------------------------------------------------------------------------------

std::array<CMotionNodeBlend1D::Share, 2>
CMotionNodeBlend1D::FindBlendPair(std::span<const float, kMaxMotionParameters> parameters) const {
    // Finds the nearest key on either side of the value, whatever the order of the items; of equal
    // keys the first one stays. The lower share is in slot 0 and the upper in slot 1, which
    // GetFootMotion relies on. An index out of range gives two empty shares.
    if (m_nParamIndex < 0 || m_nParamIndex >= kMaxMotionParameters) return {};
    const float value = parameters[m_nParamIndex];
    const MotionBlendItem *lower = nullptr, *upper = nullptr;
    for (const MotionBlendItem& item : m_blendItems) {
        const float key = item.m_flKeyValue;
        if (key <= value && (!lower || key > lower->m_flKeyValue)) lower = &item;
        if (key >= value && (!upper || key < upper->m_flKeyValue)) upper = &item;
    }
    // With a key on one side only, that child gets the full weight, so values outside the keys are
    // held at the nearest one. If both keys are as good as equal, t stays 0 and the lower child
    // plays alone, which also avoids dividing by 0. Keys 0 and 100 at value 25 give 0.75 and 0.25.
    float t = lower ? 0 : 1;
    if (lower && upper && !AlmostEqual(lower->m_flKeyValue, upper->m_flKeyValue, 10))
        t = (value - lower->m_flKeyValue) / (upper->m_flKeyValue - lower->m_flKeyValue);
    auto share = [](const MotionBlendItem* item, float weight) {
        // A child without weight is left out altogether, so callers don't fire its events or
        // record its pose.
        return item && weight > 0 ? Share{item->m_pChild.Get(), weight} : Share{};
    };
    return {share(lower, 1 - t), share(upper, t)};
}

CPoseHandle CMotionNodeBlend1D::RecordPoseOperations(const MotionGraphSampleContext& sample,
                                                     CPoseRecipe& recipe) const {
    CPoseHandle poses[2];
    float weights[2];
    int count = 0;
    for (const Share& share : FindBlendPair(sample.m_Config.m_paramValues)) {
        if (!share.child) continue;
        poses[count] = share.child->RecordPoseOperations(sample, recipe);
        weights[count++] = share.weight;
    }
    // One pose needs no blending and is passed on as it is; with no child at all this is an empty
    // handle.
    if (count < 2) return poses[0];
    return recipe.Add<CBlendPoseOperation>(
        GetPath(), std::span<const CPoseHandle>(poses), std::span<const float>(weights));
}

void CMotionNodeBlend1D::Update(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const {
    // Both children get the whole step, so events of each fire however small its weight.
    for (const Share& share : FindBlendPair(sample.m_Config.m_paramValues))
        if (share.child) share.child->Update(sample, context);
}

CRootMotion CMotionNodeBlend1D::GetMovement(const MotionGraphSampleContext& sample) const {
    CRootMotion motion;
    // Movements are added by weight, in keeping with the mixed pose: 100 at 0.75 and 200 at 0.25
    // make 125.
    for (const Share& share : FindBlendPair(sample.m_Config.m_paramValues))
        if (share.child) motion += share.child->GetMovement(sample) * share.weight;
    return motion;
}

void CMotionNodeBlend1D::GetFootMotion(const MotionGraphSampleContext& sample, const PositionAndYaw_t& root,
                                       CFootMotionArray& feet) const {
    const auto [lower, upper] = FindBlendPair(sample.m_Config.m_paramValues);
    if (lower.child) lower.child->GetFootMotion(sample, root, feet);
    if (!upper.child) return;
    // The upper child needs an array of its own, as large as the first, or it would write over the
    // lower child's feet before they are blended. When it plays alone its weight is 1.
    CFootMotionArray others(feet.Count());
    upper.child->GetFootMotion(sample, root, others);
    BlendFeet(feet, others, upper.weight, FootBlend::Cyclic);
}

float CMotionNodeBlend1D::GetDuration(const CModel* model,
                                      std::span<const float, kMaxMotionParameters> parameters) const {
    float duration = 0;
    // The average is weighted: 1 second at 0.75 and 2 seconds at 0.25 last 1.25. The parameters
    // are passed on because a child may be a blend itself.
    for (const Share& share : FindBlendPair(parameters))
        if (share.child) duration += share.weight * share.child->GetDuration(model, parameters);
    return duration;
}

// --- Graph ----------------------------------------------------------------------------------------------

void CMotionGraph::Update(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const {
    // The graph's own tags follow the step as it comes, even if a sequence below plays backwards.
    context.ApplyTagSpans(m_tags, sample.m_Step, m_bLoop);
    if (m_pRootNode) m_pRootNode->Update(sample, context);
}

void CMotionGraph::UpdateParamSpans(const MotionGraphSampleContext& sample, CAnimUpdateContext& context) const {
    // Update doesn't do this, so parameter spans need a call of their own.
    m_paramSpans.Update(context, sample.m_Step);
}

CPoseHandle CMotionGraph::RecordPoseOperations(const MotionGraphSampleContext& sample, CPoseRecipe& recipe) const {
    return m_pRootNode ? m_pRootNode->RecordPoseOperations(sample, recipe) : CPoseHandle();
}

CRootMotion CMotionGraph::GetMovement(const MotionGraphSampleContext& sample) const {
    return m_pRootNode ? m_pRootNode->GetMovement(sample) : CRootMotion();
}

void CMotionGraph::GetFootMotion(const MotionGraphSampleContext& sample, const PositionAndYaw_t& root,
                                 CFootMotionArray& feet) const {
    if (m_pRootNode) m_pRootNode->GetFootMotion(sample, root, feet);
}

float CMotionGraph::GetDuration(const CModel* model, std::span<const float, kMaxMotionParameters> parameters) const {
    // -1 tells a graph without a root from a blend without a child, which gives 0.
    return m_pRootNode ? m_pRootNode->GetDuration(model, parameters) : -1;
}
