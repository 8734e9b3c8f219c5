/*
 * Compiles the document's aim matrix node into its update node, along with a set of still poses
 * taken from one sequence. Compile looks up the sequence, lets CompilePoses take a pose from each
 * frame, and then fills in the target, the child and the fixed settings. Problems are reported to
 * the context and the node is returned all the same, so that one compilation can show several of
 * them. The blend mode decides whether there is a child at all and whether a bone mask is looked
 * up.
 */
#include "animgraph/nodes/aimmatrix.h"

#include "animgraphdoclib/nodes/sequenceuser.h"
#include "modeldata/sequence.h"
#include "nodehelpers.h"

#include <algorithm>

// Aims the child's pose at a target, with poses that an animation has for several directions.
class CAnimGraphDoc_AimMatrixNode final : public CAnimGraphDoc_Node, public IAnimGraphDoc_SequenceUser {
public:
    FIELDS(CAnimGraphDoc_AimMatrixNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence", .metadata = {ChoiceOf("Sequence")})
    FIELD(float, m_fAngleIncrement, 45, .label = "Angle Increment")
    FIELD(AnimVectorSource, m_target, AnimVectorSource::LookTarget, .label = "Target")
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("VectorParameter")})
    FIELD(CUtlString, m_attachmentName, {}, .label = "Aim Attachment", .metadata = {ChoiceOf("Attachment")})
    FIELD(AimMatrixBlendMode, m_blendMode, AimMatrixBlendMode::AimMatrixBlendMode_Additive, .label = "Blend Mode",
          .changed = CHANGED(2))
    FIELD(CUtlString, m_boneMaskName, {}, .label = "Bone Mask",
          .state = STATE(self.m_blendMode == AimMatrixBlendMode::AimMatrixBlendMode_BoneMask ? Editable : Hidden),
          .metadata = {ChoiceOf("BoneMask")})
    FIELD(bool, m_bResetBase, true, .label = "Reset Child")
    FIELD(bool, m_bLockWhenWaning, true, .label = "Lock Blend When Waning")
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping")
    END_FIELDS

    int GetInputCount() const override { return m_blendMode == AimMatrixBlendMode::AimMatrixBlendMode_None ? 0 : 1; }
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override { uses.Add(m_sequenceName); }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    void CompilePoses(int sequence, CAnimGraphDoc_CompileContext& context, AimMatrixOpFixedSettings_t& settings) const;
};
REFLECTED_CLASS(CAnimGraphDoc_AimMatrixNode, CAnimGraphDoc_Node, .label = "Aim Matrix",
                .bases = BASES(CAnimGraphDoc_AimMatrixNode, CAnimGraphDoc_Node, IAnimGraphDoc_SequenceUser),
                .metadata = {{"Color", 0x632b57ff}})

void CAnimGraphDoc_AimMatrixNode::CompilePoses(int sequence, CAnimGraphDoc_CompileContext& context,
                                               AimMatrixOpFixedSettings_t& settings) const {
    const ISequence* animation = context.GetSequence(sequence);
    // Ends before the settings are touched, so the pose handles and the last frame keep their
    // defaults.
    if (!animation) return context.Error(this, "Aim Matrix does not have a valid sequence");
    // Taken from the length of the handle array, so that the number of frames asked for follows
    // the array if its size changes.
    constexpr int poseCount = std::extent_v<decltype(settings.m_poseCacheHandles)>;
    const int frameCount = animation->GetFrameCount();
    // Frames count from 0, so 10 frames give 9, and an empty sequence gives 0 and not -1. It is
    // set before the number of frames is checked, so it is there even when that check fails.
    settings.m_nSequenceMaxFrame = std::max(frameCount - 1, 0);
    if (frameCount != poseCount)
        return context.Error(
            this, "Aim Matrix sequence %s has %i frames, needs %i", animation->GetName(), frameCount, poseCount);
    // Spreads the poses evenly over the cycle, with both ends included. If the array had 5 places,
    // the cycles would be 0, 0.25, 0.5, 0.75 and 1, one for each frame. Without the cast to float,
    // the division would be one of whole numbers and give 0 for all but the last.
    for (int i = 0; i < poseCount; ++i)
        settings.m_poseCacheHandles[i] = context.AddStaticPose(sequence, float(i) / (poseCount - 1));
}

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_AimMatrixNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CAimMatrixUpdateNode> node(new CAimMatrixUpdateNode);
    AimMatrixOpFixedSettings_t& settings = node->m_opFixedSettings;
    // A name that isn't found is not reported here but in CompilePoses, which gets no sequence for
    // the index.
    node->m_hSequence = context.FindSequenceIndex(m_sequenceName);
    CompilePoses(node->m_hSequence, context, settings);

    CopySettings(*this, *node);
    node->m_paramIndex = context.GetParamHandle(m_param);
    // The handle is looked up for each kind of target, but only this one needs the parameter, so a
    // missing one is no error for the others.
    if (m_target == AnimVectorSource::VectorParameter) {
        if (!node->m_paramIndex.IsValid()) context.Error(this, "Aim Matrix has invalid parameter");
        context.CheckParameterNetworked(m_param);
    }
    node->m_bResetChild = m_bResetBase;
    // Agrees with GetInputCount, which shows no input in the mode None: a connection still stored
    // from another mode is not compiled.
    if (m_blendMode != AimMatrixBlendMode::AimMatrixBlendMode_None) {
        node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
        if (node->m_pChildNode.m_nodeIndex < 0) context.Error(this, "Aim Matrix is missing a child.");
    }

    // The call above filled the node itself, this one fills the settings nested in it. What needs
    // a lookup or has another name there is set by hand below.
    CopySettings(*this, settings);
    settings.m_eBlendMode = m_blendMode;
    // In other modes the mask field is hidden and may still hold an old name, so it is neither
    // looked up nor reported.
    if (m_blendMode == AimMatrixBlendMode::AimMatrixBlendMode_BoneMask)
        settings.m_nBoneMaskIndex = FindBoneMask(context, m_boneMaskName);
    // Worked out from the kind of target and not stored in the document, so that the two can't
    // disagree.
    settings.m_bTargetIsPosition = IsPositionSource(m_target);
    settings.m_attachment =
        CompileAttachment(m_attachmentName, *this, context, "Aim Matrix does not have a valid attachment.");
    return node;
}
