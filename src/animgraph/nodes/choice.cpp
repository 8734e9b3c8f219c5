/*
 * Picks one child at a time and fades from the old choice to the new. PreUpdate comes first: it
 * makes a new choice if one is due, moves the blend on and turns it into a share for each child.
 * Update, UpdatePose and the motion queries then only read those shares, so they depend on
 * PreUpdate having run. Several old choices can still have a share while a new one comes in.
 * Choose is the one place that draws, for PreUpdate as well as for Reset.
 */
#include "animgraph/nodes/choice.h"

#include "animgraph/movement/damping.h"
#include "animgraph/nodes/children.h"
#include "animgraph/poses/blend.h"

ENUM_ROWS(ChoiceMethod, CHOICE_METHODS)
ENUM_ROWS(ChoiceChangeMethod, CHOICE_CHANGE_METHODS)
ENUM_ROWS(ChoiceBlendMethod, CHOICE_BLEND_METHODS)
CLASS(ChoiceInstanceData, void, .name = "ChoiceNode")
REFLECTED_CLASS(CChoiceUpdateNode, CAnimUpdateNodeBase)

void CChoiceUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CAnimUpdateNodeBase::AllocateInstanceData(builder);
    m_data = builder.Add<ChoiceInstanceData>();
    m_shares = builder.AddSavedArray<float>("m_shares", m_children.Count());
    m_used = builder.AddSavedArray<bool>("m_used", m_children.Count());
    // A node that the client simulates by itself registers no net variables; its records are still
    // needed.
    if (m_networkMode == AnimNodeNetworkMode::ClientSimulate) return;
    builder.AddNetVar(m_data, &ChoiceInstanceData::m_currentChoice, "Choice:m_currentChoice");
    builder.AddNetVar(
        PartOf(m_data, &ChoiceInstanceData::m_blend), &CAnimProgress::m_flZeroTime, "Choice:m_flClipStartTime");
}

void CChoiceUpdateNode::RestoreInstanceState(CAnimUpdateContext& context) const {
    ChoiceInstanceData& data = context.Get(m_data); // of a graph that may have had more choices
    // An index beyond the present children would be used on m_shares, so it falls back to the
    // first child.
    if (data.m_currentChoice >= m_children.Count()) context.Set(data.m_currentChoice, 0);
    data.m_blend.Resume(context);
}

// --- The choice -----------------------------------------------------------------------------------------

int CChoiceUpdateNode::PickByWeight(CAnimUpdateContext& context, int except) const {
    // -1 as `except` leaves nobody out, as it equals no index.
    const auto counts = [&](int i) { return i != except && m_weights[i] > 0; };
    float sum = 0;
    for (int i = 0; i < m_weights.Count(); ++i)
        if (counts(i)) sum += m_weights[i];
    // Scaled by the sum of those that count, so the weights needn't add up to 1, also when one is
    // left out.
    float draw = context.RandomFloat(0, 1) * sum;
    int choice = -1;
    // Weights 0.5, 0.3, 0.2 and a draw of 0.6: the first leaves 0.1, the second takes it below 0
    // and wins. A draw of 0 still gets the first child that counts, and if rounding leaves a rest
    // at the end, the last one that counts keeps the win.
    for (int i = 0; i < m_weights.Count() && (choice == -1 || draw > 0); ++i)
        if (counts(i)) choice = i, draw -= m_weights[i];
    return choice;
}

// Each once before one comes again, and none twice in a row.
int CChoiceUpdateNode::PickShuffled(CAnimUpdateContext& context, int current) const {
    const std::span<bool> used = context.Get(m_used);
    int left = int(std::ranges::count(used, false));
    // A round is over, so all are free again. The current child is held back for this draw, unless
    // it is the only one.
    if (left == 0) {
        std::ranges::fill(used, false);
        left = int(used.size());
        if (left > 1 && m_children.IsValidIndex(current)) {
            used[current] = true; // only for this draw
            --left;
        }
    } else {
        // Within a round nobody is held back, so no mark may be taken off below.
        current = -1;
    }
    // Counts only unused ones: with the first and third of four used, a draw of 1 passes over the
    // second and stops at the fourth.
    int draw = context.RandomInt(0, left - 1), choice = 0;
    while (used[choice] || draw-- > 0) ++choice;
    // The child that was held back can come later in the new round.
    if (m_children.IsValidIndex(current)) used[current] = false;
    used[choice] = true;
    return choice;
}

void CChoiceUpdateNode::Choose(CAnimUpdateContext& context, float startCycle) const {
    if (m_children.IsEmpty()) return;
    ChoiceInstanceData& data = context.Get(m_data);
    const int current = data.m_currentChoice;
    int choice = -1;
    switch (m_choiceMethod) {
    case ChoiceMethod::WeightedRandom: choice = PickByWeight(context, -1); break;
    case ChoiceMethod::WeightedRandomNoRepeat:
        choice = PickByWeight(context, current);
        if (choice == -1) choice = PickByWeight(context, -1); // nobody else can win
        break;
    // From -1, before the first choice, this gives 0.
    case ChoiceMethod::Iterate: choice = (current + 1) % m_children.Count(); break;
    case ChoiceMethod::IterateRandom: choice = PickShuffled(context, current); break;
    }
    // Must be set before the blend starts, as GetBlendTime looks up the time of the current
    // choice.
    context.Set(data.m_currentChoice, choice);
    // When the same child is chosen again the blend runs on, and its share doesn't jump.
    if (choice != current) { // one that is still blending out comes back from the share that it has
        const float share = m_children.IsValidIndex(choice) ? context.Get(m_shares)[choice] : 0;
        data.m_blend.Start(context, CBlendCurve().FindShare(share) * std::max(GetBlendTime(context), 0.0f));
    }
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    if (!child) return;
    if (m_bResetChosen && (!m_bDontResetSameSelection || choice != current)) child->Reset(context, startCycle);
    // Read after the reset, or HasCycleEnded would take the jump back to the start for the end of
    // a loop.
    data.m_choicePreviousCycle = child->GetCycle(context);
}

float CChoiceUpdateNode::GetBlendTime(CAnimUpdateContext& context) const {
    const int choice = context.Get(m_data).m_currentChoice;
    // A choice without an entry in m_blendTimes uses the common time.
    const bool hasOwn = m_blendMethod == ChoiceBlendMethod::PerChoiceBlendTimes && m_blendTimes.IsValidIndex(choice);
    return hasOwn ? m_blendTimes[choice] : m_blendTime;
}

bool CChoiceUpdateNode::HasCycleEnded(CAnimUpdateContext& context) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    if (!child) return true;
    ChoiceInstanceData& data = context.Get(m_data);
    float& previousCycle = data.m_choicePreviousCycle;
    const float cycle = child->GetCycle(context);
    // While it fades in, it is a short one, which is followed by the next when it ends.
    const bool isFading = context.Get(m_shares)[data.m_currentChoice] < 1;
    if (m_bCrossFade && !isFading && context.ToTransitionTime(child->GetTimeRemaining(context)) <= m_blendTime)
        return true;
    // A child that stops at its end shows a cycle of 1; one that loops shows a smaller cycle than
    // before, such as 0.05 after 0.95.
    if (cycle == 1 || cycle < previousCycle) return true;
    previousCycle = cycle;
    return false;
}

// --- The update -----------------------------------------------------------------------------------------

void CChoiceUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    ChoiceInstanceData& data = context.Get(m_data);
    // A node without a valid choice gets one here even if it otherwise changes only on a reset.
    if (ShouldEvaluateLogic(context) &&
        (!m_children.IsValidIndex(data.m_currentChoice) ||
         (m_choiceChangeMethod != ChoiceChangeMethod::OnReset && HasCycleEnded(context))))
        Choose(context, 0);
    // Compares with the last update, so a change is noticed no matter whether it came from here,
    // from Reset or through the net variable.
    if (std::exchange(data.m_shownChoice, data.m_currentChoice) != data.m_currentChoice)
        data.m_nChangeUpdateId = context.GetUpdateId();
    data.m_blend.Update(context, ShouldEvaluateLogic(context));
    // A quarter of the blend time gives the current child 0.25 * 0.25 * 2.5, about 0.16. The old
    // ones share the other 0.84.
    if (m_children.IsValidIndex(data.m_currentChoice))
        CrossFade(
            context.Get(m_shares), data.m_currentChoice, SmoothStep(data.m_blend.GetShareOf(GetBlendTime(context))));
}

void CChoiceUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    if (!BeginReset(context)) return;
    // Here only the end of a cycle brings a new choice, so the current one plays on.
    if (m_choiceChangeMethod == ChoiceChangeMethod::OnCycleEnd) return;
    Choose(context, startCycle);
    // Comes after Choose, which starts a blend of its own. With the whole blend time already
    // passed, the new choice has its full share in the next PreUpdate.
    context.Get(m_data).m_blend.Start(context, std::max(GetBlendTime(context), 0.0f)); // it is over
}

const CAnimUpdateNodeBase* CChoiceUpdateNode::GetCurrentChild(CAnimUpdateContext& context) const {
    const int choice = context.Get(m_data).m_currentChoice;
    return m_children.IsValidIndex(choice) ? m_children[choice].Get() : nullptr;
}

void CChoiceUpdateNode::Update(CAnimUpdateContext& context) const {
    const int current = context.Get(m_data).m_currentChoice;
    const std::span<const float> shares = context.Get(m_shares);
    // The current child is updated whatever its share is, as it can still be 0 when a blend
    // begins.
    if (m_children.IsValidIndex(current)) context.UpdateChild(m_children[current], shares[current]);
    for (int i = 0; i < m_children.Count(); ++i)
        if (i != current) context.UpdateOrLeaveChild(m_children[i], shares[i]);
}

void CChoiceUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    CPoseBlend blend;
    for (int i = 0; i < m_children.Count(); ++i)
        if (IsChildActive(context, i)) blend.Add(GetPoseOf(m_children[i], context), context.Get(m_shares)[i]);
    SetPoseHandle(context, blend.Record(context, *this));
}

// --- Questions of the parent ----------------------------------------------------------------------------

bool CChoiceUpdateNode::IsChildActive(CAnimUpdateContext& context, int index) const {
    return m_children.IsValidIndex(index) && context.Get(m_shares)[index] > 0;
}
bool CChoiceUpdateNode::IsChildOutgoing(CAnimUpdateContext& context, int index) const {
    return IsChildActive(context, index) && index != context.Get(m_data).m_currentChoice;
}

CRootMotion CChoiceUpdateNode::GetMovementInfo(CAnimUpdateContext& context) const {
    CRootMotion sum;
    // The shares add up to 1 after CrossFade, so the sum is already the mean.
    for (int i = 0; i < m_children.Count(); ++i)
        if (const float share = context.Get(m_shares)[i]; share > 0)
            sum += GetMovementOf(m_children[i], context) * share;
    return sum;
}

void CChoiceUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                      CFootMotionArray& feet) const {
    const CAnimUpdateNodeBase* child = GetCurrentChild(context);
    if (!child) return;
    // The feet follow the current child alone, also during a blend; they are flagged in the update
    // in which the choice changed.
    child->GetCachedFootMotion(context, root, feet);
    if (context.Get(m_data).m_nChangeUpdateId == context.GetUpdateId())
        for (CFootMotionState& foot : feet.Feet()) foot.m_bFlag = true;
}
