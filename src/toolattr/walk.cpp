/*
 * Asks or does one thing with the parts of an array, map or table, and walks the values nested
 * below a table in their order. The default checks stop at the first mismatch, while capturing and
 * resetting go on after a failure. The iterator keeps a stack of frames, one for each table or
 * array it is inside; Start fills the first, and Advance stops at the next value that passes the
 * filter. An empty stack is the end.
 */
#include "toolattr/walk.h"

bool IsToolAttrOfValueType(IBaseToolAttr* attribute, ToolAttrType_t type) {
    return attribute && attribute->GetType() == type;
}

bool AreArrayElementsDefault(const ToolAttrPath& path, IToolAttr_Array& array) {
    for (int i = 0; i < array.GetCount(path); ++i)
        if (!array.GetElement(path, i)->MatchesSnapshot(path, nullptr)) return false;
    return true;
}

bool AreMapEntriesDefault(const ToolAttrPath& path, IToolAttr_Map& map) {
    CUtlSymbolTable keys;
    map.GetKeys(path, keys);
    for (int i = 0; i < keys.GetNumStrings(); ++i) {
        IBaseToolAttr* entry = map.GetElement(path, keys.String(uint16_t(i)), false);
        if (entry && !entry->MatchesSnapshot(path, nullptr)) return false;
    }
    return true;
}

// Calls `visit` with each member until it answers false.
template <class Visit> static void ForEachMember(const ToolAttrPath& path, IToolAttr_Table& table, Visit&& visit) {
    // GetAttributes is asked with this path, and CValueToolAttr adds nothing when the class in it
    // isn't its own.
    ToolAttrPath memberPath;
    table.GetMemberPath(path, &memberPath);
    CUtlVector<IBaseToolAttr*> members;
    table.GetAttributes(memberPath, members);
    for (IBaseToolAttr* member : members)
        if (!visit(*member, memberPath)) return;
}

bool AreTableMembersDefault(const ToolAttrPath& path, IToolAttr_Table& table) {
    bool all = true;
    ForEachMember(path, table, [&](IBaseToolAttr& member, const ToolAttrPath& memberPath) {
        // An assignment, not a comparison: the result is kept and also ends the walk at the first
        // mismatch.
        return all = member.MatchesSnapshot(memberPath, nullptr);
    });
    return all;
}

bool CaptureTableMemberDefaults(const ToolAttrPath& path, IToolAttr_Table& table) {
    bool all = true;
    ForEachMember(path, table, [&](IBaseToolAttr& member, const ToolAttrPath& memberPath) {
        // &= evaluates the call even when `all` is false already, so each member is asked.
        all &= member.CaptureSnapshot(memberPath);
        return true;
    });
    return all;
}

bool ResetTableMembersToDefault(const ToolAttrPath& path, IToolAttr_Table& table) {
    bool all = true;
    ForEachMember(path, table, [&](IBaseToolAttr& member, const ToolAttrPath& memberPath) {
        all &= member.RestoreSnapshot(memberPath);
        return true;
    });
    return all;
}

// --- The iterator --------------------------------------------------------------------------------------

void CToolAttrIterator::Start(IToolAttr_Table& table, const ToolAttrPath& path) {
    m_Frames.clear();
    EnterTable(table, path);
    Advance();
}

void CToolAttrIterator::EnterTable(IToolAttr_Table& table, const ToolAttrPath& path) {
    Frame frame;
    table.GetMemberPath(path, &frame.path);
    table.GetAttributes(frame.path, frame.attributes);
    m_Frames.push_back(std::move(frame));
}

void CToolAttrIterator::EnterArray(IToolAttr_Array& array, const ToolAttrPath& path) {
    Frame frame{.path = path, .attributes = {}};
    // Elements know their own index and therefore share the array's path.
    for (int i = 0; i < array.GetCount(path); ++i) frame.attributes.push_back(array.GetElement(path, i));
    m_Frames.push_back(std::move(frame));
}

void CToolAttrIterator::Advance() {
    constexpr size_t kDeepest = 64; // as in documents; a structure may be declared to hold one of its own kind
    while (!m_Frames.empty()) {
        Frame& frame = m_Frames.back();
        if (frame.next == frame.attributes.size()) {
            m_Frames.pop_back();
            continue;
        }
        // Counted up before anything is entered, so the walk goes on behind this attribute when it
        // comes back; GetCurrent counts back by one.
        IBaseToolAttr& attribute = *frame.attributes[frame.next++];
        const ToolAttrPath path = frame.path; // the frame moves when another is entered
        // The 64th frame can still be on the stack, but what it holds isn't entered.
        const bool entersParts = m_Mode == Mode::WithParts && m_Frames.size() < kDeepest;
        if (IToolAttr_Array* array = attribute.AsArray()) {
            if (entersParts) EnterArray(*array, path);
        } else if (IToolAttr_Table* table = attribute.AsTable()) {
            if (entersParts) EnterTable(*table, path);
        } else if (attribute.AsValue() && (m_nValueType == ANY || attribute.GetType() == m_nValueType) &&
                   (m_nEditKind == ANY || attribute.GetEditKind() == m_nEditKind)) {
            return;
        }
    }
}
