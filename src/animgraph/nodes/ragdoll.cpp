/*
 * Registers the node and its enum; its updates are the base class's.
 */
#include "animgraph/nodes/ragdoll.h"

ENUM_ROWS(RagdollPoseControl, RAGDOLL_POSE_CONTROLS)
UPDATE_NODE_CLASS(CRagdollUpdateNode, CUnaryUpdateNode)
