#pragma once

#include "mathlib/vector.h"

// Lays the square from 0 to 1 around the unit sphere so that equal areas stay equal: evenly spread points give evenly
// spread directions. Its middle looks up, and its corners meet below.
Vector SquareToSphereEqualArea(float u, float v);
