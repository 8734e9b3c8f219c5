/*
 * Builds a node that scales its child's stance by a float parameter. Both the child and the
 * parameter are required: Compile reports an error and returns null if either is missing.
 */
#include "animgraph/nodes/stancescale.h"

#include "nodehelpers.h"

// Puts the feet farther apart, or closer together.
class CAnimGraphDoc_StanceScaleNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_StanceScaleNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("FloatParameter")})
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_StanceScaleNode, CAnimGraphDoc_Node, .label = "Stance Scale",
                .metadata = {{"Color", 0x159165ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_StanceScaleNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    const int child = context.CompileChildNode(m_inputConnection);
    if (child < 0) return context.Error(this, "Missing connection to child node"), nullptr;
    CSmartPtr<CStanceScaleUpdateNode> node(new CStanceScaleUpdateNode);
    node->m_pChildNode.m_nodeIndex = child;
    node->m_hParam = context.GetParamHandle(m_param);
    if (!node->m_hParam.IsValid()) return context.Error(this, "Missing or invalid parameter"), nullptr;
    // Reached only with a valid handle, so a missing parameter gives the one error above and is
    // not checked for networking as well.
    context.CheckParameterNetworked(m_param);
    return node;
}
