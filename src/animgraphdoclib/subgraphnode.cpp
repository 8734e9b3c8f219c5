/*
 * Shows the content of a sub-graph file as the inside of a node, through a handle that may be
 * empty. A new sub-graph is put in place by SetSubGraph, both after a load by file name and when
 * the node gets another owner, and it refuses one that contains the node itself. Those two callers
 * then write the refusal to the graph's log under the node's path.
 */
#include "animgraphdoclib/subgraphnode.h"

#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/logmanager.h"

REFLECTED_CLASS(CAnimGraphDoc_SubGraphNode, CAnimGraphDoc_ContainerNodeBase, .label = "SubGraph",
                .icon = "game:tools/images/animgraph_editor/node_icon_subgraph.png",
                .metadata = {{"Color", 0x232323ff}, {"MPropertyExtendedEditor", "SubGraphPropertiesEditor"}})

CUtlString CAnimGraphDoc_SubGraphNode::GetName() const {
    const bool isNamed = !m_sName.IsEmpty() && m_sName != "Unnamed";
    return isNamed || m_subGraphFilename.IsEmpty() ? CAnimGraphDoc_Node::GetName() : K_FileBase(m_subGraphFilename);
}

CAnimGraphDoc_NodeManager* CAnimGraphDoc_SubGraphNode::GetNodeManager() {
    return m_subGraph ? &m_subGraph.m_pSubGraph->m_nodeManager : nullptr;
}

void CAnimGraphDoc_SubGraphNode::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    CAnimGraphDoc_ContainerNodeBase::CollectUsedIDs(used);
    if (m_subGraph && used.m_bSubGraphs) m_subGraph.m_pSubGraph->CollectUsedIDs(used);
}

void CAnimGraphDoc_SubGraphNode::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    if (!owner) return CAnimGraphDoc_ContainerNodeBase::SetOwner(owner);
    // Needs the old handle as its argument, so it has to come before m_subGraph is cleared.
    const CAnimGraphDoc_SubGraphHandle subGraph = owner->m_pSubGraphManager->TakeSubGraph(m_subGraph);
    m_subGraph = {}; // a copy may have come into the very sub-graph that it shows
    CAnimGraphDoc_ContainerNodeBase::SetOwner(owner);
    if (!SetSubGraph(subGraph)) LogErrors({MakeCircleError(m_subGraphFilename)});
}

bool CAnimGraphDoc_SubGraphNode::SetSubGraph(const CAnimGraphDoc_SubGraphHandle& subGraph) {
    bool containsThis = false;
    // The sub-graph that is already set isn't walked again. SetOwner empties m_subGraph first, or
    // this shortcut would skip the check for a node copied into its own sub-graph.
    if (subGraph && subGraph.m_pSubGraph != GetSubGraph())
        ForEachNode(*subGraph.m_pSubGraph,
                    [&](const CAnimGraphDoc_Node& node, const CAnimNodePath&) { containsThis |= &node == this; });
    // A refused sub-graph also costs the node its former one.
    m_subGraph = containsThis ? CAnimGraphDoc_SubGraphHandle() : subGraph;
    LinkBoundaryNodes();
    return !containsThis;
}

void CAnimGraphDoc_SubGraphNode::ReloadSubGraph() {
    const CAnimGraphDoc_Graph* graph = GetGraph();
    if (!graph) return void(SetSubGraph({}));
    CUtlVector<CUtlString> errors;
    // An empty handle counts as success, so a failed load that gives one adds no circle error.
    if (!SetSubGraph(graph->GetSubGraphManager().LoadAnimGraphFile(m_subGraphFilename, errors)))
        errors.push_back(MakeCircleError(m_subGraphFilename));
    LogErrors(errors);
}

void CAnimGraphDoc_SubGraphNode::LogErrors(const CUtlVector<CUtlString>& errors) const {
    const CAnimGraphDoc_Graph* graph = GetGraph();
    if (!graph || errors.empty()) return;
    const CAnimNodePath path = GetNodePath(*graph, *this);
    for (const CUtlString& error : errors)
        graph->GetLogManager().SendLogMessage(AnimGraphLogSeverity::Error, path, GetName() + ": " + error + "\n");
}
