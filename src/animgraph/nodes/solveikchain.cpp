/*
 * Bends chains of bones in the child's pose towards targets that come from bones or animation
 * parameters. PreUpdate stores the parameter values in the instance data, UpdatePose hands them
 * with the node's fixed settings to a pose operation, and Execute turns them into world targets
 * and solves the chains one after another. PreUpdate has to run before UpdatePose, or the
 * operation gets the targets of an earlier update. FindIKTarget serves both the operation and the
 * list of targets for tools, so the two follow the same rules.
 */
#include "animgraph/nodes/solveikchain.h"

#include "animgraph/ik/iksolvers.h"
#include "animgraph/nodes/children.h"

ENUM_ROWS(SolveIKChainAnimNodeDebugSetting, SOLVE_IK_DEBUG_SETTINGS)
CLASS(ChainToSolveData_t, void)
CLASS(SolveIKChainPoseOpFixedSettings_t, void)
UPDATE_NODE_CLASS(CSolveIKChainUpdateNode, CUnaryUpdateNode)
CLASS(ISolveIKChainAnimNodeInstance, void)
REFLECTED_CLASS(CSolveIKChainAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CSolveIKChainAnimNodeInstance, CAnimNodeInstanceBase, ISolveIKChainAnimNodeInstance))

// --- Targets --------------------------------------------------------------------------------------------

static float GetLength(const IKChainData& chain, const IPoseAccessor& pose) {
    float length = 0;
    // Starts at 1 because each joint adds its distance from the one before; a chain with one joint
    // or none has length 0. The distances are those of the pose as it is now, not of the model at
    // rest.
    for (int i = 1; i < chain.m_Joints.Count(); ++i)
        length += (pose.GetWorldSpaceTransform(chain.m_Joints[i].m_Bone.m_nIndex).position -
                   pose.GetWorldSpaceTransform(chain.m_Joints[i - 1].m_Bone.m_nIndex).position)
                      .Length();
    return length;
}

// From the first joint, for a chain of length 1.
static Vector GetDebugDirection(SolveIKChainAnimNodeDebugSetting setting, float time) {
    using enum SolveIKChainAnimNodeDebugSetting;
    constexpr float kDegreesPerSecond = 40;
    // Each `start` is at right angles to its axis, so the result stays in a plane and doesn't
    // sweep out a cone. At 40 degrees a second a turn takes 9 seconds: at time 10 the angle is
    // 400, which fmod brings back to 40.
    const auto circle = [&](const Vector& axis, const Vector& start) {
        return QuaternionRotate(AxisAngleQuaternion(std::fmod(kDegreesPerSecond * time, 360.0f), axis), start);
    };
    switch (setting) {
    case SOLVEIKCHAINANIMNODEDEBUGSETTING_X_Axis_Circle: return circle({1, 0, 0}, {0, 0, 1});
    case SOLVEIKCHAINANIMNODEDEBUGSETTING_Y_Axis_Circle: return circle({0, 1, 0}, {1, 0, 0});
    case SOLVEIKCHAINANIMNODEDEBUGSETTING_Z_Axis_Circle: return circle({0, 0, 1}, {1, 0, 0});
    case SOLVEIKCHAINANIMNODEDEBUGSETTING_Forward: return {1, 0, 0};
    case SOLVEIKCHAINANIMNODEDEBUGSETTING_Up: return {0, 0, 1};
    case SOLVEIKCHAINANIMNODEDEBUGSETTING_Left: return {0, 1, 0};
    default: return {}; // nothing is moved
    }
}

// The chain index isn't checked here, so callers must test it with IsValidIndex first. A debug
// setting replaces only the position; the orientation stays that of the real target.
CTransform FindIKTarget(const ChainToSolveData_t& settings, const IPoseAccessor& pose, const CTransform& parameters,
                        float time) {
    CTransform target = settings.m_TargetSettings.GetTargetTransform(pose, &parameters);
    // A target in model space is relative to the character, so the root transform has to carry it
    // into the world. Bones are left out of this, whatever their coordinate system says.
    if (!settings.m_TargetSettings.IsBone() &&
        settings.m_TargetSettings.m_TargetCoordSystem == IKTargetCoordinateSystem::IKTARGETCOORDINATESYSTEM_ModelSpace)
        target = ConcatCTransforms(pose.GetRootTransform(), target);
    const Vector direction = GetDebugDirection(settings.m_DebugSetting, time);
    const IKChainData& chain = GetIKChains(pose.GetModel())[settings.m_nChainIndex];
    // A zero direction means that no debugging is wanted. Otherwise the target is measured from
    // the first joint: for a chain 30 long, a normalized value of 0.5 and Up, it lies 15 above
    // that joint, plus the offset. Values above 1 put it out of the chain's reach.
    if (direction != Vector() && !chain.m_Joints.IsEmpty())
        target.position = pose.GetWorldSpaceTransform(chain.m_Joints[0].m_Bone.m_nIndex).position +
                          settings.m_vDebugOffset +
                          direction * (GetLength(chain, pose) * settings.m_flDebugNormalizedValue);
    return target;
}

// --- The pose -------------------------------------------------------------------------------------------

namespace {

// Refers to the settings inside the node and doesn't hold its own, so the node must outlive the
// operation.
class CSolveIKChainPoseOperation final : public CPoseOperation {
public:
    FIELDS(CSolveIKChainPoseOperation)
    END_FIELDS
    CSolveIKChainPoseOperation(CPoseRecipe& recipe, CPoseHandle input,
                               const SolveIKChainPoseOpFixedSettings_t& settings, std::span<const CTransform> targets)
        : m_hInput(input), m_Settings(settings), m_Targets(recipe.Copy(targets)) {
        recipe.Use(input);
    }

    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> result = context.GetWritablePose(m_hInput);
        const CModel* model = context.GetModel();
        // Chains and bones are looked up in the model, so without one the input pose goes on as it
        // is.
        if (!model) return result;
        IK::CAnimPoseWrapper pose(*model, result, context.GetWorldTransform());
        IAnimationDebugRenderer* renderer = context.GetUpdateContext()
                                                ? context.GetUpdateContext()->m_pVisualization->GetRenderer(
                                                      g_SolveIKChainVisualizer, CAnimationGraphVisualizerInfo::kAllKeys)
                                                : nullptr;
        const CUtlVector<IKChainData>& chains = GetIKChains(*model);
        // All targets are those of the pose as it came.
        std::vector<CTransform> targets;
        // A chain with a bad index still gets an entry, so that targets[i] in the loop below
        // belongs to chain i.
        for (int i = 0; i < m_Settings.m_ChainsToSolveData.Count(); ++i) {
            const ChainToSolveData_t& chain = m_Settings.m_ChainsToSolveData[i];
            targets.push_back(chains.IsValidIndex(chain.m_nChainIndex)
                                  ? FindIKTarget(chain, pose, GetParameters(i), context.GetTime())
                                  : CTransform());
        }
        // The chains share one pose, so a chain begins with what the earlier ones left, and their
        // order in the settings matters. Were targets looked up in this loop, a target bone that
        // an earlier chain moves would drag the later target along.
        for (int i = 0; i < m_Settings.m_ChainsToSolveData.Count(); ++i) {
            const ChainToSolveData_t& settings = m_Settings.m_ChainsToSolveData[i];
            if (!chains.IsValidIndex(settings.m_nChainIndex)) continue;
            const IKChainData& chain = chains[settings.m_nChainIndex];
            IK::SolveChain(chain, settings.m_SolverSettings, targets[i], pose, renderer);
            // Comes after the solver, which would otherwise work on a bone that is turned already.
            // Two joints are needed because TurnLastBone may go back to the joint before the last.
            if (m_Settings.m_bMatchTargetOrientation && chain.m_Joints.Count() >= 2)
                TurnLastBone(chain, targets[i].orientation, pose);
        }
        return result;
    }

private:
    // The targets are counted by the node's handles and the chains by its settings. A chain beyond
    // the last target gets a default transform.
    CTransform GetParameters(int chain) const {
        return size_t(chain) < m_Targets.size() ? m_Targets[chain] : CTransform();
    }
    // A joint at the end that nothing hangs on only marks where the bone before it ends. In a limb of three joints, the
    // last one is the hand or the foot.
    static void TurnLastBone(const IKChainData& chain, const Quaternion& orientation, IPoseAccessor& pose) {
        const int last = chain.m_Joints.Count() - 1, end = chain.m_Joints[last].m_Bone.m_nIndex;
        // With four joints and no bone below the last one, the third joint is turned. With three
        // joints `last` is 2, so the end itself is turned, whether it has children or not. With
        // two joints the end is turned only if some bone has it as its parent.
        bool isMark = last != 2;
        for (int bone = 0; bone < pose.GetModel().GetNumBones(); ++bone)
            isMark = isMark && pose.GetModel().GetBoneParent(bone) != end;
        const int bone = isMark ? chain.m_Joints[last - 1].m_Bone.m_nIndex : end;
        // Reads the transform after solving and replaces only the orientation, so the bone stays
        // where the solver put it.
        CTransform transform = pose.GetWorldSpaceTransform(bone);
        transform.orientation = orientation;
        pose.SetWorldSpaceTransform(bone, transform);
    }

    CPoseHandle m_hInput;
    const SolveIKChainPoseOpFixedSettings_t& m_Settings;
    std::span<const CTransform> m_Targets;
};
CLASS(CSolveIKChainPoseOperation, CPoseOperation)

} // namespace

// --- The node -------------------------------------------------------------------------------------------

void CSolveIKChainUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    // Has one element for each handle, which is also the range that PreUpdate writes.
    m_targets = builder.AddSavedArray<CTransform>("m_targets", m_targetHandles.Count());
}

void CSolveIKChainUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    for (int i = 0; i < m_targetHandles.Count(); ++i)
        context.Get(m_targets)[i] = {
            context.GetParameterValue(m_targetHandles[i].m_positionHandle).Get<Vector>(),
            1,
            context.GetParameterValue(m_targetHandles[i].m_orientationHandle).Get<Quaternion>()};
}

void CSolveIKChainUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    const std::span<const CTransform> targets = context.Get(m_targets);
    SetPoseHandle(context,
                  context.AddPoseOperation<CSolveIKChainPoseOperation>(
                      *this, GetPoseOf(m_pChildNode, context), m_opFixedData, targets));
}

// --- For tools ------------------------------------------------------------------------------------------

const AnimNodeInstanceKind& CSolveIKChainUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CSolveIKChainAnimNodeInstance>;
}

// The entries point into the model and the node, so they mustn't be kept longer than those two.
// Chains with a bad index are left out, so entry i needn't belong to chain i of the settings.
std::vector<IKSolveEntry> CSolveIKChainAnimNodeInstance::GetIKSolveEntries(const CAnimPose& pose) const {
    std::vector<IKSolveEntry> entries;
    const CModel* model = m_pContext->GetModel();
    if (!model) return entries;
    const auto& node = static_cast<const CSolveIKChainUpdateNode&>(m_Node);
    // The wrapper takes a pose that it could write to, while the caller's is const, so it gets a
    // copy.
    CSmartPtr<CAnimPose> copy(new CAnimPose);
    copy->SetSkeleton(CSmartPtr(const_cast<CAnimSkeleton*>(pose.GetSkeleton())));
    *copy = pose;
    const IK::CAnimPoseWrapper accessor(*model, copy, m_pContext->GetSettings().m_startingLocalToWorld);
    const CUtlVector<IKChainData>& chains = GetIKChains(*model);
    const std::span<const CTransform> targets = node.GetTargets(*m_pContext);
    for (int i = 0; i < node.m_opFixedData.m_ChainsToSolveData.Count(); ++i) {
        const ChainToSolveData_t& chain = node.m_opFixedData.m_ChainsToSolveData[i];
        if (!chains.IsValidIndex(chain.m_nChainIndex)) continue;
        const CTransform parameters = size_t(i) < targets.size() ? targets[i] : CTransform();
        entries.push_back({&chains[chain.m_nChainIndex],
                           &chain.m_SolverSettings,
                           FindIKTarget(chain, accessor, parameters, m_pContext->GetTime())});
    }
    return entries;
}
