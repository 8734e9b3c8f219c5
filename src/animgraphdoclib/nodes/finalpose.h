#pragma once
// What a graph comes down to: the pose of the node that is connected here.

#include "animgraphdoclib/motion/motionnodebuilder.h"

class CAnimGraphDoc_RootNode final : public CAnimGraphDoc_Node, public CAnimGraphDoc_MotionNodeBuilder {
public:
    FIELDS(CAnimGraphDoc_RootNode)
    NODE_INPUT(m_inputConnection, "In")
    END_FIELDS

    int GetOutputCount() const override { return 0; }
    AnimNodeOutputID GetOutputID(int) const override { return {}; }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
    // Null: a motion graph begins with the node that is connected.
    CSmartPtr<CMotionNode> BuildMotionNode(CAnimGraphDoc_CompileContext& context,
                                           const CAnimGraphDoc_NodeManager& nodes) const override;
};
