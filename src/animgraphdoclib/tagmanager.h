#pragma once
// The tags of an animation-graph document, and where in an animation they are active.

#include "animgraph/tags/tags.h"
#include "animgraphdoclib/idlist.h"

class CAnimGraphDoc_TagManager : public Reflection::Object, public CRefMT {
public:
    FIELDS(CAnimGraphDoc_TagManager)
    FIELD(CUtlVector<COwnedPtr<CAnimTagBase>>, m_tags, {}, .label = "Tags", .published = "tags")
    END_FIELDS

    CAnimTagBase* AddTag(const char* className); // null for a class that isn't there
    // Copies keep the id, which may then be there twice.
    CAnimTagBase* AddTagCopy(const CAnimTagBase& source);
    void ReplaceTagAt(int index, const CAnimTagBase& source);
    void RemoveTag(CAnimTagBase* tag) { m_Index.Remove(m_tags, tag); }

    CAnimTagBase* GetTagByID(AnimTagID id) const { return m_Index.Find(m_tags, id); } // null when there is none
    CAnimTagBase* GetTag(int index) const { return m_tags[index].Get(); }
    int GetTagCount() const { return m_tags.Count(); }
    std::vector<const Reflection::CTypeInfo*> GetTagTypes(bool includeDeprecated) const;

    void OnLoaded(CKV3TransferLoadContext&); // drops what couldn't be loaded

private:
    AnimDocIdIndex<CAnimTagBase, &CAnimTagBase::m_tagID> m_Index;
};

// When a tag is active, in shares of the animation's length.
class IAnimGraphDoc_TagSpan {
public:
    FIELDS(IAnimGraphDoc_TagSpan)
    END_ROOT

    virtual AnimTagID GetTagID() const = 0;
    virtual float GetStartCycle() const = 0;
    virtual void SetStartCycle(float cycle) = 0;
    virtual float GetDuration() const = 0;
    virtual void SetDuration(float duration) = 0;

protected:
    ~IAnimGraphDoc_TagSpan() = default;
};

class CAnimGraphDoc_TagSpan : public CAnimGraphDoc_Object, public IAnimGraphDoc_TagSpan {
public:
    FIELDS(CAnimGraphDoc_TagSpan)
    FIELD(AnimTagID, m_id)
    FIELD(float, m_fStartCycle)
    FIELD(float, m_fDuration, 0.1f)
    END_FIELDS

    AnimTagID GetTagID() const override { return m_id; }
    float GetStartCycle() const override { return m_fStartCycle; }
    void SetStartCycle(float cycle) override { m_fStartCycle = cycle; }
    float GetDuration() const override { return m_fDuration; }
    void SetDuration(float duration) override { m_fDuration = duration; }
};

// Whoever plays or describes an animation.
class IAnimGraphDoc_TagSpanContainer {
public:
    using TagSpans = CUtlVector<COwnedPtr<CAnimGraphDoc_TagSpan>>;

    FIELDS(IAnimGraphDoc_TagSpanContainer)
    END_ROOT

    int GetTagSpanCount() const { return GetTagSpans().Count(); }
    CAnimGraphDoc_TagSpan* GetTagSpan(int index) const { return GetTagSpans()[index].Get(); } // null for an empty place
    CAnimGraphDoc_TagSpan* AddTagSpan(AnimTagID tag);
    void RemoveTagSpan(const IAnimGraphDoc_TagSpan* span);

protected:
    virtual TagSpans& GetTagSpans() = 0;
    const TagSpans& GetTagSpans() const { return const_cast<IAnimGraphDoc_TagSpanContainer*>(this)->GetTagSpans(); }
    ~IAnimGraphDoc_TagSpanContainer() = default;
};
