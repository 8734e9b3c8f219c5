/*
 * Builds a node with two children, the base and the pose to subtract from it. Compile copies the
 * settings first, then fills in by hand the fields that the two classes name differently. A
 * missing input does not end the compile: CompileInput gets the message to report, and the node is
 * returned all the same.
 */
#include "animgraph/nodes/subtract.h"

#include "nodehelpers.h"

// Takes one pose away from another, which leaves what an Add node can put onto a third.
class CAnimGraphDoc_SubtractNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_SubtractNode)
    NODE_INPUT(m_baseInputConnection, "Base")
    NODE_INPUT(m_subtractInputConnection, "Subtract")
    FIELD(BinaryNodeTiming, m_timingBehavior, {}, .label = "Timing Control", .changed = CHANGED(2))
    FIELD(float, m_flTimingBlend, 0.5f, .label = "Timing Blend", .max = 1,
          .state = STATE(self.m_timingBehavior == BinaryNodeTiming::SyncChildren ? Editable : Hidden))
    FIELD(BinaryNodeChildOption, m_footMotionTiming, {}, .label = "Foot Motion Timing")
    FIELD(bool, m_bApplyToFootMotion, true, .label = "Subtract Foot Motion")
    FIELD(bool, m_bResetBase, true, .label = "Reset Base Child")
    FIELD(bool, m_bResetSubtract, true, .label = "Reset Subtracted Child")
    FIELD(bool, m_bApplyChannelsSeparately, true, .label = "Treat Translation Separately")
    FIELD(bool, m_bUseModelSpace, false, .label = "Use Model Space")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_SubtractNode, CAnimGraphDoc_Node, .label = "Subtract",
                .metadata = {{"Color", 0x87413bff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SubtractNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    static constexpr char kMissing[] = "Subtract node is missing a child.  Will use t-pose by default";
    CSmartPtr<CSubtractUpdateNode> node(new CSubtractUpdateNode);
    CopySettings(*this, *node);
    // The runtime class knows its children by number: 1 is the base and 2 is what gets subtracted.
    // The reset flags must follow the same order as the children below, or each flag would act on
    // the other input.
    node->m_bResetChild1 = m_bResetBase;
    node->m_bResetChild2 = m_bResetSubtract;
    node->m_pChild1 = context.CompileInput(m_baseInputConnection, *this, kMissing);
    node->m_pChild2 = context.CompileInput(m_subtractInputConnection, *this, kMissing);
    return node;
}
