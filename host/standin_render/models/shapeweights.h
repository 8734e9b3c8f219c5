#pragma once
// How far the shapes of a model go when its controls, such as "smile", are moved.

#include "modeldata/model.h"
#include "modeldata/morphset.h"

#include <map>

using ShapeWeights_t = std::map<CUtlString, float, NoCaseLess>; // by the shapes' names; others stay at rest

// The controls' values are in the order of the model's.
ShapeWeights_t GetShapeWeights(const CModel& model, const CMorphSetData& morphs, std::span<const float> controls);
