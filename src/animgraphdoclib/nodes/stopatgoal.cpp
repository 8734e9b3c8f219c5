/*
 * Builds a node from a child and a set of radii, speed limits and damping, which CopySettings
 * carries over to the runtime node. Compile has no checks of its own and returns a node in every
 * case. The class also registers CMovementComponent as a component that it requires.
 */
#include "animgraph/nodes/stopatgoal.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/movement.h"
#include "nodehelpers.h"

// Stretches or shortens a stopping animation so that it ends at the goal of the character's path.
class CAnimGraphDoc_StopAtGoalNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_StopAtGoalNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(float, m_flOuterRadius, 120, .label = "Outer Stopping Radius")
    FIELD(float, m_flInnerRadius, 40, .label = "Inner Stopping Radius")
    FIELD(float, m_flMaxScale, 1.5f, .label = "Maximum Speed Scale")
    FIELD(float, m_flMinScale, 0.5f, .label = "Minimum Speed Scale")
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_StopAtGoalNode, CAnimGraphDoc_Node, .label = "Stop At Goal",
                .metadata = {{"Color", 0x183749ff}}, .reflect = ReflectRequiredComponent<CMovementComponent>)

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_StopAtGoalNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CStopAtGoalUpdateNode> node(new CStopAtGoalUpdateNode);
    // The index is stored as it comes, so an unconnected input does not make this method return
    // null.
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    return node;
}
