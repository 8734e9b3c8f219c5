/*
 * Puts a model under the control of a graph that is built in code, compiled and run step by step.
 * The constructor makes a state machine with one state per sequence, chains the given nodes above
 * it and ends with a root node. Play and Set then only write parameters, which take effect in the
 * next Update. Update moves the place by the root motion and keeps the pose that GetFoot and
 * GetBone read, so it has to run once before either of them is called.
 */
#include "stage.h"

#include "animgraph/inodes.h"
#include "animgraphdoclib/compile.h"
#include "animgraphdoclib/graphfile.h"
#include "animgraphdoclib/logmanager.h"
#include "animgraphdoclib/nodes/sequence.h"
#include "animgraphdoclib/statemachine/comparisons.h"
#include "animgraphdoclib/statemachine/statemachinenode.h"
#include "morv0/kv3text.h"
#include "schemalib/serialize.h"

#include <cmath>
#include <gtest/gtest.h>

extern const ClassList g_AnimGraphDocClasses;

// The direction from heel to ball seen from above, in degrees; a lifted heel doesn't change it as
// long as the two don't lie on one vertical line.
float FootSeen::GetYaw() const { return std::atan2(ball.y - heel.y, ball.x - heel.x) * 57.29578f; }

namespace {

// Makes a test fail for errors the graph logs; messages of other severities pass unnoticed.
struct FailOnMessages final : IAnimGraphLogListener {
    void OnLogMessage(AnimGraphLogSeverity severity, const CAnimNodePath&, const CUtlString& text) override {
        if (severity == AnimGraphLogSeverity::Error) ADD_FAILURE() << text;
    }
};

CAnimGraphDoc_NodeConnection To(const CAnimGraphDoc_Node& node) { return {node.m_nNodeID, node.GetOutputID(0)}; }

// A state for each animation of the model, which the parameter "Clip" chooses.
const CAnimGraphDoc_Node& AddStates(CAnimGraphDoc_Graph& graph, const CModel& model) {
    CAnimParameterBase* clip = graph.GetParameterManager().AddParameter("CIntAnimParameter");
    clip->SetName("Clip");
    auto& machine = *graph.m_nodeManager.CreateNode<CAnimGraphDoc_StateMachineNode>();
    for (const auto& sequence : model.m_Sequences) {
        auto& player = *graph.m_nodeManager.CreateNode<CAnimGraphDoc_SequenceNode>();
        player.m_sequenceName = sequence->GetName();
        player.m_bLoop = sequence->IsLooping();
        CAnimGraphDoc_State& state = *machine.AddState();
        state.m_name = sequence->GetName();
        machine.SetInputConnection(machine.m_states.Count() - 1, To(player));
    }
    machine.m_states[0]->m_bIsStartState = true;
    // Each state leads directly to each other one, so any clip can follow any other: three clips
    // give six transitions.
    for (int from = 0; from < machine.m_states.Count(); ++from)
        for (int to = 0; to < machine.m_states.Count(); ++to) {
            if (from == to) continue;
            auto* transition = machine.m_states[from]->AddTransition(machine.m_states[to]->m_stateID);
            auto& condition = dynamic_cast<CAnimGraphDoc_ParameterCondition&>(
                *transition->m_conditionList.AddCondition("CAnimGraphDoc_ParameterCondition"));
            condition.m_paramID = clip->m_id;
            condition.m_comparisonValue = to;
        }
    return machine;
}

} // namespace

Character::Character(const CModel& model, const std::vector<NodeText>& nodes, Ground* ground)
    : model(model), m_Resource{.data = const_cast<CModel*>(&model), .referenceCount = 1} {
    RegisterClasses(g_AnimGraphDocClasses);
    const auto graph = CreateAnimGraphDoc();
    FailOnMessages log;
    graph->GetLogManager().AddListener(&log);
    // The ids are fixed because the texts of the nodes refer to parameters by number, as in m_id =
    // 3.
    for (auto [type, name, id] : {std::tuple("CFloatAnimParameter", "Value", 1),
                                  {"CVectorAnimParameter", "Way", 2},
                                  {"CBoolAnimParameter", "Holds", 3}})
        graph->GetParameterManager().AddParameterWithID(type, AnimParamID(id))->SetName(name);
    // "Value" was added first, so it is parameter 0. Values are limited to the range of their
    // parameter, and the tests set speeds of more than 100 here.
    dynamic_cast<CFloatAnimParameter&>(*graph->GetParameterManager().GetParameter(0)).m_fMinValue = -180;
    dynamic_cast<CFloatAnimParameter&>(*graph->GetParameterManager().GetParameter(0)).m_fMaxValue = 180;
    const CAnimGraphDoc_Node* last = &AddStates(*graph, model);
    for (const NodeText& text : nodes) {
        CAnimGraphDoc_Node* node = graph->m_nodeManager.CreateNode(text.nodeClass);
        KeyValues3 value;
        CUtlString error;
        EXPECT_TRUE(LoadKV3Text_NoHeader(&value, &error, "{" + text.members + "}")) << error;
        // Connections are made by id, so the one that the graph gave the node is put back after
        // loading its members.
        const AnimNodeID id = node->m_nNodeID;
        EXPECT_TRUE(LoadObject(*node, value, &error)) << error;
        node->m_nNodeID = id;
        node->SetInputConnection(0, To(*last));
        last = node;
    }
    // With no nodes given, last is still the state machine, and the clips go straight to the root.
    graph->m_nodeManager.CreateNode("CAnimGraphDoc_RootNode")->SetInputConnection(0, To(*last));
    m_Binding.m_pSharedData = CompileAnimGraph(*graph, &model);
    m_pInstance = m_Binding.CreateInstance(
        {.m_pTraceQuery = ground, .m_hModel = AnimModelHandle(&m_Resource), .m_flStartTime = time});
}

void Character::Set(const char* parameter, const CAnimVariant& value) {
    m_pInstance->GetParameterList().FindParameterByName(CUtlStringToken(parameter))->SetValue(value);
}

void Character::Play(const char* clip) {
    // A name that no sequence has leaves the parameter as it was.
    for (int i = 0; i < model.m_Sequences.Count(); ++i)
        if (std::string_view(model.m_Sequences[i]->GetName()) == clip) Set("Clip", i);
}

void Character::PlayScripted(const char* clip) {
    auto* player = static_cast<IDirectPlaybackAnimNodeInstance*>(
        m_pInstance->FindNodeInstanceInterface(Reflection::TypeID("IDirectPlaybackAnimNodeInstance")));
    ASSERT_TRUE(player);
    // Stops first, so a name without a sequence, such as the empty one, ends what was playing and
    // starts nothing.
    player->StopSequence();
    for (int i = 0; i < model.m_Sequences.Count(); ++i)
        if (std::string_view(model.m_Sequences[i]->GetName()) == clip) player->PlaySequence(i);
}

// The order matters: the update gets the place from before the step, root motion then moves it,
// and the pose is asked for at the new place. The delta is relative to the character, so it goes
// on the right of place and follows his heading.
void Character::Update(float seconds) {
    m_pInstance->Update(place, time, time + seconds);
    time += seconds;
    m_pInstance->UpdateRootMotion();
    place = ConcatCTransforms(place, m_pInstance->GetRootMotionDelta().ToTransform());
    m_pPose = m_pInstance->GetPose(place);
}

FootSeen Character::GetFoot(int foot) const {
    // The offsets come from the feet of the loaded model and are applied to the posed ankle, so
    // both points are in the world.
    const CFootDefinition& definition = model.m_Feet[foot];
    const CTransform ankle =
        ConcatCTransforms(place, m_pPose->GetModelSpaceTransform(model.FindBoneIndex(definition.m_ankleBoneName)));
    return {ankle.TransformPoint(definition.m_vBallOffset), ankle.TransformPoint(definition.m_vHeelOffset)};
}

Vector Character::GetBone(const char* name) const {
    return place.TransformPoint(m_pPose->GetModelSpaceTransform(model.FindBoneIndex(name)).position);
}
