// Scripts that are saved and loaded while they wait, or whose graph is reloaded, go on like those that aren't.

#include "testgraph.h"

#include "morv0_perproject/schemainstall.h"

#include <random>

namespace {

enum class Step { Literal, GetVariable, SetVariable, JumpIf, Cycle, Wait, Call, Return };
// One line becomes one instruction. Cycles and waits also need a cell, and calls a call info. Left
// as it is, a line is a wait.
struct Line {
    Step step = Step::Wait;
    // -1 means none. Apart from calls, a line has at most one of the two, which MakeText relies
    // on.
    int reads = -1, writes = -1; // registers
    int number = 0;              // the literal, the variable, or the method's chunk
    std::vector<int> ways = {};  // places in the same chunk where it leads
    int node = 0;                // of the editor: waits and calls may share one, to which several wires lead
};
using Script = std::vector<std::vector<Line>>; // chunk 0 is "Go", and calls the others

constexpr int kVariables = 4, kAdded = 40; // the register of an added node

// Loops always wait, so that none runs for ever.
Script MakeScript(unsigned seed) {
    // The standard fixes the sequence of this generator, so the seed in a failure message gives
    // the same script anywhere.
    std::minstd_rand random(seed);
    auto pick = [&](int count) { return int(random() % unsigned(count)); };
    Script script(3);
    // Nodes count from 11, clear of the methods' 2 and 3 and of the added node's 5. Calls that
    // share a node use 1000.
    int node = 10;
    for (std::vector<Line>& chunk : script) {
        const int length = 6 + pick(14);
        int registers = 2; // the first ones are how long to wait, and a number: of methods, the arguments
        // "Go" is given only x, so it sets the number itself. The methods get both as arguments.
        if (&chunk == &script[0]) chunk.push_back({.step = Step::Literal, .writes = 1});
        // Leaves out register 0, which holds the seconds to wait.
        auto known = [&] { return 1 + pick(registers - 1); };
        while (int(chunk.size()) < length) {
            // `ahead` lies between the next line and `length`, where the Return will stand. With
            // length 6 and here 5 it is 6, so no way leads out of the chunk.
            const int here = int(chunk.size()), ahead = here + 1 + pick(length - here);
            Line line{.number = pick(kVariables), .node = ++node};
            const int kind = pick(9);
            if (kind == 0) line.step = Step::Literal, line.writes = registers++;
            if (kind == 1) line.step = Step::GetVariable, line.writes = registers++;
            if (kind == 2 || kind == 3) line.step = Step::SetVariable, line.reads = known();
            if (kind == 4) line.step = Step::JumpIf, line.reads = known(), line.ways = {ahead};
            // Jumps and cycles lead forward only. Going back is left to waits.
            if (kind == 5) line.step = Step::Cycle, line.ways = {ahead, here + 1};
            // One wait in three leads back to a line from 0 up to itself. As nothing else goes
            // back, a loop can't close without a wait in it.
            if (kind >= 6) line.ways = {pick(3) ? here + 1 : pick(here + 1)}; // waits
            // Calls are made in chunk 0 only, so methods never call one another. The braces are
            // evaluated from left to right: the argument is picked before the register for the
            // result is counted, and can't be that register.
            if (kind == 8 && &chunk == &script[0])
                line = {Step::Call, known(), registers++, 1 + pick(2), {}, pick(2) ? 1000 : node};
            chunk.push_back(line);
        }
        // Some wait at the same node, which leads to one place.
        std::vector<Line*> waits;
        // These pointers are used up before the push_back below, which may move the lines.
        for (Line& line : chunk)
            if (line.step == Step::Wait) waits.push_back(&line);
        // A node becomes one cell with one place to wake at, so a wait that takes over the node
        // must take over its way too.
        for (size_t i = 1; i < waits.size(); ++i)
            if (pick(3) == 0) waits[i]->node = waits[0]->node, waits[i]->ways = waits[0]->ways;
        chunk.push_back({.step = Step::Return, .reads = known()});
    }
    return script;
}

// With `added`, each chunk has a node more in its middle, whose value matters up to the end.
std::string MakeText(const Script& script, bool added) {
    std::string cells, bindings, calls, chunks;
    // Cell 0 is the method "Go", which GraphText brings along, so the cells made here count from
    // 1.
    int cellCount = 1, bindingCount = 0, callCount = 0;
    auto number = [](int value) { return std::to_string(value); };
    for (int c = 0; c < int(script.size()); ++c) {
        const std::vector<Line>& lines = script[c];
        const int middle = int(lines.size()) / 2;
        auto place = [&](int line) { return line + (added && line >= middle); };
        struct Register {
            int written = -1, lastRead = -1;
            const char* name = "value";
        };
        std::vector<Register> registers{{.name = "x"}, {.name = "y"}};
        std::string ids, code;
        // The node is c + 1, which a call names as its m_CallMethodID.
        if (c) {
            cells += "{ _class = \"CPulseCell_Inflow_Method\" m_MethodName = \"M" + number(c) +
                     "\" m_EntryChunk = " + number(c) + " m_nEditorNodeID = " + number(c + 1) +
                     " m_RegisterMap = { m_Outparams = { x = 0 y = 1 } } } ";
            ++cellCount;
        }
        // From the node to its cell. The map is made anew for each chunk, because two methods may
        // use the same node and each must wake in its own chunk.
        std::map<int, int> waitCells;
        for (int i = 0; i < int(lines.size()); ++i) {
            const Line& line = lines[i];
            // Written before line `middle`, which place() has moved by one. A jump to that line
            // therefore skips the added instruction, and a cursor that falls through from the line
            // before runs it.
            if (added && i == middle)
                ids += "5, ", code += "{ m_nCode = \"SET_REGISTER_LIT_INT\" m_nReg0 = " + number(kAdded) + " } ";
            if (line.writes >= int(registers.size())) registers.resize(line.writes + 1);
            // Lines come in order, so the last one to write or read a register is the one that
            // remains.
            if (line.writes >= 0) registers[line.writes].written = place(i);
            if (line.reads >= 0) registers[line.reads].lastRead = place(i);
            // Waits take their seconds from register 0 and calls pass it on as x, though the line
            // itself doesn't say so.
            if (line.step == Step::Wait || line.step == Step::Call) registers[0].lastRead = place(i);
            const std::string source = " m_nSrcChunk = " + number(c) + " m_nSrcInstruction = " + number(place(i));
            auto target = [&](int to) {
                return "{ m_nDestChunk = " + number(c) + " m_nInstruction = " + number(place(to)) + " } ";
            };
            // Adds the binding and the instruction that names it in one go, so that the index is
            // the count before the binding.
            auto invoke = [&](int cell, const char* function, const char* inputs) {
                bindings += "{ m_nCellIndex = " + number(cell) + " m_FuncName = \"" + function +
                            "\" m_RegisterMap = { m_Inparams = { " + inputs + " } }" + source + " } ";
                code += "{ m_nCode = \"CELL_INVOKE\" m_nInvokeBindingIndex = " + number(bindingCount++) + " } ";
            };
            auto simple = [&](const char* name, const std::string& operands) {
                // Reads or writes is -1 here, so the larger one is the register.
                code += std::string("{ m_nCode = \"") + name +
                        "\" m_nReg0 = " + number(std::max(line.reads, line.writes)) + operands + " } ";
            };
            ids += number(line.node) + ", ";
            switch (line.step) {
            // Takes the line's own number and not its moved place, so that both texts of a script
            // compute the same values.
            case Step::Literal: simple("SET_REGISTER_LIT_INT", " m_nLiteralInt = " + number(10 + i)); break;
            case Step::GetVariable: simple("GET_VAR_REG_INT", " m_nVar = " + number(line.number)); break;
            case Step::SetVariable: simple("SET_VAR_REG_INT", " m_nVar = " + number(line.number)); break;
            case Step::JumpIf: simple("JUMP_COND", " m_nDestInstruction = " + number(place(line.ways[0]))); break;
            case Step::Return: simple("RETURN_VALUE", ""); break;
            case Step::Cycle:
                cells += "{ _class = \"CPulseCell_Outflow_CycleOrdered\" m_nEditorNodeID = " + number(line.node) +
                         " m_Outputs = [ " + target(line.ways[0]) + target(line.ways[1]) + "] } ";
                invoke(cellCount++, "Run", "");
                break;
            case Step::Wait:
                // The first wait at a node makes the cell, and later ones only add a binding to
                // it.
                if (!waitCells.contains(line.node)) {
                    cells += "{ _class = \"CPulseCell_Inflow_Wait\" m_nEditorNodeID = " + number(line.node) +
                             " m_WakeResume = " + target(line.ways[0]) + "} ";
                    waitCells[line.node] = cellCount++;
                }
                invoke(waitCells[line.node], "Wait", "flDurationSec = 0");
                break;
            case Step::Call:
                if (line.writes >= 0) registers[line.writes].name = "retval";
                // The argument y is the register that the line reads, and the result goes to the
                // one it writes, or to -1.
                calls += "{ m_PortName = \"Call\" m_nEditorNodeID = " + number(line.node) +
                         " m_CallMethodID = " + number(line.number + 1) +
                         " m_RegisterMap = { m_Inparams = { x = 0 y = " + number(line.reads) +
                         " } m_Outparams = { retval = " + number(line.writes) + " } }" + source + " } ";
                code += "{ m_nCode = \"PULSE_CALL_SYNC\" m_nDestInstruction = 0 m_nChunk = " + number(line.number) +
                        " m_nCallInfoIndex = " + number(callCount++) + " } ";
            }
        }
        if (added) {
            // Must not cut off registers that are in use: a chunk of MakeScript has at most 19
            // lines before its Return, and with the two first registers that stays well below 40.
            registers.resize(kAdded + 1);
            // With the added instruction, the last one has the index lines.size(), so the register
            // counts as needed up to there.
            registers[kAdded] = {.written = middle, .lastRead = int(lines.size())};
        }
        chunks += "{ m_InstructionEditorIDs = [ " + ids + "] m_Instructions = [ " + code + "] m_Registers = [ ";
        for (size_t r = 0; r < registers.size(); ++r)
            chunks += "{ m_nReg = " + number(int(r)) + " m_Type = " + (r ? "\"PVAL_INT\"" : "\"PVAL_FLOAT\"") +
                      " m_OriginName = \"" + registers[r].name +
                      "\" m_nWrittenByInstruction = " + number(registers[r].written) +
                      " m_nLastReadByInstruction = " + number(registers[r].lastRead) + " } ";
        chunks += "] } ";
    }
    std::string variables;
    // The defaults are 0 to 3, so a script that has set nothing shows "0123".
    for (int i = 0; i < kVariables; ++i)
        variables += "{ m_Name = \"v" + number(i) + "\" m_Type = \"PVAL_INT\" m_DefaultValue = " + number(i) + " } ";
    return GraphText("m_Chunks = [ " + chunks + "] m_InvokeBindings = [ " + bindings + "] m_CallInfos = [ " + calls +
                         "] m_Vars = [ " + variables + "]",
                     cells);
}

enum class Interruption { None, Saved, Reloaded };

struct SavedScripts : testing::Test {
    SavedScripts() {
        const SchemaLibrary library[] = {{"pulse_runtime_lib", &g_PulseClasses}};
        RegisterAllSchemaData(*g_pSchemaSystem, library);
        // The file in the workspace holds an empty graph. Load then points the resource to one of
        // the graphs below.
        resource = g_pResourceSystem->FindOrLoadResource("scripts/script.kpulse", "test");
        loaded = resource;
        instance.m_bExplicitTimeStepping = true;
    }
    // The last call decides what the resource leads to, and Start runs that one.
    void Load(const std::string& text, int graph = 0) {
        CUtlString error;
        EXPECT_TRUE(graphs[graph].Load(FromText(text), &error)) << error;
        EXPECT_STREQ(graphs[graph].GetPrepareError(), "");
        resource->data = static_cast<IPulseGraphDef*>(&graphs[graph]);
    }
    void Start(const char* arguments) {
        // The clock is a static and keeps its time from the run before, so it is set back before
        // the script starts.
        CPulseGraphInstance_TestDomain::s_flExplicitCurTime = 0;
        EXPECT_TRUE(instance.InitInstance(resource));
        const KeyValues3 table = FromText(arguments);
        EXPECT_TRUE(instance.InvokeMethod("Go", &table));
    }
    // What the variables are a second later.
    std::string Step() {
        // A step is one second, as long as the waits of a script that was started with x = 1.0. A
        // cursor that waits before the step is therefore due in it.
        const double now = ++CPulseGraphInstance_TestDomain::s_flExplicitCurTime;
        static_cast<StandInPulseSystem*>(g_pPulseSystem)->RunWakes(MakePulseSymbol("TestClock_ExplicitStepped"), now);
        std::string values;
        for (int i = 0; i < instance.GetDefinition()->m_Vars.Count(); ++i) {
            KeyValues3 value;
            instance.GetVariableValue(i, value);
            // The values are joined without a gap: "111023" is 11, 10, 2 and 3.
            values += std::to_string(value.GetInt());
        }
        return values;
    }
    std::string Run(const Script& script, Interruption interruption) {
        // The graph with the added nodes is loaded first, so that the script starts in the plain
        // one.
        Load(MakeText(script, true), 1);
        Load(MakeText(script, false), 0);
        Start("{ x = 1.0 }");
        std::string history;
        // Ends when no cursor waits any more, or after 40 seconds, as a script may loop for good.
        for (int time = 0; time < 40 && !instance.GetYieldedCursors().empty(); ++time) {
            KeyValues3 state;
            if (interruption == Interruption::Saved) {
                instance.SaveState(state);
                EXPECT_TRUE(instance.LoadState(state));
            } else if (interruption == Interruption::Reloaded) {
                // The state is taken while the old graph is still in place. The new one must be
                // there before EndGraphReload looks up where the cursors go on.
                instance.StartGraphReload(state);
                // Even times take the graph with the added nodes and odd ones the plain one, so
                // nodes both come and go under a waiting cursor.
                resource->data = static_cast<IPulseGraphDef*>(&graphs[time % 2 == 0]);
                instance.EndGraphReload(state);
            }
            history += Step() + " ";
        }
        return history;
    }

    TestWorkspace workspace{{"content/village/scripts/script.kpulse",
                             "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                             "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n" +
                                 GraphText("m_Chunks = [ {} ]")}};
    // Members are destroyed from the last to the first: the instance goes before the handle and
    // before the graphs that it runs.
    CPulseGraphDef graphs[2];
    ResourceBinding_t* resource;
    CResourceHandle loaded; // so that it stays
    CPulseGraphInstance_TestDomain instance;
};

// The run without interruption says what is right, so the scripts need no expected values of their
// own. The first difference ends the test and prints the plain text of its graph.
TEST_F(SavedScripts, GoOnAsIfNothingHadHappened) {
    for (int seed = 1; seed <= 200; ++seed) {
        const Script script = MakeScript(seed);
        const std::string expected = Run(script, Interruption::None);
        for (const Interruption interruption : {Interruption::Saved, Interruption::Reloaded})
            ASSERT_EQ(Run(script, interruption), expected) << "script " << seed << ": " << MakeText(script, false);
    }
}

TEST_F(SavedScripts, KeepWhatALoopReadsAgain) {
    const Script blinks{{{.step = Step::Literal, .writes = 1},
                         {.step = Step::SetVariable, .reads = 1},
                         {.ways = {3}, .node = 11},
                         {.step = Step::Literal, .writes = 2},
                         {.step = Step::SetVariable, .reads = 2},
                         {.ways = {1}, .node = 12}}};
    EXPECT_EQ(Run(blinks, Interruption::Saved).substr(0, 24), "13123 10123 13123 10123 ");
}

// The method at node 30 is called behind two wires. The added node is on the second one.
TEST_F(SavedScripts, KeepTheirWireWhenItGetsANode) {
    // With 8 lines the added node stands right before the second call. After one second the first
    // call waits, after two v0 is 10 and the second call waits, and after three v1 is 10 as well.
    // The second call is under way when the graph with the added node comes in, and it must go on
    // behind that call, not behind the first one with the same node.
    const Script calls{{{.step = Step::Literal, .writes = 1},
                        {.ways = {2}, .node = 32},
                        {.step = Step::Call, .reads = 1, .number = 1, .node = 30},
                        {.step = Step::SetVariable, .reads = 1, .number = 0},
                        {.step = Step::Call, .reads = 1, .number = 1, .node = 30},
                        {.step = Step::SetVariable, .reads = 1, .number = 1},
                        {.ways = {7}, .node = 31},
                        {.step = Step::Return, .reads = 1}},
                       {{.ways = {1}, .node = 20}, {.step = Step::Return, .reads = 1}}};
    EXPECT_EQ(Run(calls, Interruption::None), "0123 10123 101023 101023 ");
    EXPECT_EQ(Run(calls, Interruption::Reloaded), "0123 10123 101023 101023 ");
}

// Both methods wait at the node 20. States once didn't say where the cursor came from.
TEST_F(SavedScripts, FindTheWireByWhatWasSaved) {
    // "Go" calls the second method, which sets v1 to 10 and register 2 to 11 and then waits. The
    // first method has no register 2 at its wait, which tells the two apart.
    const Script waits{
        {{.step = Step::Literal, .writes = 1}, {.step = Step::Call, .reads = 1, .writes = 2, .number = 2, .node = 30}},
        {{.ways = {1}, .node = 20}, {.step = Step::Return, .reads = 1}},
        {{.step = Step::SetVariable, .reads = 1, .number = 1},
         {.step = Step::Literal, .writes = 2},
         {.ways = {3}, .node = 20},
         {.step = Step::SetVariable, .reads = 2}}};
    Load(MakeText(waits, false));
    Start("{ x = 1.0 }");
    KeyValues3 state;
    instance.SaveState(state);
    const std::string text = ToText(state);
    // Taking the entry out of the text leaves a state that doesn't name the call. The rest must be
    // enough to find the method.
    EXPECT_TRUE(instance.LoadState(FromText(ReplaceText(text, "invocation = 1", "")))) << text;
    // Back in the second method, v0 becomes 11. In the first one it would have stayed 0, which
    // gives "01023".
    EXPECT_EQ(Step(), "111023");
}

} // namespace
