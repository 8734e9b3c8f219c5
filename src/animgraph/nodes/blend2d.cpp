/*
 * Mixes animations and child nodes placed on a plane into one pose, one motion and one duration,
 * weighted by where a point read from two inputs lies among them. An update settles the point,
 * then the active items and their weights, then the duration, since these steps build on one
 * another through the instance data. Poses, movement, events and child updates then use those
 * items without choosing again. A node that doesn't evaluate logic takes the clock, the resets and
 * a damped point from networked values, but works out items and duration itself. At a negative
 * speed the stored cycle falls from 1 to 0, while the parent sees progress from 0 to 1.
 */
#include "animgraph/nodes/blend2d.h"

#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"
#include "animgraph/poses/sampling.h"
#include "modeldata/model.h"

ENUM_ROWS(Blend2DMode, BLEND_2D_MODES)
CLASS(BlendItem_t, void)
CLASS(ActiveBlendItems_t, void)
CLASS(Blend2DInstanceData, void, .name = "GridBlendNode")
REFLECTED_CLASS(CBlend2DUpdateNode, CAnimUpdateNodeBase)
CLASS(IBlend2DAnimNodeInstance, void)
REFLECTED_CLASS(CBlend2DAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CBlend2DAnimNodeInstance, CAnimNodeInstanceBase, IBlend2DAnimNodeInstance))

void CBlend2DUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimUpdateNodeBase::AllocateInstanceData(builder);
    m_data = builder.Add<Blend2DInstanceData>();
    if (m_playbackSpeed < 0) { // it begins at the end
        builder.Get(m_data).m_cycle.m_flCycle = 1;
        builder.Get(m_data).m_cycle.m_flPlaybackRate = -1;
    }
    // Nodes that clients simulate register no networked values. The record and its starting cycle
    // above are needed in either case.
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    using Data = Blend2DInstanceData;
    builder.AddNetVar(m_data, &Data::m_resetCycleValue, "Blend2D:m_resetCycleValue");
    // The counter tells of a reset even when the start cycle is the same as last time. Its
    // callback reads m_resetCycleValue, which Reset writes along with it.
    builder.AddNetVar(
        m_data, &Data::m_resetCount, "Blend2D:m_resetCount", [this](CAnimUpdateContext& context, uint8_t count) {
            Data& data = context.Get(m_data);
            context.Set(data.m_resetCount, count);
            // Both ends of the step get the same cycle, so that the jump doesn't count as a
            // distance played.
            data.m_cycle.m_flCycle = data.m_cycle.m_flPrevCycle = data.m_resetCycleValue;
            // Without damping the point isn't networked, so it is read from the inputs here. A
            // damped point comes through the two callbacks below.
            if (m_damping.m_speedFunction == DampingSpeedFunction::NoDamping) SnapToInput(context);
        });
    const auto cycle = PartOf(m_data, &Data::m_cycle);
    builder.AddNetVar(cycle, &CBlendCycle::m_flPlaybackRate, "Blend2D:m_flPlaybackRate");
    // This condition must match the one in FollowCycle: a damped point is taken from the network
    // there, an undamped one is read locally.
    if (m_damping.m_speedFunction != DampingSpeedFunction::NoDamping) {
        builder.AddNetVar(
            m_data, &Data::m_flBlendValueX, "Blend2D:m_flBlendValueX", [this](CAnimUpdateContext& context, float x) {
                context.Set(context.Get(m_data).m_flBlendValueX, x);
                context.Get(m_data).m_dampedValue.x = x;
            });
        builder.AddNetVar(
            m_data, &Data::m_flBlendValueY, "Blend2D:m_flBlendValueY", [this](CAnimUpdateContext& context, float y) {
                context.Set(context.Get(m_data).m_flBlendValueY, y);
                context.Get(m_data).m_dampedValue.y = y;
            });
    }
    builder.AddNetVar(cycle, &CBlendCycle::m_flCycleZeroTime, "Blend2D:m_flCycleZeroTime");
}

// --- Which items ----------------------------------------------------------------------------------------

static float Dot(const Vector2D& a, const Vector2D& b) { return a.x * b.x + a.y * b.y; }

// 1 at the item, and 0 where another one is, or beyond.
float CBlend2DUpdateNode::GetGeneralWeight(const Vector2D& point, int item) const {
    // The point is projected on the line to each other item, and the smallest result counts. With
    // items at (0,0) and (2,0) and the point at (0.5,0), the first gets 1 - 1/4 = 0.75 and the
    // second 1 - 3/4 = 0.25. The weight can exceed 1 on the side away from the others. An item
    // with no neighbour keeps FLT_MAX.
    const Vector2D& place = m_items[item].m_vPos;
    float weight = FLT_MAX;
    for (int i = 0; i < m_items.Count(); ++i) {
        const Vector2D way = m_items[i].m_vPos - place;
        const float lengthSqr = Dot(way, way);
        // Items closer together than about 0.03 don't limit each other, which also avoids dividing
        // by zero for two at the same place.
        if (i != item && lengthSqr > 0.001f) weight = std::min(weight, 1 - Dot(point - place, way) / lengthSqr);
    }
    return weight;
}

// The same between directions and speeds.
float CBlend2DUpdateNode::GetDirectionalWeight(const Vector2D& point, int item) const {
    // Turning counts double compared with a relative change of speed, so items in other directions
    // lose weight sooner.
    constexpr float kAngleScale = 2;
    const auto speed = [](const Vector2D& v) { return std::sqrt(Dot(v, v)); };
    const Vector2D& place = m_items[item].m_vPos;
    const auto angle = [&](const Vector2D& v) {
        // With an angle of 0, the way to or from an item in the middle is one of speed alone.
        if (speed(v) == 0 || speed(place) == 0) return 0.0f; // who stands still has no direction
        return kAngleScale * SignedAngleAroundAxis({v.x, v.y, 0}, {place.x, place.y, 0}, {0, 0, 1});
    };
    float weight = FLT_MAX;
    for (int i = 0; i < m_items.Count(); ++i) {
        const Vector2D& other = m_items[i].m_vPos;
        const float mean = (speed(place) + speed(other)) / 2;
        if (i == item || mean == 0) continue;
        // Speeds are taken relative to the mean of the two items, so the scale of the plane drops
        // out. For speeds 100 and 300 in one direction the mean is 200 and the way is 1. A point
        // at speed 150 is 0.25 along it, so the item at 100 weighs 0.75.
        const Vector2D way((speed(other) - speed(place)) / mean, angle(other));
        const Vector2D toPoint((speed(point) - speed(place)) / mean, angle(point));
        const float lengthSqr = Dot(way, way);
        if (lengthSqr > 0.001f) weight = std::min(weight, 1 - Dot(toPoint, way) / lengthSqr);
    }
    return weight;
}

// Collects the items with a positive weight and scales the weights to add up to 1. The result is
// empty if there are no items or the mode is neither of the two known ones.
ActiveBlendItems_t CBlend2DUpdateNode::FindItems(const Vector2D& point) const {
    ActiveBlendItems_t active;
    for (int i = 0; i < m_items.Count(); ++i) {
        const float weight = m_eBlendMode == Blend2DMode::Blend2DMode_General       ? GetGeneralWeight(point, i)
                             : m_eBlendMode == Blend2DMode::Blend2DMode_Directional ? GetDirectionalWeight(point, i)
                                                                                    : 0;
        if (!(weight > 0)) continue;
        int slot = active.m_nCount;
        if (slot == ActiveBlendItems_t::kMaxCount) {
            // When the slots are full, a heavier item takes the place of the lightest, and a tie
            // keeps the one already there. From then on the slots need not follow the order of
            // m_items.
            slot = int(std::ranges::min_element(active.m_Weights) - active.m_Weights);
            if (weight <= active.m_Weights[slot]) continue;
        } else {
            ++active.m_nCount;
        }
        active.m_Items[slot] = i;
        active.m_Weights[slot] = weight;
    }
    // Two items at the same place with no others both weigh FLT_MAX. Their sum would overflow a
    // float, but as a double it gives each a half. The loops run over the unused slots too, so
    // those must hold 0.
    double sum = 0; // a single item weighs as much as a float can
    for (float weight : active.m_Weights) sum += weight;
    for (float& weight : active.m_Weights) weight = sum > 0 ? float(weight / sum) : 0;
    return active;
}

// Needs m_dampedValue and the cycle to be current, and must come before FindDuration, which asks
// the children that are started here.
void CBlend2DUpdateNode::UpdateItems(CAnimUpdateContext& context) const {
    Blend2DInstanceData& data = context.Get(m_data);
    // The old set is kept to tell newcomers from children that are already playing and must not
    // start again.
    const ActiveBlendItems_t before = std::exchange(data.m_activeItems, FindItems(data.m_dampedValue));
    if (!ShouldEvaluateLogic(context)) return;
    // A newcomer joins at the progress of the node, so that it is in step with the others.
    // GetCycle has already turned the cycle round for a negative speed, as Reset expects.
    for (int item : data.m_activeItems.Items())
        if (m_items[item].m_pChild && !before.Has(item)) m_items[item].m_pChild->Reset(context, GetCycle(context));
}

Vector2D CBlend2DUpdateNode::ReadInput(CAnimUpdateContext& context) const {
    return {context.GetFloatValue(m_blendSourceX, m_paramX), context.GetFloatValue(m_blendSourceY, m_paramY)};
}

// Puts the point on its target without damping, so that later damping starts from there and not
// from an old place. Under manual control the target is what the tool set, and the inputs aren't
// read.
void CBlend2DUpdateNode::SnapToInput(CAnimUpdateContext& context) const {
    Blend2DInstanceData& data = context.Get(m_data);
    if (!data.m_bInputOverride) data.m_vBlendInput = ReadInput(context);
    data.m_dampedValue = data.m_vBlendInput;
    context.Set(data.m_flBlendValueX, data.m_dampedValue.x);
    context.Set(data.m_flBlendValueY, data.m_dampedValue.y);
}

void CBlend2DUpdateNode::UpdateBlendValues(CAnimUpdateContext& context) const {
    Blend2DInstanceData& data = context.Get(m_data);
    if (data.m_bInputOverride) {
        data.m_dampedValue = data.m_vBlendInput;
    } else {
        data.m_vBlendInput = ReadInput(context);
        // The playback rate is still that of the last update, because AdvanceOwnCycle sets the new
        // one after the point.
        data.m_dampedValue = m_damping.GetDampedValue(
            data.m_dampedValue, data.m_vBlendInput, context.GetDeltaTime(), data.m_cycle.m_flPlaybackRate);
    }
    context.Set(data.m_flBlendValueX, data.m_dampedValue.x);
    context.Set(data.m_flBlendValueY, data.m_dampedValue.y);
}

// Weighs the durations of the active items and divides by the speed: a mean of 1.5 seconds at
// speed -2 gives 0.75. The sign matters for the direction, not for the length, and at speed 0 the
// cycle has no end.
float CBlend2DUpdateNode::FindDuration(CAnimUpdateContext& context) const {
    const Blend2DInstanceData& data = context.Get(m_data);
    CMeanDuration mean;
    for (int i = 0; i < data.m_activeItems.m_nCount; ++i) {
        const BlendItem_t& item = m_items[data.m_activeItems.m_Items[i]];
        // An animation brings its own m_flDuration, and so does a child with a custom duration. An
        // item with neither animation nor child counts as 0.
        const bool asksChild = item.m_hSequence == -1 && !item.m_bUseCustomDuration;
        const float duration = !asksChild ? item.m_flDuration : item.m_pChild ? item.m_pChild->GetDuration(context) : 0;
        mean.Add(duration, data.m_activeItems.m_Weights[i]);
    }
    return m_playbackSpeed != 0 ? mean.Get() / std::abs(m_playbackSpeed) : kEndless;
}

void CBlend2DUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    Blend2DInstanceData& data = context.Get(m_data);
    // The items aren't networked but follow from the point. FindItems is called directly because
    // UpdateItems could reset children that are already playing.
    if (!IsNew(context)) data.m_activeItems = FindItems(data.m_dampedValue); // else its children start with it
    data.m_cycle.Resume(context);
}

// --- The update -----------------------------------------------------------------------------------------

void CBlend2DUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    // Events and tags need the step and the items of this update, so they come after either
    // branch. Parameter spans are left to the side that evaluates logic.
    const bool decides = ShouldEvaluateLogic(context);
    decides ? AdvanceOwnCycle(context) : FollowCycle(context);
    FireEventsAndTags(context);
    if (decides) m_paramSpans.Update(context, context.Get(m_data).m_cycle.m_Step);
}

// While the blend is locked, the point is set once, when the node is new, and then stays where it
// is. A lock for waning holds just as long as the node wanes.
void CBlend2DUpdateNode::FollowInput(CAnimUpdateContext& context) const {
    if (!m_bLockBlendOnReset && !(m_bLockWhenWaning && context.IsWaning()))
        UpdateBlendValues(context);
    else if (IsNew(context))
        SnapToInput(context);
}

void CBlend2DUpdateNode::AdvanceOwnCycle(CAnimUpdateContext& context) const {
    Blend2DInstanceData& data = context.Get(m_data);
    // The step is made with the rate and duration left by the last update. The new ones depend on
    // the items, which are found after it.
    data.m_cycle.Advance(context, m_bLoop);
    FollowInput(context);
    UpdateItems(context);
    const float duration = FindDuration(context);
    // A pose without a duration is at its end at once. What plays from now on hasn't gone all that way.
    if (!(data.m_cycle.m_flDuration > 0) && duration > 0) data.m_cycle.m_Step.from = data.m_cycle.m_Step.to;
    // A tool keeps the rate it has set. Otherwise the rate follows the time scale and the node's
    // speed, whose sign gives the direction.
    data.m_cycle.SetRate(context,
                         data.m_bInputOverride ? data.m_cycle.m_flPlaybackRate.Get()
                                               : context.GetTimeScale() * m_playbackSpeed,
                         duration);
    data.m_cycle.Resume(context); // clients follow the clock
}

// The counterpart of AdvanceOwnCycle for a node that doesn't evaluate logic. It doesn't choose a
// rate, and it needs the new duration before it plays the cycle.
void CBlend2DUpdateNode::FollowCycle(CAnimUpdateContext& context) const {
    const bool isDamped = m_damping.m_speedFunction != DampingSpeedFunction::NoDamping;
    if (!isDamped) FollowInput(context);
    UpdateItems(context);
    CBlendCycle& cycle = context.Get(m_data).m_cycle;
    cycle.m_flDuration = FindDuration(context);
    cycle.Play(context, m_bLoop, false);
}

// Fires for the active animations, or for the heaviest of them if the node asks for that. Children
// don't compete: beside a child of 0.6, an animation of 0.3 still fires before one of 0.1. The
// node's own tags apply whatever the items are.
void CBlend2DUpdateNode::FireEventsAndTags(CAnimUpdateContext& context) const {
    const Blend2DInstanceData& data = context.Get(m_data);
    const ActiveBlendItems_t& active = data.m_activeItems;
    int heaviest = -1; // of the animations
    // The index is a slot among the active items, not an item. Among equal weights the last slot
    // wins.
    for (int i = 0; m_bAnimEventsAndTagsOnMostWeightedOnly && i < active.m_nCount; ++i)
        if (m_items[active.m_Items[i]].m_hSequence != -1 &&
            (heaviest == -1 || active.m_Weights[i] >= active.m_Weights[heaviest]))
            heaviest = i;
    for (int i = 0; i < active.m_nCount; ++i) {
        const BlendItem_t& item = m_items[active.m_Items[i]];
        if (item.m_hSequence == -1 || (heaviest != -1 && i != heaviest)) continue;
        context.FireSequenceEvents(item.m_hSequence, data.m_cycle.m_Step, m_bLoop);
        context.ApplyTagSpans(item.m_tags, data.m_cycle.m_Step, m_bLoop);
    }
    context.ApplyTagSpans(m_tags, data.m_cycle.m_Step, m_bLoop);
}

void CBlend2DUpdateNode::Update(CAnimUpdateContext& context) const {
    const Blend2DInstanceData& data = context.Get(m_data);
    for (int i = 0; i < data.m_activeItems.m_nCount; ++i) {
        const BlendItem_t& item = m_items[data.m_activeItems.m_Items[i]];
        if (!item.m_pChild) continue;
        // A child with a custom duration runs at its own pace, as its length can't be matched to
        // the node's. The others are sped up or slowed down to end their cycle together with it.
        float rate = 1;
        if (ShouldEvaluateLogic(context) && !item.m_bUseCustomDuration) {
            rate = GetSynchronousRate(item.m_pChild->GetDuration(context), data.m_cycle.m_flDuration);
            // The duration of the node doesn't contain a rate set by a tool, so the children get
            // it here.
            if (data.m_bInputOverride) rate *= data.m_cycle.m_flPlaybackRate;
        }
        context.UpdateChildInStep(item.m_pChild, data.m_activeItems.m_Weights[i], rate);
    }
}

void CBlend2DUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    const Blend2DInstanceData& data = context.Get(m_data);
    CPoseBlend blend;
    for (int i = 0; i < data.m_activeItems.m_nCount; ++i) {
        const BlendItem_t& item = m_items[data.m_activeItems.m_Items[i]];
        blend.Add(item.m_pChild ? item.m_pChild->GetPoseHandle(context)
                                : RecordSequence(context, *this, item.m_hSequence, data.m_cycle.m_Step),
                  data.m_activeItems.m_Weights[i]);
    }
    SetPoseHandle(context, blend.Record(context, *this));
}

// Starts the node over. The order matters: the point picks the items, the cycle must be set before
// UpdateItems hands it to newcomers, and the duration comes from the children after that.
void CBlend2DUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    Blend2DInstanceData& data = context.Get(m_data);
    SnapToInput(context);
    // For a negative speed, a start at 0.25 is stored as 0.75, and GetCycle gives 0.25 back.
    const float cycle = m_playbackSpeed < 0 ? 1 - startCycle : startCycle;
    data.m_cycle.m_flCycle = cycle;
    UpdateItems(context);
    data.m_cycle.m_flDuration = FindDuration(context);
    data.m_cycle.Start(context, cycle);
    context.Set(data.m_resetCycleValue, cycle);
    // The count wraps from 255 to 0, which is still a change that the callback can react to.
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
}

// --- Questions of the parent ----------------------------------------------------------------------------

const CAnimUpdateNodeRef& CBlend2DUpdateNode::GetChild(int index) const {
    // A reference is returned, so an empty one must outlive the call. It stands for an index that
    // leads to no item.
    static const CAnimUpdateNodeRef none;
    const int item = m_nodeItemIndices[index];
    return m_items.IsValidIndex(item) ? m_items[item].m_pChild : none;
}
bool CBlend2DUpdateNode::IsChildActive(CAnimUpdateContext& context, int index) const {
    return m_nodeItemIndices.IsValidIndex(index) && context.Get(m_data).m_activeItems.Has(m_nodeItemIndices[index]);
}
// Gives the progress since the start, not the stored cycle, so that end and remaining time are
// worked out alike in both directions.
float CBlend2DUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const float cycle = context.Get(m_data).m_cycle.m_flCycle;
    return m_playbackSpeed < 0 ? 1 - cycle : cycle;
}
float CBlend2DUpdateNode::GetDuration(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_cycle.m_flDuration;
}
bool CBlend2DUpdateNode::IsFinished(CAnimUpdateContext& context) const { return !m_bLoop && GetCycle(context) >= 1; }
float CBlend2DUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    // The duration already contains the speed: 0.75 seconds at a progress of 0.4 leaves 0.45.
    return m_bLoop ? FLT_MAX : GetDuration(context) * (1 - GetCycle(context));
}

// Asks each active item with the callable that suits it, the child first, and blends the answers
// by weight. Animations are skipped if there is no model to look them up in.
template <class AskChild, class AskSequence>
CRootMotion CBlend2DUpdateNode::BlendMotion(CAnimUpdateContext& context, AskChild askChild,
                                            AskSequence askSequence) const {
    const ActiveBlendItems_t& active = context.Get(m_data).m_activeItems;
    const CModel* model = context.GetModel();
    CMotionBlend blend;
    for (int i = 0; i < active.m_nCount; ++i) {
        const BlendItem_t& item = m_items[active.m_Items[i]];
        if (item.m_pChild)
            blend.Add(askChild(*item.m_pChild), active.m_Weights[i]);
        else if (item.m_hSequence != -1 && model)
            blend.Add(askSequence(model->GetSequence(item.m_hSequence)), active.m_Weights[i]);
    }
    return blend.GetMeanOfFullLength();
}

PositionAndYaw_t CBlend2DUpdateNode::GetFullCycleMotion(CAnimUpdateContext& context) const {
    return BlendMotion(
               context,
               [&](const auto& child) { return child.GetFullCycleMotion(context); },
               [&](const ISequence& sequence) { return sequence.GetMovement(0, 1); })
        .m_deltaTransform;
}

PositionAndYaw_t CBlend2DUpdateNode::GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const {
    // A cycle of -1 stands for the current one. Either way it is progress, which children take as
    // it is.
    const float from = fromCycle == -1 ? GetCycle(context) : fromCycle;
    return BlendMotion(
               context,
               [&](const auto& child) { return child.GetMotionToCycleEnd(context, from); },
               [&](const ISequence& sequence) {
                   // Played backwards, a progress of 0.25 means the animation still has to go from
                   // 0.75 to 0.
                   return m_playbackSpeed < 0 ? sequence.GetMovement(1 - from, 0) : sequence.GetMovement(from, 1);
               })
        .m_deltaTransform;
}

CRootMotion CBlend2DUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const Blend2DInstanceData& data = context.Get(m_data);
    return BlendMotion(
        context,
        [&](const auto& child) { return child.GetCachedMovementInfo(context); },
        [&](const ISequence& sequence) {
            return GetSequenceRootMotion(
                sequence, data.m_cycle.m_Step, data.m_cycle.GetSpeedOf(sequence.GetDuration()));
        });
}

void CBlend2DUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                       CFootMotionArray& feet) const {
    const Blend2DInstanceData& data = context.Get(m_data);
    const CModel* model = context.GetModel();
    ActiveBlendItems_t active = data.m_activeItems;
    // The feet are folded in one after another, so plain weights won't do: with 0.5, 0.25 and
    // 0.25, the second must count 0.25/0.75, a third, against the first. A copy is changed, since
    // the other methods need the real weights.
    ComputeSequentialBlendFactors({active.m_Weights, size_t(active.m_nCount)});
    bool isFirst = true;
    for (int k = 0; k < active.m_nCount; ++k) {
        const BlendItem_t& item = m_items[active.m_Items[k]];
        if (!item.m_pChild && !(model && model->IsValidSequence(item.m_hSequence))) continue;
        CFootMotionArray of = GetFeetOf(item.m_pChild, context, root, feet.Count());
        // A child has filled its array already; for an animation, the feet are sampled one by one.
        for (int i = 0; !item.m_pChild && i < feet.Count(); ++i)
            of[i] = SampleFootMotion(
                model->GetSequence(item.m_hSequence), i, root, data.m_cycle.m_Step, data.m_cycle.m_flDuration, m_bLoop);
        // The first item that contributes is taken whole, as there is nothing of this node yet to
        // blend with. If none does, the feet stay as they were passed in.
        if (isFirst)
            feet = of;
        else
            BlendFeet(feet, of, active.m_Weights[k], FootBlend::Cyclic);
        isFirst = false;
    }
}

// --- For tools ------------------------------------------------------------------------------------------

const AnimNodeInstanceKind& CBlend2DUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CBlend2DAnimNodeInstance>;
}
// The cast relies on GetInstanceKind, which pairs this class with CBlend2DUpdateNode. The
// reference leads to the live data of the node, so what is set here is seen by the next update.
Blend2DInstanceData& CBlend2DAnimNodeInstance::Data() const {
    return m_pContext->Get(static_cast<const CBlend2DUpdateNode&>(m_Node).m_data);
}
void CBlend2DAnimNodeInstance::SetTargetBlendValue(const Vector2D& value) {
    // Values that aren't finite are dropped and the old point stays. Without manual control, the
    // next reading of the inputs replaces the point.
    if (std::isfinite(value.x) && std::isfinite(value.y)) Data().m_vBlendInput = value;
}
void CBlend2DAnimNodeInstance::SetCycle(float cycle) {
    // This is the stored cycle, not progress: at a negative speed, 1 is the start.
    if (std::isfinite(cycle)) Data().m_cycle.m_flCycle = cycle;
}
void CBlend2DAnimNodeInstance::SetPlaybackRate(float rate) {
    // The rate is networked, so it is changed through the context.
    if (std::isfinite(rate)) m_pContext->Set(Data().m_cycle.m_flPlaybackRate, GetPlayableRate(rate));
}
