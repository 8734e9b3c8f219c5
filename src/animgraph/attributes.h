#pragma once
// What only the editors of animation graphs ask of types and members.

#include "animgraph/parameters/variant.h"
#include "reflection/attributes.h"

class CAnimParameterBase;

namespace Attribute::AnimGraph {
// The type of the values that a class of parameters has.
using ParamType = Reflection::AttributeClass<"Attribute::AnimGraph::ParamType", AnimParamType_t>;
// The class gives a recorded graph its inputs again.
using ReplayInputProvider = Reflection::AttributeClass<"Attribute::AnimGraph::ReplayInputProvider">;
// Objects of the class are edited in the general property sheet.
using UseReflectionEditor = Reflection::AttributeClass<"Attribute::AnimGraph::UseReflectionEditor">;
} // namespace Attribute::AnimGraph

namespace Attribute::UI::AnimGraph {
// The member is a CAnimVariant, edited as a value of the parameter that its owner names.
using EditParameterValue = Reflection::AttributeClass<"Attribute::UI::AnimGraph::EditParameterValue",
                                                      Attribute::Getter<const CAnimParameterBase*>, Edit>;
} // namespace Attribute::UI::AnimGraph
