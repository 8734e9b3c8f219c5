#pragma once
// The animations that an entity's keys can name: those of its model, or what its class names with
// sequenceList("model", KEY) or sequenceList("entity", KEY).

#include "mapdoc/gamedata/gamedatanode.h"

// In the order of the alphabet, behind an empty one.
CUtlVector<ToolAttrStringChoice_t> GetSequenceChoices(const CMapGameDataNode& entity);
