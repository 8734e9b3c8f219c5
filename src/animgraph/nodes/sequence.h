/*
 * Declares a leaf node that plays one animation of the model, and answers questions about time,
 * motion and feet from a single cycle. That cycle is kept in the context and reached through one
 * private accessor. Derived classes can read it through the protected methods, and can override
 * the speed that durations are told for. AllocateInstanceData has to run before anything that uses
 * the cycle.
 */
#pragma once
// Plays an animation, with its events, tags and curves of parameters.

#include "animgraph/nodeinstance.h"
#include "animgraph/parameters/paramspans.h"
#include "animgraph/savedgames/networkedcycle.h"
#include "animgraph/tags/tags.h"
#include "animgraph/updatenode.h"
#include "modeldata/sequence.h"

// Null when the character's model has no such animation.
const ISequence* FindSequence(const CAnimUpdateContext& context, int sequence);

class CSequenceUpdateNode : public CLeafUpdateNode, public IAnimVarBindingAdditionalContextLabelHelper {
public:
    FIELDS(CSequenceUpdateNode)
    FIELD(CParamSpanUpdater, m_paramSpans)
    FIELD(CUtlVector<TagSpan_t>, m_tags)
    FIELD(int32_t, m_hSequence, -1)
    FIELD(float, m_playbackSpeed, 1) // below 0 it plays backwards, and its end is cycle 0
    FIELD(float, m_duration)         // seconds, at speed 1
    FIELD(bool, m_bLoop)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    CUtlString GetAdditionalContextLabel(const CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override; // in the direction of play
    // FLT_MAX at speed 0.
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    // fromCycle counts in the direction of play too; -1 means the current cycle.
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    // FLT_MAX for a looping animation, which has no end to wait for.
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    // startCycle 0 is where play begins, which is the animation's end when the speed is negative.
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    // That durations are told for.
    virtual float GetPlaybackSpeed(CAnimUpdateContext&) const { return m_playbackSpeed; }

protected:
    // As stored, without the reversal that GetCycle makes for backward play. Don't compare it with
    // GetCycle when the speed is negative.
    float GetPreviousCycle(CAnimUpdateContext& context) const { return Cycle(context).GetPreviousCycle(); }
    CycleStep GetStep(CAnimUpdateContext& context) const { return Cycle(context).GetStep(); }

private:
    // Gives a writable reference even in const methods, because the state is the context's and not
    // the node's.
    CNetworkedCycle& Cycle(CAnimUpdateContext& context) const;
    CAnimInstanceRecord<CNetworkedCycle> m_cycle;
};

// Adds no state of its own; GetCycle is answered by CAnimNodeInstanceBase.
class CSequenceAnimNodeInstance final : public CAnimNodeInstanceBase, public ISequenceAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CSequenceAnimNodeInstance)
    END_FIELDS
    float GetCycle() const override { return CAnimNodeInstanceBase::GetCycle(); }
};
