#include "mapdoc/instances/storedplaces.h"

#include "mapdoc/instances/instance.h"

// The names of all places of the node.
static std::vector<std::string> NamePlaces(const CMapNode& node, const CMapRootElement& map) {
    std::vector<std::string> names;
    for (CMapInstancePath& path : node.GetInstancePaths(MapPaths::All, map.m_World)) {
        if (node.IsInstance()) path.pop_back(); // the node itself
        names.push_back(FormatFullIDPath({const_cast<CMapNode*>(&node), std::move(path)}));
    }
    return names;
}

std::vector<StoredPlace_t> FindStoredPlaces(const CMapNode& node) {
    std::vector<StoredPlace_t> found;
    const CMapDoc* document = node.GetMapDoc();
    const CMapRootElement *own = node.GetRootElement(), *outer = document ? document->GetRootElement() : nullptr;
    for (const CMapRootElement* map : {own, outer == own ? nullptr : outer}) {
        if (!map || map->m_NodeInstanceData.Count() == 0) continue;
        const std::vector<std::string> places = NamePlaces(node, *map);
        for (int i = 0; i < map->m_NodeInstanceData.Count(); ++i) {
            CDmElement* data = map->m_NodeInstanceData.GetElement(i);
            const std::string_view name = data ? data->GetName() : "";
            for (size_t path = 0; path < places.size(); ++path)
                if (const size_t length = places[path].size();
                    name.starts_with(places[path]) && (name.size() == length || name[length] == '.'))
                    found.push_back({data, map, path, std::string(name.substr(length))});
        }
    }
    return found;
}

void MoveStoredPlaces(std::span<const StoredPlace_t> places, const CMapNode& node) {
    const CMapRootElement* map = nullptr;
    std::vector<std::string> names;
    for (const StoredPlace_t& place : places) {
        if (place.map != map) names = NamePlaces(node, *(map = place.map));
        if (place.path < names.size()) place.data->SetName((names[place.path] + place.below).c_str());
    }
}
