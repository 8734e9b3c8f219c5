/*
 * Tests cells, expressions and libraries through small graphs written as text. The cell tests skip
 * the instructions: CallCell builds a call by hand, runs one method of cell 1 and reports where
 * the cursor was sent or what was returned. The later tests load whole chunks and run them through
 * a method or a hook, so registers and bindings take part too. State that outlives a call, such as
 * the place in a cycle, sits in the graph's instance, so repeated calls must use the same
 * TestGraph.
 */
#include "testgraph.h"

#include "morv0/random.h"
#include "pulse/cells/outflows.h"
#include "pulse/expression.h"
#include "pulse/testdomains/turtlegraphics.h"

#include <set>

namespace {

// Four empty chunks to leave a cell for.
const std::string kChunks = "m_Chunks = [ {} {} {} {} ] m_Vars = [ { m_Name = \"Count\" m_Type = \"PVAL_INT\" "
                            "m_DefaultValue = 3 } ]";
// Output n leads to chunk n + 1, so the chunk that a cursor ends in tells which output was taken,
// and none of them leads to chunk 0.
const std::string kOutputs = "m_Outputs = [ { m_nDestChunk = 1 m_nInstruction = 0 } { m_nDestChunk = 2 m_nInstruction "
                             "= 0 } { m_nDestChunk = 3 m_nInstruction = 0 } ]";

// Calls a method of cell 1, and gives the chunk to which the cursor went.
int CallCell(TestGraph<>& graph, const char* arguments = "null", KeyValues3* results = nullptr,
             const char* method = "Run") {
    // The cursor is new for each call, so whatever a cell remembers from one call to the next has
    // to come from the instance.
    CPulseExecCursor cursor(graph.instance);
    const CPulseCell_Base* cell = graph.definition.GetCell(1);
    const KeyValues3 table = FromText(arguments);
    KeyValues3 unused;
    // A method gets somewhere to write its results even when the caller passes no table for them.
    PulseCall_t call{graph.instance, cursor, cell, table, results ? *results : unused};
    FindPulseCellMethods(cell->GetClassInfo())->Find(method)->call(call);
    return cursor.GetFrame().m_nChunk;
}

TEST(PulseCells, OrderedCyclesTakeTheirOutputsInTurn) {
    TestGraph<> graph(kChunks, "{ _class = \"CPulseCell_Outflow_CycleOrdered\" m_nEditorNodeID = 8 " + kOutputs + " }");
    // Three outputs are used up in order and the fourth call starts again at the first.
    for (int chunk : {1, 2, 3, 1, 2}) EXPECT_EQ(CallCell(graph), chunk);

    // The state belongs to the instance, and is saved with it under the cell's node.
    KeyValues3 saved;
    // This state is made from the definition and is apart from that of graph.instance, so the five
    // calls above do not show in it. Count is absent from the loaded text and keeps its default of
    // 3, while the cell's index comes from the entry under its node, 8.
    PulseInstanceState_t state = graph.definition.MakeInstanceState();
    graph.definition.LoadInstanceStateFromKV3(
        state, FromText("{ _cells = { \"8\" = { m_nNextIndex = 2 } } }"), nullptr);
    graph.definition.SaveInstanceStateToKV3(state, saved, nullptr);
    EXPECT_EQ(ToText(saved), "{ Count = 3 _cells = { \"8\" = { m_nNextIndex = 2 } } }");
}

TEST(PulseCells, ShuffledCyclesTakeEachOutputOnceInAPassAndNoneTwiceInARow) {
    TestGraph<> graph(kChunks, "{ _class = \"CPulseCell_Outflow_CycleShuffled\" " + kOutputs + " }");
    // No output leads to chunk 0, so the first comparison cannot fail by chance.
    int last = 0;
    // The order is random, so one pass would prove little. Since last is kept from pass to pass,
    // the seam is checked as well: after a pass that ends in chunk 2, the next may not begin with
    // 2.
    for (int pass = 0; pass < 20; ++pass) {
        std::set<int> taken;
        for (int i = 0; i < 3; ++i) {
            const int chunk = CallCell(graph);
            EXPECT_NE(chunk, last);
            taken.insert(last = chunk);
        }
        // Three calls can fill the set only if no output came twice within the pass.
        EXPECT_EQ(taken, (std::set{1, 2, 3}));
    }
}

TEST(PulseCells, SwitchesCompareTheNamesOfTheirOutflows) {
    TestGraph<> ints(
        kChunks,
        R"({ _class = "CPulseCell_Outflow_IntSwitch" m_DefaultCaseOutflow = { m_nDestChunk = 3 m_nInstruction = 0 } m_CaseOutflows = [
        { m_SourceOutflowName = "Red" m_nDestChunk = 0 m_nInstruction = 0 }
        { m_SourceOutflowName = "1" m_nDestChunk = 1 m_nInstruction = 0 }
        { m_SourceOutflowName = "2" m_nDestChunk = 2 m_nInstruction = 0 } ] })");
    // 1.9 loses its fraction and takes the case named 1. Without an argument the switch goes to
    // the default, chunk 3, and not to the case named Red, which leads to chunk 0.
    for (auto [arguments, chunk] : {std::pair("{ nSwitchValue = 2 }", 2), {"{ nSwitchValue = 1.9 }", 1}, {"null", 3}})
        EXPECT_EQ(CallCell(ints, arguments), chunk) << arguments;
}

TEST(PulseCells, TextSwitchesIgnoreLetterCase) {
    TestGraph<> texts(kChunks, R"({ _class = "CPulseCell_Outflow_StringSwitch" m_CaseOutflows = [
        { m_SourceOutflowName = "Red" m_nDestChunk = 2 m_nInstruction = 0 } ]
        m_DefaultCaseOutflow = { m_nDestChunk = 3 m_nInstruction = 0 } })");
    // The case is written Red in the graph. The text blue matches no case and falls to the
    // default.
    EXPECT_EQ(CallCell(texts, "{ pSwitchValue = \"RED\" }"), 2);
    EXPECT_EQ(CallCell(texts, "{ pSwitchValue = \"blue\" }"), 3);
}

TEST(PulseCells, GiveValues) {
    // The range of the random number holds only 3, which makes its result certain, and one bound
    // is given as text to show that it is converted. The two entities differ in name only by
    // letter case, so a search for anvil finds both and must give the older, 10000, even though it
    // is destroyed by then.
    const struct {
        const char *cell, *arguments, *result;
    } cases[] = {
        {"CPulseCell_Value_TestValue50", "null", "50"},
        {"CPulseCell_Value_RandomInt", "{ nMin = 3 nMax = \"3\" }", "3"},
        {"CPulseCell_Val_TestDomainFindEntityByName", "{ pName = \"anvil\" }", "10000"},
        {"CPulseCell_Val_TestDomainGetEntityName", "{ hEntity = 10001 }", "\"ANVIL\""},
        {"CPulseCell_Val_TestDomainGetEntityName", "{ hEntity = 10000 }", "\"\""}, // was destroyed
    };
    for (const auto& [cell, arguments, expected] : cases) {
        TestGraph<> graph(kChunks, "{ _class = \"" + std::string(cell) + "\" }");
        CaughtLog log;
        // Handles count up from 10000 in the order of creation, and the arguments in the table
        // above depend on it.
        EXPECT_EQ(graph.instance.CreateFakeEntity("prop", "Anvil"), 10000);
        EXPECT_EQ(graph.instance.CreateFakeEntity("prop", "ANVIL"), 10001);
        graph.instance.DestroyFakeEntity(10000);
        // A handle that was never given out must be ignored. Taking 10000 from this one would
        // overflow an int, so the range matters before the subtraction does.
        graph.instance.DestroyFakeEntity(-2147483647);
        KeyValues3 results;
        CallCell(graph, arguments, &results, "Eval");
        EXPECT_EQ(ToText(results), "{ retval = " + std::string(expected) + " }") << cell;
    }
}

TEST(PulseCells, CallMethodsOfOtherGraphs) {
    TestGraph<> graph(
        kChunks + "m_PublicOutputs = [ { m_Name = \"Done\" } ]",
        R"({ _class = "CPulseCell_Step_CallExternalMethod" m_MethodName = "Go" m_ExpectedArgs = [ { m_Name = "x" } ] })");
    // The graph that is called returns its register 0, so the result shows what arrived there.
    CPulseGraphDef answers;
    answers.Load(FromText(GraphText("m_Chunks = [ { m_Registers = [ { m_nReg = 0 } ] "
                                    "m_Instructions = [ { m_nCode = \"RETURN_VALUE\" m_nReg0 = 0 } ] } ]")),
                 nullptr);
    // The definition and this binding are declared before the instance that uses them, so they are
    // destroyed after it.
    ResourceBinding_t resource{.data = static_cast<IPulseGraphDef*>(&answers)};
    CPulseGraphInstance_TestDomain other;
    ASSERT_TRUE(other.InitInstance(&resource));

    CaughtLog log;
    KeyValues3 results;
    CallCell(graph, "{ hTarget = 10000 }", &results);
    // No entity exists yet, so handle 10000 leads nowhere. The call is logged and given up, and
    // the results stay null.
    EXPECT_EQ(log.text, "PulseDebugLog: Calling external method on non-existent entity\n");
    EXPECT_TRUE(results.IsNull());
    // The first entity gets 10000, the very handle that failed above, and now there is a graph to
    // answer for it.
    graph.instance.CreateFakeEntity("door", "Gate", &other);
    // Only x is among the expected arguments. The extra y does not keep the call from going
    // through.
    CallCell(graph, "{ hTarget = 10000 x = \"hello\" y = 1 }", &results);
    EXPECT_EQ(ToText(results), "{ retval = \"hello\" }");

    // Firing output 0 by its index leaves its name, Done, as a line in the tracepoints.
    graph.instance.OnPublicOutputFired(0);
    EXPECT_EQ(graph.instance.m_Tracepoints, (CUtlVector<CUtlString>{"public_output::Done"}));
}

TEST(PulseExpressions, ChooseFunctionsByType) {
    // The inputs carry no names, so they are matched by place: x, the first name in these
    // expressions, is the int -4.
    const PulseTypedValue_t inputs[] = {{PulseValueType_t::PVAL_INT, FromText("-4")},
                                        {PulseValueType_t::PVAL_VEC3, FromText("[1, 2, 3]")}};
    // Two ints give an int, cut toward zero (-7 / 2 is -3) and wrapped on overflow, while an int
    // beside a float becomes a float. Text joins with whatever stands next to it. Floats are equal
    // within a fixed tolerance, so even 0.000001 and 0.000002 match. Function names are
    // case-sensitive, and sin takes degrees.
    const struct {
        // A failure in the branch that is not chosen does no harm: with x at -4, the last part of
        // x < 0 ? -x : 1 / 0 is passed over and the result is 4.
        const char *text, *result; // null: there is none
    } cases[] = {
        {"1 + 2", "3"},
        {"1 + 2.5", "3.5"},
        {"3 - 1.5", "1.5"},
        {"7 / 2", "3"},
        {"-7 / 2", "-3"},
        {"7 % -3", "1"},
        {"2147483647 + 1", "-2147483648"},
        {"1 / 0", nullptr},
        {"1 % 0", nullptr},
        {"'a' + 1", "\"a1\""},
        {"1.5 + 'a' + true", "\"1.5atrue\""},
        {"true + 1", nullptr},
        {"true + 1.0", "2.0"},
        {"1.0 == 1.0000001", "true"},
        {"1.0 == 1.001", "false"},
        {"0.000001 == 0.000002", "true"},
        {"1 != 2", "true"},
        {"min(1, 2)", "1"},
        {"min(1, 2.5)", "1.0"},
        {"Min(1, 2)", nullptr},
        {"min(1)", nullptr},
        {"sin(90)", "1.0"},
        {"pow(2, 3)", "8.0"},
        {"clamp(5, 0, 3)", "3"},
        {"clamp(1, 2, 3, 4)", nullptr},
        {"x > 0 ? x : 10", "10"},
        {"x < 0 ? -x : 1 / 0", "4"},
        {"!true", "false"},
        {"!1", nullptr},
        {"x == x && v == v", nullptr},
        {"x.y", nullptr},
        {"x + v + w", nullptr},
    };
    for (const auto& [text, expected] : cases) {
        SCOPED_TRACE(text);
        CGenericExprParseTree tree;
        // Expressions that have no result must still parse, since their failure belongs to the
        // evaluation.
        ASSERT_TRUE(tree.Parse(text));
        PulseTypedValue_t result;
        CUtlString error;
        EXPECT_EQ(EvaluatePulseExpression(*tree.m_pRoot, inputs, result, &error), expected != nullptr) << error;
        // An error text has to come with each failure and with no success.
        EXPECT_EQ(error.empty(), expected != nullptr);
        // The text form also shows the type: 1 is an int and 1.0 a float, so a right number of the
        // wrong type fails.
        EXPECT_EQ(expected ? ToText(result.value) : "", expected ? expected : "");
    }
}

TEST(PulseExpressions, ReadRegistersAndAreSaved) {
    // The binding writes the cell's result to register 1, which the next instruction returns. It
    // names the method EVAL, though CallCell asks for Eval, so letter case does not count here.
    const std::string code = R"(m_InvokeBindings = [ { m_nCellIndex = 1 m_FuncName = "EVAL"
        m_RegisterMap = { m_Outparams = { retval = 1 } } } ] m_Chunks = [ { m_Registers = [ { m_nReg = 0
        m_Type = "PVAL_INT" } { m_nReg = 1 m_Type = "PVAL_FLOAT" } ] m_Instructions = [
        { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 } { m_nCode = "RETURN_VALUE" m_nReg0 = 1 } ] } ])";
    TestGraph<> graph(
        code, R"({ _class = "CPulseCell_Value_Expression" m_ExprText = "x * 2.5" m_varRegisters = { x = 0 } })");
    // The argument x lands in register 0, from which the expression reads its own x: 4 * 2.5 is
    // 10.
    EXPECT_EQ(graph.Call("Go", "{ x = 4 }").GetFloat(), 10);

    KeyValues3 saved;
    EXPECT_TRUE(SaveObject(graph.definition, saved));
    CPulseGraphDef loaded;
    // The saved text must be enough to build an equal graph that is again ready to run, which the
    // empty error shows.
    EXPECT_TRUE(loaded.Load(saved, nullptr));
    EXPECT_TRUE(ObjectsAreEqual(graph.definition, loaded));
    EXPECT_STREQ(loaded.GetPrepareError(), "");
}

TEST(PulseTurtles, DrawWhileTheirPenIsDown) {
    // Gives the text of a binding and of the instruction that invokes it. The number passed must
    // be the binding's place in the joined list, as the instruction finds it by that index.
    auto call = [](int binding, const char* function, const char* argument) {
        return std::pair("{ m_FuncName = \"CPulseTurtleGraphicsLib!" + std::string(function) +
                             "\" m_RegisterMap = { m_Inparams = { " + argument + " = 0 } } }",
                         "{ m_nCode = \"LIBRARY_INVOKE\" m_nInvokeBindingIndex = " + std::to_string(binding) + " }");
    };
    std::string bindings, code;
    // The first move draws from 0 to 3, the second goes on to 6 with the pen up, and the last
    // draws from 6. SetColor is given x, which is not the name of its parameter, so the colour it
    // receives is all zeros and the last line is black.
    for (const auto& [binding, instruction] : {call(0, "Move", "flDistance"),
                                               call(1, "PenUp", "x"),
                                               call(2, "Move", "flDistance"),
                                               call(3, "PenDown", "x"),
                                               call(4, "SetColor", "x"),
                                               call(5, "Move", "flDistance")}) {
        bindings += binding;
        code += instruction;
    }
    // The hook puts its argument x in register 0, which each Move reads as its distance.
    TestGraph<CPulseGraphInstance_TurtleGraphics> graph(
        "m_InvokeBindings = [ " + bindings + " ] m_Chunks = [ { m_Registers = [ { m_nReg = 0 } ] m_Instructions = [ " +
            code + " ] } ]",
        R"({ _class = "CPulseCell_Inflow_GraphHook" m_HookName = "CPulseGraphInstance_TurtleGraphics!Graph_Go"
             m_EntryChunk = 0 m_RegisterMap = { m_Outparams = { x = 0 } } })",
        "TurtleGraphics");
    const KeyValues3 arguments = FromText("{ x = 3 }");
    EXPECT_TRUE(graph.instance.CallGraphHook("CPulseGraphInstance_TurtleGraphics!Graph_Go", &arguments));
    // The count is asserted, since the lines below index the list and would read past its end if
    // one were missing.
    ASSERT_EQ(graph.instance.m_Lines.size(), 2u);
    EXPECT_EQ(graph.instance.m_Lines[0].end, Vector2D(3, 0));
    EXPECT_EQ(graph.instance.m_Lines[0].color, (Color{255, 255, 255, 255}));
    EXPECT_EQ(graph.instance.m_Lines[1].start, Vector2D(6, 0));
    EXPECT_EQ(graph.instance.m_Lines[1].color, (Color{0, 0, 0, 255}));
}

} // namespace

// --- Functions of a host --------------------------------------------------------------------------------

struct CDoorLib {
    FIELDS(CDoorLib)
    END_FIELDS
    static int32_t Open(PulseCall_t&, std::vector<PulseEntityOf_t<"prop_door">> doors) {
        // The sum shows that each handle of the list arrived: 40 + 5 is 45.
        int32_t sum = 0;
        for (PulseEntityHandle_t door : doors) sum += door.value;
        return sum;
    }
};
static constexpr PulseBoundFunction_t kDoorFunctions[] = {
    Bind<&CDoorLib::Open, PulseParameter("hDoors", "All that open")>("CDoorLib!Open")};
static constexpr PulseBindingList_t kDoorLibrary{"TestDomain", kDoorFunctions};
CLASS(CDoorLib, void, .metadata = {{"MPulseLibraryBindings", kDoorLibrary.domain}})

TEST(PulseLibraries, MayBeTheHosts) {
    // It is static because the row below holds its address, which then stays valid after the test
    // ends.
    static const ClassInfo* const info = &CDoorLib::s_classInfo;
    const ClassListRow rows[] = {{"CDoorLib", &info}};
    // The class is registered before the graph is made, so that the name CDoorLib!Open can be
    // found when the graph is prepared.
    RegisterClasses({rows, {}});
    TestGraph graph(R"(m_InvokeBindings = [ { m_FuncName = "CDoorLib!Open"
            m_RegisterMap = { m_Inparams = { hDoors = 0 } m_Outparams = { retval = 1 } } } ]
        m_Chunks = [ { m_Registers = [ { m_nReg = 0 m_Type = "PVAL_EHANDLE:prop_door[]" } { m_nReg = 1 m_Type = "PVAL_INT" } ]
            m_Instructions = [ { m_nCode = "LIBRARY_INVOKE" m_nInvokeBindingIndex = 0 }
                               { m_nCode = "RETURN_VALUE" m_nReg0 = 1 } ] } ])");
    EXPECT_STREQ(graph.definition.GetPrepareError(), "");
    EXPECT_EQ(graph.Call("Go", "{ x = [ 40, 5 ] }").GetInt(), 45);
    const PulseBoundArg_t& doors = kDoorFunctions[0].arguments[0];
    EXPECT_STREQ(doors.description, "All that open");
    // The type comes from the C++ parameter alone: the vector gives the brackets and the template
    // argument the subtype.
    EXPECT_EQ(CPulseValueFullType(doors.type.type, doors.type.subtype, doors.type.isArray).ToString(),
              "PVAL_EHANDLE:prop_door[]");
}
