/*
 * Checks the movement component from its parameters, speeds and motors to what they compile to,
 * and how it survives being saved and loaded. The fixture adds the component to a new graph for
 * each test, so the tests don't affect one another. Within a test, settings are changed and
 * compiled again, and the messages are those of the last run.
 */
#include "animgraphdoclib/components/movement.h"

#include "animgraph/components/pathmotor.h"
#include "animgraph/components/playerinputmotor.h"
#include "documenttest.h"
#include "morv0/kv3text.h"

// The reference is bound after the base has made the graph, which adding the component needs.
struct DocumentMovement : DocumentTest {
    CMovementComponent& component = *AddComponent<CMovementComponent>();
};

TEST_F(DocumentMovement, HasParametersThatTheGraphReads) {
    EXPECT_EQ(parameters.GetParameterCount(), 30);
    // The id is the hash of the name and the class in lower case, "move vector" followed by
    // "cmovementcomponent", so it is the same in any graph.
    const AnimParamID id(CUtlStringToken("move vectorcmovementcomponent").m_nHashCode);
    EXPECT_EQ(component.GetOutputParamID(MovementParam::MoveVector), id);
    EXPECT_EQ(component.m_paramIDs[0], id);
    EXPECT_EQ(parameters.GetParameterByID(id)->GetGroup(), "Movement Component/Movement");
    // Place 0 is in the subgroup Movement, while place 25 is directly in the component's group.
    EXPECT_EQ(parameters.GetParameterByID(component.m_paramIDs[25])->GetGroup(), "Movement Component");
    // The graph takes one such component, and adding a second gives null.
    EXPECT_FALSE(AddComponent<CMovementComponent>());

    const auto compiled = CompileComponent<CMovementComponentUpdater>();
    for (CAnimParamHandle handle : compiled->m_paramHandles) EXPECT_TRUE(handle.IsValid());
    EXPECT_EQ(compiled->m_name, "Movement Component");
    EXPECT_EQ(compiled->m_id, component.m_id);
}

TEST_F(DocumentMovement, TakesItsSpeedsFromTheModelWhenItHasNone) {
    CModel model;
    auto speeds = [&] {
        std::vector<std::pair<std::string, float>> result;
        const auto compiled = CompileComponent<CMovementComponentUpdater>(&model);
        for (const CMovementMode& mode : compiled->m_movementModes) result.emplace_back(mode.m_name, mode.m_flSpeed);
        return result;
    };
    // Without movement settings in the model there are no modes either.
    EXPECT_THAT(speeds(), IsEmpty());
    model.m_MovementSettings.emplace();
    model.m_MovementSettings->m_flRunSpeed = 300;
    model.m_MovementSettings->m_flWalkSpeed = 100;
    model.m_MovementSettings->m_Speeds.push_back({"Sprint", 500});
    EXPECT_THAT(speeds(), ElementsAre(std::pair("Run", 300), std::pair("Walk", 100), std::pair("Sprint", 500)));
    // One mode of its own replaces the model's three; they aren't merged.
    component.m_moveModes.push_back({"Sneak", 20});
    EXPECT_THAT(speeds(), ElementsAre(std::pair("Sneak", 20)));
}

TEST_F(DocumentMovement, TheFirstMotorIsTheDefault) {
    EXPECT_FALSE(component.AddMotor("CAnimGraphDoc_Motor"));
    CAnimGraphDoc_Motor* first = component.AddMotor("CAnimGraphDoc_PathMotor");
    CAnimGraphDoc_Motor* second = component.AddMotor("CAnimGraphDoc_PlayerInputMotor");
    auto getDefault = [&] { return CompileComponent<CMovementComponentUpdater>()->m_nDefaultMotorIndex; };
    EXPECT_EQ(getDefault(), 0);
    second->m_bDefault = true;
    // A mark on the second motor moves the default from 0 to 1.
    EXPECT_EQ(getDefault(), 1);
    second->m_bDefault = false;
    component.RemoveMotor(first);
    // The remaining motor isn't marked, and being first in the list isn't enough, so there is no
    // default.
    EXPECT_EQ(getDefault(), -1);
    component.m_motors[0] = nullptr; // places count
    EXPECT_EQ(CompileComponent<CMovementComponentUpdater>()->m_motors.Count(), 1);
}

TEST_F(DocumentMovement, MotorsBecomeThoseOfTheRunningGraph) {
    auto* damped = static_cast<CAnimGraphDoc_DampedPathMotor*>(component.AddMotor("CAnimGraphDoc_DampedPathMotor"));
    auto* input = static_cast<CAnimGraphDoc_PlayerInputMotor*>(component.AddMotor("CAnimGraphDoc_PlayerInputMotor"));
    auto compiled = CompileComponent<CMovementComponentUpdater>();
    EXPECT_THAT(messages, IsEmpty());
    // An input motor left as it was added compiles with a single sample time of 1.
    EXPECT_THAT(dynamic_cast<CPlayerInputAnimMotorUpdater&>(*compiled->m_motors[1]).m_sampleTimes, ElementsAre(1.0f));

    damped->m_anticipationPosParam = AddParameter("CVectorAnimParameter", "Place", false);
    damped->m_anticipationHeadingParam = AddParameter("CFloatAnimParameter", "Heading", false);
    damped->m_bLockToPath = false;
    input->m_sampleTimes = {0.1f, 0.3f};
    compiled = CompileComponent<CMovementComponentUpdater>();
    auto& path = dynamic_cast<CDampedPathAnimMotorUpdater&>(*compiled->m_motors[0]);
    EXPECT_FALSE(path.m_bLockToPath);
    // Neither parameter is graph-writable. That is reported below, but the handles are made all
    // the same.
    EXPECT_TRUE(path.m_hAnticipationPosParam.IsValid() && path.m_hAnticipationHeadingParam.IsValid());
    EXPECT_THAT(dynamic_cast<CPlayerInputAnimMotorUpdater&>(*compiled->m_motors[1]).m_sampleTimes,
                ElementsAre(0.1f, 0.3f));
    EXPECT_THAT(messages,
                ElementsAre(HasSubstr("Damped Motor cannot write to parameter Place"),
                            HasSubstr("Damped Motor cannot write to parameter Heading")));
}

TEST_F(DocumentMovement, FilesKeepItsParametersAndUnknownMotors) {
    parameters.GetParameterByID(component.m_paramIDs[0])->SetName("Way");
    component.AddMotor("CAnimGraphDoc_PathMotor");
    graph->RefreshLocalParametersAndTags();
    KeyValues3 saved;
    std::string text;
    ASSERT_TRUE(SaveAnimGraphToKV3(*graph, saved));
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_AnimGraph, saved, nullptr, &text));
    const std::string motor = "CAnimGraphDoc_PathMotor";
    // Makes the file look as if it had a motor of a class that isn't known here.
    text.replace(text.find(motor), motor.size(), "CFutureMotor");

    CUtlVector<CUtlString> errors;
    const auto loaded = LoadAnimGraphFromKV3(text, false, errors);
    ASSERT_TRUE(loaded);
    const auto& loadedParameters = dynamic_cast<CAnimGraphDoc_Graph&>(*loaded).GetParameterManager();
    // Loading matches the parameters by their ids instead of adding 30 more, and so the new name
    // survives.
    EXPECT_EQ(loadedParameters.GetParameterCount(), 30);
    EXPECT_EQ(loadedParameters.GetParameterByID(component.m_paramIDs[0])->GetName(), "Way");
    ASSERT_TRUE(SaveAnimGraphToKV3(*loaded, saved));
    // The old text has CFutureMotor in it, too, so it must go before the check.
    text.clear();
    ASSERT_TRUE(SaveKV3(g_KV3Encoding_Text, g_KV3Format_AnimGraph, saved, nullptr, &text));
    EXPECT_THAT(text, HasSubstr("CFutureMotor"));
}

// A node may ask without naming a parameter, and clients need the answer, too.
TEST_F(DocumentMovement, IsSentToClientsWhereNodesAskForIt) {
    graph->m_nodeManager.CreateNode("CAnimGraphDoc_LeanMatrixNode"); // by the direction of the movement
    const CSmartPtr<CAnimUpdateSharedData> compiled = Compile();
    auto isSent = [&](MovementParam param) {
        const CAnimParameterBase* parameter =
            compiled->m_pParamListUpdater->FindParameter(component.GetOutputParamID(param));
        return parameter->m_bIsReferenced && parameter->m_bNetworkingRequested;
    };
    EXPECT_TRUE(isSent(MovementParam::MoveVector));
    // Being an output of the same component isn't enough: the node asks for the direction, and
    // acceleration isn't sent along with it.
    EXPECT_FALSE(isSent(MovementParam::Acceleration));
}
