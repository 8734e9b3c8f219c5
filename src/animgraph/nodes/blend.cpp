/*
 * Blends the one or two children whose keys lie around a value. The value is damped, turned into a
 * position in the order of the children, and stored; GetPair then derives children and weights
 * from that position for updates, poses, motions and feet alike. A position means something only
 * together with the order it was found in, so sorting and storing belong together. PreUpdate
 * settles cycle, value and duration before Update hands the children their rates, and Reset does
 * the same without damping.
 */
#include "animgraph/nodes/blend.h"

#include "animgraph/cycles.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"
#include "mathlib/compare.h"

ENUM_ROWS(BlendKeyType, BLEND_KEY_TYPES)
CLASS(BlendNodeInstanceData, void, .name = "BlendNode")
REFLECTED_CLASS(CBlendUpdateNode, CAnimUpdateNodeBase,
                .bases = BASES(CBlendUpdateNode, CAnimUpdateNodeBase, IAnimVarBindingAdditionalContextLabelHelper))

void CBlendUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimUpdateNodeBase::AllocateInstanceData(builder);
    m_data = builder.Add<BlendNodeInstanceData>();
    // Measured keys can change while the graph runs, so each instance sorts an order of its own,
    // beginning with the node's.
    if (HasMeasuredKeys()) {
        m_order = builder.AddSavedArray<uint8_t>("m_order", m_sortedOrder.Count());
        std::ranges::copy(m_sortedOrder, builder.Get(m_order).begin());
    }
    // What is sent depends on what the other side can't work out. A damped value depends on its
    // past, so the position itself goes over; a locked one needs only the moment of the reset.
    // Otherwise nothing is registered here.
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    const std::string name = std::string(m_name) + "(Blend1D):";
    if (IsDamped())
        builder.AddNetVar(m_data,
                          &BlendNodeInstanceData::m_flBlendValue,
                          (name + "m_flBlendValue").c_str(),
                          {},
                          {.readOption1 = true});
    else if (m_bLockBlendOnReset)
        builder.AddNetVar(m_data,
                          &BlendNodeInstanceData::m_resetCount,
                          (name + "m_resetCount").c_str(),
                          [this](CAnimUpdateContext& context, uint8_t count) {
                              // The count is stored first; the value is then taken anew from the
                              // parameter on this machine.
                              context.Set(context.Get(m_data).m_resetCount, count);
                              UpdateBlendValue(context);
                          });
}

// --- Which children -------------------------------------------------------------------------------------

bool CBlendUpdateNode::Pair::Has(const CAnimUpdateNodeRef& child) const {
    // Compares nodes, not indices, so a node that appears twice among the children is the same
    // one.
    return std::ranges::any_of(*this, [&](const Share& share) { return share.child.Get() == child.Get(); });
}

std::span<const uint8_t> CBlendUpdateNode::GetOrder(CAnimUpdateContext& context) const {
    if (HasMeasuredKeys()) return context.Get(m_order);
    return m_sortedOrder;
}

CBlendUpdateNode::Pair CBlendUpdateNode::GetPairAt(CAnimUpdateContext& context, float position) const {
    const std::span<const uint8_t> order = GetOrder(context);
    Pair pair;
    const auto add = [&](int child, float weight) {
        // A missing child or zero weight leaves no entry, and the other share keeps its weight as
        // it is. The first entry can therefore be the upper neighbour.
        if (weight > 0 && m_children.IsValidIndex(child) && m_children[child])
            pair.shares[pair.count++] = {m_children[child], weight};
    };
    // Written as a negation so that NaN ends up here too. The fallback is child 0 itself, not the
    // first in the order.
    if (!(position >= 0 && position < float(order.size()))) {
        add(0, 1);
        return pair;
    }
    // With the order 2, 0, 1, a position of 1.25 gives child 0 a weight of 0.75 and child 1 one of
    // 0.25.
    const auto first = size_t(position);
    const float share = position - float(first);
    add(order[first], 1 - share);
    if (first + 1 < order.size()) add(order[first + 1], share);
    return pair;
}

CBlendUpdateNode::Pair CBlendUpdateNode::GetPair(CAnimUpdateContext& context) const {
    return GetPairAt(context, context.Get(m_data).m_flBlendValue);
}

// In the world, as the speeds and distances that it is compared with.
static float GetLength(const CAnimUpdateContext& context, const PositionAndYaw_t& way) {
    return way.Position().Length() * context.GetScale();
}

float CBlendUpdateNode::GetKey(CAnimUpdateContext& context, int index) const {
    if (!HasMeasuredKeys()) return m_targetValues.IsValidIndex(index) ? m_targetValues[index] : 0;
    if (!m_children.IsValidIndex(index) || !m_children[index]) return 0;
    const CAnimUpdateNodeBase& child = *m_children[index];
    switch (m_blendKeyType) {
    case BlendKeyType::BlendKey_Velocity: {
        const float duration = child.GetDuration(context);
        // A way of 150 units in 1.5 seconds gives a key of 100; without a duration there is no
        // speed to compare.
        return duration > 0 ? GetLength(context, child.GetFullCycleMotion(context)) / duration : 0;
    }
    case BlendKeyType::BlendKey_Distance: return GetLength(context, child.GetFullCycleMotion(context));
    case BlendKeyType::BlendKey_RemainingDistance:
        // Measured from the cycle of this node, not the child's, so the keys of all children refer
        // to the same moment.
        return GetLength(context, child.GetMotionToCycleEnd(context, GetCycle(context)));
    default: return 0;
    }
}

// Only measured keys change the order. Of equal ones, the first counts: the others come last, where no value lies.
CBlendUpdateNode::Keys CBlendUpdateNode::SortChildren(CAnimUpdateContext& context) const {
    Keys keys;
    for (const uint8_t child : GetOrder(context)) keys[child] = GetKey(context, child);
    if (!HasMeasuredKeys()) return keys;
    // Sorted in place in the instance data, so the next update starts from an order that is nearly
    // right. GetPair sees the change at once.
    const std::span<uint8_t> order = context.Get(m_order);
    const auto sort = [&] { // which is seldom more than a look
        for (size_t i = 1; i < order.size(); ++i)
            for (size_t k = i; k > 0 && keys[order[k]] < keys[order[k - 1]]; --k) std::swap(order[k], order[k - 1]);
    };
    sort();
    // Lengths and speeds aren't below 0, so the first key can't be taken for a repetition.
    float last = -1;
    for (const uint8_t child : order) {
        if (keys[child] == last)
            keys[child] = FLT_MAX;
        else
            last = keys[child];
    }
    sort();
    return keys;
}

// Between the closest keys below and above. Of equal keys, the first counts.
float CBlendUpdateNode::FindPosition(CAnimUpdateContext& context, const Keys& keys, float value) const {
    if (m_children.IsEmpty()) return 0;
    const std::span<const uint8_t> order = GetOrder(context);
    int below = -1, above = -1;
    float keyBelow = -FLT_MAX, keyAbove = FLT_MAX;
    for (int i = 0; i < int(order.size()); ++i) {
        const float key = keys[order[i]];
        // The strict comparison with the best so far lets the first of equal keys win.
        if (key <= value && key > keyBelow) keyBelow = key, below = i;
        if (key >= value && key < keyAbove) keyAbove = key, above = i;
    }
    // Outside the keys one side is still -1, and the larger index is the end that was found: with
    // keys 0, 100 and 200, a value of 250 gives 2. If neither was found, -1 makes GetPairAt fall
    // back to child 0.
    if (below == -1 || above == -1) return float(std::max(below, above));
    // For the same keys, 150 gives 1 + 50 / 100 = 1.5. A value that equals a key has it on both
    // sides, and the test avoids dividing 0 by 0.
    return AlmostEqual(keyBelow, keyAbove, 10) ? float(below)
                                               : float(below) + (value - keyBelow) / (keyAbove - keyBelow);
}

// --- The update -----------------------------------------------------------------------------------------

void CBlendUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    if (m_children.IsEmpty()) return;
    BlendNodeInstanceData& data = context.Get(m_data);
    const bool evaluatesLogic = ShouldEvaluateLogic(context), ownsCycle = evaluatesLogic && m_bSyncCycles;
    const bool isLocked = m_bLockBlendOnReset || (m_bLockWhenWaning && context.IsWaning());
    if (!evaluatesLogic && IsDamped()) { // the value comes from the server
        // The order is still sorted here, because the position that arrives is an index into it.
        if (!isLocked || IsNew(context)) SortChildren(context);
        return;
    }

    if (ownsCycle) {
        // Last updated in 5 and now in 7, the node has missed one and its cycle must resume. After
        // a reset in this update, Reset has already started it.
        const bool wasSkipped = GetLastUpdateId(context) + 1 < context.GetUpdateId();
        if (wasSkipped && !WasResetThisUpdate(context)) data.m_cycle.Resume(context);
        data.m_cycle.Play(context, m_bLoop, true);
        // Holds for a negative duration too, which UpdateDuration gives for a negative speed.
        if (!(data.m_cycle.m_flDuration > 0)) FollowChild(context);
    } else if (m_bSyncCycles) {
        FollowChild(context);
    }
    // Sets the value to its goal beforehand, so damping has no distance to cover when a locked
    // node starts.
    if (isLocked && IsNew(context)) data.m_dampedValue = context.GetFloatValue(m_blendValueSource, m_paramIndex);
    // A locked node takes its value once, when it is new, and keeps it from then on.
    if (!isLocked || IsNew(context)) UpdateBlendValue(context);
    // Comes after the blend value, whose update may have changed the duration that is passed on
    // here.
    if (ownsCycle) data.m_cycle.SetRate(context, context.GetTimeScale(), data.m_cycle.m_flDuration);
}

// The node is where a child is that it doesn't lead: without a duration of its own, as when the character steps back,
// and on clients.
void CBlendUpdateNode::FollowChild(CAnimUpdateContext& context) const {
    const Pair pair = GetPair(context);
    if (pair.count == 0) return;
    const CAnimUpdateNodeBase& child = *pair.shares[0].child;
    // The child's cycle is moved on by this update's time, at the node's duration if that is
    // positive and at the child's otherwise.
    const float own = GetDuration(context);
    const float cycle = AdvanceCycle(child.GetCycle(context),
                                     context.GetDeltaTime(),
                                     context.GetTimeScale(),
                                     own > 0 ? own : child.GetDuration(context),
                                     m_bLoop)
                            .cycle;
    context.Get(m_data).m_cycle.Start(context, cycle);
}

void CBlendUpdateNode::UpdateBlendValue(CAnimUpdateContext& context) const {
    BlendNodeInstanceData& data = context.Get(m_data);
    data.m_dampedValue = m_damping.GetDampedValue(data.m_dampedValue,
                                                  context.GetFloatValue(m_blendValueSource, m_paramIndex),
                                                  context.GetDeltaTime(),
                                                  context.GetTimeScale());
    // Must be read before SortChildren, which can reorder the children under the old position.
    const Pair before = GetPair(context);
    const float position = FindPosition(context, SortChildren(context), data.m_dampedValue);
    if (m_bSyncCycles && ShouldEvaluateLogic(context)) {
        // Only a child that joins is put at the node's cycle. When the position goes from 0.9 to
        // 1.1, children 0 and 1 give way to 1 and 2, and only 2 is reset; resetting 1 would
        // disturb one that is playing.
        for (const Share& share : GetPairAt(context, position))
            if (!before.Has(share.child)) share.child->Reset(context, data.m_cycle.m_flCycle);
    }
    context.Set(data.m_flBlendValue, position);
    // Needs the new position in place, as it takes its weights from GetPair.
    UpdateDuration(context);
}

void CBlendUpdateNode::UpdateDuration(CAnimUpdateContext& context) const {
    BlendNodeInstanceData& data = context.Get(m_data);
    const bool isSpeed = m_blendKeyType == BlendKeyType::BlendKey_Velocity; // the value is the speed to go at
    float length = 0;
    CMeanDuration duration;
    for (const Share& share : GetPair(context)) {
        length += share.weight * GetLength(context, share.child->GetFullCycleMotion(context));
        duration.Add(share.child->GetDuration(context), share.weight);
    }
    // Equal shares of 100 and 200 units make 150, which at a speed of 100 take 1.5 seconds. Close
    // to a standstill the quotient would grow without bound, so kEndless replaces it.
    const float timeForLength = std::abs(data.m_dampedValue) > 0.001f ? length / data.m_dampedValue : kEndless;
    data.m_cycle.SetRate(context, data.m_cycle.m_flPlaybackRate, isSpeed ? timeForLength : duration.Get());
}

void CBlendUpdateNode::Update(CAnimUpdateContext& context) const {
    // Set in PreUpdate or Reset; when synchronising, each child's rate follows from its own
    // duration and this one, to keep the cycles together.
    const float duration = GetDuration(context);
    const bool synchronises = m_bSyncCycles && ShouldEvaluateLogic(context);
    for (const Share& share : GetPair(context))
        context.UpdateChildInStep(share.child,
                                  share.weight,
                                  synchronises ? GetSynchronousRate(share.child->GetDuration(context), duration) : 1);
}

void CBlendUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    CPoseBlend blend;
    for (const Share& share : GetPair(context)) blend.Add(share.child->GetPoseHandle(context), share.weight);
    SetPoseHandle(context, blend.Record(context, *this));
}

void CBlendUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    // When BeginReset declines, the value, the cycle and the children stay as they are.
    if (!BeginReset(context)) return;
    BlendNodeInstanceData& data = context.Get(m_data);
    data.m_dampedValue = context.GetFloatValue(m_blendValueSource, m_paramIndex);
    // Must precede SortChildren, since keys of the remaining distance are measured from this
    // cycle.
    data.m_cycle.m_flCycle = startCycle;
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    context.Set(data.m_flBlendValue, FindPosition(context, SortChildren(context), data.m_dampedValue));
    // The position is stored by now, so these are the children of the new pair, and both start
    // over, unlike in UpdateBlendValue.
    for (const Share& share : GetPair(context)) share.child->Reset(context, startCycle);
    data.m_cycle.SetRate(context, 1, data.m_cycle.m_flDuration);
    data.m_cycle.Start(context, startCycle);
}

void CBlendUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    context.Get(m_data).m_cycle.Resume(context);
}

// --- Questions of the parent ----------------------------------------------------------------------------

bool CBlendUpdateNode::IsChildActive(CAnimUpdateContext& context, int index) const {
    return m_children.IsValidIndex(index) && m_children[index] && GetPair(context).Has(m_children[index]);
}
float CBlendUpdateNode::GetCycle(CAnimUpdateContext& context) const { return context.Get(m_data).m_cycle.m_flCycle; }
float CBlendUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_cycle.m_flDuration;
}

bool CBlendUpdateNode::IsFinished(CAnimUpdateContext& context) const {
    // True for an empty pair, so a node without usable children counts as finished.
    return std::ranges::all_of(GetPair(context), [&](const Share& share) { return share.child->IsFinished(context); });
}

float CBlendUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    float sum = 0;
    for (const Share& share : GetPair(context)) {
        const float remaining = share.child->GetTimeRemaining(context);
        // An endless child makes the blend endless; weighted by 0.5, FLT_MAX would pass for a
        // finite time.
        if (remaining >= FLT_MAX) return FLT_MAX;
        sum += share.weight * remaining;
    }
    return sum;
}

template <class Ask> CRootMotion CBlendUpdateNode::BlendMotion(CAnimUpdateContext& context, Ask ask) const {
    CMotionBlend blend;
    for (const Share& share : GetPair(context)) blend.Add(ask(*share.child), share.weight);
    // Measured keys are lengths or speeds, so the mean must keep the full length that children
    // moving in different directions would partly cancel.
    return HasMeasuredKeys() ? blend.GetMeanOfFullLength() : blend.GetMean();
}

PositionAndYaw_t CBlendUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    return BlendMotion(context, [&](const auto& child) { return child.GetFullCycleMotion(context); }).m_deltaTransform;
}
PositionAndYaw_t CBlendUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    // -1 asks for the node's own cycle, as 0 is a valid place to start from.
    const float from = fromCycle == -1 ? GetCycle(context) : fromCycle;
    return BlendMotion(context, [&](const auto& child) { return child.GetMotionToCycleEnd(context, from); })
        .m_deltaTransform;
}
CRootMotion CBlendUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    return BlendMotion(context, [&](const auto& child) { return child.GetCachedMovementInfo(context); });
}

void CBlendUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                     CFootMotionArray& feet) const {
    const Pair pair = GetPair(context);
    // With an empty pair the feet stay as the caller passed them.
    if (pair.count > 0) pair.shares[0].child->GetCachedFootMotion(context, root, feet);
    if (pair.count < 2) return;
    CFootMotionArray others(feet.Count());
    pair.shares[1].child->GetCachedFootMotion(context, root, others);
    // The feet start as those of the first child, so the weight is how far they go towards the
    // second: 0.25 at position 1.25.
    BlendFeet(feet, others, pair.shares[1].weight, m_bSyncCycles ? FootBlend::Cyclic : FootBlend::Linear);
}
