/*
 * Plays single animations for the game in place of a child and fades between them. Slot 0 stands
 * for the child, the other slots hold animations, and what is pushed out of a slot while still
 * visible fades on in a second array. Play picks a slot and begins a fade; PreUpdate then moves
 * weights and cycles, and UpdatePose blends whatever has weight. The sequence travels to clients
 * together with a counter, and its arrival makes them call Play too. The instance class at the end
 * gives the game access to the same data.
 */
#include "animgraph/nodes/directplayback.h"

#include "animgraph/cycles.h"
#include "animgraph/movement/damping.h"
#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"
#include "animgraph/poses/sampling.h"
#include "modeldata/model.h"
#include "morv0/text.h"

#include <cmath>

CLASS(CDirectPlaybackTagData, void)
CLASS(PlaybackSlot_t, void)
CLASS(DirectPlaybackInstanceData, void, .name = "DirectPlaybackNode")
UPDATE_NODE_CLASS(CDirectPlaybackUpdateNode, CUnaryUpdateNode)
CLASS(IDirectPlaybackAnimNodeInstance, void)
REFLECTED_CLASS(CDirectPlaybackAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CDirectPlaybackAnimNodeInstance, CAnimNodeInstanceBase, IDirectPlaybackAnimNodeInstance))

void CDirectPlaybackUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<DirectPlaybackInstanceData>();
    m_slots = builder.AddSavedArray<PlaybackSlot_t>("m_sequences", kSlotCount);
    m_fading = builder.AddSavedArray<PlaybackSlot_t>("m_fading", kFadingCount);
    // Until something is played, the child has the whole weight.
    builder.Get(m_slots)[0].m_flWeight = 1;
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    for (int i = 0; i < kSlotCount; ++i)
        CNetworkedCycle::AddNetVars(builder, PartOf(ElementOf(m_slots, i), &PlaybackSlot_t::m_cycle), m_name);
    using Data = DirectPlaybackInstanceData;
    builder.AddNetVar(m_data,
                      &Data::m_currentSequenceData,
                      "Playback:m_currentSequence",
                      [this](CAnimUpdateContext& context, uint64_t played) {
                          // The sequence is in the upper 32 bits and the counter in the lower
                          // ones. Play counts up by itself, so the received value is written after
                          // it; otherwise the two sides would drift apart.
                          Play(context, int32_t(played >> 32));
                          context.Set(context.Get(m_data).m_currentSequenceData, played);
                      });
    for (int i = 1; i < kSlotCount; ++i) // known after the animation that plays there: the last one fades out as it was
        builder.AddNetVar(PartOf(ElementOf(m_slots, i), &PlaybackSlot_t::m_cycle),
                          &CNetworkedCycle::m_bLooping,
                          "Playback:m_bLooping");
    builder.AddNetVar(PartOf(m_data, &Data::m_blend), &CAnimProgress::m_flZeroTime, "Playback:m_SequenceCycleZeroTime");
    builder.AddNetVar(m_data, &Data::m_flForcedCycle, "Playback:m_flForcedCycle");
}

void CDirectPlaybackUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    int32_t& current = context.Get(m_data).m_currentSequenceIndex;
    // The index is used on m_slots without further checks, so a restored one that is out of range
    // falls back to the child.
    if (current < 0 || current >= kSlotCount) current = 0;
    context.Get(m_data).m_blend.Resume(context);
    for (PlaybackSlot_t& slot : context.Get(m_slots)) slot.m_cycle.Resume(context);
    for (PlaybackSlot_t& slot : context.Get(m_fading)) slot.m_cycle.Resume(context);
}

// --- Playing --------------------------------------------------------------------------------------------

PlaybackSlot_t* CDirectPlaybackUpdateNode::GetCurrentSlot(CAnimUpdateContext& context) const {
    const int current = context.Get(m_data).m_currentSequenceIndex;
    // Null means that the child is current, even while an animation still fades out.
    return current != 0 ? &context.Get(m_slots)[current] : nullptr;
}

const ISequence& CDirectPlaybackUpdateNode::GetSequence(const CAnimUpdateContext& context, int sequence) const {
    // Stands in when there is no model. It is static because callers get a reference that must
    // outlive this call.
    static const CSmartPtr<ISequence> empty(new ISequence);
    const CModel* model = context.GetModel();
    return model ? model->GetSequence(sequence) : *empty;
}

CUtlString CDirectPlaybackUpdateNode::DescribeState(CAnimUpdateContext& context) const {
    const PlaybackSlot_t* slot = GetCurrentSlot(context);
    if (!slot || slot->m_hSequence == -1) return {};
    return CUtlString(" Scripted Sequence: ") + GetSequence(context, slot->m_hSequence).GetName();
}

int CDirectPlaybackUpdateNode::FindTagSet(const ISequence& sequence) const {
    // Letter case doesn't matter, and the first entry with the name wins.
    for (int i = 0; i < m_allTags.Count(); ++i)
        if (NoCaseEqual()(m_allTags[i].m_sequenceName, sequence.GetName())) return i;
    return -1;
}

PlaybackSlot_t& CDirectPlaybackUpdateNode::ChooseSlot(CAnimUpdateContext& context) const {
    // Leaves out slot 0, so an animation can't take the place of the child.
    const std::span<PlaybackSlot_t> slots = context.Get(m_slots).subspan(1);
    // Replacing the slot with the least weight disturbs the picture least.
    if (ShouldEvaluateLogic(context)) return *std::ranges::min_element(slots, {}, &PlaybackSlot_t::m_flWeight);
    // The slot whose cycle the server has just started. A client that joins later hears of all at once: then the
    // latest.
    return *std::ranges::max_element(slots, {}, [](const PlaybackSlot_t& slot) {
        // The flag is compared before the time: a slot whose start has just arrived wins over one
        // without, even if the other has the later time.
        return std::pair(slot.m_cycle.m_bResetArrived, slot.m_cycle.m_flCycleZeroTime.Get());
    });
}

// What is still seen there fades on in another place, where only the lightest of many is lost.
void CDirectPlaybackUpdateNode::ClearSlot(CAnimUpdateContext& context, PlaybackSlot_t& slot) const {
    if (slot.m_flWeight > 0) {
        PlaybackSlot_t& place = *std::ranges::min_element(context.Get(m_fading), {}, &PlaybackSlot_t::m_flWeight);
        place = slot;
        // On a client the slot may already hold the cycle of the new animation, so the copy goes
        // on from the cycle that was last shown.
        if (!ShouldEvaluateLogic(context)) place.m_cycle.Reset(context, slot.m_flShownCycle, slot.m_flShownCycle);
    }
    // The new animation has to fade in from nothing and not from the weight of the one before.
    slot.m_flWeight = 0;
}

// What is still visible comes back from the weight that it has.
void CDirectPlaybackUpdateNode::StartFade(CAnimUpdateContext& context, int slot, float fadeTime) const {
    // Finds how far into a fade the present weight belongs and starts there. A share of 0.5 in a
    // fade of 0.4 seconds begins 0.2 seconds in. A negative fade time counts as 0.
    const float share = CBlendCurve().FindShare(context.Get(m_slots)[slot].m_flWeight);
    context.Get(m_data).m_blend.Start(context, share * std::max(fadeTime, 0.0f));
}

void CDirectPlaybackUpdateNode::Play(CAnimUpdateContext& context, int sequence) const {
    DirectPlaybackInstanceData& data = context.Get(m_data);
    const bool evaluatesLogic = ShouldEvaluateLogic(context);
    if (sequence == -1) {
        // Stopping again while the child is already current neither restarts the fade nor resets
        // the child.
        if (evaluatesLogic && data.m_currentSequenceIndex != 0) {
            StartFade(context, 0, data.m_flFadeOutTime);
            // Only noted here; PreUpdate resets the child. The |= keeps a reset that is still
            // waiting.
            data.m_bResetPending |= m_bResetOnFinish;
        }
        data.m_currentSequenceIndex = 0;
    } else {
        const std::span<PlaybackSlot_t> slots = context.Get(m_slots);
        PlaybackSlot_t& slot = ChooseSlot(context);
        ClearSlot(context, slot);
        const ISequence& played = GetSequence(context, sequence);
        slot.m_hSequence = sequence;
        // Counted from the start of the whole array, so it includes slot 0, though ChooseSlot
        // looks from slot 1 on.
        data.m_currentSequenceIndex = int(&slot - slots.data());
        data.m_flFadeInTime = played.GetFadeInTime();
        data.m_flFadeOutTime = played.GetFadeOutTime();
        // A negative value means that no cycle is forced, so a new animation runs freely.
        context.Set(data.m_flForcedCycle, -1);
        // Other machines get the fade, the looping and the cycle from the network and mustn't
        // start them from their own clock.
        if (evaluatesLogic) {
            StartFade(context, data.m_currentSequenceIndex, data.m_flFadeInTime);
            context.Set(slot.m_cycle.m_bLooping, played.IsLooping());
            slot.m_cycle.Reset(context, 0, 0);
        }
    }
    const uint32_t count = uint32_t(data.m_currentSequenceData) + 1; // so that others see the same animation start anew
    // Sequence 5 after count 3 becomes 5 in the upper half and 4 in the lower. A -1 is stored as
    // all ones and comes back as -1 through the cast to int32_t in the callback.
    context.Set(data.m_currentSequenceData, uint64_t(uint32_t(sequence)) << 32 | count);
}

// --- The update -----------------------------------------------------------------------------------------

void CDirectPlaybackUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    DirectPlaybackInstanceData& data = context.Get(m_data);
    const uint32_t count = uint32_t(data.m_currentSequenceData);
    // Notes the update in which a new count is first seen, for GetFootMotion. It also works where
    // the count came over the network.
    if (std::exchange(data.m_nShownCount, count) != count) data.m_nChangeUpdateId = context.GetUpdateId();
    // Comes first because the loops below skip slots without weight: an animation that gains its
    // first weight now also moves in this update.
    UpdateWeights(context);
    for (PlaybackSlot_t& slot : context.Get(m_slots).subspan(1))
        if (slot.m_flWeight > 0) PlaySlot(context, slot, ShouldEvaluateLogic(context));
    for (PlaybackSlot_t& slot : context.Get(m_fading))
        if (slot.m_flWeight > 0) PlaySlot(context, slot, true); // nobody sends them
    // Needs the cycles of this update, so it follows the loops.
    ReportEnd(context);
    // Without a child the reset stays pending.
    if (data.m_bResetPending && m_pChildNode) {
        m_pChildNode->Reset(context, 0);
        data.m_bResetPending = false;
    }
}

// The current slot fades in, and the others keep their proportions.
void CDirectPlaybackUpdateNode::UpdateWeights(CAnimUpdateContext& context) const {
    DirectPlaybackInstanceData& data = context.Get(m_data);
    data.m_blend.Update(context, ShouldEvaluateLogic(context));
    // The time belongs to what is being faded to: the child returns in the fade-out time of the
    // last animation.
    const float fade = data.m_currentSequenceIndex == 0 ? data.m_flFadeOutTime : data.m_flFadeInTime;
    float weights[kSlotCount + kFadingCount];
    const auto getSlot = [&](int i) -> PlaybackSlot_t& {
        return i < kSlotCount ? context.Get(m_slots)[i] : context.Get(m_fading)[i - kSlotCount];
    };
    for (int i = 0; i < int(std::size(weights)); ++i) weights[i] = getSlot(i).m_flWeight;
    // Both arrays are faded as one list, so animations that were pushed out make room too. If the
    // current one rises to 0.6 and two others had 0.6 and 0.2, these get 0.3 and 0.1.
    CrossFade(weights, data.m_currentSequenceIndex, SmoothStep(data.m_blend.GetShareOf(fade)));
    for (int i = 0; i < int(std::size(weights)); ++i) getSlot(i).m_flWeight = weights[i];
}

void CDirectPlaybackUpdateNode::PlaySlot(CAnimUpdateContext& context, PlaybackSlot_t& slot, bool evaluateLogic) const {
    const DirectPlaybackInstanceData& data = context.Get(m_data);
    const ISequence& sequence = GetSequence(context, slot.m_hSequence);
    const bool looping = slot.m_hSequence != -1 && sequence.IsLooping();
    const float timeScale = context.GetTimeScale(), forcedCycle = data.m_flForcedCycle;
    CNetworkedCycle& cycle = slot.m_cycle;
    // While a cycle is forced, the current slot takes it and the cycles of the others stand still.
    if (forcedCycle < 0)
        cycle.Update(context, CalcCycleRate(timeScale, sequence.GetDuration()), evaluateLogic);
    else if (&slot == GetCurrentSlot(context))
        cycle.SetCycles(forcedCycle, cycle.m_flCycleUnclamped);
    // ClearSlot needs this on clients, where the network may overwrite the cycle before the slot
    // is cleared.
    slot.m_flShownCycle = cycle.m_flCycleUnclamped;

    context.FireSequenceEvents(slot.m_hSequence, cycle.GetStep(), looping);
    if (const int tagSet = FindTagSet(sequence); tagSet != -1)
        context.ApplyTagSpans(m_allTags[tagSet].m_tags, cycle.GetStep(), false);
}

void CDirectPlaybackUpdateNode::ReportEnd(CAnimUpdateContext& context) const {
    const PlaybackSlot_t* slot = GetCurrentSlot(context);
    if (!slot) return;
    const float duration = GetSequence(context, slot->m_hSequence).GetDuration();
    // With a duration of 2 seconds and a fade-out of 0.5 the end is at 0.75, so a fade that begins
    // there is over when the animation is. A fade longer than the animation puts the end at 0.
    const float end =
        m_bFinishEarly && duration > 0 ? std::clamp(1 - context.Get(m_data).m_flFadeOutTime / duration, 0.0f, 1.0f) : 1;
    const float cycle = slot->m_cycle.GetCycle(), previous = slot->m_cycle.GetPreviousCycle();
    // Reports the step that crosses the end, not the updates after it. The test for 0 is for an
    // end at 0, which no previous cycle could lie below.
    if (cycle >= end && (previous < end || previous == 0)) context.SetSequenceFinished();
}

void CDirectPlaybackUpdateNode::Update(CAnimUpdateContext& context) const {
    const float weight = context.Get(m_slots)[0].m_flWeight;
    // While an animation is current, the child is passed on even at weight 0. When the child is
    // current, it waits until it has weight.
    if (GetCurrentSlot(context))
        context.UpdateOrLeaveChild(m_pChildNode, weight);
    else if (weight > 0)
        context.UpdateChild(m_pChildNode, weight);
}

void CDirectPlaybackUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    const std::span<const PlaybackSlot_t> slots = context.Get(m_slots), fading = context.Get(m_fading);
    CPoseBlend blend;
    if (slots[0].m_flWeight > 0) blend.Add(GetPoseOf(m_pChildNode, context), slots[0].m_flWeight);
    // Animations in the slots and those pushed out of them count alike, by weight.
    for (const auto played : {slots.subspan(1), fading})
        for (const PlaybackSlot_t& slot : played)
            if (slot.m_flWeight > 0)
                blend.Add(RecordSequence(context, *this, slot.m_hSequence, slot.m_cycle.GetStep()), slot.m_flWeight);
    SetPoseHandle(context, blend.Record(context, *this));
}

// --- Questions of the parent ----------------------------------------------------------------------------

bool CDirectPlaybackUpdateNode::IsChildActive(CAnimUpdateContext& context, int index) const {
    // A child that is current counts as active even before it has regained any weight.
    return index == 0 && (!GetCurrentSlot(context) || context.Get(m_slots)[0].m_flWeight > 0);
}
bool CDirectPlaybackUpdateNode::IsChildOutgoing(CAnimUpdateContext& context, int index) const {
    return index == 0 && GetCurrentSlot(context);
}
float CDirectPlaybackUpdateNode::GetCycle(CAnimUpdateContext& context) const {
    const PlaybackSlot_t* slot = GetCurrentSlot(context);
    return slot ? slot->m_cycle.GetCycle() : 0;
}

bool CDirectPlaybackUpdateNode::IsMovingToTarget(CAnimUpdateContext& context) const {
    // Compares the time before this update, so the update that passes the end time still covers
    // the rest of the way.
    return context.GetDeltaTime() > 0 && context.GetPreviousTime() < context.Get(m_data).m_flInterpEndTime;
}

PositionAndYaw_t CDirectPlaybackUpdateNode::GetWayToTarget(CAnimUpdateContext& context) const {
    const DirectPlaybackInstanceData& data = context.Get(m_data);
    const CTransform& root = context.GetSettings().m_startingLocalToWorld;
    // Position 0 and scale 1 leave the rotation alone to be inverted; the scale is applied
    // separately below.
    const Quaternion toCharacter = InvertCTransform({{}, 1, root.orientation}).orientation;
    return {QuaternionRotate(toCharacter, data.m_vTargetPosition - root.position) * context.GetInverseScale(),
            AngleDiff(data.m_flTargetFacing, TransformToPositionYaw(root).yaw)};
}

CRootMotion CDirectPlaybackUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    const DirectPlaybackInstanceData& data = context.Get(m_data);
    // The child decides the motion only when nothing else is visible.
    if (context.Get(m_slots)[0].m_flWeight == 1) return GetMovementOf(m_pChildNode, context);
    if (IsMovingToTarget(context)) {
        const float elapsed = context.GetDeltaTime();
        // The way is measured anew in each call, so the share grows as time runs out: steps of 0.1
        // seconds with 0.4 left cover a quarter, then a third of the rest, then half, then all.
        // The clamp prevents overshooting in a long update.
        const float share = std::clamp(elapsed / (data.m_flInterpEndTime - context.GetPreviousTime()), 0.0f, 1.0f);
        const PositionAndYaw_t delta = GetWayToTarget(context) * share;
        // IsMovingToTarget has made sure that the elapsed time isn't 0.
        return {delta, delta.Position() / elapsed};
    }
    const PlaybackSlot_t* slot = GetCurrentSlot(context);
    if (!slot || slot->m_hSequence == -1) return {};
    constexpr int kIgnoreLoops = 1;
    const CNetworkedCycle& cycle = slot->m_cycle;
    const ISequence& sequence = GetSequence(context, slot->m_hSequence);
    return GetSequenceRootMotion(
        sequence,
        data.m_nMovementMode == kIgnoreLoops ? CycleStep{cycle.GetPreviousCycle(), cycle.GetCycle()} : cycle.GetStep(),
        cycle.m_flCyclesPerSecond * sequence.GetDuration());
}

void CDirectPlaybackUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                              CFootMotionArray& feet) const {
    if (const PlaybackSlot_t* slot = GetCurrentSlot(context); !slot) {
        CUnaryUpdateNode::GetFootMotion(context, root, feet);
    } else if (slot->m_hSequence != -1) {
        const ISequence& sequence = GetSequence(context, slot->m_hSequence);
        const PositionAndYaw_t way = IsMovingToTarget(context) ? GetWayToTarget(context) : PositionAndYaw_t();
        for (int i = 0; i < feet.Count(); ++i) {
            feet[i] = SampleFootMotion(
                sequence, i, root, slot->m_cycle.GetStep(), sequence.GetDuration(), sequence.IsLooping());
            // The next stance moves by all that is left of the way, so the feet aim at where the
            // character will stand.
            feet[i].m_toNextStance += way;
        }
    }
    // Marks the feet in the one update that noticed a change of animation, and also when the
    // change led back to the child.
    if (context.Get(m_data).m_nChangeUpdateId == context.GetUpdateId())
        for (CFootMotionState& foot : feet.Feet()) foot.m_bFlag = true;
}

// --- For the game ---------------------------------------------------------------------------------------

const AnimNodeInstanceKind& CDirectPlaybackUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CDirectPlaybackAnimNodeInstance>;
}
DirectPlaybackInstanceData& CDirectPlaybackAnimNodeInstance::Data() const { return m_pContext->Get(Node().m_data); }

void CDirectPlaybackAnimNodeInstance::PlaySequence(int sequence, const Vector& targetPosition, float targetFacing) {
    PlaySequence(sequence);
    // The animation plays even if the target is unusable; the target data then stays as it was.
    if (!targetPosition.IsValid() || !std::isfinite(targetFacing)) return;
    DirectPlaybackInstanceData& data = Data();
    data.m_vTargetPosition = targetPosition;
    data.m_flTargetFacing = targetFacing;
    // The character arrives when the fade-in time is over.
    data.m_flInterpEndTime = m_pContext->GetTime() + Node().GetSequence(*m_pContext, sequence).GetFadeInTime();
}
int CDirectPlaybackAnimNodeInstance::GetCurrentSequence() const {
    const PlaybackSlot_t* slot = Node().GetCurrentSlot(*m_pContext);
    return slot ? slot->m_hSequence : -1;
}
void CDirectPlaybackAnimNodeInstance::SetLooping(bool looping) {
    if (PlaybackSlot_t* slot = Node().GetCurrentSlot(*m_pContext)) m_pContext->Set(slot->m_cycle.m_bLooping, looping);
}
void CDirectPlaybackAnimNodeInstance::SetForcedCycle(float cycle) {
    // Clamped, so the game can't pass the negative value that means none; a forced cycle lasts
    // until another animation is played.
    if (std::isfinite(cycle) && Node().ShouldEvaluateLogic(*m_pContext))
        m_pContext->Set(Data().m_flForcedCycle, std::clamp(cycle, 0.0f, 1.0f));
}
void CDirectPlaybackAnimNodeInstance::SetSequenceCycleZeroTime(float time) {
    // This moves the fade, not the cycle of the animation. At time 10 a zero time of 9.7 puts the
    // fade 0.3 seconds in.
    if (std::isfinite(time) && Node().GetCurrentSlot(*m_pContext))
        Data().m_blend.Start(*m_pContext, m_pContext->GetTime() - time);
}
float CDirectPlaybackAnimNodeInstance::GetSequenceCycleZeroTime() const {
    // 0 while the child is current, even if its own fade is still running.
    return Node().GetCurrentSlot(*m_pContext) ? Data().m_blend.m_flZeroTime.Get() : 0;
}
