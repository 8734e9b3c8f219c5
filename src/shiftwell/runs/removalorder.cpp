#include "shiftwell/runs/removalorder.h"

#include "copyrename/handler.h"

#include <algorithm>

RemovalOrder::RemovalOrder(const CUtlVector<CopyRenameFileEntry_t>& entries) : m_Entries(entries) {
    for (int row = 0; row < entries.Count(); ++row)
        if (entries[row].bMove) m_Rows.emplace(entries[row].sourceName, row);
}

std::vector<int> RemovalOrder::GetReferences(int row) const {
    std::vector<int> rows;
    const auto add = [&](const CCopyRename_Base* other) {
        if (const auto found = m_Rows.find(other->m_sFileName); found != m_Rows.end()) rows.push_back(found->second);
    };
    std::ranges::for_each(m_Entries[row].handler->GetDirectChildren(), add);
    std::ranges::for_each(m_Entries[row].handler->GetDirectAdditionalFiles(), add);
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
        if (std::ranges::any_of(GetReferences(row), [&](int other) { return isGone[other]; })) return true;
        isGone[row] = true;
    }
    return false;
}
