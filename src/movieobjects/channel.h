#pragma once
// Channels: an attribute is recorded into a curve log, played back from it, or copied to another attribute.
//
//     channel->SetOutput(node->m_Transform, "position");
//     channel->m_nMode = CHANNEL_PLAY;
//     channel->m_CurrentTime = time; // whoever plays sets it before operators run

#include "curvelog/log.h"
#include "movieobjects/operator.h"

enum DmeChannelMode_t : int32_t { // other numbers do nothing
    CHANNEL_OFF = 0,
    CHANNEL_PASS = 1,   // copies the value
    CHANNEL_RECORD = 2, // writes it into the log, and plays that
    CHANNEL_PLAY = 3,   // the log's value at the current time
};

class CDmeChannel : public CDmeOperator {
    FIELDS(CDmeChannel)
    FIELD(CDmMemberElement<>, m_FromElement, {}, .key = "fromElement",
          .elementFlags = DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_FromAttribute, {}, .key = "fromAttribute",
          .elementFlags = DMATTRIBUTE_NOTIFY | DMATTRIBUTE_STRUCTURE)
    FIELD(CDmMemberVar<int32_t>, m_nFromIndex, 0, .key = "fromIndex", .elementFlags = DMATTRIBUTE_STRUCTURE)
    FIELD(CDmMemberElement<>, m_ToElement, {}, .key = "toElement",
          .elementFlags = DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_ToAttribute, {}, .key = "toAttribute",
          .elementFlags = DMATTRIBUTE_NOTIFY | DMATTRIBUTE_STRUCTURE)
    FIELD(CDmMemberVar<int32_t>, m_nToIndex, 0, .key = "toIndex", .elementFlags = DMATTRIBUTE_STRUCTURE)
    FIELD(CDmMemberVar<int32_t>, m_nMode, CHANNEL_PASS, .key = "mode")
    FIELD(CDmMemberElement<CDmeLog>, m_Log, {}, .key = "log")
    END_FIELDS

    DmeTime_t m_CurrentTime = kInvalidTime;
    DmeTime_t m_RecordStartTime = kInvalidTime; // of the last recording; without it, the next one begins anew

    // What it reads and writes; no attribute when there is none. A channel without a log for the values of its source,
    // or at least for those of its target, gets one.
    LogAttribute_t GetSource();
    LogAttribute_t GetTarget();
    void SetOutput(const CDmElement* element, TextView attribute, int index = 0);

    bool IsDirty() override;
    void Operate() override;
    void GetInputAttributes(CUtlVector<CDmAttribute*>& attributes) override;
    void GetOutputAttributes(CUtlVector<CDmAttribute*>& attributes) override;

    // For the keys of the log, and of the curve that an editor shows of it.
    void ShiftSampleTimes(DmeTime_t offset, CDmeLog::MovedCurveInfos* moved = nullptr);
    void ScaleSampleTimes(float scale, CDmeLog::MovedCurveInfos* moved = nullptr);
    void ScaleSampleValues(float offset, float scale); // v · scale + offset; float logs only

private:
    void SetNewLog(DmAttributeType_t type);
    CDmeLog* GetLog();
    void Pass();
    void Record();
    void Play();
};

enum DmeChannelSide_t : int { CHANNEL_READS = 1, CHANNEL_WRITES = 2 };
// The first channel that reads or writes the attribute; null when there is none.
CDmeChannel* FindChannelForAttribute(const CDmAttribute* attribute, int sides);
// The first channel that writes the element's attribute of that name, in any case. Without a name, any attribute.
CDmeChannel* FindChannelTargetingElement(const CDmElement* element, TextView attribute = {});
