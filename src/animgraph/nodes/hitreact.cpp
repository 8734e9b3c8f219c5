/*
 * Remembers up to three recent hits and lets a pose operation apply them to the child's pose.
 * PreUpdate first frees places that have expired, then asks IsHit whether there is a new hit, and
 * AddHit copies its parameters into the array that UpdatePose hands on. The deciding side counts
 * its hits in a net var, and the others recognise a hit by a change of that count.
 */
#include "animgraph/nodes/hitreact.h"

#include "animgraph/headings.h"
#include "animgraph/nodes/children.h"

CLASS(HitReactInstanceData, void, .name = "HitReactNode")
UPDATE_NODE_CLASS(CHitReactUpdateNode, CUnaryUpdateNode)

static constexpr int kMaxHits = 3;
static constexpr float kHitLifetime = 3; // seconds
// It must be lower than any real time, because AddHit finds a free place by looking for the
// earliest one.
static constexpr float kNoHit = -1;      // the time of a free place

void CHitReactUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_hits = builder.AddSavedArray<HitReactHit_t>("m_hits", kMaxHits);
    m_data = builder.Add<HitReactInstanceData>();
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    builder.AddNetVar(m_data,
                      &HitReactInstanceData::m_resetCount,
                      "HitReact:m_resetCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          // The reset happened on the deciding side; hits kept here have to go as
                          // well.
                          context.Set(context.Get(m_data).m_resetCount, count);
                          ClearHits(context);
                      });
    builder.AddNetVar(m_data,
                      &HitReactInstanceData::m_hitCount,
                      "HitReact:m_hitCount",
                      [this](CAnimUpdateContext& context, uint8_t count) {
                          HitReactInstanceData& data = context.Get(m_data);
                          context.Set(data.m_hitCount, count);
                          if (context.GetUpdateId() == 0) data.m_nSeenHits = count; // from before the client joined
                      },
                      {.readOption2 = true});
}

void CHitReactUpdateNode::ClearHits(CAnimUpdateContext& context) const {
    for (HitReactHit_t& hit : context.Get(m_hits)) hit.m_flHitTime = kNoHit;
}

bool CHitReactUpdateNode::IsHit(CAnimUpdateContext& context) const {
    HitReactInstanceData& data = context.Get(m_data);
    // Compares and marks the count as seen in one go, so a change is reported once. A jump from 5
    // to 7 between two updates gives a single hit, and a wrap from 255 to 0 still counts as a
    // change.
    if (!ShouldEvaluateLogic(context)) return std::exchange(data.m_nSeenHits, data.m_hitCount) != data.m_hitCount;
    if (!context.GetParameterValue(m_triggerParam).Get<bool>()) return false;
    // A trigger that stays true doesn't hit in each update. With a delay of 0.5 seconds and a hit
    // at 10.0, the trigger is ignored at 10.3 and accepted at 10.5.
    for (const HitReactHit_t& hit : context.Get(m_hits))
        if (hit.m_flHitTime != kNoHit && context.GetTime() - hit.m_flHitTime < m_flMinDelayBetweenHits) return false;
    context.Set(data.m_hitCount, uint8_t(data.m_hitCount + 1));
    return true;
}

void CHitReactUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    // A hit needs all five parameters; if one isn't set, nothing is added.
    for (CAnimParamHandle parameter :
         {m_triggerParam, m_hitBoneParam, m_hitOffsetParam, m_hitDirectionParam, m_hitStrengthParam})
        if (!parameter.IsValid()) return;
    // Free places may pass this test too, and simply get the same value again.
    for (HitReactHit_t& hit : context.Get(m_hits))
        if (context.GetTime() - hit.m_flHitTime > kHitLifetime) hit.m_flHitTime = kNoHit;
    if (IsHit(context)) AddHit(context);
}

void CHitReactUpdateNode::AddHit(CAnimUpdateContext& context) const {
    const std::span<HitReactHit_t> hits = context.Get(m_hits); // a free place has the earliest time
    // With times of 4, -1 and 5 the free second place is taken. With 4, 5 and 6 there is none, and
    // the oldest hit gives way.
    HitReactHit_t& hit = *std::ranges::min_element(hits, {}, &HitReactHit_t::m_flHitTime);
    const Vector offset = context.GetParameterValue(m_hitOffsetParam).Get<Vector>();
    // A hit of this same moment isn't replaced, and an offset that IsPlace rejects leaves the
    // array as it was.
    if (hit.m_flHitTime >= context.GetTime() || !IsPlace(offset)) return;
    hit = {offset,
           VectorNormalized(context.GetParameterValue(m_hitDirectionParam).Get<Vector>()),
           context.GetParameterValue(m_hitBoneParam).Get<int32_t>(),
           context.GetParameterValue(m_hitStrengthParam).Get<float>(),
           context.GetTime()};
}

void CHitReactUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context,
                  context.AddPoseOperation<CHitReactPoseOperation>(
                      *this, GetPoseOf(m_pChildNode, context), m_opFixedSettings, m_hits));
}

void CHitReactUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    if (m_pChildNode && m_bResetChild) m_pChildNode->Reset(context, startCycle);
    HitReactInstanceData& data = context.Get(m_data);
    context.Set(data.m_resetCount, uint8_t(data.m_resetCount + 1));
    ClearHits(context);
}
