#pragma once
// From statistics into the host's editors: to the model that shows an asset, or to where a map has placed it.

#include "shiftwell/statistics/stats.h"

class QMenu;

// All nodes of the kind that the asset can be reached from, the nearest first. What is above them doesn't count. An
// asset of the kind is its own user.
std::vector<CStats_Base*> FindStatsUsers(CStats_Base& stats, StatsKind kind);
// From the user down to what it uses, both included; empty when it doesn't.
std::vector<CStats_Base*> FindStatsPath(CStats_Base& user, CStats_Base& used);

// What the level editor selects at the end of a path that begins with a map: the numbers of the nodes that placed it,
// with those of the instances around them. `onlyOne` takes the first of several places each time.
std::vector<CUtlString> GetPlacedNodeIds(std::span<CStats_Base* const> path, bool onlyOne);

// Where several models or maps use the asset, these are preferred, or else the user is asked.
struct StatsPreference_t {
    CStats_Base *model = nullptr, *map = nullptr;
};
void OpenInModelEditor(CStats_Base& stats, const StatsPreference_t& preferred = {});
void OpenInLevelEditor(CStats_Base& stats, bool onlyOne, const StatsPreference_t& preferred = {});

// The entries for those editors that can show the asset, and then the asset browser's. The menu must not outlive it.
void AddStatsActions(QMenu& menu, CStats_Base& stats, const StatsPreference_t& preferred = {});
void AddBrowserActions(QMenu& menu, const CUtlVector<IAsset*>& assets);
