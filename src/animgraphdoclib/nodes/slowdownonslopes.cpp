/*
 * Defines a node with one child and a slow-down strength, which is 1 by default and declared with
 * a range of 0.1 to 2; compiling links the child by index and copies the setting.
 */
#include "animgraph/nodes/slowdownonslopes.h"

#include "nodehelpers.h"

// Slows the character down where the ground is steep.
class CAnimGraphDoc_SlowDownOnSlopesNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_SlowDownOnSlopesNode)
    NODE_INPUT(m_inputConnection, "Base")
    FIELD(float, m_flSlowDownStrength, 1, .label = "Slow Down Strength", .min = 0.1, .max = 2)
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_SlowDownOnSlopesNode, CAnimGraphDoc_Node, .label = "Slow Down On Slopes",
                .metadata = {{"Color", 0x183711ff}})

CSmartPtr<CAnimUpdateNodeBase>
CAnimGraphDoc_SlowDownOnSlopesNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSlowDownOnSlopesUpdateNode> node(new CSlowDownOnSlopesUpdateNode);
    // The child is compiled first, and the link to it is the index that comes back.
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    return node;
}
