/*
 * Declares the settings of the metrics and how many numbers each metric makes. The field lists
 * hold defaults, labels and the conditions under which a setting shows in the editor, while
 * MOTION_METRIC adds the overrides that the base class calls for. The count may depend on the
 * fields, so editing a list or a mode can change the size of the features, and ComputeFeatures has
 * to write just as many. The last group hands its settings over through ConvertDeprecated.
 */
#pragma once
// All the metrics that people choose from.

#include "animgraph/motionmatching/metrics.h"
#include "animgraphdoclib/motionmatching/motionmetric.h"

// The argument is evaluated on each call, so it follows the fields. MakeEvaluator becomes public
// here, though the base has it protected; CreateEvaluator is still the way in, since it also sets
// the weight.
#define MOTION_METRIC(dimensions)                                                                                      \
    int GetDimensionCount() const override { return dimensions; }                                                      \
    void ComputeFeatures(CMotionSampleContext& sample, float cycle, std::span<float> out) const override;              \
    CMotionMetricEvaluator* MakeEvaluator(const MotionMetricSource& source) const override;
// Fills a FIELD from its default value on: the list starts empty, and its entries are picked among
// the feet.
#define FOOT_LIST(label_)                                                                                              \
    {}, .label = label_, .metadata = {{"MPropertyAttributeChoiceName", "Foot"}, {"MPropertyAutoExpandSelf"}}
#define BONE_NAME {}, .label = "Bone", .metadata = {{"MPropertyAttributeChoiceName", "Bone"}}

// --- How it moves now -----------------------------------------------------------------------------------

class CAnimGraphDoc_CurrentVelocityMetric final : public CAnimGraphDoc_MotionMetric {
public:
    FIELDS(CAnimGraphDoc_CurrentVelocityMetric)
    END_FIELDS
    MOTION_METRIC(2)
};

// One signed number, the turn per second around the cycle.
class CAnimGraphDoc_CurrentRotationVelocityMetric final : public CAnimGraphDoc_MotionMetric {
public:
    FIELDS(CAnimGraphDoc_CurrentRotationVelocityMetric)
    END_FIELDS
    MOTION_METRIC(1)
};

// --- Where it is going. Distances are along the way that the root takes ------------------------------------

class CAnimGraphDoc_PathMetric final : public CAnimGraphDoc_MotionMetric {
public:
    // Two numbers for each share: three shares make six, and an empty list makes none.
    // ComputeFeatures sorts the shares, so the order in which they are entered doesn't matter.
    FIELDS(CAnimGraphDoc_PathMetric)
    FIELD(float, m_flDistance, 100, .label = "Distance")
    FIELD(CUtlVector<float>, m_pathSamples, {}, .label = "Samples Times") // shares of the distance; below 0: behind
    // A motion that ends on the way goes straight on.
    FIELD(bool, m_bExtrapolateMovement, true, .label = "Extrapolate Movement", .changed = CHANGED(2))
    FIELD(float, m_flMinExtrapolationSpeed, 2, .label = "Min Extrapolation Speed",
          .state = STATE(self.m_bExtrapolateMovement ? Editable : Hidden))
    END_FIELDS
    MOTION_METRIC(2 * m_pathSamples.Count())
};

// Makes a heading relative to the facing at the sampled cycle. Whether m_flDistance or m_flTime
// counts is decided for each motion, by whether its root ends up away from its start.
class CAnimGraphDoc_FutureFacingMetric final : public CAnimGraphDoc_MotionMetric {
public:
    FIELDS(CAnimGraphDoc_FutureFacingMetric)
    FIELD(float, m_flDistance, 100, .label = "Distance")
    FIELD(float, m_flTime, 1, .label = "Time") // counts instead for motions that stay in place
    END_FIELDS
    MOTION_METRIC(2)
};

class CAnimGraphDoc_FutureVelocityMetric final : public CAnimGraphDoc_MotionMetric {
public:
    // The features depend on m_flDistance and the mode alone. The target speed goes to the
    // evaluator: either the manual one, or the highest that a sequence of the node keeps up for
    // about 0.15 s.
    FIELDS(CAnimGraphDoc_FutureVelocityMetric)
    FIELD(float, m_flDistance, 100, .label = "Distance")
    FIELD(float, m_flStoppingDistance, 100, .label = "Stopping Distance")
    FIELD(VelocityMetricMode, m_eMode, VelocityMetricMode::DirectionAndMagnitude, .label = "Mode",
          .changed = CHANGED(2))
    FIELD(bool, m_bAutoTargetSpeed, true, .label = "Auto-Calculate target speed",
          .state = STATE(self.HasSpeed() ? Editable : Hidden), .changed = CHANGED(2))
    FIELD(float, m_flManualTargetSpeed, 150, .label = "Target Speed",
          .state = STATE(self.HasSpeed() && !self.m_bAutoTargetSpeed ? Editable : Hidden))
    END_FIELDS
    bool HasSpeed() const { return m_eMode != VelocityMetricMode::DirectionOnly; }
    // An unknown mode from a file counts as two, and ComputeFeatures then writes two zeros.
    MOTION_METRIC(m_eMode == VelocityMetricMode::MagnitudeOnly ? 1 : 2)
};

// --- The pose -------------------------------------------------------------------------------------------

class CAnimGraphDoc_BonePositionMetric final : public CAnimGraphDoc_MotionMetric {
public:
    // The name includes the bone, so that several of these metrics in one node can be told apart.
    FIELDS(CAnimGraphDoc_BonePositionMetric)
    FIELD(CUtlString, m_boneName, BONE_NAME)
    END_FIELDS
    CUtlString GetName() const override { return "Bone Position (" + m_boneName + ")"; }
    MOTION_METRIC(3)
};

class CAnimGraphDoc_BoneVelocityMetric final : public CAnimGraphDoc_MotionMetric {
public:
    FIELDS(CAnimGraphDoc_BoneVelocityMetric)
    FIELD(CUtlString, m_boneName, BONE_NAME)
    END_FIELDS
    CUtlString GetName() const override { return "Bone Velocity (" + m_boneName + ")"; }
    MOTION_METRIC(3)
};

// Two numbers for each foot in the list: two feet make four, an empty list makes none.
class CAnimGraphDoc_FootCycleMetric final : public CAnimGraphDoc_MotionMetric {
public:
    FIELDS(CAnimGraphDoc_FootCycleMetric)
    FIELD(CUtlVector<CUtlString>, m_feet, FOOT_LIST("Foot"))
    END_FIELDS
    MOTION_METRIC(2 * m_feet.Count())
};

// Three numbers for each foot, whether or not m_bIgnoreSlope is set, so that switch doesn't change
// the size of the features.
class CAnimGraphDoc_FootPositionMetric final : public CAnimGraphDoc_MotionMetric {
public:
    FIELDS(CAnimGraphDoc_FootPositionMetric)
    FIELD(CUtlVector<CUtlString>, m_feet, FOOT_LIST("Foot"))
    FIELD(bool, m_bIgnoreSlope, true, .label = "Ignore Slope")
    END_FIELDS
    MOTION_METRIC(3 * m_feet.Count())
};

// --- What is left of the motion -------------------------------------------------------------------------

class CAnimGraphDoc_DistanceRemainingMetric final : public CAnimGraphDoc_MotionMetric {
public:
    // The feature depends on m_flMaxDistance alone; the filter settings don't change it.
    // MakeEvaluator raises m_flMaxGoalOvershootScale to at least 1, and it can be edited only
    // while both goal filters are on.
    FIELDS(CAnimGraphDoc_DistanceRemainingMetric)
    FIELD(float, m_flMaxDistance, 300, .label = "Maximum Tracked Distance") // more counts as that
    FIELD(bool, m_bFilterFixedMinDistance, true, .label = "Filter By Fixed Distance", .changed = CHANGED(2))
    FIELD(float, m_flMinDistance, 0, .label = "Min Distance",
          .state = STATE(self.m_bFilterFixedMinDistance ? Editable : Hidden))
    FIELD(bool, m_bFilterGoalDistance, true, .label = "Filter By Goal Distance", .changed = CHANGED(2))
    FIELD(float, m_flStartGoalFilterDistance, 150, .label = "Goal Filter Start Distance",
          .state = STATE(self.m_bFilterGoalDistance ? Editable : Hidden))
    FIELD(bool, m_bFilterGoalOvershoot, false, .label = "Filter By Goal Overshoot",
          .state = STATE(self.m_bFilterGoalDistance ? Editable : Hidden), .changed = CHANGED(2))
    FIELD(float, m_flMaxGoalOvershootScale, 2, .label = "Max Goal Overshoot Scale",
          .state = STATE(self.m_bFilterGoalDistance && self.m_bFilterGoalOvershoot ? Editable : Hidden))
    END_FIELDS
    MOTION_METRIC(1)
};

// --- Only in old files. Blocked parts of the motions have taken their place ---------------------------------

#define CONVERTED                                                                                                      \
    bool ConvertDeprecated(const CAnimGraphDoc_MotionMatchingNode& node, const CModel* model) const override;

// Keeps the base's default weight of 1, unlike the two below. It overrides ConvertDeprecated
// because the base's answer, false, would leave the metric in place.
class CAnimGraphDoc_TimeRemainingMetric final : public CAnimGraphDoc_MotionMetric {
public:
    FIELDS(CAnimGraphDoc_TimeRemainingMetric)
    FIELD(bool, m_bMatchByTimeRemaining, false, .label = "Match Time Remaining", .changed = CHANGED(2))
    FIELD(float, m_flMaxTimeRemaining, 1, .label = "Max Time Remaining",
          .state = STATE(self.m_bMatchByTimeRemaining ? Editable : Hidden))
    FIELD(bool, m_bFilterByTimeRemaining, true, .label = "Filter By Time Remaining", .changed = CHANGED(2))
    FIELD(float, m_flMinTimeRemaining, 0.3f, .label = "Min Time Remaining",
          .state = STATE(self.m_bFilterByTimeRemaining ? Editable : Hidden))
    END_FIELDS
    MOTION_METRIC(1)
    CONVERTED
};

class CAnimGraphDoc_StepsRemainingMetric final : public CAnimGraphDoc_MotionMetric {
public:
    // The base's field starts at 1, so the body sets 0 after the base has been built.
    // CreateEvaluator passes that on, unless the weight is changed later.
    CAnimGraphDoc_StepsRemainingMetric() { m_flWeight = 0; }
    FIELDS(CAnimGraphDoc_StepsRemainingMetric)
    FIELD(CUtlVector<CUtlString>, m_feet, FOOT_LIST("Feet"))
    FIELD(float, m_flMinStepsRemaining, 1, .label = "Min Steps Remaining")
    END_FIELDS
    MOTION_METRIC(1)
    CONVERTED
};

class CAnimGraphDoc_BlockSelectionMetric final : public CAnimGraphDoc_MotionMetric {
public:
    // Starts without weight, as above. It has no settings of its own, yet still takes up one
    // number in the features.
    CAnimGraphDoc_BlockSelectionMetric() { m_flWeight = 0; }
    FIELDS(CAnimGraphDoc_BlockSelectionMetric)
    END_FIELDS
    MOTION_METRIC(1)
    CONVERTED
};

#undef MOTION_METRIC
#undef FOOT_LIST
#undef BONE_NAME
#undef CONVERTED
