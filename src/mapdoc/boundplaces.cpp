/*
 * Finds the places in a subtree that are bound to variables and asks or edits them through one
 * shared walk. A visitor's true ends the walk, so the question stops at the first fixed key, while
 * the edit runs through to the end.
 */
#include "mapdoc/boundplaces.h"

#include "mapdoc/gamedata/gamedatanode.h"

bool IsPlaceKey(CMapNode& node, const char* key) {
    CFGDVariableType type;
    return !K_stricmp_fast(key, "origin") || !K_stricmp_fast(key, "angles") ||
           (node.GetPropertyType(key, type) && IsPositionType(type.type));
}

// Calls `visit` for the node and all below it, until that answers true.
template <class Visit> static bool VisitBoundPlaces(CMapNode& top, const Visit& visit) {
    CUtlVector<CMapNode*> nodes = top.GetAllChildren(MAPWALK_SKIP_WORLDS);
    nodes.push_back(&top);
    // Each node's keys are copied first, so a visitor that sets properties can't disturb the loop.
    for (CMapNode* node : nodes)
        for (const CUtlSymbolLarge symbol : CUtlVector<CUtlSymbolLarge>(node->m_VariableTargetKeys.Get())) {
            const char* key = symbol.String();
            const bool isPlace = IsPlaceKey(*node, key) || !K_stricmp_fast(key, "scales");
            if (isPlace && visit(*node, key)) return true;
        }
    return false;
}

bool IsPlaceFixed(CMapNode& node) {
    return VisitBoundPlaces(node, [](CMapNode& bound, const char* key) { return bound.IsPropertyFixed(key); });
}

void EditVariablesOfPlaces(std::span<CMapNode* const> dragged) {
    for (CMapNode* node : dragged)
        VisitBoundPlaces(*node, [](CMapNode& bound, const char* key) {
            CUtlString value;
            // The value read is written back unchanged, for it is the setting that counts as an
            // edit. A key without a value is skipped.
            if (bound.GetPropertyValue(key, value)) bound.SetPropertyValue(key, value.c_str());
            return false;
        });
}
