#pragma once
// For tools that show why a motion matching node has chosen what it plays.

#include "animgraph/motionmatching/matchingnode.h"
#include "animgraph/nodeinstance.h"

class CMotionMetricInstance final : public IMotionMetricInstance, public CRefMT {
public:
    explicit CMotionMetricInstance(CSmartPtr<const CMotionMetricEvaluator> metric)
        : m_pMetric(std::move(metric)), m_Name(m_pMetric->GetName()) {}
    FIELDS(CMotionMetricInstance)
    END_FIELDS
    const CUtlString& GetName() const override { return m_Name; }
    int GetDimensionCount() const override { return m_pMetric->GetDimensionCount(); }
    float GetWeight() const override { return m_pMetric->m_flWeight; }
    float GetMean(int dimension) const override { return Get(m_pMetric->m_means, dimension); }
    float GetStandardDeviation(int dimension) const override { return Get(m_pMetric->m_standardDeviations, dimension); }

private:
    static float Get(const CUtlVector<float>& values, int i) { return values.IsValidIndex(i) ? values[i] : 0; }

    CSmartPtr<const CMotionMetricEvaluator> m_pMetric; // tools may keep this longer than the graph runs
    CUtlString m_Name;
};

// Groups, configurations and metrics that don't exist have no samples and no features.
class CMotionMatchingAnimNodeInstance final : public CAnimNodeInstanceBase, public IMotionMatchingAnimNodeInstance {
public:
    CMotionMatchingAnimNodeInstance(const CAnimUpdateNodeBase& node, CAnimUpdateContext& context);
    FIELDS(CMotionMatchingAnimNodeInstance)
    END_FIELDS

    int GetGroupCount() const override { return GetDataSet().m_groups.Count(); }
    int GetConfigCount(int group) const override;
    const CMotionGraphConfig* GetConfig(ConfigIndex config) const override { return GetDataSet().FindConfig(config); }
    ConfigIndex GetMotionFirstConfig(MotionIndex motion) const override;
    int GetMotionConfigCount(MotionIndex motion) const override;
    bool IsGroupActive(int group) const override { return Node().IsGroupActive(*m_pContext, group); }

    // What plays: the sample that was found, and the one that it has got to.
    ConfigIndex GetCurrentSelection() const override { return GetSelection().m_nConfigIndex.Get(); }
    int GetSelectedSample() const override { return GetSelection().m_nSample; }
    float GetSelectedSampleCycle() const override;
    int GetCurrentSampleIndex() const override;

    int GetMetricCount() const override { return Node().m_metrics.Count(); }
    IMotionMetricInstance* GetMetricInstance(int metric) const override; // null when there is none
    float GetSampleCost(ConfigIndex config, int sample) const override;
    CUtlVector<float> GetQueryFeatures(int metric, bool normalized) const override; // what is wanted
    CUtlVector<float> GetCurrentFeatures(int metric, bool normalized) const override;
    CUtlVector<float> GetSampleFeatures(int metric, ConfigIndex config, int sample, bool normalized) const override;

private:
    std::vector<CSmartPtr<CMotionMetricInstance>> m_Metrics; // null for what a damaged file lacks
    const CMotionMatchingUpdateNode& Node() const { return static_cast<const CMotionMatchingUpdateNode&>(m_Node); }
    const CMotionDataSet& GetDataSet() const { return Node().m_dataSet; }
    const MotionSelection& GetSelection() const { return Node().GetData(*m_pContext).m_currentSelection; }
    MotionFeatures GetWantedFeatures() const;
    CUtlVector<float> GetPart(const MotionFeatures& features, int metric, bool normalized) const;
};
