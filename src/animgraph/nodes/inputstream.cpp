/*
 * Turns bone transforms handed in from outside into the node's pose. SetInputStream checks them
 * and stores them with their space in the instance data, UpdatePose records an operation with a
 * copy of them, and Execute later writes that copy over a bind pose. The space None is the sign
 * between these steps that there is nothing to show but the bind pose.
 */
#include "animgraph/nodes/inputstream.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"

ENUM_ROWS(PoseStreamSpace, POSE_STREAM_SPACES)
CLASS(InputStreamInstanceData, void, .name = "InputStreamNode")
UPDATE_NODE_CLASS(CInputStreamUpdateNode, CLeafUpdateNode)
CLASS(IInputStreamAnimNodeInstance, void)
REFLECTED_CLASS(CInputStreamAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CInputStreamAnimNodeInstance, CAnimNodeInstanceBase, IInputStreamAnimNodeInstance))

namespace {

class CInputStreamPoseOperation final : public CPoseOperation {
public:
    FIELDS(CInputStreamPoseOperation)
    END_FIELDS
    CInputStreamPoseOperation(CPoseRecipe& recipe, std::span<const CTransform> bones, PoseStreamSpace space)
        : m_Bones(recipe.Copy(bones)), m_eSpace(space) {}

    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose = context.AllocateBindPose();
        if (m_eSpace == PoseStreamSpace::None) return pose;
        // The pose can have fewer bones at its level of detail than the stream, so the smaller
        // count bounds both. Bones beyond it keep the bind pose.
        const int count = std::min(pose->GetLODBoneCount(), int(m_Bones.size()));
        // World transforms are taken back through the character's own place in the world. Those in
        // model space meet an identity and stay as they are.
        const CTransform toModel =
            m_eSpace == PoseStreamSpace::World ? InvertCTransform(context.GetWorldTransform()) : CTransform();
        for (int bone = 0; bone < count; ++bone) { // parents come first
            if (m_eSpace == PoseStreamSpace::Local)
                pose->SetLocalTransform(bone, m_Bones[bone]);
            else
                pose->SetModelSpaceTransform(bone, ConcatCTransforms(toModel, m_Bones[bone]));
        }
        return pose;
    }

private:
    // Views the recipe's copy, so a later SetInputStream does not change an operation already
    // recorded.
    std::span<const CTransform> m_Bones;
    PoseStreamSpace m_eSpace;
};
CLASS(CInputStreamPoseOperation, CPoseOperation)

} // namespace

void CInputStreamUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CLeafUpdateNode::AllocateInstanceData(builder);
    const CSmartPtr<CAnimSkeleton> skeleton = builder.m_Graph.GetSkeleton();
    // Without a skeleton the array has no elements, and only an empty stream fits.
    m_bones = builder.AddSavedArray<CTransform>("m_bones", skeleton ? skeleton->m_parents.Count() : 0);
    m_data = builder.Add<InputStreamInstanceData>();
}

void CInputStreamUpdateNode::SetInputStream(CAnimUpdateContext& context, std::span<const CTransform> bones,
                                            PoseStreamSpace space) const {
    // A single transform that is not finite rejects the whole stream, and what was set before
    // stays on show.
    if (!std::ranges::all_of(bones, &IsFinite)) return;
    // The count must match exactly: if 60 bones are expected, 59 give None and so the bind pose,
    // not a partly filled one.
    const bool fits = bones.size() == size_t(GetBoneCount());
    context.Get(m_data).m_eSpace = fits ? space : PoseStreamSpace::None;
    if (fits) std::ranges::copy(bones, context.Get(m_bones).begin());
}

void CInputStreamUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context,
                  context.AddPoseOperation<CInputStreamPoseOperation>(
                      *this, std::span<const CTransform>(context.Get(m_bones)), context.Get(m_data).m_eSpace));
}

const AnimNodeInstanceKind& CInputStreamUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CInputStreamAnimNodeInstance>;
}
