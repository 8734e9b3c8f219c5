/*
 * Finds blend weights by solving a linear system once and reusing the result for each query. The
 * constructor computes the influence of the examples on one another and keeps the inverse of that
 * matrix in m_Solution, which ComputeWeights multiplies by the influences at a point. An empty
 * m_Solution means that there is no solution, and makes ComputeWeights fail.
 */
#include "modeldata/rbfinterpolator.h"

#include "modeldata/constraintmath.h"

#include <Eigen/LU>
#include <numeric>

namespace {

// Of the distance, and of the same in falloff distances.
struct RbfType {
    const char* name;
    double (*kernel)(double distance, double scaled);
};

// The index of a row is the type number that constraints keep, so moving a row changes how they
// blend. Thin Plate tests r because 0 times log(0) would be NaN.
constexpr RbfType kTypes[] = {
    {"Multi Quadratic", [](double, double r) { return std::sqrt(r * r + 1); }},
    {"Inverse Multi Quadratic", [](double, double r) { return 1 / std::sqrt(r * r + 1); }},
    {"Gaussian", [](double, double r) { return std::exp(-r * r); }},
    {"Linear", [](double r, double) { return r; }},
    {"Cubic", [](double r, double) { return r * r * r; }},
    {"Quintic", [](double r, double) { return r * r * r * r * r; }},
    {"Thin Plate", [](double r, double) { return r > 0 ? r * r * std::log(r) : 0; }},
};

} // namespace

int GetRbfTypeCount() { return int(std::size(kTypes)); }
const char* GetRbfTypeName(int type) {
    return type >= 0 && type < GetRbfTypeCount() ? kTypes[type].name : "<INVALID_RBF_TYPE>";
}

double CRbfInterpolator::ComputeInfluence(const Vector& a, const Vector& b) const {
    const double distance = (a - b).Length();
    return kTypes[m_nType].kernel(distance, distance / m_flFalloff);
}

CRbfInterpolator::CRbfInterpolator(std::vector<Vector> examples, int type, float falloff)
    : m_Examples(std::move(examples)), m_nType(type), m_flFalloff(falloff) {
    const int count = int(m_Examples.size());
    if (count == 0) return;
    Eigen::MatrixXd influence(count, count);
    for (int i = 0; i < count; ++i)
        for (int j = 0; j <= i; ++j) {
            // Two examples at one point give two equal rows, and such a matrix has no inverse.
            if (i != j && m_Examples[i] == m_Examples[j]) return;
            influence(i, j) = influence(j, i) = ComputeInfluence(m_Examples[i], m_Examples[j]);
        }
    const Eigen::PartialPivLU<Eigen::MatrixXd> factors(influence);
    // This factorization doesn't report a singular matrix by itself; a pivot of 0 does, and
    // infinite or NaN influences show up here too.
    const auto pivots = factors.matrixLU().diagonal().array();
    if (!pivots.isFinite().all() || (pivots == 0).any()) return;
    m_Solution.resize(size_t(count) * count);
    Eigen::Map<Eigen::MatrixXd>(m_Solution.data(), count, count) = factors.inverse(); // equal to its transpose
}

bool CRbfInterpolator::ComputeWeights(const Vector& point, std::span<float> weights) const {
    const size_t count = m_Examples.size();
    if (m_Solution.empty() || weights.size() != count) return false;
    Scratch scratch;
    auto influence = scratch.Array<double>(count);
    for (size_t i = 0; i < count; ++i) influence[i] = ComputeInfluence(point, m_Examples[i]);
    // With two examples at distance 1 and the Linear type, the inverse swaps the influences: a
    // quarter of the way from the first they are 0.25 and 0.75, so the weights are 0.75 and 0.25.
    for (size_t row = 0; row < count; ++row)
        weights[row] = float(std::inner_product(influence.begin(), influence.end(), &m_Solution[row * count], 0.0));
    return true;
}
