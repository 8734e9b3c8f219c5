/*
 * Moves the hips and bends the legs of a pose so that locked feet stay on their places on the
 * ground. Execute copies the state of the graph instance into a Work, whose steps share the pose,
 * the ankle targets and the foot states. The hips are shifted and tilted first, then the ankle
 * targets are found, the hips are lowered or raised to suit them, locks that are out of reach are
 * let go, and at last each leg is solved. The order matters, since each step reads what the ones
 * before it left in the pose. The changed state goes back to the graph unless the context is
 * read-only.
 */
#include "animgraph/poses/footlock.h"

#include "animgraph/convars.h"
#include "animgraph/footlock/footlocknode.h"
#include "animgraph/ik/iksolvers.h"
#include "animgraph/poses/rotations.h"
#include "animgraph/updatecontext.h"
#include "mathlib/roots.h"

CLASS(FootLockPoseData_t, void)
CLASS(FootLockFootState_t, void)
CLASS(FootLockPoseOpFixedSettings, void)
CLASS(CFootLockPoseOperation, CPoseOperation)

CFootLockPoseOperation::CFootLockPoseOperation(CPoseRecipe& recipe, CPoseHandle input,
                                               const FootLockPoseOpFixedSettings& settings,
                                               CAnimInstanceRecord<FootLockPoseData_t> data,
                                               CAnimInstanceArray<FootLockFootState_t> feet, float timeScale)
    : m_hInput(input), m_Settings(settings), m_Data(data), m_Feet(feet), m_flTimeScale(timeScale) {
    // The settings are kept by reference, so they must outlive the operation. The data and feet
    // are handles, looked up in the graph when the operation executes.
    recipe.Use(input);
}

// Used as up in the world and in the model alike.
static const Vector kUp(0, 0, 1);

// One execution, on copies of what the graph instance remembers.
struct CFootLockPoseOperation::Work {
    CPoseEvaluationContext& context;
    const FootLockPoseOpFixedSettings& settings;
    float timeScale;
    CSmartPtr<CAnimPose> pose;
    CTransform world;
    // Null when nothing is to be drawn.
    IAnimationDebugRenderer* renderer;
    FootLockPoseData_t data;
    int footCount;
    FootLockFootState_t feet[kMaxFeet];
    CTransform ankles[kMaxFeet]; // where they are to be in the model

    bool HasHips() const { return HasBone(*pose, settings.m_nHipBoneIndex); }
    Vector GetBonePosition(int bone) const {
        return HasBone(*pose, bone) ? pose->GetModelSpaceTransform(bone).position : Vector();
    }
    // How firmly the foot is held, from 0 for the animated place to 1 for the locked one. Both the
    // node and a broken lock can loosen it: 0.5 and 0.5 leave 0.25.
    float GetWeight(int foot) const { return feet[foot].m_flLockWeight * feet[foot].m_flLockBreakWeight; }
    float GetMaxStretch() const { return settings.m_bEnableStretching ? settings.m_flMaxStretchAmount : 0; }
    // The way is in model space. Callers check HasHips first, as the bone index isn't checked
    // here.
    void MoveHips(const Vector& way) {
        CTransform hips = pose->GetModelSpaceTransform(settings.m_nHipBoneIndex);
        hips.position += way;
        pose->SetModelSpaceTransform(settings.m_nHipBoneIndex, hips);
    }

    void Tilt();
    void TiltWithPlane();
    void FindAnkles();
    void DropHips();
    void BreakLocks();
    void PlaceFoot(int index);
};

// --- Hips -----------------------------------------------------------------------------------------------

void CFootLockPoseOperation::Work::Tilt() {
    if (!HasHips() || !settings.m_bApplyTilt || !context.GetModel()) return;
    // Modes other than 1 and 2 leave the hips untilted.
    const int mode = animgraph_footlock_tilt_mode.GetOrDefault();
    if (mode == 1) {
        IK::CAnimPoseWrapper accessor(*context.GetModel(), pose, world);
        IK::ComputePlaneTilt(accessor, data.m_vTiltPlaneNormal, settings.m_nHipBoneIndex, renderer);
    } else if (mode == 2) {
        TiltWithPlane();
    }
}

// The hips keep their height above the plane, and turn with it.
void CFootLockPoseOperation::Work::TiltWithPlane() {
    const int bone = settings.m_nHipBoneIndex;
    CTransform hips = pose->GetModelSpaceTransform(bone);
    const Vector place = world.TransformPoint(hips.position), normal = data.m_vTiltPlaneNormal;
    // The height above the model's origin, in world units. Taken off the hips' place, it gives the
    // point below them at the level of that origin.
    const Vector height = kUp * (hips.position.z * world.scale);
    Vector ground = place - height;
    // The plane's height at the hips' x and y. With normal (0.6, 0, 0.8), distance 8 and hips at x
    // 10, y 0 it is (8 - 6) / 0.8 = 2.5. A plane that is upright or faces down has no usable
    // height there, so the hips then keep their place.
    if (normal.z > 1e-6f)
        ground = {place.x, place.y, (data.m_flTiltPlaneDistance - place.x * normal.x - place.y * normal.y) / normal.z};
    const CTransform toModel = InvertCTransform(world);
    hips.position = toModel.TransformPoint(ground + height);
    // The normal is in the world and the hips are in the model, so it is turned into the model
    // before the rotation is made.
    hips.orientation = QuaternionMultiply(RotationBetweenVectors(kUp, QuaternionRotate(toModel.orientation, normal)),
                                          hips.orientation);
    hips.scale = 1;
    pose->SetModelSpaceTransform(bone, hips);
}

// Down until all locked feet reach the ground, or up when one of them is too close. A foot that is released, or on its
// way to that, has as little to say as it is held.
void CFootLockPoseOperation::Work::DropHips() {
    if (!HasHips() || !settings.m_bApplyHipDrop || footCount == 0) return;
    struct Range {
        float lowest, highest, ankle; // heights seen from the hips
    };
    const auto getRange = [&](int i, bool intoReach) {
        const FootFixedData_t& foot = settings.m_footInfo[i];
        const float hips = GetBonePosition(settings.m_nHipBoneIndex).z;
        const Vector anchor = GetBonePosition(foot.m_nIKAnchorBoneIndex),
                     ankle = GetBonePosition(foot.m_nAnkleBoneIndex);
        const float length = (ankle - anchor).Length();
        // Part of the way from the leg's animated length to its full one. A leg 30 long that can
        // reach 40, with a scale of 0.7 and no stretching, gets 37.
        const float reach = (GetMaxStretch() + foot.m_flMaxIKLength - length) * settings.m_flExtensionScale + length;
        Vector target = ankles[i].position;
        const Vector way = target - anchor;
        float low, high;
        // Solves for the height at which the target is exactly reach away from the anchor. With
        // the target 6 to the side and 9 below, and a reach of 10, the roots are 1 and 17; the
        // lower one puts it 8 below, and 6 and 8 make 10. A target farther to the side than the
        // reach has no such height.
        if (intoReach && way.Length() > reach &&
            SolveQuadratic(1, 2 * way.z, way.LengthSqr() - reach * reach, low, high))
            target.z += std::min(low, high); // straight below, where the leg just gets
        const float lowest = (anchor + VectorNormalized(target - anchor) * reach).z - hips;
        return Range{
            -std::abs(lowest), std::max(settings.m_flMaxFootHeight, ankle.z - hips), ankles[i].position.z - hips};
    };

    const Quaternion toModel = InverseRotation(world.orientation);
    // Offsets are along z, so negative ones lower the hips. down starts beyond any real value to
    // show whether a held foot was found.
    float down = FLT_MAX, downAhead = 0, up = -FLT_MAX, tooHigh[kMaxFeet] = {};
    for (int i = 0; i < footCount; ++i) {
        const float weight = GetWeight(i);
        if (weight == 0) continue;
        const Range range = getRange(i, true);
        // As far as the ground is below the animated foot, and a little for a long step. Hips on the floor don't help a
        // foot that is far behind: its lock breaks.
        const FootFixedData_t& foot = settings.m_footInfo[i];
        const float ground = GetBonePosition(foot.m_nAnkleBoneIndex).z - ankles[i].position.z;
        const float farthest = std::max(ground, 0.0f) + 0.25f * foot.m_flMaxIKLength;
        // Negative if the leg can't reach the ankle: at -40 with a lowest of -37 the hips need to
        // go down 3. A foot held by half asks for 1.5. A positive value is the room left for going
        // up, and isn't scaled.
        const float toLowest = std::max(range.ankle - range.lowest, -farthest);
        down = std::min(down, toLowest < 0 ? toLowest * weight : toLowest);
        const Vector toAnkle = ankles[i].position - GetBonePosition(foot.m_nIKAnchorBoneIndex),
                     toToe = QuaternionRotate(toModel, VectorNormalized(feet[i].m_footBase.m_vHeelToToe));
        // How far the ankle is in front of its anchor along the foot's direction, as a share of
        // the leg's length. From half a leg on, the foot has its full say in downAhead; one behind
        // the anchor has none.
        const float ahead = (toAnkle.x * toToe.x + toAnkle.y * toToe.y) / foot.m_flMaxIKLength;
        downAhead = std::min(downAhead, toLowest * weight * std::clamp(2 * ahead, 0.0f, 1.0f));
        tooHigh[i] = range.ankle - range.highest;
        up = std::max(up, tooHigh[i] * weight);
    }
    // No foot is held, so the offset becomes 0 and damped hips return to their height.
    if (down == FLT_MAX) down = 0;
    // Up only as far as each held foot still reaches: if one needs 4 and another has room for 3,
    // the hips rise by 3.
    float offset = up > 0 ? std::min(down, up) : 0;
    // The highest foot holds them back, but not so far that the lowest one hangs in the air. The farther a foot is
    // ahead of its hip, the further they go for it: else the lock of one that lands there breaks, as on the way down.
    if (down < 0) {
        float back = 0;
        // A foot that has 2 left before it is too close, when down is -6, holds back 4. Three
        // quarters of that make the offset -3, unless a foot ahead asks for more: with downAhead
        // at -5 it is -5.
        for (int i = 0; i < footCount; ++i) back = std::max(back, (std::min(tooHigh[i], 0.0f) - down) * GetWeight(i));
        offset = std::min(down + 0.75f * back, downAhead);
    }
    // The first update has no earlier offset to start from, so it takes the new one at once.
    data.m_flHipOffset = data.m_bFirstUpdate ? offset
                                             : settings.m_hipDampingSettings.GetDampedValue(
                                                   data.m_flHipOffset, offset, context.GetTimeSincePose(), timeScale);
    if (data.m_flHipOffset == 0 || !animgraph_footlock_hip_offset_enable.GetOrDefault()) return;
    MoveHips(kUp * data.m_flHipOffset);
    // Measured again because the hips have moved. The targets themselves are changed here, so the
    // lock test and the leg solver that follow work with heights the legs can take.
    for (int i = 0; i < footCount; ++i) { // what the damped hips don't allow yet
        if (GetWeight(i) == 0) continue;
        const Range range = getRange(i, false);
        if (range.ankle > range.highest) ankles[i].position.z -= range.ankle - range.highest;
        if (range.ankle < range.lowest) ankles[i].position.z += range.lowest - range.ankle;
    }
}

// --- Feet -----------------------------------------------------------------------------------------------

void CFootLockPoseOperation::Work::FindAnkles() {
    for (int i = 0; i < footCount; ++i) {
        const FootFixedData_t& foot = settings.m_footInfo[i];
        // A copy, so that the limits shape this pose's ankle but not the foot base that is written
        // back to the graph.
        FootBase_t base = feet[i].m_footBase;
        if (settings.m_bApplyFootRotationLimits)
            base = LimitFootRotation(context, *pose, foot, base, settings.m_nHipBoneIndex);
        ankles[i] = GetAnkleOnFootBase(context, *pose, foot, base, world);
    }
}

void CFootLockPoseOperation::Work::BreakLocks() {
    if (!settings.m_bEnableLockBreaking) return;
    const float step = context.GetTimeSincePose() * timeScale;
    for (int i = 0; i < footCount; ++i) {
        const FootFixedData_t& foot = settings.m_footInfo[i];
        FootLockFootState_t& state = feet[i];
        // Without an anchor bone the distance counts as 0, which never breaks a lock as long as
        // the reach isn't negative.
        const float distance = HasBone(*pose, foot.m_nIKAnchorBoneIndex)
                                   ? (GetBonePosition(foot.m_nIKAnchorBoneIndex) - ankles[i].position).Length()
                                   : 0;
        const float reach = GetMaxStretch() + foot.m_flMaxIKLength;
        // Breaking and locking have different limits, so that a foot near the edge doesn't
        // flicker. With a reach of 40 and a tolerance of 0.2 a lock breaks beyond 40.2, and comes
        // back below 40 only if the node allows it.
        if (state.m_bLocked)
            state.m_bLocked = !(distance > reach + settings.m_flLockBreakTolerance);
        else
            state.m_bLocked = distance < reach && state.m_bCanLock;
        // The share of the fade that this step covers: 0.05 seconds of a blend time of 0.2 are a
        // quarter, so four such steps let go of a foot. A blend time of 0 switches at once.
        const float blend = settings.m_flLockBlendTime > 0 ? step / settings.m_flLockBlendTime : 1;
        state.m_flLockBreakWeight =
            std::clamp(state.m_flLockBreakWeight + (state.m_bLocked ? blend : -blend), 0.0f, 1.0f);
    }
}

void CFootLockPoseOperation::Work::PlaceFoot(int index) {
    const FootFixedData_t& foot = settings.m_footInfo[index];
    CTransform& ankle = ankles[index];
    const float weight = GetWeight(index);
    // Changes the stored target. A foot that isn't held gets its animated place, as it is after
    // the hips have moved, and still goes through the solver below.
    if (HasBone(*pose, foot.m_nAnkleBoneIndex) && weight < 1)
        CTransformSlerpApprox(ankle, pose->GetModelSpaceTransform(foot.m_nAnkleBoneIndex), ankle, weight);

    if (GetMaxStretch() > 0 && HasBone(*pose, foot.m_nIKAnchorBoneIndex)) {
        CTransform anchor = pose->GetModelSpaceTransform(foot.m_nIKAnchorBoneIndex);
        Vector way = ankle.position - anchor.position;
        // Stretching starts just short of the full length. With a length of 40 and a scale of
        // 0.998 that is 39.92, so an ankle 41 away pulls the anchor 1.08 towards it, or less if
        // the stretch amount is smaller.
        const float missing = VectorNormalize(way) - foot.m_flMaxIKLength * settings.m_flStretchExtensionScale;
        if (missing > 0) {
            anchor.position += way * std::min(missing, settings.m_flMaxStretchAmount);
            pose->SetModelSpaceTransform(foot.m_nIKAnchorBoneIndex, anchor);
        }
    }

    if (!animgraph_footlock_ik_enable.GetOrDefault()) return;
    // Comes after the stretch, so that it sees the anchor where it is now.
    const CTransform target = LimitAnkleToReach(*pose, foot, ankle);
    if (settings.m_ikSolverType == IKSolverType::IKSOLVER_TwoBone) {
        if (renderer) renderer->DrawSphere(world.TransformPoint(target.position), 0.25f, kDebugColors[4], "");
        BendLeg(context,
                *pose,
                foot,
                target,
                {settings.m_bAlwaysUseFallbackHinge, settings.m_bApplyLegTwistLimits, settings.m_flMaxLegTwist});
        return;
    }
    const IKChainData* chain = FindLegChain(context, foot);
    if (!chain || !HasBone(*pose, foot.m_nTargetBoneIndex) || !HasBone(*pose, foot.m_nAnkleBoneIndex)) return;
    IKSolverSettings_t solver;
    solver.m_SolverType = settings.m_ikSolverType;
    solver.m_nNumIterations = 6;
    IK::CAnimPoseWrapper accessor(*context.GetModel(), pose, world);
    // This solver takes its target in the world, unlike BendLeg, which gets it in the model.
    IK::SolveChain(*chain, solver, ConcatCTransforms(world, target), accessor, renderer);
    // The target bone follows to where the solver really put the ankle, which may be short of what
    // was asked.
    pose->SetModelSpaceTransform(foot.m_nTargetBoneIndex, pose->GetModelSpaceTransform(foot.m_nAnkleBoneIndex));
}

CSmartPtr<CAnimPose> CFootLockPoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
    CAnimUpdateContext* graph = context.GetUpdateContext();
    // Without the graph there is no foot state to work with, so the input pose is passed on.
    if (!animgraph_footlock_enabled.GetOrDefault() || !graph || !pose->GetSkeleton()) return pose;
    // Refers to the graph's own states, so the copy at the end writes to them.
    const std::span<FootLockFootState_t> feet = graph->Get(m_Feet);
    // The values are matched to the members of Work by position, so both have to keep the same
    // order. The foot count is the least of states, settings and kMaxFeet, which keeps all loops
    // within the fixed arrays.
    Work work{context,
              m_Settings,
              m_flTimeScale,
              pose,
              context.GetWorldTransform(),
              graph->m_pVisualization->GetRenderer(g_FootLockVisualizer,
                                                   int(FootLockSubVisualization::FOOTLOCKSUBVISUALIZATION_IKSolve)),
              graph->Get(m_Data),
              std::min({int(feet.size()), m_Settings.m_footInfo.Count(), kMaxFeet}),
              {},
              {}};
    std::copy_n(feet.begin(), work.footCount, work.feet);
    if (work.renderer && animgraph_footlock_draw_footbase.GetOrDefault())
        for (const FootLockFootState_t& foot : feet)
            work.renderer->DrawLine(foot.m_footBase.m_vToePosition,
                                    foot.m_footBase.m_vToePosition - foot.m_footBase.m_vHeelToToe,
                                    Color(0, 255, 0, 255),
                                    "");

    // World lengths times this are model lengths: a model at scale 2 gives 0.5, and a shift of 3
    // in the world is 1.5 in the model.
    const float toModel = InvertCTransform(work.world).scale;
    if (animgraph_footlock_use_hip_shift.GetOrDefault() && work.footCount > 0 && work.HasHips())
        work.MoveHips(QuaternionRotate(InverseRotation(work.world.orientation), work.data.m_vHipShift) * toModel);
    work.Tilt();
    work.FindAnkles();
    // Comes after FindAnkles, so the targets stay where they are while the hips change their
    // height.
    if (work.HasHips()) work.MoveHips(kUp * (work.data.m_flRootHeightOffset * toModel));
    work.DropHips();
    work.BreakLocks();
    for (int i = 0; i < work.footCount; ++i) work.PlaceFoot(i);
    work.data.m_bFirstUpdate = false;
    // A permission to lock lasts for one pose that is shown; the node has to give it again.
    for (FootLockFootState_t& foot : work.feet) foot.m_bCanLock = false;
    if (!context.IsReadOnly()) { // only the pose that is shown moves the feet on
        graph->Get(m_Data) = work.data;
        std::copy_n(work.feet, work.footCount, feet.begin());
    }
    return pose;
}
