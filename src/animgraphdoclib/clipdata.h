#pragma once
// What a document says about animations of the model, whichever node plays them.

#include "animgraphdoclib/tagmanager.h"

class CAnimGraphDoc_ClipData : public CAnimGraphDoc_Object, public IAnimGraphDoc_TagSpanContainer {
public:
    FIELDS(CAnimGraphDoc_ClipData)
    FIELD(TagSpans, m_tagSpans, {}, .hidden = true)
    FIELD(CUtlString, m_clipName, {}, .label = "Sequence", .metadata = {{"MPropertyAttributeChoiceName", "Sequence"}})
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_ClipData)

    const CUtlString& GetClipName() const { return m_clipName; }
    TagSpans& GetTagSpans() override { return m_tagSpans; }
};

class CAnimGraphDoc_ClipDataManager : public Reflection::Object {
public:
    using ClipTable = CUtlHashtable<CUtlString, COwnedPtr<CAnimGraphDoc_ClipData>>;

    FIELDS(CAnimGraphDoc_ClipDataManager)
    FIELD(ClipTable, m_itemTable) // by name, whose letter case counts; may hold null
    END_FIELDS

    CAnimGraphDoc_ClipData* FindClipData(std::string_view clipName) const; // null when there is none
    CUtlVector<CAnimGraphDoc_ClipData*> GetAllClipData() const;            // without null
};
