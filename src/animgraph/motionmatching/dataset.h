#pragma once
// All motions that a motion matching node chooses from, in groups that scripts switch on and off.

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraph/motionmatching/searchdb.h"

// A motion with certain parameters. Without a graph there is none.
struct MotionClip {
    const CMotionGraph* m_pGraph = nullptr;
    const CMotionGraphConfig* m_pConfig = nullptr;

    explicit operator bool() const { return m_pGraph; }
    float GetDuration() const { return m_pConfig ? m_pConfig->m_flDuration : 0; }
    bool IsLooping() const { return m_pGraph && m_pGraph->m_bLoop; }
};

class CMotionGraphGroup {
public:
    FIELDS(CMotionGraphGroup)
    FIELD(CMotionSearchDB, m_searchDB)
    FIELD(CUtlVector<CSmartPtr<CMotionGraph>>, m_motionGraphs)
    FIELD(CUtlVector<CMotionGraphConfig>, m_motionGraphConfigs) // of all of them
    FIELD(CUtlVector<int32_t>, m_sampleToConfig)
    FIELD(AnimScriptHandle, m_hIsActiveScript) // 0: searches leave the group out; no script: they never do
    END_FIELDS

    int GetConfigOfSample(int sample) const { // -1 in damaged data
        const int config = m_sampleToConfig[sample];
        return m_motionGraphConfigs.IsValidIndex(config) && config <= 0xffff ? config : -1;
    }
};

class CMotionDataSet {
public:
    FIELDS(CMotionDataSet)
    FIELD(CUtlVector<CMotionGraphGroup>, m_groups)
    FIELD(int32_t, m_nDimensionCount) // how many features each sample has
    END_FIELDS

    const CMotionGraph* FindMotion(MotionIndex index) const;       // null when there is none
    const CMotionGraphConfig* FindConfig(ConfigIndex index) const; // null when there is none
    MotionClip FindClip(ConfigIndex index) const;
    // Whether a group can be searched, and what is found played: a file may hold anything.
    bool IsGroupValid(int group) const;
};
