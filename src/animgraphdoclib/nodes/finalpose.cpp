/*
 * Compiles the end point of a graph into a CRootUpdateNode, whose one link is the index of the
 * compiled child. As a motion node builder it contributes nothing of its own.
 */
#include "animgraphdoclib/nodes/finalpose.h"

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraph/nodes/root.h"
#include "animgraphdoclib/compilecontext.h"

REFLECTED_CLASS(CAnimGraphDoc_RootNode, CAnimGraphDoc_Node, .label = "Final Pose",
                .bases = BASES(CAnimGraphDoc_RootNode, CAnimGraphDoc_Node, CAnimGraphDoc_MotionNodeBuilder),
                .metadata = {{"Color", 0x876e3bff}})

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_RootNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CRootUpdateNode> node(new CRootUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    return node;
}
// The answer does not depend on the context or the nodes, hence the unnamed parameters. Callers
// have to be ready for null.
CSmartPtr<CMotionNode> CAnimGraphDoc_RootNode::BuildMotionNode(CAnimGraphDoc_CompileContext&,
                                                               const CAnimGraphDoc_NodeManager&) const {
    return nullptr;
}
