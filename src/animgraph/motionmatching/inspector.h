#pragma once
// For tools that show why a motion matching node has chosen what it plays.

#include "animgraph/motionmatching/matchingnode.h"
#include "animgraph/nodeinstance.h"

// Groups, configurations and metrics that don't exist have no samples and no features.
class CMotionMatchingAnimNodeInstance final : public CAnimNodeInstanceBase {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CMotionMatchingAnimNodeInstance)
    END_FIELDS

    int GetGroupCount() const { return GetDataSet().m_groups.Count(); }
    int GetConfigCount(int group) const;
    const CMotionGraphConfig* GetConfig(ConfigIndex config) const { return GetDataSet().FindConfig(config); }
    ConfigIndex GetMotionFirstConfig(MotionIndex motion) const;
    int GetMotionConfigCount(MotionIndex motion) const;
    bool IsGroupActive(int group) const { return Node().IsGroupActive(*m_pContext, group); }

    // What plays: the sample that was found, and the one that it has got to.
    ConfigIndex GetCurrentSelection() const { return GetSelection().m_nConfigIndex.Get(); }
    int GetSelectedSample() const { return GetSelection().m_nSample; }
    float GetSelectedSampleCycle() const;
    int GetCurrentSampleIndex() const;

    int GetMetricCount() const { return Node().m_metrics.Count(); }
    const CMotionMetricEvaluator* GetMetric(int index) const; // null when there is none
    float GetSampleCost(ConfigIndex config, int sample) const;
    CUtlVector<float> GetQueryFeatures(int metric, bool normalized) const; // what is wanted
    CUtlVector<float> GetCurrentFeatures(int metric, bool normalized) const;
    CUtlVector<float> GetSampleFeatures(int metric, ConfigIndex config, int sample, bool normalized) const;

private:
    const CMotionMatchingUpdateNode& Node() const { return static_cast<const CMotionMatchingUpdateNode&>(m_Node); }
    const CMotionDataSet& GetDataSet() const { return Node().m_dataSet; }
    const MotionSelection& GetSelection() const { return Node().GetData(*m_pContext).m_currentSelection; }
    MotionFeatures GetWantedFeatures() const;
    CUtlVector<float> GetPart(const MotionFeatures& features, int metric, bool normalized) const;
};
