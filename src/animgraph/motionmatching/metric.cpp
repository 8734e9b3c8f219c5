/*
 * Converts between the real values of a metric and the normalised ones that are stored and
 * compared. Derived metrics compute real values in their virtual methods, and the methods with
 * "Normalized" in their names wrap these, so that callers deal in normalised values only. The
 * statistics have to match CountValues, which IsValid checks, as the conversions index them
 * without a test.
 */
#include "animgraph/motionmatching/metric.h"

#include <cmath>

REFLECTED_CLASS(CMotionMetricEvaluator, Reflection::Object)

void CMotionMetricEvaluator::SetUp(float weight) {
    m_flWeight = weight;
    // With mean 0 and deviation 1, normalising changes nothing until real statistics are filled
    // in.
    m_means.assign(size_t(CountValues()), 0);
    m_standardDeviations.assign(size_t(CountValues()), 1);
}

bool CMotionMetricEvaluator::IsValid() const {
    return m_means.Count() == CountValues() && m_standardDeviations.Count() == CountValues();
}

Vector RotateIntoFrame(Quaternion orientation, const Vector& vector) {
    // The conjugate below is the inverse only at unit length. Seen from a frame turned by 90
    // degrees about z, (1, 0, 0) becomes (0, -1, 0).
    QuaternionNormalize(orientation);
    return QuaternionRotate({-orientation.x, -orientation.y, -orientation.z, orientation.w}, vector);
}

float CMotionMetricEvaluator::NormalizeValue(int i, float value) const {
    const float deviation = m_standardDeviations[i];
    // With mean 5 and deviation 2, 7 becomes 1. A number that hardly varies becomes 0, which
    // avoids dividing by almost nothing.
    return std::abs(deviation) > 0.001f ? (value - m_means[i]) / deviation : 0;
}

float CMotionMetricEvaluator::DenormalizeValue(int i, float value) const {
    // The way back: 1 * 2 + 5 = 7.
    return m_flWeight > 0 ? value * m_standardDeviations[i] + m_means[i] : 0;
}

std::vector<float> CMotionMetricEvaluator::DenormalizeValues(FeatureView values) const {
    std::vector<float> result(values.begin(), values.end());
    for (int i = 0; i < int(result.size()); ++i) result[i] = DenormalizeValue(i, result[i]);
    return result;
}

void CMotionMetricEvaluator::Normalize(std::span<float> values) const {
    for (int i = 0; i < int(values.size()); ++i) values[i] = NormalizeValue(i, values[i]);
}

void CMotionMetricEvaluator::InterpolateSamples(std::span<float> out, float t, FeatureView a, FeatureView b) const {
    // Both samples need at least as many numbers as out; t = 0.25 between 2 and 4 gives 2.5.
    for (size_t i = 0; i < out.size(); ++i) out[i] = a[i] + (b[i] - a[i]) * t;
}

bool CMotionMetricEvaluator::ComputeNormalizedQueryValue(const MotionMetricInput& input, std::span<float> out) const {
    if (!ComputeQueryValue(input, out)) return false;
    Normalize(out);
    return true;
}

bool CMotionMetricEvaluator::ComputeNormalizedCurrentValue(const MotionMetricInput& input,
                                                           std::span<float> values) const {
    // On false the values are still the normalised ones that came in, and normalising them again
    // would spoil them.
    if (!ComputeCurrentValue(input, values)) return false;
    Normalize(values);
    return true;
}

RotationCorrection_t CMotionMetricEvaluator::ComputeCorrectionFromNormalized(const MotionMetricInput& input,
                                                                             FeatureView selected,
                                                                             FeatureView query) const {
    // The temporary vectors live until ComputeCorrection returns, so an override mustn't keep its
    // spans.
    return ComputeCorrection(input, DenormalizeValues(selected), DenormalizeValues(query));
}
