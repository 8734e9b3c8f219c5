#pragma once
// What the analysis of the unused assets has found, as texts for a report window.

#include "shiftwell/usage/assetusage.h"

// The lists, with advice on what could move.
CBufferString WriteUsageReport(const CUtlVector<IAsset*>& maps, const AssetPatterns_t& patterns,
                               const AssetUsage_t& usage);

// The part of a packing tool's exclude.filelist that keeps what the maps need.
CBufferString WriteExcludeFileList(const CUtlVector<IAsset*>& maps, const AssetPatterns_t& patterns,
                                   const AssetUsage_t& usage, const GameSettings_t& settings);
