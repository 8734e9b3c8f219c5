/*
 * Checks nodes the way an editor handles them: fields are found by their reflected names and
 * changed through type information, then names, inputs, choices and attributes are read back. The
 * same nodes are also compiled, to show that an edit reaches the compiled node and that stored
 * settings which no longer fit are kept or reported. Some tests first change the fixture's graph,
 * adding enum options, tags or components, and this has to happen before the nodes that depend on
 * it are read or compiled.
 */
#include "animgraph/nodes/singleframe.h"
#include "animgraph/parameters/parameters.h"
#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/components/ragdoll.h"
#include "animgraphdoclib/nodes/sequenceuser.h"
#include "nodecompile.h"
#include "reflection/attributes.h"

using testing::ElementsAre;

// As an editor does it.
template <class T> static void Set(CAnimGraphDoc_Node& node, const char* field, T value) {
    // Takes the reflected name, such as "enumParamID", not the C++ member name. The field must
    // exist, since the lookup is used directly, and the value should have the field's own type.
    EXPECT_TRUE(node.GetTypeInfo().FindField(field)->Set(
        Reflection::CValueRef::To(static_cast<Reflection::Object&>(node)), Reflection::CValueRef::To(value)));
}
// An input with a valid connection gets a star, so "Stand*" is connected and "Stand" is not.
static std::vector<std::string> GetInputs(const CAnimGraphDoc_Node& node) {
    std::vector<std::string> inputs;
    for (int i = 0; i < node.GetInputCount(); ++i)
        inputs.push_back(node.GetInputName(i) + (node.GetInputConnection(i).IsValid() ? "*" : ""));
    return inputs;
}

TEST_F(NodeCompileTest, SelectorsHaveAnOptionForEachValue) {
    CAnimParameterBase* stance = graph->GetParameterManager().GetParameterByID(AnimParamID(5));
    // Inputs of a selector follow the options of its enum parameter, so these must be in place
    // before the parameter is chosen.
    dynamic_cast<CEnumAnimParameter&>(*stance).m_enumOptions = {"Stand", "Crouch", "Lie"};
    CAnimGraphDoc_Node& node = AddNode("SelectorNode");
    EXPECT_EQ(node.GetName(), "Selector");
    Set(node, "enumParamID", AnimParamID(5));
    EXPECT_EQ(node.GetName(), "Selector: Stance");
    EXPECT_THAT(GetInputs(node), ElementsAre("Stand", "Crouch", "Lie"));
    // Runs past the three options on purpose: indices 3 to 8 must not add inputs.
    for (int i = 0; i < 9; ++i) node.SetInputConnection(i, {AnimNodeID(7), AnimNodeOutputID(7)});
    // Choosing a bool parameter changes nothing while the enum is still the selection source.
    Set(node, "boolParamID", AnimParamID(4));
    EXPECT_THAT(GetInputs(node), ElementsAre("Stand*", "Crouch*", "Lie*"));

    // The value comes from the enum type of the field itself, so the test need not name that type
    // in C++. Constant 0 selects the bool parameter.
    const Reflection::CConstant* useBool = node.GetTypeInfo().FindField("selectionSource")->m_Type.FindConstant(0);
    EXPECT_TRUE(node.GetTypeInfo()
                    .FindField("selectionSource")
                    ->Set(Reflection::CValueRef::To(static_cast<Reflection::Object&>(node)), useBool->GetValue()));
    // Connections are kept by position when the source changes: those of Stand and Crouch now
    // belong to False and True, and the third is no longer shown.
    EXPECT_THAT(GetInputs(node), ElementsAre("False*", "True*"));
    EXPECT_EQ(node.GetName(), "Selector: Crouched");
    const CAnimUpdateNodeBase* compiledNode = Compile();
    ASSERT_TRUE(compiledNode);
    // Both children lead to the same node and so share index 1. Options without a tag get -1.
    EXPECT_EQ(FindDifferences(*compiledNode,
                              "m_children = [ { m_nodeIndex = 1 }, { m_nodeIndex = 1 } ] m_tags = [ -1, -1 ] "
                              "m_hParameter = { m_type = 'ANIMPARAM_BOOL' m_index = 0 }"),
              "");
    EXPECT_THAT(messages, ElementsAre());
}

// Lists from a file are not cut to the number of options: three children stay three for a bool
// parameter. The shorter tag list is filled up with -1, so tags 9 and 99 become 0, -1, -1, where
// the first -1 is the missing tag and the second is padding. Only the missing one is reported.
TEST_F(NodeCompileTest, SelectorsKeepWhatTheirFileSays) {
    CompileCase cases[] = {
        {"SelectorNode",
         "",
         "m_children = [] m_bResetOnChange = true m_flBlendTime = { m_constValue = 0.2 }",
         {"2 Selector: Selector does not have a valid enum set", "2 Selector: Missing Parameter"}},
        {"SelectorNode",
         "m_selectionSource = 0 m_boolParamID = { m_id = 4 } m_children = [ CHILD, {}, {} ] "
         "m_tags = [ { m_id = 9 }, { m_id = 99 } ] m_tagBehavior = 2 m_bSyncCyclesOnChange = true "
         "m_blendDuration = { m_eSource = 'Parameter' m_paramID = { m_id = 1 } }",
         "m_children = [ { m_nodeIndex = 1 }, { m_nodeIndex = -1 }, { m_nodeIndex = -1 } ] m_tags = [ 0, -1, -1 ] "
         "m_eTagBehavior = 'SelectorTagBehavior_OffBeforeFinished' m_bSyncCyclesOnChange = true "
         "m_flBlendTime = { m_hParam = { m_type = 'ANIMPARAM_FLOAT' m_index = 0 } }",
         {"2 Selector: Crouched: Node has reference to missing tag"}},
    };
    CheckAll(cases);
    AnimGraphDocUsedIDs used;
    // ID 3 now belongs to the node of the last row, which uses tag 9 and takes its blend duration
    // from parameter 1.
    graph->m_nodeManager.FindNode(AnimNodeID(3))->CollectUsedIDs(used);
    EXPECT_TRUE(used.m_Parameters.HasElement(AnimParamID(1))) << "how long it blends";
    EXPECT_TRUE(used.m_Tags.HasElement(AnimTagID(9)));
}

TEST_F(NodeCompileTest, SelectorsSayWhichTagsTheyCannotSwitch) {
    // Adds the IDs 101 to 229 behind the one tag already there, so an ID's index is the ID minus
    // 100. Tag 227 has index 127, the last that fits, and 228 has index 128, so it becomes -1 and
    // is reported by the name of its option.
    for (uint32_t i = 1; i < 130; ++i)
        graph->GetTagManager().AddTagCopy(CStringAnimTag())->m_tagID = AnimTagID(100 + i);
    CompileCase cases[] = {
        {"SelectorNode",
         "m_selectionSource = 0 m_boolParamID = { m_id = 4 } m_children = [ CHILD, CHILD ] "
         "m_tags = [ { m_id = 227 }, { m_id = 228 } ]",
         "m_tags = [ 127, -1 ]",
         {"2 Selector: Crouched: The tag of option True is not among the first 128 of the graph"}},
    };
    CheckAll(cases);
}

// A name set by the user wins for SetFacingNode, but a sequence node shows its sequence even when
// it has one. An unknown facing mode must still give a name, and SingleFrameNode shows its stored
// frame index even if the last frame is selected.
TEST_F(NodeCompileTest, NamesSayWhatANodeDoes) {
    struct Case {
        const char *className, *members, *name;
    } cases[] = {
        {"SetFacingNode", "", "Set Facing: Manual"},
        {"SetFacingNode", "m_facingMode = 'FacingMode_LookTarget'", "Set Facing: Look Target"},
        {"SetFacingNode", "m_facingMode = 9", "Set Facing: Unknown"},
        {"SetFacingNode", "m_sName = 'Turn'", "Turn"},
        {"SequenceNode", "m_sName = 'Go' m_sequenceName = 'walk'", "walk"},
        {"SingleFrameNode", "m_sequenceName = 'walk' m_nFrameIndex = 3 m_eFrameSelection = 'LastFrame'", "walk : 3"},
        {"SingleFrameNode", "", "Single Frame"},
    };
    for (const Case& c : cases) EXPECT_EQ(AddNode(c.className, c.members).GetName(), c.name);
}

TEST_F(NodeCompileTest, InputsDependOnTheMode) {
    // The stored stance source stays hidden in the default mode. The undefined mode 5 shows it, so
    // anything but Sequence counts as needing the second input.
    EXPECT_THAT(GetInputs(AddNode("StanceOverrideNode", "m_stanceSourceConnection = CHILD")), ElementsAre("In"));
    EXPECT_THAT(GetInputs(AddNode("StanceOverrideNode", "m_eMode = 5 m_stanceSourceConnection = CHILD")),
                ElementsAre("In", "Stance Source*"));
    const CAnimGraphDoc_Node& root = AddNode("RootNode");
    EXPECT_EQ(root.GetOutputCount(), 0);
    // Asking for an output that does not exist must give an invalid ID.
    EXPECT_FALSE(root.GetOutputID(0).IsValid());
}

TEST_F(NodeCompileTest, SingleFramesHaveActions) {
    CAnimGraphDoc_Node& node = AddNode("SingleFrameNode", "m_sequenceName = 'walk'");
    const auto* actions = node.GetTypeInfo().FindField("actions")->FindAttribute<Attribute::ArrayOperator>();
    ASSERT_TRUE(actions);
    const auto owner = Reflection::CValueRef::To(static_cast<Reflection::Object&>(node));
    // An unknown class gives null and must add nothing, or the count below would be 2.
    EXPECT_FALSE(actions->m_Value.create(owner, "CNoSuchAction"));
    Reflection::Object* action = actions->m_Value.create(owner, "CAnimGraphDoc_EmitTagAction");
    ASSERT_TRUE(action);
    // Compiles again at each call, so every count reflects the node as it is at that moment.
    const auto countActions = [&] { return dynamic_cast<const CSingleFrameUpdateNode&>(*Compile()).m_actions.Count(); };
    EXPECT_EQ(countActions(), 1);
    actions->m_Value.remove(owner, Reflection::CValueRef::To(*action));
    EXPECT_EQ(countActions(), 0);

    AnimGraphDocSequenceUses uses;
    uses.m_AnimNameMap.Value(uses.m_AnimNameMap.FindOrInsert("walk", HashString("walk"))) = "run";
    // Uses add up over calls: two passes count "run", the replacement for "walk", twice.
    for (int i = 0; i < 2; ++i) dynamic_cast<const IAnimGraphDoc_SequenceUser&>(node).CollectSequences(uses);
    // An empty name is ignored, so the map still has a single entry.
    uses.Add("");
    ASSERT_EQ(uses.m_Counts.Count(), 1);
    EXPECT_EQ(uses.m_Counts.Value(uses.m_Counts.Find("run", HashString("run"))), 2);
}

TEST_F(NodeCompileTest, RagdollsChooseAWeightListOfTheDocument) {
    for (const char* name : {"arms", "legs"}) {
        // The first pass finds no ragdoll component and adds one; the second reuses it. Both lists
        // thus sit in one component, with "arms" at index 0 and "legs" at 1.
        auto* component = dynamic_cast<CRagdollComponent*>(graph->m_componentManager.GetComponent(0));
        if (!component)
            component = dynamic_cast<CRagdollComponent*>(graph->m_componentManager.AddComponent("CRagdollComponent"));
        ASSERT_TRUE(component);
        component->m_weightLists.emplace_back().m_name = name;
    }
    CompileCase cases[] = {
        {"RagdollNode",
         "m_weightListName = 'legs' m_poseControlMethod = 'Relative'",
         "m_nWeightListIndex = 1 m_poseControlMethod = 'Relative'"},
        {"RagdollNode",
         "m_weightListName = 'head'",
         "m_nWeightListIndex = -1",
         {"2 Ragdoll: Invalid weightlist name head"}},
    };
    CheckAll(cases);

    CAnimGraphDoc_Node& node = AddNode("RagdollNode");
    const auto* box = node.GetTypeInfo().FindField("weightListName")->FindAttribute<Attribute::UI::EditComboBox>();
    ASSERT_TRUE(box);
    std::vector<std::string> labels;
    // Choices are worked out for the given node when asked, with an entry for no valid list ahead
    // of the names in document order.
    for (const auto& choice : box->m_Value.Get(Reflection::CValueRef::To(static_cast<Reflection::Object&>(node))))
        labels.push_back(choice.label);
    EXPECT_THAT(labels, ElementsAre("<Invalid>", "arms", "legs"));
}

TEST_F(NodeCompileTest, NodesSayWhichComponentTheyNeed) {
    std::pair<const char*, const char*> cases[] = {{"SetFacingNode", "CMovementComponent"},
                                                   {"PathHelperNode", "CMovementComponent"},
                                                   {"WayPointHelperNode", "CMovementComponent"},
                                                   {"StopAtGoalNode", "CMovementComponent"},
                                                   {"SkeletalInputNode", "CVRInputComponent"}};
    for (auto [className, component] : cases) {
        // The requirement is an attribute of the node's type, so it can be read without compiling
        // the node.
        const auto* needed = AddNode(className).GetTypeInfo().FindAttribute<Attribute::AnimGraph::RequireComponent>();
        ASSERT_TRUE(needed);
        EXPECT_STREQ(needed->m_Value->Name(), component);
    }
    EXPECT_TRUE(AddNode("WayPointHelperNode").GetTypeInfo().HasAttribute<Attribute::Deprecated>());
}
