/*
 * Walks from an asset up to the models and maps that use it, and opens the host's editors there. A
 * path runs from such a user down to the asset: ChoosePath finds it, with a dialog if there are
 * several users, FindMaterial and GetPlacedNodeIds read from it what is to be selected, and the
 * two Open functions pass that to the tool as key values. AddStatsActions offers an editor only if
 * the walk finds a user for it.
 */
#include "shiftwell/statistics/statseditors.h"

#include "copyrename/nestedloop.h"
#include "iface/assetbrowser.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/toolframework.h"
#include "morv0/keyvalues3.h"
#include "shiftwell/statistics/statsselectdialog.h"
#include "shiftwell/widgets/imagecache.h"

#include <algorithm>
#include <QMenu>
#include <unordered_set>

// --- Who uses it ----------------------------------------------------------------------------------------

std::vector<CStats_Base*> FindStatsUsers(CStats_Base& stats, StatsKind kind) {
    // A breadth-first walk in which `open` is the queue. It grows inside the loop, so it is read
    // by index; an iterator could be left dangling.
    std::vector<CStats_Base*> users, open{&stats};
    // Keeps a node from being queued twice, so a circle of uses ends, and a model that reaches a
    // texture through two materials is listed once.
    std::unordered_set<const CStats_Base*> visited{&stats};
    for (size_t i = 0; i < open.size(); ++i) {
        if (open[i]->kind == kind) {
            users.push_back(open[i]);
            // What is above a match isn't searched: for a prefab map inside another map, only the
            // prefab is found.
            continue;
        }
        for (CStats_Base* parent : std::vector(open[i]->parents))
            if (visited.insert(parent).second) open.push_back(parent);
    }
    return users;
}

std::vector<CStats_Base*> FindStatsPath(CStats_Base& user, CStats_Base& used) {
    // Each node found is mapped to the one below it, and the used one to null, which ends the
    // path. With a texture T in a material M of a model O it holds M to T and O to M, and the path
    // reads O, M, T.
    std::unordered_map<CStats_Base*, CStats_Base*> next{{&used, nullptr}}; // on the way down
    std::vector<CStats_Base*> open{&used};
    // Going up level by level, the first way found to the user is also a shortest one, so the
    // search can stop there.
    for (size_t i = 0; i < open.size() && !next.contains(&user); ++i)
        for (CStats_Base* parent : std::vector(open[i]->parents))
            if (next.try_emplace(parent, open[i]).second) open.push_back(parent);
    std::vector<CStats_Base*> path;
    // The test has to come first, because next[] would insert a missing user and return a path
    // with just that in it.
    if (next.contains(&user))
        for (CStats_Base* stats = &user; stats; stats = next[stats]) path.push_back(stats);
    return path;
}

// Some model on the way up is placed more than once by one of its users.
static bool IsPlacedRepeatedly(CStats_Base& stats) {
    // Looks at `uses`, where the same target can appear several times: a map that places a chair
    // twice has two entries for it.
    for (CStats_Base* model : FindStatsUsers(stats, StatsKind::Model))
        for (const CStats_Base* parent : model->parents)
            if (std::ranges::count(parent->uses, model, &CStatsUse::target) > 1) return true;
    return false;
}

// The path through the preferred user, the only one, or the one that the user picks.
static std::vector<CStats_Base*> ChoosePath(CStats_Base& stats, StatsKind kind, CStats_Base* preferred) {
    // A preferred user that doesn't use this asset gives an empty path, and the choice goes on as
    // if there were none.
    if (preferred)
        if (std::vector<CStats_Base*> path = FindStatsPath(*preferred, stats); !path.empty()) return path;
    const std::vector<CStats_Base*> users = FindStatsUsers(stats, kind);
    if (users.empty()) return {};
    if (users.size() == 1) return FindStatsPath(*users[0], stats);
    CQStatsSelectDialog dialog(stats, kind);
    const NestedLoop loop(nullptr, &dialog);
    // Cancelling gives an empty path, just as having no user does, so callers stop in both cases
    // with one test.
    return dialog.exec() == QDialog::Accepted ? dialog.GetChosenPath() : std::vector<CStats_Base*>();
}

// The last material on the path, or the only one that its end has.
static CUtlString FindMaterial(std::span<CStats_Base* const> path) {
    // The path must not be empty.
    const CStats_Base& end = *path.back();
    // A mesh with a single material names it here. With two children it stays open which is meant,
    // and the path decides.
    if (end.children.size() == 1 && end.children[0]->kind == StatsKind::Material) return end.children[0]->name;
    // Goes from the end upwards, so for a texture it finds the material nearest to it.
    for (auto stats = path.rbegin(); stats != path.rend(); ++stats)
        if ((*stats)->kind == StatsKind::Material) return (*stats)->name;
    return "";
}

// --- The editors ----------------------------------------------------------------------------------------

static ToolId_t FindTool(const char* name) {
    // A missing framework gives the same result as a missing tool. Once a caller has a valid id,
    // it can use g_pToolFramework without another test.
    return g_pToolFramework ? g_pToolFramework->FindTool(name) : INVALID_TOOL_ID;
}

void OpenInModelEditor(CStats_Base& stats, const StatsPreference_t& preferred) {
    // The tool is looked up first, so that the user isn't asked to choose a model for an editor
    // that isn't there.
    const ToolId_t tool = FindTool("modeldoc_editor");
    if (tool == INVALID_TOOL_ID) return;
    const std::vector<CStats_Base*> path = ChoosePath(stats, StatsKind::Model, preferred.model);
    if (path.empty()) return;
    KeyValues3 parameters(KV3BasicType::Table);
    parameters.SetMemberString("material_name", FindMaterial(path));
    parameters.SetMemberString("model_name", path.front()->asset->GetFilePath(true));
    g_pToolFramework->ActivateTool(tool, parameters);
}

std::vector<CUtlString> GetPlacedNodeIds(std::span<CStats_Base* const> path, bool onlyOne) {
    // The ids are built from the outside in, one pair of neighbours on the path at a time. A path
    // of one node has no pairs and gives no ids.
    std::vector<CUtlString> ids;
    for (size_t i = 0; i + 1 < path.size(); ++i) {
        std::vector<CUtlString> here;
        for (const CStatsUse& use : path[i]->uses)
            if (use.target == path[i + 1] && !use.nodeId.empty() && (here.empty() || !onlyOne))
                here.push_back(use.nodeId);
        // A step without node ids, such as from a model to its material, leaves the ids as they
        // are. The first step that has some starts the list.
        if (ids.empty() || here.empty()) {
            if (!here.empty()) ids = here;
            continue;
        }
        // Each outer place is joined with each inner one: "3" and "5" with "7" give "3.7" and
        // "5.7", and two by two give four. With onlyOne there is at most one on either side, so
        // one id remains.
        std::vector<CUtlString> joined;
        for (const CUtlString& outer : ids)
            for (const CUtlString& inner : here) joined.push_back(outer + '.' + inner);
        ids = joined;
    }
    return ids;
}

void OpenInLevelEditor(CStats_Base& stats, bool onlyOne, const StatsPreference_t& preferred) {
    const ToolId_t tool = FindTool("tolmer");
    if (tool == INVALID_TOOL_ID) return;
    std::vector<CStats_Base*> path = ChoosePath(stats, StatsKind::Map, preferred.map);
    if (path.empty()) return;
    // The outermost map is opened, and the way goes through its prefabs.
    while (!path[0]->parents.empty()) {
        // Only the first parent is followed. The search in the path stops maps that contain each
        // other from being added forever.
        CStats_Base* outer = path[0]->parents[0];
        if (outer->kind != StatsKind::Map || std::ranges::find(path, outer) != path.end()) break;
        path.insert(path.begin(), outer);
    }
    const std::vector<CUtlString> ids = GetPlacedNodeIds(path, onlyOne);
    // Without ids there is nothing to select, so the editor isn't brought up.
    if (ids.empty()) return;
    KeyValues3 parameters(KV3BasicType::Table);
    KeyValues3* list = parameters.AddMember("tolmer_ids_to_select");
    list->SetToEmptyArray();
    for (const CUtlString& id : ids) list->ArrayAddToTail()->SetString(id);
    parameters.SetMemberString("material_name", FindMaterial(path));
    parameters.SetMemberString("map_name", path[0]->asset->GetFilePath(true));
    g_pToolFramework->ActivateTool(tool, parameters);
}

// --- The menu -------------------------------------------------------------------------------------------

void AddStatsActions(QMenu& menu, CStats_Base& stats, const StatsPreference_t& preferred) {
    const auto add = [&](const char* icon, const char* text, const auto& action) {
        // The connection has no receiver object, so it lasts as long as the menu's action does,
        // and with it the reference to the node.
        QObject::connect(menu.addAction(GetImageCache().GetIcon(icon), QMenu::tr(text)), &QAction::triggered, action);
    };
    constexpr const char *kMapIcon = "game:tools/images/assettypes/map_sm.png",
                         *kModelIcon = "game:tools/images/assettypes/model_sm.png";
    menu.addSeparator();
    if (!FindStatsUsers(stats, StatsKind::Map).empty()) {
        const bool isRepeated = IsPlacedRepeatedly(stats);
        // `preferred` is copied into the action: its default argument is a temporary that is gone
        // before the menu is used.
        add(kMapIcon, isRepeated ? "Show A Single Instance In Tolmer" : "Show Single Instance In Tolmer", [=, &stats] {
            OpenInLevelEditor(stats, true, preferred);
        });
        if (isRepeated)
            add(kMapIcon, "Show Multiple Instances In Tolmer", [=, &stats] {
                OpenInLevelEditor(stats, false, preferred);
            });
    }
    if (!FindStatsUsers(stats, StatsKind::Model).empty())
        add(kModelIcon, "Show In Model Editor", [=, &stats] { OpenInModelEditor(stats, preferred); });
    // The browser's actions work on the asset itself, so a node without one doesn't get them.
    if (stats.asset) {
        menu.addSeparator();
        AddBrowserActions(menu, {stats.asset});
    }
}

void AddBrowserActions(QMenu& menu, const CUtlVector<IAsset*>& assets) {
    if (assets.empty() || !g_pAssetBrowserSystem) return;
    QMenu* actions = g_pAssetBrowserSystem->CreateAssetContextMenu(assets);
    if (!actions) return;
    // addMenu doesn't take ownership, so the parent is set to have this menu deleted with the
    // other. The window flags are passed along because setParent would otherwise clear them, and
    // it would no longer be a popup.
    actions->setParent(&menu, actions->windowFlags());
    actions->setTitle(QMenu::tr("Additional Actions"));
    menu.addMenu(actions);
}
