/*
 * Compiles the scripts of a graph and runs them for a character. The compiler gives parameters
 * plain variable names, rewrites the text with them and with the numbers of tags and options, and
 * hands it to the expression compiler. The manager keeps the programs, symbols and variable
 * indices; a runner points the variables at the parameter values of its context, so scripts read
 * and write them in place. The manager's Compile has to come before a runner is made, since the
 * runner looks up the variable of each parameter by its number.
 */
#include "animgraph/scripts.h"

#include "animgraph/graph.h"
#include "animgraph/updatecontext.h"
#include "genericexpr/compiler.h"
#include "morv0/text.h"

ENUM_ROWS(AnimScriptType, ANIM_SCRIPT_TYPES)
CLASS(ScriptInfo_t, void)
CLASS(CAnimScriptManager, void)

// --- Functions ------------------------------------------------------------------------------------------

namespace {

// What m_pUserData points to while Evaluate executes a program; machine is null for scripts that
// run without one.
struct ScriptCall {
    CAnimUpdateContext& context;
    IAnimStateQueries* machine;
};

// Calls are never constant, so there always is a context.
ScriptCall& CallOf(CGenericExprEvalContext* context) { return *static_cast<ScriptCall*>(context->m_pUserData); }

float IsTagActive(CGenericExprEvalContext* context, const float* arguments, int) {
    CAnimUpdateContext& graph = CallOf(context).context;
    const CAnimTagManagerUpdater* tags = graph.GetGraph().m_pTagManagerUpdater.Get();
    // The range is tested before the cast, as converting a float that doesn't fit an int is
    // undefined. NaN fails the test too and gives 0.
    const bool isIndex = arguments[0] >= 0 && arguments[0] < 1e6f;
    return tags && isIndex && tags->GetPreviousStatus(graph, int(arguments[0])).m_eState != TagState::Off;
}

// A question to the state machine whose script runs; 0 for other scripts.
template <float (*Ask)(IAnimStateQueries& machine, const float* arguments)>
float AskMachine(CGenericExprEvalContext* context, const float* arguments, int) {
    IAnimStateQueries* machine = CallOf(context).machine;
    return machine ? Ask(*machine, arguments) : 0;
}

constexpr char kTargetTranslation[] = "GetTotalTranslation_TargetState";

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
     &AskMachine<[](IAnimStateQueries& m, const float*) { return m.GetTotalTranslation(-1); }>},
    // In the text of scripts it has no argument: see Translate.
    {kTargetTranslation,
     1,
     &AskMachine<[](IAnimStateQueries& m, const float* a) { return m.GetTotalTranslation(int(a[0])); }>},
};

struct VariableType {
    uint8_t type, components;
};
// Indexed by the number of the parameter's type, so the rows have to follow the order of that
// enumeration. Types with an empty row have no components.
constexpr VariableType kVariableTypes[kAnimParamTypeCount] = {{},
                                                              {EXPR_TYPE_BOOL, 1},
                                                              {EXPR_TYPE_UINT8, 1},
                                                              {EXPR_TYPE_INT32, 1},
                                                              {EXPR_TYPE_FLOAT, 1},
                                                              {EXPR_TYPE_FLOAT, 3},
                                                              {EXPR_TYPE_FLOAT, 4},
                                                              {}};

} // namespace

static void AddFunctions(CGenericExprSymbolTable& symbols) {
    symbols.InitBuiltins();
    uint16_t index;
    for (const auto& function : kFunctions)
        symbols.AddFunction(&index, function.name, function.argumentCount, false, function.function);
}

// --- Names ----------------------------------------------------------------------------------------------

// Names may occur twice. With the id behind it, "Speed#5" is there once.
static std::string AddID(const std::string& name, AnimID id) { return name + "#" + std::to_string(id.m_id); }

void CAnimScriptNames::Add(const CAnimParameterBase& parameter, int number) {
    const std::string name = LowerText(parameter.GetLookupName());
    // Two keys lead to the same parameter. Of two called Speed with the ids 5 and 9, speed means
    // the first, and speed#9 still reaches the second.
    for (const std::string& text : {name, AddID(name, parameter.m_id)})
        m_Names.try_emplace(text, Place_t{0, 0, number, -1, -1});
    // An option keeps the number of its parameter as well, so whoever reads a place has to look at
    // option before parameter.
    if (auto* options = dynamic_cast<const CEnumAnimParameter*>(&parameter))
        for (int i = 0; i < options->m_enumOptions.Count(); ++i)
            m_Names.try_emplace(LowerText(options->GetOptionIdentifier(i)), Place_t{0, 0, number, -1, i});
}
void CAnimScriptNames::Add(const CAnimTagBase& tag, int number) {
    const std::string name = LowerText(tag.GetIdentifier());
    for (const std::string& text : {name, AddID(name, tag.m_tagID)})
        m_Names.try_emplace(text, Place_t{0, 0, -1, number, -1});
}

static bool IsDigit(char c) { return c >= '0' && c <= '9'; }
// All that names keep (ReduceIdentifierText). A full stop also stands before a component.
static bool IsNameChar(char c) {
    // A character with two cases is a letter. Bytes from 128 up belong to multibyte characters in
    // UTF-8, so such names stay whole.
    return IsDigit(c) || LowerChar(c) != UpperChar(c) || uint8_t(c) >= 128 ||
           std::string_view("_#$.@\\`~").find(c) != std::string_view::npos;
}

// "2", "2.5" or "1e6", but not "2D_Speed".
static bool IsNumber(std::string_view word) {
    size_t i = 0;
    while (i < word.size() && (IsDigit(word[i]) || word[i] == '.')) ++i;
    if (i == 0) return false;
    // The exponent may lack its digits here: in 1e-6 the minus ends the word, and 1e must still
    // count as a number.
    if (i < word.size() && LowerChar(word[i]) == 'e')
        while (++i < word.size() && IsDigit(word[i])) {
        }
    return i == word.size();
}

std::vector<CAnimScriptNames::Place_t> CAnimScriptNames::Find(std::string_view text) const {
    static const CGenericExprSymbolTable language = [] {
        CGenericExprSymbolTable symbols;
        AddFunctions(symbols);
        return symbols;
    }();
    std::vector<Place_t> places;
    for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
        end = begin;
        while (end < text.size() && IsNameChar(text[end])) ++end;
        const std::string_view word = text.substr(begin, end - begin);
        const size_t next = text.find_first_not_of(" \t\r\n", end);
        // A function's name counts as a call just when a bracket follows, with blanks allowed
        // between; otherwise the word may still be a name.
        const bool isCall =
            next != text.npos && text[next] == '(' && language.FindFunction(CUtlStringToken(word).m_nHashCode);
        if (word.empty() || isCall || IsNumber(word) || language.FindConstant(CUtlStringToken(word).m_nHashCode))
            continue;
        // What follows the last full stop may be a component of the name before it.
        for (std::string_view name = word; !name.empty();
             name = name.substr(0, name.find('.') == name.npos ? 0 : name.rfind('.'))) {
            // Tries the whole word first, then cuts it at its last full stop. For Target.x with
            // just target known, the place covers 6 characters, and .x stays in the text as a
            // component.
            const auto found = m_Names.find(LowerText(name));
            if (found == m_Names.end()) continue;
            Place_t& place = places.emplace_back(found->second);
            place.begin = begin;
            place.length = name.size();
            break;
        }
    }
    return places;
}

// --- Compiling ------------------------------------------------------------------------------------------

static std::string GetPlainName(int parameter) { return "parameter_" + std::to_string(parameter) + "_"; }

CAnimScriptCompiler::CAnimScriptCompiler(const CAnimUpdateSharedData& graph) {
    AddFunctions(m_Symbols);
    const CAnimParameterManagerUpdater* parameters = graph.m_pParamListUpdater.Get();
    for (int i = 0; parameters && i < parameters->GetCount(); ++i) {
        // Added even for a missing parameter, so that the index in m_Variables stays the
        // parameter's number. The reference holds until the next one is added, long enough for
        // AddVariable to fill it in.
        uint16_t& variable = m_Variables.emplace_back(EXPR_INVALID_INDEX);
        const CAnimParameterBase* parameter = parameters->GetParameter(i);
        if (!parameter) continue;
        const VariableType type = kVariableTypes[int(parameter->GetType())];
        m_Symbols.AddVariable(&variable, GetPlainName(i), type.type, type.components, 0);
        m_Names.Add(*parameter, i);
    }
    // Tags come after the parameters, so a parameter or option keeps a name that a tag has too.
    const CAnimTagManagerUpdater* tags = graph.m_pTagManagerUpdater.Get();
    for (int i = 0; tags && i < tags->GetCount(); ++i)
        if (const CAnimTagBase* tag = tags->GetTag(i)) m_Names.Add(*tag, i);
}

// The expression compiler only takes letters, digits and underscores in names. Tags and options are numbers to it.
//
// State machines choose their way by `conditions ? 0 : (conditions ? 1 : (…))`. A condition asks for the translation of
// the target state, and this is where it is known which one it means.
std::string CAnimScriptCompiler::Translate(std::string_view text) const {
    std::string plain;
    // In a ? 0 : (b ? 1 : (c ? 2 : 0)) the question mark after a sets isChosen, and the next
    // bracket at depth 0 starts transition 1; the one after b's question mark starts 2. These
    // brackets aren't added to depth, so each condition begins at depth 0 again. Brackets within a
    // condition are counted, and hide a question mark inside them.
    int transition = 0, depth = 0;
    bool isChosen = false; // between a transition's conditions and those of the next one
    const std::vector<CAnimScriptNames::Place_t> places = m_Names.Find(text);
    auto place = places.begin();
    for (size_t i = 0; i < text.size(); ++i) {
        if (place != places.end() && place->begin == i) {
            const int number = place->tag >= 0 ? place->tag : place->option;
            plain += number >= 0 ? std::to_string(number) : GetPlainName(place->parameter);
            // Ends on the name's last character; the loop steps past it.
            i += place++->length - 1;
            continue;
        }
        if (depth == 0 && text[i] == '?') isChosen = true;
        if (depth == 0 && isChosen && text[i] == '(')
            isChosen = false, ++transition;
        else
            depth += (text[i] == '(') - (text[i] == ')');
        plain += text[i];
        // The number of the way being tested becomes the one argument that the table asks for: in
        // the first condition the call turns into GetTotalTranslation_TargetState(0).
        if (text[i] == '(' && EndsWithNoCase(plain, std::string(kTargetTranslation) + '('))
            plain += std::to_string(transition);
    }
    return plain;
}

bool CAnimScriptCompiler::Compile(std::string_view text, CGenericExprProgram* program, std::string* error) const {
    CBufferString reason;
    if (CGenericExprCompiler().Compile(Translate(text).c_str(), &m_Symbols, program, &reason)) return true;
    *error = reason;
    // People know the parameters by their own names.
    for (const CAnimScriptNames::Place_t& place : m_Names.Find(text)) {
        // A tag became a bare number, so there is no name to put back. The underscore at the end
        // of a plain name keeps parameter_1_ from matching in parameter_12_.
        const std::string plain = place.parameter >= 0 ? GetPlainName(place.parameter) : std::string();
        if (const size_t at = plain.empty() ? std::string::npos : error->find(plain); at != std::string::npos)
            error->replace(at, plain.size(), text.substr(place.begin, place.length));
    }
    return false;
}

void CAnimScriptManager::Compile(const CAnimUpdateSharedData& graph, IErrorListener& errors) {
    const CAnimScriptCompiler compiler(graph);
    // The compiler ends with this call, so its symbols and variables are copied for the runners.
    m_Symbols = compiler.GetSymbols();
    m_Variables = compiler.GetVariables();
    // Drops the programs of an earlier call and gives each script a slot under its own index.
    // Empty code leaves its slot empty without an error.
    m_Programs.assign(m_scriptInfo.size(), {});
    for (size_t i = 0; i < m_Programs.size(); ++i) {
        std::string error;
        const CUtlString& code = m_scriptInfo[i].m_code;
        if (!code.IsEmpty() && !compiler.Compile(code, &m_Programs[i], &error))
            errors.ReportFormattedError("Script %d can't be compiled: %s", int(i), error.c_str());
    }
}

const CGenericExprProgram* CAnimScriptManager::GetProgram(AnimScriptHandle script) const {
    // An id past the end and a program without code both give null, so callers need just one test.
    // The pointer holds until Compile runs again.
    return script.m_id < m_Programs.size() && !m_Programs[script.m_id].m_Code.empty() ? &m_Programs[script.m_id]
                                                                                      : nullptr;
}

// --- Running --------------------------------------------------------------------------------------------

CAnimScriptRunner::CAnimScriptRunner(CAnimUpdateContext& context)
    : m_Context(context), m_pManager(context.GetGraph().m_scriptManager.Get()) {
    if (!m_pManager || m_pManager->m_scriptInfo.IsEmpty()) return;
    m_pEvaluator = std::make_unique<CGenericExprEvalContext>(&m_pManager->GetSymbols());
    const CAnimParameterManagerUpdater* parameters = context.GetGraph().m_pParamListUpdater.Get();
    for (int i = 0; parameters && i < parameters->GetCount(); ++i) {
        // There is one entry for each parameter that the list had when the manager compiled, so
        // the list mustn't have grown since.
        const uint16_t variable = m_pManager->GetVariables()[i];
        if (variable != EXPR_INVALID_INDEX)
            m_pEvaluator->m_VariablePointers[variable] = parameters->GetValueAddress(context, parameters->GetHandle(i));
    }
}

float CAnimScriptRunner::Evaluate(AnimScriptHandle script, IAnimStateQueries* machine) {
    const CGenericExprProgram* program = m_pEvaluator ? m_pManager->GetProgram(script) : nullptr;
    if (!program) return 0;
    // Lives on the stack, so m_pUserData is cleared again before the function ends.
    ScriptCall call{m_Context, machine};
    m_pEvaluator->m_pUserData = &call;
    float result = 0;
    const bool succeeded = m_pEvaluator->Execute(program, &result);
    m_pEvaluator->m_pUserData = nullptr;
    // The program writes to the values directly, so the parameters declared as modified are
    // reported here, whether or not their values differ, and also when the script failed.
    for (CAnimParamHandle modified : m_pManager->m_scriptInfo[script.m_id].m_paramsModified)
        m_Context.GetGraph().m_pParamListUpdater->MarkChanged(m_Context, modified);
    return succeeded ? result : 0;
}
