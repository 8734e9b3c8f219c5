/*
 * Lists the named variants of paintable and composite layers, each with the parameter that creates
 * it; other types give an empty list.
 */
#include "mapdoc/terrain/presets.h"

#include "mapdoc/terrain/compositelayer.h"
#include "mapdoc/terrain/paintablelayer.h"

CUtlVector<TerrainElementPreset_t> GetTerrainElementPresets(const ClassInfo& type) {
    CUtlVector<TerrainElementPreset_t> presets;
    // Compares addresses, so a type derived from this one gets no presets.
    if (&type == &CMapTerrainLayerPaintable::s_classInfo) {
        presets.push_back({"Paintable Layer (Value)", "1"});
        presets.push_back({"Paintable Layer (Color)", "3"});
    }
    if (&type == &CMapTerrainLayerComposite::s_classInfo)
        for (const ToolAttrStringChoice_t& mode : FindCompositeModes()) presets.push_back({mode.text, mode.value});
    return presets;
}
