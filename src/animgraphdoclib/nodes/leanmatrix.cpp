/*
 * Compiles a sequence into a CLeanMatrixUpdateNode that holds static poses made from the
 * sequence's first frames. The node has no child; it draws on the sequence, whose name
 * CollectSequences also hands to whoever gathers the sequences in use. The vector that picks the
 * pose comes from m_blendSource, and the parameter is checked only if that is the source. Without
 * a valid sequence, the node is returned with no poses filled in.
 */
#include "animgraph/nodes/leanmatrix.h"

#include "animgraphdoclib/nodes/sequenceuser.h"
#include "modeldata/sequence.h"
#include "nodehelpers.h"

#include <algorithm>

// Leans by the first nine frames of an animation: a grid of poses, of which a vector picks a point.
class CAnimGraphDoc_LeanMatrixNode final : public CAnimGraphDoc_Node, public IAnimGraphDoc_SequenceUser {
public:
    FIELDS(CAnimGraphDoc_LeanMatrixNode)
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence", .metadata = {ChoiceOf("Sequence")})
    FIELD(float, m_flMaxValue, 1, .label = "Max Value")
    FIELD(AnimVectorSource, m_blendSource, {}, .label = "Blend Source")
    FIELD(AnimParamID, m_param, {}, .label = "Parameter", .metadata = {ChoiceOf("VectorParameter")})
    FIELD(Vector, m_verticalAxisDirection, Vector(1, 0, 0), .label = "Vertical Axis")
    FIELD(Vector, m_horizontalAxisDirection, Vector(0, 1, 0), .label = "Horizontal Axis")
    FIELD(CAnimInputDamping, m_damping, {}, .label = "Damping")
    END_FIELDS

    void CollectSequences(AnimGraphDocSequenceUses& uses) const override { uses.Add(m_sequenceName); }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_LeanMatrixNode, CAnimGraphDoc_Node, .label = "Lean Matrix",
                .bases = BASES(CAnimGraphDoc_LeanMatrixNode, CAnimGraphDoc_Node, IAnimGraphDoc_SequenceUser),
                .metadata = {{"Color", 0x632b57ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_LeanMatrixNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CLeanMatrixUpdateNode> node(new CLeanMatrixUpdateNode);
    node->m_hSequence = context.FindSequenceIndex(m_sequenceName);
    CopySettings(*this, *node);
    node->m_paramIndex = context.GetParamHandle(m_param);
    node->m_verticalAxis = m_verticalAxisDirection;
    node->m_horizontalAxis = m_horizontalAxisDirection;

    const ISequence* animation = context.GetSequence(node->m_hSequence);
    // The missing animation is reported here, but the function returns only after the parameter
    // checks, so that one compilation can show both problems.
    if (!animation) context.Error(this, "Lean Matrix does not have a valid sequence");
    if (m_blendSource == AnimVectorSource::VectorParameter) {
        if (!node->m_paramIndex.IsValid())
            context.Error(this, "Blend Source set to \"Parameter\", but no parameter is set");
        context.CheckParameterNetworked(m_param);
    }
    if (!animation) return node;
    constexpr int poseCount = std::extent_v<decltype(node->m_poses)>;
    // This is the number of the last frame, counted from 0, and it's never negative, even for an
    // animation without frames.
    node->m_nSequenceMaxFrame = std::max(animation->GetFrameCount() - 1, 0);
    // Frames become cycles by dividing by the last frame's number. With nine poses, an animation
    // of 9 frames gives 0, 1/8 and so on up to 1, while one of 21 frames gives 0 to 8/20 and
    // leaves the rest unused. A shorter animation can't fill the grid, so no pose is added; this
    // test also keeps the divisor above zero.
    if (node->m_nSequenceMaxFrame >= poseCount - 1)
        for (int i = 0; i < poseCount; ++i)
            node->m_poses[i] = context.AddStaticPose(node->m_hSequence, float(i) / float(node->m_nSequenceMaxFrame));
    return node;
}
