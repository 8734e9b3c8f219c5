#pragma once
// The materials that a model's geometry can have. Skins replace some of them.

#include "modeldoc/materialremap.h"

#include <vector>

struct CStats_Base;

struct ModelSkins_t {
    struct Skin_t {
        CUtlString name;
        CUtlVector<MaterialRemap_t> remaps;
    };
    std::vector<Skin_t> skins;
    std::vector<std::pair<CStats_Base*, CUtlString>> materials; // of each piece of geometry, without a skin
    std::vector<CUtlString> active;                             // names of those that are used
};
