/*
 * Keeps the bookkeeping that graph nodes share, and gives nodes with no, one or two children their
 * default behaviour. A character's state is reached through the context, by record handles that
 * AllocateInstanceData must have set first. Questions about cycle, duration or remaining time go
 * down the tree: a node with one child hands on its answer, one with two picks an answer or
 * combines both. With SyncChildren, the latter also works out in Update at which rates its
 * children come together, and keeps these for its next update.
 */
#include "animgraph/updatenode.h"

#include "animgraph/cycles.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/updatecontext.h"

#include <algorithm>
#include <cmath>
#include <functional>

ENUM_ROWS(AnimNodeNetworkMode, ANIM_NODE_NETWORK_MODES)
ENUM_ROWS(BinaryNodeTiming, BINARY_NODE_TIMINGS)
ENUM_ROWS(BinaryNodeChildOption, BINARY_NODE_CHILDREN)
CLASS(AnimNodeBaseInstanceData_t, void)
CLASS(BinaryNodeInstanceData, void, .name = "BinaryNode")
CLASS(CAnimUpdateNodeRef, void)
REFLECTED_CLASS(CAnimUpdateNodeBase, Reflection::Object)
REFLECTED_CLASS(CLeafUpdateNode, CAnimUpdateNodeBase)
REFLECTED_CLASS(CUnaryUpdateNode, CAnimUpdateNodeBase)
REFLECTED_CLASS(CBinaryUpdateNode, CAnimUpdateNodeBase)

// --- All nodes ------------------------------------------------------------------------------------------

void CAnimUpdateNodeBase::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    // The ids of the whole path go in before Add, so the builder has them when the record is
    // added.
    for (AnimNodeID id : m_nodePath.Ids()) builder.Distinguish("node", id.m_id);
    m_baseData = builder.Add<AnimNodeBaseInstanceData_t>();
}

AnimNodeBaseInstanceData_t& CAnimUpdateNodeBase::GetInstanceRecord(CAnimUpdateContext& context) const {
    return context.Get(m_baseData);
}

CPoseHandle CAnimUpdateNodeBase::GetPoseHandle(CAnimUpdateContext& context) const {
    return GetInstanceRecord(context).m_hPose;
}

void CAnimUpdateNodeBase::Reset(CAnimUpdateContext& context, float) const {
    AnimNodeBaseInstanceData_t& data = GetInstanceRecord(context);
    // Only the low 16 bits fit the field, so whoever compares it has to cut the current id in the
    // same way. Update 70000 is kept as 4464.
    data.m_nResetUpdateId = uint16_t(context.GetUpdateId());
    data.m_bPlays = true;
}

bool CAnimUpdateNodeBase::BeginReset(CAnimUpdateContext& context) const {
    if (WasResetThisUpdate(context) || GetLastUpdateId(context) == context.GetUpdateId()) return false;
    // The qualified call skips virtual dispatch, so an override of Reset can begin with BeginReset
    // without calling itself.
    CAnimUpdateNodeBase::Reset(context, 0);
    return true;
}

bool CAnimUpdateNodeBase::IsNew(CAnimUpdateContext& context) const {
    // A fresh record supplies the values to compare with, so the defaults stand only in the
    // struct.
    const AnimNodeBaseInstanceData_t &record = GetInstanceRecord(context), initial;
    return record.m_nLastUpdateId == initial.m_nLastUpdateId && record.m_nResetUpdateId == initial.m_nResetUpdateId;
}

bool CAnimUpdateNodeBase::WasResetThisUpdate(CAnimUpdateContext& context) const {
    return GetInstanceRecord(context).m_nResetUpdateId == uint16_t(context.GetUpdateId());
}

bool CAnimUpdateNodeBase::ShouldEvaluateLogic(CAnimUpdateContext& context) const {
    return m_networkMode == AnimNodeNetworkMode::ClientSimulate || context.GetSettings().EvaluatesLocally();
}

const AnimNodeInstanceKind& CAnimUpdateNodeBase::GetInstanceKind() const {
    return kAnimNodeInstance<CAnimNodeInstanceBase>;
}

CRootMotion CAnimUpdateNodeBase::GetCachedMovementInfo(CAnimUpdateContext& context) const {
    if (!context.RecordOf(*this).hasMovement) {
        const CRootMotion movement = GetMovementInfo(context);
        // The record is looked up again because GetMovementInfo may ask children, which fill
        // records of their own. No reference is held across that call.
        CAnimUpdateContext::NodeRecord& record = context.RecordOf(*this);
        record.movement = movement;
        record.hasMovement = true;
    }
    return context.RecordOf(*this).movement;
}

void CAnimUpdateNodeBase::GetCachedFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                              CFootMotionArray& feet) const {
    // An index into the context's m_Feet, negative until the node has answered. The root isn't
    // compared: later callers get the feet computed for the first one's root.
    const int known = context.RecordOf(*this).feet;
    if (known >= 0) {
        feet = context.m_Feet[known];
        return;
    }
    GetFootMotion(context, root, feet);
    // The size is read after GetFootMotion, since children asked by it append their own feet. If
    // one child has taken index 0, this node takes 1.
    context.RecordOf(*this).feet = int(context.m_Feet.size());
    context.m_Feet.push_back(feet);
}

// --- Leaf nodes -----------------------------------------------------------------------------------------

const CAnimUpdateNodeRef& CLeafUpdateNode::GetChild(int) const {
    // Static, because a reference to it is returned. It holds no node, so it tests as false.
    static const CAnimUpdateNodeRef none;
    return none;
}

// --- Nodes with one child -------------------------------------------------------------------------------

void CUnaryUpdateNode::Update(CAnimUpdateContext& context) const { context.UpdateChild(m_pChildNode); }
void CUnaryUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    // Reads the child's handle, so the child's UpdatePose has to come first. Without a child the
    // handle is cleared, and no earlier pose stays behind.
    SetPoseHandle(context, m_pChildNode ? m_pChildNode->GetPoseHandle(context) : CPoseHandle());
}
float CUnaryUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    return m_pChildNode ? m_pChildNode->GetCycle(context) : 0;
}
float CUnaryUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return m_pChildNode ? m_pChildNode->GetDuration(context) : 0;
}
PositionAndYaw_t CUnaryUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    return m_pChildNode ? m_pChildNode->GetFullCycleMotion(context) : PositionAndYaw_t();
}
PositionAndYaw_t CUnaryUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    return m_pChildNode ? m_pChildNode->GetMotionToCycleEnd(context, fromCycle) : PositionAndYaw_t();
}
bool CUnaryUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    return m_pChildNode && m_pChildNode->IsFinished(context);
}
float CUnaryUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    // A missing child never finishes, which agrees with IsFinished answering false.
    return m_pChildNode ? m_pChildNode->GetTimeRemaining(context) : FLT_MAX;
}
CRootMotion CUnaryUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    return m_pChildNode ? m_pChildNode->GetCachedMovementInfo(context) : CRootMotion();
}
void CUnaryUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                     CFootMotionArray& feet) const {
    if (m_pChildNode) m_pChildNode->GetCachedFootMotion(context, root, feet);
}
void CUnaryUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CAnimUpdateNodeBase::Reset(context, startCycle);
    if (m_pChildNode) m_pChildNode->Reset(context, startCycle);
}

// --- Nodes with two children ----------------------------------------------------------------------------

void CBinaryUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimUpdateNodeBase::AllocateInstanceData(builder);
    // Only this timing gets the record, so GetSynchronousRates, which reads it, must not be called
    // for the others.
    if (m_timingBehavior == BinaryNodeTiming::SyncChildren) m_synchronised = builder.Add<BinaryNodeInstanceData>();
}

void CBinaryUpdateNode::Update(CAnimUpdateContext& context) const {
    std::array<float, 2> rates{1, 1};
    // Comes before either child is updated: the rates depend on where both are now, and a child
    // updated first would pass for one that another parent has moved.
    if (m_timingBehavior == BinaryNodeTiming::SyncChildren) rates = GetSynchronousRates(context);
    context.UpdateChildInStep(m_pChild1, 1, rates[0]);
    context.UpdateChildInStep(m_pChild2, 1, rates[1]);
}

template <class Blend>
float CBinaryUpdateNode::BlendTiming(CAnimUpdateContext& context, float ofChild1, float ofChild2, Blend blend) const {
    const auto counts = [&](const CAnimUpdateNodeRef& child) { return child && child->GetDuration(context) > 0; };
    // Past this line both count or neither does, so when child 1 counts, child 2 exists as well.
    // If neither counts, both values are still blended.
    if (counts(m_pChild1) != counts(m_pChild2)) return counts(m_pChild1) ? ofChild1 : ofChild2;
    if (counts(m_pChild1) && m_pChild1->IsFinished(context) != m_pChild2->IsFinished(context))
        return m_pChild1->IsFinished(context) ? ofChild2 : ofChild1; // who stands at his end holds nobody back
    return blend(m_flTimingBlend, ofChild1, ofChild2);
}

// A rate counts from the next update on: in this one, the children still play at the last one. So both are to meet at
// the end of the next. When they are farther apart than one can hurry and the other wait, that takes a while.
std::array<float, 2> CBinaryUpdateNode::GetSynchronousRates(CAnimUpdateContext& context) const {
    BinaryNodeInstanceData& data = context.Get(m_synchronised);
    if (data.m_nLastUpdateId == context.GetUpdateId()) return {1, 1}; // a replay shows it again, and nothing plays
    // The stored rates hold only if the node ran in the update just before and wasn't reset since.
    // This has to be worked out before the id is overwritten below.
    const bool goesOn = data.m_nLastUpdateId + 1 == context.GetUpdateId() && !WasResetThisUpdate(context);
    data.m_nLastUpdateId = context.GetUpdateId();
    const float elapsed = context.GetDeltaTime(), scale = context.GetTimeScale();
    if (!(elapsed > 0)) { // the children play on as they were to in this update
        // Stored rates include the time scale, returned ones don't. A stored 1.5 at scale 0.5 is
        // returned as 3. Without rates to go on with, both children get 1; a scale of zero gives 0
        // and avoids the division.
        if (!goesOn || !(scale > 0)) data.m_flRates[0] = data.m_flRates[1] = scale;
        if (!(scale > 0)) return {};
        return {data.m_flRates[0] / scale, data.m_flRates[1] / scale};
    }
    const auto getStep = [&](float duration) { // at rate 1
        // The share of a cycle played in this update: 0.1 s of a 2 s cycle at scale 1 is 0.05.
        // Zero marks a child whose rate can't steer it.
        return duration > 0 && !IsEndless(duration) ? elapsed * scale / duration : 0;
    };

    // Both are to be at `middle`, one `advance` further on.
    const CAnimUpdateNodeRef* children[2] = {&m_pChild1, &m_pChild2};
    // Places end up between 0 and 1, so -1 can say that no child leads yet.
    float steps[2] = {}, places[2] = {}, middle = -1, advance = getStep(GetDuration(context));
    for (int i = 0; i < 2; ++i) {
        if (!*children[i]) continue;
        const CAnimUpdateNodeBase& child = **children[i];
        steps[i] = getStep(child.GetDuration(context));
        places[i] = child.GetCycle(context);
        // A child that another parent has moved already can't be moved again, so the other one follows it.
        const bool hasMoved = child.GetLastUpdateId(context) == context.GetUpdateId();
        // Adds what the child will still play in this update. At 0.9 with rate 1.5 and a step of
        // 0.1 it comes to 1.05, which the next line wraps to 0.05. A moved child's cycle already
        // contains this.
        if (!hasMoved && goesOn && scale > 0) places[i] += data.m_flRates[i] / scale * steps[i];
        places[i] -= std::floor(places[i]);
        // The first moved child that isn't finished leads. Its own distance is then just its step,
        // which gives it rate 1.
        if (hasMoved && middle == -1 && !child.IsFinished(context)) middle = places[i], advance = steps[i];
    }
    if (middle == -1)
        middle =
            BlendTiming(context, places[0], places[1], [](float t, float a, float b) { return BlendCycle(t, a, b); });

    std::array<float, 2> rates{};
    for (int i = 0; i < 2; ++i) {
        if (steps[i] > 0) {
            const float ahead = places[i] - middle;
            // Rounding takes the short way round the cycle. With the child at 0.95 and `middle` at
            // 0.05, `ahead` is 0.9 and becomes -0.1: it is behind. An advance of 0.05 makes the
            // distance 0.15.
            const float distance = advance - (ahead - std::round(ahead));
            // The limits apply to the distance, not to the rate: 0.15 is cut to 0.1, and a step of
            // 0.04 makes that a rate of 2.5. The lower limit keeps a child that is ahead from
            // stopping or playing backwards.
            rates[i] = std::clamp(distance, advance / 2, advance * 2) / steps[i];
        } else if (scale > 0) {
            rates[i] = 1; // what stands still does so by itself
        }
        // Kept with the scale in it, so the next update can predict the child's place even if the
        // scale has changed by then.
        data.m_flRates[i] = rates[i] * scale;
    }
    return rates;
}

// Asks the child that counts, or both. A missing child answers `none`, or `noneOfTwo` beside the other one.
template <class T, class Combine>
static T AskForTiming(const CBinaryUpdateNode& node, CAnimUpdateContext& context,
                      T (CAnimUpdateNodeBase::*question)(CAnimUpdateContext&) const, T none, T noneOfTwo,
                      Combine combine) {
    auto ask = [&](const CAnimUpdateNodeRef& child, T missing) {
        // The member pointer is called virtually, so the child's own override answers.
        return child ? ((*child).*question)(context) : missing;
    };
    switch (node.m_timingBehavior) {
    case BinaryNodeTiming::UseChild1: return ask(node.m_pChild1, none);
    case BinaryNodeTiming::UseChild2: return ask(node.m_pChild2, none);
    case BinaryNodeTiming::SyncChildren: return combine(ask(node.m_pChild1, noneOfTwo), ask(node.m_pChild2, noneOfTwo));
    }
    // Reached when the timing is none of the three named values.
    return none;
}

// With t = 0.25, durations of 2 and 4 seconds give 2.5.
static float GetMean(float t, float a, float b) { return (1 - t) * a + t * b; }

float CBinaryUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    return AskForTiming(*this, context, &CAnimUpdateNodeBase::GetCycle, 0.0f, 0.0f, [&](float a, float b) {
        return BlendTiming(context, a, b, GetMean);
    });
}
float CBinaryUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    // -1 says that the chosen child is missing. Beside another child, 0 is enough for BlendTiming
    // to pass over it.
    return AskForTiming(*this, context, &CAnimUpdateNodeBase::GetDuration, -1.0f, 0.0f, [&](float a, float b) {
        return BlendTiming(context, a, b, GetMean);
    });
}
bool CBinaryUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    // Both have to be finished. A missing child answers false, so the node doesn't finish either.
    return AskForTiming(*this, context, &CAnimUpdateNodeBase::IsFinished, false, false, std::logical_and<>());
}
float CBinaryUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    return AskForTiming(*this, context, &CAnimUpdateNodeBase::GetTimeRemaining, FLT_MAX, FLT_MAX, [](float a, float b) {
        // The node lasts as long as the child that takes longer, in keeping with IsFinished.
        return std::max(a, b);
    });
}

void CBinaryUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CAnimUpdateNodeBase::Reset(context, startCycle);
    // Synchronised children are both reset, whatever their flags say, so that they start from the
    // same cycle. The base's reset above also makes GetSynchronousRates drop the old rates.
    const bool both = m_timingBehavior == BinaryNodeTiming::SyncChildren;
    if (m_pChild1 && (m_bResetChild1 || both)) m_pChild1->Reset(context, startCycle);
    if (m_pChild2 && (m_bResetChild2 || both)) m_pChild2->Reset(context, startCycle);
}
