#pragma once
// What maps have stored for the places of a node and of all below it, such as baked light. It is named by these places
// (CMapRootElement::m_NodeInstanceData), so it has to follow nodes that get others.

#include "mapdoc/mapnode.h"

struct StoredPlace_t {
    CDmElement* data;
    const CMapRootElement* map; // which has it: the node's own, or the one that shows it
    size_t path;                // the number of the instance path along which the node is seen there
    std::string below;          // the rest of its name: "", or ".7.57"
    size_t entry;               // its number among all that the map has stored
};
std::vector<StoredPlace_t> FindStoredPlaces(const CMapNode& node);
// To where the node is now, or another one that has taken its place.
void MoveStoredPlaces(std::span<const StoredPlace_t> places, const CMapNode& node);
