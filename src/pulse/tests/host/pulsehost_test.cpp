// A host that runs Pulse graphs with what the library tells it, and links nothing of them itself.

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "pulse/graphinterface.h"
#include "pulse/savedstate.h"
#include "schemalib/classinfo.h"
#include "shiftwell/ishiftwellsystem.h"
#include "standin/pulsesystem.h"
#include "standin/testworkspace.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

namespace {

// The hook enters chunk 0 with nParam in register 0. Instruction 0 puts "Counted" in register 1,
// binding 0 hands that to the tracepoint (cell 1), and register 0 is returned. The event enters
// chunk 1 with seconds in register 0, binding 1 waits that long in cell 2, and m_WakeResume leads
// to instruction 1, which reaches the tracepoint again. Bindings name cells by their place in
// m_Cells, so a cell put in between shifts them.
const char* const kGraph =
    R"(<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->
{
    m_DomainIdentifier = "TestDomain"
    m_Cells =
    [
        {
            _class = "CPulseCell_Inflow_GraphHook"
            m_HookName = "CPulseGraphInstance_TestDomain!Graph_GenerateInt"
            m_EntryChunk = 0
            m_RegisterMap = { m_Outparams = { nParam = 0 } }
        },
        { _class = "CPulseCell_Step_TestDomainTracepoint" },
        { _class = "CPulseCell_Inflow_Wait" m_WakeResume = { m_nDestChunk = 1 m_nInstruction = 1 } },
        { _class = "CPulseCell_Inflow_EventHandler" m_EventName = "Later" m_EntryChunk = 1 m_RegisterMap = { m_Outparams = { seconds = 0 } } },
    ]
    m_InvokeBindings =
    [
        { m_nCellIndex = 1 m_FuncName = "Run" m_RegisterMap = { m_Inparams = { pTraceString = 1 } } },
        { m_nCellIndex = 2 m_FuncName = "Wait" m_RegisterMap = { m_Inparams = { flDurationSec = 0 } } },
    ]
    m_Chunks =
    [
        {
            m_Registers = [ { m_nReg = 0 m_Type = "PVAL_INT" }, { m_nReg = 1 m_Type = "PVAL_STRING" }, ]
            m_Instructions = [ { m_nCode = "SET_REGISTER_LIT_STR" m_nReg0 = 1 m_LiteralString = "Counted" }, { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 }, { m_nCode = "RETURN_VALUE" m_nReg0 = 0 }, ]
        },
        {
            m_Registers = [ { m_nReg = 0 m_Type = "PVAL_INT" }, { m_nReg = 1 m_Type = "PVAL_STRING" }, ]
            m_Instructions = [ { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 1 }, { m_nCode = "CELL_INVOKE" m_nInvokeBindingIndex = 0 }, ]
        },
    ]
}
)";

// Finds a field by its schema name and returns a reference into the object, so that the host needs
// no declaration of the class. Nothing compares Member with the field's type: the caller has to
// name the right one.
template <class Member> Member& GetMember(const CSchemaClassInfo& info, const void* object, const char* name) {
    for (CSchemaClassFieldIterator it(&info, 2); it.IsValid(); it.Advance())
        if (!std::strcmp(it.GetField()->m_pName, name))
            return *static_cast<Member*>(it.GetFieldAddress(const_cast<void*>(object)));
    // There is no field to return a reference to, so the missing name is noted and the process
    // ends.
    ADD_FAILURE() << name;
    std::abort();
}

// A saved game has times that are left, and each session a clock of its own.
struct SavedGame final : IPulseInstanceSaveAPI, IPulseInstanceLoadAPI {
    void TransferEntityHandle(KeyValues3& stored, const KeyValues3& handle) override { stored = handle; }
    void TransferEntityHandle(KeyValues3& handle, const KeyValues3& stored, const char*) override { handle = stored; }
    // Saving and loading both come through here, and the offset's sign makes the difference: a
    // wake at 106 with the offset -103 is stored as 3, and with the offset 5 it comes back as 8.
    double ConvertTime(double time) override { return time + offset; }
    double offset = 0;
};

TEST(PulseHost, RunsAGraphAndItsClock) {
    void* library = dlopen(LIBRARY, RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(library) << dlerror();
    auto* create = reinterpret_cast<CreateInterfaceFn>(dlsym(library, "CreateInterface"));
    auto& system = *static_cast<IShiftwellSystem*>(create(SHIFTWELLSYSTEM_INTERFACE_VERSION, nullptr));
    TestWorkspace workspace{{"content/village/scripts/count.kpulse", kGraph}};
    ASSERT_TRUE(system.Connect(&StandInHost::CreateInterface));
    ISchemaSystemTypeScope& scope = *g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    {
        // The inner block ends before Disconnect, so the instance is destroyed while the library
        // is still connected.
        const CSchemaClassInfo& domain = *scope.FindClass("CPulseGraphInstance_TestDomain");
        const std::unique_ptr<IPulseGraphInstance> instance(
            static_cast<IPulseGraphInstance*>(domain.AllocateInstance()));
        ResourceBinding_t* resource = g_pResourceSystem->FindOrLoadResource("scripts/count.kpulse", "test");
        ASSERT_TRUE(resource);
        ASSERT_TRUE(instance->InitInstance(resource));

        // Which hooks does the graph have?
        std::vector<const CPulseCell_Base*> cells;
        const CSchemaClassInfo& hooks = *scope.FindClass("CPulseCell_Inflow_GraphHook");
        static_cast<IPulseGraphDef*>(resource->data)->FindCellsOfClass(hooks, cells);
        ASSERT_EQ(cells.size(), 1u);
        const auto& hook = GetMember<PulseSymbol_t>(hooks, cells[0], "m_HookName");

        KeyValues3 arguments(KV3BasicType::Table), result;
        arguments.SetMemberInt("nParam", 12);
        EXPECT_TRUE(instance->CallGraphHook(hook.m_pText, &arguments, &result));
        EXPECT_EQ(result.GetInt(), 12);
        // The instance's pointer is taken as the address that the field offsets count from. The
        // reference stays bound to the vector, so later counts need no new lookup.
        const auto& tracepoints = GetMember<CUtlVector<CUtlString>>(domain, instance.get(), "m_Tracepoints");
        ASSERT_EQ(tracepoints.Count(), 1);
        EXPECT_EQ(tracepoints[0], "Counted");

        // What waits goes on when the host says so.
        GetMember<bool>(domain, instance.get(), "m_bExplicitTimeStepping") = true;
        ASSERT_EQ(domain.m_StaticFields.size(), 1u);
        EXPECT_STREQ(domain.m_StaticFields[0].m_pName, "s_flExplicitCurTime");
        // The clock is a static of the domain's class, reached through the schema's pointer to its
        // value. Writing here moves the time for the library too.
        auto& now = *static_cast<double*>(domain.m_StaticFields[0].m_pValue);
        now = 100;
        arguments.SetMemberInt("seconds", 3);
        EXPECT_TRUE(instance->FireEvent("later", &arguments));
        auto& pulse = static_cast<StandInPulseSystem&>(*g_pPulseSystem);
        // Moves the clock before it runs what is due, and returns how many tracepoints there have
        // been in total.
        const auto runUntil = [&](double time) {
            now = time;
            pulse.RunWakes(pulse.GetSymbolTable()->AddString("TestClock_ExplicitStepped"), now);
            return tracepoints.Count();
        };
        // The wait began at 100 and lasts 3 seconds, so nothing happens at 102, and 103 itself is
        // late enough.
        EXPECT_EQ(runUntil(102), 1);
        EXPECT_EQ(runUntil(103), 2);

        EXPECT_TRUE(instance->FireEvent("later", &arguments));
        SavedGame game;
        KeyValues3 state;
        // Now is 103 and the new wait ends at 106, so the state holds the 3 seconds that are left.
        game.offset = -now;
        instance->SaveState(state, &game);
        EXPECT_EQ(runUntil(106), 3) << "it runs on";
        // The new session's clock stands at 5, so the wake is due at 8: still three tracepoints at
        // 7, and the fourth at 8.
        now = game.offset = 5;
        EXPECT_TRUE(instance->LoadState(state, &game));
        EXPECT_EQ(runUntil(7), 3);
        EXPECT_EQ(runUntil(8), 4);
    }
    system.Disconnect();
}

} // namespace
