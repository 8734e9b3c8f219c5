#pragma once
// Blends between examples that are given for some points in space, by radial basis functions: at the point of an
// example its weight is 1 and that of all others 0.

#include "mathlib/vector.h"

#include <span>
#include <vector>

// How the influence of an example changes with the distance, by number. Unknown types have a name too.
int GetRbfTypeCount();
const char* GetRbfTypeName(int type);

class CRbfInterpolator {
public:
    CRbfInterpolator() = default; // without examples
    // The first three types have a falloff, a distance above 0.
    CRbfInterpolator(std::vector<Vector> examples, int type, float falloff);

    // A weight for each example. False when there are none, or when they can't be told apart.
    bool ComputeWeights(const Vector& point, std::span<float> weights) const;

private:
    double ComputeInfluence(const Vector& a, const Vector& b) const;

    std::vector<Vector> m_Examples;
    int m_nType = 0;
    float m_flFalloff = 1;
    std::vector<double> m_Solution; // a row for each weight, a column for the influence of each example
};
