/*
 * Binds and runs the cells that perform a single action, each through the calling instance.
 * Logging and outputs are passed straight on. A call to another graph first finds the target's
 * instance, then repacks the arguments by name, invokes the method and stores its result.
 */
#include "pulse/cells/steps.h"

#include "morv0/logging.h"
#include "pulse/instance.h"

// No parameter names are bound, because the arguments differ from cell to cell. Run looks them up
// in the table itself, and writes "retval" itself too, as it returns void.
static constexpr PulseBoundFunction_t kCallMethods[] = {
    Bind<&CPulseCell_Step_CallExternalMethod::Run>("Run", "", {1, 0, 0, 0, 0})};
static constexpr PulseBindingList_t kCall{"BaseDomain", kCallMethods};
static constexpr PulseBoundFunction_t kLogMethods[] = {Bind<&CPulseCell_Step_DebugLog::Run, "pMessage">("Run")};
static constexpr PulseBindingList_t kLog{"BaseDomain", kLogMethods};
static constexpr PulseBoundFunction_t kOutputMethods[] = {Bind<&CPulseCell_Step_PublicOutput::Run>("Run")};
static constexpr PulseBindingList_t kOutput{"BaseDomain", kOutputMethods};

CLASS(CPulseCell_Step_CallExternalMethod, CPulseCell_BaseFlow,
      .metadata = {PULSE_CELL(kCall), {"MPulseCellWithCustomDocNode"}})
CLASS(CPulseCell_Step_DebugLog, CPulseCell_BaseFlow, .metadata = {PULSE_CELL(kLog), {"MPulseCellWithCustomDocNode"}})
CLASS(CPulseCell_Step_PublicOutput, CPulseCell_BaseFlow,
      .metadata = {PULSE_CELL(kOutput), {"MPulseCellWithCustomDocNode"}})

CUtlString CPulseCell_Step_CallExternalMethod::GetDescription() const {
    return CUtlString::CreateFormatted("%s '%s'", GetClassInfo().Name(), m_MethodName.String());
}

void CPulseCell_Step_CallExternalMethod::Run(PulseCall_t& call) const {
    static const KeyValues3 missing;
    auto argument = [&](const CKV3MemberName& name) -> const KeyValues3& {
        return *call.arguments.FindMember(name, nullptr, &missing);
    };
    CBasePulseGraphInstance* target = call.instance.GetEntityGraphInstance(argument("hTarget"));
    // Leaves before "retval" is created, so the results stay as they were.
    if (!target) return Msg("PulseDebugLog: Calling external method on non-existent entity\n");
    // A new table, so that the method gets just the names in m_ExpectedArgs. One that the caller
    // didn't give is still present, with the empty default value.
    KeyValues3 arguments(KV3BasicType::Table), result;
    for (const CPulseRuntimeMethodArg& expected : m_ExpectedArgs)
        *arguments.FindOrCreateMember(expected.m_Name) = argument(expected.m_Name);
    target->InvokeMethod(m_MethodName.String(), &arguments, &result);
    *call.results.FindOrCreateMember("retval") = result;
}

void CPulseCell_Step_DebugLog::Run(PulseCall_t& call, const char* message) const { call.instance.DebugLog(message); }

void CPulseCell_Step_PublicOutput::Run(PulseCall_t& call) const { call.instance.OnPublicOutputFired(m_OutputIndex); }
