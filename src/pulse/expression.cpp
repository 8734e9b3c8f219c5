/*
 * Computes a syntax tree by walking it recursively, with a type and a KeyValues3 at every step.
 * Evaluate branches on the kind of node and computes the operands first; Call then looks for a row
 * in one of three constant tables, by operator or name and by the operands' types, and runs its
 * function. The rows are made at compile time from small lambdas, whose C++ parameter types become
 * the Pulse types that they accept. A failure writes its reason once, where it occurs, and false
 * then travels up through all callers. No state outlives a call.
 */
#include "pulse/expression.h"

#include "morv0/mathfn.h"
#include "morv0/parse.h"

#include <cmath>
#include <limits>
#include <optional>

using enum PulseValueType_t;

namespace {

// --- Values as plain C++ types --------------------------------------------------------------------------
//
// A value of another type than its register says reads as 0, false or "".

template <class T> struct Operand;
template <> struct Operand<float> {
    static constexpr PulseValueType_t type = PVAL_FLOAT;
    // The stored type is checked because an argument of type PVAL_ANY is let through to rows of
    // other types. Ints are read too, which is what lets a row of floats serve int operands.
    static float Read(const KeyValues3& value) {
        const bool isNumber = value.GetType() == KV3BasicType::Int || value.GetType() == KV3BasicType::Double;
        return isNumber ? value.GetFloat() : 0;
    }
    static void Write(KeyValues3& value, float number) { value.SetFloat(number); }
};
template <> struct Operand<int> {
    static constexpr PulseValueType_t type = PVAL_INT;
    static int Read(const KeyValues3& value) {
        const bool isNumber = value.GetType() == KV3BasicType::Int || value.GetType() == KV3BasicType::Double;
        return isNumber ? value.GetInt() : 0;
    }
    static void Write(KeyValues3& value, int number) { value.SetInt(number, KV3SpecificType::Int32); }
};
template <> struct Operand<bool> {
    static constexpr PulseValueType_t type = PVAL_BOOL;
    static bool Read(const KeyValues3& value) { return value.GetType() == KV3BasicType::Bool && value.GetBool(); }
    static void Write(KeyValues3& value, bool flag) { value.SetBool(flag); }
};
template <> struct Operand<CUtlString> {
    static constexpr PulseValueType_t type = PVAL_STRING;
    static CUtlString Read(const KeyValues3& value) {
        CUtlString text;
        const KV3BasicType type = value.GetType();
        // Null, arrays and tables are among the types that are left out here; they read as an
        // empty text.
        const bool hasText = type == KV3BasicType::Bool || type == KV3BasicType::Int || type == KV3BasicType::Double ||
                             type == KV3BasicType::String;
        if (hasText) value.ToUtlString(&text);
        return text;
    }
    static void Write(KeyValues3& value, const CUtlString& text) { value.SetString(text); }
};

// --- Operators and functions ----------------------------------------------------------------------------

struct FuncInfo_t {
    // No row takes more than three arguments. EvaluateCall has an array of the same size and
    // refuses longer calls, so a function with four needs both to grow.
    int argumentCount;
    PulseValueType_t argumentTypes[3];
    PulseValueType_t resultType;
    bool (*call)(const PulseTypedValue_t* arguments, KeyValues3& result); // false: there is no result
};

// Builds a row from a function's signature. For a lambda that takes two ints and returns a bool,
// the row says 2 arguments, PVAL_INT twice and PVAL_BOOL as the result. The function is a template
// argument, not a captured value, because only a lambda without captures converts to the plain
// pointer in FuncInfo_t.
template <auto Function, class Result, class... Args, size_t... I>
constexpr FuncInfo_t MakeInfo(Result (*)(Args...), std::index_sequence<I...>) {
    auto call = [](const PulseTypedValue_t* arguments, KeyValues3& value) {
        // Deduction wraps a plain result in an optional but leaves an optional one as it is, so
        // both kinds of function go through the same two lines below.
        const std::optional result = Function(Operand<Args>::Read(arguments[I].value)...);
        if (result) Operand<std::decay_t<decltype(*result)>>::Write(value, *result);
        return result.has_value();
    };
    using Value = std::decay_t<decltype(*std::optional(Function(Args()...)))>;
    // The call that yields Value stands inside decltype and never runs. Its type must have an
    // Operand, and double has none, which is why sin and cos convert their results to float.
    return {sizeof...(Args), {Operand<Args>::type...}, Operand<Value>::type, call};
}
// The unary plus in Typed turns the lambda into a function pointer, from which Result and Args can
// be deduced.
template <auto Function, class Result, class... Args> constexpr FuncInfo_t MakeInfo(Result (*function)(Args...)) {
    return MakeInfo<Function>(function, std::index_sequence_for<Args...>());
}
// Of a function of floats, ints, bools and texts. One that can fail returns an optional value.
template <auto Function> constexpr FuncInfo_t Typed = MakeInfo<Function>(+Function);

// The same formula for ints and for floats.
template <auto Function> constexpr FuncInfo_t Ints = Typed<[](int a, int b) { return Function(a, b); }>;
// The inner lambda fixes the parameter types, since a generic one such as Less has no single
// signature to read.
template <auto Function> constexpr FuncInfo_t Floats = Typed<[](float a, float b) { return Function(a, b); }>;

// Works on the stored values directly instead of through Operand, so one body serves all pairs of
// types in the table.
template <PulseValueType_t Left, PulseValueType_t Right>
constexpr FuncInfo_t Concatenation{2, {Left, Right}, PVAL_STRING, [](const PulseTypedValue_t* arguments, auto& result) {
                                       CBufferString text;
                                       arguments[0].value.ToString(&text);
                                       arguments[1].value.ToString(&text, KV3_TEXT_APPEND);
                                       result.SetString(text);
                                       return true;
                                   }};

// Handles and resources, as the host stores them.
bool SameReference(const KeyValues3& a, const KeyValues3& b) {
    // Values that are stored differently never match: an Int 5 and a UInt 5 are unequal.
    if (a.GetType() != b.GetType()) return false;
    switch (a.GetType()) {
    case KV3BasicType::Bool: return a.GetBool() == b.GetBool();
    case KV3BasicType::Int:
    case KV3BasicType::UInt: return a.GetInt() == b.GetInt();
    case KV3BasicType::Double: return !(a.GetFloat() < b.GetFloat()) && !(a.GetFloat() > b.GetFloat());
    case KV3BasicType::String: return std::string_view(a.GetString()) == b.GetString();
    // Null ends here as well, so for two null references == gives false and != gives true.
    default: return false;
    }
}
// Wanted is true for == and false for !=, so both share one comparison.
template <PulseValueType_t Type, bool Wanted>
constexpr FuncInfo_t References{2, {Type, Type}, PVAL_BOOL, [](const PulseTypedValue_t* arguments, auto& result) {
                                    result.SetBool(SameReference(arguments[0].value, arguments[1].value) == Wanted);
                                    return true;
                                }};

// Floats that went through some arithmetic are equal when their mantissas nearly are; so are all tiny ones.
bool AreEqual(float a, float b) {
    // Settles identical values first, among them equal infinities, for which frexp gives no usable
    // exponent.
    if (a == b) return true;
    int exponentA, exponentB;
    // For finite numbers other than 0, frexp gives a mantissa of at least 0.5 and below 1 in
    // magnitude, and a power of two: 1.0 becomes 0.5 and exponent 1.
    double larger = std::frexp(a, &exponentA), smaller = std::frexp(b, &exponentB);
    // Afterwards exponentA is the greater one, so the tests below need to look at it alone.
    if (exponentB > exponentA) std::swap(larger, smaller), std::swap(exponentA, exponentB);
    // Two nonzero numbers that get here are both below 2^-18, about 0.0000038, in magnitude. Thus
    // 0.000001 equals -0.000002, although the signs differ.
    if (exponentA <= -18) return true;
    double tolerance = std::numeric_limits<float>::epsilon();
    // The tolerance widens in steps towards that limit: twice epsilon at exponent -15, three times
    // at -16 and four times at -17.
    if (exponentA <= -15) tolerance *= -13 - exponentA;
    // Brings the second mantissa to the first one's exponent before subtracting. For 1.0 and
    // 1.000001 that is 0.5 against 0.5000005; the difference of about 0.0000005 exceeds the
    // epsilon of about 0.00000012, so they are unequal.
    return std::abs(larger - std::ldexp(smaller, exponentB - exponentA)) <= tolerance;
}

constexpr auto Less = [](auto a, auto b) { return a < b; };
constexpr auto Greater = [](auto a, auto b) { return a > b; };
constexpr auto LessOrEqual = [](auto a, auto b) { return a <= b; };
constexpr auto GreaterOrEqual = [](auto a, auto b) { return a >= b; };
// When the comparison is false the second argument is returned, also for NaN: min of NaN and 2 is
// 2, but min of 2 and NaN is NaN. Max does the same.
constexpr auto Min = [](auto a, auto b) { return a < b ? a : b; };
constexpr auto Max = [](auto a, auto b) { return a > b ? a : b; };
// Radians in one degree. As a double it makes the product and the sine double too; only the result
// is rounded to float.
constexpr double kDegree = 0.017453292519943295;

// Ints wrap around. They can't be divided by 0, nor can the smallest one by -1.
using OptionalInt = std::optional<int>;
// The smallest int divided by -1 would be 2147483648, one more than an int holds. The remainder
// needs the same check, because C++ leaves it undefined wherever the quotient doesn't fit.
bool CanDivide(int a, int b) { return b != 0 && !(a == std::numeric_limits<int>::min() && b == -1); }

// Several rows may have the same key; they are then the overloads among which FindFunction
// chooses.
template <class Key> struct FunctionRow {
    Key key;
    FuncInfo_t info;
};

// Int sums, differences and products go through uint32_t because signed overflow is undefined:
// 2147483647 + 1 gives -2147483648. Mixed pairs without a row of their own use the floats, so 5 -
// 0.5 is 4.5, while an int plus a bool fits nothing and fails. Dividing floats by 0 is no failure;
// it gives an infinity or NaN.
constexpr FunctionRow<GenericExprBinaryOp_t> kBinaryOperators[] = {
    {BinAdd, Concatenation<PVAL_STRING, PVAL_STRING>},
    {BinAdd, Concatenation<PVAL_STRING, PVAL_BOOL>},
    {BinAdd, Concatenation<PVAL_STRING, PVAL_INT>},
    {BinAdd, Concatenation<PVAL_STRING, PVAL_FLOAT>},
    {BinAdd, Concatenation<PVAL_BOOL, PVAL_STRING>},
    {BinAdd, Concatenation<PVAL_INT, PVAL_STRING>},
    {BinAdd, Concatenation<PVAL_FLOAT, PVAL_STRING>},
    {BinAdd, Typed<[](int a, int b) { return int(uint32_t(a) + uint32_t(b)); }>},
    {BinAdd, Typed<[](float a, float b) { return a + b; }>},
    {BinAdd, Typed<[](float a, bool b) { return a + float(b); }>},
    {BinAdd, Typed<[](bool a, float b) { return float(a) + b; }>},
    {BinAdd, Typed<[](float a, int b) { return a + float(b); }>},
    {BinAdd, Typed<[](int a, float b) { return float(a) + b; }>},
    {BinSub, Typed<[](int a, int b) { return int(uint32_t(a) - uint32_t(b)); }>},
    {BinSub, Typed<[](float a, float b) { return a - b; }>},
    {BinMul, Typed<[](int a, int b) { return int(uint32_t(a) * uint32_t(b)); }>},
    {BinMul, Typed<[](float a, float b) { return a * b; }>},
    {BinDiv, Typed<[](int a, int b) { return CanDivide(a, b) ? OptionalInt(a / b) : std::nullopt; }>},
    {BinDiv, Typed<[](float a, float b) { return a / b; }>},
    {BinMod, Typed<[](int a, int b) { return CanDivide(a, b) ? OptionalInt(a % b) : std::nullopt; }>},
    {BinMod, Typed<[](float a, float b) { return std::fmod(a, b); }>},
    {BinLt, Ints<Less>},
    {BinLt, Floats<Less>},
    {BinGt, Ints<Greater>},
    {BinGt, Floats<Greater>},
    {BinLtE, Ints<LessOrEqual>},
    {BinLtE, Floats<LessOrEqual>},
    {BinGtE, Ints<GreaterOrEqual>},
    {BinGtE, Floats<GreaterOrEqual>},
    {BinEq, Typed<[](bool a, bool b) { return a == b; }>},
    {BinEq, Typed<[](int a, int b) { return a == b; }>},
    {BinEq, Typed<[](float a, float b) { return AreEqual(a, b); }>},
    {BinEq, Typed<[](CUtlString a, CUtlString b) { return a == b; }>},
    {BinEq, References<PVAL_EHANDLE, true>},
    {BinEq, References<PVAL_RESOURCE, true>},
    {BinNe, Typed<[](bool a, bool b) { return a != b; }>},
    {BinNe, Typed<[](int a, int b) { return a != b; }>},
    {BinNe, Typed<[](float a, float b) { return !AreEqual(a, b); }>},
    {BinNe, Typed<[](CUtlString a, CUtlString b) { return a != b; }>},
    {BinNe, References<PVAL_EHANDLE, false>},
    {BinNe, References<PVAL_RESOURCE, false>},
    {BinLogAnd, Typed<[](bool a, bool b) { return a && b; }>},
    {BinLogOr, Typed<[](bool a, bool b) { return a || b; }>},
};

// Negating the smallest int gives the same int again, by wrapping. The operator ! has a row for
// bools alone, so an operand of type PVAL_INT is an error.
constexpr FunctionRow<GenericExprUnaryOp_t> kUnaryOperators[] = {
    {UnNot, Typed<[](bool a) { return !a; }>},
    {UnNegate, Typed<[](int a) { return int(0 - uint32_t(a)); }>},
    {UnNegate, Typed<[](float a) { return -a; }>},
};

// Names must match exactly, in letter case too. Clamp tests the low bound first, so with bounds in
// the wrong order, as in clamp(5, 10, 0), the result is 10. The float version is written with !(x
// >= low) so that NaN becomes low instead of passing through.
constexpr FunctionRow<std::string_view> kFunctions[] = {
    {"sin", Typed<[](float degrees) { return float(std::sin(degrees * kDegree)); }>},
    {"cos", Typed<[](float degrees) { return float(std::cos(degrees * kDegree)); }>},
    {"pow", Typed<[](float a, float b) { return std::pow(a, b); }>},
    {"min", Floats<Min>},
    {"min", Ints<Min>},
    {"max", Floats<Max>},
    {"max", Ints<Max>},
    {"clamp", Typed<[](int x, int low, int high) { return x < low    ? low
                                                          : high < x ? high
                                                                     : x; }>},
    {"clamp", Typed<[](float x, float low, float high) { return !(x >= low) ? low
                                                                : high < x  ? high
                                                                            : x; }>},
};

// The first that takes such arguments, or else the last that takes floats where ints are given.
template <class Rows, class Key>
const FuncInfo_t* FindFunction(const Rows& rows, const Key& key, std::span<const PulseTypedValue_t> arguments) {
    // Reads argumentTypes for each argument, so the counts have to be compared before it is
    // called. An array fits no row, whatever its elements are.
    auto fits = [&](const FuncInfo_t& info, auto&& typeFits) {
        for (size_t i = 0; i < arguments.size(); ++i)
            if (arguments[i].type.m_bIsArray || !typeFits(arguments[i].type.m_nType, info.argumentTypes[i]))
                return false;
        return true;
    };
    const FuncInfo_t* withFloats = nullptr;
    for (const auto& [rowKey, info] : rows) {
        if (rowKey != key || size_t(info.argumentCount) != arguments.size()) continue;
        // An argument of type PVAL_ANY fits every parameter, which makes the order of rows matter:
        // two of them under + take the first row and are joined as texts.
        if (fits(info, [](auto given, auto taken) { return given == taken || given == PVAL_ANY; })) return &info;
        // Only a row made entirely of floats can be taken this way. It is remembered rather than
        // returned, since an exact fit may still follow: min has its floats before its ints, yet
        // min(1, 2) has to give an int.
        if (fits(info, [](auto given, auto taken) {
                return taken == PVAL_FLOAT && (given == PVAL_INT || given == PVAL_FLOAT);
            }))
            withFloats = &info;
    }
    return withFloats;
}

// --- The walk -------------------------------------------------------------------------------------------

struct Evaluation {
    std::span<const PulseTypedValue_t> inputs;
    // Must not be null, as Fail writes to it unchecked. It stays untouched when the evaluation
    // succeeds.
    CUtlString* error;

    // Returns false so that a caller can report and leave in one statement.
    bool Fail(const std::string& reason) const {
        *error = reason;
        return false;
    }

    template <class Rows, class Key>
    bool Call(const Rows& rows, const Key& key, const CGenericExprPart& part,
              std::span<const PulseTypedValue_t> arguments, PulseTypedValue_t& result) const {
        // Null when no row fits, which also covers an unknown function name. That is kept apart
        // from a function that ran but had no result.
        const FuncInfo_t* function = FindFunction(rows, key, arguments);
        KeyValues3 value; // the result may be one of the arguments
        if (function && function->call(arguments.data(), value)) {
            result = {function->resultType, std::move(value)};
            return true;
        }
        // Without a function the operands' types are listed, otherwise their values: dividing 5 by
        // 0 ends in "has no result for 5 0".
        CBufferString reason;
        part.ToString(reason);
        reason.Append(function ? " has no result for" : " can't be used with");
        for (const PulseTypedValue_t& argument : arguments) {
            reason.Append(" ");
            reason.Append(function ? "" : argument.type.ToString());
            if (function) argument.value.ToString(&reason, KV3_TEXT_APPEND);
        }
        return Fail(reason);
    }

    // A chain such as a + b + c may be long, and leans to the left.
    bool EvaluateBinary(const CGenericExpr_Binary& last, PulseTypedValue_t& result) const {
        // Lists the nodes from the last operator down to the first by following the left operands.
        // The loop replaces recursion on that side, so the length of a chain doesn't add to the
        // stack's depth; right operands still recurse.
        std::vector<const CGenericExpr_Binary*> chain{&last};
        while (chain.back()->m_pLeft && chain.back()->m_pLeft->m_nType == EXPR_BINARY)
            chain.push_back(static_cast<const CGenericExpr_Binary*>(chain.back()->m_pLeft.get()));
        PulseTypedValue_t operands[2];
        if (!Evaluate(chain.back()->m_pLeft.get(), operands[0])) return false;
        // operands[0] carries the result so far. For 1 + 2 + 3 it starts as 1, becomes 3 with the
        // innermost node, then 6 with the outermost.
        for (; !chain.empty(); chain.pop_back()) {
            const CGenericExpr_Binary& part = *chain.back();
            // Computed before the operator is even looked at, hence && and || can't skip their
            // right side.
            if (!Evaluate(part.m_pRight.get(), operands[1])) return false;
            if (!Call(kBinaryOperators, part.m_nOperator, part, operands, operands[0])) return false;
        }
        result = std::move(operands[0]);
        return true;
    }

    bool EvaluateCall(const CGenericExpr_FunctionCall& part, PulseTypedValue_t& result) const {
        PulseTypedValue_t arguments[3];
        const size_t count = part.GetArgumentCount();
        // Has to come before the loop, which would otherwise write behind the array.
        if (count > std::size(arguments)) return Fail(part.m_sName + " has too many arguments");
        for (size_t i = 0; i < count; ++i)
            if (!Evaluate(part.GetArgument(int(i)), arguments[i])) return false;
        return Call(kFunctions, std::string_view(part.m_sName), part, {arguments, count}, result);
    }

    // When this returns false, result still has its former contents: every branch assigns it only
    // after its last possible failure.
    bool Evaluate(const CGenericExprPart* node, PulseTypedValue_t& result) const {
        if (!node) return Fail("No expression!");
        switch (node->m_nType) {
        case EXPR_UNARY: {
            auto& part = static_cast<const CGenericExpr_Unary&>(*node);
            PulseTypedValue_t operand;
            return Evaluate(part.m_pOperand.get(), operand) &&
                   Call(kUnaryOperators, part.m_nOperator, part, {&operand, 1}, result);
        }
        case EXPR_BINARY: return EvaluateBinary(static_cast<const CGenericExpr_Binary&>(*node), result);
        // Computes the chosen branch alone, so x != 0 ? 10 / x : 0 doesn't fail when x is 0. The
        // result has the type of that branch, which may differ from the other's.
        case EXPR_TERNARY_CONDITIONAL: {
            auto& part = static_cast<const CGenericExpr_TernaryConditional&>(*node);
            PulseTypedValue_t condition;
            return Evaluate(part.m_pCondition.get(), condition) &&
                   Evaluate((condition.value.GetBool() ? part.m_pTrue : part.m_pFalse).get(), result);
        }
        case EXPR_STRING_LITERAL:
            result.type = PVAL_STRING;
            result.value.SetString(static_cast<const CGenericExpr_StringLiteral*>(node)->m_sValue);
            return true;
        case EXPR_FLOAT_LITERAL:
            result.type = PVAL_FLOAT;
            // Stored as a double although the type is PVAL_FLOAT; Operand<float> accepts that and
            // narrows it on reading.
            result.value.SetDouble(static_cast<const CGenericExpr_FloatLiteral*>(node)->m_flValue);
            return true;
        case EXPR_INT_LITERAL:
            result.type = PVAL_INT;
            result.value.SetInt(static_cast<const CGenericExpr_IntLiteral*>(node)->m_nValue, KV3SpecificType::Int32);
            return true;
        case EXPR_BOOL_LITERAL:
            result.type = PVAL_BOOL;
            result.value.SetBool(static_cast<const CGenericExpr_BoolLiteral*>(node)->m_bValue);
            return true;
        case EXPR_VARIABLE_REFERENCE: {
            auto& part = static_cast<const CGenericExpr_VariableReference&>(*node);
            // Symbols count from 0, so with two inputs the number 2 is the first to be refused.
            if (part.m_nSymbol >= inputs.size()) return Fail("There is no register for " + part.m_sName);
            // A copy, since the same variable may occur again, as in x * x.
            result = inputs[part.m_nSymbol];
            return true;
        }
        case EXPR_FUNCTION_CALL: return EvaluateCall(static_cast<const CGenericExpr_FunctionCall&>(*node), result);
        case EXPR_PROPERTY: break;
        }
        // Reached by properties and by any kind of node that the switch doesn't name.
        CBufferString name;
        node->ToString(name);
        return Fail(name + " is not available here");
    }
};

} // namespace

// The expression is borrowed for the call, and so are the inputs, which are only read.
bool EvaluatePulseExpression(const CGenericExprPart& expression, std::span<const PulseTypedValue_t> inputs,
                             PulseTypedValue_t& result, CUtlString* error) {
    return Evaluation{inputs, error}.Evaluate(&expression, result);
}
