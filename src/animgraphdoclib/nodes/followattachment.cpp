/*
 * Compiles a node that ties a bone to an attachment of the model. The document stores both by
 * name; Compile resolves them into the fixed data inside the update node. A failed lookup is
 * reported, and the node is still returned.
 */
#include "animgraph/nodes/followattachment.h"

#include "nodehelpers.h"

// Puts a bone of the child's pose where an attachment is.
class CAnimGraphDoc_FollowAttachmentNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_FollowAttachmentNode)
    NODE_INPUT(m_inputConnection, "In")
    FIELD(CUtlString, m_boneName, {}, .label = "Bone", .metadata = {ChoiceOf("Bone")})
    FIELD(CUtlString, m_attachmentName, {}, .label = "Target Attachment", .metadata = {ChoiceOf("Attachment")})
    FIELD(bool, m_bMatchTranslation, false, .label = "Match Translation")
    FIELD(bool, m_bMatchRotation, false, .label = "Match Rotation")
    END_FIELDS
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_FollowAttachmentNode, CAnimGraphDoc_Node, .label = "Follow Attachment",
                .metadata = {{"Color", 0x009282ff}})

CSmartPtr<CAnimUpdateNodeBase>
CAnimGraphDoc_FollowAttachmentNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CFollowAttachmentUpdateNode> node(new CFollowAttachmentUpdateNode);
    node->m_pChildNode.m_nodeIndex = context.CompileChildNode(m_inputConnection);
    FollowAttachmentSettings_t& settings = node->m_opFixedData;
    // Copies into the nested fixed data, not into the node itself. The bone index and the
    // attachment are stored by name in the document, so they are resolved separately below.
    CopySettings(*this, settings);
    settings.m_boneIndex = FindBone(context, m_boneName);
    // A negative index means that the bone was not found. Compilation goes on, so a bad attachment
    // is reported in the same run.
    if (settings.m_boneIndex < 0) context.Error(this, "Invalid Bone");
    settings.m_attachment =
        CompileAttachment(m_attachmentName, *this, context, "Follow Attachment node does not have a valid attachment");
    return node;
}
