#pragma once
// The nodes of one level of a graph: of the graph itself, of a sub-graph, or inside of a group.

#include "animgraphdoclib/node.h"

class CAnimGraphDoc_ContainerNodeBase;
class IAnimGraphDoc_ParameterProvider;

class CAnimGraphDoc_NodeManager : public AnimGraphDocList {
public:
    using NodeTable = CUtlHashtable<AnimNodeID, COwnedPtr<CAnimGraphDoc_Node>>;

    FIELDS(CAnimGraphDoc_NodeManager)
    FIELD(NodeTable, m_nodes, {}, .hidden = true)
    END_ROOT
    AnimGraphDocPointerUp<const IAnimGraphDoc_ParameterProvider> m_pParamProvider; // for SetParamProvider
    HOLDS_OBJECTS(CAnimGraphDoc_NodeManager)

    CAnimGraphDoc_NodeManager() = default;
    CAnimGraphDoc_NodeManager(const CAnimGraphDoc_NodeManager&) = default; // with the same ids
    CAnimGraphDoc_NodeManager& operator=(const CAnimGraphDoc_NodeManager&) = default;
    virtual ~CAnimGraphDoc_NodeManager() = default;

    // Null for a class that isn't there.
    virtual CAnimGraphDoc_Node* CreateNode(const char* className);
    template <class Node> Node* CreateNode() { return static_cast<Node*>(AddNode(new Node)); }
    // The copy keeps the id of the node. Null when the id is taken.
    virtual CAnimGraphDoc_Node* AddNodeCopy(const CAnimGraphDoc_Node& source);
    void CopyFrom(const CAnimGraphDoc_NodeManager& other); // adds copies of the nodes whose id is free
    void RemoveNode(AnimNodeID id);

    int GetNodeCount() const { return m_nodes.Count(); }
    CAnimGraphDoc_Node* FindNode(AnimNodeID id) const; // null when there is none
    template <class Node> Node* FindNode(AnimNodeID id) const { return dynamic_cast<Node*>(FindNode(id)); }
    // By ascending id, as files have them.
    CUtlVector<CAnimGraphDoc_Node*> GetNodes() const;
    CUtlVector<CAnimGraphDoc_ContainerNodeBase*> GetContainerNodes() const;
    AnimNodeID GenerateUniqueNodeID() const;
    // What editors offer here.
    virtual std::vector<const Reflection::CTypeInfo*> GetCreatableNodeTypes(bool includeDeprecated) const;

    CAnimGraphDoc_DocumentContext* GetOwner() const { return m_pOwner.Get(); }
    void SetOwner(CAnimGraphDoc_DocumentContext* owner);
    void LinkParts();
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const { CollectIDsOfParts(*this, used); }

    // What the nodes choose parameters from, where that isn't the graph: a motion. Null outside of one.
    void SetParamProvider(const IAnimGraphDoc_ParameterProvider* provider);

    void OnLoaded(CKV3TransferLoadContext&); // drops what couldn't be loaded, and gives each node the id of its place

private:
    CAnimGraphDoc_Node* AddNode(CAnimGraphDoc_Node* node);
    CAnimGraphDoc_Node* TakeNode(CAnimGraphDoc_Node* node);
    void UpdateContainers(const CAnimGraphDoc_Node* changed) const;
};
