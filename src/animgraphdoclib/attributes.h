#pragma once
// What only the graph editor asks of the classes of documents: see reflection/attributes.h.

#include "animgraph/attributes.h"

class IAnimGraphDoc_ParameterProvider;

namespace Attribute::AnimGraph {

using LimitOne = AttributeClass<"Attribute::AnimGraph::LimitOne">;                   // component: one for each graph
using NodeOnlyCondition = AttributeClass<"Attribute::AnimGraph::NodeOnlyCondition">; // not in component state machines
// Node: works only with such a component in the graph.
using RequireComponent = AttributeClass<"Attribute::AnimGraph::RequireComponent", const ClassInfo*>;

struct ExpressionKind {
    bool wholeExpression = false, comparisonOperand = false;
};
struct ParameterChoice {
    AnimParamType_t type = AnimParamType_t::ANIMPARAM_NONE; // none: any
    uint32_t filterFlags = 0;
    Getter<const IAnimGraphDoc_ParameterProvider*> provider = {}; // none: the graph's parameters
};

} // namespace Attribute::AnimGraph

namespace Attribute::UI::AnimGraph {

using EditExpression =
    AttributeClass<"Attribute::UI::AnimGraph::EditExpression", Attribute::AnimGraph::ExpressionKind, Edit>;
using EditModelData = AttributeClass<"Attribute::UI::AnimGraph::EditModelData", int, Edit>; // 0: a sequence
using EditParameter =
    AttributeClass<"Attribute::UI::AnimGraph::EditParameter", Attribute::AnimGraph::ParameterChoice, Edit>;
using EditRigidBodyWeightList =
    AttributeClass<"Attribute::UI::AnimGraph::EditRigidBodyWeightList", Reflection::NoValue, Edit>;

} // namespace Attribute::UI::AnimGraph

// For a class's `.reflect`, when it needs no more than this.
template <class Component> void ReflectRequiredComponent(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::RequireComponent(&Component::s_classInfo));
}
inline void ReflectLimitOne(Reflection::CTypeInfo& type) { type.AddAttribute(Attribute::AnimGraph::LimitOne()); }

// --- Comparisons in conditions --------------------------------------------------------------------------

#define COMPARISONS(ROW)                                                                                               \
    ROW(COMPARISON_EQUALS, 0, "==")                                                                                    \
    ROW(COMPARISON_NOT_EQUALS, 1, "!=")                                                                                \
    ROW(COMPARISON_GREATER, 2, ">")                                                                                    \
    ROW(COMPARISON_GREATER_OR_EQUAL, 3, ">=")                                                                          \
    ROW(COMPARISON_LESS, 4, "<")                                                                                       \
    ROW(COMPARISON_LESS_OR_EQUAL, 5, "<=")                                                                             \
    ROW(COMPARISON_COUNT, 6, nullptr, nullptr, true)
ENUM(Comparison_t, int32_t, COMPARISONS)

const char* GetComparisonString(Comparison_t comparison); // in expressions; "__UNKNOWN__" for any other value
