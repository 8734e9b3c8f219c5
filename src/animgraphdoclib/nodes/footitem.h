#pragma once
// Feet in the settings of nodes that move them: the model says where they are, and which leg they are on.

#include "animgraph/poses/footplacement.h"
#include "nodehelpers.h"

struct FootItem_t { // an element of a node's list
    const CUtlString& m_FootName;
    const CUtlString& m_TargetBoneName;
    const CUtlString& m_IKChainName; // may be empty
    float m_flMaxRotationLeft;
    float m_flMaxRotationRight;
};

// What the model lacks stays -1. Missing bones and chains are reported; a missing foot is up to the caller.
FootFixedData_t CompileFoot(const FootItem_t& item, const CAnimGraphDoc_Node& node,
                            CAnimGraphDoc_CompileContext& context);
