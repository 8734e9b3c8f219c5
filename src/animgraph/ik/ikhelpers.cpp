/*
 * Turns and limits bones for the chain solvers and the feet. Results are worked out in the world
 * and written back to the pose, as world or as local transforms. AimChainRootAtTarget asks
 * ApplyJointConstraints for a limit without letting it write, and stores the outcome itself;
 * callers that let it write may get the joint's parent turned as well. The drawing depends on
 * debug convars, and a null renderer turns it off.
 */
#include "animgraph/ik/ikhelpers.h"

#include "animgraph/convars.h"
#include "modeldata/model.h"
#include "morv0/text.h"

#include <limits>
#include <map>
#include <mutex>

namespace IK {

// Holds for quaternions of unit length.
static Quaternion Inverse(const Quaternion& q) { return {-q.x, -q.y, -q.z, q.w}; }

// The turn goes in front of the old orientation, so it is made about the world's axes. Without
// positiveX the X axis is aimed the opposite way, which leaves the negative one on the direction.
// The negated test refuses NaN too.
void AimBoneAlongDirection(CTransform& bone, const Vector& direction, bool positiveX) {
    Vector wanted = direction;
    if (!(VectorNormalize(wanted) > 0.001f)) return;
    const Vector now = VectorNormalized(QuaternionForward(bone.orientation));
    bone.orientation =
        QuaternionMultiply(RotationBetweenVectors(now, positiveX ? wanted : wanted * -1.0f), bone.orientation);
}

// --- Constraints --------------------------------------------------------------------------------------------

CTransform ApplyJointConstraints(const IKChainData& chain, int joint, const CTransform& proposed, IPoseAccessor& pose,
                                 bool write, IAnimationDebugRenderer* renderer, bool withHinges) {
    const int debugLevel = renderer && chain.PassesDebugChainFilter() ? ik_debug_constraints.GetOrDefault() : 0;
    // The constraint that moves the joint least wins; one that moves it more than those before ends the search.
    CTransform result = proposed;
    float leastMove = std::numeric_limits<float>::max();
    // `joint` must be an index into m_Joints. The constraints start from the same proposed place,
    // not from each other's results. Squared moves of 5, 2 and 3 give the second one, and a fourth
    // constraint isn't asked even if it would move the joint less.
    for (const auto& constraint : chain.m_Joints[joint].m_JointConstraintData) {
        if (!constraint || (!withHinges && constraint->GetConstraintType() == IKConstraintType::Hinge)) continue;
        const CTransform limited = constraint->ApplyConstraint(chain, proposed, joint, pose, renderer, debugLevel);
        const float move = (limited.position - proposed.position).LengthSqr();
        if (!(move < leastMove)) break;
        leastMove = move;
        // With the convar off the search still runs and draws, but the proposal comes back.
        if (ik_constraints_enabled.GetOrDefault()) result = limited;
        // This is a squared length, so about a third of a unit is near enough to stop.
        if (move < 0.1f) break;
    }
    if (!write || (joint == 0 && !chain.m_bParentJointRequiresAlignment)) return result;

    const int parent = chain.GetJointBoneIndex(pose.GetModel(), joint - 1);
    CTransform above = pose.GetWorldSpaceTransform(parent);
    // Within one unit the direction is too unsteady to turn the parent by it.
    if ((above.position - result.position).LengthSqr() > 1) {
        AimBoneAtPoint(above, result.position, chain.m_bDoBonesOrientAlongPositiveX);
        pose.SetWorldSpaceTransform(parent, above);
    }
    // Comes after the parent, so that the joint ends at the result even if turning the parent
    // carried it along.
    pose.SetWorldSpaceTransform(chain.m_Joints[joint].m_Bone.m_nIndex, result);
    return result;
}

void AimChainRootAtTarget(const IKChainData& chain, IPoseAccessor& pose, const CTransform& target,
                          IAnimationDebugRenderer* renderer) {
    if (chain.m_Joints.empty()) return;
    const int first = chain.m_Joints.front().m_Bone.m_nIndex;
    const CTransform parent = pose.GetWorldSpaceTransform(pose.GetModel().GetBoneParent(first));
    CTransform root = pose.GetWorldSpaceTransform(first);
    const Vector end = pose.GetWorldSpaceTransform(chain.m_Joints.back().m_Bone.m_nIndex).position;
    // Turns the root from the way to the last joint onto the way to the target. This sets the
    // direction alone; the distance between the last joint and the target is left to others.
    root.orientation = QuaternionMultiply(RotationBetweenVectors(VectorNormalized(end - root.position),
                                                                 VectorNormalized(target.position - root.position)),
                                          root.orientation);

    CTransform local = pose.GetLocalTransform(first);
    local.orientation = QuaternionMultiply(Inverse(parent.orientation), root.orientation);
    if (!chain.m_Joints.front().m_JointConstraintData.empty()) {
        // `write` is false, because writing could turn the bone above the chain too. What comes
        // back replaces the whole local transform, not just its orientation.
        const CTransform limited =
            ApplyJointConstraints(chain, 0, ConcatCTransforms(parent, local), pose, false, renderer);
        local = ConcatCTransforms(InvertCTransform(parent), limited);
    }
    pose.SetLocalTransform(first, local);
}

// --- Feet on slopes -----------------------------------------------------------------------------------------

Quaternion ComputePlaneTilt(IPoseAccessor& pose, const Vector& surfaceNormal, int bone,
                            IAnimationDebugRenderer* renderer) {
    const CModel& model = pose.GetModel();
    if (bone < 0 || bone >= model.GetNumBones()) return {};
    const CTransform root = pose.GetRootTransform(), before = pose.GetWorldSpaceTransform(bone);
    const CTransform parent = pose.GetWorldSpaceTransform(model.GetBoneParent(bone));

    const Quaternion tilt = RotationBetweenVectors({0, 0, 1}, surfaceNormal);
    // The offset from the parent and the orientation get the same turn. A normal of (1, 0, 0)
    // turns an offset of (0, 0, -10) into (-10, 0, 0).
    const CTransform after{parent.position + QuaternionRotate(tilt, before.position - parent.position),
                           before.scale,
                           QuaternionMultiply(tilt, before.orientation)};
    if (ik_planetilt_enable.GetOrDefault()) {
        CTransform local = ConcatCTransforms(InvertCTransform(parent), after);
        // Kept as it was, so that the way to the world and back can't change it.
        local.scale = pose.GetLocalTransform(bone).scale;
        pose.SetLocalTransform(bone, local);
    }

    // The convar is a sum of bits: 5 draws the root's axes (1) and the normal (4). The tilt is
    // returned even when ik_planetilt_enable kept it out of the pose.
    const int shown = renderer ? ik_debug_planetilt.GetOrDefault() : 0;
    if (!shown) return tilt;
    const float size = ik_debug_planetilt_axis_length.GetOrDefault();
    const Color green = kDebugColors[0], yellow = kDebugColors[1];
    const Vector at = before.position;
    if (shown & 1) renderer->DrawAxis(root, size, "Model to world");
    if (shown & 2) renderer->DrawAxis({at, 1, before.orientation}, size, "Initial tilt bone orientation.");
    if (shown & 4)
        renderer->DrawLine(root.position, root.position + surfaceNormal * size, green, "World space tilt normal");
    if (shown & 8) renderer->DrawAxis({at, 1, after.orientation}, size, "Tilt bone after tilt.");
    if (shown & 16) renderer->DrawAxis({at, 1, tilt}, size, "Tilt delta from up offset");
    if (shown & 32) renderer->DrawAxis(after, size, "Newly tilted bone.");
    if (shown & 64) {
        renderer->DrawLine(root.position, at, green, "Root to tilt bone original");
        renderer->DrawLine(root.position, after.position, yellow, "Root to newly tilted bone");
    }
    return tilt;
}

// --- Drawing ------------------------------------------------------------------------------------------------

// Chains keep the colours that they get when they are first drawn.
static Color GetChainColor(const IKChainData& chain) {
    static std::mutex mutex;
    static std::map<std::string, Color, std::less<>> colors;
    const std::lock_guard lock(mutex);
    // Picked by the number of names so far, and ignored when the name is known already. There are
    // six colours, so the seventh name gets the first one again. The lock covers the map, which
    // callers on different threads share.
    const Color next = kDebugColors[colors.size() % std::size(kDebugColors)];
    return colors.try_emplace(chain.m_Name.Get(), next).first->second;
}

void DrawChainDebug(IAnimationDebugRenderer* renderer, const IKChainData& chain, const IPoseAccessor& pose,
                    Color color) {
    if (!renderer || !chain.PassesDebugChainFilter()) return;
    if (ik_debug_all_chains_unique_color_per_chain.GetOrDefault()) color = GetChainColor(chain);

    const auto at = [&](int bone) { return pose.GetWorldSpaceTransform(bone).position; };
    // Without parameters, a target that isn't a bone is drawn at the world's origin.
    const CTransform target = chain.m_DefaultTargetSettings.GetTargetTransform(pose, nullptr);
    renderer->DrawSphere(target.position, 0.25f, {128, 0, 128, 255}, chain.m_Name + " Target");
    for (const IKChainJointData& joint : chain.m_Joints) {
        const int bone = joint.m_Bone.m_nIndex, parent = pose.GetModel().GetBoneParent(bone);
        if (parent >= 0)
            renderer->DrawLine(at(bone), at(parent), color, CUtlString::CreateFormatted("Bone %d to %d", parent, bone));
    }
    if (!chain.m_Joints.empty())
        renderer->DrawSphere(at(chain.m_Joints.back().m_Bone.m_nIndex), 0.25f, color, chain.m_Name);
}

} // namespace IK
