/*
 * Tests how cursors wait in a Pulse graph, and what becomes of them when the graph is reloaded or
 * loaded from a saved state. One graph text serves nearly all tests: a method call goes to sleep
 * inside a second method, and the public outputs fired afterwards show how far the cursor got.
 * WaitingGraph steps an explicit clock by hand. ReloadTest starts one sleeping cursor, saves it,
 * swaps the definition behind the resource and restores the cursor, with itself as the listener
 * for cursors that can't be placed.
 */
#include "testgraph.h"

#include "morv0_perproject/schemainstall.h"
#include "pulse/observer.h"
#include "pulse/savedstate.h"

namespace {

// "Go" calls "Sleep" (chunk 1), which waits x seconds and then fires the first output. "Wake" and "Abort" are for those
// that wait, and "Both" (chunk 4) starts two cursors, which wait at a yield cell until "Continue".
const std::string kMembers = R"(
    m_PublicOutputs = [ { m_Name = "Woke" } { m_Name = "Returned" } { m_Name = "Continued" } ]
    m_CallInfos = [ { m_PortName = "Call" m_nEditorNodeID = 20 m_CallMethodID = 2 m_nSrcChunk = 0 m_nSrcInstruction = 1
                      m_RegisterMap = { m_Inparams = { seconds = 0 } m_Outparams = { retval = 1 } } } ]
    m_InvokeBindings = [
        { m_nCellIndex = 2 m_FuncName = "Wait" m_nSrcChunk = 1 m_nSrcInstruction = 0
          m_RegisterMap = { m_Inparams = { flDurationSec = 0 } } }
        { m_nCellIndex = 3 m_FuncName = "Run" } { m_nCellIndex = 4 m_FuncName = "Run" }
        { m_nCellIndex = 2 m_FuncName = "ImmediateWake" } { m_nCellIndex = 2 m_FuncName = "Abort" }
        { m_nCellIndex = 9 m_FuncName = "Run" }
        { m_nCellIndex = 10 m_FuncName = "Pause" m_nSrcChunk = 5 m_nSrcInstruction = 0 }
        { m_nCellIndex = 10 m_FuncName = "Resume" } { m_nCellIndex = 11 m_FuncName = "Run" } ]
    m_Chunks = [
        { m_Registers = [ { m_nReg = 0 m_Type = "PVAL_FLOAT" m_OriginName = "x" }
                          { m_nReg = 1 m_Type = "PVAL_INT" m_nWrittenByInstruction = 1 } ]
          m_Instructions = [ { m_nCode = "NOP" }
                             { m_nCode = "PULSE_CALL_SYNC" m_nChunk = 1 m_nCallInfoIndex = 0 }
                             { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 2 }
                             { m_nCode = "SET_VAR_REG_FLOAT" m_nReg0 = 0 m_nVar = 0 } { m_nCode = "RETURN_VOID" } ] }
        { m_Registers = [ { m_nReg = 0 m_Type = "PVAL_FLOAT" m_OriginName = "seconds" } ]
          m_Instructions = [ { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 }
                             { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 1 } { m_nCode = "RETURN_VOID" } ] }
        { m_Instructions = [ { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 3 } ] }
        { m_Instructions = [ { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 4 } ] }
        { m_Instructions = [ { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 5 } ] }
        { m_Instructions = [ { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 6 }
                             { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 8 }
                             { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 7 } ] }
        { m_Instructions = [ { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 7 } ] } ]
    m_Vars = [ { m_Name = "Slept" m_Type = "PVAL_FLOAT" m_DefaultValue = 0.0 } ])";
// These follow "Go", so they have the indices 1 to 11 that m_nCellIndex uses: "Sleep" is 1, the
// wait 2, the parallel cell 9 and the yield cell 10. A cursor that wakes lands at chunk 1,
// instruction 1, just after the wait, and fires "Woke"; back in chunk 0 it fires "Returned" and
// copies x to the variable "Slept". The empty entry among the parallel outputs leads nowhere, so
// three outputs start two cursors.
const std::string kCells = R"(
    { _class = "CPulseCell_Inflow_Method" m_MethodName = "Sleep" m_nEditorNodeID = 2 m_EntryChunk = 1
      m_RegisterMap = { m_Outparams = { seconds = 0 } } }
    { _class = "CPulseCell_Inflow_Wait" m_nEditorNodeID = 3 m_WakeResume = { m_nDestChunk = 1 m_nInstruction = 1 } }
    { _class = "CPulseCell_Step_PublicOutput" m_OutputIndex = 0 }
    { _class = "CPulseCell_Step_PublicOutput" m_OutputIndex = 1 }
    { _class = "CPulseCell_Inflow_Method" m_MethodName = "Wake" m_EntryChunk = 2 }
    { _class = "CPulseCell_Inflow_Method" m_MethodName = "Abort" m_EntryChunk = 3 }
    { _class = "CPulseCell_Inflow_Method" m_MethodName = "Both" m_EntryChunk = 4 }
    { _class = "CPulseCell_Inflow_Method" m_MethodName = "Continue" m_EntryChunk = 6 }
    { _class = "CPulseCell_Outflow_SimultaneousParallel"
      m_Outputs = [ { m_nDestChunk = 5 m_nInstruction = 0 } {} { m_nDestChunk = 5 m_nInstruction = 0 } ] }
    { _class = "CPulseCell_Inflow_Yield" m_nEditorNodeID = 10 m_UnyieldResume = { m_nDestChunk = 5 m_nInstruction = 1 } }
    { _class = "CPulseCell_Step_PublicOutput" m_OutputIndex = 2 })";

// Clearing the list means that a result holds just what was fired since the last call. A test that
// expects "" thus also covers the steps before it.
std::string TakeTracepoints(CPulseGraphInstance_TestDomain& instance) {
    std::string text;
    for (const CUtlString& line : instance.m_Tracepoints) text += line.substr(15) + " "; // without "public_output::"
    instance.m_Tracepoints.clear();
    return text;
}

// The current time is a static member and outlives a test, so the constructor sets it to 100
// before a test starts a wait. Wake times in these tests count from there.
struct WaitingGraph : TestGraph<> {
    WaitingGraph() : TestGraph(kMembers, kCells) {
        EXPECT_TRUE(runs);
        instance.m_bExplicitTimeStepping = true;
        SetTime(100);
    }
    std::string SetTime(double time) {
        // The clock is set before the wakes run, so cursors that go on already see the new time.
        CPulseGraphInstance_TestDomain::s_flExplicitCurTime = time;
        System().RunWakes(MakePulseSymbol("TestClock_ExplicitStepped"), time);
        return TakeTracepoints(instance);
    }
};

// The waits end at 100 + 2.5 = 102.5 and 100 + 1 = 101, so the cursor that started second wakes
// first. At 102.4 nothing happens, and at exactly 102.5 the other one goes on: a wait is over as
// soon as its time is reached.
TEST(PulseWaits, EndOnTime) {
    WaitingGraph graph;
    graph.Call("Go", "{ x = 2.5 }");
    graph.Call("Go", "{ x = 1 }");
    ASSERT_EQ(graph.instance.GetYieldedCursors().size(), 2u);
    double time = 0;
    EXPECT_TRUE(graph.System().GetCursorWakeTime(graph.instance.GetYieldedCursors()[0].get(), &time));
    // An exact comparison works here because 2.5 and 102.5 have exact binary forms.
    EXPECT_EQ(time, 102.5);
    EXPECT_EQ(graph.SetTime(101), "Woke Returned ");
    EXPECT_EQ(graph.SetTime(102.4), "");
    EXPECT_EQ(graph.SetTime(102.5), "Woke Returned ");
    EXPECT_TRUE(graph.System().GetCursors().empty());
}

TEST(PulseWaits, EndEarly) {
    WaitingGraph graph;
    graph.Call("Go", "{ x = 1 }");
    // "Wake" ends the wait at time 100, a second early, and the cursor goes on as if the time had
    // come, through both outputs.
    graph.Call("Wake");
    EXPECT_EQ(TakeTracepoints(graph.instance), "Woke Returned ");
    graph.Call("Go", "{ x = 1 }");
    // "Abort" drops the cursor instead. Time 200 is well past its wake time of 101, and the empty
    // text shows that neither the abort nor the clock fired an output.
    graph.Call("Abort");
    EXPECT_TRUE(graph.System().GetCursors().empty());
    EXPECT_EQ(graph.SetTime(200), "");
}

// The first cursor that goes on also tells the second to do so, which is in the list of those to resume.
TEST(PulseWaits, AreEachResumedOnce) {
    WaitingGraph graph;
    graph.Call("Both");
    EXPECT_EQ(graph.instance.GetYieldedCursors().size(), 2u);
    // "Continue" resumes the yield cell. The first cursor goes on at chunk 5, instruction 1, fires
    // "Continued" and then invokes Resume itself while the outer resume is still under way. If the
    // second cursor were resumed by both, a third "Continued" would appear.
    graph.Call("Continue");
    EXPECT_EQ(TakeTracepoints(graph.instance), "Continued Continued ");
    EXPECT_TRUE(graph.System().GetCursors().empty());
}

TEST(PulseWaits, EndWithTheirInstance) {
    WaitingGraph graph;
    graph.Call("Go", "{ x = 1 }");
    EXPECT_EQ(graph.System().GetInstances().size(), 1u);
    // The instance is shut down with a cursor still asleep; the system must keep neither, or a
    // later wake would reach a cursor whose graph has ended.
    graph.instance.Shutdown();
    EXPECT_TRUE(graph.System().GetInstances().empty());
    EXPECT_TRUE(graph.System().GetCursors().empty());
}

// --- Reloading ------------------------------------------------------------------------------------------

struct ReloadTest : testing::Test, IPulseReloadListener {
    // The graph comes from the workspace through the resource system, so the schema classes are
    // registered first. The constructor leaves one cursor asleep until 100 + 2.5 = 102.5.
    ReloadTest() {
        const SchemaLibrary library[] = {{"pulse_runtime_lib", &g_PulseClasses}};
        RegisterAllSchemaData(*g_pSchemaSystem, library);
        resource = g_pResourceSystem->FindOrLoadResource(name, "test");
        EXPECT_TRUE(instance.InitInstance(resource));
        instance.m_bExplicitTimeStepping = true;
        CPulseGraphInstance_TestDomain::s_flExplicitCurTime = 100;
        const KeyValues3 arguments = FromText("{ x = 2.5 }");
        EXPECT_TRUE(instance.InvokeMethod("Go", &arguments));
        // A value that just the derived cursor type has, set to something recognisable, so that a
        // test can see it saved and restored along with the frames.
        static_cast<CTestDomainDerived_Cursor&>(*instance.GetYieldedCursors()[0]).m_nCursorValueA = 7;
    }
    // Puts another graph in the place of the first.
    void Reload(const std::string& text) {
        // The state has to be saved while the resource still holds the old graph, because
        // registers and places are written by the names and nodes of that graph. EndGraphReload
        // then looks them up in the new one, so the data pointer is swapped between the two calls.
        instance.StartGraphReload(saved, this);
        EXPECT_TRUE(changed.Load(FromText(text), nullptr));
        resource->data = static_cast<IPulseGraphDef*>(&changed);
        instance.EndGraphReload(saved, this);
    }
    void OnCursorRestoreFailed(IPulseGraphInstance& graph, int node) override {
        // Collects the nodes as text, such as "3 " for one lost cursor, so a test checks both
        // which nodes were reported and how often.
        lost += std::to_string(node) + " ";
        // Shuts the graph down in the middle of the restore, while further cursors may still be
        // due.
        if (endsGraph) graph.Shutdown();
    }

    const char* name = "scripts/sleeper.kpulse";
    // The file needs the KV3 header in front, unlike the texts that go through FromText, which are
    // read without one.
    TestWorkspace workspace{{"content/village/scripts/sleeper.kpulse",
                             "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                             "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n" +
                                 GraphText(kMembers, kCells)}};
    // Stands before the instance, so it is destroyed after it: once Reload has run, the resource
    // points here.
    CPulseGraphDef changed;
    ResourceBinding_t* resource;
    CPulseGraphInstance_TestDomain_Derived instance;
    KeyValues3 saved;
    std::string lost;
    bool endsGraph = false;
};

TEST_F(ReloadTest, CursorsFindTheirPlaceInTheNewGraph) {
    // The method moves to a new chunk, and the wait in it one instruction back.
    std::string text = GraphText(kMembers, kCells);
    auto replace = [&](const char* from, const char* to) { text = ReplaceText(text, from, to); };
    // The binding tells where the wait is invoked and WakeResume where its cursor lands, so both
    // move together, to instructions 1 and 2 of chunk 7.
    replace("m_nSrcChunk = 1 m_nSrcInstruction = 0", "m_nSrcChunk = 7 m_nSrcInstruction = 1");
    replace("m_nDestChunk = 1 m_nInstruction = 1", "m_nDestChunk = 7 m_nInstruction = 2");
    // The closing bracket of the chunk list is part of the search text, so it matches the last
    // chunk, number 6, and not chunk 5, which ends in the same instruction. The added chunk
    // therefore gets index 7. Its leading NOP moves the wait from instruction 0 to 1.
    replace("m_nInvokeBindingIndex = 7 } ] } ]", R"(m_nInvokeBindingIndex = 7 } ] }
        { m_Registers = [ { m_nReg = 0 m_Type = "PVAL_FLOAT" m_OriginName = "seconds" } ]
          m_Instructions = [ { m_nCode = "NOP" } { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 }
                             { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 1 } { m_nCode = "RETURN_VOID" } ] } ])");
    Reload(text);
    // The saved state has no chunk or instruction numbers. A frame is known by its editor node and
    // port, 3 with "Wait" and 20 with "Call", and a register by its origin name. The wake time is
    // the absolute 102.5, not the seconds that remain.
    EXPECT_EQ(
        ToText(saved),
        R"({ m_hDef = resource:"scripts/sleeper.kpulse" instance = { Slept = 0.0 _cells = { } } cursors = [ { )"
        R"(active_frame = { node_id = 3 port_name = "Wait" cell_info = { time = 102.5 } registers = { seconds = 2.5 } } )"
        R"(stack = [ { node_id = 20 port_name = "Call" registers = { x = 2.5 } }, ] m_nCursorValueA = 7 }, ] })");
    EXPECT_EQ(lost, "");
    ASSERT_EQ(instance.GetYieldedCursors().size(), 1u);
    auto& cursor = static_cast<CTestDomainDerived_Cursor&>(*instance.GetYieldedCursors()[0]);
    EXPECT_EQ(cursor.m_nCursorValueA, 7);
    // The cursor slept in chunk 1 and now stands in chunk 7, found through node 3.
    EXPECT_EQ(cursor.GetFrame().m_nChunk, 7);

    // Passes the wake time of 102.5. Both outputs show that the cursor finished the method and
    // also returned to its caller.
    static_cast<StandInPulseSystem*>(g_pPulseSystem)->RunWakes(MakePulseSymbol("TestClock_ExplicitStepped"), 103);
    EXPECT_EQ(TakeTracepoints(instance), "Woke Returned ");
    KeyValues3 slept;
    instance.GetVariableValue(0, slept); // from the caller's register
    EXPECT_EQ(slept.GetFloat(), 2.5f);
}

TEST_F(ReloadTest, ValuesOfOneNameAreToldApartByTheirNodes) {
    instance.StartGraphReload(saved, this);
    // Adds two values to the caller's frame, under keys made of the register's name and the node
    // that wrote it.
    const std::string waiting = R"(x = 2.5 "retval@5" = 11 "retval@7" = 22)";
    const KeyValues3 state = FromText(ReplaceText(ToText(saved), "x = 2.5", waiting));
    // The nodes 5 and 7 wrote these. The graph that was changed has one more before them.
    std::string text = ReplaceText(GraphText(kMembers, kCells),
                                   R"(m_nWrittenByInstruction = 1 } ]
          m_Instructions = [ { m_nCode = "NOP" })",
                                   R"(m_nWrittenByInstruction = 4 }
                { m_nReg = 2 m_Type = "PVAL_INT" m_OriginName = "retval" m_nWrittenByInstruction = 0 }
                { m_nReg = 3 m_Type = "PVAL_INT" m_OriginName = "retval" m_nWrittenByInstruction = 1 }
                { m_nReg = 4 m_Type = "PVAL_INT" m_OriginName = "retval" m_nWrittenByInstruction = 2 } ]
          m_InstructionEditorIDs = [ 9, 5, 7 ]
          m_Instructions = [ { m_nCode = "NOP" } { m_nCode = "NOP" } { m_nCode = "NOP" } { m_nCode = "NOP" })");
    // Three more NOPs push the call from instruction 1 to 4, so its source position and the
    // register it writes have to follow.
    text = ReplaceText(text, "m_nSrcChunk = 0 m_nSrcInstruction = 1", "m_nSrcChunk = 0 m_nSrcInstruction = 4");
    EXPECT_TRUE(changed.Load(FromText(text), nullptr));
    resource->data = static_cast<IPulseGraphDef*>(&changed);
    instance.EndGraphReload(state, this);
    ASSERT_EQ(instance.GetYieldedCursors().size(), 1u);
    KeyValues3 again;
    // A second save serves to read the registers back as text. Instructions 0, 1 and 2 belong to
    // the nodes 9, 5 and 7, so 11 and 22 must be found in registers 3 and 4. Register 2, written
    // by the new node 9, has no saved value and starts at 0. Matching by order would have put 11
    // there.
    instance.StartGraphReload(again, this);
    const std::string result = ToText(again);
    for (const char* value : {R"("retval@9" = 0)", R"("retval@5" = 11)", R"("retval@7" = 22)"})
        EXPECT_NE(result.find(value), std::string::npos) << result;
}

TEST_F(ReloadTest, CursorsWhoseNodeIsGoneAreReported) {
    CaughtLog log;
    Reload(ReplaceText(GraphText(kMembers, kCells), "m_nEditorNodeID = 3 ", "m_nEditorNodeID = 30 "));
    // One report for the whole cursor, with the node where it waited. Its caller's node 20 still
    // exists, but that doesn't save it.
    EXPECT_EQ(lost, "3 ");
    EXPECT_EQ(log.text, "WARNING: Pulse failed to restore yielded cursor - no yielding cell or landing pad (3:Wait)\n");
    EXPECT_TRUE(instance.GetYieldedCursors().empty());
}

TEST_F(ReloadTest, CallersNeverGoOnWhereTheGraphHasNoInstruction) {
    // The number is the largest int32, so the instruction after the call has no valid index. The
    // wait itself could be placed, but the frame of the caller can't, which is why the report
    // names node 20 and not 3.
    Reload(ReplaceText(GraphText(kMembers, kCells),
                       "m_nSrcChunk = 0 m_nSrcInstruction = 1",
                       "m_nSrcChunk = 0 m_nSrcInstruction = 2147483647"));
    EXPECT_EQ(lost, "20 ");
    EXPECT_TRUE(instance.GetYieldedCursors().empty());
}

// A second cursor waits, which must not go on in a graph that has ended.
TEST_F(ReloadTest, WhoIsToldOfAReloadMayEndTheGraph) {
    struct : IPulseInstanceObserver {
        void OnInstanceReloaded(IPulseGraphInstance& instance) override { instance.Shutdown(); }
    } observer;
    const KeyValues3 arguments = FromText("{ x = 2.5 }");
    EXPECT_TRUE(instance.InvokeMethod("Go", &arguments));
    // The first round ends the graph from the listener, on account of a failed cursor, and the
    // second from the observer, after the reload. The resource keeps its graph in both, so nothing
    // but the shutdown can empty the lists.
    for (const bool isObserver : {false, true}) {
        KeyValues3 state;
        instance.StartGraphReload(state);
        if (isObserver) {
            instance.SetObserver(&observer);
        } else { // the first cursor's node is gone
            // No cell has node 99, so this cursor fails first and the listener shuts the graph
            // down before the second cursor's turn.
            state.FindMember("cursors")->GetArrayElement(0)->FindMember("active_frame")->SetMemberInt("node_id", 99);
            endsGraph = true;
        }
        instance.EndGraphReload(state, this);
        EXPECT_TRUE(instance.GetYieldedCursors().empty());
        EXPECT_TRUE(static_cast<StandInPulseSystem*>(g_pPulseSystem)->GetCursors().empty());
        // Starts the ended instance again with a waiting cursor, so that the next round has
        // something to save.
        EXPECT_TRUE(instance.InitInstance(resource));
        EXPECT_TRUE(instance.InvokeMethod("Go", &arguments));
    }
    // The observer is a local variable and is gone before the fixture's instance, which must not
    // keep a pointer to it.
    instance.SetObserver(nullptr);
}

TEST_F(ReloadTest, GraphsThatHadEndedWhenTheGameWasSavedStaySo) {
    KeyValues3 state;
    instance.SaveState(state);
    instance.Shutdown();
    // The value still holds the state of the running graph with its cursor. The second save must
    // replace that, or loading would bring the cursor back.
    instance.SaveState(state); // over the last one
    EXPECT_TRUE(instance.InitInstance(resource));
    const KeyValues3 arguments = FromText("{ x = 2.5 }");
    EXPECT_TRUE(instance.InvokeMethod("Go", &arguments));
    // The instance was started anew and has a waiting cursor. Loading the ended state returns
    // false, removes that cursor and leaves the instance ended, so calls fail as well.
    EXPECT_FALSE(instance.LoadState(state));
    EXPECT_TRUE(instance.GetYieldedCursors().empty());
    EXPECT_FALSE(instance.InvokeMethod("Go", &arguments));
}

TEST_F(ReloadTest, AGraphThatCantRunEndsTheCursors) {
    CaughtLog log;
    // The new graph names a different domain from the one this instance was started with.
    Reload(GraphText("m_Chunks = [ {} ]", "", "TurtleGraphics"));
    EXPECT_NE(log.text.find("1 waiting cursors are lost"), std::string::npos) << log.text;
    EXPECT_TRUE(instance.GetYieldedCursors().empty());
    EXPECT_FALSE(instance.InvokeMethod("Go"));
    auto& system = static_cast<StandInPulseSystem&>(*g_pPulseSystem);
    // The instance has no cursors and refuses calls, yet it stays registered with the system until
    // it is shut down.
    EXPECT_EQ(system.GetInstances().size(), 1u);
    instance.Shutdown();
    EXPECT_TRUE(system.GetInstances().empty());
}

TEST_F(ReloadTest, WaitsThatAreLongOverAreNotRestored) {
    // The cursor was to wake at 102.5. Restored at 102.7 it is kept, and at 102.8 it is dropped,
    // so the tolerated delay lies between 0.2 and 0.3 seconds. The second round saves the cursor
    // that the first one kept.
    for (const auto& [late, kept] : {std::pair(0.2, 1u), {0.3, 0u}}) {
        instance.StartGraphReload(saved);
        CPulseGraphInstance_TestDomain::s_flExplicitCurTime = 102.5 + late;
        CaughtLog log;
        instance.EndGraphReload(saved);
        EXPECT_EQ(instance.GetYieldedCursors().size(), kept);
        // Empties the saved state, so that the next round starts from a null value like the first.
        saved.SetToNull();
    }
}

} // namespace
