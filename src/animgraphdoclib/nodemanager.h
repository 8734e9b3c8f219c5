#pragma once
// The nodes of one level of a graph: of the graph itself, of a sub-graph, or inside of a group.

#include "animgraphdoclib/node.h"

class CAnimGraphDoc_ContainerNodeBase;

class CAnimGraphDoc_NodeManager {
public:
    using NodeTable = CUtlHashtable<AnimNodeID, CSmartPtr<CAnimGraphDoc_Node>>;

    CAnimGraphDoc_NodeManager() = default;
    // A copy has nodes of its own, with the same ids.
    CAnimGraphDoc_NodeManager(const CAnimGraphDoc_NodeManager& other) : m_pOwner(other.m_pOwner) { CopyFrom(other); }
    CAnimGraphDoc_NodeManager& operator=(const CAnimGraphDoc_NodeManager& other);

    FIELDS(CAnimGraphDoc_NodeManager)
    FIELD(NodeTable, m_nodes, {}, .hidden = true)
    END_FIELDS

    // Null for a class that isn't there.
    CAnimGraphDoc_Node* CreateNode(const char* className);
    template <class Node> Node* CreateNode() { return static_cast<Node*>(AddNode(new Node)); }
    // The copy keeps the id of the node. Null when the id is taken.
    CAnimGraphDoc_Node* AddNodeCopy(const CAnimGraphDoc_Node& source);
    void CopyFrom(const CAnimGraphDoc_NodeManager& other); // adds copies of the nodes whose id is free
    void RemoveNode(AnimNodeID id);

    int GetNodeCount() const { return m_nodes.Count(); }
    CAnimGraphDoc_Node* FindNode(AnimNodeID id) const; // null when there is none
    template <class Node> Node* FindNode(AnimNodeID id) const { return dynamic_cast<Node*>(FindNode(id)); }
    // In an order that stays the same while no node comes or goes.
    CUtlVector<CAnimGraphDoc_Node*> GetNodes() const;
    CUtlVector<CAnimGraphDoc_ContainerNodeBase*> GetContainerNodes() const;
    AnimNodeID GenerateUniqueNodeID() const;
    static std::vector<const Reflection::CTypeInfo*> GetCreatableNodeTypes(bool includeDeprecated);

    void SetOwner(CAnimGraphDoc_DocumentContext* owner);
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const;

    void OnLoaded(CKV3TransferLoadContext&); // drops what couldn't be loaded

private:
    CAnimGraphDoc_Node* AddNode(CAnimGraphDoc_Node* node);
    CAnimGraphDoc_DocumentContext* m_pOwner = nullptr;
};
