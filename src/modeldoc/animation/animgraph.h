#pragma once
// Models that an animation graph animates do without some kinds of nodes: the graph has its own.

#include "modeldoc/errorlist.h"
#include "modeldoc/node.h"

// In `.forcedTraits` of the types that a graph replaces.
inline constexpr uint8_t REPLACED_BY_ANIMGRAPH = MODELDOC_TRAIT_2;

// Whether the game wants to hear about such nodes, and the archetype of the model has no exception.
bool IsCheckedForAnimGraph(const CModelDoc* document);

// Warns about a node of such a type. `instead`: what a graph has for it.
void CheckAnimGraphReplacement(const CModelDocNode& node, const char* instead, CModelDocErrorList& errors);
