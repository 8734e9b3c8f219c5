/*
 * Leads connections through nodes that contain a graph, in both directions. From outside, a
 * connection to a container moves on to the output node inside, and from there to whatever feeds
 * the matching item. A connection that reaches the input node leaves the container again and goes
 * on with what feeds that input from outside. Items are matched by their output id, which is also
 * the key of the container's m_inputConnectionMap, while the path records which containers have
 * been entered. LinkBoundaryNodes has to find the two boundary nodes before a container shows
 * inputs or outputs.
 */
#include "animgraphdoclib/container.h"

#include "animgraphdoclib/graphwalk.h"

#include <algorithm>
#include <cfloat>

CLASS(CConnectionProxyItem, void, .label = "Input Item", .elementLabel = CALL(CConnectionProxyItem::GetElementLabel))
CLASS(IAnimGraphDoc_ProxyNode, void)

#define NODE_ICON(name) "game:tools/images/animgraph_editor/node_icon_" name ".png"
static void HideFromPalette(Reflection::CTypeInfo& type) { type.AddAttribute(Attribute::UI::Hidden()); }

// Both boundary nodes get the Hidden attribute; a group creates its own pair in its constructor.
REFLECTED_CLASS(CAnimGraphDoc_ProxyNodeBase, CAnimGraphDoc_Node,
                .bases = BASES(CAnimGraphDoc_ProxyNodeBase, CAnimGraphDoc_Node, IAnimGraphDoc_ProxyNode))
REFLECTED_CLASS(CAnimGraphDoc_GroupInputNode, CAnimGraphDoc_ProxyNodeBase, .label = "Group Input",
                .icon = NODE_ICON("input"), .metadata = {{"Color", 0x414141ff}}, .reflect = HideFromPalette)
REFLECTED_CLASS(CAnimGraphDoc_GroupOutputNode, CAnimGraphDoc_ProxyNodeBase, .label = "Group Output",
                .icon = NODE_ICON("output"), .metadata = {{"Color", 0x414141ff}}, .reflect = HideFromPalette)
REFLECTED_CLASS(CAnimGraphDoc_ContainerNodeBase, CAnimGraphDoc_Node,
                .bases = BASES(CAnimGraphDoc_ContainerNodeBase, CAnimGraphDoc_Node, IAnimGraphDoc_ProxyNode))
REFLECTED_CLASS(CAnimGraphDoc_GroupNode, CAnimGraphDoc_ContainerNodeBase, .label = "Group", .icon = NODE_ICON("group"),
                .load = CALL(CAnimGraphDoc_GroupNode::OnLoaded), .metadata = {{"Color", 0x2d2d2dff}})

static bool IsItem(const CAnimGraphDoc_ProxyNodeBase* node, int item) {
    // Accepts a null node too, so callers can pass on the result of FindInputNode or
    // FindOutputNode unchecked.
    return node && node->m_proxyItems.IsValidIndex(item);
}

// The container that a path ends at, without that part of the path; null when it ends elsewhere.
static const CAnimGraphDoc_ContainerNodeBase* LeaveContainer(const CAnimGraphDoc_Graph* graph, CAnimNodePath& path) {
    // The node must be looked up before the path is cut. With the path {7, 12} this finds node 12
    // inside 7 and leaves {7}. The path is cut even when the result is null, so a caller that
    // still needs it must keep a copy.
    CAnimGraphDoc_Node* node = graph ? FindNodeByPath(path, *graph) : nullptr;
    if (!path.Ids().empty()) path.m_path[--path.m_nCount] = {};
    return dynamic_cast<CAnimGraphDoc_ContainerNodeBase*>(node);
}

// --- At the boundary ------------------------------------------------------------------------------------

AnimNodeOutputID CAnimGraphDoc_ProxyNodeBase::NewOutputID() const {
    const CAnimGraphDoc_Graph* graph = GetGraph();
    // An id counts as taken when an item of this node has it or a node in the graph's own node
    // manager has the same number. Without a graph only the items are checked.
    return NewAnimID<AnimNodeOutputID>([&](AnimNodeOutputID id) {
        return FindProxyItem(id) || (graph && graph->m_nodeManager.FindNode(AnimNodeID(id.m_id)));
    });
}

// The result points into m_proxyItems, so it is valid only until that vector changes. Null when no
// item has the id.
const CConnectionProxyItem* CAnimGraphDoc_ProxyNodeBase::FindProxyItem(AnimNodeOutputID id) const {
    auto item = std::ranges::find(m_proxyItems, id, &CConnectionProxyItem::m_outputID);
    return item == m_proxyItems.end() ? nullptr : &*item;
}

AnimNodeOutputID CAnimGraphDoc_ProxyNodeBase::AddProxyItem(const CUtlString& name) {
    CConnectionProxyItem item;
    item.m_name = name;
    item.m_outputID = NewOutputID();
    m_proxyItems.push_back(item);
    return item.m_outputID;
}

// Ids are written straight into the list, so the next call of NewOutputID already sees them and
// two new items can't get the same one. Items with a valid id keep it, as connections refer to it.
int CAnimGraphDoc_ProxyNodeBase::OnProxyItemsChanged() {
    for (CConnectionProxyItem& item : m_proxyItems)
        if (!item.m_outputID.IsValid()) item.m_outputID = NewOutputID();
    return 0;
}

// The path names the container whose graph holds the connected nodes; if it doesn't lead to a
// container with a graph, the nodes of the outermost graph are used.
void CAnimGraphDoc_ProxyNodeBase::SortProxyItems(const CAnimNodePath& path) {
    const CAnimGraphDoc_Graph* graph = GetGraph();
    if (!graph) return;
    auto* container = dynamic_cast<CAnimGraphDoc_ContainerNodeBase*>(FindNodeByPath(path, *graph));
    const CAnimGraphDoc_NodeManager* nodes = container ? container->GetNodeManager() : nullptr;
    if (!nodes) nodes = &graph->m_nodeManager;
    // Items whose node isn't found get FLT_MAX and go last, and the stable sort keeps equal items
    // in their former order. Heights of 120, none and -40 become -40, 120, none. Ids move along
    // with their items, so connections by id survive the sorting.
    std::ranges::stable_sort(m_proxyItems, {}, [&](const CConnectionProxyItem& item) {
        const CAnimGraphDoc_Node* node = nodes->FindNode(item.m_inputConnection.m_nodeID);
        return node ? node->m_vecPosition.y : FLT_MAX;
    });
}

AnimNodeOutputID CAnimGraphDoc_GroupInputNode::GetOutputID(int output) const {
    return IsItem(this, output) ? m_proxyItems[output].m_outputID : AnimNodeOutputID();
}
CUtlString CAnimGraphDoc_GroupInputNode::GetOutputName(int output) const {
    return IsItem(this, output) ? m_proxyItems[output].m_name : CAnimGraphDoc_Node::GetOutputName(output);
}

CAnimGraphDoc_NodeConnection CAnimGraphDoc_GroupInputNode::GetProxyItemInputConnection(int item,
                                                                                       CAnimNodePath& path) const {
    // LeaveContainer shortens the path even when it fails, so the copy is needed for the last
    // case, in which the connection doesn't leave this graph.
    const CAnimNodePath formerPath = path;
    const CAnimGraphDoc_ContainerNodeBase* container = LeaveContainer(GetGraph(), path);
    // Without a container from the path, the linked one serves instead.
    if (!container) container = m_pContainer.Get();
    if (container) return container->GetInputConnection(item);
    path = formerPath;
    // Reads the item without a check, so the index must be valid here.
    return m_proxyItems[item].m_inputConnection;
}
void CAnimGraphDoc_GroupInputNode::SetProxyItemInputConnection(int item,
                                                               const CAnimGraphDoc_NodeConnection& connection) {
    // There is no path to choose a container by, so the connection goes to the linked one, and
    // nowhere if there is none.
    if (CAnimGraphDoc_ContainerNodeBase* container = m_pContainer.Get())
        container->SetInputConnection(item, connection);
}

// Several containers may share the graph around this node, and only the path tells which is meant.
bool CAnimGraphDoc_GroupInputNode::ResolveConnection(CAnimGraphDoc_NodeConnection& connection,
                                                     CAnimNodePath& path) const {
    // The id of the item stays the same on both sides, so it serves as the key in the container's
    // map. The connection becomes invalid when no container is found or nothing feeds the input.
    // As the path only gets shorter, this can't fail.
    const CAnimGraphDoc_ContainerNodeBase* container = LeaveContainer(GetGraph(), path);
    connection = container ? container->FindInputConnection(connection.m_outputID) : CAnimGraphDoc_NodeConnection();
    return true;
}

CAnimGraphDoc_NodeConnection CAnimGraphDoc_GroupOutputNode::GetInputConnection(int input) const {
    return IsItem(this, input) ? m_proxyItems[input].m_inputConnection : CAnimGraphDoc_NodeConnection();
}
void CAnimGraphDoc_GroupOutputNode::SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) {
    if (IsItem(this, input)) m_proxyItems[input].m_inputConnection = connection;
}
CUtlString CAnimGraphDoc_GroupOutputNode::GetInputName(int input) const {
    return IsItem(this, input) ? m_proxyItems[input].m_name : CAnimGraphDoc_Node::GetInputName(input);
}
bool CAnimGraphDoc_GroupOutputNode::ResolveConnection(CAnimGraphDoc_NodeConnection& connection, CAnimNodePath&) const {
    // The item's connection names a node in the same graph, so the path stays as it is. For an
    // unknown id the connection isn't changed.
    if (const CConnectionProxyItem* item = FindProxyItem(connection.m_outputID)) connection = item->m_inputConnection;
    return true;
}

// --- Containers -----------------------------------------------------------------------------------------

CAnimGraphDoc_GroupInputNode* CAnimGraphDoc_ContainerNodeBase::FindInputNode() const {
    const CAnimGraphDoc_NodeManager* nodes = GetNodeManager();
    return nodes ? nodes->FindNode<CAnimGraphDoc_GroupInputNode>(m_inputNodeID) : nullptr;
}
CAnimGraphDoc_GroupOutputNode* CAnimGraphDoc_ContainerNodeBase::FindOutputNode() const {
    const CAnimGraphDoc_NodeManager* nodes = GetNodeManager();
    return nodes ? nodes->FindNode<CAnimGraphDoc_GroupOutputNode>(m_outputNodeID) : nullptr;
}

// Keeps an id that still names a node. Otherwise takes the first node of the wanted type, or
// clears the id if there is none.
template <class Node> static void RepairID(const CAnimGraphDoc_NodeManager& nodes, AnimNodeID& id) {
    if (nodes.FindNode(id)) return;
    id = {};
    for (const CAnimGraphDoc_Node* node : nodes.GetNodes())
        if (dynamic_cast<const Node*>(node)) return void(id = node->m_nNodeID);
}

// The ids are repaired first because FindInputNode relies on them. Only the input node needs a
// link back, for calls that come without a usable path.
void CAnimGraphDoc_ContainerNodeBase::LinkBoundaryNodes() {
    const CAnimGraphDoc_NodeManager* nodes = GetNodeManager();
    if (!nodes) return;
    RepairID<CAnimGraphDoc_GroupInputNode>(*nodes, m_inputNodeID);
    RepairID<CAnimGraphDoc_GroupOutputNode>(*nodes, m_outputNodeID);
    if (CAnimGraphDoc_GroupInputNode* input = FindInputNode()) input->m_pContainer.Set(this);
}

// The outputs of a container are the items of its output node, so the count is 0 while that node
// is missing.
int CAnimGraphDoc_ContainerNodeBase::GetOutputCount() const {
    const auto* output = FindOutputNode();
    return output ? output->GetProxyItemCount() : 0;
}
AnimNodeOutputID CAnimGraphDoc_ContainerNodeBase::GetOutputID(int index) const {
    const auto* output = FindOutputNode();
    return IsItem(output, index) ? output->m_proxyItems[index].m_outputID : AnimNodeOutputID();
}
CUtlString CAnimGraphDoc_ContainerNodeBase::GetOutputName(int index) const {
    const auto* output = FindOutputNode();
    return IsItem(output, index) ? output->m_proxyItems[index].m_name : CAnimGraphDoc_Node::GetOutputName(index);
}

int CAnimGraphDoc_ContainerNodeBase::GetInputCount() const {
    const auto* input = FindInputNode();
    return input ? input->GetProxyItemCount() : 0;
}
CUtlString CAnimGraphDoc_ContainerNodeBase::GetInputName(int index) const {
    const auto* input = FindInputNode();
    return IsItem(input, index) ? input->m_proxyItems[index].m_name : CUtlString("Unknown");
}
CAnimGraphDoc_NodeConnection CAnimGraphDoc_ContainerNodeBase::GetInputConnection(int index) const {
    const auto* input = FindInputNode();
    return IsItem(input, index) ? FindInputConnection(input->m_proxyItems[index].m_outputID)
                                : CAnimGraphDoc_NodeConnection();
}
// Stored under the item's id and not its index, so that sorting the items can't swap their
// connections. If the items have the ids 11 and 12, index 1 writes to 12, and that entry still
// belongs to the same item when it moves to index 0. An earlier connection is overwritten.
void CAnimGraphDoc_ContainerNodeBase::SetInputConnection(int index, const CAnimGraphDoc_NodeConnection& connection) {
    const auto* input = FindInputNode();
    if (!IsItem(input, index)) return;
    const AnimNodeOutputID id = input->m_proxyItems[index].m_outputID;
    m_inputConnectionMap.Value(m_inputConnectionMap.FindOrInsert(id, HashKey(id))) = connection;
}
CAnimGraphDoc_NodeConnection CAnimGraphDoc_ContainerNodeBase::FindInputConnection(AnimNodeOutputID id) const {
    const int slot = m_inputConnectionMap.Find(id, HashKey(id));
    // Find gives a negative slot for an id that isn't in the map.
    return slot < 0 ? CAnimGraphDoc_NodeConnection() : m_inputConnectionMap.Value(slot);
}

// As a proxy, a container adds, sorts and renames the items of its output node, which are its own
// outputs. Without that node nothing is added and the id returned is invalid.
AnimNodeOutputID CAnimGraphDoc_ContainerNodeBase::AddProxyItem(const CUtlString& name) {
    auto* output = FindOutputNode();
    return output ? output->AddProxyItem(name) : AnimNodeOutputID();
}
void CAnimGraphDoc_ContainerNodeBase::SortProxyItems(const CAnimNodePath& path) {
    if (auto* output = FindOutputNode()) output->SortProxyItems(path);
}
void CAnimGraphDoc_ContainerNodeBase::SetProxyItemName(int item, const CUtlString& name) {
    // The check is needed because the output node's setter indexes its items directly.
    if (auto* output = FindOutputNode(); IsItem(output, item)) output->SetProxyItemName(item, name);
}
void CAnimGraphDoc_ContainerNodeBase::SetProxyItemOutputID(int item, AnimNodeOutputID id) {
    if (auto* output = FindOutputNode(); IsItem(output, item)) output->SetProxyItemOutputID(item, id);
}

bool CAnimGraphDoc_ContainerNodeBase::ResolveConnection(CAnimGraphDoc_NodeConnection& connection,
                                                        CAnimNodePath& path) const {
    // Only the node changes: the output id is already that of an item of the output node. For
    // container 5 with output node 9, a connection to node 5, output 30 becomes node 9, output 30,
    // and 5 is added to the path. False comes from Append when the path has no room.
    connection.m_nodeID = m_outputNodeID;
    return path.Append(m_nNodeID);
}

// --- Groups ---------------------------------------------------------------------------------------------

CAnimGraphDoc_GroupNode::CAnimGraphDoc_GroupNode() {
    auto* input = m_nodeMgr.CreateNode<CAnimGraphDoc_GroupInputNode>();
    auto* output = m_nodeMgr.CreateNode<CAnimGraphDoc_GroupOutputNode>();
    input->m_vecPosition = {-200, 0};
    output->m_vecPosition = {200, 0};
    // With the ids set beforehand, LinkBoundaryNodes has nothing to repair and only links the
    // input node to this group.
    m_inputNodeID = input->m_nNodeID;
    m_outputNodeID = output->m_nNodeID;
    LinkBoundaryNodes();
}
