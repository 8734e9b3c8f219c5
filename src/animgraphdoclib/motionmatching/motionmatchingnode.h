/*
 * Describes a motion matching node as it is stored and edited: groups of motions, metrics, and
 * settings for search, blending, goal assist and distance scaling. The node owns its groups and
 * metrics, and each group owns its motions, so the pointers that the Add methods return are for
 * use and not for deletion. UpgradeData lets metrics from old files turn into changes to the
 * motions, and Compile makes the update node from what is there.
 */
#pragma once
// Plays what fits best of all motions that it has: see animgraph/motionmatching/matchingnode.h.

#include "animgraph/movement/damping.h"
#include "animgraphdoclib/motionmatching/motionitems.h"
#include "animgraphdoclib/motionmatching/motionmetric.h"
#include "animgraphdoclib/statemachine/conditions.h"
#include "morv0/random.h"

// Motions that are switched on and off together.
class CAnimGraphDoc_MotionItemGroup : public CAnimGraphDoc_Object {
public:
    // The published names differ from the member names, and code that looks a field up by name, as
    // ReflectGroup does, depends on them.
    FIELDS(CAnimGraphDoc_MotionItemGroup)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_MotionItem>>, m_motions) // may hold null
    FIELD(CUtlString, m_name, "Unnamed Group", .label = "Name", .published = "name")
    FIELD(CAnimGraphDoc_ConditionContainer, m_conditions, {}, .label = "Activation Conditions",
          .published = "conditions")
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_MotionItemGroup)

    CAnimGraphDoc_MotionItem* AddMotion(const char* className); // null for a class that isn't there
    // Finds the motion by its address and does nothing for null. The list gives up its ownership,
    // so the pointer shouldn't be used afterwards unless something else holds the motion.
    void RemoveMotion(const CAnimGraphDoc_MotionItem* motion);
};

// Shows a field only while its switch is on. The switch itself must not use the macro, or it would
// vanish when turned off and couldn't be turned on again. This and the next two macros end with
// the header, so that they don't reach files that include it.
#define WITH_GOAL_ASSIST .group = "Goal Assist", .state = STATE(self.m_bGoalAssist ? Editable : Hidden)
#define WITH_DISTANCE_SCALING                                                                                          \
    .group = "Distance Scaling", .state = STATE(self.m_bEnableDistanceScaling ? Editable : Hidden)
// The other way round from the two above: these fields show while the switch is off, as an
// interval and extra reasons to search mean nothing when each update searches anyway.
#define WITHOUT_CONSTANT_SEARCH .group = "Search Frequency", .state = STATE(self.m_bSearchEveryTick ? Hidden : Editable)

// The lists may hold null.
class CAnimGraphDoc_MotionMatchingNode final : public CAnimGraphDoc_Node, public IAnimGraphDoc_SequenceUser {
public:
    // With the defaults, m_bSearchEveryTick is on, so a new node hides the search interval and its
    // two companions, while the goal assist and distance scaling fields show. The default seed is
    // random, so the seed has to be kept with the node for the same database to come out again.
    FIELDS(CAnimGraphDoc_MotionMatchingNode)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_MotionItemGroup>>, m_groups, {}, .hidden = true)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphDoc_MotionMetric>>, m_metrics, {}, .hidden = true)
    FIELD(CBlendCurve, m_blendCurve, {}, .hidden = true)
    // The same seed makes the same database of the same motions.
    FIELD(int32_t, m_nRandomSeed, RandomInt(0, 0x7fffffff), .hidden = true)
    FIELD(float, m_flSampleRate, 0.1f, .label = "Sample Rate", .min = 0.01, .max = 0.2) // seconds
    FIELD(bool, m_bSearchEveryTick, true, .label = "Search Every Update", .group = "Search Frequency",
          .changed = CHANGED(2))
    FIELD(float, m_flSearchInterval, 0.1f, .label = "Search Interval", WITHOUT_CONSTANT_SEARCH)
    FIELD(bool, m_bSearchWhenMotionEnds, true, .label = "Search when motion ends", WITHOUT_CONSTANT_SEARCH)
    FIELD(bool, m_bSearchWhenGoalChanges, true, .label = "Search when goal changes", WITHOUT_CONSTANT_SEARCH)
    FIELD(float, m_flBlendTime, 0.3f, .label = "Blend Time")
    FIELD(float, m_flSelectionThreshold, 0, .label = "Selection Threshold")
    FIELD(float, m_flReselectionTimeWindow, 0.3f, .label = "Re-Selection Time Window")
    FIELD(bool, m_bLockSelectionWhenWaning, false, .label = "Lock Selection When Waning")
    FIELD(bool, m_bEnableRotationCorrection, true, .label = "Enable Rotation Correction")
    FIELD(bool, m_bGoalAssist, true, .label = "Enable Goal Assist", .group = "Goal Assist", .changed = CHANGED(2))
    FIELD(float, m_flGoalAssistDistance, 40, .label = "Goal Assist Distance", WITH_GOAL_ASSIST)
    FIELD(float, m_flGoalAssistTolerance, 2, .label = "Goal Assist Tolerance", WITH_GOAL_ASSIST)
    FIELD(bool, m_bEnableDistanceScaling, true, .label = "Enable Distance Scaling", .group = "Distance Scaling",
          .changed = CHANGED(2))
    FIELD(float, m_flDistanceScale_OuterRadius, 120, .label = "Outer Stopping Radius", WITH_DISTANCE_SCALING)
    FIELD(float, m_flDistanceScale_InnerRadius, 40, .label = "Inner Stopping Radius", WITH_DISTANCE_SCALING)
    FIELD(float, m_flDistanceScale_MaxScale, 1.5f, .label = "Maximum Speed Scale", WITH_DISTANCE_SCALING)
    FIELD(float, m_flDistanceScale_MinScale, 0.5f, .label = "Minimum Speed Scale", WITH_DISTANCE_SCALING)
    FIELD(CAnimInputDamping, m_distanceScale_Damping, {}, .label = "Damping", WITH_DISTANCE_SCALING)
    END_FIELDS
    HOLDS_OBJECTS(CAnimGraphDoc_MotionMatchingNode)

    CAnimGraphDoc_MotionItemGroup* AddGroup();
    // The group goes with its motions and conditions. Null is ignored.
    void RemoveGroup(const CAnimGraphDoc_MotionItemGroup* group);
    CAnimGraphDoc_MotionMetric* AddMetric(const char* className); // null for a class that isn't there
    // Like the other Remove methods, goes by address and not by class, so a second metric of the
    // same class stays.
    void RemoveMetric(const CAnimGraphDoc_MotionMetric* metric);

    // Null, with an error in the log, when it couldn't choose anything.
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;

    // Removes metrics that only former versions had, most of which need the model for that. True when there were any.
    bool ConvertDeprecatedMetrics(const CModel* model);
    // True when a metric was removed or the base class reports a change. Without a model, metrics
    // that need one stay, and a later call with a model can still convert them.
    bool UpgradeData(const CModel* model) override;

    // Goes through all groups whatever their activation conditions say, so sequences of a group
    // that is switched off are included. Null groups and motions are passed over.
    void CollectSequences(AnimGraphDocSequenceUses& uses) const override;
};

#undef WITH_GOAL_ASSIST
#undef WITH_DISTANCE_SCALING
#undef WITHOUT_CONSTANT_SEARCH
