/*
 * Lets graphs of the test domain leave traces and work with fake entities. The functions here hold
 * almost no logic: they pass the call on to the instance that runs it, which owns the entities and
 * takes the tracepoints. TEST_METHODS binds them to names such as "Run" or "Eval" in small tables,
 * and the CLASS entries then attach one table to each cell class.
 */
#include "pulse/testdomains/testcells.h"

// --- What they do ---------------------------------------------------------------------------------------

// Cells of this domain only run in its instances.
static CPulseGraphInstance_TestDomain& Domain(PulseCall_t& call) {
    // The cast isn't checked at run time, so the tables below must stay with cells that only a
    // test domain instance can run.
    return static_cast<CPulseGraphInstance_TestDomain&>(call.instance);
}

static void AddTracepoint(PulseCall_t& call, const char* text) { Domain(call).AddTracepoint(text); }

// The texts change places on the way: graphs give the name first, CreateFakeEntity takes the class
// first.
static PulseEntityHandle_t CreateEntity(PulseCall_t& call, const char* name, const char* className) {
    return {Domain(call).CreateFakeEntity(className, name)};
}
static void DestroyEntity(PulseCall_t& call, PulseEntityHandle_t entity) {
    Domain(call).DestroyFakeEntity(entity.value);
}
static CUtlString GetEntityName(PulseCall_t& call, PulseEntityHandle_t handle) {
    // Null for a handle that was never given out, such as the -1 of a failed search, or whose
    // entity is destroyed. The name is then empty.
    const PulseTestFakeEntity_t* entity = Domain(call).GetFakeEntity(handle.value);
    return entity ? entity->name : CUtlString();
}
static PulseEntityHandle_t FindEntity(PulseCall_t& call, const char* name) {
    return {Domain(call).FindFakeEntityByName(name)};
}

void CPulseCell_Step_TestDomainEntFire::Run(PulseCall_t& call, PulseEntityHandle_t target,
                                            const char* parameter) const {
    // The trace is the whole effect, and the target isn't looked up, so its number is printed even
    // if no such entity exists. Handle 10000, input "Open" and parameter "1" give
    // "EntFire,10000,Open,1".
    AddTracepoint(call,
                  CUtlString::CreateFormatted("EntFire,%d,%s,%s", target.value, m_Input.c_str(), parameter).c_str());
}

// --- Their classes --------------------------------------------------------------------------------------

#define TEST_METHODS(name, ...)                                                                                        \
    static constexpr PulseBoundFunction_t name##Methods[] = {__VA_ARGS__};                                             \
    static constexpr PulseBindingList_t name{"TestDomain", name##Methods};

// The names given to Bind stand for the parameters after PulseCall_t, in their order, so both must
// change together.
TEST_METHODS(kTracepoint, Bind<&AddTracepoint, "pTraceString">("Run"))
TEST_METHODS(kCreate, Bind<&CreateEntity, "pName", "pClass">("Run"))
TEST_METHODS(kDestroy, Bind<&DestroyEntity, "hEntity">("Run"))
TEST_METHODS(kEntFire, Bind<&CPulseCell_Step_TestDomainEntFire::Run, "hTarget", "pParam">("Run"))
TEST_METHODS(kGetName, Bind<&GetEntityName, "hEntity">("Eval"))
TEST_METHODS(kFind, Bind<&FindEntity, "pName">("Eval"))
TEST_METHODS(kInflows, Bind<&AddTracepoint, "pTraceString">("InflowA"), Bind<&AddTracepoint, "pTraceString">("InflowB"))
TEST_METHODS(kInflowsWithDefault, Bind<&AddTracepoint, "pTraceString">("InflowA", "", {0, 0, 1, 0, 0}),
             Bind<&AddTracepoint, "pTraceString">("InflowB"))
static constexpr PulseBindingList_t kNone{"TestDomain", {}};

// CPulseCell_Test_NoInflow gets a list without functions. Both inflows of the last two cells run
// AddTracepoint, so only the traced text can show which one was entered.
CLASS(CPulseCell_Step_TestDomainTracepoint, CPulseCell_BaseFlow, .label = "Tracepoint",
      .metadata = {PULSE_CELL(kTracepoint)})
CLASS(CPulseCell_Step_TestDomainCreateFakeEntity, CPulseCell_BaseFlow, .label = "Spawn Fake Entity",
      .metadata = {PULSE_CELL(kCreate)})
CLASS(CPulseCell_Step_TestDomainDestroyFakeEntity, CPulseCell_BaseFlow, .label = "Destroy Fake Entity",
      .metadata = {PULSE_CELL(kDestroy)})
CLASS(CPulseCell_Step_TestDomainEntFire, CPulseCell_BaseFlow, .label = "Fake Ent-Fire",
      .metadata = {PULSE_CELL(kEntFire), {"MPulseEditorHeaderText", "Fire input {m_Input}"}})
CLASS(CPulseCell_Val_TestDomainGetEntityName, CPulseCell_BaseValue, .label = "Get Fake Entity Name",
      .metadata = {PULSE_CELL(kGetName)})
CLASS(CPulseCell_Val_TestDomainFindEntityByName, CPulseCell_BaseValue, .label = "Find Fake Entity",
      .metadata = {PULSE_CELL(kFind)})
CLASS(CPulseCell_Test_NoInflow, CPulseCell_BaseFlow, .metadata = {PULSE_CELL(kNone)})
CLASS(CPulseCell_Test_MultiInflow_WithDefault, CPulseCell_BaseFlow, .metadata = {PULSE_CELL(kInflowsWithDefault)})
CLASS(CPulseCell_Test_MultiInflow_NoDefault, CPulseCell_BaseFlow, .metadata = {PULSE_CELL(kInflows)})
