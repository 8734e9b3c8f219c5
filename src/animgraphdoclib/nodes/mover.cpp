/*
 * Compiles three separate features into a CMoverUpdateNode: generating movement from a velocity,
 * orienting it by a heading, and turning to face a direction. Each has its own switch, and the
 * fields that belong to it are hidden while it's off. Compile resolves the parameters of all three
 * but reports a missing one only for a feature that is on and needs it. The node is returned even
 * after such errors.
 */
#include "animgraph/nodes/mover.h"

#include "animgraphdoclib/components/movement.h"
#include "nodehelpers.h"

// Moves and turns the character by what the game wants.
class CAnimGraphDoc_MoverNode final : public CAnimGraphDoc_Node {
public:
    // While turning to face is on, exactly one of m_facingTarget and m_param is shown. With a
    // parameter as the source, the list of sources is hidden and the parameter is offered; a
    // document with another source shows the list instead. Damping also disappears when
    // m_bLimitOnly is set. The movement parameters start out as outputs of CMovementComponent,
    // while the facing parameter has no such default and must be chosen.
    FIELDS(CAnimGraphDoc_MoverNode)
    NODE_INPUT(m_inputConnection, "Base")
    FIELD(bool, m_bApplyMovement, true, .label = "Generate Movement", .group = "Generate Movement",
          .changed = CHANGED(2))
    FIELD(AnimParamID, m_moveVectorParam, CMovementComponent::GetOutputParamID(MovementParam::MoveVelocity),
          .label = "Movement Velocity Parameter", .group = "Generate Movement",
          .state = STATE(self.m_bApplyMovement ? Editable : Hidden), .metadata = {ChoiceOf("VectorParameter")})
    FIELD(bool, m_bOrientMovement, false, .label = "Orient Movement", .group = "Orient Movement", .changed = CHANGED(2))
    FIELD(AnimParamID, m_moveHeadingParam, CMovementComponent::GetOutputParamID(MovementParam::MoveHeading),
          .label = "Movement Heading Parameter", .group = "Orient Movement",
          .state = STATE(self.m_bOrientMovement ? Editable : Hidden), .metadata = {ChoiceOf("FloatParameter")})
    FIELD(bool, m_bAdditive, false, .label = "Additive")
    FIELD(bool, m_bTurnToFace, false, .label = "Turn to Face", .group = "Turn to Face", .changed = CHANGED(2))
    FIELD(AnimValueSource, m_facingTarget, AnimValueSource::Parameter, .label = "Face Direction",
          .group = "Turn to Face", .state = STATE(self.m_bTurnToFace && !self.FacesParameter() ? Editable : Hidden),
          .changed = CHANGED(2))
    FIELD(AnimParamID, m_param, {}, .label = "Facing Parameter", .group = "Turn to Face",
          .state = STATE(self.m_bTurnToFace && self.FacesParameter() ? Editable : Hidden),
          .metadata = {ChoiceOf("FloatParameter")})
    FIELD(bool, m_bLimitOnly, false, .label = "Turn Limit Only", .group = "Turn to Face",
          .state = STATE(self.m_bTurnToFace ? Editable : Hidden), .changed = CHANGED(2))
    FIELD(float, m_flTurnToFaceOffset, 0, .label = "Turn to Face Offset", .group = "Turn to Face", .min = -180,
          .max = 180, .state = STATE(self.m_bTurnToFace ? Editable : Hidden))
    FIELD(float, m_flTurnToFaceLimit, 180, .label = "Turn to Face Limit", .group = "Turn to Face", .max = 180,
          .state = STATE(self.m_bTurnToFace ? Editable : Hidden))
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping", .group = "Turn to Face",
          .state = STATE(self.m_bTurnToFace && !self.m_bLimitOnly ? Editable : Hidden))
    END_FIELDS

    bool FacesParameter() const { return m_facingTarget == AnimValueSource::Parameter; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_MoverNode, CAnimGraphDoc_Node, .label = "Mover", .metadata = {{"Color", 0x183749ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_MoverNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CMoverUpdateNode> node(new CMoverUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    // The handles are resolved whatever the switches say, so a feature that is off may leave an
    // invalid handle in the node without an error.
    node->m_hMoveVecParam = context.GetParamHandle(m_moveVectorParam);
    node->m_hMoveHeadingParam = context.GetParamHandle(m_moveHeadingParam);
    node->m_hTurnToFaceParam = context.GetParamHandle(m_param);
    // The node has another name for this switch, so it's assigned by hand. It concerns turning to
    // face and not m_bOrientMovement.
    node->m_bApplyRotation = m_bTurnToFace;

    if (m_bApplyMovement && !node->m_hMoveVecParam.IsValid())
        context.Error(this, "Generate Movement is enabled but the Movement Velocity parameter is missing");
    if (m_bOrientMovement && !node->m_hMoveHeadingParam.IsValid())
        context.Error(this, "Orient Movement is enabled but the Movement Heading parameter is missing");
    // This takes one more condition than the two checks above, because turning can follow a source
    // other than a parameter. With turning on and the source set to Parameter, an empty m_param is
    // an error; with any other source it isn't.
    if (m_bTurnToFace && FacesParameter() && !node->m_hTurnToFaceParam.IsValid())
        context.Error(this, "Turn to Face is enabled but the Facing parameter is missing");
    return node;
}
