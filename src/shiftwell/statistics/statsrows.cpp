/*
 * Turns the graph of assets into a flat list of rows that reads as a tree. SetFilter finds what
 * matches and what leads to it, and expands down to that. Update then discards the rows and builds
 * them again from m_Root, which remembers for each place in the tree whether it is expanded and in
 * which direction. SortBy, Toggle and Expand change only that state, so the rows stay as they were
 * until the next Update.
 */
#include "shiftwell/statistics/statsrows.h"

#include <algorithm>

void StatsRows::SortBy(int column) {
    // The same column again reverses the order. A new one starts descending if it has numbers, so
    // that the largest come first, and ascending if it has only text.
    isAscending = column == sortColumn ? !isAscending : !g_StatsColumns[column].getNumber;
    sortColumn = column;
}

// --- The filter -----------------------------------------------------------------------------------------

bool StatsRows::IsMatch(const CStats_Base& stats, int column) const {
    const StatsColumn_t& shown = g_StatsColumns[column];
    // With an empty filter m_Matches is empty too, so nothing counts as a match here although
    // nothing is hidden.
    return m_Matches.contains(&stats) && shown.isFiltered && m_Filter.IsWanted(shown.getText(stats));
}

void StatsRows::SetFilter(const CStatsTree& tree, const NameFilter& filter) {
    m_Filter = filter;
    // The rows point into what m_Root held, so they are unusable from here until Update, which
    // both ways out call.
    m_Root = {};
    m_Matches.clear();
    m_Leading.clear();
    if (filter.IsEmpty()) return Update(tree);

    std::unordered_set<const CStats_Base*> excluded; // also when they use what matches
    for (const auto& stats : tree.GetNodes()) {
        std::vector<std::string> owned;
        for (const StatsColumn_t& column : g_StatsColumns)
            if (column.isFiltered) owned.push_back(column.getText(*stats));
        const std::vector<TextView> texts(owned.begin(), owned.end());
        if (filter.Matches(texts)) m_Matches.insert(stats.get());
        if (filter.Excludes(texts)) excluded.insert(stats.get());
    }
    std::vector<const CStats_Base*> open;
    const auto add = [&](const CStats_Base* stats) {
        // The insertion succeeds once per asset, so the walk ends even if assets use each other.
        // It doesn't pass through an excluded asset: the users of that one need another way to a
        // match.
        if (!excluded.contains(stats) && m_Leading.insert(stats).second) open.push_back(stats);
    };
    std::ranges::for_each(m_Matches, add);
    while (!open.empty()) {
        const CStats_Base* stats = open.back();
        open.pop_back();
        std::ranges::for_each(stats->parents, add);
    }
    for (const CStats_Base* stats : m_Leading) {
        std::unordered_set<const CStats_Base*> seen;
        if (stats->kind == kind) ExpandToMatches(*stats, m_Root.relatives[stats], seen);
    }
    Update(tree);
}

// Each asset is expanded at one place only: there may be thousands of ways to it.
void StatsRows::ExpandToMatches(const CStats_Base& stats, Expansion_t& expansion,
                                std::unordered_set<const CStats_Base*>& seen) {
    // A match stays collapsed, even if it uses further matches. The set is new for each top row,
    // so an asset can be expanded once below each of them.
    if (!seen.insert(&stats).second || m_Matches.contains(&stats)) return;
    expansion.isExpanded = true;
    for (const CStats_Base* child : stats.children)
        if (LeadsToMatch(child)) ExpandToMatches(*child, expansion.relatives[child], seen);
}

// --- Rows -----------------------------------------------------------------------------------------------

std::vector<CStats_Base*> StatsRows::GetRelatives(const CStats_Base& stats, const Expansion_t& expansion) const {
    std::vector<CStats_Base*> relatives = expansion.isTowardsUsers ? stats.parents : stats.children;
    std::erase_if(relatives, [&](const CStats_Base* other) { return !LeadsToMatch(other); });
    return relatives;
}

void StatsRows::Update(const CStatsTree& tree) {
    m_Rows.clear();
    std::vector<CStats_Base*> items;
    for (const auto& stats : tree.GetNodes())
        if (stats->kind == kind && LeadsToMatch(stats.get())) items.push_back(stats.get());
    SortStats(items, sortColumn, isAscending);
    // A std::map leaves its elements in place when others are added, so the pointers that AddRow
    // stores stay valid.
    for (CStats_Base* stats : items) AddRow(*stats, m_Root.relatives[stats], "", "");
}

void StatsRows::AddRow(CStats_Base& stats, Expansion_t& expansion, const std::string& lines,
                       const std::string& linesBelow) {
    std::vector<CStats_Base*> relatives = GetRelatives(stats, expansion);
    m_Rows.push_back({&stats, &expansion, lines, !relatives.empty()});
    // Each place has its own Expansion_t, so a cycle of assets ends at the first place that is
    // still collapsed.
    if (!expansion.isExpanded) return;
    SortStats(relatives, sortColumn, isAscending);
    // Of two children the first gets " └─", and its own children " │  " and then " └─". Below the
    // last child there are blanks instead of the bar, as no sibling follows.
    const bool isUp = expansion.isTowardsUsers;
    for (CStats_Base* relative : relatives)
        AddRow(*relative,
               expansion.relatives[relative],
               linesBelow + (isUp ? " ╚═" : " └─"),
               linesBelow + (relative == relatives.back() ? "     "
                             : isUp                       ? " ║  "
                                                          : " │  "));
}

CUtlString StatsRows::GetNameText(int row) const {
    const Row_t& shown = m_Rows[row];
    // What can't be expanded continues its line where the arrow would be. Row 11 with the lines "
    // └─", collapsed, becomes " └─► wood.kmat[12]".
    const char* arrow = !shown.isExpandable           ? (shown.lines.empty()          ? "   "
                                                         : shown.lines.ends_with("═") ? "═"
                                                                                      : "─")
                        : shown.expansion->isExpanded ? "▼"
                                                      : "►";
    return shown.lines + arrow + ' ' + shown.stats->GetShortName() + '[' + std::to_string(row + 1) + ']' +
           (shown.stats->isHidden ? "[HIDDEN]" : "");
}

void StatsRows::Toggle(int row) {
    if (m_Rows[row].isExpandable) m_Rows[row].expansion->isExpanded ^= true;
}

void StatsRows::Expand(int row, bool isTowardsUsers) {
    m_Rows[row].expansion->isExpanded = true;
    // isExpandable isn't asked, since it was found for the direction so far and there may be
    // relatives in the other one.
    m_Rows[row].expansion->isTowardsUsers = isTowardsUsers;
}
