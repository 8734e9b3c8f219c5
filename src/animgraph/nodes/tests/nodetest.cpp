/*
 * Builds an animation graph piece by piece for the tests and then plays it through a single
 * instance. The Add functions append to lists of the graph and the model, and other parts refer to
 * these entries by index, so the order of the calls matters. The instance is made on first use,
 * even by setting a parameter, from the params as they stand then. A clip's height travels through
 * a pose operation to bone 0, where GetHeight reads it.
 */
#include "nodetest.h"

#include "animgraph/tags/tagtypes.h"

REFLECTED_CLASS(CTestClip, CLeafUpdateNode)

namespace {

class CHeightPoseOperation final : public CPoseOperation {
public:
    FIELDS(CHeightPoseOperation)
    END_FIELDS
    explicit CHeightPoseOperation(float height) : m_flHeight(height) {}
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose = context.AllocateBindPose();
        // The other bones keep their bind pose, so a test can tell heights apart by bone 0 alone.
        pose->SetLocalTransform(0, {{0, 0, m_flHeight}, 1, {}});
        return pose;
    }

private:
    float m_flHeight;
};
CLASS(CHeightPoseOperation, CPoseOperation)

} // namespace

void CTestClip::Update(CAnimUpdateContext& context) const {
    ++updates;
    rate = context.GetTimeScale();
    isWaning = context.IsWaning();
}
void CTestClip::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context, context.AddPoseOperation<CHeightPoseOperation>(*this, height));
}
void CTestClip::GetFootMotion(CAnimUpdateContext&, const PositionAndYaw_t&, CFootMotionArray& feet) const {
    for (CFootMotionState& foot : feet.Feet()) {
        foot.m_toNextStance = motion;
        foot.m_vStancePosition = {0, 0, height};
        foot.m_flStrideProgress = cycle;
    }
}
void CTestClip::Reset(CAnimUpdateContext& context, float startCycle) const {
    CLeafUpdateNode::Reset(context, startCycle);
    resets.push_back(startCycle);
}

CTestSequence& NodeTest::AddSequence(const char* name, float height, float duration, bool looping) {
    auto* sequence = new CTestSequence(name, height, duration, looping);
    model.m_Sequences.push_back(CSmartPtr<ISequence>(sequence));
    return *sequence;
}

// Transitions lie in blocks, one per state: with 3 children, state 1 owns indices 3, 4 and 5, and
// 4 leads back to itself. The states share the one script that is appended here.
CStateMachineUpdateNode& NodeTest::AddStateMachine(std::initializer_list<const CAnimUpdateNodeBase*> children,
                                                   const char* script, float blendTime) {
    auto& node = *new CStateMachineUpdateNode;
    if (!graph->m_scriptManager) graph->m_scriptManager = new CAnimScriptManager;
    graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = script;
    CAnimStateMachineUpdater& machine = node.m_stateMachine;
    machine.m_startStateIndex = 0;
    for (const CAnimUpdateNodeBase* child : children) {
        CStateUpdateData& state = machine.m_states.emplace_back();
        state.m_hScript = AnimScriptHandle(graph->m_scriptManager->m_scriptInfo.Count() - 1);
        node.m_stateData.emplace_back().m_pChild = ChildOf(*child);
        for (size_t target = 0; target < children.size(); ++target) {
            state.m_transitionIndices.push_back(machine.m_transitions.Count());
            machine.m_transitions.push_back({uint8_t(machine.m_states.Count() - 1), uint8_t(target), 0});
            // Runs parallel to m_transitions, so both must grow in the same step.
            node.m_transitionData.emplace_back().m_blendDuration.m_constValue = blendTime;
        }
    }
    Register(&node);
    return node;
}

int NodeTest::AddTag() {
    graph->m_pTagManagerUpdater->m_tags.push_back(new CStringAnimTag);
    return graph->m_pTagManagerUpdater->GetCount() - 1;
}

CAnimationGraphInstance& NodeTest::GetInstance() {
    if (!instance) {
        params.m_hModel = AnimModelHandle(&resource);
        params.m_flStartTime = time;
        instance = binding.CreateInstance(params);
    }
    return *instance;
}

void NodeTest::Update(float seconds) {
    // Comes before the time moves on, because a new instance takes its start time from it: the
    // first default call covers 10 to 10.1.
    GetInstance().Update(place, time, time + seconds);
    time += seconds;
}

void NodeTest::SetParameter(CAnimParamHandle handle, const CAnimVariant& value) {
    graph->m_pParamListUpdater->SetValue(Context(), handle, value);
}

// Without a pose the answer is -1, which differs from a clip that stands at 0.
float NodeTest::GetHeight() {
    CSmartPtr<CAnimPose> pose = GetInstance().GetPose(place);
    return pose ? pose->GetLocalTransforms()[0].position.z : -1;
}

bool NodeTest::IsTagActive(int tag) {
    return graph->m_pTagManagerUpdater->GetStatus(Context(), tag).m_eState != TagState::Off;
}
