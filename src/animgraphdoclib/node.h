#pragma once
// The nodes of an animation-graph document.
//
// A plain node is its members, a line for each input, its type information, and what it becomes in a running graph:
//
//     class CAnimGraphDoc_AddNode final : public CAnimGraphDoc_Node {
//     public:
//         FIELDS(CAnimGraphDoc_AddNode)
//         NODE_INPUT(m_baseInput, "Base")
//         NODE_INPUT(m_additiveInput, "Additive")
//         FIELD(bool, m_bResetBase, true, .label = "Reset Base Child")
//         END_FIELDS
//         CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
//     };
//     REFLECTED_CLASS(CAnimGraphDoc_AddNode, CAnimGraphDoc_Node, .label = "Add", .metadata = {{"Color", 0x87413bff}})

#include "animgraph/updatenode.h"
#include "animgraphdoclib/documentobject.h"
#include "mathlib/decl_types.h"

class CAnimGraphDoc_CompileContext;

// An output of a node: the id of the node, or one of its own for nodes with several outputs.
struct AnimNodeOutputID : AnimID {
    using AnimID::AnimID;
    FIELDS(AnimNodeOutputID)
    END_FIELDS
};

// What an input is connected to.
struct CAnimGraphDoc_NodeConnection {
    FIELDS(CAnimGraphDoc_NodeConnection)
    FIELD(AnimNodeID, m_nodeID)
    FIELD(AnimNodeOutputID, m_outputID)
    END_FIELDS

    bool IsValid() const { return m_nodeID.IsValid() && m_outputID.IsValid(); }
    bool operator==(const CAnimGraphDoc_NodeConnection&) const = default;
};

// A member that is an input, and its name for people. Inputs are numbered in the order of their members.
#define NODE_INPUT(member, inputName)                                                                                  \
    FIELD(CAnimGraphDoc_NodeConnection, member, {}, .hidden = true, .editorArgument = inputName)

class CAnimGraphDoc_Node : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_Node)
    FIELD(CUtlString, m_sName, "Unnamed", .label = "Name", .published = "sName",
          .metadata = {{"MPropertySortPriority", 100}})
    FIELD(Vector2D, m_vecPosition, {}, .hidden = true) // in the editor
    FIELD(AnimNodeID, m_nNodeID, {}, .hidden = true)   // unique in its node manager, which gives it
    FIELD(AnimNodeNetworkMode, m_networkMode, {}, .label = "Network Mode", .published = "networkMode")
    END_FIELDS

    virtual CUtlString GetName() const; // of the class while the user has given none

    virtual int GetOutputCount() const { return 1; }
    virtual AnimNodeOutputID GetOutputID(int /*output*/) const { return AnimNodeOutputID(m_nNodeID.m_id); }
    virtual CUtlString GetOutputName(int /*output*/) const { return "Out"; }

    // By the members that are inputs. An index beyond the last one means the last one.
    virtual int GetInputCount() const;
    virtual CAnimGraphDoc_NodeConnection GetInputConnection(int input) const;
    virtual void SetInputConnection(int input, const CAnimGraphDoc_NodeConnection& connection);
    virtual CUtlString GetInputName(int input) const;

    // The node of the running graph; its path, name and network mode are set by the caller. Null for nodes that are
    // only there for people.
    virtual CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const = 0;

private:
    struct Input;
    Input FindInput(int input) const;
};
