/*
 * Looks up motions, configs and clips by group and index, and checks that a group's search
 * database agrees with its configs. Lookups answer null or an empty clip for an index that doesn't
 * exist.
 */
#include "animgraph/motionmatching/dataset.h"

#include <algorithm>

CLASS(CMotionGraphGroup, void)
CLASS(CMotionDataSet, void)

const CMotionGraph* CMotionDataSet::FindMotion(MotionIndex index) const {
    if (!m_groups.IsValidIndex(index.m_nGroup)) return nullptr;
    const auto& graphs = m_groups[index.m_nGroup].m_motionGraphs;
    return graphs.IsValidIndex(index.m_nMotion) ? graphs[index.m_nMotion].Get() : nullptr;
}

const CMotionGraphConfig* CMotionDataSet::FindConfig(ConfigIndex index) const {
    if (!m_groups.IsValidIndex(index.m_nGroup)) return nullptr;
    const auto& configs = m_groups[index.m_nGroup].m_motionGraphConfigs;
    return configs.IsValidIndex(index.m_nConfig) ? &configs[index.m_nConfig] : nullptr;
}

MotionClip CMotionDataSet::FindClip(ConfigIndex index) const {
    const CMotionGraphConfig* config = FindConfig(index);
    // A config names its motion by a full index, so the motion is looked up anew and may be
    // missing even though the config exists.
    const CMotionGraph* graph = config ? FindMotion(config->m_nMotionIndex) : nullptr;
    return graph ? MotionClip{graph, config} : MotionClip();
}

// The group itself must exist; only its contents are checked.
bool CMotionDataSet::IsGroupValid(int index) const {
    const CMotionGraphGroup& group = m_groups[index];
    const int samples = group.m_searchDB.m_codeIndices.Count();
    if (!group.m_searchDB.IsValid(m_nDimensionCount) || group.m_sampleToConfig.Count() < samples) return false;
    for (int sample = 0; sample < samples; ++sample) {
        const int config = group.GetConfigOfSample(sample);
        const MotionClip clip = config < 0 ? MotionClip() : FindClip({uint16_t(index), uint16_t(config)});
        if (!clip) return false;
        const int first = clip.m_pConfig->m_nSampleStart, count = clip.m_pConfig->m_nSampleCount;
        // The config's range must contain the sample and end within the database. Start 10 and
        // count 5 cover samples 10 to 14. Subtracting, rather than adding start and count, avoids
        // overflow.
        if (first < 0 || sample < first || sample - first >= count || count > samples - first) return false;
    }
    return true;
}
