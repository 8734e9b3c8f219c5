#include "mapdoc/openmaps.h"

#include "datamodel/framework.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "mapdoc/mapdoc.h"

#include <map>
#include <set>

void ProcessMapResources(CMapRootElement& map, IMapResourceReplacementTable& table) {
    std::vector<DmElementHandle_t> nodes{map.m_World.GetHandle()}; // one may let go of another
    for (const CMapNode* node : map.m_World->GetAllChildren(MAPWALK_SKIP_WORLDS)) nodes.push_back(node->GetHandle());
    for (const DmElementHandle_t handle : nodes)
        if (auto* node = g_pDataModel->GetElement<CMapNode>(handle)) node->ProcessResources(table);
    map.m_Variables->ProcessResources(table);
}

// The trees of all who hold a map, and those with edits that nobody shows any longer.
static std::set<DmElementHandle_t> GetOpenMaps() {
    std::set<DmElementHandle_t> maps;
    for (const CMapFileManager::Unsaved_t& unsaved : g_pMapFileManager->GetUnsavedMaps())
        maps.insert(unsaved.root->GetHandle());
    for (int slot = 0; slot < g_pDataModel->GetFileCount(); ++slot)
        if (const DmFileId_t file = g_pDataModel->GetFileId(slot))
            if (auto* map = g_pDataModel->GetElement<CMapRootElement>(g_pDataModel->GetFileRoot(file)))
                if (map->GetMapDoc()) maps.insert(map->GetHandle());
    return maps;
}

// --- Moved files ----------------------------------------------------------------------------------------

static std::map<std::string, std::string> s_Moved; // where each old name leads now
// What open maps don't know yet. Another file may have the name by now, such as one of the engine that a mod's had
// hidden: the maps mean the moved one, until somebody chooses the other.
static std::set<std::string> s_JustMoved;

void RememberMovedResource(TextView from, TextView to) {
    if (!GetResourceTypeFromExtension(from)) return;
    const std::optional<std::string> oldName = FixupResourceName(from), newName = FixupResourceName(to);
    if (!oldName || !newName || *oldName == *newName) return;
    for (auto& [first, last] : s_Moved)
        if (last == *oldName) last = *newName;
    s_Moved[*oldName] = *newName;
    s_JustMoved.insert(*oldName);
    s_Moved.erase(*newName); // it is a file's again
}

void ForgetMovedResources() {
    s_Moved.clear();
    s_JustMoved.clear();
}

// Asks for old files only where a map names them: whole folders may have moved.
struct MovedResources final : IMapResourceReplacementTable {
    bool ReplaceResource(MapResourceUse_t, CResourceName& name) override {
        const auto moved = s_Moved.find(name.GetName());
        return moved != s_Moved.end() &&
               (s_JustMoved.contains(moved->first) || !g_pFullFileSystem->FileExists(name.Get(), "CONTENT")) &&
               name.Set(moved->second);
    }
};

void FollowMovedResources(CMapRootElement& map) {
    if (s_Moved.empty()) return;
    const CDisableUndo disableUndo;
    MovedResources moved;
    ProcessMapResources(map, moved);
}

void LetOpenMapsFollowMovedResources() {
    const std::set<DmElementHandle_t> maps = GetOpenMaps();
    // Elements can only be changed then.
    if (!maps.empty() && g_pDmElementFramework->GetPhase() != DmFrameworkPhase_t::Edit)
        g_pDmElementFramework->BeginEdit();
    for (const DmElementHandle_t handle : maps) // a map may let go of another one, whose tiles it has had
        if (auto* map = g_pDataModel->GetElement<CMapRootElement>(handle)) FollowMovedResources(*map);
    s_JustMoved.clear();
}
