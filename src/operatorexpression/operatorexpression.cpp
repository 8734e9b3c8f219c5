/*
 * Parse cuts the text into tokens once, and Evaluate computes directly from them without building
 * a tree. Tokens refer to operators and functions by their index in the tables below, so both
 * steps depend on the same tables. Each evaluation starts a new evaluator, whose methods go from
 * the weakest operators to single values and share one position in the token list. An empty result
 * means that nothing could be read there, and the caller then puts the position back and ends the
 * formula or fails as well.
 */
#include "operatorexpression/operatorexpression.h"

#include "mathlib/angles.h"
#include "morv0/mathfn.h"
#include "morv0/parse.h"
#include "noise.h"

#include <algorithm>
#include <vector>

namespace {

// The first that the text begins with is taken.
constexpr std::string_view kOperators[] = {
    "(", ")", "==", "!=", ">=", "<=", ">", "<", "||", "&&", "!", "+", "-", "*", "/", "%", "?", ":", ","};

// NaN is neither below nor above 0 and so counts as false.
bool IsTrue(float x) { return x < 0 || x > 0; }

// Levels with fewer than four operators are filled up with entries whose compute is null, which
// TakeOperator skips.
struct BinaryOperator_t {
    std::string_view text;
    float (*compute)(float a, float b);
};
// Each level has up to four operators; those of the next one are stronger.
constexpr BinaryOperator_t kLevels[][4] = {
    {{"||", [](float a, float b) { return float(IsTrue(a) || IsTrue(b)); }}},
    {{"&&", [](float a, float b) { return float(IsTrue(a) && IsTrue(b)); }}},
    {{"==", [](float a, float b) { return float(!(a < b) && !(a > b)); }},
     {"!=", [](float a, float b) { return float(a < b || a > b); }}},
    {{"<", [](float a, float b) { return float(!(a >= b)); }},
     {">", [](float a, float b) { return float(a > b); }},
     {"<=", [](float a, float b) { return float(!(a > b)); }},
     {">=", [](float a, float b) { return float(a >= b); }}},
    {{"+", [](float a, float b) { return a + b; }}, {"-", [](float a, float b) { return a - b; }}},
    {{"*", [](float a, float b) { return a * b; }},
     {"/", [](float a, float b) { return a / b; }},
     {"%", [](float a, float b) { return K_fmodf(a, b); }}},
};

// For what is no number, and for limits in the wrong order, the lower one.
float Clamp(float x, float low, float high) { return !(x >= low) ? low : x < high ? x : high; }
// Not limited to 0 and 1. Equal limits divide by zero; if x equals them too, the NaN becomes 0 in
// cramp, through Clamp.
float Ramp(float x, float from, float to) { return (x - from) / (to - from); }
float Lerp(float x, float from, float to) { return from + (to - from) * x; }
// Takes x, from, to, newFrom, newTo: 5, 0, 10, 100, 200 gives 100 + 0.5 * 100 = 150.
float Rescale(const float* x) { return x[3] + Ramp(x[0], x[1], x[2]) * (x[4] - x[3]); }

// A function gets exactly argumentCount values. Call keeps them in an array of five, which is thus
// the limit for new entries.
struct Function_t {
    CUtlStringToken name;
    int argumentCount;
    float (*compute)(const float* x);
};
// Halves are rounded upwards, 2.5 to 3 and -2.5 to -2, and the sign of 0 is 1.
constexpr Function_t kFunctions[] = {
    {CUtlStringToken("abs"), 1, [](const float* x) { return std::abs(x[0]); }},
    {CUtlStringToken("sqr"), 1, [](const float* x) { return x[0] * x[0]; }},
    {CUtlStringToken("sqrt"), 1, [](const float* x) { return std::sqrt(x[0]); }},
    {CUtlStringToken("sin"), 1, [](const float* x) { return K_sinf(x[0]); }},
    {CUtlStringToken("asin"), 1, [](const float* x) { return K_asinf(x[0]); }},
    {CUtlStringToken("cos"), 1, [](const float* x) { return K_cosf(x[0]); }},
    {CUtlStringToken("acos"), 1, [](const float* x) { return K_acosf(x[0]); }},
    {CUtlStringToken("tan"), 1, [](const float* x) { return K_tanf(x[0]); }},
    {CUtlStringToken("exp"), 1, [](const float* x) { return K_expf(x[0]); }},
    {CUtlStringToken("log"), 1, [](const float* x) { return K_logf(x[0]); }},
    {CUtlStringToken("dtor"), 1, [](const float* x) { return x[0] * kDegreesToRadians; }},
    {CUtlStringToken("rtod"), 1, [](const float* x) { return x[0] * kRadiansToDegrees; }},
    {CUtlStringToken("floor"), 1, [](const float* x) { return std::floor(x[0]); }},
    {CUtlStringToken("ceiling"), 1, [](const float* x) { return std::ceil(x[0]); }},
    {CUtlStringToken("round"), 1, [](const float* x) { return std::floor(x[0] + 0.5f); }},
    {CUtlStringToken("sign"), 1, [](const float* x) { return x[0] >= 0 ? 1.0f : -1.0f; }},
    {CUtlStringToken("min"), 2, [](const float* x) { return x[0] < x[1] ? x[0] : x[1]; }},
    {CUtlStringToken("max"), 2, [](const float* x) { return x[0] > x[1] ? x[0] : x[1]; }},
    {CUtlStringToken("atan2"), 2, [](const float* x) { return K_atan2f(x[0], x[1]); }},
    {CUtlStringToken("pow"), 2, [](const float* x) { return K_powf(x[0], x[1]); }},
    {CUtlStringToken("inrange"), 3, [](const float* x) { return float(x[0] >= x[1] && !(x[0] > x[2])); }},
    {CUtlStringToken("clamp"), 3, [](const float* x) { return Clamp(x[0], x[1], x[2]); }},
    {CUtlStringToken("ramp"), 3, [](const float* x) { return Ramp(x[0], x[1], x[2]); }},
    {CUtlStringToken("lerp"), 3, [](const float* x) { return Lerp(x[0], x[1], x[2]); }},
    {CUtlStringToken("cramp"), 3, [](const float* x) { return Clamp(Ramp(x[0], x[1], x[2]), 0, 1); }},
    {CUtlStringToken("clerp"), 3, [](const float* x) { return Clamp(Lerp(x[0], x[1], x[2]), x[1], x[2]); }},
    {CUtlStringToken("elerp"), 3, [](const float* x) { return Lerp(x[0] * x[0] * (3 - 2 * x[0]), x[1], x[2]); }},
    {CUtlStringToken("noise"), 3, [](const float* x) { return ImprovedNoise3D(x[0], x[1], x[2]); }},
    {CUtlStringToken("rescale"), 5, Rescale},
    {CUtlStringToken("crescale"), 5, [](const float* x) { return Clamp(Rescale(x), x[3], x[4]); }},
};

bool IsNameChar(char c) { return (c >= '0' && c <= '9') || c == '_' || (LowerChar(c) >= 'a' && LowerChar(c) <= 'z'); }

} // namespace

// False at a character that begins nothing.
bool COperatorExpression::ReadToken(std::string_view& text) {
    // Two-character operators have to stand before their first character in the table, or "!="
    // would be read as "!" and leave a "=" that begins nothing. The text must not be empty here,
    // as the checks below read its first character.
    const auto* op = std::ranges::find_if(kOperators, [&](std::string_view op) { return text.starts_with(op); });
    if (op != std::end(kOperators)) {
        m_Tokens.push_back({TokenKind::Operator, int(op - kOperators)});
        text.remove_prefix(op->size());
        return true;
    }
    if ((text[0] >= '0' && text[0] <= '9') || text[0] == '.') {
        double number = 0;
        const size_t length = ScanNumber(text, number);
        m_Tokens.push_back({TokenKind::Number, 0, float(number)});
        text.remove_prefix(length);
        // A lone "." gives length 0 and fails. The token already added does no harm, because Parse
        // then clears the lists.
        return length > 0;
    }
    const std::string_view name = text.substr(0, std::ranges::find_if_not(text, IsNameChar) - text.begin());
    const CUtlStringToken token(name);
    // Function names come first, so a variable called "min" can never be read.
    const auto* function = std::ranges::find(kFunctions, token, &Function_t::name);
    if (function != std::end(kFunctions)) {
        m_Tokens.push_back({TokenKind::Function, int(function - kFunctions)});
    } else {
        // Compares tokens, not spellings: "Blink + blink" gives one name, written as it first
        // appeared.
        const bool isKnown = std::ranges::any_of(m_Tokens, [&](const Token& t) { return t.variable == token; });
        if (!isKnown) m_Names.push_back(name);
        m_Tokens.push_back({TokenKind::Variable, 0, 0, token});
    }
    text.remove_prefix(name.size());
    // An empty name means an unknown character. Going on would keep Parse at the same place
    // forever.
    return !name.empty();
}

// All or nothing: one bad character anywhere drops every token, and Evaluate then finds nothing to
// compute, just as for an empty text.
void COperatorExpression::Parse(TextView text) {
    m_Tokens.RemoveAll();
    m_Names.RemoveAll();
    std::string_view rest = text;
    while (true) {
        rest.remove_prefix(std::ranges::find_if_not(rest, IsWhitespaceChar) - rest.begin());
        if (rest.empty()) return;
        if (!ReadToken(rest)) break;
    }
    m_Tokens.RemoveAll();
    m_Names.RemoveAll();
}

// Reads the formula from left to right and computes on the way. Where an operator has no right side, the formula ends
// before it. Long chains of operators and conditions are loops; only what is nested needs the stack.
class OperatorExpressionEvaluator {
    using Token = COperatorExpression::Token;
    using TokenKind = COperatorExpression::TokenKind;

public:
    explicit OperatorExpressionEvaluator(const COperatorExpression& expression) : m_Expression(expression) {}

    std::optional<float> Evaluate() {
        // Running too deep looks like a missing right side to the callers, which would end the
        // formula early and return what they have. The flag is therefore checked once more at the
        // end.
        const std::optional<float> value = Conditional();
        return m_bIsTooDeep ? std::nullopt : value; // never a part of the formula
    }

private:
    // For "0 ? 1 : 1 ? 2 : 3", the first condition fails, the second holds, and 2 is chosen as
    // soon as the 3 has been read. All branches are computed, also those not chosen.
    std::optional<float> Conditional() {
        const Nesting nesting(*this);
        if (m_bIsTooDeep) return {};
        std::optional<float> chosen, condition, yes; // chosen: by the first condition that holds
        int end = 0;
        while (const std::optional<float> next = Binary(0)) {
            // A branch counts only once something follows its ":", so "1 ? 2 :" is just 1.
            if (!chosen && condition && IsTrue(*condition)) chosen = yes;
            condition = next;
            end = m_nPosition;
            if (!Take("?") || !(yes = Conditional()) || !Take(":")) break;
        }
        // Goes back to the end of the last complete part, before a "?" that was not finished.
        if (condition) m_nPosition = end;
        return chosen ? chosen : condition;
    }

    const BinaryOperator_t* TakeOperator(size_t level) {
        for (const BinaryOperator_t& op : kLevels[level])
            if (op.compute && Take(op.text)) return &op;
        return nullptr;
    }

    // For 10 - 3 - 2, the loop stores (10, -) and (3, -) and ends with the value 2. Working back
    // from the end gives 3 - 2 = 1 and then 10 - 1 = 9.
    std::optional<float> Binary(size_t level) {
        if (level == std::size(kLevels)) return Unary();
        const Nesting nesting(*this);
        if (m_bIsTooDeep) return {};
        std::optional<float> value = Binary(level + 1);
        std::vector<std::pair<float, const BinaryOperator_t*>> before; // operators group from the right
        while (value) {
            const int end = m_nPosition;
            const BinaryOperator_t* op = TakeOperator(level);
            if (!op) break;
            const std::optional<float> right = Binary(level + 1);
            if (!right) {
                // Gives the operator back, so that whoever comes next sees it unread.
                m_nPosition = end;
                break;
            }
            before.emplace_back(*value, op);
            value = right;
        }
        for (; !before.empty(); before.pop_back()) value = before.back().second->compute(before.back().first, *value);
        return value;
    }

    // Signs apply before any binary operator, so "!a == b" compares !a with b. Each sign in a row
    // is one more call and one more step of depth.
    std::optional<float> Unary() {
        const Nesting nesting(*this);
        if (m_bIsTooDeep) return {};
        const int begin = m_nPosition;
        std::optional<float> value;
        if (Take("+")) {
            value = Unary();
        } else if (Take("-")) {
            if ((value = Unary())) value = -*value;
        } else if (Take("!")) {
            if ((value = Unary())) value = float(!IsTrue(*value));
        } else {
            value = Primary();
        }
        // Primary and Call may have read several tokens before they failed; this one place undoes
        // that for them.
        if (!value) m_nPosition = begin;
        return value;
    }

    std::optional<float> Primary() {
        if (m_nPosition == m_Expression.m_Tokens.Count()) return {};
        if (Take("(")) {
            const std::optional<float> value = Conditional();
            // A missing ")" makes the whole group fail, not only its end.
            return value && Take(")") ? value : std::nullopt;
        }
        const Token& token = m_Expression.m_Tokens[m_nPosition++];
        switch (token.kind) {
        case TokenKind::Number: return token.number;
        case TokenKind::Variable: {
            const auto found = m_Expression.m_Variables.find(token.variable);
            return found == m_Expression.m_Variables.end() ? 0 : found->second;
        }
        case TokenKind::Function: return Call(kFunctions[token.index]);
        default: return {};
        }
    }

    // The count must match exactly: "min(1)" fails at the missing "," and "min(1, 2, 3)" at the
    // missing ")". The opening bracket is read along with the first argument, so every function
    // needs at least one.
    std::optional<float> Call(const Function_t& function) {
        float arguments[5];
        for (int i = 0; i < function.argumentCount; ++i) {
            if (!Take(i == 0 ? "(" : ",")) return {};
            const std::optional<float> argument = Conditional();
            if (!argument) return {};
            arguments[i] = *argument;
        }
        if (!Take(")")) return {};
        return function.compute(arguments);
    }

    // Moves on only when the next token is this operator, so callers can try one after another.
    bool Take(std::string_view op) {
        if (m_nPosition == m_Expression.m_Tokens.Count()) return false;
        const Token& token = m_Expression.m_Tokens[m_nPosition];
        if (token.kind != TokenKind::Operator || kOperators[token.index] != op) return false;
        ++m_nPosition;
        return true;
    }

    static constexpr int kMaxDepth = 4000; // what a thread's stack has room for
    // Counts a level for as long as the calling method runs, whichever way it returns. A pair of
    // brackets costs eight levels: one for Conditional, six for Binary and one for Unary. The
    // limit thus allows 499 pairs around a number.
    struct Nesting {
        OperatorExpressionEvaluator& evaluator;
        explicit Nesting(OperatorExpressionEvaluator& e) : evaluator(e) {
            if (++evaluator.m_nDepth > kMaxDepth) evaluator.m_bIsTooDeep = true;
        }
        ~Nesting() { --evaluator.m_nDepth; }
    };

    const COperatorExpression& m_Expression;
    // The position is the index of the next unread token and equals the token count at the end.
    int m_nPosition = 0, m_nDepth = 0;
    // Never reset, so after the first overflow the methods that check it give up at once.
    bool m_bIsTooDeep = false;
};

// The expression stays unchanged, so it can be evaluated again after SetVariable without another
// Parse.
std::optional<float> COperatorExpression::Evaluate() const { return OperatorExpressionEvaluator(*this).Evaluate(); }
