#pragma once
// A model that a configuration attaches to another one, or to another attached model.

#include "modeldata/modelconfigapply.h"
#include "toolmodels/modelinstance.h"

class CToolModelInstance_ConfigNode final : public CBaseToolsModelInstance {
public:
    // `sibling` is the attached model on which it hangs; null: the parent itself.
    CToolModelInstance_ConfigNode(CBaseToolsModelInstance& parent, CToolModelInstance_ConfigNode* sibling,
                                  const ModelConfigAttachedModel_t& attached);

    matrix3x4_t GetLocalTransform(); // below the parent

    matrix3x4_t GetWorldTransform() const override;
    bool IsVisible() const override { return m_Parent.IsVisible(); }
    void* GetHitOwner() const override { return m_Parent.GetHitOwner(); }
    int GetForcedLOD() const override { return m_Parent.GetForcedLOD(); }
    int GetShadowMode() const override { return m_Parent.GetShadowMode(); }
    uint64_t GetRenderSelectionFlags(CToolRenderContext& context) const override {
        return m_Parent.GetRenderSelectionFlags(context);
    }
    bool NeedsAnimationHelper() const override { return m_Parent.NeedsAnimationHelper(); }
    CBaseToolsModelInstance* GetFollowedInstance() const override;
    bool FollowsFlexWeights() const override { return m_bFollowsFlexWeights; }
    std::shared_ptr<IPhysicsWorld> GetPhysicsWorld() const override { return m_Parent.GetPhysicsWorld(); }
    bool WantsSoftBody() const override { return m_Parent.WantsSoftBody(); }
    CUtlString GetDebugName() const override { return m_Parent.GetDebugName(); }
    void OnInstanceChanged() override { m_Parent.OnInstanceChanged(); } // which draws it
    void OnModelChanged() override { m_Parent.UpdateGeometry(); }

private:
    CBaseToolsModelInstance& m_Parent;
    CToolModelInstance_ConfigNode* const m_pSibling;
    // The configuration may go with its model's file before this does.
    const ModelConfigAttachmentType_t m_Type;
    const CUtlString m_Attachment, m_OwnAttachment;
    const CTransform m_Offset;
    const bool m_bFollowsFlexWeights;
};
