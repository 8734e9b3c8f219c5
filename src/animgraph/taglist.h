#pragma once
// The tags of a compiled graph, their state in a running one, and who is told of it.

#include "animgraph/instancedata.h"
#include "animgraph/tags.h"

struct AnimTagEvent_t {
    enum Kind : uint32_t { Pulsed, Started, Ended };
    Kind m_eKind = Ended;
    float m_flTagTime = -1;
    bool m_bFromReset = false; // all tags were ended at once
};

class CAnimTagManagerUpdater : public Reflection::Object, public CRefMT {
public:
    FIELDS(CAnimTagManagerUpdater)
    FIELD(CUtlVector<CSmartPtr<CAnimTagBase>>, m_tags) // null where the class isn't known: places count
    END_FIELDS

    int GetCount() const { return m_tags.Count(); }
    const CAnimTagBase* GetTag(int index) const { return m_tags.IsValidIndex(index) ? m_tags[index].Get() : nullptr; }
    int FindTagIndex(AnimTagID id) const; // -1 when there is none
    const CAnimTagBase* FindTag(AnimTagID id) const { return GetTag(FindTagIndex(id)); }

    // Off for a tag that doesn't exist.
    TagStatus_t GetStatus(CAnimUpdateContext& context, int tag) const;
    TagStatus_t GetPreviousStatus(CAnimUpdateContext& context, int tag) const;
    void StartUpdate(CAnimUpdateContext& context) const;
    struct Change {
        int tag;
        AnimTagEvent_t event;
    };
    std::vector<Change> GetChanges(CAnimUpdateContext& context) const; // what began and ended in the last update
    // An active tag stays active, and the earliest time counts.
    void SetStatus(CAnimUpdateContext& context, int tag, TagState state, float time) const;

    void AllocateInstanceData(CAnimInstanceDataBuilder& builder);

private:
    CAnimInstanceArray<TagStatus_t> m_current, m_previous;
};

class IAnimTagListener {
public:
    // Must not add or remove listeners.
    virtual void OnTagEvent(const CAnimTagBase& tag, const AnimTagEvent_t& event) = 0;

protected:
    ~IAnimTagListener() = default;
};

class CAnimTagManagerInstance : public CRefMT {
public:
    explicit CAnimTagManagerInstance(CAnimUpdateContext& context);
    ~CAnimTagManagerInstance() override;

    bool IsTagActive(int tag) const;
    bool IsTagActive(AnimTagID id) const;
    void EndAllTags(); // and tells the listeners

    // The listener is told of tags of that class until the receipt goes; null when there is no such class of tags.
    using Receipt = std::shared_ptr<void>;
    [[nodiscard]] Receipt RegisterListener(Reflection::TypeID tagClass, IAnimTagListener* listener);

    // For the graph instance, after each update: what began and ended in it, in the order of time.
    void BuildTagEvents();
    void DropOldEvents(); // that nobody fetched for a second
    void DispatchTagEvents(bool fromReset = false);

private:
    struct Event : AnimTagEvent_t {
        int tag;
        float updateTime;
    };
    struct Listener {
        const ClassInfo* tagClass;
        IAnimTagListener* listener;
        int number;
    };
    const CAnimTagManagerUpdater* m_pTags; // null for a graph without
    const CSmartPtr<CAnimUpdateContext> m_pContext;
    std::vector<Event> m_Events;
    std::vector<Listener> m_Listeners;
    int m_nLastListener = 0;
};
