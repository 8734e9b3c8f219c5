#pragma once
// Places on a character that follow up to three of its bones.

#include "animgraph/poseaccessor.h"
#include "mathlib/decl_types.h"
#include "modeldata/model.h"

struct CAnimAttachment {
    FIELDS(CAnimAttachment)
    FIELD(Quaternion[3], m_influenceRotations) // of the attachment, as each bone sees it
    FIELD(Vector[3], m_influenceOffsets)
    FIELD(int32_t[3], m_influenceIndices) // the bones
    FIELD(float[3], m_influenceWeights)
    FIELD(uint8_t, m_numInfluences)
    END_FIELDS

    static constexpr int kModel = -1, kFirstBone = -2; // instead of a bone

    CAnimAttachment() = default;
    explicit CAnimAttachment(const CModel::Attachment_t& attachment);
    CAnimAttachment(int bone, const Vector& offset);

    bool IsValid() const { return m_numInfluences > 0; }

    // Where the first bone is, for one that isn't valid. What the weights lack to 1 counts as the model itself.
    CTransform GetModelSpaceTransform(const CAnimPose& pose) const;
    CTransform GetModelSpaceTransform(const IPoseAccessor& pose) const;
};
