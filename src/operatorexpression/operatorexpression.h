#pragma once
// The small formulas of expression operators and flex rules: "blink > 0.5 ? clamp(1 - smile, 0, 1) : 0".
//
//   COperatorExpression expression("blink * 2");
//   expression.SetVariable("blink", 0.25f);
//   std::optional<float> value = expression.Evaluate();
//
// From weak to strong: a ? b : c, then ||, &&, == !=, < > <= >=, + -, * / %, and the signs + - !. Operators of one
// strength group from the right, which stored formulas count on: 10 - 3 - 2 is 9. What follows a complete formula is
// ignored. Names of variables and functions are the same in any letter case.
//
//   abs sqr sqrt sin asin cos acos tan exp log floor ceiling round sign    of x; angles are in radians
//   dtor rtod            degrees to radians and back
//   min max atan2 pow    of a, b
//   inrange clamp        of x, from, to
//   ramp cramp           of x, from, to: where x lies between them, from 0 to 1; cramp stays in that range
//   lerp clerp elerp     of x, from, to: the way back; clerp stays between them, elerp starts and ends gently
//   noise                of x, y, z: smooth random numbers around 0
//   rescale crescale     of x, from, to, newFrom, newTo; crescale stays in the new range

#include "morv0/stringtoken.h"
#include "morv0/vector.h"

#include <optional>
#include <unordered_map>

class COperatorExpression {
public:
    COperatorExpression() = default;
    explicit COperatorExpression(TextView text) { Parse(text); }

    // Variables keep their values.
    void Parse(TextView text);
    // The variables in the text, each once, in the order of their appearance.
    const CUtlVector<CUtlString>& GetVariableNames() const { return m_Names; }
    void SetVariable(TextView name, float value) { m_Variables[CUtlStringToken(name)] = value; }
    // Nothing when the text is no formula. Variables that were never set are 0.
    std::optional<float> Evaluate() const;

private:
    friend class OperatorExpressionEvaluator;
    enum class TokenKind : uint8_t { Operator, Number, Function, Variable };
    struct Token {
        TokenKind kind;
        int index = 0; // of the operator or the function
        float number = 0;
        CUtlStringToken variable{};
    };
    bool ReadToken(std::string_view& text);

    CUtlVector<Token> m_Tokens;
    CUtlVector<CUtlString> m_Names;
    std::unordered_map<CUtlStringToken, float> m_Variables;
};
