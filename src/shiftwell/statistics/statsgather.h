#pragma once
// Reads what single assets say about themselves, and adds what they use to the tree.

#include "shiftwell/statistics/stats.h"

void GatherReferences(CStatsTree& tree, CStats_Base& stats);
void GatherTexture(CStatsTree& tree, CStats_Base& stats);
void GatherMaterial(CStatsTree& tree, CStats_Base& stats);
void GatherModel(CStatsTree& tree, CStats_Base& stats);
void GatherMap(CStatsTree& tree, CStats_Base& stats);

// Shows the model with one more of its skins. What the skin doesn't replace stays; so does all without such a skin.
void ApplyModelSkin(CStatsTree& tree, CStats_Base& model, TextView name);
