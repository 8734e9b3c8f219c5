/*
 * Compiles the settings for looking at a target into a CLookAtUpdateNode and its
 * m_opFixedSettings. The target is either a parameter or another vector source, and UsesParameter
 * makes that choice for both the editor's fields and Compile. The named chain is looked up in the
 * model, and its bones go into the settings as indexes with weights. A missing parameter,
 * attachment or chain is reported, but the node is returned all the same.
 */
#include "animgraph/nodes/lookat.h"

#include "modeldata/model.h"
#include "nodehelpers.h"

#include <algorithm>

// Turns a chain of bones of the child's pose so that the character looks at a target.
class CAnimGraphDoc_LookAtNode final : public CAnimGraphDoc_Node {
public:
    // The .state expressions hide fields that have no effect under the current choices. Compile
    // has to make the same choices again, because a hidden field may still hold a value.
    FIELDS(CAnimGraphDoc_LookAtNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(AnimVectorSource, m_target, AnimVectorSource::VectorParameter, .label = "Target", .changed = CHANGED(2))
    FIELD(AnimParamID, m_param, {}, .label = "Target Parameter",
          .state = STATE(self.UsesParameter() ? Editable : Hidden), .metadata = {ChoiceOf("VectorParameter")})
    FIELD(bool, m_bIsPosition, false, .label = "Parameter is a Position",
          .state = STATE(self.UsesParameter() ? Editable : Hidden))
    FIELD(AnimParamID, m_weightParam, {}, .label = "Weight Parameter", .metadata = {ChoiceOf("FloatParameter")})
    FIELD(CUtlString, m_lookatChainName, {}, .label = "LookAt Chain", .metadata = {ChoiceOf("LookAtChain")})
    FIELD(CUtlString, m_attachmentName, {}, .label = "Aim Attachment", .metadata = {ChoiceOf("Attachment")})
    FIELD(bool, m_bRotateYawForward, true, .label = "Rotate Through Forward", .group = "Rotation Limits",
          .changed = CHANGED(2))
    FIELD(float, m_flYawLimit, 45, .label = "Yaw Limit", .group = "Rotation Limits", .max = 180,
          .state = STATE(self.m_bRotateYawForward ? Editable : Hidden))
    FIELD(float, m_flPitchLimit, 45, .label = "Pitch Limit", .group = "Rotation Limits", .max = 90)
    FIELD(bool, m_bMaintainUpDirection, false, .label = "Maintain Up Direction")
    FIELD(bool, m_bResetBase, true, .label = "Reset Child")
    FIELD(bool, m_bLockWhenWaning, true, .label = "Lock Blend When Waning")
    FIELD(bool, m_bUseHysteresis, false, .label = "Use Hysteresis", .group = "Hysteresis")
    FIELD(float, m_flHysteresisInnerAngle, 1, .label = "Inner Angle", .group = "Hysteresis")
    FIELD(float, m_flHysteresisOuterAngle, 20, .label = "Outer Angle", .group = "Hysteresis")
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping")
    END_FIELDS

    bool UsesParameter() const { return m_target == AnimVectorSource::VectorParameter; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_LookAtNode, CAnimGraphDoc_Node, .label = "Look At", .metadata = {{"Color", 0x4e7b30ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_LookAtNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CLookAtUpdateNode> node(new CLookAtUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    CopySettings(*this, *node);
    node->m_paramIndex = context.GetParamHandle(m_param);
    node->m_weightParamIndex = context.GetParamHandle(m_weightParam);
    node->m_bResetChild = m_bResetBase;
    if (UsesParameter()) {
        if (!node->m_paramIndex.IsValid())
            context.Error(this, "Lookat target set to \"Parameter\", but no parameter is set");
        context.CheckParameterNetworked(m_param);
    }
    // Unlike the target parameter, the weight parameter has no switch that turns it off, so it's
    // checked in every case, and having none set is not reported here.
    context.CheckParameterNetworked(m_weightParam);

    LookAtOpFixedSettings_t& settings = node->m_opFixedSettings;
    CopySettings(*this, settings);
    // Without the turn through forward, the yaw limit is 180 whatever the hidden field holds, even
    // its default of 45. The assignment comes after CopySettings so that this value is the one
    // that stands.
    settings.m_flYawLimit = m_bRotateYawForward ? m_flYawLimit : 180;
    // A parameter doesn't tell whether its vector is a place or a direction, so the user's
    // checkbox decides. For other sources the checkbox is ignored: GoalPosition counts as a
    // position even if the box is off.
    settings.m_bTargetIsPosition = UsesParameter() ? m_bIsPosition : IsPositionSource(m_target);
    settings.m_attachment =
        CompileAttachment(m_attachmentName, *this, context, "Lookat does not have a valid attachment.");

    // Stays null both without a model and when no chain has the name, so one error covers the two
    // cases. It points into the model's own list, and the first chain with the name is taken.
    const ModelLookAtChain_t* chain = nullptr;
    if (const CModel* model = context.GetModel()) {
        const auto found = std::ranges::find(model->m_LookAtChains, m_lookatChainName, &ModelLookAtChain_t::m_Name);
        if (found != model->m_LookAtChains.end()) chain = &*found;
    }
    // The comma reports the error and then returns the node, which keeps its other settings but
    // gets no bones.
    if (!chain) return context.Error(this, "Lookat does not have a valid lookat chain."), node;
    // Bones keep the order of the chain. One that the model doesn't find goes in with index -1 and
    // its weight, without an error.
    for (const ModelLookAtBone_t& bone : chain->m_Bones)
        settings.m_bones.push_back({FindBone(context, bone.m_Name), bone.m_flWeight});
    return node;
}
