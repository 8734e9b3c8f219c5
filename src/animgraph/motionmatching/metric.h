#pragma once
// What motion matching compares motions by. Each metric measures something of a moment of a motion in one or more
// numbers, and says what these shall be for the character now.
//
//     class CCurrentVelocityMetricEvaluator final : public CMotionMetricEvaluator {
//     public:
//         FIELDS(CCurrentVelocityMetricEvaluator)
//         END_FIELDS
//         int CountValues() const override { return 2; }
//         bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
//     };
//
// The numbers of all metrics of a node, one after the other, are the features of a sample. They are stored normalised:
// relative to their mean, in standard deviations. All spans here are those of one metric.

#include "animgraph/motionmatching/selection.h"
#include "reflection/attributes.h"

namespace Attribute::MotionMatching {
// ComputeCurrentValue changes the features of the playing motion.
using UsesCustomCurrentValue = Reflection::AttributeClass<"Attribute::MotionMatching::UsesCustomCurrentValue">;
// InterpolateSamples does something else than to interpolate each number.
using UsesCustomSampleInterpolation =
    Reflection::AttributeClass<"Attribute::MotionMatching::UsesCustomSampleInterpolation">;
} // namespace Attribute::MotionMatching

// What something with that orientation sees of a vector in the world.
Vector RotateIntoFrame(Quaternion orientation, const Vector& vector);

struct MotionMetricInput {
    CAnimUpdateContext& context;
    const CMotionDataSet& dataSet;
    const MotionMatchingInstanceData& data;
};

class CMotionMetricEvaluator : public Reflection::Object, public CRefMT {
public:
    FIELDS(CMotionMetricEvaluator)
    FIELD(CUtlVector<float>, m_means) // of each number, over all samples
    FIELD(CUtlVector<float>, m_standardDeviations)
    FIELD(float, m_flWeight) // 0 or less: values count as 0 when they are denormalised
    FIELD(int32_t, m_nDimensionStartIndex, -1)
    END_FIELDS

    // For a new metric, when its members are set: makes room for its statistics.
    void SetUp(float weight);
    virtual int CountValues() const = 0;
    bool IsValid() const; // a file may hold anything

    CUtlString GetName() const { return GetClassInfo().options.label; }
    int GetDimensionCount() const { return m_means.Count(); }
    float NormalizeValue(int i, float value) const;
    float DenormalizeValue(int i, float value) const;
    std::vector<float> DenormalizeValues(FeatureView values) const;

    // Which values samples may have. The bounds come as -FLT_MAX and FLT_MAX.
    virtual void GetValueBounds(CAnimUpdateContext&, std::span<float> /*lower*/, std::span<float> /*upper*/) const {}
    // Whether a loop with these normalised values may go on when another motion could follow.
    virtual bool MayLoop(CAnimUpdateContext&, FeatureView) const { return true; }
    // Whether it asks where the character goes: without a path, it wants him to come to rest.
    virtual bool FollowsPath() const { return false; }
    // Normalised values between those of two samples.
    virtual void InterpolateSamples(std::span<float> out, float t, FeatureView a, FeatureView b) const;
    // What is wanted. False when the metric wants the motion to go on as it is.
    virtual bool ComputeQueryValue(const MotionMetricInput&, std::span<float> /*out*/) const { return false; }
    // What the playing motion has, from its normalised values. False when these hold.
    virtual bool ComputeCurrentValue(const MotionMetricInput&, std::span<float> /*values*/) const { return false; }
    // How a newly chosen motion has to turn to do what is wanted.
    virtual RotationCorrection_t ComputeCorrection(const MotionMetricInput&, FeatureView /*selected*/,
                                                   FeatureView /*query*/) const {
        return {};
    }

    // These give and take normalised values.
    bool ComputeNormalizedQueryValue(const MotionMetricInput& input, std::span<float> out) const;
    bool ComputeNormalizedCurrentValue(const MotionMetricInput& input, std::span<float> values) const;
    RotationCorrection_t ComputeCorrectionFromNormalized(const MotionMetricInput& input, FeatureView selected,
                                                         FeatureView query) const;

private:
    void Normalize(std::span<float> values) const;
};
