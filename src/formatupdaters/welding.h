#pragma once

#include "mathlib/vector.h"

#include <cstdint>
#include <span>
#include <vector>

struct MergedPositions {
    std::vector<Vector> positions;
    std::vector<int32_t> newIndices; // where each of the old positions is now
};

// Positions closer than about 0.03 to an earlier one become that one. The others keep their order.
MergedPositions WeldPositions(std::span<const Vector> positions);
