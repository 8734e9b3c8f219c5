#pragma once
// The materials that a model's geometry can have. Skins replace some of them.

#include "common/meshmaterials.h"
#include "modeldoc/materialremap.h"

#include <vector>

struct CStats_Base;

struct ModelSkins_t {
    struct Skin_t {
        CUtlString name;
        CUtlVector<MaterialRemap_t> remaps;
    };
    using Material_t = std::pair<CStats_Base*, MeshMaterial>; // of a piece of geometry, without a skin
    std::vector<Skin_t> skins;
    std::vector<Material_t> materials;
    std::vector<CUtlString> active; // names of those that are used
};
