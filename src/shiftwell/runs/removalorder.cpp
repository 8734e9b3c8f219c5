/*
 * Orders the moved files of a run so that each comes before the files it refers to, as far as
 * circles allow. The constructor maps source names to rows and notes the owners of linked files,
 * GetReferences reads both, and GetRows walks the references depth first.
 */
#include "shiftwell/runs/removalorder.h"

#include "copyrename/handler.h"

#include <algorithm>

RemovalOrder::RemovalOrder(const CUtlVector<CopyRenameFileEntry_t>& entries) : m_Entries(entries) {
    for (int row = 0; row < entries.Count(); ++row)
        if (entries[row].bMove) m_Rows.emplace(entries[row].sourceName, row);
    // Needs the finished m_Rows, since an owner may stand before its linked files.
    for (int row = 0; row < entries.Count(); ++row) {
        const CCopyRename_Base& owner = *entries[row].handler;
        if (!entries[row].bMove || !owner.m_bHasLinkedFiles) continue;
        for (const CCopyRename_Base* file : owner.GetDirectChildren())
            if (const auto found = m_Rows.find(file->m_sFileName); found != m_Rows.end() && file->BelongsTo(owner))
                m_Owners[found->second].push_back(row);
    }
}

std::vector<int> RemovalOrder::GetReferences(int row) const {
    const CCopyRename_Base& file = *m_Entries[row].handler;
    const auto owners = m_Owners.find(row);
    std::vector<int> rows = owners == m_Owners.end() ? std::vector<int>() : owners->second;
    const auto add = [&](const CCopyRename_Base* other) {
        const auto found = m_Rows.find(other->m_sFileName);
        // A linked file refers to its owner through m_Owners; the opposite reference would make a
        // circle of the two.
        if (found != m_Rows.end() && !other->BelongsTo(file)) rows.push_back(found->second);
    };
    std::ranges::for_each(file.GetDirectChildren(), add);
    std::ranges::for_each(file.GetDirectAdditionalFiles(), add);
    return rows;
}

std::vector<int> RemovalOrder::GetRows() const {
    std::vector<int> order, open; // ~row: all that the file refers to is in the order
    for (int row = m_Entries.Count(); row-- > 0;)
        if (m_Entries[row].bMove) open.push_back(row);
    std::vector<bool> isKnown(m_Entries.size());
    while (!open.empty()) {
        const int row = open.back();
        open.pop_back();
        if (row < 0) {
            order.push_back(~row);
        } else if (!isKnown[row]) {
            // A row can be stacked several times, but only its first visit counts, which also ends
            // circles.
            isKnown[row] = true;
            open.push_back(~row);
            for (const int other : GetReferences(row))
                if (!isKnown[other]) open.push_back(other);
        }
    }
    std::ranges::reverse(order);
    return order;
}

bool RemovalOrder::HasCircle() const {
    std::vector<bool> isGone(m_Entries.size());
    for (const int row : GetRows()) {
        // If rows 0 and 1 refer to each other, the order is 0, 1, and row 1 finds 0 gone. A file
        // that refers to itself doesn't count, as it is marked afterwards.
        if (std::ranges::any_of(GetReferences(row), [&](int other) { return isGone[other]; })) return true;
        isGone[row] = true;
    }
    return false;
}
