#pragma once
// The tags of a compiled graph, their state in a running one, and who is told of it.

#include "animgraph/igraphinstance.h"
#include "animgraph/savedgames/instancedata.h"
#include "animgraph/tags/tags.h"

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

class CAnimTagManagerInstance : public IAnimTagManagerInstance, public CRefMT {
public:
    explicit CAnimTagManagerInstance(CAnimUpdateContext& context);
    ~CAnimTagManagerInstance() override;
    FIELDS(CAnimTagManagerInstance)
    END_FIELDS

    int GetTagCount() const override { return m_pTags ? m_pTags->GetCount() : 0; }
    const CAnimTagBase* FindTag(AnimTagID id) const override { return m_pTags ? m_pTags->FindTag(id) : nullptr; }
    const CAnimTagBase* GetTag(int index) const override { return m_pTags ? m_pTags->GetTag(index) : nullptr; }
    bool IsTagActiveByID(AnimTagID id) const override { return m_pTags && IsTagActive(m_pTags->FindTagIndex(id)); }
    bool IsTagActive(int tag) const override { return GetTagStatus(tag) != int(TagState::Off); }
    int GetTagStatus(int tag) const override;
    void EndAllTags() override;
    [[nodiscard]] AnimReceipt RegisterListener(Reflection::TypeID tagClass, IAnimTagListener* listener) override;

    // For the graph instance, after each update: what began and ended in it, in the order of time.
    void BuildTagEvents();
    void DropOldEvents(); // that nobody fetched for a second
    void DropEventsAfter(float time);
    void ClearEvents() { m_Events.clear(); }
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
