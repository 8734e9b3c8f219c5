#pragma once
// Does the same with all attributes below another one.

#include "toolattr/toolattr.h"

#include <functional>
#include <vector>

bool IsToolAttrOfValueType(IBaseToolAttr* attribute, ToolAttrType_t type); // false for null

// Whether each part matches its snapshot. True when there are none.
bool AreArrayElementsDefault(const ToolAttrPath& path, IToolAttr_Array& array);
bool AreMapEntriesDefault(const ToolAttrPath& path, IToolAttr_Map& map);
bool AreTableMembersDefault(const ToolAttrPath& path, IToolAttr_Table& table);

// Each member takes its value as its snapshot, or gets it back. False when a member couldn't; all are asked.
bool CaptureTableMemberDefaults(const ToolAttrPath& path, IToolAttr_Table& table);
bool ResetTableMembersToDefault(const ToolAttrPath& path, IToolAttr_Table& table);

// Visits the values below a table, and those in its arrays and tables where these stand:
//
//     CToolAttrIterator it;
//     it.SetFilter(TOOLATTR_STRING, CToolAttrIterator::ANY);
//     for (it.Start(table, path); it.IsValid(); it.Advance()) …
class CToolAttrIterator {
public:
    static constexpr int ANY = -1;
    enum class Mode { WithParts, MembersOnly }; // MembersOnly: arrays and tables are passed over

    explicit CToolAttrIterator(Mode mode = Mode::WithParts) : m_Mode(mode) {}
    void SetFilter(int valueType, int editKind) { m_nValueType = valueType, m_nEditKind = editKind; }

    void Start(IToolAttr_Table& table, const ToolAttrPath& path);
    void Advance();
    bool IsValid() const { return !m_Frames.empty(); }

    // Of the current value.
    IBaseToolAttr* GetCurrent() const { return m_Frames.back().attributes[m_Frames.back().next - 1]; }
    const ToolAttrPath& GetPath() const { return m_Frames.back().path; }
    void GetValueAsText(CUtlString* text) const { GetCurrent()->AsValue()->GetValueAsString(GetPath(), text); }
    bool SetValueFromText(const char* text) const {
        return GetCurrent()->AsValue()->SetValueFromString(GetPath(), text);
    }

private:
    struct Frame {
        ToolAttrPath path;
        CUtlVector<IBaseToolAttr*> attributes;
        size_t next = 0;
    };
    void EnterTable(IToolAttr_Table& table, const ToolAttrPath& path);
    void EnterArray(IToolAttr_Array& array, const ToolAttrPath& path);

    const Mode m_Mode;
    int m_nValueType = ANY, m_nEditKind = ANY;
    std::vector<Frame> m_Frames; // the innermost last
};
