/*
 * Tests a graph definition as data: how it is loaded, printed, searched, saved and copied. Most
 * tests share one fixture, which loads the door graph below afresh for each of them, so their
 * expected indices and names all come from that text. The last test builds a graph of its own and
 * runs it from copies of both its definition and its instance.
 */
#include "testgraph.h"

#include "pulse/cells/waits.h"
#include "schemalib/classinfo.h"

namespace {

// Gaps and dangling references are part of this graph: a cell, a chunk and a connection are null,
// one binding points at the null cell, one instruction names binding 9 of two, and another has the
// unknown code 40. Loading must accept them all. The tests below rely on the positions here, so an
// entry added in the middle shifts their expected numbers.
const char* const kDoor = R"({
    m_DomainIdentifier = "Doors"
    m_Vars = [ { m_Name = "Speed" m_Type = "PVAL_FLOAT" m_DefaultValue = 2.5 } { m_Name = "Owner" m_Type = "PVAL_EHANDLE:player" }
               { m_Name = "speed" } ]
    m_PublicOutputs = [ { m_Name = "OnOpened" m_Description = "Wide open" } ]
    m_OutputConnections = [ { m_SourceOutput = "OnOpened" m_TargetEntity = "bell" m_TargetInput = "Ring" m_Param = "2" } null ]
    m_Cells = [
        { _class = "CPulseCell_Inflow_Method" m_nEditorNodeID = 4 m_MethodName = "Open" m_EntryChunk = 0 m_bIsPublic = true
          m_RegisterMap = { m_Outparams = { speed = 0 force = 1 } } m_ReturnType = "PVAL_BOOL"
          m_Args = [ { m_Name = "speed" m_Type = "PVAL_FLOAT" } { m_Name = "force" } ] }
        null
        { _class = "CPulseCell_Inflow_EntOutputHandler" m_SourceEntity = "button" m_SourceOutput = "OnPressed" m_TargetInput = "Press" }
        { _class = "CPulseCell_Inflow_Wait" m_nEditorNodeID = 6 m_WakeResume = { m_nDestChunk = 0 m_nInstruction = 3 } } ]
    m_CallInfos = [ { m_PortName = "Call" m_nEditorNodeID = 5 m_nSrcChunk = 0 m_nSrcInstruction = 1 } ]
    m_InvokeBindings = [ { m_nCellIndex = 3 m_FuncName = "Wait" m_RegisterMap = { m_Inparams = { flDurationSec = 0 } } }
                         { m_nCellIndex = 1 m_FuncName = "Run" } ]
    m_Chunks = [ null
        { m_Registers = [ { m_nReg = 0 } ] m_InstructionEditorIDs = [ 12 ] m_Instructions = [
            { m_nCode = "SET_VAR_REG_FLOAT" m_nVar = 0 m_nReg0 = 0 }
            { m_nCode = "PULSE_CALL_SYNC" m_nChunk = 1 m_nDestInstruction = 2 m_nCallInfoIndex = 0 }
            { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 } { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 1 }
            { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 9 }
            { m_nCode = "SET_REGISTER_LIT_VEC3" m_nReg0 = 0 m_vLiteralVec3 = [ 1, 2.5, 0 ] }
            { m_nCode = "SET_REGISTER_LIT_STR" m_nReg0 = 0 m_LiteralString = "50$R" } { m_nCode = 40 } ] } ] })";

struct GraphDefTest : testing::Test {
    GraphDefTest() {
        // Cells are named by class in the text, so the classes must be known before the graph is
        // loaded.
        RegisterClasses(g_PulseClasses);
        CUtlString error;
        EXPECT_TRUE(graph.Load(FromText(kDoor), &error)) << error;
    }
    // Declared before the graph, so it is set up first and taken down last.
    TestWorkspace workspace{};
    CPulseGraphDef graph;
};

TEST_F(GraphDefTest, IsDumpedForPeople) {
    CaughtLog log;
    graph.Dump();
    // Bad references are printed and do not stop the dump: binding 9 shows as Cell-1 with no
    // binding. Only the first instruction has an editor ID, and the others show -1. The third
    // variable appears as Speed, the spelling of the first, though the graph writes it in small
    // letters. The heading counts two connections, including the null one that is not listed.
    EXPECT_EQ(log.text, R"(== PulseGraphDef ==
Domain: Doors
Parent Map: <none>
4 Cells:
  Cell0 EditorID:4 [CPulseCell_Inflow_Method]: CPulseCell_Inflow_Method 'Open' --> Chunk0:  in {} out { speed->R0, force->R1 }
  Cell1 - NULL
  Cell2 EditorID:-1 [CPulseCell_Inflow_EntOutputHandler]: CPulseCell_Inflow_EntOutputHandler 'button'.'OnPressed' --> Chunk-1:  in {} out {}
  Cell3 EditorID:6 [CPulseCell_Inflow_Wait]: Wait, Resume=JumpOrLeap( C0:I3 )
3 Vars:
  V0: 'Speed' (PVAL_FLOAT)
  V1: 'Owner' (PVAL_EHANDLE:player)
  V2: 'Speed' (PVAL_INVALID)
1 PublicOutputs:
  Output0: 'OnOpened' (Wide open)
2 OutputConnections:
  Output Connection 0: 'OnOpened' -> 'bell' : Ring( 2 )
1 CallInfos:
  CallInfo0: NodeID 5 port 'Call' called from C0:I1
2 InvokeBindings:
  Invoke0: Cell3 'Wait' in { R0->flDurationSec } out {}
  Invoke1: Cell1 'Run' in {} out {}
2 Chunks:
[ Chunk0 - 0 register(s) 0 byte(s) ]

[ Chunk1 - 1 register(s) 16 byte(s) ]
  C1:I0 {ID=12 } SetVar V0 (Speed) <- Float R0
  C1:I1 {ID=-1 } Call C1:I2 (NodeID 5 port 'Call' called from C0:I1)
  C1:I2 {ID=-1 } Invoke Cell3 [eid=6] CPulseCell_Inflow_Wait::'Wait' in { R0->flDurationSec } out {}
  C1:I3 {ID=-1 } Invoke Cell1 [eid=-1] NULL CELL::'Run' in {} out {}
  C1:I4 {ID=-1 } Invoke Cell-1 [eid=-1] NULL CELL::no binding
  C1:I5 {ID=-1 } SetReg R0 <- Vec3 ( 1, 2.5, 0 )
  C1:I6 {ID=-1 } SetReg R0 <- Str "50$R"
  C1:I7 {ID=-1 } [***INVALID INSTRUCTION 40***]

)");
}

TEST_F(GraphDefTest, TellsWhatItOffers) {
    std::vector<PulseInterfacePart_t> parts;
    graph.CollectInterfaceElements(parts);
    std::string text;
    // Each part becomes the number of its kind, its name, and an exclamation mark if it is public,
    // so a single comparison covers order, kind and visibility. The null cell, the waiting cell
    // and the null connection add nothing.
    for (const PulseInterfacePart_t& part : parts)
        text += std::to_string(part.kind) + part.name + (part.isPublic ? "! " : " ");
    EXPECT_EQ(text, "0Open! 4Press! 1OnOpened! 2Speed 2Owner 2Speed 3OnOpened! ");
    ASSERT_EQ(parts[0].arguments.size(), 2u);
    EXPECT_EQ(parts[0].arguments[0].name, "speed");
    EXPECT_EQ(parts[1].entity, "button");
    // Variables follow the two entry points and the output, which puts Speed at 3. The connection
    // comes last, at 6.
    EXPECT_EQ(parts[3].defaultValue.GetFloat(), 2.5f);
    EXPECT_EQ(parts[6].targetInput, "Ring");
}

TEST_F(GraphDefTest, FindsItsParts) {
    EXPECT_EQ(graph.FindVariableByName("SPEED"), 0); // the first of two
    EXPECT_EQ(graph.FindVariableByName("size"), -1);
    // These are the nearest indices outside the three variables. Both give an empty name and the
    // invalid type.
    for (int index : {-1, 3}) {
        EXPECT_STREQ(graph.GetVariableName(index), "");
        EXPECT_EQ(graph.GetVariableType(index).ToString(), "PVAL_INVALID");
    }
    EXPECT_EQ(graph.FindCellByEditorNodeID(6), graph.GetCell(3));
    std::vector<const CPulseCell_Base*> cells;
    graph.FindCellsOfClass(GetSchemaClassInfo(CPulseCell_BaseFlow::s_classInfo), cells);
    // The null cell is passed over, and the other three all derive from the class asked for.
    EXPECT_EQ(cells.size(), 3u);
    // The call info is found through the index in the instruction. Its own source fields say chunk
    // 0, yet it is found for chunk 1. Instruction 0 sets a variable and so has none.
    EXPECT_TRUE(graph.GetCallInfoForInstruction(1, 1));
    EXPECT_FALSE(graph.GetCallInfoForInstruction(1, 0));
    const CPulseCell_BaseYieldingInflow* cell = nullptr;
    // Instruction 2 uses binding 0, which leads to the waiting cell, and the search hands back
    // both.
    EXPECT_EQ(graph.GetYieldingInvokeForInstruction(1, 2, &cell), graph.GetInvokeBinding(0));
    EXPECT_EQ(cell, graph.GetCell(3));
}

TEST_F(GraphDefTest, KeepsItsGapsWhenItIsSaved) {
    KeyValues3 saved;
    CUtlString error;
    ASSERT_TRUE(SaveObject(graph, saved, &error)) << error;
    // Chunks and cells are referred to by index, so a null must keep its place. Without the one in
    // m_Cells, binding 0 would point past the end, as cell 3 would have become cell 2.
    EXPECT_TRUE(saved.FindMember("m_Chunks")->GetArrayElement(0)->IsNull());
    EXPECT_TRUE(saved.FindMember("m_Cells")->GetArrayElement(1)->IsNull());
    EXPECT_EQ(ToText(*saved.FindMember("m_PublicOutputs")),
              R"([ { m_Name = "OnOpened" m_Description = "Wide open" }, ])");
    CPulseGraphDef loaded;
    ASSERT_TRUE(loaded.Load(saved, &error)) << error;
    EXPECT_TRUE(ObjectsAreEqual(graph, loaded));
}

// Instances share the copy, not the original, which may go.
TEST(PulseGraphs, RunAsCopiesToo) {
    // The method returns the variable Count, so its result shows which state an instance holds.
    TestGraph<> graph(R"(m_Vars = [ { m_Name = "Count" m_Type = "PVAL_INT" } ] m_Chunks = [ {
        m_Registers = [ { m_nReg = 0 m_Type = "PVAL_INT" } ]
        m_Instructions = [ { m_nCode = "GET_VAR_REG_INT" m_nReg0 = 0 m_nVar = 0 }
                           { m_nCode = "RETURN_VALUE" m_nReg0 = 0 } ] } ])");
    const CSchemaClassInfo& definitions = GetSchemaClassInfo(CPulseGraphDef::s_classInfo);
    const std::unique_ptr<CPulseGraphDef> copy(
        static_cast<CPulseGraphDef*>(definitions.CopyInstance(&graph.definition)));
    // A copy must come out ready to run, without being loaded again.
    EXPECT_STREQ(copy->GetPrepareError(), "");
    // The instance is started again on the copied definition, so from here on nothing it runs
    // comes from the original.
    graph.resource.data = static_cast<IPulseGraphDef*>(copy.get());
    EXPECT_TRUE(graph.instance.InitInstance(&graph.resource));

    KeyValues3 five;
    five.SetInt(5);
    // The value is set before the instance is copied. It differs from what the variable starts
    // with, so a 5 from the copy can only have come across with the state.
    graph.instance.SetVariableValue(0, five);
    const int chest = graph.instance.CreateFakeEntity("prop", "chest");
    graph.instance.AddTracepoint("Made");
    const CSchemaClassInfo& instances = GetSchemaClassInfo(graph.instance.GetClassInfo());
    // Declared after the copied definition, so it is destroyed first, while the definition it runs
    // still exists.
    const std::unique_ptr<CPulseGraphInstance_TestDomain> other(
        static_cast<CPulseGraphInstance_TestDomain*>(instances.CopyInstance(&graph.instance)));
    // The original stops before the copy is called, which shows that the copy does not lean on it.
    graph.instance.Shutdown();
    KeyValues3 result;
    EXPECT_TRUE(other->InvokeMethod("Go", nullptr, &result));
    EXPECT_EQ(result.GetInt(), 5);
    // Fake entities are not among the declared fields, so a copy made from those alone would lack
    // the chest.
    ASSERT_TRUE(other->GetFakeEntity(chest));
    EXPECT_EQ(other->m_Tracepoints.size(), 1u);
    // Only the copy is left in the system: it was added when it was made, and the original left
    // when it shut down.
    EXPECT_EQ(graph.System().GetInstances().size(), 1u);
}

} // namespace
