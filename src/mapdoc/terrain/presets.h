#pragma once
// Elements that the editor of a terrain's graph offers as several kinds, though they are of one type.

#include "morv0/strings.h"
#include "morv0/vector.h"

struct ClassInfo;

struct TerrainElementPreset_t {
    CUtlString name;
    CUtlString parameter; // for CMapTerrainElement::SetCreateParameter
};
CUtlVector<TerrainElementPreset_t> GetTerrainElementPresets(const ClassInfo& type); // none: there is one kind
