#include "animgraph/nodes/ragdoll.h"

ENUM_ROWS(RagdollPoseControl, RAGDOLL_POSE_CONTROLS)
REFLECTED_CLASS(CRagdollUpdateNode, CUnaryUpdateNode)
