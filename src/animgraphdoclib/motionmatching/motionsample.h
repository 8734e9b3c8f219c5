#pragma once
// Asks a motion, while a graph is compiled, what a character does at any point of it. Metrics make their numbers of
// that.
//
// Cycles run from 0 to 1; for motions that loop they may go on.

#include "animgraph/motionmatching/motiongraph.h"
#include "animgraph/poserecipe.h"

inline constexpr float kMaxMotionSamples = 1 << 20; // ten hours; a damaged animation may claim to be longer

// How far a motion takes the root, along its way.
class CSequenceDistanceHelper {
public:
    CSequenceDistanceHelper() = default;
    CSequenceDistanceHelper(const CMotionGraph& graph, const CMotionGraphConfig& config, const CModel& model);

    // Below 0 it goes back. A motion that doesn't loop ends at 0 and 1; one that stays in place never leaves `cycle`.
    float GetCycleAtDistance(float cycle, float distance, bool loop) const;
    float GetDistanceBetweenCycles(float from, float to) const; // below 0 when `to` comes first
    int GetSampleCount() const { return int(m_Distances.size()); }

private:
    float GetInterval(int end) const;
    float GetDistanceTo(float cycle) const; // from 0 on

    std::vector<float> m_Distances; // from the sample before; empty when the motion stays in place
};

// Each thread has its own.
class CMotionSampleContext {
public:
    explicit CMotionSampleContext(const CModel& model);
    // Both have to stay until the next motion is set.
    void SetMotion(const CMotionGraph& graph, const CMotionGraphConfig& config);

    CRootMotion GetRootMotion(float fromCycle, float toCycle) const;
    CFootMotionArray SampleFootMotion(float cycle) const; // as many feet as the model has, but no more than eight
    CSmartPtr<CAnimPose> SamplePose(float cycle);         // the bind pose when the motion has none
    const CSequenceDistanceHelper& GetDistanceHelper() const { return m_Distances; }

    const CModel& GetModel() const { return m_Model; }
    const CAnimSkeleton& GetSkeleton() const { return *m_pSkeleton; }
    float GetDuration() const { return m_pConfig->m_flDuration; } // seconds
    bool IsLooping() const { return m_pGraph->m_bLoop; }

private:
    const CModel& m_Model;
    CSmartPtr<CAnimSkeleton> m_pSkeleton;
    CPoseUpdateResources m_Resources;
    CPoseRecipe m_Recipe;
    const CMotionGraph* m_pGraph = nullptr;
    const CMotionGraphConfig* m_pConfig = nullptr;
    CSequenceDistanceHelper m_Distances;
};
