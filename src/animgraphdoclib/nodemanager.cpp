/*
 * Keeps the nodes of one level in a table by id and ties each to its surroundings as it comes in.
 * New nodes and copies both end in TakeNode, which stores the node, hands it the parameter
 * provider and the owner, and gives empty sub-graphs another try; a new node gets a fresh id
 * first, while a copy keeps its own. When a boundary node comes or goes, the containers around
 * this manager link their boundary again. After loading, OnLoaded brings the ids of the nodes into
 * line with the table.
 */
#include "animgraphdoclib/nodemanager.h"

#include "animgraphdoclib/container.h"
#include "animgraphdoclib/factories.h"
#include "animgraphdoclib/graphwalk.h"
#include "animgraphdoclib/motion/motionnodebuilder.h"
#include "animgraphdoclib/parametermanager.h"
#include "animgraphdoclib/subgraphnode.h"
#include "morv0/logging.h"

#include <algorithm>

REFLECTED_CLASS(CAnimGraphDoc_NodeManager, void, .storesClassName = true,
                .load = CALL(CAnimGraphDoc_NodeManager::OnLoaded))

void CAnimGraphDoc_NodeManager::CopyFrom(const CAnimGraphDoc_NodeManager& other) {
    for (const CAnimGraphDoc_Node* node : other.GetNodes()) AddNodeCopy(*node);
}

// Also to the nodes inside of a group.
static void SetParamProviderOf(CAnimGraphDoc_Node& node, const IAnimGraphDoc_ParameterProvider* provider) {
    if (auto* builder = dynamic_cast<CAnimGraphDoc_MotionNodeBuilder*>(&node)) builder->SetParamProvider(provider);
    if (auto* group = dynamic_cast<CAnimGraphDoc_GroupNode*>(&node)) group->m_nodeMgr.SetParamProvider(provider);
}

// --- Adding and removing --------------------------------------------------------------------------------

CAnimGraphDoc_Node* CAnimGraphDoc_NodeManager::AddNode(CAnimGraphDoc_Node* node) {
    if (!node) return nullptr;
    // Whatever id the node came with is replaced, so it can't collide with a node that is already
    // here.
    node->m_nNodeID = GenerateUniqueNodeID();
    return TakeNode(node);
}

// The containers around these nodes may have got another boundary, also those in files that only undo or a window
// holds.
void CAnimGraphDoc_NodeManager::UpdateContainers(const CAnimGraphDoc_Node* changed) const {
    // Only proxy nodes make up a boundary, so other nodes change nothing for a container. Null
    // fails the cast and ends here too, and without an owner there is no graph to search.
    if (!GetOwner() || !dynamic_cast<const CAnimGraphDoc_ProxyNodeBase*>(changed)) return;
    auto update = [this](CAnimGraphDoc_Node& node, const CAnimNodePath&) {
        auto* container = dynamic_cast<CAnimGraphDoc_ContainerNodeBase*>(&node);
        // The walk meets containers of all levels; only those whose inside is this very manager
        // have a boundary that changed.
        if (container && container->GetNodeManager() == this) container->LinkBoundaryNodes();
    };
    for (const CAnimGraphDoc_SubGraph* file : GetOwner()->m_pSubGraphManager->GetLoadedSubGraphs())
        ForEachNode(*file, update);
    ForEachNode(GetOwner()->m_Graph, update);
}

// Also those inside of a group.
static void FindEmptySubGraphs(CAnimGraphDoc_Node& node, std::vector<CAnimGraphDoc_SubGraphNode*>& empty) {
    auto* subGraph = dynamic_cast<CAnimGraphDoc_SubGraphNode*>(&node);
    if (subGraph && !subGraph->GetSubGraph()) empty.push_back(subGraph);
    if (auto* group = dynamic_cast<CAnimGraphDoc_GroupNode*>(&node))
        for (CAnimGraphDoc_ContainerNodeBase* inside : group->m_nodeMgr.GetContainerNodes())
            FindEmptySubGraphs(*inside, empty);
}

// Whatever it knew of its former place is gone.
CAnimGraphDoc_Node* CAnimGraphDoc_NodeManager::TakeNode(CAnimGraphDoc_Node* node) {
    // The table owns the node from here on. A node that stood under the same id would be replaced,
    // so callers must bring an id that is free.
    m_nodes.Value(m_nodes.FindOrInsert(node->m_nNodeID, HashKey(node->m_nNodeID))) = node;
    SetParamProviderOf(*node, m_pParamProvider.Get());
    // Where they were copied from, they may have been refused as parts of their own file.
    std::vector<CAnimGraphDoc_SubGraphNode*> empty;
    // Collected before the owner is set, so that the loop below loads again just those that
    // arrived empty, and does so when they have their new owner.
    FindEmptySubGraphs(*node, empty);
    node->SetOwner(GetOwner());
    for (CAnimGraphDoc_SubGraphNode* subGraph : empty) subGraph->ReloadSubGraph();
    // Comes last, when the node stands in the table and has its owner, so that containers can find
    // it when they link.
    UpdateContainers(node);
    return node;
}

CAnimGraphDoc_Node* CAnimGraphDoc_NodeManager::CreateNode(const char* className) {
    CAnimGraphDoc_Node* node = g_AnimGraphDocNodeFactory.Create(className);
    if (!node)
        Warning("There is no type of graph nodes '%s'. All of them stand in animgraphdoclib/classes.inc and "
                "nodeclasses.inc\n",
                className);
    // AddNode passes null through, so an unknown class ends in the warning and a null result.
    return AddNode(node);
}

CAnimGraphDoc_Node* CAnimGraphDoc_NodeManager::AddNodeCopy(const CAnimGraphDoc_Node& source) {
    const AnimNodeID id = source.m_nNodeID;
    // Asks the table itself and not FindNode, so that an entry holding null also counts as taken.
    if (m_nodes.Find(id, HashKey(id)) >= 0) return nullptr;
    auto* copy = static_cast<CAnimGraphDoc_Node*>(source.Clone(Reflection::GetTypeID<CAnimGraphDoc_Node>()));
    return copy ? TakeNode(copy) : nullptr;
}

void CAnimGraphDoc_NodeManager::RemoveNode(AnimNodeID id) {
    // Keeps the node alive after the table has let go of it, because UpdateContainers still has to
    // look at its class. The containers are updated after the removal, so that they link without
    // it. For an id that isn't there this is null, and no container is touched.
    const CSmartPtr<CAnimGraphDoc_Node> removed(FindNode(id));
    m_nodes.Remove(id, HashKey(id));
    UpdateContainers(removed.Get());
}

AnimNodeID CAnimGraphDoc_NodeManager::GenerateUniqueNodeID() const {
    // An id is taken while FindNode gives a node for it. Nodes inside of groups have managers of
    // their own and aren't looked at.
    return NewAnimID<AnimNodeID>([this](AnimNodeID id) { return FindNode(id); });
}

std::vector<const Reflection::CTypeInfo*>
CAnimGraphDoc_NodeManager::GetCreatableNodeTypes(bool includeDeprecated) const {
    return g_AnimGraphDocNodeFactory.GetRegisteredTypes(includeDeprecated);
}

// --- Finding --------------------------------------------------------------------------------------------

CAnimGraphDoc_Node* CAnimGraphDoc_NodeManager::FindNode(AnimNodeID id) const {
    // An invalid id is never looked up; the -1 stands for not found, as with a failed search.
    const int slot = id.IsValid() ? m_nodes.Find(id, HashKey(id)) : -1;
    return slot < 0 ? nullptr : m_nodes.Value(slot).Get();
}

CUtlVector<CAnimGraphDoc_Node*> CAnimGraphDoc_NodeManager::GetNodes() const {
    CUtlVector<CAnimGraphDoc_Node*> nodes;
    // A slot can be free, or hold null for a node that couldn't be loaded; neither gets into the
    // list, so callers needn't check for null.
    for (int slot = 0; slot < m_nodes.SlotCount(); ++slot)
        if (m_nodes.IsOccupied(slot) && m_nodes.Value(slot)) nodes.push_back(m_nodes.Value(slot).Get());
    std::ranges::sort(nodes, {}, &CAnimGraphDoc_Node::m_nNodeID); // the table's order changes when a file is loaded
    return nodes;
}

CUtlVector<CAnimGraphDoc_ContainerNodeBase*> CAnimGraphDoc_NodeManager::GetContainerNodes() const {
    CUtlVector<CAnimGraphDoc_ContainerNodeBase*> containers;
    for (CAnimGraphDoc_Node* node : GetNodes())
        if (auto* container = dynamic_cast<CAnimGraphDoc_ContainerNodeBase*>(node)) containers.push_back(container);
    return containers;
}

// --- Everything -----------------------------------------------------------------------------------------

void CAnimGraphDoc_NodeManager::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    m_pOwner.Set(owner);
    // Nodes read from a file didn't pass through TakeNode, so they get the parameter provider
    // here.
    LinkParts();
    SetOwnerOfParts(*this, owner);
}

void CAnimGraphDoc_NodeManager::LinkParts() { SetParamProvider(m_pParamProvider.Get()); }

void CAnimGraphDoc_NodeManager::SetParamProvider(const IAnimGraphDoc_ParameterProvider* provider) {
    m_pParamProvider.Set(provider);
    for (CAnimGraphDoc_Node* node : GetNodes()) SetParamProviderOf(*node, provider);
}

void CAnimGraphDoc_NodeManager::OnLoaded(CKV3TransferLoadContext&) {
    std::vector<AnimNodeID> empty;
    for (int slot = 0; slot < m_nodes.SlotCount(); ++slot) {
        if (!m_nodes.IsOccupied(slot)) continue;
        // A node stored under key 7 gets the id 7, whatever its own field said.
        if (m_nodes.Value(slot))
            m_nodes.Value(slot)->m_nNodeID = m_nodes.Key(slot); // connections name the key
        else
            empty.push_back(m_nodes.Key(slot));
    }
    // Removed only after the loop, since taking entries out could change the table while its slots
    // are being walked.
    for (AnimNodeID id : empty) RemoveNode(id);
}
