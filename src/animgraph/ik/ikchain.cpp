/*
 * Loads the IK chains of a model from its stored data and answers questions about their bones and
 * axes. GetIKChains is the way in: the first call for a model loads the list under a lock, and
 * later calls return the same list. Each chain is filled from the data, and then FindBones looks
 * up its names in the model and works out a hinge axis from the bind pose. A negative bone index
 * means that there is no bone, and a zero hinge axis that none could be found.
 */
#include "animgraph/ik/ikchain.h"

#include "animgraph/convars.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <atomic>
#include <mutex>

// Both names must be defined before make_class_list.h is included below. LoadIKChains registers
// the resulting list.
#define CLASS_LIST g_IKConstraintClasses
#define CLASS_LIST_FILE "animgraph/ik/ikconstraintclasses.inc"
#include "modeldata/model.h"
#include "schemalib/make_class_list.h"

static constexpr EnumRow kPoleAxes[] = {{0, "IKChainDataPoleVectorForAxis::X", "X (Red   / Forward)"},
                                        {1, "IKChainDataPoleVectorForAxis::Y", "Y (Green / Left)"},
                                        {2, "IKChainDataPoleVectorForAxis::Z", "Z (Blue  / Up)"}};
// The fallback of 1 is Y, the axis that GetPoleVectorAxis also gives for a value it doesn't know.
constinit const EnumInfo enumInfo_IKChainDataPoleVectorForAxis{
    "IKChainDataPoleVectorForAxis", sizeof(IKChainDataPoleVectorForAxis), kPoleAxes, {.anyCase = true, .fallback = 1}};
CLASS(IKChainJointData, void)
CLASS(IKAttachmentNameAndData_t, void)
CLASS(IKChainData, void)

bool IKChainJointData::HasHingeConstraint() const {
    return std::ranges::any_of(m_JointConstraintData, [](const auto& constraint) {
        return constraint && constraint->GetConstraintType() == IKConstraintType::Hinge;
    });
}

// The first hinge wins and empty entries are skipped. Without a hinge the result is Y, so a caller
// that has to tell the difference asks HasHingeConstraint.
Vector IKChainJointData::GetHingeAxis() const {
    for (const auto& constraint : m_JointConstraintData)
        if (constraint && constraint->GetConstraintType() == IKConstraintType::Hinge) return constraint->GetHingeAxis();
    return {0, 1, 0};
}

// Negative numbers count upwards from the chain: -1 is the parent joint's bone, and -3 is two
// bones above that. Past the top of the skeleton, or past the last joint, the result is negative.
int IKChainData::GetJointBoneIndex(const CModel& model, int joint) const {
    if (joint >= 0) return m_Joints.IsValidIndex(joint) ? m_Joints[joint].m_Bone.m_nIndex : -1;
    int bone = m_ParentJoint.m_Bone.m_nIndex;
    for (; joint < -1 && bone >= 0; ++joint) bone = model.GetBoneParent(bone);
    return bone;
}

Vector IKChainData::GetPoleVectorAxis() const {
    switch (m_PoleVectorForAxis) {
    case IKChainDataPoleVectorForAxis::X: return {1, 0, 0};
    case IKChainDataPoleVectorForAxis::Z: return {0, 0, 1};
    default: return {0, 1, 0};
    }
}

Vector IKChainData::GetLimbHingeAxis() const {
    if (m_bUseNewPoleVectorForAxis) return GetPoleVectorAxis();
    // A hinge constraint comes first, then the axis from the bind pose, then the default Y. The
    // chain must have at least two joints.
    return m_Joints[1].HasHingeConstraint() || m_vBoundHingeAxis == Vector() ? m_Joints[1].GetHingeAxis()
                                                                             : m_vBoundHingeAxis;
}

Vector GetHingeAxisBetween(const CTransform& fixed, const CTransform& middle, const CTransform& end) {
    const Vector up = VectorNormalized(fixed.position - middle.position);
    const Vector down = VectorNormalized(end.position - middle.position);
    // Within about 2.6 degrees of straight or fully folded, the cross product is too small to give
    // an axis.
    if (std::abs(std::abs(DotProduct(up, down)) - 1) <= 0.001f) return {};
    const Quaternion& turn = middle.orientation;
    // The conjugate undoes the middle joint's orientation, so the axis is in that joint's own
    // space and stays valid when the joint turns.
    return VectorNormalized(QuaternionRotate({-turn.x, -turn.y, -turn.z, turn.w}, CrossProduct(up, down)));
}

bool IKChainData::PassesDebugChainFilter() const {
    const char* filter = ik_debug_chain_to_filter_by.Get();
    // No filter or an empty one lets each chain pass; otherwise its text may be anywhere in the
    // name.
    return !filter || !*filter || K_stristr_fast(m_Name, filter) != std::string_view::npos;
}

// --- Loading ------------------------------------------------------------------------------------------------

static void FindBones(IKChainData& chain, const CModel& model) {
    const auto find = [&](IKBoneNameAndIndex_t& bone) { bone.m_nIndex = model.FindBoneIndex(bone.m_Name); };
    for (IKChainJointData& joint : chain.m_Joints) find(joint.m_Bone);
    IKBoneNameAndIndex_t& parent = chain.m_ParentJoint.m_Bone;
    find(parent);
    // This needs the index of the first joint, which the loop above has just set.
    if (parent.m_Name.IsEmpty() && !chain.m_Joints.IsEmpty()) // model documents leave it to us
        parent.m_nIndex = model.GetBoneParent(chain.m_Joints[0].m_Bone.m_nIndex);
    find(chain.m_DefaultTargetSettings.m_Bone);
    if (chain.m_Joints.Count() >= 3) {
        const auto getBound = [&](int joint) {
            return model.GetBindModelTransform({}, chain.m_Joints[joint].m_Bone.m_nIndex);
        };
        const auto isMissing = [](const IKChainJointData& joint) { return joint.m_Bone.m_nIndex < 0; };
        // Bind transforms are only asked for when the first three bones were all found; otherwise
        // the axis stays as it was.
        if (std::ranges::none_of(std::span(chain.m_Joints).first(3), isMissing))
            chain.m_vBoundHingeAxis = GetHingeAxisBetween(getBound(0), getBound(1), getBound(2));
    }

    IKAttachmentNameAndData_t& end = chain.m_EndEffectorFixedOffsetAttachment;
    const auto attachment =
        std::ranges::find(model.m_Attachments, CUtlStringToken(end.m_Name), &CModel::Attachment_t::m_Name);
    // If no attachment has the name, m_Attachment is left alone, and GetChainEnd uses the last
    // joint unless it is valid.
    if (attachment != model.m_Attachments.end()) end.m_Attachment = CAnimAttachment(*attachment);
}

static CUtlVector<IKChainData> LoadIKChains(const CModel& model) {
    // A static initializer runs once even with several threads, and here it runs before the first
    // LoadObject.
    static const bool registered = (RegisterClasses(g_IKConstraintClasses), true);
    (void)registered;

    CUtlVector<IKChainData> chains;
    const KeyValues3* stored = model.m_IKData.FindMember("m_IKChains");
    for (int i = 0; stored && i < stored->GetArrayElementCount(); ++i) {
        CUtlString errors;
        // A chain with errors stays in the list, so positions in the list match those in the
        // stored array.
        if (!LoadObject(chains.emplace_back(), *stored->GetArrayElement(i), &errors))
            Warning("IK chain %d of model %s: %s\n", i, model.m_sName.Get(), errors.Get());
        FindBones(chains.back(), model);
    }
    return chains;
}

const CUtlVector<IKChainData>& GetIKChains(const CModel& model) {
    // Every foot of every character asks, so nobody waits once they are there.
    const std::atomic_ref<bool> isReady(model.m_bHasIKChains);
    // The acquire pairs with the release below: whoever sees true also sees the finished list and
    // needs no lock.
    if (!isReady.load(std::memory_order_acquire)) {
        static std::mutex mutex;
        const std::lock_guard lock(mutex);
        // Another thread may have loaded the list while this one waited for the lock.
        if (!model.m_pIKChains)
            model.m_pIKChains = std::make_shared<const CUtlVector<IKChainData>>(LoadIKChains(model));
        // Set only after the pointer, or another thread could skip the lock and read a list that
        // isn't there yet.
        isReady.store(true, std::memory_order_release);
    }
    return *static_cast<const CUtlVector<IKChainData>*>(model.m_pIKChains.get());
}
