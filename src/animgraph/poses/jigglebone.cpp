#include "animgraph/poses/jigglebone.h"

#include "animgraph/updatecontext.h"

#include <cmath>

ENUM_ROWS(JiggleBoneSimSpace, JIGGLE_BONE_SIM_SPACES)
CLASS(JiggleBoneState_t, void)
CLASS(JiggleBoneSettings_t, void)
CLASS(JiggleBoneSettingsList_t, void)
CLASS(CJiggleBonePoseOperation, CPoseOperation)

CJiggleBonePoseOperation::CJiggleBonePoseOperation(CPoseRecipe& recipe, CPoseHandle input,
                                                   const JiggleBoneSettingsList_t& settings,
                                                   CAnimInstanceArray<JiggleBoneState_t> bones,
                                                   CAnimInstanceRecord<bool> reset)
    : m_hInput(input), m_Settings(settings), m_Bones(bones), m_Reset(reset) {
    recipe.Use(input);
}

// From the space of the bone's parent to the one in which the bone is simulated.
static CTransform GetSimulationFrame(const CPoseEvaluationContext& context, const CAnimPose& pose,
                                     const JiggleBoneSettings_t& settings) {
    const int parent = pose.GetSkeleton()->m_parents[settings.m_nBoneIndex];
    if (parent < 0) return {};
    switch (settings.m_eSimSpace) {
    case JiggleBoneSimSpace::SimSpace_Local: break;
    case JiggleBoneSimSpace::SimSpace_Model: return pose.GetModelSpaceTransform(parent);
    case JiggleBoneSimSpace::SimSpace_World:
        return ConcatCTransforms(context.GetWorldTransform(), pose.GetModelSpaceTransform(parent));
    }
    return {};
}

static Vector ClampVector(const Vector& v, const Vector& low, const Vector& high) {
    const auto clamp = [](float x, float low, float high) { return std::max(std::min(x, high), low); };
    return {clamp(v.x, low.x, high.x), clamp(v.y, low.y, high.y), clamp(v.z, low.z, high.z)};
}

static void Simulate(JiggleBoneState_t& bone, const JiggleBoneSettings_t& settings, const CTransform& frame,
                     const Vector& goal, float elapsed) {
    const CTransform toParent = InvertCTransform(frame);
    const Vector goalVelocity = ((goal - bone.m_vPrevGoal) / elapsed + bone.m_vPrevGoalVelocity) * 0.5f;
    constexpr int kMaxSteps = 1000;
    const float longest = std::max(settings.m_flMaxTimeStep, elapsed / kMaxSteps);
    for (float remaining = elapsed; remaining > 0;) {
        const float step = std::min(longest, remaining);
        remaining -= step;
        const Vector stepGoal = goal + (bone.m_vPrevGoal - goal) * (remaining / elapsed);
        const auto getAcceleration = [&] { return (stepGoal - bone.m_vPosition) * settings.m_flSpringStrength; };
        const Vector acceleration = getAcceleration();
        const Vector velocity = goalVelocity + (bone.m_vVelocity - goalVelocity) * (1 - settings.m_flDamping);
        bone.m_vPosition += velocity * step + acceleration * (0.5f * step * step);
        // That from before the step alone would swing a stiff spring farther and farther.
        bone.m_vVelocity = velocity + (acceleration + getAcceleration()) * (0.5f * step);
        const Vector middle = toParent.TransformPoint(stepGoal);
        const Vector offset = toParent.TransformPoint(bone.m_vPosition) - middle;
        bone.m_vPosition =
            frame.TransformPoint(middle + ClampVector(offset, settings.m_vBoundsMinLS, settings.m_vBoundsMaxLS));
    }
    bone.m_vPrevGoal = goal;
    bone.m_vPrevGoalVelocity = goalVelocity;
}

CSmartPtr<CAnimPose> CJiggleBonePoseOperation::Execute(CPoseEvaluationContext& context) const {
    CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
    if (!context.GetUpdateContext() || !pose->GetSkeleton()) return pose;
    const std::span<JiggleBoneState_t> states = context.GetUpdateContext()->Get(m_Bones);
    bool& reset = context.GetUpdateContext()->Get(m_Reset);
    const float elapsed = context.GetTimeSincePose();
    for (size_t i = 0; i < states.size(); ++i) {
        const JiggleBoneSettings_t& settings = m_Settings.m_boneSettings[int(i)];
        const int index = settings.m_nBoneIndex;
        if (index < 0 || index >= pose->GetBoneCount() || !(settings.m_flMaxTimeStep > 0)) continue;
        const CTransform frame = GetSimulationFrame(context, *pose, settings);
        CTransform transform = pose->GetLocalTransforms()[index];
        const Vector goal = frame.TransformPoint(transform.position);
        JiggleBoneState_t bone = states[i];
        if (reset) {
            bone = {goal, {}, goal, {}};
        } else {
            if (elapsed > 0) Simulate(bone, settings, frame, goal, elapsed);
            // Some settings let it swing farther and farther.
            if (!std::isfinite(bone.m_vPosition.LengthSqr())) bone = {goal, {}, goal, {}};
            transform.position = InvertCTransform(frame).TransformPoint(bone.m_vPosition);
            pose->SetLocalTransform(index, transform);
        }
        if (!context.IsReadOnly()) states[i] = bone; // only the pose that is shown moves the bones on
    }
    if (!context.IsReadOnly()) reset = false;
    return pose;
}
