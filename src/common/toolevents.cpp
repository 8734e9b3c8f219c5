#include "common/toolevents.h"

#include <algorithm>

CToolEventDispatcher::~CToolEventDispatcher() {
    const std::vector<IToolEventDispatcherLifetimeListener*> listeners = m_LifetimeListeners; // they remove themselves
    for (IToolEventDispatcherLifetimeListener* listener : listeners) listener->OnDispatcherDestroyed(this);
}

void CToolEventDispatcher::AddListener(const ToolEventID& event, const ToolEventListener& listener) {
    auto entry = std::ranges::find(m_Entries, event.m_Token, &Entry::event);
    if (entry == m_Entries.end()) entry = m_Entries.insert(entry, {event.m_Token, {}});
    entry->listeners.push_back(listener);
}

void CToolEventDispatcher::RemoveListener(const ToolEventID& event, const ToolEventListener& listener) {
    auto entry = std::ranges::find(m_Entries, event.m_Token, &Entry::event);
    if (entry == m_Entries.end()) return;
    auto found = std::ranges::find(entry->listeners, listener);
    if (found != entry->listeners.end()) entry->listeners.erase(found);
}

std::span<const ToolEventListener> CToolEventDispatcher::GetListeners(const ToolEventID& event) const {
    auto entry = std::ranges::find(m_Entries, event.m_Token, &Entry::event);
    if (entry == m_Entries.end()) return {};
    return entry->listeners;
}

void CToolEventDispatcher::Fire(const ToolEventID& event, const void* data) const {
    const std::span<const ToolEventListener> current = GetListeners(event);
    const std::vector<ToolEventListener> listeners(current.begin(), current.end());
    const std::vector<CToolEventDispatcher*> children = m_Children;
    for (const ToolEventListener& listener : listeners) listener.callback(listener.object, data);
    for (const CToolEventDispatcher* child : children) child->Fire(event, data);
}

void CToolEventDispatcher::AddLifetimeListener(IToolEventDispatcherLifetimeListener* listener) {
    if (std::ranges::find(m_LifetimeListeners, listener) == m_LifetimeListeners.end())
        m_LifetimeListeners.push_back(listener);
}

void CToolEventDispatcher::RemoveLifetimeListener(IToolEventDispatcherLifetimeListener* listener) {
    std::erase(m_LifetimeListeners, listener);
}
