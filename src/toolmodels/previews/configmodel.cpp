/*
 * A model instance whose place, visibility and other answers come from the instance that carries
 * it. The constructor copies what it needs from the configuration's element, loads the model and
 * sets its look. Its place is worked out anew on each call, up the chain of siblings to the
 * parent, so it keeps up with their poses.
 */
#include "toolmodels/previews/configmodel.h"

#include "iface/globals.h"
#include "toolmodels/instancemanager.h"

using enum ModelConfigAttachmentType_t;

CToolModelInstance_ConfigNode::CToolModelInstance_ConfigNode(CBaseToolsModelInstance& parent,
                                                             CToolModelInstance_ConfigNode* sibling,
                                                             const ModelConfigAttachedModel_t& attached)
    : m_Parent(parent), m_pSibling(sibling), m_Type(attached.m_pElement->m_AttachmentType),
      m_Attachment(attached.m_pElement->m_AttachmentName),
      m_OwnAttachment(attached.m_pElement->m_LocalAttachmentOffsetName),
      m_Offset{attached.m_pElement->m_vOffset, 1, AngleQuaternion(attached.m_pElement->m_aAngOffset)},
      m_bFollowsFlexWeights(attached.m_pElement->m_bBoneMergeFlex) {
    // Init has to come before SetModel. Previews are off, so that this model doesn't attach models
    // of its own configurations in turn.
    Init(MODELINSTANCE_CASTS_SHADOWS | MODELINSTANCE_OF_GAME | MODELINSTANCE_NO_PREVIEWS |
         (parent.HasFlags(MODELINSTANCE_SHOWS_COLLISION) ? uint32_t(MODELINSTANCE_SHOWS_COLLISION) : 0));
    ModelHandle model = attached.m_pElement->m_hModel;
    // The handle may name a file that isn't loaded yet. If loading fails, the name is noted and
    // the handle is set as it is.
    if (model && !model.Get()->data && g_pResourceSystem) {
        if (ResourceBinding_t* loaded =
                g_pResourceSystem->FindOrLoadResource(model.GetName(), "CToolModelInstance_ConfigNode"))
            model = loaded;
        else
            CModelInstanceManager::NoteMissing(model.GetName());
    }
    SetModel(model);

    const ModelConfigTargetState_t& changes = attached.m_State;
    CModelState state = GetModelState();
    state.SetBodyGroupChoices(changes.m_Bodygroups);
    if (changes.m_MaterialGroup) state.SetMaterialGroup(*changes.m_MaterialGroup);
    if (changes.m_RenderColor) state.SetRenderColor(*changes.m_RenderColor);
    SetModelState(state);
}

static CTransform GetTransform(const matrix3x4_t& matrix) {
    Vector x, y, z;
    MatrixGetColumns(matrix, &x, &y, &z);
    CTransform transform;
    CTransformFromAxes(transform, x, y, z, matrix.Position());
    return transform;
}

// Starts from the sibling's place, or from the parent's origin without one. Example: a sibling at
// (10, 0, 0), unrotated and at scale 1, with an offset of (0, 0, 5), gives (10, 0, 5).
matrix3x4_t CToolModelInstance_ConfigNode::GetLocalTransform() {
    CTransform place;
    if (m_pSibling) place = GetTransform(m_pSibling->GetLocalTransform());
    if (m_Type == MODEL_CONFIG_ATTACHMENT_BONE_OR_ATTACHMENT) {
        CBaseToolsModelInstance& target = m_pSibling ? *m_pSibling : m_Parent;
        // A name that isn't found leaves the place at the origin of the target.
        place = target.GetAttachmentTransform(place, m_Attachment.Get()).value_or(place);
        // That attachment of its own lands there.
        if (GetModelData() && GetModelData()->FindAttachment(CUtlStringToken(m_OwnAttachment)))
            if (const auto own = GetAttachmentTransform({}, m_OwnAttachment.Get()))
                place = ConcatCTransforms(place, InvertCTransform(*own));
    }
    // A merged model gets its bones from the followed instance, so an offset would shift it away
    // from them.
    if (m_Type != MODEL_CONFIG_ATTACHMENT_BONEMERGE) place = ConcatCTransforms(place, m_Offset);
    return QuaternionMatrixUniformScale(place.orientation, place.position, place.scale);
}

matrix3x4_t CToolModelInstance_ConfigNode::GetWorldTransform() const {
    matrix3x4_t placed;
    // The cast is needed because looking up an attachment isn't const.
    ConcatTransforms(
        m_Parent.GetWorldTransform(), const_cast<CToolModelInstance_ConfigNode*>(this)->GetLocalTransform(), placed);
    return placed;
}

CBaseToolsModelInstance* CToolModelInstance_ConfigNode::GetFollowedInstance() const {
    if (m_Type != MODEL_CONFIG_ATTACHMENT_BONEMERGE) return nullptr;
    return m_pSibling ? m_pSibling : &m_Parent;
}
