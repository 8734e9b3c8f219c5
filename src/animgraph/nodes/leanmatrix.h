#pragma once
// Leans a character by a 3 x 3 grid of poses, of which a vector picks a point.

#include "animgraph/movement/damping.h"
#include "animgraph/parameters/variant.h"
#include "animgraph/updatenode.h"
#include "animgraph/valuesources.h"

#include <array>

struct LeanMatrixInstanceData {
    FIELDS(LeanMatrixInstanceData)
    FIELD(float, m_flValueY) // the vector along the vertical axis,
    FIELD(float, m_flValueX) // and along the horizontal one; both damped
    END_FIELDS
};

using LeanMatrixCorners = std::array<std::array<int32_t, 3>, 3>;

class CLeanMatrixUpdateNode final : public CLeafUpdateNode {
public:
    FIELDS(CLeanMatrixUpdateNode)
    FIELD(LeanMatrixCorners, m_frameCorners, (LeanMatrixCorners{{{2, 1, 0}, {5, 4, 3}, {8, 7, 6}}})) // in m_poses
    FIELD(CPoseHandle[9], m_poses)
    FIELD(CAnimInputDamping, m_damping)
    FIELD(AnimVectorSource, m_blendSource)
    FIELD(CAnimParamHandle, m_paramIndex)
    FIELD(Vector, m_verticalAxis)
    FIELD(Vector, m_horizontalAxis)
    FIELD(int32_t, m_hSequence, -1) // with these poses, and for the feet
    FIELD(float, m_flMaxValue)      // leans as far as the outer poses
    FIELD(int32_t, m_nSequenceMaxFrame)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;

private:
    CAnimInstanceRecord<LeanMatrixInstanceData> m_data;
};
