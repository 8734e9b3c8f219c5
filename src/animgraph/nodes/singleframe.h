#pragma once
// Shows one frame of an animation, and runs actions meanwhile.

#include "animgraph/actions.h"

class CSingleFrameUpdateNode : public CLeafUpdateNode {
public:
    FIELDS(CSingleFrameUpdateNode)
    FIELD(CUtlVector<CSmartPtr<CAnimActionUpdater>>, m_actions) // may hold null
    FIELD(CPoseHandle, m_hPoseCacheHandle)
    FIELD(int32_t, m_hSequence, -1) // for the feet
    FIELD(float, m_flCycle)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override { SetPoseHandle(context, m_hPoseCacheHandle); }
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
};
