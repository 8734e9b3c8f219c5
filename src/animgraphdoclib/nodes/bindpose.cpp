/*
 * Compiles to a new CBindPoseUpdateNode. The node has no fields or inputs of its own, so there is
 * nothing to copy or look up, and the compile context goes unused.
 */
#include "animgraph/nodes/bindpose.h"

#include "animgraphdoclib/node.h"

// The pose that the model was made in.
class CAnimGraphDoc_BindPoseNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_BindPoseNode)
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_BindPoseNode, CAnimGraphDoc_Node, .label = "Bind Pose",
                .metadata = {{"Color", 0x511689ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_BindPoseNode::Compile(CAnimGraphDoc_CompileContext&) const {
    return CSmartPtr<CAnimUpdateNodeBase>(new CBindPoseUpdateNode);
}
