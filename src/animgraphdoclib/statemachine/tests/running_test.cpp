// State machines of documents in a running graph.

#include "animgraph/components/statemachine.h"
#include "animgraph/graphinstance.h"
#include "animgraphdoclib/components/tests/documenttest.h"
#include "animgraphdoclib/statemachine/comparisons.h"
#include "animgraphdoclib/statemachine/statemachinecomponent.h"

namespace {

// Counts what the server sends.
struct Store : IAnimNetVarStore {
    // The counts are kept per bank and type, so GetVarCount gives back whatever was set last, and
    // 0 for a pair that was never set.
    void SetVarCount(int bank, AnimNetVarType type, int count) override { counts[bank][int(type)] = count; }
    int GetVarCount(int bank, AnimNetVarType type) override { return counts[bank][int(type)]; }
    // The value itself is dropped. The tests only look at how often something was sent, and may
    // set the counter back to 0 in between.
    void SetVar(int, AnimNetVarType, int, const void*) override { ++sent; }
    void GetVar(int, AnimNetVarType, int, bool, bool, void*) override {}
    bool GetChanges(int, std::vector<AnimNetVarChange_t>&, uint32_t&) override { return false; }
    const char* GetTypeName(int, AnimNetVarType) override { return ""; }
    void FinishRegistration() override {}
    void SetUpdateTimes(float, float) override {}
    bool IsAwake() override { return true; }
    void AcknowledgeAwake() override {}
    float GetTeleportTime() override { return -1; }

    int counts[2][kAnimNetVarTypeCount] = {};
    int sent = 0;
};

// From A two transitions lead to B and to C.
struct RunningStateMachine : DocumentTest {
    CStateMachineComponent& machine = *AddComponent<CStateMachineComponent>();
    CModel model;
    // This points at the member above. Members go in reverse order, so the binding is destroyed
    // first, then the resource, then the model.
    ResourceBinding_t resource{.data = &model, .referenceCount = 1};
    CAnimGraphModelBinding binding;
    CAnimGraphDoc_StateTransition *toB, *toC;

    RunningStateMachine() {
        model.m_Bones.push_back({.m_Name = CUtlStringToken("root"), .m_sName = "root"});
        graph->m_nodeManager.CreateNode("CAnimGraphDoc_RootNode");
        for (const char* name : {"A", "B", "C"}) machine.AddState()->m_name = name;
        machine.m_states[0]->m_bIsStartState = true;
        // C's transition is added before B's although B has the lower index. When nothing blocks
        // either of them, the first in the list wins and the machine ends in state 2.
        toC = machine.m_states[0]->AddTransition(machine.m_states[2]->m_stateID);
        toB = machine.m_states[0]->AddTransition(machine.m_states[1]->m_stateID);
    }
    // Each call compiles the document again, so what a test changed since the last call takes
    // effect. The binding keeps the compiled data that the instance is made from.
    CSmartPtr<CAnimationGraphInstance> Start(IAnimNetVarStore* store = nullptr) {
        binding.m_pSharedData = Compile(&model);
        return binding.CreateInstance({.m_pNetVarStore = store, .m_hModel = AnimModelHandle(&resource)});
    }
    // Index 0 is the machine because the fixture adds no other component. The cast to a reference
    // throws if that ever changes, instead of giving a wrong index.
    static int GetState(const CAnimationGraphInstance& instance) {
        const CAnimComponentInstance* component = instance.GetComponentManager().GetComponent(0);
        return dynamic_cast<const CStateMachineComponentInstance&>(*component).GetCurrentStateIndex();
    }
};

} // namespace

TEST_F(RunningStateMachine, FollowsWhateverPeopleCallTheirParametersAndTags) {
    toC->m_conditionList.AddCondition("CAnimGraphDoc_TimeCondition"); // without a text it says nothing
    auto& above = dynamic_cast<CAnimGraphDoc_ParameterCondition&>(
        *toB->m_conditionList.AddCondition("CAnimGraphDoc_ParameterCondition"));
    above.m_paramID = AddParameter("CFloatAnimParameter", "");
    above.m_comparisonOp = Comparison_t::COMPARISON_GREATER;
    above.m_comparisonValue = 2.5f;
    // The maximum is raised so that the 3.0 set below is within the range, and so above the 2.5
    // that the condition compares with.
    dynamic_cast<CFloatAnimParameter&>(*parameters.GetParameter(0)).m_fMaxValue = 10;
    auto& standing =
        dynamic_cast<CAnimGraphDoc_TagCondition&>(*toB->m_conditionList.AddCondition("CAnimGraphDoc_TagCondition"));
    CAnimTagBase* tag = graph->GetTagManager().AddTag("CStringAnimTag");
    standing.m_tagID = tag->m_tagID;
    // The condition holds while the tag is absent. Nothing in this document emits it, so the
    // parameter alone decides when B is reached.
    standing.m_comparisonValue = false;
    tag->m_name = "Fuß";
    // The condition refers to its parameter by id, so names with spaces, operators or digits, or
    // that read like constants, must neither break the compiled script nor change its meaning.
    for (const char* name : {"Höhe", "2D Speed", "Speed 1.5", "Speed#2", "50%", "180", "1.5", "Pi", "True", "?", ""}) {
        SCOPED_TRACE(name);
        parameters.GetParameter(0)->SetName(name);
        const auto instance = Start();
        ASSERT_TRUE(instance);
        EXPECT_THAT(messages, ElementsAre(HasSubstr("The transition A -> C is never taken")));
        instance->Update({}, 0, 0.1f);
        EXPECT_EQ(GetState(*instance), 0);
        instance->GetParameterList().FindParameterByName(CUtlStringToken(name))->SetValue(3.0f);
        // The state is only checked after two updates, so the test doesn't demand that the new
        // value and the move to B fall into the same one.
        instance->Update({}, 0.1f, 0.2f);
        instance->Update({}, 0.2f, 0.3f);
        EXPECT_EQ(GetState(*instance), 1);
    }
}

TEST_F(RunningStateMachine, GoesOnByWhatIsLeftAfterSomethingWasDeleted) {
    auto& jumps = dynamic_cast<CAnimGraphDoc_ParameterCondition&>(
        *toC->m_conditionList.AddCondition("CAnimGraphDoc_ParameterCondition"));
    jumps.m_paramID = AddParameter("CBoolAnimParameter", "Jump");
    // The condition still has the id of the removed parameter. Its transition can't be taken then,
    // and B's, which has no conditions, is.
    parameters.RemoveParameter(parameters.GetParameter(0));
    auto getStateInTheEnd = [&] {
        const auto instance = Start();
        for (int i = 0; i < 3; ++i) instance->Update({}, float(i) / 10, float(i + 1) / 10);
        return GetState(*instance);
    };
    EXPECT_EQ(getStateInTheEnd(), 1);
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Parameter missing from Parameter condition")));

    // With its condition gone, C's transition is unconditional again and comes first, so the end
    // is 2 and not 1.
    toC->m_conditionList.RemoveCondition(&jumps);
    EXPECT_EQ(getStateInTheEnd(), 2);
    // The transition to C stays in A's list without a destination. B keeps index 1, as C was the
    // last state.
    machine.RemoveState(machine.m_states[2].Get());
    EXPECT_EQ(getStateInTheEnd(), 1);
    EXPECT_THAT(messages, ElementsAre(HasSubstr("The transition A -> <Unknown State> is never taken")));
}

TEST_F(RunningStateMachine, SendsNothingWhileNothingChanges) {
    auto& jumps = dynamic_cast<CAnimGraphDoc_ParameterCondition&>(
        *toB->m_conditionList.AddCondition("CAnimGraphDoc_ParameterCondition"));
    jumps.m_paramID = AddParameter("CBoolAnimParameter", "Jump");
    jumps.m_comparisonValue = true;
    // C's transition has no condition and would be taken at once. Disabled, it leaves the machine
    // resting in A until Jump is set.
    toC->SetEnabled(false);
    parameters.GetParameter(0)->m_eNetworkSetting = AnimParamNetworkSetting::Always;
    Store store;
    const auto instance = Start(&store);
    ASSERT_GT(store.sent, 0); // the first values
    store.sent = 0;
    // Twenty updates of 0.1 seconds with the same state and parameter may cause one more send at
    // most, not one each.
    for (int i = 0; i < 20; ++i) instance->Update({}, float(i) / 10, float(i + 1) / 10);
    EXPECT_LE(store.sent, 1);
    EXPECT_TRUE(instance->SetParameterValueFromString("Jump", "true"));
    // The time goes on at 2, where the loop ended.
    instance->Update({}, 2, 2.1f);
    EXPECT_GT(store.sent, 0);
}
