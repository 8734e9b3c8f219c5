/*
 * Tests the operators that compute values from other elements: formulas, connections between
 * attributes, flex rules and the combination of controls into weights of a mesh's delta states.
 * Some tests call Operate() by hand, in the order the data needs, while others hand the operators
 * to the framework and check that it finds the order and notices changes. Between runs of the
 * framework, BeginEdit() has to come before values are changed. Tests that register operators end
 * by registering an empty list, because the fixture then removes the elements behind those
 * pointers.
 */
#include "movieobjects/attributereference.h"
#include "movieobjects/combinationoperator.h"
#include "movieobjects/expressionoperator.h"
#include "movieobjects/flexrules.h"
#include "movieobjects/mesh.h"
#include "movieobjects_test.h"

class OperatorTest : public MovieObjectsTest {
protected:
    // Makes a mesh that has nothing but named delta states, which is enough for operators that
    // find states by name and write one weight for each.
    CDmeMesh* MakeFace(std::initializer_list<const char*> states) {
        auto* mesh = Create<CDmeMesh>();
        for (const char* name : states) mesh->m_DeltaStates.AddToTail(Create<CDmeVertexDeltaData>(name)->GetHandle());
        return mesh;
    }
};

TEST_F(OperatorTest, FormulasFollowTheirRules) {
    auto* op = Create<CDmeExpressionOperator>("op");
    op->SetValue("a", 3.0f);
    op->SetValue("b", 1.5f);
    op->SetValue("c", 7); // no float: no variable
    struct Case {
        const char* text;
        float value;
    };
    // With a = 3 and b = 1.5, groups from the right means 10 - (4 - 3) = 9 and 12 / (6 / 2) = 4.
    // An unknown name counts as 0, and so does c, which is an int: !c is 1, and max(a, c + 4) is
    // max(3, 4). An operand missing at the end counts as 0 too, but a character that can't be read
    // makes the whole result 0.
    for (const Case& c : {Case{"A - b", 1.5f},   // in any letter case
                          Case{"10 - 4 - 3", 9}, // groups from the right
                          Case{"12 / 6 / 2", 4},
                          Case{"2 + 3 * 4", 14},
                          Case{"(2 + 3) * -4", -20},
                          Case{"a > b ? a : b", 3},
                          Case{"a<=b||!c", 1},
                          Case{"1 && 0 == 0", 1},
                          Case{"7.5 % 2", 1.5f},
                          Case{"c + unknown + result", 0},
                          Case{"a b", 3}, // the rest is ignored
                          Case{"", 0},
                          Case{"a +", 3},
                          Case{"a # b", 0},
                          Case{"max(a, c + 4)", 4}}) {
        // A value that no formula here yields, so that a result of 0 must have been written by
        // Operate() and isn't left over.
        op->m_flResult = 99;
        op->m_Expr.Set(c.text);
        op->Operate();
        EXPECT_FLOAT_EQ(op->m_flResult, c.value) << c.text;
    }
    // Nesting this deep must end in 0 rather than exhaust the stack. The last formula left 4 in
    // the result, so the 0 is new.
    op->m_Expr.Set(std::string(3000, '(').c_str());
    op->Operate();
    EXPECT_EQ(op->m_flResult, 0);

    // The int c isn't among the inputs, in line with its not being a variable.
    CUtlVector<CDmAttribute*> inputs;
    op->GetInputAttributes(inputs);
    EXPECT_EQ(inputs.Count(), 3) << "a, b and the formula";
}

TEST_F(OperatorTest, ConnectionsConvertValues) {
    auto* element = Create<CDmElement>();
    element->SetValue("from", 2.0f);
    element->SetValue("to", 0);
    auto* op = Create<CDmeConnectionOperator>();
    op->m_Input->m_Element = element;
    op->m_Input->m_Attribute.Set("from");
    // The second output names an attribute that the element doesn't have. It must neither stop the
    // operator nor disturb the first output.
    for (const char* name : {"to", "missing"}) {
        auto* output = Create<CDmeAttributeReference>();
        output->m_Element = element;
        output->m_Attribute.Set(name);
        op->m_Outputs.AddToTail(output->GetHandle());
    }
    op->Operate();
    // The float 2.0 arrives as the int 2, because the value is converted to the type of the
    // attribute it is written to.
    EXPECT_EQ(element->GetValue<int>("to"), 2);

    CDmArrayRef<float>(element, "array", true).CopyArray(CUtlVector<float>{1, 2, 3});
    op->m_Input->m_Attribute.Set("array");
    // Index 2 picks the last of the three values, and the type reported is that of the single
    // value, not of the array. Index 3, one past the end, gives null.
    op->m_Input->m_nIndex = 2;
    DmAttributeType_t type;
    EXPECT_EQ(*static_cast<const float*>(op->m_Input->GetReferencedValue(type)), 3);
    EXPECT_EQ(type, DmAttributeType_t::Float);
    op->m_Input->m_nIndex = 3;
    EXPECT_FALSE(op->m_Input->GetReferencedValue(type));
}

TEST_F(OperatorTest, TheFrameworkRunsThemInOrder) {
    auto* values = Create<CDmElement>();
    for (const char* name : {"a", "b", "c"}) values->SetValue(name, 0.0f);
    CUtlVector<IDmeOperator*> operators;
    const auto connect = [&](const char* from, const char* to) {
        auto* op = Create<CDmeConnectionOperator>();
        op->m_Input->m_Element = values;
        op->m_Input->m_Attribute.Set(from);
        auto* output = Create<CDmeAttributeReference>();
        output->m_Element = values;
        output->m_Attribute.Set(to);
        op->m_Outputs.AddToTail(output->GetHandle());
        operators.push_back(op);
    };
    // Registered the wrong way round on purpose. Run in this order, c would get the b of the run
    // before: 0 when a is 5, and 5 when a is 6. The framework has to see that one operator writes
    // b and the other reads it.
    connect("b", "c");
    connect("a", "b");
    g_pDmElementFramework->SetOperators(operators);
    g_pDmElementFramework->Operate();
    for (const float value : {5.0f, 6.0f}) {
        g_pDmElementFramework->BeginEdit();
        values->SetValue("a", value);
        g_pDmElementFramework->Operate();
        EXPECT_EQ(values->GetValue<float>("c"), value);
    }
    g_pDmElementFramework->BeginEdit();
    // The operators belong to this test's file and are about to be removed, so the framework must
    // let go of them first.
    g_pDmElementFramework->SetOperators({});
}

TEST_F(OperatorTest, FlexRulesDriveStatesOfTheirName) {
    CDmeMesh* mesh = MakeFace({"frown", "smile", "Blink", "wide"});
    auto* rules = Create<CDmeFlexRules>();
    rules->m_Target = mesh;
    auto* smile = Create<CDmeFlexRulePassThrough>("smile");
    auto* wide = Create<CDmeFlexRuleExpression>("wide");
    // The formula refers to the result of another rule by name: 0.25 * 2 + 0 = 0.5, where the
    // unknown name counts as 0.
    wide->m_Expr.Set("smile * 2 + nothing");
    auto* blink = Create<CDmeFlexRuleLocalVar>("blink"); // another letter case is another name
    blink->m_flResult = 1;
    // The list needs its type spelled out, since the three pointers are of different classes.
    for (CDmeFlexRuleBase* rule : std::initializer_list<CDmeFlexRuleBase*>{smile, wide, blink})
        rules->m_DeltaStates.AddToTail(rule->GetHandle());
    // One weight for three rules: it belongs to the first one, smile, which passes 0.25 on.
    rules->m_DeltaStateWeights.AddToTail({0.25f, 0});
    // By hand the order matters: wide reads the result of smile, and the rules element collects
    // the results of the three.
    smile->Operate();
    wide->Operate();
    blink->Operate();
    rules->Operate();
    // The weights follow the order of the mesh's states, not that of the rules. "frown" has no
    // rule, and "Blink" stays 0 because the rule is called "blink".
    EXPECT_EQ(mesh->m_DeltaStateWeights.Get(), (CUtlVector<Vector2D>{{0, 0}, {0.25f, 0.25f}, {0, 0}, {0.5f, 0.5f}}));
    wide->m_Expr.Set("* smile");
    wide->Operate();
    EXPECT_EQ(wide->m_flResult, 0.5f) << "no formula: it stays";
}

// Adds a combination operator and a face to the fixture. The states of the face are addressed by
// their index below: 0 is "down", 1 "up", 2 "one", and so on to 8, "one_unknown".
class CombinationTest : public OperatorTest {
protected:
    // Controls and control values are parallel arrays, so a value is added along with its control.
    // The tests then fill in the values by the index of the control.
    CDmeCombinationInputControl* AddControl(std::initializer_list<const char*> rawControls) {
        auto* control = Create<CDmeCombinationInputControl>();
        for (const char* name : rawControls) control->m_RawControlNames.AddToTail(g_pDataModel->GetSymbol(name));
        m_pOperator->m_Controls.AddToTail(control->GetHandle());
        m_pOperator->m_ControlValues.AddToTail();
        return control;
    }
    Vector2D GetWeight(int state) { return m_pFace->m_DeltaStateWeights[state]; }
    // Changes to controls, rules or states have to be resolved first, because the operator hears
    // of them there and not when they are made.
    void Operate() {
        ResolveChanges();
        m_pOperator->Operate();
    }
    CDmeCombinationOperator* m_pOperator = Create<CDmeCombinationOperator>();
    CDmeMesh* m_pFace = MakeFace({"down", "up", "one", "low", "middle", "closed", "open", "one_up", "one_unknown"});
};

TEST_F(CombinationTest, ControlsShareTheirRangeAmongRawControls) {
    AddControl({"down", "up"});
    AddControl({"one"});
    AddControl({"low", "middle", "high"});
    AddControl({"closed", "open"})->m_bEyelid = true;
    m_pOperator->m_Targets.AddToTail(m_pFace->GetHandle());
    // The x and y of a value drive the x and y of the weights. With two raw controls 0.5 is
    // neutral: 0.25 gives "down" 1 - 2 * 0.25 = 0.5, and 0.75 gives "up" 2 * 0.75 - 1 = 0.5. The
    // 10.5 counts like 0.5. With three raw controls z blends between neighbours: 0.25 lies halfway
    // between "low" and "middle", so both get half of 1 and of 0.5. The eyelid splits by z alone,
    // into 0.75 closed and 0.25 open.
    m_pOperator->m_ControlValues.CopyArray(
        CUtlVector<Vector>{{0.25f, 0.75f, 0}, {0.5f, 10.5f, 0}, {1, 0.5f, 0.25f}, {1, 1, 0.25f}});
    Operate();
    // "one_up" is the product of its parts, {0.5 * 0, 0.5 * 0.5}. "one_unknown" stays at 0,
    // because no raw control drives one of its parts.
    const Vector2D expected[] = {{0.5f, 0},
                                 {0, 0.5f},
                                 {0.5f, 0.5f},
                                 {0.5f, 0.25f},
                                 {0.5f, 0.25f},
                                 {0.75f, 0.75f},
                                 {0.25f, 0.25f},
                                 {0, 0.25f},
                                 {0, 0}};
    for (int state = 0; state < int(std::size(expected)); ++state)
        EXPECT_EQ(GetWeight(state), expected[state]) << m_pFace->m_DeltaStates.GetElement(state)->GetName();
}

TEST_F(CombinationTest, DominatorsFadeWhatTheySuppress) {
    AddControl({"one"});
    // Symbols ignore letter case here: this control drives the state "up" and is suppressed under
    // the name "up" further down.
    AddControl({"UP"});
    m_pOperator->m_Targets.AddToTail(m_pFace->GetHandle());
    m_pOperator->m_ControlValues.CopyArray(CUtlVector<Vector>{{1, 0.25f, 0}, {1, 1, 0}});
    auto* rule = Create<CDmeCombinationDominationRule>();
    m_pOperator->m_Dominators.AddToTail(rule->GetHandle());
    rule->m_Dominators.AddToTail(g_pDataModel->GetSymbol("one"));
    Operate();
    EXPECT_EQ(GetWeight(1), Vector2D(1, 1)) << "a rule that suppresses nothing";
    rule->m_Suppressed.AddToTail(g_pDataModel->GetSymbol("up")); // the operator hears of it
    Operate();
    // What is suppressed is multiplied by 1 minus the dominator: 1 * (1 - 1) = 0 in x and 1 * (1 -
    // 0.25) = 0.75 in y. The dominator itself keeps its weight.
    EXPECT_EQ(GetWeight(1), Vector2D(0, 0.75f));
    EXPECT_EQ(GetWeight(2), Vector2D(1, 0.25f));
}

TEST_F(CombinationTest, WeightsFollowWhatIsAddedAndRenamed) {
    CDmeCombinationInputControl* control = AddControl({"down"});
    m_pOperator->m_Targets.AddToTail(m_pFace->GetHandle());
    m_pOperator->m_ControlValues.Set(0, {1, 1, 0});
    IDmeOperator* const operators[] = {m_pOperator};
    g_pDmElementFramework->SetOperators(operators);
    // BeginEdit() comes after the run, so that the change a test makes next falls into an edit
    // phase and the following call picks it up.
    const auto weigh = [this](int state) {
        g_pDmElementFramework->Operate();
        g_pDmElementFramework->BeginEdit();
        return GetWeight(state).x;
    };
    EXPECT_EQ(weigh(0), 1);
    // A second raw control turns the value into a two-sided one, so that 1 now means fully "up": 2
    // * 1 - 1 = 1.
    control->m_RawControlNames.AddToTail(g_pDataModel->GetSymbol("up"));
    EXPECT_EQ(weigh(1), 1);
    // State 8 was "one_unknown" and had no weight. Its new name must be looked up again, and two
    // states of the same name both get the weight.
    m_pFace->m_DeltaStates.GetElement(8)->SetName("up");
    EXPECT_EQ(weigh(8), 1);
    m_pFace->m_DeltaStates.AddToTail(Create<CDmeVertexDeltaData>("UP")->GetHandle());
    EXPECT_EQ(weigh(9), 1);
    g_pDmElementFramework->SetOperators({});
}

TEST_F(CombinationTest, LaggedValuesFollow) {
    AddControl({"one"});
    m_pOperator->m_Targets.AddToTail(m_pFace->GetHandle());
    m_pOperator->m_bUsesLaggedValues = true;
    m_pOperator->m_ControlValues.Set(0, {1, 1, 0});
    // The lagged values are a parallel array as well and need an entry for the control.
    m_pOperator->m_ControlValuesLagged.AddToTail();
    Operate();
    EXPECT_EQ(m_pOperator->m_ControlValuesLagged[0].x, 0) << "the first time only starts the clock";
    float last = 0;
    // The lag follows real time, so the number of runs needed depends on the machine. The loop
    // ends as soon as the value has visibly moved, and the high limit merely keeps it from running
    // forever.
    for (int i = 0; i < 1000000 && last < 0.001f; ++i) {
        m_pOperator->Operate();
        EXPECT_GE(m_pOperator->m_ControlValuesLagged[0].x, last);
        last = m_pOperator->m_ControlValuesLagged[0].x;
    }
    EXPECT_GT(last, 0);
    // The lagged weight of "one" is still on its way, while the plain weight is there at once.
    EXPECT_LT(m_pFace->m_DeltaStateWeightsLagged[2].x, GetWeight(2).x);
}
