#pragma once
// Nodes with a graph inside. Seen from outside, such a node's inputs are the items of the input node in its graph, and
// its outputs are those of the output node. Running graphs have neither: connections lead through them.

#include "animgraphdoclib/nodemanager.h"

// A named way through a boundary.
struct CConnectionProxyItem {
    FIELDS(CConnectionProxyItem)
    FIELD(CUtlString, m_name, {}, .label = "Name")
    FIELD(AnimNodeOutputID, m_outputID, {}, .hidden = true)
    FIELD(CAnimGraphDoc_NodeConnection, m_inputConnection, {}, .hidden = true)
    END_FIELDS
    void GetElementLabel(CUtlString& label) const { label = m_name; }
};

// Nodes that connections lead through. Their items are numbered from 0, and an index must be valid. Paths hold the ids
// of the containers around a node, the outermost first.
class IAnimGraphDoc_ProxyNode {
public:
    FIELDS(IAnimGraphDoc_ProxyNode)
    END_ROOT

    virtual int GetProxyItemCount() const = 0;
    virtual AnimNodeOutputID AddProxyItem(const CUtlString& name) = 0;
    virtual void SortProxyItems(const CAnimNodePath& path) = 0; // as high as the nodes that they are connected to
    virtual CUtlString GetProxyItemName(int item) const = 0;
    virtual void SetProxyItemName(int item, const CUtlString& name) = 0;
    virtual AnimNodeOutputID GetProxyItemOutputID(int item) const = 0;
    virtual void SetProxyItemOutputID(int item, AnimNodeOutputID id) = 0;
    // May lead out of the container: the path then becomes that of the node which it names.
    virtual CAnimGraphDoc_NodeConnection GetProxyItemInputConnection(int item, CAnimNodePath& path) const = 0;
    virtual void SetProxyItemInputConnection(int item, const CAnimGraphDoc_NodeConnection& connection) = 0;

    // Takes a connection to this node a step further, towards the node that it really leads to. False when the path
    // gets too long.
    virtual bool ResolveConnection(CAnimGraphDoc_NodeConnection& connection, CAnimNodePath& path) const = 0;

protected:
    ~IAnimGraphDoc_ProxyNode() = default;
};

// --- At the boundary ------------------------------------------------------------------------------------

class CAnimGraphDoc_ProxyNodeBase : public CAnimGraphDoc_Node, public IAnimGraphDoc_ProxyNode {
public:
    FIELDS(CAnimGraphDoc_ProxyNodeBase)
    FIELD(CUtlVector<CConnectionProxyItem>, m_proxyItems, {}, .label = "External Connections",
          .changed = CHANGED(self.OnProxyItemsChanged()), .metadata = {{"MPropertyAutoExpandSelf"}})
    END_FIELDS

    int GetProxyItemCount() const override { return m_proxyItems.Count(); }
    AnimNodeOutputID AddProxyItem(const CUtlString& name) override;
    void SortProxyItems(const CAnimNodePath& path) override;
    CUtlString GetProxyItemName(int item) const override { return m_proxyItems[item].m_name; }
    void SetProxyItemName(int item, const CUtlString& name) override { m_proxyItems[item].m_name = name; }
    AnimNodeOutputID GetProxyItemOutputID(int item) const override { return m_proxyItems[item].m_outputID; }
    void SetProxyItemOutputID(int item, AnimNodeOutputID id) override { m_proxyItems[item].m_outputID = id; }
    CAnimGraphDoc_NodeConnection GetProxyItemInputConnection(int item, CAnimNodePath&) const override {
        return m_proxyItems[item].m_inputConnection;
    }
    void SetProxyItemInputConnection(int item, const CAnimGraphDoc_NodeConnection& connection) override {
        m_proxyItems[item].m_inputConnection = connection;
    }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext&) const override { return {}; }

    int OnProxyItemsChanged(); // gives an id to items that the editor has added
    const CConnectionProxyItem* FindProxyItem(AnimNodeOutputID id) const;

private:
    AnimNodeOutputID NewOutputID() const;
};

class CAnimGraphDoc_GroupInputNode final : public CAnimGraphDoc_ProxyNodeBase {
public:
    FIELDS(CAnimGraphDoc_GroupInputNode)
    END_FIELDS

    int GetOutputCount() const override { return m_proxyItems.Count(); }
    AnimNodeOutputID GetOutputID(int output) const override;
    CUtlString GetOutputName(int output) const override;
    CAnimGraphDoc_NodeConnection GetProxyItemInputConnection(int item, CAnimNodePath& path) const override;
    void SetProxyItemInputConnection(int item, const CAnimGraphDoc_NodeConnection& connection) override;
    bool ResolveConnection(CAnimGraphDoc_NodeConnection& connection, CAnimNodePath& path) const override;

    AnimGraphDocPointerUp<CAnimGraphDoc_ContainerNodeBase> m_pContainer; // a sub-graph's is the one that came last
};

class CAnimGraphDoc_GroupOutputNode final : public CAnimGraphDoc_ProxyNodeBase {
public:
    FIELDS(CAnimGraphDoc_GroupOutputNode)
    END_FIELDS

    int GetOutputCount() const override { return 0; }
    AnimNodeOutputID GetOutputID(int) const override { return {}; }
    int GetInputCount() const override { return m_proxyItems.Count(); }
    CAnimGraphDoc_NodeConnection GetInputConnection(int input) const override;
    void SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) override;
    CUtlString GetInputName(int input) const override;
    bool ResolveConnection(CAnimGraphDoc_NodeConnection& connection, CAnimNodePath& path) const override;
};

// --- Containers -----------------------------------------------------------------------------------------

class CAnimGraphDoc_ContainerNodeBase : public CAnimGraphDoc_Node,
                                        public IAnimGraphDoc_ProxyNode,
                                        public AnimGraphDocTarget {
public:
    using ConnectionMap = CUtlHashtable<AnimNodeOutputID, CAnimGraphDoc_NodeConnection>;

    FIELDS(CAnimGraphDoc_ContainerNodeBase)
    FIELD(AnimNodeID, m_inputNodeID, {}, .hidden = true) // in the graph inside
    FIELD(AnimNodeID, m_outputNodeID, {}, .hidden = true)
    FIELD(ConnectionMap, m_inputConnectionMap, {}, .hidden = true) // from outside, by the input node's output
    END_FIELDS

    virtual CAnimGraphDoc_NodeManager* GetNodeManager() = 0; // the graph inside; null while there is none
    const CAnimGraphDoc_NodeManager* GetNodeManager() const {
        return const_cast<CAnimGraphDoc_ContainerNodeBase*>(this)->GetNodeManager();
    }

    // Without a graph inside there are no inputs and no outputs.
    int GetOutputCount() const override;
    AnimNodeOutputID GetOutputID(int output) const override;
    CUtlString GetOutputName(int output) const override;
    int GetInputCount() const override;
    CAnimGraphDoc_NodeConnection GetInputConnection(int input) const override;
    void SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection) override;
    CUtlString GetInputName(int input) const override;
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext&) const override { return {}; }

    int GetProxyItemCount() const override { return GetOutputCount(); }
    AnimNodeOutputID AddProxyItem(const CUtlString& name) override;
    void SortProxyItems(const CAnimNodePath& path) override;
    CUtlString GetProxyItemName(int item) const override { return GetOutputName(item); }
    void SetProxyItemName(int item, const CUtlString& name) override;
    AnimNodeOutputID GetProxyItemOutputID(int item) const override { return GetOutputID(item); }
    void SetProxyItemOutputID(int item, AnimNodeOutputID id) override;
    CAnimGraphDoc_NodeConnection GetProxyItemInputConnection(int item, CAnimNodePath&) const override {
        return GetInputConnection(item);
    }
    void SetProxyItemInputConnection(int item, const CAnimGraphDoc_NodeConnection& connection) override {
        SetInputConnection(item, connection);
    }
    bool ResolveConnection(CAnimGraphDoc_NodeConnection& connection, CAnimNodePath& path) const override;

    // What feeds an output of the input node; invalid when nothing does.
    CAnimGraphDoc_NodeConnection FindInputConnection(AnimNodeOutputID id) const;
    // Finds the input and the output node again, and links the input node to this one.
    void LinkBoundaryNodes();
    void LinkParts() override { LinkBoundaryNodes(); }

private:
    CAnimGraphDoc_GroupInputNode* FindInputNode() const;
    CAnimGraphDoc_GroupOutputNode* FindOutputNode() const;
};

class CAnimGraphDoc_GroupNode final : public CAnimGraphDoc_ContainerNodeBase {
public:
    CAnimGraphDoc_GroupNode(); // with an input and an output node

    FIELDS(CAnimGraphDoc_GroupNode)
    FIELD(CAnimGraphDoc_NodeManager, m_nodeMgr, {}, .hidden = true)
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_GroupNode)

    CAnimGraphDoc_NodeManager* GetNodeManager() override { return &m_nodeMgr; }
    void OnLoaded(CKV3TransferLoadContext&) { LinkBoundaryNodes(); }
};
