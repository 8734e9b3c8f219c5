/*
 * Compiles the document's add node into the update node that lays an additive pose over a base
 * pose. The fields hold what a user can set; Compile carries the settings over and has the context
 * compile both inputs as children.
 */
#include "animgraph/nodes/add.h"

#include "nodehelpers.h"

// Adds a pose that is a difference to another.
class CAnimGraphDoc_AddNode final : public CAnimGraphDoc_Node {
public:
    // Unless a user changes it, the second child, which is the additive one, controls the timing.
    // The timing blend can be edited only while the children are synchronised, and is hidden
    // otherwise.
    FIELDS(CAnimGraphDoc_AddNode)
    NODE_INPUT(m_baseInput, "Base")
    NODE_INPUT(m_additiveInput, "Additive")
    FIELD(BinaryNodeTiming, m_timingBehavior, BinaryNodeTiming::UseChild2, .label = "Timing Control",
          .changed = CHANGED(2))
    FIELD(float, m_flTimingBlend, 0.5f, .label = "Timing Blend", .max = 1,
          .state = STATE(self.m_timingBehavior == BinaryNodeTiming::SyncChildren ? Editable : Hidden))
    FIELD(BinaryNodeChildOption, m_footMotionTiming, {}, .label = "Foot Motion Timing")
    FIELD(bool, m_bApplyToFootMotion, true, .label = "Add Foot Motion")
    FIELD(bool, m_bResetBase, true, .label = "Reset Base Child")
    FIELD(bool, m_bResetAdditive, true, .label = "Reset Additive Child")
    FIELD(bool, m_bApplyChannelsSeparately, true, .label = "Treat Translation Separately")
    FIELD(bool, m_bUseModelSpace, false, .label = "Use Model Space")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_AddNode, CAnimGraphDoc_Node, .label = "Add", .metadata = {{"Color", 0x87413bff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_AddNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    // Both inputs share this text, so the message alone doesn't tell which one is missing. The
    // node is made in either case.
    constexpr const char* missing = "Add node is missing a child.  Will use t-pose by default";
    CSmartPtr<CAddUpdateNode> node(new CAddUpdateNode);
    CopySettings(*this, *node);
    // The running node numbers its children where the document names them: base is 1 and additive
    // is 2. The reset flags and the children must follow the same order, or a flag would reset the
    // wrong child.
    node->m_bResetChild1 = m_bResetBase;
    node->m_bResetChild2 = m_bResetAdditive;
    node->m_pChild1 = context.CompileInput(m_baseInput, *this, missing);
    node->m_pChild2 = context.CompileInput(m_additiveInput, *this, missing);
    return node;
}
