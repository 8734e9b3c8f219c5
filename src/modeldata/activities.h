#pragma once
// Picks the animation that a model plays for an activity, and gives the events in animations their numbers.
//
// Several sequences may show one activity. Modifiers ("injured") tell them apart: a sequence is only played when all of
// its modifiers are asked for.

#include "modeldata/sequence.h"

#include <map>
#include <string_view>

// By the names of modifiers. One that isn't listed counts 10.
using ActivityModifierWeights_t = std::map<CUtlString, int>;
// Of scripts/activity_modifier_weights.txt, which a mod may have.
ActivityModifierWeights_t LoadActivityModifierWeights();
const ActivityModifierWeights_t& GetActivityModifierWeights(); // loaded once

// The sequences whose modifiers weigh the most. Of several, one is drawn at random by their own weights. -1 when there
// is none.
int SelectWeightedSequence(const CModel& model, int activity, std::span<const CUtlString> modifiers,
                           const ActivityModifierWeights_t& weights = GetActivityModifierWeights());

// Events that the host doesn't know yet are registered with it. Without an animation system their numbers are -1.
inline constexpr int kUnknownEventType = 17;
void ResolveSequenceEvents(std::span<SequenceEvent_t> events);
