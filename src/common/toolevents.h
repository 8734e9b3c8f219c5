#pragma once
// Tells whoever listens that something happened to a document.
//
// An event is a plain structure, and its name is its type:
//
//     inline constexpr ToolEventID kSelectionChanged("EventSelectionChange_t");
//     dispatcher.AddListener(kSelectionChanged, {this, [](void* view, const void* event) { … }});
//     dispatcher.Fire(kSelectionChanged, &event);
//
// Used on the thread of the user interface only.

#include "morv0/stringtoken.h"

#include <memory>
#include <span>
#include <vector>

// Names are compared without regard to case, and not copied.
struct ToolNameID {
    CUtlStringToken m_Token;
    const char* m_pName;

    constexpr explicit ToolNameID(const char* name) : m_Token(name), m_pName(name ? name : "") {}
    constexpr bool operator==(const ToolNameID& other) const { return m_Token == other.m_Token; }
};
struct ToolEventID : ToolNameID {
    using ToolNameID::ToolNameID;
};
// The class of a node in a document.
struct ToolClassID : ToolNameID {
    using ToolNameID::ToolNameID;
};

struct ToolEventListener {
    void* object;
    void (*callback)(void* object, const void* event);
    bool operator==(const ToolEventListener&) const = default;
};

class CToolEventDispatcher;

class IToolEventDispatcherLifetimeListener {
public:
    virtual void OnDispatcherDestroyed(CToolEventDispatcher* dispatcher) = 0;

protected:
    ~IToolEventDispatcherLifetimeListener() = default;
};

class CToolEventDispatcher {
public:
    CToolEventDispatcher() = default;
    ~CToolEventDispatcher();
    CToolEventDispatcher(const CToolEventDispatcher&) = delete;

    // Listeners are called in the order in which they were added. One that is added twice is called twice, until it is
    // removed twice.
    void AddListener(const ToolEventID& event, const ToolEventListener& listener);
    void RemoveListener(const ToolEventID& event, const ToolEventListener& listener);
    std::span<const ToolEventListener> GetListeners(const ToolEventID& event) const;

    // Get every event after the listeners.
    void AddChildDispatcher(CToolEventDispatcher* child) { m_Children.push_back(child); }
    void RemoveChildDispatcher(CToolEventDispatcher* child) { std::erase(m_Children, child); }
    std::span<CToolEventDispatcher* const> GetChildDispatchers() const { return m_Children; }

    // Listeners and children may come and go meanwhile: those that are removed aren't called any more, and those that
    // are added hear the next event.
    void Fire(const ToolEventID& event, const void* data) const;

    void AddLifetimeListener(IToolEventDispatcherLifetimeListener* listener); // once, however often it is added
    void RemoveLifetimeListener(IToolEventDispatcherLifetimeListener* listener);

private:
    struct Entry {
        CUtlStringToken event;
        std::vector<ToolEventListener> listeners;
    };
    std::vector<Entry> m_Entries;
    std::vector<CToolEventDispatcher*> m_Children;
    std::vector<IToolEventDispatcherLifetimeListener*> m_LifetimeListeners;
};

// Listens for as long as it lives. The dispatcher may end before it.
class CToolEventRegistration final : private IToolEventDispatcherLifetimeListener {
public:
    CToolEventRegistration(CToolEventDispatcher& dispatcher, const ToolEventID& event,
                           const ToolEventListener& listener);
    CToolEventRegistration(const CToolEventRegistration&) = delete;
    ~CToolEventRegistration();

private:
    void OnDispatcherDestroyed(CToolEventDispatcher*) override { m_pDispatcher = nullptr; }
    CToolEventDispatcher* m_pDispatcher;
    const ToolEventID m_Event;
    const ToolEventListener m_Listener;
};
