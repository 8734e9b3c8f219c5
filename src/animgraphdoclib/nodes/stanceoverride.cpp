/*
 * Builds a node that overrides its child's stance from one of two sources, chosen by m_eMode.
 * Compile resolves the child first, then copies the settings and branches. In sequence mode
 * CompileStance works out the feet's stances at compile time and stores them in the node;
 * otherwise a second node is compiled and its index kept. The failures checked here report an
 * error and give null.
 */
#include "animgraph/nodes/stanceoverride.h"

#include "animgraph/cycles.h"
#include "modeldata/model.h"
#include "nodehelpers.h"

// Takes the stance from a frame of another animation, or from another node.
class CAnimGraphDoc_StanceOverrideNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_StanceOverrideNode)
    NODE_INPUT(m_inputConnection, "In")
    NODE_INPUT(m_stanceSourceConnection, "Stance Source")
    FIELD(AnimParamID, m_blendParamID, {}, .label = "Blend Parameter (optional)",
          .metadata = {ChoiceOf("FloatParameter")})
    FIELD(StanceOverrideMode, m_eMode, {}, .label = "Stance Source", .changed = CHANGED(2))
    FIELD(CUtlString, m_sequenceName, {}, .label = "Sequence", .state = STATE(self.UsesSequence() ? Editable : Hidden),
          .metadata = {ChoiceOf("Sequence")})
    FIELD(int32_t, m_nFrameIndex, 0, .label = "Frame", .state = STATE(self.UsesSequence() ? Editable : Hidden))
    END_FIELDS

    bool UsesSequence() const { return m_eMode == StanceOverrideMode::Sequence; }
    // The stance source is the second input, so leaving it out of the count matches Compile, which
    // does not read it in sequence mode.
    int GetInputCount() const override { return UsesSequence() ? 1 : 2; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

private:
    bool CompileStance(CAnimGraphDoc_CompileContext& context, CUtlVector<StanceInfo_t>& feet) const;
};
REFLECTED_CLASS(CAnimGraphDoc_StanceOverrideNode, CAnimGraphDoc_Node, .label = "Stance Override",
                .metadata = {{"Color", 0x159165ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_StanceOverrideNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    const int child = context.CompileChildNode(m_inputConnection);
    if (child < 0) return context.Error(this, "Missing connection to child node"), nullptr;
    CSmartPtr<CStanceOverrideUpdateNode> node(new CStanceOverrideUpdateNode);
    node->m_pChildNode.m_nodeIndex = child;
    // The blend parameter is optional, so an invalid handle is not treated as an error here.
    node->m_hParameter = context.GetParamHandle(m_blendParamID);
    context.CheckParameterNetworked(m_blendParamID);
    CopySettings(*this, *node);
    if (UsesSequence()) return CompileStance(context, node->m_footStanceInfo) ? node : nullptr;

    if (!m_stanceSourceConnection.IsValid())
        return context.Error(this, "Missing connection to stance source node"), nullptr;
    node->m_pStanceSourceNode.m_nodeIndex = context.CompileChildNode(m_stanceSourceConnection);
    return node;
}

bool CAnimGraphDoc_StanceOverrideNode::CompileStance(CAnimGraphDoc_CompileContext& context,
                                                     CUtlVector<StanceInfo_t>& feet) const {
    if (m_sequenceName.IsEmpty()) return context.Error(this, "Stance Override missing sequence"), false;
    const ISequence* sequence = context.GetSequence(context.FindSequenceIndex(m_sequenceName));
    if (!sequence) return context.Error(this, "Cannot find sequence %s", m_sequenceName.Get()), false;
    const int lastFrame = sequence->GetFrameCount() - 1;
    // This also guards the division below: with one frame lastFrame is 0 and every index is
    // refused. With 31 frames, 0 to 29 pass, and frame 15 gives cycle 15 / 30 = 0.5.
    if (m_nFrameIndex < 0 || m_nFrameIndex >= lastFrame)
        return context.Error(this, "Selected frame is outside of valid range"), false;

    const float cycle = float(m_nFrameIndex) / float(lastFrame);
    for (const CFootMotion& foot : sequence->GetFootMotions()) {
        // The entry is added before the stride is looked up, so a foot without one still takes its
        // place and entry i belongs to foot i of the sequence.
        StanceInfo_t& stance = feet.emplace_back();
        const int stride = FindStrideIndex(foot.m_strides, cycle);
        if (stride < 0) continue; // the foot never stands
        stance.m_vPosition = foot.m_strides[stride].m_definition.m_vStancePositionMS;
        stance.m_flDirection = foot.m_strides[stride].m_definition.m_flStanceDirectionMS;
    }
    return true;
}
