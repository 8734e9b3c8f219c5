#pragma once
// Nodes that may also stand in a motion graph, where they become motions to choose from instead of running nodes.

#include "animgraphdoclib/nodemanager.h"

class CMotionNode; // animgraph/motionmatching/motiongraph.h
class IAnimGraphDoc_ParameterProvider;

class CAnimGraphDoc_MotionNodeBuilder {
public:
    FIELDS(CAnimGraphDoc_MotionNodeBuilder)
    END_ROOT

    // Null when the node adds no motion. The node manager is the motion graph's.
    virtual CSmartPtr<CMotionNode> BuildMotionNode(CAnimGraphDoc_CompileContext& context,
                                                   const CAnimGraphDoc_NodeManager& nodes) const = 0;

    // The motion graph's parameters; null outside of one.
    const IAnimGraphDoc_ParameterProvider* GetParameterProvider() const { return m_pParameterProvider; }
    void SetParameterProvider(const IAnimGraphDoc_ParameterProvider* provider) { m_pParameterProvider = provider; }

protected:
    ~CAnimGraphDoc_MotionNodeBuilder() = default;

private:
    const IAnimGraphDoc_ParameterProvider* m_pParameterProvider = nullptr;
};
