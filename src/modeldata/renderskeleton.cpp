/*
 * Registers the skeleton types for loading and saving, finds bones by name, and reads influence
 * flags that are stored as names.
 */
#include "modeldata/renderskeleton.h"

#include "morv0/text.h"
#include "schemalib/serialize.h"

CLASS(SkeletonBoneBounds_t, void)
CLASS(RenderSkeletonBone_t, void)
CLASS(CRenderSkeleton, void)
CLASS(CAttachment, void, .load = CALL(CAttachment::LoadInfluenceFlags))

int CRenderSkeleton::FindBone(std::string_view name) const {
    // Of several bones with the same name the first is found.
    for (int i = 0; i < m_bones.Count() && !name.empty(); ++i)
        if (K_stricmp_fast(m_bones[i].m_boneName, name) == 0) return i;
    return -1;
}

void CAttachment::LoadInfluenceFlags(CKV3TransferLoadContext& context) {
    const KeyValues3* flags = context.CurrentObject()->FindMember("m_influenceFlags");
    if (!flags) return;
    // Slots without an entry keep their value, and entries beyond the three slots are dropped.
    for (int i = 0; i < std::min(flags->GetArrayElementCount(), 3); ++i) {
        const char* flag = flags->GetArrayElement(i)->GetString();
        m_bInfluenceRootTransform[i] = K_stricmp_fast(flag, "ATTACHMENT_INFLUENCE_FLAGS_NONE") != 0;
    }
}
