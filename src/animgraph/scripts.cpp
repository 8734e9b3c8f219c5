#include "animgraph/scripts.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"
#include "mathlib/extended/compiler.h"

ENUM_ROWS(AnimScriptType, ANIM_SCRIPT_TYPES)
CLASS(ScriptInfo_t, void)
CLASS(CAnimScriptManager, void)

// --- Functions ------------------------------------------------------------------------------------------

namespace {

struct ScriptCall {
    CAnimUpdateContext& context;
    IAnimStateQueries* machine;
};

// Calls are never constant, so there always is a context.
ScriptCall& CallOf(CGenericExprEvalContext* context) { return *static_cast<ScriptCall*>(context->m_pUserData); }

float IsTagActive(CGenericExprEvalContext* context, const float* arguments, int) {
    CAnimUpdateContext& graph = CallOf(context).context;
    const CAnimTagManagerUpdater* tags = graph.GetGraph().m_pTagManagerUpdater.Get();
    const bool isIndex = arguments[0] >= 0 && arguments[0] < 1e6f;
    return tags && isIndex && tags->GetPreviousStatus(graph, int(arguments[0])).m_eState != TagState::Off;
}

// A question to the state machine whose script runs; 0 for other scripts.
template <float (*Ask)(IAnimStateQueries& machine, const float* arguments)>
float AskMachine(CGenericExprEvalContext* context, const float* arguments, int) {
    IAnimStateQueries* machine = CallOf(context).machine;
    return machine ? Ask(*machine, arguments) : 0;
}

constexpr struct {
    const char* name;
    int argumentCount;
    GenericExprFunc_t function;
} kFunctions[] = {
    {"IsTagActive", 1, &IsTagActive},
    {"GetTimeInState", 0, &AskMachine<[](IAnimStateQueries& m, const float*) { return m.GetTimeInState(); }>},
    {"GetTimeTillFinished", 0, &AskMachine<[](IAnimStateQueries& m, const float*) { return m.GetTimeTillFinished(); }>},
    {"GetCycle", 0, &AskMachine<[](IAnimStateQueries& m, const float*) { return m.GetCycle(); }>},
    {"GetStateWeight",
     1,
     &AskMachine<[](IAnimStateQueries& m, const float* a) { return m.GetStateWeight(int(a[0])); }>},
    {"GetTotalTranslation_SourceState",
     0,
     &AskMachine<[](IAnimStateQueries& m, const float*) { return m.GetTotalTranslation(false); }>},
    {"GetTotalTranslation_TargetState",
     0,
     &AskMachine<[](IAnimStateQueries& m, const float*) { return m.GetTotalTranslation(true); }>},
};

struct VariableType {
    uint8_t type, components;
};
constexpr VariableType kVariableTypes[kAnimParamTypeCount] = {{},
                                                              {EXPR_TYPE_BOOL, 1},
                                                              {EXPR_TYPE_UINT8, 1},
                                                              {EXPR_TYPE_INT32, 1},
                                                              {EXPR_TYPE_FLOAT, 1},
                                                              {EXPR_TYPE_FLOAT, 3},
                                                              {EXPR_TYPE_FLOAT, 4},
                                                              {}};

} // namespace

// --- Compiling ------------------------------------------------------------------------------------------

void CAnimScriptManager::Compile(const CAnimUpdateSharedData& graph, IErrorListener& errors) {
    m_Symbols = {};
    m_Symbols.InitBuiltins();
    uint16_t index;
    for (const auto& function : kFunctions)
        m_Symbols.AddFunction(&index, function.name, function.argumentCount, false, function.function);
    if (const CAnimParameterManagerUpdater* parameters = graph.m_pParamListUpdater.Get())
        for (const CSmartPtr<CAnimParameterBase>& parameter : parameters->m_parameters) {
            if (!parameter) continue;
            const VariableType type = kVariableTypes[int(parameter->GetType())];
            m_Symbols.AddVariable(&index, parameter->GetLookupName(), type.type, type.components, 0);
            if (auto* options = dynamic_cast<const CEnumAnimParameter*>(parameter.Get()))
                for (int i = 0; i < options->m_enumOptions.Count(); ++i)
                    m_Symbols.AddConstant(options->GetOptionIdentifier(i), float(i));
        }
    if (const CAnimTagManagerUpdater* tags = graph.m_pTagManagerUpdater.Get())
        for (int i = 0; i < tags->GetCount(); ++i)
            if (const CAnimTagBase* tag = tags->GetTag(i)) m_Symbols.AddConstant(tag->GetIdentifier(), float(i));

    m_Programs.assign(m_scriptInfo.size(), {});
    for (size_t i = 0; i < m_Programs.size(); ++i) {
        CBufferString error;
        if (m_scriptInfo[i].m_code.IsEmpty()) continue;
        if (!CGenericExprCompiler().Compile(m_scriptInfo[i].m_code.Get(), &m_Symbols, &m_Programs[i], &error))
            errors.ReportFormattedError("Script %d can't be compiled: %s", int(i), error.Get());
    }
}

const CGenericExprProgram* CAnimScriptManager::GetProgram(AnimScriptHandle script) const {
    return script.m_id < m_Programs.size() && !m_Programs[script.m_id].m_Code.empty() ? &m_Programs[script.m_id]
                                                                                      : nullptr;
}

// --- Running --------------------------------------------------------------------------------------------

CAnimScriptRunner::CAnimScriptRunner(CAnimUpdateContext& context)
    : m_Context(context), m_pManager(context.GetGraph().m_scriptManager.Get()) {
    if (!m_pManager || m_pManager->m_scriptInfo.IsEmpty()) return;
    const CGenericExprSymbolTable& symbols = m_pManager->GetSymbols();
    m_pEvaluator = std::make_unique<CGenericExprEvalContext>(&symbols);
    const CAnimParameterManagerUpdater* parameters = context.GetGraph().m_pParamListUpdater.Get();
    for (int i = 0; parameters && i < parameters->GetCount(); ++i) {
        const CAnimParameterBase* parameter = parameters->GetParameter(i);
        const GenericExprVariable_t* variable =
            parameter ? symbols.FindVariable(CUtlStringToken(std::string_view(parameter->GetLookupName())).m_nHashCode)
                      : nullptr;
        void* value = parameters->GetValueAddress(context, parameters->GetHandle(i));
        if (variable && value && !m_pEvaluator->m_VariablePointers[variable->m_nIndex])
            m_pEvaluator->m_VariablePointers[variable->m_nIndex] = value;
    }
}

float CAnimScriptRunner::Evaluate(AnimScriptHandle script, IAnimStateQueries* machine) {
    const CGenericExprProgram* program = m_pEvaluator ? m_pManager->GetProgram(script) : nullptr;
    if (!program) return 0;
    ScriptCall call{m_Context, machine};
    m_pEvaluator->m_pUserData = &call;
    float result = 0;
    const bool succeeded = m_pEvaluator->Execute(program, &result);
    m_pEvaluator->m_pUserData = nullptr;
    for (CAnimParamHandle modified : m_pManager->m_scriptInfo[script.m_id].m_paramsModified)
        m_Context.GetGraph().m_pParamListUpdater->MarkChanged(m_Context, modified);
    return succeeded ? result : 0;
}
