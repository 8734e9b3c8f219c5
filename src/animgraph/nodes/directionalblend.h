/*
 * Declares a leaf node that keeps a damped heading, the pair of slots derived from it and one
 * cycle that both animations share. Two scales of cycle meet here: GetCycle and the fromCycle of
 * GetMotionToCycleEnd count in the direction of play, while the stored cycle and the place in
 * GetMotionFrom count along the animations. They differ when the speed is negative.
 */
#pragma once
// Blends two of eight animations, each for a heading.

#include "animgraph/blendcycle.h"
#include "animgraph/movement/damping.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"
#include "modeldata/sequence.h"

// The animations that a heading lies between. Number 0 is for -180 degrees, the next for -135, and so on.
struct HeadingPair_t {
    using Slots = std::array<int32_t, 2>;
    using Weights = std::array<float, 2>;
    FIELDS(HeadingPair_t)
    FIELD(Slots, m_Slots, (Slots{0, 1}))
    FIELD(Weights, m_Weights, (Weights{1, 0}))
    END_FIELDS
};
// The two weights add up to 1. Headings outside the range are clamped, not wrapped, so callers
// wrap them first.
HeadingPair_t GetHeadingPair(float heading); // from -180 to 180

// m_resetCycleValue is already mirrored for a negative speed. m_blend follows from m_dampedValue
// and must be worked out again whenever that changes outside UpdateBlend.
struct DirectionalBlendInstanceData {
    FIELDS(DirectionalBlendInstanceData)
    FIELD(float, m_dampedValue) // the heading
    FIELD(CBlendCycle, m_cycle)
    FIELD(CAnimNetVar<float>, m_resetCycleValue)
    FIELD(CAnimNetVar<float>, m_resetCount)
    FIELD(HeadingPair_t, m_blend)
    END_FIELDS
};

class CDirectionalBlendUpdateNode : public CLeafUpdateNode {
public:
    // Filled by hand because 0 would count as an animation in the checks for -1.
    CDirectionalBlendUpdateNode() { std::ranges::fill(m_hSequences, -1); }
    FIELDS(CDirectionalBlendUpdateNode)
    FIELD(int32_t[8], m_hSequences) // -1 is none
    FIELD(CAnimInputDamping, m_damping)
    FIELD(AnimValueSource, m_blendValueSource, AnimValueSource::Parameter)
    FIELD(CAnimParamHandle, m_paramIndex)
    FIELD(float, m_playbackSpeed, 1)
    FIELD(float, m_duration) // of a cycle at speed 1
    FIELD(bool, m_bLoop)
    FIELD(bool, m_bLockBlendOnReset)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;

private:
    float ReadHeading(CAnimUpdateContext& context) const;
    void UpdateBlend(CAnimUpdateContext& context) const;
    // The slot is one of the eight directions, not the number of a sequence.
    const ISequence* GetSequence(const CAnimUpdateContext& context, int slot) const; // may be null
    PositionAndYaw_t GetMotionFrom(CAnimUpdateContext& context, float place) const;  // in the animations
    // Leaves the heading and the blend alone; Reset sets them before it calls this.
    void Start(CAnimUpdateContext& context, float startCycle) const;
    float GetCycleDuration() const; // at the playback speed

    CAnimInstanceRecord<DirectionalBlendInstanceData> m_data;
};
