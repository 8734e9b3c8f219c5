/*
 * Blends four neighbouring poses of a grid by where a lean vector falls in it. PreUpdate projects
 * the vector onto two axes and damps the results in the instance data, and UpdatePose turns each
 * into a cell and a share for the blend. Reset takes the projections undamped, so that no earlier
 * lean lingers.
 */
#include "animgraph/nodes/leanmatrix.h"

#include "animgraph/movement/sequencemotion.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/poses/blend.h"

CLASS(LeanMatrixInstanceData, void, .name = "LeanMatrixNode")
UPDATE_NODE_CLASS(CLeanMatrixUpdateNode, CLeafUpdateNode)

void CLeanMatrixUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<LeanMatrixInstanceData>();
}

void CLeanMatrixUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    LeanMatrixInstanceData& data = context.Get(m_data);
    const Vector lean = context.GetVectorValue(m_blendSource, m_paramIndex);
    const float step = context.GetDeltaTime(), scale = context.GetTimeScale();
    data.m_flValueY = m_damping.GetDampedValue(data.m_flValueY, DotProduct(lean, m_verticalAxis), step, scale);
    data.m_flValueX = m_damping.GetDampedValue(data.m_flValueX, DotProduct(lean, m_horizontalAxis), step, scale);
}

void CLeanMatrixUpdateNode::Reset(CAnimUpdateContext& context, float startCycle) const {
    CLeafUpdateNode::Reset(context, startCycle);
    const Vector lean = context.GetVectorValue(m_blendSource, m_paramIndex);
    // The order is that of the fields: the vertical value comes first.
    context.Get(m_data) = {DotProduct(lean, m_verticalAxis), DotProduct(lean, m_horizontalAxis)};
}

namespace {

struct GridPlace {
    int cell;    // the first of the two rows or columns
    float share; // of the second
};

} // namespace

// Maps the range from -maxValue to maxValue onto 0 to 2. With a maximum of 30, a value of 15 gives
// 1.5, which is cell 1 and share 0.5. The upper end is cell 1 with share 1, so that cell + 1 stays
// inside the grid. Without a positive maximum the result is the middle.
static GridPlace FindPlace(float value, float maxValue) {
    const float place = maxValue > 0 ? (maxValue + value) / maxValue : 1;
    const float inside = place > 0 ? std::min(place, 2.0f) : 0; // also for no number
    const int cell = inside >= 1 ? 1 : 0;
    return {cell, inside - float(cell)};
}

void CLeanMatrixUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    const LeanMatrixInstanceData& data = context.Get(m_data);
    const GridPlace row = FindPlace(data.m_flValueY, m_flMaxValue), column = FindPlace(data.m_flValueX, m_flMaxValue);
    CPoseBlend blend;
    // The four weights add up to 1: a row share of 0.5 and a column share of 0.25 give 0.375,
    // 0.125, 0.375 and 0.125.
    for (int i = 0; i < 4; ++i) {
        const int down = i / 2, right = i % 2;
        const int corner = m_frameCorners[row.cell + down][column.cell + right];
        // A corner that names no pose is added with an empty handle and its full weight, not left
        // out.
        const bool exists = corner >= 0 && corner < int(std::size(m_poses));
        blend.Add(exists ? m_poses[corner] : CPoseHandle(),
                  (down ? row.share : 1 - row.share) * (right ? column.share : 1 - column.share));
    }
    SetPoseHandle(context, blend.Record(context, *this));
}

void CLeanMatrixUpdateNode::GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                                          CFootMotionArray& feet) const {
    // With -1 the feet become as many default states. A sequence that is set but not found leaves
    // them as they came in.
    if (const ISequence* sequence = FindSequence(context, m_hSequence))
        SampleFeet(*sequence, feet, root, {}, 0, false);
    else if (m_hSequence == -1)
        feet = CFootMotionArray(feet.Count());
}
