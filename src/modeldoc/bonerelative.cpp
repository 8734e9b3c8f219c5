/*
 * Validates the bone name that a node refers to. It reports in pass 1 only, and accepts an empty
 * name or a node without a document.
 */
#include "modeldoc/bonerelative.h"

#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"

MODEL_NODE(BoneRelativeNode, CModelDocBoneRelativeNode, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .traits = MODELDOC_TRAIT_6)

void CModelDocBoneRelativeNode::Validate(CModelDocErrorList& errors, int pass) const {
    if (pass != 1 || !GetDocument() || m_ParentBoneName.empty()) return;
    const CModelDocNode* bone = GetDocument()->FindNodeByName(NAMES_BONE, m_ParentBoneName.Get());
    // The name may be found and still belong to a node that isn't a bone.
    if (!bone || !bone->IsA("Bone")) errors.ReportWarning(this, "Unknown bone '%s'", m_ParentBoneName.Get());
}
