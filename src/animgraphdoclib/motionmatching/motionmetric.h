#pragma once
// What a motion matching node compares motions by. A metric measures a moment of a motion in one or more numbers; its
// evaluator says in the running game what these shall be.
//
//     class CAnimGraphDoc_CurrentVelocityMetric final : public CAnimGraphDoc_MotionMetric {
//     public:
//         FIELDS(CAnimGraphDoc_CurrentVelocityMetric)
//         END_FIELDS
//         int GetDimensionCount() const override { return 2; }
//         void ComputeFeatures(CMotionSampleContext& sample, float cycle, std::span<float> out) const override;
//     protected:
//         CMotionMetricEvaluator* MakeEvaluator(const MotionMetricSource& source) const override;
//     };
//     REFLECTED_CLASS(CAnimGraphDoc_CurrentVelocityMetric, CAnimGraphDoc_MotionMetric, .label = "Current Velocity
//     Metric",
//                     .flags = MOTION_METRIC_PRESENT)

#include "animgraphdoclib/documentobject.h"

#include <span>

class CAnimGraphDoc_CompileContext;
class CAnimGraphDoc_MotionMatchingNode;
class CModel;
class CMotionMetricEvaluator; // animgraph/motionmatching/metric.h
class CMotionSampleContext;

// What a metric is about: the flags of its class.
enum MotionMetricCategory : uint32_t {
    MOTION_METRIC_FUTURE,
    MOTION_METRIC_PRESENT,
    MOTION_METRIC_FILTER, // only keeps motions out, and adds nothing to their costs
};

struct MotionMetricSource {
    CAnimGraphDoc_CompileContext& context; // has a model
    const CAnimGraphDoc_MotionMatchingNode& node;
};

class CAnimGraphDoc_MotionMetric : public CAnimGraphDoc_Object {
public:
    FIELDS(CAnimGraphDoc_MotionMetric)
    FIELD(float, m_flWeight, 1, .hidden = true)
    END_FIELDS

    virtual CUtlString GetName() const;
    MotionMetricCategory GetCategory() const { return MotionMetricCategory(GetClassInfo().options.flags); }

    virtual int GetDimensionCount() const = 0;
    // Writes as many numbers. Called on several threads at once.
    virtual void ComputeFeatures(CMotionSampleContext& sample, float cycle, std::span<float> out) const = 0;
    CSmartPtr<CMotionMetricEvaluator> CreateEvaluator(const MotionMetricSource& source) const; // may be null

    // For metrics of former versions: moves their settings into the node's motions. True: the metric can go. The model
    // may be null.
    virtual bool ConvertDeprecated(const CAnimGraphDoc_MotionMatchingNode&, const CModel*) const { return false; }

protected:
    virtual CMotionMetricEvaluator* MakeEvaluator(const MotionMetricSource& source) const = 0;
};
