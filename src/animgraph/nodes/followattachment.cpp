/*
 * Moves one bone onto an attachment, as a step added to the pose recipe behind the child's pose.
 * UpdatePose only records the operation; bones are read and written later, when Execute runs with
 * the settings kept in the node.
 */
#include "animgraph/nodes/followattachment.h"

#include "animgraph/nodes/children.h"

CLASS(FollowAttachmentSettings_t, void)
UPDATE_NODE_CLASS(CFollowAttachmentUpdateNode, CUnaryUpdateNode)

namespace {

class CFollowAttachmentPoseOperation final : public CPoseOperation {
public:
    FIELDS(CFollowAttachmentPoseOperation)
    END_FIELDS
    CFollowAttachmentPoseOperation(CPoseRecipe& recipe, CPoseHandle input, const FollowAttachmentSettings_t& settings)
        : m_hInput(input), m_Settings(settings) {
        recipe.Use(input);
    }
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
        const int bone = m_Settings.m_boneIndex;
        // An index outside the skeleton, such as the default -1, leaves the child's pose as it is.
        if (bone < 0 || bone >= pose->GetBoneCount()) return pose;
        // Read before the bone is written, so an attachment that depends on this bone is still
        // taken from the child's pose.
        const CTransform attachment = m_Settings.m_attachment.GetModelSpaceTransform(*pose);
        CTransform transform = pose->GetModelSpaceTransform(bone);
        // Scale goes along with the position, not with the rotation.
        if (m_Settings.m_bMatchTranslation) {
            transform.position = attachment.position;
            transform.scale = attachment.scale;
        }
        if (m_Settings.m_bMatchRotation) transform.orientation = attachment.orientation;
        pose->SetModelSpaceTransform(bone, transform);
        return pose;
    }

private:
    CPoseHandle m_hInput;
    // Not a copy, so the settings must outlive the operation.
    const FollowAttachmentSettings_t& m_Settings;
};
CLASS(CFollowAttachmentPoseOperation, CPoseOperation)

} // namespace

void CFollowAttachmentUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context,
                  context.AddPoseOperation<CFollowAttachmentPoseOperation>(
                      *this, GetPoseOf(m_pChildNode, context), m_opFixedData));
}
