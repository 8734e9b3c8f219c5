#pragma once
// What the kinds of constraints share.

#include "movieobjects/dag.h"
#include "movieobjects/rigconstraint.h"

// As CDmeRigBaseConstraintOperator::ConvertUpVectorAxis says.
Vector TurnUpVector(const Vector& up, bool aboutZ);
