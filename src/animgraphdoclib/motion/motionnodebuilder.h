#pragma once
// Nodes that may also stand in a motion graph, where they become motions to choose from instead of running nodes.

#include "animgraphdoclib/nodemanager.h"
#include "animgraphdoclib/parametermanager.h"

class CMotionNode; // animgraph/motionmatching/motiongraph.h

class CAnimGraphDoc_MotionNodeBuilder {
public:
    FIELDS(CAnimGraphDoc_MotionNodeBuilder)
    END_ROOT

    // Null when the node adds no motion. The node manager is the motion graph's.
    virtual CSmartPtr<CMotionNode> BuildMotionNode(CAnimGraphDoc_CompileContext& context,
                                                   const CAnimGraphDoc_NodeManager& nodes) const = 0;

    // The motion graph's parameters; null outside of one.
    const IAnimGraphDoc_ParameterProvider* GetParameterProvider() const { return m_pParamProvider.Get(); }
    void SetParamProvider(const IAnimGraphDoc_ParameterProvider* provider) { m_pParamProvider.Set(provider); }

protected:
    ~CAnimGraphDoc_MotionNodeBuilder() = default;

private:
    AnimGraphDocPointerUp<const IAnimGraphDoc_ParameterProvider> m_pParamProvider;
};
