/*
 * Turns the text of an expression into byte code for a stack machine. The text is parsed into a
 * tree, a first pass computes the parts made of constants and remembers them by node, and a second
 * pass emits code, with one push for each remembered part. Jumps are written with empty targets
 * and filled in at the end, when the places of all labels are known. Any failure sets the error
 * text and returns false up through the calls, and the caller's program is written only after
 * everything has succeeded.
 */
#include "genericexpr/compiler.h"

#include "genericexpr/opcodes.h"
#include "genericexpr/syntaxtree.h"

#include <bit>
#include <cmath>
#include <initializer_list>
#include <optional>
#include <set>
#include <span>

namespace {

// What a binary operator becomes: the instruction when a side is known only at run time, the
// function when both sides are constants.
struct BinaryRow {
    Opcode opcode;
    float (*fold)(float, float);
};
// Indexed directly by the operator, so the order must follow its enumeration. The first row has no
// function to call, so BinInvalid has to be ruled out before a lookup. The logical rows hold
// jumps, which are emitted between the operands and not after them.
constexpr BinaryRow kBinary[] = {
    {},                                                                            // BinInvalid
    {OP_MUL, [](float a, float b) { return a * b; }},                              // BinMul
    {OP_DIV, [](float a, float b) { return a / b; }},                              // BinDiv
    {OP_MOD, [](float a, float b) { return std::fmod(a, b); }},                    // BinMod
    {OP_ADD, [](float a, float b) { return a + b; }},                              // BinAdd
    {OP_SUB, [](float a, float b) { return a - b; }},                              // BinSub
    {OP_LT, [](float a, float b) { return float(a < b); }},                        // BinLt
    {OP_GT, [](float a, float b) { return float(a > b); }},                        // BinGt
    {OP_LTE, [](float a, float b) { return float(a <= b); }},                      // BinLtE
    {OP_GTE, [](float a, float b) { return float(a >= b); }},                      // BinGtE
    {OP_EQ, [](float a, float b) { return float(a == b); }},                       // BinEq
    {OP_NE, [](float a, float b) { return float(a != b); }},                       // BinNe
    {OP_AND_JUMP, [](float a, float b) { return float(IsTrue(a) && IsTrue(b)); }}, // BinLogAnd
    {OP_OR_JUMP, [](float a, float b) { return float(IsTrue(a) || IsTrue(b)); }},  // BinLogOr
};

// Load() indexes this with a variable's value type, so the order must match the numbering of the
// types.
constexpr Opcode kLoads[] = {OP_END,
                             OP_LOAD_BOOL,
                             OP_LOAD_INT8,
                             OP_LOAD_INT16,
                             OP_LOAD_INT32,
                             OP_LOAD_UINT8,
                             OP_LOAD_UINT16,
                             OP_LOAD_UINT32,
                             OP_LOAD_FLOAT}; // by value type

// The symbol table is searched by hash, not by text.
uint32_t Token(const CBufferString& name) { return CUtlStringToken(name).m_nHashCode; }

// Maps a one-letter component name to 0 to 3, and anything else, an empty name included, to -1.
int ComponentIndex(std::string_view name) {
    constexpr std::string_view kLetters = "xXrRyYgGzZbBwWaA";
    const size_t letter = name.size() == 1 ? kLetters.find(name[0]) : std::string_view::npos;
    // Each component has four spellings in a row: "G" is found at 7, and 7 / 4 = 1, the same as
    // for "y".
    return letter == std::string_view::npos ? -1 : int(letter / 4);
}

// a, b and c of "a + b + c", however the operators are mixed: the innermost binary part first.
std::vector<const CGenericExpr_Binary*> LeftChain(const CGenericExpr_Binary& outermost) {
    // A loop follows the left sides, so a sum of thousands of terms doesn't need as many nested
    // calls.
    std::vector<const CGenericExpr_Binary*> chain;
    for (const CGenericExprPart* part = &outermost; part && part->m_nType == EXPR_BINARY;
         part = chain.back()->m_pLeft.get())
        chain.push_back(static_cast<const CGenericExpr_Binary*>(part));
    // The walk met the outermost part first; evaluation needs the opposite order.
    return {chain.rbegin(), chain.rend()};
}

// The state of compiling one expression. Run() moves the code out, so an object serves for one
// run.
class Compilation {
public:
    Compilation(const CGenericExprSymbolTable& symbols, CBufferString* errorText)
        : m_Symbols(symbols), m_pErrorText(errorText) {}

    // Fold() has to come before Compile(), which looks up its results, and Patch() after it, when
    // every label has its place. The program isn't touched before all three are done.
    bool Run(const CGenericExprPart& root, CGenericExprProgram* program) {
        // The value itself isn't needed here: what counts is that m_Folded gets filled.
        Fold(root);
        if (!Compile(root) || !Patch()) return false;
        // The set makes the list ascending and free of duplicates.
        program->m_ReadVariables.assign(m_ReadVariables.begin(), m_ReadVariables.end());
        // No instruction emitted here stores a variable or uses a temp, hence the empty list and
        // the count of 0 below.
        program->m_WrittenVariables.clear();
        program->m_Code = std::move(m_Code);
        program->m_nTempCount = 0;
        return true;
    }

private:
    // --- Constants ---

    // The part's value, if nothing but constants make it. Parts that are left of what isn't constant are kept folded.
    std::optional<float> Fold(const CGenericExprPart& part) {
        std::optional<float> value;
        switch (part.m_nType) {
        case EXPR_UNARY: value = FoldUnary(static_cast<const CGenericExpr_Unary&>(part)); break;
        // Returns at once because FoldChain() already keeps the value of each binary part.
        case EXPR_BINARY: return FoldChain(static_cast<const CGenericExpr_Binary&>(part));
        // All three parts must be constant, even the one that isn't chosen: "true ? 1 : x" still
        // compiles to a condition and two branches.
        case EXPR_TERNARY_CONDITIONAL: {
            float parts[3];
            if (FoldAll(part, parts)) value = IsTrue(parts[0]) ? parts[1] : parts[2];
            break;
        }
        case EXPR_FLOAT_LITERAL: value = float(static_cast<const CGenericExpr_FloatLiteral&>(part).m_flValue); break;
        // Values are floats, so a large integer can be rounded: 16777217 becomes 16777216.
        case EXPR_INT_LITERAL: value = float(static_cast<const CGenericExpr_IntLiteral&>(part).m_nValue); break;
        case EXPR_BOOL_LITERAL: value = static_cast<const CGenericExpr_BoolLiteral&>(part).m_bValue; break;
        case EXPR_VARIABLE_REFERENCE: {
            const auto& name = static_cast<const CGenericExpr_VariableReference&>(part).m_sName;
            if (const auto* constant = m_Symbols.FindConstant(Token(name))) value = constant->m_flValue;
            break;
        }
        case EXPR_FUNCTION_CALL: {
            const auto& call = static_cast<const CGenericExpr_FunctionCall&>(part);
            const auto* function = m_Symbols.FindFunction(Token(call.m_sName));
            // A wrong argument count or an unknown name isn't reported here. The call stays
            // unfolded and CompileCall() fails on it.
            if (!function || !function->m_bFoldable || !function->m_pFunction ||
                function->m_nArgCount != call.GetArgumentCount())
                break;
            std::vector<float> arguments(call.GetArgumentCount());
            // The function runs during compilation without a context, which is why it must be
            // marked foldable. With no arguments FoldAll() succeeds at once, so such a call can be
            // folded, too.
            if (FoldAll(part, arguments))
                value = function->m_pFunction(nullptr, arguments.data(), int(arguments.size()));
            break;
        }
        case EXPR_STRING_LITERAL:
        case EXPR_PROPERTY: break;
        }
        return Keep(part, value);
    }

    // Remembers a value under the node's address. Without a value nothing is stored, and Compile()
    // makes code for the part.
    std::optional<float> Keep(const CGenericExprPart& part, std::optional<float> value) {
        if (value) m_Folded[&part] = *value;
        return value;
    }

    // Folds as many children as there are places in values, and stops at the first that isn't
    // constant. Children before it stay in m_Folded; those after it are not visited.
    bool FoldAll(const CGenericExprPart& part, std::span<float> values) {
        for (size_t i = 0; i < values.size(); ++i) {
            const std::optional<float> value = Fold(*part.GetChild(int(i)));
            if (!value) return false;
            values[i] = *value;
        }
        return true;
    }

    std::optional<float> FoldUnary(const CGenericExpr_Unary& unary) {
        const std::optional<float> operand = Fold(*unary.m_pOperand);
        // An unknown operator stays unfolded so that Compile() can report it.
        if (!operand || unary.m_nOperator == UnInvalid) return {};
        return unary.m_nOperator == UnNot ? float(!IsTrue(*operand)) : -*operand;
    }

    // Folds from the innermost part outwards and keeps each result on the way. For "1 + 2 + x + 4"
    // it keeps 1 + 2 = 3 and stops at x, so 4 is added at run time.
    std::optional<float> FoldChain(const CGenericExpr_Binary& outermost) {
        const auto chain = LeftChain(outermost);
        std::optional<float> left = Fold(*chain.front()->m_pLeft);
        for (const CGenericExpr_Binary* binary : chain) {
            // This test must precede the lookup in kBinary, whose first row has no function.
            if (!left || binary->m_nOperator == BinInvalid) return {};
            const std::optional<float> right = Fold(*binary->m_pRight);
            if (!right) return {};
            left = Keep(*binary, kBinary[binary->m_nOperator].fold(*left, *right));
        }
        return left;
    }

    // --- Code ---

    bool Compile(const CGenericExprPart& part) {
        // Checked before anything else, so that a constant part of any size costs one push and
        // none of its children are compiled.
        if (auto folded = m_Folded.find(&part); folded != m_Folded.end()) return PushConstant(folded->second);
        switch (part.m_nType) {
        case EXPR_UNARY: {
            const auto& unary = static_cast<const CGenericExpr_Unary&>(part);
            if (unary.m_nOperator == UnInvalid) return Fail("Unknown unary operator");
            return Compile(*unary.m_pOperand) && Emit(unary.m_nOperator == UnNot ? OP_NOT : OP_NEGATE);
        }
        case EXPR_BINARY: return CompileChain(static_cast<const CGenericExpr_Binary&>(part));
        // The layout is: condition, jump to whenFalse, first value, jump to end, whenFalse, second
        // value, end.
        case EXPR_TERNARY_CONDITIONAL: {
            const auto& conditional = static_cast<const CGenericExpr_TernaryConditional&>(part);
            const int whenFalse = NewLabel(), end = NewLabel();
            if (!Compile(*conditional.m_pCondition) || !Jump(OP_JUMP_IF_FALSE, whenFalse) ||
                !Compile(*conditional.m_pTrue) || !Jump(OP_JUMP, end))
                return false;
            // Both branches are emitted one after the other, but a run passes through one. Without
            // this the count would stay one too high after each conditional.
            --m_nStack; // only one of the two values is there
            Place(whenFalse);
            if (!Compile(*conditional.m_pFalse)) return false;
            Place(end);
            return true;
        }
        case EXPR_STRING_LITERAL:
            return Fail("Cannot parse %s: String Literals are not supported",
                        static_cast<const CGenericExpr_StringLiteral&>(part).m_sValue.Get());
        case EXPR_VARIABLE_REFERENCE: return CompileVariable(static_cast<const CGenericExpr_VariableReference&>(part));
        case EXPR_PROPERTY: return CompileProperty(static_cast<const CGenericExpr_Property&>(part));
        case EXPR_FUNCTION_CALL: return CompileCall(static_cast<const CGenericExpr_FunctionCall&>(part));
        case EXPR_FLOAT_LITERAL:
        case EXPR_INT_LITERAL:
        case EXPR_BOOL_LITERAL: break;
        }
        // A literal always has a value, so the result of Fold() can be dereferenced.
        return PushConstant(*Fold(part)); // a literal right of what isn't constant
    }

    // "a && b && c" jumps to one place as soon as the result is known. Any other operator takes two values.
    bool CompileChain(const CGenericExpr_Binary& outermost) {
        // The outermost part isn't folded, or Compile() would have pushed its value already. That
        // is what ends the search below within the chain.
        auto chain = LeftChain(outermost);
        // What lies left of the innermost part that isn't folded is a constant.
        size_t first = 0;
        while (m_Folded.contains(chain[first])) ++first;
        // For "1 + 2 + x" the part 1 + 2 is folded, so first is 1, the code starts by pushing 3,
        // and the loop adds just x.
        const CGenericExprPart* leftmost = chain[0]->m_pLeft.get();
        if (first) leftmost = chain[first - 1];
        if (!Compile(*leftmost)) return false;
        // The common target of a run of equal logical operators, or -1 outside of one.
        int label = -1;
        for (size_t i = first; i < chain.size(); ++i) {
            const CGenericExpr_Binary& binary = *chain[i];
            if (binary.m_nOperator == BinInvalid) return Fail("Unknown binary operator");
            const bool logical = binary.m_nOperator == BinLogAnd || binary.m_nOperator == BinLogOr;
            const Opcode opcode = kBinary[binary.m_nOperator].opcode;
            if (logical && label < 0) label = NewLabel();
            // The jump stands before the right side so that the right side is skipped when the
            // left one decides.
            if (logical && !Jump(opcode, label)) return false;
            if (!Compile(*binary.m_pRight)) return false;
            if (!logical && !Emit(opcode)) return false;
            // In "a && b && c || d" both && jump to the place after c, where the || then tests the
            // result with a label of its own.
            const bool continues = i + 1 < chain.size() && chain[i + 1]->m_nOperator == binary.m_nOperator;
            if (logical && !continues) Place(std::exchange(label, -1));
        }
        return true;
    }

    bool CompileVariable(const CGenericExpr_VariableReference& reference) {
        const char* name = reference.m_sName.Get();
        const auto* variable = m_Symbols.FindVariable(Token(reference.m_sName));
        // A constant wins over a variable of the same name, as it does in Fold().
        if (const auto* constant = m_Symbols.FindConstant(Token(reference.m_sName)))
            return PushConstant(constant->m_flValue);
        if (!variable) return Fail("Unknown variable \"%s\"", name);
        if (variable->m_nComponents != 1)
            return Fail("Variable \"%s\" has %i components, a specific component must be specified, for example use: "
                        "\"%s.x\"",
                        name,
                        variable->m_nComponents,
                        name);
        return Load(*variable, 0);
    }

    bool CompileProperty(const CGenericExpr_Property& property) {
        if (!property.m_pObject) return Fail("Invalid property specification");
        const GenericExprVariable_t* variable = nullptr;
        // Components are loaded by the index of a variable, so the object can't be a call or
        // another computed value. An unknown variable ends in the same error.
        if (property.m_pObject->m_nType == EXPR_VARIABLE_REFERENCE)
            variable = m_Symbols.FindVariable(
                Token(static_cast<const CGenericExpr_VariableReference&>(*property.m_pObject).m_sName));
        if (!variable) {
            CBufferString object;
            property.m_pObject->ToString(object);
            return Fail("Unsupported use of property accessor \"%s.%s\", property accessors can only be used variables",
                        object.Get(),
                        property.m_sName.Get());
        }
        const int component = ComponentIndex(property.m_sName);
        // A variable with one component accepts no specifier, not even ".x". With two components,
        // ".z" has index 2 and is refused.
        if (component < 0 || variable->m_nComponents < 2 || component >= variable->m_nComponents)
            return Fail("Invalid component specifier \".%s\" used on variable \"%s\"",
                        property.m_sName.Get(),
                        static_cast<const CGenericExpr_VariableReference&>(*property.m_pObject).m_sName.Get());
        return Load(*variable, component);
    }

    bool CompileCall(const CGenericExpr_FunctionCall& call) {
        const auto* function = m_Symbols.FindFunction(Token(call.m_sName));
        if (!function) return Fail("Unknown function \"%s\"", call.m_sName.Get());
        if (function->m_nArgCount != call.GetArgumentCount())
            return Fail("Function \"%s\" takes %i parameters, but %i were given",
                        call.m_sName.Get(),
                        function->m_nArgCount,
                        call.GetArgumentCount());
        for (const GenericExprPartPtr& argument : call.m_Arguments)
            if (!Compile(*argument)) return false;
        // How many values a call takes depends on the function, so it is counted here: three
        // arguments become one result, a change of -2. It must precede Emit(), which checks the
        // limit.
        m_nStack += 1 - call.GetArgumentCount();
        return Emit(OP_CALL_FUNCTION, {function->m_nIndex});
    }

    // The one place where variables are read, so m_ReadVariables is complete. Component 0 uses the
    // load for the variable's type, the others the float component load.
    bool Load(const GenericExprVariable_t& variable, int component) {
        m_ReadVariables.insert(variable.m_nIndex);
        if (component) return Emit(OP_LOAD_FLOAT_COMPONENT, {variable.m_nIndex, uint16_t(component)});
        return Emit(kLoads[variable.m_nValueType], {variable.m_nIndex});
    }

    bool PushConstant(float value) {
        const auto bits = std::bit_cast<uint32_t>(value);
        // The low half goes first: 1.0f is 0x3f800000 and becomes the bytes 00 00 80 3f, which the
        // decoder reads back as a float.
        return Emit(OP_PUSH_CONST, {uint16_t(bits), uint16_t(bits >> 16)});
    }

    // --- Bytes ---

    bool Emit(Opcode opcode, std::initializer_list<uint16_t> operand = {}) {
        // Follows the depth that the stack will have at run time, so that an expression that is
        // too deep fails here.
        m_nStack += kOpcodes[opcode].pushes - kOpcodes[opcode].pops;
        if (m_nStack > EXPR_MAX_STACK) return Fail("The expression needs more than %i values at once", EXPR_MAX_STACK);
        m_Code.push_back(opcode);
        for (uint16_t word : operand) m_Code.insert(m_Code.end(), {uint8_t(word), uint8_t(word >> 8)});
        return true;
    }

    int NewLabel() { return m_Labels.push_back(0), int(m_Labels.size()) - 1; }
    // The label stands for the next instruction to be emitted, or for the end of the program.
    void Place(int label) { m_Labels[label] = m_Code.size(); }
    bool Jump(Opcode opcode, int label) {
        // Recorded before the instruction is emitted, hence the 1 that skips its opcode. The 0
        // emitted as operand is a placeholder for Patch().
        m_Jumps.push_back({m_Code.size() + 1, label});
        return Emit(opcode, {0});
    }
    // Writes the labels' places into the jumps, low byte first: 300 becomes 2c 01. Targets have 16
    // bits, so 65535 is the last that fits.
    bool Patch() {
        for (auto [position, label] : m_Jumps) {
            if (m_Labels[label] > UINT16_MAX)
                return Fail("The expression is too long: its program has %zu bytes", m_Code.size());
            m_Code[position] = uint8_t(m_Labels[label]);
            m_Code[position + 1] = uint8_t(m_Labels[label] >> 8);
        }
        return true;
    }

    // Always returns false, so callers can return its result. The error text is optional. In the
    // attribute, this counts as the first argument, so the format is the second.
    [[gnu::format(printf, 2, 3)]] bool Fail(const char* format, ...) {
        if (!m_pErrorText) return false;
        va_list arguments;
        va_start(arguments, format);
        m_pErrorText->Set(FormatText(format, arguments));
        va_end(arguments);
        return false;
    }

    const CGenericExprSymbolTable& m_Symbols;
    CBufferString* m_pErrorText;
    // The keys are addresses of nodes, so the tree must outlive this object.
    std::unordered_map<const CGenericExprPart*, float> m_Folded;
    std::set<uint16_t> m_ReadVariables;
    std::vector<uint8_t> m_Code;
    int m_nStack = 0; // values after the last instruction
    std::vector<size_t> m_Labels;
    // An operand to fill in: position is the offset of its first byte, not that of the opcode.
    struct PendingJump {
        size_t position;
        int label;
    };
    std::vector<PendingJump> m_Jumps;
};

} // namespace

bool CGenericExprCompiler::Compile(const char* text, const CGenericExprSymbolTable* symbols,
                                   CGenericExprProgram* program, CBufferString* errorText) {
    // Has to live until Run() returns, as the compilation refers to its nodes.
    CGenericExprParseTree tree;
    if (!tree.Parse(text, errorText)) return false;
    return Compilation(*symbols, errorText).Run(*tree.m_pRoot, program);
}
