/*
 * Keeps the values of a definition's variables while it is evaluated and computes expressions over
 * them. The evaluator indexes the variables once and keeps compiled programs by their text. Each
 * store has one entry per variable in the same order, with the value as given and the floats made
 * from it. An expression goes from the store to the evaluator, which compiles it at first use,
 * points the bound variables at that store's floats and runs it. Stores can share an evaluator, so
 * pointers and context are set again before each run.
 */
#include "smartprops/variablestore.h"

#include "genericexpr/compiler.h"
#include "morv0/parse.h"
#include "smartprops/context.h"
#include "smartprops/markup.h"

#include <algorithm>

// --- Functions that expressions can call ----------------------------------------------------------------

static CSmartPropEvaluationContext& Context(CGenericExprEvalContext* evaluator) {
    // Evaluate sets the user data just before it executes a program, so this may be called only
    // from functions that a running program calls.
    return *static_cast<CSmartPropEvaluationContext*>(evaluator->m_pUserData);
}

static constexpr struct {
    const char* name;
    int argumentCount;
    GenericExprFunc_t function;
} kFunctions[] = {
    {"InstanceCount", 0, [](auto* e, auto*, int) { return float(Context(e).m_InstanceInfo.count); }},
    {"InstanceIndex", 0, [](auto* e, auto*, int) { return float(Context(e).m_InstanceInfo.index); }},
    {"EvaluationDepth", 0, [](auto* e, auto*, int) { return float(Context(e).GetDepth()); }},
    {"MaxEvaluationDepth", 0, [](auto* e, auto*, int) { return float(Context(e).GetMaxDepth()); }},
    {"PathParameter", 0, [](auto* e, auto*, int) { return Context(e).m_InstanceInfo.pathParameter; }},
    {"LinearScale", 0, [](auto* e, auto*, int) { return Context(e).m_InstanceInfo.linearScale; }},
    {"RandomFloat",
     2,
     [](auto* e, auto* range, int) { return Context(e).m_RandomStream.RandomFloat(range[0], range[1]); }},
    {"RandomInt",
     2,
     [](auto* e, auto* range, int) {
         // Expressions work on floats alone, so the bounds become integers for the draw and the
         // result becomes a float again.
         return float(
             Context(e).m_RandomStream.RandomInt(TruncateTo<int32_t>(range[0]), TruncateTo<int32_t>(range[1])));
     }},
};

// --- Expressions ----------------------------------------------------------------------------------------

CSmartPropExpressionEvaluator::CSmartPropExpressionEvaluator(const CSmartPropRoot& root) {
    // The index keys and the pointers refer to the root's own variables, so the root must outlive
    // the evaluator and keep them in place.
    for (const auto& variable : root.m_Variables) {
        if (!variable) continue;
        // For variables a, b, a the name a stays at 0. The third still gets position 2 and an
        // entry, but no search by name reaches it.
        m_Index.try_emplace(variable->m_VariableName, int(m_Variables.size()));
        m_Variables.push_back(variable.get());
    }
}

int CSmartPropExpressionEvaluator::FindVariable(std::string_view name) const {
    auto found = m_Index.find(name);
    return found == m_Index.end() ? -1 : found->second;
}

// Runs once, before the first program is compiled, since compiling needs the symbols and running
// needs the evaluator made here.
void CSmartPropExpressionEvaluator::AddSymbols() {
    m_Symbols.InitBuiltins();
    uint16_t index;
    for (const auto& [name, argumentCount, function] : kFunctions)
        m_Symbols.AddFunction(&index, name, argumentCount, false, function);
    for (size_t i = 0; i < m_Variables.size(); ++i) {
        const int count = GetComponentCount(m_Variables[i]->GetDataType());
        m_Symbols.AddVariable(&index, m_Variables[i]->m_VariableName, EXPR_TYPE_FLOAT, uint8_t(count), 0);
        // Positions in expressions may differ from those in m_Variables. If the second of three
        // variables is refused, this holds 0 and 2, and variable 1 of an expression reads entry 2.
        if (index != EXPR_INVALID_INDEX) m_BoundVariables.push_back(int(i)); // another has the name
    }
    m_Evaluator.emplace(&m_Symbols);
    m_Evaluator->SetVariableCount(int(m_BoundVariables.size()));
}

// The entries must be in the order of GetVariables(), as m_BoundVariables holds positions in that
// list.
float CSmartPropExpressionEvaluator::Evaluate(std::string_view text, std::span<SmartPropVariableEntry_t> entries,
                                              CSmartPropEvaluationContext& context) {
    if (!m_Evaluator) AddSymbols();
    auto program = m_Programs.find(text);
    if (program == m_Programs.end()) {
        // The key is a copy because the compiler needs a terminated string, which a view doesn't
        // promise. A text that fails keeps its program without code, so it isn't compiled again.
        program = m_Programs.try_emplace(std::string(text)).first;
        CGenericExprCompiler().Compile(program->first.c_str(), &m_Symbols, &program->second);
    }
    if (program->second.m_Code.empty()) return 0;
    // The same definition may be evaluated within itself, with other values.
    for (size_t i = 0; i < m_BoundVariables.size(); ++i)
        m_Evaluator->m_VariablePointers[i] = entries[m_BoundVariables[i]].numbers;
    m_Evaluator->m_pUserData = &context;
    float result = 0;
    m_Evaluator->Execute(&program->second, &result);
    return result;
}

// --- Values ---------------------------------------------------------------------------------------------

CSmartPropVariableStore::CSmartPropVariableStore(CSmartPropExpressionEvaluator& evaluator,
                                                 const CSmartPropVariableStore* enclosing,
                                                 const CSmartPropParameterValues* parameterValues,
                                                 const CMarkupAttributes* markupAttributes)
    : m_Evaluator(evaluator), m_Entries(evaluator.GetVariables().size()) {
    for (size_t i = 0; i < m_Entries.size(); ++i) {
        const CSmartPropVariable& variable = *evaluator.GetVariables()[i];
        // Matched by name, because the enclosing definition can have other variables at other
        // positions.
        const int outer = enclosing ? enclosing->m_Evaluator.FindVariable(variable.m_VariableName) : -1;
        if (outer >= 0) {
            // Only the value is taken over. SetEntry makes the numbers anew, as the type here may
            // differ from the outer one.
            SetEntry(int(i), enclosing->m_Entries[outer].value);
        } else if (parameterValues && variable.m_bExposeAsParameter) {
            SetEntry(int(i), variable.GetParameterValue(*parameterValues));
        } else {
            const MarkupAttribute_t* markup =
                markupAttributes ? &markupAttributes->GetAttribute(variable.m_VariableName) : nullptr;
            const bool isMarked = markup && markup->m_DataType == variable.GetDataType();
            SetEntry(int(i), isMarked ? markup->m_Data : variable.GetDefaultValue());
        }
    }
}

// The reference stays valid as long as the store, whose entries are never resized, but a later
// SetValue changes what it shows.
const KeyValues3& CSmartPropVariableStore::FindValue(std::string_view name) const {
    static const KeyValues3 nothing;
    const int index = m_Evaluator.FindVariable(name);
    return index >= 0 ? m_Entries[index].value : nothing;
}

bool CSmartPropVariableStore::SetValue(std::string_view name, const KeyValues3& value) {
    const int index = name.empty() ? -1 : m_Evaluator.FindVariable(name);
    if (index >= 0) SetEntry(index, value);
    return index >= 0;
}

// The declared type decides how the numbers are made, whatever type the value itself has.
void CSmartPropVariableStore::SetEntry(int index, const KeyValues3& value) {
    auto& [stored, numbers] = m_Entries[index];
    stored = value;
    auto setNumbers = [&numbers]<class V>(const V& vector) {
        // Copies as many floats as the vector has: one of 8 bytes fills numbers[0] and numbers[1]
        // and leaves the other two as they were.
        std::copy_n(&vector.x, sizeof(V) / sizeof(float), numbers);
    };
    switch (m_Evaluator.GetVariables()[index]->GetDataType()) {
    case SmartPropDataType_t::INVALID: break;
    case SmartPropDataType_t::STRING: numbers[0] = K_StringToFloat32(value.GetString()); break;
    case SmartPropDataType_t::BOOL:
    case SmartPropDataType_t::INTEGER:
    case SmartPropDataType_t::FLOAT: numbers[0] = value.GetFloat(); break;
    case SmartPropDataType_t::VECTOR2: setNumbers(value.GetVector2D({})); break;
    case SmartPropDataType_t::VECTOR3:
    case SmartPropDataType_t::ANGLES: setNumbers(value.GetVector({})); break;
    case SmartPropDataType_t::VECTOR4: setNumbers(value.GetVector4D({})); break;
    // Expressions see linear components, while the stored value keeps the colour as given. Without
    // a colour it is opaque black.
    case SmartPropDataType_t::COLOR: setNumbers(SrgbColorToLinear(value.GetColor({0, 0, 0, 255}))); break;
    }
}
