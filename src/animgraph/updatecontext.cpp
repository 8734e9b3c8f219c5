/*
 * Runs a graph for one character. Nodes don't call their children but queue them, and Update works
 * through them with a stack of its own: a node's Update comes first, then its children, then its
 * PostUpdate and UpdatePose. Weights, rates and flags are handed down on the way, and a record for
 * each node remembers its parents. ResetForUpdate has to come before each Update, or the nodes
 * still count as visited. The rest answers what nodes ask on the way, and turns the stretch that
 * an animation has played into tags and events.
 */
#include "animgraph/updatecontext.h"

#include "animgraph/cycles.h"
#include "animgraph/demo/demomanager.h"
#include "animgraph/graph.h"
#include "animgraph/graphinstance.h"
#include "modeldata/model.h"
#include "modeldata/resourcedata.h"

#include <algorithm>
#include <cmath>

// The members are set up in the order of their declaration. The graph has to come before the
// instance data and the node records, which are made from it, and the data before m_Settings,
// which refers into it. The parameter `graph` is empty once it has been moved.
CAnimUpdateContext::CAnimUpdateContext(const AnimGraphInstanceCreateParams_t& params,
                                       CSmartPtr<const CAnimUpdateSharedData> graph)
    : m_sDebugName(params.m_pszName ? params.m_pszName : ""), m_nOwnerId(params.m_nOwnerId),
      m_pTraceQuery(params.m_pTraceQuery), m_pGraph(std::move(graph)), m_hModel(params.m_hModel),
      m_InstanceData(m_pGraph->GetInstanceLayout()->GetInitialData()), m_Settings(m_InstanceData.Settings()),
      m_Scripts(*this), m_Nodes(m_pGraph->m_nodes.size()) {
    m_Settings.m_startingLocalToWorld = m_Settings.m_prevLocalToWorld = m_Settings.m_finalLocalToWorld =
        params.m_transform;
    m_Settings.m_bIsClient = params.m_bIsClient;
    m_Settings.m_bIsPredicted = params.m_bIsPredicted;
    m_Settings.m_bOverrideAuthority = params.m_bOverrideAuthority;
    m_Settings.SetInstanceParam(params.m_flInstanceParam);
    m_Settings.m_nRandomSeed = params.m_nRandomSeed;
    m_pDemoManager = std::make_unique<CAnimDemoManager>(*this);
}
// Stands here because the header only declares CAnimDemoManager, and unique_ptr needs the whole
// class to delete it.
CAnimUpdateContext::~CAnimUpdateContext() = default;

const CModel* CAnimUpdateContext::GetModel() const { return GetResourceData(m_hModel); }

// --- Time -----------------------------------------------------------------------------------------------

float CAnimUpdateContext::GetDeltaTime() const {
    // After a break of 1 second this gives 0.2, and after the clock went back 0. GetTime() itself
    // isn't limited.
    const float elapsed = GetTime() - GetPreviousTime();
    return elapsed >= 0 ? std::min(elapsed, 0.2f) : 0; // also 0 for no number
}

void CAnimUpdateContext::SetTimes(float previousTime, float time) {
    m_Settings.SetTimes(previousTime, time);
    // Seed 5 at time 2 gives 2005. The limits are applied as double, since float can't hold
    // 2147483647 exactly, and a number beyond the range of int must not be cast.
    const double seed = float(int32_t(m_Settings.m_nRandomSeed)) + time * 1000.0f;
    m_Random.SetSeed(int(std::clamp(seed, -2147483648.0, 2147483647.0)));
}

uint32_t CAnimUpdateContext::FindNetVar(const void* value) const {
    const auto data = reinterpret_cast<uintptr_t>(&m_Settings); // it comes first
    // An address before the data wraps round to a huge offset, so the one comparison below covers
    // both ends.
    const uintptr_t offset = reinterpret_cast<uintptr_t>(value) - data;
    return offset < m_pGraph->GetInstanceLayout()->GetSize()
               ? m_pGraph->GetInstanceLayout()->m_NetVars.FindNumberAt(uint32_t(offset))
               : kNoNetVar;
}
void CAnimUpdateContext::MarkChanged(const void* value) { m_InstanceData.m_NetVarChanges.Mark(FindNetVar(value)); }

// --- Inputs ---------------------------------------------------------------------------------------------

std::span<const CSmartPtr<CAnimComponentUpdater>> CAnimUpdateContext::GetComponents() const {
    return m_pGraph->m_components;
}

CAnimVariant CAnimUpdateContext::GetParameterValue(CAnimParamHandle handle) const {
    const CAnimParameterManagerUpdater* parameters = m_pGraph->m_pParamListUpdater.Get();
    return parameters ? parameters->GetValue(*this, handle) : CAnimVariant();
}

void CAnimUpdateContext::SetParameterValue(CAnimParamHandle handle, const CAnimVariant& value) {
    const CAnimParameterManagerUpdater* parameters = m_pGraph->m_pParamListUpdater.Get();
    const CAnimParameterBase* parameter = parameters ? parameters->FindParameter(handle) : nullptr;
    if (parameter && parameter->m_bGraphWritable) parameters->SetValue(*this, handle, value);
}

float CAnimUpdateContext::GetFloatValue(AnimValueSource source, CAnimParamHandle handle) {
    for (const CSmartPtr<CAnimComponentUpdater>& component : m_pGraph->m_components) {
        // Fresh for each component, since one may write to it and still return false.
        float value = 0;
        if (component && component->GetFloatValue(*this, source, value)) return value;
    }
    return source == AnimValueSource::Parameter ? GetParameterValue(handle).Get<float>() : 0;
}

Vector CAnimUpdateContext::GetVectorValue(AnimVectorSource source, CAnimParamHandle handle) {
    for (const CSmartPtr<CAnimComponentUpdater>& component : m_pGraph->m_components) {
        Vector value(1, 0, 0);
        if (component && component->GetVectorValue(*this, source, value)) return value;
    }
    const Vector unknown(1, 0, 0);
    return source == AnimVectorSource::VectorParameter ? GetParameterValue(handle).Get(unknown) : unknown;
}

// Dividing by the time scale gives the time outside the node, and the transition scale turns that
// into progress. A node that plays at 2 with transitions at 1 needs half a second for 1 second of
// its own, so its transition gets on by 0.5. Without rates above 0 there is nothing to divide by,
// and endless stays endless.
float CAnimUpdateContext::ToTransitionTime(float seconds) const {
    const bool plays = m_flTimeScale > 0 && m_flTransitionScale > 0 && !IsEndless(seconds);
    return plays ? seconds * (m_flTransitionScale / m_flTimeScale) : seconds;
}

// --- The walk over the nodes ----------------------------------------------------------------------------

void CAnimUpdateContext::ResetForUpdate() {
    m_bTagsBlocked = m_bWaning = false;
    m_pCurrentNode = nullptr;
    m_flWeight = m_flTimeScale = m_flTransitionScale = 1;
    m_SequenceLayers.clear();
    m_Feet.clear();
    ++m_nPass; // all node records are old now
}

// Clears a record when it is first touched in an update, so ResetForUpdate needn't go over all
// nodes. New records have pass 0 and m_nPass starts at 1, so they are cleared too.
CAnimUpdateContext::NodeRecord& CAnimUpdateContext::RecordOf(const CAnimUpdateNodeBase& node) {
    NodeRecord& record = m_Nodes[node.GetIndex()];
    if (record.pass != m_nPass) {
        record = {};
        record.pass = m_nPass;
    }
    return record;
}

void CAnimUpdateContext::UpdateChild(const CAnimUpdateNodeRef& child, float weight, float rate, bool blendingOut,
                                     bool blockTags) {
    if (child) Queue({child.Get(), weight, rate, rate, blendingOut, blockTags});
}
void CAnimUpdateContext::UpdateChildInStep(const CAnimUpdateNodeRef& child, float weight, float rate) {
    if (child) Queue({.node = child.Get(), .weight = weight, .timeScale = rate});
}

// A child without weight isn't left at once, because another parent may still update it in this
// walk. It is noted together with the present blocking of tags, which will have changed by the
// time the list is read.
void CAnimUpdateContext::UpdateOrLeaveChild(const CAnimUpdateNodeRef& child, float weight, bool blockTags) {
    if (weight > 0)
        UpdateChild(child, weight, 1, true, blockTags);
    else if (child && child->GetInstanceRecord(*this).m_bPlays)
        m_Left.push_back({.node = child.Get(), .tagsBlocked = blockTags || m_bTagsBlocked});
}

void CAnimUpdateContext::LeaveUnlessUpdated(const CAnimUpdateNodeBase& node) {
    // Leave passes over nodes that don't play, so this has to be set for the node to be left at
    // all.
    node.GetInstanceRecord(*this).m_bPlays = true;
    const bool isNewHere = GetUpdateId() == 0; // the server left it long ago, and nobody should hear of that now
    m_Left.push_back({.node = &node, .tagsBlocked = isNewHere});
}

void CAnimUpdateContext::Leave(const CAnimUpdateNodeBase& node) {
    AnimNodeBaseInstanceData_t& data = node.GetInstanceRecord(*this);
    if (!data.m_bPlays || data.m_nLastUpdateId == GetUpdateId()) return; // another parent plays it
    // Cleared before the children are visited, so a node that is reached again over another parent
    // is left only once.
    data.m_bPlays = false;
    node.OnLeft(*this);
    for (int i = 0; i < node.GetChildCount(); ++i)
        if (const CAnimUpdateNodeRef& child = node.GetChild(i)) Leave(*child);
}

// A product that is negative, endless or no number becomes 0. As each level multiplies what it
// got, everything below then has 0 too.
static float CombineRates(float outer, float inner) {
    const float rate = outer * inner;
    return rate > 0 && !IsEndless(rate) ? GetPlayableRate(rate) : 0;
}

// Notes the parent even when the child has had its visit, since GetNodeWeight adds up all parents.
// Rates and flags, in contrast, come from the first visit alone. There is room for 8 parents. A
// ninth has no entry of its own and sets the weight of the last one to 1.
void CAnimUpdateContext::Queue(Visit visit) {
    NodeRecord& record = RecordOf(*visit.node);
    if (record.parentCount < int(std::size(record.parents)))
        record.parents[record.parentCount++] = {m_pCurrentNode, visit.weight};
    else
        record.parents[record.parentCount - 1].weight = 1;
    if (record.isVisited) return;
    // Until here the numbers were relative to the current node. A child with 0.5 under a node with
    // 0.5 is visited with 0.25.
    visit.weight *= m_flWeight;
    visit.timeScale = CombineRates(m_flTimeScale, visit.timeScale);
    visit.transitionScale = CombineRates(m_flTransitionScale, visit.transitionScale);
    visit.waning |= m_bWaning;
    visit.tagsBlocked |= m_bTagsBlocked;
    m_Queued.push_back(visit);
}

void CAnimUpdateContext::MoveQueuedToStack() { // the first is updated first
    // Put on in reverse, so with A and B queued A lies on top, and all that is below A is finished
    // before B begins.
    m_Stack.insert(m_Stack.end(), m_Queued.rbegin(), m_Queued.rend());
    m_Queued.clear();
}

void CAnimUpdateContext::Update(const CAnimUpdateNodeBase* root, bool poseOnly) {
    if (!poseOnly) ++m_Settings.m_updateID;
    m_Recipe.Reset();
    // Has to be set before the early tags are handed on: SetTag would otherwise put them back into
    // the list for the next update.
    m_bIsUpdating = true;
    const std::vector<EarlyTag> earlyTags = std::exchange(m_EarlyTags, {});
    if (!poseOnly) {
        if (m_pGraph->m_pTagManagerUpdater) m_pGraph->m_pTagManagerUpdater->StartUpdate(*this);
        for (const EarlyTag& early : earlyTags) SetTag(early.tag, early.state, early.time);
        ForEachComponent([&](const CAnimComponentUpdater& component) {
            if (component.IsEnabled(*this)) component.PreUpdate(*this);
        });
    }
    if (root) Queue({root});
    MoveQueuedToStack();
    while (!m_Stack.empty()) {
        const Visit visit = m_Stack.back();
        const CAnimUpdateNodeBase& node = *visit.node;
        // Set on both visits of a node. Its children have written their own numbers here by the
        // time its PostUpdate and UpdatePose run.
        m_pCurrentNode = &node;
        m_pVisualization->m_NodePath = node.m_nodePath;
        m_flWeight = visit.weight;
        m_flTimeScale = visit.timeScale;
        m_flTransitionScale = visit.transitionScale;
        m_bWaning = visit.waning;
        m_bTagsBlocked = visit.tagsBlocked;

        AnimNodeBaseInstanceData_t& data = node.GetInstanceRecord(*this);
        if (!RecordOf(node).isVisited) {
            if (!poseOnly) {
                node.PreUpdate(*this);
                // Comes after PreUpdate, which can therefore still see in which update the node
                // last ran.
                data.m_nLastUpdateId = m_Settings.m_updateID;
                data.m_bPlays = true;
            }
            // Set before Update, so that a node below which names this one as its child can't
            // start it again.
            RecordOf(node).isVisited = true;
            // The recipe has been emptied, so a handle from the last update must not be taken for
            // a pose of this one.
            data.m_hPose = {};
            node.Update(*this);
            data.m_bInProgress = true;
            data.m_bBlendingOut = visit.waning;
            // The node itself stays on the stack below its children and comes up again when they
            // are done.
            MoveQueuedToStack();
            continue; // the children come first
        }
        if (data.m_bInProgress) { // else it was queued twice
            if (!poseOnly) node.PostUpdate(*this);
            data.m_bInProgress = false;
            node.UpdatePose(*this);
        }
        m_Stack.pop_back();
    }
    m_pCurrentNode = nullptr;
    m_pVisualization->m_NodePath.m_nCount = 0;
    m_flWeight = m_flTimeScale = m_flTransitionScale = 1;
    // Only now is it known which nodes some parent has updated. The list is taken out first, so
    // the loop isn't disturbed if OnLeft notes further nodes.
    for (const Visit& left : std::exchange(m_Left, {})) {
        m_bTagsBlocked = left.tagsBlocked;
        if (!poseOnly) Leave(*left.node);
    }
    m_bWaning = m_bTagsBlocked = false;
    ForEachComponent([&](const CAnimComponentUpdater& component) {
        if (component.IsEnabled(*this)) component.PostUpdate(*this);
    });
    m_bIsUpdating = false;
}

// Adds up weight * share over the parents, up to the root, whose parent is null and counts as 1.
// Parents with 0.5 each that use the node with 0.4 and 1 give 0.2 + 0.5 = 0.7. The sum is kept for
// the rest of the update, so all parents must have queued the node before anyone asks. A node that
// nobody queued has 0.
float CAnimUpdateContext::GetNodeWeight(const CAnimUpdateNodeBase* node) {
    if (!node) return 1;
    NodeRecord& record = RecordOf(*node);
    if (record.weight < 0) {
        float weight = 0;
        for (int i = 0; i < record.parentCount; ++i)
            weight += GetNodeWeight(record.parents[i].node) * record.parents[i].weight;
        record.weight = std::min(weight, 1.0f);
    }
    return record.weight;
}

// --- Tags and events ------------------------------------------------------------------------------------

void CAnimUpdateContext::SetTag(int tag, TagState state, float time) {
    const CAnimTagManagerUpdater* tags = m_pGraph->m_pTagManagerUpdater.Get();
    if (m_bTagsBlocked || !tags) return;
    // Whether tags are blocked is settled above, when the tag is set, because Update later hands
    // on the early ones without knowing their node.
    if (m_bIsUpdating)
        tags->SetStatus(*this, tag, state, time);
    else
        m_EarlyTags.push_back({tag, state, time});
}

TagStatus_t CAnimUpdateContext::GetPreviousTagStatus(int tag) const {
    auto& self = const_cast<CAnimUpdateContext&>(*this); // reading its data needs no changes
    const CAnimTagManagerUpdater* tags = m_pGraph->m_pTagManagerUpdater.Get();
    return tags ? tags->GetPreviousStatus(self, tag) : TagStatus_t();
}

// Goes through the step loop by loop. From 0.8 to 1.3 there is a part from 0.8 to 1 in loop 0 and
// one from 0 to 0.3 in loop 1. Spans are compared with the part inside its loop, but times are
// worked out along the whole step.
void CAnimUpdateContext::ApplyTagSpans(std::span<const TagSpan_t> spans, const CycleStep& step, bool looping) {
    if (m_bTagsBlocked || spans.empty()) return;
    const auto isOnTheWay = [&](float place) {
        return place >= std::min(step.from, step.to) && place <= std::max(step.from, step.to);
    };
    const bool isForward = step.to >= step.from, isPaused = step.to == step.from;
    for (int i = 0; i < CountParts(step); ++i) {
        const CyclePart part = GetPart(step, i);
        const bool staysAtEnd = !looping && (isForward ? part.high == 1 : part.low == 0);
        // True for a span that the part meets only in the point where it sets out. The start of a
        // loop doesn't count, as the last update hasn't been there.
        const auto touchesOnlyStart = [&](const TagSpan_t& span) {
            return isForward ? span.m_endCycle == part.low && (isPaused ? !staysAtEnd : part.low > 0)
                             : span.m_startCycle == part.high && part.high < 1;
        };
        for (const TagSpan_t& span : spans) {
            if (span.m_endCycle < part.low || span.m_startCycle > part.high) continue;
            // The last update came to there and told of it, unless the animation has just begun.
            const TagStatus_t last = touchesOnlyStart(span) ? GetPreviousTagStatus(span.m_tagIndex) : TagStatus_t();
            // A step from 0.2 to 0.5 has pulsed a span that ends at 0.5. The next one sets out
            // from 0.5 and would report it once more. In a pause the tag is repeated instead, with
            // its old state and time, so that it lasts.
            if (last.m_eState != TagState::Off) {
                if (isPaused) SetTag(span.m_tagIndex, last.m_eState, last.m_flTime);
                continue;
            }
            float time = GetTime();
            if (!isPaused) {
                const float start = span.m_startCycle + float(part.loop), end = span.m_endCycle + float(part.loop);
                // Takes the start of the span, or its end if only that was crossed. For a step
                // from 0.2 to 0.6 between the times 10 and 11, a span from 0.3 to 0.5 gets 10.25
                // and one from 0.1 to 0.4 gets 10.5. One from 0 to 1 covers the step and gets 9.5,
                // when it began.
                const float place = !isOnTheWay(start) && isOnTheWay(end) ? end : start;
                time = GetPreviousTime() + (time - GetPreviousTime()) * (place - step.from) / step.GetLength();
            }
            const bool isWhole = part.low <= span.m_startCycle && span.m_endCycle <= part.high;
            // Pulsed when it began and ended within this part. At the end of an animation that
            // doesn't loop it is active instead: a span from 0.9 to 1 holds while the animation
            // stands there.
            if (isWhole && part.low != part.high && !staysAtEnd)
                PulseTag(span.m_tagIndex, time);
            else
                ActivateTag(span.m_tagIndex, time);
        }
    }
}

void CAnimUpdateContext::FireSequenceEvents(int sequence, const CycleStep& step, bool looping) {
    const CModel* model = GetModel();
    if (m_bTagsBlocked || step.GetLength() == 0 || !model || !model->IsValidSequence(sequence)) return;
    const std::span<const SequenceEvent_t> events = model->GetSequence(sequence).GetEvents();
    for (int i = 0; !events.empty() && i < CountParts(step); ++i) {
        const CyclePart part = GetPart(step, i);
        for (const SequenceEvent_t& event : events) {
            // The end of a loop is the start of the next, and that of the last is reached.
            const bool isAtEnd = event.m_flCycle == 1;
            const float at = isAtEnd && looping ? 0 : event.m_flCycle;
            // In loop 0 no loop has ended yet. From 0.9 to 1.2 an event at 1 fires as the 0 of
            // loop 1, after a third of the step.
            if (isAtEnd && looping && part.loop == 0 && step.GetLength() > 0) continue;
            // The upper end is left out, so an event where two steps meet fires in one of them and
            // not in both.
            if (!(part.low <= at && at < part.high) && !(isAtEnd && !looping && part.high == 1)) continue;
            const float share = (at + float(part.loop) - step.from) / step.GetLength();
            // Rounding could put the event slightly after the present, hence the limit.
            const float time = std::min(GetPreviousTime() + (GetTime() - GetPreviousTime()) * share, GetTime());
            // Points into the model's own data, which has to stay loaded as long as the event is
            // kept.
            m_FiredEvents.push_back({event.m_nId, time, &event.m_data, event.m_nFlags});
        }
    }
}

void CAnimUpdateContext::AddSequenceLayer(int sequence, const CycleStep& step) {
    // This is the weight of the current visit, along one way down from the root, and not the sum
    // over all parents.
    m_SequenceLayers.push_back({sequence, WrapCycle(step.to), WrapCycle(step.from), m_flWeight});
}

void CAnimUpdateContext::ExpireFiredEvents() {
    // At time 5 an event of 3.9 goes and one of 4 stays. If the clock was set back, later events
    // have a negative age and stay as well.
    std::erase_if(m_FiredEvents, [&](const AnimFiredEvent_t& event) { return GetTime() - event.time > 1; });
}
