/*
 * Calls registered callbacks when an event is fired, first a dispatcher's own listeners and then
 * its child dispatchers. Listeners are grouped by event token in a plain list that is searched
 * from the front. Callbacks may add and remove listeners while an event is under way, so Fire
 * works on copies and checks them against the current lists. A CToolEventRegistration ties one
 * listener to its own lifetime, and the lifetime listeners tell it when the dispatcher ends first.
 */
#include "common/toolevents.h"

#include <algorithm>

CToolEventDispatcher::~CToolEventDispatcher() {
    const std::vector<IToolEventDispatcherLifetimeListener*> listeners = m_LifetimeListeners; // they remove themselves
    for (IToolEventDispatcherLifetimeListener* listener : listeners) listener->OnDispatcherDestroyed(this);
}

void CToolEventDispatcher::AddListener(const ToolEventID& event, const ToolEventListener& listener) {
    auto entry = std::ranges::find(m_Entries, event.m_Token, &Entry::event);
    // The insertion may move all entries, so the iterator must be taken anew from it. An entry
    // stays when its last listener goes.
    if (entry == m_Entries.end()) entry = m_Entries.insert(entry, {event.m_Token, {}});
    entry->listeners.push_back(listener);
}

void CToolEventDispatcher::RemoveListener(const ToolEventID& event, const ToolEventListener& listener) {
    auto entry = std::ranges::find(m_Entries, event.m_Token, &Entry::event);
    if (entry == m_Entries.end()) return;
    // Object and callback must both be equal, and one call takes out the first match: A, B, A
    // becomes B, A.
    auto found = std::ranges::find(entry->listeners, listener);
    if (found != entry->listeners.end()) entry->listeners.erase(found);
}

std::span<const ToolEventListener> CToolEventDispatcher::GetListeners(const ToolEventID& event) const {
    auto entry = std::ranges::find(m_Entries, event.m_Token, &Entry::event);
    if (entry == m_Entries.end()) return {};
    // The span points into the entry's vector, so adding or removing a listener can make it
    // invalid.
    return entry->listeners;
}

void CToolEventDispatcher::Fire(const ToolEventID& event, const void* data) const {
    const std::span<const ToolEventListener> current = GetListeners(event);
    const std::vector<ToolEventListener> listeners(current.begin(), current.end());
    // Counts how far the current list has been dealt with. With A, B, C, when A removes itself,
    // the list becomes B, C and `next` is 1: the search for B starts at C, steps back and finds B
    // at the front, so `next` stays 1 and C follows. The dispatcher must outlive the callbacks, as
    // its lists are read again after each.
    size_t next = 0;
    for (const ToolEventListener& listener : listeners) {
        // Whoever was removed meanwhile may be gone; the others can only have moved towards the front.
        const std::span<const ToolEventListener> known = GetListeners(event);
        size_t end = std::min(next + 1, known.size());
        while (end > 0 && known[end - 1] != listener) --end;
        if (end == 0) continue;
        next = end;
        listener.callback(listener.object, data);
    }
    // A child that was removed meanwhile may be gone, so its pointer is compared with the current
    // children before it is used.
    const std::vector<CToolEventDispatcher*> children = m_Children;
    for (CToolEventDispatcher* child : children)
        if (std::ranges::find(m_Children, child) != m_Children.end()) child->Fire(event, data);
}

void CToolEventDispatcher::AddLifetimeListener(IToolEventDispatcherLifetimeListener* listener) {
    if (std::ranges::find(m_LifetimeListeners, listener) == m_LifetimeListeners.end())
        m_LifetimeListeners.push_back(listener);
}

void CToolEventDispatcher::RemoveLifetimeListener(IToolEventDispatcherLifetimeListener* listener) {
    std::erase(m_LifetimeListeners, listener);
}

CToolEventRegistration::CToolEventRegistration(CToolEventDispatcher& dispatcher, const ToolEventID& event,
                                               const ToolEventListener& listener)
    : m_pDispatcher(&dispatcher), m_Event(event), m_Listener(listener) {
    dispatcher.AddListener(event, listener);
    dispatcher.AddLifetimeListener(this);
}

CToolEventRegistration::~CToolEventRegistration() {
    // Null once the dispatcher has ended, and its lists with it, so there is nothing left to take
    // back.
    if (!m_pDispatcher) return;
    m_pDispatcher->RemoveListener(m_Event, m_Listener);
    m_pDispatcher->RemoveLifetimeListener(this);
}
