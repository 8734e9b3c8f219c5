/*
 * Compiles to a CChoreoUpdateNode that holds nothing from here but the index of its compiled
 * child. The animations laid over that child aren't part of the document, so there are no settings
 * to copy and none to check.
 */
#include "animgraph/nodes/choreo.h"

#include "animgraphdoclib/compilecontext.h"

// Animations that the game lays over the child.
class CAnimGraphDoc_ChoreoNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_ChoreoNode)
    NODE_INPUT(m_inputConnection, "Child")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_ChoreoNode, CAnimGraphDoc_Node, .label = "Choreo", .metadata = {{"Color", 0x734921ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_ChoreoNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CChoreoUpdateNode> node(new CChoreoUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    return node;
}
