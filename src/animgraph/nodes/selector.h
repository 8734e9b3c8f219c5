#pragma once
// Plays the child that a parameter names, and blends when that changes.

#include "animgraph/movement/damping.h"
#include "animgraph/nodes/switch.h"
#include "animgraph/progress.h"

// A constant, unless a parameter is named.
struct CAnimFloatValue {
    FIELDS(CAnimFloatValue)
    FIELD(float, m_constValue)
    FIELD(CAnimParamHandle, m_hParam)
    END_FIELDS
    float GetValue(const CAnimUpdateContext& context) const {
        return m_hParam.IsValid() ? context.GetParameterValue(m_hParam).Get<float>() : m_constValue;
    }
};

// When the tag of the current child is active.
#define SELECTOR_TAG_BEHAVIORS(ROW)                                                                                    \
    ROW(SelectorTagBehavior_OnWhileCurrent, 0, "Active While Current")                                                 \
    ROW(SelectorTagBehavior_OffWhenFinished, 1, "Off When Finished")                                                   \
    ROW(SelectorTagBehavior_OffBeforeFinished, 2, "Off Before Finished")
ENUM(SelectorTagBehavior_t, int32_t, SELECTOR_TAG_BEHAVIORS)

struct SelectorInstanceData {
    FIELDS(SelectorInstanceData)
    FIELD(CAnimProgress, m_blend) // since the current child was selected
    FIELD(int32_t, m_currentIndex, -1)
    FIELD(int32_t, m_previousIndex, -1) // blends out
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    END_FIELDS
};

class CSelectorUpdateNode : public CSwitchUpdateNode {
public:
    FIELDS(CSelectorUpdateNode)
    FIELD(CUtlVector<CAnimUpdateNodeRef>, m_children)
    FIELD(CUtlVector<int8_t>, m_tags) // of each child; -1 is none
    FIELD(CBlendCurve, m_blendCurve)
    FIELD(CAnimFloatValue, m_flBlendTime)
    FIELD(CAnimParamHandle, m_hParameter) // a bool or an option
    FIELD(SelectorTagBehavior_t, m_eTagBehavior)
    FIELD(bool, m_bResetOnChange)
    FIELD(bool, m_bSyncCyclesOnChange) // the new child starts where the old one is
    END_FIELDS

    int GetChildCount() const override { return m_children.Count(); }
    const CAnimUpdateNodeRef& GetChild(int index) const override { return m_children[index]; }
    bool IsChildActive(CAnimUpdateContext& context, int index) const override;
    bool IsChildOutgoing(CAnimUpdateContext& context, int index) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override; // -1 without a current child
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;

private:
    int GetSelectedIndex(const CAnimUpdateContext& context) const; // -1: the parameter names none
    const CAnimUpdateNodeBase* GetCurrentChild(CAnimUpdateContext& context) const override;
    void UpdateSelection(CAnimUpdateContext& context) const;
    void UpdateWeights(CAnimUpdateContext& context) const;
    void UpdateTag(CAnimUpdateContext& context) const;
    void ShowOnly(CAnimUpdateContext& context, int child) const;

    CAnimInstanceRecord<SelectorInstanceData> m_data;
    CAnimInstanceArray<float> m_weights;
};
