#pragma once
// The feet that metrics name, in the model.

#include "morv0/containers.h"
#include "morv0/strings.h"

class CModel;

// Which of several feet with the same name is meant. Metrics differ in that, and old graphs rely on it.
enum class SameFootName { First, Last };

// An index for each name; -1 for a foot that the model doesn't have.
CUtlVector<int32_t> FindFeet(const CModel& model, const CUtlVector<CUtlString>& names, SameFootName choice);
