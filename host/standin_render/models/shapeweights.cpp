/*
 * Works out shape weights from control values by running small stack programs. GetShapeWeights
 * first puts the controls into the order of the morph set, since the rules fetch them by that
 * index, and FollowRule then runs each rule on them.
 */
#include "standin_render/models/shapeweights.h"

#include <bit>

// 0 for a rule that is broken, or has operations that loaded models don't use.
static float FollowRule(const CFlexRule& rule, std::span<const float> controls) {
    using enum FlexOpCode_t;
    // With controls {0.5}, the operations fetch 0, constant 2, multiply leave 1 on the stack,
    // which is the result.
    std::vector<float> stack;
    for (const CFlexOp& operation : rule.m_FlexOps) {
        const auto code = operation.m_OpCode;
        if (code == FLEX_OP_CONST) {
            stack.push_back(std::bit_cast<float>(operation.m_Data));
            continue;
        }
        if (code == FLEX_OP_FETCH1) {
            stack.push_back(size_t(operation.m_Data) < controls.size() ? controls[size_t(operation.m_Data)] : 0);
            continue;
        }
        const bool hasTwo = code == FLEX_OP_ADD || code == FLEX_OP_SUB || code == FLEX_OP_MUL || code == FLEX_OP_DIV ||
                            code == FLEX_OP_MIN || code == FLEX_OP_MAX;
        if (stack.size() < (hasTwo ? 2u : 1u)) return 0;
        // Copied before the pop, since value then refers to the operand below it: 5, 3 and
        // subtract give 5 - 3 = 2. With one operand, value is the same entry as last.
        const float last = stack.back();
        if (hasTwo) stack.pop_back();
        float& value = stack.back();
        switch (code) {
        case FLEX_OP_ADD: value += last; break;
        case FLEX_OP_SUB: value -= last; break;
        case FLEX_OP_MUL: value *= last; break;
        case FLEX_OP_DIV: value /= last; break;
        case FLEX_OP_MIN: value = std::min(value, last); break;
        case FLEX_OP_MAX: value = std::max(value, last); break;
        case FLEX_OP_NEG: value = -last; break;
        case FLEX_OP_SQRT: value = std::sqrt(last); break;
        case FLEX_OP_SIN: value = std::sin(last); break;
        case FLEX_OP_COS: value = std::cos(last); break;
        case FLEX_OP_ABS: value = std::abs(last); break;
        default: return 0;
        }
    }
    // Leftover operands give 0, and so does a division by zero, whose result isn't finite.
    return stack.size() == 1 && std::isfinite(stack[0]) ? stack[0] : 0;
}

ShapeWeights_t GetShapeWeights(const CModel& model, const CMorphSetData& morphs, std::span<const float> controls) {
    std::vector<float> values;
    for (const CFlexController& control : morphs.m_FlexControllers) {
        // A control that the model lacks, or that has no value, counts as 0 but keeps its place,
        // so later indices stay right.
        const int index = model.FindMorphIndex(control.m_szName);
        values.push_back(index >= 0 && size_t(index) < controls.size() ? controls[size_t(index)] : 0);
    }
    ShapeWeights_t weights;
    for (const CFlexRule& rule : morphs.m_FlexRules)
        if (morphs.m_FlexDesc.IsValidIndex(rule.m_nFlex))
            weights[morphs.m_FlexDesc[rule.m_nFlex].m_szFacs] = FollowRule(rule, values);
    return weights;
}
