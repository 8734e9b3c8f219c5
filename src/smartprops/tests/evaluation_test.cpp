/*
 * Evaluates small smart prop definitions written as text and compares the models that come out,
 * mostly as the text that Places makes of them. The first tests follow state from element to
 * element and check which element configs stay in use. Those on random numbers pass the configs
 * that one evaluation returns on to the next, which is how seeds are carried over. The rest show
 * variables as the height of a model and nest a definition within itself.
 */
#include "testprop.h"

#include <thread>

static const std::string kUp = "m_Modifiers = [" + Modifier("Operation_Translate", "m_vPosition = [0, 0, 5]") + "] ";

// A ModifyState changes the siblings after it up to the end of their group; a Group's modifiers
// reach its children alone. In the last case, b restores what a saved before moving, though it
// spells the name in another case. An unknown name leaves c at 5 and drops d, which asks for that.
TEST(Evaluation, ChangesStayWithinTheirElement) {
    const std::pair<std::string, const char*> cases[] = {
        {Element("ModifyState", kUp) + Model("a"), "a 0 0 5"},
        {Element("Group", kUp + "m_Children = [" + Model("in") + "]") + Model("out"), "in 0 0 5, out 0 0 0"},
        {Element("Group", kUp + "m_bEnabled = false m_Children = [" + Model("in") + "]"), ""},
        {Element("Group", "m_Children = [" + Element("ModifyState", kUp) + Model("in") + "]") + Model("out"),
         "in 0 0 5, out 0 0 0"},
        {Model("a",
               1,
               "m_Modifiers = [" + Modifier("Operation_SaveState", "m_StateName = \"Base\"") +
                   Modifier("Operation_Translate", "m_vPosition = [0, 0, 5]") + "]") +
             Element("ModifyState", kUp) +
             Model("b", 2, "m_Modifiers = [" + Modifier("Operation_RestoreState", "m_StateName = \"base\"") + "]") +
             Model("c", 3, "m_Modifiers = [" + Modifier("Operation_RestoreState", "m_StateName = \"other\"") + "]") +
             Model("d",
                   4,
                   "m_Modifiers = [" +
                       Modifier("Operation_RestoreState", "m_StateName = \"other\" m_bDiscardIfUknown = true") + "]"),
         "a 0 0 5, b 0 0 0, c 0 0 5"},
    };
    for (const auto& [definition, places] : cases) EXPECT_EQ(Places(TestProp(definition).Evaluate()), places);
}

// The path below element 1 stays in use though the definition has no child 7 there: the circle
// isn't evaluated, so nothing can tell. Group 2 is evaluated and has no such child, so its path is
// given up.
TEST(Evaluation, KeepsWhatBelongsToElementsThatItMayNotEvaluate) {
    const TestProp prop(Element("Layout2DCircle_experimental", "m_nElementID = 1") +
                        Element("Group", "m_nElementID = 2") +
                        Model("a", 3, "m_Modifiers = [" + Modifier("Operation_TraceToLine", "") + "]"));
    CSmartPropElementConfigs configs;
    for (const SmartPropElementPath_t& path : {SmartPropElementPath_t{1, 0, 7}, {2, 7}, {3}}) configs.FindOrAdd(path);
    std::string kept;
    const SmartPropEvaluation_t evaluation = prop.Evaluate({.elementConfigs = &configs});
    for (const SmartPropElementConfig_t& config : evaluation.elementConfigs.GetAll())
        if (config.m_bUsed) kept += std::to_string(config.m_ElementPath[0]);
    EXPECT_EQ(kept, "13");
}

// --- Random numbers -------------------------------------------------------------------------------------

static std::string Scattered(const char* name, int id) {
    return Model(
        name, id, "m_Modifiers = [" + Modifier("Operation_RandomOffset", "m_vRandomPositionMax = [100, 100, 0]") + "]");
}

TEST(Evaluation, LooksTheSameAgain) {
    const TestProp before(Scattered("a", 1) + Scattered("b", 2));
    // The old elements come in reverse order behind two new ones, so a seed looked up by position
    // instead of element id would reach the wrong model.
    const TestProp after(Element("Group", "m_nElementID = 9") + Scattered("c", 3) + Scattered("b", 2) +
                         Scattered("a", 1));
    const SmartPropEvaluation_t first = before.Evaluate();
    EXPECT_EQ(Places(first), Places(before.Evaluate()));
    const auto& instances = first.result.GetInstances();
    EXPECT_NE(instances[0].transform, instances[1].transform);

    // Elements that were there before keep their places when others are added.
    const SmartPropEvaluation_t second = after.Evaluate({.elementConfigs = &first.elementConfigs});
    EXPECT_EQ(second.result.GetInstances()[2].transform, instances[0].transform);
    EXPECT_EQ(second.result.GetInstances()[1].transform, instances[1].transform);

    // One that has lost its seed gets a new one.
    for (const int element : {0, 1}) {
        CSmartPropElementConfigs lost = first.elementConfigs;
        lost.Find({element + 1})->m_nRandomSeed = SmartPropElementConfig_t::UNSET;
        const SmartPropEvaluation_t anew = before.Evaluate({.elementConfigs = &lost});
        // The new seed may repeat neither the lost one nor that of the other model, so the place
        // is compared with both old ones.
        for (const SmartPropOutputInstance_t& old : instances)
            EXPECT_NE(anew.result.GetInstances()[element].transform, old.transform);
        EXPECT_EQ(anew.result.GetInstances()[1 - element].transform, instances[1 - element].transform);
    }

    // What is no longer there isn't saved.
    const SmartPropEvaluation_t third =
        TestProp(Scattered("b", 2)).Evaluate({.elementConfigs = &second.elementConfigs});
    int used = 0;
    for (const SmartPropElementConfig_t& config : third.elementConfigs.GetAll()) used += config.m_bUsed;
    EXPECT_EQ(used, 1);
}

TEST(Evaluation, RunsOnManyThreads) {
    const TestProp prop(
        Element("PlaceMultiple", "m_nCount = { m_Expression = \"50 * 2\" } m_Children = [" + Scattered("a", 1) + "]"));
    const std::string places = Places(prop.Evaluate());
    // Destroyed before prop and places, as it is declared after them: the threads are joined while
    // what they refer to still exists.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] { EXPECT_EQ(Places(prop.Evaluate()), places); });
}

// Both copies come from the one child with id 1, so its seed alone can't tell them apart; the copy
// has to count as well.
TEST(Evaluation, InstancesDiffer) {
    const SmartPropEvaluation_t evaluation =
        TestProp(Element("PlaceMultiple", "m_nCount = 2 m_Children = [" + Scattered("a", 1) + "]")).Evaluate();
    const auto& instances = evaluation.result.GetInstances();
    EXPECT_NE(instances[0].transform, instances[1].transform);
}

// --- Variables ------------------------------------------------------------------------------------------

// A model at the height of an expression.
static std::string At(const std::string& expression) {
    // The expression is put between quotes as it is, so it can't contain a double quote.
    return Model("a",
                 1,
                 "m_Modifiers = [" +
                     Modifier("Operation_SetPosition",
                              "m_vPosition = { m_Components = [0, 0, { m_Expression = \"" + expression + "\" }] }") +
                     "]");
}

TEST(Expressions, ReadVariablesAndTheEvaluation) {
    // Two names differ only in case, and the first one wins: HEIGHT * 2 is 6, not 8. The list of
    // children stays open for each case to close.
    const std::string variables =
        "m_Variables = [" + Modifier("Variable_Float", "m_VariableName = \"Height\" m_DefaultValue = 3") +
        Modifier("Variable_Float", "m_VariableName = \"height\" m_DefaultValue = 4") +
        Modifier("Variable_Vector3D", "m_VariableName = \"Size\" m_DefaultValue = [1, 2, 6]") +
        Modifier("Variable_String", "m_VariableName = \"Text\" m_DefaultValue = \"1.5\"") +
        Modifier("Variable_Color", "m_VariableName = \"Tint\" m_DefaultValue = [255, 128, 0]") + "] m_Children = [";
    // Colours are read as linear values: 128 / 255 is about 0.5, which becomes 0.22. A reversed
    // random range gives its first argument. An unknown name, an empty text and a syntax error
    // count as 0 and don't stop the model.
    const std::pair<const char*, const char*> cases[] = {
        {"HEIGHT * 2", "6"},
        {"Size.z", "6"},
        {"Text", "1.5"},
        {"Tint.y", "0.22"},
        {"EvaluationDepth()", "1"},
        {"MaxEvaluationDepth()", "32"},
        {"LinearScale() + PathParameter()", "1"},
        {"RandomInt(3, 1)", "3"},
        {"RandomFloat(5, 5)", "5"},
        {"Nobody", "0"},
        {"", "0"},
        {"3 +", "0"},
    };
    for (auto [expression, value] : cases)
        EXPECT_EQ(Places(TestProp(variables + At(expression) + "]").Evaluate()), std::string("a 0 0 ") + value)
            << expression;
}

// The height is the sum of both variables. Without parameter values the choice isn't applied and
// markup of the right type sets Height: 3 + 10 = 13. With them, even if there are none in the set,
// markup is ignored and the default option counts: 1 + 20 = 21.
TEST(Variables, BeginWithWhatTheMapSays) {
    const TestProp prop(
        "m_Variables = [" +
        Modifier("Variable_Float",
                 "m_nElementID = 1 m_VariableName = \"Height\" m_bExposeAsParameter = true m_DefaultValue = 1 "
                 "m_flParamaterMaxValue = 2") +
        Modifier("Variable_Float", "m_nElementID = 2 m_VariableName = \"Chosen\" m_DefaultValue = 10") +
        "] m_Choices = [" +
        Modifier("Choice",
                 "m_nElementID = 3 m_Name = \"Kind\" m_DefaultOption = \"low\" m_Options = ["
                 "{ m_Name = \"Low\" m_VariableValues = [{ m_TargetName = \"chosen\" m_DataType = \"FLOAT\" m_Value = "
                 "20 }] }, "
                 "{ m_Name = \"High\" m_VariableValues = [{ m_TargetName = \"nobody\" }, { m_TargetName = \"Chosen\" "
                 "m_DataType = \"FLOAT\" m_Value = { m_Expression = \"Height * 10\" } }] }]") +
        "] m_Children = [" + At("Height + Chosen") + "]");
    CSmartPropParameterValues none, some;
    // Height has to be set before the choice is applied, as the option High computes Height * 10:
    // 5 + 50 = 55. Its value for the unknown nobody is passed over.
    some.m_Values = {{1, "Height", ParseKV3("5.0")}, {3, "Kind", ParseKV3("\"high\"")}};
    CMarkupAttributes marks, otherType;
    marks.SetAttribute("height", SmartPropDataType_t::FLOAT, ParseKV3("3.0"));
    otherType.SetAttribute("height", SmartPropDataType_t::INTEGER, ParseKV3("3"));
    struct Case {
        const char* what;
        const CSmartPropParameterValues* parameters;
        const CMarkupAttributes* marks;
        const char* places;
    };
    const Case cases[] = {
        {"defaults", nullptr, nullptr, "a 0 0 11"},
        {"marked", nullptr, &marks, "a 0 0 13"},
        {"marked with another type", nullptr, &otherType, "a 0 0 11"},
        {"default choice", &none, &marks, "a 0 0 21"},
        {"set by the user, beyond the editor's limits", &some, &marks, "a 0 0 55"},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Places(prop.Evaluate({.parameterValues = c.parameters, .markupAttributes = c.marks})), c.places)
            << c.what;
}

TEST(Variables, ReachNestedDefinitionsAndReturnUnchanged) {
    // The definition evaluates itself once more, with a height that only counts there.
    const std::string add = "m_Modifiers = [" +
                            Modifier("Operation_SetVariable",
                                     "m_VariableValue = { m_TargetName = \"Height\" m_DataType = \"FLOAT\" m_Value = { "
                                     "m_Expression = \"Height + 1\" } }") +
                            "]";
    // The nested run begins with the 2 that the ModifyState made of Height, not with the default,
    // and raises it to 3. At a depth of 2 it doesn't enter itself again. The last model is back at
    // 2, as the change ended with the nested run.
    const TestProp prop("m_Variables = [" +
                        Modifier("Variable_Float", "m_VariableName = \"Height\" m_DefaultValue = 1") +
                        "] m_nMaxDepth = 2 m_Children = [" + Element("ModifyState", add) + At("Height") +
                        Element("SmartProp", "m_sSmartProp = \"smartprops/test.ksmart\"") + At("Height") + "]");
    EXPECT_EQ(Places(prop.Evaluate()), "a 0 0 2, a 0 0 3, a 0 0 3, a 0 0 2");
}

// Nothing is placed here; what counts is that Evaluate returns. The first definition asks for 5000
// levels of 40 groups each, which strains the stack. The second enters itself twice per level, so
// 32 levels could still mean 2^32 runs, and limiting the depth isn't enough.
TEST(Evaluation, SurvivesEndlessNesting) {
    std::string self = Element("SmartProp", "m_sSmartProp = \"smartprops/test.ksmart\"");
    for (int i = 0; i < 40; ++i) self = Element("Group", "m_Children = [" + self + "]");
    EXPECT_EQ(Places(TestProp("m_Children = [" + self + "] m_nMaxDepth = 5000").Evaluate()), "");
    const std::string twice = Element("SmartProp", "m_sSmartProp = \"smartprops/test.ksmart\"");
    EXPECT_EQ(Places(TestProp(twice + twice).Evaluate()), "");
}
