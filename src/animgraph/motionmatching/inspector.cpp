/*
 * Answers what tools ask about a running motion matching node. The constructor wraps the node's
 * metrics once; the other answers are worked out at the time of the call, from the node's data set
 * and from its record in the update context. The getters for query, current and sample features
 * differ in the feature vector they start from, and share GetPart, which cuts out the numbers of
 * one metric.
 */
#include "animgraph/motionmatching/inspector.h"

#include "animgraph/updatecontext.h"

CLASS(IMotionMetricInstance, Reflection::Object)
REFLECTED_CLASS(CMotionMetricInstance, IMotionMetricInstance)
CLASS(IMotionMatchingAnimNodeInstance, void)
REFLECTED_CLASS(CMotionMatchingAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CMotionMatchingAnimNodeInstance, CAnimNodeInstanceBase, IMotionMatchingAnimNodeInstance))

CMotionMatchingAnimNodeInstance::CMotionMatchingAnimNodeInstance(const CAnimUpdateNodeBase& node,
                                                                 CAnimUpdateContext& context)
    : CAnimNodeInstanceBase(node, context) {
    // A missing metric still takes a place, so that an index means the same metric here as in the
    // node's m_metrics.
    for (const CSmartPtr<CMotionMetricEvaluator>& metric : Node().m_metrics)
        m_Metrics.push_back(metric ? new CMotionMetricInstance(metric) : nullptr);
}

int CMotionMatchingAnimNodeInstance::GetConfigCount(int group) const {
    const auto& groups = GetDataSet().m_groups;
    return groups.IsValidIndex(group) ? groups[group].m_motionGraphConfigs.Count() : 0;
}

ConfigIndex CMotionMatchingAnimNodeInstance::GetMotionFirstConfig(MotionIndex motion) const {
    const CMotionGraph* graph = GetDataSet().FindMotion(motion);
    return graph ? ConfigIndex{motion.m_nGroup, uint16_t(graph->m_nConfigStartIndex)} : ConfigIndex();
}

int CMotionMatchingAnimNodeInstance::GetMotionConfigCount(MotionIndex motion) const {
    const CMotionGraph* graph = GetDataSet().FindMotion(motion);
    return graph ? graph->m_nConfigCount : 0;
}

float CMotionMatchingAnimNodeInstance::GetSelectedSampleCycle() const {
    const CMotionGraphConfig* config = GetConfig(GetCurrentSelection());
    // The last sample lies at cycle 1, so 11 samples make 10 steps and sample 5 is at 0.5. A
    // single sample would divide by 0.
    return config && config->m_nSampleCount > 1 ? float(GetSelectedSample()) / float(config->m_nSampleCount - 1) : 0;
}

int CMotionMatchingAnimNodeInstance::GetCurrentSampleIndex() const {
    const CMotionGraphConfig* config = GetConfig(GetCurrentSelection());
    // The cast rounds down: with 11 samples, cycle 0.58 gives 5.8 and so sample 5, the one passed
    // last and not the nearest.
    return config ? int(float(config->m_nSampleCount - 1) * GetCycle()) : 0;
}

IMotionMetricInstance* CMotionMatchingAnimNodeInstance::GetMetricInstance(int metric) const {
    return metric >= 0 && size_t(metric) < m_Metrics.size() ? m_Metrics[metric].Get() : nullptr;
}

MotionFeatures CMotionMatchingAnimNodeInstance::GetWantedFeatures() const {
    return Node().GetWantedFeatures(*m_pContext, Node().GetCurrentFeatures(*m_pContext));
}

float CMotionMatchingAnimNodeInstance::GetSampleCost(ConfigIndex config, int sample) const {
    return Node().ComputeCost(Node().GetSampleFeatures(config, sample), GetWantedFeatures());
}

CUtlVector<float> CMotionMatchingAnimNodeInstance::GetPart(const MotionFeatures& features, int metric,
                                                           bool normalized) const {
    // CanSearch is false when a metric is missing or invalid, or when the metrics have more
    // numbers than a sample. The lines below rely on that: they use the evaluator without a null
    // test.
    if (!Node().CanSearch() || !Node().m_metrics.IsValidIndex(metric)) return {};
    const CMotionMetricEvaluator* evaluator = Node().m_metrics[metric].Get();
    // With metrics of 2, 3 and 4 numbers, metric 1 begins at feature 2 and takes 3.
    const FeatureView part =
        FeatureView(features).subspan(size_t(Node().GetFirstFeature(metric)), size_t(evaluator->GetDimensionCount()));
    // Denormalised, a metric whose weight is 0 or less shows only zeros.
    return normalized ? std::vector<float>(part.begin(), part.end()) : evaluator->DenormalizeValues(part);
}

CUtlVector<float> CMotionMatchingAnimNodeInstance::GetQueryFeatures(int metric, bool normalized) const {
    return GetPart(GetWantedFeatures(), metric, normalized);
}

CUtlVector<float> CMotionMatchingAnimNodeInstance::GetCurrentFeatures(int metric, bool normalized) const {
    return GetPart(Node().GetCurrentFeatures(*m_pContext), metric, normalized);
}

CUtlVector<float> CMotionMatchingAnimNodeInstance::GetSampleFeatures(int metric, ConfigIndex config, int sample,
                                                                     bool normalized) const {
    return GetPart(Node().GetSampleFeatures(config, sample), metric, normalized);
}
