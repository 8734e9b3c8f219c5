/*
 * Declares the settings that pick the bone, the attachment and which parts of its transform to
 * copy, and the one-child node that hands them to its pose operation.
 */
#pragma once
// Puts a bone where an attachment is.

#include "animgraph/attachment.h"
#include "animgraph/updatenode.h"

struct FollowAttachmentSettings_t {
    FIELDS(FollowAttachmentSettings_t)
    FIELD(CAnimAttachment, m_attachment)
    FIELD(int32_t, m_boneIndex, -1)
    FIELD(bool, m_bMatchTranslation)
    FIELD(bool, m_bMatchRotation)
    END_FIELDS
};

class CFollowAttachmentUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CFollowAttachmentUpdateNode)
    FIELD(FollowAttachmentSettings_t, m_opFixedData)
    END_FIELDS
    void UpdatePose(CAnimUpdateContext& context) const override;
};
