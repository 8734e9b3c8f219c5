/*
 * Implements the test domain and one derived from it, with fake entities, a clock that can be
 * stepped by hand and cursors that carry a number. The constant tables at the top describe hooks
 * and library functions, and the CLASS entries tie them to the C++ classes by domain name. While a
 * graph runs, cells call into the instance, which keeps the entities in one list and records
 * public outputs as tracepoints. The derived instance makes its own kind of cursor, and its
 * library functions and the saving of cursors rely on that.
 */
#include "pulse/testdomains/testdomain.h"

#include "morv0/logging.h"
#include "morv0/platform.h"
#include "pulse/graphdef.h"
#include "pulse/observer.h"
#include "pulse/savedstate.h"
#include "schemalib/serialize.h"

using enum PulseValueType_t;

// --- What the domains offer -----------------------------------------------------------------------------

static constexpr PulseBoundArg_t kValue[] = {{"nValue", "", PVAL_INT}}, kParam[] = {{"nParam", "", PVAL_INT}};

// Each row gives the hook's full name, its short name, a help text, the arguments and the type of
// the result. HandleInt names no result type, as it only takes a value in.
static constexpr PulseGraphHook_t kHooks[] = {{"CPulseGraphInstance_TestDomain!Graph_HandleInt",
                                               "HandleInt",
                                               "External system providing an int for the test graph to consume",
                                               kValue},
                                              {"CPulseGraphInstance_TestDomain!Graph_GenerateInt",
                                               "GenerateInt",
                                               "External system requesting an int from the test graph",
                                               kParam,
                                               PVAL_INT},
                                              {"CPulseGraphInstance_TestDomain!Graph_GenerateVector",
                                               "GenerateVector",
                                               "External system requesting a vector from the test graph",
                                               {},
                                               PVAL_VEC3},
                                              {"CPulseGraphInstance_TestDomain!Graph_GenerateIntWithResult",
                                               "GenerateIntWithResult",
                                               "External system requesting an int from the test graph (variant)",
                                               {},
                                               PVAL_INT}};
static constexpr PulseDomainInfo_t kDomain{
    "TestDomain", "Test Domain", "A testing-only domain that doesn't correspond to any in-engine use case.", kHooks};

// GenerateIntWithResult is listed here again under the derived class: the short name is that of
// the base domain's hook, the full name differs.
static constexpr PulseGraphHook_t kDerivedHooks[] = {
    {"CPulseGraphInstance_TestDomain_Derived!Graph_HandleIntDerived", "HandleIntDerived", "Derived", kValue},
    {"CPulseGraphInstance_TestDomain_Derived!Graph_GenerateIntWithResult",
     "GenerateIntWithResult",
     "External system requesting an int from the test graph (variant)",
     {},
     PVAL_INT}};
static constexpr PulseDomainInfo_t kDerivedDomain{"TestDomain_Derived", "TestDomain_Derived", "", kDerivedHooks};

static constexpr PulseBoundFunction_t kFunctions[] = {
    Bind<&CPulseTestFuncs_DerivedDomain::SetCursorValueA, "nValue">("CPulseTestFuncs_DerivedDomain!SetCursorValueA",
                                                                    "Set the 'ValueA' number on the cursor.",
                                                                    {1, 1, 0, 0, 0}, "SetCursorValueA"),
    Bind<&CPulseTestFuncs_DerivedDomain::GetCursorValueA>("CPulseTestFuncs_DerivedDomain!GetCursorValueA",
                                                          "Get the 'ValueA' number off the cursor.", {1, 0, 0, 0, 0},
                                                          "GetCursorValueA")};
static constexpr PulseBindingList_t kLibrary{"TestDomain_Derived", kFunctions};

// The classes take their domain's name from the tables above and not from a second literal, so the
// two can't drift apart.
PULSE_INDEX_CLASS(PulseTestEHandle_t)
CLASS(CPulseGraphInstance_TestDomain, CBasePulseGraphInstance, .metadata = {{"MPulseInstanceDomainInfo", kDomain.name}},
      .copy = &CopyPulseInstance<CPulseGraphInstance_TestDomain>)
CLASS(CPulseGraphInstance_TestDomain_Derived, CPulseGraphInstance_TestDomain,
      .metadata = {{"MPulseInstanceDomainInfo", kDerivedDomain.name}, {"MPulseDomainHiddenInTool"}},
      .copy = &CopyPulseInstance<CPulseGraphInstance_TestDomain_Derived>)
CLASS(CPulseTestFuncs_DerivedDomain, void, .help = "Test functions for the derived test domain.",
      .metadata = {{"MPulseLibraryBindings", kLibrary.domain}})

void CPulseGraphInstance_TestDomain::CopyFrom(const CPulseGraphInstance_TestDomain& other) {
    // The base goes first, then the fields that the class info lists, then the entities. A handle
    // means the same entity in both instances afterwards, and entries with a graph lead to the
    // same graph object, which isn't copied.
    CBasePulseGraphInstance::CopyFrom(other);
    CopyClass(this, &other, s_classInfo);
    m_FakeEntities = other.m_FakeEntities;
}

// --- Fake entities --------------------------------------------------------------------------------------

static constexpr int kFirstHandle = 10000;

int CPulseGraphInstance_TestDomain::CreateFakeEntity(const char* className, const char* name,
                                                     CBasePulseGraphInstance* graph) {
    // A handle is the place in the list plus 10000, so the third entity has index 2 and handle
    // 10002. This holds only while entries keep their places, which is why destroying one marks it
    // and doesn't erase it.
    const int index = int(m_FakeEntities.size()), handle = index + kFirstHandle;
    m_FakeEntities.push_back({handle, name, className, false, graph});
    Msg("CreateFakeEntity( \"%s\", \"%s\" ) -> idx %d (handle %d)\n", className, name, index, handle);
    return handle;
}

void CPulseGraphInstance_TestDomain::DestroyFakeEntity(int handle) {
    // Widened first, since a graph may pass any number and subtracting from the lowest int would
    // overflow. Handle 10002 gives index 2; -1 gives -10001 and is ignored without a message.
    const int64_t index = int64_t(handle) - kFirstHandle;
    if (index < 0 || index >= std::ssize(m_FakeEntities)) return;
    m_FakeEntities[index].isDestroyed = true;
    Msg("DestroyFakeEntity( idx %d = handle %d)\n", int(index), handle);
}

// Don't keep the pointer across CreateFakeEntity, as adding an entry may move the others.
const PulseTestFakeEntity_t* CPulseGraphInstance_TestDomain::GetFakeEntity(int handle) const {
    for (const PulseTestFakeEntity_t& entity : m_FakeEntities)
        if (entity.handle == handle && !entity.isDestroyed) return &entity;
    return nullptr;
}

// Letter case is ignored, and of several entities with one name the one created first is found.
int CPulseGraphInstance_TestDomain::FindFakeEntityByName(const char* name) const {
    for (const PulseTestFakeEntity_t& entity : m_FakeEntities)
        if (K_stricmp_fast(entity.name, name) == 0) return entity.handle;
    // Below kFirstHandle, so it can't be mistaken for an entity.
    return -1;
}

// The value holds a handle as a number. Null has two meanings here: there is no such living
// entity, or it was created without a graph.
CBasePulseGraphInstance* CPulseGraphInstance_TestDomain::GetEntityGraphInstance(const KeyValues3& value) {
    const PulseTestFakeEntity_t* entity = GetFakeEntity(value.GetInt());
    return entity ? entity->graph : nullptr;
}

// --- Time and outputs -----------------------------------------------------------------------------------

double CPulseGraphInstance_TestDomain::GetCurrentTime(PulseSymbol_t* clock) const {
    *clock = MakePulseSymbol(m_bExplicitTimeStepping ? "TestClock_ExplicitStepped" : "TestClock_AutoRun");
    // The same flag picks the clock's name and the time, so the caller learns which clock the time
    // belongs to. When stepped by hand, time stands still until s_flExplicitCurTime is set anew.
    return m_bExplicitTimeStepping ? s_flExplicitCurTime : Plat_FloatTime();
}

void CPulseGraphInstance_TestDomain::OnPublicOutputFired(int output) {
    const char* name = GetDefinition()->GetPublicOutputName(output);
    // Traced before the observer is told, because an observer may reload the graph or shut it
    // down. An output named "Done" leaves "public_output::Done".
    AddTracepoint(("public_output::" + std::string(name)).c_str());
    TellObserver([&](IPulseInstanceObserver& observer) { observer.OnPublicOutput(*this, name); });
}

// --- Cursors with a number ------------------------------------------------------------------------------

std::unique_ptr<CPulseExecCursor> CPulseGraphInstance_TestDomain_Derived::CreateCursor(const CPulseExecCursor*) {
    // The cursor passed in is ignored, so a new cursor doesn't take over its number. LoadInstance
    // gets its cursors here too, and they have to be of this type for the number to be restored.
    return std::make_unique<CTestDomainDerived_Cursor>(*this);
}

bool CTestDomainDerived_Cursor::SaveYieldedCursor(CKV3TransferSaveContext& context) const {
    // Fails for a cursor that isn't waiting or whose place can't be saved. SaveInstance then
    // replaces the whole entry with null, so the number would be lost anyway.
    if (!CPulseExecCursor::SaveYieldedCursor(context)) return false;
    AddSavedMember(context, "m_nCursorValueA").SetInt(m_nCursorValueA, KV3SpecificType::Int32);
    return true;
}

bool CTestDomainDerived_Cursor::RestoreYieldedCursor(CKV3TransferLoadContext& context) {
    if (!CPulseExecCursor::RestoreYieldedCursor(context)) return false;
    // The base class pops every object that it pushes, so the current one is the cursor's own
    // table again, where the number lies beside "active_frame" and "stack".
    m_nCursorValueA = context.CurrentObject()->GetMemberInt("m_nCursorValueA");
    return true;
}

// The instance of this domain makes no other cursors.
void CPulseTestFuncs_DerivedDomain::SetCursorValueA(PulseCall_t& call, int32_t value) {
    // The number belongs to the cursor, not to the instance: two cursors waiting in one graph keep
    // separate values.
    static_cast<CTestDomainDerived_Cursor&>(call.cursor).m_nCursorValueA = value;
}
int32_t CPulseTestFuncs_DerivedDomain::GetCursorValueA(PulseCall_t& call) {
    return static_cast<CTestDomainDerived_Cursor&>(call.cursor).m_nCursorValueA;
}
