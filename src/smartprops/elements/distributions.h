#pragma once
// Positions spread evenly between two radii around the origin.

#include "mathlib/quaternion.h"

#include <vector>

class CSmartPropRandomStream;

struct RadialDistribution_t {
    float radiusA = 0, radiusB = 0; // in any order
    float randomness = 0;           // how far positions stray from their regular place; 0 draws no random numbers
    int count = 0;
};
// On rings in the X-Y plane, which `plane` then turns.
std::vector<Vector> DistributeRegularInCircle(const RadialDistribution_t& distribution, const Quaternion& plane,
                                              CSmartPropRandomStream& stream);
// On rings of spherical shells.
std::vector<Vector> DistributeRegularInSphere(const RadialDistribution_t& distribution, CSmartPropRandomStream& stream);
