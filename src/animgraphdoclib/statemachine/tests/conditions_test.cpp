/*
 * Checks which expression the conditions of a transition become, which problems they report and
 * how older data is upgraded. The fixture holds a node with two states and one transition; tests
 * add conditions to it, change their fields and compare the text from GetExpression. Each such
 * call compiles the graph anew and then keeps only the messages of building this one list. Within
 * a test the conditions carry over from check to check, so the order of the steps matters.
 */
#include "animgraphdoclib/components/tests/documenttest.h"
#include "animgraphdoclib/nodes/sequence.h"
#include "animgraphdoclib/statemachine/nodeconditions.h"
#include "animgraphdoclib/statemachine/statemachinecomponent.h"
#include "animgraphdoclib/statemachine/statemachinenode.h"
#include "modeldata/sequence.h"

// A transition from the state "Idle" to the state "Walk".
struct DocumentConditions : DocumentTest {
    // The graph belongs to the base fixture and so exists before this reference is bound.
    CAnimGraphDoc_StateMachineNode& node = *graph->m_nodeManager.CreateNode<CAnimGraphDoc_StateMachineNode>();
    CAnimGraphDoc_NodeStateTransition* transition = nullptr;
    // A member and not a local of GetExpression, because a test hands it to a script compiler
    // afterwards.
    CSmartPtr<CAnimUpdateSharedData> data;

    DocumentConditions() {
        // AddState gives each state its id, so both have to be there before the transition can
        // name its destination.
        for (const char* name : {"Idle", "Walk"}) {
            node.AddState()->m_name = name;
        }
        CAnimGraphDoc_State& idle = *node.m_states[0];
        idle.m_bIsStartState = true;
        // The cast holds because the states of this node create transitions of this class.
        transition = static_cast<CAnimGraphDoc_NodeStateTransition*>(idle.AddTransition(node.m_states[1]->m_stateID));
    }
    // The condition is created by its reflected name, and the cast relies on the name and the type
    // coming from the same class.
    template <class Condition> Condition* Add(CAnimGraphDoc_ConditionContainer& list) {
        return static_cast<Condition*>(list.AddCondition(Condition::s_classInfo.Name()));
    }
    template <class Condition> Condition* Add() { return Add<Condition>(transition->m_conditionList); }

    std::string GetExpression(const CModel* model = nullptr) {
        data = Compile(model);
        // Drops what compiling the whole graph reported, so that tests see only the messages of
        // the call below.
        messages.clear();
        CAnimGraphDoc_CompileContext context(*graph, *data, model);
        return transition->m_conditionList.BuildExpression(context, transition);
    }
};

TEST_F(DocumentConditions, BecomeOneExpression) {
    // A list without conditions gives true, not an empty text.
    EXPECT_EQ(GetExpression(), "true");
    Add<CAnimGraphDoc_TimeCondition>()->m_comparisonString = "0.5";
    auto* either = Add<CAnimGraphDoc_OrCondition>();
    // The group is still empty and counts as true as well.
    EXPECT_EQ(GetExpression(), "(GetTimeInState() >= (0.5)) && (true)");

    CAnimTagBase* foot = graph->GetTagManager().AddTag("CStringAnimTag");
    foot->m_name = "Foot Down";
    const AnimParamID jump = AddParameter("CBoolAnimParameter", "Jump");
    auto* tag = Add<CAnimGraphDoc_TagCondition>(*either);
    tag->m_tagID = foot->m_tagID;
    auto* parameter = Add<CAnimGraphDoc_ParameterCondition>(*either);
    parameter->m_paramID = jump;
    parameter->m_comparisonValue = true;
    // The list, the group and each member add brackets of their own. The name "Foot Down" becomes
    // TAG_FOOT_DOWN, and the value true becomes 1.
    EXPECT_EQ(GetExpression(), "(GetTimeInState() >= (0.5)) && (((IsTagActive(TAG_FOOT_DOWN)) || (Jump == (1))))");
    AnimGraphDocUsedIDs used;
    // Starts at the node, so the ids have to be found through state, transition, list and group:
    // one parameter and one tag.
    node.CollectUsedIDs(used);
    EXPECT_EQ(used.m_Parameters.Count() + used.m_Tags.Count(), 2);

    // What doesn't exist takes its whole group with it, but not the list.
    parameter->m_paramID = {};
    EXPECT_EQ(GetExpression(), "(GetTimeInState() >= (0.5))");
    EXPECT_THAT(messages,
                ElementsAre("State Machine: Parameter missing from Parameter condition on transition from \"Idle\" to "
                            "\"Walk\" in state machine \"State Machine\"\n"));
    // Both members now lack what they ask for, yet one message is expected: the group gives up at
    // its first failing member, which is the tag.
    tag->m_tagID = {};
    GetExpression();
    EXPECT_THAT(messages, ElementsAre(HasSubstr("Tag missing from Tag condition")));

    // The copy has conditions of its own, so taking the group out of the original leaves it with
    // both.
    const CAnimGraphDoc_ConditionContainer copy = transition->m_conditionList;
    EXPECT_EQ(copy.m_conditions.Count(), 2);
    EXPECT_NE(copy.m_conditions[0], transition->m_conditionList.m_conditions[0]);
    transition->m_conditionList.RemoveCondition(either);
    EXPECT_EQ(copy.m_conditions.Count(), 2);
}

TEST_F(DocumentConditions, CompareParametersOfAllTypes) {
    auto* condition = Add<CAnimGraphDoc_ParameterCondition>();
    auto* stance =
        static_cast<CEnumAnimParameter*>(parameters.GetParameterByID(AddParameter("CEnumAnimParameter", "Move Mode")));
    // The order counts: Walk is 0 and Run is 1, which is what the upgraded texts below come to.
    stance->m_enumOptions = {"Walk", "Run"};
    const AnimParamID speed = AddParameter("CFloatAnimParameter", "Speed");
    const AnimParamID count = AddParameter("CIntAnimParameter", "Count");
    const AnimParamID flag = AddParameter("CBoolAnimParameter", "Jump");
    const AnimParamID direction = AddParameter("CVectorAnimParameter", "Dir");
    const AnimParamID turn = AddParameter("CQuaternionAnimParameter", "Turn");
    struct Case {
        AnimParamID parameter;
        CAnimVariant value;
        // A null after means that the upgrade has nothing to change and the expression stays. The
        // text "1.5" does get upgraded although its expression looks the same, while MaxSpeed is
        // no constant and stays a text.
        const char *text, *before, *after; // the expression, and that of the fixed condition
    } cases[] = {
        {speed, 2.5f, "", "Speed > (2.5)", nullptr},
        {speed, 0.00001f, "", "Speed > (1e-05)", nullptr},
        {speed, {}, "1.5", "Speed > (1.5)", "Speed > (1.5)"},
        {speed, {}, "MaxSpeed", "Speed > (MaxSpeed)", nullptr},
        {count, {}, "-3", "Count > (-3)", "Count > (-3)"},
        {flag, {}, "False", "Jump > (False)", "Jump > (1)"},
        {flag, {}, "false", "Jump > (false)", "Jump > (0)"},
        {stance->m_id, {}, "ENUM_MOVE_MODE_RUN", "Move_Mode > (ENUM_MOVE_MODE_RUN)", "Move_Mode > (1)"},
        {stance->m_id, {}, "MOVE_MODE_RUN", "Move_Mode > (MOVE_MODE_RUN)", "Move_Mode > (1)"},
        {stance->m_id, {}, "7", "Move_Mode > (7)", "Move_Mode > (7)"},
        {direction,
         {},
         "1 0.5",
         "((Dir.x > 0.000000) && (Dir.y > 0.000000) && (Dir.z > 0.000000))",
         "((Dir.x > 1.000000) && (Dir.y > 0.500000) && (Dir.z > 0.000000))"},
        {turn,
         {},
         "",
         "((Turn.x > 0.000000) && (Turn.y > 0.000000) && (Turn.z > 0.000000) && (Turn.w > 1.000000))",
         nullptr},
    };
    // For vectors and quaternions every component has to pass, hence the && between them. From the
    // text "1 0.5" the upgrade takes 1 for x and 0.5 for y, and z stays 0.
    condition->m_comparisonOp = Comparison_t::COMPARISON_GREATER;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.before);
        // All three fields are set for each case, since the upgrade of the case before has changed
        // the same condition.
        condition->m_paramID = c.parameter;
        condition->m_comparisonValue = c.value;
        condition->m_comparisonString = c.text;
        EXPECT_EQ(GetExpression(), "(" + std::string(c.before) + ")");
        // Has to stand between the two expressions, because it changes the condition in place.
        EXPECT_EQ(node.UpgradeData(nullptr), c.after != nullptr);
        EXPECT_EQ(GetExpression(), "(" + std::string(c.after ? c.after : c.before) + ")");
    }
    condition->m_comparisonOp = Comparison_t::COMPARISON_NOT_EQUALS;
    condition->m_paramID = direction;
    condition->m_comparisonValue = Vector(0, 0, 0);
    // With "not equal" one differing component is enough, so they are joined by || instead.
    EXPECT_EQ(GetExpression(), "(((Dir.x != 0.000000) || (Dir.y != 0.000000) || (Dir.z != 0.000000)))");
    condition->m_comparisonString = "";
    // Unlike writing the field, this also fills in a text that fits the parameter, here the first
    // option of the enum.
    condition->SetParamID(stance->m_id);
    EXPECT_EQ(condition->m_comparisonString, "ENUM_MOVE_MODE_WALK");
}

// Letter case, blanks and underscores make no difference in expressions.
TEST_F(DocumentConditions, AskWhatTheyNameAlsoWhereNamesAreTheSame) {
    // Both names come to the same one in expressions. The first keeps the plain form, and the
    // second is told apart by a # and its id.
    const AnimParamID ids[] = {AddParameter("CFloatAnimParameter", "Move Speed"),
                               AddParameter("CFloatAnimParameter", "move_speed")};
    const std::string second = "move_speed#" + std::to_string(ids[1].m_id);
    auto* condition = Add<CAnimGraphDoc_ParameterCondition>();
    condition->m_comparisonValue = 1.0f;
    for (const auto& [id, name] : {std::pair{ids[0], std::string("Move_Speed")}, {ids[1], second}}) {
        condition->m_paramID = id;
        const std::string expression = GetExpression();
        EXPECT_EQ(expression, "(" + name + " == (1))");
        EXPECT_THAT(messages, IsEmpty());
        CGenericExprProgram program, wanted;
        std::string error;
        const CAnimScriptCompiler compiler(*data);
        // The script compiler has to accept the name with the id too, not just the plain one.
        EXPECT_TRUE(compiler.Compile(expression, &program, &error)) << error;
        AnimGraphDocUsedIDs used;
        // The way back: the name alone has to lead to the very parameter it was made from.
        CollectIDsNamedInText(name, graph.get(), used);
        EXPECT_TRUE(used.m_Parameters.HasElement(id));
    }
    // This name reads like the y component of a vector called Way, so the vector needs its id in
    // the expression although no other parameter is called Way.
    AddParameter("CFloatAnimParameter", "Way.y");
    condition->m_paramID = AddParameter("CVectorAnimParameter", "Way");
    EXPECT_THAT(GetExpression(), HasSubstr("(Way#" + std::to_string(condition->m_paramID.m_id) + ".y == 0.000000)"));
    transition->m_conditionList.RemoveCondition(condition);

    // Both tags keep the name they were created with, so the second one can only be told apart by
    // its id.
    CAnimTagBase* tags[] = {graph->GetTagManager().AddTag("CStringAnimTag"),
                            graph->GetTagManager().AddTag("CStringAnimTag")};
    auto* active = Add<CAnimGraphDoc_TagCondition>();
    active->m_tagID = tags[1]->m_tagID;
    EXPECT_NE(GetExpression().find("IsTagActive(TAG_UNNAMED_TAG#" + std::to_string(tags[1]->m_tagID.m_id) + ")"),
              std::string::npos);

    // Nobody knows which one a typed text means.
    Add<CAnimGraphDoc_TimeCondition>()->m_comparisonString = "MOVE_SPEED / 2";
    GetExpression();
    EXPECT_THAT(messages, ElementsAre(HasSubstr("are called MOVE_SPEED in expressions")));
}

TEST_F(DocumentConditions, TimeAndCycleOnceNamedParametersById) {
    const AnimParamID limit = AddParameter("CFloatAnimParameter", "Max Time");
    auto* time = Add<CAnimGraphDoc_TimeCondition>();
    // The text is the id of the parameter in digits. The upgrade puts the name Max_Time in its
    // place.
    time->m_comparisonString = std::to_string(limit.m_id);
    auto* cycle = Add<CAnimGraphDoc_CycleCondition>();
    cycle->m_comparisonValue = 0.75f;
    EXPECT_TRUE(node.UpgradeData(nullptr));
    EXPECT_EQ(GetExpression(), "(GetTimeInState() >= (Max_Time)) && (GetCycle() == 0.75)");
    // A second run finds nothing left to do, so upgrading again does no harm to what was already
    // converted.
    EXPECT_FALSE(node.UpgradeData(nullptr));
    cycle->m_comparisonString = "";
    cycle->m_comparisonValueType = ComparisonValueType::COMPARISONVALUETYPE_PARAMETER;
    // The comparison is set to a parameter, but none is chosen yet, so there is no name to write
    // into the text.
    EXPECT_FALSE(node.UpgradeData(nullptr));
    cycle->m_comparisonParamID = limit;
    EXPECT_TRUE(node.UpgradeData(nullptr));
    EXPECT_EQ(cycle->m_comparisonString, "Max_Time");
    cycle->m_comparisonString = "Max_Time > 1 ? 0.3 : 0.6"; // which is compared as a whole
    EXPECT_EQ(GetExpression(), "(GetTimeInState() >= (Max_Time)) && (GetCycle() == (Max_Time > 1 ? 0.3 : 0.6))");
    cycle->m_comparisonString = "0.5 || Max_Time > 1";
    // A text with || goes in without brackets, unlike the one with ?: above, which is wrapped as a
    // single operand.
    EXPECT_EQ(GetExpression(), "(GetTimeInState() >= (Max_Time)) && (GetCycle() == 0.5 || Max_Time > 1)");

    // Whoever names a parameter uses it.
    cycle->m_comparisonParamID = {};
    for (const CAnimGraphDoc_Condition* condition :
         std::initializer_list<const CAnimGraphDoc_Condition*>{time, cycle}) {
        // A new collection for each condition, so that neither passes on what the other found. The
        // id field is clear by now, and the name in the text has to be enough.
        AnimGraphDocUsedIDs used;
        condition->CollectUsedIDs(used);
        EXPECT_TRUE(used.m_Parameters.HasElement(limit));
    }
}

TEST_F(DocumentConditions, CompareWhatTheStatesDo) {
    auto* condition = Add<CAnimGraphDoc_StateStatusCondition>();
    using Type = StateComparisonValueType;
    EXPECT_EQ(GetExpression(), "(GetStateWeight( 0 ) == 0.000000)");
    condition->m_sourceValue = StateValue::TargetStateBlendWeight;
    condition->m_comparisonValueType = Type::StateComparisonValue_StateValue;
    condition->m_comparisonStateValue = StateValue::TotalTranslation_TargetState;
    // State 1 is the target here, while the fresh condition above asked for the weight of state 0.
    EXPECT_EQ(GetExpression(), "(GetStateWeight( 1 ) == GetTotalTranslation_TargetState())");
    condition->m_comparisonValueType = Type::StateComparisonValue_Parameter;
    // When the only condition can't be built, the list is false and not true as an empty one is,
    // so the transition isn't taken by accident.
    EXPECT_EQ(GetExpression(), "false");
    EXPECT_THAT(messages,
                ElementsAre(HasSubstr(" Parameter missing from State Status condition"),
                            HasSubstr("Comparison Parameter missing from State Status condition")));
    condition->m_comparisonParamID = AddParameter("CFloatAnimParameter", "Weight");
    EXPECT_EQ(GetExpression(), "(GetStateWeight( 1 ) == Weight)");
}

TEST_F(DocumentConditions, FinishInTimeForTheBlend) {
    auto* condition = Add<CAnimGraphDoc_FinishedCondition>();
    // A fresh condition waits for the very end, with no time left.
    EXPECT_EQ(GetExpression(), "(GetTimeTillFinished() <= 0)");
    condition->m_bIsFinished = false;
    condition->m_option = FinishedConditionOption::FinishedConditionOption_OnAlmostFinished;
    // The 0.2 is the blend duration that the transition's constructor sets: the animation is
    // almost finished when just enough is left for the blend. Asking for "not finished" turns <=
    // into >.
    EXPECT_EQ(GetExpression(), "(GetTimeTillFinished() > 0.200000)");
    transition->m_blendDuration.m_eSource = EAnimValueSource::Parameter;
    // The duration now comes from a parameter, but none is chosen. The expression falls back to 0
    // and not to the constant 0.2, which is still stored.
    EXPECT_EQ(GetExpression(), "(GetTimeTillFinished() > 0)");
    transition->m_blendDuration.m_paramID = AddParameter("CFloatAnimParameter", "Blend");
    EXPECT_EQ(GetExpression(), "(GetTimeTillFinished() > Blend)");
}

TEST_F(DocumentConditions, ReportAnimationsThatNeverFinishInTime) {
    // Lasts exactly as long as the default blend, which is the edge case below.
    struct Turn : ISequence {
        const char* GetName() const override { return "turn"; }
        float GetDuration() const override { return 0.2f; }
    };
    CModel model;
    model.m_Sequences.push_back(new Turn);
    auto& player = *graph->m_nodeManager.CreateNode<CAnimGraphDoc_SequenceNode>();
    player.m_sequenceName = "turn";
    // Input 0 is the state "Idle", which has the transition, so this is the animation that the
    // condition waits for.
    node.SetInputConnection(0, {player.m_nNodeID, player.GetOutputID(0)});
    auto* condition = Add<CAnimGraphDoc_FinishedCondition>();
    GetExpression(&model);
    // Waiting for the very end needs no time for the blend, so a sequence as short as the blend is
    // no problem yet.
    EXPECT_THAT(messages, IsEmpty());
    condition->m_option = FinishedConditionOption::FinishedConditionOption_OnAlmostFinished;
    // Adds a second problem to the first, and each is reported on its own: a sequence of 0.2 is
    // too short for a blend of 0.2, and a looping one has no end.
    player.m_bLoop = true;
    GetExpression(&model);
    EXPECT_THAT(messages,
                ElementsAre(HasSubstr("Sequence: turn  Sequence Duration: 0.2  Transition Duration: 0.2"),
                            HasSubstr("Transition from state Idle connected to looping animation turn")));
    // Just below the 0.2 of the sequence, so the blend fits. Looping is turned off as well, since
    // either problem alone would leave a message.
    transition->m_blendDuration.m_flConstValue = 0.19f;
    player.m_bLoop = false;
    GetExpression(&model);
    EXPECT_THAT(messages, IsEmpty());
}
