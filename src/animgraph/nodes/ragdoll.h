#pragma once
// Changes nothing in the graph, and tells the ragdoll component how to treat the body while the child plays.

#include "animgraph/updatenode.h"

#define RAGDOLL_POSE_CONTROLS(ROW) ROW(Absolute, 0) ROW(Relative, 1)
ENUM(RagdollPoseControl, int32_t, RAGDOLL_POSE_CONTROLS)

class CRagdollUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CRagdollUpdateNode)
    FIELD(int32_t, m_nWeightListIndex, -1) // of the component
    FIELD(RagdollPoseControl, m_poseControlMethod)
    END_FIELDS
};
