/*
 * Runs small graphs written as text and compares what they return, trace, log or show to a
 * debugger with what is expected. The texts fit together by index: TestGraph puts the method "Go"
 * in cell 0 with chunk 0 as its entry, so further cells count from 1, and the chunks, bindings and
 * call infos of a test must keep the order that its instructions name. A graph with a bad
 * reference is refused while it is built, which is why tests look at `runs` before they trust a
 * result. The debugger tests set an observer before the call and read the stops that it collected.
 */
#include "testgraph.h"

#include "pulse/observer.h"

namespace {

// R0 is an int, R1 a bool, R2 holds anything.
const std::string kRegisters = R"(m_Registers = [ { m_nReg = 0 m_Type = "PVAL_INT" } { m_nReg = 1 m_Type = "PVAL_BOOL" }
                                                  { m_nReg = 2 m_Type = "PVAL_ANY" } ])";
// The space at the end lets chunks be joined by plain concatenation. Their order in the text is
// the number that leaps and calls use.
std::string Chunk(const std::string& instructions) {
    return "{ " + kRegisters + " m_Instructions = [ " + instructions + " ] } ";
}

// The code of a case is chunk 0, entered with 40 in register 0. Chunk 1 returns 7 and is reached
// by the leap alone.
TEST(PulseCode, RunsUntilItReturns) {
    // Jump destinations count instructions of the same chunk from 0. In "a condition", instruction
    // 1 jumps to 3, past the RETURN_VOID at 2, and so 40 comes back. Without m_nReg0 the jump
    // isn't taken, and the RETURN_VOID behind it ends the run.
    const struct {
        const char* what;
        std::string code;
        // The returned value as text. It is "null" when the cursor ends without a RETURN_VALUE, be
        // it by RETURN_VOID, by a halt or at the end of the chunk.
        const char* result;
    } cases[] = {
        {"a literal",
         R"({ m_nCode = "SET_REGISTER_LIT_INT" m_nReg0 = 0 m_nLiteralInt = 5 }
                         { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })",
         "5"},
        {"an int register makes ints of all",
         R"({ m_nCode = "SET_REGISTER_LIT_FLOAT" m_nReg0 = 0 m_flLiteralFloat = 2.9 }
                         { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })",
         "2"},
        {"the argument", R"({ m_nCode = "RETURN_VALUE" m_nReg0 = 0 })", "40"},
        {"a vector",
         R"({ m_nCode = "SET_REGISTER_LIT_VEC3" m_nReg0 = 2 m_vLiteralVec3 = [1, 2, 3] }
                        { m_nCode = "RETURN_VALUE" m_nReg0 = 2 })",
         "[ 1.0, 2.0, 3.0 ]"},
        {"no entity",
         R"({ m_nCode = "SET_REGISTER_LIT_INVAL_EHANDLE" m_nReg0 = 2 }
                         { m_nCode = "RETURN_VALUE" m_nReg0 = 2 })",
         "-1"},
        {"a condition",
         R"({ m_nCode = "SET_REGISTER_LIT_BOOL" m_nReg0 = 1 m_bLiteralBool = true }
                           { m_nCode = "JUMP_COND" m_nReg0 = 1 m_nDestInstruction = 3 }
                           { m_nCode = "RETURN_VOID" } { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })",
         "40"},
        {"without a register nothing is true",
         R"({ m_nCode = "JUMP_COND" m_nDestInstruction = 2 }
                           { m_nCode = "RETURN_VOID" } { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })",
         "null"},
        {"another chunk", R"({ m_nCode = "CHUNK_LEAP" m_nChunk = 1 })", "7"},
        {"unknown codes do nothing",
         R"({ m_nCode = 77 } { m_nCode = "SET_VAR_REG_SNDEVT_GUID" }
                                        { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })",
         "40"},
        {"a variable",
         R"({ m_nCode = "SET_VAR_REG_INT" m_nReg0 = 0 m_nVar = 0 }
                          { m_nCode = "GET_VAR_REG_INT" m_nReg0 = 2 m_nVar = 0 }
                          { m_nCode = "RETURN_VALUE" m_nReg0 = 2 })",
         "40"},
        {"the end of the chunk", R"({ m_nCode = "NOP" })", "null"},
        {"a halt", R"({ m_nCode = "IMMEDIATE_HALT" } { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })", "null"},
    };
    for (const auto& [what, code, result] : cases) {
        SCOPED_TRACE(what);
        // Variable 0 is there for the one case that stores and reads it. The others leave it
        // alone.
        TestGraph<> graph("m_Vars = [ { m_Name = \"Count\" m_Type = \"PVAL_INT\" } ] m_Chunks = [ " + Chunk(code) +
                          Chunk(R"({ m_nCode = "SET_REGISTER_LIT_INT" m_nReg0 = 0 m_nLiteralInt = 7 }
                                   { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })") +
                          " ]");
        ASSERT_TRUE(graph.runs);
        // The method's name is found whatever its case: other tests call it "Go".
        EXPECT_EQ(ToText(graph.Call("go", "{ x = 40 }")), result);
        // A cursor that has ended must not stay in the system's list, however it ended.
        EXPECT_TRUE(graph.System().GetCursors().empty());
    }
}

// "Go" calls "Twice", which leads to the instruction behind the call.
const std::string kCallMembers = R"(m_CallInfos = [ { m_PortName = "Call" m_nEditorNodeID = 5 m_CallMethodID = 2
    m_nSrcChunk = 0 m_nSrcInstruction = 1 m_RegisterMap = { m_Inparams = { a = 0 } m_Outparams = { retval = 2 } } } ] )";
// The call info's m_CallMethodID is this cell's m_nEditorNodeID, 2. The caller's register 0 goes
// out as `a` and arrives in the method's register 2. What the method returns lands in the caller's
// register 2.
const std::string kTwice = R"({ _class = "CPulseCell_Inflow_Method" m_MethodName = "Twice" m_EntryChunk = 1
    m_nEditorNodeID = 2 m_RegisterMap = { m_Outparams = { a = 2 } } })";
// The call info says that the call is instruction 1 of chunk 0, so graphs that use it from there
// put a NOP in front.
const std::string kCall = R"({ m_nCode = "PULSE_CALL_SYNC" m_nChunk = 1 m_nCallInfoIndex = 0 })";

// The 40 goes from the caller's register 0 to the method's register 2, is returned as it is, and
// reaches variable 0 by way of the caller's register 2. Had the two shared registers, the caller's
// own couldn't be told from the method's.
TEST(PulseCode, CallsMethods) {
    TestGraph<> graph(
        kCallMembers + "m_Chunks = [ " +
            Chunk(R"({ m_nCode = "NOP" })" + kCall + R"({ m_nCode = "SET_VAR_REG_INT" m_nReg0 = 2 m_nVar = 0 }
                                   { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })") +
            Chunk(R"({ m_nCode = "RETURN_VALUE" m_nReg0 = 2 })") +
            "] m_Vars = [ { m_Name = \"Result\" m_Type = \"PVAL_INT\" } ]",
        kTwice);
    EXPECT_EQ(graph.Call("Go", "{ x = 40 }").GetInt(), 40); // the caller keeps its registers
    KeyValues3 result;
    graph.instance.GetVariableValue(0, result);
    EXPECT_EQ(result.GetInt(), 40); // which came back from the method
    KeyValues3 none;
    EXPECT_FALSE(graph.instance.InvokeMethod("Gone", nullptr, &none));
}

TEST(PulseGraphs, AreEnteredByNameFromOutside) {
    // Makes a cell that enters the given chunk and puts the argument x in register 0.
    const auto entry = [](const char* kind, const char* names, int chunk) {
        return "{ _class = \"CPulseCell_Inflow_" + std::string(kind) + "\" " + names +
               " m_EntryChunk = " + std::to_string(chunk) + " m_RegisterMap = { m_Outparams = { x = 0 } } } ";
    };
    // Each chunk notes its digit and returns what it is given.
    std::string chunks;
    // Chunk 0 notes "1", chunk 1 notes "2" and so on, so the trace shows which chunks ran and in
    // which order.
    for (const char* digit : {"1", "2", "3", "4"})
        chunks += Chunk(
            R"({ m_nCode = "SET_REGISTER_LIT_STR" m_nReg0 = 2 m_LiteralString = ")" + std::string(digit) +
            R"(" } { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 } { m_nCode = "RETURN_VALUE" m_nReg0 = 0 })");
    // Cell 5 is the tracepoint: "Go" is cell 0 and the four entries are 1 to 4. An entry more
    // would move it, and the binding with it.
    TestGraph<> graph("m_InvokeBindings = [ { m_nCellIndex = 5 m_FuncName = \"Run\" "
                      "m_RegisterMap = { m_Inparams = { pTraceString = 2 } } } ] m_Chunks = [ " +
                          chunks + "]",
                      entry("EventHandler", "m_EventName = \"Rain\"", 1) +
                          entry("EntOutputHandler", "m_SourceEntity = \"door\" m_SourceOutput = \"OnOpen\"", 2) +
                          entry("EventHandler", "m_EventName = \"Rain\"", 3) +
                          entry("GraphHook", "m_HookName = \"CDomain!Graph_Count\"", 0) +
                          "{ _class = \"CPulseCell_Step_TestDomainTracepoint\" }");
    ASSERT_TRUE(graph.runs);
    const KeyValues3 arguments = FromText("{ x = 7 }");
    KeyValues3 result;
    // Both handlers of "Rain" run, in the order of their cells: chunk 1 notes "2" and chunk 3
    // notes "4". The output then adds "3" from chunk 2, and the hook "1" from chunk 0. Event and
    // entity are found here in another case than the graph's.
    EXPECT_TRUE(graph.instance.FireEvent("rain", &arguments));
    EXPECT_TRUE(graph.instance.FireEntityOutput("Door", "OnOpen"));
    EXPECT_TRUE(graph.instance.CallGraphHook("CDomain!Graph_Count", &arguments, &result));
    EXPECT_EQ(result.GetInt(), 7);
    std::string trace;
    for (const CUtlString& text : graph.instance.m_Tracepoints) trace += text;
    EXPECT_EQ(trace, "2431");

    // An unknown name gives false. So does the right entity with another output, and a hook's name
    // without its domain and prefix.
    EXPECT_FALSE(graph.instance.FireEvent("Snow"));
    EXPECT_FALSE(graph.instance.FireEntityOutput("door", "OnClose"));
    EXPECT_FALSE(graph.instance.CallGraphHook("Count"));
}

// Chunk 0 is the code of the case, and chunk 1 is a method that calls itself. The first case loops
// in one cursor, the second leaps into the recursion, and in the third a cursor keeps starting
// others at chunk 0, which do the same.
TEST(PulseCode, IsStoppedWhenItNeverEnds) {
    const struct {
        std::string code;
        const char* warning;
    } cases[] = {
        {R"({ m_nCode = "JUMP" m_nDestInstruction = 0 })", "a cursor never waits"},
        {R"({ m_nCode = "CHUNK_LEAP" m_nChunk = 1 })", "a method calls itself"},
        {R"({ m_nCode = "PULSE_CALL_ASYNC_FIRE" m_nChunk = 0 m_nCallInfoIndex = 0 }
            { m_nCode = "JUMP" m_nDestInstruction = 0 })",
         "cursors start each other"},
    };
    for (const auto& [code, warning] : cases) {
        TestGraph<> graph(kCallMembers + "m_Chunks = [ " + Chunk(code) + Chunk(kCall) + "]", kTwice);
        ASSERT_TRUE(graph.runs);
        // Caught from here on, so that the one line counted below comes from the call and not from
        // building the graph.
        CaughtLog log;
        graph.Call("Go");
        EXPECT_NE(log.text.find(warning), std::string::npos) << log.text;
        // One line break means one warning: the cursors that are ended with the first one add none
        // of their own.
        EXPECT_EQ(std::ranges::count(log.text, '\n'), 1) << log.text;
        // Stopping must clear away the cursors too, also those that started each other.
        EXPECT_TRUE(graph.System().GetCursors().empty());
    }
}

// Each graph has one reference that leads nowhere or one rule broken, and must be refused with
// words that name the place.
TEST(PulseGraphs, AreCheckedBeforeTheyRun) {
    const struct {
        std::string members;
        const char* cells;
        // A part of the log. The comma behind a number keeps "chunk 3," from matching "chunk 30".
        const char* problem;
    } cases[] = {
        {"m_Chunks = [ " + Chunk(R"({ m_nCode = "JUMP" m_nDestInstruction = 9 })") + "]", "", "instruction 9,"},
        {"m_Chunks = [ " + Chunk(R"({ m_nCode = "CHUNK_LEAP" m_nChunk = 3 })") + "]", "", "chunk 3,"},
        {"m_Chunks = [ " + Chunk(R"({ m_nCode = "RETURN_VALUE" m_nReg0 = 3 })") + "]", "", "register 3,"},
        {"m_Chunks = [ " + Chunk(R"({ m_nCode = "GET_VAR_REG_INT" m_nVar = 0 })") + "]", "", "variable 0,"},
        {"m_Chunks = [ " + Chunk(R"({ m_nCode = "PULSE_CALL_SYNC" m_nChunk = 0 m_nCallInfoIndex = 0 })") + "]",
         "",
         "call info 0,"},
        {"m_Chunks = [ " + Chunk(R"({ m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 })") + "]", "", "binding 0,"},
        {"m_InvokeBindings = [ { m_nCellIndex = 0 m_FuncName = \"Run\" } ] m_Chunks = [ " +
             Chunk(R"({ m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 })") + "]",
         "",
         "function 'Run',"},
        {"m_Chunks = [ { m_Registers = [ { m_nReg = 5 } ] } ]", "", "register 0 of chunk 0 has another number"},
        {"m_Chunks = [ {} ]",
         R"({ _class = "CPulseCell_Outflow_CycleRandom" m_Outputs = [ {} { m_nDestChunk = 4 } ] })",
         "cell 1 (CPulseCell_Outflow_CycleRandom)"},
        {"", "", "cell 0 (CPulseCell_Inflow_Method)"}, // whose chunk is missing
        // A turtle's function would take the cursor for a turtle.
        {"m_InvokeBindings = [ { m_FuncName = \"CPulseTurtleGraphicsLib!Move\" } ] m_Chunks = [ " +
             Chunk(R"({ m_nCode = "LIBRARY_INVOKE" m_nInvokeBindingIndex = 0 })") + "]",
         "",
         "needs the domain 'TurtleGraphics', and runs in 'TestDomain'"},
    };
    for (const auto& [members, cells, problem] : cases) {
        // Caught before the graph is made, since the complaint comes while it is being built.
        CaughtLog log;
        TestGraph<> graph(members, cells);
        EXPECT_FALSE(graph.runs);
        EXPECT_NE(log.text.find(problem), std::string::npos) << problem << ": " << log.text;
        // A refused graph leaves an instance that can still be asked, and that answers false.
        EXPECT_FALSE(graph.instance.InvokeMethod("Go"));
    }
}

// The third argument is the domain that the graph asks for. An instance runs graphs of its own
// domain and of those that it derives from: TestDomain takes a BaseDomain graph, but not one of
// TestDomain_Derived.
TEST(PulseGraphs, RunInTheirDomainAndItsHeirs) {
    const char* empty = "m_Chunks = [ {} ]";
    EXPECT_FALSE(TestGraph<CBasePulseGraphInstance>(empty).runs);
    EXPECT_TRUE(TestGraph<CBasePulseGraphInstance>(empty, "", "BaseDomain").runs);
    EXPECT_TRUE(TestGraph<>(empty, "", "BaseDomain").runs);
    EXPECT_FALSE(TestGraph<>(empty, "", "TestDomain_Derived").runs);
    EXPECT_TRUE(TestGraph<CPulseGraphInstance_TestDomain_Derived>(empty).runs);
    TestGraph<CPulseGraphInstance_TestDomain_Derived> derived(empty, "", "testdomain_derived");
    EXPECT_TRUE(derived.runs);
    EXPECT_STREQ(derived.instance.GetDomainIdentifier().String(), "testdomain_derived"); // the spelling that came first
}

// Stops at every node as it was told to, and notes where.
struct Debugger final : IPulseInstanceObserver {
    // Notes the node before onStop runs, so the order of stops is kept even when the callback
    // shuts down or reloads the graph. The answer is worked out after the callback, which may
    // therefore change it.
    PulseStepMode_t OnCursorStopped(CPulseExecCursor&, int node) override {
        stops += std::to_string(node) + " ";
        if (onStop) onStop();
        // PULSE_RETURN leaves the method that the cursor is in. At the other nodes the cursor goes
        // on in the mode of the test.
        return node == returnFrom ? PULSE_RETURN : mode;
    }
    // No space follows, so the next stop or end is joined to it: "20 end20 endend" is two stops
    // and three ends.
    void OnCursorFinished(CPulseExecCursor&) override { stops += "end"; }
    PulseStepMode_t mode = PULSE_RUN;
    int returnFrom = -1;
    std::string stops;
    std::function<void()> onStop;
};

// A debugger stops the first of three cursors that a cell starts.
TEST(PulseDebugger, CanDoAnythingWhileACursorIsStopped) {
    // This is cell 1. Its chunk 2 jumps to itself and ends only when the system stops it.
    const std::string endless = R"({ _class = "CPulseCell_Inflow_Method" m_MethodName = "Forever" m_EntryChunk = 2
                                     m_nEditorNodeID = 2 m_RegisterMap = { m_Outparams = { } } })";
    // This is cell 2, which the binding invokes. It starts two cursors at chunk 1, whose first
    // instruction is node 20 with the breakpoint.
    const std::string outflows =
        R"({ _class = "CPulseCell_Outflow_SimultaneousParallel" m_nEditorNodeID = 3 m_Outputs = [
        { m_SourceOutflowName = "a" m_nDestChunk = 1 m_nInstruction = 0 }
        { m_SourceOutflowName = "b" m_nDestChunk = 1 m_nInstruction = 0 } ] })";
    const std::string members = R"(
        m_InvokeBindings = [ { m_FuncName = "Run" m_nCellIndex = 2 m_nSrcChunk = 0 m_nSrcInstruction = 1 } ]
        m_Chunks = [ { m_Registers = [ { m_nReg = 0 m_Type = "PVAL_INT" } ] m_Instructions = [ { m_nCode = "NOP" }
                         { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 } { m_nCode = "RETURN_VOID" } ]
                       m_InstructionEditorIDs = [ 10, 11, 12 ] }
                     { m_Instructions = [ { m_nCode = "NOP" } { m_nCode = "RETURN_VOID" } ]
                       m_InstructionEditorIDs = [ 20, 21 ] }
                     { m_Instructions = [ { m_nCode = "JUMP" m_nDestInstruction = 0 } ] m_InstructionEditorIDs = [ -1 ] } ])";
    // Runs the callback at the first stop of a new graph and returns the stops, so that no run
    // sees what another one did to its graph.
    const auto run = [&](const std::function<void(TestGraph<>&, Debugger&)>& onStop) {
        TestGraph<> graph(members, endless + outflows);
        EXPECT_TRUE(graph.runs);
        bool created;
        graph.definition.AddBreakpoint(20, &created);
        Debugger debugger;
        debugger.onStop = [&, isFirst = true]() mutable {
            // The flag lives in the lambda and is cleared by the exchange before the callback
            // starts, so a stop that comes during or after it is noted and does nothing more.
            if (std::exchange(isFirst, false)) onStop(graph, debugger);
        };
        graph.instance.SetObserver(&debugger);
        graph.Call("Go");
        return debugger.stops;
    };
    // Left alone, both cursors stop at 20 and end, and then the cursor of "Go" ends.
    EXPECT_EQ(run([](auto&, auto&) {}), "20 end20 endend");
    // After a shutdown in the first stop, the second cursor doesn't reach node 20: there is one
    // stop, and there are two ends.
    EXPECT_EQ(run([](auto& graph, auto&) { graph.instance.Shutdown(); }), "20 endend");
    // Declared outside the callback because the graph's resource points to it until the run is
    // over.
    CPulseGraphDef changed;
    EXPECT_EQ(run([&](auto& graph, auto&) {
                  KeyValues3 saved;
                  graph.instance.StartGraphReload(saved);
                  CUtlString error;
                  EXPECT_TRUE(changed.Load(FromText(GraphText(members, endless + outflows)), &error)) << error;
                  // The resource must lead to the new definition before EndGraphReload, which
                  // continues with the graph found there.
                  graph.resource.data = static_cast<IPulseGraphDef*>(&changed);
                  // The old definition is destroyed while its cursor is still stopped, so whatever
                  // kept a pointer into it would now read dead objects. An empty one is built in
                  // its place because the TestGraph destroys its member in the end.
                  graph.definition.~CPulseGraphDef();
                  new (&graph.definition) CPulseGraphDef;
                  graph.instance.EndGraphReload(saved);
              }),
              "20 endend");
    CaughtLog log;
    // A call inside a stop has the limit to itself: "Forever" is ended with a warning, while the
    // stopped cursor and its sibling go on as if nothing had happened. The observer is taken off
    // meanwhile, so the inner end isn't noted.
    EXPECT_EQ(run([](auto& graph, Debugger& debugger) {
                  graph.instance.SetObserver(nullptr);
                  graph.Call("Forever"); // is stopped itself, and nobody else
                  graph.instance.SetObserver(&debugger);
              }),
              "20 end20 endend");
    EXPECT_NE(log.text.find("never waits"), std::string::npos);
}

TEST(PulseDebugger, StopsCursorsAtNodes) {
    const struct {
        // The call at node 11 leads to nodes 20 and 21. Stepping into stops there, stepping over
        // doesn't, and running stops at 10 alone, since the breakpoint at 11 is disabled. Two
        // instructions share node 12, which makes one stop. PULSE_RETURN at 20 goes on at 12 in
        // the caller, and at 10 it ends "Go" itself.
        PulseStepMode_t mode;
        int returnFrom;
        const char* stops;
    } cases[] = {{PULSE_RUN, -1, "10 end"},
                 {PULSE_STEP_INTO, -1, "10 11 20 21 12 end"},
                 {PULSE_STEP_OVER, -1, "10 11 12 end"},
                 {PULSE_STEP_INTO, 20, "10 11 20 12 end"}, // goes on behind the call, not with another one
                 {PULSE_STEP_INTO, 10, "10 end"}};
    for (const auto& [mode, returnFrom, stops] : cases) {
        // Each instruction has the editor's node at the same index in m_InstructionEditorIDs, so
        // the two lists must grow together.
        TestGraph<> graph(kCallMembers + R"(m_Chunks = [
            { m_Instructions = [ { m_nCode = "NOP" } )" +
                              kCall + R"( { m_nCode = "NOP" } { m_nCode = "RETURN_VOID" } ]
              m_InstructionEditorIDs = [ 10, 11, 12, 12 ] }
            { m_Instructions = [ { m_nCode = "NOP" } { m_nCode = "RETURN_VOID" } ] m_InstructionEditorIDs = [ 20, 21 ] } ])",
                          kTwice);
        bool created;
        IPulseBreakpointInstance* breakpoint = graph.definition.AddBreakpoint(10, &created);
        EXPECT_TRUE(created);
        // A node has one breakpoint: adding it again gives the same one back and says that nothing
        // was created.
        EXPECT_EQ(graph.definition.AddBreakpoint(10, &created), breakpoint);
        EXPECT_FALSE(created);
        graph.definition.AddBreakpoint(11)->SetEnabled(false);

        Debugger debugger;
        debugger.mode = mode;
        debugger.returnFrom = returnFrom;
        graph.instance.SetObserver(&debugger);
        graph.Call("Go");
        EXPECT_EQ(debugger.stops, stops);
        // Removed by the pointer that AddBreakpoint gave, after which the node has none.
        graph.definition.RemoveBreakpoint(breakpoint);
        EXPECT_FALSE(graph.definition.FindBreakpoint(10));
    }
}

} // namespace
