/*
 * Compiles a stopping radius and a speed scale into a CPathHelperUpdateNode with one child. The
 * registration names CMovementComponent as the component that the node requires. Compile reports
 * no errors itself.
 */
#include "animgraph/nodes/pathhelper.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/movement.h"
#include "nodehelpers.h"

// Leads the child's motion along the character's path, and to a stop at its end.
class CAnimGraphDoc_PathHelperNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_PathHelperNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(float, m_flStoppingRadius, 36, .label = "Stopping Radius")
    FIELD(float, m_flStoppingSpeedScale, 1, .label = "Stopping Min Speed Scale")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_PathHelperNode, CAnimGraphDoc_Node, .label = "Path Helper",
                .metadata = {{"Color", 0x405870ff}}, .reflect = ReflectRequiredComponent<CMovementComponent>)

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_PathHelperNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CPathHelperUpdateNode> node(new CPathHelperUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    // Nothing else in Compile sets the radius or the scale, so the node depends on this call for
    // both.
    CopySettings(*this, *node);
    return node;
}
