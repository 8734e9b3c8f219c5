#pragma once
// The columns of the statistics list: what they show, and what they are sorted by.

#include "shiftwell/statistics/stats.h"

struct StatsColumn_t {
    const char *longName, *shortName;
    int width;      // in pixels; the last one takes what is left
    uint32_t kinds; // it is narrow until such nodes are shown: bits of StatsKind
    std::string (*getText)(const CStats_Base& stats);
    // What it is sorted by, with the largest first. Null: the text.
    double (*getNumber)(const CStats_Base& stats) = nullptr;
    bool isFiltered = false; // the filter looks for its text
    const char* toolTip = "";
};
inline constexpr int kStatsColumnCount = 16, kStatsMemoryColumn = 4;
extern const StatsColumn_t g_StatsColumns[kStatsColumnCount];

void SortStats(std::vector<CStats_Base*>& list, int column, bool isAscending);
