/*
 * Compiles a node that turns a character in place, in one of two ways: procedurally, from turn
 * times and step heights, or with a list of turning clips. m_bAnimationDriven picks the way.
 * Compile does not branch on it: it resolves the parameter, the base pose and the clips in both
 * cases and leaves the choice to the update node.
 */
#include "animgraph/nodes/footadjustment.h"

#include "nodehelpers.h"

// Turns a standing character towards a target, step by step or with animations that turn about as far.
class CAnimGraphDoc_FootAdjustmentNode final : public CAnimGraphDoc_Node {
public:
    // m_bAnimationDriven shows one group of settings and hides the other. Values in the hidden
    // group are kept, so switching back and forth loses nothing.
    FIELDS(CAnimGraphDoc_FootAdjustmentNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(AnimParamID, m_facingTarget, {}, .label = "Turn to Face", .metadata = {ChoiceOf("FloatParameter")})
    FIELD(bool, m_bResetChild, true, .label = "Reset Child")
    FIELD(bool, m_bAnimationDriven, false, .label = "Animation Driven", .changed = CHANGED(2))
    FIELD(CUtlString, m_baseClipName, {}, .label = "Base Anim Clips", .group = "Anim Driven Settings",
          .state = STATE(self.m_bAnimationDriven ? Editable : Hidden), .metadata = {ChoiceOf("Sequence")})
    FIELD(CUtlVector<CUtlString>, m_clips, {}, .label = "Clips", .group = "Anim Driven Settings",
          .state = STATE(self.m_bAnimationDriven ? Editable : Hidden), .metadata = {ChoiceOf("Sequence")})
    FIELD(float, m_flTurnTimeMin, 1.5f, .label = "Turn Time Min", .group = "Procedural Settings",
          .state = STATE(self.m_bAnimationDriven ? Hidden : Editable))
    FIELD(float, m_flTurnTimeMax, 3, .label = "Turn Time Max", .group = "Procedural Settings",
          .state = STATE(self.m_bAnimationDriven ? Hidden : Editable))
    FIELD(float, m_flStepHeightMax, 4, .label = "Step Height Max", .group = "Procedural Settings",
          .state = STATE(self.m_bAnimationDriven ? Hidden : Editable))
    FIELD(float, m_flStepHeightMaxAngle, 90, .label = "Step Height Max Angle", .group = "Procedural Settings",
          .state = STATE(self.m_bAnimationDriven ? Hidden : Editable))
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_FootAdjustmentNode, CAnimGraphDoc_Node, .label = "Foot Adjustment",
                .metadata = {{"Color", 0x4e7b30ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_FootAdjustmentNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CFootAdjustmentUpdateNode> node(new CFootAdjustmentUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    node->m_facingTarget = context.GetParamHandle(m_facingTarget);
    CopySettings(*this, *node);
    // Needed in both modes, since the parameter gives the direction to turn to.
    if (!node->m_facingTarget.IsValid()) context.Error(this, "Missing Parameter");

    // The pose is registered with the context, and the node keeps only the handle to it.
    node->m_hBasePoseCacheHandle = context.AddStaticPose(context.FindSequenceIndex(m_baseClipName), 0);
    for (const CUtlString& clip : m_clips) {
        const int sequence = context.FindSequenceIndex(clip);
        // Clips that are not found are reported and left out, so positions may shift: of three
        // clips with the second missing, the third ends up at index 1. Do not use an index into
        // the document's list for m_clips.
        if (sequence >= 0)
            node->m_clips.push_back(sequence);
        else
            context.Error(this, "Reference to missing animation %s", clip.Get());
    }
    return node;
}
