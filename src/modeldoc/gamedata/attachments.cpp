/*
 * Registers the attachment nodes, works out which bones an attachment follows, finds attachments
 * by name, and offers those of a compiled model as choices in the editor. The preview node's hook
 * passes its model name to GetAttachmentChoices, which loads the model and reads the names from
 * its data.
 */
#include "modeldoc/gamedata/attachments.h"

#include "common/names.h"
#include "common/resourcename.h"
#include "iface/globals.h"
#include "modeldata/model.h"
#include "modeldata/resourcedata.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/modeldoc.h"

#include <algorithm>

MODEL_NODE(AttachmentBase, CModelDocAttachmentBase, CModelDocBoneRelativeNode, .kind = MODELDOC_ABSTRACT)
MODEL_NODE(Attachment, CModelDocAttachment, CModelDocAttachmentBase, .names = NAMES_ATTACHMENT,
           .reference = REFERENCE_ATTACHMENT, .parents = {"AttachmentList"}, .icon = "attachment",
           .description = "Attachment point that the game can use for gameplay, particles, etc.",
           .traits = MODELDOC_TRAIT_1)
PLAIN_MODEL_NODE(AttachmentInfluence, "AttachmentBase", .parents = {"Attachment"}, .icon = "attachment_influence",
                 .description = "Additional influence for the attachment.")
MODEL_NODE(Attachment_Camera_Preview, CModelDocAttachmentCamera, CModelDocNode, .name = "Attachment Camera Preview",
           .parents = {"Attachment"}, .icon = "attachment_camera",
           .description = "Preview helper for using an attachment as a camera position.")
MODEL_NODE(Attachment_Preview_Model, CModelDocAttachmentPreviewModel, CModelDocNode, .name = "Attachment Preview Model",
           .parents = {"Attachment"}, .icon = "attachment_model_preview",
           .description = "Helper for previewing how a model may attach to the given attachment. Does NOT affect the "
                          "compiled model.")

void CModelDocAttachment::GetBoneNames(CUtlVector<CUtlString>& names) const {
    // The attachment is itself the first influence, with its own bone and weight. With hand at 0.2
    // and influences arm at 0.5 and hand at 0.3, the sorted bones are arm, hand, hand, so arm and
    // then hand are appended.
    CUtlVector<const CModelDocAttachmentBase*> influences;
    influences.push_back(this);
    float weight = m_flWeight;
    for (const auto* influence : GetChildrenOfType<CModelDocAttachmentBase>(ModelDocDepth::Folders, FIND_ENABLED)) {
        influences.push_back(influence);
        weight += influence->m_flWeight;
    }
    // Without any total weight only the attachment's own bone counts. This must come before the
    // sort, while the attachment is still the first entry.
    if (weight == 0) influences.resize(1);
    // A stable sort keeps equal weights in their order, so the attachment's own bone stays ahead
    // of an influence that weighs the same.
    std::ranges::stable_sort(influences, std::greater(), &CModelDocAttachmentBase::m_flWeight);
    for (const CModelDocAttachmentBase* influence : influences) AppendNewName(names, influence->m_ParentBoneName);
}

void CModelDocAttachment::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddWizardStep(steps, "New attachment name:", "name_prompt");
    AddAttributePickerWizardStep(
        steps, "Pick the parent bone for the attachment:", "parent_bone", REFERENCE_BONE, true);
}

const CModelDocAttachment* FindAttachment(const CModelDoc* document, const char* name) {
    // The cast also gives null for a node of another class that is found under the name.
    return document ? dynamic_cast<const CModelDocAttachment*>(document->FindNodeByName(NAMES_ATTACHMENT, name))
                    : nullptr;
}

// --- Attachments of another model -----------------------------------------------------------------------

bool GetAttachmentChoices(const char* modelName, CUtlVector<ToolAttrStringChoice_t>& choices) {
    CResourceName name;
    // The name must not be null. An empty or malformed one, or one of another resource type, is
    // turned down before anything is loaded.
    if (!*modelName || !name.Set(modelName) || !name.HasResourceType(ResourceType("kmdl")) || !g_pResourceSystem)
        return false;
    const CStrongHandle<InfoForResourceTypeCModel> model =
        g_pResourceSystem->FindOrLoadResource(name.Get(), "GetLocalAttachPointOffsetChoices");
    const CModel* data = GetResourceData(model);
    if (!data) return false;
    // Choices are appended to what the caller has. A model without attachments adds none and still
    // counts as a success.
    for (const CModel::Attachment_t& attachment : data->m_Attachments)
        choices.push_back({attachment.m_Attachment.m_name, attachment.m_Attachment.m_name, "", 0});
    return true;
}

const ToolAttrHooks CModelDocAttachmentPreviewModel::kAttachmentsOfModel{
    .textChoices = [](void*, const ToolAttrPath& path, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        // The path must start at a CModelDocAtom for the static cast to hold; an atom of another
        // class then becomes null and offers no choices.
        const auto* node =
            dynamic_cast<const CModelDocAttachmentPreviewModel*>(static_cast<CModelDocAtom*>(path.m_pObject));
        return node && GetAttachmentChoices(node->m_ModelName.Get(), choices);
    }};
