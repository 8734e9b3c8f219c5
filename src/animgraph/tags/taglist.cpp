/*
 * Finds which tags of a running graph began, ended or pulsed in an update and tells the listeners
 * of each tag's class. An update has to open with StartUpdate; SetStatus then marks tags, and
 * GetChanges compares the current statuses with those of the update before. Both arrays lie in the
 * context, and the updater holds just the handles to them. CAnimTagManagerInstance works on one
 * context: it queues the changes as events in BuildTagEvents and hands them out in
 * DispatchTagEvents.
 */
#include "animgraph/tags/taglist.h"

#include "animgraph/graph.h"
#include "animgraph/tags/tagtypes.h"
#include "animgraph/updatecontext.h"

#include <algorithm>

ENUM_ROWS(TagState, TAG_STATES)
CLASS(TagStatus_t, void)
REFLECTED_CLASS(CAnimTagManagerUpdater, Reflection::Object)
CLASS(IAnimTagManagerInstance, Reflection::Object)
CLASS(CAnimTagManagerInstance, IAnimTagManagerInstance)

// --- The tags of a graph --------------------------------------------------------------------------------

void CAnimTagManagerUpdater::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    // One id for each place in m_tags, with a default id where the tag is null, so the ids line up
    // with the entries of both arrays.
    std::vector<uint32_t> ids;
    for (const CSmartPtr<CAnimTagBase>& tag : m_tags) ids.push_back((tag ? tag->m_tagID : AnimTagID()).m_id);
    m_current = builder.AddSavedArray<TagStatus_t>("TagStatus", GetCount(), {}, ids);
    m_previous = builder.AddSavedArray<TagStatus_t>("PreviousTagStatus", GetCount(), {}, ids);
}

int CAnimTagManagerUpdater::FindTagIndex(AnimTagID id) const {
    for (int i = 0; i < GetCount(); ++i)
        if (m_tags[i] && m_tags[i]->m_tagID == id) return i;
    return -1;
}

static TagStatus_t StatusAt(std::span<const TagStatus_t> statuses, int tag) {
    return tag >= 0 && size_t(tag) < statuses.size() ? statuses[tag] : TagStatus_t();
}
TagStatus_t CAnimTagManagerUpdater::GetStatus(CAnimUpdateContext& context, int tag) const {
    return StatusAt(context.Get(m_current), tag);
}
TagStatus_t CAnimTagManagerUpdater::GetPreviousStatus(CAnimUpdateContext& context, int tag) const {
    return StatusAt(context.Get(m_previous), tag);
}

void CAnimTagManagerUpdater::StartUpdate(CAnimUpdateContext& context) const {
    const std::span<TagStatus_t> current = context.Get(m_current);
    // The copy has to come before the fill. Otherwise the last statuses would be lost, and a tag
    // that was active would get no Ended event.
    std::ranges::copy(current, context.Get(m_previous).begin());
    std::ranges::fill(current, TagStatus_t());
}

void CAnimTagManagerUpdater::SetStatus(CAnimUpdateContext& context, int tag, TagState state, float time) const {
    if (tag < 0 || tag >= GetCount()) return;
    TagStatus_t& status = context.Get(m_current)[tag];
    // A pulse on an active tag leaves its state and time alone. The other way round the state is
    // replaced and the earlier time kept: Pulsed at 2.0, then Active at 1.9, gives Active at 1.9.
    if (state == TagState::Pulsed && status.m_eState == TagState::Active) return;
    const float earliest = status.m_eState == TagState::Off ? time : std::min(time, float(status.m_flTime));
    status = {state, earliest};
}

std::vector<CAnimTagManagerUpdater::Change> CAnimTagManagerUpdater::GetChanges(CAnimUpdateContext& context) const {
    std::vector<Change> changes;
    for (int tag = 0; tag < GetCount(); ++tag) {
        const TagStatus_t now = GetStatus(context, tag), last = GetPreviousStatus(context, tag);
        const TagState before = last.m_eState;
        auto add = [&](AnimTagEvent_t::Kind kind, float time) { changes.push_back({tag, {kind, time, false}}); };
        // A pulse counts as new when its time differs. Pulsed at 3.2 in two updates running gives
        // one event; 3.2 and then 3.6 gives two.
        if (now.m_eState == TagState::Pulsed && before == TagState::Pulsed && now.m_flTime == last.m_flTime)
            continue; // it was told, and the animation still stands there
        if (now.m_eState == TagState::Pulsed)
            add(before == TagState::Active ? AnimTagEvent_t::Ended : AnimTagEvent_t::Pulsed, now.m_flTime);
        else if (now.m_eState == TagState::Active && before != TagState::Active)
            add(AnimTagEvent_t::Started, now.m_flTime);
        else if (now.m_eState == TagState::Off && before == TagState::Active)
            add(AnimTagEvent_t::Ended, context.GetTime());
    }
    return changes;
}

// --- Events ---------------------------------------------------------------------------------------------

CAnimTagManagerInstance::CAnimTagManagerInstance(CAnimUpdateContext& context)
    : m_pTags(context.GetGraph().m_pTagManagerUpdater.Get()), m_pContext(&context) {}
CAnimTagManagerInstance::~CAnimTagManagerInstance() = default;

int CAnimTagManagerInstance::GetTagStatus(int tag) const {
    return m_pTags ? int(m_pTags->GetStatus(*m_pContext, tag).m_eState) : 0;
}

void CAnimTagManagerInstance::BuildTagEvents() {
    if (!m_pTags) return;
    for (const CAnimTagManagerUpdater::Change& change : m_pTags->GetChanges(*m_pContext))
        m_Events.push_back({change.event, change.tag, m_pContext->GetTime()});
    // Events still waiting from earlier updates are sorted in as well. The sort is stable, so
    // events of equal time stay in the order they were added.
    std::ranges::stable_sort(m_Events, {}, &Event::m_flTagTime);
}

void CAnimTagManagerInstance::DropOldEvents() {
    std::erase_if(m_Events, [&](const Event& event) { return m_pContext->GetTime() - event.updateTime > 1; });
}

void CAnimTagManagerInstance::DropEventsAfter(float time) {
    std::erase_if(m_Events, [&](const Event& event) { return event.updateTime > time; });
}

void CAnimTagManagerInstance::DispatchTagEvents(bool fromReset) {
    const CSmartPtr self(this); // a listener may remove the character
    // The queue is emptied before the first call, so events that a listener causes go into a new
    // list and don't disturb this loop. Without m_pTags there are no events, as BuildTagEvents
    // adds none.
    for (Event event : std::exchange(m_Events, {})) {
        event.m_bFromReset = fromReset;
        const CAnimTagBase* tag = m_pTags->GetTag(event.tag);
        if (!tag) continue;
        // The latest listener first. Each call may remove listeners, and add some, which hear of the next event.
        for (int before = m_nLastListener + 1;;) {
            // Searched anew after each call, since a listener may have changed the vector. This
            // needs ascending numbers, which push_back and erase_if preserve. With listeners 1, 2
            // and 4 the calls go to 4, 2, 1; one added meanwhile gets 5 or more and is passed
            // over.
            const auto next = std::ranges::lower_bound(m_Listeners, before, {}, &Listener::number);
            if (next == m_Listeners.begin()) break;
            const Listener& latest = next[-1];
            // Taken before the call, after which the reference may point at a moved or erased
            // entry.
            before = latest.number;
            if (latest.tagClass == &tag->GetClassInfo()) latest.listener->OnTagEvent(*tag, event);
        }
    }
}

void CAnimTagManagerInstance::EndAllTags() {
    if (!m_pTags) return;
    m_Events.clear();
    m_pContext->DropEarlyTags();
    // Makes the current statuses the previous ones and leaves the current ones Off, so each tag
    // that was Active comes out of BuildTagEvents as Ended.
    m_pTags->StartUpdate(*m_pContext);
    BuildTagEvents();
    DispatchTagEvents(true);
}

AnimReceipt CAnimTagManagerInstance::RegisterListener(Reflection::TypeID tagClass, IAnimTagListener* listener) {
    if (!listener) return nullptr;
    for (const ClassListRow& row : g_AnimTagClasses.classes) {
        if (!row.Get() || !Reflection::GetTypeInfo(*row.Get()).IsA(tagClass)) continue;
        const int number = ++m_nLastListener;
        m_Listeners.push_back({row.Get(), listener, number});
        // Removal goes by number, so a listener registered twice loses just the entry of this
        // receipt. The captured pointer keeps the instance alive as long as this function exists.
        return {this, [self = CSmartPtr(this), number](void*) {
                    std::erase_if(self->m_Listeners, [&](const Listener& each) { return each.number == number; });
                }};
    }
    return nullptr;
}
