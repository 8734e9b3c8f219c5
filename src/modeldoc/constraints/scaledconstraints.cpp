// Constraints of a model that is scaled and mirrored, so that they move its bones as before.
//
// A mirrored bone stays right-handed by its Y axis, which then runs against the mirrored one. What the bone sees
// changes along with that, and with the half turn of flipped bones.

#include "mathlib/aimconstraint.h"
#include "meshprocessing/scaleandmirror.h"
#include "modeldoc/bone.h"
#include "modeldoc/constraints/ikchains.h"
#include "modeldoc/constraints/posespace.h"
#include "modeldoc/modeldoc.h"
#include "modeldoc/placement.h"

#include <cmath>

namespace {

// In the order x, y, z, w. With w = 0 these are turns by 180 degrees; the one about Y reverses X
// and Z, the one about Z reverses X and Y.
constexpr Quaternion kHalfTurnY{0, 1, 0, 0}, kHalfTurnZ{0, 0, 1, 0};

// By which the axes change that a bone sees, or the model.
Vector GetSigns(const CScaleAndMirrorSettings& settings, bool isBone = true) {
    const auto sign = [](bool isOther) { return isOther ? -1.0f : 1.0f; };
    // What is relative to the model follows the mirrored axes directly.
    if (!isBone) return {sign(settings.m_bMirrorX), sign(settings.m_bMirrorY), sign(settings.m_bMirrorZ)};
    const float forward = sign(settings.m_bFlipBoneForward);
    // If only the winding flips this is (1, -1, 1), if only the bones are flipped (-1, 1, -1), and
    // with both (-1, -1, -1).
    return {forward, sign(settings.FlipsWinding()), forward};
}

// Whether bones turn the other way about their X and Z axes. About Y they never do.
bool TurnsBack(const CScaleAndMirrorSettings& settings) {
    // Mirroring Y reverses turns about X and Z, and so does the half turn about Y. Together they
    // cancel out, hence the comparison for being different.
    return settings.FlipsWinding() != settings.m_bFlipBoneForward;
}

void ConvertTurn(const CScaleAndMirrorSettings& settings, Quaternion& turn) {
    // Negating x and z of the quaternion reverses the turn about these axes and keeps its part
    // about Y.
    if (TurnsBack(settings)) turn = {-turn.x, turn.y, -turn.z, turn.w};
}
void ConvertTurn(const CScaleAndMirrorSettings& settings, QAngle& turn) {
    Quaternion rotation = AngleQuaternion(turn);
    ConvertTurn(settings, rotation);
    turn = QuaternionAngles(rotation);
}

// Else what the bone is relative to is the model.
bool HasParentBone(const CModelDocNode& constraint, const CUtlString& name) {
    const CModelDoc* document = constraint.GetDocument();
    const auto* bone =
        dynamic_cast<const CModelDocBone*>(document ? document->FindNodeByName(NAMES_BONE, name.Get()) : nullptr);
    // Only a bone that is found and has no parent gives false. An unknown name, or a node outside
    // a document, counts as having a parent.
    return !bone || bone->GetParentBone();
}
bool MovesBonesWithParents(const CModelDocAnimConstraintBase& constraint) {
    CUtlVector<CUtlString> names;
    constraint.GetOutputBoneNames(names);
    // The first output decides for all of them. Without outputs, bone space is assumed.
    return names.empty() || HasParentBone(constraint, names[0]);
}

} // namespace

void CModelDocAnimConstraintAim::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    MarkModified();
    // The constraint makes a frame of its own, whose Y axis points at the target. Its X axis follows from the others.
    Quaternion offset = AngleQuaternion(m_AimOffset);
    // The turn is mirrored first and then gets a half turn on its left, which brings the frame's Y
    // axis back towards the target. An offset of zero becomes a half turn about Z.
    if (settings.FlipsWinding())
        offset = QuaternionMultiply(kHalfTurnZ, Quaternion(-offset.x, offset.y, -offset.z, offset.w));
    // Goes on the right, on the side of the bone, because flipping changes the bone's own axes and
    // not the frame. Quaternion products depend on this order.
    if (settings.m_bFlipBoneForward) offset = QuaternionMultiply(offset, kHalfTurnY);
    m_AimOffset = QuaternionAngles(offset);
    // Decides which signs fit the up vector: those of a bone if it is given in the space of an
    // object or of a parent bone, else those of the model.
    const bool isSeenByBone =
        m_nUpType == AIM_UP_OBJECT_ROTATION || (m_nUpType == AIM_UP_PARENT_ROTATION && MovesBonesWithParents(*this));
    m_vUpVector = VectorNormalized(GetSigns(settings, isSeenByBone) * m_vUpVector);
}

void CModelDocAnimConstraintParent::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    MarkModified();
    // With a scale of 2 and flipped winding, an offset of (2, 3, 0) becomes (4, -6, 0). The
    // rotation below changes signs only, as angles don't scale.
    m_vTranslationOffset = GetSigns(settings) * m_vTranslationOffset * settings.m_flScale;
    if (TurnsBack(settings)) m_eRotationOffsetXYZ = Vector(-1, 1, -1) * m_eRotationOffsetXYZ;
}

void CModelDocAnimConstraintTwist::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    MarkModified();
    // Both bind rotations get the same conversion, so that the twist measured between them still
    // fits.
    for (QAngle* bind : {&m_ParentBindRotation, &m_ChildBindRotation}) ConvertTurn(settings, *bind);
    m_vUpVector = GetSigns(settings) * m_vUpVector;
}

void CModelDocAnimConstraintTiltTwist::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    constexpr int kY = 1;
    // Turns about Y keep their direction while those about X and Z reverse. If input and output
    // are both about Y, or neither is, they change alike and the weight still holds. If just one
    // is, a weight of 0.5 has to become -0.5.
    if (!TurnsBack(settings) || (m_nInputAxis == kY) == (m_nSlaveAxis == kY)) return;
    for (auto* output : GetChildrenOfType<CModelDocAnimConstraintSlave>(ModelDocDepth::All)) {
        output->MarkModified();
        output->m_flWeight = -output->m_flWeight;
    }
}

void CModelDocAnimConstraintMorph::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    // Channels 0 to 2 are moves along X, Y and Z, and 3 to 5 are turns about them. Others stay as
    // they are, and the node isn't marked as modified.
    if (m_nSlaveChannel < 0 || m_nSlaveChannel >= 6) return;
    MarkModified();
    const Vector moves = GetSigns(settings, MovesBonesWithParents(*this)) * settings.m_flScale;
    const Vector turns = TurnsBack(settings) ? Vector(-1, 1, -1) : Vector(1, 1, 1);
    // Moves take signs and scale, turns only signs. Channel 4 reads turns[1], which is 1 in either
    // case.
    const float change = m_nSlaveChannel < 3 ? moves[m_nSlaveChannel] : turns[m_nSlaveChannel - 3];
    // The ends keep their roles and aren't swapped when the change is negative: -1 and 3 with a
    // change of -2 become 2 and -6.
    m_flMin *= change;
    m_flMax *= change;
}

// --- Limbs that reach for a target ----------------------------------------------------------------------

void CModelDocIKChain::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    // Mirroring alone leaves the sign of a bone's X axis as it was, so only flipped bones matter
    // here.
    if (!settings.m_bFlipBoneForward) return;
    MarkModified();
    m_bDoBonesOrientAlongPositiveX = !m_bDoBonesOrientAlongPositiveX;
}

void CModelDocIKJointConstraint_Hinge::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    // Up and Down are opposite directions of the Z axis, so a reversed turn is expressed by
    // exchanging them. Other hinges are left alone.
    const bool isAboutZ = m_HingeAxis == HingeAxis::Up || m_HingeAxis == HingeAxis::Down;
    if (!isAboutZ || !TurnsBack(settings)) return;
    MarkModified();
    m_HingeAxis = m_HingeAxis == HingeAxis::Up ? HingeAxis::Down : HingeAxis::Up;
}

void CModelDocIKJointConstraint_Plane::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    MarkModified();
    const Vector signs = GetSigns(settings), normal = signs * Vector(m_Plane.x, m_Plane.y, m_Plane.z);
    // The normal takes only signs, so its length stays the same, and the distance takes the scale.
    // With a scale of 2 and flipped winding, (0, 1, 0) at 5 becomes (0, -1, 0) at 10.
    m_Plane = {normal.x, normal.y, normal.z, m_Plane.w * settings.m_flScale};
    m_vLocalPosition = signs * m_vLocalPosition * settings.m_flScale;
    Quaternion turn = AngleQuaternion(m_qLocalAngles);
    ConvertTurn(settings, turn);
    // Flipped bones need the half turn as well, after the signs of the turn have been converted.
    m_qLocalAngles = QuaternionAngles(settings.m_bFlipBoneForward ? QuaternionMultiply(turn, kHalfTurnY) : turn);
}

// --- Examples of poses ----------------------------------------------------------------------------------

void CModelDocAnimConstraintPoseSpaceBone::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    CBoneConstraintPoseSpaceBone& constraint = GetConstraintForModify();
    // Target offsets lie in the space of the attachment, so its placement converts them and not
    // the signs of the bones.
    const ModelDocPlacement driver = ModelDocPlacement::OfAttachment(*this, GetAttachmentName().Get());
    for (CConstraintTarget& target : constraint.m_targets) driver.Convert(settings, target.m_vOffset);
    const Vector change = GetSigns(settings) * settings.m_flScale;
    for (auto& input : constraint.m_inputList) {
        input.m_inputValue = change * input.m_inputValue;
        for (int i = 0; i < input.m_outputTransformList.Count(); ++i) {
            CTransform& bone = input.m_outputTransformList[i];
            // Output transforms and slaves go together by index. A bone without a parent is placed
            // in the model, so its whole transform is converted as one. An output without a slave
            // is treated like a bone with a parent.
            if (constraint.m_slaves.IsValidIndex(i) && !HasParentBone(*this, constraint.m_slaves[i].m_sName)) {
                bone = settings.TransformCTransform(bone);
                continue;
            }
            bone.position = change * bone.position;
            ConvertTurn(settings, bone.orientation);
        }
    }
    // The example inputs have just been scaled, and the falloff is a distance among them, so it
    // has to grow along. It must stay positive even for a negative scale: 5 with a scale of -2
    // gives 10.
    constraint.SetFalloff(constraint.GetFalloff() * std::abs(settings.m_flScale));
}

void CModelDocAnimConstraintPoseSpaceMorph::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    CBoneConstraintPoseSpaceMorph& constraint = GetConstraintForModify();
    // Only the inputs and the falloff depend on size and axes here; they follow the same rule as
    // for bones.
    for (auto& input : constraint.m_inputList)
        input.m_inputValue = GetSigns(settings) * input.m_inputValue * settings.m_flScale;
    constraint.SetFalloff(constraint.GetFalloff() * std::abs(settings.m_flScale));
}
