#pragma once
// All the metrics that people choose from. Positions and directions are those that the character sees: x is ahead.

#include "animgraph/motionmatching/metric.h"

// --- How it moves now -----------------------------------------------------------------------------------

class CCurrentVelocityMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CCurrentVelocityMetricEvaluator)
    END_FIELDS
    int CountValues() const override { return 2; }
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
};

// In degrees a second.
class CCurrentRotationVelocityMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CCurrentRotationVelocityMetricEvaluator)
    END_FIELDS
    int CountValues() const override { return 1; }
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
};

// --- Where it is going ----------------------------------------------------------------------------------

#define VELOCITY_METRIC_MODES(ROW)                                                                                     \
    ROW(DirectionOnly, 0, "Direction Only")                                                                            \
    ROW(MagnitudeOnly, 1, "Magnitude Only")                                                                            \
    ROW(DirectionAndMagnitude, 2, "Direction and Magnitude")
ENUM(VelocityMetricMode, uint8_t, VELOCITY_METRIC_MODES)

class CFutureVelocityMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CFutureVelocityMetricEvaluator)
    FIELD(float, m_flDistance)         // along the path, where the velocity is wanted
    FIELD(float, m_flStoppingDistance) // before the goal, over which the speed falls to 0
    FIELD(float, m_flTargetSpeed)
    FIELD(VelocityMetricMode, m_eMode)
    END_FIELDS
    int CountValues() const override { return m_eMode == VelocityMetricMode::MagnitudeOnly ? 1 : 2; }
    bool FollowsPath() const override { return true; }
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
    bool ComputeCurrentValue(const MotionMetricInput& input, std::span<float> values) const override;
    void InterpolateSamples(std::span<float> out, float t, FeatureView a, FeatureView b) const override;
};

// A direction of length 1.
class CFutureFacingMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CFutureFacingMetricEvaluator)
    FIELD(float, m_flDistance, 100)
    FIELD(float, m_flTime, 1) // in which a new motion turns the rest, at the latest
    END_FIELDS
    int CountValues() const override { return 2; }
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
    bool ComputeCurrentValue(const MotionMetricInput& input, std::span<float> values) const override;
    void InterpolateSamples(std::span<float> out, float t, FeatureView a, FeatureView b) const override;
    RotationCorrection_t ComputeCorrection(const MotionMetricInput& input, FeatureView selected,
                                           FeatureView query) const override;
};

// Points of the path.
class CPathMetricEvaluator final : public CMotionMetricEvaluator {
public:
    explicit CPathMetricEvaluator(CUtlVector<float> samples = {});
    FIELDS(CPathMetricEvaluator)
    FIELD(CUtlVector<float>, m_pathTimeSamples) // parts of the distance, in ascending order
    FIELD(float, m_flDistance)
    FIELD(bool, m_bExtrapolateMovement)
    FIELD(float, m_flMinExtrapolationSpeed)
    END_FIELDS
    int CountValues() const override { return 2 * m_pathTimeSamples.Count(); }
    bool FollowsPath() const override { return true; }
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
    bool ComputeCurrentValue(const MotionMetricInput& input, std::span<float> values) const override;
};

// --- What is left of the motion -------------------------------------------------------------------------

class CDistanceRemainingMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CDistanceRemainingMetricEvaluator)
    FIELD(float, m_flMaxDistance) // more counts as that
    FIELD(float, m_flMinDistance)
    FIELD(float, m_flStartGoalFilterDistance)  // the goal is at most that far when it is a bound
    FIELD(float, m_flMaxGoalOvershootScale, 1) // how much farther than the goal the motion may go
    FIELD(bool, m_bFilterFixedMinDistance)
    FIELD(bool, m_bFilterGoalDistance)
    FIELD(bool, m_bFilterGoalOvershoot)
    END_FIELDS
    int CountValues() const override { return 1; }
    bool FollowsPath() const override { return true; }
    void GetValueBounds(CAnimUpdateContext& context, std::span<float> lower, std::span<float> upper) const override;
    bool MayLoop(CAnimUpdateContext& context, FeatureView values) const override; // not short of the goal
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
    bool ComputeCurrentValue(const MotionMetricInput& input, std::span<float> values) const override;
};

// Only a bound: its weight is 0.
class CStepsRemainingMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CStepsRemainingMetricEvaluator)
    FIELD(CUtlVector<int32_t>, m_footIndices)
    FIELD(float, m_flMinStepsRemaining)
    END_FIELDS
    int CountValues() const override { return 1; }
    void GetValueBounds(CAnimUpdateContext& context, std::span<float> lower, std::span<float> upper) const override;
};

class CTimeRemainingMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CTimeRemainingMetricEvaluator)
    FIELD(bool, m_bMatchByTimeRemaining)
    FIELD(float, m_flMaxTimeRemaining)
    FIELD(bool, m_bFilterByTimeRemaining)
    FIELD(float, m_flMinTimeRemaining)
    END_FIELDS
    int CountValues() const override { return 1; }
    void GetValueBounds(CAnimUpdateContext& context, std::span<float> lower, std::span<float> upper) const override;
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
};

// Below 0 where a motion must not be entered.
class CBlockSelectionMetricEvaluator final : public CMotionMetricEvaluator {
public:
    CBlockSelectionMetricEvaluator() { SetUp(0); }
    FIELDS(CBlockSelectionMetricEvaluator)
    END_FIELDS
    int CountValues() const override { return 1; }
    void GetValueBounds(CAnimUpdateContext& context, std::span<float> lower, std::span<float> upper) const override;
};

// --- The pose: a new motion shall begin with the one that the last had -----------------------------------

class CBonePositionMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CBonePositionMetricEvaluator)
    FIELD(int32_t, m_nBoneIndex, -1)
    END_FIELDS
    int CountValues() const override { return 3; }
};

class CBoneVelocityMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CBoneVelocityMetricEvaluator)
    FIELD(int32_t, m_nBoneIndex, -1)
    END_FIELDS
    int CountValues() const override { return 3; }
};

// --- The feet -------------------------------------------------------------------------------------------

// Each as a point on a circle that it goes round in a step.
class CFootCycleMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CFootCycleMetricEvaluator)
    FIELD(CUtlVector<int32_t>, m_footIndices) // in the model; -1: the model has no such foot
    END_FIELDS
    int CountValues() const override { return 2 * m_footIndices.Count(); }
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
    bool ComputeCurrentValue(const MotionMetricInput& input, std::span<float> values) const override {
        return ComputeQueryValue(input, values);
    }
};

class CFootPositionMetricEvaluator final : public CMotionMetricEvaluator {
public:
    FIELDS(CFootPositionMetricEvaluator)
    FIELD(CUtlVector<int32_t>, m_footIndices)
    FIELD(bool, m_bIgnoreSlope)
    END_FIELDS
    int CountValues() const override { return 3 * m_footIndices.Count(); }
    bool ComputeQueryValue(const MotionMetricInput& input, std::span<float> out) const override;
};
