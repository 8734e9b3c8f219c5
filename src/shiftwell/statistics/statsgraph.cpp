/*
 * Turns the part of the statistics tree around one asset into boxes and links, and shows them in a
 * window of their own. MakeStatsGraph walks the tree and gives each node it meets one box, so that
 * an index means the same in the lists of nodes and boxes. The view keeps that graph and uses the
 * index of a clicked box to get back to the node, for a menu or to open the asset in its tool.
 * Nodes are held as plain pointers, which is why the window shares ownership of the tree.
 */
#include "shiftwell/statistics/statsgraph.h"

#include "copyrename/nestedloop.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/toolframework.h"
#include "morv0/text.h"
#include "shiftwell/widgets/imagecache.h"
#include "shiftwell/widgets/waitcursor.h"

#include <algorithm>
#include <QContextMenuEvent>
#include <QMenu>
#include <QTimer>
#include <QVBoxLayout>
#include <set>
#include <unordered_set>

// --- What it shows --------------------------------------------------------------------------------------

StatsGraph_t MakeStatsGraph(CStats_Base& stats, bool (*isLast)(const CStats_Base& user)) {
    StatsGraph_t graph;
    std::unordered_map<const CStats_Base*, int> boxes;
    std::set<std::pair<int, int>> links;
    // Gives the index of the node's box, and makes the box at first sight. The size is taken
    // before anything is added, so it is the index of the new box; nodes and boxes have to grow
    // together for that to hold.
    const auto addBox = [&](CStats_Base* node) {
        const auto [found, isNew] = boxes.try_emplace(node, int(graph.nodes.size()));
        if (!isNew) return found->second;
        graph.nodes.push_back(node);
        GraphBox_t& box = graph.boxes.emplace_back(GraphBox_t{node->name, {}});
        box.look = {.textColor = 0xff000000,
                    .fill = 0xffffffff,
                    .toolTip = "Right click for additional actions.",
                    .cornerRadius = 10};
        if (node->asset && node->asset->GetAssetType()) box.look.icon = node->asset->GetAssetType()->icon;
        box.note = FormatStatsSummary(*node);
        return found->second;
    };
    // Links run from the user to what it uses, in both walks below. A pair that comes up again
    // adds no second link.
    const auto addLink = [&](int from, int to) {
        if (links.emplace(from, to).second) graph.links.push_back({{from, to}});
    };
    addBox(&stats);
    // The list of nodes grows while it is walked, and the loop ends once no child is new. A node
    // that already has a box only gets the link, so cycles end as well.
    if (!isLast)
        for (int i = 0; i < int(graph.nodes.size()); ++i)
            for (CStats_Base* child : std::vector(graph.nodes[i]->children)) addLink(i, addBox(child));
    // What the asset uses has other users too, which don't belong here.
    std::vector<int> open{0};
    // Having a box isn't enough to skip a node here, as the walk downwards may have made one
    // without looking at the node's users.
    std::unordered_set<int> visited{0};
    for (size_t i = 0; i < open.size(); ++i) {
        // The node keeps its box, but its users aren't followed. This holds for the first node
        // too: if it is a last one itself, the graph is just its box.
        if (isLast && isLast(*graph.nodes[open[i]])) continue;
        for (CStats_Base* parent : std::vector(graph.nodes[open[i]]->parents)) {
            const int box = addBox(parent);
            addLink(box, open[i]);
            if (visited.insert(box).second) open.push_back(box);
        }
    }
    graph.chosen = {0};
    graph.spacing = {.rowHeight = 64, .leftRowHeight = 64, .middleTop = 64, .top = 128};
    return graph;
}

// --- The view -------------------------------------------------------------------------------------------

CQStatsGraphView::CQStatsGraphView(CStats_Base& stats)
    : CQAssetGraphView({18, 16, 14, 12, 10, 8}, 150), m_Graph(MakeStatsGraph(stats)) {
    // A preference is set only where the graph leaves no doubt: two models leave the model unset,
    // and so does one map without a path to the first for the map.
    std::vector<CStats_Base*> models, maps;
    for (CStats_Base* node : m_Graph.nodes) {
        if (node->kind == StatsKind::Model) models.push_back(node);
        if (node->kind == StatsKind::Map) maps.push_back(node);
    }
    if (models.size() == 1) m_Preferred.model = models[0];
    // Maps around the first one don't make it ambiguous.
    if (!maps.empty() &&
        std::ranges::all_of(maps, [&](CStats_Base* map) { return !FindStatsPath(*map, *maps[0]).empty(); }))
        m_Preferred.map = maps[0];
    ShowGraph(m_Graph);
    AddCaption(QString::fromStdString(stats.name), 8);
}

void CQStatsGraphView::contextMenuEvent(QContextMenuEvent* event) {
    const CQAssetGraphItem* item = ItemAt(event->pos());
    if (!item) return;
    CStats_Base& stats = *m_Graph.nodes[item->m_nBox];
    QMenu menu;
    // Can't be chosen; it is the title of the menu.
    menu.addAction(GetImageCache().GetIcon("game:tools/images/common/document_sm.png"),
                   QString::fromStdString(K_UnqualifiedFileName(stats.name)))
        ->setEnabled(false);
    AddStatsActions(menu, stats, m_Preferred);
    const NestedLoop loop(this, &menu);
    menu.exec(event->globalPos());
}

// Empty space and nodes without an asset, such as geometry, get the base class's behaviour. An
// asset for which no tool is found does nothing.
void CQStatsGraphView::mouseDoubleClickEvent(QMouseEvent* event) {
    const CQAssetGraphItem* item = ItemAt(event->pos());
    IAsset* asset = item ? m_Graph.nodes[item->m_nBox]->asset : nullptr;
    if (!asset || !g_pToolFramework) return CQAssetGraphView::mouseDoubleClickEvent(event);
    const ToolId_t tool = g_pToolFramework->FindToolForAsset(asset);
    if (tool != INVALID_TOOL_ID) g_pToolFramework->OpenAssets(tool, {asset});
}

// --- The window -----------------------------------------------------------------------------------------

CQStatsGraph::CQStatsGraph(std::shared_ptr<const CStatsTree> tree, CStats_Base& stats) : m_pTree(std::move(tree)) {
    // Closing deletes the window, so it has to be created with new.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowIcon(GetImageCache().GetIcon("tools/images/common/curve_tangent_spline.png"));
    setWindowTitle(
        tr("Asset Stats Hierarchy: %1 in %2")
            .arg(K_UnqualifiedFileName(stats.name).c_str(), K_UnqualifiedFileName(m_pTree->GetRoot()->name).c_str()));
    resize(1200, 800);
    auto* view = new CQStatsGraphView(stats);
    (new QVBoxLayout(this))->addWidget(view);
    // With the view as context, the call is dropped if the view is gone by then.
    QTimer::singleShot(0, view, [view] { view->ZoomToBox(0); }); // once the window has its size
}
