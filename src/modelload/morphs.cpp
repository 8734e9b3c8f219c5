/*
 * Builds the morph set of a model from the controls and rules of its document. MakeMorphSet first
 * makes the controllers, then has a RuleCompiler translate the formula of each rule into
 * operations that refer to controllers by index. The compiler reads by recursive descent, from
 * sums through products to single values, and emits each operator after its operands, as a stack
 * machine needs them. A formula that can't be read costs only its own rule, with a warning.
 */
#include "modelload/morphs.h"

#include "modeldoc/animation/morphs.h"
#include "modeldoc/errorlist.h"
#include "modelload/nodes.h"
#include "morv0/parse.h"

#include <algorithm>
#include <bit>

namespace {

// The first match counts, regardless of case; -1 when there is none.
int FindController(const CMorphSetData& morphs, std::string_view name) {
    for (int i = 0; i < morphs.m_FlexControllers.Count(); ++i)
        if (K_stricmp_fast(morphs.m_FlexControllers[i].m_szName, name) == 0) return i;
    return -1;
}

// Turns "max(0, -smile) * blink" into operations on a stack. As everywhere in formulas of models, operators of one
// strength group from the right.
class RuleCompiler {
public:
    RuleCompiler(const CMorphSetData& morphs, std::string_view text) : m_Morphs(morphs), m_Text(text) {}

    // The whole text must be used up, so "a b" fails at the b. The operations are handed over even
    // on failure, so callers have to heed the result.
    bool Compile(CUtlVector<CFlexOp>& operations) {
        const bool isWhole = ReadSum() && SkipBlanks().empty();
        operations = m_Operations;
        return isWhole;
    }

private:
    std::string_view SkipBlanks() {
        m_Text.remove_prefix(std::ranges::find_if_not(m_Text, IsWhitespaceChar) - m_Text.begin());
        return m_Text;
    }
    bool Take(char c) {
        if (!SkipBlanks().starts_with(c)) return false;
        m_Text.remove_prefix(1);
        return true;
    }
    bool Emit(FlexOpCode_t code, int data = 0) {
        CFlexOp& operation = m_Operations.emplace_back();
        operation.m_OpCode = code;
        operation.m_Data = data;
        return true;
    }

    bool ReadSum() {
        // The right side is again a sum, so "8 - 3 - 2" is 8 - (3 - 2) = 7. Each further term also
        // nests one level deeper, and with the level that ReadValue adds, a plain sum of 100 terms
        // is refused. A failure ends the whole formula, so the depth needn't be restored then.
        if (++m_nDepth > 100 || !ReadProduct()) return false;
        const bool isMore = Take('+') ? ReadSum() && Emit(FlexOpCode_t::FLEX_OP_ADD)
                                      : !Take('-') || (ReadSum() && Emit(FlexOpCode_t::FLEX_OP_SUB));
        --m_nDepth;
        return isMore;
    }
    bool ReadProduct() {
        // Grouped from the right like sums: "8 / 4 / 2" is 8 / (4 / 2) = 4.
        if (!ReadValue()) return false;
        return Take('*') ? ReadProduct() && Emit(FlexOpCode_t::FLEX_OP_MUL)
                         : !Take('/') || (ReadProduct() && Emit(FlexOpCode_t::FLEX_OP_DIV));
    }
    bool ReadValue() {
        if (++m_nDepth > 100) return false;
        // A minus sign takes just the one value after it, so "-a * b" negates a before it
        // multiplies.
        const bool isValue = Take('-')   ? ReadValue() && Emit(FlexOpCode_t::FLEX_OP_NEG)
                             : Take('(') ? ReadSum() && Take(')')
                                         : ReadNumber() || ReadName();
        --m_nDepth;
        return isValue;
    }
    bool ReadNumber() {
        double number = 0;
        // The blank stands in for the end of the text, where there is no first character to read.
        const char first = SkipBlanks().empty() ? ' ' : m_Text[0];
        if (first != '.' && (first < '0' || first > '9')) return false;
        m_Text.remove_prefix(ScanNumber(m_Text, number));
        // Operations carry an integer, so the constant travels as the bits of its float: 1 becomes
        // 0x3F800000.
        return Emit(FlexOpCode_t::FLEX_OP_CONST, std::bit_cast<int32_t>(float(number)));
    }
    bool ReadName() {
        const auto isPart = [](char c) { return std::isalnum(uint8_t(c)) || c == '_'; };
        const std::string_view name = m_Text.substr(0, std::ranges::find_if_not(m_Text, isPart) - m_Text.begin());
        m_Text.remove_prefix(name.size());
        // Controllers come before functions, so one named "max" would hide the function.
        if (const int controller = FindController(m_Morphs, name); controller >= 0)
            return Emit(FlexOpCode_t::FLEX_OP_FETCH1, controller);
        // Of both sides, the stronger one counts.
        if (const int right = FindController(m_Morphs, "right_" + std::string(name)); right >= 0)
            return Emit(FlexOpCode_t::FLEX_OP_FETCH1, right) && Emit(FlexOpCode_t::FLEX_OP_FETCH1, right + 1) &&
                   Emit(FlexOpCode_t::FLEX_OP_MAX);
        constexpr struct {
            std::string_view name;
            int arguments;
            FlexOpCode_t code;
        } kFunctions[] = {{"min", 2, FlexOpCode_t::FLEX_OP_MIN},
                          {"max", 2, FlexOpCode_t::FLEX_OP_MAX},
                          {"sqrt", 1, FlexOpCode_t::FLEX_OP_SQRT},
                          {"sin", 1, FlexOpCode_t::FLEX_OP_SIN},
                          {"cos", 1, FlexOpCode_t::FLEX_OP_COS},
                          {"abs", 1, FlexOpCode_t::FLEX_OP_ABS}};
        for (const auto& function : kFunctions) {
            if (K_stricmp_fast(function.name, name) != 0) continue;
            // The first argument must follow a parenthesis and the others a comma. "min(a)" thus
            // fails for want of a comma, and "abs(a, b)" for want of the closing parenthesis.
            for (int i = 0; i < function.arguments; ++i)
                if (!Take(i ? ',' : '(') || !ReadSum()) return false;
            return Take(')') && Emit(function.code);
        }
        return false;
    }

    const CMorphSetData& m_Morphs;
    // What is still to be read. It is a view, so the formula must outlive the compiler.
    std::string_view m_Text;
    CUtlVector<CFlexOp> m_Operations;
    int m_nDepth = 0;
};

} // namespace

CSmartPtr<CMorphSetData> MakeMorphSet(const CModelDoc& document, CModelDocErrorList& errors) {
    const auto controls = GetNodes<CModelDocMorphControl>(document);
    if (controls.empty()) return {};
    CSmartPtr<CMorphSetData> morphs(new CMorphSetData);
    for (const CModelDocMorphControl* control : controls) {
        const auto add = [&](const char* prefix) {
            CFlexController& controller = morphs->m_FlexControllers.emplace_back();
            controller.m_szName = std::string(prefix) + control->GetName();
            controller.m_szType = "default";
            controller.min = control->m_flMin;
            controller.max = control->m_flMax;
        };
        // The left one must directly follow the right one: ReadName looks up only "right_" and
        // takes the next index for the other side.
        if (control->m_bStereo) {
            add("right_");
            add("left_");
        } else {
            add("");
        }
    }
    // Rules hold indices of controllers, so all controllers must exist by now.
    for (const auto* node : GetNodes<CModelDocMorphRule>(document)) {
        CFlexRule rule;
        if (!RuleCompiler(*morphs, node->m_expression).Compile(rule.m_FlexOps)) {
            errors.ReportWarning(node, "\"%s\" can't follow \"%s\"", node->m_target.Get(), node->m_expression.Get());
            continue;
        }
        // Taken before the description is added, so the count is its index. Rules that failed were
        // skipped above and leave no gap.
        rule.m_nFlex = morphs->m_FlexDesc.Count();
        morphs->m_FlexDesc.emplace_back().m_szFacs = node->m_target;
        morphs->m_FlexRules.push_back(rule);
    }
    return morphs;
}
