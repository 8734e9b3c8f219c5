// Bones of a loaded model that are moved by others.

#include "modeldata/boneconstraints.h"

#include "mathlib/aimconstraint.h"
#include "meshprocessing/bonelist.h"
#include "modeldoc/constraints/posespace.h"
#include "modelload/meshparts.h"
#include "modelload/nodes.h"

namespace {

// Finds parts at any depth below the constraint and leaves out disabled ones.
template <class Node> CUtlVector<Node*> GetParts(const CModelDocNode& constraint) {
    return constraint.GetChildrenOfType<Node>(ModelDocDepth::All, FIND_ENABLED);
}

// Targets keep the order in which they are added, which matters to constraints whose last target
// has another role, as LacksInput shows. The hash is made from the name for attachments as well as
// for bones.
void AddTarget(CBaseConstraint& constraint, const CUtlString& name, bool isAttachment, const Vector& offset,
               const Quaternion& rotation, float weight) {
    CConstraintTarget& target = constraint.m_targets.emplace_back();
    target.m_sName = name;
    target.m_nBoneHash = CUtlStringToken(name).m_nHashCode;
    target.m_bIsAttachment = isAttachment;
    target.m_vOffset = offset;
    target.m_qOffset = rotation;
    target.m_flWeight = weight;
}

// Its place counts from where the bone is in the bind pose.
void AddSlave(CBaseConstraint& constraint, const CBoneList& bones, const CUtlString& name, const CTransform& place,
              float weight) {
    // The place is in the space of the bone: with an unturned bone at (0, 0, 10), a place of (1,
    // 0, 0) becomes (1, 0, 10). A name that isn't in the list leaves the place as it is.
    const int bone = bones.FindBone(name);
    const CTransform base = bone < 0 ? place : ConcatCTransforms(bones[bone].transform, place);
    CConstraintSlave& slave = constraint.m_slaves.emplace_back();
    slave.m_sName = name;
    slave.m_nBoneHash = CUtlStringToken(name).m_nHashCode;
    slave.m_vBasePosition = base.position;
    slave.m_qBaseOrientation = base.orientation;
    slave.m_flWeight = weight;
}

// Picks the class and fills in what only that kind of constraint has. The name, targets and slaves
// are the same for all kinds and are added by MakeConstraint.
std::unique_ptr<CBaseConstraint> MakeEmpty(const CModelDocAnimConstraintBase& node) {
    if (node.IsExactClass("AnimConstraintPoint")) return std::make_unique<CPointConstraint>();
    if (node.IsExactClass("AnimConstraintOrient")) return std::make_unique<COrientConstraint>();
    if (dynamic_cast<const CModelDocAnimConstraintParent*>(&node)) return std::make_unique<CParentConstraint>();
    if (const auto* aim = dynamic_cast<const CModelDocAnimConstraintAim*>(&node)) {
        auto constraint = std::make_unique<CAimConstraint>();
        // The node holds angles and the constraint a quaternion, so they are converted once, here.
        constraint->m_qAimOffset = AngleQuaternion(aim->m_AimOffset);
        constraint->m_nUpType = aim->m_nUpType;
        constraint->m_vUpVector = aim->m_vUpVector;
        return constraint;
    }
    if (const auto* twist = dynamic_cast<const CModelDocAnimConstraintTwist*>(&node)) {
        auto constraint = std::make_unique<CTwistConstraint>();
        constraint->m_bInverse = twist->m_bInverse;
        constraint->m_qParentBindRotation = AngleQuaternion(twist->m_ParentBindRotation);
        constraint->m_qChildBindRotation = AngleQuaternion(twist->m_ChildBindRotation);
        constraint->m_vUpVector = twist->m_vUpVector;
        return constraint;
    }
    if (const auto* tilt = dynamic_cast<const CModelDocAnimConstraintTiltTwist*>(&node)) {
        auto constraint = std::make_unique<CTiltTwistConstraint>();
        constraint->m_nTargetAxis = tilt->m_nInputAxis;
        constraint->m_nSlaveAxis = tilt->m_nSlaveAxis;
        return constraint;
    }
    if (const auto* morph = dynamic_cast<const CModelDocAnimConstraintMorph*>(&node)) {
        auto constraint = std::make_unique<CMorphConstraint>();
        constraint->m_sTargetMorph = morph->m_TargetMorphControl;
        constraint->m_nSlaveChannel = morph->m_nSlaveChannel;
        constraint->m_flMin = morph->m_flMin;
        constraint->m_flMax = morph->m_flMax;
        return constraint;
    }
    // MakeConstraint passes the null on, and AddConstraints then leaves the node out without a
    // message.
    return nullptr;
}

// Pose space constraints are copied as a whole and return early. All others are made empty and
// then get their targets from the input nodes and their slaves from the output nodes. Null for a
// kind that MakeEmpty doesn't know.
std::unique_ptr<CBoneConstraintBase> MakeConstraint(const CModelDocAnimConstraintBase& node, const CBoneList& bones) {
    // These hold the compiled form.
    if (const auto* bone = dynamic_cast<const CModelDocAnimConstraintPoseSpaceBone*>(&node))
        return std::make_unique<CBoneConstraintPoseSpaceBone>(bone->GetConstraint());
    if (const auto* morph = dynamic_cast<const CModelDocAnimConstraintPoseSpaceMorph*>(&node))
        return std::make_unique<CBoneConstraintPoseSpaceMorph>(morph->GetConstraint());

    std::unique_ptr<CBaseConstraint> constraint = MakeEmpty(node);
    if (!constraint) return nullptr;
    constraint->m_name = node.GetName();
    // Those of one bone may have their own offset, which turns about X, Y and Z in this order.
    CTransform offset;
    // For other kinds the offset stays as constructed, and addInput can apply it to all alike.
    const auto* parent = dynamic_cast<const CModelDocAnimConstraintParent*>(&node);
    if (parent) {
        offset.position = parent->m_vTranslationOffset;
        for (int axis = 0; axis < 3; ++axis) {
            Vector direction;
            direction[axis] = 1;
            // The new turn is multiplied from the left, so the earlier ones act first: after the
            // loop this is Z * Y * X. Swapping the arguments would reverse the order.
            offset.orientation = QuaternionMultiply(AxisAngleQuaternion(parent->m_eRotationOffsetXYZ[axis], direction),
                                                    offset.orientation);
        }
        // A parent constraint can name its bone itself, and slave nodes may add more. The empty
        // place means that the base is the bone's own bind pose.
        if (!parent->m_sConstrainedBoneName.empty())
            AddSlave(*constraint, bones, parent->m_sConstrainedBoneName, {}, parent->m_flWeight);
    }
    // The offset counts within the space of the input: an unturned input origin of (0, 0, 5) and
    // an offset of (1, 0, 0) give (1, 0, 5). The 1 in the transform is its scale.
    const auto addInput = [&](const auto& input, const CUtlString& name, bool isAttachment) {
        const CTransform place =
            ConcatCTransforms({input.m_vRelativeOrigin, 1, AngleQuaternion(input.m_aRelativeAngles)}, offset);
        AddTarget(*constraint, name, isAttachment, place.position, place.orientation, input.m_flWeight);
    };
    // Bones come before attachments among the targets, whatever their order in the node. This
    // decides which target is the last one.
    for (const auto* input : GetParts<CModelDocAnimConstraintBoneInput>(node))
        addInput(*input, input->m_ParentBoneName, false);
    for (const auto* input : GetParts<CModelDocAnimConstraintAttachmentInput>(node))
        addInput(*input, input->m_ParentAttachmentName, true);
    // Outputs add slaves with a place relative to their bone, which AddSlave turns into one in the
    // model.
    for (const auto* output : GetParts<CModelDocAnimConstraintSlave>(node)) {
        const CTransform place{output->m_vRelativeOrigin, 1, AngleQuaternion(output->m_aRelativeAngles)};
        AddSlave(*constraint, bones, output->m_ParentBoneName, place, output->m_flWeight);
    }
    return constraint;
}

// New ones do: their last input says what is up, which leaves none to aim at.
bool LacksInput(const CBoneConstraintBase& constraint) {
    // With these up types and two targets, one is left to aim at. A constraint without any targets
    // isn't meant here, and the cast makes this false for every kind but aim.
    const auto* aim = dynamic_cast<const CAimConstraint*>(&constraint);
    return aim && aim->m_targets.size() == 1 &&
           (aim->m_nUpType == AIM_UP_OBJECT_ROTATION || aim->m_nUpType == AIM_UP_OBJECT);
}

} // namespace

// Constraints join the mesh in the order in which GetNodes gives their nodes.
void AddConstraints(const CModelDoc& document, const CBoneList& bones, CRenderMesh& mesh, CModelDocErrorList& errors) {
    for (const auto* node : GetNodes<CModelDocAnimConstraintBase>(document)) {
        std::unique_ptr<CBoneConstraintBase> constraint = MakeConstraint(*node, bones);
        if (!constraint) continue;
        // This only warns. The constraint is still added below, so the mesh holds what the
        // document says.
        if (LacksInput(*constraint))
            errors.ReportWarning(node,
                                 "%s%s%s does nothing: with its up type, the last input says what is up, and it has no "
                                 "other to aim at",
                                 node->GetTypeName(),
                                 *node->GetName() ? " " : "",
                                 node->GetName());
        mesh.m_constraints.push_back(std::move(constraint));
    }
}
