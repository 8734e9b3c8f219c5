#pragma once
// Lists what constraints read and write.

#include "movieobjects/dag.h"
#include "movieobjects/rigconstraint.h"

// The node's own place within its parent; `parts` are RigTransformParts_t. Nothing without a node or a transform.
void AddTransformAttributes(const CDmeDag* dag, int parts, CUtlVector<CDmAttribute*>& attributes);
// All of the transforms above it.
void AddAncestorAttributes(const CDmeDag* dag, CUtlVector<CDmAttribute*>& attributes);

// As CDmeRigBaseConstraintOperator::ConvertUpVectorAxis says.
Vector TurnUpVector(const Vector& up, bool aboutZ);
