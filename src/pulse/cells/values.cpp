/*
 * Implements the cells that compute a value and return it, which the binding then stores as the
 * call's result. The expression cell works in two stages: Prepare parses the text once the graph
 * is loaded, and each Eval runs the parsed tree on the current registers of the cursor.
 */
#include "pulse/cells/values.h"

#include "morv0/logging.h"
#include "morv0/random.h"
#include "pulse/cursor.h"
#include "pulse/expression.h"

// Binds no names: the variables come from m_varRegisters and not from the arguments.
static constexpr PulseBoundFunction_t kExpressionMethods[] = {Bind<&CPulseCell_Value_Expression::Eval>("Eval")};
static constexpr PulseBindingList_t kExpression{"BaseDomain", kExpressionMethods};
static constexpr PulseBoundFunction_t kRandomMethods[] = {
    Bind<&CPulseCell_Value_RandomInt::Eval, "nMin", "nMax">("Eval")};
static constexpr PulseBindingList_t kRandom{"BaseDomain", kRandomMethods};
static constexpr PulseBoundFunction_t kTestMethods[] = {Bind<&CPulseCell_Value_TestValue50::Eval>("Eval")};
static constexpr PulseBindingList_t kTest{"BaseDomain", kTestMethods};

CLASS(CPulseCell_Value_Expression, CPulseCell_BaseValue,
      .metadata = {PULSE_CELL(kExpression), {"MPulseCellWithCustomDocNode"}})
CLASS(CPulseCell_Value_RandomInt, CPulseCell_BaseValue, .label = "Random Integer",
      .help = "Generate a random integer between min and max (inclusive)",
      .metadata = {PULSE_CELL(kRandom), {"MPulseEditorHeaderIcon", "tools/images/pulse_editor/exit_cycle_random.png"}})
CLASS(CPulseCell_Value_TestValue50, CPulseCell_BaseValue, .label = "[Test] Int Value 50",
      .help = "Test node that just generates the integer 50. Nothing to see here!", .metadata = {PULSE_CELL(kTest)})

void CPulseCell_Value_Expression::Prepare() {
    CBufferString error;
    // A failure only gives a warning; loading goes on.
    if (!m_Expression.Parse(m_ExprText.c_str(), &error))
        Warning("FloatExpression failed to compile at runtime: %s\n", error.c_str());
}

KeyValues3 CPulseCell_Value_Expression::Eval(PulseCall_t& call) const {
    // One input for each variable, matched by position, so the order of the table matters.
    std::vector<PulseTypedValue_t> inputs(m_varRegisters.GetMemberCount());
    const PulseCursorFrame_t& frame = call.cursor.GetFrame();
    for (size_t i = 0; i < inputs.size(); ++i) {
        const int number = int16_t(m_varRegisters.GetMember(int(i))->GetInt());
        // A register that the frame lacks leaves an empty input in its place, so that later
        // variables keep their positions.
        if (frame.IsRegister(number)) inputs[i] = {frame.GetRegisterType(number), frame.GetRegister(number)};
    }
    PulseTypedValue_t result;
    // Reported as it stands if there is no tree; otherwise the evaluation can replace it.
    CUtlString error = "No expression!";
    if (!m_Expression.m_pRoot || !EvaluatePulseExpression(*m_Expression.m_pRoot, inputs, result, &error))
        Warning("FloatExpression failed to evaluate at runtime: %s\n", error.c_str());
    // Reached after a failure too; without a tree, this is the default value.
    return result.value;
}

int32_t CPulseCell_Value_RandomInt::Eval(PulseCall_t&, int32_t min, int32_t max) const { return RandomInt(min, max); }
