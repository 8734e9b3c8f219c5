/*
 * Picks a child by a parameter and fades to it with weights that the update, the pose, the motion
 * and the feet all read. PreUpdate settles the choice, then the weights, then the tag, and the
 * later steps rely on what it left in the instance data. That data belongs to the context and is
 * reached through the handles that AllocateInstanceData fills, so the node itself stays const
 * while it runs. Reset skips the fade and gives the selected child the whole weight at once.
 */
#include "animgraph/nodes/selector.h"

#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"

#include <algorithm>

// Numbered as in SELECTOR_TAG_BEHAVIORS, and has to change with it.
static constexpr EnumRow kPublishedBehaviors[] = {{0, "whileCurrent", "Active While Current"},
                                                  {1, "offWhenFinished", "Off When Finished"},
                                                  {2, "offBeforeFinished", "Off Before Finished"}};
ENUM_ROWS(SelectorTagBehavior_t, SELECTOR_TAG_BEHAVIORS, .published = kPublishedBehaviors)
CLASS(CAnimFloatValue, void, .name = "CAnimValue< float >")
CLASS(SelectorInstanceData, void, .name = "SelectorNode")
REFLECTED_CLASS(CSelectorUpdateNode, CAnimUpdateNodeBase)

void CSelectorUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimUpdateNodeBase::AllocateInstanceData(builder);
    m_data = builder.Add<SelectorInstanceData>();
    m_weights = builder.AddSavedArray<float>("m_weights", m_children.Count());
    // A parameter may still give a positive time later, so only a constant of 0 or less rules out
    // blending. The start of a blend then needs no variable.
    const bool neverBlends = !m_flBlendTime.m_hParam.IsValid() && m_flBlendTime.m_constValue <= 0;
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate || neverBlends) return;
    builder.AddNetVar(PartOf(m_data, &SelectorInstanceData::m_blend),
                      &CAnimProgress::m_flZeroTime,
                      "Selector:m_currentIndexStartTime");
    // Reset raises this count. The callback stores the received value and ends a fade in progress,
    // by giving the selected child the whole weight.
    builder.AddNetVar(m_data,
                      &SelectorInstanceData::m_resetCount,
                      "Selector:m_resetCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          context.Set(context.Get(m_data).m_resetCount, count);
                          ShowOnly(context, GetSelectedIndex(context));
                      });
}

void CSelectorUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    context.Get(m_data).m_blend.Resume(context);
}

// --- The choice -----------------------------------------------------------------------------------------

int CSelectorUpdateNode::GetSelectedIndex(const CAnimUpdateContext& context) const {
    const CAnimVariant value = context.GetParameterValue(m_hParameter);
    // false is child 0, true is child 1.
    if (value.Is<bool>()) return value.Get<bool>();
    // 255 means no choice and becomes -1, so the last usable option is 254.
    const uint8_t option = value.Get<uint8_t>(255);
    return option == 255 ? -1 : option;
}

const CAnimUpdateNodeBase* CSelectorUpdateNode::GetCurrentChild(CAnimUpdateContext& context) const {
    const int current = context.Get(m_data).m_currentIndex;
    return m_children.IsValidIndex(current) ? m_children[current].Get() : nullptr;
}

void CSelectorUpdateNode::ShowOnly(CAnimUpdateContext& context, int child) const {
    const std::span<float> weights = context.Get(m_weights);
    std::ranges::fill(weights, 0.0f);
    if (m_children.IsValidIndex(child)) weights[child] = 1;
}

void CSelectorUpdateNode::UpdateSelection(CAnimUpdateContext& context) const {
    SelectorInstanceData& data = context.Get(m_data);
    const int selected = GetSelectedIndex(context);
    // A choice that names no child leaves the current one playing.
    if (selected == data.m_currentIndex || !m_children.IsValidIndex(selected)) return;
    data.m_previousIndex = data.m_currentIndex;
    data.m_currentIndex = selected;
    // The indices follow the parameter in any case, but where logic isn't evaluated the blend
    // isn't restarted here and the child isn't reset.
    if (!ShouldEvaluateLogic(context)) return;
    // A child that is still blending out comes back from the weight that it has.
    const float share = m_blendCurve.FindShare(context.Get(m_weights)[selected]);
    // The blend begins as if this much of it had passed: a share of 0.25 and a blend time of 0.4
    // seconds give 0.1 seconds. A negative time from a parameter counts as 0. The weight has to be
    // read before UpdateWeights changes it.
    data.m_blend.Start(context, share * std::max(m_flBlendTime.GetValue(context), 0.0f));
    if (!m_bResetOnChange || !m_children[selected]) return;
    const bool follows =
        m_bSyncCyclesOnChange && m_children.IsValidIndex(data.m_previousIndex) && m_children[data.m_previousIndex];
    // m_previousIndex was set above, so this is the cycle of the child that is being left; without
    // such a child the new one starts at 0.
    m_children[selected]->Reset(context, follows ? m_children[data.m_previousIndex]->GetCycle(context) : 0);
}

void CSelectorUpdateNode::UpdateWeights(CAnimUpdateContext& context) const {
    SelectorInstanceData& data = context.Get(m_data);
    data.m_blend.Update(context, ShouldEvaluateLogic(context));
    if (!m_children.IsValidIndex(data.m_currentIndex)) return;
    // The blend time is read anew at each update, so a parameter can change the pace of a running
    // blend.
    const float share = data.m_blend.GetShareOf(m_flBlendTime.GetValue(context));
    // Without a previous child, as after Reset, there is nothing to fade from and the current one
    // gets 1.
    CrossFade(context.Get(m_weights),
              data.m_currentIndex,
              m_children.IsValidIndex(data.m_previousIndex) ? m_blendCurve.GetWeight(share) : 1);
}

// Has to run after UpdateSelection, so that on a change the tag is already that of the new child.
void CSelectorUpdateNode::UpdateTag(CAnimUpdateContext& context) const {
    using enum SelectorTagBehavior_t;
    const int current = context.Get(m_data).m_currentIndex;
    // m_tags may be shorter than m_children; a child beyond its end has no tag.
    if (!m_children.IsValidIndex(current) || !m_tags.IsValidIndex(current) || m_tags[current] == -1) return;
    const CAnimUpdateNodeBase* child = m_children[current].Get();
    bool isActive = true;
    if (m_eTagBehavior == SelectorTagBehavior_OffWhenFinished) isActive = child && !child->IsFinished(context);
    // With a blend time of 0.2 seconds the tag is active at 0.5 seconds left, and off from 0.2
    // down. An empty child has no active tag here, unlike with OnWhileCurrent.
    if (m_eTagBehavior == SelectorTagBehavior_OffBeforeFinished)
        isActive =
            child && context.ToTransitionTime(child->GetTimeRemaining(context)) > m_flBlendTime.GetValue(context);
    if (isActive) context.ActivateTag(m_tags[current], context.GetTime());
}

void CSelectorUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    SelectorInstanceData& data = context.Get(m_data);
    data.m_blend.Start(context);
    // Stored even when it names no child, unlike in UpdateSelection. The index checks in the other
    // methods deal with that.
    data.m_currentIndex = GetSelectedIndex(context);
    data.m_previousIndex = -1;
    // Wraps from 255 to 0, which still differs from the count before.
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    ShowOnly(context, data.m_currentIndex);
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    if (child && ShouldEvaluateLogic(context)) child->Reset(context, startCycle);
}

// --- The update -----------------------------------------------------------------------------------------

void CSelectorUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    UpdateSelection(context);
    UpdateWeights(context);
    UpdateTag(context);
}

void CSelectorUpdateNode::Update(CAnimUpdateContext& context) const {
    const int current = context.Get(m_data).m_currentIndex;
    if (!m_children.IsValidIndex(current)) return;
    const std::span<const float> weights = context.Get(m_weights);
    // The current child is updated whatever its weight, even if that is 0 as a blend begins.
    context.UpdateChild(m_children[current], weights[current]);
    for (int i = 0; i < m_children.Count(); ++i)
        if (i != current) context.UpdateOrLeaveChild(m_children[i], weights[i]);
}

void CSelectorUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    CPoseBlend blend;
    if (m_children.IsValidIndex(context.Get(m_data).m_currentIndex))
        for (int i = 0; i < m_children.Count(); ++i)
            if (IsChildActive(context, i)) blend.Add(GetPoseOf(m_children[i], context), context.Get(m_weights)[i]);
    // Also reached with an empty blend, when no child is current, so the handle is set at each
    // call.
    SetPoseHandle(context, blend.Record(context, *this));
}

// --- Questions of the parent ----------------------------------------------------------------------------

bool CSelectorUpdateNode::IsChildActive(CAnimUpdateContext& context, int index) const {
    // The index is checked first because the weights are read with it. The current child counts as
    // active even at weight 0.
    return m_children.IsValidIndex(index) &&
           (context.Get(m_weights)[index] > 0 || index == context.Get(m_data).m_currentIndex);
}
// True of each valid child but the current one, also when its weight is already 0.
bool CSelectorUpdateNode::IsChildOutgoing(CAnimUpdateContext& context, int index) const {
    return m_children.IsValidIndex(index) && index != context.Get(m_data).m_currentIndex;
}
float CSelectorUpdateNode::GetTimeRemaining(CAnimUpdateContext& context) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    return child ? child->GetTimeRemaining(context) : -1;
}

CRootMotion CSelectorUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion sum;
    if (context.Get(m_data).m_currentIndex == -1) return sum;
    // A weighted sum: steps of 4 and 8 units at weights 0.25 and 0.75 make 7.
    for (int i = 0; i < m_children.Count(); ++i)
        if (const float weight = context.Get(m_weights)[i]; weight > 0)
            sum += GetMovementOf(m_children[i], context) * weight;
    return sum;
}

void CSelectorUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                        CFootMotionArray& feet) const {
    if (context.Get(m_data).m_currentIndex == -1) return;
    bool isFirst = true;
    for (int i = 0; i < m_children.Count(); ++i) {
        const float weight = context.Get(m_weights)[i];
        // Written this way round, the test also skips a weight that is no number.
        if (!(weight > 0) || !m_children[i]) continue;
        // The first child with a weight writes the array itself; each later one is blended into it
        // by its own weight.
        if (isFirst)
            m_children[i]->GetCachedFootMotion(context, root, feet);
        else
            BlendFeet(feet, GetFeetOf(m_children[i], context, root, feet.Count()), weight, FootBlend::Linear);
        isFirst = false;
    }
}
