/*
 * Creates a metric's evaluator in two steps: the subclass makes the object and may return null,
 * then the shared code hands it the weight, which is 0 for filters.
 */
#include "animgraphdoclib/motionmatching/motionmetric.h"

#include "animgraph/motionmatching/metric.h"

REFLECTED_CLASS(CAnimGraphDoc_MotionMetric, Reflection::Object, KEEPS_STORED_FORM(CAnimGraphDoc_MotionMetric))

CUtlString CAnimGraphDoc_MotionMetric::GetName() const { return GetTypeInfo().GetFriendlyName(); }

CSmartPtr<CMotionMetricEvaluator> CAnimGraphDoc_MotionMetric::CreateEvaluator(const MotionMetricSource& source) const {
    CSmartPtr<CMotionMetricEvaluator> evaluator(MakeEvaluator(source));
    if (evaluator) evaluator->SetUp(GetCategory() == MOTION_METRIC_FILTER ? 0 : m_flWeight);
    return evaluator;
}
