/*
 * Finds the stored entries whose names begin with a place of a node, and renames them once the
 * node has other places. The StoredPlace_t list carries all that is needed across the change: the
 * entry, its map, the number of the path and the rest of the name. A sorted cache of names for
 * each map makes a search a range lookup, and renaming patches that cache instead of having it
 * built again.
 */
#include "mapdoc/instances/storedplaces.h"

#include "datamodel/renamings.h"
#include "mapdoc/instances/instance.h"
#include "mapdoc/mapdoc.h"

#include <set>

namespace {

// All that a map has stored, by its names: thousands of nodes may be moved one after the other.
class StoredNames {
public:
    using Sorted_t = std::set<std::pair<std::string_view, size_t>>; // with the number of the entry

    // As they are now.
    const Sorted_t& Update(std::span<const DmElementHandle_t> entries) {
        // The count of renamings tells whether a name may have changed anywhere, the list whether
        // entries came or went. Only when both are as before does the set still hold.
        if (m_nRenamings == GetRenamingCount() && std::ranges::equal(entries, m_Entries)) return m_Sorted;
        m_Entries.assign(entries.begin(), entries.end());
        m_nRenamings = GetRenamingCount();
        if (m_Names.size() < entries.size()) m_Names.resize(entries.size());
        // Runs over m_Names, which doesn't shrink: after a list of 5 became one of 3, entries 3
        // and 4 get an empty name here and so leave the set.
        for (size_t i = 0; i < m_Names.size(); ++i) {
            const CDmElement* data = i < entries.size() ? g_pDataModel->GetElement(entries[i]) : nullptr;
            SetName(i, data ? data->GetName() : "");
            if (!data && i < entries.size()) m_nRenamings = kUnknown; // undo may bring it back
        }
        return m_Sorted;
    }
    void Rename(const StoredPlace_t& place, const std::string& name) {
        // Has to be asked before SetName, which may raise the count and make a current cache look
        // outdated.
        const bool isKnown = m_nRenamings == GetRenamingCount() && place.entry < m_Entries.size() &&
                             m_Entries[place.entry] == place.data->GetHandle();
        place.data->SetName(name.c_str());
        if (!isKnown) return;
        SetName(place.entry, place.data->GetName());
        m_nRenamings = GetRenamingCount();
    }

private:
    static constexpr uint64_t kUnknown = ~uint64_t(0);

    void SetName(size_t entry, const char* name) { // a symbol's, which stays
        const char* old = std::exchange(m_Names[entry], name);
        // Equal symbols share one pointer, so comparing pointers is enough.
        if (old == name) return;
        if (old && *old) m_Sorted.erase({old, entry});
        if (*name) m_Sorted.emplace(name, entry);
    }

    std::vector<DmElementHandle_t> m_Entries;
    std::vector<const char*> m_Names;
    Sorted_t m_Sorted;
    uint64_t m_nRenamings = kUnknown;
};

} // namespace

static StoredNames& GetStoredNames(const CMapRootElement& map) {
    static std::unordered_map<DmElementHandle_t, StoredNames> s_Names;
    if (!s_Names.contains(map.GetHandle()))
        std::erase_if(s_Names, [](const auto& known) { return !g_pDataModel->GetElement(known.first); });
    return s_Names[map.GetHandle()];
}

// The names of all places of the node.
static std::vector<std::string> NamePlaces(const CMapNode& node, const CMapRootElement& map) {
    // FindStoredPlaces keeps positions in this list and MoveStoredPlaces looks them up in a later
    // one, so the order of the paths has to stay the same.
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
        const std::span<const DmElementHandle_t> entries =
            map ? map->m_NodeInstanceData.GetAttribute()->GetReferences() : std::span<const DmElementHandle_t>();
        if (entries.empty()) continue;
        const StoredNames::Sorted_t& names = GetStoredNames(*map).Update(entries);
        const std::vector<std::string> places = NamePlaces(node, *map);
        const size_t first = found.size();
        for (size_t path = 0; path < places.size(); ++path) {
            const std::string& place = places[path];
            // Names that begin with the place stand next to each other, from the lower bound on.
            // For the place "12" the set may give "12", "12.7" and "120": the rest "0" is greater
            // than "/", as are those of the names after it, while "." sorts just before "/".
            for (auto name = names.lower_bound({place, 0}); name != names.end(); ++name) {
                if (!name->first.starts_with(place)) break;
                const std::string_view below = name->first.substr(place.size());
                if (below > "/") break; // the digits of another number
                CDmElement* data = g_pDataModel->GetElement(entries[name->second]);
                if (data && (below.empty() || below[0] == '.'))
                    found.push_back({data, map, path, std::string(below), name->second});
            }
        }
        std::ranges::stable_sort(found.begin() + ptrdiff_t(first), found.end(), {}, &StoredPlace_t::entry);
    }
    return found;
}

void MoveStoredPlaces(std::span<const StoredPlace_t> places, const CMapNode& node) {
    const CMapRootElement* map = nullptr;
    std::vector<std::string> names;
    for (const StoredPlace_t& place : places) {
        // Places of one map follow each other, so the names are made once for each map. An entry
        // whose path number is past the end keeps its old name.
        if (place.map != map) names = NamePlaces(node, *(map = place.map));
        if (place.path < names.size()) GetStoredNames(*map).Rename(place, names[place.path] + place.below);
    }
    if (CMapDoc* document = places.empty() ? nullptr : node.GetMapDoc()) document->QueueStoredLight();
}
