#pragma once
// Tags: named marks in animations and states. While a graph runs, listeners are told when a tag starts and ends.
//
// A tag carries data only. What happens while it is active is up to those who listen for its class.

#include "animgraph/moment.h"
#include "animgraph/tags/itags.h"
#include "morv0/refcount.h"
#include "reflection/typeinfo.h"
#include "schemalib/storedform.h"

class CAnimTagBase : public IAnimTag, public CRefMT, public RemembersStoredForm {
public:
    FIELDS(CAnimTagBase)
    FIELD(CUtlString, m_name, "Unnamed Tag", .label = "Name", .metadata = {{"MPropertySortPriority", 100}})
    FIELD(CUtlString, m_group, {}, .hidden = true)
    FIELD(AnimTagID, m_tagID, {}, .hidden = true)
    FIELD(bool, m_bIsReferenced, false, .hidden = true)
    END_FIELDS

    AnimTagID GetTagID() const override { return m_tagID; }
    const CUtlString& GetName() const override { return m_name; }
    void SetName(const CUtlString& name) override { m_name = name; }
    const CUtlString& GetGroup() const override { return m_group; }
    void SetGroup(const CUtlString& group) override { m_group = group; }
    bool IsReferenced() const override { return m_bIsReferenced; }
    CUtlString GetIdentifier() const; // in expressions: "TAG_FOOT_DOWN"

protected:
    CAnimTagBase() = default; // there is no tag without a class of its own
};

// Where in an animation a tag is active.
struct TagSpan_t {
    FIELDS(TagSpan_t)
    FIELD(int32_t, m_tagIndex, -1) // in the graph's list
    FIELD(float, m_startCycle)
    FIELD(float, m_endCycle)
    END_FIELDS
};

#define TAG_STATES(ROW) ROW(Off, 0) ROW(Active, 1) ROW(Pulsed, 2) /* began and ended within the update */
ENUM(TagState, uint8_t, TAG_STATES)
struct TagStatus_t {
    FIELDS(TagStatus_t)
    FIELD(TagState, m_eState)
    FIELD(AnimMoment_t, m_flTime, -1) // the earliest of the update
    END_FIELDS
};
