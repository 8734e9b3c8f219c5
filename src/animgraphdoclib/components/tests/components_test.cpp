/*
 * Checks that components of the document become the right ones of the running graph. The tests
 * follow one pattern: add a component to a new graph, set it up, compile, then look at the updater
 * and the messages of that run. Many cases are wrong on purpose, since a bad setting may still
 * give a usable updater, one with a gap, or none at all. Some tests also collect the ids that a
 * component uses, which come from the same settings.
 */
#include "animgraph/components/actions.h"
#include "animgraph/components/dampedvalue.h"
#include "animgraph/components/demosettings.h"
#include "animgraph/components/lod.h"
#include "animgraph/components/ragdoll.h"
#include "animgraph/components/scripts.h"
#include "animgraph/components/slope.h"
#include "animgraph/look.h"
#include "animgraph/tags/tagtypes.h"
#include "animgraph/vrinput.h"
#include "animgraphdoclib/components/actioncomponent.h"
#include "animgraphdoclib/components/dampedvalue.h"
#include "animgraphdoclib/components/demosettings.h"
#include "animgraphdoclib/components/lod.h"
#include "animgraphdoclib/components/look.h"
#include "animgraphdoclib/components/ragdoll.h"
#include "animgraphdoclib/components/scripts.h"
#include "animgraphdoclib/components/slope.h"
#include "animgraphdoclib/components/vrinput.h"
#include "documenttest.h"
#include "iface/globals.h"
#include "modeldata/physicsaggregate.h"
#include "morv0/symbols.h"
#include "standin/testworkspace.h"

using DocumentComponents = DocumentTest;

// --- Actions --------------------------------------------------------------------------------------------

TEST_F(DocumentComponents, ActionsNeedWhatTheyAreFor) {
    auto& component = *AddComponent<CActionComponent>();
    // The name of the actions' base class gives null and adds nothing, so the four that follow
    // have the places 0 to 3.
    EXPECT_FALSE(component.AddAction("CAnimGraphDoc_Action"));
    auto* set = static_cast<CAnimGraphDoc_SetParameterAction*>(component.AddAction("CAnimGraphDoc_SetParameterAction"));
    auto* emit = static_cast<CAnimGraphDoc_EmitTagAction*>(component.AddAction("CAnimGraphDoc_EmitTagAction"));
    auto* toggle =
        static_cast<CAnimGraphDoc_ToggleComponentAction*>(component.AddAction("CAnimGraphDoc_ToggleComponentAction"));
    auto* expression =
        static_cast<CAnimGraphDoc_ExpressionAction*>(component.AddAction("CAnimGraphDoc_ExpressionAction"));
    auto compiled = CompileComponent<CActionComponentUpdater>();
    // Nothing is chosen yet, so each action reports its own lack, in the order in which they were
    // added.
    EXPECT_THAT(messages,
                ElementsAre("Action Component: Set Parameter Action does not have a valid parameter\n",
                            "Action Component: Emit Tag Action does not have a valid tag\n",
                            "Toggle Component: Toggle Component Action does not have a valid component\n",
                            "Action Component: Expression Action trying to set an invalid or missing parameter\n"));
    // Without a parameter the expression isn't compiled, but a null keeps its place.
    EXPECT_FALSE(compiled->m_actions[3]);

    AddComponent<CLookComponent>();
    CAnimTagBase* tag = graph->GetTagManager().AddTag("CStringAnimTag");
    tag->m_name = "Foot";
    const AnimParamID speed = AddParameter("CFloatAnimParameter", "Speed"),
                      fixed = AddParameter("CIntAnimParameter", "Fixed", false);
    set->m_param = speed;
    // An integer for a float parameter, which must be noticed. Fixed, chosen next, is an integer,
    // so the complaint about it concerns writing alone.
    set->m_value = int32_t(3);
    CompileComponent<CActionComponentUpdater>();
    EXPECT_THAT(messages, testing::Contains(HasSubstr("value has another type than parameter Speed")));
    set->m_param = fixed;
    emit->m_tag = tag->m_tagID;
    toggle->m_componentID = graph->m_componentManager.GetComponent(0)->m_id;
    expression->m_param = speed;
    expression->m_expression = "MaxSpeed * TAG_Foot";
    compiled = CompileComponent<CActionComponentUpdater>();
    EXPECT_THAT(messages, testing::Contains(HasSubstr("cannot use parameter that is not Graph-Writable Fixed")));
    // The parameter that may not be written was reported, and yet the action has its handle.
    EXPECT_TRUE(dynamic_cast<CSetParameterActionUpdater&>(*compiled->m_actions[0]).m_hParam.IsValid());
    EXPECT_EQ(dynamic_cast<CEmitTagActionUpdater&>(*compiled->m_actions[1]).m_nTagIndex, 0);
    auto& script = dynamic_cast<CExpressionActionUpdater&>(*compiled->m_actions[3]);
    EXPECT_TRUE(script.m_hScript.IsValid());
    // The result's type comes from Speed, the parameter that it is written to.
    EXPECT_EQ(script.m_eParamType, AnimParamType_t::ANIMPARAM_FLOAT);

    AnimGraphDocUsedIDs used;
    component.CollectUsedIDs(used);
    // Fixed comes from the set action and Speed from the expression. The tag Foot is in the emit
    // action and, as TAG_Foot, in the expression, but counts once.
    EXPECT_EQ(used.m_Parameters.Count(), 2);
    EXPECT_EQ(used.m_Tags.Count(), 1);
    EXPECT_EQ(emit->GetTagChoices().Count(), 2);
    component.RemoveAction(emit);
    EXPECT_EQ(component.m_actions.Count(), 3);
}

// --- Components with parameters of their own ----------------------------------------------------------------

TEST_F(DocumentComponents, OutputsComeAndGo) {
    auto* look = AddComponent<CLookComponent>();
    EXPECT_EQ(parameters.GetParameterCount(), 7);
    EXPECT_EQ(parameters.GetParameterByID(look->m_lookTargetID)->GetGroup(), "Look Component");
    // The component still has the id of a parameter that is gone. Its handle must come out invalid
    // without harm to the others.
    parameters.RemoveParameter(parameters.GetParameterByID(look->m_lookPitchID));
    look->m_bNetworkLookTarget = false;
    const auto lookUpdater = CompileComponent<CLookComponentUpdater>();
    EXPECT_TRUE(lookUpdater->m_hLookTargetWorldSpace.IsValid());
    EXPECT_FALSE(lookUpdater->m_hLookPitch.IsValid());
    EXPECT_FALSE(lookUpdater->m_bNetworkLookTarget);

    // Counted after that removal, so what follows compares differences and not totals: the slope
    // adds its six and takes them away again, then the hand its nine.
    const int before = parameters.GetParameterCount();
    auto* slope = AddComponent<CSlopeComponent>();
    EXPECT_EQ(parameters.GetParameterCount(), before + 6);
    const auto slopeUpdater = CompileComponent<CSlopeComponentUpdater>();
    EXPECT_TRUE(slopeUpdater->m_hSlopeAngleFront.IsValid() && slopeUpdater->m_hSlopeNormal_WorldSpace.IsValid());
    EXPECT_EQ(slopeUpdater->m_flTraceDistance, 36);
    graph->m_componentManager.RemoveComponent(slope);
    EXPECT_EQ(parameters.GetParameterCount(), before);

    auto* hand = AddComponent<CVRInputComponent>();
    EXPECT_EQ(parameters.GetParameterCount(), before + 9);
    const auto handUpdater = CompileComponent<CVRInputComponentUpdater>();
    EXPECT_EQ(handUpdater->m_name, "VR Component");
    EXPECT_TRUE(handUpdater->m_FingerCurl_Thumb.IsValid() && handUpdater->m_FingerSplay_Ring_Pinky.IsValid());
    graph->m_componentManager.RemoveComponent(hand);
    EXPECT_EQ(parameters.GetParameterCount(), before);
}

TEST_F(DocumentComponents, DampedValuesFollowParameters) {
    auto& component = *AddComponent<CDampedValueComponent>();
    component.m_networkMode = AnimNodeNetworkMode::ClientSimulate;
    const AnimParamID in = AddParameter("CFloatAnimParameter", "In"),
                      out = AddParameter("CFloatAnimParameter", "Out", false);
    component.m_items.push_back({.m_floatParamIn = in, .m_floatParamOut = out});
    // The type of this item is vector, so the float input is ignored, and both ends are reported
    // as missing.
    component.m_items.push_back({.m_valueType = DampedValueType::VectorParameter, .m_floatParamIn = out});
    const auto compiled = Compile();
    EXPECT_THAT(messages,
                ElementsAre(HasSubstr("DampedValue Component cannot write to parameter Out"),
                            HasSubstr("Invalid Input Parameter"),
                            HasSubstr("Invalid Output Parameter")));
    const auto& items = dynamic_cast<CDampedValueComponentUpdater&>(*compiled->m_components[0]).m_items;
    // The first item has its handles although Out may not be written by the graph.
    EXPECT_TRUE(items[0].m_hParamIn.IsValid() && items[0].m_hParamOut.IsValid());
    EXPECT_TRUE(compiled->m_pParamListUpdater->FindParameter(in)->m_bNetworkingRequested);
    // In and Out differ here: the input is asked for over the network, while the output, which
    // clients simulate themselves, isn't sent.
    EXPECT_EQ(compiled->m_pParamListUpdater->FindParameter(out)->m_eNetworkSetting, AnimParamNetworkSetting::Never);
    AnimGraphDocUsedIDs used;
    component.CollectUsedIDs(used);
    EXPECT_EQ(used.m_Parameters.Count(), 2); // without what the type has switched off
}

// --- Components that ask the model ------------------------------------------------------------------------

TEST_F(DocumentComponents, TheLevelOfDetailMustHaveBones) {
    auto& component = *AddComponent<CLODComponent>();
    // The nine choices are the levels 0 to 8, which is why 8 compiles below and 9 doesn't.
    EXPECT_EQ(component.GetServerLODChoices().Count(), 9);
    CModel model;
    model.m_Bones.resize(2);
    model.m_LODBoneCounts[0] = 2;
    struct Case {
        int level;
        const char* message;
    } cases[] = {{-1, "Invalid LOD index -1"}, {9, "Invalid LOD index 9"}, {3, "Server LOD 3 does not have any bones"}};
    for (const Case& c : cases) {
        component.m_nServerLOD = c.level;
        // Here a bad setting gives no updater at all. Messages are cleared with each compile, so
        // one is expected every time.
        EXPECT_FALSE(CompileComponent<CLODComponentUpdater>(&model));
        EXPECT_THAT(messages, ElementsAre(HasSubstr(c.message)));
    }
    // Level 8 passes without a bone count, unlike level 3 above.
    component.m_nServerLOD = 8;
    EXPECT_EQ(CompileComponent<CLODComponentUpdater>(&model)->m_nServerLOD, 8);
}

TEST_F(DocumentComponents, RagdollWeightsFitTheModel) {
    auto& component = *AddComponent<CRagdollComponent>();
    // Two lists for a model of two bodies: the first is one weight short, the second fits.
    component.m_weightLists.resize(2);
    component.m_weightLists[0].m_weights.resize(1);
    component.m_weightLists[1].m_name = "Arms";
    component.m_weightLists[1].m_weights = {{"hip", 0.5f}, {"tail", 1}};
    KPhysXAggregateData_t physics;
    physics.m_parts.resize(2);
    physics.m_joints.resize(1);
    physics.m_boneNames = {"hip", "tail"};
    // Wraps the local physics data as a loaded resource, so that the model's handle leads to them.
    ResourceBinding_t resource{.data = &physics, .referenceCount = 1};
    CModel model;
    model.m_Bones.resize(1);
    // There is no bone for the body tail, so its index will be -1.
    model.m_Bones[0] = {.m_Name = CUtlStringToken("hip"), .m_sName = "hip"};
    model.m_hPhysicsData = &resource;
    const CAnimGraphDoc_Node* node = graph->m_nodeManager.CreateNode("CAnimGraphDoc_RagdollNode");
    const TestWorkspace workspace({}); // whose host knows the bodies
    g_pResourceHandleUtils = nullptr;  // the data are none of its resources

    auto compiled = CompileComponent<CRagdollComponentUpdater>(&model);
    EXPECT_THAT(messages,
                testing::Contains(HasSubstr("list Unnamed does not match the model.  Model has 2, weightlist has 1")));
    // Just the list Arms is left, and it has moved from place 1 to 0.
    ASSERT_EQ(compiled->m_weightLists.Count(), 1);
    EXPECT_THAT(compiled->m_weightLists[0].m_weights, ElementsAre(0.5f, 1.0f));
    EXPECT_THAT(compiled->m_boneIndices, ElementsAre(0, -1));
    ASSERT_EQ(compiled->m_ragdollNodePaths.Count(), 1);
    EXPECT_EQ(compiled->m_ragdollNodePaths[0].GetNodeID(), node->m_nNodeID);
    // Without joints there are no bodies, so both lists fail as well, which adds messages besides
    // the expected one.
    physics.m_joints.clear();
    compiled = CompileComponent<CRagdollComponentUpdater>(&model);
    EXPECT_THAT(messages, testing::Contains(HasSubstr("is missing a physics container")));
    EXPECT_THAT(compiled->m_boneNames, IsEmpty());
}

TEST_F(DocumentComponents, DemosHaveTheChosenBones) {
    auto& component = *AddComponent<CDemoSettingsComponent>();
    component.m_settings.m_bones = {{"tail"}};
    CModel model;
    model.m_Bones.resize(1);
    model.m_Bones[0] = {.m_Name = CUtlStringToken("hip"), .m_sName = "hip"};
    auto getBone = [&] {
        // Returns a copy of the name, as the updater is gone once the call ends.
        return CompileComponent<CDemoSettingsComponentUpdater>(&model)->m_settings.m_bones[0].m_boneName;
    };
    EXPECT_EQ(getBone(), "tail");
    component.m_settings.m_boneSelectionMode = EDemoBoneSelectionMode::CaptureAllBones;
    // Capturing all bones takes the model's and passes over the chosen tail.
    EXPECT_EQ(getBone(), "hip");
    EXPECT_FALSE(CompileComponent<CDemoSettingsComponentUpdater>()->m_bStartEnabled);
}

// --- Scripts --------------------------------------------------------------------------------------------

TEST_F(DocumentComponents, ScriptFilesAreReadForWhatTheyMention) {
    // Two files with different words show that a change of name also changes the text.
    TestWorkspace workspace({{"content/village/run.as", "MaxSpeed = 1"}, {"content/village/turn.as", "Turn = 1"}});
    auto& component = *AddComponent<CAnimScriptComponent>();
    const AnimParamID speed = AddParameter("CFloatAnimParameter", "Speed"),
                      turn = AddParameter("CFloatAnimParameter", "Turn");
    auto uses = [&](AnimParamID id) {
        AnimGraphDocUsedIDs used;
        component.CollectUsedIDs(used);
        // True when the id is the one and only that was found, so leftovers of the former script
        // would fail it.
        return used.m_Parameters.Count() == 1 && *used.m_Parameters.begin() == id;
    };
    EXPECT_FALSE(CompileComponent<CAnimScriptComponentUpdater>()->m_hScript.IsValid());
    EXPECT_THAT(messages, ElementsAre("Unnamed: Failed to create handle for script:\n"));
    component.SetScriptFilename("run.as");
    // The file says MaxSpeed, and Speed is found inside that word.
    EXPECT_TRUE(uses(speed));
    component.SetScriptFilename("turn.as");
    EXPECT_TRUE(uses(turn));
    const AnimScriptHandle script = CompileComponent<CAnimScriptComponentUpdater>()->m_hScript;
    ASSERT_TRUE(script.IsValid());
    workspace.Write("content/village/turn.as", "Turn = 2");
    // The text read for the ids is older than the file now. Compile reads the file anew, and the
    // script gets the same id as before.
    EXPECT_EQ(Compile()->m_scriptManager->m_scriptInfo[script.m_id].m_code, "Turn = 2");
}

TEST_F(DocumentComponents, TheGameHasScriptsToo) {
    struct Host : IZephra2Host {
        int GetCPPScriptCount() override { return 2; }
        // The first script has no name, to show that the list copes with null.
        const char* GetCPPScriptName(int index) override { return index ? "jump" : nullptr; }
        ICPPScript* CreateCPPScript(CGlobalSymbol, ICPPScriptPostLoadContext&) override { return nullptr; }
    } host;
    auto& component = *AddComponent<CCPPScriptComponent>();
    EXPECT_EQ(component.GetScriptChoices().Count(), 1);
    g_pZephra2Host = &host;
    // Entry 0 is none, so the host's scripts 0 and 1 are at 1 and 2.
    EXPECT_EQ(component.GetScriptChoices()[2].label, "jump");
    // The host is a local, so the global must not keep pointing to it.
    g_pZephra2Host = nullptr;
    component.m_scriptsToRun = {"jump", "", "jump"};
    const CGlobalSymbol jump = MakeGlobalSymbol("jump"), none = MakeGlobalSymbol("");
    const auto compiled = CompileComponent<CCPPScriptComponentUpdater>();
    EXPECT_TRUE(compiled->m_scriptsToRun == (CUtlVector<CGlobalSymbol>{jump, none, jump}));
}
