#pragma once
// Lets the feet step into the stance of another animation.

#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"

struct StanceInfo_t { // of a foot in the model
    FIELDS(StanceInfo_t)
    FIELD(Vector, m_vPosition)
    FIELD(float, m_flDirection) // degrees
    END_FIELDS
};

#define STANCE_OVERRIDE_MODES(ROW) ROW(Sequence, 0) ROW(Node, 1)
ENUM(StanceOverrideMode, int32_t, STANCE_OVERRIDE_MODES)

class CStanceOverrideUpdateNode final : public CUnaryUpdateNode {
public:
    FIELDS(CStanceOverrideUpdateNode)
    FIELD(CUtlVector<StanceInfo_t>, m_footStanceInfo) // of each foot, in a frame of an animation
    FIELD(CAnimUpdateNodeRef, m_pStanceSourceNode)    // plays the other animation
    FIELD(CAnimParamHandle, m_hParameter)             // how much of it, from 0 to 1; all without one
    FIELD(StanceOverrideMode, m_eMode)
    END_FIELDS

    int GetChildCount() const override { return m_eMode == StanceOverrideMode::Sequence ? 1 : 2; }
    const CAnimUpdateNodeRef& GetChild(int index) const override {
        return index == 0 ? m_pChildNode : m_pStanceSourceNode;
    }
    bool IsChildActive(CAnimUpdateContext&, int) const override { return true; }
    bool IsChildOutgoing(CAnimUpdateContext&, int) const override { return false; }
    void Update(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
};
