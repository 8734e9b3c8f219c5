/*
 * Defines a node without inputs that takes a hand's pose from VR skeletal input. Compile first
 * resolves the hand settings that come with the model, then writes the node's own four choices
 * over the result. The motion range is offered in the editor only while the data source calls for
 * one.
 */
#include "animgraph/nodes/skeletalinput.h"

#include "animgraph/poses/skeletalinput.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/vrinput.h"
#include "modeldata/model.h"
#include "nodehelpers.h"

// The pose of a hand that a VR device tracks.
class CAnimGraphDoc_SkeletalInputNode final : public CAnimGraphDoc_Node {
public:
    FIELDS(CAnimGraphDoc_SkeletalInputNode)
    FIELD(AnimVrBoneTransformSource_t, m_transformSource, {}, .label = "Data Source", .changed = CHANGED(2))
    FIELD(AnimVRHandMotionRange_t, m_motionRange, {}, .label = "Motion Range",
          .state = STATE(self.HasMotionRange() ? Editable : Hidden))
    FIELD(bool, m_bEnableIK, true, .label = "Enable IK", .group = "+Retargetting")
    FIELD(bool, m_bEnableCollision, true, .label = "Enable Collision", .group = "+Retargetting")
    END_FIELDS

    bool HasMotionRange() const {
        // Decides only whether the editor shows m_motionRange; Compile writes that value whatever
        // the source is.
        return m_transformSource == AnimVrBoneTransformSource_t::AnimVrBoneTransformSource_MotionRange;
    }
    CSmartPtr<CAnimUpdateNodeBase> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
REFLECTED_CLASS(CAnimGraphDoc_SkeletalInputNode, CAnimGraphDoc_Node, .label = "DriskVR Skeletal Input",
                .metadata = {{"Color", 0x0e618bff}}, .reflect = ReflectRequiredComponent<CVRInputComponent>)

CSmartPtr<CAnimUpdateNodeBase> CAnimGraphDoc_SkeletalInputNode::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSkeletalInputUpdateNode> node(new CSkeletalInputUpdateNode);
    const CModel* model = context.GetModel();
    if (model) node->m_fixedOpData = ResolveHandSettings(*model, model->GetSkeletalInputSettings());
    // Either lack is an error, and the node is returned all the same. Without a model the message
    // has an empty name.
    if (!model || !model->m_SkeletalInputSettings)
        context.Error(this,
                      "Skeletal Input node requires the model to have Skeletal Input Settings.  Please add a Skeletal "
                      "Input Settings node to the model %s in ModelDoc",
                      model ? model->m_sName.Get() : "");
    // These must follow the assignment of the whole struct above, which would otherwise overwrite
    // them.
    node->m_fixedOpData.m_eMotionRange = m_motionRange;
    node->m_fixedOpData.m_eTransformSource = m_transformSource;
    node->m_fixedOpData.m_bEnableIK = m_bEnableIK;
    node->m_fixedOpData.m_bEnableCollision = m_bEnableCollision;
    return node;
}
