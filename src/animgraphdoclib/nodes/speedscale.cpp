/*
 * Builds a runtime node that holds its child's index and the handle of a float parameter. Compile
 * gets both from the context and returns the node even when the handle is invalid, so a bad
 * parameter shows up as a message and not as a null result.
 */
#include "animgraph/nodes/speedscale.h"

#include "nodehelpers.h"

// Plays the child at the speed that a parameter says.
class CAnimGraphDoc_SpeedScaleNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_SpeedScaleNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("FloatParameter")})
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_SpeedScaleNode, CAnimGraphDoc_Node, .label = "Speed Scale",
                .metadata = {{"Color", 0x28601cff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SpeedScaleNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSpeedScaleUpdateNode> node(new CSpeedScaleUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    node->m_paramIndex = context.GetParamHandle(m_param);
    if (!node->m_paramIndex.IsValid()) context.Error(this, "Speed Scale node does not have a valid parameter");
    return node;
}
