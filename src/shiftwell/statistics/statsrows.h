#pragma once
// The rows of the statistics list: all assets of one kind, and below those that the user has expanded, what they use or
// who uses them.

#include "shiftwell/statistics/statscolumns.h"
#include "shiftwell/widgets/namefilter.h"

#include <map>
#include <unordered_set>

class StatsRows {
public:
    // What the user has expanded stays so while the list is sorted anew.
    struct Expansion_t {
        bool isExpanded = false;
        bool isTowardsUsers = false;
        std::map<const CStats_Base*, Expansion_t> relatives{};
    };
    struct Row_t {
        CStats_Base* stats;
        Expansion_t* expansion;
        std::string lines{}; // that lead to it from the row above
        bool isExpandable = false;
    };

    StatsKind kind = StatsKind::Material;
    int sortColumn = kStatsMemoryColumn;
    bool isAscending = false;

    // As a click on the head of that column does: the other way round, or what one wants to see first there.
    void SortBy(int column);
    // Everything is collapsed; what doesn't match itself is expanded down to what does.
    void SetFilter(const CStatsTree& tree, const NameFilter& filter);
    // After any other change.
    void Update(const CStatsTree& tree);
    void Toggle(int row);
    void Expand(int row, bool isTowardsUsers);

    const std::vector<Row_t>& GetRows() const { return m_Rows; }
    CUtlString GetNameText(int row) const;                    // "     └─► wood.kmat[12]"
    bool IsMatch(const CStats_Base& stats, int column) const; // the text of that column is what the filter wants

private:
    bool LeadsToMatch(const CStats_Base* stats) const { return m_Filter.IsEmpty() || m_Leading.contains(stats); }
    void ExpandToMatches(const CStats_Base& stats, Expansion_t& expansion,
                         std::unordered_set<const CStats_Base*>& seen);
    std::vector<CStats_Base*> GetRelatives(const CStats_Base& stats, const Expansion_t& expansion) const;
    void AddRow(CStats_Base& stats, Expansion_t& expansion, const std::string& lines, const std::string& linesBelow);

    NameFilter m_Filter;
    std::unordered_set<const CStats_Base*> m_Matches;
    std::unordered_set<const CStats_Base*> m_Leading; // they match, or use what does
    Expansion_t m_Root;
    std::vector<Row_t> m_Rows;
};
