/*
 * Compiles a sequence node that also knows where in its animation the jump lies and how far and
 * how long that jump goes by itself. FillSequenceUpdateNode does the part common to sequences and
 * must come first, since the measurements read the sequence handle from the node. They are taken
 * from the animation's own movement between the start and the end of the jump.
 */
#include "animgraph/nodes/jumphelper.h"

#include "modeldata/sequence.h"
#include "nodehelpers.h"
#include "sequence.h"

#include <algorithm>

// Plays a jump so that the character lands on a target.
class CAnimGraphDoc_JumpHelperNode final : public CAnimGraphDoc_SequenceNode {
public:
    FIELDS(CAnimGraphDoc_JumpHelperNode)
    FIELD(AnimParamID, m_targetParamID, {}, .label = "Target Parameter", .metadata = {ChoiceOf("VectorParameter")})
    // The part of the animation that is the jump, in shares of its length.
    FIELD(float, m_flJumpStartCycle, 0, .metadata = {{"MPropertySuppressField"}})
    FIELD(float, m_flJumpDuration, 0.1f, .metadata = {{"MPropertySuppressField"}})
    FIELD(bool, m_bTranslateX, true, .label = "Translate X")
    FIELD(bool, m_bTranslateY, true, .label = "Translate Y")
    FIELD(bool, m_bTranslateZ, true, .label = "Translate Z")
    FIELD(bool, m_bScaleSpeed, true, .label = "Apply Speed Scale")
    FIELD(JumpCorrectionMethod, m_eCorrectionMethod, {}, .label = "Correction Method")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_JumpHelperNode, CAnimGraphDoc_SequenceNode, .label = "Jump Helper",
                .metadata = {{"Color", 0x383485ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_JumpHelperNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CJumpHelperUpdateNode> node(new CJumpHelperUpdateNode);
    // This is the one failure that gives no node at all; a missing target parameter is reported,
    // and compilation continues.
    if (!FillSequenceUpdateNode(context, *node)) return nullptr;
    node->m_hTargetParam = context.GetParamHandle(m_targetParamID);
    if (!node->m_hTargetParam.IsValid()) context.Error(this, "Missing target parameter");
    // The end can't pass the end of the animation: a start of 0.7 and a duration of 0.5 give 1,
    // not 1.2.
    node->m_flJumpEndCycle = std::clamp(m_flJumpStartCycle + m_flJumpDuration, 0.0f, 1.0f);
    node->m_bTranslationAxis[0] = m_bTranslateX;
    node->m_bTranslationAxis[1] = m_bTranslateY;
    node->m_bTranslationAxis[2] = m_bTranslateZ;
    // Without the animation, both original values stay as the new node has them. With it, a share
    // of the length becomes time: 0.1 of a two-second animation is 0.2 seconds.
    if (const ISequence* animation = context.GetSequence(node->m_hSequence)) {
        node->m_flOriginalJumpMovement =
            animation->GetMovement(node->m_flJumpStartCycle, node->m_flJumpEndCycle).Position();
        node->m_flOriginalJumpDuration = animation->GetDuration() * m_flJumpDuration;
    }
    return node;
}
