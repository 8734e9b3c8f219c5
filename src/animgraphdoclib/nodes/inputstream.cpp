/*
 * Compiles to a bare CInputStreamUpdateNode: the document's node declares no fields or inputs of
 * its own, so Compile has nothing to copy or check and leaves the context unused.
 */
#include "animgraph/nodes/inputstream.h"

#include "animgraphdoclib/node.h"

// Poses that the host hands in.
class CAnimGraphDoc_InputStreamNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_InputStreamNode)
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_InputStreamNode, CAnimGraphDoc_Node, .label = "Input Stream",
                .metadata = {{"Color", 0x9f00c7ff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_InputStreamNode::Compile(CAnimGraphDoc_CompileContext&) const {
    return CSmartPtr<CAnimUpdateNodeBase>(new CInputStreamUpdateNode);
}
