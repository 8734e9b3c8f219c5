#pragma once
// The variables of a definition while it is evaluated, and the expressions over them.

#include "genericexpr/program.h"
#include "morv0/text.h"
#include "smartprops/definition.h"

#include <optional>
#include <unordered_map>

class CMarkupAttributes;

struct SmartPropVariableEntry_t {
    KeyValues3 value;
    float numbers[4] = {}; // what expressions read
};

// What is the same each time that a definition is evaluated: the names of its variables, and compiled expressions.
class CSmartPropExpressionEvaluator {
public:
    explicit CSmartPropExpressionEvaluator(const CSmartPropRoot& root);

    std::span<const CSmartPropVariable* const> GetVariables() const { return m_Variables; }
    int FindVariable(std::string_view name) const; // -1: none
    // 0 for a text that is no expression. `entries` are the variables' values.
    float Evaluate(std::string_view text, std::span<SmartPropVariableEntry_t> entries,
                   CSmartPropEvaluationContext& context);

private:
    struct Compiler;
    void AddSymbols();

    std::vector<const CSmartPropVariable*> m_Variables;
    std::unordered_map<std::string_view, int, NoCaseHash, NoCaseEqual> m_Index; // the first of a name
    CGenericExprSymbolTable m_Symbols;                                          // filled for the first expression
    std::vector<int> m_BoundVariables;                                          // by their index in expressions
    std::optional<CGenericExprEvalContext> m_Evaluator;
    // Without code where the text is wrong.
    std::unordered_map<std::string, CGenericExprProgram, NoCaseHash, NoCaseEqual> m_Programs;
};

class CSmartPropVariableStore {
public:
    // A variable begins with the value that the enclosing definition has under its name. Others begin with their
    // default, or that of a markup attribute of the same name and type, and exposed ones with what the user set. All
    // but the evaluator may be null.
    CSmartPropVariableStore(CSmartPropExpressionEvaluator& evaluator, const CSmartPropVariableStore* enclosing,
                            const CSmartPropParameterValues* parameterValues,
                            const CMarkupAttributes* markupAttributes);

    // The null value for a name that no variable has.
    const KeyValues3& FindValue(std::string_view name) const;
    // False, and nothing changes, for such a name. The value stays as it is given; who reads it converts it.
    bool SetValue(std::string_view name, const KeyValues3& value);
    float EvaluateExpression(std::string_view text, CSmartPropEvaluationContext& context) {
        return m_Evaluator.Evaluate(text, m_Entries, context);
    }

private:
    void SetEntry(int index, const KeyValues3& value);

    CSmartPropExpressionEvaluator& m_Evaluator;
    std::vector<SmartPropVariableEntry_t> m_Entries;
};
