#pragma once
// Computes expressions over typed values.
//
// An operator or function is chosen by the types of its operands. Where none fits exactly, ints count as floats. Both
// operands of && and || are always computed.

#include "genericexpr/syntaxtree.h"
#include "pulse/valuetype.h"

#include <span>

struct PulseTypedValue_t {
    CPulseValueFullType type;
    KeyValues3 value;
};

// The variables of the expression are the inputs, in the order in which they first appear. False, with the reason, when
// there is no value, as for a division by 0.
bool EvaluatePulseExpression(const CGenericExprPart& expression, std::span<const PulseTypedValue_t> inputs,
                             PulseTypedValue_t& result, CUtlString* error);
