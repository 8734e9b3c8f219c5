#pragma once
// Plays what fits best: every so often it looks, in all motions that it has, for the moment that is most like what the
// character does and should do next, and goes on from there.

#include "animgraph/motionmatching/metric.h"
#include "animgraph/movement/damping.h"
#include "animgraph/updatecontext.h"

struct MotionGraphSampleContext;

class CMotionMatchingUpdateNode final : public CLeafUpdateNode {
public:
    FIELDS(CMotionMatchingUpdateNode)
    FIELD(CMotionDataSet, m_dataSet)
    FIELD(CUtlVector<CSmartPtr<CMotionMetricEvaluator>>, m_metrics)
    FIELD(CUtlVector<float>, m_weights) // of each feature
    // When to search
    FIELD(bool, m_bSearchEveryTick)
    FIELD(float, m_flSearchInterval, 0.1f)
    FIELD(bool, m_bSearchWhenClipEnds, true)
    FIELD(bool, m_bSearchWhenGoalChanges, true)
    FIELD(CBlendCurve, m_blendCurve)
    FIELD(float, m_flSampleRate, 0.1f) // seconds from sample to sample; 0: nothing is ever searched
    FIELD(float, m_flBlendTime, 0.3f)
    FIELD(bool, m_bLockClipWhenWaning)
    // When to switch to what was found
    FIELD(float, m_flSelectionThreshold)           // how much better it has to be
    FIELD(float, m_flReselectionTimeWindow, 0.3f)  // how far from now it has to be in the same motion
    FIELD(bool, m_bEnableRotationCorrection, true) // the new motion turns more or less, to face as is wanted
    FIELD(bool, m_bGoalAssist)                     // leaves a motion that ends before the goal
    FIELD(float, m_flGoalAssistDistance)
    FIELD(float, m_flGoalAssistTolerance)
    // Near the goal, the motion gets longer or shorter, so that it ends there
    FIELD(CAnimInputDamping, m_distanceScale_Damping)
    FIELD(float, m_flDistanceScale_OuterRadius)
    FIELD(float, m_flDistanceScale_InnerRadius)
    FIELD(float, m_flDistanceScale_MaxScale)
    FIELD(float, m_flDistanceScale_MinScale)
    FIELD(bool, m_bEnableDistanceScaling)
    END_FIELDS

    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    const MotionMatchingInstanceData& GetData(CAnimUpdateContext& context) const { return context.Get(m_data); }
    bool IsGroupActive(CAnimUpdateContext& context, int group) const; // in the last search; false for one too many

    bool CanSearch() const { return m_bCanSearch; } // false when its data doesn't fit together

    // --- Features ----------------------------------------------------------------------------------------

    MotionFeatures GetCurrentFeatures(CAnimUpdateContext& context) const; // 0 when nothing plays
    MotionFeatures GetWantedFeatures(CAnimUpdateContext& context, const MotionFeatures& current) const;
    MotionFeatures GetSampleFeatures(ConfigIndex config, int sample) const; // 0 for one that doesn't exist
    float ComputeCost(const MotionFeatures& features, const MotionFeatures& wanted) const; // a squared distance
    int GetFirstFeature(int metric) const;

private:
    struct Candidate {
        ConfigIndex config;
        int sample = -1; // in the configuration; -1: nothing was found
        float cost = FLT_MAX;
        bool isForced = false; // it takes the place of the playing motion, however well that fits
    };
    struct Bounds {
        MotionFeatures lower, upper;
    };

    MotionMatchingInstanceData& Data(CAnimUpdateContext& context) const { return context.Get(m_data); }
    MotionClip GetClip(const MotionSelection& selection) const {
        return m_dataSet.FindClip(selection.m_nConfigIndex.Get());
    }
    MotionGraphSampleContext GetSample(CAnimUpdateContext& context, const MotionSelection& selection,
                                       const MotionClip& clip) const;
    void AddNetVars(CAnimInstanceDataBuilder& builder);
    template <class Function> void ForEachMetric(Function function) const; // with its first feature

    bool ShouldSearch(CAnimUpdateContext& context) const;
    void SearchAndSelect(CAnimUpdateContext& context) const;
    bool HasPausedBefore(CAnimUpdateContext& context, uint32_t update) const;
    void BeginSwitch(CAnimUpdateContext& context, uint32_t update) const;
    void Select(CAnimUpdateContext& context, const MotionSelection& selection) const;
    bool IsOver(const MotionSelection& selection) const; // or about to be
    SampleRange GetSamplesThatAreOver(CAnimUpdateContext& context, int group) const;
    bool HasToRest(CAnimUpdateContext& context) const; // there is nowhere to go
    Candidate FindBestSample(CAnimUpdateContext& context, const MotionFeatures& wanted) const;
    bool MayStandAtEnd(CAnimUpdateContext& context, const MotionFeatures& current, const MotionFeatures& wanted,
                       const Candidate& other) const;
    Bounds GetBounds(CAnimUpdateContext& context) const;
    float GetCostOfGoingOn(CAnimUpdateContext& context, const MotionFeatures& current,
                           const MotionFeatures& wanted) const; // FLT_MAX when that isn't possible
    bool MayGoOn(CAnimUpdateContext& context, const MotionFeatures& current) const;
    MotionSelection MakeSelection(CAnimUpdateContext& context, const Candidate& candidate) const;
    RotationCorrection_t GetRotationCorrection(CAnimUpdateContext& context, const MotionFeatures& selected,
                                               const MotionFeatures& wanted) const;
    Vector GetVelocityCorrection(CAnimUpdateContext& context) const;
    const MotionFeatures& GetCachedFeatures(CAnimUpdateContext& context, ConfigIndex config, int sample) const;
    void UpdateDistanceScale(CAnimUpdateContext& context) const;

    CAnimInstanceRecord<MotionMatchingInstanceData> m_data;
    CAnimInstanceArray<CTransform> m_boneOffsets; // of the blend
    CAnimInstanceArray<bool> m_activeGroups;
    // Found out once, when records are laid out.
    std::vector<bool> m_isGroupValid;
    bool m_bCanSearch = false;
    bool m_bFollowsPath = false;
    std::vector<bool> m_hasCustomCurrentValue, m_hasCustomInterpolation; // of each metric
};
