/*
 * Compiles one child and the source of a value into a CCycleControlUpdateNode. The child is
 * compiled first, then the settings are copied and the parameter is looked up. A missing parameter
 * is reported, but the node is returned with its child in place.
 */
#include "animgraph/nodes/cyclecontrol.h"

#include "nodehelpers.h"

// Shows the child at the cycle that a value gives, instead of playing it.
class CAnimGraphDoc_CycleControlNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_CycleControlNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(AnimValueSource, m_valueSource, AnimValueSource::Parameter, .label = "Blend Source",
          .state = STATE(GetSourceState(self.m_valueSource)), .changed = CHANGED(2))
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("FloatParameter")})
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_CycleControlNode, CAnimGraphDoc_Node, .label = "Cycle Control",
                .metadata = {{"Color", 0x627d37ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_CycleControlNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CCycleControlUpdateNode> node(new CCycleControlUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    node->m_paramIndex = context.GetParamHandle(m_param);
    // The parameter may stay empty when the value comes from another source. Only the handle shows
    // whether it was found, so this has to follow the lookup.
    if (m_valueSource == AnimValueSource::Parameter && !node->m_paramIndex.IsValid())
        context.Error(this, "Cycle Control node is missing its control parameter");
    return node;
}
