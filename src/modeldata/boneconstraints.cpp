/*
 * Moves bones of a pose in model space to follow targets or a morph's weight. Bind looks names up
 * in a model and remembers the outcome; Solve checks the pose and the bone mask and then calls the
 * SolveBound of the kind. Point, orient, parent and aim constraints blend their targets first, and
 * MoveSlaves applies the result by weight; the twist kinds set their slaves' local rotations
 * directly. In either case CConstraintSlave::MoveTo writes the bone and takes its descendants
 * along, so a later slave or constraint sees what earlier ones moved.
 */
#include "modeldata/boneconstraints.h"

#include "mathlib/aimconstraint.h"
#include "modeldata/constraintmath.h"

#include <cmath>
#include <numbers>

CLASS(CConstraintTarget, void)
CLASS(CConstraintSlave, void)
CLASS(CBoneConstraintBase, void, .storesClassName = true, .load = CALL(CBoneConstraintBase::OnLoaded))
CLASS(CBaseConstraint, CBoneConstraintBase)
CLASS(CPointConstraint, CBaseConstraint, .copy = &CopyConstraint<CPointConstraint>)
CLASS(COrientConstraint, CBaseConstraint, .copy = &CopyConstraint<COrientConstraint>)
CLASS(CParentConstraint, CBaseConstraint, .copy = &CopyConstraint<CParentConstraint>)
CLASS(CAimConstraint, CBaseConstraint, .copy = &CopyConstraint<CAimConstraint>)
CLASS(CTwistConstraint, CBaseConstraint, .copy = &CopyConstraint<CTwistConstraint>)
CLASS(CTiltTwistConstraint, CBaseConstraint, .copy = &CopyConstraint<CTiltTwistConstraint>)
CLASS(CMorphConstraint, CBaseConstraint, .copy = &CopyConstraint<CMorphConstraint>)

// --- Binding --------------------------------------------------------------------------------------------

static CUtlStringToken BindName(const CUtlString& name, uint32_t& hash) {
    // A name replaces the stored hash, which UsesBone compares later. Without a name the stored
    // hash is what gets looked up.
    if (!name.IsEmpty()) hash = CUtlStringToken(name.Get()).m_nHashCode;
    return CUtlStringToken(hash);
}

bool CConstraintTarget::Bind(const CModel& model) {
    const CUtlStringToken name = BindName(m_sName, m_nBoneHash);
    // Built anew from the fields, because the attachment's own offset is multiplied into it below
    // and would otherwise pile up when binding again.
    m_Offset = {m_vOffset, 1, m_qOffset};
    m_nBone = -1;
    m_nAttachment = 0;
    if (!m_bIsAttachment) return (m_nBone = model.FindBoneIndexByToken(name)) >= 0;

    m_nAttachment = model.FindAttachment(name);
    const int influences = model.GetAttachmentInfluenceCount(m_nAttachment);
    if (influences == 1) { // then it moves with the bone like any other offset
        m_Offset = ConcatCTransforms(model.GetAttachmentInfluence(m_nAttachment, 0), m_Offset);
        const int bone = model.GetAttachmentInfluenceBone(m_nAttachment, 0);
        // A bone number outside the model leaves m_nBone at -1, and as the attachment is cleared
        // too, GetTransform then returns the offset alone.
        if (bone < model.GetNumBones()) m_nBone = std::max(bone, -1);
        m_nAttachment = 0;
    }
    return influences > 0;
}

CTransform CConstraintTarget::GetTransform(const CModel& model, std::span<const CTransform> bones) const {
    if (m_nBone >= 0) return ConcatCTransforms(bones[m_nBone], m_Offset);
    if (m_nAttachment) return ConcatCTransforms(model.ComputeAttachmentTransform(m_nAttachment, bones), m_Offset);
    return m_Offset;
}

// Existing models expect that the offset from an attachment on several bones doesn't turn with it.
Vector CConstraintTarget::GetPosition(const CModel& model, std::span<const CTransform> bones) const {
    // With the attachment turned 90 degrees about z, an offset of (1, 0, 0) still adds (1, 0, 0)
    // and not (0, 1, 0). Attachments on one bone have become bone targets in Bind and do turn
    // their offset.
    if (m_nBone < 0 && m_nAttachment)
        return model.ComputeAttachmentTransform(m_nAttachment, bones).position + m_vOffset;
    return GetTransform(model, bones).position;
}

bool CConstraintSlave::Bind(const CModel& model) {
    m_nBone = model.FindBoneIndexByToken(BindName(m_sName, m_nBoneHash));
    m_Descendants = model.GetBoneDescendants(m_nBone);
    return m_nBone >= 0;
}

void CConstraintSlave::MoveTo(const CTransform& transform, std::span<CTransform> bones) const {
    if (m_bStays) return;
    if (!m_Descendants.empty()) {
        // The move that takes the old transform to the new one, so that move * old = new. It needs
        // the old value, so the slave itself is written last. A slave going from x = 10 to 12
        // without turning takes a child from 15 to 17.
        const CTransform move = ConcatCTransforms(transform, InvertCTransform(bones[m_nBone]));
        if (!CTransformsAlmostEqual(move, {}, 0.0001f, 0.1f))
            for (int bone : m_Descendants) bones[bone] = ConcatCTransforms(move, bones[bone]);
    }
    bones[m_nBone] = transform;
}

// --- All constraints ------------------------------------------------------------------------------------

const char* CBoneConstraintBase::GetConstraintTypeName() const {
    // Looked up by the number of the constraint type, so the order must follow that enum.
    static constexpr const char* names[] = {"INVALID",
                                            "HELPER_BONE",
                                            "TWIST",
                                            "AIM",
                                            "POINT",
                                            "ROTATION",
                                            "ORIENT",
                                            "2_BONE_IK",
                                            "JIGGLE_BONE",
                                            "TILT_TWIST",
                                            "MORPH",
                                            "PARENT",
                                            "POSE_SPACE_MORPH",
                                            "POSE_SPACE_BONE"};
    const size_t type = size_t(GetConstraintType());
    return type < std::size(names) ? names[type] : names[0];
}

// A failure is remembered like a success, so binding isn't tried again until m_Binding is None,
// even when another model is passed.
bool CBoneConstraintBase::Bind(const CModel& model) {
    if (m_Binding == Binding::None) {
        m_NeededBones.clear();
        m_Binding = BindToModel(model) ? Binding::Bound : Binding::Failed;
    }
    return m_Binding == Binding::Bound;
}

// One needed bone outside the mask switches the whole constraint off. CBaseConstraint lists its
// slaves as needed, not its targets.
bool CBoneConstraintBase::IsActiveForBoneMask(BoneMask mask) const {
    return m_Binding == Binding::Bound &&
           std::ranges::all_of(m_NeededBones, [&](int bone) { return IsBoneInMask(mask, bone); });
}

ConstraintResult CBoneConstraintBase::Solve(const CModel& model, std::span<CTransform> bones,
                                            std::span<float> morphWeights, BoneMask mask) {
    // SolveBound reads and writes bones by their bound numbers without checking them, so a shorter
    // pose is turned away.
    const bool isWholePose = bones.size() >= size_t(model.GetNumBones());
    if (!isWholePose || !IsActiveForBoneMask(mask)) return ConstraintResult::Nothing;
    return SolveBound(model, bones, morphWeights);
}

// Works on hashes and so without a model. The hash of an attachment target names an attachment
// rather than a bone, so those are passed over.
bool CBaseConstraint::UsesBone(CUtlStringToken name) const {
    const uint32_t hash = name.m_nHashCode;
    return std::ranges::any_of(m_slaves, [&](auto& slave) { return slave.m_nBoneHash == hash; }) ||
           std::ranges::any_of(m_targets,
                               [&](auto& target) { return !target.m_bIsAttachment && target.m_nBoneHash == hash; });
}

bool CBaseConstraint::BindToModel(const CModel& model) {
    for (CConstraintSlave& slave : m_slaves) {
        if (!slave.Bind(model)) return false;
        m_NeededBones.push_back(slave.m_nBone);
    }
    return std::ranges::all_of(m_targets, [&](CConstraintTarget& target) { return target.Bind(model); });
}

// Makes the bones marked in `isPlaced` stay where they are, both as slaves and as descendants that
// MoveTo would carry along.
void CBaseConstraint::LeaveBones(const CModel& model, const std::vector<bool>& isPlaced) {
    if (isPlaced == m_StayingBones) return;
    m_StayingBones = isPlaced;
    const auto stays = [&](int bone) { return size_t(bone) < isPlaced.size() && isPlaced[size_t(bone)]; };
    for (CConstraintSlave& slave : m_slaves) {
        slave.m_bStays = stays(slave.m_nBone);
        slave.m_Descendants = model.GetBoneDescendants(slave.m_nBone);
        // Goes up from a descendant until it meets the slave or a staying bone. In a chain 3, 4,
        // 5, 6 with slave 3 and bone 5 staying, 4 still follows, while 5 and 6 are struck out.
        std::erase_if(slave.m_Descendants, [&](int bone) {
            while (bone != slave.m_nBone && !stays(bone)) bone = model.GetBoneParent(bone);
            return bone != slave.m_nBone;
        });
    }
}

// --- What the targets say together ----------------------------------------------------------------------

namespace {

struct WeightedTransform {
    CTransform transform;
    float weight = 0; // of all targets
};

WeightedTransform BlendTargets(std::span<const CConstraintTarget> targets, const CModel& model,
                               std::span<const CTransform> bones) {
    Scratch scratch;
    auto rotations = scratch.Array<Quaternion>(targets.size());
    auto weights = scratch.Array<float>(targets.size());
    WeightedTransform sum{{{}, 0, {}}, 0};
    for (size_t i = 0; i < targets.size(); ++i) {
        const CTransform transform = targets[i].GetTransform(model, bones);
        rotations[i] = transform.orientation;
        weights[i] = targets[i].m_flWeight;
        sum.transform.position += weights[i] * transform.position;
        sum.transform.scale += weights[i] * transform.scale;
        sum.weight += weights[i];
    }
    // Weights 1 and 3 at x = 0 and x = 8 give 24 / 4 = 6. A sum of 0 is left undivided, and
    // MoveSlaves then skips the slaves.
    if (sum.weight != 0) {
        sum.transform.position /= sum.weight;
        sum.transform.scale /= sum.weight;
    }
    sum.transform.orientation = QuaternionLogAverage(rotations, weights.data());
    return sum;
}

std::pair<Vector, float> BlendPositions(std::span<const CConstraintTarget> targets, const CModel& model,
                                        std::span<const CTransform> bones) {
    Vector position;
    float weight = 0;
    for (const CConstraintTarget& target : targets) {
        position += target.m_flWeight * target.GetPosition(model, bones);
        weight += target.m_flWeight;
    }
    if (weight != 0) position /= weight;
    return {position, weight};
}

// Weights this close to 0 or 1 count as such.
constexpr float kWeightTolerance = 0.0001f;

// `make` gets a slave, its transform and its weight, and returns the new transform.
template <class Make>
ConstraintResult MoveSlaves(std::span<const CConstraintSlave> slaves, float targetWeight, std::span<CTransform> bones,
                            Make make) {
    auto result = ConstraintResult::Nothing;
    for (const CConstraintSlave& slave : slaves) {
        // The targets' weights count by their sum here: two of 0.25 and a slave of 0.5 give 0.25.
        float weight = targetWeight * slave.m_flWeight;
        if (std::abs(weight) <= kWeightTolerance) continue;
        // Makes it exactly 1, since the callers compare with 1 to take over the target without
        // blending.
        if (std::abs(weight - 1) <= kWeightTolerance) weight = 1;
        slave.MoveTo(make(slave, bones[slave.m_nBone], weight), bones);
        result = ConstraintResult::Bones;
    }
    return result;
}

// The way from one rotation to another, at an even speed.
Quaternion TurnTowards(const Quaternion& from, const Quaternion& to, float t) {
    if (t == 1) return to;
    CTransform out;
    CTransformSlerpApprox(out, {{}, 1, from}, {{}, 1, to}, t);
    return out.orientation;
}

Vector UnitAxis(int axis) {
    Vector unit;
    unit[axis] = 1;
    return unit;
}

Quaternion Inverse(Quaternion q) {
    // Flipping the signs of x, y and z inverts unit quaternions alone, so the length is set to 1
    // first.
    QuaternionNormalize(q);
    return {-q.x, -q.y, -q.z, q.w};
}

} // namespace

// --- Following ------------------------------------------------------------------------------------------

ConstraintResult CPointConstraint::SolveBound(const CModel& model, std::span<CTransform> bones, std::span<float>) {
    const auto [target, targetWeight] = BlendPositions(m_targets, model, bones);
    return MoveSlaves(m_slaves, targetWeight, bones, [&](auto&, CTransform bone, float weight) {
        bone.position = weight == 1 ? target : VectorLerp(bone.position, target, weight);
        return bone;
    });
}

ConstraintResult COrientConstraint::SolveBound(const CModel& model, std::span<CTransform> bones, std::span<float>) {
    const auto [target, targetWeight] = BlendTargets(m_targets, model, bones);
    return MoveSlaves(m_slaves, targetWeight, bones, [&](auto&, CTransform bone, float weight) {
        bone.orientation = TurnTowards(bone.orientation, target.orientation, weight);
        return bone;
    });
}

ConstraintResult CParentConstraint::SolveBound(const CModel& model, std::span<CTransform> bones, std::span<float>) {
    const auto [target, targetWeight] = BlendTargets(m_targets, model, bones);
    MoveSlaves(m_slaves, targetWeight, bones, [&](auto& slave, CTransform bone, float weight) {
        if (weight == 1) return target;
        CTransformNlerp(bone, bone, target, slave.m_flWeight);
        return bone;
    });
    return ConstraintResult::Bones; // also when no slave has a weight
}

ConstraintResult CAimConstraint::SolveBound(const CModel& model, std::span<CTransform> bones, std::span<float>) {
    std::span<const CConstraintTarget> aims = m_targets;
    const bool needsUpObject = m_nUpType == AIM_UP_OBJECT_ROTATION || m_nUpType == AIM_UP_OBJECT;
    // An up object takes a target of its own, the last one, so these kinds need two.
    if (aims.size() < (needsUpObject ? 2 : 1)) return ConstraintResult::Nothing;
    CTransform upObject;
    if (needsUpObject) upObject = aims.back().GetTransform(model, bones);
    if (aims.size() > 1) aims = aims.first(aims.size() - 1);

    const auto [target, targetWeight] = BlendPositions(aims, model, bones);
    return MoveSlaves(m_slaves, targetWeight, bones, [&](auto& slave, CTransform bone, float weight) {
        // The aim is worked out in the parent's space, so the bone's position is taken there, and
        // the parent's rotation brings the result back into model space.
        const CTransform parent = ParentTransform(model, bones, slave.m_nBone);
        const Quaternion aim = ComputeAimConstraintRotation(target,
                                                            parent,
                                                            InvertCTransform(parent).TransformPoint(bone.position),
                                                            m_vUpVector,
                                                            needsUpObject ? &upObject : nullptr,
                                                            int(m_nUpType));
        const Quaternion goal = QuaternionMultiply(parent.orientation, QuaternionMultiply(aim, m_qAimOffset));
        bone.orientation = TurnTowards(bone.orientation, goal, weight);
        return bone;
    });
}

// --- Twisting -------------------------------------------------------------------------------------------

// How far the bone has turned about its own length since it was bound. None when that can't be told.
static Quaternion MeasureTwist(const CTwistConstraint& constraint, const CTransform& bone,
                               const Quaternion& parentRotation) {
    // In the parent's space a bone's position points from the parent to the bone, which serves as
    // its length.
    Vector length = bone.position;
    if (length.LengthSqr() < 1.4210855e-12f) return {};
    VectorNormalize(length);

    const bool inverse = constraint.m_bInverse;
    // Undoes the rotation at binding, so that `turn` is the identity for a bone or parent that
    // hasn't turned since.
    const Quaternion toBind = Inverse(inverse ? constraint.m_qParentBindRotation : constraint.m_qChildBindRotation);
    const Quaternion turn = QuaternionMultiply(toBind, inverse ? parentRotation : bone.orientation);
    // `turn` works in the space of the bind rotation, so the length is brought there before the
    // two are used together.
    const Vector axis = QuaternionRotate(inverse ? turn : toBind, length);
    const Vector before = constraint.m_vUpVector, after = QuaternionRotate(turn, before);
    auto isAlongAxis = [&](const Vector& v) { return CrossProduct(v, axis).LengthSqr() <= 2.4e-6f * v.LengthSqr(); };
    if (isAlongAxis(before) || isAlongAxis(after)) return {};

    const float angle = SignedAngleAroundAxis(before, after, axis);
    // A cosine of 0.999 is about 2.6 degrees. Near half a turn a tiny change would flip the sign
    // of the angle, so that is left out as well.
    if (std::abs(std::cos(angle)) >= 0.999f) return {}; // none, or half a turn to either side
    return AxisAngleQuaternion(angle * 180 / std::numbers::pi_v<float>, length);
}

ConstraintResult CTwistConstraint::SolveBound(const CModel& model, std::span<CTransform> bones, std::span<float>) {
    Quaternion twist;
    // The second target is the bone that is measured. Without one the twist stays the identity and
    // the slaves go to their base rotation.
    if (m_targets.size() > 1 && m_targets[1].m_nBone >= 0) {
        const int child = m_targets[1].m_nBone, parent = model.GetBoneParent(child);
        const Quaternion parentRotation = parent < 0 ? Quaternion() : LocalTransform(model, bones, parent).orientation;
        twist = MeasureTwist(*this, LocalTransform(model, bones, child), parentRotation);
    }
    for (const CConstraintSlave& slave : m_slaves) {
        CTransform local = LocalTransform(model, bones, slave.m_nBone);
        // For a twist of 80 degrees and a weight of 0.25 this is 20 degrees, or 80 * (0.25 - 1) =
        // -60 when inverse.
        const Quaternion share = QuaternionScale(twist, m_bInverse ? slave.m_flWeight - 1 : slave.m_flWeight);
        // Starts from the base rotation and not from the pose, so solving again doesn't add up.
        local.orientation = QuaternionMultiply(share, slave.m_qBaseOrientation);
        slave.MoveTo(ConcatCTransforms(ParentTransform(model, bones, slave.m_nBone), local), bones);
    }
    return ConstraintResult::Bones;
}

bool CTiltTwistConstraint::BindToModel(const CModel& model) {
    auto isAxis = [](int axis) { return axis >= 0 && axis < 3; };
    // The axes are used as indices later and the first target's bone goes to LocalTransform, so
    // both must be valid. m_nBone is tested last because CBaseConstraint::BindToModel sets it.
    return isAxis(m_nTargetAxis) && isAxis(m_nSlaveAxis) && !m_targets.empty() && !m_slaves.empty() &&
           CBaseConstraint::BindToModel(model) && m_targets[0].m_nBone >= 0;
}

ConstraintResult CTiltTwistConstraint::SolveBound(const CModel& model, std::span<CTransform> bones, std::span<float>) {
    const Quaternion rotation = QuaternionMultiply(Inverse(m_targets[0].m_qOffset),
                                                   LocalTransform(model, bones, m_targets[0].m_nBone).orientation);
    // The part of the rotation about one axis: for 90 degrees around it, that component and w are
    // both about 0.707, and twice atan2 gives 90 again.
    float angle = 2 * std::atan2(rotation[m_nTargetAxis], rotation.w);
    constexpr float turn = 2 * std::numbers::pi_v<float>;
    // Takes the equivalent angle nearest to the last one, so the slave doesn't jump: after 170
    // degrees, -170 becomes 170 + 20 = 190, and half of it is 95 and not -85. The result thus
    // depends on the poses solved before.
    m_flLastAngle = angle = m_flLastAngle + std::remainder(angle - m_flLastAngle, turn);

    const CConstraintSlave& slave = m_slaves[0];
    CTransform local = LocalTransform(model, bones, slave.m_nBone);
    local.orientation = AxisAngleQuaternion(angle * slave.m_flWeight * 360 / turn, UnitAxis(m_nSlaveAxis));
    slave.MoveTo(ConcatCTransforms(ParentTransform(model, bones, slave.m_nBone), local), bones);
    return ConstraintResult::Bones;
}

// --- Morphs ---------------------------------------------------------------------------------------------

bool CMorphConstraint::BindToModel(const CModel& model) {
    if (!CBaseConstraint::BindToModel(model) || m_sTargetMorph.IsEmpty()) return false;
    m_nController = model.FindMorphIndex(m_sTargetMorph);
    if (m_nController < 0) return false;
    m_flControllerMin = model.m_Morphs[m_nController].min;
    m_flControllerMax = model.m_Morphs[m_nController].max;
    return true;
}

ConstraintResult CMorphConstraint::SolveBound(const CModel& model, std::span<CTransform> bones,
                                              std::span<float> morphWeights) {
    if (size_t(m_nController) >= morphWeights.size()) return ConstraintResult::Nothing;
    const float weight = morphWeights[m_nController], range = m_flControllerMax - m_flControllerMin;
    // In a range from -1 to 1 a weight of 0 is a share of 0.5, which makes 15 of outputs from 0 to
    // 30. An empty range can't be divided by, so the share switches from 0 to 1 at the maximum.
    const float share = range != 0 ? (weight - m_flControllerMin) / range : float(weight >= m_flControllerMax);
    const float value = m_flMin + share * (m_flMax - m_flMin);

    // Targets have no say in the strength here, so 1 leaves the slave's own weight to decide.
    return MoveSlaves(m_slaves, 1, bones, [&](auto& slave, const CTransform& bone, float slaveWeight) {
        CTransform local = LocalTransform(model, bones, slave.m_nBone);
        if (m_nSlaveChannel >= 0 && m_nSlaveChannel < 3) {
            // Begins at the base position, so the offset doesn't grow when solved again and the
            // other two axes return to their base.
            local.position = slave.m_vBasePosition;
            local.position[m_nSlaveChannel] += value * slaveWeight;
        } else if (m_nSlaveChannel >= 3 && m_nSlaveChannel < 6) {
            const Quaternion turn = AxisAngleQuaternion(value, UnitAxis(m_nSlaveChannel - 3));
            local.orientation =
                TurnTowards(slave.m_qBaseOrientation, QuaternionMultiply(slave.m_qBaseOrientation, turn), slaveWeight);
        } else {
            return bone;
        }
        return ConcatCTransforms(ParentTransform(model, bones, slave.m_nBone), local);
    });
}
