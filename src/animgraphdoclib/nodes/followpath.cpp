/*
 * Compiles a node that follows a path and can scale its speed and turn the character while doing
 * so. The class ties itself to the movement component through its reflection data. Compile links
 * the child, copies the settings and then fills in by hand what has another name or form in the
 * update node: the damping and the parameter handle.
 */
#include "animgraph/nodes/followpath.h"

#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/movement.h"
#include "nodehelpers.h"

// Bends the motion of the child, and its steps, onto the path of the movement component.
class CAnimGraphDoc_FollowPathNode final : public CAnimGraphDoc_Node {
public:
    // The speed scaling values show only while m_bScaleSpeed is on, and the parameter, offset and
    // damping only while m_bTurnToFace is on. The state expressions just read these flags, so a
    // hidden field keeps its value.
    FIELDS(CAnimGraphDoc_FollowPathNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(float, m_flBlendOutTime, 0.3f, .label = "Blend Out Time")
    FIELD(bool, m_bBlockNonPathMovement, false, .label = "Block Non-Path Movement")
    FIELD(bool, m_bStopFeetAtGoal, true, .label = "Stop Feet at Goal")

    FIELD(bool, m_bScaleSpeed, false, .label = "Enable Speed Scaling", .group = "Speed Scaling", .changed = CHANGED(2))
    FIELD(float, m_flScale, 0.5f, .label = "Scale", .group = "Speed Scaling", .max = 1,
          .state = STATE(self.m_bScaleSpeed ? Editable : Hidden))
    FIELD(float, m_flMinAngle, 0, .label = "Min Angle", .group = "Speed Scaling", .max = 180,
          .state = STATE(self.m_bScaleSpeed ? Editable : Hidden))
    FIELD(float, m_flMaxAngle, 180, .label = "Max Angle", .group = "Speed Scaling", .max = 180,
          .state = STATE(self.m_bScaleSpeed ? Editable : Hidden))
    FIELD(float, m_flSpeedScaleBlending, 0.2f, .label = "Blend Time", .group = "Speed Scaling",
          .state = STATE(self.m_bScaleSpeed ? Editable : Hidden))

    FIELD(bool, m_bTurnToFace, true, .label = "Enable Turn to Face", .group = "Turn to Face", .changed = CHANGED(2))
    FIELD(AnimValueSource, m_facingTarget, {}, .label = "Target", .group = "Turn to Face",
          .state = STATE(self.FacesParameter() ? Hidden : Editable), .changed = CHANGED(2))
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .group = "Turn to Face",
          .state = STATE(self.m_bTurnToFace ? Editable : Hidden), .metadata = {ChoiceOf("FloatParameter")})
    FIELD(float, m_flTurnToFaceOffset, 0, .label = "Offset", .group = "Turn to Face", .min = -180, .max = 180,
          .state = STATE(self.m_bTurnToFace ? Editable : Hidden))
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping", .group = "Turn to Face",
          .state = STATE(self.m_bTurnToFace ? Editable : Hidden))
    END_FIELDS

    bool FacesParameter() const { return m_bTurnToFace && m_facingTarget == AnimValueSource::Parameter; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_FollowPathNode, CAnimGraphDoc_Node, .label = "Follow Path",
                .metadata = {{"Color", 0x183749ff}}, .reflect = ReflectRequiredComponent<CMovementComponent>)

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_FollowPathNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CFollowPathUpdateNode> node(new CFollowPathUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    // Assigned by hand because the names differ: m_damping in the document, m_turnDamping in the
    // update node.
    node->m_turnDamping = m_damping;
    // Looked up whatever the target is; whether a handle is needed is decided in the next step.
    node->m_hParam = context.GetParamHandle(m_param);
    // An unset parameter matters only if turning is on and the target is Parameter. With turning
    // off, or with another target, it passes without an error. The node is returned in either
    // case.
    if (FacesParameter() && !node->m_hParam.IsValid())
        context.Error(this, "Follow Path node set to turn to face \"Parameter\", but no parameter is set");
    return node;
}
