/*
 * Declares a node that shows one child and fades to another when a reset or the end of a cycle
 * asks for it. The settings in the node are read while it runs, and what changes lies in instance
 * records: the choice and its blend in one, the shares and the marks of the shuffle in arrays with
 * one entry per child. The const methods can therefore change the state through the context that
 * they are given.
 */
#pragma once
// Plays one child after the other, for variety.

#include "animgraph/nodes/switch.h"
#include "animgraph/progress.h"

// The two weighted methods draw by m_weights. Iterate goes by index and starts over after the last
// child, and IterateRandom shuffles; both ignore the weights.
#define CHOICE_METHODS(ROW) ROW(WeightedRandom, 0) ROW(WeightedRandomNoRepeat, 1) ROW(Iterate, 2) ROW(IterateRandom, 3)
ENUM(ChoiceMethod, int32_t, CHOICE_METHODS)

#define CHOICE_CHANGE_METHODS(ROW) ROW(OnReset, 0) ROW(OnCycleEnd, 1) ROW(OnResetOrCycleEnd, 2)
ENUM(ChoiceChangeMethod, int32_t, CHOICE_CHANGE_METHODS)

#define CHOICE_BLEND_METHODS(ROW)                                                                                      \
    ROW(SingleBlendTime, 0, "Single Blend Time") ROW(PerChoiceBlendTimes, 1, "Per-Choice Blend Times")
ENUM(ChoiceBlendMethod, int32_t, CHOICE_BLEND_METHODS)

struct ChoiceInstanceData {
    // -1 stands for no choice yet, which makes the first PreUpdate pick one. m_shownChoice follows
    // m_currentChoice once per update, and the difference between them marks a change.
    FIELDS(ChoiceInstanceData)
    FIELD(CAnimNetVar<int32_t>, m_currentChoice, -1)
    FIELD(CAnimProgress, m_blend) // since the choice
    FIELD(float, m_choicePreviousCycle)
    FIELD(int32_t, m_shownChoice, -1) // in the last update
    FIELD(uint32_t, m_nChangeUpdateId, 0xffffffff)
    END_FIELDS
};

// Weights and blend times belong to the child with the same index. A child beyond the end of
// m_weights is not drawn by weight.
class CChoiceUpdateNode : public CSwitchUpdateNode {
public:
    FIELDS(CChoiceUpdateNode)
    FIELD(CUtlVector<CAnimUpdateNodeRef>, m_children)
    FIELD(CUtlVector<float>, m_weights)    // the chance of each, of 1
    FIELD(CUtlVector<float>, m_blendTimes) // seconds
    FIELD(ChoiceMethod, m_choiceMethod)
    FIELD(ChoiceChangeMethod, m_choiceChangeMethod)
    FIELD(ChoiceBlendMethod, m_blendMethod)
    FIELD(float, m_blendTime)
    FIELD(bool, m_bCrossFade) // the blend ends when the old choice does
    FIELD(bool, m_bResetChosen)
    FIELD(bool, m_bDontResetSameSelection)
    END_FIELDS

    int GetChildCount() const override { return m_children.Count(); }
    // The index isn't checked here, unlike in IsChildActive.
    const CAnimUpdateNodeRef& GetChild(int index) const override { return m_children[index]; }
    bool IsChildActive(CAnimUpdateContext& context, int index) const override;
    bool IsChildOutgoing(CAnimUpdateContext& context, int index) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;

private:
    const CAnimUpdateNodeBase* GetCurrentChild(CAnimUpdateContext& context) const override;
    bool HasCycleEnded(CAnimUpdateContext& context) const;
    void Choose(CAnimUpdateContext& context, float startCycle) const;
    int PickByWeight(CAnimUpdateContext& context, int except) const; // -1: no other child has a weight
    int PickShuffled(CAnimUpdateContext& context, int current) const;
    // Depends on m_currentChoice, so it is the time for blending in the choice that is set when it
    // is called.
    float GetBlendTime(CAnimUpdateContext& context) const;

    CAnimInstanceRecord<ChoiceInstanceData> m_data;
    CAnimInstanceArray<float> m_shares; // of each child in the pose: short ones may still blend out together
    CAnimInstanceArray<bool> m_used;    // since the choices were shuffled
};
